#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include "Frame/Revision.h"
#include "Frame/VEQDynImplClass.h"
#include "Frame/VEQDynRef.h"
#include "Shapes/VEQDynMotor.h"

/// How a surface behaves in contact, and how its values combine with those of the other surface.
class VEQDynMaterial final : public VEQDynImplClass {
public:
    VEQDynMaterial(VEQMemAllocator& allocator, double restitution, double friction)
        : VEQDynImplClass(allocator, true),
          restitution(restitution),
          friction(friction),
          secondFriction(friction),
          dynamicFriction(friction) {}

    double restitution;
    double friction;
    double secondFriction;
    double dynamicFriction;
    bool dynamicFrictionEnabled = false;
    TYVDynMaterialOperator restitutionOperator = TYVDynArithmeticAverage;
    TYVDynMaterialOperator frictionOperator = TYVDynGeometricAverage;

    /// Surface motor, or null.
    VEQDynMotor* GetMotor() const { return motor_.Get(); }
    void SetMotor(VEQDynMotor* motor) {
        motor_ = VEQDynRef<VEQDynMotor>(motor);
        revision.Count();
    }

    Revision revision;

private:
    ~VEQDynMaterial() override = default;

    VEQDynRef<VEQDynMotor> motor_;
};
