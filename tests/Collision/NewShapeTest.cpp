#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "GeometryOps/CastRay.h"
#include "GeometryOps/VEQDynMassPropertiesOp.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPlane.h"
#include "tests/Collision/ConvexBodies.h"

namespace {

/// All that a new convex shape has to say.
class Ellipsoid final : public VEQDynShape {
public:
    Ellipsoid(VEQMemAllocator& allocator, const VEQTYV3Vector& radii) : VEQDynShape(allocator, eShape), radii_(radii) {}

    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override {
        const VEQTYV3Vector d(radii_.x * direction.x, radii_.y * direction.y, radii_.z * direction.z);
        record.point = VEQTYV3Vector(radii_.x * d.x, radii_.y * d.y, radii_.z * d.z) / d.Norm();
        return TYVDynSuccess;
    }
    int GetNbFeatures() const override { return 1; }

private:
    VEQTYV3Vector radii_;
};

using NewShape = ConvexBodies;

TEST_F(NewShape, TouchesAllOthers) {
    const VEQDynRef<VEQDynShape> ellipsoid = Make<Ellipsoid>(VEQTYV3Vector(0.3, 0.2, 0.1));
    const TestMesh block = TestMesh::Box(0.5, 0.5, 0.5);
    const std::pair<const char*, VEQDynRef<VEQDynShape>> others[] = {
        {"plane", Make<VEQDynPlane>()},
        {"ball", Make<VEQDynSphere>(0.5)},
        {"box", Make<VEQDynBox>(0.5, 0.5, 0.5)},
        {"cylinder", Make<VEQDynCylinder>(0.5, 0.5)},
        {"capsule", Make<VEQDynCapsule>(0.25, 0.25, 0.25)},
        {"hull", MakeHull(block)},
        {"mesh", VEQDynRef<VEQDynShape>(block.Make(allocator))},
        {"ground", Make<VEQDynHeightField>(5, 5, 1.0, 1.0, nullptr)},
        {"its own kind", Make<Ellipsoid>(VEQTYV3Vector(0.5, 0.5, 0.5))}};
    for (const auto& [name, other] : others) {
        SCOPED_TRACE(name);
        const double top = other->GetKind() == ePlane || other->GetKind() == eHeightField ? 0.0 : 0.5;
        for (const bool isSwapped : {false, true}) {
            const VEQDynShape &a = isSwapped ? *other : *ellipsoid, &b = isSwapped ? *ellipsoid : *other;
            const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, a, b);
            if (!op) {
                EXPECT_TRUE(VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(b, a));
                continue;
            }
            for (const double gap : {0.02, -0.01}) {
                const VEQTYVTransformation above({0.01, 0.02, top + 0.1 + gap}, {}), below;
                op->SetPlacements(isSwapped ? below : above, isSwapped ? above : below);
                ASSERT_EQ(op->Run(), TYVDynSuccess);
                ASSERT_EQ(op->IsIntersecting(), gap < 0.0);
                if (gap > 0.0) continue;
                double depth = 0.0;
                for (const VEQDynCDContact& contact : op->GetContacts())
                    depth = std::max(depth, contact.depth);
                EXPECT_NEAR(depth, -gap, 1e-3);
            }
        }
    }
}

TEST_F(NewShape, HasTheMassOfASolid) {
    const VEQTYV3Vector radii(0.3, 0.2, 0.1);
    const VEQDynRef<VEQDynShape> ellipsoid = Make<Ellipsoid>(radii);
    VEQDynMassPropertiesOp op(allocator, ellipsoid.Get(), 1.0);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    const double volume = 4.0 / 3.0 * std::numbers::pi * radii.x * radii.y * radii.z;
    EXPECT_NEAR(op.GetVolume(), volume, 5e-3 * volume);
}

TEST_F(NewShape, IsHitByRays) {
    const VEQTYV3Vector radii(0.3, 0.2, 0.1);
    const VEQDynRef<VEQDynShape> ellipsoid = Make<Ellipsoid>(radii);
    const auto scale = [&](const VEQTYV3Vector& v) {
        return VEQTYV3Vector(v.x / radii.x, v.y / radii.y, v.z / radii.z);
    };
    Random random(1);
    for (int i = 0; i < 300; ++i) {
        const VEQTYV3Vector origin = Uniform(random, 0.0, 0.6) * AnyDirection(random), direction = AnyDirection(random);
        std::optional<VEQDynRayHit> hit;
        ASSERT_EQ(CastRay(*ellipsoid, {origin, direction}, 1e-9, hit), TYVDynSuccess);
        // In the coordinates in which it is the unit ball.
        const VEQTYV3Vector o = scale(origin), d = scale(direction);
        const double a = d.SquareNorm(), b = Dot(o, d), c = o.SquareNorm() - 1.0, square = b * b - a * c;
        if (std::abs(square) < 1e-6) continue;  // grazes it
        const double in = (-b - std::sqrt(square)) / a, out = (-b + std::sqrt(square)) / a;
        ASSERT_EQ(hit.has_value(), square > 0.0 && out > 0.0) << i;
        if (!hit) continue;
        EXPECT_NEAR(hit->distance, in > 0.0 ? in : out, 1e-6) << i;
        VEQTYV3Vector normal = scale(scale(hit->point));
        normal.Normalize();
        EXPECT_LT((hit->normal - normal).Norm(), 1e-3) << i;
    }
}

}  // namespace
