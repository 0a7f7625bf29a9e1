#include "Collision/VEQDynCSO.h"

#include <algorithm>
#include <cmath>

#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynVirtualShape.h"

namespace {

/// Radius of the largest ball that the shape is the trace of.
double GetMargin(const VEQDynShape& shape) {
    switch (shape.GetKind()) {
        case eSphere:
            return static_cast<const VEQDynSphere&>(shape).GetRadius();
        case eCapsule: {
            const auto& capsule = static_cast<const VEQDynCapsule&>(shape);
            return std::min(capsule.GetRadius1(), capsule.GetRadius2());
        }
        case eVirtualShape:
            return GetMargin(*static_cast<const VEQDynVirtualShape&>(shape).GetShape());
        default:
            return 0.0;
    }
}

bool HasSupportPoints(const VEQDynShape& shape) {
    VEQDynSupportMappingData record;
    return shape.GetSupportPoint({1, 0, 0}, record) == TYVDynSuccess && std::isfinite(record.point.SquareNorm());
}

}  // namespace

bool VEQDynCSO::Set(const VEQDynShape& a, const VEQDynShape& b, const VEQTYVTransformation& placementOfB) {
    a_ = &a;
    b_ = &b;
    placementOfB_ = placementOfB;
    marginA_ = GetMargin(a);
    marginB_ = GetMargin(b);
    const auto [smaller, larger] = std::minmax({a.GetDiameter(), b.GetDiameter()});
    size_ = smaller + larger + placementOfB.GetVector().Norm();
    smallerSize_ = smaller > 0.0 ? smaller : larger;
    const VEQTYV3Vector turned = placementOfB.GetMatrix() * VEQTYV3Vector(1, 1, 1);
    return std::isfinite(size_ + turned.SquareNorm()) && HasSupportPoints(a) && HasSupportPoints(b);
}
