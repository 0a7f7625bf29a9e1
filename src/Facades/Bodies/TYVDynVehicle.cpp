/*
 * Ties a chassis and its wheels into one vehicle. CreateVehicle demands a chassis, wheels are
 * added afterwards, and Initialize settles the placement before it starts the implementation.
 */
#include <TYVDynamics/TYVDynVehicle.h>

#include <TYVDynamics/TYVDynRigidBody.h>
#include <TYVDynamics/TYVDynSolver.h>
#include <TYVDynamics/TYVDynWheel.h>

#include "Driver/VEQDynVehicle.h"
#include "Frame/PublishObject.h"
#include "Frame/UnitScaling.h"

TYVDynVehicle* TYVDynFactory::CreateVehicle(TYVDynRigidBody* chassis, int* error) {
    if (Refuse(error, chassis ? TYVDynCreateError_None : TYVDynCreateError_Missing)) return nullptr;
    auto* vehicle = Create<TYVDynVehicle>(allocator_);
    if (vehicle) vehicle->GetTYVDynVehicleImpl().SetChassisBody(chassis->GetTYVDynPhysicalImpl());
    return vehicle;
}

TYVDynVehicle::TYVDynVehicle(VEQDynVehicle& implementation, TYVDynFactory& factory)
    : TYVDynPhysical(implementation, factory) {}

VEQDynVehicle& TYVDynVehicle::GetTYVDynVehicleImpl() const {
    return static_cast<VEQDynVehicle&>(*GetImplementation());
}

void TYVDynVehicle::AddWheel(TYVDynWheel* wheel) {
    if (wheel) GetTYVDynVehicleImpl().AddWheel(wheel->GetTYVDynWheelImpl());
}

int TYVDynVehicle::GetNbWheels() const {
    return GetTYVDynVehicleImpl().GetNbWheels();
}

TYVDynWheel* TYVDynVehicle::GetWheel(int i) const {
    const VEQDynWheel* wheel = GetTYVDynVehicleImpl().GetWheel(i);
    return wheel ? static_cast<TYVDynWheel*>(wheel->GetPublicObject()) : nullptr;
}

TYVDynRigidBody* TYVDynVehicle::GetChassis() const {
    const VEQDynPhysical* chassis = GetTYVDynVehicleImpl().GetChassis();
    // The chassis was set from a TYVDynRigidBody in CreateVehicle, on which this cast relies.
    return chassis ? static_cast<TYVDynRigidBody*>(chassis->GetPublicObject()) : nullptr;
}

void TYVDynVehicle::Initialize(TYVDynSolver* solver) {
    if (!solver) return;
    VEQDynVehicle& vehicle = GetTYVDynVehicleImpl();
    TYVDynFactory& factory = *GetTYVDynFactory();
    // Converted to host units first, so that the test below is about the host's origin.
    const VEQTYVTransformation placement = FromImplPlacement(factory, vehicle.GetTransformationRef());
    // Exact comparison with the default vector and matrix. A vehicle deliberately put at the
    // origin without rotation therefore counts as not placed and takes the chassis placement.
    const bool isPlaced = placement.GetVector() != VEQTYV3Vector() || !(placement.GetMatrix() == VEQTYV3x3Matrix());
    // Has to precede Initialize, which would otherwise start from the unset placement.
    if (!isPlaced && vehicle.GetChassis()) vehicle.SetTransformation(vehicle.GetChassis()->GetTransformationRef());
    vehicle.Initialize(factory);
}
