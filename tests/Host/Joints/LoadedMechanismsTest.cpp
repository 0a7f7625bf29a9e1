/*
 * Builds mechanisms in which heavy loads meet light links, runs them and compares energy, place,
 * speed or penetration with bounds worked out by hand. A Case carries the settings of a run into a
 * LoadedScene, which sets up the solver and puts a fixed post first in its list of bodies; bodies
 * that pass through Free join that list, and MeasureEnergy sums over it. Bodies are placed and
 * turned before joints tie them, as anchors are points in the world. Scene's helpers take metres,
 * while lengths that go straight to the library count in the host's unit.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>
#include <vector>

#include "tests/Host/Scene.h"

// Heavy loads on light mechanisms, and light parts between heavy ones, in steps that are long for them.

namespace {

// Serves both as the gravity of a LoadedScene and in the bounds of the tests, so that the two
// cannot drift apart.
constexpr double g = 9.81;

// The settings of one run. Tests fill it by position, as in {true, 0.01, 100.0,
// TYVDyn_Symplectic_Euler, 1000.0, 10.0}, so the order of the members matters, and a new one
// belongs at the end with a default.
struct Case {
    bool inJointCoordinates;
    double step;
    double mass;  // of the load
    TYVDynIntegratorType integrator = TYVDyn_Symplectic_Euler;
    // With metre = 1000 the host counts in millimetres. What a test hands straight to the library
    // then has to be scaled: an anchor or a force by metre, a torque by its square, a stiffness in
    // N/m not at all, since no length is left in kg/s².
    double metre = 1.0, scaleDistance = 0.0;  // of the host
};

// A scene with one fixed post to hang things on. The post is a single body without a shape, so a
// rope can begin and end on it at different anchors, and nothing collides with it in between.
struct LoadedScene : Scene {
    // Tests in which nothing but the motion itself should matter pass {} for gravity.
    explicit LoadedScene(const Case& c, const Vector& gravity = {0, 0, -g})
        : Scene({.gravity = gravity, .step = c.step, .metre = c.metre, .scaleDistance = c.scaleDistance}),
          step(c.step) {
        if (c.inJointCoordinates) solver->EnableRRMode();
        solver->SetIntegratorType(c.integrator);
        // Part adds the post to the list as its first entry. Tests count on that: after links have
        // been added one by one, link i is bodies[1 + i].
        post = Part(1.0, 1.0, {});
        post->SetFixed(true);
    }
    /// Nothing touches it, and all its moments of inertia are the same.
    TYVDynRigidBody* Part(double mass, double moment, const Vector& at) {
        // Without a shape there is nothing to collide with, and with three equal moments it does
        // not matter how the part is turned, so that tests can leave links along an arc unrotated.
        TYVDynRigidBody* part = Body(nullptr, mass, {moment, moment, moment}, at);
        return Free(part);
    }
    // Makes a body count in MeasureEnergy and takes away what would disturb its energy. It hands
    // the same body back, so that it can be wrapped around the call that creates it. What a test
    // creates through Scene without this call, such as a fixed table, stays out of the sum. To
    // pass a body twice would count it twice.
    TYVDynRigidBody* Free(TYVDynRigidBody* body) {
        // A body that falls asleep would stop moving, and could hide both a slow sag and a
        // trembling that a test is looking for.
        body->SetAutoSleep(false);
        body->SetAngularDamping(0.0);
        bodies.push_back(body);
        return body;
    }
    // A bar of 1 cm by 1 cm between two points of the xz-plane; a difference in y would count in
    // its length but not in its direction. The centre goes to RotateAroundAxis unscaled, which
    // suits scenes whose metre is 1.
    TYVDynRigidBody* Rod(const Vector& from, const Vector& to, double mass) {
        const Vector along = to - from, centre = 0.5 * (from + to);
        TYVDynRigidBody* rod = Free(Box({0.5 * along.Norm(), 0.005, 0.005}, mass, centre));
        // A positive turn about y takes the x axis towards -z, hence the minus. For a rod that
        // points straight up, atan2(1, 0) is 90 degrees, and the turn by -90 degrees takes (1, 0,
        // 0) to (0, 0, 1).
        rod->RotateAroundAxis(centre.x, centre.y, centre.z, -std::atan2(along.z, along.x), 0, 1, 0);
        return rod;
    }
    /// Hinged to each other and to the posts at places that `at` gives.
    template <class At>
    void HangPlanks(int nbPlanks, At at, double mass, double thickness) {
        // The chain starts and ends on the same post and thus forms a closed loop. Planks number
        // nbPlanks, the places where hinges sit one more: at(0) and at(nbPlanks) are the ends on
        // the post.
        TYVDynRigidBody* last = post;
        for (int i = 0; i < nbPlanks; ++i) {
            // Lowered by half the thickness, so that the hinges lie at the level of the upper
            // side: what rests on the planks has its underside at the height that `at` gives,
            // apart from the small tilt of the planks.
            const Vector along = at(i + 1) - at(i), centre = 0.5 * (at(i) + at(i + 1)) - Vector{0, 0, thickness / 2};
            // Each end stops 1 cm short of its hinge, which leaves a gap of 2 cm between
            // neighbours.
            TYVDynRigidBody* plank = Free(Box({along.Norm() / 2 - 0.01, 1.2, thickness / 2}, mass, centre));
            plank->RotateAroundAxis(centre.x, centre.y, centre.z, -std::atan2(along.z, along.x), 0, 1, 0);
            Hinge(last, plank, at(i), {0, 1, 0});
            // Neighbours that tilt against each other could still touch at their edges, and that
            // contact would work against the hinge. The first plank needs no such rule, since the
            // post has no shape.
            if (i > 0) Keep(solver->CreateCollisionRule(NoCollisionNoReaction, last, plank));
            last = plank;
        }
        Hinge(last, post, at(nbPlanks), {0, 1, 0});
    }
    /// Of all that moves.
    double MeasureEnergy() const {
        double energy = 0.0;
        // The post is the first entry of the list but is fixed, so it has no share in what the
        // mechanism gains or loses.
        for (const TYVDynRigidBody* body : bodies)
            energy += body == post ? 0.0 : Energy(body);
        return energy;
    }

    // Kept for loops and helpers that get the scene but not its Case, such as SwingAtABox.
    double step;
    TYVDynRigidBody* post;
    // In order of creation, the post first. Tests find links by their index here, so a body
    // created in between shifts those that follow.
    std::vector<TYVDynRigidBody*> bodies;
};

/// Twelve metres from post to post, in links along an arc.
struct Arc {
    // Even, so that a joint and not a link lies in the middle: At(12) is the lowest point of the
    // arc.
    static constexpr int nbLinks = 24;
    static constexpr double span = 12.0, half = 0.12;  // of its angle

    static Vector At(int i) {
        // The radius follows from half the span and half the angle: 6 / sin(0.12) = 50.1 m. The
        // angle runs from -0.12 at i = 0 to 0.12 at i = 24, so both ends come out at z = 0, and
        // the middle at 50.1 * (cos(0.12) - 1) = -0.36 m.
        const double radius = span / 2 / std::sin(half), angle = half * (2.0 * i / nbLinks - 1.0);
        return {span / 2 + radius * std::sin(angle), 0.0, radius * (std::cos(half) - std::cos(angle))};
    }
    /// Of its middle, when both halves are straight.
    static double GetLowest() {
        // Equal steps of the angle give equal chords, so the first one stands for the others: 12
        // of 0.5012 m make 6.014 m for half the rope.
        const double length = nbLinks / 2 * (At(1) - At(0)).Norm();
        // Half the rope is the long side of a right triangle whose other side is half the span:
        // sqrt(6.014² - 6²) = 0.416 m. From its arc the middle can therefore sink by less than 6
        // cm before the rope is taut.
        return -std::sqrt(length * length - span * span / 4);
    }
};

// A load hangs half a metre below the middle of a slack rope, falls until the rope snaps taut and
// swings on. The test watches for energy that comes from nowhere and for joints that open under
// the jerk, in both kinds of coordinates, with two integrators and two units of length.
TEST(LoadedMechanisms, ARopeBetweenPostsNeitherStretchesNorThrowsItsLoad) {
    for (const Case& c : {Case{false, 0.002, 1.0},
                          {false, 0.002, 100.0},
                          {false, 0.01, 100.0},
                          {false, 0.01, 1000.0},
                          {true, 0.002, 100.0},
                          {true, 0.01, 1000.0},
                          {true, 0.001, 1000.0, TYVDyn_RK4},
                          {false, 0.01, 100.0, TYVDyn_Symplectic_Euler, 1000.0},
                          {true, 0.01, 100.0, TYVDyn_Symplectic_Euler, 1000.0, 10.0}}) {
        LoadedScene scene(c);
        TYVDynRigidBody* last = scene.post;
        // Ties `next` to the end of the chain and makes it the new end. The chain is thus built in
        // the order of the calls, and whoever wants to branch off has to reset `last` first.
        const auto join = [&](TYVDynRigidBody* next, const Vector& at) {
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            // The anchor goes straight to the library, so it has to be in the unit of the host,
            // unlike the places given to Part.
            const Vector anchor = c.metre * at;
            joint->SetAnchorPoint(anchor.x, anchor.y, anchor.z);
            scene.solver->AddJoint(joint);
            last = next;
        };
        // Links are half a metre long and weigh 1 kg, for which a thin rod has a moment of 1 *
        // 0.5² / 12 = 0.021; the 0.02 is that, rounded.
        for (int i = 0; i < Arc::nbLinks; ++i)
            join(scene.Part(1.0, 0.02, 0.5 * (Arc::At(i) + Arc::At(i + 1))), Arc::At(i));
        // The post is bodies[0], so this is link 12, the one that begins at joint 12. The hook
        // below is at that same joint, the lowest point of the arc.
        TYVDynRigidBody* middle = scene.bodies[1 + Arc::nbLinks / 2];
        join(scene.post, Arc::At(Arc::nbLinks));
        const Vector hook = Arc::At(Arc::nbLinks / 2);
        TYVDynRigidBody* load = scene.Part(c.mass, 0.01 * c.mass, hook - Vector{0, 0, 0.5});
        // The rope has just been closed on the post, so the load would hang from that. The chain
        // is taken up again at the middle link instead.
        last = middle;
        join(load, hook);
        // What gravity could give if load and links together sank from the hook to the lowest
        // place of a taut rope. For 100 kg that is 124 * 9.81 * 0.0555 = 68 J, of which one
        // hundredth is let pass as an error.
        const double start = scene.MeasureEnergy(), drop = (c.mass + Arc::nbLinks) * g * (hook.z - Arc::GetLowest());
        double most = start, lowest = 0.0;
        // Step by step for two seconds, so that a peak between start and end is caught too.
        for (int i = 0; i < 2.0 / c.step; ++i) {
            scene.Run(c.step);
            most = std::max(most, scene.MeasureEnergy());
            lowest = std::min(lowest, scene.Position(load).z);
        }
        // Only a gain is wrong here: the jerk of the rope may well cost energy.
        EXPECT_LT(most - start, 0.01 * drop) << c.inJointCoordinates << ", " << c.step << " s, " << c.mass << " kg";
        // The load hangs 0.5 m below its hook, so that is taken off the lowest place of the rope.
        // The last 0.01 is what the joints may give way in sum.
        EXPECT_GT(lowest, Arc::GetLowest() - 0.5 - 0.01) << c.inJointCoordinates << ", " << c.step << " s, " << c.mass;
    }
}

/// Exactly from post to post, so that no force could keep it there: it stretches by a hair.
TEST(LoadedMechanisms, AStraightRopeBetweenPostsBearsItsLoad) {
    // Twelve links, the ball, and twelve more make a straight line of 2.5 m along x. Gravity pulls
    // square to it, so at first the joints have no direction in which they could hold the load.
    constexpr int nbLinks = 24;
    constexpr double length = 0.1, radius = 0.05, mass = 100.0;
    for (const Case& c : {Case{false, 0.02, mass}, {true, 0.02, mass}}) {
        LoadedScene scene(c);
        TYVDynRigidBody *last = scene.post, *load = nullptr;
        // The end of the rope so far. The lambda below reads it by reference for its anchor, so it
        // has to be moved on after each call and not before.
        double x = 0.0;
        const auto join = [&](TYVDynRigidBody* next) {
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            joint->SetAnchorPoint(x, 0, 0);
            scene.solver->AddJoint(joint);
            last = next;
        };
        for (int i = 0; i < nbLinks; ++i) {
            // The ball takes its place in the row after half of the links. It is tied at its left
            // side, and x then skips its diameter, so that the next link starts at its right side.
            if (i == nbLinks / 2) {
                join(load = scene.Free(scene.Ball(radius, mass, {x + radius, 0, 0})));
                x += 2 * radius;
            }
            join(scene.Part(0.05, 5e-5, {x + length / 2, 0, 0}));
            x += length;
        }
        join(scene.post);
        for (int i = 0; i < 0.5 / c.step; ++i) {
            scene.Run(c.step);
            // In half a second of free fall the load would get 1.2 m down. To sag by 6 cm, each
            // half of 1.25 m has to become longer by only 1.4 mm, so the band is a strict test of
            // how far the joints open. It counts upwards as well, against a rope that hops.
            ASSERT_NEAR(scene.Position(load).z, 0.0, 0.06) << c.inJointCoordinates;
        }
    }
}

/// A rope that is exactly as long as its posts are apart can go nowhere. Its joints only say so once it has moved: if a
/// dozen of them stay open by 0.1 mm, it sags by up to 3 cm.
TEST(LoadedMechanisms, AStraightRopeBetweenPostsNeitherHopsNorSags) {
    // The rope is laid along a line that may rise at an angle, and the load may sit off its
    // middle, so that its two sides do not pull alike.
    constexpr double length = 0.13, radius = 0.05;
    struct {
        int before, behind;  // links
        // The slope is an angle in radians: 0.68 is about 39 degrees above the horizontal.
        double mass, slope;
    } const cases[] = {{1, 1, 16.0, 0.0}, {2, 2, 13.0, 0.0}, {6, 5, 24.0, 0.68}, {9, 3, 44.0, 0.57}};
    for (const auto& [before, behind, mass, slope] : cases) {
        for (const double step : {0.001, 0.005, 0.01, 0.02}) {
            LoadedScene scene({false, step, mass});
            const Vector along{std::cos(slope), 0, std::sin(slope)};
            TYVDynRigidBody* last = scene.post;
            // The distance along the rope at which the next hinge goes. Both lambdas below share
            // it, so their order of calls decides where things lie.
            double way = 0.0;
            const auto join = [&](TYVDynRigidBody* next) {
                // Hinges about y let the rope move in the xz-plane and nowhere else.
                scene.Hinge(last, next, way * along, {0, 1, 0});
                last = next;
            };
            const auto addLinks = [&](int count) {
                // The place moves on with the counter: a link is tied at `way` and has its centre
                // half a length farther, and only then does `way` go to its end.
                for (int i = 0; i < count; ++i, way += length)
                    join(scene.Part(0.02, 2e-5, (way + length / 2) * along));
            };
            addLinks(before);
            TYVDynRigidBody* load = scene.Free(scene.Ball(radius, mass, (way + radius) * along));
            join(load);
            // The ball spans two radii of the rope, from its hinge to that of the next link.
            way += 2 * radius;
            addLinks(behind);
            join(scene.post);
            const double height = scene.Position(load).z, energy = scene.MeasureEnergy();
            for (int i = 0; i < 1.0 / step; ++i) {
                scene.Run(step);
                // In both directions: below would be a sag, above a hop.
                ASSERT_NEAR(scene.Position(load).z, height, 0.02) << before << " links, " << step << " s";
                // For the load of 16 kg that is 0.005 * 16 * 9.81 = 0.78 J, as much as it takes to
                // lift the load by 5 mm.
                ASSERT_LT(scene.MeasureEnergy() - energy, 0.005 * mass * g) << before << " links, " << step << " s";
            }
        }
    }
}

/// Whatever the unit of the host and that in which the library counts.
TEST(LoadedMechanisms, AStraightRopeMovesAlikeInMillimetresAndMetres) {
    constexpr int nbLinks = 5;
    constexpr double length = 0.13, step = 0.02;
    // The places of the load after each step of the first run, which the later runs are held
    // against.
    std::vector<Vector> places;
    // The run in metres has to come first, as it fills `places`; the others read places[i] without
    // asking whether it is there.
    for (const Case& c : {Case{false, step, 13.0},
                          {false, step, 13.0, TYVDyn_Symplectic_Euler, 1000.0},
                          {false, step, 13.0, TYVDyn_Symplectic_Euler, 1000.0, 10.0}}) {
        LoadedScene scene(c);
        TYVDynRigidBody* last = scene.post;
        for (int i = 0; i < nbLinks; ++i) {
            // The load is the middle one of five links and weighs 13 kg, the others 20 g.
            const double mass = i == nbLinks / 2 ? c.mass : 0.02;
            TYVDynRigidBody* link = scene.Part(mass, 1e-3 * mass, {(i + 0.5) * length, 0, 0});
            scene.Hinge(last, link, {i * length, 0, 0}, {0, 1, 0});
            last = link;
        }
        scene.Hinge(last, scene.post, {nbLinks * length, 0, 0}, {0, 1, 0});
        for (int i = 0; i < 10; ++i) {
            scene.Run(step);
            const Vector place = scene.Position(scene.bodies[1 + nbLinks / 2]);
            // The first run writes its own reference just before it is compared, so for it the
            // difference is zero.
            if (c.metre == 1.0) places.push_back(place);
            // A hundredth of a micrometre: the runs may differ by rounding, but not by a tolerance
            // that counts in the unit of the host.
            ASSERT_LT((place - places[i]).Norm(), 1e-8) << c.metre << ", " << c.scaleDistance << ", step " << i;
        }
    }
}

/// Light links whip about too fast to be followed throughout the step, once the rope has snapped taut.
TEST(LoadedMechanisms, ARopeGoesOnHoweverHeavyItsLoadIs) {
    // A load of 1700 kg on links that weigh 5.6 kg together.
    LoadedScene scene({true, 0.02, 1700.0});
    constexpr int nbLinks = 14;
    // The 0.19867 is sin(0.2), written out because std::sin cannot be relied on in a constant
    // expression. It has to change along with `half`. The length of 0.54 is the chord between two
    // places: 2 * 18.88 * sin(0.2 / 14) = 0.539.
    constexpr double span = 7.5, half = 0.2, radius = span / 2 / 0.19867, mass = 0.4, length = 0.54;
    const auto getPlace = [](int i) {
        // Like Arc::At, with other measures: the ends are at z = 0, the middle hangs lowest.
        const double angle = half * (2.0 * i / nbLinks - 1.0);
        return Vector{span / 2 + radius * std::sin(angle), 0.0, radius * (std::cos(half) - std::cos(angle))};
    };
    for (int i = 0; i < nbLinks; ++i) {
        // The last body of the list is the end of the chain, at first the post that the scene has
        // made. No other body may be added before the rope is closed below.
        TYVDynRigidBody* former = scene.bodies.back();
        TYVDynRigidBody* link = scene.Part(mass, mass * length * length / 12, 0.5 * (getPlace(i) + getPlace(i + 1)));
        scene.Hinge(former, link, getPlace(i), {0, 1, 0});
    }
    scene.Hinge(scene.bodies.back(), scene.post, getPlace(nbLinks), {0, 1, 0});
    // One joint beside the middle, which is at 7, so the two sides of the rope are not equally
    // long. The link that begins there is bodies[7], since the post is bodies[0].
    const Vector hook = getPlace(6);
    TYVDynRigidBody* load = scene.Part(1700.0, 17.0, hook - Vector{0, 0, 0.4});
    scene.Hinge(scene.bodies[7], load, hook, {0, 1, 0});
    scene.Run(5.0);
    // The load starts 0.4 m below the hook. The band allows 0.38 to 0.48 m, so the hook may sink
    // by up to 8 cm while the rope draws taut, and has to be near its rest after five seconds.
    EXPECT_NEAR(scene.Position(load).z, hook.z - 0.43, 0.05);
}

/// Links of 50 g lie on a drum at the origin, with weights at both ends.
struct ChainOnDrum {
    // Builds a chain over a drum whose axis is y. Build makes the bodies and ties them from left
    // to right; GetPlace says where the joints go, and MeasureDepth checks later how far the links
    // have cut into the drum. The drum has to stay at the origin for that, so the caller either
    // fixes it or hinges it there.
    double radius, ball;  // of the drum and of the links
    // A little more than radius + ball, as the centres of the links lie on the chords between
    // joints. With 0.2118 and 14 links above, they are 0.2118 * cos(π / 28) = 0.2105 from the
    // axis, half a millimetre clear of 0.2 + 0.01.
    double around;        // where the joints are
    // The first number counts for each side, the second for the half circle on top.
    int nbHanging, nbAbove;
    // The left weight, the links, then the right weight. So parts.back() is the right weight, and
    // parts.size() - 2 is the number of links.
    std::vector<TYVDynRigidBody*> parts = {};

    // Returns the drum, which is still free to fall. The bodies are not in the list of the scene,
    // so a caller who wants their energy measured has to pass `parts` through Free.
    TYVDynRigidBody* Build(LoadedScene& scene, double left, double right) {
        constexpr double weight = 0.05;
        const Vector down{0, 0, -weight};
        TYVDynRigidBody* drum = scene.Cylinder(radius, 0.2, 5.0, {});
        // The cylinder is made with its axis along z. This lays it along y, square to the plane of
        // the chain.
        drum->RotateAroundAxis(0, 0, 0, std::numbers::pi / 2, 1, 0, 0);
        const auto tie = [&](TYVDynRigidBody* next, const Vector& at) {
            // The weights may hang almost still for long, and must not fall asleep while a test
            // waits for them to move or sink.
            next->SetAutoSleep(false);
            // The first body has nothing to be tied to, so the place that comes with it is not
            // used.
            if (!parts.empty()) {
                auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(parts.back(), next));
                joint->SetAnchorPoint(at.x, at.y, at.z);
                scene.solver->AddJoint(joint);
            }
            parts.push_back(next);
        };
        const int last = nbAbove + nbHanging;
        // The centre of the weight is one radius below the end of the chain, so that the joint
        // sits on top of it.
        tie(scene.Ball(weight, left, GetPlace(-nbHanging) + down), {});
        // Places are counted from -nbHanging to nbAbove + nbHanging, with 0 and nbAbove at the
        // height of the axis. With 20 and 20 this makes 60 links, tied at the places -20 to 39;
        // the right weight hangs at place 40.
        for (int i = -nbHanging; i < last; ++i)
            tie(scene.Ball(ball, 0.05, 0.5 * (GetPlace(i) + GetPlace(i + 1))), GetPlace(i));
        tie(scene.Ball(weight, right, GetPlace(last) + down), GetPlace(last));
        return drum;
    }
    /// Of a joint.
    Vector GetPlace(int i) const {
        constexpr double link = 0.05;
        // Beyond the half circle the angle stays at its end and the place moves down instead. With
        // nbAbove = 20, place 10 is on top at (0, 0, around), while place -3 has angle 0 and lies
        // 3 * 0.05 = 0.15 m below (-around, 0, 0).
        const double angle = std::numbers::pi * std::clamp(i, 0, nbAbove) / nbAbove,
                     below = link * std::max({-i, i - nbAbove, 0});
        return {-around * std::cos(angle), 0, around * std::sin(angle) - below};
    }
    double MeasureDepth(const LoadedScene& scene) const {
        // Stays 0 as long as nothing touches the drum.
        double deepest = 0.0;
        for (const TYVDynRigidBody* part : parts) {
            const Vector at = scene.Position(part);
            // The links are balls, so their depth follows from the distance of their centre from
            // the axis, whatever their y. The weights are measured as if they were as small as the
            // links.
            deepest = std::max(deepest, radius + ball - std::hypot(at.x, at.z));
        }
        return deepest;
    }
};

/// It slides without friction, with 3 and 5 kg.
TEST(LoadedMechanisms, ALightChainStaysOnItsDrum) {
    constexpr double time = 0.5;
    for (const Case& c : {Case{false, 0.005, 5.0}, {true, 0.003, 5.0}, {true, 0.005, 5.0}, {true, 0.02, 5.0}}) {
        LoadedScene scene(c);
        // Without friction, the difference of the weights alone sets the chain in motion, so its
        // speed can be worked out below.
        scene.material->SetFriction(0.0);
        ChainOnDrum chain{.radius = 0.3, .ball = 0.02, .around = 0.325, .nbHanging = 20, .nbAbove = 20};
        // A fixed drum cannot turn along, so the chain has to slide over it.
        chain.Build(scene, 3.0, c.mass)->SetFixed(true);
        // Build leaves its bodies out of the list of the scene. Free enters them, so that the
        // energies before and after include the chain, and takes away their angular damping.
        for (TYVDynRigidBody* part : chain.parts)
            scene.Free(part);
        const double start = scene.MeasureEnergy();
        for (int i = 0; i < time / c.step; ++i) {
            scene.Run(c.step);
            // Deeper than the radius of a link would mean that its centre is inside the drum, from
            // where a contact may push it out on the wrong side.
            ASSERT_LT(chain.MeasureDepth(scene), chain.ball)
                << c.inJointCoordinates << ", " << c.step << " s, at " << i;
        }
        // The weights differ by 2 kg, and everything moves at one speed: 3 + 5 + 60 * 0.05 = 11
        // kg. After half a second that makes 2 * 9.81 / 11 * 0.5 = 0.89 m/s. The 2.0 below belongs
        // to a right weight of 5 kg and would have to change with it.
        const double speed = std::abs(scene.Velocity(chain.parts.back()).z),
                     moved = 3.0 + c.mass + 0.05 * (chain.parts.size() - 2);
        // A fifth is allowed, because the sliding chain itself shifts from one side to the other
        // and adds to the difference.
        EXPECT_NEAR(speed, 2.0 * g / moved * time, 0.2 * speed) << c.inJointCoordinates << ", " << c.step << " s";
        EXPECT_LT(scene.MeasureEnergy(), start);
    }
}

/// Half a turn with this friction holds up to e^(0.3 π) = 2.6 times the smaller load. Links are rods.
TEST(LoadedMechanisms, ALightRopeHoldsOnABollard) {
    constexpr double radius = 0.1, link = 0.05, half = 0.01, weight = 0.05;
    constexpr int nbAbove = 7, nbHanging = 16;
    // The middle of a rod touches the bollard, so its centre line is 0.11 m from the axis there
    // and its ends, half a link to either side, are hypot(0.11, 0.025) = 0.1128 m away. A rod then
    // covers 2 * asin(0.025 / 0.1128) = 0.447 radians, and seven of them 3.13, close to half a
    // turn.
    const double wide = std::hypot(radius + half, 0.5 * link), turn = 2.0 * std::asin(0.5 * link / wide);
    const auto getPlace = [&](int i) {
        // Places 0 to 7 lie around the bollard, symmetric about its top. Beyond them the rope
        // hangs straight down, by one link for each place.
        const int above = std::clamp(i, 0, nbAbove);
        const double angle = turn * (above - 0.5 * nbAbove);
        return Vector{wide * std::sin(angle), 0, wide * std::cos(angle) - link * std::abs(i - above)};
    };
    for (const double load : {15.0, 30.0}) {
        // A plain Scene, because friction is what holds here, and the bodies keep their usual
        // settings.
        Scene scene({.friction = 0.3, .step = 1.0 / 60});
        TYVDynRigidBody *bollard = scene.Cylinder(radius, 0.1, 1.0, {}), *last = nullptr;
        bollard->RotateAroundAxis(0, 0, 0, 0.5 * std::numbers::pi, 1, 0, 0);
        bollard->SetFixed(true);
        const auto tie = [&](TYVDynRigidBody* next, const Vector& at) {
            if (last) {
                TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
                joint->SetAnchorPoint(at.x, at.y, at.z);
                scene.solver->AddJoint(joint);
            }
            last = next;
        };
        const Vector down{0, 0, -weight};
        // The left weight is half of the right one. A ratio of 2 is below the 2.6 that friction
        // can hold, so nothing may slip.
        tie(scene.Ball(weight, 0.5 * load, getPlace(-nbHanging) + down), {});
        for (int i = -nbHanging; i < nbAbove + nbHanging; ++i) {
            const Vector at = getPlace(i), way = getPlace(i + 1) - at, middle = at + 0.5 * way;
            // Half the cylinder is 0.025 - 0.012 = 0.013 m, and with its round cap a rod reaches
            // 0.023 m from its middle. That is 2 mm short of the joint, so neighbours do not jam
            // where the rope bends.
            TYVDynRigidBody* rod = scene.Capsule(0.5 * link - 1.2 * half, half, 0.0075, middle);
            // A capsule lies along z when it is made. The turn from z towards x by atan2(x, z)
            // lays it along its link.
            rod->RotateAroundAxis(middle.x, middle.y, middle.z, std::atan2(way.x, way.z), 0, 1, 0);
            tie(rod, at);
        }
        const Vector end = getPlace(nbAbove + nbHanging);
        tie(scene.Ball(weight, load, end + down), end);
        // The rope may settle and draw taut first; what counts is whether the heavier weight
        // creeps in the second after that.
        scene.Run(0.5);
        const double start = scene.Position(last).z;
        scene.Run(1.0);
        EXPECT_NEAR(scene.Position(last).z, start, 0.02) << load << " kg";
    }
}

/// The hinge of the pulley holds it, so it does not fall along with the chain. It does not matter what the host adds
/// meanwhile.
TEST(LoadedMechanisms, AChainHoldsItsLoadsOnAPulley) {
    for (const bool inJointCoordinates : {false, true}) {
        // The second round adds an unconnected body before each step. It lies ten metres aside and
        // touches nothing, so the chain has to hold just as well while the model grows.
        for (const bool growsModel : {false, true}) {
            LoadedScene scene({inJointCoordinates, 0.01, 50.0});
            ChainOnDrum chain{.radius = 0.2, .ball = 0.01, .around = 0.2118, .nbHanging = 6, .nbAbove = 14};
            // Build makes the drum first and the hinge then holds it. Both weights, 100 kg
            // together, press on a drum that only this hinge carries.
            scene.Hinge(scene.post, chain.Build(scene, 50.0, 50.0), {}, {0, 1, 0});
            double deepest = 0.0;
            for (int i = 0; i < (growsModel ? 50 : 100); ++i) {
                if (growsModel) scene.Part(1.0, 1.0, {0, 10, 0});
                scene.Run(0.01);
                deepest = std::max(deepest, chain.MeasureDepth(scene));
            }
            // A tenth of the radius of a link, which is 1 mm.
            EXPECT_LT(deepest, 0.1 * chain.ball) << inJointCoordinates << growsModel;
        }
    }
}

/// Of 40 links around two pulleys of the same size, which nothing but a force keeps apart. The second one is braked.
TEST(LoadedMechanisms, AWeightlessBeltDrivesAPulley) {
    constexpr int nbLinks = 40;
    constexpr double step = 0.02, radius = 0.05, apart = 0.2, half = 0.005, spin = 8.0, start = 0.4;
    // A belt around two equal pulleys has two half circles and two straight parts: 2 * (0.173 +
    // 0.2) = 0.746 m, or 18.6 mm for each of 40 links.
    constexpr double around = std::numbers::pi * (radius + half), length = 2.0 * (around + apart) / nbLinks;
    const auto getPlace = [=](double way) {  // from the top of the first pulley to the second one, and back
        // The way back is the way there turned by half a turn about the point halfway between the
        // pulleys. So the second half reuses the formula of the first one, with `side` as the
        // sign.
        const bool isBelow = way >= around + apart;
        const double rest = isBelow ? way - around - apart : way, side = isBelow ? -1.0 : 1.0;
        // Zero along the straight part, then the angle around the second pulley. At way = 0.2 +
        // 0.173 / 2 it is a quarter turn, and the place is (0.255, 0), the far side of that
        // pulley.
        const double angle = std::max(rest - apart, 0.0) / (radius + half);
        const double x = std::min(rest, apart) + (radius + half) * std::sin(angle);
        return Vector{0.5 * apart + side * (x - 0.5 * apart), side * (radius + half) * std::cos(angle)};
    };
    // Weightless, so that nothing but the tension presses the belt to its pulleys.
    LoadedScene scene({false, step, 1.0}, {});
    // The carriage slides along x and carries the second pulley. The force on it stretches the
    // belt, as no joint sets the distance of the pulleys.
    TYVDynRigidBody *first = scene.Free(scene.Cylinder(radius, 0.02, 1.0, {})),
                    *second = scene.Free(scene.Cylinder(radius, 0.02, 1.0, {apart, 0, 0})),
                    *carriage = scene.Part(1.0, 0.01, {apart, 0, 0});
    auto* motor = scene.Hinge(scene.post, first, {}, {0, 0, 1});
    scene.Join(scene.Factory()->CreateSliderJoint(scene.post, carriage), {apart, 0, 0}, {1, 0, 0});
    // A motor with a target speed of zero and little torque is a brake: the belt has to bring up
    // 0.5 Nm by friction to turn this pulley.
    scene.Hinge(carriage, second, {apart, 0, 0}, {0, 0, 1})->SetMotor(0.0, /*torque*/ 0.5);
    TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(carriage));
    force->SetForce(200.0, 0, 0);
    scene.solver->AddForce(force);
    std::vector<TYVDynRigidBody*> links;
    for (int i = 0; i < nbLinks; ++i) {
        // The last link has to end where the first one begins, hence the remainder: after place 39
        // comes place 0.
        const Vector from = getPlace(length * i), along = getPlace(length * ((i + 1) % nbLinks)) - from,
                     middle = from + 0.5 * along;
        // With its caps a link is exactly as long as the distance of its joints, so neighbours
        // just meet.
        links.push_back(scene.Free(scene.Capsule(0.5 * length - half, half, 0.02, middle)));
        // The axis lies in the plane of the belt, square to the link, and a quarter turn about it
        // takes the z axis of the capsule into the direction of the link.
        links.back()->RotateAroundAxis(middle.x, middle.y, 0, Degrees(90), -along.y, along.x, 0);
    }
    // Each hinge joins a link to the one before it; for i = 0 that is link 39, which closes the
    // belt. This has to wait until all links are there.
    for (int i = 0; i < nbLinks; ++i)
        scene.Hinge(links[(i + nbLinks - 1) % nbLinks], links[i], getPlace(length * i), {0, 0, 1});
    while (scene.solver->GetTime() < start) {
        // The target grows evenly to 8 rad/s in 0.4 s, and is given for the end of the coming
        // step. A sudden start could make the belt slip, which is not what is measured.
        motor->SetMotor(spin / start * (scene.solver->GetTime() + step), /*torque*/ 50.0);
        scene.Run(step);
    }
    double turned = 0.0;
    while (scene.solver->GetTime() < start + 0.5) {
        scene.Run(step);
        Vector w;
        second->GetAngularVelocity(w.x, w.y, w.z);
        // The angle is summed up from the speed after each step, which is all right as the speed
        // is nearly constant by now.
        turned += step * w.z;
    }
    // Pulleys of the same size turn alike if nothing slips: 8 * 0.5 = 4 radians. The band of 0.16
    // leaves four hundredths of that for slip.
    EXPECT_NEAR(turned, 0.5 * spin, 0.02 * spin);
}

