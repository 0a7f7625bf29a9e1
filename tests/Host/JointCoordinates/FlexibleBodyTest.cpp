/*
 * Checks how a flexible beam moves by comparing it with closed formulas of beam theory, with
 * limits set by energy or geometry, or with the same scene run by another integrator. A test
 * typically builds a Workshop, makes a FlexibleBeam in it, hangs that on joints by its nodes,
 * steps the solver and reads where the tip or another node has got to. Bodies and joints are in
 * place before the first step, and tests that pluck a mode or rewrite the stiffness matrix take a
 * step first. The beam is 1 m long, so most formulas here leave out the powers of its length.
 */
#include <gtest/gtest.h>

#include "tests/Host/FlexibleBeam.h"
#include "tests/Support/EnvironmentVariable.h"

namespace {

constexpr double pi = std::numbers::pi;

/// Beams of steel, 1 m long and 2 cm thick, in joint coordinates.
struct Workshop : Scene {
    explicit Workshop(const Setup& setup) : Scene(setup) {
        solver->EnableRRMode();
        // Only the default: tests that compare methods call SetIntegratorType again, after
        // construction and before the first step.
        solver->SetIntegratorType(TYVDyn_RK4);
    }

    // Makes a new fixed body at the origin with each call, so a test that ties two joints to one
    // ground keeps the pointer.
    TYVDynRigidBody* Ground() {
        TYVDynRigidBody* ground = Rod(1.0, {0, 0, 0});
        ground->SetFixed(true);
        return ground;
    }
    /// Holds the beam by its first node.
    void Clamp(const FlexibleBeam& beam, TYVDynRigidBody* to) {
        TYVDynJoint* joint = Keep(Factory()->CreateRigidJoint(to, beam.body));
        // The joint has to sit on a node of the beam. SaysWhyItStaysRigid makes the same weld
        // without this line, and there the beam gets no modes at all.
        joint->SetFrameB(beam.nodes[0]);
        solver->AddJoint(joint);
    }
    /// Welds a plate to its end.
    TYVDynRigidBody* AddPlate(const FlexibleBeam& beam) {
        // The plate stands at (1, 0, 0), where the end of a 1 m beam that starts at the origin
        // lies. A weld keeps bodies as they stand, so this helper fits only beams placed like
        // that. The sizes are half extents: the top of the plate is 0.02 above the beam's axis,
        // its outer edge at x = 1.1.
        TYVDynRigidBody* plate = Box({0.1, 0.1, 0.02}, 1.0, {1, 0, 0});
        TYVDynJoint* joint = Keep(Factory()->CreateRigidJoint(beam.body, plate));
        joint->SetFrameA(beam.nodes.back());
        // A fresh node, neither moved nor turned, so the weld holds the plate at its own origin.
        joint->SetFrameB(Keep(Factory()->CreatePositionableNode()));
        solver->AddJoint(joint);
        return plate;
    }
    /// Rate in rad/s of what the function measures, from where it passes its mean value.
    template <class Measure>
    double MeasureRate(double seconds, const Measure& measure, double mean = 0.0) {
        // Times are never negative here, so -1 marks that no pass has been seen yet.
        double first = -1.0, last = 0.0, former = measure() - mean;
        int nbPasses = 0;
        for (const double end = solver->GetTime() + seconds; solver->GetTime() < end;) {
            const double before = solver->GetTime();
            // EXPECT and not ASSERT, because ASSERT returns without a value and this method has to
            // return a double.
            EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);
            const double value = measure() - mean;
            // Only passes from below count, one in each period. A motion that starts exactly on
            // its mean, as in CarriesAWeightAtItsEnd, is not counted at the start, since former is
            // then 0 and not below it.
            if (former < 0.0 && value >= 0.0) {
                // The pass lies between two steps, so its time is interpolated along a straight
                // line: from -1 to 3 it falls at a quarter of the step. Without this the rate
                // would be no finer than the step allows, too coarse for tolerances of a few
                // thousandths.
                last = before + (solver->GetTime() - before) * former / (former - value);
                if (first < 0.0) first = last;
                ++nbPasses;
            }
            former = value;
        }
        return 2.0 * pi * (nbPasses - 1) / (last - first);
    }
};

TEST(FlexibleBody, SagsAndSwingsLikeAClampedBeam) {
    const BeamModel beam;
    Workshop scene({.step = 1e-3});
    FlexibleBeam flexible(scene, beam, {0, 0, 0}, 200.0);
    scene.Clamp(flexible, scene.Ground());
    // Static deflection of the tip of a clamped beam under its own weight, w L⁴ / (8 E I), with w
    // the weight per metre and L = 1. Released straight and at rest, the beam swings about this
    // value, between 0 and twice the sag.
    const double sag = beam.density * beam.GetArea() * 9.81 / (8.0 * beam.modulus * beam.GetSecondMoment());
    double lowest = 0.0;
    const double rate = scene.MeasureRate(
        1.0,
        [&] {
            // Notes the lowest point along the way, so that one run yields both rate and
            // amplitude. MeasureRate calls this after each step.
            lowest = std::min(lowest, flexible.GetTip(scene).z);
            return flexible.GetTip(scene).z;
        },
        -sag);
    // 1.8751041 is the first root of 1 + cos β cosh β = 0, the lowest bending mode of a beam
    // clamped at one end.
    EXPECT_NEAR(rate / beam.GetBendingRate(1.8751041), 1.0, 2e-3);
    // Looser than the rate, because higher modes also take part in the fall and shift the lowest
    // point a little.
    EXPECT_NEAR(lowest / (-2.0 * sag), 1.0, 0.05);
}

