/*
 * Runs convex decomposition, plane splitting, contour filling and symmetry detection on solids
 * whose volumes, part counts and symmetries can be worked out by hand. Small builders give plain
 * lists of vertices and triangles, which helpers refine, turn inside out or damage. The fixture
 * makes a mesh from such a list, runs the decomposition and keeps mesh, operation and status, so
 * its tests call Decompose first and then read the results. The remaining tests drive the other
 * operations directly. Random input comes from generators with fixed seeds.
 */
#include "GeometryOps/Decomposition/VEQDynConvexDecompositionOp.h"

#include <gtest/gtest.h>

#include <map>

#include "GeometryOps/Decomposition/FillContours.h"
#include "GeometryOps/Decomposition/VEQDynSplitByPlaneOp.h"
#include "GeometryOps/Decomposition/VEQDynSymmetryDetectionOp.h"
#include "Numerics/ExactOrientation.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

/// Solid of thickness 1 along y over an outline that is cut into triangles.
TestMesh Extrude(const std::vector<std::array<double, 2>>& outline, const std::vector<std::array<int, 3>>& triangles) {
    // The outline has to run counterclockwise in x and z, as do its triangles, or the solid comes
    // out inside out. Vertices 0 to n - 1 lie at y = 0 and their copies at y = 1, so i + n is
    // always the partner of i.
    TestMesh mesh;
    const int n = static_cast<int>(outline.size());
    for (const double y : {0.0, 1.0}) {
        for (const auto& [x, z] : outline)
            mesh.vertices.push_back({x, y, z});
    }
    // The triangle at y = 0 keeps its order and looks towards -y. The one at y = 1 swaps b and c
    // to look the other way, out of the solid.
    for (const auto& [a, b, c] : triangles) {
        mesh.triangles.push_back({a, b, c});
        mesh.triangles.push_back({a + n, c + n, b + n});
    }
    // Two triangles per side of the outline join the two ends. The remainder leads from the last
    // corner back to the first, which closes the solid.
    for (int i = 0; i < n; ++i) {
        const int next = (i + 1) % n;
        mesh.triangles.push_back({i, next + n, next});
        mesh.triangles.push_back({i, i + n, next + n});
    }
    return mesh;
}

// An L with an area of 2 + 1 = 3. Its one inward fold is at (1, 1), so a single cut gives two
// convex parts.
TestMesh Angle() {
    return Extrude({{0, 0}, {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}}, {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 5}});
}

// A U with a floor of 3 by 1 and two posts of 1 by 2, which makes 3 + 2 + 2 = 7. It has 16
// vertices and 2 * 6 + 2 * 8 = 28 triangles; several expected numbers below follow from these.
TestMesh Channel() {
    return Extrude({{0, 0}, {3, 0}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}},
                   {{0, 1, 4}, {1, 2, 3}, {1, 3, 4}, {0, 4, 5}, {0, 5, 6}, {0, 6, 7}});
}

/// Plate with a shallow groove across.
TestMesh GroovedPlate() {
    // The groove is 2 wide and 0.1 deep, which leaves 10 - 0.2 = 9.8. Three boxes fill this
    // exactly: 10 by 0.9 below and twice 4 by 0.1 above.
    return Extrude({{0, 0}, {10, 0}, {10, 1}, {6, 1}, {6, 0.9}, {4, 0.9}, {4, 1}, {0, 1}},
                   {{0, 1, 4}, {1, 2, 3}, {1, 3, 4}, {0, 4, 5}, {0, 5, 7}, {5, 6, 7}});
}

// The profile goes up the outer wall and down the inner one, and its fifth entry repeats the first
// to close it. Each circle is a polygon of 24 corners, so volumes must be worked out for that
// polygon and not for a round pipe.
TestMesh Pipe(double outerRadius, double innerRadius, double length) {
    const double r[] = {outerRadius, outerRadius, innerRadius, innerRadius, outerRadius};
    const double z[] = {0, length, length, 0, 0};
    TestMesh mesh = TestMesh::Ring(24, 4, [&](double u, double v) {
        const int i = static_cast<int>(4 * v + 0.5);
        return VEQTYV3Vector(r[i] * std::cos(2 * std::numbers::pi * u), r[i] * std::sin(2 * std::numbers::pi * u),
                             z[i]);
    });
    // The row of 24 vertices for the repeated profile entry starts at 4 * 24 = 96. The remainder
    // moves its triangles to the first row, 96 to 0 and 97 to 1. Without this the pipe would have
    // a seam of doubled vertices.
    for (auto& triangle : mesh.triangles) {
        for (int& i : triangle)
            i %= 96;
    }
    mesh.vertices.resize(96);
    return mesh;
}

/// Ball with dents and bumps.
TestMesh Potato(int nbTriangles) {
    TestMesh mesh = TestMesh::Sphere(1, nbTriangles);
    // The product of three sines stays within -1 and 1, so a vertex moves along its ray from the
    // centre by at most 15 percent. The ball gets dents but does not run through itself.
    for (VEQTYV3Vector& p : mesh.vertices)
        p *= 1.0 + 0.15 * std::sin(7 * p.x) * std::sin(6 * p.y + 1) * std::sin(8 * p.z + 2);
    return mesh;
}

