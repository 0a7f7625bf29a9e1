#include "Driver/Steps/ShortenedStep.h"

#include <algorithm>
#include <utility>

#include "Driver/Steps/StateEvents.h"
#include "Driver/VEQDynSolver.h"
#include "Frame/UnitScaling.h"
#include "Model/VEQDynWorld.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

bool ShortenedStep::Take() {
    Begin(solver_.GetSubstep());
    TakenStep step = solver_.CanShorten(whole_) ? TryFirst(whole_, true) : TryFirst(PlanPart(whole_), false);
    while (solver_.CanShorten(whole_)) {
        LookForContacts();
        const double share = FindShare(step);
        if (share == 1.0) {
            RestoreContacts();
            break;
        }
        std::move(step).TakeBack();
        solver_.ShortenStep(share);
        Begin(solver_.GetSubstep());
        step = solver_.TryStep(whole_, solver_.CanShorten(whole_));
    }
    const bool isSolved = TakeInParts(std::move(step));
    solver_.CompleteSubstep(whole_);
    events_.MeetNear();
    return isSolved;
}

/// How much of the step to try instead; 1 when it is good.
double ShortenedStep::FindShare(const TakenStep& step) {
    const bool hasFailed = !step.HasArrived() && !mechanisms_.HasGivenUpAny();  // these need the host, not time
    if (hasFailed || IsSunkTooDeep() || HaveForcesJumped() || mechanisms_.IsLimitViolated()) return 0.1;
    if (const double share = FindMeeting(step, false); share < 1.0) return share;
    if (solver_.GetJointErrors().AreTooLarge()) return 0.6;
    if (events_.IsEmpty()) return 1.0;
    events_.MeasureTrial();
    return events_.HavePassed() ? 0.55 : 1.0;
}

/// Forces let bodies sink in as much as they need; what counts is that they do not sink much more in one step. Those
/// that were too deep before, or where a detector of the host would not have them, do not leave any sooner in shorter
/// steps.
bool ShortenedStep::IsSunkTooDeep() const {
    const double ratio = detector_.FindWorstPenetration(configuration_->maxPenetrationDepth).ratio;
    const TYVDynCollisionModelType type = solver_.GetDefaultCollisionModel()->GetType();
    if (type == CollisionModelImpact || type == CollisionModelArea) return ratio > startPenetrationRatio_ + 0.5;
    return ratio > std::max(startPenetrationRatio_, 1.0) || (!wasRefused_ && solver_.GetHostDetectors().HaveRefused());
}

/// Contacts that answer by forces have to be met and left gently.
bool ShortenedStep::HaveForcesJumped() const {
    constexpr double largestFirstForce = 5000.0;  // newtons, for a host who weighs in kilograms
    constexpr double shallow = 1e-3;              // share of the tolerance
    const double metre = solver_.GetWorld() ? 1.0 / solver_.GetWorld()->GetLengthUnit() : 1.0;  // of the host
    return std::ranges::any_of(solver_.GetCollisionRules(), [&](const auto& rule) {
        const VEQDynCollisionModel* model = rule->GetCollisionModel();
        if (rule->GetType() != CollisionReaction || !model ||
            (model->GetType() != CollisionModelImpact && model->GetType() != CollisionModelArea))
            return false;
        double depth = 0.0, area = 0.0;
        for (const auto& contact : detector_.GetCollisions()) {
            if (contact->GetCollisionRule() != rule.Get()) continue;
            depth = std::max(depth, contact->GetContactInfo().depth);
            area += contact->GetContactInfo().area;
        }
        const double tolerance = rule->GetEffectiveTolerance(configuration_->maxPenetrationDepth);
        const double former = rule->MaxResponseDepth(nullptr, nullptr, VEQDynCollisionRule::eHandedOver);
        if (former != 0.0) return depth == 0.0 && former > shallow * tolerance && former < tolerance;
        if (!(depth > 0.0)) return false;
        const double force = model->GetType() == CollisionModelImpact
                                 ? static_cast<const VEQDynImpactCollisionModel&>(*model).stiffness * depth
                                 : static_cast<const VEQDynAreaCollisionModel&>(*model).stiffness * depth * area;
        return FromImplForce(solver_.GetFactory(), force) > largestFirstForce * metre || depth > shallow * tolerance;
    });
}
