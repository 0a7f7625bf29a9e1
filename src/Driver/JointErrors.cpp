#include "Driver/JointErrors.h"

#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynMessage.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>

#include "Driver/VEQDynSolver.h"
#include "Frame/HostMessages.h"
#include "Frame/UnitScaling.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"

namespace {

/// Whether it belongs to a mechanism that cannot be put together, in steps of any length.
bool HasGivenUp(const VEQDynJoint& joint) {
    return joint.GetTree() && joint.GetTree()->HasGivenUp();
}

/// How far and how much a joint's frames are apart that its mechanism has to hold together.
struct JointError {
    VEQTYV3Vector offset, turn;

    bool Exceeds(double linear, double angular) const { return offset.Norm() > linear || turn.Norm() > angular; }
};

/// Of a joint that is made of others, the worst offset and the worst turn count. One that holds nothing has no error.
JointError MeasureError(const VEQDynJoint& joint) {
    JointError worst;
    const auto note = [](const VEQTYV3Vector& error, VEQTYV3Vector& largest) {
        if (error.SquareNorm() > largest.SquareNorm()) largest = error;
    };
    for (const auto& part : joint.GetElementaryJoints()) {
        const JointError error = MeasureError(*part);
        note(error.offset, worst.offset);
        note(error.turn, worst.turn);
    }
    if (joint.IsDecomposed() || !joint.HoldsPlaces()) return worst;
    double position[6];
    joint.GetRelativePosition(position);
    return {{position[0], position[1], position[2]}, {position[3], position[4], position[5]}};
}

/// Its coordinates have led one of its bodies, and they leave no error. Where it closes a loop, they only lead a part
/// of one.
bool FitsExactly(const VEQDynJoint& joint) {
    const auto hasLed = [&](const VEQDynPhysical& body) {
        return body.tree && body.tree->HoldsBodies() && !body.tree->HasModes() &&
               body.tree->GetEquations().GetParts().links[body.link].joint == &joint;
    };
    return hasLed(joint.GetBodyA()) || hasLed(joint.GetBodyB());
}

}  // namespace

bool JointErrors::AreTooLarge() const {
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    if (!configuration || !configuration->daeOptionFlag) return false;
    return std::ranges::any_of(solver_.GetMotionSolver().GetJoints(), [&](const auto& joint) {
        return !HasGivenUp(*joint) &&
               MeasureError(*joint).Exceeds(configuration->linearTolerance, configuration->angularTolerance);
    });
}

void JointErrors::NoteStep() {
    const bool isChecked = solver_.GetConfiguration() && solver_.GetConfiguration()->daeOptionFlag;
    for (const auto& joint : solver_.GetMotionSolver().GetJoints()) {
        if (FitsExactly(*joint)) continue;
        NoteErrors(*joint);
        if (isChecked) Report(*joint);
    }
}

void JointErrors::NoteErrors(const VEQDynJoint& joint) {
    const auto [offset, turn] = MeasureError(joint);
    largestOffset_ = std::max(largestOffset_, offset.Norm());
    largestTurn_ = std::max(largestTurn_, turn.Norm());
}

void JointErrors::NoteOpen(const std::vector<const VEQDynJoint*>& joints, bool isNewModel) {
    constexpr double nearer = 0.99;  // share of the error that a step leaves where a joint still closes
    std::vector<OpenJoint> former = std::exchange(open_, {});
    for (const VEQDynJoint* joint : joints) {
        NoteErrors(*joint);
        const auto [offset, turn] = MeasureError(*joint);
        OpenJoint& open = open_.emplace_back(joint, offset.Norm(), turn.Norm(), false);
        const auto before = std::ranges::find(former, joint, &OpenJoint::joint);
        if (before == former.end()) continue;
        open.isTold = before->isTold && !isNewModel;
        const bool isNearing = open.offset < nearer * before->offset || open.turn < nearer * before->turn;
        if (open.isTold || isNearing) continue;
        Report(*joint);
        open.isTold = true;
    }
}

void JointErrors::Report(const VEQDynJoint& joint) const {
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    if (!configuration || !solver_.IsMessageLevelActive(TYVDynMessageLevel_ERROR)) return;
    const auto [offset, turn] = MeasureError(joint);
    TYVDynJointError error = {};
    for (const int i : {0, 1, 2}) {
        error.errors[i] = FromImplDistance(solver_.GetFactory(), offset[i]);
        error.errors[3 + i] = turn[i];
    }
    error.isLinearBroken = offset.Norm() > configuration->linearTolerance;
    error.isAngularBroken = turn.Norm() > configuration->angularTolerance;
    error.joint = static_cast<TYVDynJoint*>(joint.GetPublicObject());
    const auto report = [&](const char* kind, const double* e) {
        char numbers[96];
        std::snprintf(numbers, sizeof(numbers), "%.17g, %.17g, %.17g", e[0], e[1], e[2]);
        const std::string name = error.joint ? joint.GetUniqueStringId().GetText() : "";
        // The host may have let go of the joint by the time that he hears of it.
        using Kept = std::pair<TYVDynJointError, VEQDynPublicRef<VEQDynJoint>>;
        const auto kept = std::make_shared<Kept>(error, error.joint ? &error.joint->GetTYVDynJointImpl() : nullptr);
        SendData(solver_, TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN,
                 "This joint " + name + " break the " + kind + " tolerance. " + numbers, {kept, &kept->first});
    };
    if (error.isLinearBroken) report("linear", error.errors);
    if (error.isAngularBroken) report("angular", error.errors + 3);
}

bool JointErrors::IsBroken(const VEQDynJoint& joint, double size) const {
    constexpr double misfit = 1e-3, tilt = 1e-2;  // far more than what rounded coordinates do
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    return MeasureError(joint).Exceeds(std::max(configuration ? configuration->linearTolerance : 0.0, misfit * size),
                                       std::max(configuration ? configuration->angularTolerance : 0.0, tilt));
}
