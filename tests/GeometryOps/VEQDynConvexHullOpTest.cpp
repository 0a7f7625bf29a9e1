#include "GeometryOps/Bounds/VEQDynConvexHullOp.h"

#include <gtest/gtest.h>

#include <set>

#include "GeometryOps/Bounds/ConvexHull.h"
#include "GeometryOps/Decomposition/VEQDynACDIndicators.h"
#include "Numerics/ExactOrientation.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

using Points = std::vector<VEQTYV3Vector>;
using Triangles = std::vector<std::array<int, 3>>;

bool IsAbove(const Points& points, const std::array<int, 3>& t, const VEQTYV3Vector& p) {
    return ExactOrientation(points[t[0]], points[t[1]], points[t[2]], p) > 0;
}

void ExpectClosed(const Triangles& triangles) {
    std::set<std::pair<int, int>> edges;
    for (const auto& t : triangles) {
        for (int i = 0; i < 3; ++i)
            EXPECT_TRUE(edges.insert({t[i], t[(i + 1) % 3]}).second) << "an edge is used twice in one direction";
    }
    for (const auto& [a, b] : edges)
        EXPECT_TRUE(edges.count({b, a})) << "an edge has no other side";
}

/// Closed, no point beyond any face, and no vertex within the hull of the others.
void ExpectExactHull(const Points& points, const Triangles& triangles) {
    ASSERT_FALSE(triangles.empty());
    ExpectClosed(triangles);
    std::set<int> vertices;
    for (const auto& t : triangles) {
        vertices.insert(t.begin(), t.end());
        for (const VEQTYV3Vector& p : points)
            ASSERT_FALSE(IsAbove(points, t, p));
    }
    EXPECT_EQ(triangles.size(), 2 * vertices.size() - 4);
    if (vertices.size() < 5 || vertices.size() > 120) return;
    for (const int v : vertices) {
        Points others;
        for (const int other : vertices) {
            if (other != v) others.push_back(points[other]);
        }
        const Triangles hull = ComputeConvexHull(others);
        EXPECT_TRUE(hull.empty() ||
                    std::any_of(hull.begin(), hull.end(),
                                [&](const std::array<int, 3>& t) { return IsAbove(others, t, points[v]); }))
            << "vertex " << v << " is not extreme";
    }
}

class ConvexHull : public testing::Test {
protected:
    double Number() { return std::uniform_real_distribution<double>(-1, 1)(random_); }
    VEQTYV3Vector Place() { return {Number(), Number(), Number()}; }
    Points Make(int n, const std::function<VEQTYV3Vector(int)>& place) {
        Points points;
        for (int i = 0; i < n; ++i)
            points.push_back(place(i));
        return points;
    }

    std::mt19937 random_{5};
};

TEST_F(ConvexHull, IsExactForAnyCloud) {
    const auto onSphere = [&](int) {
        VEQTYV3Vector p = Place();
        p.Normalize();
        return p;
    };
    const auto onGrid = [](int i) { return VEQTYV3Vector(i % 6 * 0.1, i / 6 % 6 * 0.1, i / 36 * 0.1); };
    const struct {
        const char* what;
        int n;
        std::function<VEQTYV3Vector(int)> place;
        int nbTriangles;  // 0: any number
    } clouds[] = {
        {"random", 1000, [&](int) { return Place(); }, 0},
        {"on a sphere", 1000, onSphere, 1996},
        {"on a grid", 216, onGrid, 12},
        {"on a turned grid", 216,
         [&](int i) {
             const VEQTYV3Vector p = onGrid(i);
             return VEQTYV3Vector(p.x - p.y + p.z, p.x + p.y, p.z - p.x / 3);
         },
         0},
        {"far from the origin", 500, [&](int i) { return onSphere(i) + VEQTYV3Vector(1e6, -1e6, 1e6); }, 996},
        {"tiny and far", 500, [&](int) { return Place() * 1e-7 + VEQTYV3Vector(1e6, -1e6, 1e6); }, 0},
        {"of very different scales", 500, [&](int) { return Place() * std::pow(10, 30 * Number()); }, 0},
        {"rings of a cylinder", 720,
         [](int i) { return VEQTYV3Vector(std::cos(i % 36 * 0.1745), std::sin(i % 36 * 0.1745), i / 36); }, 140},
        {"one point beside a plane", 500,
         [&](int i) { return i ? VEQTYV3Vector(Number(), Number(), 0) : VEQTYV3Vector(0, 0, 1); }, 0},
        {"in two crossing lines and a point", 100,
         [&](int i) {
             return i % 3 == 0 ? VEQTYV3Vector(i, 0, 0) : i % 3 == 1 ? VEQTYV3Vector(0, i, 0) : VEQTYV3Vector(0, 0, 1);
         },
         4},
        {"with few different points", 1000,
         [&](int) { return VEQTYV3Vector(random_() % 3, random_() % 3, random_() % 3); }, 12},
    };
    for (const auto& cloud : clouds) {
        SCOPED_TRACE(cloud.what);
        const Points points = Make(cloud.n, cloud.place);
        const Triangles triangles = ComputeConvexHull(points);
        ExpectExactHull(points, triangles);
        EXPECT_TRUE(cloud.nbTriangles == 0 || static_cast<int>(triangles.size()) == cloud.nbTriangles)
            << triangles.size();
    }
}

