#include "Collision/VEQDynCSO.h"

#include <algorithm>
#include <cmath>

#include "Shapes/VEQDynShape.h"

namespace {

bool HasSupportPoints(const VEQDynShape& shape) {
    VEQDynSupportMappingData record;
    return shape.GetSupportPoint({1, 0, 0}, record) == TYVDynSuccess && std::isfinite(record.point.SquareNorm());
}

}  // namespace

bool VEQDynCSO::Set(const VEQDynShape& a, const VEQDynShape& b, const VEQTYVTransformation& placementOfB) {
    a_ = &a;
    b_ = &b;
    placementOfB_ = placementOfB;
    marginA_ = a.GetRounding();
    marginB_ = b.GetRounding();
    const auto [smaller, larger] = std::minmax({a.GetDiameter(), b.GetDiameter()});
    size_ = smaller + larger + placementOfB.GetVector().Norm();
    smallerSize_ = smaller > 0.0 ? smaller : larger;
    const VEQTYV3Vector turned = placementOfB.GetMatrix() * VEQTYV3Vector(1, 1, 1);
    return std::isfinite(size_ + turned.SquareNorm()) && HasSupportPoints(a) && HasSupportPoints(b);
}