/// The pins are just as far apart as the beam is long: that they hold it along its axis, too, must not keep it from
/// bending. Nor must the massless bodies that a point on a plane is held by.
TEST(FlexibleBody, SagsBetweenTwoPins) {
    const BeamModel beam;
    // Deflection in the middle of an evenly loaded beam on two supports that leave its ends free
    // to tilt.
    const double sag = 5.0 / 384.0 * beam.density * beam.GetArea() * 9.81 / (beam.modulus * beam.GetSecondMoment());
    // Both supports are tried with a fine step and with one ten times as long. Only the first
    // entry names std::pair; the type of the others follows from it.
    for (const auto& [step, isOnPlane] : {std::pair(1e-3, false), {0.01, false}, {1e-3, true}, {0.01, true}}) {
        // Names the case in a failure, since an ASSERT below leaves the whole test and not just
        // this round.
        SCOPED_TRACE(testing::Message() << "step " << step << (isOnPlane ? ", on a plane" : ""));
        Workshop scene({.step = step});
        FlexibleBeam flexible(scene, beam, {0, 0, 0}, 600.0);
        TYVDynRigidBody* ground = scene.Ground();
        TYVDynHingeJoint* left = scene.Keep(scene.Factory()->CreateHingeJoint(ground, flexible.body));
        left->SetFrameB(flexible.nodes.front());
        // The beam lies along x and gravity pulls along z, so a hinge about y lets its end tilt in
        // the plane in which it sags.
        left->SetAxis(0, 1, 0);
        scene.solver->AddJoint(left);
        TYVDynJoint* right = nullptr;
        if (isOnPlane) {
            auto* plane = scene.Keep(scene.Factory()->CreatePointPlaneCoincidenceJoint(flexible.body, ground));
            // A plane with its normal along z holds only the height of the end and leaves it free
            // to slide along x and y.
            plane->SetPlaneParameters(0, 0, 1);
            right = plane;
        } else {
            TYVDynPositionableNode* pin = scene.Keep(scene.Factory()->CreatePositionableNode());
            // The place of the pin on the ground, 1 m from the hinge, where the last node lies at
            // the start.
            pin->SetPosition(1, 0, 0);
            right = scene.Keep(scene.Factory()->CreatePointToPointJoint(flexible.body, ground));
            right->SetFrameB(pin);
        }
        right->SetFrameA(flexible.nodes.back());
        scene.solver->AddJoint(right);
        double lowest = 0.0;
        while (scene.solver->GetTime() < 0.1) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            // Both supports keep their height, so the tip must not sink with the middle. A sag
            // measured between sinking ends would mean nothing.
            ASSERT_NEAR(flexible.GetTip(scene).z, 0.0, 1e-7);
            // The node halfway along, where a beam on two supports sags most.
            lowest = std::min(lowest, flexible.GetNodePosition(scene, beam.nbElements / 2).z);
        }
        // Let go while straight, the middle swings down to twice its static sag, just as the tip
        // of a clamped beam does.
        EXPECT_NEAR(lowest / (-2.0 * sag), 1.0, 0.03);
    }
}

/// Its end hangs on a point by an invisible rod of its own length, and swings out by more than a right angle.
TEST(FlexibleBody, HangsByItsNodeFromAFixedDistance) {
    Workshop scene({.step = 0.01});
    FlexibleBeam beam(scene, {}, {0, 0, 0}, 300.0);
    TYVDynRigidBody* ground = scene.Ground();
    TYVDynJoint* pivot = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, beam.body));
    pivot->SetFrameB(beam.nodes.front());
    scene.solver->AddJoint(pivot);
    TYVDynPointPointDistanceJoint* rod =
        scene.Keep(scene.Factory()->CreatePointPointDistanceJoint(beam.body, ground, true));
    // The tip starts at (1, 0, 0), exactly 1 m from the point (1, 1, 0), so the rod has its length
    // from the beginning.
    rod->SetSecondPoint(1, 1, 0);
    rod->SetFrameA(beam.nodes.back());
    scene.solver->AddJoint(rod);
    double lowest = 0.0;
    while (scene.solver->GetTime() < 1.0) {
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        const Vector tip = beam.GetTip(scene);
        // Checked in every step: the distance is held to a nanometre, although the node also moves
        // with the bending of the beam.
        ASSERT_NEAR((tip - Vector{1, 1, 0}).Norm(), 1.0, 1e-9);
        lowest = std::min(lowest, tip.z);
    }
    // The tip stays 1 m from the origin and 1 m from (1, 1, 0). These two spheres meet in a circle
    // about (0.5, 0.5, 0) with radius √(1 - 0.5) = 0.707, which stands upright. The tip starts
    // level with its centre and passes its bottom.
    EXPECT_NEAR(lowest, -std::sqrt(0.5), 1e-3);
}

/// Wind that carries two thirds of its weight leaves a third to bend it.
TEST(FlexibleBody, BendsByWhatAFieldLeavesOfItsWeight) {
    const BeamModel beam;
    Workshop scene({.step = 1e-3});
    TYVDynForceField* wind = scene.Keep(scene.Factory()->CreateForceField());
    // Upwards, against gravity, and as a total for the whole beam rather than per metre.
    wind->SetForce(0, 0, 2.0 / 3.0 * beam.GetMass() * 9.81);
    // The field works through this box about the origin, which is large enough for the whole beam
    // to stay inside.
    TYVDynCollidable* zone =
        scene.Keep(scene.Factory()->CreateCollidable(scene.Keep(scene.Factory()->CreateBox(5, 5, 5))));
    zone->SetForceField(wind);
    scene.solver->AddCollidable(zone);
    FlexibleBeam flexible(scene, beam, {0, 0, 0}, 200.0);
    scene.Clamp(flexible, scene.Ground());
    double lowest = 0.0;
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        lowest = std::min(lowest, flexible.GetTip(scene).z);
    }
    const double sag = beam.density * beam.GetArea() * 9.81 / (8.0 * beam.modulus * beam.GetSecondMoment());
    // A third of the weight sags a third as far, and the swing from rest goes to twice that, hence
    // two thirds of the full sag.
    EXPECT_NEAR(lowest / (-2.0 / 3.0 * sag), 1.0, 0.05);
}