/// Halves every edge, n times.
TestMesh Refine(TestMesh mesh, int n) {
    for (; n > 0; --n) {
        // Keyed by the smaller index first, so both triangles at an edge find the same middle
        // vertex whichever way they run along it. Two separate middles would tear the surface
        // open. The map starts afresh in each round because the halves are new edges.
        std::map<std::pair<int, int>, int> middles;
        const auto getMiddle = [&](int a, int b) {
            const auto [place, isNew] =
                middles.try_emplace(std::minmax({a, b}), static_cast<int>(mesh.vertices.size()));
            if (isNew) mesh.vertices.push_back((mesh.vertices[a] + mesh.vertices[b]) / 2.0);
            return place->second;
        };
        std::vector<std::array<int, 3>> triangles;
        for (const auto& [a, b, c] : mesh.triangles) {
            const int ab = getMiddle(a, b), bc = getMiddle(b, c), ca = getMiddle(c, a);
            // Three corner triangles and the one in the middle, all wound like the original. Each
            // round multiplies the count by four: the 28 triangles of the channel become 1792
            // after three rounds and 7168 after four.
            triangles.insert(triangles.end(), {{a, ab, ca}, {b, bc, ab}, {c, ca, bc}, {ab, bc, ca}});
        }
        mesh.triangles = triangles;
    }
    return mesh;
}

// Swapping two corners reverses the winding and with it the side a triangle looks to. Appended to
// a larger box, the result bounds a cavity.
TestMesh InsideOut(TestMesh mesh) {
    for (auto& triangle : mesh.triangles)
        std::swap(triangle[0], triangle[1]);
    return mesh;
}

// Holds the latest input and operation for the checks. A further call of Decompose replaces both,
// so references to the operation or its parts must not be kept across calls.
class ConvexDecomposition : public testing::Test {
protected:
    using Setup = std::function<void(VEQDynConvexDecompositionOp&)>;

    VEQDynConvexDecompositionOp& Decompose(const TestMesh& input, const Setup& prepare = {}) {
        input_ = input.Make(allocator_);
        operation_ =
            std::make_unique<VEQDynConvexDecompositionOp>(allocator_, VEQIPolyMeshCreator{allocator_.Get()}, *input_);
        // Settings have to be made between construction and Run, which is why tests hand them in
        // as a function.
        if (prepare) prepare(*operation_);
        status_ = operation_->Run();
        // VolumeNotKept gets past this check, since it still comes with parts. Tests that care
        // about it look at status_ themselves.
        EXPECT_NE(status_, TYVDynFailure);
        return *operation_;
    }

    // Space that two parts share counts twice, so overlapping parts raise the sum just as filled
    // hollows do.
    double GetVolume() const {
        double volume = 0.0;
        for (const auto& part : operation_->GetParts())
            volume += part->CalcVolume();
        return volume;
    }

    /// Every part is convex and closed, and each place of the surface lies in one of them.
    void ExpectConvexCover(const TestMesh& input) const {
        for (const auto& part : operation_->GetParts()) {
            EXPECT_TRUE(part->IsConvex());
            EXPECT_TRUE(part->GetTopology().IsClosed());
            for (int t = 0; t < part->GetNbTriangles(); ++t) {
                VEQTYV3Vector corners[3];
                part->GetTriangleCorners(t, corners);
                for (int v = 0; v < part->GetNbVertices(); ++v) {
                    const VEQTYV3Vector p = part->GetPolyMesh().GetPosition(v);
                    // The exact predicate needs no tolerance: a vertex may lie in the plane of a
                    // triangle or behind it, but not in front by even a rounding error. A failure
                    // here leaves this function, so the cover is then not checked.
                    ASSERT_LE(ExactOrientation(corners[0], corners[1], corners[2], p), 0);
                }
            }
        }
        // Scales with the input, so the same limit suits small and large meshes. The surface is
        // sampled at one point per triangle, its centroid.
        const double tolerance = 1e-6 * input_->GetDiameter();
        for (const auto& [a, b, c] : input.triangles) {
            const VEQTYV3Vector p = (input.vertices[a] + input.vertices[b] + input.vertices[c]) / 3.0;
            EXPECT_TRUE(std::any_of(operation_->GetParts().begin(), operation_->GetParts().end(),
                                    [&](const auto& part) { return part->ComputeClosestPoint(p) <= tolerance; }))
                << "no part holds the triangle at " << p.x << ' ' << p.y << ' ' << p.z;
        }
    }

    // Comes before the mesh and the operation because members are destroyed in reverse order, and
    // both get their memory from it.
    CountingAllocator allocator_;
    VEQDynRef<VEQDynMesh> input_;
    std::unique_ptr<VEQDynConvexDecompositionOp> operation_;
    TYVDynHRESULT status_ = TYVDynSuccess;
};