/// Hosts do not lay a rope exactly onto its pulley.
TEST(LoadedMechanisms, WeightsSetOutWhoseRopeLiesInItsPulleyAtFirst) {
    constexpr double light = 20.0, heavy = 22.0, deep = 0.002, time = 1.0;
    for (const double step : {0.002, 0.01, 1.0 / 60.0}) {
        LoadedScene scene({false, step, heavy});
        // The joints lie 2 mm closer to the axis than in the other tests. The centres of the links
        // are then at 0.2098 * cos(π / 28) = 0.2085, so these start 1.5 mm deep in the pulley.
        ChainOnDrum chain{.radius = 0.2, .ball = 0.01, .around = 0.2118 - deep, .nbHanging = 10, .nbAbove = 14};
        TYVDynRigidBody* pulley = chain.Build(scene, light, heavy);
        scene.Hinge(scene.post, pulley, {}, {0, 1, 0});
        // All that has to be set in motion, as a mass at the rope: 42 kg of weights, 34 links of
        // 0.05 kg, and half the mass of the pulley, as a solid cylinder has the moment m r² / 2.
        // With a pulley of 5 kg this makes 46.2 kg.
        const double start = scene.Position(chain.parts.back()).z,
                     moved = light + heavy + 0.05 * (chain.parts.size() - 2) + 0.5 * scene.Mass(pulley);
        scene.Run(time);
        // The way at constant acceleration: 0.5 * 2 * 9.81 / 46.2 * 1² = 0.21 m. If the links
        // stuck in the pulley the weights would hardly move, and if they were thrown out these
        // would go too far.
        const double way = 0.5 * (heavy - light) * g / moved * time * time;
        EXPECT_NEAR(start - scene.Position(chain.parts.back()).z, way, 0.25 * way) << step << " s";
    }
}

/// Its links press on the pulley with ten thousand times their weight.
TEST(LoadedMechanisms, ALightChainHoldsVeryHeavyLoadsOnAPulley) {
    // The pulley and chain are those of the earlier test, but with 200 kg at each end, which the
    // links of 50 g in between have to pass on.
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.01, 0.02}) {
            LoadedScene scene({inJointCoordinates, step, 200.0});
            ChainOnDrum chain{.radius = 0.2, .ball = 0.01, .around = 0.2118, .nbHanging = 6, .nbAbove = 14};
            scene.Hinge(scene.post, chain.Build(scene, 200.0, 200.0), {}, {0, 1, 0});
            double deepest = 0.0;
            while (scene.solver->GetTime() < 1.0) {
                scene.Run(step);
                deepest = std::max(deepest, chain.MeasureDepth(scene));
            }
            // Ten times as much as with 50 kg at the ends, yet still less than what would bring
            // the centre of a link below the surface.
            EXPECT_LT(deepest, chain.ball) << inJointCoordinates << ", " << step << " s";
        }
    }
}