/// Explicit methods alone would let it swing ever farther, and so would small errors that add up.
TEST(FlexibleBody, KeepsSwingingAlikeWithAnyMethod) {
    const BeamModel beam;
    // These replace the method that Workshop has set.
    for (const TYVDynIntegratorType type : {TYVDyn_Euler, TYVDyn_MidPoint, TYVDyn_DASSL}) {
        Workshop scene({.step = 1e-3});
        scene.solver->SetIntegratorType(type);
        FlexibleBeam flexible(scene, beam, {0, 0, 0}, 200.0);
        scene.Clamp(flexible, scene.Ground());
        const double sag = beam.density * beam.GetArea() * 9.81 / (8.0 * beam.modulus * beam.GetSecondMoment());
        double lowest = 0.0;
        // 2000 steps of 1 ms. Energy gained little by little has 2 s to show as a lowest point
        // beyond twice the sag.
        for (int i = 0; i < 2000; ++i) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            lowest = std::min(lowest, flexible.GetTip(scene).z);
        }
        EXPECT_NEAR(lowest / (-2.0 * sag), 1.0, 0.05) << type;
    }
}

TEST(FlexibleBody, CarriesAWeightAtItsEnd) {
    const BeamModel beam;
    // Without gravity the mean of the swing is zero, which is what MeasureRate assumes when no
    // mean is given.
    Workshop scene({.gravity = {0, 0, 0}, .step = 1e-3});
    FlexibleBeam flexible(scene, beam, {0, 0, 0}, 500.0);
    scene.Clamp(flexible, scene.Ground());
    // As heavy as the beam, which the root used below depends on. Its moments of inertia are tiny,
    // so that it acts as a point mass and does not resist the tilt of the tip.
    TYVDynRigidBody* weight = scene.Body(nullptr, beam.GetMass(), {1e-6, 1e-6, 1e-6}, {1, 0, 0});
    weight->SetAngularDamping(0.0);
    TYVDynJoint* joint = scene.Keep(scene.Factory()->CreateRigidJoint(flexible.body, weight));
    joint->SetFrameA(flexible.nodes.back());
    joint->SetFrameB(scene.Keep(scene.Factory()->CreatePositionableNode()));
    scene.solver->AddJoint(joint);
    // A small push starts the swing. Neither body is displaced, so the motion begins on its mean
    // value.
    scene.SetVelocity(weight, {0, 0, 0.01});
    // 1 + cos β cosh β = β (sin β cosh β − cos β sinh β) for a weight as heavy as the beam.
    EXPECT_NEAR(scene.MeasureRate(1.0, [&] { return scene.Position(weight).z; }) / beam.GetBendingRate(1.2479174), 1.0,
                5e-3);
}

/// It swings with its load, and holds it from below all the while.
TEST(FlexibleBody, CarriesWhatLiesOnAPlateAtItsEnd) {
    for (const double step : {0.002, 0.01, 0.02}) {
        Workshop scene({.step = step});
        FlexibleBeam flexible(scene, {}, {0, 0, 0}, 300.0);
        scene.Clamp(flexible, scene.Ground());
        // Half the thickness of the plate and half the height of the load, 0.02 + 0.05, give 0.07
        // between their centres: the load starts just in touch, without falling or overlapping.
        TYVDynRigidBody *plate = scene.AddPlate(flexible), *load = scene.Box({0.05, 0.05, 0.05}, 2.0, {1, 0, 0.07});
        for (int i = 0; i < 20; ++i) {
            scene.Run(0.1);
            const Vector apart = scene.Position(load) - scene.Position(plate);
            // A larger distance means that the load has lifted off or hopped, a smaller one that
            // it has sunk into the plate. It is read twenty times over 2 s, so a slow drift is
            // found too.
            EXPECT_NEAR(apart.z, 0.07, 1.5e-3) << step << " after " << scene.solver->GetTime();
            EXPECT_NEAR(apart.x, 0.0, 5e-3) << step << " after " << scene.solver->GetTime();
        }
    }
}

/// In steps in which it would swing several times, with a load on its end and without one.
TEST(FlexibleBody, IsSwungUpByNoMotor) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
        for (const bool isLoaded : {false, true}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", loaded " << isLoaded);
            Workshop scene({.step = 0.01});
            // Set for each case in place of the RK4 of Workshop.
            scene.solver->SetIntegratorType(type);
            FlexibleBeam flexible(scene, {}, {0, 0, 0}, 300.0);
            TYVDynHingeJoint* base = scene.Keep(scene.Factory()->CreateHingeJoint(scene.Ground(), flexible.body));
            base->SetFrameB(flexible.nodes[0]);
            // About the vertical, so the motor does not work against gravity, and whatever bending
            // it causes lies in the horizontal plane.
            base->SetAxis(0, 0, 1);
            scene.solver->AddJoint(base);
            base->SetMotor(0.5, 1000.0);
            TYVDynRigidBody *plate = scene.AddPlate(flexible), *load = nullptr;
            if (isLoaded) load = scene.Box({0.05, 0.05, 0.05}, 2.0, {1, 0, 0.07});
            scene.Run(0.5);
            const Vector tip = flexible.GetTip(scene);
            double angle = 0.0;
            base->ComputeAngle(angle);
            // 0.5 rad/s for 0.5 s turn the hinge by 0.25 rad.
            EXPECT_NEAR(angle, 0.25, 1e-3);
            // Wider than for the hinge, because the tip may swing ahead of the base or behind it
            // while the motor drives only the base.
            EXPECT_NEAR(std::atan2(tip.y, tip.x), 0.25, 0.02);
            // A beam that is whipped up would bend far enough to bring its tip closer to the hinge
            // or throw it outwards.
            EXPECT_NEAR(tip.Norm(), 1.0, 1e-4);
            if (!load) continue;
            EXPECT_NEAR((scene.Position(load) - scene.Position(plate)).z, 0.07, 1.5e-3);
        }
    }
}

/// What begins to turn with all its parts stays straight.
TEST(FlexibleBody, DoesNotRingWithTheSpeedThatItBeginsWith) {
    constexpr double speed = 0.5;
    Workshop scene({.gravity = {}, .step = 0.001});
    FlexibleBeam flexible(scene, {}, {0, 0, 0}, 300.0);
    TYVDynHingeJoint* base = scene.Keep(scene.Factory()->CreateHingeJoint(scene.Ground(), flexible.body));
    base->SetFrameB(flexible.nodes[0]);
    base->SetAxis(0, 0, 1);
    scene.solver->AddJoint(base);
    TYVDynInitialConditions* start = scene.Keep(scene.Factory()->CreateInitialConditions());
    // Gives the speed to the joint and not to one body, so that the whole beam can take part in
    // the turning from the start. If only its base moved, the rest would have to be dragged along
    // and the beam would ring.
    start->SetJointInitialValue(base, 0, speed);
    ASSERT_EQ(scene.solver->RunInitialConditions(start), 0);
    while (scene.solver->GetTime() < 0.2) {
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        const Vector tip = flexible.GetTip(scene);
        // A straight beam has its tip at the angle of the hinge, here 0.1 rad after the full 0.2
        // s. Any ringing shows as a difference between the two.
        ASSERT_NEAR(std::atan2(tip.y, tip.x), speed * scene.solver->GetTime(), 1e-4) << scene.solver->GetTime();
    }
}

