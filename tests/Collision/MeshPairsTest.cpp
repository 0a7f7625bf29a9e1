/*
 * Checks contacts with triangle meshes, mainly by holding a solid's bare surface against the same
 * solid treated as convex. A recurring loop runs the operator, moves the body along its deepest
 * contact by the depth and a small margin, and repeats until they are apart; the summed way is
 * then compared with the depth known beforehand. One test instead runs pairs of operators that
 * differ only in the memory given to them and demands equal contacts. The last places a ball
 * against single triangles of round meshes and checks the direction in which it is pushed.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "tests/Collision/ConvexBodies.h"

namespace {

class MeshPairs : public ConvexBodies {};

/// The solid's triangles alone, as if the mesh were not known to be convex.
VEQDynRef<VEQDynShape> TakeSurface(VEQMemAllocator& allocator, const VEQDynRef<VEQDynShape>& solid) {
    // The cast checks nothing, so the solid has to be a mesh; the tests here pass only hull and
    // brick.
    auto& mesh = static_cast<VEQDynMesh&>(*solid);
    return VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynMesh(allocator, mesh.GetPolyMesh(), true));
}

// Needs at least one contact. The result refers to the operator's own list, so it is to be used
// before the next Run. Among equal depths the first is taken.
const VEQDynCDContact& GetDeepest(const VEQDynCollisionDetectionOp& op) {
    return *std::max_element(op.GetContacts().begin(), op.GetContacts().end(),
                             [](const auto& contact, const auto& other) { return contact.depth < other.depth; });
}

}  // namespace

TEST_F(MeshPairs, SurfaceOfASolidTouchesLikeTheSolid) {
    Random random(3);
    for (const int ground : {hull, brick}) {
        const auto solid = MakeBody(ground, 2.0);
        const auto surface = TakeSurface(allocator, solid);
        for (int i = 0; i < nbBodies; ++i) {
            const auto body = MakeBody(i, 1.0);
            const double tolerance = 1.1e-5 * std::max(body->GetDiameter(), solid->GetDiameter());
            const auto onSolid = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, *solid);
            const auto onSurface = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, *surface);
            ASSERT_TRUE(onSolid && onSurface);
            for (int k = 0; k < 100; ++k) {
                SCOPED_TRACE(std::string(names[i]) + " and " + names[ground] + ", pose " + std::to_string(k));
                const VEQTYVTransformation ground_ = AnyPlacement(random, 0.0);
                VEQTYVTransformation placement = AnyPlacement(random, 4.0);
                const auto run = [&](VEQDynCollisionDetectionOp& op) {
                    op.SetPlacements(placement, ground_);
                    op.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
                    EXPECT_EQ(TYVDynSuccess, op.Run());
                };
                run(*onSolid);
                run(*onSurface);
                ASSERT_FALSE(onSolid->IsIntersecting() || onSurface->IsIntersecting());
                EXPECT_NEAR(onSolid->GetDistance(), onSurface->GetDistance(), 1e-9);
                const VEQTYV3Vector normal = onSolid->GetSeparationNormal();
                EXPECT_LT((normal - onSurface->GetSeparationNormal()).Norm(), 1e-4);

                // Sunk in a little, it comes out again. Beside an edge both faces may push it, one after the other.
                const bool isThin = i == plate || i == disc || i == triangle;
                const double depth = Uniform(random, 0.0, isThin ? 3e-4 : 0.02);
                // First over the whole distance, then in: a distance of 3 and a depth of 0.01 move
                // the body by 3.01 against the normal, which leads from the ground to the body.
                placement.SetVector(placement.GetVector() - (onSolid->GetDistance() + depth) * normal);
                double way = 0.0;
                for (int push = 0; push < 10; ++push) {
                    run(*onSurface);
                    if (!onSurface->IsIntersecting()) break;
                    const VEQDynCDContact& contact = GetDeepest(*onSurface);
                    // The margin takes the body more than a tolerance beyond this contact, so that
                    // the next run does not merely find the same touch again.
                    const double step = contact.depth + 1.01 * tolerance;
                    placement.SetVector(placement.GetVector() + step * contact.normal);
                    way += step;
                }
                run(*onSolid);
                EXPECT_FALSE(onSolid->IsIntersecting());
                // Two faces may each ask for about the full depth, hence a little over twice; the
                // tolerances make room for the margins of the pushes. A depth of 0.01 allows 0.022
                // and ten tolerances.
                EXPECT_LT(way, 2.2 * depth + 10 * tolerance);
                if (HasFailure()) return;
            }
        }
    }
}

/// What is kept from step to step belongs to one mesh and to bodies of one size; others find what they would find
/// alone.
TEST_F(MeshPairs, KeepTheirContactsWhateverTheLastStepHasLeft) {
    Random random(6);
    const auto solids = {MakeBody(hull, 2.0), MakeBody(brick, 2.0)};
    std::vector<VEQDynRef<VEQDynShape>> grounds;
    for (const auto& solid : solids)
        grounds.push_back(TakeSurface(allocator, solid));
    // One memory serves all bodies and both grounds and is not cleared in between, so it is out of
    // date whenever the body or the ground changes.
    PairMemory memory;
    int nbTouching = 0;
    for (int i = 0; i < nbBodies; ++i) {
        const auto body = MakeBody(i, i % 2 ? 0.3 : 0.8);
        VEQTYVTransformation placement = AnyPlacement(random, 1.1), turn = AnyPlacement(random, 0.0);
        turn.SetOrientation(0.9998, 0.02, 0.0, 0.0);
        const VEQTYV3Vector drift = 0.02 * AnyDirection(random) - 0.01 * placement.GetVector();
        for (int step = 0; step < 100; ++step) {
            SCOPED_TRACE(std::string(names[i]) + ", step " + std::to_string(step));
            placement = {placement.GetVector() + drift, turn.GetMatrix() * placement.GetMatrix()};
            // A jump to the opposite side in the midst of steps 40 to 59, which share one ground,
            // so the memory fits the mesh but not the place.
            if (step == 50) placement.SetVector(-placement.GetVector());
            const VEQDynShape& ground = *grounds[step / 20 % 2];
            const auto known = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, ground);
            const auto alone = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, ground);
            known->SetMemory(&memory);
            for (VEQDynCollisionDetectionOp* op : {known.get(), alone.get()}) {
                op->SetPlacements(placement, {});
                op->Run();
            }
            ASSERT_EQ(known->IsIntersecting(), alone->IsIntersecting());
            ASSERT_EQ(known->GetContacts().size(), alone->GetContacts().size());
            nbTouching += known->IsIntersecting();
            for (std::size_t k = 0; k < known->GetContacts().size(); ++k) {
                const VEQDynCDContact &a = known->GetContacts()[k], &b = alone->GetContacts()[k];
                // Equal to the last digit and in the same order: the memory may not alter the
                // result in any way.
                ASSERT_TRUE(a.point == b.point && a.normal == b.normal && a.depth == b.depth);
            }
        }
    }
    // Without enough touches the comparisons would mostly be between empty lists and show little.
    EXPECT_GT(nbTouching, 100);
}

TEST_F(MeshPairs, BodiesDeepInASolidLeaveItByItsNearestSide) {
    Random random(4);
    const auto solid = MakeBody(brick, 2.0);
    const auto surface = TakeSurface(allocator, solid);
    for (const int kind : {ball, box, cylinder, hull}) {
        const auto body = MakeBody(kind, 0.7);
        const auto onSolid = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, *solid);
        const auto onSurface = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, *surface);
        for (int k = 0; k < 100; ++k) {
            SCOPED_TRACE(std::string(names[kind]) + ", pose " + std::to_string(k));
            VEQTYVTransformation placement = AnyPlacement(random, 0.0);
            // The brick's top is at z = 1 and reaches 0.4 to either side in x and 0.7 in y, so the
            // body's centre lies within 0.1 of that face, above or below it.
            placement.SetVector({Uniform(random, -0.4, 0.4), Uniform(random, -0.7, 0.7), Uniform(random, 0.9, 1.1)});
            onSolid->SetPlacements(placement, {});
            onSolid->Run();
            const double depth = GetDeepest(*onSolid).depth;
            double way = 0.0;
            for (int push = 0; push < 20; ++push) {
                onSurface->SetPlacements(placement, {});
                onSurface->Run();
                if (!onSurface->IsIntersecting()) break;
                const VEQDynCDContact& contact = GetDeepest(*onSurface);
                const double step = contact.depth + 1.01 * onSurface->GetTolerance();
                placement.SetVector(placement.GetVector() + step * contact.normal);
                way += step;
            }
            EXPECT_FALSE(onSurface->IsIntersecting());
            // The convex solid's depth is the measure for the shortest way. The surface may take a
            // longer one, but a depth of 0.3 allows less than 0.481 in all.
            EXPECT_LT(way, 1.6 * depth + 1e-3);
        }
    }
}

/// Next to a corner of the mesh its neighbours touch the ball, too, nearly as deep.
TEST_F(MeshPairs, BallsLeaveRoundSurfacesTheShortestWay) {
    constexpr double radius = 0.4, depth = 0.02;
    const auto ball = Make<VEQDynSphere>(radius);
    for (const TestMesh& ground : {TestMesh::Sphere(2, 300), TestMesh::Torus(2, 0.7, 300)}) {
        const auto mesh = ground.Make(allocator);
        const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *ball, *mesh);
        for (const auto& [a, b, c] : ground.triangles) {
            const VEQTYV3Vector corners[] = {ground.vertices[a], ground.vertices[b], ground.vertices[c]};
            // The ball is placed on the side this points to, so the order of the corners has to
            // make it point outwards.
            VEQTYV3Vector normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
            normal.Normalize();
            for (const VEQTYV3Vector& corner : corners) {
                const VEQTYV3Vector foot = 0.98 * corner + 0.02 * (corners[0] + corners[1] + corners[2]) / 3.0;
                // The foot lies in the triangle, a fiftieth of the way from the corner to the
                // centroid. The ball's centre is 0.4 - 0.02 = 0.38 above it, so the ball reaches
                // 0.02 through this face.
                const VEQTYV3Vector centre = foot + (radius - depth) * normal;
                // This face is 0.38 away from the centre. Below 0.3798 another part of the mesh is
                // nearer, and its normal would rightly win.
                if (mesh->ComputeClosestPoint(centre) < radius - 1.01 * depth) continue;  // deeper in another wall
                op->SetPlacements({centre, {}}, {});
                ASSERT_EQ(op->Run(), TYVDynSuccess);
                // 0.97 lets the normal be about 14 degrees off, which leaves room for the
                // neighbouring faces.
                EXPECT_GT(Dot(GetDeepest(*op).normal, normal), 0.97) << foot.x << " " << foot.y << " " << foot.z;
            }
        }
    }
}
