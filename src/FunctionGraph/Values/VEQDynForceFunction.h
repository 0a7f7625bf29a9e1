#pragma once

#include "FunctionGraph/Values/VEQDynPlacementFunction.h"

class VEQDynPositionableNode;

/// Force and torque at the origin and in the axes of a frame. All zero by default, the frame's rotation included.
struct VEQDynForceData {
    VEQTYVTransformation frame{VEQTYV3Vector(), VEQTYV3x3Matrix(0.0)};
    VEQTYV3Vector force;
    VEQTYV3Vector torque;
};

/// Total order of the points of application, forces and torques. The frames' rotations do not count: forces that differ
/// in nothing else are equal.
int Compare(const VEQDynForceData& a, const VEQDynForceData& b);
inline bool operator==(const VEQDynForceData& a, const VEQDynForceData& b) {
    return Compare(a, b) == 0;
}
inline bool operator<(const VEQDynForceData& a, const VEQDynForceData& b) {
    return Compare(a, b) < 0;
}
/// Whether nothing acts, wherever the frame is. The derivative of a force whose frame slides is not zero.
bool IsZero(const VEQDynForceData& f);
inline VEQDynForceData ZeroLike(const VEQDynForceData&) {
    return {};
}
std::uint64_t HashValue(const VEQDynForceData& f);
VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynForceData& f);

/// Function whose value is a force on a body of a mechanism.
class VEQDynForceFunction : public VEQDynTypedFunction<VEQDynForceFunction, VEQDynForceData, eForce> {
public:
    // Those of a force made from parts are the ones it was made from.
    VEQDynFunctionPtr<VEQDynPlacementFunction> GetApplicationFrame() const;
    VEQDynFunctionPtr<VEQDynVector3Function> GetApplicationPoint() const;
    VEQDynFunctionPtr<VEQDynVector3Function> GetForceComponent() const;
    VEQDynFunctionPtr<VEQDynVector3Function> GetTorqueComponent() const;
    /// What the force acts on, as told to `CreateForce`; null for any other force.
    VEQDynPositionableNode* GetNode() const;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynForceFunction, VEQDynForceData, eForce>;

VEQDynFunctionPtr<VEQDynForceFunction> Constant(VEQDynFunctionFactory& factory, const VEQDynForceData& value);
/// The node is not owned. Equal forces on two nodes are two functions.
VEQDynFunctionPtr<VEQDynForceFunction> CreateForce(const VEQDynFunctionPtr<VEQDynPlacementFunction>& frame,
                                                   const VEQDynFunctionPtr<VEQDynVector3Function>& force,
                                                   const VEQDynFunctionPtr<VEQDynVector3Function>& torque,
                                                   VEQDynPositionableNode* node);
