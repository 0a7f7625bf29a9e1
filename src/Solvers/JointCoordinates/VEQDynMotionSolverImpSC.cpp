#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <algorithm>
#include <numbers>
#include <utility>

#include "Frame/LoadTimeSwitches.h"
#include "Joint/Controllers/VEQDynDofController.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/StiffSteps.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Solvers/VEQDynSolverConfig.h"
#include "Support/PrintOut.h"
#include "Support/VEQTYVStream.h"

namespace {

/// Change of a spring's load in a step that equations can follow.
double GetMostChange(const TreeParts& parts, bool isOnlyWay) {
    return StiffSteps::CanFollow(parts, isOnlyWay) ? HUGE_VAL : StiffSteps::leastChange;
}

double GetMostChange(const VEQDynRRTree& tree) {
    return GetMostChange(tree.GetEquations().GetParts(), !TreeSimulator::IsPlain(tree));
}

/// The same for beams of mechanisms whose steps the default mode cannot take. Steps that solve beams with motors and
/// contacts would gain energy where they whirl far. The fewer bodies there are, the less a part of a step takes.
double GetMostChangeOfBeams(const TreeParts& parts) {
    return std::max(GetMostChange(parts, true), 20.0 * StiffSteps::leastChange / parts.links.size());
}

double GetMostChangeOfBeams(const VEQDynRRTree& tree) {
    return TreeSimulator::IsPlain(tree) ? GetMostChange(tree) : GetMostChangeOfBeams(tree.GetEquations().GetParts());
}

/// How far the joint is past the limit; 0 within its range.
double MeasureExcess(const VEQDynDofLimitController& limit) {
    return std::max(limit.IsLower() ? -limit.GetDeltaTarget() : limit.GetDeltaTarget(), 0.0);
}

}  // namespace

VEQDynMotionSolverImpSC::VEQDynMotionSolverImpSC(MotionOwner& solver)
    : MechanismTrees(solver, [&solver](VEQMemAllocator& allocator) {
          return std::make_unique<TreeSimulator>(allocator, solver);
      }) {
    if (Switches.integratorLog.empty()) return;
    // Those who ask for it expect the file, though the integrator writes nothing there.
    VEQTYVStream(VEQTYVString(Switches.integratorLog.c_str())).Flush();
    PrintOut("DASSL debug info will be found in %s\n", Switches.integratorLog.c_str());
}

/// A mechanism moves as a whole.
void VEQDynMotionSolverImpSC::TieBodies() {
    for (const auto& tree : trees_) {
        const VEQDynPhysical* former = nullptr;
        for (const TreeParts::Link& link : tree->GetEquations().GetParts().links) {
            if (!IsMoved(*link.body)) continue;
            if (former) groups_.Join(former->motionIndex, link.body->motionIndex);
            former = link.body;
        }
    }
}

/// The equations follow every spring exactly, but only alone: a motor or a contact that is found for a whole step does
/// not see how a stiff one answers within it. And what is far too fast for the step would take thousands of parts of
/// it. Who follows the motion follows motors, too, and is only disturbed by contacts.
bool VEQDynMotionSolverImpSC::IsElastic(const VEQDynSpringBase& spring, double change) {
    const VEQDynPhysical &a = spring.GetBodyA(), &b = spring.GetBodyB();
    VEQDynRRTree* tree = b.tree && IsMember(b) ? b.tree : IsMember(a) ? a.tree : nullptr;
    if (!tree) return spring.IsAlwaysElastic();
    const bool isBeam = spring.GetSpringType() == eBeam, isLively = change >= noticeableChange;
    const bool isAlone = (isBeam || isLively) && IsAlone(*tree);
    if (spring.IsAlwaysElastic() && !tree->StandsInEquations(spring)) return true;
    if (!isLively || (Follows(*tree) && isAlone)) return false;
    const bool isElastic = !isAlone && change > VEQDynSpringBase::mostChange && !isBeam;
    tree->answersInStep |= !isElastic;
    return isElastic;
}

