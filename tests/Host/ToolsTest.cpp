// The tools that work without a simulation, as a host sees them.

#include <TYVDynamics/TYVDynamics.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>
#include <set>
#include <vector>

#include "tests/Support/TestFactory.h"

namespace {

constexpr double pi = std::numbers::pi;

using Point = std::array<double, 3>;
using Points = std::vector<Point>;

Point operator-(const Point& a, const Point& b) {
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}
double Dot(const Point& a, const Point& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// The fixture is built anew for each test, so the generator starts from the same seed and a test's
// numbers don't depend on which tests ran before it.
class Tools : public testing::Test {
protected:
    double Number() { return std::uniform_real_distribution<double>(-1, 1)(random); }

    TestFactory factory;
    std::mt19937 random{4};
};

/// How far a point lies outside a convex mesh, and at the same time whether the mesh is closed.
class Hull {
public:
    // In a closed mesh with consistent winding each directed edge occurs once and its reverse
    // occurs too: triangle 0, 1, 2 gives 0-1, 1-2 and 2-0, and its neighbour must bring 1-0. A
    // failed insert means that two triangles run along an edge the same way. One corner per face
    // is enough to fix its plane.
    explicit Hull(const TYVDynMesh& mesh) {
        std::set<std::pair<int, int>> edges;
        for (int t = 0; t < mesh.GetNbTriangles(); ++t) {
            int v[3];
            Face face;
            mesh.GetTriangle(t, v);
            mesh.GetVertex(v[0], face.corner.data());
            mesh.GetTriangleNormalByIndex(t, face.normal.data());
            faces_.push_back(face);
            for (int k = 0; k < 3; ++k)
                EXPECT_TRUE(edges.insert({v[k], v[(k + 1) % 3]}).second);
        }
        EXPECT_FALSE(edges.empty());
        for (const auto& [a, b] : edges)
            EXPECT_TRUE(edges.contains({b, a}));
    }
    // The largest signed distance to a face plane, so it is negative inside and about 0 on the
    // surface. This relies on normals of unit length that point outwards. Without faces it is
    // -INFINITY, which would pass as inside; the constructor therefore expects edges.
    double GetHeight(const Point& p) const {
        double highest = -INFINITY;
        for (const Face& face : faces_)
            highest = std::max(highest, Dot(face.normal, p - face.corner));
        return highest;
    }

private:
    struct Face {
        Point corner, normal;
    };
    std::vector<Face> faces_;
};

TEST_F(Tools, HullsHoldEveryCloud) {
    const struct {
        const char* what;
        std::function<Point(int)> place;
        double far = 0;
        int nbVertices = 0;  // of the hull, where it is known
    } clouds[] = {
        {"random",
         [&](int) {
             return Point{Number(), Number(), Number()};
         }},
        {"coplanar",
         [&](int) {
             return Point{Number(), Number(), 0};
         }},
        {"collinear",
         [&](int) {
             return Point{Number(), 0, 0};
         }},
        {"all the same",
         [](int) {
             return Point{1, 2, 3};
         }},
        {"corners of a cube, many times",
         [](int i) {
             // The three low bits of i pick the corner, so 216 points hit each of the 8 corners 27
             // times.
             return Point{i & 1 ? 1.0 : 0, i & 2 ? 1.0 : 0, i & 4 ? 1.0 : 0};
         },
         0, 8},
        {"grid far away",
         [](int i) {
             // Counts through 6 * 6 * 6 places, the last being i = 215 at (0.5, 0.5, 0.5) before
             // the shift by far.
             return Point{i % 6 * 0.1, i / 6 % 6 * 0.1, i / 36 * 0.1};
         },
         1e6},
        {"sphere",
         [&](int) {
             // Equal steps of z cut equal areas from a sphere, so this spreads the points evenly.
             // None lies within the hull of the others, hence 216 vertices.
             const double z = Number(), angle = pi * Number(), r = std::sqrt(1 - z * z);
             return Point{r * std::cos(angle), r * std::sin(angle), z};
         },
         0, 216},
    };
    for (const auto& cloud : clouds) {
        SCOPED_TRACE(cloud.what);
        Points points;
        for (int i = 0; i < 216; ++i) {
            points.push_back(cloud.place(i));
            for (double& x : points.back())
                x += cloud.far;
        }
        TYVDynMesh* mesh = factory->CreateMesh(216, 0, points[0].data(), nullptr);
        TYVDynConvexHullOp* tool =
            TYVDynCreateConvexHullOp(factory.allocator, factory, *mesh, TYVDynConvexHullMode_Exact);
        ASSERT_EQ(tool->Run(), TYVDynSuccess);
        TYVDynMesh* result = tool->GetResultMesh();
        const Hull hull(*result);
        // The tolerance grows with the distance from the origin, since doubles get coarser there:
        // at 1e6 neighbours are about 1.2e-10 apart and 1e-9 is allowed.
        for (const Point& p : points)
            EXPECT_LT(hull.GetHeight(p), 1e-14 + 1e-15 * cloud.far);
        EXPECT_TRUE(cloud.nbVertices == 0 || result->GetNbVertices() == cloud.nbVertices);
        factory->Release(result);
        factory->Release(mesh);
        TYVDynRemoveToolOp(tool);
    }
}

TEST_F(Tools, WeighShapesOfEveryKind) {
    const double zero[] = {0, 0}, spread[] = {-2, 2}, radii[] = {1, 1};
    TYVDynShape* box = factory->CreateBox(1, 2, 3);
    const struct {
        TYVDynShape* shape;
        double volume;
        Point moments;  // over the mass
    } cases[] = {
        {box, 48, {13 / 3.0, 10 / 3.0, 5 / 3.0}},
        {CreateTYVDynMeshFromTYVDynShape(factory, *box), 48, {13 / 3.0, 10 / 3.0, 5 / 3.0}},
        {factory->CreateSphere(2), 32 * pi / 3, {1.6, 1.6, 1.6}},
        {factory->CreateCylinder(3, 2), 24 * pi, {4, 4, 2}},
        {factory->CreateCapsule(1, 1, 1), 10 * pi / 3, {1.21, 1.21, 0.46}},
        {factory->CreateSphereSet(2, spread, zero, zero, radii), 8 * pi / 3, {4.4, 4.4, 0.4}},
    };
    for (const auto& c : cases) {
        // Turned and moved: the principal moments stay, the centre goes along.
        TYVDynCompound* turned = factory->CreateCompound(1);
        // The orientation is a unit quaternion, 0.25 + 0.01 + 0.49 + 0.25 = 1. The shapes have
        // their centres at their own origins, so the centre must come out at place.
        const double place[] = {5, -6, 7}, orientation[] = {0.5, 0.1, -0.7, 0.5};
        ASSERT_EQ(turned->AddPart(c.shape, place, orientation, nullptr), TYVDynSuccess);
        TYVDynInertiaComputer* tool = TYVDynCreateInertiaComputer(factory.allocator, nullptr, turned, 2);
        ASSERT_TRUE(tool->Run());
        Point centre, moments;
        double axes[4];
        tool->GetCoG(centre.data());
        tool->GetPrincipalInertia(moments.data(), axes);
        // Sorted like the table, so the order in which the tool gives the axes doesn't matter.
        std::ranges::sort(moments, std::greater());
        EXPECT_NEAR(tool->GetVolume(), c.volume, 1e-12 * c.volume);
        for (int i = 0; i < 3; ++i) {
            EXPECT_NEAR(centre[i], place[i], 1e-12);
            EXPECT_NEAR(moments[i] / tool->GetMass(), c.moments[i], 1e-12);
        }
        TYVDynRemoveToolOp(tool);
        factory->Release(turned);
        factory->Release(c.shape);
    }
}

TEST_F(Tools, PartsOfAMeshAreConvexAndCoverIt) {
    // A ring with a square section.
    constexpr int n = 24;
    Points points;
    std::vector<int> triangles;
    for (int i = 0; i < n; ++i) {
        const double angle = 2 * pi * i / n;
        for (int k = 0; k < 4; ++k) {
            const double r = k == 1 || k == 2 ? 3 : 2;
            points.push_back({r * std::cos(angle), r * std::sin(angle), k < 2 ? 0.0 : 1.0});
            // Corners a and b of this section, c and d the same ones of the next. The modulo
            // closes the ring: for i = 23 and k = 3 they are 95, 92, 3 and 0. Two triangles on
            // each of 4 sides make 8 * n.
            const int a = 4 * i + k, b = 4 * i + (k + 1) % 4, c = (a + 4) % (4 * n), d = (b + 4) % (4 * n);
            triangles.insert(triangles.end(), {a, c, b, b, c, d});
        }
    }
    TYVDynMesh* ring = factory->CreateMesh(4 * n, 8 * n, points[0].data(), triangles.data());
    TYVDynApproxConvexDecompOp* tool = TYVDynCreateApproxConvexDecompOp(factory.allocator, factory, *ring);
    tool->SetThreshold(1);
    tool->SetMinimumSize(0.1);
    ASSERT_EQ(tool->Run(), TYVDynSuccess);
    EXPECT_GT(tool->GetNbParts(), 3);
    // Each of the n sections is convex by itself, so more parts than that are not needed.
    EXPECT_LE(tool->GetNbParts(), n);
    std::vector<Hull> parts;
    for (int i = 0; i < tool->GetNbParts(); ++i) {
        TYVDynMesh* part = tool->GetPart(i);
        // The hull copies what it needs, so the part can be released at the end of the pass. The
        // reference holds only until the next emplace_back, which may move the vector's elements.
        const Hull& hull = parts.emplace_back(*part);
        for (int v = 0; v < part->GetNbVertices(); ++v) {
            Point p;
            part->GetVertex(v, p.data());
            EXPECT_LT(hull.GetHeight(p), 1e-6) << "part " << i << " is not convex";
        }
        factory->Release(part);
    }
    for (int t = 0; t < 8 * n; ++t) {
        Point middle{};
        // Builds the centroid in one loop: k / 3 is the corner and k % 3 the coordinate, so k = 5
        // adds a third of z of corner 1.
        for (int k = 0; k < 9; ++k)
            middle[k % 3] += points[triangles[3 * t + k / 3]][k % 3] / 3;
        EXPECT_TRUE(std::ranges::any_of(parts, [&](const Hull& part) { return part.GetHeight(middle) < 1e-6; }));
    }
    TYVDynRemoveToolOp(tool);
    factory->Release(ring);
}

}  // namespace
