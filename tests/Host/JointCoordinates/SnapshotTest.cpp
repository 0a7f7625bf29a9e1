/*
 * Checks that a simulation can be stopped, stored and taken up again without a change in its
 * motion. Most tests build the same mechanism in two scenes, run the first, pass its state to the
 * second by SaveState and LoadState through a file, and compare the two after both have run on.
 * Others stay in one scene and go back with BuildGraphDataModel and RebuildFromGraphDataModel.
 * Comparison between scenes goes by a body's place in the solver's list, so both have to be built
 * by the same calls in the same order. The builders at the top are shared through a table of cases
 * or called by single tests.
 */
#include <gtest/gtest.h>

#include <TYVDynamics/VEQKJFactory.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <numbers>
#include <string>

#include "tests/Host/FlexibleBeam.h"
#include "tests/Host/HostCurve.h"
#include "tests/Host/HostSkin.h"

// A simulation goes on from its snapshot as if nothing had happened.

namespace {

// Gravity acts along z in the default scene, so a hinge about this axis lets its body swing in the
// x-z plane.
constexpr Vector across = {0, 1, 0};

// Each call adds another fixed body. It takes a place in the solver's list like the moving ones,
// which matters wherever a test fetches bodies by index.
TYVDynRigidBody* Ground(Scene& scene) {
    TYVDynRigidBody* ground = scene.Rod(1.0, {0.5, 0, 0});
    ground->SetFixed(true);
    return ground;
}

void BuildPendulum(Scene& scene) {
    scene.Hinge(Ground(scene), scene.Rod(1.0, {0.5, 0, 0}), {0, 0, 0}, across);
}

/// A crank with a motor, a loop, a ball joint, joints that rub, and a second mechanism that flies.
void BuildMachine(Scene& scene) {
    TestFactory& factory = scene.Factory();
    TYVDynRigidBody *ground = Ground(scene), *left = scene.Rod(1.0, {0, 0, 0.5}), *top = scene.Rod(2.0, {0.5, 0, 1}),
                    *right = scene.Rod(1.0, {1, 0, 0.5}), *bob = scene.Rod(0.5, {1.5, 0, 1});
    // The crank drives the whole loop, so the motor is at work when the snapshot is taken.
    scene.Hinge(ground, left, {0, 0, 0}, across)->SetMotor(3.0, 20.0);
    TYVDynHingeJoint* rubbing = scene.Hinge(left, top, {0, 0, 1}, across);
    rubbing->SetFrictionParameters(0.2, 0.01, 0.1, 0.1);
    rubbing->SetUpperLimit(1.0, 0.5);
    scene.Hinge(top, right, {1, 0, 1}, across);
    // This fourth hinge leads from the right rod back to the ground. Ground, left, top and right
    // now form a ring, so the mechanism is no longer a tree of joints.
    scene.Hinge(ground, right, {1, 0, 0}, across);
    auto* ball = scene.Keep(factory->CreatePointToPointJoint(top, bob));
    // Scene's helpers take metres, while the library's own calls take the host's unit. With metre
    // = 1000 the ball joint goes to (1000, 0, 1000), midway between the centres of top and bob at
    // x = 0.5 m and 1.5 m.
    const double metre = scene.GetMetre();
    ball->SetAnchorPoint(metre, 0, metre);
    scene.solver->AddJoint(ball);
    scene.SetVelocity(bob, {0, 1, 0});

    // These two are joined to each other and to nothing fixed, so the solver has a second
    // mechanism without a ground to hang on.
    TYVDynRigidBody *a = scene.Rod(1.0, {0.5, 3, 2}), *b = scene.Rod(1.0, {1.5, 3, 2});
    auto* joint = scene.Keep(factory->CreateUniversalJoint(a, b));
    joint->SetAnchorPoint(metre, 3 * metre, 2 * metre);
    joint->SetFirstAxis(0, 1, 0);
    joint->SetSecondAxis(0, 0, 1);
    scene.solver->AddJoint(joint);
    scene.SetVelocity(a, {1, 0, 2}, {3, 2, 1});
}

/// What hangs on a hinge hits blocks, and others have come to rest.
void BuildHammer(Scene& scene) {
    TYVDynRigidBody* floor = scene.Floor();
    // The hammer starts level with its pivot, 1 m to the side, and swings down to z = 0.25. Boxes
    // are given by half their edges, so its underside passes 0.05 above the floor and it strikes
    // the two stacked blocks, which reach up to z = 0.4. That happens before the snapshot at 0.7
    // s.
    TYVDynRigidBody* hammer = scene.Box({0.2, 0.2, 0.2}, 2.0, {-1, 0, 1.25});
    scene.Hinge(floor, hammer, {0, 0, 1.25}, across);
    for (const double height : {0.1, 0.3})
        scene.Box({0.1, 0.1, 0.1}, 0.5, {0.05, 0, height});
    // With a half height of 0.1 and its centre at z = 0.1 this block stands on the floor from the
    // start.
    scene.Box({0.1, 0.1, 0.1}, 0.5, {3, 0, 0.1});
    // The ball has 0.4 m to fall, which takes about 0.29 s, so it too has landed by 0.7 s.
    scene.Ball(0.1, 0.5, {5, 0, 0.5});
}

/// Balls have come down on a hillside, and roll on.
void BuildHillside(Scene& scene) {
    // The waves of height 0.1 lie on a plane that drops by 0.2 per metre along x, so balls find
    // different slopes but tend to roll towards larger x.
    scene.Terrain(4.0, 41, [](double x, double y) { return 0.1 * std::sin(2.0 * x) * std::cos(3.0 * y) - 0.2 * x; });
    // The balls stand at y = -1, -0.5, 0, 0.5 and 1, where the waves differ. They fall about 0.8
    // m, which takes some 0.4 s, and so are on the ground at the snapshot.
    for (int i = 0; i < 5; ++i)
        scene.Ball(0.1, 0.5, {0.1, 0.5 * i - 1.0, 0.9});
}

/// A boom swings through its mast, as it is drawn.
void BuildCrane(Scene& scene) {
    // The boom reaches from x = 0.38 - 0.4 = -0.02 to 0.78 and the mast from -0.05 to 0.05, so the
    // two overlap from the first step on. The hinge at x = 0.04 lies inside the mast.
    TYVDynRigidBody *mast = scene.Box({0.05, 0.05, 1}, 20.0, {0, 0, 1}),
                    *boom = scene.Box({0.4, 0.03, 0.03}, 5.0, {0.38, 0, 1.5});
    mast->SetFixed(true);
    scene.Hinge(mast, boom, {0.04, 0, 1.5}, across);
}

/// A heavy ball leans on a wall that gives way, on a chain so light that the ball's weight holds its links against
/// turns.
void BuildWreckingBall(Scene& scene) {
    constexpr int nbLinks = 8;
    // Eight links of this offset lead from (0, 0, 2.5) to (0.4, 0, 0.5), where the ball hangs. As
    // that is to one side of the pivot, its weight pushes it back towards smaller x, against the
    // wall.
    const Vector along = {0.05, 0, -0.25};
    Vector end = {0, 0, 2.5};
    // The floor serves as the fixed body that the topmost link hangs on, although the hinge is 2.5
    // m above it.
    TYVDynRigidBody *floor = scene.Floor(), *last = floor;
    for (int i = 0; i < nbLinks; ++i) {
        // A link's centre lies halfway between its two hinges. Eight links weigh 1.6 together,
        // against 500 for the ball.
        TYVDynRigidBody* link = scene.Body(nullptr, 0.2, {1e-3, 1e-3, 1e-3}, end + 0.5 * along);
        scene.Hinge(last, link, end, across);
        last = link;
        end = end + along;
    }
    TYVDynRigidBody* ball = scene.Ball(0.2, 500.0, end);
    scene.Hinge(last, ball, end, across);
    // The wall's centre is at x = 0.1 and its face at 0.2, just where the ball's surface is: 0.4 -
    // 0.2 = 0.2. They touch from the start, without a gap or an overlap.
    TYVDynRigidBody* wall = scene.Box({0.1, 1, 0.2}, 5000.0, end - Vector{0.3, 0, 0});
    scene.Join(scene.Factory()->CreateSliderJoint(floor, wall), scene.Position(wall), {1, 0, 0});
    // The wall slides away from the ball, which follows under its weight, so the contact stays
    // loaded while it moves.
    scene.SetVelocity(wall, {-0.2, 0, 0});
}

/// A beam that bends under a weight beyond its end.
void BuildFlexibleBeam(Scene& scene) {
    const FlexibleBeam beam(scene, BeamModel(), {0, 0, 0}, 200.0);
    TYVDynJoint* clamp = scene.Keep(scene.Factory()->CreateRigidJoint(Ground(scene), beam.body));
    // The beam is the second body of this joint, so its node is given as frame B. At the other end
    // the beam comes first, and the node is frame A.
    clamp->SetFrameB(beam.nodes[0]);
    scene.solver->AddJoint(clamp);
    TYVDynRigidBody* weight = scene.Body(nullptr, 1.0, {1e-3, 1e-3, 1e-3}, {1.2, 0, 0});
    TYVDynJoint* joint = scene.Keep(scene.Factory()->CreateRigidJoint(beam.body, weight));
    joint->SetFrameA(beam.nodes.back());
    scene.solver->AddJoint(joint);
}

/// A motor turns it, which is followed exactly, whichever the integrator.
void BuildFlexibleArm(Scene& scene) {
    const FlexibleBeam beam(scene, BeamModel(), {0, 0, 0}, 200.0);
    TYVDynHingeJoint* motor = scene.Keep(scene.Factory()->CreateHingeJoint(Ground(scene), beam.body));
    motor->SetFrameB(beam.nodes[0]);
    // The axis is parallel to gravity, so the arm sweeps round in a horizontal plane and its
    // weight does not work against the motor.
    motor->SetAxis(0, 0, 1);
    motor->SetMotor(1.0, 1000.0);
    scene.solver->AddJoint(motor);
}

/// An arm whips about on a beam in a row of bushings, which go on in each step as they have swung so far.
void BuildWhip(Scene& scene) {
    TYVDynRigidBody *arm = scene.Rod(1.0, {0.5, 0, 0}), *last = scene.Rod(0.3, {1.7, 0, 0});
    scene.Hinge(Ground(scene), arm, {0, 0, 0}, across);
    TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(arm, last));
    // Positions and the length are multiplied by metre, but the section and stiffness values are
    // passed as they are. The case that uses this builder counts in metres.
    const double metre = scene.GetMetre(), moments[] = {1e-9, 5e-10, 5e-10};
    beam->SetPointA(metre, 0, 0);
    beam->SetPointB(1.2 * metre, 0, 0);
    // This is the distance between the two points, 1.2 - 1.0 = 0.2, so the beam starts at its
    // given length.
    beam->SetLength(0.2 * metre);
    beam->SetSectionProperties(1e-4, 2.1e11, 0.3, moments, 0.0);
    scene.solver->AddSpring(beam);
    for (int i = 0; i < 3; ++i) {
        TYVDynRigidBody* next = scene.Rod(0.3, {2.7 + i, 0, 0});
        TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(last, next));
        const double stiffness[] = {2e4, 2e4, 2e4, 50, 50, 50};
        // Each bushing sits midway between the centres of its rods: 2.2 between 1.7 and 2.7, then
        // 3.2 and 4.2.
        bushing->SetFramesPosition((2.2 + i) * metre, 0, 0);
        bushing->SetStiffnessValues(stiffness);
        scene.solver->AddSpring(bushing);
        last = next;
    }
}