/// Where the equations do not follow springs, the mechanism takes the step as in the default mode. Plain forces, which
/// are the same throughout it, would drive what whips about.
void VEQDynMotionSolverImpSC::TieSpringsTogether() {
    for (const auto& tree : trees_) {
        if (tree->followsSprings) continue;
        for (VEQDynSpringBase* spring : tree->GetEquations().GetParts().springs)
            spring->SetElastic(true);
    }
}

/// Whether nothing acts on a mechanism in this step but springs that its equations can follow. Otherwise they leave it
/// stiff beams, too.
bool VEQDynMotionSolverImpSC::IsAlone(VEQDynRRTree& tree) {
    const auto known = std::ranges::find(livelyTrees_, &tree, &LivelyTree::tree);
    if (known != livelyTrees_.end()) return known->isAlone;
    const TreeParts& parts = tree.GetEquations().GetParts();
    const auto isTooFast = [&](const VEQDynSpringBase* spring) {
        return spring->MeasureLiveliness(GetStep()).change >
               (spring->GetSpringType() == eBeam ? GetMostChangeOfBeams(tree) : GetMostChange(tree));
    };
    const bool isAlone = Follows(tree) ? CanFollow(tree)
                                       : !HasBoundedForces(tree) && std::ranges::none_of(parts.springs, isTooFast) &&
                                             !HasStrainedSprings(parts);
    livelyTrees_.push_back({&tree, isAlone});
    if (Follows(tree) || isAlone) return isAlone;
    const auto isFastLine = [&](const VEQDynSpringBase* spring) {
        return spring->GetSpringType() == eSpring && isTooFast(spring);
    };
    tree.followsSprings &=
        !HasBeams(parts.springs, VEQDynSpringBase::mostChange) && std::ranges::none_of(parts.springs, isFastLine);
    return isAlone;
}

/// Steps that solve stiff springs with the joints leave them bent by what is open, which the equations would give back
/// as energy. So where they hold a noticeable share of what moves has, such steps go on.
bool VEQDynMotionSolverImpSC::HasStrainedSprings(const TreeParts& parts) const {
    constexpr double noticeable = 0.01;
    double stored = 0.0, moving = 0.0;
    for (const VEQDynSpringBase* spring : parts.springs) {
        if (spring->GetElasticMemory().hasFormerRates) stored += spring->MeasureElasticEnergy();
    }
    for (const TreeParts::Link& link : parts.links) {
        if (stored > 0.0 && !link.isPart && IsMoved(*link.body)) moving += link.body->ComputeKineticEnergy();
    }
    return stored > noticeable * moving;
}

/// Whether any of these beams swings by more in a step.
bool VEQDynMotionSolverImpSC::HasBeams(const std::vector<VEQDynSpringBase*>& springs, double most) const {
    return std::ranges::any_of(springs, [&](const VEQDynSpringBase* spring) {
        return spring->GetSpringType() == eBeam && spring->MeasureLiveliness(GetStep(), most).change > most;
    });
}

bool VEQDynMotionSolverImpSC::Follows(const VEQDynRRTree& tree) const {
    return FollowsMotion() && tree.mayBeFollowed;
}

/// Radians a second. What vibrates faster would take an integrator thousands of steps.
static constexpr double fastestFollowed = 2000.0;

bool VEQDynMotionSolverImpSC::MayBeFollowed(const TreeParts& parts) const {
    return !HasBeams(parts.springs, fastestFollowed * GetStep());
}

/// Whether equations can hold the beams of a mechanism.
bool VEQDynMotionSolverImpSC::CanFollowBeams(const TreeParts& parts) const {
    return (FollowsMotion() && MayBeFollowed(parts)) || !HasBeams(parts.springs, GetMostChangeOfBeams(parts));
}

