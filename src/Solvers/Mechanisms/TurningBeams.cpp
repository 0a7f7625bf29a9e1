/*
 * Corrects a step that has been solved with beam loads of fixed direction. FindPushes compares the
 * speeds with those at the start, chooses from that how strongly to look ahead, and solves for the
 * further motion in rounds that alternate between the beams' stiffness and the joints' answer. The
 * beams are gathered by Add beforehand, and TellEnergies comes after FindPushes, since it reads
 * the share chosen there.
 */
#include "Solvers/Mechanisms/TurningBeams.h"

#include <cmath>
#include <numeric>
#include <utility>

#include "Joint/Springs/BeamTurning.h"
#include "Joint/Springs/VEQDynBeam.h"
#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Model/ImplicitSpring.h"
#include "Numerics/Integrators/FreeRotation.h"
#include "Numerics/NumberLists.h"

// The 12 and 144 in the header stand for 2 · width and its square, so this has to be 6.
constexpr int width = UnitMassBody::width;

// The element must be a VEQDynBeam, as the cast does not check it. The stiffness is computed once,
// here. The joint is only pointed to, and a and b index the bodies passed later, so both must stay
// valid until Clear.
void TurningBeams::Add(VEQDynElasticJoint& beam, int a, int b) {
    beams_.push_back({&beam, {a, b}, ComputeTurning(static_cast<const VEQDynBeam&>(beam.GetElement()))});
}

template <class GetMotion>
std::array<double, 12> TurningBeams::ReadMotions(const Turning& beam, const GetMotion& getMotion) {
    // An end that does not move keeps its zeros, but the beam still loads the other end.
    std::array<double, 2 * width> motions = {};
    for (const int side : {0, 1}) {
        if (beam.ends[side] < 0) continue;
        const VEQDynTwist motion = getMotion(beam.ends[side]);
        Write(motion.linear, motion.angular, &motions[width * side]);
    }
    return motions;
}

std::array<double, 12> TurningBeams::ComputeLoads(const Turning& beam, const std::array<double, 12>& motions) {
    std::array<double, 2 * width> loads = {};
    for (int i = 0; i < 2 * width; ++i) {
        for (int k = 0; k < 2 * width; ++k)
            loads[i] += beam.stiffness[2 * width * i + k] * motions[k];
    }
    return loads;
}

template <class GetMotion>
void TurningBeams::AddPushes(std::span<const MechanismBody> bodies, double factor, const GetMotion& getMotion,
                             Values& pushes) const {
    for (const Turning& beam : beams_) {
        const std::array<double, 2 * width> loads = ComputeLoads(beam, ReadMotions(beam, getMotion));
        for (const int side : {0, 1}) {
            if (beam.ends[side] < 0) continue;
            double change[width];
            bodies[beam.ends[side]].Respond(&loads[width * side], change);
            Add6(factor, change, &pushes[width * beam.ends[side]]);
        }
    }
}

template <class GetMotion>
double TurningBeams::MeasureEnergy(const Turning& beam, const GetMotion& getMotion) {
    const std::array<double, 2 *width> ways = ReadMotions(beam, getMotion), loads = ComputeLoads(beam, ways);
    return std::inner_product(ways.begin(), ways.end(), loads.begin(), 0.0);
}

/// What is missing in the middle, less what the way itself adds to the energy there.
void TurningBeams::TellEnergies(std::span<const MechanismBody> bodies, double h) const {
    // The way is what the bodies really went, with the correction of their places. With a share of
    // 0.25, 0.125 of the measured product is told; above 0.5 it changes its sign.
    const auto getWay = [&](int i) { return h * bodies[i].velocity + bodies[i].correction; };
    for (const Turning& beam : beams_)
        beam.joint->SetTurningEnergy((0.25 - 0.5 * share_) * MeasureEnergy(beam, getWay));
}

/// What swings slowly goes on. All of the motion counts at once, and by far the most what is too fast for the step.
void TurningBeams::ChooseShares(double square) {
    const double stiff = GetBraking(std::max(square, 0.0));
    share_ = std::lerp(0.25, stiffSharesOfChange.after, stiff);
    formerShare_ = -stiff * stiffSharesOfChange.former;
}

