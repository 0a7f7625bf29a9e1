#include <algorithm>
#include <cmath>
#include <vector>

#include "Frame/HostMessages.h"
#include "Joint/Controllers/VEQDynDofController.h"
#include "Joint/VEQDynInitialConditions.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/EquilibriumSearch.h"
#include "Solvers/JointCoordinates/StaticEquilibrium.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/JointCoordinates/VelocityPresolve.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynSolverConfig.h"

// How mechanisms begin: speeds that suit joints, motors and the host, and places where they rest.

template <class Visit>
void VEQDynMotionSolverImpSC::ForEachPresolve(bool withControllers, Visit visit) {
    Prepare();
    for (const auto& tree : trees_) {
        if (tree->HasGivenUp()) continue;
        VelocityPresolve presolve(*tree);
        for (const auto& joint : joints_) {
            if (joint->GetBodyA().tree != tree.get() && joint->GetBodyB().tree != tree.get()) continue;
            if (!joint->isOff && (withControllers || joint->dofControllers.empty())) presolve.AddMotors(*joint);
        }
        visit(presolve);
    }
}

double VEQDynMotionSolverImpSC::MeasureMissingPower() {
    double sum = 0.0;
    ForEachPresolve(false, [&](VelocityPresolve& presolve) { sum += presolve.MeasureMissingPower(); });
    for (const auto& controller : solver_.GetDofControllers())
        sum += std::abs(static_cast<const VEQDynDofController&>(*controller).GetPower());
    return sum;
}

bool VEQDynMotionSolverImpSC::PreSolvePositions(const EquilibriumSearch& search) {
    if (search.method < eSEDefault || search.method > eSESymplecticEuler) return false;
    Prepare();
    if (HasGivenUpAny()) return false;
    KeepMotion();
    if (std::ranges::all_of(trees_, [&](const auto& tree) { return FindEquilibrium(*tree, search); })) return true;
    TakeBackStep();
    return false;
}

bool VEQDynMotionSolverImpSC::FindEquilibrium(VEQDynRRTree& tree, const EquilibriumSearch& search) {
    const std::size_t n = tree.GetEquations().GetNbVelocities();
    std::vector<TYVDynStaticEquilibriumJointStateEnum> states(n, sSEPosition);
    tree.GetStep().ForgetFollowed();
    std::vector<VEQDynJoint*> unfollowed;
    const auto addWithParts = [&](auto& self, VEQDynJoint& joint) -> void {
        unfollowed.push_back(&joint);
        for (const auto& part : joint.GetElementaryJoints())
            self(self, *part);
    };
    for (const auto& joint : joints_) {
        if (joint->isOff) continue;
        if (joint->GetBodyA().tree != &tree && joint->GetBodyB().tree != &tree) continue;
        for (int i = 0; i < joint->GetNbDof(); ++i) {
            int dof = i;
            const VEQDynJoint& owner = joint->GetElementaryJointOfDof(dof);
            const int index = tree.GetEquations().FindDof(owner, dof, false);
            if (index < 0) continue;
            const bool turnsFreely = tree.GetEquations().FindDof(owner, dof, true) < 0;
            states[index] = search.getJointState(*joint, turnsFreely ? 0 : i);
        }
        if (!BoundedForces::Follow(*joint)) addWithParts(addWithParts, *joint);
    }
    const auto changesSpeed = [](auto state) { return state == sSEPositionVelocity || state == sSEVelocity; };
    if (search.method == eSESymplecticEuler && std::ranges::any_of(states, changesSpeed)) return false;
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    constexpr double usual = 1e-4;
    std::vector<double> tolerances(n, configuration ? configuration->linearTolerance : usual);
    for (const TreeEquations::Link& link : tree.GetEquations().GetLinks()) {
        auto tolerance = tolerances.begin() + link.firstVelocity;
        for (const JointStep step : link.kind.steps) {
            if (step >= JointStep::eTurnX && configuration)
                std::fill_n(tolerance, GetNbVelocities(step), configuration->angularTolerance);
            tolerance += GetNbVelocities(step);
        }
    }
    return StaticEquilibrium(tree, states, tolerances, unfollowed).Find();
}

int VEQDynMotionSolverImpSC::Presolve(const VEQDynInitialConditions* conditions) {
    int nbMissing = 0;
    ForEachPresolve(true, [&](VelocityPresolve& presolve) {
        if (conditions) presolve.Add(*conditions);
        nbMissing += presolve.Solve();
    });
    if (nbMissing > 0) {
        solver_.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_PRESOLVE_VELOCITY_FAILED,
                            "Presolve velocity failed may be due to inconsitent input of dof controller (try to remove "
                            "some of the controller )",
                            nullptr);
    }
    if (HasGivenUpAny()) {
        Complain(solver_, TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_PRESOLVE_VELOCITY_FAILED,
                 "ERROR:RunPreSolveVelocityController some variable seems to be redundant !!! ");
        return -1;
    }
    return nbMissing;
}

int VEQDynMotionSolverImpSC::RunInitialConditions(const VEQDynInitialConditions& conditions) {
    const int nbMissing = Presolve(&conditions);
    // Bodies without joints move as they are told.
    for (const auto& [body, angularVelocity] : conditions.GetBodySpins()) {
        if (!body->tree && !body->IsFixed()) body->SetVelocity(body->GetState().linearVelocity, angularVelocity);
    }
    for (const auto& [body, point, velocity] : conditions.GetBodyVelocities()) {
        if (body->tree || body->IsFixed()) continue;
        const VEQTYV3Vector spin = body->GetState().angularVelocity;
        const VEQTYV3Vector arm = body->GetState().comPosition - VEQTYV3Vector(point);
        body->SetVelocity(velocity + Cross(spin, arm), spin);
    }
    for (const auto& entry : conditions.GetBodyVelocities())
        entry.body->WakeUp();
    for (const auto& entry : conditions.GetBodySpins())
        entry.body->WakeUp();
    return nbMissing;
}