/// Turns an arm, and puts a box in its way: it hits that box.
void SwingAtABox(LoadedScene& scene) {
    // Five metres above the origin along y, so that the arm keeps clear of the mechanism that the
    // caller has built there. Needs a scene in which a step is long enough for the arm to sweep a
    // wide angle: at 0.01 s it turns by a radian.
    constexpr double speed = 100.0;
    TYVDynRigidBody* arm = scene.Free(scene.Box({0.5, 0.01, 0.05}, 5.0, {0.5, 5, 0}));
    TYVDynHingeJoint* hinge = scene.Hinge(scene.post, arm, {0, 5, 0}, {0, 0, 1});
    hinge->SetMotor(speed, 1e4);
    // A small box dangles from the tip of the arm, on a hinge along the arm, so the arm is a
    // mechanism with a part that whirls.
    scene.Hinge(arm, scene.Free(scene.Box({0.01, 0.01, 0.01}, 0.1, {1, 5, 0.2})), {1, 5, 0.1}, {1, 0, 0});
    scene.Run(1.0);
    double angle;
    hinge->ComputeAngle(angle);
    // The target is placed where the arm will be in the middle of the next step: half of 100 *
    // 0.01 = 1 radian ahead. The arm neither overlaps the box at the start nor ends its step at
    // it, so the blow has to be found on the way.
    angle += 0.5 * speed * scene.step;
    TYVDynRigidBody* box = scene.Box({0.02, 0.02, 0.02}, 0.2, {0.8 * std::cos(angle), 5 + 0.8 * std::sin(angle), 0});
    const Vector before = scene.Position(box);
    scene.Run(3.0 * scene.step);
    // Three steps last 0.03 s, so to get farther than half a metre the box needs some 17 m/s on
    // average. The arm passes there with 80 m/s; a box that it went through would not have moved.
    EXPECT_GT((scene.Position(box) - before).Norm(), 0.5);
}

/// A chain whose steps are taken in parts leaves others the work that a step may take.
TEST(LoadedMechanisms, AFastArmHitsABoxBesideALoadedPulley) {
    // This integrator chooses its own parts of a step by the error it estimates. The loaded chain,
    // which has nothing to do with the arm, makes it take many.
    LoadedScene scene({true, 0.01, 50.0, TYVDyn_DOPRI45});
    ChainOnDrum chain{.radius = 0.2, .ball = 0.01, .around = 0.2118, .nbHanging = 6, .nbAbove = 14};
    scene.Hinge(scene.post, chain.Build(scene, 50.0, 50.0), {}, {0, 1, 0});
    SwingAtABox(scene);
}

/// So does a mechanism that takes more than its own share of it.
TEST(LoadedMechanisms, AFastArmHitsABoxBesideAWhirlingPlate) {
    LoadedScene scene({true, 0.01, 1.0, TYVDyn_DOPRI45});
    // Three different moments, so that a spin about none of the main axes makes the plate tumble
    // instead of turning evenly.
    TYVDynRigidBody* plate = scene.Free(scene.Body(nullptr, 1.0, {1.0, 2.0, 2.5}, {}));
    TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(scene.post, plate));
    // Held at its centre, so the plate can whirl freely without pulling at the post.
    joint->SetAnchorPoint(0, 0, 0);
    scene.solver->AddJoint(joint);
    // Over 30000 rad/s in all, hundreds of radians within a step of 0.01 s: an integrator that
    // follows this needs a great many parts.
    plate->SetAngularVelocity(2e4, 2e4, 2e4);
    SwingAtABox(scene);
}

/// A heavy arm leans on a light finger, and a motor on it turns a wheel by more than half a turn in a step.
TEST(LoadedMechanisms, AWheelOnALeaningArmCountsItsTurns) {
    // At 600 rad/s the wheel turns by 0.6 radians in the short step and by 12, nearly two turns,
    // in the long one.
    constexpr double speed = 600.0, time = 0.2;
    for (const double step : {0.001, 0.02}) {
        LoadedScene scene({true, step, 20.0});
        // The upper side of this block is at -0.3, where the finger, a ball of 0.02 around -0.28,
        // just touches it.
        scene.Box({1, 1, 0.05}, 1.0, {0, 0, -0.35})->SetFixed(true);
        TYVDynRigidBody *arm = scene.Part(20.0, 1.0, {0.25, 0, 0}), *wheel = scene.Part(2.0, 0.01, {0.25, 0, 0.2}),
                        *finger = scene.Free(scene.Ball(0.02, 0.05, {0.5, 0, -0.28}));
        scene.Hinge(scene.post, arm, {}, {0, 1, 0});
        TYVDynHingeJoint *axle = scene.Hinge(arm, wheel, {0.25, 0, 0.2}, {0, 1, 0}),
                         *knuckle = scene.Hinge(arm, finger, {0.5, 0, 0}, {0, 1, 0});
        // The finger can turn by no more than 0.01 radians to either side, so it works as a stiff
        // leg under the arm.
        knuckle->SetLowerLimit(-0.01, 0.0);
        knuckle->SetUpperLimit(0.01, 0.0);
        // A controller of its own instead of the motor of the hinge, because the test reads the
        // torque that it has used.
        auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(axle, 0);
        motor->SetTargetAndMaxForce(speed, 1e4);
        scene.solver->AddDofController(motor);
        // Time enough for the strong motor to reach its first target.
        scene.Run(0.1);
        double before, after, rate, acceleration, load[6];
        axle->GetDofValues(0, before, rate, acceleration);
        // The target is now out of reach: 5 Nm on a moment of 0.01 give 500 rad/s², so in 0.2 s
        // the wheel gains 100 of the missing 600 rad/s. The motor therefore works at its limit for
        // the whole time.
        motor->SetTargetAndMaxForce(2.0 * speed, 5.0);
        scene.Run(time);
        axle->GetDofValues(0, after, rate, acceleration);
        // 600 * 0.2 + 0.5 * 500 * 0.2² = 120 + 10 = 130 radians. An angle that lost count of whole
        // turns would be off by multiples of 6.28, far more than the 2.4 allowed.
        EXPECT_NEAR(after - before, speed * time + 0.5 * 5.0 / 0.01 * time * time, 0.02 * speed * time) << step;
        axle->GetConstraintWrench(load);
        // Entry 3 is the torque about the axis. What the joint reports there has to be what the
        // motor has put in.
        EXPECT_NEAR(load[3], motor->GetForceUsed(), 1e-9) << step << " s: about the axis of the joint";
    }
}

/// Links of 50 g hold a load over the edge of a table. They would give way to it, and cut into the table.
TEST(LoadedMechanisms, ARopeHoldsItsLoadOverAnEdge) {
    constexpr double link = 0.05, ball = 0.01, edge = 0.5, top = 0.05;
    constexpr int nbAbove = 6, nbHanging = 8;
    for (const Case& c : {Case{false, 0.005, 5.0},
                          {false, 0.005, 50.0},
                          {false, 0.02, 50.0},
                          {false, 0.01, 50.0, TYVDyn_Symplectic_Euler, 1000.0},
                          {true, 0.001, 50.0},
                          {true, 0.005, 5.0},
                          {true, 0.01, 200.0},
                          {true, 0.02, 50.0}}) {
        LoadedScene scene(c);
        // The chain starts with the table itself, so the first joint ties the rope to it. The
        // table is not entered in `rope`, whose parts are checked for depth.
        TYVDynRigidBody* last = scene.Box({edge, edge, top}, 1.0, {});
        last->SetFixed(true);
        // The corner of the rope, half a millimetre clear of the table both beside and above it,
        // so that no link starts inside.
        const double x = edge + ball + 0.0005, z = top + ball + 0.0005;
        std::vector<TYVDynRigidBody*> rope;
        const auto tie = [&](TYVDynRigidBody* next, const Vector& at) {
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            joint->SetAnchorPoint(c.metre * at.x, c.metre * at.y, c.metre * at.z);
            scene.solver->AddJoint(joint);
            // The part becomes the new end of the chain, counts in the energy of the scene and is
            // kept for the checks, in one go.
            rope.push_back(last = scene.Free(next));
        };
        // From the far end towards the edge: the first joint is at x - 6 * 0.05, and the link
        // behind it ends where i = 5 begins. The second loop goes on at the corner and down.
        for (int i = nbAbove; i > 0; --i)
            tie(scene.Ball(ball, 0.05, {x - (i - 0.5) * link, 0, z}), {x - i * link, 0, z});
        for (int i = 0; i < nbHanging; ++i)
            tie(scene.Ball(ball, 0.05, {x, 0, z - (i + 0.5) * link}), {x, 0, z - i * link});
        const double end = z - nbHanging * link;
        // A ball of 0.04 whose centre is 0.05 below the last joint.
        tie(scene.Ball(0.04, c.mass, {x, 0, end - link}), {x, 0, end});
        double deepest = 0.0;
        for (int i = 0; i < 1.0 / c.step; ++i) {
            scene.Run(c.step);
            for (const TYVDynRigidBody* part : rope) {
                const Vector at = scene.Position(part);
                // How far the centre is behind the side and below the top of the table; the
                // smaller one is the shorter way out. A centre outside gives a negative number
                // there. With the radius added, a link whose centre is 3 mm inside counts as 13 mm
                // deep.
                deepest = std::max(deepest, std::min(edge - at.x, top - at.z) + ball);
            }
        }
        // Less than one radius means that no centre got into the table.
        EXPECT_LT(deepest, ball) << c.inJointCoordinates << ", " << c.step << " s, " << c.mass << " kg";
        // The last part of the rope is the load, which started at end - link. Two centimetres are
        // left for what the rope gives way in its joints and at the edge.
        EXPECT_GT(scene.Position(rope.back()).z, end - link - 0.02) << c.inJointCoordinates << ", " << c.step << " s";
    }
}

/// A weight on a light rope goes round a post without friction, through the air or over a smooth floor.
TEST(LoadedMechanisms, AWeightOnARopeGoesRoundForLong) {
    constexpr int nbLinks = 6;
    constexpr double length = 0.1, radius = 0.1;
    // Nests a Case, so the first three entries of the inner braces are coordinates, step and mass
    // of the weight.
    struct Round {
        Case scene;
        bool onFloor;
        double speed;  // radians a second
    };
    for (const Round& r : {Round{{false, 0.01, 50.0}, false, 10.0},
                           {{false, 0.001, 50.0}, true, 10.0},
                           {{true, 0.01, 50.0}, false, 10.0},
                           {{true, 0.001, 50.0}, true, 10.0},
                           {{true, 0.005, 50.0}, true, 2.0},
                           {{true, 0.01, 50.0}, true, 3.0},
                           {{true, 0.02, 50.0}, true, 3.0}}) {
        // In the air there is no gravity, so that the rope stays in its plane. On the floor
        // gravity presses the weight down, but does no work on a level path.
        LoadedScene scene(r.scene, r.onFloor ? Vector{0, 0, -g} : Vector());
        scene.material->SetFriction(0.0);
        TYVDynRigidBody* last = scene.post;
        // One round more than there are links: the last one makes the weight, whose centre is a
        // radius beyond the joint, at 0.6 + 0.1 = 0.7 m.
        for (int i = 0; i <= nbLinks; ++i) {
            const bool isWeight = i == nbLinks;
            const Vector at = {i * length + (isWeight ? radius : 0.5 * length), 0, 0};
            TYVDynRigidBody* next =
                isWeight ? scene.Free(scene.Ball(radius, r.scene.mass, at)) : scene.Part(0.05, 4e-5, at);
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            joint->SetAnchorPoint(i * length, 0, 0);
            scene.solver->AddJoint(joint);
            // Links and weight start as one rigid body that turns about the post: a part at
            // distance x moves with speed * x and spins at the same rate. So no joint has to
            // correct a velocity in the first step.
            scene.SetVelocity(next, {0, r.speed * at.x, 0}, {0, 0, r.speed});
            last = next;
        }
        // The weight just touches it, and the links have no shape, so they hover above it without
        // contact.
        if (r.onFloor) scene.Floor()->SetPosition(0, 0, -radius);
        const double start = scene.MeasureEnergy();
        scene.Run(2.0);
        // For 10 rad/s the weight has 0.5 * 50 * 7² = 1225 J, so some 6 J may come or go in two
        // seconds. Losses count as well as gains.
        EXPECT_NEAR(scene.MeasureEnergy(), start, 0.005 * start)
            << r.scene.inJointCoordinates << ", " << r.scene.step << " s, " << r.onFloor;
    }
}

/// Some hosts miss a frame now and then, others take steps of many lengths.
TEST(LoadedMechanisms, AWeightOnARopeGoesRoundWhateverTheSteps) {
    constexpr int nbLinks = 6;
    constexpr double length = 0.1, radius = 0.1, speed = 3.0, step = 0.016;
    // The first row is nine even steps and one of double length, as when a frame is missed. The
    // others change from step to step.
    const std::vector<double> cases[] = {{step, step, step, step, step, step, step, step, step, 2.0 * step},
                                         {0.005, 0.02},
                                         {0.02, 0.001},
                                         {0.003, 0.01, 0.02}};
    for (const std::vector<double>& steps : cases) {
        LoadedScene scene({false, steps[0], 50.0}, {});
        TYVDynRigidBody* last = scene.post;
        for (int i = 0; i <= nbLinks; ++i) {
            const bool isWeight = i == nbLinks;
            const Vector at = {i * length + (isWeight ? radius : 0.5 * length), 0, 0};
            TYVDynRigidBody* next = isWeight ? scene.Free(scene.Ball(radius, 50.0, at)) : scene.Part(0.05, 4e-5, at);
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            joint->SetAnchorPoint(i * length, 0, 0);
            scene.solver->AddJoint(joint);
            scene.SetVelocity(next, {0, speed * at.x, 0}, {0, 0, speed});
            last = next;
        }
        const double start = scene.MeasureEnergy();
        // Goes round the list until four seconds are over. Simulate is called directly, as the
        // length has to be set before each step.
        for (std::size_t i = 0; scene.solver->GetTime() < 4.0; ++i) {
            scene.solver->SetTimeStep(steps[i % steps.size()]);
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        }
        EXPECT_NEAR(scene.MeasureEnergy(), start, 0.02 * start) << steps[0] << ", " << steps[1];
    }
}

/// Some of its light links spin about it. That concerns nobody else, however fast the tension makes them swing.
TEST(LoadedMechanisms, LinksThatSpinTakeNothingFromARopeThatGoesRound) {
    // Links of 20 g carry the weight round. For the first case the tension is about 50 * 14² *
    // 0.78 = 7600 N, so a link that is turned even slightly out of line is pulled back very fast.
    constexpr double length = 0.1, radius = 0.08, spin = 8.0;
    constexpr struct {
        int nbLinks;
        double mass, speed;
    } cases[] = {{7, 50.0, 14.0}, {9, 40.0, 9.0}};
    for (const auto& c : cases) {
        LoadedScene scene({false, 0.02, c.mass}, {});
        TYVDynRigidBody* last = scene.post;
        for (int i = 0; i <= c.nbLinks; ++i) {
            const bool isWeight = i == c.nbLinks;
            const Vector at = {i * length + (isWeight ? radius : 0.5 * length), 0, 0};
            TYVDynRigidBody* next = isWeight ? scene.Free(scene.Ball(radius, c.mass, at)) : scene.Part(0.02, 2e-5, at);
            auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            joint->SetAnchorPoint(i * length, 0, 0);
            scene.solver->AddJoint(joint);
            // Each second link also spins about the rope, the others do not. Its spin must not
            // leak into the others or be paid for by the weight that goes round.
            scene.SetVelocity(next, {0, c.speed * at.x, 0}, {i % 2 && !isWeight ? spin : 0.0, 0, c.speed});
            last = next;
        }
        const double start = scene.MeasureEnergy();
        scene.Run(2.0);
        // Wide, compared with the tests in which nothing spins, as the step of 0.02 s turns the
        // whole rope by 0.28 radians in the first case.
        EXPECT_NEAR(scene.MeasureEnergy(), start, 0.15 * start) << c.nbLinks << " links";
    }
}

/// Their rope is light, and nothing but its tension turns what they spin about.
TEST(LoadedMechanisms, WeightsThatWhirlAndSpinAboutTheirRopeGainNoEnergy) {
    constexpr double length = 0.1, radius = 0.08, whirl = 12.0, spin = 10.0;
    constexpr int nbLinks = 8;
    for (const double step : {0.01, 0.02}) {
        LoadedScene scene({false, step, 2.0}, {});
        // Nothing is tied to the post here: the first weight starts the chain, and it all floats
        // about the origin.
        TYVDynRigidBody* last = nullptr;
        for (int i = 0; i <= nbLinks + 1; ++i) {
            const bool isWeight = i == 0 || i > nbLinks;
            // Where body i is tied to the one before it. With eight links the joints run from -0.4
            // to 0.4, symmetric about the origin, so the centre of mass stays at rest.
            const double joint = (i - 1 - 0.5 * nbLinks) * length;
            // The first weight has no joint on its left, so it is placed from the next one: -0.5 +
            // 0.1 - 0.08 = -0.48, which puts its surface at that joint at -0.4. The last one
            // mirrors it at 0.48.
            const Vector at = {joint + (i == 0 ? length - radius : isWeight ? radius : 0.5 * length), 0, 0};
            TYVDynRigidBody* next = isWeight ? scene.Free(scene.Ball(radius, 2.0, at)) : scene.Part(0.05, 4e-5, at);
            if (last) {
                auto* tie = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
                tie->SetAnchorPoint(joint, 0, 0);
                scene.solver->AddJoint(tie);
            }
            // Both weights spin the same way about the rope. As the rope whirls, its pull has to
            // turn the axes of these spins along with it.
            scene.SetVelocity(next, {0, whirl * at.x, 0}, {isWeight ? spin : 0.0, 0, whirl});
            last = next;
        }
        const double start = scene.MeasureEnergy();
        scene.Run(2.0);
        EXPECT_NEAR(scene.MeasureEnergy(), start, 0.04 * start) << step;
    }
}