TEST_F(ConvexDecomposition, TakesSolidsApartWhereTheyFoldInward) {
    TestMesh boxes = TestMesh::Box(1, 1, 1);
    boxes.Append(TestMesh::Box(1, 1, 1), {2, 0, 0});  // touches the other one
    TestMesh loose = Channel();
    loose.Unweld();
    TestMesh hollow = TestMesh::Box(2, 2, 2);
    // The inner box looks inward and takes its volume away: 4 * 4 * 4 - 2 * 2 * 2 = 56.
    hollow.Append(InsideOut(TestMesh::Box(1, 1, 1)));
    TestMesh damaged = Refine(Channel(), 3);
    // The list gets shorter with each removal, so a step of 50 takes out every 51st of the
    // original triangles. Of 1792 triangles 36 go, scattered over the surface as single holes.
    for (std::size_t i = 0; i < damaged.triangles.size(); i += 50)
        damaged.triangles.erase(damaged.triangles.begin() + static_cast<std::ptrdiff_t>(i));

    // Box takes half sizes, so 1, 2, 3 gives 2 * 4 * 6 = 48. A polygon of 24 corners at radius r
    // has the area 12 * r * r * sin(pi / 12); for the pipe the squares differ by 4 - 1 = 3 and the
    // length is 3. The ring has 2 * pi * pi * 3 for radii 3 and 1. The ball stays a little below 4
    // / 3 * pi because its flat triangles cut inside the sphere.
    const struct {
        const char* what;
        TestMesh mesh;
        int nbParts;    // 0: any number
        double volume;  // of all parts
        double excess;  // that the parts may have in volume
    } cases[] = {
        {"box", TestMesh::Box(1, 2, 3), 1, 48, 0},
        {"inside-out box", InsideOut(TestMesh::Box(1, 2, 3)), 1, 48, 0},
        {"two boxes", boxes, 2, 16, 0},
        {"angle", Angle(), 2, 3, 0},
        {"channel", Channel(), 3, 7, 0},
        {"channel of loose triangles", loose, 3, 7, 0},
        {"channel of many triangles", Refine(Channel(), 4), 3, 7, 0},
        {"channel without some triangles", damaged, 3, 7, 0},
        {"plate with a groove", GroovedPlate(), 3, 9.8, 0},
        {"box with a cavity", hollow, 0, 56, 0},
        {"pipe", Pipe(2, 1, 3), 0, 3 * 12 * 3 * std::sin(std::numbers::pi / 12), 0.1},
        {"ring", TestMesh::Torus(3, 1, 5000), 0, 6 * std::numbers::pi * std::numbers::pi, 0.2},
        {"ball", TestMesh::Sphere(1, 2000), 1, 4.1597, 0.001},
        {"potato", Potato(2000), 0, 4.1867, 0.02},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Decompose(c.mesh);
        EXPECT_TRUE(c.nbParts == 0 || operation_->GetNbParts() == c.nbParts) << operation_->GetNbParts();
        EXPECT_GE(GetVolume(), 0.99 * c.volume);
        // With an excess of 0 just rounding is let through, so such solids have to come apart
        // without filled hollows or overlaps. Curved ones may gain volume up to their excess.
        EXPECT_LE(GetVolume(), (1.0 + c.excess + 1e-9) * c.volume);
        ExpectConvexCover(c.mesh);
    }
}

/// Open box with thin walls.
TestMesh Tub(double wall) {
    const VEQTYV3Vector h(5, 4, 3);
    TestMesh mesh = TestMesh::Box(h.x, h.y, h.z);
    mesh.triangles.erase(mesh.triangles.begin() + 2, mesh.triangles.begin() + 4);  // at the top
    // The inner corners become vertices 8 to 15. Bit 0 of i chooses the side in x, bit 1 in y, and
    // bit 2 the rim instead of the floor. For i = 5 and a wall of 0.2 this gives vertex 13 at
    // (4.8, -3.8, 3).
    for (int i = 0; i < 8; ++i) {
        const double x = h.x - wall, y = h.y - wall;
        mesh.vertices.push_back({i & 1 ? x : -x, i & 2 ? y : -y, i & 4 ? h.z : wall - h.z});
    }
    mesh.triangles.insert(mesh.triangles.end(), {{8, 9, 11}, {8, 11, 10}});  // the floor
    // The pairs go once around the rectangle. For a corner a, the outer top is a + 4, the inner
    // bottom a + 8 and the inner top a + 12. This needs the box to number its own corners by the
    // same bits.
    for (const auto& [a, b] : {std::pair(0, 1), {1, 3}, {3, 2}, {2, 0}}) {
        mesh.triangles.insert(mesh.triangles.end(), {{a + 12, b + 12, b + 8}, {a + 12, b + 8, a + 8}});  // inner wall
        mesh.triangles.insert(mesh.triangles.end(), {{a + 4, b + 4, b + 12}, {a + 4, b + 12, a + 12}});  // rim
    }
    return mesh;
}

TEST_F(ConvexDecomposition, LeavesHollowsOpenInRoughMeshes) {
    // Here 480 - 9.6 * 7.6 * 5.8 = 56.832. The upper limit of 1.3 times that is about 73.9, far
    // below the 480 of the full hull, so a part that spans the hollow fails the test.
    constexpr double wall = 0.2, volume = 10 * 8 * 6 - (10 - 2 * wall) * (8 - 2 * wall) * (6 - wall);
    const auto decompose = [&](const char* what, const TestMesh& mesh) {
        SCOPED_TRACE(what);
        Decompose(mesh);
        EXPECT_EQ(status_, TYVDynSuccess);
        EXPECT_GE(GetVolume(), 0.99 * volume);
        EXPECT_LE(GetVolume(), 1.3 * volume);
    };
    std::mt19937 random(3);
    std::uniform_real_distribution<double> uniform(-1, 1);
    for (int pose = 0; pose < 20; ++pose) {
        SCOPED_TRACE(pose);
        TestMesh turned = Tub(wall);
        VEQTYV3x3Matrix rotation;
        rotation.SetRotation(3 * uniform(random), 3 * uniform(random), 3 * uniform(random));
        for (VEQTYV3Vector& p : turned.vertices)
            p = rotation * p + VEQTYV3Vector(4, -3, 2);
        TestMesh rounded = turned;  // to six digits, or nearly so
        // Moves a coordinate by up to 0.00005, so the corners of a flat wall no longer lie exactly
        // in one plane and the wall gets tiny folds.
        for (VEQTYV3Vector& p : rounded.vertices)
            p = {1e-4 * std::round(1e4 * p.x), 1e-4 * std::round(1e4 * p.y), 1e-4 * std::round(1e4 * p.z)};
        decompose("rounded", rounded);

        TestMesh split = turned;  // triangles beside that have no vertex there
        // The count is taken before the loop, so halves added at the end are not split again. The
        // start varies, which puts the splits at other triangles from pose to pose.
        for (std::size_t i = random() % 5, n = split.triangles.size(); i < n; i += 5) {
            // A copy, not a reference: the triangle is overwritten below while its corners are
            // still needed, and push_back may move the list.
            const auto [a, b, c] = split.triangles[i];
            const int middle = static_cast<int>(split.vertices.size());
            split.vertices.push_back((split.vertices[a] + split.vertices[b]) / 2.0);
            split.triangles[i] = {a, middle, c};
            split.triangles.push_back({middle, b, c});
        }
        decompose("split", split);

        TestMesh loose = turned;
        loose.Unweld();
        // Corners that belonged together now differ in their last digits, so comparing positions
        // for equality no longer finds all neighbours.
        for (VEQTYV3Vector& p : loose.vertices)
            p += 1e-15 * VEQTYV3Vector(uniform(random), uniform(random), uniform(random));
        decompose("loose", loose);
    }
}