/// Whether all that acts on a mechanism can be followed exactly.
bool VEQDynMotionSolverImpSC::CanFollow(VEQDynRRTree& tree) const {
    const auto isUnfollowed = [&](VEQDynJoint* joint) {
        return (joint->GetBodyA().tree == &tree || joint->GetBodyB().tree == &tree) && !BoundedForces::Follow(*joint);
    };
    const bool canFollow = !IsTouched(tree) && std::ranges::none_of(actingJoints_, isUnfollowed);
    tree.GetStep().GetDrives().ForgetFollowed();
    return canFollow;
}

bool VEQDynMotionSolverImpSC::IsTouched(const VEQDynRRTree& tree) const {
    return tree.IsPushed() || std::ranges::any_of(pairs_, [&](const TouchingPair& pair) {
               return pair.a->tree == &tree || pair.b->tree == &tree;
           });
}

bool VEQDynMotionSolverImpSC::HasBoundedForces(const VEQDynRRTree& tree) const {
    const auto belongs = [&](const VEQDynPhysical& a, const VEQDynPhysical& b) {
        return a.tree == &tree || b.tree == &tree;
    };
    return IsTouched(tree) ||
           std::ranges::any_of(actingJoints_,
                               [&](VEQDynJoint* joint) {
                                   return belongs(joint->GetBodyA(), joint->GetBodyB()) &&
                                          BoundedForces::HasRows(*joint, GetStep());
                               }) ||
           std::ranges::any_of(springs_, [&](const auto& spring) {
               const bool isRow = spring->IsAlwaysElastic() && !tree.StandsInEquations(*spring);
               return isRow && belongs(spring->GetBodyA(), spring->GetBodyB());
           });
}

int VEQDynMotionSolverImpSC::StepBodies(const std::function<void()>& pushByFields) {
    Prepare();
    livelyTrees_.clear();
    const bool isAnother = std::exchange(isAnotherStep_, false) || !IsPartOfStep();
    for (const auto& tree : trees_) {
        tree->answersInStep = tree->HasModes() || tree->GetEquations().HasFormulas();
        tree->GetIntegrator().BeginStep(tree->GetDynamics().GetNbFunctions(), isAnother);
        const TreeParts& parts = tree->GetEquations().GetParts();
        tree->mayBeFollowed = !FollowsMotion() || MayBeFollowed(parts);
        tree->followsSprings = parts.holdsBeams && CanFollowBeams(parts) &&
                               (Follows(*tree) || !HasBeams(parts.springs, GetMostChangeOfBeams(*tree)));
    }
    int status = VEQDynMotionSolverImp::StepBodies(pushByFields);
    ReportCrowds();
    hasFollowedAll_ = std::ranges::all_of(islands_, [](const auto& island) { return island->isFollowed; });
    // Islands are made of bodies that can move: those that only bend go on by themselves.
    const auto isHeld = [](const TreeParts::Link& link) { return link.body->IsFixed(); };
    for (const auto& tree : trees_) {
        if (tree->HasGivenUp()) {
            tree->Rest(GetStep());
            if (!std::exchange(tree->hasFailed, true)) GetSimulator().ReportFailure(*tree);
            status = -1;
        } else if (std::ranges::all_of(tree->GetEquations().GetParts().links, isHeld)) {
            status = TreeSimulator::GetGraver(status, GetSimulator().Advance(*tree, GetStep()));
        }
    }
    for (const auto& joint : joints_) {
        if (!joint->isOff) joint->ReportActiveForces();
    }
    if (!FollowsMotion()) return status;
    unsigned nbJacobians = 0, nbResiduals = 0;
    for (const auto& tree : trees_) {
        nbJacobians += tree->GetExactIntegration().GetNbJacobians();
        nbResiduals += tree->GetExactIntegration().GetNbResiduals();
    }
    solver_.CountSolverCalls(nbJacobians, nbResiduals);
    return status;
}

