/*
 * Offers terrain given by heights on a grid of nodes to the host. Creation checks the counts, then
 * the sizes, then the heights, in that order because the later steps rely on the earlier ones.
 * Afterwards single nodes are reached by a pair of indices, tested with HasNode before each
 * access.
 */
#include <TYVDynamics/TYVDynHeightField.h>

#include <limits>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Shapes/VEQDynHeightField.h"

TYVDynHeightField* TYVDynFactory::CreateHeightField(int nx, int ny, double hx, double hy, const double* heights,
                                                    int* error) {
    // Every node has up to three edges and two triangles, and all of them are numbered.
    const bool isCountable = nx > 0 && ny > 0 && nx <= std::numeric_limits<int>::max() / 6 / ny;
    // Dividing instead of multiplying keeps the test itself from overflowing, and ny > 0 is tested
    // before ny divides. With ny = 1000, nx may be at most 2147483647 / 6 / 1000 = 357913.
    if (Refuse(error, isCountable ? CheckDimensions({hx, hy}) : TYVDynCreateError_BadCount)) return nullptr;
    // The product nx * ny fits an int only because the count was accepted above.
    if (!AreSound(HostArray{heights, nx * ny}) && Refuse(error, TYVDynCreateError_NotBuilt)) return nullptr;
    return Create<TYVDynHeightField>(allocator_, nx, ny, hx, hy, heights);
}

TYVDynHeightField::TYVDynHeightField(VEQDynHeightField& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

TYVDynHRESULT TYVDynHeightField::SetHeight(int i, int j, double height) {
    // The indices come first, so a bad height for a node that doesn't exist is answered with
    // outOfRange.
    if (!GetTYVDynHeightFieldImpl()->HasNode(i, j)) return outOfRange;
    if (RefuseBadNumbers(*this, height)) return TYVDynBadValue;
    GetTYVDynHeightFieldImpl()->SetHeight(i, j, height);
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynHeightField::GetHeight(int i, int j, double& height) const {
    const bool exists = GetTYVDynHeightFieldImpl()->HasNode(i, j);
    // The output is written in either case: a missing node gives 0 along with the error code.
    height = exists ? GetTYVDynHeightFieldImpl()->GetHeight(i, j) : 0.0;
    return exists ? TYVDynSuccess : outOfRange;
}

TYVDynHRESULT TYVDynHeightField::GetNodePosition(int i, int j, double& x, double& y, double& z) const {
    const bool exists = GetTYVDynHeightFieldImpl()->HasNode(i, j);
    // A missing node yields a default vector, so the outputs are set even on failure.
    const VEQTYV3Vector node = exists ? GetTYVDynHeightFieldImpl()->GetNode(i, j) : VEQTYV3Vector();
    x = node.x;
    y = node.y;
    z = node.z;
    return exists ? TYVDynSuccess : outOfRange;
}

void TYVDynHeightField::GetNbNodes(int& nx, int& ny) const {
    nx = GetTYVDynHeightFieldImpl()->GetNbNodesX();
    ny = GetTYVDynHeightFieldImpl()->GetNbNodesY();
}

void TYVDynHeightField::GetHalfSizes(double& hx, double& hy) const {
    hx = GetTYVDynHeightFieldImpl()->GetHalfSizeX();
    hy = GetTYVDynHeightFieldImpl()->GetHalfSizeY();
}

void TYVDynHeightField::GetCellSizes(double& dx, double& dy) const {
    dx = GetTYVDynHeightFieldImpl()->GetCellSizeX();
    dy = GetTYVDynHeightFieldImpl()->GetCellSizeY();
}

VEQDynHeightField* TYVDynHeightField::GetTYVDynHeightFieldImpl() const {
    return static_cast<VEQDynHeightField*>(GetImplementation());
}