TEST_F(ConvexDecomposition, SaysWhenPartsFillHollows) {
    // One split gives at most two parts, too few for a floor and four walls. The run still
    // delivers them but has to report the filled space through its status.
    Decompose(Tub(0.2), [](VEQDynConvexDecompositionOp& operation) { operation.SetMaxSplits(1); });
    EXPECT_EQ(status_, VEQDynConvexDecompositionOp::VolumeNotKept);
    EXPECT_EQ(operation_->GetNbParts(), 2);
}

TEST_F(ConvexDecomposition, StaysWithinTheTolerance) {
    for (const double tolerance : {0.1, 0.03}) {
        Decompose(TestMesh::Torus(3, 1, 5000), [&](VEQDynConvexDecompositionOp& operation) {
            operation.SetThreshold(1.0);
            operation.SetConcavityTolerance(tolerance);
        });
        EXPECT_EQ(operation_->GetConcavity(), tolerance);
        for (const auto& part : operation_->GetParts()) {
            // Measured from the parts to the input, at the centroid of each part triangle. Where a
            // part bridges the curve of the ring, its triangles stand off the surface, and the gap
            // must stay within the tolerance.
            for (int t = 0; t < part->GetNbTriangles(); ++t) {
                VEQTYV3Vector centroid;
                part->GetTriangleCentroid(t, centroid);
                EXPECT_LE(input_->ComputeClosestPoint(centroid), tolerance);
            }
        }
    }
}

TEST_F(ConvexDecomposition, CutsThroughVerticesWithinTheTolerance) {
    // The best cut, from the fold at (1, 1) straight down to the left, misses a corner by a little.
    const TestMesh angle =
        Extrude({{0.05, 0}, {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0.05, 2}}, {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 5}});
    // The line x = z through (1, 1) meets the left side at (0.05, 0.05), just above the corner at
    // (0.05, 0). Cutting there adds a corner to the outline, so the parts have 5 and 4 corners, or
    // 18 vertices in all. Turned slightly to go through the corner, the cut leaves 4 and 4, or 16.
    const auto countVertices = [&](double tolerance) {
        const auto& op = Decompose(angle, [&](auto& o) { o.SetConcavityTolerance(tolerance); });
        EXPECT_EQ(op.GetNbParts(), 2);
        int nbVertices = 0;
        for (const auto& part : op.GetParts())
            nbVertices += part->GetNbVertices();
        return nbVertices;
    };
    EXPECT_GT(countVertices(0.0), 16);
    EXPECT_EQ(countVertices(0.1), 16) << "two blocks with vertices of the mesh alone";
}

TEST_F(ConvexDecomposition, SeesHowDeepADentIsAtItsDeepest) {
    TestMesh dented = TestMesh::Box(1, 1, 1);
    dented.triangles.erase(dented.triangles.begin() + 2, dented.triangles.begin() + 4);  // at the top
    dented.vertices.push_back({0, 0, 0});
    // The top becomes a pyramid pointing down to the centre. Its tip lies 1 below the hull, while
    // the centroids of its triangles lie just 1 / 3 below. Measuring at centroids would find the
    // dent shallow enough for both tolerances.
    dented.triangles.insert(dented.triangles.end(), {{4, 5, 8}, {5, 7, 8}, {7, 6, 8}, {6, 4, 8}});
    for (const double tolerance : {0.8, 1.3}) {
        Decompose(dented, [&](VEQDynConvexDecompositionOp& operation) {
            operation.SetThreshold(1.0);
            operation.SetConcavityTolerance(tolerance);
        });
        // The depth of 1 lies between the two tolerances: at 0.8 the box must be cut, at 1.3 it
        // stays whole.
        EXPECT_EQ(operation_->GetNbParts() > 1, tolerance < 1.0);
    }
}

TEST_F(ConvexDecomposition, GivesTheSamePartsWithAnyNumberOfThreads) {
    // Returns bare coordinates, which are compared for equality. The order of the parts, the order
    // of their vertices and the last bit of each number must therefore not depend on which thread
    // finishes first.
    const auto run = [&](int nbThreads, int maxSplits) {
        Decompose(Potato(5000), [&](VEQDynConvexDecompositionOp& operation) {
            operation.SetNbThreads(nbThreads);
            operation.SetMaxSplits(maxSplits);
        });
        std::vector<std::vector<double>> parts;
        for (const auto& part : operation_->GetParts()) {
            parts.emplace_back(3 * static_cast<std::size_t>(part->GetNbVertices()));
            part->GetVertexArray(parts.back().data());
        }
        return parts;
    };
    // More than 25 parts are expected for 0 as well, so 0 does not forbid splitting. The value 30
    // checks that a limit picks the same splits for any number of threads.
    for (const int maxSplits : {0, 30}) {
        const auto parts = run(1, maxSplits);
        EXPECT_GT(parts.size(), 25);
        for (const int nbThreads : {2, 5, 32})
            EXPECT_EQ(run(nbThreads, maxSplits), parts) << nbThreads << " threads";
    }
}

