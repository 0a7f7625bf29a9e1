#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "Frame/HostMessages.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMSSimuIsland.h"

// What the host hears of mechanisms that do not move as they should.

namespace {

/// Those of a joint that is made of others belong to its parts.
bool HasMotor(const VEQDynJoint& joint) {
    VEQDynConstraintRow rows[VEQDynJoint::maxRows];
    const auto drives = [](const VEQDynConstraintRow& row) {
        return row.role == VEQDynConstraintRow::Role::eDrives && row.strength > 0.0;
    };
    return std::ranges::any_of(std::span(rows, joint.BuildRows(1.0, rows)), drives) ||
           std::ranges::any_of(joint.GetElementaryJoints(), [](const auto& part) { return HasMotor(*part); });
}

/// Whoever has no motor need not look for one.
std::string ExplainNoSolution(const VEQDynMSSimuIsland& island) {
    const bool hasMotor =
        std::ranges::any_of(island.GetJoints(), [](const VEQDynJoint* joint) { return HasMotor(*joint); });
    std::string text = "The LCP solver cannot find a valid numerical solution the reason can be:";
    const auto add = [&text](const char* reason) { text.append("\n              \t- ").append(reason); };
    if (hasMotor)
        add("A motor try to break a mecanism (user limit, mechanical limit), you should try to reduce the max force on "
            "the motor.");
    add("The mechanical system is in a singular or asymptotic configuration, this model may be is not valid "
        "physicaly.");
    if (hasMotor)
        add("A motor is opposite to a collision, you should try to reduce the max force on the motor or reduce the "
            "timestep.");
    add("The number of iteration allowed is to small, try to increase it SetConvergenceMaxNumberIteration "
        "(`TYVDynSolver::SetMaxIterations`)");
    return text;
}

/// With the name of a body of the mechanism that the host knows.
std::string AddName(const char* text, const VEQDynRRTree& tree) {
    const auto& links = tree.GetEquations().GetParts().links;
    const auto known = std::ranges::find_if(links, [](const auto& link) { return link.body->GetPublicObject(); });
    return known == links.end() ? text : AddName(text, *known->body);
}

}  // namespace

/// A turn of a joint that turns freely is no coordinate that could be tied to another one.
void MechanismTrees::ReportIdleCouplings() const {
    for (const DofRelation& relation : relations_) {
        VEQDynConstraintRow rows[VEQDynJoint::maxRows];
        const bool isMember = std::ranges::all_of(
            relation.joints, [](VEQDynJoint* joint) { return joint->GetOriginalJoint(false).motionIndex >= 0; });
        if (!isMember || relation.coupling->isHeldByTree || relation.coupling->isOff ||
            relation.coupling->BuildRows(1.0, rows) > 0)
            continue;
        solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_DOF_INDEX,
                            AddName("A relation joint ties a degree of freedom that cannot be tied, and does nothing",
                                    relation.coupling->GetOriginalJoint(false))
                                .c_str(),
                            relation.coupling->GetPublicObject());
    }
}

void TreeSimulator::ReportFailure(const VEQDynRRTree& tree) const {
    const TYVDynDAEFlagEnum flag = tree.HasGivenUp() ? TYVDynDAEFlagCONV_FAIL : tree.GetExactIntegration().GetFlag();
    const auto tell = [&](TYVDynMessageID id, const char* text, auto value) {
        SendData(solver_, TYVDynMessageLevel_FATAL, id, AddName(text, tree), std::make_shared<decltype(value)>(value));
    };
    if (!FollowsMotion() || flag >= 0) {
        solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_FAILED,
                            AddName("ForwardDynamicsLagrangian errro in resolution ", tree).c_str(), nullptr);
    } else if (flag == TYVDynDAEFlagCONV_FAIL) {
        tell(TYVDynMessageID_SOLVER_DASSL_CONVERGENCE_FAILED, "Dassl convergence error", flag);
    } else if (flag == TYVDynDAEFlagILL_INPUT) {
        tell(TYVDynMessageID_SOLVER_FAILED, "DAE solver cannot advance in time anymore. ", solver_.GetTime());
    } else {
        tell(TYVDynMessageID_SOLVER_FAILED, "Dassl error ", flag);
    }
}