/// Two weights on a light rope whirl about each other in free flight, and a ball runs into the rope.
TEST(LoadedMechanisms, ABlowOnATautRopeKeepsTheMomentumOfAll) {
    constexpr double length = 0.1, radius = 0.08, spin = 6.0;
    constexpr int nbLinks = 8;
    // Both kinds of coordinates with three steps each. The first entry names its type, and the
    // others follow from it.
    for (const auto& [isInJointCoordinates, step] :
         {std::pair(false, 0.002), {false, 0.01}, {false, 0.02}, {true, 0.002}, {true, 0.01}, {true, 0.02}}) {
        // A blow next to the first weight, one near the middle, and one next to the last weight.
        for (const int struck : {1, 4, nbLinks}) {
            SCOPED_TRACE(testing::Message() << isInJointCoordinates << ", " << step << " s, link " << struck);
            LoadedScene scene({isInJointCoordinates, step, 6.0}, {});
            TYVDynRigidBody* last = nullptr;
            Vector target;
            for (int i = 0; i <= nbLinks + 1; ++i) {
                const bool isWeight = i == 0 || i > nbLinks;
                const double joint = (i - 1 - 0.5 * nbLinks) * length;
                const Vector at = {joint + (i == 0 ? length - radius : isWeight ? radius : 0.5 * length), 0, 0};
                TYVDynRigidBody* next = scene.Free(isWeight ? scene.Ball(radius, 20.0, at)
                                                            : scene.Capsule(0.3 * length, 0.1 * length, 0.2, at));
                // The capsule is made along z and laid along the rope here. Its ends reach 0.04 m
                // from the middle, so neighbours leave a gap of 2 cm.
                if (!isWeight) next->RotateAroundAxis(at.x, 0, 0, 0.5 * std::numbers::pi, 0, 1, 0);
                if (last) {
                    auto* tie = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
                    tie->SetAnchorPoint(joint, 0, 0);
                    scene.solver->AddJoint(tie);
                }
                scene.SetVelocity(next, {0, spin * at.x, 0}, {0, 0, spin});
                // Remembered for the ball, which has to meet this link.
                if (i == struck) target = at;
                last = next;
            }
            // The ball starts 0.07 above the centre line, which is 1 cm more than both radii
            // together.
            TYVDynRigidBody* ball = scene.Free(scene.Ball(0.05, 6.0, target + Vector{0, 0, 0.07}));
            // It moves sideways along with the link that it is to hit, so it does not miss it, and
            // comes down at 3 m/s: contact after about 3 ms, in the first or second step.
            scene.SetVelocity(ball, {0, spin * target.x, -3.0}, {});
            // Nothing outside acts on weights, rope and ball, so their common angular momentum has
            // to stay. The post is fixed and left out.
            const auto measure = [&] {
                Vector sum;
                for (const TYVDynRigidBody* body : scene.bodies)
                    sum = sum + (body == scene.post ? Vector() : scene.AngularMomentum(body));
                return sum;
            };
            const Vector before = measure();
            const double energy = scene.MeasureEnergy();
            scene.Run(0.3);
            // As a vector, so a change of direction counts too, not only one of size.
            EXPECT_LT((measure() - before).Norm(), 0.01 * before.Norm());
            // The blow may cost energy, so there is no lower bound.
            EXPECT_LT(scene.MeasureEnergy(), 1.01 * energy);
        }
    }
}

/// Arms on a post hit whatever lies about, and nothing else turns them about its axis.
TEST(LoadedMechanisms, ArmsThatHitSomethingKeepTheirMomentumAboutThePost) {
    constexpr double length = 0.3;
    constexpr int nbBalls = 6, nbSeeds = 12;
    for (int run = 0; run < 2 * nbSeeds; ++run) {
        // The two halves of the runs share their seeds. The draws do not depend on the spin, so a
        // fast and a slow run with the same seed have the same masses and balls.
        const int seed = run % nbSeeds;
        const double spin = run < nbSeeds ? 40.0 : 4.0;  // the slow ones fold up more often, and hit each other
        SCOPED_TRACE(testing::Message() << seed << ", " << spin << " rad/s");
        // Seeded by the number of the run, so that a failure can be repeated. What the scene looks
        // like depends on the order of the draws: another one in between would change what
        // follows. The distribution may also give other numbers with another standard library.
        std::mt19937 random(seed);
        const auto choose = [&](double least, double most) {
            return std::uniform_real_distribution<>(least, most)(random);
        };
        // Blows without loss and a friction that differs from seed to seed: neither may change the
        // momentum about the axis.
        Scene scene({.gravity = {}, .friction = choose(0.0, 0.8), .restitution = 1.0, .step = 0.001});
        std::vector<TYVDynRigidBody*> bodies;
        // Takes away both kinds of damping, as either would slowly eat the momentum that is
        // compared. The fixed post does not pass through here and so stays out of the sums.
        const auto add = [&](TYVDynRigidBody* body) {
            body->SetLinearDamping(0.0);
            body->SetAngularDamping(0.0);
            bodies.push_back(body);
            return body;
        };
        TYVDynRigidBody* last = scene.Rod(1.0, {});
        last->SetFixed(true);
        const int nbArms = 2 + seed % 4;
        for (int i = 0; i < nbArms; ++i) {
            const double x = (i + 0.5) * length;
            // The half length of 0.14 leaves 2 cm between arms that are 0.3 m apart.
            TYVDynRigidBody* arm = add(scene.Box({0.14, 0.03, 0.03}, choose(0.3, 3.0), {x, 0, 0}));
            scene.SetVelocity(arm, {0, spin * x, 0}, {0, 0, spin});
            scene.Hinge(last, arm, {i * length, 0, 0}, {0, 0, 1});
            // Neighbours may fold up without touching, while arms that are farther apart in the
            // chain still hit each other.
            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, last, arm));
            last = arm;
        }
        for (int i = 0; i < nbBalls; ++i) {
            // The arms start along the x axis, at angle 0. Balls are laid between 0.5 and 6
            // radians, which leaves that direction free, and within reach of the arms.
            const double angle = choose(0.5, 6.0), distance = choose(0.3, 1.0) * nbArms * length;
            add(scene.Ball(0.05, choose(0.1, 2.0), {distance * std::cos(angle), distance * std::sin(angle), 0}));
        }
        const auto sum = [&](const auto& measure) {
            // Sums a number over the moving bodies, whether momentum or energy; the measure is
            // given as a function.
            return std::accumulate(bodies.begin(), bodies.end(), 0.0,
                                   [&](double all, const TYVDynRigidBody* body) { return all + measure(body); });
        };
        // About the z axis through the origin, where the first hinge is. A force at that hinge has
        // no lever about it, so blows among the bodies can only pass momentum on.
        const auto getMomentum = [&](const TYVDynRigidBody* body) { return scene.AngularMomentum(body).z; };
        const auto getEnergy = [&](const TYVDynRigidBody* body) { return scene.Energy(body); };
        const double momentum = sum(getMomentum), energy = sum(getEnergy);
        // The slow arms get more time: 2 s at 4 rad/s, against half a second at 40.
        scene.Run(spin > 10.0 ? 0.5 : 2.0);
        EXPECT_NEAR(sum(getMomentum), momentum, 0.02 * momentum);
        EXPECT_LT(sum(getEnergy), 1.02 * energy);
    }
}

/// However light or heavy it is: a pendulum of 6 kg would follow a crumb on its tray instead of its own weight, and a
/// box that goes straight on where the tray turns would be braked by it in each step.
TEST(LoadedMechanisms, APendulumSwingsOnWithABoxOnItsTray) {
    constexpr double length = 0.6, angle = 0.5, mass = 6.0;
    struct {
        double step;
        // The bob adds a fast vibration to the slow swing, which the integrator must not feed.
        bool hasBob;  // on a stiff spring below the tray
        double load;
    } const cases[] = {{0.001, false, 0.001}, {0.01, false, 0.001}, {0.02, false, 0.001}, {0.001, true, 0.001},
                       {0.01, true, 0.001},   {0.02, true, 0.001},  {0.01, false, 6.0},   {0.02, false, 6.0},
                       {0.005, true, 6.0},    {0.02, true, 6.0},    {0.01, true, 18.0}};
    for (const auto& [step, hasBob, load] : cases) {
        LoadedScene scene({true, step, load});
        // A point on the line of the pendulum, at some distance from its pivot in the origin, 0.5
        // radians away from straight down.
        const auto place = [&](double radius) {
            return Vector{radius * std::sin(angle), 0, -radius * std::cos(angle)};
        };
        // Turned by -angle about y, the z axis of a body points to the pivot. Tray and box are
        // therefore tilted alike.
        const auto put = [&](TYVDynRigidBody* body, const Vector& at) {
            body->RotateAroundAxis(at.x, at.y, at.z, -angle, 0, 1, 0);
            return scene.Free(body);
        };
        // The box is 0.05 closer to the pivot: 0.02 for the tray and 0.03 for the box, each by its
        // half thickness, so it lies on the tray from the start.
        const Vector of = place(length), above = place(length - 0.05);
        TYVDynRigidBody* tray = put(scene.Box({0.15, 0.15, 0.02}, mass, of), of);
        scene.Hinge(scene.post, tray, {}, {0, 1, 0});
        put(scene.Box({0.03, 0.03, 0.03}, load, above), above);
        if (hasBob) {
            const Vector below = place(length + 0.3);
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(tray, scene.Part(1.0, 0.01, below)));
            spring->SetPointA(of.x, of.y, of.z);
            spring->SetPointB(below.x, below.y, below.z);
            // With 1 kg below and 6 kg above, this spring vibrates at about 1080 rad/s, more than
            // three times in a step of 0.02 s.
            spring->SetStiffness(1e6);
            // Exactly the distance of its ends, so the spring carries nothing at first, and the
            // weight of the bob sets it vibrating.
            spring->SetRestLength(0.3);
            scene.solver->AddSpring(spring);
        }
        const double start = scene.MeasureEnergy(), slight = hasBob ? 0.005 : 0.001;
        scene.Run(4.0);
        // Compared with the energy of the swing itself: 6 * 9.81 * 0.6 * (1 - cos 0.5) = 4.3 J.
        // Without the bob a thousandth of it may get lost or be gained in four seconds, with it
        // five thousandths.
        EXPECT_NEAR(scene.MeasureEnergy(), start, slight * mass * g * length * (1.0 - std::cos(angle)))
            << step << " s, " << hasBob << ", " << load << " kg";
    }
}

/// Hinged at one end and hung on a stiff spring at the other. A heavy box that falls on it takes it far in a long step.
TEST(LoadedMechanisms, ALightArmOnAStiffSpringThrowsNoHeavyBox) {
    constexpr double length = 0.25, height = 0.2;
    for (const auto& [mass, load] : {std::pair(0.2, 5.0), {0.5, 10.0}}) {
        LoadedScene scene({true, 0.02, load});
        TYVDynRigidBody* arm = scene.Free(scene.Box({0.1, 0.03, 0.02}, mass, {0.5 * length, 0, 0}));
        scene.Hinge(scene.post, arm, {}, {0, 1, 0});
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(scene.post, arm));
        // On the post, so this end stays where it is, while the other one moves with the end of
        // the arm.
        spring->SetPointA(length + 0.1, 0, 0.9);
        spring->SetPointB(length, 0, 0);
        // The distance of both ends at the start: the spring is relaxed until weight or blow
        // stretches it.
        spring->SetRestLength(std::hypot(0.1, 0.9));
        spring->SetStiffness(1e6);
        scene.solver->AddSpring(spring);
        // Its underside is at 0.16 and the arm's upper side at 0.02, so the box falls 0.14 m and
        // arrives at 1.7 m/s, or 3 cm in a step, which is a long way for such a stiff spring.
        TYVDynRigidBody* box = scene.Free(scene.Box({0.04, 0.04, 0.04}, load, {0.7 * length, 0, height}));
        for (int i = 0; i < 50; ++i) {
            scene.Run(0.02);
            // Thrown back as high as it started, the box would have got energy from the spring
            // that it never gave.
            ASSERT_LT(scene.Position(box).z, height) << mass << " kg, " << i;
        }
    }
}

/// Its links touch, so that they can hardly turn against each other. It may carry a light box.
TEST(LoadedMechanisms, MotorsThrowNoArmAboutThatIsJammed) {
    const struct {
        double step;
        bool hasBox, inJointCoordinates;
    } cases[] = {{0.005, true, true},  {0.01, true, true},  {0.02, true, true},  {0.005, false, true},
                 {0.005, true, false}, {0.01, true, false}, {0.02, true, false}, {0.001, false, false}};
    for (const auto& [step, hasBox, inJointCoordinates] : cases) {
        LoadedScene scene({inJointCoordinates, step, 0.05});
        TYVDynRigidBody* last = scene.post;
        for (int i = 0; i < 3; ++i) {
            // The boxes are 0.6 long and their hinges 0.6 apart, halfway up their ends. Their end
            // faces touch, so a hinge can hardly turn before edges press on each other.
            const double joint = 0.6 * i;
            TYVDynRigidBody* link = scene.Free(scene.Box({0.3, 0.1, 0.02}, 5.0, {joint + 0.3, 0, 0}));
            auto* hinge = scene.Hinge(last, link, {joint, 0, 0}, {0, 1, 0});
            last = link;
            if (i > 0) {
                // The motors turn against each other, and with 1000 Nm they press hard on the
                // contacts. The `continue` leaves the spring below to the first hinge.
                hinge->SetMotor(i == 1 ? 0.3 : -0.2, 1000.0);
                continue;
            }
            // The first joint has no motor: a stiff spring between post and arm takes up what the
            // jammed links push.
            auto* spring = scene.Keep(scene.Factory()->CreateDofSpring(hinge, 0));
            spring->SetStiffness(3e5);
            scene.solver->AddSpring(spring);
        }
        // It weighs 50 g and lies exactly on the upper side of the first link: 0.02 + 0.03 = 0.05.
        if (hasBox) scene.Free(scene.Box({0.03, 0.03, 0.03}, 0.05, {0.3, 0, 0.05}));
        double fastest = 0.0;
        for (int i = 0; i < 1.0 / step; ++i) {
            scene.Run(step);
            // The last link is farthest from the post, so a jolt in any of the joints shows there.
            fastest = std::max(fastest, scene.Velocity(last).Norm());
        }
        EXPECT_LT(fastest, 0.5) << step << " s, " << hasBox << inJointCoordinates;
    }
}

/// What holds it turns with the arm, and so does no work.
TEST(LoadedMechanisms, ABobThatAStopOrAMotorHoldsOnItsArmSwingsOnAsHigh) {
    constexpr double length = 1.0, speed = 4.0;
    for (const bool isOnStop : {false, true}) {
        for (const Case& c : {Case{true, 0.0025, 5.0}, {true, 0.01, 5.0}, {true, 0.02, 5.0}}) {
            LoadedScene scene(c);
            TYVDynRigidBody *arm = scene.Part(0.2, 0.004, {0, 0, -0.25 * length}),
                            *bob = scene.Part(c.mass, 0.02, {0, 0, -length});
            scene.Hinge(scene.post, arm, {}, {0, 1, 0});
            // The axis points down along the arm, so a positive way leads outwards. The joint
            // itself would let the bob slide off.
            auto* slide = scene.Join(scene.Factory()->CreateCylindricalJoint(arm, bob), {}, {0, 0, -1});
            if (isOnStop) {
                // The stop holds the bob where it is, as long as something presses it outwards. At
                // 4 m/s it swings up by some 0.8 m, not up to its pivot, so weight and swing keep
                // pressing it there.
                slide->SetUpperLimit(0.0, 0.0);
            } else {
                // A motor that is to stand still, with far more force than the bob needs, which is
                // about 5 * 4² / 1 + 5 * 9.81 = 129 N at the lowest point.
                slide->SetTranslationMotor(0.0, 1e5);
            }
            // Arm and bob start as one body that turns about the origin: below it, at negative z,
            // a turn about +y moves things towards -x, which the sign of z gives.
            for (TYVDynRigidBody* body : {arm, bob})
                scene.SetVelocity(body, {speed * scene.Position(body).z, 0, 0}, {0, speed, 0});
            // The energy of the swing, 0.5 * 5 * 4² = 40 J, as the measure. The total may be any
            // number, depending on where heights are counted from.
            const double start = scene.MeasureEnergy(), ofSwing = 0.5 * c.mass * std::pow(speed * length, 2);
            scene.Run(5.0);
            EXPECT_NEAR(scene.MeasureEnergy(), start, 0.02 * ofSwing) << isOnStop << ", " << c.step << " s";
        }
    }
}

/// An eccentric disc on a motor lifts and lowers a follower in its guide, a thousand times as heavy.
TEST(LoadedMechanisms, ALightCamCarriesAHeavyFollower) {
    constexpr double radius = 0.1, eccentricity = 0.03, speed = 3.0, thickness = 0.02;
    for (const Case& c : {Case{false, 0.001, 1000.0},
                          {false, 0.005, 1000.0},
                          {false, 0.02, 1000.0},
                          {true, 0.001, 1000.0},
                          {true, 0.02, 1000.0, TYVDyn_RK4},
                          {true, 0.005, 1000.0, TYVDyn_Symplectic_Euler, 1000.0, 10.0}}) {
        LoadedScene scene(c);
        // The centre of the ball starts beside the hinge, at the same height. The follower lies on
        // it, its centre higher by radius and half its thickness.
        TYVDynRigidBody *cam = scene.Free(scene.Ball(radius, 1.0, {eccentricity, 0, 0})),
                        *follower = scene.Free(scene.Box({0.15, 0.15, thickness}, c.mass, {0, 0, radius + thickness}));
        // A torque holds a length twice, in the force and in its lever, so it grows by the square
        // of the unit.
        scene.Hinge(scene.post, cam, {}, {0, 1, 0})->SetMotor(speed, 1e5 * c.metre * c.metre);
        // The slider keeps the follower level, so its flat underside meets the ball at its highest
        // point, whatever the angle of the cam.
        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, follower), {}, {0, 0, 1});
        double farthest = 0.0, lowest = HUGE_VAL, highest = 0.0;
        // Three seconds at 3 rad/s are 9 radians, more than a full turn, so both the highest and
        // the lowest place are passed.
        while (scene.solver->GetTime() < 3.0) {
            scene.Run(c.step);
            // Zero when the follower just touches the top of the ball, negative when it cuts in,
            // positive when it has lifted off.
            const double gap = scene.Position(follower).z - scene.Position(cam).z - radius - thickness;
            farthest = std::max(farthest, std::abs(gap));
            lowest = std::min(lowest, scene.Position(follower).z);
            highest = std::max(highest, scene.Position(follower).z);
        }
        // The stroke is twice the eccentricity, 6 cm, and may be wrong by 1 mm. A cam that is held
        // back or pushed through by the load would miss it.
        EXPECT_NEAR(highest - lowest, 2 * eccentricity, 0.01 * radius) << c.inJointCoordinates << ", " << c.step;
        EXPECT_LT(farthest, 0.01 * radius) << c.inJointCoordinates << ", " << c.step << " s";
    }
}

/// The cam turns by more than half a radian in a step, and falls away half as fast as the tappet could.
TEST(LoadedMechanisms, ATappetFollowsAFastCam) {
    constexpr double radius = 0.05, half = 0.02, turn = 0.6;
    for (const Case& c : {Case{false, 0.01, 1.0}, {false, 0.02, 1.0}, {true, 0.01, 1.0}, {true, 0.02, 1.0}}) {
        LoadedScene scene(c);
        // The centre of the cam falls at most with eccentricity * speed², which is set to half of
        // gravity here, so the tappet can follow. At 0.01 s the speed is 60 rad/s and the
        // eccentricity 4.9 / 3600 = 1.4 mm.
        const double speed = turn / c.step, eccentricity = 0.5 * 9.81 / (speed * speed);
        TYVDynRigidBody *cam = scene.Free(scene.Ball(radius, 2.0, {eccentricity, 0, 0})),
                        *tappet = scene.Free(scene.Box({0.1, 0.1, half}, c.mass, {0, 0, radius + half}));
        scene.Hinge(scene.post, cam, {}, {0, 1, 0})->SetMotor(speed, 1e4);
        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, tappet), {}, {0, 0, 1});
        // Leaves the start out, where the motor has to bring the cam up to its speed.
        scene.Run(0.1);
        while (scene.solver->GetTime() < 1.0) {
            scene.Run(c.step);
            const double lifted = scene.Position(cam).z + radius + half;
            // Measured against the motion itself, as the stroke depends on the step: at 0.01 s the
            // band is 0.2 mm to either side.
            ASSERT_NEAR(scene.Position(tappet).z, lifted, 0.15 * eccentricity) << c.inJointCoordinates << c.step;
        }
    }
}

