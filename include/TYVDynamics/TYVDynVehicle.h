#pragma once

#include <TYVDynamics/TYVDynPhysical.h>

class TYVDynRigidBody;
class TYVDynSolver;
class TYVDynWheel;
class VEQDynVehicle;

/// Car on up to four wheels.
///
/// Make bodies for the chassis and for each wheel and put them where they belong, but don't add them to the solver:
/// they show where the parts of the vehicle are. Then make wheels and vehicle, describe the wheels and add them, call
/// `Initialize`, and add the vehicle to the solver. Give the vehicle a material, too: it does not take that of its
/// chassis, and what has none rebounds with half its speed.
///
/// The springs move the vehicle while four wheels touch the ground.
class TYVDynVehicle final : public TYVDynPhysical {
public:
    using Implementation = VEQDynVehicle;
    TYVDynVehicle(VEQDynVehicle& implementation, TYVDynFactory& factory);

    /// Null is ignored.
    virtual void AddWheel(TYVDynWheel* wheel);
    virtual int GetNbWheels() const;
    /// Null when there is no such wheel.
    virtual TYVDynWheel* GetWheel(int i) const;
    virtual TYVDynRigidBody* GetChassis() const;
    /// Gives the vehicle the chassis's inertia, and a shape of all its parts. A vehicle that has not been placed yet
    /// goes to its chassis.
    virtual void Initialize(TYVDynSolver* solver);
    virtual VEQDynVehicle& GetTYVDynVehicleImpl() const;
};
