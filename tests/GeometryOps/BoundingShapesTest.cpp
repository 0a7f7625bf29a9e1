/*
 * Checks the operators that enclose a shape in a box, a sphere or whichever volume suits it, and
 * the structures that hold such volumes. An operator is built from an allocator and a shape, then
 * run, and its result shape and placement are read only after Run reports success. The expected
 * values come from shapes whose extents can be worked out by hand. Further tests build bounding
 * trees directly, let an operator fill in the bounding shapes of nested compounds, and record the
 * order in which a debug plug-in is called.
 */
#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "Frame/VEQDynDebugGlobals.h"
#include "GeometryOps/Bounds/VEQDynBoundingShapeOp.h"
#include "GeometryOps/Bounds/VEQDynBoundingTree.h"
#include "GeometryOps/Decomposition/VEQDynCompoundImprovementOp.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/VEQDynSubMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynCustomShape.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynLine.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

class BoundingShapes : public testing::Test {
protected:
    // The allocator provides the memory and is also handed to the shape. Adopt takes over the
    // reference that the new shape starts with, so the returned handle is its only owner.
    template <class Shape, class... Arguments>
    VEQDynRef<VEQDynShape> Make(Arguments... arguments) {
        return VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, arguments...));
    }

    // Four normally distributed components, once normalized, give rotations spread evenly over all
    // orientations.
    VEQTYV3x3Matrix RandomRotation() {
        std::normal_distribution<double> normal;
        VEQTYVQuaternion q(normal(random), normal(random), normal(random), normal(random));
        q.Normalize();
        return q.GetMatrix();
    }

    CountingAllocator allocator;
    // The fixed seed makes each run see the same rotations and point clouds. Every test gets a new
    // fixture and so starts the sequence afresh.
    std::mt19937 random{5};
};

// A box operator may assign the axes in any order, so the extents are sorted before they are
// compared. The result has to be a box, and the sort relies on x, y and z lying next to each other
// in memory.
VEQTYV3Vector SortedHalfExtents(const VEQDynBoundingShapeOp& op) {
    VEQTYV3Vector h = static_cast<const VEQDynBox*>(op.GetResultShape())->GetHalfExtents();
    std::sort(&h.x, &h.x + 3);
    return h;
}

TEST_F(BoundingShapes, BoxFollowsATurnedBody) {
    for (int i = 0; i < 20; ++i) {
        const VEQTYV3x3Matrix rotation = RandomRotation();
        const VEQTYV3Vector shift(i, 2, 3);
        TestMesh mesh = TestMesh::Box(1, 2, 3);
        for (VEQTYV3Vector& vertex : mesh.vertices)
            vertex = rotation * vertex + shift;
        VEQDynCompound compound(allocator);
        // The part gets the same rotation and shift as the mesh vertices, so the mesh, the
        // compound and the submesh all describe one body.
        compound.AddPart(Make<VEQDynBox>(1.0, 2.0, 3.0).Get(), {shift, rotation}, nullptr);
        const auto body = mesh.Make(allocator);
        // Two triangles for each of the six faces; listing them all makes the submesh cover the
        // whole mesh.
        std::vector<int> all(12);
        for (int t = 0; t < 12; ++t)
            all[static_cast<std::size_t>(t)] = t;
        const VEQDynSubMesh subMesh(allocator, *body, all);
        for (const VEQDynShape* shape : std::initializer_list<const VEQDynShape*>{body.Get(), &compound, &subMesh}) {
            VEQDynBoundingBoxOp op(allocator, *shape);
            ASSERT_EQ(op.Run(), TYVDynSuccess);
            EXPECT_LT((SortedHalfExtents(op) - VEQTYV3Vector(1, 2, 3)).Norm(), 1e-3);
            EXPECT_LT((op.GetResultPlacement().GetVector() - shift).Norm(), 1e-9);
            for (const VEQTYV3Vector& vertex : mesh.vertices) {
                const VEQTYV3Point p = op.GetResultPlacement().Inverse() * VEQTYV3Point(vertex);
                // The tolerance is zero, so the box has to hold every vertex in spite of rounding
                // in the rotation.
                EXPECT_TRUE(op.GetResultShape()->IsPointInside(p.x, p.y, p.z, 0));
            }
        }
    }
}

