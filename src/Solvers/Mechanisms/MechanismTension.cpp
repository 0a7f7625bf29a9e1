#include "Solvers/Mechanisms/MechanismTension.h"

#include <algorithm>
#include <cmath>

#include "Joint/VEQDynJoint.h"
#include "Numerics/Integrators/FreeRotation.h"
#include "Numerics/NumberLists.h"

namespace {

constexpr int width = UnitMassBody::width;
// (h ω)² of a swing that takes four steps. At 4 it would explode, and some way below already, since the rope moves on.
constexpr double tautFrom = 2.0;
constexpr double calmed = 0.03;  // share that what quivers loses in a step

double Size(const VEQTYV3x3Matrix& m) {
    return std::sqrt(m.GetRow(0).SquareNorm() + m.GetRow(1).SquareNorm() + m.GetRow(2).SquareNorm());
}

/// Visits the bodies that are pulled, with the arm from the centre of mass at which each is.
template <class Visit>
void ForEachEnd(std::span<const MechanismTension::Pull> pulls, const Visit& visit) {
    for (const MechanismTension::Pull& pull : pulls) {
        const VEQDynJoint* joint = pull.joint;
        const auto getArm = [](const VEQDynPhysical& body, const VEQTYVTransformation& frame) {
            return body.GetTransformationRef() * VEQTYV3Point(frame.GetVector()) - body.GetState().comPosition;
        };
        if (pull.a >= 0)
            visit(pull.a, pull.impulses[0], joint ? getArm(joint->GetBodyA(), joint->GetHeldFrameA()) : pull.arms[0]);
        if (pull.b >= 0)
            visit(pull.b, pull.impulses[1], joint ? getArm(joint->GetBodyB(), joint->GetHeldFrameB()) : pull.arms[1]);
    }
}

}  // namespace

/// Even if nothing beside it held it.
bool MechanismTension::MayBeTooFast(const Body& body) {
    return Size(body.tension) > tautFrom;
}

bool MechanismTension::Follow(std::span<MechanismBody> bodies, std::span<const Mechanism> mechanisms,
                              std::span<const Pull> pulls, const Hold& hold, double h, bool isSteady) {
    const bool wasTaut = std::ranges::any_of(bodies, &MechanismBody::isTaut);
    if (wasTaut && !HaveGrown(mechanisms, pulls)) return false;
    for (Body& body : bodies_) {
        if (wasTaut && body.moved.isTaut) body.Soften();
    }
    bodies_.clear();
    for (MechanismBody& body : bodies) {
        const double longest = isSteady ? h : std::max(h, body.body->tautness.longestStep - calmed * h);
        bodies_.push_back({body, {0.0, h, longest}});
    }
    if (!MayBeTaut(pulls, h)) return wasTaut;
    SumTensions(bodies_, pulls, h);
    for (Body& body : bodies_)
        body.FitTension(h);
    if (std::ranges::none_of(bodies_, MayBeTooFast)) {
        pulls_.assign(mechanisms.size(), HUGE_VAL);
        return wasTaut;
    }
    LookBeside(pulls, [](const Body& body) { return body.moved.body->GetState().angularVelocity; });
    pulls_.clear();
    bool isNews = wasTaut;
    for (const Mechanism& mechanism : mechanisms) {
        const double x = MeasureStiffness(mechanism, hold);
        const bool isTaut = x > tautFrom;
        for (int i = mechanism.firstBody; isTaut && i < mechanism.endBody; ++i)
            bodies_[i].FindTurn(x);
        pulls_.push_back(isTaut ? SumPulls(mechanism, pulls) : HUGE_VAL);
        isNews |= isTaut;
    }
    LookBeside(pulls, [](const Body& body) { return body.turn; });
    for (Body& body : bodies_) {
        if (body.moved.isTaut) body.Stiffen();
    }
    return isNews;
}

void MechanismTension::Store() const {
    for (const Body& body : bodies_)
        body.moved.body->tautness = body.tautness;
}

/// Light links that do not stand in line would rather fold than pull a heavy load round, as long as it is not known how
/// taut they are. So that shows better with each solution. False: it has shown.
bool MechanismTension::HaveGrown(std::span<const Mechanism> mechanisms, std::span<const Pull> pulls) const {
    constexpr double much = 3.0;
    for (std::size_t i = 0; i < mechanisms.size(); ++i) {
        if (SumPulls(mechanisms[i], pulls) > much * pulls_[i]) return true;
    }
    return false;
}