/// By its end.
TEST(FlexibleBody, FallsOntoABlockAndStaysThere) {
    for (const double step : {0.005, 0.01, 0.02}) {
        Workshop scene({.step = step});
        FlexibleBeam flexible(scene, {}, {0, 0, 0}, 300.0);
        TYVDynHingeJoint* base = scene.Keep(scene.Factory()->CreateHingeJoint(scene.Ground(), flexible.body));
        base->SetFrameB(flexible.nodes[0]);
        base->SetAxis(0, 1, 0);
        scene.solver->AddJoint(base);
        scene.AddPlate(flexible);
        // With 0.1 as half its height the block has its top at -0.3. It reaches from x = 0.5 to
        // 1.5, so the plate comes down on it and not beside it.
        scene.Box({0.5, 0.5, 0.1}, 1.0, {1, 0, -0.4})->SetFixed(true);
        // Time to fall and to land before the first reading.
        scene.Run(1.0);
        for (int i = 0; i < 5; ++i) {
            scene.Run(0.1);
            // The outer edge of the plate lies 30 cm below the hinge, or hops: nothing damps the beam.
            const double edge = 1.1 * flexible.GetTip(scene).z - 0.02 * std::cos(0.258);
            // Lets the edge sink 5 mm into the block; the next check lets it hop 10 cm above it.
            EXPECT_GT(edge, -0.305) << step;
            EXPECT_LT(edge, -0.2) << step;
            // However hard it lands, the beam must still reach 1 m from its hinge.
            EXPECT_NEAR(flexible.GetTip(scene).Norm(), 1.0, 1e-4) << step;
        }
    }
}

/// Contacts push the weight back to where it touches the ground, and what it hangs on with it. A thin rod turns about
/// itself so easily that any error there would set it spinning.
TEST(FlexibleBody, LetsAWeightDownWithoutWhippingAbout) {
    BeamModel thin;
    // Has to be set before the beam is built from the model.
    thin.side = 0.007;
    for (const double step : {0.005, 0.01, 0.02}) {
        Workshop scene({.step = step});
        scene.Floor()->SetPosition(0, 0, -0.43);
        FlexibleBeam beam(scene, thin, {0, 0, 0}, 31.0);
        // Points at both ends leave the beam free to turn about its own axis, so nothing but
        // correct forces keeps it from spinning.
        TYVDynJoint* pivot = scene.Keep(scene.Factory()->CreatePointToPointJoint(scene.Ground(), beam.body));
        pivot->SetFrameB(beam.nodes.front());
        scene.solver->AddJoint(pivot);
        TYVDynRigidBody* weight = scene.Box({0.11, 0.07, 0.09}, 3.0, {1, 0, 0});
        TYVDynJoint* hook = scene.Keep(scene.Factory()->CreatePointToPointJoint(beam.body, weight));
        hook->SetFrameA(beam.nodes.back());
        hook->SetFrameB(scene.Keep(scene.Factory()->CreatePositionableNode()));
        scene.solver->AddJoint(hook);
        double fastest = 0.0, farthest = 0.0;
        while (scene.solver->GetTime() < 1.0) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            fastest = std::max(fastest, scene.Velocity(weight).Norm());
            farthest = std::max(farthest, beam.GetTip(scene).Norm());
        }
        // The speed of a free fall through 0.43 m, about 2.9 m/s. More than that would be energy
        // that gravity has not given.
        EXPECT_LT(fastest, std::sqrt(2.0 * 9.81 * 0.43)) << step;
        // The tip may lie at most 5 cm farther out than the beam is long.
        EXPECT_LT(farthest, 1.05) << step;
    }
}

TEST(FlexibleBody, FindsHowFarALoadBendsItInAnyUnit) {
    const BeamModel beam;
    constexpr double force = 20.0;
    // E I / L³. An even load W bends the tip by W / 8 of it and a force at the end by F / 3, and
    // for small deflections the two simply add up.
    const double stiffness = beam.modulus * beam.GetSecondMoment() / std::pow(beam.length, 3),
                 sag = (beam.GetMass() * 9.81 / 8.0 + force / 3.0) / stiffness;
    // The first loop changes the length unit of the host, 1000 standing for millimetres, the
    // second the scale of the library. Neither may change the result in metres.
    for (const double metre : {1.0, 1000.0}) {
        for (const double scale : {1.0, 10.0}) {
            Workshop scene({.metre = metre, .scaleDistance = scale});
            FlexibleBeam flexible(scene, beam, {0, 0, 0});
            scene.Clamp(flexible, scene.Ground());
            TYVDynForce* load = scene.Keep(scene.Factory()->CreateForce(flexible.body));
            load->SetApplicationNode(flexible.nodes.back());
            // Force holds one length in its unit: in millimetres 20 N become 20000. Without this
            // factor the load would be a thousand times too small.
            load->SetForce(0.0, 0.0, -metre * force);
            scene.solver->AddForce(load);
            // Looks for the rest position directly instead of stepping, so the tip is compared
            // with one sag and not with two.
            ASSERT_EQ(scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver))->Run(), 0) << metre;
            EXPECT_NEAR(flexible.GetTip(scene).z, -sag, 0.01 * sag) << metre << ", " << scale;
        }
    }
}