TEST_F(BoundingShapes, BoxOfSimpleShapes) {
    const double one[] = {1}, two[] = {2}, three[] = {3};
    struct Case {
        VEQDynRef<VEQDynShape> shape;
        VEQTYV3Vector halfExtents, centre;
    };
    // The capsule reaches from −1 − 0.5 = −1.5 to 1 + 0.25 = 1.25 along z, which gives a half
    // extent of 1.375 and a centre at −0.125. The height field has no heights and so no thickness.
    const Case cases[] = {{Make<VEQDynBox>(1.0, 2.0, 3.0), {1, 2, 3}, {}},
                          {Make<VEQDynCapsule>(1.0, 0.5, 0.25), {0.5, 0.5, 1.375}, {0, 0, -0.125}},
                          {Make<VEQDynHeightField>(2, 2, 5.0, 6.0, nullptr), {5, 6, 0}, {}},
                          {Make<VEQDynSphereSet>(1, one, two, three, one), {1, 1, 1}, {1, 2, 3}}};
    for (const Case& c : cases) {
        VEQDynBoundingBoxOp op(allocator, *c.shape);
        const double t = op.GetTolerance();
        EXPECT_EQ(t, 1e-5 * c.shape->GetDiameter());
        ASSERT_EQ(op.Run(), TYVDynSuccess);
        const VEQTYV3Vector h = static_cast<VEQDynBox*>(op.GetResultShape())->GetHalfExtents();
        // The operator widens the box by its tolerance on each side, so t is taken off every half
        // extent before the comparison.
        EXPECT_LT((h - c.halfExtents - VEQTYV3Vector(t, t, t)).Norm(), 1e-14);
        EXPECT_LT((op.GetResultPlacement().GetVector() - c.centre).Norm(), 1e-14);
    }

    VEQDynBoundingBoxOp leftHanded(allocator, *cases[0].shape);
    leftHanded.SetTolerance(0);
    // This frame swaps x and y and has determinant −1. The extents have to follow the swap, from
    // (1, 2, 3) to (2, 1, 3), while the resulting placement still has to be a proper rotation.
    // With zero tolerance the numbers can be compared exactly.
    leftHanded.SetFrame({0, 1, 0, 1, 0, 0, 0, 0, 1});
    ASSERT_EQ(leftHanded.Run(), TYVDynSuccess);
    EXPECT_EQ(static_cast<VEQDynBox*>(leftHanded.GetResultShape())->GetHalfExtents(), VEQTYV3Vector(2, 1, 3));
    EXPECT_EQ(leftHanded.GetResultPlacement().GetMatrix().Determinant(), 1);
}

TEST_F(BoundingShapes, FailAroundWhatHasNoEnd) {
    const auto compound = VEQDynRef<VEQDynCompound>::Adopt(new (allocator) VEQDynCompound(allocator));
    const auto withUnknown = VEQDynRef<VEQDynCompound>::Adopt(new (allocator) VEQDynCompound(allocator));
    // Both compounds also get a sphere, which is bounded, so a single part without bounds has to
    // be enough to make the whole fail.
    for (const auto& both : {compound, withUnknown})
        both->AddPart(Make<VEQDynSphere>(1.0).Get(), {}, nullptr);
    compound->AddPart(Make<VEQDynPlane>().Get(), {}, nullptr);
    withUnknown->AddPart(Make<VEQDynCustomShape>(nullptr).Get(), {}, nullptr);
    // Besides the unbounded shapes, a compound without parts and a mesh without vertices have to
    // fail, as there is nothing to enclose.
    for (const VEQDynRef<VEQDynShape>& shape :
         {Make<VEQDynPlane>(), Make<VEQDynLine>(), VEQDynRef<VEQDynShape>(compound),
          VEQDynRef<VEQDynShape>(withUnknown), Make<VEQDynCompound>(),
          VEQDynRef<VEQDynShape>(TestMesh().Make(allocator))}) {
        EXPECT_EQ(VEQDynBoundingBoxOp(allocator, *shape).Run(), TYVDynFailure) << shape->GetKind();
        EXPECT_EQ(VEQDynBoundingVolumeOp(allocator, *shape).Run(), TYVDynFailure) << shape->GetKind();
    }
}

