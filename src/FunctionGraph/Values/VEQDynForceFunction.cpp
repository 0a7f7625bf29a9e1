/*
 * Puts a frame, a force and a torque together into one graph function and takes them apart again.
 * CreateForce makes the node and stores with it what the force acts on; the accessors return the
 * original parts of such a node, and for another force they add a node that reads the part from
 * the value. Derivatives are forces too, made from the derivatives of the parts. Compare,
 * HashValue and IsZero at the top set when two force values count as the same and when one counts
 * as nothing.
 */
#include "FunctionGraph/Values/VEQDynForceFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"

using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;
using Frame = VEQDynFunctionPtr<VEQDynPlacementFunction>;
using Force = VEQDynFunctionPtr<VEQDynForceFunction>;

namespace {

/// What tells forces apart, in the order of comparison.
std::array<double, 9> KeyOf(const VEQDynForceData& f) {
    const VEQTYV3Vector& point = f.frame.GetVector();
    // Sorted by axis first, not by quantity: all x components come before any y. Of two forces
    // whose points differ only in y, the one with force.x = 1 comes before the one with force.x =
    // 2, whatever their point.y.
    return {point.x, f.force.x, f.torque.x, point.y, f.force.y, f.torque.y, point.z, f.force.z, f.torque.z};
}

}  // namespace

int Compare(const VEQDynForceData& a, const VEQDynForceData& b) {
    return CompareNumbers(KeyOf(a).data(), KeyOf(b).data(), 9);
}
// Has to use the same key as Compare. If the rotation went into the hash alone, forces that
// compare equal could hash differently.
std::uint64_t HashValue(const VEQDynForceData& f) {
    return HashNumbers(KeyOf(f).data(), 9);
}
bool IsZero(const VEQDynForceData& f) {
    // Only the derivative of a frame has no rotation at all.
    const bool isRateOfSlidingFrame = IsZero(f.frame.GetMatrix()) && !IsZero(f.frame.GetVector());
    // The point does not matter for an ordinary frame: no force and no torque at (1, 2, 3) is
    // zero. With an all-zero rotation and the translation (1, 0, 0) the value is a rate of change
    // of the frame, and it is kept although nothing acts.
    return IsZero(f.force) && IsZero(f.torque) && !isRateOfSlidingFrame;
}
VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynForceData& f) {
    return stream << "{" << f.frame << ", " << f.force << ", " << f.torque << "}";
}

template class VEQDynTypedFunction<VEQDynForceFunction, VEQDynForceData, eForce>;

namespace Operation {

struct CompositeForce : Rule<eCompositeForce, Force, Placement, Vector3, Vector3> {
    VEQDynPositionableNode* node;

    explicit CompositeForce(VEQDynPositionableNode* n) : node(n) {}
    // The node is told apart by its pointer alone; as const void* it fits the Compare and
    // HashValue overloads for pointers.
    auto Key() const { return std::tuple(static_cast<const void*>(node)); }
    static VEQDynForceData Value(const VEQTYVTransformation& frame, const VEQTYV3Vector& force,
                                 const VEQTYV3Vector& torque) {
        return {frame, force, torque};
    }
    Ptr<Force> Derivative(const Ptr<Force>&, const Ptr<Placement>&, const Ptr<Vector3>&, const Ptr<Vector3>&,
                          const Ptr<Placement>& dframe, const Ptr<Vector3>& dforce, const Ptr<Vector3>& dtorque) const {
        // The node is handed on, so the derivative is a force on the same body.
        return CreateForce(dframe, dforce, dtorque, node);
    }
};

struct ApplicationPoint : Rule<eApplicationPoint, Placement, Force> {
    static VEQTYVTransformation Value(const VEQDynForceData& f) { return f.frame; }
    // The frame of the derivative is a rate and not a placement: where the frame only slides, its
    // rotation part is zero.
    static Ptr<Placement> Derivative(const Ptr<Placement>&, const Ptr<Force>&, const Ptr<Force>& df) {
        return df->GetApplicationFrame();
    }
};

struct ForceComponent : Rule<eForceComponent, Vector3, Force> {
    static VEQTYV3Vector Value(const VEQDynForceData& f) { return f.force; }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Force>&, const Ptr<Force>& df) {
        return df->GetForceComponent();
    }
};

struct TorqueComponent : Rule<eTorqueComponent, Vector3, Force> {
    static VEQTYV3Vector Value(const VEQDynForceData& f) { return f.torque; }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Force>&, const Ptr<Force>& df) {
        return df->GetTorqueComponent();
    }
};

}  // namespace Operation

Force Constant(VEQDynFunctionFactory& factory, const VEQDynForceData& value) {
    return CreateConstantNode<VEQDynForceFunction>(factory, value);
}
Force CreateForce(const Frame& frame, const Vector& force, const Vector& torque, VEQDynPositionableNode* node) {
    return CreateOperatorNode(Operation::CompositeForce(node), frame, force, torque);
}

Frame VEQDynForceFunction::GetApplicationFrame() const {
    // The positions 0, 1 and 2 in the accessors follow the order frame, force, torque in which
    // CreateForce passes its arguments.
    if (GetOperation() == eCompositeForce) return GetTypedArgument<VEQDynPlacementFunction>(0);
    return CreateOperatorNode(Operation::ApplicationPoint(), Force::Cast(this));
}
Vector VEQDynForceFunction::GetApplicationPoint() const {
    return GetApplicationFrame().GetTranslation();
}
Vector VEQDynForceFunction::GetForceComponent() const {
    if (GetOperation() == eCompositeForce) return GetTypedArgument<VEQDynVector3Function>(1);
    return CreateOperatorNode(Operation::ForceComponent(), Force::Cast(this));
}
Vector VEQDynForceFunction::GetTorqueComponent() const {
    if (GetOperation() == eCompositeForce) return GetTypedArgument<VEQDynVector3Function>(2);
    return CreateOperatorNode(Operation::TorqueComponent(), Force::Cast(this));
}
VEQDynPositionableNode* VEQDynForceFunction::GetNode() const {
    // This test must come before the cast: only a node made by the CompositeForce rule holds that
    // operation data, and a constant or a variable has none to read.
    if (GetOperation() != eCompositeForce) return nullptr;
    return static_cast<const VEQDynTemplateFunctionBase<Operation::CompositeForce>&>(*this).GetOperationData().node;
}