/// However node and weight have been turned, and whichever of them comes first.
TEST(FlexibleBody, IsWeldedAsTheBodiesStand) {
    // A quaternion with its real part last: 0.7 rad about x.
    const double turned[] = {std::sin(0.35), 0.0, 0.0, std::cos(0.35)};
    for (int i = 0; i < 8; ++i) {
        SCOPED_TRACE(i);
        // The three lowest bits of i give the eight combinations. Thus i = 5 has a turned node and
        // an unturned weight, which comes first.
        const bool isNodeTurned = i & 1, isWeightTurned = i & 2, isWeightFirst = i & 4;
        Workshop scene({.gravity = {0, 0, 0}, .step = 0.01});
        FlexibleBeam flexible(scene, {}, {0, 0, 0}, 200.0);
        TYVDynRigidBody* weight = scene.Body(nullptr, 1.0, {1e-3, 1e-3, 1e-3}, {1, 0, 0});
        if (isWeightTurned) weight->RotateAroundAxis(1, 0, 0, 1.1, 0, 1, 0);
        // Both turns come before the joint is made, because the weld has to keep the pose that the
        // bodies have at that moment.
        if (isNodeTurned) flexible.nodes.back()->SetOrientation(turned);
        TYVDynRigidBody *a = isWeightFirst ? weight : flexible.body, *b = isWeightFirst ? flexible.body : weight;
        TYVDynJoint* joint = scene.Keep(scene.Factory()->CreateRigidJoint(a, b));
        TYVDynPositionableNode *node = flexible.nodes.back(),
                               *frame = scene.Keep(scene.Factory()->CreatePositionableNode());
        // Frame A belongs to the first body and frame B to the second, so the node of the beam
        // changes sides together with the beam.
        joint->SetFrameA(isWeightFirst ? frame : node);
        joint->SetFrameB(isWeightFirst ? node : frame);
        scene.solver->AddJoint(joint);
        double before[3][3], after[3][3];
        weight->GetRotationMatrix(before);
        // Nothing pulls at the bodies. If the weld tried to line up its two frames instead of
        // keeping their offset, the weight would turn here.
        scene.Run(0.1);
        weight->GetRotationMatrix(after);
        // One index for all nine entries: k = 5 is row 1, column 2.
        for (int k = 0; k < 9; ++k)
            EXPECT_NEAR(after[k / 3][k % 3], before[k / 3][k % 3], 1e-9);
        EXPECT_LT((scene.Position(weight) - Vector{1, 0, 0}).Norm(), 1e-9);
    }
}

/// A shaft that turns about its axis bends in the world as one that stands still: in its own axes gyroscopic and
/// centrifugal forces split the rate.
TEST(FlexibleBody, WhirlsLikeAShaft) {
    const BeamModel beam;
    Workshop scene({.gravity = {0, 0, 0}, .step = 1e-3});
    FlexibleBeam flexible(scene, beam, {0, 0, 0}, 200.0);
    TYVDynHingeJoint* hinge = scene.Keep(scene.Factory()->CreateHingeJoint(scene.Ground(), flexible.body));
    hinge->SetFrameB(flexible.nodes[0]);
    scene.solver->AddJoint(hinge);
    // No axis is set, so the hinge keeps that of its frames, x, which is the axis of the beam. The
    // spin of 60 rad/s goes about it.
    scene.SetVelocity(flexible.body, {}, {60.0, 0, 0});
    ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
    // Asked after the first step. The beam needs at least two modes here, so that it can bend in y
    // as well as in z.
    ASSERT_GT(flexible.descriptor->GetNbModes(), 1);
    // Bends the turning beam. The bend is carried round with the spin and so has a speed across
    // itself as well, which makes the tip move in y and in z.
    flexible.descriptor->SetModeData(0, 0.001, 0.0, 0.0);
    for (const bool up : {false, true}) {
        // Measured one after the other in the same run: the tip's y over the first second, its z
        // over the next.
        const double rate = scene.MeasureRate(1.0, [&] {
            const Vector tip = flexible.GetTip(scene);
            return up ? tip.z : tip.y;
        });
        EXPECT_NEAR(rate / beam.GetBendingRate(1.8751041), 1.0, 5e-3) << up;
    }
}

/// A coupler between two cranks that hang down bends like a beam on two supports, whatever units the library chooses.
TEST(FlexibleBody, BendsInAFourBarLinkage) {
    const BeamModel beam;
    const double sag = 5.0 / 384.0 * beam.density * beam.GetArea() * 9.81 / (beam.modulus * beam.GetSecondMoment());
    for (const double scale : {1.0, 10.0, 0.1}) {
        Workshop scene({.step = 1e-3, .scaleDistance = scale});
        // The coupler lies 1 m below the ground hinges, level with the lower ends of both cranks.
        FlexibleBeam coupler(scene, beam, {0, 0, -1}, 500.0);
        TYVDynRigidBody* ground = scene.Ground();
        for (const double x : {0.0, 1.0}) {
            TYVDynRigidBody* crank = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.001}, {x, 0, -0.5});
            scene.Hinge(ground, crank, {x, 0, 0}, {0, 1, 0});
            TYVDynPositionableNode* end = scene.Keep(scene.Factory()->CreatePositionableNode());
            // Comparing doubles for equality is sound here: x takes its values straight from the
            // list above.
            TYVDynFlexibleNode* node = x == 0.0 ? coupler.nodes.front() : coupler.nodes.back();
            // Half the crank's length below its centre, so 1 m below the ground hinge, where the
            // coupler's end lies.
            end->SetPosition(0, 0, -0.5);
            // A quarter turn about z, which lays the x axis of a frame, the one a hinge turns
            // about, along y. Crank and coupler need the same turn, or their axes would not agree.
            const double alongY[] = {0, 0, std::sqrt(0.5), std::sqrt(0.5)};
            EXPECT_EQ(end->SetOrientation(alongY), TYVDynSuccess);
            EXPECT_EQ(node->SetOrientation(alongY), TYVDynSuccess);
            TYVDynJoint* joint = scene.Keep(scene.Factory()->CreateHingeJoint(crank, coupler.body));
            joint->SetFrameA(end);
            joint->SetFrameB(node);
            scene.solver->AddJoint(joint);
        }
        double lowest = 0.0;
        for (int i = 0; i < 20; ++i) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            // Adding 1 gives the deflection from the height at which the coupler was built.
            lowest = std::min(lowest, coupler.GetNodePosition(scene, beam.nbElements / 2).z + 1.0);
        }
        EXPECT_NEAR(lowest / (-2.0 * sag), 1.0, 0.02) << scale;
        // The linkage is symmetric and starts upright, so the cranks have no reason to swing, and
        // the ends keep their height while the middle sags.
        EXPECT_NEAR(coupler.GetTip(scene).z, -1.0, 1e-9) << scale;
    }
}

