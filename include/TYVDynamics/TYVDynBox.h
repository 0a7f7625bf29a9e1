/*
 * A box shape for collision bodies, sized by three half extents that are set and read as an array
 * or one by one.
 */
#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynBox;

/// Box around the origin of its frame.
class TYVDynBox final : public TYVDynShape {
public:
    using Implementation = VEQDynBox;
    TYVDynBox(VEQDynBox& implementation, TYVDynFactory& factory);

    // Measured from the centre: 1, 2 and 3 make a box of 2 by 4 by 6.
    virtual TYVDynHRESULT SetHalfExtents(const double halfExtents[3]);
    virtual TYVDynHRESULT SetHalfExtents(double hx, double hy, double hz);
    virtual void GetHalfExtents(double halfExtents[3]) const;
    virtual void GetHalfExtents(double& hx, double& hy, double& hz) const;
    virtual VEQDynBox* GetTYVDynBoxImpl() const;
};
