#include "Joint/Couplings/VEQDynCVJoint.h"

#include <algorithm>
#include <cmath>

#include "Model/Simulation.h"

void VEQDynCVJoint::SetReferenceBody(VEQDynPhysical* body) {
    Simulation* solver = motionIndex >= 0 ? GetSolver() : nullptr;
    const VEQDynPublicRef<VEQDynJoint> keptAlive(this);
    if (solver) solver->RemoveJointForNow(*this);
    ReleaseChain();
    if (body && body != &GetBodyA() && body != &GetBodyB()) {
        VEQMemAllocator& allocator = GetMemAllocator();
        AddElementaryJoint(MakeJoint<VEQDynUniversalJoint>(allocator, &GetBodyA(), body, eUniversal));
        AddElementaryJoint(MakeJoint<VEQDynUniversalJoint>(allocator, body, &GetBodyB(), eUniversal));
        if (elementaryJoints_.size() < 2) ReleaseChain();
    }
    if (IsDecomposed()) {
        for (const int i : {0, 1})
            GetPart(i).SetAnchorPoint(points_[i]);
        for (const int i : {0, 2, 3, 1})
            PlaceAxis(i);
    }
    if (solver) solver->AddJointAgain(*this);
}

void VEQDynCVJoint::SetPoint(int i, const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    points_[i] = relativeTo ? relativeTo->GetTransformation() * point : point;
    if (IsDecomposed()) GetPart(i).SetAnchorPoint(points_[i]);
}

void VEQDynCVJoint::SetAxis(int i, const Axis& axis, const VEQDynPositionable* relativeTo) {
    axes_[i] = axis;
    if (relativeTo) {
        const VEQTYV3x3Matrix turn = relativeTo->GetTransformation().GetMatrix();
        axes_[i] = {turn * axis.direction, turn * axis.arm};
    }
    if (IsDecomposed()) PlaceAxis(i);
}

void VEQDynCVJoint::PlaceAxis(int i) {
    const Axis& axis = axes_[i];
    VEQDynUniversalJoint& part = GetPart(i == 0 || i == 2 ? 0 : 1);
    i == 0 || i == 3 ? part.SetFirstAxis(axis.direction, axis.arm) : part.SetSecondAxis(axis.direction, axis.arm);
}

VEQDynPhysical* VEQDynCVJoint::GetReferenceBody() const {
    return IsDecomposed() ? &GetPart(0).GetBodyB() : nullptr;
}

VEQTYVTransformation VEQDynCVJoint::GetFrameAPlacement() const {
    return IsDecomposed() ? GetPart(0).GetFrameAPlacement() : VEQDynJoint::GetFrameAPlacement();
}

VEQTYVTransformation VEQDynCVJoint::GetFrameBPlacement() const {
    return IsDecomposed() ? GetPart(1).GetFrameBPlacement() : VEQDynJoint::GetFrameBPlacement();
}

void VEQDynCVJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    for (const auto& part : elementaryJoints_) {
        double own[6];
        part->GetRelativePosition(own);
        for (int i = 0; i < 6; ++i) {
            if (std::abs(own[i]) > std::abs(position[i])) position[i] = own[i];
        }
    }
}

void VEQDynCVJoint::TranslateOrigin(const VEQTYV3Vector& shift) {
    for (VEQTYV3Point& point : points_)
        point = point + shift;
    VEQDynJoint::TranslateOrigin(shift);
}

void VEQDynCVJoint::ConvertUnits(const UnitChange& units) {
    for (VEQTYV3Point& point : points_)
        point = VEQTYV3Point(units.distance * VEQTYV3Vector(point));
    VEQDynJoint::ConvertUnits(units);
}
