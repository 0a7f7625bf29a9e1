#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <algorithm>
#include <utility>

#include "Frame/LoadTimeSwitches.h"
#include "Joint/Controllers/VEQDynDofController.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Solvers/VEQDynSolverConfig.h"
#include "Support/PrintOut.h"
#include "Support/VEQTYVStream.h"

namespace {

/// How far the joint is past the limit; 0 within its range.
double MeasureExcess(const VEQDynDofLimitController& limit) {
    return std::max(limit.IsLower() ? -limit.GetDeltaTarget() : limit.GetDeltaTarget(), 0.0);
}

}  // namespace

VEQDynMotionSolverImpSC::VEQDynMotionSolverImpSC(MotionOwner& solver)
    : MechanismTrees(
          solver, [&solver](VEQMemAllocator& allocator) { return std::make_unique<TreeSimulator>(allocator, solver); }),
      choice_(solver) {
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

bool VEQDynMotionSolverImpSC::IsElastic(const VEQDynSpringBase& spring, double change) {
    const VEQDynPhysical &a = spring.GetBodyA(), &b = spring.GetBodyB();
    VEQDynRRTree* tree = b.tree && IsMember(b) ? b.tree : IsMember(a) ? a.tree : nullptr;
    if (!tree) return spring.IsAlwaysElastic();
    const auto hasContacts = [this](const VEQDynRRTree& touched) {
        return std::ranges::any_of(
            pairs_, [&](const TouchingPair& pair) { return pair.a->tree == &touched || pair.b->tree == &touched; });
    };
    return choice_.IsElastic(spring, change >= noticeableChange ? change : 0.0, *tree,
                             {GetStep(), actingJoints_, springs_, hasContacts});
}

void VEQDynMotionSolverImpSC::TieSpringsTogether() {
    for (const auto& tree : trees_)
        StepChoice::TieSprings(*tree);
}

bool VEQDynMotionSolverImpSC::StepBodies(const std::function<void()>& pushByFields) {
    PrepareStep();
    const bool isAnother = std::exchange(isAnotherStep_, false) || !IsPartOfStep();
    for (const auto& tree : trees_) {
        tree->GetIntegrator().BeginStep(tree->GetDynamics().GetNbFunctions(), isAnother);
        choice_.BeginStep(*tree, GetStep());
    }
    bool haveArrived = VEQDynMotionSolverImp::StepBodies(pushByFields);
    ReportCrowds();
    hasFollowedAll_ = std::ranges::all_of(islands_, [](const auto& island) { return island->isFollowed; });
    // Islands are made of bodies that can move: those that only bend go on by themselves.
    const auto isHeld = [](const TreeParts::Link& link) { return link.body->IsFixed(); };
    for (const auto& tree : trees_) {
        if (tree->HasGivenUp()) {
            tree->Rest(GetStep());
            if (!std::exchange(tree->hasFailed, true)) GetSimulator().ReportFailure(*tree);
            haveArrived = false;
        } else if (std::ranges::all_of(tree->GetEquations().GetParts().links, isHeld)) {
            haveArrived &= GetSimulator().Advance(*tree, GetStep());
        }
    }
    for (const auto& joint : joints_) {
        if (!joint->isOff) joint->ReportActiveForces();
    }
    if (!FollowsMotion()) return haveArrived;
    unsigned nbJacobians = 0, nbResiduals = 0;
    for (const auto& tree : trees_) {
        nbJacobians += tree->GetExactIntegration().GetNbJacobians();
        nbResiduals += tree->GetExactIntegration().GetNbResiduals();
    }
    solver_.CountSolverCalls(nbJacobians, nbResiduals);
    return haveArrived;
}

/// Motors and the like whose forces are constant in a step swing up what vibrates in less than two of them, and what
/// turns on the way, as a thin rod does about itself once it is bent. Who asks for an exact motion does not choose a
/// step for beams that are too stiff to be followed: it has to show how they bend slowly.
double VEQDynMotionSolverImpSC::FindLongestPartOfModes() const {
    constexpr double mostParts = 1000.0;  // a host may give modes of any rate
    double longest = HUGE_VAL;
    for (const auto& tree : trees_) {
        const TreeStep& step = tree->GetStep();
        if (FollowsMotion() && !tree->mayBeFollowed) longest = std::min(longest, StepChoice::GetLongestStepOfBeams());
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
