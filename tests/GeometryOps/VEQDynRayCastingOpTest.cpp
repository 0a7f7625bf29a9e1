#include "GeometryOps/VEQDynRayCastingOp.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "Shapes/Meshes/VEQDynTriangle.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

class RayCasting : public testing::Test {
protected:
    template <class Shape, class... Arguments>
    VEQDynRef<Shape> New(Arguments... arguments) {
        return VEQDynRef<Shape>::Adopt(new (allocator_) Shape(allocator_, arguments...));
    }

    VEQTYV3Vector RandomPoint(double size) {
        std::uniform_real_distribution<double> coordinate(-size, size);
        return {coordinate(random_), coordinate(random_), coordinate(random_)};
    }
    VEQDynUnitRay RandomRay(double size) {
        const VEQTYV3Vector origin = RandomPoint(size);
        VEQTYV3Vector direction = RandomPoint(0.4 * size) - origin;
        direction.Normalize();
        return {origin, direction};
    }

    static std::optional<VEQDynRayHit> Cast(const VEQDynShape& shape, const VEQDynUnitRay& ray, double tolerance) {
        std::optional<VEQDynRayHit> hit;
        EXPECT_EQ(CastRay(shape, ray, tolerance, hit), TYVDynSuccess);
        return hit;
    }

    CountingAllocator allocator_;
    std::mt19937 random_{11};
};

/// Distance to the triangle, infinite for a miss (Möller and Trumbore, Fast, minimum storage ray/triangle intersection,
/// 1997).
double FindTriangle(const VEQDynUnitRay& ray, const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c,
                    bool frontOnly) {
    const VEQTYV3Vector p = Cross(ray.direction, c - a);
    const double determinant = Dot(b - a, p);
    if (frontOnly ? determinant <= 0 : determinant == 0) return infinity;
    const VEQTYV3Vector arm = ray.origin - a, q = Cross(arm, b - a);
    const double u = Dot(arm, p) / determinant, v = Dot(ray.direction, q) / determinant;
    const double distance = Dot(c - a, q) / determinant;
    return u >= 0 && v >= 0 && u + v <= 1 && distance >= 0 ? distance : infinity;
}

TEST_F(RayCasting, SolidsAreHitWhereTheRayFirstCrossesTheirSurface) {
    const VEQDynRef<VEQDynShape> solids[] = {New<VEQDynSphere>(1.3),
                                             New<VEQDynBox>(1.0, 0.5, 1.5),
                                             New<VEQDynCylinder>(1.2, 0.7),
                                             New<VEQDynCapsule>(0.8, 0.9, 0.4),
                                             New<VEQDynCapsule>(0.8, 0.5, 0.5),
                                             New<VEQDynCapsule>(0.5, 0.2, 1.15)};
    for (const auto& solid : solids) {
        const auto isInside = [&](const VEQTYV3Vector& p) { return solid->IsPointInside(p.x, p.y, p.z, 0.0); };
        int nbHits = 0;
        for (int i = 0; i < 3000; ++i) {
            const VEQDynUnitRay ray = RandomRay(2.0);
            const bool startsInside = isInside(ray.origin);
            const auto hit = Cast(*solid, ray, 1e-9);
            const double end = hit ? hit->distance - 1e-6 : 10.0;
            for (int k = 1; k < 100; ++k)
                ASSERT_EQ(isInside(ray.GetPoint(k * end / 100)), startsInside) << solid->GetKind();
            if (!hit) continue;
            ++nbHits;
            ASSERT_TRUE(isInside(hit->point - hit->normal * 1e-6)) << solid->GetKind();
            ASSERT_FALSE(isInside(hit->point + hit->normal * 1e-6)) << solid->GetKind();
            ASSERT_NEAR(hit->normal.Norm(), 1, 1e-12);
        }
        EXPECT_GT(nbHits, 1000);
    }
}