TEST_F(ConvexDecomposition, GivesCompoundsWithBoundingShapes) {
    Decompose(Channel(), [](VEQDynConvexDecompositionOp& operation) { operation.SetMaxSplits(1); });
    TestMesh two = Angle();
    // Far enough away to be a solid of its own. The angle gives two parts and the box one, so the
    // tree has two entries at the top but three leaves, whereas the flat result lists all three
    // side by side.
    two.Append(TestMesh::Box(1, 1, 1), {10, 0, 0});
    Decompose(two);
    ASSERT_EQ(operation_->GetNbParts(), 3);
    ASSERT_EQ(operation_->GetTreeResult()->GetKind(), eCompound);
    const auto& tree = static_cast<const VEQDynCompound&>(*operation_->GetTreeResult());
    EXPECT_EQ(tree.GetNbParts(), 2);
    EXPECT_EQ(tree.GetNbLeaves(), 3);
    EXPECT_EQ(operation_->GetFlatResult()->GetNbParts(), 3);
    EXPECT_EQ(tree.GetBoundingShape()->GetKind(), eSphere);
    // Compares pointers: both results share one bounding shape.
    EXPECT_EQ(tree.GetBoundingShape(), operation_->GetFlatResult()->GetBoundingShape());

    // The id of a part is its path down from the root, one place per level. A half of the angle
    // takes two steps, the box one. The cast holds because a step is taken only from a compound,
    // and the last one reaches the part.
    for (int i = 0; i < 3; ++i) {
        VEQTYVArray<int> places;
        operation_->GetId(i, places);
        const VEQDynShape* shape = &tree;
        for (const int place : places)
            shape = static_cast<const VEQDynCompound*>(shape)->GetPart(place)->shape.Get();
        EXPECT_EQ(shape, operation_->GetParts()[i].Get());
        EXPECT_NE(shape->GetBoundingShape(), nullptr);
    }

    Decompose(TestMesh::Box(1, 1, 1), [](VEQDynConvexDecompositionOp& operation) {
        operation.SetBoundingShapeKind(VEQDynConvexDecompositionOp::OrientedBox);
    });
    // With a single part the tree result is that part and no compound, so it must not be cast to
    // one without a look at its kind. The flat result remains a compound even then.
    EXPECT_EQ(operation_->GetTreeResult(), operation_->GetParts()[0].Get());
    EXPECT_EQ(operation_->GetFlatResult()->GetNbParts(), 1);
    EXPECT_EQ(operation_->GetTreeResult()->GetBoundingShape()->GetKind(), eBox);
    testing::internal::CaptureStdout();
    operation_->PrintInfo();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Info:\tNbMeshes\t1\tNbVertices\t8\n");
}

TEST_F(ConvexDecomposition, MirrorsPartsOfSymmetricSolids) {
    const TestMesh channel = Channel();
    Decompose(channel, [](VEQDynConvexDecompositionOp& operation) { operation.SetSymmetryTolerance(1e-6); });
    // Mirrored parts must fill the channel as exactly as parts that were cut. For the ring below a
    // deviation of a quarter is allowed.
    EXPECT_NEAR(GetVolume(), 7, 1e-9);
    ExpectConvexCover(channel);

    const TestMesh ring = TestMesh::Torus(3, 1, 5000);
    Decompose(ring, [](VEQDynConvexDecompositionOp& operation) { operation.SetSymmetryTolerance(1e-3); });
    EXPECT_NEAR(GetVolume(), input_->CalcVolume(), 0.25 * input_->CalcVolume());
    ExpectConvexCover(ring);
}

TEST_F(ConvexDecomposition, RefusesMeshesWithoutUsableTriangles) {
    TestMesh points, line = TestMesh::Box(1, 1, 1), unreal = TestMesh::Box(1, 1, 1);
    points.vertices = {{0, 0, 0}, {1, 0, 0}};
    // Triangles that name a corner twice have no area, so this mesh has triangles but no surface.
    line.triangles = {{0, 1, 1}, {2, 2, 2}};
    for (VEQTYV3Vector& p : unreal.vertices)
        p.x = NAN;
    // The operation is created here because Decompose reports a failed run as an error, and
    // failure is what these inputs call for. Afterwards there must be neither parts nor a result.
    for (const TestMesh& mesh : {TestMesh(), points, line, unreal}) {
        input_ = mesh.Make(allocator_);
        VEQDynConvexDecompositionOp operation(allocator_, {allocator_.Get()}, *input_);
        EXPECT_EQ(operation.Run(), TYVDynFailure);
        EXPECT_EQ(operation.GetNbParts(), 0);
        EXPECT_EQ(operation.GetTreeResult(), nullptr);
    }
}