/// Under a ram's stiff spring, a pad of 10 g answers a push far less than it would alone.
TEST(LoadedMechanisms, AStiffSpringPressesALightPadToTheFloor) {
    constexpr double thickness = 0.02, force = 5000.0;
    for (const Case& c : {Case{false, 0.001, 0.01},
                          {false, 0.01, 0.01},
                          {false, 0.02, 0.01},
                          {false, 0.01, 0.01, TYVDyn_Symplectic_Euler, 1000.0},
                          {true, 0.01, 0.01}}) {
        LoadedScene scene(c);
        scene.Floor();
        TYVDynRigidBody *pad = scene.Free(scene.Box({0.04, 0.04, thickness}, c.mass, {0, 0, thickness})),
                        *ram = scene.Part(2.0, 0.01, {0, 0, 0.3});
        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, ram), {}, {0, 0, 1});
        // Two sliders in a row: the ram slides on the post, the pad on the ram. The spring between
        // them is the one way by which the push gets to the pad.
        auto* guide = scene.Join(scene.Factory()->CreateSliderJoint(ram, pad), {}, {0, 0, 1});
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(guide, 0));
        // Not scaled with the unit of the host: a stiffness in N/m is kg/s², which holds no
        // length. The same goes for the damping in kg/s.
        spring->SetStiffness(1e5);
        spring->SetDamping(150.0);
        scene.solver->AddSpring(spring);
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(ram));
        // The force holds a length, so it grows with the unit. With the weight of the ram, it
        // presses the spring together by about 5 cm.
        push->SetForce(0, 0, -force * c.metre);
        scene.solver->AddForce(push);
        scene.Run(1.0);
        // The centre of a pad that lies on the floor is half its thickness above it. Half a
        // millimetre is allowed both for sinking in and for lifting off.
        EXPECT_NEAR(scene.Position(pad).z, thickness, 5e-4) << c.inJointCoordinates << ", " << c.step << " s";
    }
}

/// A load in its guide lies on a wedge a thousand times lighter. A little less than what would raise it pushes this.
TEST(LoadedMechanisms, AWedgeHoldsUntilThePushRaisesItsLoad) {
    constexpr double length = 0.2, low = 0.02, half = 0.05, friction = 0.3;
    for (const double slope : {Degrees(5), Degrees(15)}) {
        for (const Case& c : {Case{false, 0.001, 1000.0},
                              {false, 0.01, 1000.0},
                              {false, 0.02, 1000.0},
                              {false, 0.01, 1000.0, TYVDyn_Symplectic_Euler, 1000.0},
                              {true, 0.005, 1000.0}}) {
            LoadedScene scene(c);
            scene.material->SetFriction(friction);
            scene.Floor();
            // The wedge is 0.02 high at +x and higher at -x: for 15 degrees 0.02 + 0.2 * 0.268 =
            // 0.074.
            const double high = low + length * std::tan(slope), x = length / 2;
            std::vector<double> corners;
            // Four corners for each side, in the order bottom left, bottom right, top right, top
            // left. So corners 0 to 3 lie at -half and 4 to 7 at +half, which the triangles below
            // rely on.
            for (const double y : {-half, half})
                corners.insert(corners.end(), {-x, y, 0, x, y, 0, x, y, low, -x, y, high});
            // The mesh goes straight to the library, so its corners have to be in the unit of the
            // host.
            for (double& coordinate : corners)
                coordinate *= c.metre;
            // Two triangles for each of the six faces, by the index of their corners. The order
            // within a triangle tells which side is outside, so it must be kept the same way
            // round.
            const int triangles[] = {0, 1, 2, 0, 2, 3, 4, 6, 5, 4, 7, 6, 0, 4, 5, 0, 5, 1,
                                     1, 5, 6, 1, 6, 2, 2, 6, 7, 2, 7, 3, 3, 7, 4, 3, 4, 0};
            TYVDynRigidBody* wedge = scene.Free(
                scene.Body(scene.Factory()->CreateMesh(8, 12, corners.data(), triangles), 1.0, {4e-3, 4e-3, 4e-3}, {}));
            // The middle of the slanting face, and the direction square to it. Half a box along
            // that direction is the centre of a load that lies flat on the slope.
            const Vector top{0, 0, 0.5 * (low + high)}, up{std::sin(slope), 0, std::cos(slope)};
            TYVDynRigidBody* load = scene.Free(scene.Box({half, half, half}, c.mass, top + half * up));
            // RotateAroundAxis is called directly, so it needs the scaled centre, while Box above
            // has taken metres.
            const Vector at = c.metre * (top + half * up);
            load->RotateAroundAxis(at.x, at.y, at.z, slope, 0, 1, 0);
            scene.Join(scene.Factory()->CreateSliderJoint(scene.post, load), {}, {0, 0, 1});
            // The load settles on the wedge before anything pushes, and the place of the wedge is
            // read after that.
            scene.Run(0.2);
            const Vector start = scene.Position(wedge);
            // What it takes to move the wedge: the push against a slope with friction, tan(slope +
            // atan(0.3)), and the friction of the floor under the load. For 5 degrees that is 9810
            // * (0.398 + 0.3) = 6850 N. The weight of the wedge is so small that it is left out.
            const double raising = c.mass * g * (std::tan(slope + std::atan(friction)) + friction);
            TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(wedge));
            push->SetForce(0.95 * raising * c.metre, 0, 0);
            scene.solver->AddForce(push);
            scene.Run(1.0);
            // At 95 percent of that, friction has to hold for a whole second, and 2 mm are allowed
            // for creeping.
            EXPECT_LT((scene.Position(wedge) - start).Norm(), 2e-3) << c.inJointCoordinates << ", " << c.step << " s";
            // The counter-check: five percent above the limit the wedge has to give way, or else
            // the first check would pass for a wedge that is stuck.
            push->SetForce(1.05 * raising * c.metre, 0, 0);
            scene.Run(0.1);
            EXPECT_GT(scene.Position(wedge).x - start.x, 1e-3) << c.inJointCoordinates << ", " << c.step << " s";
        }
    }
}

/// Wedge and load stand in guides, and something pushes from the first step on. Nothing has fallen until then.
TEST(LoadedMechanisms, AWedgeHoldsFromTheFirstStepOn) {
    constexpr double slope = 0.38, friction = 0.19, mass = 470.0;
    for (const double step : {0.005, 0.01, 0.0167, 0.02}) {
        LoadedScene scene({true, step, mass});
        scene.material->SetFriction(friction);
        const Vector up{-std::sin(slope), 0, std::cos(slope)};
        // The wedge is a tilted box. The load's centre is 0.1 along its normal, half of each
        // thickness, so the two touch without overlapping.
        TYVDynRigidBody *wedge = scene.Free(scene.Box({0.5, 0.1, 0.05}, 20.0, {})),
                        *load = scene.Free(scene.Box({0.1, 0.1, 0.05}, mass, 0.1 * up));
        // A turn by -slope lifts the +x end. The wedge therefore raises its load when it is pushed
        // towards -x.
        wedge->RotateAroundAxis(0, 0, 0, -slope, 0, 1, 0);
        const Vector at = scene.Position(load);
        load->RotateAroundAxis(at.x, at.y, at.z, -slope, 0, 1, 0);
        // A slider instead of a floor, so no friction acts below the wedge, and the formula for
        // the push lacks that term here.
        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, wedge), {}, {1, 0, 0});
        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, load), at, {0, 0, 1});
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(wedge));
        // About 0.95 * 470 * 9.81 * tan(0.38 + 0.188) = 2800 N, from the first step on. There is
        // no run before it in which the contacts could learn what they carry.
        push->SetForce(-0.95 * mass * g * std::tan(slope + std::atan(friction)), 0, 0);
        scene.solver->AddForce(push);
        scene.Run(0.3);
        // The load may neither be raised nor sink by more than 0.05 mm.
        EXPECT_NEAR(scene.Position(load).z, at.z, 5e-5) << step << " s";
    }
}

/// A fine thread turns a small torque on the spindle into a large force on the jaw, which answers pushes as if it
/// weighed tons. It has a lever all the same: the contact must not give way as one beside a hinge does.
TEST(LoadedMechanisms, AScrewPressDoesNotSinkIntoItsPlatter) {
    constexpr double pitch = 0.005, torque = 10.0, inertia = 0.02, jawMass = 5.0, platterMass = 10.0;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.01, 0.0167, 0.02}) {
            for (const double stiffness : {5e5, 1e6, 2e6}) {
                LoadedScene scene({inJointCoordinates, step, 1.0});
                scene.material->SetFriction(0.0);
                // A moment behind a thread acts along its axis like a mass: 0.02 * (2π / 0.005)²
                // is about 31600 kg. The number serves to choose the damping of the spring.
                const double heaviness = inertia * std::pow(2.0 * std::numbers::pi / pitch, 2);
                // The jaw's underside is at 0.025 and the platter's upper side at 0.02, so the jaw
                // has 5 mm to go before it presses.
                TYVDynRigidBody *jaw = scene.Free(scene.Cylinder(0.05, 0.02, jawMass, {0, 0, 0.045})),
                                *platter = scene.Free(scene.Box({0.1, 0.1, 0.02}, platterMass, {}));
                TYVDynSliderJoint* guide =
                    scene.Join(scene.Factory()->CreateSliderJoint(scene.post, platter), {}, {0, 0, 1});
                TYVDynScrewJoint* screw = scene.Keep(scene.Factory()->CreateScrewJoint(scene.post, jaw));
                screw->SetAxisPoint(0, 0, 0);
                screw->SetAxisDirection(0, 0, 1);
                screw->SetPitch(pitch);
                scene.solver->AddJoint(screw);
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(guide, 0));
                spring->SetStiffness(stiffness);
                // Critical damping would be 2 * sqrt(k m), so this is 0.8 of it: the heavy motion
                // dies out within the five seconds, without being slowed more than it needs.
                spring->SetDamping(1.6 * std::sqrt(stiffness * heaviness));
                scene.solver->AddSpring(spring);
                TYVDynForce* drive = scene.Keep(scene.Factory()->CreateForce(jaw));
                drive->SetTorque(0, 0, -torque);
                scene.solver->AddForce(drive);
                scene.Run(5.0);
                // One turn of the torque does the work 2π * 10 J on a way of 5 mm, which makes
                // 12566 N. The weights of jaw and platter, 147 N, rest on the spring as well.
                const double force = 2.0 * std::numbers::pi * torque / pitch + (jawMass + platterMass) * g;
                // The spring alone carries the platter, so its deflection tells the force: for 5e5
                // N/m about 25 mm.
                EXPECT_NEAR(-stiffness * scene.Position(platter).z, force, 0.01 * force) << step << " s";
                // Both half thicknesses add up to 0.04. The distance is taken between the bodies,
                // as the platter itself moves with the spring.
                EXPECT_NEAR(scene.Position(jaw).z - scene.Position(platter).z, 0.04, 2e-4) << step << " s";
            }
        }
    }
}

/// Two links push a ram down as they stretch, and it presses a pad to the floor by a stiff spring. Five degrees beyond
/// their dead centre they meet a stop, where the spring holds them once the hand has gone.
TEST(LoadedMechanisms, AToggleClampStaysShutBeyondItsDeadCentre) {
    constexpr double length = 0.2, stiffness = 1e5, thickness = 0.02;
    const double open = Degrees(30), touching = Degrees(15), beyond = Degrees(5);
    for (const Case& c : {Case{false, 0.005, 1.0}, {true, 0.005, 1.0}, {true, 0.01, 1.0}, {true, 0.02, 1.0}}) {
        LoadedScene scene(c);
        scene.Floor();
        // Heights of the ram, from a knee angle on both sides: at 30 degrees it starts at 0.5 -
        // 0.4 * cos(30°) = 0.154, and at 15 degrees it is at 0.114, where the pad is to touch the
        // floor.
        const double top = 0.5, bottom = top - 2 * length * std::cos(open),
                     shut = top - 2 * length * std::cos(touching);  // as far as the spring is at rest
        const Vector knee{length * std::sin(open), 0, top - length * std::cos(open)};
        // The pad hangs below the ram at such a distance that it reaches the floor exactly when
        // the ram reaches `shut`. From there on the spring is pressed together.
        TYVDynRigidBody *upper = scene.Part(1.0, 0.01, 0.5 * (Vector{0, 0, top} + knee)),
                        *lower = scene.Part(1.0, 0.01, 0.5 * (Vector{0, 0, bottom} + knee)),
                        *ram = scene.Part(1.0, 0.01, {0, 0, bottom}),
                        *pad = scene.Free(scene.Box({0.04, 0.04, thickness}, 0.5, {0, 0, thickness + bottom - shut}));
        auto* hinge = scene.Hinge(scene.post, upper, {0, 0, top}, {0, 1, 0});
        // Angles count from the start, where the links are 30 degrees open. At 30 the links are in
        // line, so the limit of 35 is 5 degrees beyond that.
        hinge->SetLowerLimit(-open - beyond, 0);
        hinge->SetUpperLimit(open + beyond, 0);
        scene.Hinge(upper, lower, knee, {0, 1, 0});
        scene.Hinge(lower, ram, {0, 0, bottom}, {0, 1, 0});
        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, ram), {}, {0, 0, 1});
        auto* guide = scene.Join(scene.Factory()->CreateSliderJoint(ram, pad), {}, {0, 0, 1});
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(guide, 0));
        spring->SetStiffness(stiffness);
        spring->SetDamping(300.0);
        scene.solver->AddSpring(spring);
        TYVDynForce* hand = scene.Keep(scene.Factory()->CreateForce(upper));
        // Pushes the upper link towards -x, from the side where the knee stands through the dead
        // centre to the other side.
        hand->SetForce(-800, 0, 0);
        scene.solver->AddForce(hand);
        scene.Run(0.5);
        // Nothing holds the clamp now but its spring. Beyond the dead centre, that drives the knee
        // farther on, against the stop, and so keeps it shut.
        hand->SetForce(0, 0, 0);
        scene.Run(0.5);
        // How far the spring is pressed with the links 5 degrees beyond their line: 0.4 * (cos 5°
        // - cos 15°) = 12.1 mm. It may be wrong by 0.6 mm.
        const double carried = 2 * length * (std::cos(beyond) - std::cos(touching)), sunk = 0.01 * 0.06;
        // The distance of pad and ram, less what it was at the start. Zero stands for the relaxed
        // spring.
        const double pressed = scene.Position(pad).z - scene.Position(ram).z - thickness + shut;
        EXPECT_NEAR(pressed, carried, sunk) << c.inJointCoordinates << ", " << c.step << " s";
        EXPECT_LT(scene.Velocity(ram).Norm(), 1e-3) << c.inJointCoordinates << ", " << c.step << " s";
    }
}

/// A hand throws its light links through the dead centre within a step, where they whip round.
TEST(LoadedMechanisms, AToggleClampGetsNoFartherThanItsStop) {
    // Much lighter links and harder pushes than in the test before, so that one step can carry the
    // knee through its line and beyond the stop.
    constexpr double top = 0.6, slight = 0.01;
    const double open = Degrees(42), beyond = Degrees(4);
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.005, 0.01, 0.02}) {
            for (const double mass : {0.1, 0.3, 1.0}) {
                for (const double push : {200.0, 1000.0}) {
                    for (const double length : {0.05, 0.15}) {
                        const Case c{inJointCoordinates, step, mass};
                        LoadedScene scene(c);
                        const Vector knee{length * std::sin(open), 0, top - length * std::cos(open)},
                            foot{0, 0, top - 2 * length * std::cos(open)};
                        scene.Floor();
                        TYVDynRigidBody *upper = scene.Rod({0, 0, top}, knee, mass),
                                        *lower = scene.Rod(knee, foot, mass),
                                        *ram = scene.Free(scene.Box({0.01, 0.01, 0.01}, mass, foot));
                        // Rods and ram overlap where they are hinged, and the upper rod can come
                        // upon the ram when the links fold. Contacts among the three would hold up
                        // the motion that the test wants to see.
                        for (const auto& [a, b] : {std::pair{upper, lower}, {lower, ram}, {upper, ram}})
                            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, a, b));
                        auto* hinge = scene.Hinge(scene.post, upper, {0, 0, top}, {0, 1, 0});
                        hinge->SetUpperLimit(open + beyond, 0);
                        scene.Hinge(upper, lower, knee, {0, 1, 0});
                        scene.Hinge(lower, ram, foot, {0, 1, 0});
                        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, ram), foot, {0, 0, 1});
                        TYVDynForce* hand = scene.Keep(scene.Factory()->CreateForce(upper));
                        hand->SetForce(-push, 0, 0);
                        scene.solver->AddForce(hand);
                        double farthest = 0.0;
                        while (scene.solver->GetTime() < 0.2) {
                            scene.Run(step);
                            double angle = 0.0;
                            hinge->ComputeAngle(angle);
                            // After each step, as the links may overshoot the stop and come back.
                            farthest = std::max(farthest, angle);
                        }
                        // Both ways: the hand has to get the clamp to its stop at 46 degrees, and
                        // the stop may give way by 0.01 radians at most.
                        EXPECT_NEAR(farthest, open + beyond, slight)
                            << inJointCoordinates << ", " << step << " s, " << mass << " kg, " << push << " N, "
                            << length << " m";
                    }
                }
            }
        }
    }
}

/// There it cannot move anything: the rods fall out of their line as if it were not there.
TEST(LoadedMechanisms, AMotorLetsACrankFallOutOfItsDeadCentre) {
    // Both rods start in one level line and fall as mirror images about the pin between them.
    // Their weights have a lever of 0.5, and each has the moment 0.1 + 0.25 about its outer end:
    // 9.81 * 2 * 0.5 / (2 * 0.35) = 14 rad/s². The piston does not move at first, so it does not
    // count.
    constexpr double mass = 1.0, moment = 0.1, acceleration = 9.81 * 2 * mass * 0.5 / (2 * (moment + 0.25 * mass));
    for (const double step : {0.001, 0.01}) {
        for (const double speed : {-1.0, 1.0}) {
            LoadedScene scene({true, step, mass});
            TYVDynRigidBody *crank = scene.Part(mass, moment, {0.5, 0, 0}),
                            *rod = scene.Part(mass, moment, {1.5, 0, 0}), *piston = scene.Part(mass, moment, {2, 0, 0});
            scene.Hinge(scene.post, crank, {}, {0, 1, 0});
            scene.Hinge(crank, rod, {1, 0, 0}, {0, 1, 0});
            scene.Hinge(rod, piston, {2, 0, 0}, {0, 1, 0});
            // In line with the rods, the motor pulls or pushes along them and has no lever to turn
            // them. Both signs of its speed are tried, and both must give the same fall.
            scene.Join(scene.Factory()->CreateSliderJoint(scene.post, piston), {2, 0, 0}, {1, 0, 0})
                ->SetMotor(speed, 1.0);
            scene.Run(0.02);
            // The centre of the crank is 0.5 from its pivot, so it falls 0.5 * 0.5 * 14 * 0.02² =
            // 1.4 mm. A crank that the motor held in line would stay at 0, outside the band of 1
            // mm.
            EXPECT_NEAR(scene.Position(crank).z, -0.25 * acceleration * 0.02 * 0.02, 0.001)
                << step << " s, " << speed << " m/s";
        }
    }
}

