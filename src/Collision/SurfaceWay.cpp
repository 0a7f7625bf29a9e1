#include "Collision/SurfaceWay.h"

#include <algorithm>
#include <cmath>

#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"

bool SurfaceWay::Knows(const VEQDynShape& shape) {
    const TYVDynShapeEnum kind = shape.GetKind();
    if (kind == eMesh) return shape.IsConvex();
    if (kind != eCapsule) return kind == eCylinder || kind == eBox || kind == ePlane;
    const auto& capsule = static_cast<const VEQDynCapsule&>(shape);
    return capsule.GetRadius1() == capsule.GetRadius2();
}

SurfaceWay::SurfaceWay(const VEQDynShape& shape, const VEQTYVTransformation& from, const VEQTYVTransformation& to)
    : from_(from.GetVector()), way_(to.GetVector() - from.GetVector()), axis_(from.GetMatrix().GetColumn(2)) {
    const VEQTYV3x3Matrix turn = to.GetMatrix() * from.GetMatrix().Transpose();
    turn_ = 0.5 * VEQTYV3Vector(turn(2, 1) - turn(1, 2), turn(0, 2) - turn(2, 0), turn(1, 0) - turn(0, 1));
    hasRims_ = shape.GetKind() == eCylinder;
    if (hasRims_) radius_ = static_cast<const VEQDynCylinder&>(shape).GetRadius();
    if (shape.GetKind() == eCapsule) radius_ = static_cast<const VEQDynCapsule&>(shape).GetRadius1();
}

VEQTYV3x3Matrix SurfaceWay::MeasureCurvature(const VEQTYV3Vector& outward) const {
    constexpr double slight = 1e-3;  // sine
    constexpr double sharp = 100.0;  // a rim, against the side
    const VEQTYV3Vector around = Cross(axis_, outward);
    const double sine = around.Norm();
    const bool isOnSide = std::abs(Dot(axis_, outward)) < slight, isOnEnd = sine < slight;
    if (radius_ == 0.0 || (hasRims_ && isOnEnd)) return VEQTYV3x3Matrix(0.0);
    if (!hasRims_ && !isOnSide) {
        const VEQTYV3x3Matrix all = VEQTYV3x3Matrix::Diagonal(1, 1, 1);
        return 1.0 / radius_ * (all - VEQTYV3x3Matrix::OuterProduct(outward, outward));
    }
    VEQTYV3x3Matrix curvature = 1.0 / (radius_ * sine) * VEQTYV3x3Matrix::OuterProduct(around, around);
    if (isOnSide) return curvature;
    const VEQTYV3Vector overRim = Cross(around, outward) / sine;
    return curvature + sharp / radius_ * VEQTYV3x3Matrix::OuterProduct(overRim, overRim);
}

void RollOn(const SurfaceWay& wayOfA, const SurfaceWay& wayOfB, VEQDynCDContact& contact) {
    constexpr double straight = 1e-4;  // share: they touch along a line
    const auto getTrace = [](const VEQTYV3x3Matrix& m) { return m(0, 0) + m(1, 1) + m(2, 2); };
    const VEQTYV3Vector normal = contact.normal, ofB = wayOfB.Get(contact.point),
                        ofA = wayOfA.Get(contact.point - contact.depth * normal),
                        turnOfA = Cross(wayOfA.GetTurn(), normal), turnOfB = Cross(wayOfB.GetTurn(), normal);
    const VEQTYV3x3Matrix bendOfA = wayOfA.MeasureCurvature(-normal), bendOfB = wayOfB.MeasureCurvature(normal),
                          both = bendOfA + bendOfB;
    // Where it goes, the normal has turned by as much for A as for B: both · way = turn.
    const VEQTYV3Vector turn = bendOfA * ofA + bendOfB * ofB + turnOfA - turnOfB;
    const double trace = getTrace(both), determinant = 0.5 * (trace * trace - getTrace(both * both)),
                 share = trace > 0.0 ? getTrace(bendOfA) / trace : 0.5;
    // Along a line it goes with the rounder one, and looks as the flatter one does.
    VEQTYV3Vector way = share * ofA + (1.0 - share) * ofB;
    way -= Dot(way, normal) * normal;
    if (determinant > straight * trace * trace) {
        way = (trace * turn - both * turn) / determinant;
    } else if (trace > 0.0) {
        way += both * (turn / trace - way) / trace;
    }
    contact.depth = std::max(contact.depth - Dot(ofA - ofB, normal), 0.0);
    contact.point += way + Dot(ofB, normal) * normal;
    contact.normal += share * (turnOfB + bendOfB * (way - ofB)) + (1.0 - share) * (turnOfA - bendOfA * (way - ofA));
    contact.normal.Normalize();
}