// One row of the table in the first test: what is built, and how it is integrated. The build
// function is a plain pointer, so a mechanism can be listed several times with different
// integrators or steps.
struct Case {
    const char* name;
    void (*build)(Scene& scene);
    TYVDynIntegratorType integrator;
    double step;
    // Rows that leave this out count in metres.
    double metre = 1.0;
};

// A path in the temporary directory that is cleared away at the end of its scope. The name holds
// the process id, so test processes running side by side do not overwrite each other. Within a
// process the name is the same for each object, so two of them must not be in use at the same
// time.
class File {
public:
    File() : path_(std::filesystem::temp_directory_path() / ("snapshot" + std::to_string(::getpid()))) {}
    // Removing a file that was never written is not an error for the file system library, so a
    // test may end before its first SaveState.
    ~File() { std::filesystem::remove(path_); }
    // The pointer belongs to path_ and is valid as long as this object lives.
    const char* GetPath() const { return path_.c_str(); }
    // Binary mode keeps the bytes as they are, so that what is read can be cut or altered and
    // written back.
    std::string Read() const {
        std::ifstream file(path_, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Opening for writing empties the file first, so a shorter text leaves nothing of a longer one
    // behind. The stream is a temporary that is flushed and closed at the end of the statement,
    // before a following LoadState opens the file.
    void Write(const std::string& bytes) const { std::ofstream(path_, std::ios::binary) << bytes; }

private:
    std::filesystem::path path_;
};

// Compares times, places and velocities of bodies with the same index; orientations are not looked
// at. A tolerance of 0.0 asks for equality, since the bound itself is allowed. A value that is not
// a number fails, because no comparison with it holds.
void ExpectSameMotion(const Scene& a, const Scene& b, double tolerance) {
    // This leaves the function if the counts differ, so the loop below does not ask b for a body
    // that it lacks.
    ASSERT_EQ(a.solver->GetNbPhysicals(), b.solver->GetNbPhysicals());
    EXPECT_NEAR(a.solver->GetTime(), b.solver->GetTime(), 1e-12);
    for (int i = 0; i < a.solver->GetNbPhysicals(); ++i) {
        const TYVDynPhysical *p = a.solver->GetPhysical(i), *q = b.solver->GetPhysical(i);
        EXPECT_LE((a.Position(p) - b.Position(q)).Norm(), tolerance) << "body " << i;
        // Velocities may differ by ten times as much as places: 1e-11 where the tolerance is
        // 1e-12.
        EXPECT_LE((a.Velocity(p) - b.Velocity(q)).Norm(), 10.0 * tolerance) << "body " << i;
    }
}

/// Wherever they are at that moment, bodies go on from it twice alike, to the last digit.
void ExpectSameReplays(Scene& scene, const std::vector<TYVDynRigidBody*>& bodies) {
    // Runs the scene on by 0.3 s and returns the bodies' places as one flat list, three numbers
    // per body. It changes the scene, so going back is left to the caller.
    const auto play = [&] {
        scene.Run(0.3);
        std::vector<double> places;
        for (TYVDynRigidBody* body : bodies) {
            const Vector place = scene.Position(body);
            places.insert(places.end(), {place.x, place.y, place.z});
        }
        return places;
    };
    // The second replay ends where the first did, and the next round starts from there. The
    // snapshots are thus taken at 0, 0.3, 0.6, 0.9 and 1.2 s after the call.
    for (int moment = 0; moment < 5; ++moment) {
        const auto snapshot = scene.solver->BuildGraphDataModel();
        // This run has to come before the rebuild. It brings the solver into a later state, from
        // which the snapshot must lead back.
        const std::vector<double> first = play();
        ASSERT_TRUE(scene.solver->RebuildFromGraphDataModel(snapshot));
        // Comparing the lists with == leaves no tolerance, so one differing last digit fails.
        EXPECT_EQ(play(), first) << moment;
    }
}

// Each case runs 0.7 s, hands over, and runs 0.7 s more. The places are compared twice: right
// after loading, which tests what the file holds of the bodies, and at the end, which also shows
// what the solver needs beyond places and velocities.
TEST(Snapshots, GoOnAsIfNothingHadHappened) {
    const Case cases[] = {
        {"Euler", BuildMachine, TYVDyn_Euler, 0.001},
        {"symplectic Euler", BuildMachine, TYVDyn_Symplectic_Euler, 0.01},
        {"long steps", BuildMachine, TYVDyn_Symplectic_Euler, 0.02},
        {"Runge-Kutta", BuildMachine, TYVDyn_RK4, 0.01},
        {"Runge-Kutta in millimetres", BuildMachine, TYVDyn_RK4, 0.01, 1000.0},
        {"Newmark", BuildMachine, TYVDyn_Newmark, 0.01},
        {"backward differences", BuildMachine, TYVDyn_BDF2Gear, 0.01},
        {"to a tolerance", BuildMachine, TYVDyn_DASSL, 0.01},
        {"pendulum to a tolerance", BuildPendulum, TYVDyn_DASSL, 0.1},
        {"flexible", BuildFlexibleBeam, TYVDyn_RK4, 0.002},
        {"flexible and driven", BuildFlexibleArm, TYVDyn_Symplectic_Euler, 0.01},
        {"with contacts", BuildHammer, TYVDyn_Symplectic_Euler, 0.01},
        {"with contacts and Runge-Kutta", BuildHammer, TYVDyn_RK4, 0.01},
        {"on hills", BuildHillside, TYVDyn_Symplectic_Euler, 0.01},
        {"drawn into each other", BuildCrane, TYVDyn_Symplectic_Euler, 0.01},
        {"under tension", BuildWreckingBall, TYVDyn_Symplectic_Euler, 0.01},
        {"on beams and bushings", BuildWhip, TYVDyn_Symplectic_Euler, 0.01},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const File file;
        Scene first({.step = c.step, .metre = c.metre}), second({.step = c.step, .metre = c.metre});
        for (Scene* scene : {&first, &second}) {
            // Mode and integrator are set before the mechanism is built, in the same order for
            // both scenes.
            scene->solver->EnableRRMode();
            scene->solver->SetIntegratorType(c.integrator);
            c.build(*scene);
        }
        first.Run(0.7);
        first.solver->SaveState(file.GetPath());
        // The second scene has not taken a step yet, so whatever it knows of the first 0.7 s comes
        // from the file.
        second.solver->LoadState(file.GetPath());
        // Places and velocities have to come back exactly; a small difference is allowed only
        // after both have run on.
        ExpectSameMotion(first, second, 0.0);
        first.Run(0.7);
        second.Run(0.7);
        ExpectSameMotion(first, second, 1e-12);
    }
}

/// One swings on the ground, which the host has added second, and one on nothing.
TEST(Snapshots, NameWhatMechanismsHangOn) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody* rods[4];
    for (int i = 0; i < 4; ++i)
        rods[i] = scene.Rod(1.0, {1.0 * i, 0, 0});
    rods[1]->SetFixed(true);
    scene.Hinge(rods[0], rods[1], {0.5, 0, 0}, across);
    scene.Hinge(rods[2], rods[3], {2.5, 0, 0}, across);
    // Rods 0 and 1 form one mechanism, whose root is the fixed rod 1, although it was added after
    // rod 0. Rods 2 and 3 have nothing fixed between them, and rod 2 stands as their root.
    EXPECT_EQ(scene.solver->BuildGraphDataModel()->islandRoots, (std::vector{1, 2}));
}

/// What is pushed from step to step goes on being pushed, and a kick that is given again is one again.
TEST(Snapshots, KnowHowTheHostHasPushed) {
    const File file;
    Scene first, second;
    TYVDynRigidBody* bobs[2];
    for (Scene* scene : {&first, &second}) {
        scene->solver->EnableRRMode();
        // The comparison yields 0 for the first scene and 1 for the second, which is the index of
        // its bob. The push below finds the bob in the same way by the scene's address, so it must
        // be given one of these two scenes.
        TYVDynRigidBody* bob = bobs[scene == &second] = scene->Rod(1.0, {0.5, 0, 0});
        scene->Hinge(Ground(*scene), bob, {0, 0, 0}, across);
    }
    const auto push = [&](Scene& scene) {
        TYVDynRigidBody* bob = bobs[&scene == &second];
        // The point is read anew at each push, so the impulse of 0.3 acts where the bob has got
        // to.
        const Vector p = scene.Position(bob);
        const double point[] = {p.x, p.y, p.z}, impulse[] = {0, 0, 0.3};
        scene.solver->AddForceAtPoint(bob, point, impulse, true);
        scene.Run(0.01);
    };
    const auto before = first.solver->BuildGraphDataModel();
    push(first);
    const Vector kicked = first.Position(bobs[0]);
    first.solver->SaveState(file.GetPath());
    second.solver->LoadState(file.GetPath());
    // For the first scene this is the second push in a row. The second scene gets its first one
    // here, and must treat it as a continued push because of what it has loaded.
    push(first);
    push(second);
    ExpectSameMotion(first, second, 1e-12);
    // By now the first scene has been pushed twice. Taken back to before both, it must treat the
    // next push as a new one and end where the very first push had taken it.
    ASSERT_TRUE(first.solver->RebuildFromGraphDataModel(before));
    push(first);
    EXPECT_LE((first.Position(bobs[0]) - kicked).Norm(), 1e-12);
}

/// A spring throws a hammer past a block, which looks ahead who is coming.
void BuildSprungHammer(Scene& scene) {
    // Without gravity the spring alone moves the hammer, and the block keeps its 1 m/s along y,
    // across the plane in which the hammer swings.
    scene.world->SetGravity(0, 0, 0);
    scene.SetVelocity(scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0}), {0, 1, 0});
    TYVDynRigidBody* hammer = scene.Box({0.1, 0.1, 0.1}, 1.0, {0.45, 0, 0});
    auto* spring =
        scene.Keep(scene.Factory()->CreateDofSpring(scene.Hinge(Ground(scene), hammer, {0.45, 0, 1}, across), 0));
    spring->SetStiffness(200.0);
    spring->SetRestDof(2.0);
    scene.solver->AddSpring(spring);
}