TEST_F(BoundingShapes, SphereIsSmallAndHoldsEverything) {
    const auto cube = TestMesh::Box(1, 1, 1).Make(allocator);
    VEQDynBoundingSphereOp op(allocator, *cube);
    ASSERT_EQ(op.Run(), TYVDynSuccess);
    // The corners of the cube lie at distance √(1 + 1 + 1) from its centre, so no smaller sphere
    // holds them.
    EXPECT_NEAR(static_cast<VEQDynSphere*>(op.GetResultShape())->GetRadius(), std::numbers::sqrt3, 1e-14);
    EXPECT_LT(op.GetResultPlacement().GetVector().Norm(), 1e-14);

    for (int i = 0; i < 20; ++i) {
        TestMesh cloud = TestMesh::Sphere(2, 200);
        // Each vertex is pulled towards the origin by its own factor and then moved by 5 along x.
        // All of them stay within 2 of (5, 0, 0), so a sphere of radius 2 would do and the limit
        // of 2.1 below leaves the operator 5% to spare.
        for (VEQTYV3Vector& vertex : cloud.vertices)
            vertex = vertex * std::uniform_real_distribution(0.3, 1.0)(random) + VEQTYV3Vector(5, 0, 0);
        const auto mesh = cloud.Make(allocator);
        VEQDynBoundingSphereOp cloudOp(allocator, *mesh);
        ASSERT_EQ(cloudOp.Run(), TYVDynSuccess);
        const double radius = static_cast<VEQDynSphere*>(cloudOp.GetResultShape())->GetRadius();
        EXPECT_LT(radius, 2.1);
        for (const VEQTYV3Vector& vertex : cloud.vertices)
            EXPECT_LE((vertex - cloudOp.GetResultPlacement().GetVector()).Norm(), radius * (1 + 1e-14));
    }
}

TEST_F(BoundingShapes, VolumeSuitsTheMesh) {
    const auto needle = TestMesh::Box(0.01, 0.01, 1).Make(allocator), ball = TestMesh::Sphere(1, 500).Make(allocator);
    // A sphere around the needle would have a volume of about 4.2 against 0.0008 for the box.
    // Around the ball it is the reverse, with about 4.2 for the sphere and 8 for the box.
    VEQDynBoundingVolumeOp aroundNeedle(allocator, *needle), aroundBall(allocator, *ball);
    ASSERT_EQ(aroundNeedle.Run(), TYVDynSuccess);
    ASSERT_EQ(aroundBall.Run(), TYVDynSuccess);
    EXPECT_EQ(aroundNeedle.GetResultShape()->GetKind(), eBox);
    EXPECT_EQ(aroundBall.GetResultShape()->GetKind(), eSphere);
}

TEST_F(BoundingShapes, ImprovedCompoundsHaveThemThroughout) {
    const auto inner = VEQDynRef<VEQDynCompound>::Adopt(new (allocator) VEQDynCompound(allocator));
    const auto outer = VEQDynRef<VEQDynCompound>::Adopt(new (allocator) VEQDynCompound(allocator));
    const auto box = Make<VEQDynBox>(1.0, 1.0, 1.0), capsule = Make<VEQDynCapsule>(1.0, 1.0, 1.0);
    const auto ball = VEQDynRef<VEQDynShape>(TestMesh::Sphere(1, 500).Make(allocator));
    inner->AddPart(box.Get(), 5, 0, 0, {}, nullptr);
    inner->AddPart(ball.Get(), {}, nullptr);
    outer->AddPart(inner.Get(), {}, nullptr);
    // A part without a shape must not stop the operator.
    outer->AddPart(nullptr, {}, nullptr);
    ASSERT_EQ(VEQDynCompoundImprovementOp(allocator, *outer).Run(), TYVDynSuccess);
    EXPECT_EQ(box->GetBoundingShape()->GetKind(), eBox);
    EXPECT_EQ(ball->GetBoundingShape()->GetKind(), eSphere);
    for (const VEQDynShape* compound : {inner.Get(), outer.Get()}) {
        ASSERT_TRUE(compound->GetBoundingShape());
        // The box is centred at x = 5 with half extent 1, so (6, 1, 1) is its far corner. The
        // inner compound sits in the outer one without displacement, so the same point serves for
        // both.
        const VEQTYV3Point farCorner =
            compound->GetBoundingShapePlacement()->Inverse() * VEQTYV3Point(6, 1, 1);  // of the box
        EXPECT_TRUE(compound->GetBoundingShape()->IsPointInside(farCorner.x, farCorner.y, farCorner.z, 0));
    }

    // A capsule set beforehand as the bounding shape of a part makes the run fail.
    box->GetMetaData().SetBoundingShape(capsule.Get());
    EXPECT_EQ(VEQDynCompoundImprovementOp(allocator, *inner).Run(), TYVDynFailure);
}

