#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynCapsule;

/// Hull of two balls on the z axis of its frame: the first at −half-length, the second at +half-length. Where one ball
/// would swallow the other, the half-length becomes their mean radius; the setters do so as soon as the radii differ by
/// the half-length.
class TYVDynCapsule final : public TYVDynShape {
public:
    using Implementation = VEQDynCapsule;
    TYVDynCapsule(VEQDynCapsule& implementation, TYVDynFactory& factory);

    virtual TYVDynHRESULT SetHalfLength(double halfLength);
    virtual TYVDynHRESULT SetRadii(double radius1, double radius2);
    virtual double GetHalfLength() const;
    virtual double GetRadius1() const;
    virtual double GetRadius2() const;
    virtual VEQDynCapsule* GetTYVDynCapsuleImpl() const;
};
