#pragma once

#include "Deformables/ClothSprings.h"
#include "Frame/VEQDynImplClass.h"

/// Material of cloths and how they are solved. Cloths that were made with the same properties share them. The host's
/// units.
class VEQDynClothProperties final : public VEQDynImplClass {
public:
    struct SpringLaw {
        double stiffness;
        double damping;
    };
    struct Values {
        // Taken over when a cloth is made
        double surfaceDensity = 0.5;
        SpringLaw structural = {500.0, 2.0};
        SpringLaw shear = {200.0, 0.0};
        SpringLaw bending = {20.0, 0.0};

        // Read in every step
        double friction = 0.7f;
        double solverTolerance = 0.01f;
        int maxSolverIterations = 100;
        bool collidesWithItself = false;
        SpringLaw selfCollision = {500.0, 2.0};
        double selfCollisionDistance = 0.2f;
        VEQDynClothSpring::Behaviour springs;
        int integrationScheme = 1;  // 1: backward Euler; others: second order
    };

    explicit VEQDynClothProperties(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, /*named*/ true) {}

    Values values;

private:
    ~VEQDynClothProperties() override = default;
};