/// A lever swings up with a block on it until an end stop holds it.
void BuildCatapult(Scene& scene) {
    TYVDynRigidBody* lever = scene.Box({0.5, 0.1, 0.02}, 1.0, {0.5, 0, 0});
    // The axis points along -y so that a positive turn lifts the end at x = 1, and the upper limit
    // of 0.8 rad stops it on the way up.
    TYVDynHingeJoint* hinge = scene.Hinge(Ground(scene), lever, {0, 0, 0}, {0, -1, 0});
    hinge->SetUpperLimit(0.8, 0.0);
    hinge->SetMotor(8.0, 100.0);
    // The block's underside is at 0.07 - 0.05 = 0.02, the top face of the lever, so it lies on it
    // from the start.
    scene.Box({0.05, 0.05, 0.05}, 0.3, {0.8, 0, 0.07});
}

/// Dice fall on their edges.
void BuildDice(Scene& scene) {
    scene.Floor();
    for (int i = 0; i < 4; ++i) {
        // Each die hangs 0.03 higher than the one before, so they do not all land in the same
        // step.
        TYVDynRigidBody* die = scene.Box({0.03, 0.04, 0.05}, 0.05, {0.3 * i, 0, 0.1 + 0.03 * i});
        // The axis goes through the die's centre, so it turns in place, by 0.2, 0.5, 0.8 and 1.1
        // rad. Tilted like this, it meets the floor with an edge or a corner instead of a face.
        die->RotateAroundAxis(0.3 * i, 0, 0.1 + 0.03 * i, 0.2 + 0.3 * i, 1, 1, 0);
    }
}

