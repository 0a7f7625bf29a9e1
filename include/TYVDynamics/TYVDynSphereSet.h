/*
 * Shape made of balls, each with its own centre and radius, added singly and reached by index.
 */
#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynSphereSet;

/// Union of balls.
class TYVDynSphereSet final : public TYVDynShape {
public:
    using Implementation = VEQDynSphereSet;
    TYVDynSphereSet(VEQDynSphereSet& implementation, TYVDynFactory& factory);

    virtual TYVDynHRESULT AddSphere(double x, double y, double z, double radius);
    /// The last sphere takes its place.
    virtual TYVDynHRESULT RemoveSphere(int i);
    // An index kept from before a removal may name another ball or none, since the last one moves.
    virtual TYVDynHRESULT SetSphere(int i, double x, double y, double z, double radius);
    virtual int GetNbSpheres() const;
    virtual TYVDynHRESULT GetSphere(int i, double& x, double& y, double& z, double& radius) const;
    virtual VEQDynSphereSet* GetTYVDynSphereSetImpl() const;
};
