#include "FunctionGraph/Values/VEQDynPlacementFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"

using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;
using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;
using Frame = VEQDynFunctionPtr<VEQDynPlacementFunction>;

// (Ra Rb, Ra tb + ta), whose translation is not a product of stored numbers alone.
Frame DifferentiateProduct(const Frame& a, const Frame& b, const Frame& da, const Frame& db) {
    const Matrix3x3 ra = a.GetRotation(), dra = da.GetRotation();
    return Placement(dra * b.GetRotation() + ra * db.GetRotation(),
                     dra * b.GetTranslation() + ra * db.GetTranslation() + da.GetTranslation());
}
// (Rᵀ, −Rᵀ t)
Frame DifferentiateInverse(const Frame& a, const Frame& da) {
    const Matrix3x3 r = Transpose(a.GetRotation()), dr = Transpose(da.GetRotation());
    return Placement(dr, -(dr * a.GetTranslation() + r * da.GetTranslation()));
}

template class VEQDynTypedFunction<VEQDynPlacementFunction, VEQTYVTransformation, ePlacement>;

namespace Operation {

struct RotationTranslationPlacement : Rule<eRotationTranslationPlacement, Placement, Matrix3x3, Vector3> {
    static VEQTYVTransformation Value(const VEQTYV3x3Matrix& r, const VEQTYV3Vector& t) { return {t, r}; }
    static Ptr<Placement> Derivative(const Ptr<Placement>&, const Ptr<Matrix3x3>&, const Ptr<Vector3>&,
                                     const Ptr<Matrix3x3>& dr, const Ptr<Vector3>& dt) {
        return ::Placement(dr, dt);
    }
};

struct Rotation : Rule<eRotation, Matrix3x3, Placement> {
    static VEQTYV3x3Matrix Value(const VEQTYVTransformation& p) { return p.GetMatrix(); }
    static Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<Placement>&, const Ptr<Placement>& dp) {
        return dp.GetRotation();
    }
    static Ptr<Matrix3x3> Rebuild(const Ptr<Placement>& p) { return p.GetRotation(); }
};

struct Translation : Rule<eTranslation, Vector3, Placement> {
    static VEQTYV3Vector Value(const VEQTYVTransformation& p) { return p.GetVector(); }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Placement>&, const Ptr<Placement>& dp) {
        return dp.GetTranslation();
    }
    static Ptr<Vector3> Rebuild(const Ptr<Placement>& p) { return p.GetTranslation(); }
};

}  // namespace Operation

Frame Constant(VEQDynFunctionFactory& factory, const VEQTYVTransformation& value) {
    return CreateConstantNode<VEQDynPlacementFunction>(factory, value);
}
Frame Placement(const Matrix3x3& rotation, const Vector& translation) {
    return CreateOperatorNode(Operation::RotationTranslationPlacement(), rotation, translation);
}
Matrix3x3 Rotation(const Frame& placement) {
    return placement.GetRotation();
}

Matrix3x3 VEQDynPlacementFunction::GetRotation() const {
    if (GetOperation() == eRotationTranslationPlacement) return GetTypedArgument<VEQDynMatrix3x3Function>(0);
    return CreateOperatorNode(Operation::Rotation(), Frame::Cast(this));
}
Vector VEQDynPlacementFunction::GetTranslation() const {
    if (GetOperation() == eRotationTranslationPlacement) return GetTypedArgument<VEQDynVector3Function>(1);
    return CreateOperatorNode(Operation::Translation(), Frame::Cast(this));
}
Frame VEQDynPlacementFunction::GetInverse() const {
    return Inverse(Frame::Cast(this));
}

void VEQDynPlacementFunction::ChildToParent(Frame& placement) const {
    placement = Frame::Cast(this) * placement;
}
void VEQDynPlacementFunction::ChildToParent(Vector& point) const {
    point = GetRotation() * point + GetTranslation();
}
void VEQDynPlacementFunction::ChildToParentVector(Vector& direction) const {
    direction = GetRotation() * direction;
}
void VEQDynPlacementFunction::ChildToParentMatrix(Matrix3x3& rotation) const {
    rotation = GetRotation() * rotation;
}
void VEQDynPlacementFunction::ParentToChild(Frame& placement) const {
    GetInverse()->ChildToParent(placement);
}
void VEQDynPlacementFunction::ParentToChild(Vector& point) const {
    GetInverse()->ChildToParent(point);
}
void VEQDynPlacementFunction::ParentToChildVector(Vector& direction) const {
    direction = Inverse(GetRotation()) * direction;
}
void VEQDynPlacementFunction::ParentToChildMatrix(Matrix3x3& rotation) const {
    rotation = Inverse(GetRotation()) * rotation;
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynPlacementFunction::TryOwnRule(VEQDynOperationEnum operation,
                                                                      VEQDynFunction* second) {
    // An articulated inertia moves into the local frame, so a (b I) is (b a) I and the rules for chains do not hold.
    if (operation != eProduct || second->GetType() != eArticulatedInertia) return nullptr;
    return second->IsZero() ? VEQDynFunctionPtr<VEQDynFunction>(second) : PlainProduct(*this, *second);
}