/// Nothing is lost of what one step tells the next, whichever it is.
TEST(Snapshots, GoOnAlikeFromEveryStep) {
    for (const auto build : {BuildSprungHammer, BuildCatapult, BuildDice}) {
        const File file;
        Scene first({.step = 0.02});
        first.solver->EnableRRMode();
        build(first);
        // The state is saved before each of 25 steps, the first time before anything has moved.
        // Both scenes then take one step and are compared, which covers 0.5 s without leaving out
        // a step at which contacts or limits change.
        for (int i = 0; i < 25; ++i) {
            SCOPED_TRACE(i);
            // The second scene is built anew each time, so that nothing from an earlier round can
            // stand in for something that the file does not hold.
            Scene second({.step = 0.02});
            second.solver->EnableRRMode();
            build(second);
            first.solver->SaveState(file.GetPath());
            second.solver->LoadState(file.GetPath());
            first.Run(0.02);
            second.Run(0.02);
            ExpectSameMotion(first, second, 1e-12);
        }
    }
}

/// Bodies that fell asleep, one that has left the world, and one that the host has fixed since.
TEST(Snapshots, KnowWhatHasHappenedToBodies) {
    const File file;
    Scene first, second;
    for (Scene* scene : {&first, &second}) {
        scene->solver->EnableRRMode();
        // The world is given bounds so that the ball thrown below at 30 m/s can leave it, long
        // before the snapshot at 2.5 s.
        scene->world->SetBoxSize(20, 20, 20);
        BuildHammer(*scene);
        scene->SetVelocity(scene->Ball(0.1, 1.0, {0, 5, 5}), {0, 30, 0});
        scene->Box({0.1, 0.1, 0.1}, 1.0, {0, -5, 0.1});
        scene->Ball(0.1, 1.0, {0, -7, 5});
    }
    // This is the ball dropped at y = -7, the last one added. It is fetched before the first run,
    // while the list is still as the builder left it.
    TYVDynPhysical* clamped = first.solver->GetPhysical(first.solver->GetNbPhysicals() - 1);
    first.Run(0.5);
    // Only the first scene's ball is fixed, at 0.5 s in mid-air. The second scene has to learn
    // this from the file, or its ball would fall.
    clamped->SetFixed(true);
    first.Run(2.0);
    const auto snapshot = first.solver->BuildGraphDataModel();
    first.solver->SaveState(file.GetPath());
    second.solver->LoadState(file.GetPath());
    // LoadState reports a refusal as a message, so an empty list shows that the state was
    // accepted.
    EXPECT_TRUE(second.messages.entries.empty());
    first.Run(1.0);
    second.Run(1.0);
    ExpectSameMotion(first, second, 1e-12);
    // And back again
    EXPECT_TRUE(first.solver->RebuildFromGraphDataModel(snapshot));
    // Both stand at 3.5 s after this: the first scene has gone back to 2.5 s and run the last
    // second again, while the second stayed where it was.
    first.Run(1.0);
    ExpectSameMotion(first, second, 1e-12);
}

/// Wherever they tumble, slide or come to rest at that moment.
TEST(Snapshots, RewindThrownDiceToTheLastDigit) {
    Scene scene({.step = 0.01});
    scene.solver->EnableRRMode();
    scene.Floor();
    std::vector<TYVDynRigidBody*> dice;
    for (int i = 0; i < 6; ++i) {
        // The dice have edges of 0.06 and stand 0.07 apart, in two rows of three: i = 4 gives
        // (0.07, 0.07). The gap of 0.01 is small enough for them to meet as they spin.
        dice.push_back(scene.Box({0.03, 0.03, 0.03}, 0.05, {0.07 * (i % 3), 0.07 * (i / 3), 0.2}));
        dice.back()->SetLinearVelocity(0.5, 0.1 * i, -1.0);
        dice.back()->SetAngularVelocity(3.0 + i, 5.0, 2.0 * i);
    }
    ExpectSameReplays(scene, dice);
}

/// A chain of capsules, whose links go back to where they have met the ground, and then lie on it.
TEST(Snapshots, RewindChainsThatLandToTheLastDigit) {
    for (const double height : {0.3, 0.4, 0.5}) {
        Scene scene({.step = 0.01});
        scene.solver->EnableRRMode();
        scene.Floor();
        std::vector<TYVDynRigidBody*> links;
        for (int i = 0; i < 8; ++i) {
            // The end that this link shares with the one before it, and the place of their hinge.
            // The link's centre lies 0.1 further on, halfway to the next end.
            const Vector end = {0.2 * i, 0, height};
            TYVDynRigidBody* link = scene.Capsule(0.07, 0.03, 0.2, end + Vector{0.1, 0, 0});
            // A capsule stands along z when it is made; a quarter turn about y through its centre
            // lays it along the chain.
            link->RotateAroundAxis(end.x + 0.1, end.y, end.z, Degrees(90), 0, 1, 0);
            if (i > 0) scene.Hinge(links.back(), link, end, across);
            links.push_back(link);
        }
        // The first link is thrown upwards, so the chain does not come down flat and its links
        // reach the floor at different times.
        links[0]->SetLinearVelocity(0, 0, 1);
        ExpectSameReplays(scene, links);
    }
}

/// A ring of plates rolls down a slope, and folds there: its steps are those of the default mode and of its equations
/// by turns, and these close the ring only when they take over.
TEST(Snapshots, RewindRingsThatRollToTheLastDigit) {
    constexpr int nbPlates = 12;
    constexpr double radius = 0.3;
    for (const double step : {0.005, 0.01, 0.02}) {
        // The floor stays level and gravity leans instead. The pull of 3 along x against 9
        // downwards acts like a slope of about 18 degrees.
        Scene scene({.gravity = {3.0, 0, -9.0}, .step = step});
        scene.solver->EnableRRMode();
        scene.Floor();
        // Corner i of the ring, counted round its centre at height 0.4. Corner 9 is the lowest, at
        // 0.4 - 0.3 = 0.1. Corner 12 falls on corner 0 again, up to rounding.
        const auto at = [](int i) {
            const double angle = 2.0 * std::numbers::pi * i / nbPlates;
            return Vector{radius * std::cos(angle), 0, 0.4 + radius * std::sin(angle)};
        };
        std::vector<TYVDynRigidBody*> plates;
        for (int i = 0; i < nbPlates; ++i) {
            const Vector along = at(i + 1) - at(i), middle = 0.5 * (at(i) + at(i + 1));
            // Boxes take half lengths, so 0.4 of the chord makes a plate that covers 0.8 of it.
            // The rest leaves a gap at each hinge in which the plates can fold.
            plates.push_back(scene.Box({0.4 * along.Norm(), 0.1, 0.01}, 0.2, middle));
            // A positive turn about y takes the x axis towards -z, hence the minus sign. Plate 0
            // runs from (0.3, 0.4) to about (0.26, 0.55), an angle of 105 degrees, and is turned
            // by -105.
            plates.back()->RotateAroundAxis(middle.x, middle.y, middle.z, -std::atan2(along.z, along.x), 0, 1, 0);
        }
        // The last hinge joins plate 11 to plate 0, by the remainder, and so closes the ring.
        for (int i = 0; i < nbPlates; ++i)
            scene.Hinge(plates[i], plates[(i + 1) % nbPlates], at(i + 1), across);
        ExpectSameReplays(scene, plates);
    }
}

// Being fixed is part of what a snapshot restores, in this direction too: the ball was free then,
// and is free again after the rebuild.
TEST(Snapshots, LetFallWhatHasBeenFixedSince) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {0, 0, 5});
    scene.Run(0.1);
    const auto snapshot = scene.solver->BuildGraphDataModel();
    ball->SetFixed(true);
    scene.Run(0.1);
    ASSERT_TRUE(scene.solver->RebuildFromGraphDataModel(snapshot));
    scene.Run(0.9);
    // The time spent fixed is undone. The ball has fallen for 0.1 + 0.9 = 1 s, by about 4.9 m, and
    // there is no floor in this scene to stop it. Had it stayed fixed, it would still be close to
    // z = 5.
    EXPECT_NEAR(scene.Position(ball).z, 5.0 - 9.81 / 2, 0.05);
}