/// There its loops no longer tell which way the coupler turns, and some of these steps end just there.
TEST(LoadedMechanisms, AParallelogramGoesOnThroughItsDeadCentre) {
    constexpr double radius = 0.5, speed = 0.5, strongest = 1e9;
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const double mass : {1.0, 20.0}) {
            LoadedScene scene({true, step, mass});
            // The first crank points 0.5 radians below the line through both pivots. The second
            // one is parallel, one metre beside it.
            const Vector crank{radius * std::cos(0.5), 0, -radius * std::sin(0.5)}, other{1, 0, 0};
            TYVDynRigidBody *first = scene.Part(1.0, 0.02, 0.5 * crank),
                            *second = scene.Part(1.0, 0.02, other + 0.5 * crank),
                            *coupler = scene.Part(mass, 0.1 * mass, crank + 0.5 * other);
            // About -y, so a positive speed lifts the crank. At 0.5 rad/s it reaches the line of
            // the pivots after exactly one second, which is a whole number of steps for all three
            // lengths.
            scene.Hinge(scene.post, first, {}, {0, -1, 0})->SetMotor(speed, strongest);
            scene.Hinge(scene.post, second, other, {0, -1, 0});
            scene.Hinge(first, coupler, crank, {0, -1, 0});
            scene.Hinge(second, coupler, other + crank, {0, -1, 0});
            double fastest = 0.0;
            while (scene.solver->GetTime() < 2.0) {
                scene.Run(step);
                fastest = std::max(fastest, scene.Velocity(coupler).Norm());
            }
            // After two seconds the crank has turned by a radian and stands as far above the line
            // as it was below. If the second crank had turned back in the dead centre, the coupler
            // would be tilted and its middle elsewhere.
            EXPECT_NEAR(scene.Position(coupler).z, radius * std::sin(0.5), 0.01) << step << " s, " << mass << " kg";
            // The coupler should go at 0.5 * 0.5 = 0.25 m/s. Twice that leaves room for a small
            // jolt in the dead centre, but not for a leap.
            EXPECT_LT(fastest, 2.0 * speed * radius) << step << " s, " << mass << " kg";
        }
    }
}

/// Two rods fold, and push a ram through the pivot of the first one, where they could turn on together as well.
TEST(LoadedMechanisms, AToggleGoesOnThroughItsPivot) {
    constexpr double length = 0.265, top = 1.0, push = 2.9e4;
    for (const double step : {0.002, 0.005, 0.01}) {
        LoadedScene scene({true, step, 1.0}, {});
        const double angle = -0.5;
        // The knee stands towards -x, and the foot is straight below the pivot. With equal rods,
        // the foot is 2 * length * cos(angle) below it at any angle.
        const Vector knee{length * std::sin(angle), 0, top - length * std::cos(angle)},
            foot{0, 0, top - 2 * length * std::cos(angle)};
        TYVDynRigidBody *upper = scene.Part(2.0, 0.01, 0.5 * (Vector{0, 0, top} + knee)),
                        *lower = scene.Part(2.0, 0.01, 0.5 * (foot + knee)), *ram = scene.Part(1.0, 0.01, foot);
        auto* hinge = scene.Hinge(scene.post, upper, {0, 0, top}, {0, 1, 0});
        // Limits count from the start. The upper one lets the rod get to -0.5 - 1.9 = -2.4
        // radians, well past -π/2, where the ram is at the pivot and the rods lie on each other.
        hinge->SetLowerLimit(-1.5, 0);
        hinge->SetUpperLimit(1.9, 0);
        scene.Hinge(upper, lower, knee, {0, 1, 0});
        scene.Hinge(lower, ram, foot, {0, 1, 0});
        scene.Join(scene.Factory()->CreateSliderJoint(scene.post, ram), foot, {0, 0, 1});
        TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(ram));
        // Pushes the ram up, through the pivot and beyond. There is no gravity, so this force
        // alone drives the rods.
        force->SetForce(0, 0, push);
        scene.solver->AddForce(force);
        scene.Run(0.5);
        // At the stop the ram is above the pivot: 1 - 0.53 * cos(-2.4) = 1.39. If the rods had
        // turned on together, the ram would still be near the pivot, at 1.
        EXPECT_NEAR(scene.Position(ram).z, top - 2 * length * std::cos(angle - 1.9), 1e-3) << step << " s";
        EXPECT_LT(scene.Velocity(ram).Norm(), 1e-3) << step << " s";
    }
}

/// A strong motor drives a piston against its stop, just before the crank's dead centre, where it pushes as hard as
/// ever.
TEST(LoadedMechanisms, ACrankRestsWhereItsPistonMeetsAStop) {
    constexpr double radius = 0.1, length = 0.4, strength = 1e4;
    const double start = Degrees(120);
    // Where the piston is for an angle of the crank: the reach of the crank along x, and that of
    // the rod, which is the other side of a right triangle with the height of the pin. For 120
    // degrees it is -0.05 + 0.3905 = 0.3405.
    const auto reach = [&](double angle) {
        return radius * std::cos(angle) + std::sqrt(length * length - std::pow(radius * std::sin(angle), 2));
    };
    for (const double step : {0.002, 0.005, 0.01, 0.02}) {
        for (const double before : {6.0, 12.0, 40.0}) {
            LoadedScene scene({true, step, 1.0});
            const Vector pin{radius * std::cos(start), 0, radius * std::sin(start)}, foot{reach(start), 0, 0};
            TYVDynRigidBody *crank = scene.Part(1.0, 0.002, 0.5 * pin),
                            *rod = scene.Part(1.0, 0.01, 0.5 * (pin + foot)), *piston = scene.Part(1.0, 0.01, foot);
            // The crank turns from 120 degrees towards 180 and draws the piston in. The nearer it
            // gets to the dead centre, the greater the force that its torque puts on the piston.
            scene.Hinge(scene.post, crank, {}, {0, -1, 0})->SetMotor(2.0, strength);
            scene.Hinge(crank, rod, pin, {0, -1, 0});
            scene.Hinge(rod, piston, foot, {0, -1, 0});
            auto* guide = scene.Join(scene.Factory()->CreateSliderJoint(scene.post, piston), foot, {1, 0, 0});
            auto* stop = scene.Keep(scene.Factory()->CreateDofLimitController());
            stop->SetJoint(guide, 0);
            // Six degrees before the dead centre the piston is at 0.3004, where it can come no
            // nearer than 0.3. So 0.4 mm at the piston are six degrees at the crank, and a stop
            // that gives way a little lets the crank through.
            const double end = reach(Degrees(180.0 - before));
            // The way of the slider counts from the start of the piston, so the limit is negative
            // here.
            stop->SetLimit(end - foot.x, 0, true);
            scene.solver->AddDofController(stop);
            scene.Run(1.0);
            // A micrometre, because of that great leverage between piston and crank.
            EXPECT_NEAR(scene.Position(piston).x, end, 1e-6) << step << " s, " << before << " degrees";
            EXPECT_LT(scene.Velocity(crank).Norm(), 1e-3) << step << " s, " << before << " degrees";
        }
    }
}

/// A load presses an arm to the stop of its first joint, whose second one has a motor that it overcomes.
TEST(LoadedMechanisms, AnArmRestsWhereALoadPressesIt) {
    constexpr double length = 0.4;
    for (const double step : {0.002, 0.005, 0.01, 0.02}) {
        for (const double load : {200.0, 400.0, 1000.0, 5000.0}) {
            LoadedScene scene({true, step, 1.0});
            const Vector elbow{length, 0, 0}, hand{2 * length, 0, 0};
            TYVDynRigidBody *upper = scene.Part(1.0, 0.015, 0.5 * elbow),
                            *lower = scene.Part(0.5, 0.007, 0.5 * (elbow + hand));
            auto* shoulder = scene.Hinge(scene.post, upper, {}, {0, 1, 0});
            // The load presses the upper arm down, and one of these limits has to bear it.
            shoulder->SetLowerLimit(-0.3, 0);
            shoulder->SetUpperLimit(0.5, 0);
            // A brake that holds with 30 Nm. Even the smallest load has 200 * 0.4 = 80 Nm about
            // the elbow, so the lower arm gives way until the load pulls nearly along it.
            scene.Hinge(upper, lower, elbow, {0, 1, 0})->SetMotor(0.0, 30.0);
            TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(lower));
            force->SetApplicationPoint(hand.x, hand.y, hand.z);
            // Slightly outwards as well as down, so the arm comes to rest at a slant and not in
            // line with gravity.
            force->SetForce(0.3 * load, 0, -load);
            scene.solver->AddForce(force);
            scene.Run(2.0);
            // Both parts have to be at rest after two seconds. A stop and a motor at its limit
            // that push each other in turn would keep them trembling.
            EXPECT_LT(scene.Velocity(upper).Norm() + scene.Velocity(lower).Norm(), 1e-3)
                << step << " s, " << load << " N";
        }
    }
}

/// Its motor is too weak to hold an arm, which gains no more than the load can give, and comes to hang where that
/// pulls.
TEST(LoadedMechanisms, AnArmGoesWithALoadThatOvercomesItsMotor) {
    constexpr double length = 0.5;
    for (const bool isInJointCoordinates : {false, true}) {
        for (const double step : {0.005, 0.01, 0.02}) {
            for (const double load : {1e3, 1e4}) {
                SCOPED_TRACE(testing::Message() << isInJointCoordinates << ", " << step << " s, " << load << " N");
                Scene scene({.gravity = {}, .step = step});
                if (isInJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody *post = scene.Rod(1.0, {}), *arm = scene.Rod(1.0, {length, 0, 0});
                post->SetFixed(true);
                arm->SetAutoSleep(false);
                // A brake of one tenth of the torque that the load has at the start, so the arm
                // goes along but loses energy to the motor on its way.
                scene.Hinge(post, arm, {}, {0, 1, 0})->SetMotor(0.0, 0.1 * load * length);
                TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(arm));
                force->SetForce(0, 0, -load);
                scene.solver->AddForce(force);
                double most = 0.0;
                while (scene.solver->GetTime() < 1.0) {
                    scene.Run(step);
                    most = std::max(most, scene.Energy(arm));
                }
                // Down to where it hangs, the load can do the work load * length, such as 500 J
                // for 1000 N. Ten percent more are allowed, without taking off what the brake
                // takes.
                EXPECT_LT(most, 1.1 * load * length);
                // Close to straight down after a second. An arm that swung on or whirled about
                // would hardly be found there.
                EXPECT_LT(scene.Position(arm).z, -0.95 * length);
            }
        }
    }
}

/// The load swings two arms round several times in a step, like a flail. They gain no more than it can give, and the
/// joints tell what has moved them.
TEST(LoadedMechanisms, AFlailGainsNoMoreThanItsLoadGives) {
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const double load : {1e3, 1e4, 1e5}) {
            for (const double angle : {0.5, 1.5, 2.5}) {
                SCOPED_TRACE(testing::Message() << step << " s, " << load << " N, at " << angle);
                Scene scene({.gravity = {}, .step = step});
                // Both arms lie in one line, which points down at this angle. The shoulder is at
                // the origin, the elbow at one metre and the tip at two.
                const Vector arm{std::cos(angle), 0, -std::sin(angle)};
                TYVDynRigidBody *post = scene.Rod(1.0, {}), *inner = scene.Rod(1.0, 0.5 * arm),
                                *outer = scene.Rod(1.0, 1.5 * arm);
                post->SetFixed(true);
                inner->RotateAroundAxis(0.5 * arm.x, 0, 0.5 * arm.z, angle, 0, 1, 0);
                outer->RotateAroundAxis(1.5 * arm.x, 0, 1.5 * arm.z, angle, 0, 1, 0);
                TYVDynJoint *shoulder = scene.Hinge(post, inner, {}, {0, 1, 0}),
                            *elbow = scene.Hinge(inner, outer, arm, {0, 1, 0});
                TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(outer));
                force->SetApplicationPoint(2 * arm.x, 0, 2 * arm.z);
                // Along x at the tip, so the load can draw the arms until they point in that
                // direction.
                force->SetForce(load, 0, 0);
                scene.solver->AddForce(force);
                // Asked for before the first step, as the forces are read after it.
                for (TYVDynJoint* joint : {shoulder, elbow})
                    joint->SetReactionForceComputed(true);
                // The tip can get from 2 cos(angle) to 2 along x and no farther, so this is the
                // most that the force can do. At 0.5 radians and 1000 N it is 1000 * 0.245 = 245
                // J.
                const double given = load * (2.0 - 2.0 * arm.x);
                for (int i = 0; i < 30; ++i) {
                    const Vector before = scene.Velocity(inner);
                    scene.Run(step);
                    ASSERT_LT(scene.Energy(inner) + scene.Energy(outer), 1.3 * given);
                    if (scene.solver->IsRRModeEnabled()) continue;  // there they tell the load at the end of the step
                    double onPost[6], fromPost[6], onInner[6], onOuter[6];
                    shoulder->GetReactionForces(onPost, fromPost);
                    elbow->GetReactionForces(onInner, onOuter);
                    // The inner arm weighs 1 kg and there is no gravity, so its change of velocity
                    // over the step is the force that it needs. It gets that from shoulder and
                    // elbow alone, as the load acts on the outer arm.
                    const Vector needed = 1.0 / step * (scene.Velocity(inner) - before),
                                 told{fromPost[0] + onInner[0], fromPost[1] + onInner[1], fromPost[2] + onInner[2]};
                    // Where little force is needed, the load is the measure instead, so that two
                    // large forces that nearly cancel are not held to a tiny number.
                    ASSERT_LT((told - needed).Norm(), 0.05 * std::max(needed.Norm(), load));
                }
            }
        }
    }
}

// The planks hang in the same arc as the rope of the first test, so the ball can press them down
// until both halves are straight. It must neither be thrown up by them nor fall through. Its
// weight goes from about one plank to a hundred times the whole bridge.
TEST(LoadedMechanisms, ABallStaysOnABridgeOfPlanks) {
    constexpr double thickness = 0.06, radius = 0.25;
    for (const Case& c : {Case{false, 0.002, 500.0},
                          {false, 0.01, 2000.0},
                          {false, 0.02, 50.0},
                          {true, 0.005, 500.0},
                          {true, 0.01, 2000.0},
                          {true, 0.01, 20000.0},
                          {true, 0.02, 500.0},
                          {false, 0.02, 100000.0},
                          {true, 0.02, 100000.0}}) {
        LoadedScene scene(c);
        scene.HangPlanks(Arc::nbLinks, Arc::At, 42.0, thickness);
        // The height of the middle hinge, which is that of the upper side of the planks. The ball
        // starts 1 cm above it.
        const double start = Arc::At(Arc::nbLinks / 2).z;
        TYVDynRigidBody* ball = scene.Free(scene.Ball(radius, c.mass, {Arc::span / 2, 0, start + radius + 0.01}));
        double highest = start, lowest = start;
        for (int i = 0; i < 3.0 / c.step; ++i) {
            scene.Run(c.step);
            const double underside = scene.Position(ball).z - radius;
            highest = std::max(highest, underside);
            lowest = std::min(lowest, underside);
        }
        // The ball has fallen by a centimetre or a little more, so it may not get up much above
        // the place where the planks were.
        EXPECT_LT(highest, start + 0.02) << c.inJointCoordinates << ", " << c.step << " s, " << c.mass << " kg";
        // A taut bridge is lowest at Arc::GetLowest, and half the thickness of a plank is left for
        // joints that open and for the ball sinking in.
        EXPECT_GT(lowest, Arc::GetLowest() - thickness / 2)
            << c.inJointCoordinates << ", " << c.step << " s, " << c.mass;
    }
}

/// What snaps taut under the ball may throw it back, but hardly higher than it has fallen.
TEST(LoadedMechanisms, ALightBridgeThrowsNoBallHigherThanItHasFallen) {
    constexpr double span = 6.0, radius = 0.3;
    const struct {
        int nbPlanks;
        double half;  // angle of the arc on which they hang
        double ball, drop, step;
    } cases[] = {{8, 0.06, 1000.0, 1.0, 0.005}, {12, 0.06, 1000.0, 1.0, 0.005}, {8, 0.15, 50.0, 0.3, 0.01},
                 {8, 0.06, 1000.0, 0.3, 0.01},  {8, 0.1, 1000.0, 1.0, 0.01},    {8, 0.06, 50.0, 0.3, 0.02}};
    for (const bool inJointCoordinates : {false, true}) {
        for (const auto& [nbPlanks, half, mass, drop, step] : cases) {
            LoadedScene scene({inJointCoordinates, step, mass});
            // The same arc as before with other measures, but centred on x = 0, as it leaves out
            // the shift by half the span.
            const auto at = [&, bend = span / 2 / std::sin(half)](int i) {
                const double angle = half * (2.0 * i / nbPlanks - 1.0);
                return Vector{bend * std::sin(angle), 0, bend * (std::cos(half) - std::cos(angle))};
            };
            scene.HangPlanks(nbPlanks, at, 5.0, 0.06);
            // The ball's underside starts `drop` above the middle hinge.
            const double start = at(nbPlanks / 2).z + radius + drop;
            TYVDynRigidBody* ball = scene.Free(scene.Ball(radius, mass, {0, 0, start}));
            // Nine tenths of the time that the fall takes, so the ball is still in the air and the
            // watch begins just before it lands. For a drop of 1 m that is 0.41 s.
            scene.Run(0.9 * std::sqrt(2.0 * drop / g));
            double highest = -HUGE_VAL;
            for (int i = 0; i < 1.5 / step; ++i) {
                scene.Run(step);
                const double speed = scene.Velocity(ball).z;
                // How high the ball would get from here: v² / (2 g) above its place if it rises.
                // The sign of the speed is kept, so that a falling ball counts less than its
                // height and not more. At 2 m/s upwards this adds 0.2 m.
                highest = std::max(highest, scene.Position(ball).z + 0.5 / g * speed * std::abs(speed));
            }
            // One tenth of the drop above the start: the bridge sinks and gives back, but has
            // hardly any energy of its own to add.
            EXPECT_LT(highest, start + 0.1 * drop) << inJointCoordinates << ", " << nbPlanks << " planks, " << step;
        }
    }
}

/// Planks that short rods tie together along two ropes, with a box on them.
struct RopeBridge : LoadedScene {
    // Half measures, but for the mass of a rod: the bridge is 1.2 wide, a plank 0.06 thick, and
    // the box a cube of 0.6.
    static constexpr double width = 0.6, thickness = 0.03, rodMass = 0.2, size = 0.3;