/// The host writes other values into the matrix that it has given: four times as stiff, the beam swings twice as fast.
TEST(FlexibleBody, FollowsMatricesThatTheHostChangesInPlace) {
    const BeamModel beam;
    Workshop scene({.step = 1e-3});
    FlexibleBeam flexible(scene, beam, {0, 0, 0}, 200.0);
    scene.Clamp(flexible, scene.Ground());
    // This step is taken with the old values, so the change below comes when the beam is already
    // in use.
    ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
    auto* stiffness = static_cast<TYVDynRealMatrix*>(flexible.descriptor->GetObject2());
    for (int i = 0; i < stiffness->GetNbRows(); ++i) {
        // Only the entries change. No setter of the descriptor is called, so nothing but the
        // matrix itself tells of the new stiffness.
        for (int j = 0; j < stiffness->GetNbColumns(); ++j)
            stiffness->SetValue(i, j, 4.0 * stiffness->GetValue(i, j));
    }
    // 32 = 8 · 4: four times the stiffness leaves a quarter of the sag, and the swing is centred
    // there.
    const double sag = beam.density * beam.GetArea() * 9.81 / (32.0 * beam.modulus * beam.GetSecondMoment());
    const double rate = scene.MeasureRate(
        1.0, [&] { return flexible.GetTip(scene).z; }, -sag);
    // The rate goes with the square root of the stiffness, √4 = 2.
    EXPECT_NEAR(rate / beam.GetBendingRate(1.8751041), 2.0, 5e-3);
}

/// It sleeps on its stop until the host plucks it, or makes it stiffer.
TEST(FlexibleBody, WakesWhenTheHostChangesHowItBends) {
    for (const bool isPlucked : {true, false}) {
        Workshop scene({.step = 0.005});
        FlexibleBeam flexible(scene, {}, {0, 0, 0}, 100.0);
        TYVDynHingeJoint* base = scene.Keep(scene.Factory()->CreateHingeJoint(scene.Ground(), flexible.body));
        base->SetFrameB(flexible.nodes[0]);
        base->SetAxis(0, 1, 0);
        // A positive turn about y takes x towards -z, so an upper limit of 0 is the stop that
        // keeps the beam from falling.
        base->SetUpperLimit(0.0, 0.0);
        scene.solver->AddJoint(base);
        // The list is built once, so only one plate is added, and both it and the beam are damped.
        // Without damping the beam would go on swinging and never fall asleep.
        for (TYVDynRigidBody* body : {flexible.body, scene.AddPlate(flexible)}) {
            body->SetLinearDamping(0.9);
            body->SetAngularDamping(0.9);
        }
        scene.Run(6.0);
        // What follows proves something only if the body really sleeps at this point.
        ASSERT_FALSE(flexible.body->IsAwakeDynamic());
        const Vector start = flexible.GetTip(scene);
        if (isPlucked) {
            flexible.descriptor->SetModeData(0, 0.01, 0.0, 0.0);
        } else {
            // The sleeping beam is bent by its weight and the plate. With twice the stiffness it
            // no longer balances them, so once awake its tip has to rise.
            auto* stiffness = static_cast<TYVDynRealMatrix*>(flexible.descriptor->GetObject2());
            for (int i = 0; i < stiffness->GetNbRows(); ++i) {
                for (int j = 0; j < stiffness->GetNbColumns(); ++j)
                    stiffness->SetValue(i, j, 2.0 * stiffness->GetValue(i, j));
            }
        }
        double farthest = 0.0;
        for (int i = 0; i < 20; ++i) {
            scene.Run(0.005);
            farthest = std::max(farthest, (flexible.GetTip(scene) - start).Norm());
        }
        // A body that slept on would leave the tip exactly where it was.
        EXPECT_GT(farthest, 1e-4) << isPlucked;
    }
}

TEST(FlexibleBody, SaysWhyItStaysRigid) {
    Workshop scene({.step = 1e-3});
    FlexibleBeam flexible(scene, BeamModel(), {0, 0, 0}, 200.0);
    // The weld is given no node of the beam, in contrast to Clamp.
    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(scene.Ground(), flexible.body)));
    scene.Run(0.01);
    EXPECT_EQ(flexible.descriptor->GetNbModes(), 0);
    // One message in all, although several steps are taken. ASSERT, because the next line reads
    // the first entry.
    ASSERT_EQ(scene.messages.entries.size(), 1u);
    EXPECT_NE(scene.messages.entries[0].text.find("stays rigid"), std::string::npos);
}

/// One mode that the host has given by hand.
TYVDynFlexibleDescriptor* MakeMode(Scene& scene, double stiffness) {
    TYVDynFactory& factory = scene.Factory();
    // Makes a matrix with the same value in every entry.
    const auto make = [&](int nbRows, int nbColumns, double value) {
        const std::vector<double> values(nbRows * nbColumns, value);
        return scene.Keep(factory.CreateRealMatrix(nbRows, nbColumns, values.data()));
    };
    TYVDynFlexibleDescriptor* modes = scene.Keep(factory.CreateFlexibleDescriptor());
    modes->SetScalarA(1.0);
    modes->SetMassMatrix(make(1, 1, 1.0));
    modes->SetStiffnessMatrix(make(1, 1, stiffness));
    modes->SetDampingMatrix(make(1, 1, 0.1));
    // Couplings that are not zero make the mode push and turn the body as it swings, which the
    // tests below rely on.
    modes->SetTranslationCouplingMatrix(make(1, 3, 0.1), nullptr);
    modes->SetRotationCouplingMatrix(make(1, 3, 0.1), nullptr);
    modes->SetGrMatrix(make(3, 3, 0.0), nullptr);
    modes->SetGeMatrix(make(1, 3, 0.0), nullptr);
    modes->SetOeMatrix(make(1, 6, 0.0), nullptr);
    TYVDynFlexibleNode* node = scene.Keep(factory.CreateFlexibleNode());
    node->SetFirstMatrix(make(3, 1, 0.0));
    node->SetSecondMatrix(make(3, 1, 0.0));
    modes->AddNode(node);
    // Sizes that do not fit together are reported here and not as an odd motion later on.
    EXPECT_TRUE(modes->CheckMatrices());
    return modes;
}