TEST_F(ConvexDecomposition, SurvivesBrokenMeshes) {
    std::mt19937 random(11);
    for (int run = 0; run < 200; ++run) {
        SCOPED_TRACE(run);
        TestMesh mesh = run % 2 == 0 ? Channel() : Potato(100);
        // Between 0 and 7 faults, which may hit the same triangle again. Since volume and status
        // have no fixed expectation then, the test asks just for convex, closed parts that cover
        // the surface.
        const int nbFaults = static_cast<int>(random() % 8);
        const auto anyVertex = [&] { return random() % mesh.vertices.size(); };
        for (int i = 0; i < nbFaults; ++i) {
            auto& triangle = mesh.triangles[random() % mesh.triangles.size()];
            switch (random() % 6) {
                case 0:
                    std::swap(triangle[0], triangle[1]);
                    break;
                case 1:
                    // May pick a corner the triangle already has, which leaves it without area, or
                    // pull it across the solid.
                    triangle[random() % 3] = static_cast<int>(anyVertex());
                    break;
                case 2:
                    // Adds an element of the vector to itself, which push_back supports. The
                    // reference may dangle afterwards, so it must not be used again in this round.
                    mesh.triangles.push_back(triangle);
                    break;
                case 3:
                    // Two indices now share one place, so triangles between them collapse and
                    // distant parts of the surface may touch.
                    mesh.vertices[anyVertex()] = mesh.vertices[anyVertex()];
                    break;
                case 4:
                    mesh.triangles.erase(mesh.triangles.begin() + (&triangle - mesh.triangles.data()));
                    break;
                default:
                    // A shift of a billionth, which makes flat faces almost but not quite flat.
                    mesh.vertices[anyVertex()] *= 1.0 + 1e-9;
            }
        }
        Decompose(mesh);
        ExpectConvexCover(mesh);
    }
}

TEST(SurfacePiece, LooksTheSameWithoutTheVerticesOfItsFlatFaces) {
    CountingAllocator allocator;
    SurfacePiece piece(*Refine(Channel(), 3).Make(allocator));
    // A closed surface without holes through it has 2 + 1792 / 2 = 898 vertices here. Those inside
    // faces and along straight edges add nothing to the shape, so the 16 corners of the channel
    // must remain.
    piece.DropFlatVertices();
    EXPECT_TRUE(piece.IsClosed());
    EXPECT_EQ(piece.GetVertices().size(), Channel().vertices.size());
    EXPECT_NEAR(piece.GetVolume(), 7, 1e-12);
}