    // The box is made last and takes its mass from the Case, while the mass of the planks is given
    // apart. The places that At gives are used unscaled for anchors, so the Case has to have a
    // metre of 1.
    RopeBridge(const Case& c, int nbPlanks, double sag, double plankMass, double drop)
        : LoadedScene(c), nbPlanks(nbPlanks), sag(sag) {
        std::vector<TYVDynRigidBody*> planks;
        for (int i = 0; i < nbPlanks; ++i) {
            const Vector along = At(i + 1) - At(i), centre = 0.5 * (At(i) + At(i + 1)) - Vector{0, 0, thickness};
            // A plank covers 0.84 of its share of the way and so ends 0.08 short of the place on
            // either side, which is where the rods below begin and end.
            planks.push_back(Free(Box({0.42 * along.Norm(), width, thickness}, plankMass, centre)));
            planks[i]->RotateAroundAxis(centre.x, centre.y, centre.z, -std::atan2(along.z, along.x), 0, 1, 0);
            if (i > 0) Keep(solver->CreateCollisionRule(NoCollisionNoReaction, planks[i - 1], planks[i]));
        }
        // The two ropes run along both edges of the planks. They are built alike, one after the
        // other.
        for (const Vector& side : {Vector{0, -width, 0}, Vector{0, width, 0}}) {
            Pin(post, planks.front(), At(0) + side);
            for (int i = 1; i < nbPlanks; ++i) {
                // Fractions of a place: for planks half a metre apart, a rod reaches from 4 cm
                // before the gap's middle to 4 cm behind it and is 8 cm long.
                const Vector from = At(i - 0.08) + side, to = At(i + 0.08) + side;
                const double length = (to - from).Norm();
                // The moment of a thin rod. For 0.2 kg and 8 cm that is about 1e-4, so little that
                // the tension of a loaded rope makes it swing very fast.
                TYVDynRigidBody* rod = Part(rodMass, rodMass * length * length / 12.0, 0.5 * (from + to));
                Pin(planks[i - 1], rod, from);
                Pin(rod, planks[i], to);
            }
            Pin(planks.back(), post, At(nbPlanks) + side);
        }
        // Above the middle of the bridge, whose upper side is at z = 0 there, with a gap of `drop`
        // below it.
        box = Free(Box({size, size, size}, c.mass, {0, 0, drop + size}));
    }
    Vector At(double i) const {
        // A parabola with its lowest point at the origin. Places are half a metre apart along x,
        // and x here runs from -1 to 1: with ten planks, place 0 is at (-2.5, 0, sag) and place 5
        // at (0, 0, 0).
        const double x = 2.0 * i / nbPlanks - 1.0;
        return {0.25 * nbPlanks * x, 0, sag * x * x};
    }
    void Pin(TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& p) {
        TYVDynPointToPointJoint* joint = Keep(Factory()->CreatePointToPointJoint(a, b));
        joint->SetAnchorPoint(p.x, p.y, p.z);
        solver->AddJoint(joint);
    }

    int nbPlanks;
    double sag;
    TYVDynRigidBody* box;
};

/// Its short rods would swing to and fro many times in a step.
TEST(LoadedMechanisms, ARopeBridgeBearsItsLoadInJointCoordinates) {
    constexpr double load = 200.0, step = 0.005;
    RopeBridge scene({true, step, load}, 10, 0.15, 12.0, 0.06);
    const double energy = scene.MeasureEnergy();
    for (int i = 0; i < 1.0 / step; ++i) {
        // Asks the solver itself, so that a step that it gives up is reported at once and not as a
        // wrong place later.
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done) << i;
        // As much as it takes to lift the load by 1 cm, about 20 J.
        ASSERT_LT(scene.MeasureEnergy(), energy + 0.01 * load * g);
    }
    // The box has fallen 6 cm and should lie on the bridge, with its underside near the height of
    // its middle.
    EXPECT_NEAR(scene.Position(scene.box).z, scene.size, 0.03);
}

/// Chains that hang straight are taut: they bear a swinging platform there, and let it neither drop nor climb.
TEST(LoadedMechanisms, APlatformOnFourChainsKeepsItsEnergy) {
    constexpr double mass = 800.0, speed = 0.6;
    for (const auto& [nbLinks, step] : {std::pair{2, 0.005}, {3, 0.002}, {4, 0.005}}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        std::vector<TYVDynRigidBody*> bodies;
        // The parts have no shapes, so chains and platform do not touch each other; what holds
        // them are the joints.
        const auto add = [&](double weight, const Vector& moments, const Vector& at) {
            bodies.push_back(scene.Body(nullptr, weight, moments, at));
            bodies.back()->SetAngularDamping(0.0);
            return bodies.back();
        };
        TYVDynRigidBody *ground = add(1.0, {1, 1, 1}, {}), *platform = add(mass, {150, 150, 200}, {0, 0, -1});
        ground->SetFixed(true);
        // The platform swings sideways without tilting, as its four chains are parallel and one
        // metre long.
        scene.SetVelocity(platform, {speed, 0, 0});
        for (const Vector& top : {Vector{-0.6, -0.3, 0}, {-0.6, 0.3, 0}, {0.6, -0.3, 0}, {0.6, 0.3, 0}}) {
            TYVDynRigidBody* last = ground;
            const auto pin = [&](TYVDynRigidBody* next, double depth) {
                TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
                joint->SetAnchorPoint(top.x, top.y, -depth);
                scene.solver->AddJoint(joint);
                last = next;
            };
            for (int i = 0; i < nbLinks; ++i) {
                // The chains are a metre long, so this is the depth of the link's middle in metres
                // and its share of the platform's speed too.
                const double middle = (i + 0.5) / nbLinks;
                TYVDynRigidBody* link = add(0.4, {0.002, 0.002, 0.002}, top - Vector{0, 0, middle});
                // The chain turns about its top like a rigid rod: at depth d it moves with speed *
                // d, which a turn by -speed about y gives. So the joints fit from the first step
                // on.
                scene.SetVelocity(link, {speed * middle, 0, 0}, {0, -speed, 0});
                pin(link, static_cast<double>(i) / nbLinks);
            }
            // The platform ends each of the four chains, at a depth of one metre, level with its
            // own centre.
            pin(platform, 1.0);
        }
        const auto measure = [&] {
            double energy = 0.0;
            for (const TYVDynRigidBody* body : bodies)
                energy += body == ground ? 0.0 : scene.Energy(body);
            return energy;
        };
        const double energy = measure();
        while (scene.solver->GetTime() < 2.0) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            // A twentieth of the kinetic energy of 144 J is 7.2 J. As the platform weighs 800 kg,
            // it would be off by that if the chains gave way by just 0.9 mm.
            ASSERT_NEAR(measure(), energy, 0.05 * 0.5 * mass * speed * speed)
                << nbLinks << " links, step " << step << ", after " << scene.solver->GetTime();
        }
    }
}

/// Nearly straight ropes let a load sink by a hundred times as much as they get longer.
TEST(LoadedMechanisms, ARopeBridgeBearsAHundredTimesItsWeight) {
    const struct {
        bool inJointCoordinates;
        double step;
        int nbPlanks;
        // So 14 planks of 10 kg with a load of 100 carry a box of 14000 kg.
        double sag, plankMass, drop, load;  // in weights of all planks
    } cases[] = {{false, 0.01, 14, 0.028, 10.0, 0.01, 100.0},
                 {true, 0.01, 14, 0.028, 10.0, 0.01, 100.0},
                 {false, 0.02, 4, 0.042, 2.0, 0.09, 10.0},
                 {false, 0.02, 9, 0.048, 4.0, 0.08, 10.0},
                 {true, 0.02, 8, 0.027, 2.0, 0.05, 10.0}};
    for (const auto& [inJointCoordinates, step, nbPlanks, sag, plankMass, drop, load] : cases) {
        RopeBridge scene({inJointCoordinates, step, load * nbPlanks * plankMass}, nbPlanks, sag, plankMass, drop);
        double length = 0.0;
        for (int i = 0; i < nbPlanks; ++i)
            length += (scene.At(i + 1) - scene.At(i)).Norm();
        // Where the middle would be if both halves were straight, as in Arc::GetLowest, but
        // counted from ends that are at the height `sag`. For the first case this gives about -4
        // mm, so the bridge is nearly taut from the start.
        const double halfSpan = scene.At(nbPlanks).x, taut = sag - std::sqrt(length * length / 4 - halfSpan * halfSpan);
        double lowest = HUGE_VAL;
        for (int i = 0; i < 0.45 / step; ++i) {
            scene.Run(step);
            lowest = std::min(lowest, scene.Position(scene.box).z - scene.size);
        }
        // Three centimetres below that. As the ropes are so flat, it takes no more than a fraction
        // of a millimetre in the joints to lose this much.
        EXPECT_GT(lowest, taut - 0.03) << nbPlanks << " planks, " << step << " s, " << inJointCoordinates;
    }
}

/// Its steps begin again where they need parts. To close its joints before each of them, by a hair, would fold it.
TEST(LoadedMechanisms, ANearlyStraightRopeBridgeKeepsItsLoadUp) {
    // An odd number, so the box comes down on a plank and not on the gap between two. The sag is 5
    // mm over six and a half metres.
    constexpr int nbPlanks = 13;
    constexpr double step = 0.02, plankMass = 10.0, mostSunk = 0.02;
    RopeBridge scene({true, step, 100.0 * nbPlanks * plankMass}, nbPlanks, 0.005, plankMass, 0.01);
    for (int i = 0; i < 0.45 / step; ++i) {
        scene.Run(step);
        ASSERT_GT(scene.Position(scene.box).z - scene.size, -mostSunk) << i;
    }
}

/// The host lifts what they stand on from one place to the next: the load goes along without a speed, and motors hold
/// the table level under it.
TEST(LoadedMechanisms, ALoadLiesStillOnATableThatTheHostLifts) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.005, 0.02}) {
            SCOPED_TRACE(testing::Message() << step << ", in joint coordinates: " << inJointCoordinates);
            LoadedScene scene({inJointCoordinates, step, 20.0});
            TYVDynRigidBody* leg = scene.Free(scene.Box({0.03, 0.1, 0.2}, 0.5, {-0.4, 0, 0.25}));
            TYVDynRigidBody* top = scene.Free(scene.Box({0.6, 0.5, 0.04}, 2.0, {0, 0, 0.5}));
            // The leg ends at 0.45 and the top begins at 0.46, around the hinge that joins them,
            // so a slight tilt would bring them in touch.
            scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, leg, top));
            // Both motors are to stand still. They carry the table and its load at the side, where
            // the leg is: the load has a lever of half a metre about it.
            scene.Hinge(scene.post, leg, {-0.4, 0, 0.05}, {0, 1, 0})->SetMotor(0.0, 1e5);
            scene.Hinge(leg, top, {-0.4, 0, 0.45}, {0, 1, 0})->SetMotor(0.0, 1e5);
            TYVDynRigidBody* load = scene.Free(scene.Box({0.1, 0.1, 0.1}, 20.0, {0.1, 0, 0.64}));
            double fastest = 0.0, height = 0.0;
            while (height < 0.25) {
                // Half a metre a second, given as a place and not as a velocity. Post first, then
                // the step, so that the step has to bring table and load after it.
                height += 0.5 * step;
                scene.post->SetPosition(0, 0, height);
                scene.Run(step);
                fastest = std::max(fastest, scene.Velocity(load).Norm());
            }
            // The load goes up at 0.5 m/s as seen from outside, but must not have that as its
            // velocity: once the lifting ended, it would fly on.
            EXPECT_LT(fastest, 0.01);
            EXPECT_NEAR(scene.Position(top).z, 0.5 + height, 1e-3);
            EXPECT_NEAR(scene.Position(load).z, 0.64 + height, 0.05);  // it follows at a short distance
        }
    }
}

// A crankshaft with four pistons, without gravity, motors or friction, so its energy has to stay.
// The speed of the shaft changes within each turn as the pistons take energy and give it back,
// most of all with the small flywheel.
TEST(LoadedMechanisms, AnEngineThatCoastsKeepsItsEnergy) {
    constexpr double speed = 100.0, crank = 0.04, rod = 0.14;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double flywheel : {0.1, 0.005}) {
            for (const double turn : {0.25, 0.5}) {  // radians a step
                // The step follows from the angle: a quarter of a radian at 100 rad/s is 2.5 ms.
                // No load is needed, so the mass of the Case is 0 and not used.
                LoadedScene scene({inJointCoordinates, turn / speed, 0.0}, {});
                TYVDynRigidBody* shaft = scene.Part(10.0, flywheel, {});
                scene.Hinge(scene.post, shaft, {}, {1, 0, 0});
                scene.SetVelocity(shaft, {}, {speed, 0, 0});
                for (const int i : {0, 1, 2, 3}) {
                    // The outer two pins stand opposite to the inner two, as in a common engine
                    // with four cylinders in a row. At the start all pistons are thus in a dead
                    // centre.
                    const double x = 0.1 * i, pin = i == 0 || i == 3 ? crank : -crank;
                    const Vector top{x, 0, pin + rod};
                    TYVDynRigidBody* link = scene.Part(0.5, 8e-4, {x, 0, pin + rod / 2});
                    TYVDynRigidBody* piston = scene.Part(0.8, 1e-3, top);
                    scene.Hinge(shaft, link, {x, 0, pin}, {1, 0, 0});
                    scene.Hinge(link, piston, top, {1, 0, 0});
                    scene.Join(scene.Factory()->CreateSliderJoint(scene.post, piston), top, {0, 0, 1});
                    // In a dead centre the piston rests while the pin moves with -speed * pin
                    // along y. The middle of the link has half of that, and its turn by -speed *
                    // pin / rod brings the upper end to rest. Any other start would be corrected
                    // by a jolt, which costs energy.
                    scene.SetVelocity(link, {0, -speed * pin / 2, 0}, {-speed * pin / rod, 0, 0});
                }
                const double start = scene.MeasureEnergy();
                double most = start;
                for (int i = 0; i < 1.0 / scene.step; ++i) {
                    scene.Run(scene.step);
                    most = std::max(most, scene.MeasureEnergy());
                }
                // The highest value on the way, so that a brief gain counts too; the loss is
                // judged at the end.
                EXPECT_LT(most, 1.1 * start) << inJointCoordinates << ", flywheel " << flywheel << ", " << turn;
                EXPECT_GT(scene.MeasureEnergy(), 0.9 * start) << inJointCoordinates << ", " << flywheel << ", " << turn;
            }
        }
    }
}

/// Three or four legs with strong motors in hip and knee, and feet of 30 g that turn freely. They are pressed from the
/// first step on, when their joints have not yet carried anything.
TEST(LoadedMechanisms, AHeavyTableStandsOnLightLegs) {
    // Two legs of 0.3 above each other, on a foot whose upper side is at 0.04: hips at 0.64.
    constexpr double leg = 0.3, mass = 0.03, height = 2 * leg + 0.04;
    for (const int nbLegs : {3, 4}) {
        for (const double step : {0.01, 0.02}) {
            for (const double aside : {0.0, 1e-10, 2e-10, 3e-10}) {  // by a hair, which must not matter
                LoadedScene scene({true, step, 150.0});
                scene.Floor();
                TYVDynRigidBody* top = scene.Free(scene.Box({0.3, 0.3, 0.1}, 150.0, {aside, 0, height + 0.1}));
                for (int k = 0; k < nbLegs; ++k) {
                    const double angle = 2.0 * std::numbers::pi * k / nbLegs;
                    const Vector at = {0.25 * std::cos(angle), 0.25 * std::sin(angle), 0};
                    // Level and square to the direction in which the leg stands from the middle,
                    // so that the legs bend inwards and outwards.
                    const Vector axis = {-std::sin(angle), std::cos(angle), 0};
                    TYVDynRigidBody* last = top;
                    // First the hip at 0.64, then the knee at 0.34. Each part hangs from its
                    // hinge, and its centre is half a leg below.
                    for (const double z : {height, height - leg}) {
                        TYVDynRigidBody* part =
                            scene.Part(mass, mass * leg * leg / 12, at + Vector{0, 0, z - 0.5 * leg});
                        scene.Hinge(last, part, at + Vector{0, 0, z}, axis)->SetMotor(0.0, 1000.0);
                        last = part;
                    }
                    TYVDynRigidBody* foot = scene.Free(scene.Box({0.05, 0.05, 0.02}, mass, at + Vector{0, 0, 0.02}));
                    // No motor here: the foot can turn freely and is to stay flat on the ground by
                    // its contact alone.
                    scene.Hinge(last, foot, at + Vector{0, 0, 0.04}, axis);
                }
                const double start = scene.MeasureEnergy();
                double most = start;
                for (int i = 0; i < 1.0 / step; ++i) {
                    scene.Run(step);
                    most = std::max(most, scene.MeasureEnergy());
                }
                // What would lift the table by 0.64 mm, which is 0.94 J.
                EXPECT_LT(most - start, 1e-3 * 150.0 * g * height) << nbLegs << " legs, " << step << ", " << aside;
                // A millimetre in all for contacts, joints and motors that give way under 150 kg.
                EXPECT_NEAR(scene.Position(top).z, height + 0.1, 0.001) << nbLegs << " legs, " << step << ", " << aside;
            }
        }
    }
}

/// Whatever holds against the ground's push has to go on balancing it while the finger turns.
TEST(LoadedMechanisms, ALightFingerBearsAHeavyArm) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.01}) {
            for (const double strength : {1.0, 100.0}) {
                for (const double height : {0.5, 0.6, 0.7, 0.8}) {
                    LoadedScene scene({inJointCoordinates, step, 15.0});
                    scene.Floor();
                    TYVDynRigidBody* arm = scene.Part(15.0, 1.0, {0.45, 0, height});
                    TYVDynRigidBody* finger = scene.Free(scene.Box({0.03, 0.01, 0.01}, 0.044, {0.93, 0, height}));
                    TYVDynHingeJoint* shoulder = scene.Hinge(scene.post, arm, {0, 0, height}, {0, 1, 0});
                    TYVDynHingeJoint* knuckle = scene.Hinge(arm, finger, {0.9, 0, height}, {0, 1, 0});
                    // The arm's weight has a torque of 15 * 9.81 * 0.45 = 66 Nm, so this motor can
                    // slow its fall but not hold it. The finger meets the ground first and gets
                    // the load.
                    shoulder->SetMotor(0.0, 20.0);
                    double most = 0.0;
                    for (int i = 0; i < 2.0 / step; ++i) {
                        double angle;
                        knuckle->ComputeAngle(angle);
                        // Makes a position control out of a motor that knows speeds: the farther
                        // the knuckle is bent, the faster it is to turn back. The gain is capped
                        // at 0.3 / step, so that no step takes back more than three tenths of the
                        // angle; at these steps the 20 is the smaller one.
                        knuckle->SetMotor(-std::min(20.0, 0.3 / step) * angle, strength);
                        scene.Run(step);
                        most = std::max(most, arm->GetKineticEnergy() + finger->GetKineticEnergy());
                    }
                    // What the arm could gain by falling all the way, 74 J from half a metre. More
                    // would have come from the contact or the motors.
                    EXPECT_LT(most, 15.0 * g * height)
                        << inJointCoordinates << ", " << step << " s, " << strength << " Nm, from " << height << " m";
                }
            }
        }
    }
}