double MechanismTension::SumPulls(const Mechanism& mechanism, std::span<const Pull> pulls) {
    double sum = 0.0;
    for (int i = mechanism.firstJoint; i < mechanism.endJoint; ++i)
        sum += pulls[i].impulses[1].Norm();
    return sum;
}

/// Whether the tension of some body could be that large if its joints pulled as unfavourably as they can.
bool MechanismTension::MayBeTaut(std::span<const Pull> pulls, double h) {
    ForEachEnd(pulls, [&](int index, const VEQTYV3Vector& impulse, const VEQTYV3Vector& arm) {
        bodies_[index].AddPull(impulse, arm);
    });
    bool mayBe = false;
    for (Body& body : bodies_) {
        body.tautness.stiffness = body.BoundTension() / std::min(h, body.moved.GetTimeBetweenSpeeds(h));
        mayBe |= !(body.tautness.GetWeight() < tautFrom);
    }
    return mayBe;
}

/// By impulses that pull for a time h.
void MechanismTension::SumTensions(std::vector<Body>& bodies, std::span<const Pull> pulls, double h) {
    std::vector<BodyTension> tensions(bodies.size());
    ForEachEnd(pulls, [&](int index, const VEQTYV3Vector& impulse, const VEQTYV3Vector& arm) {
        tensions[index].Add(h * impulse, arm);
    });
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        const VEQTYV3x3Matrix& axes = bodies[i].moved.toPrincipalAxes;
        bodies[i].tension = axes * tensions[i].ComputeStiffnessInBalance() * axes.Transpose();
    }
}

void MechanismTension::Tighten(std::span<MechanismBody> bodies, std::span<const Pull> pulls) {
    if (pulls.empty()) return;
    std::vector<Body> tightened;
    for (MechanismBody& body : bodies)
        tightened.push_back({body, {}});
    SumTensions(tightened, pulls, 1.0);
    for (const Body& body : tightened)
        body.moved.toPrincipalAxes = ComputeSoftening(body.tension) * body.moved.toPrincipalAxes;
}

template <class GetTurn>
void MechanismTension::LookBeside(std::span<const Pull> pulls, GetTurn getTurn) {
    for (Body& body : bodies_)
        body.beside = {};
    for (const Pull& pull : pulls) {
        if (pull.a < 0 || pull.b < 0) continue;
        bodies_[pull.a].beside.Add(getTurn(bodies_[pull.b]));
        bodies_[pull.b].beside.Add(getTurn(bodies_[pull.a]));
    }
}

/// (h ω)² of the fastest swing that the joints leave free, or 0 where no body alone could be too fast.
double MechanismTension::MeasureStiffness(const Mechanism& mechanism, const Hold& hold) {
    const std::span bodies = std::span(bodies_).subspan(mechanism.firstBody, mechanism.endBody - mechanism.firstBody);
    if (std::ranges::none_of(bodies, MayBeTooFast)) return 0.0;
    for (Body& body : bodies)
        body.tension = KeepPullingBack(body.tension);
    ways_.assign(width * bodies_.size(), 0.0);
    double* const turns = &ways_[width * mechanism.firstBody];
    return FindLargestEigenvalue(width * bodies.size(), [&](std::vector<double>& y) {
        for (std::size_t i = 0; i < bodies.size(); ++i) {
            Write({}, turns + width * i);
            Write(bodies[i].tension * ToVector(&y[width * i + 3]), turns + width * i + 3);
        }
        hold(mechanism, ways_);
        std::copy_n(turns, y.size(), y.begin());
    });
}

// A body

void MechanismTension::Body::AddPull(const VEQTYV3Vector& force, const VEQTYV3Vector& arm) {
    const VEQTYV3Vector along = moved.body->GetState().principalAxes.MultTranspose(arm);
    squareOfForces += force.SquareNorm();
    squaresOfArms += VEQTYV3Vector(along.x * along.x, along.y * along.y, along.z * along.z);
}