TEST_F(RayCasting, ElementsAndEdgeCasesOfSolids) {
    const auto sphere = New<VEQDynSphere>(1.0);
    const auto box = New<VEQDynBox>(1.0, 1.0, 1.0);
    const auto cylinder = New<VEQDynCylinder>(1.0, 1.0);
    const auto capsule = New<VEQDynCapsule>(2.0, 1.0, 0.5);
    const auto plane = New<VEQDynPlane>();
    const auto drop = New<VEQDynCapsule>(0.5, 1.0, 0.0);  // the upper end is a point on the lower ball
    constexpr int miss = -1;
    constexpr double tolerance = 1e-3, close = 0.5e-3;
    const struct {
        const VEQDynShape& shape;
        VEQDynUnitRay ray;
        int element;
        VEQTYV3Vector point;
    } cases[] = {
        {*sphere, {{0, 0, 0}, {0, 1, 0}}, 1, {0, 1, 0}},
        {*sphere, {{-5, 1, 0}, {1, 0, 0}}, 1, {0, 1, 0}},  // tangent
        {*sphere, {{5, 1, 0}, {1, 0, 0}}, miss, {}},       // tangent behind the origin
        {*sphere, {{5, 0, 0}, {1, 0, 0}}, miss, {}},
        {*sphere, {{1 - close, 0, 0}, {-1, 0, 0}}, 1, {1 - close, 0, 0}},
        {*sphere, {{1e8, 0, 0}, {-1, 0, 0}}, 1, {1, 0, 0}},
        {*box, {{5, 0.5, 0}, {-1, 0, 0}}, 22, {1, 0.5, 0}},
        {*box, {{0, 0, 0}, {0, -1, 0}}, 23, {0, -1, 0}},
        {*box, {{5, 1 + close, 0}, {-1, 0, 0}}, 22, {1, 1, 0}},
        {*box, {{5, 1 + 2 * tolerance, 0}, {-1, 0, 0}}, miss, {}},
        {*cylinder, {{0, 0, 5}, {0, 0, -1}}, VEQDynCylinder::topDisk, {0, 0, 1}},
        {*cylinder, {{0.5, 0, -5}, {0, 0, 1}}, VEQDynCylinder::bottomDisk, {0.5, 0, -1}},
        {*cylinder, {{0.5, 0, 0}, {1, 0, 0}}, VEQDynCylinder::side, {1, 0, 0}},
        {*cylinder, {{1.5, 0, 5}, {0, 0, -1}}, miss, {}},
        {*capsule, {{5, 0, 0}, {-1, 0, 0}}, VEQDynCapsule::side, {0.75 / std::sqrt(1 - 0.125 * 0.125), 0, 0}},
        {*capsule, {{0, 0, 9}, {0, 0, -1}}, VEQDynCapsule::topEnd, {0, 0, 2.5}},
        {*capsule, {{0, 0, 0}, {0, 0, -1}}, VEQDynCapsule::bottomEnd, {0, 0, -3}},
        {*drop, {{0, 0, 9}, {0, 0, -1}}, VEQDynCapsule::topEnd, {0, 0, 0.5}},
        {*drop, {{9, 0.1, 0.5}, {-1, 0, 0}}, miss, {}},
        {*plane, {{1, 2, 3}, {0, 0.6, -0.8}}, 1, {1, 4.25, 0}},
        {*plane, {{1, 2, close}, {0, 0, 1}}, 1, {1, 2, close}},
        {*plane, {{1, 2, 3}, {1, 0, 0}}, miss, {}},
    };
    for (const auto& [shape, ray, element, point] : cases) {
        SCOPED_TRACE(testing::Message() << "kind " << shape.GetKind() << " from " << ray.origin.x << ", "
                                        << ray.origin.y << ", " << ray.origin.z);
        const auto hit = Cast(shape, ray, tolerance);
        EXPECT_EQ(hit ? hit->element : miss, element);
        EXPECT_LT(hit ? (hit->point - point).Norm() : 0.0, 1e-7);
    }
}

TEST_F(RayCasting, MeshesAgreeWithATestOfEveryTriangle) {
    TestMesh pierced = TestMesh::Torus(2, 0.7, 800);
    pierced.Append(TestMesh::Comb(3), {0, 0, 1});
    const TestMesh shapes[] = {TestMesh::Box(1, 2, 1), TestMesh::Sphere(2, 2000), pierced,
                               TestMesh::Terrain(3, 1.0, 700)};
    for (const TestMesh& shape : shapes) {
        const auto mesh = shape.Make(allocator_);
        for (const bool isDeforming : {false, true}) {
            mesh->SetDeforming(isDeforming);
            int nbHits = 0;
            for (int i = 0; i < 3000; ++i) {
                const VEQDynUnitRay ray = RandomRay(4.0);
                double nearest = infinity;
                for (const auto& [a, b, c] : shape.triangles) {
                    const auto vertex = [&](int v) { return shape.vertices[static_cast<std::size_t>(v)]; };
                    nearest = std::min(nearest, FindTriangle(ray, vertex(a), vertex(b), vertex(c), true));
                }
                const auto hit = Cast(*mesh, ray, 1e-12);
                ASSERT_EQ(hit.has_value(), nearest < infinity);
                if (!hit) continue;
                ++nbHits;
                ASSERT_NEAR(hit->distance, nearest, 1e-12);
                ASSERT_LT(Dot(hit->normal, ray.direction), 0);
                int v[3];
                ASSERT_EQ(mesh->GetVerticesById(hit->element, v), 3);
            }
            EXPECT_GT(nbHits, 500);
        }
    }
}