/// A motor turns the faster the higher the state is, which changes at 0.3 s and 0.9 s.
TEST(Snapshots, KnowTheStateOfMachines) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        SCOPED_TRACE(integrator);
        const File file;
        VEQKJFactory formulas;  // outlives the solvers
        Scene first, second;
        // The loop builds the second scene last, so this ends up pointing to that scene's machine,
        // and the checks below tell what the loaded solver knows.
        TYVDynStateMachine* machine = nullptr;
        for (Scene* scene : {&first, &second}) {
            scene->solver->EnableRRMode();
            scene->solver->SetIntegratorType(integrator);
            TYVDynJoint* hinge = scene->Hinge(Ground(*scene), scene->Rod(1.0, {0.5, 0, 0}), {0, 0, 0}, across);
            auto* motor = scene->Keep(scene->Factory()->CreateDofMotorController());
            motor->SetJoint(hinge, 0);
            motor->SetTargetAndMaxForce(0.0, 1e4);
            scene->solver->AddDofController(motor);
            // The solver writes its time into this variable, and the transitions compare it with
            // their thresholds. Each scene needs its own, since the two do not run at the same
            // moment.
            VEQKJVariable* time = formulas.CreateVariable();
            scene->solver->MapOuputParamValue(O_Time, time);
            machine = scene->Keep(scene->Factory()->CreateStateMachine());
            machine->SetInitialState(1);
            // The machine goes from 1 to 2 at 0.3 s, and from 2 to 3 at 0.9 s. The snapshot at 0.5
            // s falls between them, so one change has to be remembered and the other one has yet
            // to come.
            machine->AddThresholdTransition(1, 2, time, 0.3, 1e-4, true);
            machine->AddThresholdTransition(2, 3, time, 0.9, 1e-4, true);
            for (const int state : {1, 2, 3})
                machine->AddStateParameter(state, motor, P_Target, formulas.CreateRealConstant(state));
            // The machine is built for the solver once its states, transitions and parameters are
            // complete.
            ASSERT_EQ(machine->BuildController(scene->solver), 0);
        }
        first.Run(0.5);
        first.solver->SaveState(file.GetPath());
        second.solver->LoadState(file.GetPath());
        // The second scene has not run yet. Without the loaded state its machine would still be in
        // state 1.
        EXPECT_EQ(machine->GetStateVariable()->Eval(), 2.0);
        // The first run ends at 0.7 s, still in state 2. The second ends at 1.2 s and takes both
        // machines across the change at 0.9 s.
        for (const double time : {0.2, 0.5}) {
            first.Run(time);
            second.Run(time);
            ExpectSameMotion(first, second, 1e-12);
        }
        EXPECT_EQ(machine->GetStateVariable()->Eval(), 3.0);
    }
}

/// One body is on its way, and another one is held where it has got to, alone and in a mechanism.
TEST(Snapshots, KnowWhereBodiesAreTakenTo) {
    // With 0 steps the state is saved before the moves have had any effect, with 1 step when they
    // are under way.
    for (const int nbSteps : {0, 1}) {
        const File file;
        Scene first, second;
        for (Scene* scene : {&first, &second}) {
            scene->solver->EnableRRMode();
            BuildPendulum(*scene);
            scene->Ball(0.1, 1.0, {0, 3, 0});
        }
        TYVDynKeyframedController* moves = first.Keep(first.solver->GetKeyframedController());
        for (const int body : {1, 2}) {
            // Body 2 is the ball, which was added after the pendulum's two bodies. It starts at
            // (0, 3, 0) and is sent to (0.4, 3.1, 0.3).
            const double target[] = {0.4, body == 2 ? 3.1 : 0.0, 0.3};
            ASSERT_EQ(moves->AddCoGToPointMove(first.solver->GetPhysical(body), target, true, 1e3, -1.0), 0);
        }
        first.Run(0.01 * nbSteps);
        // Both moves must still be there when the state is saved, or the test would show nothing.
        ASSERT_EQ(moves->GetNbActions(), 2);
        first.solver->SaveState(file.GetPath());
        second.solver->LoadState(file.GetPath());
        EXPECT_TRUE(second.messages.entries.empty());
        for (int i = 0; i < 5; ++i) {
            first.Run(0.01);
            second.Run(0.01);
            ExpectSameMotion(first, second, 1e-12);
        }
        // No move was ever given to the second scene. It has followed the first one by the loaded
        // state, which leaves no actions in its controller.
        EXPECT_EQ(second.Keep(second.solver->GetKeyframedController())->GetNbActions(), 0);
    }
}

/// The hand drags a box and a door on, while a heavy block and a weight in the doorway hold them back.
TEST(Snapshots, KnowWhatHoldsBackWhomTheHandLeads) {
    for (const bool losesVelocities : {false, true}) {
        SCOPED_TRACE(losesVelocities ? "special mode" : "");
        const File file;
        Scene first({.gravity = {}}), second({.gravity = {}});
        for (Scene* scene : {&first, &second}) {
            scene->solver->EnableRRMode();
            scene->solver->SetSpecialMode(losesVelocities);
            // The order of building fixes the indices used below: the box is body 0, the heavy
            // block 1 and the door 2. The block begins 0.05 beyond the box's face, and the weight
            // 0.05 beyond the door's, so the first steps are free and the later ones are held
            // back.
            scene->Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0});
            scene->Box({0.1, 0.1, 0.1}, 50.0, {0.25, 0, 0});
            TYVDynRigidBody* door = scene->Box({0.5, 0.05, 0.5}, 5.0, {0.5, 3, 0});
            scene->Hinge(Ground(*scene), door, {0, 3, 0}, {0, 0, 1});
            scene->Box({0.1, 0.1, 0.1}, 50.0, {0.8, 3.2, 0});
        }
        int nbSteps = 0;
        // Gives both moves their goal for the current step and takes that step. The goals advance
        // by 0.01 with nbSteps, which is shared, so the caller counts up before it calls.
        const auto lead = [&](Scene& scene) {
            TYVDynKeyframedController* moves = scene.Keep(scene.solver->GetKeyframedController());
            const double way = 0.01 * nbSteps, box[] = {way, 0, 0}, door[] = {0.5, 3.0 + way, 0};
            ASSERT_EQ(moves->AddCoGToPointMove(scene.solver->GetPhysical(0), box, true, 1e3, -1.0), 0);
            ASSERT_EQ(moves->AddCoGToPointMove(scene.solver->GetPhysical(2), door, true, 1e3, -1.0), 0);
            scene.Run(0.01);
        };
        // Each round takes two steps. In the first one only the first scene is led, and the second
        // gets the result from the file. In the next one both are led to the same goal. The 20
        // rounds pass from free motion to contact.
        while (nbSteps < 40) {
            ++nbSteps;
            lead(first);
            first.solver->SaveState(file.GetPath());
            second.solver->LoadState(file.GetPath());
            ++nbSteps;
            lead(first);
            lead(second);
            ExpectSameMotion(first, second, 1e-12);
        }
    }
}

