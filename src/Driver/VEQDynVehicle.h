#pragma once

#include <vector>

#include "Driver/VEQDynWheel.h"
#include "Shapes/VEQDynCompound.h"

class TYVDynFactory;

/// Chassis on wheels, moved by the motion solver as one rigid body. Its shape is a compound: the chassis, then the
/// wheels, each with the ray by which it looks for the ground.
///
/// The contacts of the wheels carry the body and hold it sideways; along the wheels' direction they let it roll. The
/// springs of the suspension move the body over its wheels, which stay where they touch the ground: they act on a unit
/// of mass, and their load counts fifty times, so the body sinks in by fifty times the gravity over the stiffness. What
/// lies on the vehicle does not press them.
///
/// Chassis and wheel bodies of the host show where the parts are; they are no bodies of the simulation themselves.
class VEQDynVehicle final : public VEQDynPhysical {
public:
    explicit VEQDynVehicle(VEQMemAllocator& allocator) : VEQDynPhysical(allocator, nullptr, nullptr) {
        hasOwnMotion_ = true;
    }

    VEQDynPhysical* GetChassis() const { return chassis_.Get(); }
    void SetChassisBody(VEQDynPhysical& chassis) { chassis_ = VEQDynPublicRef<VEQDynPhysical>(&chassis); }
    /// With more than four wheels no wheel acts.
    void AddWheel(VEQDynWheel& wheel) { wheels_.push_back({VEQDynPublicRef<VEQDynWheel>(&wheel)}); }
    int GetNbWheels() const { return wheels_.size(); }
    VEQDynWheel* GetWheel(int i) const { return i >= 0 && i < GetNbWheels() ? At(i).wheel.Get() : nullptr; }

    /// Builds shape and inertia from the bodies of chassis and wheels, and keeps where these stand to each other.
    void Initialize(TYVDynFactory& factory);

    /// What the next step begins with besides the motion of the whole, for snapshots. The parts take their places when
    /// it is set.
    std::vector<WheelState> GetWheelStates() const;
    void SetWheelStates(const std::vector<WheelState>& states);
    void KeepParts() override;
    void TakeBackParts() override;

    /// In the last step.
    int GetNbWheelsInContact() const { return nbWheelsInContact_; }
    /// A locked vehicle does not move on its springs.
    void SetTransformationLocked(bool isLocked) { isLocked_ = isLocked; }

    /// A soft body pushes it in the next step by this impulse, at the centre of mass, and this torque.
    void AddCargo(const VEQDynWrench& push) { cargo_ += push; }
    const VEQDynWrench& GetCargo() const { return cargo_; }
    void ResetForces() override;
    /// The step force without that of soft bodies.
    VEQDynWrench GetOwnLoad() const { return GetStepForce() - formerCargo_; }

    void SetPosition(double x, double y, double z) override;
    void SetSolver(Simulation* solver) override;
    bool GetPartContactParameters(double& distance, bool& keep, int feature) const override;
    bool IsContactReductionAllowed() const override { return false; }
    /// One contact for each wheel, the deepest, with the friction of the tyre.
    void ChooseContacts(std::vector<VEQDynRef<VEQDynCollision>>& contacts) override;
    void UpdateForces(double step) override;
    bool MovesBetweenSteps() const override { return true; }
    void Advance(double step) override;

private:
    struct Mounted {
        VEQDynPublicRef<VEQDynWheel> wheel;
        VEQDynPublicRef<VEQDynShape> shape = {};  // its part of the vehicle's; null for a wheel without a shape
    };

    ~VEQDynVehicle() override = default;

    const Mounted& At(int i) const { return wheels_[i]; }
    /// Null while the host has given the vehicle another shape, which has no wheels.
    VEQDynCompound* GetCompound() const;
    /// Whether the body stands for a part of the vehicle. A host may have added it to the solver all the same.
    bool IsShownBy(const VEQDynCollidable* body) const;
    VEQDynWheel* FindWheel(int feature) const;
    VEQDynWheel* FindWheel(const VEQDynCollision& contact) const;
    bool Touch(VEQDynWheel& wheel, VEQDynCollision& contact) const;
    void MoveOnSprings(double step, const VEQDynWrench& load);
    void PlaceWheels();
    void MoveParts(double step);

    VEQDynPublicRef<VEQDynPhysical> chassis_;
    VEQDynPublicRef<VEQDynCompound> compound_;  // made of chassis and wheels
    std::vector<Mounted> wheels_;
    int nbWheelsInContact_ = 0;
    bool isLocked_ = false;
    VEQDynWrench cargo_;        // for the next step: impulses
    VEQDynWrench formerCargo_;  // its part of the step force
    struct Kept {
        std::vector<WheelState> wheels;
        VEQDynWrench stepForce, cargo, formerCargo;
    };
    Kept kept_;  // where the step began
};
