#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynObject.h>

class VEQDynWorld;

/// Surroundings of a simulation: gravity, and a box that bounds it. What leaves the box no longer moves or collides;
/// planes end there. A message says so when that happens to the first one.
///
/// A new world has gravity 9.81 m/s² along −z and a box of 200 m a side around the origin, in the length unit that it
/// was created with. Without a unit it counts in metres: a host in millimetres then gets a box of 20 cm, and whatever
/// lies more than 100 of its units from the origin stands still.
class TYVDynWorld final : public TYVDynObject {
public:
    /// Code of operations that change nothing: a dimension below the factory's minimum.
    static constexpr TYVDynHRESULT tooSmall = 1;

    using Implementation = VEQDynWorld;
    TYVDynWorld(VEQDynWorld& implementation, TYVDynFactory& factory);

    void ScaleDistance(double factor) override;
    void TranslateOrigin(double x, double y, double z) override;

    /// A change wakes everything.
    virtual void SetGravity(double gx, double gy, double gz);
    virtual void GetGravity(double* gx, double* gy, double* gz) const;
    virtual void SetBoxCenter(double x, double y, double z);
    virtual void GetBoxCenter(double* x, double* y, double* z) const;
    /// Whole lengths of the sides.
    virtual TYVDynHRESULT SetBoxSize(double sx, double sy, double sz);
    virtual void GetBoxSize(double* sx, double* sy, double* sz) const;
    virtual VEQDynWorld& GetTYVDynWorldImpl() const;
};
