#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynCylinder;

/// Cylinder along the z axis of its frame, around the origin.
class TYVDynCylinder final : public TYVDynShape {
public:
    using Implementation = VEQDynCylinder;
    TYVDynCylinder(VEQDynCylinder& implementation, TYVDynFactory& factory);

    virtual TYVDynHRESULT SetHalfHeight(double halfHeight);
    virtual TYVDynHRESULT SetRadius(double radius);
    virtual double GetHalfHeight() const;
    virtual double GetRadius() const;
    virtual VEQDynCylinder* GetTYVDynCylinderImpl() const;
};