/// A motor turns a wheel by ten radians; after a turn and a half it knows how many are left.
TEST(Snapshots, KnowHowOftenMotorsHaveTurned) {
    const File file;
    Scene first, second;
    for (Scene* scene : {&first, &second}) {
        scene->solver->EnableRRMode();
        TYVDynRigidBody* wheel = scene->Rod(1.0, {0, 0, 0});
        auto* motor = scene->Keep(scene->Factory()->CreatePhysicalMotorController());
        const double point[] = {0, 0, 0}, axis[] = {0, 0, 1};
        motor->SetControlledPhysical(wheel, eDofType_Rz, point, axis, Ground(*scene));
        motor->SetMotorType(TYVDyn_PositionMotor);
        // From its pose alone a wheel that has turned by 9.4 rad looks like one that has turned by
        // 3.1. The motor would then see 6.9 rad ahead instead of 0.6, so the number of whole turns
        // has to be in the state.
        motor->SetTargetAndMaxForce(10.0, 1.0);
        scene->solver->AddPhysicalController(motor);
    }
    first.Run(1.3);
    first.solver->SaveState(file.GetPath());
    second.solver->LoadState(file.GetPath());
    EXPECT_TRUE(second.messages.entries.empty());
    first.Run(0.5);
    second.Run(0.5);
    ExpectSameMotion(first, second, 1e-12);
}

/// A motor lowers a carriage with a light hand to a millimetre above the floor, where steps are taken in another way.
struct Lift : Scene {
    // The floor is the fixed body of the guide as well as what the hand comes close to. The motor
    // acts on the guide's degree of freedom 0, the way along z.
    Lift() {
        solver->EnableRRMode();
        TYVDynRigidBody *ground = Floor(), *carriage = Rod(20.0, {0, 0, 2}),
                        *hand = Box({0.02, 0.02, 0.02}, 0.5, {0, 0, 0.071});
        TYVDynJoint* guide = Join(Factory()->CreateSliderJoint(ground, carriage), {0, 0, 2}, {0, 0, 1});
        solver->AddJoint(Keep(Factory()->CreateRigidJoint(carriage, hand)));
        motor->SetJoint(guide, 0);
        motor->SetMotorType(TYVDyn_PositionMotor);
        solver->AddDofController(motor);
    }
    // Sets the goal for one step and takes that step, so the caller can save the state between any
    // two of them.
    void Go(int step) {
        // The goal sinks by a millimetre per step and stays at -0.05 from step 50 on. The hand's
        // centre is then at 0.071 - 0.05 = 0.021 and its underside, 0.02 lower, at 0.001.
        motor->SetTargetAndMaxForce(-0.001 * std::min(step, 50), 1000.0);
        solver->Simulate();
    }

    // An initializer runs after the base class is complete and before the constructor's body, so
    // the motor can use the scene's factory and is there when the constructor sets it up.
    TYVDynDofMotorController* motor = Keep(Factory()->CreateDofMotorController());
};

// What is compared is the force that the motor used, not the motion, since two lifts may stand
// alike and still divide the load differently. The last ten steps hold the goal still.
TEST(Snapshots, KnowWhatMotorsHold) {
    const File file;
    Lift first;
    for (int step = 1; step <= 60; ++step) {
        first.solver->SaveState(file.GetPath());
        // A new lift stands at its start, so it can agree at step 50 only by what it has loaded.
        Lift second;
        second.solver->LoadState(file.GetPath());
        first.Go(step);
        second.Go(step);
        ASSERT_NEAR(first.motor->GetForceUsed(), second.motor->GetForceUsed(), 1e-9) << step;
    }
}

/// A spring winds up while its body goes round and round.
TEST(Snapshots, KnowHowOftenBodiesHaveGoneRoundTheirCurve) {
    const File file;
    // The unit circle in the x-y plane, run through once from 0 to 2 pi. It is declared before the
    // scenes because their joints keep using it until they are gone.
    HostCurve circle;
    circle.cosine = {1, 0, 0};
    circle.sine = {0, 1, 0};
    circle.end = 2.0 * std::numbers::pi;
    circle.closed = true;
    Scene first({.gravity = {}}), second({.gravity = {}});
    TYVDynJoint* joint = nullptr;
    // The first scene comes last so that joint is left pointing to its joint, whose turns are read
    // below.
    for (Scene* scene : {&second, &first}) {
        scene->solver->EnableRRMode();
        TYVDynRigidBody* bead = scene->Rod(1.0, {1, 0, 0});
        auto* onCurve = scene->Keep(scene->Factory()->CreatePointCurveJoint(bead, Ground(*scene)));
        onCurve->SetAnchorPoint(1, 0, 0);
        onCurve->SetCurve(&circle);
        scene->solver->AddJoint(onCurve);
        joint = onCurve;
        TYVDynDofSpring* spring = scene->Keep(scene->Factory()->CreateDofSpring(onCurve, 0));
        spring->SetStiffness(0.2);
        scene->solver->AddSpring(spring);
        // The bead starts along the circle's tangent at 10 m/s. Against a spring of 0.2 and with a
        // mass of 1 it gets about 17 rad in 2 s, between two and three turns.
        scene->SetVelocity(bead, {0, 10, 0});
    }
    first.Run(2.0);
    double turned = 0.0, rate = 0.0, acceleration = 0.0;
    joint->GetDofValues(0, turned, rate, acceleration);
    // More than two full turns, so the place on the curve no longer tells how far the spring is
    // wound.
    EXPECT_GT(turned, 4.0 * std::numbers::pi);
    first.solver->SaveState(file.GetPath());
    second.solver->LoadState(file.GetPath());
    first.Run(0.5);
    second.Run(0.5);
    ExpectSameMotion(first, second, 0.0);
}

/// A pendulum that is followed goes back to before it had a motor.
TEST(Snapshots, ForgetMotorsThatCameLater) {
    Scene scene({.step = 0.01});
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(TYVDyn_DASSL);
    TYVDynRigidBody* bob = scene.Rod(1.0, {0.5, 0, 0});
    TYVDynHingeJoint* hinge = scene.Hinge(Ground(scene), bob, {0, 0, 0}, across);
    scene.Run(0.2);
    const auto snapshot = scene.solver->BuildGraphDataModel();
    scene.Run(0.2);
    // The place at 0.4 s without a motor, which the replay from 0.2 s has to reach again.
    const Vector place = scene.Position(bob);
    hinge->SetMotor(2.0, 5.0);
    scene.Run(0.1);
    // The motor is set back by hand before the rebuild, so the replay can differ from the first
    // run only by what the motor has left behind in the solver.
    hinge->SetMotor(0.0, 0.0);
    ASSERT_TRUE(scene.solver->RebuildFromGraphDataModel(snapshot));
    scene.Run(0.2);
    EXPECT_LE((scene.Position(bob) - place).Norm(), 1e-9);
}

/// Two bodies that a torque whirls about; a formula lets them go for a while, and the joint then holds them as they
/// stand.
struct Whirl {
    using Join = TYVDynJoint* (*)(Whirl&, TYVDynRigidBody*, TYVDynRigidBody*);

    // Builds the bodies, lets join make the joint between them, and adds it. The joint is disabled
    // between the times off and on; before and after that it holds.
    Whirl(Join join, double off, double on) {
        scene.solver->EnableRRMode();
        TYVDynRigidBody *a = scene.Rod(1.0, {0, 0, 0.1}), *b = scene.Rod(1.0, {0.5, 0, 0});
        scene.SetVelocity(a, {0.3, 0.1, 2}, {3, -2, 1});
        scene.SetVelocity(b, {0, 0, 2}, {9, -2, 1.5});
        TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(b));
        force->SetTorque(0.1, 0.05, -0.1);
        scene.solver->AddForce(force);
        wire.start = {0, 0, 0.2};
        wire.along = {0.3, 0, 0.1};
        wire.cosine = {0, 0, 0.2};
        wire.sine = {0, 0.2, 0};
        wire.begin = -20.0;
        wire.end = 20.0;
        TYVDynJoint* joint = join(*this, a, b);
        scene.solver->AddJoint(scene.Keep(joint));
        // A weld has no degree of freedom, and the index of the last one would be -1. The later
        // time of release does without a spring too.
        if (joint->GetNbDof() > 0 && off < 0.5) {
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, joint->GetNbDof() - 1));
            spring->SetStiffness(0.5);
            scene.solver->AddSpring(spring);
        }

        VEQKJVariable* time = formulas.CreateVariable();
        scene.solver->MapOuputParamValue(O_Time, time);
        joint->MapOuputParamValue(P_Enabled, nullptr);
        TYVDynParamController* controller = scene.Keep(scene.Factory()->CreateParamController());
        controller->SetParameter(joint->GetParamVarForExpression(P_Enabled));
        // Enabled means time < off or on < time. With 0.2 and 0.3 the joint lets go for a tenth of
        // a second and then holds the bodies in the pose they have reached.
        controller->SetExpression(scene.Keep(scene.Factory()->CreateExpression(
            formulas.CreateOr(formulas.CreateLess(time, formulas.CreateRealConstant(off)),
                              formulas.CreateLess(formulas.CreateRealConstant(on), time)))));
        scene.solver->AddParamController(controller);
    }

    VEQKJFactory formulas;  // outlive the solver, as do curve and surface
    HostCurve wire;
    HostSphere globe{0.5};
    HostSphere::Place top{0.0, 1.5};
    Scene scene;
};

