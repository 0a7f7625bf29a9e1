/*
 * Fits capsules, spheres and boxes to a mesh along the edges of a skeleton, and checks the step
 * that assigns each triangle to an edge. The tests generate a mesh and a matching skeleton, move
 * both with Place, run an operator and read the shapes of each edge from the resulting tree. Nodes
 * are numbered from 0 and an edge bears the number of its child node, so edges start at 1 and edge
 * e is element e − 1 of the root. Place changes the skeleton itself, so the skeleton has to be
 * rebuilt before it is placed again.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>
#include <random>

#include "GeometryOps/Decomposition/Limb.h"
#include "GeometryOps/Decomposition/VEQDynCanonicSetDecompositionOp.h"
#include "GeometryOps/Decomposition/VEQDynSkeletonTree.h"
#include "GeometryOps/VEQDynMeshEdgeMapperOp.h"
#include "Shapes/Meshes/VEQDynSubMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

// The squares 0.25 + 0.01 + 0.49 + 0.25 add up to 1, so the quaternion is already a unit one and
// its matrix a pure rotation.
const VEQTYVTransformation turned({3, -20, 7}, VEQTYVQuaternion(0.5, 0.1, -0.7, 0.5).GetMatrix());

/// Hull of two balls around the points (0, 0, −h) and (0, 0, h), made of rings.
TestMesh CapsuleMesh(double h, double r1, double r2, int nbRings) {
    // The cone that touches both balls meets them at the same polar angle, whose cosine is s. With
    // h = 3, r1 = 0.5 and r2 = 0.25, s is 0.25 / 6 ≈ 0.042 and the seam lies at about 87.6°; equal
    // radii give 90°. The radii must not differ by more than 2h, or acos has no result.
    const double s = (r1 - r2) / (2.0 * h), seam = std::acos(s);  // angle from the upper pole to the side
    // Each cap takes a quarter of the rings and the side takes the rest: with 64 rings, 0 to 16
    // lie on the lower ball, 48 to 64 on the upper one and those between on the side.
    const int nbCapRings = nbRings / 4;
    return TestMesh::Ring(nbRings, nbRings, [&](double u, double v) {
        // Rounding recovers the whole ring number, which v * nbRings may miss by a rounding error.
        const int ring = static_cast<int>(std::lround(v * nbRings));
        const double phi = 2.0 * std::numbers::pi * u;
        const auto onBall = [&](double radius, double centre, double theta) {
            return VEQTYV3Vector(radius * std::sin(theta) * std::cos(phi), radius * std::sin(theta) * std::sin(phi),
                                 centre + radius * std::cos(theta));
        };
        // Ring 0 is the lower pole at angle π, and the last ring of this cap reaches the seam.
        if (ring <= nbCapRings)
            return onBall(r1, -h, std::lerp(std::numbers::pi, seam, static_cast<double>(ring) / nbCapRings));
        if (ring >= nbRings - nbCapRings) return onBall(r2, h, seam * (nbRings - ring) / nbCapRings);
        // Runs from 0 to 1 between the two seams. Blending points of equal phi linearly gives the
        // straight lines of the cone.
        const double t = static_cast<double>(ring - nbCapRings) / (nbRings - 2 * nbCapRings);
        return (1.0 - t) * onBall(r1, -h, seam) + t * onBall(r2, h, seam);
    });
}

class SkeletonFit : public testing::Test {
protected:
    /// The mesh and the skeleton, moved by the placement after both are scaled.
    void Place(TestMesh source, const VEQTYVTransformation& placement, double scale) {
        for (VEQTYV3Vector& vertex : source.vertices)
            vertex = placement * VEQTYV3Point(scale * vertex);
        mesh = source.Make(allocator);
        // The nodes go through the same scaling and placement as the vertices, so the skeleton
        // keeps its position within the mesh.
        for (int i = 0; i < skeleton.GetNbNodes(); ++i) {
            VEQTYV3Vector position;
            skeleton.GetNodeVertex(i, position);
            skeleton.ReplaceNode(i, placement * VEQTYV3Point(scale * position));
        }
    }

    // The shape is borrowed from the tree and no reference is taken, so a list of these must not
    // be used after its tree is gone.
    struct Placed {
        const VEQDynShape* shape;
        VEQTYVTransformation placement;
    };
    // Collects the volume of the edge's own element, if it has one, followed by those of its
    // children. The edge has to exist in the tree, and each child must have a volume.
    static std::vector<Placed> GetShapes(const VEQDynBoundingTree& tree, int edge) {
        std::vector<Placed> shapes;
        const VEQDynBoundingTreeElement* element = tree.GetRoot()->GetElement(edge - 1);
        if (const VEQDynBVShape* volume = element->GetBoundingVolume())
            shapes.push_back({&volume->GetShape(), volume->GetPlacement()});
        for (const auto& child : element->GetElements())
            shapes.push_back({&child->GetBoundingVolume()->GetShape(), child->GetBoundingVolume()->GetPlacement()});
        return shapes;
    }

    CountingAllocator allocator;
    VEQDynSkeletonTree skeleton;
    VEQDynRef<VEQDynMesh> mesh;
};

/// The edge of the skeleton leaves it, and so does the middle of its box.
TEST_F(SkeletonFit, ShapesStayInsideABentLimb) {
    // The arc spans 2.2 radians, so the straight edge between its ends passes its middle at z =
    // cos(0.48 · 2.2) ≈ 0.49, while the limb there starts at 1 − 0.15 = 0.85.
    constexpr double radius = 0.15, bend = 2.2;
    const auto getPlace = [&](double t, double outward) {  // on an arc of radius 1
        const double angle = (t - 0.5) * bend;
        return (1.0 + outward) * VEQTYV3Vector(std::sin(angle), 0, std::cos(angle));
    };
    const TestMesh limb = TestMesh::Ring(24, 40, [&](double u, double v) {
        // The first and last rings shrink to a thousandth of the radius, which all but closes the
        // ends. The minus sign makes the rings turn about the direction of growing v in the same
        // sense as in CapsuleMesh, and so keeps the same winding.
        const double angle = -2.0 * std::numbers::pi * u, taper = v == 0.0 || v == 1.0 ? 1e-3 : 1.0;
        return getPlace(v, taper * radius * std::cos(angle)) + VEQTYV3Vector(0, taper * radius * std::sin(angle), 0);
    });
    skeleton.AddEdge(getPlace(0.02, 0), -1);
    skeleton.AddEdge(getPlace(0.98, 0), 0);
    Place(limb, {}, 1.0);
    VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
    op.SetFit(VEQDynCanonicSetDecompositionOp::InsideSurface);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    const std::vector<Placed> shapes = GetShapes(*op.GetResult(), 1);
    EXPECT_GT(shapes.size(), 1u);
    for (const auto& [shape, placement] : shapes) {
        ASSERT_EQ(shape->GetKind(), eSphere);
        // No ball much larger than the limb's own radius fits inside it; 1% is left for the
        // coarseness of the mesh and the fit.
        EXPECT_LT(static_cast<const VEQDynSphere*>(shape)->GetRadius(), 1.01 * radius);
    }
}

TEST_F(SkeletonFit, CapsuleComesBackFromItsMesh) {
    struct Case {
        double h, r1, r2, scale;
    };
    // Covers equal radii, a narrower upper end at a large scale and a wider upper end at a small
    // one.
    for (const Case& c : {Case{3, 0.5, 0.5, 1}, Case{3, 0.5, 0.25, 1000}, Case{5, 0.1, 1, 1e-3}}) {
        skeleton.RemoveAll();
        skeleton.AddEdge({0, 0, -c.h}, -1);
        skeleton.AddEdge({0, 0, c.h}, 0);
        Place(CapsuleMesh(c.h, c.r1, c.r2, 64), turned, c.scale);
        VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
        for (const auto fit : {op.AroundSurface, op.InsideSurface}) {
            op.SetFit(fit);
            ASSERT_EQ(op.Run(), TYVDynSuccess);
            const std::vector<Placed> shapes = GetShapes(*op.GetResult(), 1);
            ASSERT_EQ(shapes.size(), 1U);
            ASSERT_EQ(shapes[0].shape->GetKind(), eCapsule);
            const auto& capsule = static_cast<const VEQDynCapsule&>(*shapes[0].shape);
            // The tolerance grows with the size of the capsule. For h = 3 at scale 1000 it is 0.03
            // around the surface and 15 inside it, where the fit is looser.
            const double tolerance = (fit == op.AroundSurface ? 1e-5 : 5e-3) * c.h * c.scale;
            EXPECT_NEAR(capsule.GetHalfLength(), c.h * c.scale, tolerance);
            // The capsule may come back with either end first, so the smaller radii are compared
            // with each other, and likewise the larger ones.
            EXPECT_NEAR(std::min(capsule.GetRadius1(), capsule.GetRadius2()), std::min(c.r1, c.r2) * c.scale,
                        tolerance);
            EXPECT_NEAR(std::max(capsule.GetRadius1(), capsule.GetRadius2()), std::max(c.r1, c.r2) * c.scale,
                        tolerance);
            EXPECT_LT((shapes[0].placement.GetVector() - turned.GetVector()).Norm(), tolerance);
        }
    }
}

TEST_F(SkeletonFit, BoxesKeepTheAxesOfTheMesh) {
    for (const VEQTYV3Vector& half : {VEQTYV3Vector(2, 0.3, 0.5), VEQTYV3Vector(0.3, 0.5, 2)}) {
        skeleton.RemoveAll();
        // The edge runs along the diagonal of the box, so a box aligned with the edge instead of
        // the mesh would come out turned.
        skeleton.AddEdge(-0.9 * half, -1);
        skeleton.AddEdge(0.9 * half, 0);
        Place(TestMesh::Box(half.x, half.y, half.z), {{1, 2, 3}, {}}, 1.0);
        VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
        // Asks for a box on edge 1.
        op.SetBoxesList(std::array{1});
        ASSERT_EQ(op.Run(), TYVDynSuccess);
        const std::vector<Placed> shapes = GetShapes(*op.GetResult(), 1);
        ASSERT_EQ(shapes.size(), 1U);
        ASSERT_EQ(shapes[0].shape->GetKind(), eBox);
        EXPECT_LT((static_cast<const VEQDynBox*>(shapes[0].shape)->GetHalfExtents() - half).Norm(), 1e-4);
        EXPECT_LT((shapes[0].placement.GetVector() - VEQTYV3Vector(1, 2, 3)).Norm(), 1e-12);
        // A rotation with ones on its diagonal is the identity, so the axes may be neither swapped
        // nor flipped, whichever of them is the longest.
        for (int axis = 0; axis < 3; ++axis)
            EXPECT_EQ(shapes[0].placement.GetMatrix()(axis, axis), 1.0);
    }
}

/// Figure with a body, two arms and a foot at the end of each.
class Figure : public SkeletonFit {
protected:
    // The number of cells is odd, so the middle cell, 20, is centred on the plane of symmetry: it
    // spans 20 to 21, and MakeSurface subtracts 20.5.
    static constexpr int size = 41;
    static bool IsInside(int i, int j, int k) {
        // Cells beyond the grid count as outside, so the figure gets a surface where it reaches
        // the edge of the grid.
        if (std::min({i, j, k}) < 0 || std::max({i, j, k}) >= size) return false;
        const bool isBody = std::abs(i - 20) < 4 && j < 24 && std::abs(k - 20) < 4;
        // There is no limit on i, so one bar crosses the body and forms both arms.
        const bool isArm = std::abs(j - 20) < 2 && std::abs(k - 20) < 2;
        const bool isHand = (i < 3 || i > size - 4) && std::abs(j - 20) < 2 && k > 18 && k < 28;
        return isBody || isArm || isHand;
    }
    /// Surface of all cells inside.
    static TestMesh MakeSurface() {
        TestMesh mesh;
        // Maps each corner of the grid to its vertex in the mesh, or −1 while it has none, so that
        // neighbouring faces share vertices.
        std::vector<int> vertices((size + 1) * (size + 1) * (size + 1), -1);
        const auto getVertex = [&](const std::array<int, 3>& p) {
            int& v = vertices[(p[0] * (size + 1) + p[1]) * (size + 1) + p[2]];
            if (v < 0) {
                v = static_cast<int>(mesh.vertices.size());
                mesh.vertices.push_back(VEQTYV3Vector(p[0] - 20.5, p[1], p[2] - 20.5) / 40.0);
            }
            return v;
        };
        for (int cell = 0; cell < size * size * size; ++cell) {
            // Splits the cell number into three digits of base 41; 34460 = 20 · 1681 + 20 · 41 +
            // 20 gives the middle cell (20, 20, 20).
            const std::array<int, 3> c{cell / size / size, cell / size % size, cell % size};
            if (!IsInside(c[0], c[1], c[2])) continue;
            for (int face = 0; face < 6; ++face) {
                // Two faces belong to each axis, the lower one first. Taking u and v as the next
                // axes in cyclic order makes u, v and the axis right-handed, on which the winding
                // below depends.
                const int axis = face / 2, side = face % 2, u = (axis + 1) % 3, v = (axis + 2) % 3;
                std::array<int, 3> next = c;
                next[axis] += side ? 1 : -1;
                // A face between two inside cells is not part of the surface.
                if (IsInside(next[0], next[1], next[2])) continue;
                std::array<int, 3> p = c;
                p[axis] += side;
                int corners[4];
                for (int k = 0; k < 4; ++k) {
                    std::array<int, 3> q = p;
                    // As k goes from 0 to 3, the offsets (0, 0), (1, 0), (1, 1) and (0, 1) go
                    // round the face counterclockwise as seen from the positive side. Lower faces
                    // store them in reverse, so that all triangles face outwards.
                    q[u] += k == 1 || k == 2;
                    q[v] += k >= 2;
                    corners[side ? k : 3 - k] = getVertex(q);
                }
                mesh.triangles.push_back({corners[0], corners[1], corners[2]});
                mesh.triangles.push_back({corners[0], corners[2], corners[3]});
            }
        }
        return mesh;
    }

    /// Where two limbs meet, or the arm and the hand.
    static bool IsNearJoint(const VEQTYV3Vector& p) {
        // Near the shoulders and wrists a triangle may go to either neighbour, so
        // EveryTriangleBelongsToTheLimbAroundIt accepts any edge there. The lower body, below y =
        // 0.4, gets no such allowance.
        return p.y > 0.4 && (std::abs(p.x) < 0.2 || (std::abs(p.x) > 0.35 && p.z < 0.12));
    }

    // Node 0 is where the body and both arms meet. The nodes lie inside the figure, in its own
    // coordinates, so this has to run before Place.
    void MakeSkeleton() {
        skeleton.RemoveAll();
        skeleton.AddEdge({0, 0.5, 0}, -1);
        skeleton.AddEdge({0, 0, 0}, 0);        // 1: body
        skeleton.AddEdge({-0.45, 0.5, 0}, 0);  // 2, 3: arms
        skeleton.AddEdge({0.45, 0.5, 0}, 0);
        skeleton.AddEdge({-0.48, 0.5, 0.17}, 2);  // 4, 5: hands
        skeleton.AddEdge({0.48, 0.5, 0.17}, 3);
        skeleton.AddSymmetry(2, 3);
        skeleton.AddSymmetry(4, 5);
    }
};

TEST_F(Figure, EveryTriangleBelongsToTheLimbAroundIt) {
    for (const double scale : {1.0, 1000.0}) {
        MakeSkeleton();
        TestMesh surface = MakeSurface();
        if (scale > 1.0) surface.Unweld();
        Place(surface, turned, scale);
        VEQDynMeshEdgeMapperOp op(allocator, skeleton, *mesh);
        ASSERT_EQ(op.Run(), TYVDynSuccess);
        int nbTriangles = 0;
        for (int e = 1; e <= 5; ++e) {
            const auto* patch =
                static_cast<VEQDynSubMesh*>(op.GetResult()->GetRoot()->GetElement(e - 1)->GetBoundedShape());
            nbTriangles += patch->GetNbTriangles();
            for (const int t : patch->GetTriangles()) {
                VEQTYV3Vector centroid;
                mesh->GetTriangleCentroid(t, centroid);
                // Undoes the placement in reverse order, first the motion and then the scale, to
                // get back to the coordinates of the figure.
                const VEQTYV3Vector p = turned.Inverse() * VEQTYV3Point(centroid) / scale;
                // The body is 0.0875 wide on either side, so 0.1 separates it from the arms.
                // Adding 1 for positive x picks the right limb of a pair: (0.3, 0.5, 0.0375) gives
                // 2 + 1 = 3, the right arm.
                const int limb = std::abs(p.x) < 0.1 ? 1 : (std::abs(p.z) < 0.05 ? 2 : 4) + (p.x > 0.0);
                EXPECT_TRUE(e == limb || IsNearJoint(p)) << "edge " << e << " at " << p.x << ", " << p.y << ", " << p.z;
            }
        }
        EXPECT_EQ(nbTriangles, mesh->GetNbTriangles());
    }
}

TEST_F(Figure, ShapesHoldItOrLieInside) {
    MakeSkeleton();
    Place(MakeSurface(), turned, 1.0);
    VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
    op.SetBoxesList(std::array{1});
    op.SetFrame(op.EdgeAxes);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    std::vector<Placed> shapes;
    for (int e = 1; e <= 5; ++e) {
        for (const Placed& shape : GetShapes(*op.GetResult(), e))
            shapes.push_back(shape);
    }
    EXPECT_EQ(shapes[0].shape->GetKind(), eBox);
    for (VEQDynPolySurfaceVertexCursor v(mesh->GetPolyMesh()); !v.IsEnd(); v.Next()) {
        // A vertex may lie in the shape of any limb, not just its own, because only the union has
        // to hold the figure.
        EXPECT_TRUE(std::ranges::any_of(shapes, [&](const Placed& shape) {
            const VEQTYV3Point p = shape.placement.Inverse() * v.surface->GetPosition(v.index);
            return shape.shape->IsPointInside(p.x, p.y, p.z, 1e-9);
        }));
    }

    op.SetFit(op.InsideSurface);
    op.SetBoxesList({});
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    for (int e = 1; e <= 5; ++e) {
        ASSERT_GE(GetShapes(*op.GetResult(), e).size(), 2U);
        for (const auto& [shape, placement] : GetShapes(*op.GetResult(), e)) {
            ASSERT_EQ(shape->GetKind(), eSphere);
            const double radius = static_cast<const VEQDynSphere*>(shape)->GetRadius();
            // The distance has to count as negative inside the mesh for this to hold with radii
            // above 0.02. A sphere may stick out by less than 0.02: with radius 0.0375 its centre
            // has to lie more than 0.0175 deep.
            EXPECT_LT(mesh->ComputeClosestPoint(placement.GetVector()), 0.02 - radius);
        }
    }
}

TEST_F(Figure, LimbsThatLookAlikeGetMirrorImages) {
    MakeSkeleton();
    Place(MakeSurface(), turned, 1.0);
    VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    for (const int e : {2, 4}) {
        const std::vector<Placed> left = GetShapes(*op.GetResult(), e), right = GetShapes(*op.GetResult(), e + 1);
        ASSERT_EQ(left.size(), right.size());
        for (std::size_t i = 0; i < left.size(); ++i) {
            // Compares pointers: both limbs have to share one shape object and differ only in
            // placement.
            EXPECT_EQ(left[i].shape, right[i].shape);
            // The mirror plane is x = 0 in the figure's own coordinates, so the centre is taken
            // back there, reflected and placed again.
            VEQTYV3Point p = turned.Inverse() * VEQTYV3Point(left[i].placement.GetVector());
            p.x = -p.x;
            EXPECT_LT((turned * p - right[i].placement.GetVector()).Norm(), 1e-9);
        }
    }
}

TEST_F(Figure, TakesAMappingThatTheHostHas) {
    MakeSkeleton();
    Place(MakeSurface(), turned, 1.0);
    VEQDynMeshEdgeMapperOp mapper(allocator, skeleton, *mesh);
    ASSERT_EQ(mapper.Run(), TYVDynSuccess);
    VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
    op.SetMeshEdgeMapping(mapper.GetResult());
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    const std::size_t nbShapes = GetShapes(*op.GetResult(), 1).size();
    EXPECT_GE(nbShapes, 1U);

    // Without the patch of edge 1 the mapping is incomplete. The run has to fail and leave no
    // result, not even that of the earlier run.
    mapper.GetResult()->GetRoot()->GetElement(0)->SetBoundedShape(nullptr);
    EXPECT_EQ(op.Run(), TYVDynFailure);
    EXPECT_EQ(op.GetResult(), nullptr);
    // With null the operator makes its own mapping again, which has to lead to as many shapes as
    // the one supplied.
    op.SetMeshEdgeMapping(nullptr);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    EXPECT_EQ(GetShapes(*op.GetResult(), 1).size(), nbShapes);
}

TEST(SkeletonTree, KnowsWhichEdgesLookAlike) {
    VEQDynSkeletonTree skeleton;
    // The parents come out as −1, 0, 1, 1, 2, 2 and 3: the root has one child, node 1 has the
    // children 2 and 3, and node 2 has 4 and 5.
    for (int i = 0; i < 7; ++i)
        skeleton.AddEdge({1.0 * i, 0, 0}, i / 2 - (i == 0));
    skeleton.AddSymmetry(5, 6);
    skeleton.AddSymmetry(2, 4);
    // Joins the pairs 5–6 and 2–4 into one group of four, whose main edge is the smallest number,
    // 2.
    skeleton.AddSymmetry(4, 6);
    skeleton.AddSymmetry(3, 7);  // does not exist
    for (const int edge : {2, 4, 5, 6}) {
        EXPECT_EQ(skeleton.GetMainSymmetricEdge(edge), 2);
        EXPECT_EQ(skeleton.GetNbSymmetricEdges(edge), 4);
    }
    EXPECT_FALSE(skeleton.IsSymmetric(3, 2));
    // The count includes the edge itself, so an edge with no counterpart has 1.
    EXPECT_EQ(skeleton.GetNbSymmetricEdges(3), 1);
    EXPECT_EQ(skeleton.GetNeighbors(1), (std::vector{0, 2, 3}));
    EXPECT_EQ(skeleton.GetNeighbors(0), (std::vector{1}));
}

// Feeds random meshes and skeletons to the decomposition. A run may fail, but one that succeeds
// has to deliver finite shapes. The fixed seed makes every run repeat the same 2000 inputs.
TEST_F(SkeletonFit, SurvivesBrokenMeshesAndSkeletons) {
    std::mt19937 random(3);
    const auto pick = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    const double numbers[] = {0, 1, -1, 2, 1e-300, 1e200, std::numeric_limits<double>::quiet_NaN()};
    for (int i = 0; i < 2000; ++i) {
        const auto pickPoint = [&] {
            // Odd rounds draw from 0, 1, −1 and 2, which gives many duplicate points and flat
            // triangles. Even rounds add a tiny number, one whose square overflows, and NaN.
            const int n = i % 2 ? 4 : 7;  // numbers of ordinary size, or all
            return VEQTYV3Vector(numbers[pick(n)], numbers[pick(n)], numbers[pick(n)]);
        };
        TestMesh source;
        for (int v = 0; v < 8; ++v)
            source.vertices.push_back(pickPoint());
        // In every fifth round an index may be 8, one past the last of the eight vertices.
        for (int t = pick(20); t > 0; --t)
            source.triangles.push_back({pick(8), pick(8), pick(8 + (i % 5 == 0))});
        mesh = source.Make(allocator);
        skeleton.RemoveAll();
        // The first node has no parent and later ones hang from any existing node. The check also
        // keeps pick from dividing by zero while the skeleton is empty.
        for (int node = pick(6); node > 0; --node)
            skeleton.AddEdge(pickPoint(), skeleton.GetNbNodes() > 0 ? pick(skeleton.GetNbNodes()) : -1);
        skeleton.AddSymmetry(pick(6), pick(6));
        VEQDynCanonicSetDecompositionOp op(allocator, skeleton, *mesh);
        op.SetFit(i % 3 ? op.AroundSurface : op.InsideSurface);
        op.SetFrame(i % 4 ? op.PrincipalAxes : op.EdgeAxes);
        // The number may be 0 or belong to no edge, which the operator has to cope with, as with
        // the symmetry above.
        op.SetBoxesList(std::array{pick(6)});
        if (op.Run() != TYVDynSuccess) continue;
        for (int e = 1; e < skeleton.GetNbNodes(); ++e) {
            // An infinite or NaN value in either term carries over into the sum, so one check
            // covers both size and position.
            for (const auto& [shape, placement] : GetShapes(*op.GetResult(), e))
                EXPECT_TRUE(std::isfinite(shape->GetDiameter() + placement.GetVector().Norm()));
        }
    }
}

}  // namespace