/// Contacts whose impulses were not found exactly go on all the same, and the next steps find the rest. That matters
/// where it may have taken bodies as deep into each other in a single step as the host permits at all.
bool TreeSimulator::IsHarmless(BoundedImpulses::Outcome outcome, double h) const {
    return outcome >= BoundedImpulses::eApproximate && boundedForces_.MeasureStraying(h) <= solver_.GetPermittedDepth();
}

/// Each once, until it is over.
void TreeSimulator::ReportTroubles(const VEQDynMSSimuIsland* island) {
    const auto [outcomes, failed] = std::exchange(troubles_, {});
    for (int i = 0; island && i <= BoundedImpulses::eUnsolved; ++i) {
        if (outcomes[i]) Report(static_cast<BoundedImpulses::Outcome>(i), *island);
    }
    for (VEQDynRRTree* tree : trees_) {
        if (!tree->IsActive()) continue;
        const bool hasFailed = std::ranges::find(failed, tree) != failed.end();
        if (!std::exchange(tree->hasFailed, hasFailed) && hasFailed) ReportFailure(*tree);
    }
}

/// How badly the forces of a step could be found: once as long as the mechanism stays as it is. What takes a body to a
/// place from outside lets go where a stop is in the way, which is no contradiction.
void TreeSimulator::Report(BoundedImpulses::Outcome outcome, const VEQDynMSSimuIsland& island) const {
    const auto isKeyframe = [](const VEQDynJoint* joint) {
        return joint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
    };
    if (outcome == BoundedImpulses::eContradicting && std::ranges::any_of(island.GetJoints(), isKeyframe)) return;
    const auto tell = [&](TYVDynMessageLevel level, TYVDynMessageID id, const char* text) {
        if (!steps_.empty() && !std::exchange(steps_.front()->GetTree().mayTell[outcome], false)) return;
        const std::string named = steps_.empty() ? text : AddName(text, steps_.front()->GetTree());
        solver_.SendMessage(level, id, named.c_str(), nullptr);
    };
    switch (outcome) {
        case BoundedImpulses::eSettled:
            return;
        case BoundedImpulses::eContradicting:
            return tell(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_LCP_CANNOT_FIND_A_SOLUTION,
                        ExplainNoSolution(island).c_str());
        case BoundedImpulses::eApproximate:
            return tell(TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_COLLISION_CANNOT_FIND_A_SOLUTION_QK,
                        "Cannot find an exact solution with LCP , MAX iteration reached ");
        case BoundedImpulses::eUnsolved:
            return tell(TYVDynMessageLevel_WARNING,
                        TYVDynMessageID_SOLVER_COLLISION_CANNOT_FIND_A_SOLUTION_WITH_FRICTION,
                        "Cannot find a solution with friction");
    }
}

/// They may be many where all is well.
void VEQDynMotionSolverImpSC::ReportCrowds() {
    constexpr int tooMany = 1000;
    int nbContacts = 0;
    for (const auto& island : islands_) {
        if (!island->hasSolution) nbContacts = std::max(nbContacts, static_cast<int>(island->GetContacts().size()));
    }
    const bool isTooMuch = nbContacts >= tooMany;
    if (!std::exchange(hasToldOfCrowd_, isTooMuch) && isTooMuch) {
        SendData(solver_, TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_TOO_MUCH_COLLISION, "Too much collision",
                 std::make_shared<int>(nbContacts));
    }
}

void TreeSimulator::ReportSingularity(VEQDynRRTree& tree) const {
    const VEQDynRRTree::Ranks ranks = tree.TakeSingularRanks();
    if (ranks.singular == ranks.usual) return;
    const std::string text = "Singular Configuration of system : SVD and gauss have different rank result" +
                             std::to_string(ranks.singular) + "!=" + std::to_string(ranks.usual);
    solver_.SendMessage(TYVDynMessageLevel_INFO, TYVDynMessageID_SOLVER_RANK_WARNING,
                        AddName(text.c_str(), tree).c_str(), nullptr);
}