bool TurningBeams::FindPushes(std::span<const MechanismBody> bodies, double h, const Answer& answer,
                              const Values& changes) {
    // Shares of an energy. The answer is far smaller than what the rounds begin with, the more so the tauter a wire is.
    constexpr double slight = 1e-4, exact = 1e-14;
    constexpr int mostRounds = 50;
    if (beams_.empty()) return false;
    const auto getMotion = [&](const Values& values) {
        return [&](int i) { return bodies[i].ToTwist(&values[width * i]); };
    };
    const auto getNews = [&](int i) { return bodies[i].velocity + getMotion(changes)(i) - bodies[i].startVelocity; };
    double energy = 0.0, ofTurning = 0.0;
    for (int i = 0; i < static_cast<int>(bodies.size()); ++i)
        energy += bodies[i].Multiply(getNews(i), getNews(i), bodies[i].body->GetState().principalAxes);
    for (const Turning& beam : beams_)
        ofTurning += MeasureEnergy(beam, getNews);
    // A mean of (h ω)² over the whole change of motion: with h = 0.1, energy = 2 and ofTurning =
    // 800 it is 4. Without any change it counts as 0, which avoids dividing by zero.
    ChooseShares(energy > 0.0 ? h * h * ofTurning / energy : 0.0);
    // Divided by share_ because AddPushes multiplies by ofWay, which holds it already: the former
    // change thus ends up weighted by formerShare_ · h².
    const double ofWay = share_ * h * h, ofFormer = formerShare_ / share_;
    // Also how they have changed in the step before: that turns with the bodies, as what whirls steadily does.
    const auto getChange = [&](int i) {
        const VEQDynPhysical& body = *bodies[i].body;
        const VEQTYV3x3Matrix turn = MakeTurn(h * body.GetState().angularVelocity).GetMatrix();
        const VEQTYV3Vector(&acceleration)[2] = body.GetAcceleration();
        return getNews(i) + ofFormer * h * VEQDynTwist{turn * acceleration[0], turn * acceleration[1]};
    };
    pushes_.assign(changes.size(), 0.0);
    AddPushes(bodies, -ofWay, getChange, pushes_);
    // The growth starts from zero, so the whole of the first pushes is still unanswered.
    rest_ = answer_ = pushes_;
    answer(answer_);
    double size = Dot(rest_, answer_);
    // The size is a square, so 1e-14 of it means that the rest has shrunk to about 1e-7.
    const double enough = exact * size;
    // Also catches a size of zero or NaN, so the rounds never divide by it. pushes_ then holds
    // just the first guess.
    if (!(size > slight * energy)) return false;
    growth_.assign(changes.size(), 0.0);
    direction_ = answer_;
    ofDirection_ = rest_;
    for (int round = 0; round < mostRounds && size > enough; ++round) {
        // The direction is always the joints' answer to ofDirection_. That stands in for the
        // inverse of the answer, which is never needed, and the beams' part is added to it.
        pushed_ = ofDirection_;
        AddPushes(bodies, ofWay, getMotion(direction_), pushed_);
        const double curvature = Dot(direction_, pushed_);
        if (!(curvature > 0.0)) break;  // what gives way under its load does so by itself
        const double share = size / curvature;
        AddMultiple(share, direction_, growth_);
        AddMultiple(-share, pushed_, rest_);
        answer_ = rest_;
        answer(answer_);
        const double former = std::exchange(size, Dot(rest_, answer_)), kept = size / former;
        // Both are updated by the same rule, so that ofDirection_ still belongs to direction_
        // without asking the joints once more.
        for (std::size_t i = 0; i < direction_.size(); ++i) {
            direction_[i] = answer_[i] + kept * direction_[i];
            ofDirection_[i] = rest_[i] + kept * ofDirection_[i];
        }
    }
    // Pushes are handed out, not the growth: the first ones less what the beams do against the
    // growth. The joints' answer to them is the growth, as closely as the rounds have found it.
    AddPushes(bodies, -ofWay, getMotion(growth_), pushes_);
    return true;
}
