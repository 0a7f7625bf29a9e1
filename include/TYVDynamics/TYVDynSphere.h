/*
 * A ball as a shape, given by its radius alone, without a centre, unlike the balls of
 * `TYVDynSphereSet`.
 */
#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynSphere;

class TYVDynSphere final : public TYVDynShape {
public:
    using Implementation = VEQDynSphere;
    TYVDynSphere(VEQDynSphere& implementation, TYVDynFactory& factory);

    virtual TYVDynHRESULT SetRadius(double radius);
    virtual double GetRadius() const;
    virtual VEQDynSphere* GetTYVDynSphereImpl() const;
};