TEST(SplitByPlane, ClosesWhatItCuts) {
    CountingAllocator allocator;
    TestMesh two = TestMesh::Box(1, 1, 1);
    two.Append(TestMesh::Box(1, 1, 1), {3, 0, 0});
    TestMesh hollow = TestMesh::Box(2, 2, 2);
    hollow.Append(InsideOut(TestMesh::Box(1, 1, 1)));
    // Volumes are listed per piece. At height 2 the channel leaves 3 + 1 + 1 = 5 behind the plane
    // and two separate tips of 1 in front. The normal need not have length 1, as in the first
    // case; a zero normal cuts nothing and just separates the solids, all of which count as
    // behind.
    const struct {
        const char* what;
        TestMesh mesh;
        VEQTYV3Vector point, normal;
        std::vector<double> behind, inFront;  // volumes
    } cases[] = {
        {"through the middle", TestMesh::Box(1, 2, 3), {0.5, 0, 0}, {5, 0, 0}, {36}, {12}},
        {"through a face", TestMesh::Box(1, 2, 3), {1, 0, 0}, {1, 0, 0}, {48}, {}},
        {"through a face, from inside", TestMesh::Box(1, 2, 3), {1, 0, 0}, {-1, 0, 0}, {}, {48}},
        {"beside", TestMesh::Box(1, 2, 3), {0, 0, 4}, {0, 0, 1}, {48}, {}},
        {"through both ends", Channel(), {0, 0, 2}, {0, 0, 1}, {5}, {1, 1}},
        {"through a cavity", hollow, {0, 0, 0}, {0, 0, 1}, {28}, {28}},
        {"along a hole", Pipe(2, 1, 3), {0, 0, 0}, {0, 1, 0}, {13.976}, {13.976}},
        {"across a hole", Pipe(2, 1, 3), {0, 0, 1.5}, {0, 0, 1}, {13.976}, {13.976}},
        {"no plane", two, {}, {}, {8, 8}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto mesh = c.mesh.Make(allocator);
        VEQDynSplitByPlaneOp split(allocator, {allocator.Get()}, *mesh, c.point, c.normal);
        split.SetClosed(true);
        EXPECT_EQ(split.Run(), TYVDynSuccess);
        EXPECT_EQ(split.GetNbPiecesBehind(), static_cast<int>(c.behind.size()));
        // Pieces behind the plane come first, followed by those in front, and the comparison below
        // goes by position.
        std::vector<double> expected = c.behind;
        expected.insert(expected.end(), c.inFront.begin(), c.inFront.end());
        ASSERT_EQ(split.GetPieces().size(), expected.size());
        for (std::size_t i = 0; i < expected.size(); ++i) {
            EXPECT_TRUE(split.GetPieces()[i]->GetTopology().IsClosed());
            EXPECT_NEAR(split.GetPieces()[i]->CalcVolume(), expected[i], 1e-3);
        }
    }
}

/// Cuts leave corners that lie almost in line, whose hull has slivers.
TEST(SplitByPlane, LeavesCavitiesInTheirSolids) {
    CountingAllocator allocator;
    TestMesh hollow = TestMesh::Box(2, 2, 2);
    hollow.Append(InsideOut(TestMesh::Box(1, 1, 1)));
    const auto mesh = hollow.Make(allocator);
    for (int i = 1; i <= 300; ++i) {
        // The plane lies at 1.2 times the length of the normal from the centre. That length
        // varies, so some planes cut the cavity and others pass it by. In both cases the sum must
        // be 56; a cavity that got lost would give 64.
        const VEQTYV3Vector normal(std::sin(i), std::sin(2.3 * i), std::sin(3.7 * i));
        VEQDynSplitByPlaneOp split(allocator, {allocator.Get()}, *mesh, 1.2 * normal, normal);
        split.SetClosed(true);
        ASSERT_EQ(split.Run(), TYVDynSuccess);
        double volume = 0.0;
        for (const auto& piece : split.GetPieces())
            volume += piece->CalcVolume();
        EXPECT_NEAR(volume, 64 - 8, 1e-9);
    }
}

TEST(SplitByPlane, KnowsWhereEdgesAndTagsHaveGone) {
    CountingAllocator allocator;
    TestMesh cubes = TestMesh::Box(1, 1, 1), loose = cubes;
    cubes.Append(TestMesh::Box(1, 1, 1), {2, 0, 0});  // stands against the first one
    loose.Append(TestMesh::Box(1, 1, 1), {3, 0, 0});
    loose.Unweld();
    for (const bool isClosed : {false, true}) {
        for (const TestMesh& source : {cubes, loose}) {
            const auto mesh = source.Make(allocator);
            VEQDynSplitByPlaneOp split(allocator, {allocator.Get()}, *mesh, {0, 0, 0.2}, {0, 0, 1});
            std::vector<int> tags;
            for (std::size_t v = 0; v < source.vertices.size(); ++v)
                tags.push_back(source.vertices[v].x > 0 ? 2 : 4);
            // The second argument is the tag for vertices that the cut creates; 2 and 4 are for
            // those of the source.
            split.SetTags(tags, 1);
            split.SetClosed(isClosed);
            ASSERT_EQ(split.Run(), TYVDynSuccess);
            ASSERT_EQ(split.GetPieces().size(), 4u);
            EXPECT_EQ(split.GetNbPiecesBehind(), 2);

            const auto getPosition = [&](int piece, int v) {
                return split.GetPieces()[piece]->GetPolyMesh().GetPosition(v);
            };
            // An edge that crosses the plane has a section on each side, and the two must add up
            // to its length. A vertical edge from -1 to 1 gives 1.2 below and 0.8 above. Edges
            // that do not cross are found on one side.
            for (int t = 0; t < std::ssize(source.triangles); ++t) {
                for (int k = 0; k < 3; ++k) {
                    const int a = source.triangles[t][k], b = source.triangles[t][(k + 1) % 3];
                    double length = 0.0;
                    for (const int side : {0, 1}) {
                        const auto edge = split.MapEdgeToPiece(side, a, b);
                        if (!edge) continue;
                        const VEQTYV3Vector from = getPosition(edge->piece, edge->a),
                                            to = getPosition(edge->piece, edge->b);
                        length += (to - from).Norm();
                        EXPECT_EQ(edge->piece < split.GetNbPiecesBehind(), side == 0);
                        EXPECT_TRUE(side == 0 ? std::max(from.z, to.z) < 0.2 + 1e-12
                                              : std::min(from.z, to.z) > 0.2 - 1e-12);
                        // A cube has 12 triangles, so those from 12 on belong to the second one.
                        // Its centre is at x = 2 or 3, that of the first at 0. Where the cubes
                        // touch, an edge could otherwise be mapped to the neighbour unnoticed.
                        EXPECT_EQ(split.GetPieces()[edge->piece]->GetBoxCentre().x > 1, t >= 12) << "the other cube";
                    }
                    EXPECT_NEAR(length, (source.vertices[b] - source.vertices[a]).Norm(), 1e-12);
                }
            }
            for (int piece = 0; piece < 4; ++piece) {
                const std::vector<int> its = split.TakeTagArray(piece);
                // Four corners of the cube and eight points on the cut, from four upright edges
                // and four diagonals. The count is the same for loose triangles, so the pieces
                // have to share their vertices.
                ASSERT_EQ(its.size(), 12u);
                for (int v = 0; v < 12; ++v) {
                    const VEQTYV3Point p = getPosition(piece, v);
                    // Source corners lie at z = -1 or 1 and cut points at 0.2, so 0.5 tells them
                    // apart.
                    EXPECT_EQ(its[v], std::abs(p.z) < 0.5 ? 1 : p.x > 0 ? 2 : 4);
                }
                EXPECT_TRUE(split.TakeTagArray(piece).empty()) << "taken";
                EXPECT_EQ(split.GetPieces()[piece]->GetTopology().IsClosed(), isClosed);
                // The base area is 4 and the heights are 1.2 and 0.8. Pieces left open at the cut
                // must report the same volumes as closed ones.
                EXPECT_NEAR(split.GetPieces()[piece]->CalcVolume(), piece < 2 ? 4.8 : 3.2, 1e-12);
            }
            EXPECT_FALSE(split.MapEdgeToPiece(0, 0, 1000));
        }
    }
}

TEST(SplitByPlane, PutsTrianglesInAndAcrossThePlaneWhereItIsTold) {
    CountingAllocator allocator;
    const auto cube = TestMesh::Box(1, 1, 1).Make(allocator);
    // The top and the bottom have two triangles each, which explains steps of 2. Through the
    // middle, each of the eight side triangles falls into one triangle on one side and two on the
    // other, so a half has 4 * 3 + 2 = 14. The cut is not closed, so no triangles are added there.
    const struct {
        const char* what;
        double height;
        OpenCut cut;
        int behind, inFront;  // triangles
    } cases[] = {
        {"the top looks away from the cube", 1, {}, 12, 0},
        {"the bottom, too", -1, {}, 0, 12},
        {"the top on its own", 1, {OpenCut::InFront}, 10, 2},
        {"the top twice", 1, {OpenCut::OnBothSides}, 12, 2},
        {"no top", 1, {OpenCut::Nowhere}, 10, 0},
        {"through the middle", 0, {}, 14, 14},
        {"without what lies across", 0, {OpenCut::ByNormal, false}, 2, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        VEQDynSplitByPlaneOp split(allocator, {allocator.Get()}, *cube, {0, 0, c.height}, {0, 0, 1});
        split.SetCut(c.cut);
        ASSERT_EQ(split.Run(), TYVDynSuccess);
        int nbTriangles[2] = {};
        for (int i = 0; i < std::ssize(split.GetPieces()); ++i)
            nbTriangles[i >= split.GetNbPiecesBehind()] += split.GetPieces()[i]->GetNbTriangles();
        EXPECT_EQ(nbTriangles[0], c.behind);
        EXPECT_EQ(nbTriangles[1], c.inFront);
    }

    TestMesh two = TestMesh::Box(1, 1, 1);
    two.Append(TestMesh::Box(1, 1, 1), {3, 0, 0});
    const auto mesh = two.Make(allocator);
    VEQDynSplitByPlaneOp split(allocator, {allocator.Get()}, *mesh, {}, {0, 0, 1});
    // Both cubes stay together on each side of the plane, which gives two pieces instead of four.
    split.SetSeparateComponents(false);
    ASSERT_EQ(split.Run(), TYVDynSuccess);
    EXPECT_EQ(split.GetPieces().size(), 2u);
}

TEST(FillContours, FillsAreasWithHolesAndIslands) {
    // Rings of random radii around a common centre, from the outermost inward, in several places.
    std::mt19937 random(4);
    // Keeps the loops apart. Even a triangle as outline stays at least 40 from the centre, and
    // holes reach 15 + 8 = 23. Hole centres are about 17.6 apart, more than twice the radius of 8.
    // A hole stays at least 3.2 from its centre, outside its island of radius 2.
    std::uniform_real_distribution<double> wobble(0.8, 1.0);
    for (int run = 0; run < 100; ++run) {
        std::vector<ContourPoint> points;
        std::vector<std::pair<int, int>> edges;
        double area = 0.0;
        const auto addLoop = [&](double x, double y, double radius, bool isHole) {
            const int n = 3 + static_cast<int>(random() % 40), first = static_cast<int>(points.size());
            for (int i = 0; i < n; ++i) {
                // Holes run clockwise, so their area below comes out negative and is taken off,
                // while outline and islands add theirs. The direction of the edges is what tells
                // the filler where the inside is.
                const double angle = (isHole ? -2 : 2) * std::numbers::pi * i / n, r = radius * wobble(random);
                points.push_back({x + r * std::cos(angle), y + r * std::sin(angle)});
            }
            for (int i = 0; i < n; ++i) {
                const int a = first + i, b = first + (i + 1) % n;
                edges.push_back({a, b});
                area += 0.5 * (points[a].x * points[b].y - points[a].y * points[b].x);
            }
        };
        addLoop(0, 0, 100, false);
        for (int i = 0; i < 5; ++i) {
            const double x = 15 * std::cos(1.2566 * i), y = 15 * std::sin(1.2566 * i);
            addLoop(x, y, 8, true);
            addLoop(x, y, 2, false);
        }
        // Edges arrive in no useful order, so the filler has to find the loops from the shared
        // points.
        std::shuffle(edges.begin(), edges.end(), random);
        double filled = 0.0;
        for (const auto& [a, b, c] : FillContours(points, edges)) {
            // Twice the signed area, positive for a counterclockwise triangle. Slivers without
            // area and flipped triangles both fail the check.
            const double twice = (points[b].x - points[a].x) * (points[c].y - points[a].y) -
                                 (points[b].y - points[a].y) * (points[c].x - points[a].x);
            EXPECT_GT(twice, 0.0);
            filled += 0.5 * twice;
        }
        EXPECT_NEAR(filled, area, 1e-9 * area);
    }
}

TEST(SymmetryDetection, FindsMirrorsAndTurnsAboutPrincipalAxes) {
    CountingAllocator allocator;
    using Tests = VEQDynSymmetryDetectionOp::Tests;
    // The box has sides of 2, 4 and 6, so quarter turns do not map it onto itself. The channel
    // mirrors in x and y but not in z, where it is open at one end, and of the half turns just the
    // one about z fits.
    const struct {
        const char* what;
        TestMesh mesh;
        int tests;
        std::vector<VEQDynSymmetry::Kind> kinds;
    } cases[] = {
        {"box", TestMesh::Box(1, 2, 3), Tests::Mirrors, std::vector(3, VEQDynSymmetry::Mirror)},
        {"box, turned", TestMesh::Box(1, 2, 3), Tests::HalfTurns, std::vector(3, VEQDynSymmetry::HalfTurn)},
        {"box, turned less", TestMesh::Box(1, 2, 3), Tests::QuarterTurns, {}},
        {"box, no tests", TestMesh::Box(1, 2, 3), 0, {}},
        {"channel", Channel(), Tests::Mirrors, std::vector(2, VEQDynSymmetry::Mirror)},
        {"channel, turned", Channel(), Tests::HalfTurns | Tests::QuarterTurns, {VEQDynSymmetry::HalfTurn}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto mesh = c.mesh.Make(allocator);
        VEQDynSymmetryDetectionOp detection(allocator, *mesh);
        detection.SetTests(c.tests);
        EXPECT_EQ(detection.Run(), TYVDynSuccess);
        std::vector<VEQDynSymmetry::Kind> kinds;
        for (const VEQDynSymmetry& symmetry : detection.GetSymmetries())
            kinds.push_back(symmetry.kind);
        EXPECT_EQ(kinds, c.kinds);
        // No tolerance was set, so this is the default, relative to the size of the mesh.
        EXPECT_EQ(detection.GetEffectiveTolerance(), 1e-5 * mesh->GetDiameter());
    }
}

}  // namespace
