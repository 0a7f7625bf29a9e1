/*
 * Builds the same scene twice, once with EnableRRMode and once without, runs both for the same
 * time and compares where the bodies end up; other tests hold one mode to its own energy or to a
 * value worked out by hand. Random mechanisms come from a seed, so equal seeds give equal
 * mechanisms whatever the units, step or mode. The scene helpers take and return metres, while
 * values passed straight to the library are first scaled by the setup's metre and kilogram. Where
 * joint coordinates are wanted, they are switched on before the first body is made.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tests/Host/Scene.h"

// The default mode and joint coordinates solve the same mechanics by unrelated methods, so each checks the other.

namespace {

/// Up to four bodies that hang on each other or on the ground by joints of any kind, some of them in a loop.
class RandomMechanism : public Scene {
public:
    // The seed alone decides what is built: no draw depends on the setup or on the mode. Two
    // objects with the same seed can therefore be compared body by body, and a draw made under a
    // condition on either would break that.
    RandomMechanism(unsigned seed, const Setup& setup, bool inJointCoordinates) : Scene(setup), random_(seed) {
        if (inJointCoordinates) solver->EnableRRMode();
        // The first entry is the fixed ground. The sums over energy and mass start at index 1 to
        // leave it out.
        bodies_.push_back(Rod(1.0, {}));
        bodies_[0]->SetFixed(true);
        const int nbBodies = Draw(1, 4);
        // The ground counts in the size, so the loop ends with nbBodies moving bodies: for 4 the
        // list grows to 5 entries.
        while (static_cast<int>(bodies_.size()) <= nbBodies) {
            // Any earlier body may be the parent, the ground included, so the joints form a tree
            // that reaches every body. Chains and branches both occur.
            TYVDynRigidBody* parent = bodies_[static_cast<std::size_t>(Draw(0, static_cast<int>(bodies_.size()) - 1))];
            TYVDynRigidBody* body = Rod(Draw(0.5, 5.0), DrawPoint());
            // Linear damping would drain the energy that the tests below expect to be kept.
            body->SetLinearDamping(0.0);
            body->RotateAroundAxis(0, 0, 0, Draw(0.0, 6.0), Draw(-1.0, 1.0), Draw(-1.0, 1.0), 1.0);
            bodies_.push_back(body);
            // The parent is as often the second body of the joint as the first, so that neither
            // mode can rely on the order.
            const bool isReversed = Draw(0, 1) == 1;
            AddJoint(isReversed ? body : parent, isReversed ? parent : body);
        }
        // One more ball joint ties the last body to the ground or to the first moving body and
        // closes a loop. The last body may already hang on that same body, in which case the two
        // are joined twice.
        if (nbBodies > 2 && Draw(0, 1) == 1)
            AddBallJoint(bodies_[static_cast<std::size_t>(Draw(0, 1))], bodies_.back());
    }

    // Returns the places in the order of creation, with the ground first, so that equal indices
    // mean equal bodies in two mechanisms of one seed.
    std::vector<Vector> Move(double seconds) {
        Run(seconds);
        std::vector<Vector> places;
        for (const TYVDynRigidBody* body : bodies_)
            places.push_back(Position(body));
        return places;
    }

    double MeasureEnergy() const {
        double energy = 0.0;
        for (std::size_t i = 1; i < bodies_.size(); ++i)
            energy += Energy(bodies_[i]);
        return energy;
    }
    double MeasureMass() const {
        double mass = 0.0;
        for (std::size_t i = 1; i < bodies_.size(); ++i)
            mass += Mass(bodies_[i]);
        return mass;
    }

private:
    double Draw(double from, double to) { return std::uniform_real_distribution<double>(from, to)(random_); }
    // Both ends are included, so Draw(0, 1) is the toss of a coin. The type of the literals picks
    // the overload: Draw(0.0, 1.0) would give a fraction instead.
    int Draw(int from, int to) { return std::uniform_int_distribution<int>(from, to)(random_); }
    Vector DrawPoint() {
        const double x = Draw(-1.0, 1.0), y = Draw(-1.0, 1.0);
        return {x, y, Draw(-1.0, 1.0)};
    }

    void AddBallJoint(TYVDynRigidBody* a, TYVDynRigidBody* b) {
        TYVDynPointToPointJoint* joint = Keep(Factory()->CreatePointToPointJoint(a, b));
        // The point is drawn in metres and scaled here, because the anchor goes straight to the
        // library.
        const Vector p = GetMetre() * DrawPoint();
        joint->SetAnchorPoint(p.x, p.y, p.z);
        solver->AddJoint(joint);
    }
    void AddJoint(TYVDynRigidBody* a, TYVDynRigidBody* b) {
        // The shift leaves z between 0.5 and 2.5, so the axis cannot have zero length. Both are
        // drawn for every kind of joint, even those that do not use them; the ball joint draws an
        // anchor of its own.
        const Vector anchor = DrawPoint(), axis = DrawPoint() + Vector{0, 0, 1.5};
        switch (Draw(0, 5)) {
            case 0:
                Join(Factory()->CreateHingeJoint(a, b), anchor, axis);
                break;
            case 1:
                Join(Factory()->CreateSliderJoint(a, b), anchor, axis);
                break;
            case 2:
                Join(Factory()->CreateCylindricalJoint(a, b), anchor, axis);
                break;
            case 3:
                AddBallJoint(a, b);
                break;
            case 4:
                solver->AddJoint(Keep(Factory()->CreateRigidJoint(a, b)));
                break;
            case 5: {
                TYVDyn6DoFJoint* joint = Keep(Factory()->Create6DoFJoint(a, b));
                const Vector p = GetMetre() * anchor;
                joint->SetAnchorPoint(p.x, p.y, p.z);
                // Each of the six bits stands for one degree of freedom. Starting at 1 means that
                // at least one is held: 5, binary 101, holds 0 and 2, and 63 holds all six.
                const int constrained = Draw(1, 63);
                for (int i = 0; i < 6; ++i) {
                    if (constrained >> i & 1) joint->ConstrainDof(i);
                }
                solver->AddJoint(joint);
            }
        }
    }

    // All draws share this one generator, so adding, removing or moving a draw changes everything
    // that is drawn after it for the same seed.
    std::mt19937 random_;
    std::vector<TYVDynRigidBody*> bodies_;
};

TEST(BothModes, MoveAnyMechanismAlike) {
    for (unsigned seed = 0; seed < 150; ++seed) {
        // A third of the seeds runs in millimetres, a third with a distance scale of 10 and a
        // third with neither. Only the default mode gets these; the other mechanism stays in
        // metres as the common reference.
        const double metre = seed % 3 == 1 ? 1000.0 : 1.0, scale = seed % 3 == 2 ? 10.0 : 0.0;
        // The default mode gets half the step, which makes 800 steps against 400 over the 0.4 s.
        RandomMechanism byRows(seed, {.step = 5e-4, .metre = metre, .scaleDistance = scale}, false);
        RandomMechanism byCoordinates(seed, {.step = 1e-3}, true);
        const std::vector<Vector> places = byRows.Move(0.4), others = byCoordinates.Move(0.4);
        for (std::size_t i = 0; i < places.size(); ++i)
            EXPECT_LT((places[i] - others[i]).Norm(), 5e-3) << "seed " << seed << ", body " << i;
    }
}

/// Light links whip about, and small machines swing fast: a step of 0.1 s for a metre is one of 0.01 s for a
/// centimetre.
TEST(BothModes, MechanismsKeepTheirEnergyInLongSteps) {
    for (unsigned seed = 0; seed < 150; ++seed) {
        // The units go by the seed modulo 3 and the step by the seed modulo 2, so each pairing of
        // the two comes up within six seeds.
        const double metre = seed % 3 == 0 ? 1000.0 : 1.0, scale = seed % 3 == 0 ? 10.0 : 0.0;
        RandomMechanism mechanism(seed, {.step = seed % 2 == 0 ? 0.1 : 0.02, .metre = metre, .scaleDistance = scale},
                                  true);
        mechanism.solver->SetMaxTimeStep(0.1);
        // The reference energy is taken only after 0.1 s of motion, which is one long step or five
        // short ones. What happens in that time does not count.
        mechanism.Run(0.1);
        const double start = mechanism.MeasureEnergy();
        mechanism.Run(2.0);
        EXPECT_NEAR(mechanism.MeasureEnergy(), start, 0.01) << "seed " << seed;
    }
}

/// A tiny machine passes its singular position many times within a step, and swings some hundred times; what little it
/// loses there depends on rounding. Bodies slide hundreds of metres away from one that swings, in tenths of
/// millimetres, and leave the world.
TEST(BothModes, EnergyIsKeptAtTheLimits) {
    // In the first case a metre under 9810 m/s² moves like a millimetre under 9.81. Motion is
    // faster by the root of 1000, about 32, so 2 s there are worth about 63 s of ordinary
    // swinging, and a step of 0.02 s is worth about 0.63 s.
    const struct {
        Scene::Setup setup;
        double seconds;
    } cases[] = {{{.gravity = {0.0, 0.0, -9810.0}, .step = 0.02}, 2.0},
                 {{.step = 0.1, .metre = 1000.0, .scaleDistance = 10.0}, 10.0}};
    for (const auto& [setup, seconds] : cases) {
        for (unsigned seed = 0; seed < 60; ++seed) {
            RandomMechanism mechanism(seed, setup, true);
            mechanism.solver->SetMaxTimeStep(0.1);
            const double start = mechanism.MeasureEnergy();
            mechanism.Run(seconds);
            // The error allowed grows with gravity and mass, so one factor serves both cases. For
            // 10 kg in the first case, lifting by a metre takes 98100 J, and 0.5 % of that is
            // about 490 J.
            const double lift = -setup.gravity.z * mechanism.MeasureMass();  // by a metre
            EXPECT_NEAR(mechanism.MeasureEnergy(), start, 5e-3 * lift) << "seed " << seed << ", step " << setup.step;
        }
    }
}

/// What a ball joint holds between welded bodies is held anyway, but for rounding errors.
TEST(BothModes, ABallJointBetweenWeldedBodiesDoesNoHarm) {
    // The value goes into places, axis, angle and anchor alike, so each one gives a different
    // geometry.
    for (const double x : {0.37, -0.81, 0.59, 0.93}) {
        Vector ends[2];
        for (const bool isRedundant : {false, true}) {
            Scene scene({.step = 1e-3});
            scene.solver->EnableRRMode();
            TYVDynRigidBody* ground = scene.Rod(1.0, {});
            ground->SetFixed(true);
            TYVDynRigidBody* first = scene.Rod(1.0, {0.3, 0.1, x});
            TYVDynRigidBody* second = scene.Rod(2.0, {0.7, x, 0.2});
            second->RotateAroundAxis(0, 0, 0, x, 0.3, 0.2, 0.9);
            scene.Hinge(ground, first, {0.1, x, 0.3}, {0.4, 0.7, x});
            scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(first, second)));
            // The weld already holds the two bodies together in all directions, so the ball
            // joint's equations follow from those of the weld, and a solver has to cope with the
            // surplus.
            if (isRedundant) {
                TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(first, second));
                ball->SetAnchorPoint(x, 0.2, 0.7);
                scene.solver->AddJoint(ball);
            }
            scene.Run(0.5);
            // The flag serves as the index: 0 is the run without the ball joint, 1 the run with
            // it.
            ends[isRedundant] = scene.Position(second);
        }
        EXPECT_LT((ends[1] - ends[0]).Norm(), 1e-9);
    }
}

/// A box on a bushing, and a rod that hinges on it and is turned against the post by torsion springs of both kinds.
Vector SwingOnSprings(const Scene::Setup& setup, bool inJointCoordinates, bool isReversed) {
    Scene scene(setup);
    if (inJointCoordinates) scene.solver->EnableRRMode();
    // Without contacts, nothing but the springs, the hinge and gravity can make the modes differ.
    scene.solver->SetCollisionDetectionEnabled(false);
    TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *box = scene.Box({0.3, 0.2, 0.1}, 2.0, {0.2, 0.1, 0.0}),
                    *rod = scene.Rod(1.0, {0.7, 0, 0});
    post->SetFixed(true);
    for (TYVDynRigidBody* body : {box, rod}) {
        body->SetLinearDamping(0.0);
        body->SetAngularDamping(0.0);
    }
    scene.Hinge(box, rod, {0.2, 0, 0}, {0, 1, 1});

    // The second is the same in all setups, so a force scales with mass times length and a torque
    // with mass times length squared. With a metre of 1000 and a kilogram of 1, newton is 1000 and
    // turning is 1e6.
    const double newton = setup.kilogram * setup.metre, turning = newton * setup.metre, m = setup.metre;
    TYVDynFactory& factory = scene.Factory();
    TYVDynBushing* bushing = scene.Keep(factory.CreateBushing(isReversed ? box : post, isReversed ? post : box));
    // Quaternions have their scalar part last. The root makes the second one a unit quaternion:
    // 0.01 + 0.04 + 0.95 = 1.
    const double upright[] = {0, 0, 0, 1}, turned[] = {0.1, 0.2, 0.0, std::sqrt(0.95)};
    bushing->SetFrames(0.0, 0.0, 0.1 * m, upright, 0.1 * m, 0.0, 0.0, turned);
    double stiffness[] = {500, 600, 700, 30, 40, 50}, damping[] = {1, 2, 3, 0.1, 0.2, 0.3},
           actuator[] = {1, 2, 3, 0.4, 0.5, 0.6};
    for (int i = 0; i < 6; ++i) {
        // The first three entries are for translation, the last three for rotation. Force per
        // length is mass per time squared, so the metre cancels and only the kilogram remains; the
        // same goes for damping. Actuator forces keep the metre.
        stiffness[i] *= i < 3 ? setup.kilogram : turning;
        damping[i] *= i < 3 ? setup.kilogram : turning;
        // With the bodies swapped, the actuator would push the other way, so its sign is swapped
        // as well.
        actuator[i] *= (isReversed ? -1.0 : 1.0) * (i < 3 ? newton : turning);
    }
    bushing->SetStiffnessValues(stiffness);
    bushing->SetDampingValues(damping);
    bushing->SetActuatorValues(actuator);
    scene.solver->AddSpring(bushing);
    // Both springs act at once between the same two bodies. One is given by its axes alone, the
    // other also by a second direction at right angles to each axis.
    for (const bool hasReference : {false, true}) {
        TYVDynTorsionSpring* spring = scene.Keep(factory.CreateTorsionSpring(post, rod));
        if (hasReference) {
            spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
            spring->SetAxisFrameB(0, 0, 0, 0, 1, 1, 1, 0, 0);
        } else {
            spring->SetAxisA(0, 0, 0, 1, 0, 0);
            spring->SetAxisB(0, 0, 0, 0, 0, 1);
        }
        spring->SetStiffness(10.0 * turning);
        spring->SetDamping(0.05 * turning);
        spring->SetRestAngle(1.0);
        spring->SetActuatorTorque(0.5 * turning);
        scene.solver->AddSpring(spring);
    }
    scene.Run(1.0);
    return scene.Position(rod);
}

TEST(BothModes, BushingsAndTorsionSpringsActAlike) {
    for (const bool isReversed : {false, true}) {
        // The reference is computed anew for each order, because the bushing's frames are passed
        // in the same order whichever body comes first, and so the two orders need not move alike.
        const Vector expected = SwingOnSprings({.step = 1e-4}, false, isReversed);
        for (const Scene::Setup& setup :
             {Scene::Setup{.step = 0.1}, {.step = 0.02, .metre = 1000.0}, {.scaleDistance = 10.0}}) {
            SCOPED_TRACE(testing::Message() << "step " << setup.step << (isReversed ? ", reversed" : ""));
            EXPECT_LT((SwingOnSprings(setup, true, isReversed) - expected).Norm(), 1e-3);
        }
    }
}

/// A wound spring between the carriage and its arm presses the carriage against its rail, whoever solves for the
/// spring.
TEST(BothModes, JointsRubUnderTheLoadsOfSprings) {
    constexpr double friction = 0.1, torque = 10.0, arm = 0.5;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.01, 0.001}) {
            SCOPED_TRACE(testing::Message() << "step " << step << (inJointCoordinates ? ", joint coordinates" : ""));
            Scene scene({.gravity = {}, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *rail = scene.Rod(1.0, {}), *carriage = scene.Rod(1.0, {}), *heavy = scene.Rod(100.0, {});
            rail->SetFixed(true);
            auto* slider = scene.Join(scene.Factory()->CreateSliderJoint(rail, carriage), {}, {1, 0, 0});
            slider->SetFrictionParameters(friction, 0.0, friction, 1e13);
            const double guide[] = {1.0, arm, 0.0};
            slider->SetSpringParameters(guide);
            TYVDynHingeJoint* hinge = scene.Hinge(carriage, heavy, {}, {0, 0, 1});
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(hinge, 0));
            // The spring is soft but wound far: 0.01 times 1000 gives the torque of 10, and a
            // change of the hinge's coordinate by 1 alters it by only a thousandth. It so acts as
            // a nearly constant load.
            spring->SetStiffness(0.001 * torque);
            spring->SetRestDof(1000.0);
            scene.solver->AddSpring(spring);
            for (TYVDynRigidBody* body : {carriage, heavy}) {
                body->SetLinearDamping(0.0);
                scene.SetVelocity(body, {1, 0, 0});
            }
            scene.Run(0.5);
            // The torque presses with 10 / 0.5 = 20 N, which rubs with 2 N. That slows the 101 kg
            // of carriage and heavy rod for 0.5 s, by 1 / 101 or about 0.0099 m/s, so the
            // tolerance is about 3 % of the loss.
            EXPECT_NEAR(scene.Velocity(carriage).x, 1.0 - 0.5 * friction * torque / arm / 101.0, 3e-4);
        }
    }
}

/// The mouse drags a box along a table and back, and gets below the table's top meanwhile, as a ray through a pixel
/// does. A drawer follows it from beside.
std::vector<Vector> Drag(bool inJointCoordinates, double step, double speed) {
    Scene scene({.step = step});
    if (inJointCoordinates) scene.solver->EnableRRMode();
    TYVDynRigidBody* table = scene.Box({1, 1, 0.05}, 1.0, {0, 0, -0.05});
    table->SetFixed(true);
    TYVDynRigidBody *box = scene.Box({0.1, 0.05, 0.04}, 1.0, {0, 0, 0.04}), *drawer = scene.Rod(2.0, {0, 0, 1});
    scene.Join(scene.Factory()->CreateSliderJoint(table, drawer), {0, 0, 1}, {1, 0, 0});
    TYVDynKeyframedController* hand = scene.Keep(scene.solver->GetKeyframedController());
    TYVDynPhysical* body = nullptr;
    double held[] = {0.05, 0, 0.08}, target[3], quaternion[4];
    std::vector<Vector> places;
    for (double time = step; time < 1.0 / speed + 0.3; time += step) {
        // The way rises to 0.5 m, falls back to 0 at 1 / speed and stays there for the last 0.3 s.
        // At its far end the target on the box is at 0.08 - 0.125 = -0.045 m, below the table's
        // top at 0. The drawer's target is then 0.25 m beside its rail, where the slider cannot
        // let it go.
        const double way = std::max(std::min(speed * time, 1.0 - speed * time), 0.0),
                     onBox[] = {0.05 + way, 0, 0.08 - 0.25 * way}, besideDrawer[] = {way, 0.5 * way, 1};
        hand->AddPointToPointMove(box, held, onBox, true, -1.0, -1.0);
        hand->AddCoGToPointMove(drawer, besideDrawer, true, -1.0, -1.0);
        scene.Run(step);
        // The held point is read back from the box's move, which was added first, and goes into
        // the next step's move. The other outputs are not used.
        hand->GetAction(0, &body, target, quaternion, held);
        // Boxes take the even indices and drawers the odd ones, which the comparison below relies
        // on.
        places.insert(places.end(), {scene.Position(box), scene.Position(drawer)});
    }
    return places;
}

/// In joint coordinates bodies do not leap, and so begin a step later, and the box makes up less hastily for where the
/// table has held it back.
TEST(BothModes, HandsLeadAlike) {
    for (const double step : {0.001, 0.01, 0.0167}) {
        for (const double speed : {0.3, 1.5, 4.0}) {
            // The number of entries depends on step and speed alone, so both lists are equally
            // long.
            const std::vector<Vector> expected = Drag(false, step, speed), places = Drag(true, step, speed);
            double ofBox = 0.0, ofDrawer = 0.0;
            for (std::size_t i = 0; i < places.size(); i += 2) {
                ofBox = std::max(ofBox, (places[i] - expected[i]).Norm());
                ofDrawer = std::max(ofDrawer, (places[i + 1] - expected[i + 1]).Norm());
            }
            // Speed times step is how far the hand gets in one step, so the bound allows a lag of
            // one step: 4 m/s and 0.0167 s give 0.067 m. The box may be off by 2 cm more, the
            // drawer may not.
            EXPECT_LT(ofBox, speed * step + 0.02) << speed << " m/s, steps of " << step;
            EXPECT_LT(ofDrawer, speed * step) << speed << " m/s, steps of " << step;
        }
    }
}

}  // namespace
