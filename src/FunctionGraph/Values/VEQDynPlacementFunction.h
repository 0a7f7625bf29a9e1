#pragma once

#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

/// Function whose value is a placement p ↦ R p + t of a child frame in its parent. Its derivative carries dR and dt and
/// is no rigid placement.
class VEQDynPlacementFunction : public VEQDynTypedFunction<VEQDynPlacementFunction, VEQTYVTransformation, ePlacement> {
public:
    VEQDynFunctionPtr<VEQDynMatrix3x3Function> GetRotation() const;
    VEQDynFunctionPtr<VEQDynMatrix3x3Function> GetOrientation() const { return GetRotation(); }
    VEQDynFunctionPtr<VEQDynVector3Function> GetTranslation() const;
    VEQDynFunctionPtr<VEQDynVector3Function> GetPosition() const { return GetTranslation(); }
    VEQDynFunctionPtr<VEQDynPlacementFunction> GetInverse() const;

    // From the child frame into the parent frame. The handle is replaced by the moved function.
    void ChildToParent(VEQDynFunctionPtr<VEQDynPlacementFunction>& placement) const;
    void ChildToParent(VEQDynFunctionPtr<VEQDynVector3Function>& point) const;
    void ChildToParentVector(VEQDynFunctionPtr<VEQDynVector3Function>& direction) const;
    void ChildToParentMatrix(VEQDynFunctionPtr<VEQDynMatrix3x3Function>& rotation) const;
    // And back.
    void ParentToChild(VEQDynFunctionPtr<VEQDynPlacementFunction>& placement) const;
    void ParentToChild(VEQDynFunctionPtr<VEQDynVector3Function>& point) const;
    void ParentToChildVector(VEQDynFunctionPtr<VEQDynVector3Function>& direction) const;
    void ParentToChildMatrix(VEQDynFunctionPtr<VEQDynMatrix3x3Function>& rotation) const;

    VEQDynFunctionPtr<VEQDynFunction> TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction* second) override;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynPlacementFunction, VEQTYVTransformation, ePlacement>;

VEQDynFunctionPtr<VEQDynPlacementFunction> Constant(VEQDynFunctionFactory& factory, const VEQTYVTransformation& value);
VEQDynFunctionPtr<VEQDynPlacementFunction> Placement(const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& rotation,
                                                     const VEQDynFunctionPtr<VEQDynVector3Function>& translation);
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Rotation(const VEQDynFunctionPtr<VEQDynPlacementFunction>& placement);
