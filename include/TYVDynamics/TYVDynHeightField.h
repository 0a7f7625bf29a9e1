#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynHeightField;

/// Terrain: heights z over a regular grid of nodes that covers −hx ≤ x ≤ hx, −hy ≤ y ≤ hy of its frame.
class TYVDynHeightField final : public TYVDynShape {
public:
    using Implementation = VEQDynHeightField;
    TYVDynHeightField(VEQDynHeightField& implementation, TYVDynFactory& factory);

    virtual TYVDynHRESULT SetHeight(int i, int j, double height);
    /// For a node that does not exist the results are 0.
    virtual TYVDynHRESULT GetHeight(int i, int j, double& height) const;
    virtual TYVDynHRESULT GetNodePosition(int i, int j, double& x, double& y, double& z) const;
    virtual void GetNbNodes(int& nx, int& ny) const;
    virtual void GetHalfSizes(double& hx, double& hy) const;
    virtual void GetCellSizes(double& dx, double& dy) const;
    virtual VEQDynHeightField* GetTYVDynHeightFieldImpl() const;
};