TEST_F(RayCasting, NoRaySlipsThroughTheSeamsOfAMesh) {
    const TestMesh sphere = TestMesh::Sphere(1, 500);
    const auto mesh = sphere.Make(allocator_);
    for (const auto& [a, b, c] : sphere.triangles) {
        const VEQTYV3Vector &p = sphere.vertices[static_cast<std::size_t>(a)],
                            &q = sphere.vertices[static_cast<std::size_t>(b)];
        for (const double f : {0.0, 0.3, 0.5}) {
            const VEQTYV3Vector target = p * (1 - f) + q * f;
            VEQTYV3Vector direction = -target;
            direction.Normalize();
            const auto hit = Cast(*mesh, {target * 7.0, direction}, 1e-9);
            ASSERT_TRUE(hit);
            ASSERT_LT((hit->point - target).Norm(), 1e-9);
        }
    }
    EXPECT_FALSE(Cast(*mesh, {{0, 0, 0}, {0, 0, 1}}, 1e-9)) << "from inside the surface does not face the ray";
    EXPECT_FALSE(Cast(*mesh, {{0, 0, 3}, {0, 0, 1}}, 1e-9)) << "the mesh lies behind the ray";
}

TEST_F(RayCasting, HeightFieldsAgreeWithATestOfEveryTriangle) {
    constexpr int nx = 13, ny = 9;
    std::uniform_real_distribution<double> height(-0.5, 1.5);
    std::vector<double> heights(nx * ny);
    for (double& h : heights)
        h = height(random_);
    const auto field = New<VEQDynHeightField>(nx, ny, 3.0, 2.0, heights.data());
    field->RemoveCell(4, 5);
    field->RemoveCell(7, 2);
    int nbHits = 0;
    for (int i = 0; i < 20000; ++i) {
        VEQDynUnitRay ray = RandomRay(4.0);
        if (i % 10 == 0) ray.direction = {0, 0, i % 20 == 0 ? -1.0 : 1.0};
        if (i % 10 == 1) ray.direction = {i % 20 == 1 ? -0.8 : 0.8, 0, -0.6};
        double nearest = infinity;
        for (int column = 0; column < nx - 1; ++column) {
            for (int row = 0; row < ny - 1; ++row) {
                if (!field->IsCellDefined(column, row)) continue;
                const VEQTYV3Vector a = field->GetNode(column, row), c = field->GetNode(column + 1, row + 1);
                nearest = std::min({nearest, FindTriangle(ray, a, c, field->GetNode(column, row + 1), false),
                                    FindTriangle(ray, a, field->GetNode(column + 1, row), c, false)});
            }
        }
        const auto hit = Cast(*field, ray, 1e-12);
        ASSERT_EQ(hit.has_value(), nearest < infinity) << i;
        if (!hit) continue;
        ++nbHits;
        ASSERT_NEAR(hit->distance, nearest, 1e-11);
        ASSERT_GT(hit->normal.z, 0);
        ASSERT_NEAR(hit->point.z, field->InterpolateHeight(hit->point.x, hit->point.y, 1e-9), 1e-9);
    }
    EXPECT_GT(nbHits, 5000);
}

TEST_F(RayCasting, CompoundsAreHitAtTheirNearestPart) {
    const auto ball = New<VEQDynSphere>(1.0);
    const auto box = New<VEQDynBox>(1.0, 1.0, 1.0);
    VEQTYV3x3Matrix turn;
    turn.SetRotation({0, 0, 1}, std::numbers::pi / 2);
    const auto pair = New<VEQDynCompound>();
    pair->AddPart(box.Get(), {{10, 0, 0}, turn}, nullptr);
    pair->AddPart(ball.Get(), {{5, 0, 0}, {}}, nullptr);
    const auto all = New<VEQDynCompound>();
    all->AddPart(ball.Get(), {{0, 20, 0}, {}}, nullptr);
    all->AddPart(pair.Get(), {{0, 0, 0}, {}}, nullptr);

    const VEQDynRay fromLeft{{0, 0, 0}, {3, 0, 0}, 0}, fromRight{{20, 0.5, 0}, {-2, 0, 0}, 0};
    VEQDynRayCastingOp operation(allocator_, fromLeft, *all);
    VEQTYV3Vector point, normal;
    int element = 0;
    EXPECT_EQ(operation.GetHitPoint(point), TYVDynFailure);
    ASSERT_EQ(operation.Run(), TYVDynSuccess);
    EXPECT_EQ(operation.GetHitPoint(point), TYVDynSuccess);
    EXPECT_LT((point - VEQTYV3Vector(4, 0, 0)).Norm(), 1e-12);
    EXPECT_EQ(operation.GetHitElement(element), TYVDynSuccess);
    EXPECT_EQ(element, all->GetFeatureOffset(1) + pair->GetFeatureOffset(1) + 1);

    const double requested = operation.GetRequestedTolerance();
    EXPECT_GT(operation.GetTolerance(), requested) << "that of the farthest part";

    EXPECT_EQ(operation.ResetOperator(&operation, fromRight, *all), TYVDynSuccess);
    EXPECT_EQ(operation.GetTolerance(), operation.GetRequestedTolerance());
    EXPECT_FALSE(operation.HasHit());
    ASSERT_EQ(operation.Run(), TYVDynSuccess);
    operation.GetHitNormal(normal);
    EXPECT_LT((normal - VEQTYV3Vector(1, 0, 0)).Norm(), 1e-12);
    operation.GetHitElement(element);
    EXPECT_EQ(element, all->GetFeatureOffset(1) + pair->GetFeatureOffset(0) + VEQDynBox::firstFaceId + 2);
}