// Runs each kind of joint through a release and a return, once with both before the snapshot, once
// with the snapshot in between.
TEST(Snapshots, KnowHowJointsHoldOn) {
    using Body = TYVDynRigidBody*;
    // The lambdas capture nothing, so they convert to plain function pointers. They set up a joint
    // and return it; the constructor of Whirl keeps it and adds it to the solver.
    const struct {
        const char* name;
        Whirl::Join join;
    } kinds[] = {
        {"weld", [](Whirl& w, Body a, Body b) -> TYVDynJoint* { return w.scene.Factory()->CreateRigidJoint(a, b); }},
        {"ball",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* { return w.scene.Factory()->CreatePointToPointJoint(a, b); }},
        {"universal",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* {
             TYVDynUniversalJoint* joint = w.scene.Factory()->CreateUniversalJoint(a, b);
             joint->SetFirstAxis(0, 1, 0);
             joint->SetSecondAxis(0, 0, 1);
             return joint;
         }},
        {"screw",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* {
             TYVDynScrewJoint* joint = w.scene.Factory()->CreateScrewJoint(a, b);
             joint->SetAxisDirection(1, 0, 0.2);
             joint->SetPitch(0.1);
             return joint;
         }},
        {"cone",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* {
             TYVDynPointConeCoincidenceJoint* joint = w.scene.Factory()->CreatePointConeCoincidenceJoint(a, b);
             joint->SetFirstPoint(0.1, 0.1, -0.2);
             joint->SetConeParameters(0, 0, 0.2);
             joint->SetFirstDirection(0, 0, 1);
             return joint;
         }},
        {"distance",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* {
             TYVDynPointPointDistanceJoint* joint = w.scene.Factory()->CreatePointPointDistanceJoint(a, b, 0.3);
             joint->SetFirstPoint(0, 0, 0);
             joint->SetSecondPoint(0.3, 0, 0);
             return joint;
         }},
        {"along a curve",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* {
             TYVDynSlideCurveJoint* joint = w.scene.Factory()->CreateSlideCurveJoint(a, b);
             // This is the wire's point at 0: the start at z = 0.2 plus the cosine part of 0.2.
             joint->SetAnchorPoint(0, 0, 0.4);
             joint->SetCurve(&w.wire);
             return joint;
         }},
        {"point on a surface",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* {
             TYVDynPointSkinJoint* joint = w.scene.Factory()->CreatePointSkinJoint(a, b);
             // The point lies on a sphere of radius 0.5 about the origin, as 0.09 + 0.16 = 0.25.
             joint->SetAnchorPoint(0.3, 0, 0.4);
             joint->SetSkin(&w.globe, &w.top);
             return joint;
         }},
        {"plane on a surface",
         [](Whirl& w, Body a, Body b) -> TYVDynJoint* {
             TYVDynPlaneSkinTangencyJoint* joint = w.scene.Factory()->CreatePlaneSkinTangencyJoint(a, b);
             joint->SetFirstPoint(0, 0, 0.5);
             joint->SetNormal(0, 0.1, 1);
             joint->SetSkin(&w.globe, &w.top);
             return joint;
         }},
    };
    for (const auto& [name, join] : kinds) {
        for (const double off : {0.2, 0.65}) {  // before the snapshot at 0.7 s, or until after it
            SCOPED_TRACE(testing::Message() << name << ", off at " << off);
            const File file;
            // With off = 0.65 the joint comes back at 0.75 s, so at the snapshot it is disabled.
            // The second scene then has to enable it at the same moment as the first.
            Whirl first(join, off, off + 0.1), second(join, off, off + 0.1);
            first.scene.Run(0.7);
            first.scene.solver->SaveState(file.GetPath());
            second.scene.solver->LoadState(file.GetPath());
            first.scene.Run(0.5);
            second.scene.Run(0.5);
            // A joint that comes back later chooses its coordinates only then, by what its massless bodies have done.
            ExpectSameMotion(first.scene, second.scene, off < 0.5 ? 1e-9 : 1e-4);
        }
    }
}

/// Things that the host uses anew get back what was theirs, not what was in their place of some list.
TEST(Snapshots, KnowWhoseStateTheyHold) {
    for (const bool isExchanged : {false, true}) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *arm = scene.Rod(1.0, {0.5, 0, 5}), *door = scene.Rod(2.0, {0.5, 0, 8});
        TYVDynJoint* hinges[] = {scene.Hinge(Ground(scene), arm, {0, 0, 5}, across),
                                 scene.Hinge(Ground(scene), door, {0, 0, 8}, across)};
        std::vector<TYVDynRigidBody*> bodies{arm, door};
        for (int i = 0; i < 4; ++i) {
            bodies.push_back(scene.Ball(0.1, 1.0 + i, {0, 2.0 + i, 0}));
            scene.SetVelocity(bodies.back(), {0.1 * (i + 1), 0, 0});
        }
        scene.SetVelocity(arm, {0, 0, 0.5}, {0, -1, 0});
        scene.Run(1.0);
        const auto snapshot = scene.solver->BuildGraphDataModel();
        std::vector<Vector> places;
        for (const TYVDynRigidBody* body : bodies)
            places.push_back(scene.Position(body));
        // The hinges go before the arm that one of them holds, and come back after it.
        for (TYVDynJoint* hinge : hinges)
            scene.solver->RemoveJoint(hinge);
        for (const int i : {4, 0, 2})
            scene.solver->RemovePhysical(bodies[i]);
        scene.Run(0.1);
        // The bodies return in another order than they had, so their places in the solver's list
        // no longer match the snapshot's. In the exchanged case bodies[4] stays out.
        for (const int i : {2, 4, 0}) {
            if (i != 4 || !isExchanged) scene.solver->AddPhysical(bodies[i]);
        }
        if (isExchanged) scene.Ball(0.1, 3.0, {0, 0, -5});
        for (const int i : {1, 0})
            scene.solver->AddJoint(hinges[i]);
        scene.Run(0.1);
        EXPECT_EQ(scene.solver->RebuildFromGraphDataModel(snapshot), !isExchanged);
        // After a refusal there are no restored places to look for, so the loop does nothing in
        // the exchanged case.
        for (std::size_t i = 0; i < bodies.size() && !isExchanged; ++i)
            EXPECT_NEAR((scene.Position(bodies[i]) - places[i]).Norm(), 0.0, 1e-12) << "body " << i;
    }
}

