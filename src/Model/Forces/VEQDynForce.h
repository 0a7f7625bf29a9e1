#pragma once

#include <array>

#include "Model/Forces/VEQDynForceElement.h"
#include "Model/VEQDynPositionable.h"
#include "Model/VEQDynWrench.h"

class VEQDynPhysical;

/// Force and torque on one body, at a frame that is attached to it: a load of the host's, or what a spring does to one
/// of its bodies. It acts while it is among the body's force elements.
///
/// Placements are relative to the positionable that is given with them; null stands for the world.
class VEQDynForce final : public VEQDynForceElement {
public:
    /// Begins without a load, at the body's origin. `isOfSpring`: an element computes the load anew in every step.
    VEQDynForce(VEQMemAllocator& allocator, VEQDynPhysical& body, bool isOfSpring);
    /// False when there was not enough memory.
    bool IsComplete() const { return static_cast<bool>(node_); }

    /// Null once the body has been destroyed.
    VEQDynPhysical* GetPhysical() const { return body_; }
    bool IsOfSpring() const { return isOfSpring_; }

    /// Frame at whose origin the load applies; of this body as a rule.
    VEQDynPositionableNode* GetApplicationNode() const { return node_.Get(); }
    void SetApplicationNode(VEQDynPositionableNode& node);
    /// Moves that frame.
    void SetApplicationPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo);
    VEQTYV3Point GetApplicationPoint() const;
    /// Whose motion takes that frame along; null when it hangs on no body.
    VEQDynPhysical* GetCarrier() const { return node_->FindCarrier(); }
    VEQTYV3Point GetApplicationPointInBody() const;

    /// A load in body axes turns with the body. Changing this does not convert the present load.
    bool isBodyFixed = false;
    /// The equations of motion take the load as it is now, not as parameters.
    bool hasConstantValues = false;

    /// `inBodyFrame` stores the load in body axes even when it is not fixed to the body.
    void SetForce(const VEQTYV3Vector& force, const VEQDynPositionable* relativeTo = nullptr, bool inBodyFrame = false);
    void SetTorque(const VEQTYV3Vector& torque, const VEQDynPositionable* relativeTo = nullptr,
                   bool inBodyFrame = false);
    VEQTYV3Vector GetForce(const VEQDynPositionable* frame = nullptr) const { return ReadLoad(0, frame); }
    VEQTYV3Vector GetTorque(const VEQDynPositionable* frame = nullptr) const { return ReadLoad(3, frame); }

    /// Force (0) or torque (3) as it is stored: in body axes if it is fixed to the body, else in those of the world.
    VEQTYV3Vector GetStoredLoad(int first) const;
    /// Where a formula pushes that drives one of the six components, in the same axes. One that is fixed to the body
    /// has the world's axes as the body found them when the load was made.
    VEQTYV3Vector GetAxisOfFormula(int component) const;

    /// What its spring has carried in the last step, if that was found together with the joints: the load itself has no
    /// part in it.
    VEQDynWrench found;

    /// Two positionables that belong together with the body through this load. Null once they have been destroyed.
    void SetRelatedPositionable(int i, VEQDynPositionable* positionable);
    VEQDynPositionable* GetRelatedPositionable(int i) const { return related_[i].Get(); }
    /// Which takes that along; null when none does.
    VEQDynPhysical* GetRelatedBody(int i) const;

    std::span<VEQDynElementParameter> GetParameters() override { return load_; }
    void WakeBodies() override;

private:
    friend class VEQDynPhysical;

    VEQDynForce(VEQMemAllocator& allocator, bool isOfSpring);
    ~VEQDynForce() override;

    void LetGoOfOwnNode();
    void StoreLoad(int first, VEQTYV3Vector load, const VEQDynPositionable* relativeTo, bool inBodyFrame);
    VEQTYV3Vector ReadLoad(int first, const VEQDynPositionable* frame) const;

    VEQDynPhysical* body_ = nullptr;  // clears this when it is destroyed
    bool isOfSpring_;
    VEQDynPublicRef<VEQDynPositionableNode> node_;
    bool hasOwnNode_ = true;  // made by the constructor
    PositionableWatcher related_[2];
    VEQTYV3x3Matrix axesOfWorld_;  // in those of the body, when the load was made
    std::array<VEQDynElementParameter, 6> load_{
        {{P_Fx, 1, 1}, {P_Fy, 1, 1}, {P_Fz, 1, 1}, {P_Tx, 2, 1}, {P_Ty, 2, 1}, {P_Tz, 2, 1}}};
};
