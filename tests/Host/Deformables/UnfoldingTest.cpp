#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "tests/Host/Scene.h"

namespace {

/// Surface over a grid of (u, v) in [0, 1]², with a first plan.
struct Pattern {
    template <class Place, class Plan>
    Pattern(int n, Place place, Plan plan) {
        std::vector<double> surface, flat;
        std::vector<int> triangles;
        for (int i = 0; i <= n; ++i) {
            for (int j = 0; j <= n; ++j) {
                const double u = static_cast<double>(i) / n, v = static_cast<double>(j) / n;
                const Vector p = place(u, v), q = plan(u, v);
                surface.insert(surface.end(), {p.x, p.y, p.z});
                flat.insert(flat.end(), {q.x, q.y, 0.0});
                const int a = i * (n + 1) + j, b = a + n + 1;
                if (i < n && j < n) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
            }
        }
        const int nbVertices = static_cast<int>(surface.size() / 3),
                  nbTriangles = static_cast<int>(triangles.size() / 3);
        mesh = scene.Keep(scene.Factory()->CreateMesh(nbVertices, nbTriangles, surface.data(), triangles.data()));
        planMesh = scene.Keep(scene.Factory()->CreateMesh(nbVertices, nbTriangles, flat.data(), triangles.data()));
        unfolding = scene.Keep(scene.Factory()->CreateARAP(mesh, planMesh, 1.0, 1e-6));
        points = surface;
        edges = triangles;
    }

    /// Largest relative change of an edge.
    double MeasureStretch() const {
        std::vector<double> xy(2 * points.size() / 3);
        double* out = xy.data();
        unfolding->GetResult(&out);
        double largest = 0.0;
        for (std::size_t t = 0; t < edges.size(); t += 3) {
            for (std::size_t k = 0; k < 3; ++k) {
                const auto a = static_cast<std::size_t>(edges[t + k]),
                           b = static_cast<std::size_t>(edges[t + (k + 1) % 3]);
                const double on = std::hypot(points[3 * a] - points[3 * b], points[3 * a + 1] - points[3 * b + 1],
                                             points[3 * a + 2] - points[3 * b + 2]);
                const double flat = std::hypot(xy[2 * a] - xy[2 * b], xy[2 * a + 1] - xy[2 * b + 1]);
                largest = std::max(largest, std::abs(flat / on - 1.0));
            }
        }
        return largest;
    }

    Scene scene;
    TYVDynMesh *mesh, *planMesh;
    TYVDynARAP* unfolding;
    std::vector<double> points;
    std::vector<int> edges;
};

TEST(Unfolding, RollsACylinderOutWithEveryEdgeAtItsLength) {
    Pattern pattern(
        12,
        [](double u, double v) {
            return Vector{std::sin(2.5 * u), 2.0 * v, std::cos(2.5 * u)};
        },
        [](double u, double v) {
            return Vector{1.5 * u, 1.5 * v, 0.0};
        });
    ASSERT_EQ(pattern.unfolding->Compute(500), 0);
    EXPECT_TRUE(pattern.unfolding->IsResultFlat());
    EXPECT_LT(pattern.MeasureStretch(), 2e-3);  // of the polygon that the mesh is
    double area, flat, change;
    pattern.unfolding->CompareArea(&area, &flat, &change);
    EXPECT_NEAR(change, 0.0, 1e-3);
}

TEST(Unfolding, SpreadsTheStretchOfADome) {
    const auto dome = [](double u, double v) {
        const double x = u - 0.5, y = v - 0.5;
        return Vector{x, y, std::sqrt(1.0 - x * x - y * y)};
    };
    Pattern pattern(12, dome, [&](double u, double v) { return Vector{dome(u, v).x, dome(u, v).y, 0.0}; });
    const int middle = 6 * 13 + 6;
    pattern.unfolding->AddFixedVertex(middle, 1.0);
    ASSERT_EQ(pattern.unfolding->Compute(300), 0);
    EXPECT_LT(pattern.MeasureStretch(), 0.15);
    double area, flat, change;
    pattern.unfolding->CompareArea(&area, &flat, &change);
    EXPECT_NEAR(change, 0.0, 0.02);
}

TEST(Unfolding, TakesNoPlanWithoutNumbers) {
    Scene scene;
    const double corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0}, nowhere[] = {0, 0, 0, 1, std::nan(""), 0, 0, 1, 0};
    const int triangle[] = {0, 1, 2};
    TYVDynMesh* mesh = scene.Keep(scene.Factory()->CreateMesh(3, 1, corners, triangle));
    TYVDynMesh* plan = scene.Factory()->CreateMesh(3, 1, nowhere, triangle);
    EXPECT_EQ(scene.Factory()->CreateARAP(mesh, plan, 1.0, 1e-6), nullptr);
}

/// Its mesh has the host's units from then on.
TEST(Unfolding, FixesTheUnits) {
    Scene scene;
    const double corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    const int triangle[] = {0, 1, 2};
    const auto makeMesh = [&] { return scene.Keep(scene.Factory()->CreateMesh(3, 1, corners, triangle)); };
    scene.Keep(scene.Factory()->CreateARAP(makeMesh(), makeMesh(), 1.0, 1e-6));
    EXPECT_TRUE(scene.Factory()->IsScalingFixed());
    EXPECT_EQ(scene.Factory()->GetScaleDistance(), 1.0);
}

/// Two strips of a cylinder, cut apart: each keeps its shape, and the place that the plan gives it.
TEST(Unfolding, LaysPiecesSideBySide) {
    Scene scene;
    constexpr int n = 8, nbOfPiece = 2 * (n + 1);
    std::vector<double> surface, plan;
    std::vector<int> triangles;
    for (const double y : {0.0, 3.0}) {
        const int first = static_cast<int>(surface.size() / 3);
        for (int i = 0; i <= n; ++i) {
            const double angle = 2.0 * i / n;
            for (const double width : {0.0, 0.5}) {
                surface.insert(surface.end(), {std::sin(angle), y + width, std::cos(angle)});
                plan.insert(plan.end(), {0.8 * angle, y + width, 0.0});
            }
            const int a = first + 2 * i;
            if (i < n) triangles.insert(triangles.end(), {a, a + 2, a + 3, a, a + 3, a + 1});
        }
    }
    const int nbTriangles = static_cast<int>(triangles.size() / 3);
    TYVDynMesh* mesh =
        scene.Keep(scene.Factory()->CreateMesh(2 * nbOfPiece, nbTriangles, surface.data(), triangles.data()));
    TYVDynMesh* flat =
        scene.Keep(scene.Factory()->CreateMesh(2 * nbOfPiece, nbTriangles, plan.data(), triangles.data()));
    TYVDynARAP* unfolding = scene.Keep(scene.Factory()->CreateARAP(mesh, flat, 1.0, 1e-6));
    ASSERT_EQ(unfolding->Compute(500), 0);
    std::vector<double> xy(4 * nbOfPiece);
    double* out = xy.data();
    unfolding->GetResult(&out);
    const double length = 2.0 * n * std::sin(1.0 / n);  // of the polygon
    for (const int first : {0, nbOfPiece}) {
        const auto a = static_cast<std::size_t>(2 * first), b = a + 4 * n;
        EXPECT_NEAR(std::hypot(xy[b] - xy[a], xy[b + 1] - xy[a + 1]), length, 2e-3);
        EXPECT_NEAR(xy[a], 0.0, 1e-3);
        EXPECT_NEAR(xy[a + 1], first ? 3.0 : 0.0, 1e-3);
    }
}

}  // namespace