TEST_F(ConvexHull, OfFlatPointsIsEmpty) {
    EXPECT_TRUE(ComputeConvexHull({}).empty());
    for (const int dimension : {0, 1, 2}) {
        const Points points = Make(50, [&](int) {
            return VEQTYV3Vector(dimension > 0 ? Number() : 0.3, dimension > 1 ? Number() : 0.3, 0.7);
        });
        EXPECT_TRUE(ComputeConvexHull(points).empty());
    }
}

class ConvexHullOp : public ConvexHull {
protected:
    struct Result {
        Points points;
        Triangles triangles;
        bool isConvex;
        double accuracy;
        double volume;
    };
    template <class Operator>
    Result Run(const TestMesh& input, const std::function<void(Operator&)>& prepare = {}) {
        CountingAllocator allocator;
        const auto mesh = input.Make(allocator);
        Operator hull(allocator, {allocator.Get()}, *mesh);
        if (prepare) prepare(hull);
        Result result{};
        EXPECT_EQ(hull.Run(), TYVDynSuccess);
        if (!hull.GetResultMesh()) return result;
        const VEQDynMesh& resultMesh = *hull.GetResultMesh();
        for (int i = 0; i < resultMesh.GetNbVertices(); ++i)
            result.points.push_back(resultMesh.GetPolyMesh().GetPosition(i));
        result.triangles.resize(resultMesh.GetNbTriangles());
        resultMesh.GetOrientedTriangles(result.triangles[0].data());
        result.isConvex = resultMesh.IsConvex();
        result.accuracy = hull.GetAccuracy();
        result.volume = resultMesh.CalcVolume();
        return result;
    }

    /// The result is a solid that holds the points, up to a tolerance.
    static void ExpectHolds(const Result& result, const Points& points, double tolerance) {
        ExpectClosed(result.triangles);
        EXPECT_TRUE(result.isConvex);
        EXPECT_GT(result.volume, 0);
        for (const auto& [a, b, c] : result.triangles) {
            VEQTYV3Vector normal = Cross(result.points[b] - result.points[a], result.points[c] - result.points[a]);
            normal.Normalize();
            for (const VEQTYV3Vector& p : points)
                ASSERT_LE(Dot(normal, p - result.points[a]), tolerance);
        }
    }
};

TEST_F(ConvexHullOp, KeepsTheExtremeVerticesAsTheyAre) {
    TestMesh input = TestMesh::Box(1, 2, 3);
    input.vertices.push_back({1, 0, 0});          // in a face
    input.vertices.push_back({1, 2, 0});          // on an edge
    input.vertices.push_back(input.vertices[3]);  // twice
    input.vertices.push_back({NAN, 0, 0});
    input.vertices.push_back({0, 1e300, 0});
    const Result result = Run<VEQDynCHOpQuick>(input);
    EXPECT_EQ(result.points, Points(input.vertices.begin(), input.vertices.begin() + 8));
    EXPECT_EQ(result.triangles.size(), 12);
    EXPECT_EQ(result.volume, 48);
    ExpectHolds(result, result.points, 0);
}

