#include "Solvers/Mechanisms/TurningBeams.h"

#include <numeric>
#include <utility>

#include "Joint/Springs/BeamTurning.h"
#include "Joint/Springs/VEQDynBeam.h"
#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Numerics/NumberLists.h"

constexpr int width = UnitMassBody::width;

void TurningBeams::Add(VEQDynElasticJoint& beam, int a, int b) {
    beams_.push_back({&beam, {a, b}, ComputeTurning(static_cast<const VEQDynBeam&>(beam.GetElement()))});
}

template <class GetMotion>
std::array<double, 12> TurningBeams::ReadMotions(const Turning& beam, const GetMotion& getMotion) {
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

void TurningBeams::TellEnergies(std::span<const MechanismBody> bodies, double h) const {
    for (const Turning& beam : beams_) {
        const std::array<double, 2 * width> ways =
            ReadMotions(beam, [&](int i) { return h * bodies[i].velocity + bodies[i].correction; });
        const std::array<double, 2 * width> loads = ComputeLoads(beam, ways);
        beam.joint->SetTurningEnergy(0.125 * std::inner_product(ways.begin(), ways.end(), loads.begin(), 0.0));
    }
}

bool TurningBeams::FindPushes(std::span<const MechanismBody> bodies, double h, const Answer& answer,
                              const Values& changes) {
    constexpr double slight = 1e-4, exact = 1e-8;  // shares of an energy
    constexpr int mostRounds = 50;
    if (beams_.empty()) return false;
    const double ofWay = 0.25 * h * h;
    const auto getMotion = [&](const Values& values) {
        return [&](int i) { return bodies[i].ToTwist(&values[width * i]); };
    };
    const auto getNews = [&](int i) { return bodies[i].velocity + getMotion(changes)(i) - bodies[i].startVelocity; };
    double energy = 0.0;
    for (int i = 0; i < static_cast<int>(bodies.size()); ++i)
        energy += bodies[i].Multiply(getNews(i), getNews(i), bodies[i].body->GetState().principalAxes);
    pushes_.assign(changes.size(), 0.0);
    AddPushes(bodies, -ofWay, getNews, pushes_);
    rest_ = answer_ = pushes_;
    answer(answer_);
    double size = Dot(rest_, answer_);
    const double enough = exact * size;
    if (!(size > slight * energy)) return false;
    growth_.assign(changes.size(), 0.0);
    direction_ = answer_;
    ofDirection_ = rest_;
    for (int round = 0; round < mostRounds && size > enough; ++round) {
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
        for (std::size_t i = 0; i < direction_.size(); ++i) {
            direction_[i] = answer_[i] + kept * direction_[i];
            ofDirection_[i] = rest_[i] + kept * ofDirection_[i];
        }
    }
    AddPushes(bodies, -ofWay, getMotion(growth_), pushes_);
    return true;
}