TEST_F(RayCasting, FailsForShapesThatCannotBeHitAndRaysWithoutDirection) {
    const auto triangle = New<VEQDynTriangle>(VEQTYV3Vector(0, 0, 0), VEQTYV3Vector(1, 0, 0), VEQTYV3Vector(0, 1, 0));
    const auto box = New<VEQDynBox>(1.0, 1.0, 1.0);
    const auto compound = New<VEQDynCompound>();
    compound->AddPart(triangle.Get(), {}, nullptr);
    const VEQDynRay ray{{0, 0, 5}, {0, 0, -1}, 0}, noRay{{0, 0, 5}, {0, 0, 0}, 0};
    EXPECT_EQ(VEQDynRayCastingOp(allocator_, ray, *triangle).Run(), TYVDynFailure);
    EXPECT_EQ(VEQDynRayCastingOp::CreateOperator(allocator_, ray, *triangle), nullptr);
    const auto operation = VEQDynRayCastingOp::CreateOperator(allocator_, ray, *box);
    ASSERT_NE(operation, nullptr);
    EXPECT_EQ(VEQDynRayCastingOp::ResetOperator(operation.get(), ray, *triangle), TYVDynFailure);
    EXPECT_EQ(operation->Run(), TYVDynSuccess) << "still at the box";
    EXPECT_EQ(VEQDynRayCastingOp(allocator_, ray, *compound).Run(), TYVDynFailure);
    EXPECT_EQ(VEQDynRayCastingOp(allocator_, noRay, *box).Run(), TYVDynFailure);
    EXPECT_EQ(VEQDynRayCastingOp(allocator_, ray, *box).Run(), TYVDynSuccess);
}

TEST_F(RayCasting, ShapeSetsGiveTheNearestShapeInTheCommonFrame) {
    const auto ball = New<VEQDynSphere>(1.0);
    VEQTYVTransformation near({0, 3, 0}, {}), far({0, 9, 0}, {});
    const VEQDynRay ray{{0, 0, 0}, {0, 2, 0}, 0}, away{{0, 0, 0}, {0, -2, 0}, 0};
    VEQTYVArray<VEQDynShape*> shapes{ball.Get(), ball.Get(), ball.Get()};
    const VEQTYVArray<VEQTYVTransformation*> placements{&far, &near, &near};
    VEQDynRayCastingShapeSetOp operation(allocator_, ray, shapes, placements);
    EXPECT_NEAR(operation.GetTolerance(), 1e-5 * (9 + 2 * std::sqrt(3.0)), 2e-5) << "recorded before the run";
    ASSERT_EQ(operation.Run(), TYVDynSuccess);
    EXPECT_EQ(operation.GetHitShape(), 1);
    EXPECT_LT((operation.GetHitPoint() - VEQTYV3Vector(0, 2, 0)).Norm(), 1e-12);
    EXPECT_LT((operation.GetHitNormal() - VEQTYV3Vector(0, -1, 0)).Norm(), 1e-12);

    VEQDynRayCastingShapeSetOp missing(allocator_, away, shapes, placements);
    EXPECT_EQ(missing.Run(), TYVDynSuccess);
    EXPECT_EQ(missing.GetHitShape(), -1);

    shapes.Append(ball.Get());
    EXPECT_EQ(operation.Run(), TYVDynFailure);
    EXPECT_FALSE(operation.HasHit());
}

}  // namespace