TEST_F(ConvexHullOp, MakesFlatPointsASolid) {
    const struct {
        const char* what;
        VEQTYV3Vector u, v, origin;
    } cases[] = {
        {"sheet", {1, 0, 0}, {0, 1, 0}, {}},
        {"tilted sheet", {1, 0.3, 0.1}, {-0.2, 1, 0.7}, {}},
        {"far sheet", {1, 0, 0}, {0, 1, 0.3}, {1e6, 1e6, -1e6}},
        {"line", {0.1, 0.2, 0.3}, {}, {1, 1, 1}},
        {"line along an axis", {0, 1, 0}, {}, {}},
        {"one place", {}, {}, {3, 4, 5}},
        {"the origin", {}, {}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TestMesh input;
        input.vertices = Make(200, [&](int) { return c.origin + c.u * Number() + c.v * Number(); });
        const Result exact = Run<VEQDynCHOpQuick>(input);
        ExpectHolds(exact, input.vertices, 1e-3 * exact.accuracy);
        EXPECT_LT(exact.accuracy, std::max(1e-4, 1e-9 * c.origin.Norm()));
        const Result approximated = Run<VEQDynCHOpApproximated>(input);
        ExpectHolds(approximated, input.vertices, approximated.accuracy);
    }
}

TEST_F(ConvexHullOp, FailsWithoutVertices) {
    CountingAllocator allocator;
    for (const Points& vertices : {Points(), Points{{NAN, 0, 0}, {INFINITY, 0, 0}, {0, 0, 1e308}}}) {
        TestMesh input;
        input.vertices = vertices;
        const auto mesh = input.Make(allocator);
        VEQDynCHOpQuick exact(allocator, {allocator.Get()}, *mesh);
        EXPECT_EQ(exact.Run(), TYVDynFailure);
        EXPECT_EQ(exact.GetResultMesh(), nullptr);
        VEQDynCHOpApproximated approximated(allocator, {allocator.Get()}, *mesh);
        EXPECT_EQ(approximated.Run(), TYVDynFailure);
    }
}

TEST_F(ConvexHullOp, ApproximatesWithFewFaces) {
    TestMesh plate = TestMesh::Box(1, 2, 0.01);
    plate.vertices.push_back({1e300, 0, 0});  // beyond measure
    const Result box = Run<VEQDynCHOpApproximated>(plate);
    EXPECT_EQ(box.points.size(), 8);
    EXPECT_NEAR(box.volume, 0.16, 1e-12);

    const TestMesh sphere = TestMesh::Sphere(2, 5000);
    const double volume = 4.0 / 3 * std::numbers::pi * 8;
    const Result fine = Run<VEQDynCHOpApproximated>(sphere);
    ExpectHolds(fine, sphere.vertices, fine.accuracy);
    EXPECT_LT(fine.points.size(), 220);
    EXPECT_NEAR(fine.volume, volume, 0.06 * volume);

    const Result coarse =
        Run<VEQDynCHOpApproximated>(sphere, [](VEQDynCHOpApproximated& hull) { hull.SetMaxPlanes(8); });
    ExpectHolds(coarse, sphere.vertices, coarse.accuracy);
    EXPECT_LE(coarse.points.size(), 24);
    EXPECT_GT(coarse.volume, fine.volume);
}

TEST_F(ConvexHullOp, ASecondRunLeavesTheFirstResultToItsUsers) {
    CountingAllocator allocator;
    const auto mesh = TestMesh::Box(1, 1, 1).Make(allocator);
    VEQDynCHOpQuick hull(allocator, {allocator.Get()}, *mesh);
    EXPECT_EQ(hull.Run(), TYVDynSuccess);
    const VEQDynPublicRef<VEQDynMesh> first(hull.GetResultMesh());
    EXPECT_EQ(hull.Run(), TYVDynSuccess);
    EXPECT_NE(first.Get(), hull.GetResultMesh());
    EXPECT_EQ(first->GetNbTriangles(), 12);
}

TEST(DecompositionIndicators, AnyPositiveEntryIsAnError) {
    VEQDynACDIndicators indicators;
    EXPECT_TRUE(indicators.CreateConvexHullIndicators(3));
    EXPECT_FALSE(indicators.HasErrors());
    indicators.hulls[2].counts[1] = 1;
    EXPECT_TRUE(indicators.HasErrors());
    EXPECT_TRUE(indicators.CreateConvexHullIndicators(1));
    EXPECT_FALSE(indicators.HasErrors());
    indicators.hulls[0].measures[1] = 0.1;
    EXPECT_TRUE(indicators.HasErrors());
}

}  // namespace