/// Modes that make it spin take more energy than turning a body without moments of inertia has.
TEST(FlexibleBody, StaysWhereItIsWithoutMomentsOfInertia) {
    Workshop scene({.step = 1e-3});
    TYVDynRigidBody* body = scene.Rod(1.0, {0, 0, 0});
    body->SetInertia(nullptr);
    body->SetFlexibleDescriptor(MakeMode(scene, 100.0));
    TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(scene.Ground(), body));
    // The anchor is 0.1 from the centre of the rod. While the joint holds, the centre stays on a
    // sphere about it and so within 0.2 of the origin. The limit of 0.3 below leaves some room,
    // but none for a body that is flung away.
    joint->SetAnchorPoint(0.1, 0.0, 0.0);
    scene.solver->AddJoint(joint);
    for (int i = 0; i < 1000; ++i) {
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done) << i;
        ASSERT_LT(scene.Position(body).Norm(), 0.3) << i;
    }
}

/// Also when it is tried again, after the host has moved the rod.
TEST(FlexibleBody, TellsInEachStepThatItsHingesAreTooFarApart) {
    // One gap along the rod and one across it. On the ground the hinges are 1 m apart, on the rod
    // 1.3 m or √(1 + 0.09) = 1.044 m, so no position satisfies both.
    for (const Vector& gap : {Vector{0.3, 0, 0}, Vector{0, 0, 0.3}}) {
        Workshop scene({.step = 0.01});
        TYVDynRigidBody *ground = scene.Ground(), *rod = scene.Rod(1.0, {0.5, 0, 0});
        rod->SetFlexibleDescriptor(MakeMode(scene, 100.0));
        scene.Hinge(ground, rod, {0, 0, 0}, {0, 1, 0});
        // Moves the frame on the rod after the hinge is made, in the rod's own axes, where 0.5 is
        // its end.
        scene.Hinge(ground, rod, {1, 0, 0}, {0, 1, 0})->GetFrameB()->SetPosition(0.5 + gap.x, gap.y, gap.z);
        // Each height comes twice: the step has to fail again when nothing has changed, and also
        // after a move.
        for (const double height : {0.0, 0.0, 0.01, 0.01}) {
            rod->SetPosition(0.5, 0.0, height);
            EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::motionFailed);
            // A step that fails must leave the rod where the host has put it, not halfway to some
            // compromise.
            EXPECT_LT((scene.Position(rod) - Vector{0.5, 0, height}).Norm(), 1e-12);
        }
    }
}

/// Steps that would follow them while it lies on the floor had no end.
TEST(FlexibleBody, BearsModesThatNobodyCanFollow) {
    // With a mass of 1 the first stiffness means 10¹⁵ rad/s, the second has no finite rate at all.
    // Steps of 0.01 s cannot resolve either.
    for (const double stiffness : {1e30, HUGE_VAL}) {
        Workshop scene({.step = 0.01});
        scene.Floor();
        TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
        box->SetFlexibleDescriptor(MakeMode(scene, stiffness));
        for (int i = 0; i < 3; ++i)
            scene.solver->Simulate();
        EXPECT_NEAR(scene.Position(box).z, 0.1, 0.01) << stiffness;
    }
}

/// A motor holds one end level, and a bushing that is far too stiff for the step the other one.
TEST(FlexibleBody, LiesOnAStiffBushingBesideAMotor) {
    constexpr double stiffness = 1e5;
    const BeamModel beam;
    for (const double step : {0.01, 0.001}) {
        Workshop scene({.step = step});
        FlexibleBeam flexible(scene, beam, {0, 0, 0}, 1000.0);
        TYVDynRigidBody* ground = scene.Ground();
        TYVDynHingeJoint* hinge = scene.Keep(scene.Factory()->CreateHingeJoint(ground, flexible.body));
        hinge->SetFrameB(flexible.nodes.front());
        hinge->SetAxis(0, 1, 0);
        scene.solver->AddJoint(hinge);
        // A speed of zero with a large torque makes the hinge act as a clamp, so the beam is held
        // level at this end.
        hinge->SetMotor(0.0, 1e4);
        TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(ground, flexible.body));
        bushing->SetFramesPosition(1, 0, 0);
        bushing->SetFrameB(flexible.nodes.back());
        const double stiffnesses[] = {stiffness, stiffness, stiffness, 100, 100, 100},
                     dampings[] = {2000, 2000, 2000, 2, 2, 2};
        bushing->SetStiffnessValues(stiffnesses);
        bushing->SetDampingValues(dampings);
        scene.solver->AddSpring(bushing);
        scene.Run(1.0);
        // Three eighths of the weight, less what the beam's own stiffness carries; but for the modes that are left out
        const double ofBeam = 3.0 * beam.modulus * beam.GetSecondMoment(), weight = beam.GetMass() * 9.81;
        EXPECT_NEAR(flexible.GetTip(scene).z / (-0.375 * weight / (stiffness + ofBeam)), 1.0, 0.1) << step;
    }
}

/// Its structural matrices know its mass.
TEST(FlexibleBody, StopsABallWithoutAnInertiaOfItsOwn) {
    Workshop scene({.step = 1e-3});
    FlexibleBeam flexible(scene, {}, {0, 0, 0}, 200.0);
    // From here on only the descriptor tells how heavy the beam is.
    flexible.body->SetInertia(nullptr);
    scene.Clamp(flexible, scene.Ground());
    TYVDynJoint* hinge = scene.Hinge(flexible.body, scene.Rod(0.1, {1, 0, 0}), {1, 0, 0}, {0, 1, 0});
    TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(hinge, 0));
    spring->SetStiffness(1e5);
    // The spring ties the short rod to the end of the beam by the angle of their hinge, so the
    // beam is part of a larger system when the ball comes.
    scene.solver->AddSpring(spring);
    TYVDynRigidBody* ball = scene.Ball(0.05, 0.1, {0.052, 0.0, 0.0});  // behind its first face
    scene.SetVelocity(ball, {-1.0, 0.0, 0.0});
    scene.Run(0.01);
    // At 1 m/s the ball would get from 0.052 to 0.042 in this time. It may move only 2.5 mm before
    // it is held.
    EXPECT_GT(scene.Position(ball).x, 0.0495);
}