/// Size that the tension has at most. Of forces that balance, it is K = Σ (f·r) 1 − Σ r fᵀ, and Σ r fᵀ is symmetric: so
/// it is small about the axis of a slender body, which hardly resists turns there. To balance them makes none larger.
double MechanismTension::Body::BoundTension() const {
    const VEQTYV3Vector& arms = squaresOfArms;
    double square = 0.0;
    for (int i = 0; i < 3; ++i) {
        const int j = (i + 1) % 3, k = (i + 2) % 3;
        const auto getInverse = [this](int axis) { return moved.toPrincipalAxes.GetRow(axis).SquareNorm(); };
        square += getInverse(i) * getInverse(i) * (arms[j] + arms[k]) +
                  2.0 * getInverse(j) * getInverse(k) * std::min(arms[j], arms[k]);
    }
    return std::sqrt(square * squareOfForces);
}

/// In its principal axes, times the root of the moments.
VEQTYV3Vector MechanismTension::Body::Measure(const VEQTYV3Vector& angular) const {
    return moved.toPrincipalAxes * moved.body->ComputeSpin(angular, moved.body->GetState().principalAxes);
}

/// What quivers would gain or lose energy whenever steps of another length made it lighter or heavier to turn. So that
/// goes by the longest step of late, and by the tension of the step before as far as impulses leave that open.
void MechanismTension::Body::FitTension(double h) {
    const double size = Size(tension), time = moved.GetTimeBetweenSpeeds(h);
    tautness.stiffness =
        std::clamp(moved.body->tautness.stiffness, size / (h * std::max(h, time)), size / (h * std::min(h, time)));
    if (size > 0.0) tension *= tautness.GetWeight() / size;
}

/// How the body turns where it stands now. Its velocity is that of the step before, and what it spins about the rope
/// has gone round with this since.
void MechanismTension::Body::FindTurn(double fastest) {
    constexpr double most = 1e4;  // beyond that only rounding grows
    constexpr int nbRounds = 3;
    turn = moved.body->GetState().angularVelocity;
    if (!moved.body->GetInertia()) return;
    moved.isTaut = true;
    tension = ComputeStiffening(tension, fastest);
    tension *= std::min(1.0, most / Size(tension));
    moved.softening = ComputeSoftening(tension);
    const double former = moved.body->tautness.step;
    const VEQTYV3Vector before = turn - former / tautness.step * moved.precession,
                        ofOthers = Measure(beside.GetMeanTurn());
    for (int round = 0; round < nbRounds; ++round) {
        const VEQTYV3Vector shared = FindSharedTurn(ofOthers, Measure(turn), tension);
        ofRope = moved.toPrincipalAxes.MultTranspose(shared - moved.softening * (moved.softening * shared));
        turn = MakeTurn(0.5 * former * ofRope).GetMatrix() * before;
    }
}

/// The body keeps its momentum, and with it what the tension of the step before has added. Where it turns with the
/// bodies beside it, as on a rope that goes round, nothing of that may get lost. Where it does not, all of it would let
/// what quivers go on for ever. More than the tension has been would speed up what snaps taut.
void MechanismTension::Body::Stiffen() {
    constexpr double steadiest = 1.5;  // growth in a step; what snaps taut pulls many times as hard
    const VEQDynPhysical::Tautness& former = moved.body->tautness;
    const auto getShare = [](double before, double now) { return now > before ? before / now : 1.0; };
    const double steady = former.step > 0.0 ? getShare(steadiest * former.stiffness, tautness.stiffness) : 1.0,
                 quivering = (1.0 - calmed * tautness.step / tautness.longestStep) *
                             getShare(former.GetWeight(), tautness.GetWeight());
    const VEQTYV3Vector shared = FindSharedTurn(Measure(turn), Measure(beside.GetMeanTurn()), tension),
                        own = Measure(turn) - shared,
                        inStep = Measure(MakeTurn(0.5 * tautness.step * ofRope).GetMatrix() * turn),
                        stiffened = Measure(moved.velocity.angular) +
                                    tension * (inStep - (1.0 - steady) * shared - (1.0 - quivering) * own);
    freeTurn = moved.velocity.angular;
    moved.spin = moved.body->ComputeSpin(moved.velocity.angular, moved.body->GetState().principalAxes);
    moved.MeasureInertia();
    moved.velocity.angular = moved.toPrincipalAxes.MultTranspose(moved.softening * stiffened);
}

/// As it was before.
void MechanismTension::Body::Soften() {
    moved.isTaut = false;
    moved.velocity.angular = freeTurn;
    moved.MeasureInertia();
}
