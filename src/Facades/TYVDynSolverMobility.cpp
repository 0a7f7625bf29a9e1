/*
 * Tells the host what freedom the joints of a model leave: the number of degrees of freedom, the
 * motion two bodies keep relative to each other, and the largest joint errors. The mobility
 * queries first pass through Prepare, so that they see the model scaled and prepared. When
 * CreateEquivalentJoint tries out a joint it also calls GetModelDofInfo, and so overwrites the
 * shared dofInfo_.
 */
#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynPhysical.h>
#include <TYVDynamics/TYVDynSolver.h>

#include <algorithm>

#include "Driver/EquivalentJoint.h"
#include "Driver/RelativeMobility.h"
#include "Driver/VEQDynSolver.h"
#include "Facades/HostValues.h"
#include "Facades/MemoryGuard.h"
#include "Joint/VEQDynJoint.h"

// What the joints of a model leave free, told to the host.

namespace {

/// As a step would find the model.
VEQDynSolver& Prepare(const TYVDynSolver& solver) {
    VEQDynSolver& implementation = solver.GetTYVDynSolverImpl();
    TYVDynFactory& factory = *solver.GetTYVDynFactory();
    // The scale is chosen before PrepareModel so that the model is prepared at its final scale. A
    // scaling that is already fixed is left alone.
    if (!factory.IsScalingFixed()) factory.DetectAutomaticScale(implementation.MeasureBodies());
    implementation.PrepareModel();
    return implementation;
}

}  // namespace

// The reference is to the member dofInfo_, which each call clears and fills again, so a caller
// must copy what it wants to keep. Joints without a public object are left out of treeJoints.
const TYVDynSolver::ModelDofInfo& TYVDynSolver::GetModelDofInfo() {
    dofInfo_ = {};
    WithinMemory(*this, [&] {
        const VEQDynMotionSolverImp& motion = Prepare(*this).GetMotionSolver();
        for (const auto& joint : motion.GetJoints()) {
            auto* publicJoint = static_cast<TYVDynJoint*>(joint->GetPublicObject());
            if (publicJoint && joint->isTreeEdge) dofInfo_.treeJoints.push_back(publicJoint);
        }
        dofInfo_.nbDof = motion.GetNbDof();
    });
    return dofInfo_;
}

int TYVDynSolver::CreateEquivalentJoint(TYVDynPhysical* a, TYVDynPhysical* b, double point[3], double axes[3][3],
                                        double directions[3][3], int& nbAxes, int& nbDirections, bool isQuestion) {
    nbAxes = nbDirections = 0;
    std::fill_n(point, 3, 0.0);
    std::fill_n(&axes[0][0], 9, 0.0);
    std::fill_n(&directions[0][0], 9, 0.0);
    if (!a || !b || a == b || !IsRRModeEnabled()) return 0;
    return SpeakAfterwards([&]() -> int {
        Prepare(*this);
        const RelativeMobility mobility =
            RelativeMobility::Measure(a->GetTYVDynPhysicalImpl(), b->GetTYVDynPhysicalImpl());
        const auto copy = [](const std::vector<VEQTYV3Vector>& from, double to[3][3]) {
            for (std::size_t i = 0; i < from.size(); ++i)
                std::copy_n(&from[i].x, 3, to[i]);
            return from.size();
        };
        nbAxes = copy(mobility.axes, axes);
        nbDirections = copy(mobility.directions, directions);
        const VEQTYV3Vector place = FromImplPosition(*GetTYVDynFactory(), mobility.point);
        // With no axis and no direction left, the point stays at the zeros written above.
        if (nbAxes + nbDirections > 0) std::copy_n(&place.x, 3, point);
        if (isQuestion) return mobility.joint;
        const auto joint =
            MakeEquivalentJoint(*GetTYVDynFactory(), a->GetTYVDynPhysicalImpl(), b->GetTYVDynPhysicalImpl(), mobility);
        if (!joint) return 0;
        VEQDynMotionSolverImp& motion = GetTYVDynSolverImpl().GetMotionSolver();
        // The joint is added for a trial. If the number of degrees of freedom stays the same, it
        // takes away nothing that the existing joints had left free, and its kind is returned;
        // otherwise the answer is 0.
        const int nbDofs = motion.GetNbDof();
        motion.AddJoint(*joint);
        const bool isEquivalent = GetModelDofInfo().nbDof == nbDofs;
        motion.RemoveJoint(*joint);
        // Run again after the removal so that dofInfo_ describes the model without the trial
        // joint.
        GetModelDofInfo();
        return isEquivalent ? mobility.joint : 0;
    });
}

bool TYVDynSolver::IsTreeJointRelated(TYVDynJoint* joint) {
    if (!joint || !joint->IsInSolver() || !IsRRModeEnabled()) return false;
    return SpeakAfterwards([&] {
        Prepare(*this);
        const VEQDynJoint& implementation = joint->GetTYVDynJointImpl();
        // True when the joint's two bodies have no relative motion left in the prepared model.
        return RelativeMobility::Measure(implementation.GetBodyA(), implementation.GetBodyB()).joint == eRigid;
    });
}

void TYVDynSolver::GetMaxJointErrors(double& linear, double& angular) const {
    linear = FromImplDistance(*GetTYVDynFactory(), GetTYVDynSolverImpl().GetJointErrors().GetLargestOffset());
    angular = GetTYVDynSolverImpl().GetJointErrors().GetLargestTurn();
}
