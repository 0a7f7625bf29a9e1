/*
 * Checks the GJK operator against a second calculation built on the shapes' support mappings
 * alone. Pose holds two placed shapes and measures the gap along a given axis; its random search
 * for the widest gap yields the expected answer, negative where the shapes overlap. Other tests
 * hold operators against each other: with the bodies exchanged, with both moved, or chosen by the
 * creator. Placements are set before each Run and results read after it, and operators are used
 * again from pose to pose, so nothing of an earlier pose may show in a later one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Shapes/VEQDynPoint.h"
#include "tests/Collision/ConvexBodies.h"
#include "tests/CountingNew.h"

// Every pair of convex kinds in thousands of poses, held against the separating axis theorem: the signed distance of
// two convex shapes is the widest gap between their projections on any axis.

namespace {

using ConvexPairs = ConvexBodies;

// The shapes are held by reference and must outlive this. The placements are its own and may
// change between calls, since nothing is kept from one call to the next.
struct Pose {
    const VEQDynShape& a;
    const VEQDynShape& b;
    VEQTYVTransformation placementA, placementB;

    /// Width of the gap between the projections on an axis that points from B towards A.
    double GetGap(const VEQTYV3Vector& axis) const {
        // The axis must have length 1, or the result is not a length. Two balls of radius 1 with
        // centres 3 apart along the axis: A's lowest point is at 3 - 1 = 2, B's highest at 1, the
        // gap is 1. With centres 1.5 apart it is 0.5 - 1 = -0.5, an overlap.
        VEQDynSupportMappingData lowest, highest;
        a.SupportMapping(placementA.GetMatrix(), -axis, lowest);
        b.SupportMapping(placementB.GetMatrix(), axis, highest);
        const VEQTYV3Vector between = placementA.GetVector() - placementB.GetVector();
        return Dot(between + placementA.GetMatrix() * lowest.point - placementB.GetMatrix() * highest.point, axis);
    }

    /// Widest gap, by trying many axes and climbing from the best ones.
    double FindWidestGap(Random& random) const {
        // Each value is the gap at an axis that was really tried, so the search may fall short of
        // the widest gap but, rounding aside, cannot exceed it. Callers use it as a lower bound
        // only.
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
            // A round without any gain halves the step, a round with one keeps it. From 0.3 it
            // takes 19 fruitless rounds to get below 1e-6.
            for (double step = 0.3; step > 1e-6;) {
                const VEQTYV3Vector u = AnyPerpendicular(axis), v = Cross(axis, u);
                const double before = gap;
                // The six tries lie one radian apart and leave a part of the circle out. The
                // random turn shifts them, so that further rounds at the same axis look in other
                // directions.
                const double turn = Uniform(random, 0.0, 1.0);
                for (int k = 0; k < 6; ++k) {
                    VEQTYV3Vector next = axis + step * (std::cos(turn + k) * u + std::sin(turn + k) * v);
                    next.Normalize();
                    // The axis moves at once on a gain, and the rest of the round goes on from
                    // there with the u and v of its beginning.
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

// Gives -1 when there are no contacts, which callers can tell from a touch of depth 0.
double GetDeepest(const VEQDynCollisionDetectionOp& op) {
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
                // Copied before MakeBody runs for b, while swept still holds what the call for a
                // has left there.
                const auto keptA = swept;
                const auto b = MakeBody(j, size * Uniform(random, 0.2, 1.5));
                VEQDynCDOpGJK op(allocator, *a, *b);
                op.proximityMode = VEQDynCDOpGJK::eExactDistance;
                for (int k = 0; k < 40; ++k) {
                    SCOPED_TRACE(std::string(names[i]) + " and " + names[j] + ", size " + std::to_string(size) +
                                 ", pose " + std::to_string(k));
                    Pose pose{*a, *b, AnyPlacement(random, size), {}};
                    pose.placementB = AnyPlacement(random, Uniform(random, 0.0, 1.5) * size);
                    // Of the 40 poses 10 share their axes, 5 their centre and 5 are perpendicular.
                    // The remainders exclude each other, which leaves 20 as they were drawn.
                    if (k % 4 == 1) pose.placementB.SetMatrix(pose.placementA.GetMatrix());  // parallel axes
                    if (k % 8 == 2) pose.placementB.SetVector(pose.placementA.GetVector());
                    if (k % 8 == 6) {  // perpendicular axes, straight above each other
                        const VEQTYV3x3Matrix& r = pose.placementA.GetMatrix();
                        // A's axes are passed on in a circle, so the matrix remains a rotation:
                        // B's x lies along A's y, its y along A's z and its z along A's x.
                        pose.placementB = {
                            pose.placementA.GetVector() + 0.5 * size * r.GetColumn(0),
                            VEQTYV3x3Matrix::FromColumns(r.GetColumn(1), r.GetColumn(2), r.GetColumn(0))};
                    }
                    op.SetPlacements(pose.placementA, pose.placementB);
                    ASSERT_EQ(TYVDynSuccess, op.Run());

                    const double widest = pose.FindWidestGap(random), precision = 1e-7 * size;
                    if (!op.IsIntersecting()) {
                        // No axis has a gap wider than the true distance. A distance equal to the
                        // gap at the operator's own normal is therefore not too large, and the
                        // comparison with the search shows that it is not too small.
                        EXPECT_NEAR(op.GetDistance(), pose.GetGap(op.GetSeparationNormal()), precision);
                        EXPECT_GE(op.GetDistance(), widest - precision);
                        continue;
                    }
                    const double tolerance = 1.1e-5 * std::max(a->GetDiameter(), b->GetDiameter());
                    ASSERT_FALSE(op.GetContacts().empty());
                    const VEQTYV3Vector normal = op.GetContacts().front().normal;
                    EXPECT_NEAR(1.0, normal.Norm(), 1e-12);
                    // A gap of -0.2 asks for a depth of 0.2. Bodies that barely touch may have a
                    // small positive gap at the normal; the depth expected is then 0, not a
                    // negative one.
                    EXPECT_NEAR(GetDeepest(op), -std::min(pose.GetGap(normal), 0.0), tolerance);
                    EXPECT_GE(pose.GetGap(normal), widest - precision);
                    if (HasFailure()) return;
                }
            }
        }
    }
}

/// Each step begins with what the last one has found. No other way out nearby is shorter, and none at all by more than
/// bodies at rest are deep.
TEST_F(ConvexPairs, StayExactWhileTheyMoveOnFromStepToStep) {
    Random random(9);
    for (int i = 0; i < nbBodies; ++i) {
        for (int j = 0; j < nbBodies; ++j) {
            SCOPED_TRACE(std::string(names[i]) + " and " + names[j]);
            const auto a = MakeBody(i, 1.0);
            const auto keptA = swept;
            const auto b = MakeBody(j, Uniform(random, 0.3, 1.5));
            VEQDynCDOpGJK op(allocator, *a, *b);
            PairMemory memory;
            VEQTYV3Vector formerNormal;
            Pose pose{*a, *b, AnyPlacement(random, 1.0), AnyPlacement(random, 1.3)};
            // Over 100 steps the second part takes B's starting position away completely and the
            // first adds up to length 1, so B ends at distance 1 from the origin.
            const VEQTYV3Vector drift = 0.01 * AnyDirection(random) - 0.01 * pose.placementB.GetVector();
            const VEQTYV3Vector axis = AnyDirection(random);
            const double angle = Uniform(random, 0.0, 0.02);
            for (int step = 0; step < 100; ++step) {
                VEQTYVTransformation turned;
                const double s = std::sin(angle);
                // A quaternion holds half the angle, so B turns by up to 0.04 radians a step. The
                // turn changes only its matrix: B spins about its own origin while it drifts.
                turned.SetOrientation(std::cos(angle), s * axis.x, s * axis.y, s * axis.z);
                pose.placementB = {pose.placementB.GetVector() + drift,
                                   turned.GetMatrix() * pose.placementB.GetMatrix()};
                const auto run = [&] {
                    op.Reset(*a, *b);
                    op.SetPlacements(pose.placementA, pose.placementB);
                    op.SetFormerNormal(formerNormal);
                    op.SetMemory(&memory);
                    op.Run();
                };
                run();
                if (!op.IsIntersecting()) {
                    formerNormal = {};
                    continue;
                }
                // A copy, since the operator runs again before this contact is compared with the
                // new ones.
                const VEQDynCDContact deepest = *std::ranges::max_element(
                    op.GetContacts(), {}, [](const VEQDynCDContact& contact) { return contact.depth; });
                const VEQTYV3Vector normal = deepest.normal;
                const double gap = pose.GetGap(normal);
                ASSERT_NEAR(deepest.depth, std::max(-gap, 0.0), 1.1 * op.GetTolerance()) << step;
                const VEQTYV3Vector u = AnyPerpendicular(normal), v = Cross(normal, u);
                // Eight axes tilted by a thousandth, 0.8 radians apart, go nearly once round the
                // normal. A wider gap at one of them would mean a shorter way out right beside the
                // one found.
                for (int k = 0; k < 8; ++k) {
                    VEQTYV3Vector beside = normal + 1e-3 * (std::cos(0.8 * k) * u + std::sin(0.8 * k) * v);
                    beside.Normalize();
                    ASSERT_LE(pose.GetGap(beside), gap + 1e-8) << step;
                }
                if (step % 10 == 0) {
                    // The search over all directions gets this allowance because a normal carried
                    // on from earlier steps may stay in use although another side has become
                    // slightly better.
                    const double restingDepth = 400.0 * op.GetTolerance();
                    ASSERT_LE(pose.FindWidestGap(random), gap + restingDepth + 1e-7) << step;
                }
                run();
                ASSERT_TRUE(std::ranges::any_of(op.GetContacts(), [&](const VEQDynCDContact& contact) {
                    return contact.normal == normal && contact.depth == deepest.depth;
                })) << "the same question gives the same digits";
                // Set only after the repetition; earlier, it would change the question that the
                // second run asks.
                formerNormal = normal;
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
            // The same pair three times: as given, with the bodies exchanged, and with both
            // carried along by one motion, which leaves their position relative to each other
            // unchanged.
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
                    // The contact point lies on B, and the normal leads from B towards A. If B's
                    // top is at z = 1 and A reaches 0.01 into it, the point is at z = 1 and its
                    // counterpart on A at 1 - 0.01 = 0.99.
                    const VEQTYV3Point onA = contact.point - contact.depth * contact.normal;
                    EXPECT_NEAR(0.0, GetDistanceFrom(allocator, contact.point, *b, placementB), 4 * tolerance);
                    EXPECT_NEAR(0.0, GetDistanceFrom(allocator, onA, *a, placementA), 4 * tolerance);
                }
                if (HasFailure()) return;
            }
        }
    }
}

TEST_F(ConvexPairs, SpecialOperatorsAgreeWithTheGeneralOne) {
    Random random(6);
    for (int i = 0; i < nbBodies; ++i) {
        for (int j = 0; j < nbBodies; ++j) {
            const auto a = MakeBody(i, 1.0);
            const auto keptA = swept;
            const auto b = MakeBody(j, 1.5);
            const auto special = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *a, *b);
            // There is nothing to compare if the creator has no operator for the pair or hands out
            // the general one itself.
            if (!special || dynamic_cast<VEQDynCDOpGJK*>(special.get())) continue;
            VEQDynCDOpGJK general(allocator, *a, *b);
            const double tolerance = 3e-5 * std::max(a->GetDiameter(), b->GetDiameter());
            for (int k = 0; k < 100; ++k) {
                SCOPED_TRACE(std::string(names[i]) + " and " + names[j] + ", pose " + std::to_string(k));
                const VEQTYVTransformation placement = AnyPlacement(random, Uniform(random, 0.0, 1.5));
                for (VEQDynCollisionDetectionOp* op : {special.get(), static_cast<decltype(special.get())>(&general)}) {
                    op->SetPlacements(placement, {});
                    op->proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
                    op->Run();
                }
                const double depth = GetDeepest(general);
                // Without contacts the depth is -1, so this passes over shallow touches and not
                // over bodies that are apart.
                if (std::abs(depth) < tolerance) continue;  // a matter of rounding
                ASSERT_EQ(general.IsIntersecting(), special->IsIntersecting());
                if (general.IsIntersecting()) {
                    EXPECT_NEAR(depth, GetDeepest(*special), tolerance);
                } else if (special->GetDistance() >= 0.0) {  // not all of them measure it
                    EXPECT_NEAR(general.GetDistance(), special->GetDistance(), 1e-9);
                    EXPECT_LT((general.GetSeparationNormal() - special->GetSeparationNormal()).Norm(), 1e-6);
                }
            }
        }
    }
}

/// Else they would sink in there.
TEST_F(ConvexPairs, TouchAcrossTheirEdgesWhenTheyStandAslant) {
    constexpr double depth = 1e-3, aslant = 0.99;  // cosine
    Random random(8);
    for (const int kind : {brick, hull}) {
        const auto a = MakeBody(kind, 1.0), b = MakeBody(kind, 1.5);
        const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *a, *b);
        VEQDynCDOpGJK gap(allocator, *a, *b);
        gap.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
        for (int k = 0; k < 5000; ++k) {
            VEQTYVTransformation placement = AnyPlacement(random, 3.0);
            bool areParallel = false;
            // B is not turned, so each entry is the cosine between an axis of A and one of B.
            // Above 0.99 they are within about 8 degrees of parallel, and the pose is left out.
            for (int i = 0; i < 9; ++i)
                areParallel |= std::abs(placement.GetMatrix()(i / 3, i % 3)) > aslant;
            if (areParallel) continue;
            gap.SetPlacements(placement, {});
            gap.Run();
            // From a distance of 2 the body goes 2.001 against the normal, which leads towards it:
            // until they touch, and a thousandth further. One operator measures the way, the
            // creator's operator is the one tested.
            const double way = gap.GetDistance() + depth;
            op->SetPlacements({placement.GetVector() - way * gap.GetSeparationNormal(), placement.GetMatrix()}, {});
            op->Run();
            ASSERT_TRUE(op->IsIntersecting());
            ASSERT_FALSE(op->GetContacts().empty()) << names[kind] << ", pose " << k;
        }
    }
}

TEST_F(ConvexPairs, FacesTouchAtTheCornersOfTheirOverlap) {
    TestMesh cube = TestMesh::Box(0.7, 0.7, 0.7);
    cube.Unweld();  // every triangle has vertices of its own
    const auto below = MakeBody(brick, 2.0);
    const auto above = cube.Make(allocator);
    above->SetConvex(true);
    // A square turned by 45 degrees on a rectangle: an octagon.
    VEQTYVTransformation placement({0, 0, 1.7 - 1e-3}, {});
    // Half the angle goes into the quaternion, so pi / 8 turns by 45 degrees. The brick's top is
    // at z = 1 and the cube reaches 0.7 below its centre, so a height of 1.7 - 0.001 leaves a
    // depth of 0.001.
    placement.SetOrientation(std::cos(std::numbers::pi / 8), 0, 0, std::sin(std::numbers::pi / 8));
    VEQDynCDOpGJK op(allocator, *above, *below);
    op.SetPlacements(placement, {});
    op.Run();
    // Exactly eight: neither the coinciding vertices nor the edges that divide a face into
    // triangles may add any.
    EXPECT_EQ(8, op.GetContacts().size());
    for (const VEQDynCDContact& contact : op.GetContacts()) {
        EXPECT_NEAR(1e-3, contact.depth, 1e-9);
        EXPECT_NEAR(1.0, contact.normal.z, 1e-12);
        const double x = std::abs(contact.point.x), y = std::abs(contact.point.y);
        // The turned square's sides obey |x| + |y| = 0.99, the rectangle's |x| = 0.4 or |y| = 0.7.
        // Each corner lies on one side of both: (0.4, 0.59), (0.29, 0.7) and their mirror images.
        EXPECT_NEAR(0.7 * std::numbers::sqrt2, x + y, 1e-8);
        EXPECT_LT(std::min(std::abs(x - 0.4), std::abs(y - 0.7)), 1e-8);
    }
}

TEST_F(ConvexPairs, QueriesTakeNoMemory) {
    Random random(4);
    for (int i = 0; i < nbBodies; ++i) {
        const auto a = MakeBody(i, 1.0);
        const auto b = MakeBody(hull, 1.5);
        VEQDynCDOpGJK op(allocator, *a, *b);
        const auto run = [&] {
            for (int k = 0; k < 200; ++k) {
                op.SetPlacements(AnyPlacement(random, 0.7), {});
                op.Run();
            }
        };
        // The first 200 poses may still make buffers grow. The 200 after them, drawn anew, must do
        // with what is there.
        run();
        const int before = nbNews;
        run();
        EXPECT_EQ(before, nbNews) << names[i];
    }
}

TEST_F(ConvexPairs, PlacementsThatAreNoNumbersTouchNothing) {
    const auto a = MakeBody(box, 1.0), b = MakeBody(cylinder, 1.0);
    VEQDynCDOpGJK op(allocator, *a, *b);
    // 1e200 is a finite number, but its square overflows to infinity. Each of the three must end
    // in an ordinary return without a touch, not in an error code.
    for (const double bad : {std::nan(""), double(INFINITY), 1e200}) {
        op.SetPlacements({{0, bad, 0}, {}}, {});
        EXPECT_EQ(TYVDynSuccess, op.Run());
        EXPECT_FALSE(op.IsIntersecting());
    }
}
