#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string>

#include "Collision/VEQDynCDOpGJK.h"
#include "GeometryOps/ConvexHull.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynPoint.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynTriangle.h"
#include "Shapes/VEQDynVirtualShape.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

// Every pair of convex kinds in thousands of poses, held against the separating axis theorem: the signed distance of
// two convex shapes is the widest gap between their projections on any axis.

namespace {

enum Body { ball, box, plate, cylinder, disc, capsule, cone, hull, brick, triangle, sweptBox, nbBodies };
constexpr const char* names[] = {"ball", "box",  "plate", "cylinder", "disc",    "capsule",
                                 "cone", "hull", "brick", "triangle", "sweptBox"};

using Random = std::mt19937;

double Uniform(Random& random, double from, double to) {
    return std::uniform_real_distribution<double>(from, to)(random);
}

VEQTYV3Vector AnyDirection(Random& random) {
    std::normal_distribution<double> normal;
    VEQTYV3Vector direction(normal(random), normal(random), normal(random));
    direction.Normalize();
    return direction;
}

VEQTYVTransformation AnyPlacement(Random& random, double distance) {
    const VEQTYV3Vector axis = AnyDirection(random);
    const double angle = Uniform(random, 0.0, 3.0), s = std::sin(angle);
    VEQTYVTransformation placement(distance * AnyDirection(random), {});
    placement.SetOrientation(std::cos(angle), s * axis.x, s * axis.y, s * axis.z);
    return placement;
}

class ConvexPairs : public testing::Test {
protected:
    template <class Shape, class... Arguments>
    VEQDynRef<VEQDynShape> Make(Arguments&&... arguments) {
        return VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, std::forward<Arguments>(arguments)...));
    }

    VEQDynRef<VEQDynShape> MakeHull(TestMesh mesh) {
        mesh.triangles = ComputeConvexHull(mesh.vertices);
        auto shape = mesh.Make(allocator);
        shape->SetConvex(true);
        return VEQDynRef<VEQDynShape>(shape);
    }

    /// About `size` wide.
    VEQDynRef<VEQDynShape> MakeBody(int body, double size) {
        const double s = size / 2;
        switch (body) {
            case ball:
                return Make<VEQDynSphere>(s);
            case box:
                return Make<VEQDynBox>(s, 0.5 * s, 0.7 * s);
            case plate:
                return Make<VEQDynBox>(s, s, 1e-3 * s);
            case cylinder:
                return Make<VEQDynCylinder>(s, 0.6 * s);
            case disc:
                return Make<VEQDynCylinder>(0.01 * s, s);
            case capsule:
                return Make<VEQDynCapsule>(0.7 * s, 0.3 * s, 0.3 * s);
            case cone:
                return Make<VEQDynCapsule>(0.5 * s, 0.5 * s, 0.1 * s);
            case hull: {
                Random random(5);
                TestMesh mesh;
                for (int i = 0; i < 30; ++i)
                    mesh.vertices.push_back(s * AnyDirection(random));
                return MakeHull(mesh);
            }
            case brick:
                return MakeHull(TestMesh::Box(0.4 * s, 0.7 * s, s));
            case triangle:
                return Make<VEQDynTriangle>(VEQTYV3Vector(-s, -s, 0), VEQTYV3Vector(s, 0, 0), VEQTYV3Vector(0, s, 0));
            default:
                swept = Make<VEQDynBox>(0.5 * s, 0.3 * s, 0.3 * s);
                return Make<VEQDynVirtualShape>(*swept, VEQTYV3Vector(s, 0.5 * s, 0));
        }
    }

    CountingAllocator allocator;
    VEQDynRef<VEQDynShape> swept;
};

struct Pose {
    const VEQDynShape& a;
    const VEQDynShape& b;
    VEQTYVTransformation placementA, placementB;

    /// Width of the gap between the projections on an axis that points from B towards A.
    double GetGap(const VEQTYV3Vector& axis) const {
        VEQDynSupportMappingData lowest, highest;
        a.SupportMapping(placementA.GetMatrix(), -axis, lowest);
        b.SupportMapping(placementB.GetMatrix(), axis, highest);
        const VEQTYV3Vector between = placementA.GetVector() - placementB.GetVector();
        return Dot(between + placementA.GetMatrix() * lowest.point - placementB.GetMatrix() * highest.point, axis);
    }

    /// Widest gap, by trying many axes and climbing from the best ones.
    double FindWidestGap(Random& random) const {
        std::vector<std::pair<double, VEQTYV3Vector>> tried;
        for (int i = 0; i < 60; ++i) {
            const VEQTYV3Vector axis = AnyDirection(random);
            tried.push_back({GetGap(axis), axis});
        }
        std::partial_sort(tried.begin(), tried.begin() + 4, tried.end(),
                          [](const auto& p, const auto& q) { return p.first > q.first; });
        double widest = tried[0].first;
        for (int i = 0; i < 4; ++i) {
            auto [gap, axis] = tried[static_cast<std::size_t>(i)];
            for (double step = 0.3; step > 1e-6;) {
                const VEQTYV3Vector u = AnyPerpendicular(axis), v = Cross(axis, u);
                const double before = gap;
                const double turn = Uniform(random, 0.0, 1.0);
                for (int k = 0; k < 6; ++k) {
                    VEQTYV3Vector next = axis + step * (std::cos(turn + k) * u + std::sin(turn + k) * v);
                    next.Normalize();
                    if (const double g = GetGap(next); g > gap) gap = g, axis = next;
                }
                if (gap <= before) step /= 2;
            }
            widest = std::max(widest, gap);
        }
        return widest;
    }
};