/// Motors and the like whose forces are constant in a step swing up what vibrates in less than two of them, and what
/// turns on the way, as a thin rod does about itself once it is bent. Who asks for an exact motion does not choose a
/// step for beams that are too stiff to be followed: it has to show how they bend slowly.
double VEQDynMotionSolverImpSC::FindLongestPartOfModes() const {
    constexpr double mostParts = 1000.0;  // a host may give modes of any rate
    double longest = HUGE_VAL;
    for (const auto& tree : trees_) {
        const TreeStep& step = tree->GetStep();
        if (FollowsMotion() && !tree->mayBeFollowed)
            longest = std::min(longest, 2.0 * std::numbers::pi / fastestFollowed);
        if (!tree->HasModes() || !step.isDriven) continue;
        longest = std::min({longest, tree->GetDynamics().FindLongestStepOfModes(), step_ / step.CountWantedParts()});
    }
    return std::max(longest, solver_.GetOutputTimeStep() / mostParts);
}

/// What flies apart by itself is left out: it would only keep its bodies from being followed.
void VEQDynMotionSolverImpSC::AddCollisionResponses(const VEQDynCollisionList& responses) {
    VEQDynMotionSolverImp::AddCollisionResponses(responses);
    if (!FollowsMotion()) return;
    std::erase_if(currentContacts_,
                  [](const auto& contact) { return contact->IsParting() && !FindContactForceLaw(*contact); });
}

void VEQDynMotionSolverImpSC::Rebound(const VEQDynCollisionList& contacts, double leastSpeed) {
    AddCollisionResponses(contacts);
    GatherIslands();
    for (const auto& island : islands_)
        GetSimulator().Rebound(*island, leastSpeed);
    UpdateCollisionRules();
    ForgetContacts();
}

int VEQDynMotionSolverImpSC::UpdateMatrices() {
    Prepare();
    for (const auto& tree : trees_) {
        if (!tree->HasGivenUp()) tree->FindHoldingForces();
    }
    return HasGivenUpAny() ? -1 : 0;
}

bool VEQDynMotionSolverImpSC::HasGivenUpAny() const {
    return std::ranges::any_of(trees_, [](const auto& tree) { return tree->HasGivenUp(); });
}

void VEQDynMotionSolverImpSC::KeepMotion() {
    VEQDynMotionSolverImp::KeepMotion();
    for (const auto& tree : trees_)
        tree->Keep();
    keptExcesses_.clear();
    for (const auto& controller : solver_.GetDofControllers()) {
        if (controller->GetControllerType() != eTYVDynDofLimitController) continue;
        const auto& limit = static_cast<const VEQDynDofLimitController&>(*controller);
        if (limit.IsEnabled()) keptExcesses_.emplace_back(&limit, MeasureExcess(limit));
    }
}

bool VEQDynMotionSolverImpSC::IsLimitViolated() const {
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    constexpr double mostGrowth = 1.2;
    return configuration && std::ranges::any_of(keptExcesses_, [&](const auto& kept) {
               const auto& [limit, before] = kept;
               const bool turns = limit->GetDofKind() == DOF_ROTATE;
               const double tolerance =
                   2.0 * (turns ? configuration->angularTolerance : configuration->linearTolerance);
               const double excess = MeasureExcess(*limit);
               return excess >= tolerance && excess > 0.0 && !(excess <= mostGrowth * before);
           });
}

bool VEQDynMotionSolverImpSC::TakesTooLong() const {
    return std::ranges::any_of(trees_, [](const auto& tree) { return tree->GetIntegrator().HasNothingLeft(); });
}

void VEQDynMotionSolverImpSC::MoveAside() {
    Prepare();
    KeepMotion();
    for (const auto& tree : trees_)
        tree->MoveAside();
}

void VEQDynMotionSolverImpSC::TakeBackStep() {
    for (const auto& tree : trees_)
        tree->TakeBack();
    VEQDynMotionSolverImp::TakeBackStep();
    for (const auto& tree : trees_) {
        if (tree->IsActive()) tree->FollowBodies();
        tree->NoteBodies();
    }
}