TEST(FlexibleBody, LeavesOutTermsWhenTheEnvironmentAsksForIt) {
    // 33 is 32 + 1, two bits, and so two parts are reported below. It comes before the scene, so
    // that the solver meets it from its creation on.
    const EnvironmentVariable variable("VEQDynDisableFlexMatrix", "33");
    // Also before the scene, so that what is printed while the solver is set up is caught as well.
    testing::internal::CaptureStdout();
    Workshop scene({.step = 1e-3});
    FlexibleBeam flexible(scene, BeamModel(), {0, 0, 0}, 200.0);
    scene.Clamp(flexible, scene.Ground());
    scene.Run(0.05);
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_NE(text.find("[info] VEQDynDisableFlexMatrix value 00100001\n"), std::string::npos);
    for (const char* part : {"CtdvCrdw", "OeOMEGA"})
        EXPECT_NE(text.find("[info] Disable the flex force part " + std::string(part)), std::string::npos);
    // The beam does have modes, so the straight tip checked next comes from the missing terms and
    // not from a beam that has stayed rigid.
    EXPECT_GT(flexible.descriptor->GetNbModes(), 0);
    EXPECT_NEAR(flexible.GetTip(scene).z, 0.0, 1e-12);
}

/// A free hub with a beam on it: what the beam does, the hub feels, and their common centre of mass stays.
TEST(FlexibleBody, LetsWhatHoldsItRecoil) {
    const BeamModel beam;
    Workshop scene({.gravity = {0, 0, 0}, .step = 1e-3});
    FlexibleBeam flexible(scene, beam, {0, 0, 0}, 500.0);
    TYVDynRigidBody* hub = scene.Body(nullptr, 5.0, {0.05, 0.05, 0.05}, {0, 0, 0});
    // Nothing from outside may act on hub and beam, or their centre of mass would not have to
    // stay.
    hub->SetAngularDamping(0.0);
    scene.Clamp(flexible, hub);
    ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
    flexible.descriptor->SetModeData(0, 0.02, 0.0, 0.0);
    ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
    // Splits the mass of each element evenly between its two nodes: with four elements the inner
    // nodes carry a quarter of the beam and the end nodes an eighth. The hub counts with the 5 kg
    // that it was made with.
    const auto getCenter = [&] {
        Vector sum = 5.0 * scene.Position(hub);
        for (int i = 0; i < beam.nbElements; ++i) {
            sum = sum + 0.5 * beam.GetMass() / beam.nbElements *
                            (flexible.GetNodePosition(scene, i) + flexible.GetNodePosition(scene, i + 1));
        }
        return 1.0 / (5.0 + beam.GetMass()) * sum;
    };
    // Taken after the pluck and one more step, because bending the beam by hand moves the nodes
    // and with them the centre.
    const Vector start = getCenter();
    double farthest = 0.0, widest = 0.0;
    for (int i = 0; i < 500; ++i) {
        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
        farthest = std::max(farthest, (getCenter() - start).Norm());
        widest = std::max(widest, scene.Position(hub).Norm());
    }
    // Makes sure that the hub has really moved; otherwise the next check would hold for a beam
    // that does nothing.
    EXPECT_GT(widest, 0.02);
    EXPECT_LT(farthest, 0.02 * widest);  // the nodes are few
}

/// A motor at its end that starts at once, and the blow of a weight that turns against stops there, bend the beam as
/// far with any method.
TEST(FlexibleBody, FeelsWhatHappensAtItsEndOnce) {
    for (const bool hasMotor : {true, false}) {
        std::vector<double> heights;
        // DASSL comes first because its height is the measure for the others.
        for (const TYVDynIntegratorType type : {TYVDyn_DASSL, TYVDyn_RK4, TYVDyn_Newmark}) {
            Workshop scene({.gravity = {0, 0, 0}, .step = 1e-4});
            scene.solver->SetIntegratorType(type);
            FlexibleBeam flexible(scene, {}, {0, 0, 0}, 200.0);
            scene.Clamp(flexible, scene.Ground());
            TYVDynRigidBody* weight = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, {1, 0, 0});
            TYVDynHingeJoint* hinge = scene.Keep(scene.Factory()->CreateHingeJoint(flexible.body, weight));
            TYVDynPositionableNode* node = scene.Keep(scene.Factory()->CreatePositionableNode());
            const double alongY[] = {0, 0, std::sqrt(0.5), std::sqrt(0.5)};
            // Turns the hinge about y, so that torque on the weight bends the beam in z, where the
            // tip is read. The node of the beam gets the same turn.
            node->SetOrientation(alongY);
            flexible.nodes.back()->SetOrientation(alongY);
            hinge->SetFrameA(flexible.nodes.back());
            hinge->SetFrameB(node);
            scene.solver->AddJoint(hinge);
            if (hasMotor) {
                // From rest to 5 rad/s at once. With a moment of inertia of 0.1 this is an impulse
                // of 0.5 N m s on the end of the beam; applied twice in a step, it would bend the
                // beam about twice as far.
                hinge->SetMotor(5.0, 1e6);
            } else {
                hinge->SetLowerLimit(-0.01, 0.0);
                hinge->SetUpperLimit(0.01, 0.0);
                // At 3 rad/s the stop at 0.01 rad is reached after 3.3 ms, well within the 10 ms
                // of the run.
                scene.SetVelocity(weight, {}, {0, 3, 0});
            }
            scene.Run(0.01);
            heights.push_back(flexible.GetTip(scene).z);
        }
        // The heights are divided by this one, so it has to be clearly more than noise.
        EXPECT_GT(std::abs(heights[0]), 1e-3);
        for (const double height : heights)
            EXPECT_NEAR(height / heights[0], 1.0, 0.02);
    }
}

}  // namespace
