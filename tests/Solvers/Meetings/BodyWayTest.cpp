/*
 * Draws pairs from twelve spinning boxes, every third of them hinged, and follows the distance
 * between a point of each along some direction through one step. Its departure from the straight
 * line between start and end has to stay within the bound that the greatest acceleration gives.
 * Each pair is looked at from outside and from either body.
 */
#include "Solvers/Meetings/BodyWay.h"

#include <gtest/gtest.h>

#include <random>

#include "Model/VEQDynPhysical.h"
#include "tests/Host/Scene.h"

/// Points of two bodies leave the straight way towards each other by no more than the bound tells, whoever looks: so
/// nobody is taken for passing by who hits.
TEST(BodyWay, BendsNoMoreThanItsAccelerationAllows) {
    // Ways are asked by the share of the step that has passed, and this is as good as its end.
    constexpr double step = 0.02, nearlyAll = 1.0 - 1e-9;
    std::mt19937 random(1);
    std::uniform_real_distribution<double> number(-1.0, 1.0);
    const auto draw = [&](double most) { return most * VEQTYV3Vector(number(random), number(random), number(random)); };
    Scene scene({.step = step});
    TYVDynRigidBody* ground = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 20});
    ground->SetFixed(true);
    std::vector<VEQDynPhysical*> bodies;
    for (int i = 0; i < 12; ++i) {
        // Half the diagonal of a box is 0.374, so at 0.8 apart they cannot touch however they are
        // turned.
        const double x = 0.8 * i;
        TYVDynRigidBody* body = scene.Box({0.3, 0.2, 0.1}, 1.0, {x, 0, 5});
        if (i % 3 == 0) scene.Hinge(ground, body, {x, 0.5, 5}, {1, 0.2, 0});
        const VEQTYV3Vector velocity = draw(3.0), spin = draw(15.0);
        body->SetLinearVelocity(velocity.x, velocity.y, velocity.z);
        body->SetAngularVelocity(spin.x, spin.y, spin.z);
        bodies.push_back(&body->GetTYVDynPhysicalImpl());
    }
    // The drawn speeds do not fit the hinges until a step has been made.
    scene.Run(step);
    for (int i = 0; i < 2000; ++i) {
        // The offset is 1 to 11, so no body meets itself. For i = 25 the pair is 1 and (1 + 1 + 2)
        // % 12 = 4.
        const std::size_t first = i % 12, second = (first + 1 + i / 12 % 11) % 12;
        const bool areSteady = i % 2 == 0;
        const BodyWay ways[] = {{*bodies[first], step, areSteady}, {*bodies[second], step, areSteady}};
        if (ways[0].Tumbles() || ways[1].Tumbles()) continue;  // nobody asks
        const std::array most = BodyWay::FindMostAccelerations(ways[0], ways[1], 0.0);
        const VEQTYV3Point points[] = {VEQTYV3Point(draw(0.1)), VEQTYV3Point(draw(0.1))};
        const VEQTYV3Vector any = draw(1.0), direction = any / any.Norm();
        for (const int seenBy : {-1, 0, 1}) {
            const auto measure = [&](double time) {
                const VEQTYVTransformation a = ways[0].GetPlacement(time), b = ways[1].GetPlacement(time);
                // Seen from a body, the direction turns with it, which bends the way further.
                // Hence each view has a bound of its own, at seenBy + 1.
                const VEQTYV3Vector along = seenBy < 0 ? direction : (seenBy == 0 ? a : b).GetMatrix() * direction;
                return Dot(along, a * points[0] - b * points[1]);
            };
            for (const double time : {0.2, 0.5, 0.8}) {
                const double straight = (1.0 - time) * measure(0.0) + time * measure(nearlyAll);
                // A function whose second derivative stays within m leaves its chord by at most m
                // * t * (1 - t) / 2, which is m / 8 halfway.
                EXPECT_LE(std::abs(measure(time) - straight), 0.5 * most[seenBy + 1] * time * (1.0 - time) + 1e-9)
                    << "bodies " << first << " and " << second << ", steady " << areSteady << ", seen by " << seenBy;
            }
        }
    }
}
