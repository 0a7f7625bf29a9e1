#include <algorithm>
#include <string>

#include "Driver/VEQDynSolver.h"
#include "Joint/VEQDyn6DoFJoint.h"
#include "Solvers/VEQDynMotionSolverImpSC.h"

// What the step of mechanisms in joint coordinates has besides: it is done again, shorter, when its result is too
// rough.

namespace {

/// Largest linear and angular error of a joint that its mechanism has to hold; a joint that holds nothing has none. Of
/// a joint that is made of others the worst of these counts.
std::pair<double, double> MeasureError(const VEQDynJoint& joint, double (&position)[6]) {
    std::fill_n(position, 6, 0.0);
    std::pair worst(0.0, 0.0);
    for (const auto& part : joint.GetElementaryJoints()) {
        double ofPart[6];
        const std::pair error = MeasureError(*part, ofPart);
        if (error > worst) std::copy_n(ofPart, 6, position);
        worst = std::max(worst, error);
    }
    if (joint.IsDecomposed()) return worst;
    if (joint.GetJointType() == e6DoF) {
        const auto& general = static_cast<const VEQDyn6DoFJoint&>(joint);
        bool isFree = true;
        for (int i = 0; i < 6; ++i)
            isFree &= general.IsDofConstrained(i) == 0;
        if (isFree) return {0.0, 0.0};
    }
    joint.GetRelativePosition(position);
    return {VEQTYV3Vector(position[0], position[1], position[2]).Norm(),
            VEQTYV3Vector(position[3], position[4], position[5]).Norm()};
}

}  // namespace

bool VEQDynSolver::IsSunkTooDeep() const {
    return detector_.GetMaxPenetrationRatio(configuration_->maxPenetrationDepth) > 1.0;
}

bool VEQDynSolver::AreJointsOpen() const {
    if (!configuration_->daeOptionFlag) return false;
    return std::ranges::any_of(motionSolver_->GetJoints(), [&](const auto& joint) {
        double position[6];
        const auto [linear, angular] = MeasureError(*joint, position);
        return linear > configuration_->linearTolerance || angular > configuration_->angularTolerance;
    });
}

/// Takes the step back and chooses a shorter one; false when the step holds.
bool VEQDynSolver::ShortenStep(int status) {
    const bool canShorten = IsVariableTimeStepEnabled() && configuration_ &&
                            variableStep_.GetCurrent() > variableStep_.GetMinimum() * (1.0 + 1e-9);
    if (!canShorten) return false;
    DetectCollisions();
    double share = 1.0;
    if (status == -1 || IsSunkTooDeep()) {
        share = 0.1;
    } else if (status == 1 || AreJointsOpen()) {
        share = 0.6;
    }
    if (share == 1.0) return false;
    variableStep_.SetTimeStep(share * substep_);
    if (!variableStep_.HasStepChanged()) return false;
    mechanisms_->TakeBackStep();
    substep_ = outputStep_ = variableStep_.GetCurrent();
    return true;
}

void VEQDynSolver::ReportTolerances() {
    if (!configuration_ || !configuration_->daeOptionFlag || !IsMessageLevelActive(TYVDynMessageLevel_ERROR)) return;
    for (const auto& joint : motionSolver_->GetJoints()) {
        double position[6];
        const auto [linear, angular] = MeasureError(*joint, position);
        const auto report = [&](const char* kind, int first) {
            std::string text =
                "This joint " + joint->GetUniqueStringId().GetText() + " break the " + kind + " tolerance. ";
            for (int i = first; i < first + 3; ++i)
                text += std::to_string(position[i]) + (i < first + 2 ? ", " : "");
            joint->SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN, text.c_str());
        };
        if (linear > configuration_->linearTolerance) report("linear", 0);
        if (angular > configuration_->angularTolerance) report("angular", 3);
    }
}