/// The host has taken some of them out and in again, which changes their places in every list.
TEST(Snapshots, KnowJointsSpringsAndMotorsThatHaveBeenAway) {
    Scene first, second;
    std::vector<TYVDynJoint*> links;
    std::vector<TYVDynTorsionSpring*> springs;
    std::vector<TYVDynPhysicalMotorController*> motors;
    for (Scene* scene : {&first, &second}) {
        scene->solver->EnableRRMode();
        // The lists are emptied for each scene, so after the loop they hold the things of the
        // second one, which are taken out and put back below.
        links.clear();
        TYVDynRigidBody *ground = Ground(*scene), *left = scene->Rod(1.0, {0, 0, 0.5}),
                        *top = scene->Rod(2.0, {0.5, 0, 1}), *right = scene->Rod(1.0, {1, 0, 0.5});
        links = {scene->Hinge(ground, left, {0, 0, 0}, across), scene->Hinge(left, top, {0, 0, 1}, across),
                 scene->Hinge(top, right, {1, 0, 1}, across), scene->Hinge(ground, right, {1, 0, 0}, across)};
        scene->SetVelocity(left, {0.5, 0, 0}, {0, 1, 0});
        springs.clear();
        motors.clear();
        // Two wheels and two tables with different speeds and goals, so that springs or motors
        // that got each other's state would show. In 1.3 s the wheels can make more than one turn,
        // so their springs have turns to remember.
        for (const double speed : {10.0, -20.0}) {
            const Vector at = {0, speed, 0};
            TYVDynRigidBody* wheel = scene->Rod(1.0, at);
            scene->Hinge(ground, wheel, at, {0, 0, 1});
            scene->SetVelocity(wheel, {}, {0, 0, speed});
            springs.push_back(scene->Keep(scene->Factory()->CreateTorsionSpring(ground, wheel)));
            springs.back()->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
            springs.back()->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
            springs.back()->SetStiffness(0.01);
            scene->solver->AddSpring(springs.back());
            TYVDynRigidBody* table = scene->Rod(1.0, at + Vector{5, 0, 0});
            motors.push_back(scene->Keep(scene->Factory()->CreatePhysicalMotorController()));
            const double point[] = {5 * scene->GetMetre(), speed * scene->GetMetre(), 0}, axis[] = {0, 0, 1};
            motors.back()->SetControlledPhysical(table, eDofType_Rz, point, axis, ground);
            motors.back()->SetMotorType(TYVDyn_PositionMotor);
            motors.back()->SetTargetAndMaxForce(speed, 5.0);
            scene->solver->AddPhysicalController(motors.back());
        }
        scene->Run(1.3);
    }
    const auto snapshot = second.solver->BuildGraphDataModel();
    // What is removed and added again goes to another place in its list. The snapshot was taken
    // before that, so it has to be matched by the things themselves and not by their positions.
    for (const int i : {1, 0}) {
        second.solver->RemoveJoint(links[i]);
        second.solver->AddJoint(links[i]);
    }
    second.solver->RemoveSpring(springs[0]);
    second.solver->AddSpring(springs[0]);
    second.solver->RemovePhysicalController(motors[0]);
    second.solver->AddPhysicalController(motors[0]);
    // A step away from the snapshot makes sure that the rebuild has something to undo.
    second.Run(0.1);
    ASSERT_TRUE(second.solver->RebuildFromGraphDataModel(snapshot));
    first.Run(0.5);
    second.Run(0.5);
    ExpectSameMotion(first, second, 1e-12);
}

/// In millimetres, which the library scales by ten.
TEST(Snapshots, CanBeReadInTheUnitsOfTheHost) {
    Scene scene({.gravity = {}, .metre = 1000.0, .scaleDistance = 10.0});
    scene.solver->EnableRRMode();
    TYVDynRigidBody *rail = scene.Rod(1.0, {0, 0, 1}), *sledge = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 3});
    rail->SetFixed(true);
    sledge->SetUniqueStringId("sledge");
    scene.Join(scene.Factory()->CreateSliderJoint(rail, sledge), {0, 0, 3}, {1, 0, 0});
    scene.SetVelocity(sledge, {0.5, 0, 0}, {});
    scene.Run(0.1);
    const std::shared_ptr<VEQDynGraphDataModel> model = scene.solver->BuildGraphDataModel(/*inHostUnits*/ true);
    ASSERT_EQ(model->nodes.size(), 2u);
    ASSERT_EQ(model->joints.size(), 1u);
    const VEQDynJointDataModel& record = model->joints[0];
    EXPECT_EQ(record.jointType, eSlider);
    // At 0.5 m/s the sledge has gone 0.05 m in 0.1 s, which is 50 in millimetres, and its speed
    // reads 500. The library's own scale of ten must not show.
    EXPECT_NEAR(record.dofValues0[0], 50.0, 1e-6);
    EXPECT_NEAR(record.dofValues1[0], 500.0, 1e-6);
    // The joint is at z = 3 m and the rail's centre at 1 m, so in the rail's frame it is at 2000.
    EXPECT_NEAR(record.frameA[2], 2000.0, 1e-6);
    // The sledge was the second body given to the joint, hence bodyB, which is an index into the
    // nodes.
    const VEQDynGraphDataModel::Node& node = model->nodes[static_cast<std::size_t>(record.bodyB)];
    EXPECT_STREQ(node.name.str(), "sledge");
    EXPECT_NEAR(node.position[0], 50.0, 1e-6);
    EXPECT_NEAR(node.position[2], 3000.0, 1e-6);
    EXPECT_NEAR(node.rotation[0], 1.0, 1e-12);
    // A copy is refused although its contents are equal, while the very object that the solver has
    // built is accepted.
    EXPECT_FALSE(scene.solver->RebuildFromGraphDataModel(std::make_shared<VEQDynGraphDataModel>(*model)));
    EXPECT_TRUE(scene.solver->RebuildFromGraphDataModel(model));
}

// Tries the file of one pendulum on scenes that differ in one respect each, then damaged files on
// a scene that fits. A refusal has to be reported once and must leave the scene as it was.
TEST(Snapshots, RefuseWhatDoesNotFit) {
    const File file;
    Scene source, target, larger, other({.scaleDistance = 10.0});
    for (Scene* scene : {&source, &target, &larger, &other}) {
        scene->solver->EnableRRMode();
        BuildPendulum(*scene);
    }
    larger.Ball(0.1, 1.0, {0, 0, 3});
    source.Run(0.3);
    source.solver->SaveState(file.GetPath());
    const std::string whole = file.Read();

    // Built like the target and never loaded, to show what the target should look like after the
    // refusals.
    Scene untouched;
    untouched.solver->EnableRRMode();
    BuildPendulum(untouched);
    // The messages are cleared first, so the count belongs to this one attempt.
    const auto expectRefusal = [&](Scene& scene) {
        scene.messages.entries.clear();
        scene.solver->LoadState(file.GetPath());
        EXPECT_EQ(scene.messages.entries.size(), 1u);
    };
    // It has as many bodies and joints as the pendulum, but a slider instead of the hinge.
    Scene sliding;
    sliding.solver->EnableRRMode();
    sliding.Join(sliding.Factory()->CreateSliderJoint(Ground(sliding), sliding.Rod(1.0, {0.5, 0, 0})), {0, 0, 0},
                 across);
    for (Scene* scene : {&larger, &other, &sliding})
        expectRefusal(*scene);
    // An empty file, half of one, and one that lacks just its last byte.
    for (const std::size_t size : {std::size_t{0}, whole.size() / 2, whole.size() - 1}) {
        file.Write(whole.substr(0, size));
        expectRefusal(target);
    }
    std::string damaged = whole;
    // A single flipped bit, with the length unchanged, has to be noticed too.
    damaged[whole.size() / 3] ^= 1;
    file.Write(damaged);
    expectRefusal(target);
    // Four attempts have failed by now, and none may have moved the target in the least.
    ExpectSameMotion(target, untouched, 0.0);
    // The intact file is accepted in the end, which shows that the refusals were due to the damage
    // and have not harmed the target.
    file.Write(whole);
    target.solver->LoadState(file.GetPath());
    ExpectSameMotion(target, source, 0.0);
}

}  // namespace
