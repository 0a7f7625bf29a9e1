/*
 * Puts the solver before mechanisms that it cannot move, or can move only with difficulty, and
 * checks the result of the step, the messages to the host and the motion afterwards. A table of
 * situations drives the first test: each is arranged on a Mechanism, stepped once, compared with
 * the messages it should give, mended and run on. Later tests replace the receiver of messages by
 * one that acts while the solver is still in a call, even by releasing that solver. There the
 * receiver is declared before the scene, so that it outlives it, and is set before the new solver
 * is created.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tests/Host/HostCurve.h"
#include "tests/Host/Scene.h"

// What the host hears of mechanisms that are singular, contradictory or too much, and that they go on when it has
// mended them.

namespace {

/// A rod on a hinge of the ground. It falls.
struct Mechanism : Scene {
    // The ground is fixed and the hinge lies at the origin, between it and the rod that starts
    // level. Situations add to this, so whatever they arrange acts on a rod that would otherwise
    // fall.
    explicit Mechanism(const Setup& setup) : Scene(setup) {
        solver->EnableRRMode();
        ground = Rod(1.0, {-0.5, 0, 0});
        ground->SetFixed(true);
        rod = Rod(1.0, {0.5, 0, 0});
        hinge = Hinge(ground, rod, {0, 0, 0}, across);
    }
    TYVDynDofMotorController* AddMotor(TYVDynJoint* joint, double speed, double maximum) {
        auto* motor = Keep(Factory()->CreateDofMotorController());
        motor->SetJoint(joint, 0);
        motor->SetTargetAndMaxForce(speed, maximum);
        solver->AddDofController(motor);
        // Returned so that a situation can switch the motor off again in its mend.
        return motor;
    }
    /// A second hinge, between the rod's far end and a place on the ground that this may not reach.
    void HoldFarEnd(double gap) {
        // The hinge is made where both bodies meet, then its frame on the rod is moved. With a gap
        // of 0 it stays at the rod's end, 0.5 from the centre; with 0.2 it lies at 0.7, which no
        // place of the rod can bring onto the first hinge and this one at once. The frame takes
        // the host's units, hence the factor.
        TYVDynHingeJoint* second = Hinge(ground, rod, {1, 0, 0}, across);
        second->GetFrameB()->SetPosition(GetMetre() * (0.5 + gap), 0, 0);
        // The function refers to this very object, so a Mechanism must stay where it was made.
        mend = [this, second] { solver->RemoveJoint(second); };
    }

    static constexpr Vector across = {0, 1, 0};
    TYVDynRigidBody *ground, *rod;
    TYVDynHingeJoint* hinge;
    // Does nothing by default, for situations that pass or that leave the rod free to fall. An
    // arrangement that holds the rod has to set it.
    std::function<void()> mend = [] {};
};

// One row of the table: how to arrange the mechanism and what its first step must give.
struct Situation {
    const char* name;
    std::function<void(Mechanism&)> arrange;
    unsigned status;
    std::vector<MessageLog::Entry> messages;  // of the first step, by their beginnings
    // Compared with the height of the rod after that one step, not with the status: a step can
    // succeed and leave the rod in place.
    bool moves;                               // in spite of everything
    bool isInMetres = false;                  // only then: motors are as strong as numbers in the host's units can tell

    // Lets the test framework print the name of a situation where it would otherwise print its
    // bytes.
    friend std::ostream& operator<<(std::ostream& out, const Situation& s) { return out << s.name; }
};

constexpr auto done = TYVDynSolver::done, failed = TYVDynSolver::motionFailed;
// Texts are compared letter by letter up to the end of what stands here, so the spelling must stay
// as the solver gives it.
const MessageLog::Entry noResolution = {TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_FAILED,
                                        "ForwardDynamicsLagrangian errro in resolution ", nullptr};
const MessageLog::Entry noSolution = {
    TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_LCP_CANNOT_FIND_A_SOLUTION,
    "The LCP solver cannot find a valid numerical solution the reason can be:\n              \t- A motor try", nullptr};

// The rows copy the two entries above when the program starts. Objects in one file are initialised
// in the order of their definition, so those entries have to come first.
const Situation situations[] = {
    {"the same hinge twice",
     [](Mechanism& m) {
         // The second hinge takes no freedom that the first has not taken already. The solver must
         // cope with the surplus equations without a word and let the rod fall.
         m.Hinge(m.ground, m.rod, {0, 0, 0}, m.across);
     },
     done,
     {},
     true},
    {"hinges that lock each other", [](Mechanism& m) { m.HoldFarEnd(0.0); }, done, {}, false},
    {"hinges too far apart",
     [](Mechanism& m) { m.HoldFarEnd(0.2); },
     failed,
     {{TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN, "This joint ", nullptr}, noResolution},
     false},
    {"all fixed",
     [](Mechanism& m) {
         m.rod->SetFixed(true);
         m.mend = [&m] { m.rod->SetFixed(false); };
     },
     done,
     {},
     false},
    {"a force without bounds",
     [](Mechanism& m) {
         // The number itself is finite, but its square is beyond what a double can hold. No mend
         // is given, so the rod must fall in the following steps: the impulse must not outlast the
         // step that failed.
         const double point[] = {m.GetMetre(), 0, 0}, impulse[] = {0, 0, 1e300};
         m.solver->AddForceAtPoint(m.rod, point, impulse, true);
     },
     failed,
     {noResolution},
     false},
    {"a body without mass at the end",
     [](Mechanism& m) {
         TYVDynRigidBody* light = m.Rod(1.0, {1.5, 0, 0});
         // The mass is taken away after the rod has been made, since the scene builds its rods
         // with one. The first rod still has its own and can move.
         light->GetInertia()->SetMass(0.0);
         m.Hinge(m.rod, light, {1, 0, 0}, m.across);
     },
     done,
     {{TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_INERTIA, "Inertia null or less than 0", nullptr},
      {TYVDynMessageLevel_ERROR, TYVDynMessageID_INVALID_INERTIA, "Invalid inertia, solve is not safe", nullptr}},
     true},
    {"a motor that no stop can hold",
     [](Mechanism& m) {
         // The limit lies at the angle where the rod starts, and the motor drives against it with
         // a torque so large that the other numbers vanish beside it in rounding. The mend removes
         // both, so that only the weight acts afterwards.
         m.hinge->SetUpperLimit(0.0, 0.0);
         auto* motor = m.AddMotor(m.hinge, 1.0, 1e20);
         m.mend = [&m, motor] {
             motor->SetEnabled(false);
             m.hinge->RemoveUpperLimit();
         };
     },
     done,
     {noSolution},
     false,
     true},
    {"a motor in a dead centre",
     [](Mechanism& m) {
         // Rod, link and piston lie in one line, with hinges at x = 1 and x = 2. A push along that
         // line has no lever about the first hinge, so the motor cannot turn the rod.
         TYVDynRigidBody *link = m.Rod(1.0, {1.5, 0, 0}), *piston = m.Rod(1.0, {2.5, 0, 0});
         m.Hinge(m.rod, link, {1, 0, 0}, m.across);
         m.Hinge(link, piston, {2, 0, 0}, m.across);
         auto* slide = m.Join(m.Factory()->CreateSliderJoint(m.ground, piston), {2, 0, 0}, {1, 0, 0});
         m.AddMotor(slide, -1.0, 100.0);
         // Weight would bend the line and give the motor a lever. The mend brings it back, in the
         // host's units: 9810 for millimetres.
         m.world->SetGravity(0, 0, 0);
         m.mend = [&m, slide] {
             m.world->SetGravity(0, 0, -9.81 * m.GetMetre());
             // Without the slide the piston is free, and the three rods fall as a chain.
             m.solver->RemoveJoint(slide);
         };
     },
     done,
     {{TYVDynMessageLevel_INFO, TYVDynMessageID_SOLVER_RANK_WARNING,
       "Motor equation are removed due to too small numerical value.", nullptr}},
     false},
    {"a parallelogram lying flat",
     [](Mechanism& m) {
         // The crank turns about x = 1 and the coupler joins its end at x = 2 to the rod's end at
         // x = 1. As the four hinges lie in one line, the linkage could go on as a parallelogram
         // or fold the other way: here the equations lose a rank, which the numbers in the message
         // tell.
         TYVDynRigidBody *crank = m.Rod(1.0, {1.5, 0, 0}), *coupler = m.Rod(1.0, {1.5, 0, 0});
         m.Hinge(m.ground, crank, {1, 0, 0}, m.across);
         m.Hinge(m.rod, coupler, {1, 0, 0}, m.across);
         m.Hinge(crank, coupler, {2, 0, 0}, m.across);
     },
     done,
     {{TYVDynMessageLevel_INFO, TYVDynMessageID_SOLVER_RANK_WARNING,
       "Singular Configuration of system : SVD and gauss have different rank result4!=5", nullptr}},
     true},
    {"a gear without one of its joints",
     [](Mechanism& m) {
         TYVDynRigidBody* wheel = m.Rod(1.0, {0.5, 0, 2});
         TYVDynHingeJoint* bearing = m.Hinge(m.ground, wheel, {0, 0, 2}, m.across);
         auto* gear = m.Keep(m.Factory()->CreateGearJoint(m.rod, wheel));
         gear->SetCoupledJoints(m.hinge, bearing);
         m.solver->AddJoint(gear);
         // The gear stays in the solver and refers to a joint that is no longer there. It must
         // then hold nothing, so that the rod falls as if there were no gear.
         m.solver->RemoveJoint(bearing);
     },
     done,
     {{TYVDynMessageLevel_ERROR, TYVDynMessageID_DEV_NULL_POINTER,
       "Cannot find one of the joint associate to a relation joint (gear, rack ,cable, equation ", nullptr}},
     true},
};

/// In each situation the step tells what is wrong, leaves the rod where it was if it cannot move, and lets it fall once
/// the host has mended the mechanism.
class Messages : public testing::TestWithParam<Situation> {};
// Makes a test of each row, so that one failing situation does not hide the others.
INSTANTIATE_TEST_SUITE_P(Hosts, Messages, testing::ValuesIn(situations));

TEST_P(Messages, TellWhatIsWrongUntilTheHostMendsIt) {
    const Situation& situation = GetParam();
    for (const Scene::Setup& setup : {Scene::Setup(), {.step = 0.02, .metre = 1000.0}, {.scaleDistance = 10.0}}) {
        // Leaves only the setup in plain metres for a situation that asks for it.
        if (situation.isInMetres && (setup.metre != 1.0 || setup.scaleDistance != 0.0)) continue;
        SCOPED_TRACE(testing::Message() << "step " << setup.step << ", scale " << setup.scaleDistance);
        Mechanism m(setup);
        situation.arrange(m);
        EXPECT_EQ(m.solver->Simulate(), situation.status);
        // A reference to the growing log, so the comparisons have to be done before the mended
        // mechanism runs on. What was said during the arranging counts too, since nothing empties
        // the log before the step.
        const auto& said = m.messages.entries;
        // An assertion, because the loop below uses one index for both lists.
        ASSERT_EQ(said.size(), situation.messages.size()) << (said.empty() ? "" : said.back().text);
        for (std::size_t i = 0; i < said.size(); ++i) {
            EXPECT_EQ(said[i].level, situation.messages[i].level);
            EXPECT_EQ(said[i].id, situation.messages[i].id);
            // A search backwards from position 0 can only succeed at the very beginning, so this
            // asks whether the text starts with the wanted words.
            EXPECT_EQ(said[i].text.rfind(situation.messages[i].text, 0), 0u) << said[i].text;
        }
        // A free body sinks by about 4.9 times the step squared in one step, so the bound leaves
        // room for a hinged rod and is far above rounding. For a step of 0.02 it is 0.0004.
        EXPECT_EQ(std::abs(m.Position(m.rod).z) > setup.step * setup.step, situation.moves) << m.Position(m.rod).z;
        m.mend();
        m.Run(0.2);
        // A free fall of 0.2 s covers about 0.2 m, so a rod on its hinge gets well below this, and
        // one that is still held does not.
        EXPECT_LT(m.Position(m.rod).z, -0.05);
    }
}

/// A spring that drives what it should damp takes a mechanism beyond all bounds. The step does not take for ever, and
/// says what has stopped it.
TEST(Mechanism, ThatCannotGoOnIsGivenUp) {
    // The long step matters as well: at 10 s there is much more time to follow before the motion
    // is given up.
    for (const double step : {0.01, 10.0}) {
        Mechanism m({.step = step});
        m.solver->SetIntegratorType(TYVDyn_DASSL);
        TYVDynDofSpring* spring = m.Keep(m.Factory()->CreateDofSpring(m.hinge, 0));
        // A negative damping pushes along with the speed, so each gain in speed brings a larger
        // push and the motion grows exponentially.
        spring->SetDamping(-1e6);
        m.solver->AddSpring(spring);
        EXPECT_EQ(m.solver->Simulate(), failed);
        const auto& said = m.messages.entries;
        // The first and the last message are examined apart, so there must be two. What lies
        // between them is left open.
        ASSERT_GE(said.size(), 2u);
        EXPECT_EQ(said.front().level, TYVDynMessageLevel_WARNING);
        EXPECT_EQ(said.front().id, TYVDynMessageID_INTEGRATOR);
        EXPECT_EQ(said.front().text.rfind("DASSL [ ERROR]  Solve At  MSG_TIME", 0), 0u) << said.front().text;
        EXPECT_EQ(said.back().level, TYVDynMessageLevel_FATAL);
        m.solver->RemoveSpring(spring);
        // Nothing is set back by hand. Had the failed step left endless or undefined speeds
        // behind, this one would fail too.
        EXPECT_EQ(m.solver->Simulate(), done);
    }
}

/// A box on a guide falls onto a stop, onto the floor, or for ever.
TEST(Mechanism, TellsWhatEndsItsStepsWhereTheyAreFollowed) {
    for (const char* reason : {"", "CheckOnLimits", "CheckOnCollisions"}) {
        Scene scene;
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(TYVDyn_DASSL);
        // The underside of the box starts at 0.4: it reaches the floor after about 0.29 s, or the
        // stop, 0.2 below the start, after about 0.20 s. Both lie within the 0.5 s of the run.
        TYVDynRigidBody *post = scene.Rod(0.1, {5, 0, 5}), *box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.5});
        post->SetFixed(true);
        TYVDynJoint* guide = scene.Join(scene.Factory()->CreateSliderJoint(post, box), {0, 0, 0.5}, {0, 0, 1});
        // A view, so that the comparisons below look at the letters and not at the addresses.
        const std::string_view wanted = reason;
        if (wanted == "CheckOnLimits") {
            auto* stop = scene.Keep(scene.Factory()->CreateDofLimitController());
            stop->SetJoint(guide, 0);
            stop->SetLimit(-0.2, 0.0, true);
            scene.solver->AddDofController(stop);
        }
        if (wanted == "CheckOnCollisions") scene.Floor();
        scene.Run(0.5);
        int nbOthers = 0, nbSuch = 0;
        // The choice yields one of the two counters itself, which is then raised. A message with
        // the wanted text but another number counts among the others.
        for (const MessageLog::Entry& message : scene.messages.entries)
            ++(message.text == wanted && message.id == TYVDynMessageID_INTEGRATOR ? nbSuch : nbOthers);
        EXPECT_EQ(nbSuch > 0, !wanted.empty()) << reason;
        EXPECT_EQ(nbOthers, 0) << reason;
    }
}

/// A linkage whose host wants no gap at all, which rounding does not allow.
TEST(Mechanism, TellsThatJointsEndItsStepsWhereTheyAreChecked) {
    for (const double tolerance : {1e-6, 0.0}) {
        Mechanism m({});
        m.solver->SetIntegratorType(TYVDyn_DASSL);
        // With no gap allowed, shortening the step never helps. This bound ends the attempts.
        m.solver->SetMinVariableTimeStep(1e-4);
        m.solver->GetConfiguration()->SetDAEOptionFlag(true);
        m.solver->GetConfiguration()->SetLinearTolerance(tolerance);
        // The same in both runs, so that only the tolerance for distances can make the difference.
        m.solver->GetConfiguration()->SetAngularTolerance(1e-6);
        // Three moving rods and four hinges, at the heights 0, 0, 0.7 and 0.1, form a closed loop
        // with one freedom left. Closing it takes rounding, which an open chain could avoid.
        TYVDynRigidBody *second = m.Rod(1.0, {1.5, 0, 0.3}), *third = m.Rod(1.0, {2.5, 0, 0.3});
        m.Hinge(m.rod, second, {1, 0, 0}, m.across);
        m.Hinge(second, third, {2, 0, 0.7}, m.across);
        m.Hinge(third, m.ground, {3, 0, 0.1}, m.across);
        m.Run(0.1);
        const bool isTold = std::ranges::any_of(m.messages.entries, [](const MessageLog::Entry& message) {
            return message.text == "CheckOnJoints" && message.id == TYVDynMessageID_INTEGRATOR;
        });
        EXPECT_EQ(isTold, tolerance == 0.0);
    }
}

/// However its steps were solved in the end: hosts hear only of what they can mend.
TEST(Mechanism, ThatLandsWellTellsNothing) {
    Scene scene({.restitution = 0.3, .step = 1.0 / 60.0});
    scene.solver->EnableRRMode();
    scene.Floor();
    std::vector<TYVDynRigidBody*> boxes;
    for (const double x : {0.0, 0.32, 0.64}) {
        boxes.push_back(scene.Box({0.15, 0.05, 0.05}, 1.0, {x, 0, 0}));
        // The boxes are 0.3 long and 0.32 apart, so the hinge at 0.16 before the new centre lies
        // in the middle of the gap of 0.02.
        if (x > 0.0) scene.Hinge(*(boxes.end() - 2), boxes.back(), {x - 0.16, 0, 0}, {0, 1, 0});
    }
    // Only now, with the hinges in place, is the chain turned. Each box turns about the same point
    // and rises by the same height, so the hinges still fit.
    for (TYVDynRigidBody* box : boxes) {
        box->RotateAroundAxis(0, 0, 0, Degrees(45), 0, 1, 0);
        box->Translate(0, 0, 1.2);
    }
    scene.Run(2.0);
    // The part after the arrows is evaluated only if the check fails, that is when there is a
    // first message to show.
    EXPECT_TRUE(scene.messages.entries.empty()) << scene.messages.entries.front().text;
}

TEST(Mechanism, ThatClampsANutTellsNothing) {
    Scene scene({.step = 0.001});
    scene.solver->EnableRRMode();
    // The nut is a ball whose top lies at 0.03, exactly at the underside of the lever, 0.034 -
    // 0.004. They touch from the start without a blow.
    TYVDynRigidBody *floor = scene.Floor(), *nut = scene.Ball(0.015, 0.01, {0.03, 0, 0.015}),
                    *lever = scene.Box({0.08, 0.01, 0.004}, 0.1, {0.08, 0, 0.034});
    scene.Hinge(floor, lever, {0, 0, 0.034}, {0, 1, 0});
    TYVDynForce* hand = scene.Keep(scene.Factory()->CreateForce(lever));
    hand->SetApplicationPoint(0.15, 0, 0.034);
    // About the hinge, 20 N at 0.15 balance 100 N at 0.03. The nut weighs about 0.1 N, so it bears
    // a thousand times its weight between lever and floor.
    hand->SetForce(0, 0, -20);
    scene.solver->AddForce(hand);
    scene.Run(1.0);
    EXPECT_NEAR(scene.Position(nut).x, 0.03, 0.0005);
    EXPECT_TRUE(scene.messages.entries.empty()) << scene.messages.entries.front().text;
}

/// The host's receiver hears of it, by the names that the host has given; the joint stays out.
TEST(Joint, OfABodyThatIsNotThereIsRefused) {
    Scene scene;
    TYVDynRigidBody *ground = scene.Floor(), *rod = scene.Rod(1.0, {0, 0, 1});
    // The rod still exists for the host, but the solver no longer knows it.
    scene.solver->RemovePhysical(rod);
    ground->SetUniqueStringId("ground");
    rod->SetUniqueStringId("rod");
    TYVDynHingeJoint* hinge = scene.Keep(scene.Factory()->CreateHingeJoint(ground, rod));
    hinge->SetUniqueStringId("elbow");
    scene.solver->AddJoint(hinge);
    ASSERT_EQ(scene.messages.entries.size(), 1u);
    EXPECT_EQ(scene.messages.entries[0].level, TYVDynMessageLevel_ERROR);
    // Compared as a whole, down to the two blanks before the name.
    EXPECT_EQ(scene.messages.entries[0].text,
              "ERROR: TYVDynamics: Joint  elbow [ground<->rod] references an object outside the solver.");
    EXPECT_EQ(scene.solver->GetNbJoints(), 0);
}

/// In the default mode most joints along curves and surfaces let go of their bodies, and say so.
TEST(Joint, ThatNeedsJointCoordinatesSaysSo) {
    HostCurve curve;
    curve.along = {0, 1, 0};
    // Hands the joint back with its own type, so that a row of the table can make it and set its
    // curve in one expression.
    const auto slide = [&](auto* joint) {
        joint->SetCurve(&curve);
        return joint;
    };
    using Make = std::function<TYVDynJoint*(TYVDynFactory&, TYVDynRigidBody*, TYVDynRigidBody*)>;
    // The flag tells whether the joint acts in the default mode as well. Of these, only the first
    // does.
    const std::pair<Make, bool> joints[] = {
        {[&](auto& f, auto* a, auto* b) { return slide(f.CreatePointCurveJoint(a, b)); }, true},
        {[&](auto& f, auto* a, auto* b) { return slide(f.CreatePointCurveJoint2D(a, b)); }, false},
        {[&](auto& f, auto* a, auto* b) { return slide(f.CreateSlideCurveJoint(a, b)); }, false},
        {[&](auto& f, auto* a, auto* b) { return slide(f.CreateSlideCurveJoint2D(a, b)); }, false},
        {[&](auto& f, auto* a, auto* b) { return f.CreateSlideCurveOnCurveJoint(a, b); }, false},
        {[&](auto& f, auto* a, auto* b) { return f.CreatePointSkinJoint(a, b); }, false},
        {[&](auto& f, auto* a, auto* b) { return f.CreatePlaneSkinTangencyJoint(a, b); }, false},
    };
    for (const bool inJointCoordinates : {false, true}) {
        for (const auto& [make, actsInBothModes] : joints) {
            Scene scene;
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = scene.Floor(), *rod = scene.Rod(1.0, {0, 0, 1});
            TYVDynJoint* joint = scene.Keep(make(scene.Factory(), rod, ground));
            SCOPED_TRACE(testing::Message() << "type " << joint->GetJointType() << " in joint coordinates "
                                            << scene.solver->IsRRModeEnabled());
            scene.solver->AddJoint(joint);
            scene.solver->Simulate();
            scene.solver->Simulate();
            const bool isTold = std::ranges::any_of(scene.messages.entries, [](const auto& message) {
                return message.text.starts_with("This joint acts in joint coordinates only");
            });
            // The warning is due only where both hold: the joint needs joint coordinates and the
            // solver does not use them. It must be absent in the other three cases.
            EXPECT_EQ(isTold, !actsInBothModes && !scene.solver->IsRRModeEnabled());
        }
    }
}

/// What cannot move because a force on it knows no bounds is met by others where it stands.
TEST(Mechanism, ThatCannotGoOnThrowsNobodyWhoTouchesIt) {
    // Both are finite. The square of the first would be 1e400, beyond the range of a double; the
    // second itself is within a factor of 200 of the largest one, about 1.8e308.
    for (const double force : {1e200, 1e306}) {
        SCOPED_TRACE(force);
        Scene scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Floor(), *flap = scene.Box({0.5, 0.5, 0.1}, 1.0, {0, 0, 1});
        scene.Hinge(ground, flap, {-0.5, 0, 1}, {0, 1, 0});
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(flap));
        push->SetForce(0, 0, force);
        scene.solver->AddForce(push);
        // The ball starts 0.05 above the flap, whose top is at 1.1, so it comes to lie with its
        // centre at 1.2.
        TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {0.2, 0, 1.25});
        // The force stays, so each step fails anew, while the ball has to be moved all the same.
        for (int i = 0; i < 50; ++i)
            EXPECT_EQ(scene.solver->Simulate(), failed);
        EXPECT_NEAR(scene.Position(flap).z, 1.0, 1e-9);
        EXPECT_NEAR(scene.Position(ball).z, 1.2, 0.05);
    }
}

/// Rods whose hinges contradict each other, and a host that does something where it hears of a hinge that gapes.
struct Gaping : Scene {
    struct Listener : MessageLog {
        // The message is logged and counted before the host acts, so that what the host does can
        // use the count. Its action comes last, because the solver may be gone when it returns.
        void ReceiveMessage(const TYVDynMessage* message) override {
            MessageLog::ReceiveMessage(message);
            if (message->id != TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN) return;
            ++nbGaps;
            // The sender may be taken for this type only because the number of the message was
            // checked above.
            hear(static_cast<const TYVDynJointError*>(message->sender)->joint);
        }
        int nbGaps = 0;
        std::function<void(TYVDynJoint*)> hear;
    };

    explicit Gaping(Listener& listener) {
        Factory()->SetTYVDynMessageReceiver(&listener);
        // Takes the place of the solver that the base has made. It is not handed to Keep, nor are
        // the hinges below: tests release them early, and the destructor releases what is left.
        solver = Factory()->CreateSolver(Keep(Factory()->CreateSolverConfig()));
        solver->SetWorld(world);
        solver->EnableRRMode();
        TYVDynRigidBody* ground = Floor();
        for (int i = 0; i < 20; ++i) {
            TYVDynRigidBody* rod = Rod(1.0, {0.5, 2.0 * i, 5.0});
            // The three hinges want the rod's frame at -0.5, -0.3 and -0.1 from its centre, all at
            // one place of the ground. At most one can have its way, so each of the 20 rods is in
            // contradiction.
            for (const double gap : {0.0, 0.2, 0.4}) {
                TYVDynHingeJoint* hinge = Factory()->CreateHingeJoint(ground, rod);
                hinge->SetAnchorPoint(0.0, 2.0 * i, 5.0);
                hinge->SetAxis(0.0, 1.0, 0.0);
                hinge->GetFrameB()->SetPosition(gap - 0.5, 0.0, 0.0);
                solver->AddJoint(hinge);
                hinges.push_back(hinge);
            }
        }
    }
    ~Gaping() {
        for (TYVDynJoint* hinge : hinges)
            Factory()->Release(hinge);
        Factory()->Release(solver);
    }

    // Those hinges that the destructor still has to release. Whoever releases one earlier must
    // take it out first.
    std::vector<TYVDynJoint*> hinges;
};

TEST(Mechanism, MayBeChangedWhereTheHostHearsOfIt) {
    Gaping::Listener listener;
    Gaping scene(listener);
    listener.hear = [&](TYVDynJoint* hinge) {
        scene.solver->RemoveJoint(hinge);
        // Releases the hinge only if it was still listed, so that none is released twice.
        if (std::erase(scene.hinges, hinge) > 0) scene.Factory()->Release(hinge);
        // At each eighth gap the host steps the solver from within a step, which may in turn
        // report gaps and come back here.
        if (listener.nbGaps % 8 == 0) scene.solver->Simulate();
    };
    for (int i = 0; i < 10; ++i)
        scene.solver->Simulate();
    // Of the 60 hinges at least 20 must have been removed by what the host heard.
    EXPECT_LE(scene.hinges.size(), 40U);
    EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
}

TEST(Mechanism, MayLoseItsSolverWhereTheHostHearsOfIt) {
    for (const bool isLong : {false, true}) {
        Gaping::Listener listener;
        Gaping scene(listener);
        // The exchange leaves a null pointer in the scene, so that later gaps and the destructor
        // do not release the same solver again.
        listener.hear = [&](TYVDynJoint*) { scene.Factory()->Release(std::exchange(scene.solver, nullptr)); };
        isLong ? scene.solver->SimulateToInitialConditions(0.1) : void(scene.solver->Simulate());
        // More than one gap must be told, although the solver was released at the first: the
        // remaining messages may not depend on it.
        EXPECT_GT(listener.nbGaps, 1);
        EXPECT_EQ(scene.solver, nullptr);
    }
}

/// Whoever looks at a mechanism first has to tell of its bodies that have no mass.
TEST(Mechanism, MayLoseItsSolverWhereTheHostHearsOfABody) {
    for (const bool isQuestion : {true, false}) {
        struct : MessageLog {
            void ReceiveMessage(const TYVDynMessage* message) override {
                if (message->id == TYVDynMessageID_INVALID_INERTIA) hear();
            }
            // Empty until it is set below, and calling an empty function throws. So the message
            // may not come before that point.
            std::function<void()> hear;
        } listener;
        Scene scene;
        scene.Factory()->SetTYVDynMessageReceiver(&listener);
        scene.solver = scene.Factory()->CreateSolver(scene.Keep(scene.Factory()->CreateSolverConfig()));
        scene.solver->SetWorld(scene.world);
        scene.solver->EnableRRMode();
        TYVDynRigidBody *a = scene.Rod(1.0, {0, 0, 0}), *b = scene.Rod(1.0, {1, 0, 0}), *c = scene.Rod(1.0, {2, 0, 0});
        TYVDynJoint* joints[] = {scene.Hinge(a, b, {0.5, 0, 0}, {0, 1, 0}), scene.Hinge(b, c, {1.5, 0, 0}, {0, 1, 0})};
        // Taken while the third body still has its mass, so that it describes a sound mechanism to
        // rebuild.
        const auto snapshot = scene.solver->BuildGraphDataModel(true);
        c->GetInertia()->SetMass(0.0);
        // The mechanism changes after the mass is gone, so that the call tested below is the first
        // to look at it.
        scene.solver->RemoveJoint(joints[1]);
        scene.solver->AddJoint(joints[1]);
        listener.hear = [&] { scene.Factory()->Release(std::exchange(scene.solver, nullptr)); };
        if (isQuestion) {
            double point[3], axes[3][3], directions[3][3];
            int nbAxes, nbDirections;
            // The answer must be right although the solver is released in the middle of the
            // question: one hinge joins the two bodies, hence one axis.
            EXPECT_EQ(scene.solver->CreateEquivalentJoint(a, b, point, axes, directions, nbAxes, nbDirections, false),
                      eHinge);
            EXPECT_EQ(nbAxes, 1);
        } else {
            EXPECT_TRUE(scene.solver->RebuildFromGraphDataModel(snapshot));
        }
        EXPECT_EQ(scene.solver, nullptr);
    }
}

/// A plate on hundreds of balls is one large problem. The balls carry the plate, so the host hears nothing.
TEST(ManyContacts, HoldWithoutAWord) {
    MessageLog log;
    Scene scene;
    scene.Factory()->SetTYVDynMessageReceiver(&log);
    scene.solver = scene.Keep(scene.Factory()->CreateSolver(scene.Keep(scene.Factory()->CreateSolverConfig())));
    scene.solver->SetWorld(scene.world);
    scene.solver->EnableRRMode();
    scene.Floor();
    constexpr int nb = 23;
    // The 529 balls stand 0.11 apart and are 0.1 wide, so they do not touch each other. Each
    // starts half a millimetre deep in the floor.
    for (int i = 0; i < nb * nb; ++i)
        scene.Ball(0.05, 1.0, {0.11 * (i % nb), 0.11 * (i / nb), 0.0495});
    // The underside starts at 0.098, 1.5 mm below the tops of the balls. Resting on them, the
    // plate has its centre at 0.2; the bound of 3 mm lets it neither sink much further nor jump.
    TYVDynRigidBody* plate = scene.Box({2, 2, 0.1}, 1.0, {1.2, 1.2, 0.198});
    for (int i = 0; i < 31; ++i)
        EXPECT_EQ(scene.solver->Simulate(), done);
    EXPECT_NEAR(scene.Position(plate).z, 0.2, 0.003);
    EXPECT_TRUE(log.entries.empty());
}

/// What is left of the speeds there is rounding, over which nothing can disagree.
TEST(Mechanism, ThatAMotorPressesAgainstItsStopTellsNothing) {
    for (const double step : {0.001, 0.005}) {
        for (const double strength : {5.0, 50.0}) {
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = scene.Rod(1.0, {}),
                            *body = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, {0.5, 0, 0});
            ground->SetFixed(true);
            auto* joint = scene.Keep(scene.Factory()->CreateLineLineAngleJoint(ground, body));
            joint->SetFirstPoint(0.3, 0.2, 0.1);
            joint->SetFirstDirection(0.6, 0, 0.8);
            joint->SetSecondPoint(-0.4, 0.5, -0.3);
            joint->SetSecondDirection(2, -1, 2);
            scene.solver->AddJoint(joint);
            auto* stop = scene.Keep(scene.Factory()->CreateDofLimitController());
            stop->SetJoint(joint, 0);
            stop->SetLimit(0.05, 0.0, false);
            scene.solver->AddDofController(stop);
            auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            motor->SetJoint(joint, 0);
            // At 0.5 a second the motor needs 0.1 s to reach the stop at 0.05, then presses
            // against it for the rest of the run.
            motor->SetTargetAndMaxForce(0.5, strength);
            scene.solver->AddDofController(motor);
            scene.Run(0.6);
            // Only this message is ruled out. Others may come without failing the test.
            for (const MessageLog::Entry& message : scene.messages.entries)
                EXPECT_NE(message.id, TYVDynMessageID_SOLVER_LCP_CANNOT_FIND_A_SOLUTION) << step << " " << strength;
        }
    }
}

}  // namespace