/// Steps are taken in parts where a heavy arm presses a light finger to the ground. Motors that went the whole way in
/// the first part would fold it aside.
TEST(LoadedMechanisms, AnArmPressesALightFingerToTheGroundUntilItsMotorGivesWay) {
    constexpr double upper = 0.33, lower = 0.31, finger = 0.1, radius = 0.01, gap = 0.01, strength = 320.0;
    // A part of the arm as a vector, at an angle below the horizontal.
    const auto along = [](double length, double angle) {
        return length * Vector{std::cos(angle), 0, -std::sin(angle)};
    };
    // Each point builds on the one before it: elbow, knuckle, then the tip of the finger, which
    // points almost straight down.
    const Vector elbow = along(upper, 0.7), knuckle = elbow + along(lower, 0.22), tip = knuckle + along(finger, 1.76);
    for (const double step : {0.001, 0.005, 0.01, 0.02}) {
        LoadedScene scene({true, step, 0.0});
        scene.material->SetFriction(0.1);
        // Placed below the finger with 1 cm to spare, whatever the measures of the arm are, since
        // it is worked out from the tip.
        scene.Box({1, 1, 0.05}, 1.0, {0, 0, tip.z - radius - gap - 0.05})->SetFixed(true);
        TYVDynRigidBody* parts[] = {scene.Part(5.5, 0.05, 0.5 * elbow), scene.Part(9.0, 0.08, 0.5 * (elbow + knuckle)),
                                    scene.Free(scene.Ball(radius, 0.04, tip))};
        const Vector anchors[] = {{}, elbow, knuckle};
        // Kept apart from the joints, because the targets change on the way and the force used is
        // read at the end.
        TYVDynDofMotorController* motors[3];
        TYVDynHingeJoint* joint = nullptr;
        for (int i = 0; i < 3; ++i) {
            motors[i] = scene.Keep(scene.Factory()->CreateDofMotorController());
            // After the loop `joint` is the knuckle, whose angle is checked below.
            joint = scene.Hinge(i == 0 ? scene.post : parts[i - 1], parts[i], anchors[i], {0, 1, 0});
            motors[i]->SetJoint(joint, 0);
            // Targets are angles from here on, counted from the posture in which the joints were
            // made.
            motors[i]->SetMotorType(TYVDyn_PositionMotor);
            scene.solver->AddDofController(motors[i]);
        }
        // Elbow and knuckle are to keep their angle. The knuckle is far weaker than the others.
        motors[1]->SetTargetAndMaxForce(0.0, 300.0);
        motors[2]->SetTargetAndMaxForce(0.0, 8.2);
        for (double time = step; time < 0.6; time += step) {
            // The shoulder's target sinks by 0.2 rad/s into the ground, 0.12 radians in the end.
            // Once the finger stands, the arm cannot follow, so the motor pushes harder until it
            // is at its limit.
            motors[0]->SetTargetAndMaxForce(0.2 * time, strength);
            scene.Run(step);
        }
        double angle;
        joint->ComputeAngle(angle);
        EXPECT_NEAR(angle, 0.0, 0.02) << step;  // of the finger
        // The shoulder has to use its whole strength by then: if the finger had been folded aside,
        // the arm would follow its target with much less.
        EXPECT_NEAR(motors[0]->GetForceUsed(), strength, 1e-3 * strength) << step;
    }
}

// Two springs hold a bolt on a slider without gravity. The soft one pushes it into the stiff one,
// which acts on one side only, so each touch switches it on and off again. The bolt has to come to
// rest where both balance.
TEST(LoadedMechanisms, ABoltRestsOnAStiffOneSidedSpring) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.005, 0.01, 0.02}) {
            LoadedScene scene({inJointCoordinates, step, 0.156}, {});
            TYVDynRigidBody* bolt = scene.Part(0.156, 1e-4, {});
            TYVDynSliderJoint* guide = scene.Join(scene.Factory()->CreateSliderJoint(scene.post, bolt), {}, {1, 0, 0});
            const auto add = [&](double stiffness, double rest, double damping) {
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(guide, 0));
                spring->SetStiffness(stiffness);
                spring->SetRestDof(rest);
                spring->SetDamping(damping);
                scene.solver->AddSpring(spring);
                return spring;
            };
            // The soft spring would like the bolt at 5 mm, the stiff one pushes back as soon as
            // the bolt gets beyond 0.
            add(1000.0, 0.005, 2.0);
            add(1e5, 0.0, 20.0)->SetSpringState(eExtension);
            // The slider was made with the bolt at 0, and that stays the zero of both springs. The
            // bolt starts 1 cm before it, out of reach of the stiff spring.
            bolt->SetPosition(-0.01, 0, 0);
            scene.Run(2.0);
            // Twenty single steps after it has settled: a bolt that jumps between contact and none
            // would miss the place in some of them.
            for (int i = 0; i < 20; ++i) {
                scene.Run(step);
                // Both forces are equal where 1000 * (0.005 - x) = 1e5 * x, so x = 5 / 101000 =
                // 0.05 mm.
                EXPECT_NEAR(scene.Position(bolt).x, 1000.0 * 0.005 / (1000.0 + 1e5), 1e-6)
                    << inJointCoordinates << ", " << step << " s";
            }
        }
    }
}

/// The motor holds its joint on the way like a row of its own, while the load draws the light rods taut.
TEST(LoadedMechanisms, AMotorTurnsALightRodThatAHeavyLoadDrawsTaut) {
    constexpr int nbRods = 4;
    Scene scene({.step = 0.02});
    TYVDynRigidBody *post = scene.Rod(1.0, {}), *former = post;
    post->SetFixed(true);
    Vector pin;
    for (int i = 0; i < nbRods; ++i) {
        // Two rods go down and two up again, by 0.1 radians, so the chain is one metre long and
        // its ends are 0.995 m apart. There is little slack for the load to fall through.
        const double slope = i < nbRods / 2 ? -0.1 : 0.1;
        const Vector next = pin + 1.0 / nbRods * Vector{std::cos(slope), 0, std::sin(slope)};
        // The third rod is the load, a thousand times as heavy as its neighbours.
        TYVDynRigidBody* rod = scene.Rod(i == nbRods / 2 ? 100.0 : 0.1, 0.5 * (pin + next));
        TYVDynHingeJoint* hinge = scene.Hinge(former, rod, pin, {0, 1, 0});
        // Between the two light rods that start in one line. To turn them against each other
        // shortens that half, so the motor has to draw on the load by a chain that is nearly taut.
        if (i == 1) hinge->SetMotor(0.5, 1e6);
        former = rod;
        pin = next;
    }
    scene.Hinge(former, post, pin, {0, 1, 0});
    for (int i = 0; i < 50; ++i) {
        scene.Run(0.02);
        // The last rod hangs on the post and weighs 100 g, so it is the first to be flung about
        // when tension and motor do not agree.
        ASSERT_LT(scene.Velocity(former).Norm(), 3.0) << i;
    }
}

/// A hoist draws a slack rope taut, whose end holds a box beside its middle: that goes up with the hoist, which does
/// not leap back.
TEST(LoadedMechanisms, ARopeThatSnapsTautLiftsItsLoadCalmly) {
    constexpr double length = 0.6, speed = 1.0;
    for (int number = 0; number < 40; ++number) {
        // Forty different cases without a random number. As 7 and 40 have no common factor, 7 *
        // number % 40 takes each value from 0 to 39 once, in mixed order: number 3 gives 594 kg, 5
        // cm beside the middle.
        const double step = number % 2 ? 0.01 : 0.02, beside = 0.017 * number, mass = 300.0 + 14.0 * (7 * number % 40);
        SCOPED_TRACE(testing::Message() << step << " s, " << mass << " kg");
        LoadedScene scene({false, step, mass});
        scene.Floor();
        // Two links of 0.6 reach from here to 0.5, the upper side of the box that stands on the
        // floor.
        const double top = 2 * length + 0.5;
        TYVDynRigidBody *hoist = scene.Part(50.0, 5.0, {0, 0, top}), *last = hoist;
        auto* slider = scene.Keep(scene.Factory()->CreateSliderJoint(scene.post, hoist));
        slider->SetAxis(0, 0, 1);
        scene.solver->AddJoint(slider);
        // Two links and then the box, which is tied at the middle of the rope's line, while its
        // own centre is up to 0.66 m beside it. So it tilts when it is lifted.
        for (int i = 0; i <= 2; ++i) {
            const double pin = top - i * length;
            TYVDynRigidBody* next = i < 2 ? scene.Part(2.0, 0.06, {0, 0, pin - length / 2})
                                          : scene.Free(scene.Box({1.0, 0.6, 0.25}, mass, {beside, 0, 0.25}));
            auto* tie = scene.Keep(scene.Factory()->CreatePointToPointJoint(last, next));
            tie->SetAnchorPoint(0, 0, pin);
            scene.solver->AddJoint(tie);
            last = next;
        }
        // Lets the hoist down by 12 cm, which makes the rope slack. Then it goes up at 1 m/s and
        // takes up the slack before it meets the load with a jerk.
        slider->SetMotor(-0.3, 1e5);
        scene.Run(0.4);
        slider->SetMotor(speed, 1e5);
        double former = scene.Position(hoist).z;
        for (double time = 0.0; time < 0.5; time += step) {
            scene.Run(step);
            const double height = scene.Position(hoist).z;
            // The motor has 1e5 N, and the heaviest box weighs some 8300 N, so the hoist has no
            // reason to be drawn back. Compared from step to step, a leap shows even if it is made
            // up for later.
            EXPECT_GT(height, former - 0.002) << time;
            // The box may be jerked off the ground, but not much faster than the rope goes.
            EXPECT_LT(scene.Velocity(last).Norm(), 4.0 * speed) << time;
            former = height;
        }
    }
}

/// A flap on a hinge leans on it, so all bricks belong to one mechanism.
TEST(LoadedMechanisms, AWallBesideAFlapStands) {
    constexpr int nbBricks = 200;
    Scene scene;
    scene.Floor();
    std::vector<TYVDynRigidBody*> bricks;
    // Ten bricks to a row, each row 0.1 higher. The division of whole numbers gives the row.
    const auto height = [](int i) { return 0.05 + 0.1 * (i / 10); };
    // Each second row is shifted by half a brick, as in a real wall, so a brick rests on two
    // others except at the ends.
    for (int i = 0; i < nbBricks; ++i)
        bricks.push_back(scene.Box({0.1, 0.05, 0.05}, 1.0, {0.2 * (i % 10) + 0.1 * (i / 10 % 2), 0, height(i)}));
    // The flap's side is at -0.105 and the wall begins at -0.1, so it has 5 mm to go. The post
    // stands five metres up, out of the way of both.
    TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 5}), *flap = scene.Box({0.05, 0.05, 0.3}, 2.0, {-0.155, 0, 0.31});
    post->SetFixed(true);
    scene.Hinge(post, flap, {-0.155, 0, 0.01}, {0, 1, 0});
    // A slow push towards the wall; with its hinge at the foot, the flap's own weight then makes
    // it lean on the bricks.
    scene.SetVelocity(flap, {0.03, 0, 0});
    scene.Run(0.3);
    // A wall that slumps or bursts moves bricks off the height of their row, which is checked for
    // each of them.
    for (int i = 0; i < nbBricks; ++i)
        ASSERT_NEAR(scene.Position(bricks[static_cast<std::size_t>(i)]).z, height(i), 0.01) << i;
}

/// Rings of wire that only hang in each other swing under their load as if joints held them, faster than the steps.
TEST(LoadedMechanisms, AChainOfRingsHoldsItsLoad) {
    constexpr double radius = 0.03, wire = 0.004, play = 0.0005, ringMass = 0.1;
    constexpr int nbRings = 8, nbSides = 8;
    const auto makeRing = [](Scene& scene) {
        // Half a side of an octagon whose sides are `radius` away from its centre: 0.03 *
        // tan(22.5°) = 0.0124.
        const double half = radius * std::tan(std::numbers::pi / nbSides);
        TYVDynCompound* ring = scene.Factory()->CreateCompound(nbSides);
        for (int i = 0; i < nbSides; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / nbSides;
            // A part lies on the circle in the xz-plane. The turn is a quaternion about y with
            // half the angle, its real part last, and takes the capsule from z into the direction
            // of the circle there.
            const double at[] = {radius * std::cos(angle), 0, radius * std::sin(angle)},
                         turn[] = {0, std::sin(-0.5 * angle), 0, std::cos(-0.5 * angle)};
            ring->AddPart(scene.Keep(scene.Factory()->CreateCapsule(half, wire, wire)), at, turn, nullptr);
        }
        return ring;
    };
    for (const double step : {0.002, 0.01, 0.02}) {
        for (const double load : {1.0, 10.0, 50.0}) {
            Scene scene({.step = step});
            std::vector<TYVDynRigidBody*> rings;
            // Two rings that hang in each other touch when their centres are 2 * (0.03 - 0.004) =
            // 0.052 apart. They start half a millimetre closer than that, so none overlaps. A thin
            // ring has half the moment m r² about a diameter, and all of it about its axis.
            const double pitch = 2.0 * (radius - wire) - play, moment = 0.5 * ringMass * radius * radius;
            for (int i = 0; i < nbRings; ++i) {
                rings.push_back(
                    scene.Body(makeRing(scene), ringMass, {moment, 2.0 * moment, moment}, {0, 0, -i * pitch}));
                // Each second ring stands square to its neighbours, or they could not pass through
                // each other. The chain hangs along the z axis, so a turn about it leaves the
                // centres in place.
                if (i % 2 == 1) rings.back()->RotateAroundAxis(0, 0, 0, 0.5 * std::numbers::pi, 0, 0, 1);
            }
            rings.front()->SetFixed(true);
            // The lowest ring's centre, less its radius and 0.1 for the weight, which hangs clear
            // of it.
            const double low = -(nbRings - 1) * pitch - radius - 0.1;
            TYVDynRigidBody* weight = scene.Box({0.05, 0.05, 0.05}, load, {0, 0, low});
            TYVDynRigidJoint* hook = scene.Keep(scene.Factory()->CreateRigidJoint(rings.back(), weight));
            scene.solver->AddJoint(hook);
            scene.Run(3.0);
            // Each of the seven gaps closes by half a millimetre as the chain draws taut, so the
            // weight sinks by 3.5 mm. A ring that slips through another would let it fall.
            EXPECT_NEAR(scene.Position(weight).z, low - (nbRings - 1) * play, 0.01) << step << " s, " << load << " kg";
        }
    }
}

/// Each blow let go of what the ram pressed: it got half a metre through the row.
TEST(LoadedMechanisms, ARamPressesARowToAWallWhileAPelletHitsIt) {
    constexpr int nbBlocks = 8;
    constexpr double half = 0.05, length = 2 * half * nbBlocks, force = 1000.0;
    Scene scene({.friction = 0.4, .restitution = 0.1});
    TYVDynRigidBody* floor = scene.Floor();
    // The wall behind the last block takes up what the ram presses through the row.
    scene.Box({half, 0.5, 0.5}, 1.0, {length + half, 0, 0.5})->SetFixed(true);
    for (int i = 0; i < nbBlocks; ++i)
        scene.Box({half, half, half}, 0.5, {(2 * i + 1) * half, 0, half});
    // A little lower than the blocks but centred like them, so that it slides 1 cm above the floor
    // without friction.
    TYVDynRigidBody* ram = scene.Box({half, half, 0.8 * half}, 0.5, {-half, 0, half});
    // The motor wants to go on at half a metre a second, but the row is in its way, so it presses
    // with its full 1000 N.
    scene.Join(scene.Factory()->CreateSliderJoint(floor, ram), {-half, 0, half}, {1, 0, 0})->SetMotor(0.5, force);
    TYVDynRigidBody* pellet = scene.Ball(0.02, 0.05, {length / 2, 0, 0.15});
    for (int shot = 0; shot < 30; ++shot) {
        // Put back above the same place for each shot, over the border of the fourth and fifth
        // block. It starts 1 cm above them and hits after about 3 ms, and has the rest of the 0.05
        // s to bounce off.
        pellet->SetPosition(length / 2, 0, 0.13);
        pellet->SetLinearVelocity(0, 0, -3);
        scene.Run(0.05);
    }
    // The ram has to stay where it began. In the 1.5 s of the test it could otherwise go 0.75 m.
    EXPECT_NEAR(scene.Position(ram).x, -half, 0.02);
}

/// The pocket's inner wall, which the ball never touches, held it back again and again in joint coordinates: going
/// straight on, it would have met that. So the arm got half as fast at 10 ms.
TEST(LoadedMechanisms, AnArmSwingsABallInAPocket) {
    constexpr double torque = 80.0, length = 1.0, mass = 3.0, load = 1.0, r = 0.05, arm = length - 0.06;
    // Set by the run with the short step, which has to come first; the long step is then held
    // against it.
    double reference = 0.0;
    for (const double step : {0.001, 0.01}) {
        Scene scene({.gravity = {0, -9.81, 0}, .step = step});
        TYVDynFactory& factory = scene.Factory();
        TYVDynCompound* shape = factory.CreateCompound(3);
        // Places in the compound count from the middle of the beam, not from the hinge.
        const auto add = [&](const Vector& half, const Vector& at) {
            const double place[] = {at.x, at.y, at.z}, straight[] = {0, 0, 0, 1};
            shape->AddPart(scene.Keep(factory.CreateBox(half.x, half.y, half.z)), place, straight, nullptr);
        };
        add({length / 2, 0.02, 0.03}, {});
        // The walls on both sides of the ball: the face of the inner one is 2 mm away from it,
        // that of the outer one a tenth of a millimetre. As the arm speeds up, the ball is driven
        // against the outer wall and stays there.
        for (const double x : {arm - r - 0.012, arm + r + 0.0101})
            add({0.01, 0.07, 0.05}, {x - length / 2, 0.07, 0});
        // About z, the beam is a thin rod of one metre, with mass / 12. The hinge sits at its end,
        // so its centre goes half a metre off.
        TYVDynRigidBody* beam = scene.Body(shape, mass, {0.01, mass / 12, mass / 12}, {length / 2, 0, 0});
        // Lies on the beam's upper side, and is held by nothing but beam and walls.
        scene.Ball(r, load, {arm, 0.02 + r, 0});
        TYVDynRigidBody* post = scene.Keep(factory.CreateRigidBody(nullptr));
        post->SetFixed(true);
        scene.solver->AddPhysical(post);
        scene.Hinge(post, beam, {0, 0, 0}, {0, 0, 1});
        TYVDynForce* push = scene.Keep(factory.CreateForce(beam));
        push->SetTorque(0, 0, torque);
        scene.solver->AddForce(push);
        scene.Run(0.25);
        double x, y, z;
        beam->GetAngularVelocity(x, y, z);
        // Comparing with == is fine here, as the step is that very literal from the list above and
        // nothing has been calculated with it.
        if (step == 0.001) reference = z;
        // The first run compares with itself and passes. The second may be off by a twentieth.
        EXPECT_NEAR(z, reference, 0.05 * reference);
    }
}

}  // namespace