TEST(BoundingTree, ListsItsNodesLevelByLevel) {
    CountingAllocator allocator;
    const auto tree = VEQDynRef<VEQDynBoundingTree>::Adopt(new (allocator) VEQDynBoundingTree(allocator));
    EXPECT_EQ(tree->FindDepth(), 0);
    EXPECT_TRUE(tree->GetTerminalNodes().empty());

    using Element = VEQDynBoundingTreeElement;
    auto root = std::make_unique<Element>();
    for (int i = 0; i < 2; ++i)
        root->AddElement(std::make_unique<Element>());
    // These pointers stay valid after the root is moved into the tree, because only the ownership
    // moves and not the elements.
    Element *a = root->GetElement(0), *b = root->GetElement(1);
    b->AddElement(std::make_unique<Element>());
    tree->SetRoot(std::move(root));
    EXPECT_EQ(tree->FindDepth(), 3);
    // Both lists begin with the last element, so b comes before a, and the terminal node below b
    // comes before a although it lies deeper.
    EXPECT_EQ(tree->GetNodes(1), (std::vector<Element*>{b, a}));
    EXPECT_EQ(tree->GetTerminalNodes(), (std::vector<Element*>{b->GetElement(0), a}));
    EXPECT_EQ(a->GetElement(0), nullptr);
}

TEST(BoundingTree, EndsHoweverDeepItIs) {
    CountingAllocator allocator;
    const auto shape = VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynSphere(allocator, 1.0));
    const auto tree = VEQDynRef<VEQDynBoundingTree>::Adopt(new (allocator) VEQDynBoundingTree(allocator));
    auto node = std::make_unique<VEQDynBoundingTreeElement>();
    // Builds the chain from the bottom up, each new element taking the previous one as its child.
    // Finding the depth and freeing the tree must not recurse once per level, since a chain this
    // long could exhaust the stack.
    for (int i = 0; i < 200000; ++i) {
        auto above = std::make_unique<VEQDynBoundingTreeElement>();
        above->AddElement(std::move(node));
        node = std::move(above);
    }
    node->SetBoundedShape(shape.Get());
    node->SetBoundingVolume({*shape, {}});
    tree->SetRoot(std::move(node));
    EXPECT_EQ(tree->FindDepth(), 200001);
    // One reference is held here, one by the bounded shape and one by the bounding volume.
    // Dropping the root has to give back the last two.
    EXPECT_EQ(shape->GetNbRef(), 3);
    tree->SetRoot(nullptr);
    EXPECT_EQ(shape->GetNbRef(), 1);
}

/// Debug plug-in that writes down who is called.
class Recorder : public VEQDynDebugGlobals, public VEQDynOperatorRecorder {
public:
    // Returning null declines to record, and then none of the other callbacks are expected.
    VEQDynOperatorRecorder* CreateOperatorRecorder(VEQDynPolyMeshOp*) override { return isRecording ? this : nullptr; }
    void BeginOperatorRecording() override { calls += "begin "; }
    void ReleaseOperatorRecorder(VEQDynOperatorRecorder**) override { calls += "release "; }
    void Start() override { calls += "start "; }
    void BeforeCompute() override { calls += "before "; }
    void AfterCompute() override { calls += "after "; }
    void Finish() override { calls += "finish "; }

    bool isRecording = false;
    std::string calls;
};

TEST(GeometryOperator, LetsADebugPluginWatchItsRun) {
    CountingAllocator allocator;
    const VEQDynPlane plane(allocator);
    Recorder recorder;
    gpDebugGlobals = &recorder;
    EXPECT_EQ(VEQDynBoundingBoxOp(allocator, plane).Run(), TYVDynFailure);
    EXPECT_EQ(recorder.calls, "");
    recorder.isRecording = true;
    EXPECT_EQ(VEQDynBoundingBoxOp(allocator, plane).Run(), TYVDynFailure);  // box and mass properties
    // The recorder is local, so the global pointer has to be cleared before the test ends. The
    // checks above use EXPECT, which carries on after a failure, so this line is still reached.
    gpDebugGlobals = nullptr;
    // The second "begin" to the first "release" belongs to the operator that the box operator runs
    // inside its own computation. The outer one still gets its "after", "finish" and "release"
    // although it fails.
    EXPECT_EQ(recorder.calls, "begin start before begin start before after finish release after finish release ");
}

}  // namespace
