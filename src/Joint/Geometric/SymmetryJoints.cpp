#include "Joint/Geometric/SymmetryJoints.h"

#include <algorithm>

void VEQDynSymmetryJoint::SetReferenceBody(VEQDynPhysical* body) {
    const VEQTYV3Vector direction = GetVector(eDirectionOfReference);
    ForgetChain();
    reference_ = VEQDynPublicRef<VEQDynPhysical>(body);
    Carry(eDirectionOfReference, direction);
    UpdateInternalJoints();
}

VEQTYV3Vector VEQDynSymmetryJoint::GetNormal() const {
    const VEQTYV3Vector direction = GetVector(eDirectionOfReference);
    return MakeAxesAlong(space_ == eNormal ? direction : VEQTYV3Vector(-direction.y, direction.x, 0.0)).along;
}

/// A massless body moves in the plane of symmetry; from there two others go the same way to either side, and each holds
/// one of the bodies.
JointChain VEQDynSymmetryJoint::PlanChain() const {
    JointChain chain(JointChain::eReferenceBody);
    if (!reference_ || reference_ == &GetBodyA() || reference_ == &GetBodyB()) return chain;
    const VEQTYV3Point p = GetPoint(ePointOfA), q = GetPoint(ePointOfB), middle = 0.5 * (p + q);
    const Axes plane = MakeAxesAlong(GetNormal());
    const VEQTYV3Vector upright(0.0, 0.0, 1.0);
    if (space_ == eNormal) {
        chain.Slide(middle, plane.u).Slide(middle, plane.w);
    } else {
        chain.Slide(middle, Cross(plane.along, upright));
    }
    const int inPlane = chain.GetLast();
    chain.Slide(middle, plane.along);
    const int sideA = chain.GetLast();
    chain.From(inPlane).Slide(middle, -plane.along);
    const int sideB = chain.GetLast();
    chain.Tie(sideA, sideB);
    if (space_ == eNormal && turns_ == eFreely) {
        return chain.From(sideA).Swivel(p).End(eBodyA).From(sideB).Swivel(q).End(eBodyB);
    }
    VEQTYV3Vector axis = upright;
    if (space_ == eNormal) {
        axis = Cross(plane.along, GetDirection(eDirectionOfA));
        constexpr double shortest = 1e-6;
        if (!(axis.Normalize() > shortest)) axis = plane.u;
    }
    const int swing = chain.steps.size();
    chain.From(sideA).Turn(p, axis).End(eBodyA).From(sideB).Turn(q, turns_ == eMirrored ? -axis : axis).End(eBodyB);
    if (turns_ != eFreely) chain.Tie(swing, swing + 1);
    return chain;
}

/// The chain tells where the plane of symmetry is by now. Bodies that keep to another plane may lean with the
/// reference, and their points may be apart across that.
void VEQDynSymmetryJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    if (!IsDecomposed()) return;
    const auto& slides = GetElementaryJoints();
    const VEQTYV3Point middle = slides.front()->GetAnchorPoint(), q = GetPoint(ePointOfB);
    const VEQTYV3Vector normal = slides[space_ == eNormal ? 2 : 1]->GetAxis();
    const VEQTYV3Point image = q - 2.0 * Dot(q - middle, normal) * normal;
    VEQTYV3Vector gap = GetPoint(ePointOfA) - image;
    if (space_ == eTrace) {
        const VEQTYV3Vector upright = Cross(normal, slides.front()->GetAxis());
        gap -= Dot(gap, upright) * upright;
    }
    position[0] = gap.Norm();
}