/// Signed distance of a world point from a shape, negative inside.
double GetDistanceFrom(CountingAllocator& allocator, const VEQTYV3Point& p, const VEQDynShape& shape,
                       const VEQTYVTransformation& placement) {
    const auto point = VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynPoint(allocator));
    VEQDynCDOpGJK op(allocator, *point, shape);
    op.SetPlacements({p, {}}, placement);
    op.proximityMode = VEQDynCDOpGJK::eExactDistance;
    op.Run();
    return op.IsIntersecting() ? -op.GetContacts().front().depth : op.GetDistance();
}

double GetDeepest(const VEQDynCDOpGJK& op) {
    double depth = -1.0;
    for (const VEQDynCDContact& contact : op.GetContacts())
        depth = std::max(depth, contact.depth);
    return depth;
}

}  // namespace

TEST_F(ConvexPairs, DistanceAndPenetrationAreThoseOfTheBestAxis) {
    Random random(1);
    for (const double size : {1.0, 1e-6, 1e3}) {
        for (int i = 0; i < nbBodies; ++i) {
            for (int j = 0; j < nbBodies; ++j) {
                const auto a = MakeBody(i, size);
                const auto keptA = swept;
                const auto b = MakeBody(j, size * Uniform(random, 0.2, 1.5));
                VEQDynCDOpGJK op(allocator, *a, *b);
                op.proximityMode = VEQDynCDOpGJK::eExactDistance;
                for (int k = 0; k < 40; ++k) {
                    SCOPED_TRACE(std::string(names[i]) + " and " + names[j] + ", size " + std::to_string(size) +
                                 ", pose " + std::to_string(k));
                    Pose pose{*a, *b, AnyPlacement(random, size), {}};
                    pose.placementB = AnyPlacement(random, Uniform(random, 0.0, 1.5) * size);
                    if (k % 4 == 1) pose.placementB.SetMatrix(pose.placementA.GetMatrix());  // parallel axes
                    if (k % 8 == 2) pose.placementB.SetVector(pose.placementA.GetVector());
                    if (k % 8 == 6) {  // perpendicular axes, straight above each other
                        const VEQTYV3x3Matrix& r = pose.placementA.GetMatrix();
                        pose.placementB = {
                            pose.placementA.GetVector() + 0.5 * size * r.GetColumn(0),
                            VEQTYV3x3Matrix::FromColumns(r.GetColumn(1), r.GetColumn(2), r.GetColumn(0))};
                    }
                    op.SetPlacements(pose.placementA, pose.placementB);
                    ASSERT_EQ(TYVDynSuccess, op.Run());

                    const double widest = pose.FindWidestGap(random), precision = 1e-7 * size;
                    if (!op.IsIntersecting()) {
                        EXPECT_NEAR(op.GetDistance(), pose.GetGap(op.GetSeparationNormal()), precision);
                        EXPECT_GE(op.GetDistance(), widest - precision);
                        continue;
                    }
                    const double tolerance = 1.1e-5 * std::max(a->GetDiameter(), b->GetDiameter());
                    ASSERT_FALSE(op.GetContacts().empty());
                    const VEQTYV3Vector normal = op.GetContacts().front().normal;
                    EXPECT_NEAR(1.0, normal.Norm(), 1e-12);
                    EXPECT_NEAR(GetDeepest(op), -std::min(pose.GetGap(normal), 0.0), tolerance);
                    EXPECT_GE(pose.GetGap(normal), widest - precision);
                    if (HasFailure()) return;
                }
            }
        }
    }
}

TEST_F(ConvexPairs, ContactsLieOnBothBodiesWhereverTheyAreAndWhoeverComesFirst) {
    Random random(2);
    for (int i = 0; i < nbBodies; ++i) {
        for (int j = 0; j < nbBodies; ++j) {
            const auto a = MakeBody(i, 1.0);
            const auto keptA = swept;
            const auto b = MakeBody(j, 2.0);
            const double tolerance = 1.1e-5 * std::max(a->GetDiameter(), b->GetDiameter());
            VEQDynCDOpGJK op(allocator, *a, *b), exchanged(allocator, *b, *a), moved(allocator, *a, *b);
            for (int k = 0; k < 60; ++k) {
                SCOPED_TRACE(std::string(names[i]) + " and " + names[j] + ", pose " + std::to_string(k));
                const VEQTYVTransformation placementA = AnyPlacement(random, 1.0),
                                           placementB = AnyPlacement(random, 0.0);
                const VEQTYVTransformation motion = AnyPlacement(random, 10.0);
                op.SetPlacements(placementA, placementB);
                exchanged.SetPlacements(placementB, placementA);
                moved.SetPlacements(motion * placementA, motion * placementB);
                op.Run();
                exchanged.Run();
                moved.Run();
                EXPECT_EQ(op.IsIntersecting(), exchanged.IsIntersecting());
                EXPECT_EQ(op.IsIntersecting(), moved.IsIntersecting());
                if (!op.IsIntersecting()) continue;

                EXPECT_NEAR(GetDeepest(op), GetDeepest(exchanged), tolerance);
                EXPECT_NEAR(GetDeepest(op), GetDeepest(moved), tolerance);
                for (const VEQDynCDContact& contact : op.GetContacts()) {
                    const VEQTYV3Point onA = contact.point - contact.depth * contact.normal;
                    EXPECT_NEAR(0.0, GetDistanceFrom(allocator, contact.point, *b, placementB), 4 * tolerance);
                    EXPECT_NEAR(0.0, GetDistanceFrom(allocator, onA, *a, placementA), 4 * tolerance);
                }
                if (HasFailure()) return;
            }
        }
    }
}
