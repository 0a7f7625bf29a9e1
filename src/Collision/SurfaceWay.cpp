#include "Collision/SurfaceWay.h"

#include <algorithm>

#include "Shapes/VEQDynCapsule.h"

bool SurfaceWay::Knows(const VEQDynShape& shape) {
    const TYVDynShapeEnum kind = shape.GetKind();
    if (kind != eCapsule) return kind == eCylinder || kind == eBox || kind == eMesh || kind == ePlane;
    const auto& capsule = static_cast<const VEQDynCapsule&>(shape);
    return capsule.GetRadius1() == capsule.GetRadius2();
}

SurfaceWay::SurfaceWay(const VEQDynShape& shape, const VEQTYVTransformation& from, const VEQTYVTransformation& to)
    : from_(from.GetVector()), way_(to.GetVector() - from.GetVector()) {
    const VEQTYV3x3Matrix turn = to.GetMatrix() * from.GetMatrix().Transpose();
    turn_ = 0.5 * VEQTYV3Vector(turn(2, 1) - turn(1, 2), turn(0, 2) - turn(2, 0), turn(1, 0) - turn(0, 1));
    const TYVDynShapeEnum kind = shape.GetKind();
    if (kind != eCapsule && kind != eCylinder) return;
    axis_ = to.GetMatrix().GetColumn(2);
    turn_ -= Dot(turn_, axis_) * axis_;
    if (kind == eCapsule) radius_ = static_cast<const VEQDynCapsule&>(shape).GetRadius1();
}

void RollOn(const SurfaceWay& wayOfA, const SurfaceWay& wayOfB, VEQDynCDContact& contact) {
    constexpr double flat = 1e-6;
    const VEQTYV3Vector& normal = contact.normal;
    const VEQTYV3Vector ofB = wayOfB.Get(contact.point, normal),
                        apart = wayOfA.Get(contact.point - contact.depth * normal, -normal) - ofB;
    const double away = Dot(apart, normal), roundA = wayOfA.MeasureRoundness(normal),
                 roundBoth = roundA + wayOfB.MeasureRoundness(normal);
    contact.point += ofB;
    if (roundBoth > flat) contact.point += roundA / roundBoth * (apart - away * normal);
    contact.depth = std::max(contact.depth - away, 0.0);
}
