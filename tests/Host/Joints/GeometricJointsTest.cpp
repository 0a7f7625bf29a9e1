/*
 * Runs a table of joint kinds, each with a maker and a measure, through scenes of two or three
 * bodies. A test builds the scene, records points and directions in the frames of the bodies while
 * these still stand at the start, makes the joint from the same data in the host's unit, adds it
 * to the solver and lets time run. The measures then come from the poses of the bodies alone, not
 * from the joint, and must stay what they were. Further tests look at energy, forces, breaking,
 * moves by the host and elements that coincide. Whatever records the start must therefore be built
 * before the first step.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "tests/Host/Scene.h"

// Geometric joints keep what they find between two bodies while these move freely otherwise: one table for all kinds,
// and every kind in all the ways in which a host may use it.

namespace {

double Dot(const Vector& a, const Vector& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

/// A point and a direction that a body carries along.
class Carried {
public:
    // Point and direction are given in world axes, in metres, for the pose that the body has at
    // this moment. A Carried that is made after the body has moved describes another spot of it.
    Carried(const Scene& scene, const TYVDynRigidBody* body, const Vector& point, const Vector& direction)
        : scene_(scene), body_(body) {
        double r[3][3];
        body->GetRotationMatrix(r);
        const Vector arm = point - scene.Position(body);
        for (int i = 0; i < 3; ++i) {
            // The columns of the matrix are the axes of the body as the world sees them. The dot
            // products with them give the coordinates within the body, which no later motion
            // changes.
            const Vector axis = {r[0][i], r[1][i], r[2][i]};
            arm_[i] = Dot(arm, axis);
            direction_[i] = Dot(direction, axis);
        }
    }
    Vector Point() const { return scene_.Position(body_) + Turn(arm_); }
    Vector Direction() const { return Turn(direction_); }

private:
    // The way back from the body to the world: rows times vector, the transpose of what the
    // constructor did. The matrix is read anew at each call, so the result belongs to the present
    // pose.
    Vector Turn(const double (&v)[3]) const {
        double r[3][3];
        body_->GetRotationMatrix(r);
        const auto row = [&](int i) { return r[i][0] * v[0] + r[i][1] * v[1] + r[i][2] * v[2]; };
        return {row(0), row(1), row(2)};
    }

    // Both are only referred to, so scene and body have to outlive this object.
    const Scene& scene_;
    const TYVDynRigidBody* body_;
    double arm_[3], direction_[3];
};

// The elements of all cases, at the start; the third direction lies across that of A.
const Vector startA = {0.3, 0.2, 0.1}, startB = {-0.4, 0.5, -0.3};
// All three have length 1, so dot products with them are lengths or cosines directly. A and B
// enclose a cosine of 0.4 + 0.533 = 0.933, about 21 degrees: neither parallel nor square. For
// acrossA and alongA the product is 0.48 - 0.48 = 0.
const Vector alongA = {0.6, 0.0, 0.8}, alongB = {2.0 / 3.0, -1.0 / 3.0, 2.0 / 3.0}, acrossA = {0.8, 0.0, -0.6};

// The same start in two forms: carried along in metres for the measures, and as plain points in
// the host's unit for the setters of the joints. It has to be made before the first step and
// before a host moves a body.
struct Bodies {
    Bodies(const Scene& scene, TYVDynRigidBody* bodyA, TYVDynRigidBody* bodyB)
        : a(bodyA),
          b(bodyB),
          ofA(scene, a, startA, alongA),
          ofB(scene, b, startB, alongB),
          atAOnB(scene, b, startA, acrossA),
          upB(scene, b, startB, {0, 0, 1}),
          p(scene.GetMetre() * startA),
          q(scene.GetMetre() * startB) {}

    // These two stand first because members are initialised in the order of their declaration, and
    // the carried elements below already read them.
    TYVDynRigidBody *a, *b;
    Carried ofA, ofB;
    Carried atAOnB;  // what B has where the point of A is at the start
    // The z axis of the world as B turns it: the normal of the plane in which the joints of the
    // plane let the bodies move.
    Carried upB;
    Vector p, q;  // the points in the host's unit
};

// One row of the table. The joint passes if every number from measure stays within the tolerance
// of its first value, so a row may list just such quantities as the free motion leaves alone.
struct Kind {
    std::string name;
    // The freedom of one body against the other, where a sum is written as slides plus turns. Two
    // free bodies have 6, so a point on a plane, which loses one slide, has 2 + 3.
    int nbDof;
    std::function<TYVDynJoint*(TYVDynFactory&, const Bodies&)> make;
    /// What the joint keeps.
    std::function<std::vector<double>(const Bodies&)> measure;
    // Set for cones whose apexes can slide towards each other until the joint stops them. Such
    // rows are left out where energy is compared or the host pushes the body, and have a test of
    // their own for the stop.
    bool hasStop = false;  // and may lose energy there
};

// The template hands back the concrete type, so that a caller can go on with setters that only
// this kind of joint has. The first direction is that of A in every case; whoever needs another
// one sets it again afterwards.
template <class Joint>
Joint* SetLines(Joint* joint, const Vector& p, const Vector& q, const Vector& ofB) {
    joint->SetFirstPoint(p.x, p.y, p.z);
    joint->SetFirstDirection(alongA.x, alongA.y, alongA.z);
    joint->SetSecondPoint(q.x, q.y, q.z);
    joint->SetSecondDirection(ofB.x, ofB.y, ofB.z);
    return joint;
}

/// Cosine between the z axes of the bodies.
double MeasureTilt(const Bodies& bodies) {
    // The third column of each matrix is the z axis of that body, and the product of the two is 1
    // as long as both stay upright to each other, however they turn about z.
    double ofA[3][3], ofB[3][3];
    bodies.a->GetRotationMatrix(ofA);
    bodies.b->GetRotationMatrix(ofB);
    return ofA[0][2] * ofB[0][2] + ofA[1][2] * ofB[1][2] + ofA[2][2] * ofB[2][2];
}

/// Between the line of A and a line of B.
double MeasureLines(const Carried& a, const Carried& b) {
    // The common normal of two skew lines gives their distance as the share of the offset along
    // it. At the start the normal is (0.267, 0.133, -0.2) with length 0.359, its product with the
    // offset is -0.067, and the distance comes to 0.186.
    const Vector normal = Cross(a.Direction(), b.Direction()), offset = b.Point() - a.Point();
    // For parallel lines the normal shrinks to nothing and the quotient would be noise or a
    // division by zero. The distance then is that of the one point from the other line.
    return normal.Norm() > 1e-6 ? std::abs(Dot(offset, normal)) / normal.Norm() : Cross(offset, a.Direction()).Norm();
}

const std::vector<Kind> kinds = {
    {"a point on a plane", 2 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         // The plane gets a normal but no point of its own, and the measure expects it to run
         // through the point of A. The product with the normal is therefore 0 at the start and has
         // to remain so.
         auto* joint = factory.CreatePointPlaneCoincidenceJoint(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetPlaneParameters(alongB.x, alongB.y, alongB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         return std::vector{Dot(bodies.ofA.Point() - bodies.atAOnB.Point(), bodies.ofB.Direction())};
     }},
    {"a point on a line", 1 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointLineCoincidenceJoint(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetFirstDirection(alongB.x, alongB.y, alongB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         // The length of this cross product is the distance from the line through the starting
         // place along the direction of B. It grows with a slip to any side but not with a slide
         // along the line.
         return std::vector{Cross(bodies.ofA.Point() - bodies.atAOnB.Point(), bodies.ofB.Direction()).Norm()};
     }},
    {"a point on a circle", 1 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointCircleCoincidenceJoint(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetCircle(bodies.q.x, bodies.q.y, bodies.q.z);
         joint->SetFirstDirection(alongB.x, alongB.y, alongB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         // Length and height above the centre together pin the circle. Here the arm is 0.860 long
         // and rises 0.833 along the axis, so the point circles at a radius of 0.213, in a plane
         // that does not contain the given centre.
         const Vector arm = bodies.ofA.Point() - bodies.ofB.Point();
         return std::vector{arm.Norm(), Dot(arm, bodies.ofB.Direction())};
     }},
    {"a point on a sphere", 2 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointSphereCoincidenceJoint(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         // The centre is all that is given; the radius follows from where the point of A is, and
         // at the start that is 0.860 away.
         joint->SetSphere(bodies.q.x, bodies.q.y, bodies.q.z);
         return joint;
     },
     [](const Bodies& bodies) { return std::vector{(bodies.ofA.Point() - bodies.ofB.Point()).Norm()}; }},
    {"a point on a cone", 2 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointConeCoincidenceJoint(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetConeParameters(bodies.q.x, bodies.q.y, bodies.q.z);
         joint->SetFirstDirection(alongB.x, alongB.y, alongB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         // The cosine at the apex says how far the point opens from the axis: 0.833 / 0.860 =
         // 0.969, a half angle of about 14 degrees. The quotient has no value at the apex itself,
         // which the stop keeps the point from reaching.
         const Vector side = bodies.ofA.Point() - bodies.ofB.Point();
         return std::vector{Dot(side, bodies.ofB.Direction()) / side.Norm()};
     },
     true},
    {"a point on a line in the plane", 2,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointLineCoincidenceJoint2D(bodies.a, bodies.b);
         // The 7 is not the height of the point, and the direction comes without its z part. The
         // measures below take the real heights from the bodies, so they do not depend on either.
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, 7);
         joint->SetFirstDirection(alongB.x, alongB.y, 0);
         return joint;
     },
     [](const Bodies& bodies) {
         // The cross product with the upright axis yields a horizontal direction square to the
         // line, so the first number is the sideways slip within the plane. Height and tilt follow
         // because a joint of the plane also has to keep the bodies from leaving it.
         return std::vector{
             Dot(bodies.ofA.Point() - bodies.atAOnB.Point(), Cross(bodies.ofB.Direction(), bodies.upB.Direction())),
             Dot(bodies.ofA.Point() - bodies.atAOnB.Point(), bodies.upB.Direction()), MeasureTilt(bodies)};
     }},
    {"a point on a circle in the plane", 2,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointCircleCoincidenceJoint2D(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, 7);
         joint->SetCircle(bodies.q.x, bodies.q.y, 8);
         return joint;
     },
     [](const Bodies& bodies) {
         // The length includes the difference in height between the two points, so it stays only
         // if neither the radius nor, by itself, the height changes.
         const Vector arm = bodies.ofA.Point() - bodies.ofB.Point();
         return std::vector{arm.Norm(), MeasureTilt(bodies)};
     }},
    {"the angle of two lines in the plane", 2,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreateLineLineAngleJoint2D(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, 0);
         joint->SetSecondPoint(bodies.q.x, bodies.q.y, 0);
         joint->SetFirstDirection(0.6, 0.8, 0);
         joint->SetSecondDirection(1, 0, 0);
         // The angle can be read as soon as both directions are set, before the joint is in a
         // solver. The directions enclose a cosine of 0.6 * 1 + 0.8 * 0 = 0.6, that is 0.927
         // radians.
         double angle = 0.0;
         joint->ComputeAngle(&angle);
         EXPECT_NEAR(angle, std::acos(0.6), 1e-12);
         return joint;
     },
     [](const Bodies& bodies) {
         // The directions measured are not those that the joint was given. That does no harm: if
         // the bodies cannot turn against each other, any direction of A keeps its cosine to any
         // direction of B.
         return std::vector{Dot(bodies.ofA.Direction(), bodies.ofB.Direction()), MeasureTilt(bodies),
                            Dot(bodies.ofA.Point() - bodies.ofB.Point(), bodies.upB.Direction())};
     }},
    {"the distance of two points", 5,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointPointDistanceJoint(bodies.a, bodies.b, true);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetSecondPoint(bodies.q.x, bodies.q.y, bodies.q.z);
         return joint;
     },
     [](const Bodies& bodies) { return std::vector{(bodies.ofA.Point() - bodies.ofB.Point()).Norm()}; }},
    {"the distance of a point from a line", 5,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointLineDistanceJoint(bodies.a, bodies.b, true);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetSecondPoint(bodies.q.x, bodies.q.y, bodies.q.z);
         joint->SetFirstDirection(alongB.x, alongB.y, alongB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         // Only the distance from the line counts, 0.213 at the start. The point may go round the
         // line and along it, which is why this kind leaves one freedom more than the circle.
         return std::vector{Cross(bodies.ofA.Point() - bodies.ofB.Point(), bodies.ofB.Direction()).Norm()};
     }},
    {"the distance of a line from a plane", 4,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePlaneLineDistanceJoint(bodies.a, bodies.b, true);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetPlaneParameters(alongA.x, alongA.y, alongA.z);
         joint->SetSecondPoint(bodies.q.x, bodies.q.y, bodies.q.z);
         // The line has to lie parallel to the plane, and acrossA does, since it is square to the
         // normal alongA. A tilted line would have no single distance to keep.
         joint->SetFirstDirection(acrossA.x, acrossA.y, acrossA.z);
         return joint;
     },
     [](const Bodies& bodies) {
         // First the height of the point of B above the plane, -0.42 - 0.32 = -0.74 with its sign,
         // so that a jump to the other side shows. Then the line against the normal, which is 0
         // while they stay parallel.
         return std::vector{Dot(bodies.ofB.Point() - bodies.ofA.Point(), bodies.ofA.Direction()),
                            Dot(bodies.atAOnB.Direction(), bodies.ofA.Direction())};
     }},
    {"the distance of two lines", 5,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         return SetLines(factory.CreateLineLineDistanceJoint(bodies.a, bodies.b, true), bodies.p, bodies.q, alongB);
     },
     [](const Bodies& bodies) { return std::vector{MeasureLines(bodies.ofA, bodies.ofB)}; }},
    {"the distance of parallel lines", 4,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         // B gets the direction of A here, which makes the lines parallel from the start and takes
         // one freedom more than for skew lines. The direction that ofB carries is another one, so
         // the measure uses its point only.
         return SetLines(factory.CreateLineLineDistanceJoint(bodies.a, bodies.b, true), bodies.p, bodies.q, alongA);
     },
     [](const Bodies& bodies) {  // the point of B goes round the line of A
         return std::vector{Cross(bodies.ofB.Point() - bodies.ofA.Point(), bodies.ofA.Direction()).Norm()};
     }},
    {"the angle of two lines", 5,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         return SetLines(factory.CreateLineLineAngleJoint(bodies.a, bodies.b), bodies.p, bodies.q, alongB);
     },
     [](const Bodies& bodies) { return std::vector{Dot(bodies.ofA.Direction(), bodies.ofB.Direction())}; }},
    {"the angle of parallel lines", 4,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         // The lines point in opposite ways, an angle of 180 degrees, where turning to either side
         // looks the same. B can then turn only about this common direction, and that leaves the
         // cosine of 0.933 between alongA and alongB as it is.
         return SetLines(factory.CreateLineLineAngleJoint(bodies.a, bodies.b), bodies.p, bodies.q, -1.0 * alongA);
     },
     [](const Bodies& bodies) { return std::vector{Dot(bodies.ofA.Direction(), bodies.ofB.Direction())}; }},
    {"a cylinder on a plane", 4,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePlaneCylinderTangencyJoint(bodies.a, bodies.b);
         joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
         joint->SetPlaneParameters(alongA.x, alongA.y, alongA.z);
         joint->SetSecondPoint(bodies.q.x, bodies.q.y, bodies.q.z);
         joint->SetFirstDirection(acrossA.x, acrossA.y, acrossA.z);
         return joint;
     },
     [](const Bodies& bodies) {
         // A cylinder that touches a plane keeps its axis at the height of its radius and parallel
         // to the plane, so the numbers are those of a line at a distance from a plane.
         return std::vector{Dot(bodies.ofB.Point() - bodies.ofA.Point(), bodies.ofA.Direction()),
                            Dot(bodies.atAOnB.Direction(), bodies.ofA.Direction())};
     }},
    {"two cylinders", 5,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         return SetLines(factory.CreateCylinderCylinderTangencyJoint(bodies.a, bodies.b), bodies.p, bodies.q, alongB);
     },
     [](const Bodies& bodies) { return std::vector{MeasureLines(bodies.ofA, bodies.ofB)}; }},
    {"two cylinders at an angle", 4,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreateCylinderCylinderTangencyJoint(bodies.a, bodies.b);
         // Without this the axes may change their angle while the cylinders touch. With it one
         // freedom goes, and the cosine of the axes joins the measures.
         joint->SetAxisAngleConstraint(true);
         return SetLines(joint, bodies.p, bodies.q, alongB);
     },
     [](const Bodies& bodies) {
         return std::vector{MeasureLines(bodies.ofA, bodies.ofB), Dot(bodies.ofA.Direction(), bodies.ofB.Direction())};
     }},
    {"a circle in a cone", 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreateConeCircleTangencyJoint(bodies.a, bodies.b);
         joint->SetConeParameters(bodies.p.x, bodies.p.y, bodies.p.z);
         // The cone belongs to A, yet its axis is the second direction, while centre and axis of
         // the circle on B are the first ones. Swapping them would describe another pair of
         // shapes.
         joint->SetSecondDirection(alongA.x, alongA.y, alongA.z);
         joint->SetFirstPoint(bodies.q.x, bodies.q.y, bodies.q.z);
         joint->SetFirstDirection(alongB.x, alongB.y, alongB.z);
         // This names a point of the circle, not a radius. It is p.x beside the centre, so it is
         // 0.3 m off in whatever unit the host uses.
         joint->SetCircleParameters(bodies.q.x + bodies.p.x, bodies.q.y, bodies.q.z);
         return joint;
     },
     [](const Bodies& bodies) { return std::vector{Dot(bodies.ofA.Direction(), bodies.ofB.Direction())}; }},
    {"two cones", 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         return SetLines(factory.CreateConeConeTangencyJoint(bodies.a, bodies.b), bodies.p, bodies.q, alongB);
     },
     [](const Bodies& bodies) {
         // The bodies can slide along the line that joins the apexes, so its length is free and
         // just the angles count. Divided by that length, the last two numbers are the cosines
         // between the line and each axis, -0.860 and -0.969 at the start.
         const Vector way = bodies.ofB.Point() - bodies.ofA.Point();
         return std::vector{Dot(bodies.ofA.Direction(), bodies.ofB.Direction()),
                            Dot(way, bodies.ofA.Direction()) / way.Norm(),
                            Dot(way, bodies.ofB.Direction()) / way.Norm()};
     },
     true},
    {"a cone in another one", 2,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreateConeConeTangencyJoint(bodies.a, bodies.b);
         // One cone inside the other leaves one freedom less, since the apexes can no longer slide
         // apart. For that reason the measures below are lengths along the axes and not cosines.
         joint->SetInternalTangency(true);
         return SetLines(joint, bodies.p, bodies.q, alongB);
     },
     [](const Bodies& bodies) {
         const Vector way = bodies.ofB.Point() - bodies.ofA.Point();
         return std::vector{Dot(bodies.ofA.Direction(), bodies.ofB.Direction()), Dot(way, bodies.ofA.Direction()),
                            Dot(way, bodies.ofB.Direction())};
     }},
};

// What varies from run to run. The defaults describe B fixed, no loop and lengths in metres, so a
// test names only what differs.
struct Setting {
    bool isBFixed = true;  // else A
    bool inLoop = false;
    // How many units of the host make one metre: 1000 for a host that counts in millimetres.
    double metre = 1.0;
    double scaleDistance = 0.0;
    // Aslant to all axes, so that no direction goes without a load.
    Vector gravity = {2, -3, -9};
    double step = 2e-3;
};

// A scene with the two bodies for the joint under test, one of them fixed. Its positions and
// velocities are in metres; what goes to the library directly has to be scaled, as Tie does for
// its anchor.
struct Model : Scene {
    explicit Model(const Setting& s)
        : Scene({.gravity = s.gravity, .step = s.step, .metre = s.metre, .scaleDistance = s.scaleDistance}),
          setting(s) {
        solver->EnableRRMode();
        solver->SetIntegratorType(TYVDyn_RK4);
        TYVDynSolverConfig* configuration = solver->GetConfiguration();
        configuration->SetDAEOptionFlag(true);
        // The tolerance is a length in the host's unit, so it grows with that unit and means a
        // millionth of a metre in each setting. Angles have no unit to follow.
        configuration->SetLinearTolerance(1e-6 * setting.metre);
        configuration->SetAngularTolerance(1e-6);
        a = Lump(1.0, {0.1, 0.4, 0});
        b = Lump(2.0, {0, -0.2, 0.3});
        (setting.isBFixed ? b : a)->SetFixed(true);
        // The one that tests watch, push and measure.
        moving = setting.isBFixed ? a : b;
        // Without the loop the joint under test is the only one. With it the moving body hangs on
        // two joints as well, so the solver has to close a chain that begins and ends at bodies
        // that stand fast.
        if (!setting.inLoop) return;
        // The moving body hangs on a rope of two parts, too.
        TYVDynRigidBody* ground = Lump(1.0, {0, 0, 2});
        ground->SetFixed(true);
        TYVDynRigidBody* rope = Lump(0.5, {0, 0.5, 1.5});
        Tie(ground, rope, {0, 0.3, 2});
        // The anchor is taken from where the moving body is now, so the rope fits without a gap
        // whichever body that is.
        Tie(rope, moving, Position(moving) + Vector{0.2, 0.1, 0.3});
    }
    /// The library itself finds no joint open.
    void ExpectClosedJoints() const {
        // The measures look at the poses from outside; this asks the messages of the library for
        // its own opinion. A joint that drifts by its own reckoning would be reported there.
        for (const MessageLog::Entry& message : messages.entries)
            EXPECT_NE(message.id, TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN) << message.text;
    }
    // The three moments of inertia differ, so a turn about one axis feeds the others and the
    // motion does not stay simple.
    TYVDynRigidBody* Lump(double mass, const Vector& at) {
        TYVDynRigidBody* body = Body(nullptr, mass, {0.05 * mass, 0.06 * mass, 0.08 * mass}, at);
        // A body that the library puts to sleep would stand still, and its relation would then
        // hold without any work of the joint.
        body->SetAutoSleep(false);
        // Damping would take energy out of the turning body, and tests compare that energy with
        // its first value.
        body->SetAngularDamping(0.0);
        return body;
    }
    void Tie(TYVDynRigidBody* from, TYVDynRigidBody* to, const Vector& at) {
        auto* ball = Keep(Factory()->CreatePointToPointJoint(from, to));
        ball->SetAnchorPoint(GetMetre() * at.x, GetMetre() * at.y, GetMetre() * at.z);
        solver->AddJoint(ball);
    }

    Setting setting;
    TYVDynRigidBody *a, *b, *moving;
};

// Each kind goes through each setting in a model of its own, for 0.8 seconds of motion. The first
// values are taken after the joint is in the solver but before any step, so a jump that the joint
// makes in the first step counts as an error.
TEST(GeometricJoint, KeepsItsRelationWhileTheBodiesMove) {
    for (const Kind& kind : kinds) {
        for (const Setting& setting : {Setting{}, Setting{.isBFixed = false}, Setting{.inLoop = true},
                                       Setting{.isBFixed = false, .inLoop = true}, Setting{.metre = 1000.0},
                                       Setting{.isBFixed = false, .metre = 1000.0}, Setting{.scaleDistance = 10.0}}) {
            // The trace names the row and the setting, as the assertions below tell only the
            // number of the measure and the time.
            SCOPED_TRACE(kind.name + (setting.isBFixed ? ", B fixed" : ", A fixed") +
                         (setting.inLoop ? ", in a loop" : "") + ", metre " + std::to_string(setting.metre));
            Model model(setting);
            const Bodies bodies(model, model.a, model.b);
            TYVDynJoint* joint = model.Keep(kind.make(model.Factory(), bodies));
            model.solver->AddJoint(joint);
            EXPECT_EQ(joint->GetNbDof(), kind.nbDof);
            const std::vector<double> kept = kind.measure(bodies);
            const Vector start = model.Position(model.moving);
            const double energy = model.Energy(model.moving);
            for (int i = 0; i < 8; ++i) {
                model.Run(0.1);
                const std::vector<double> now = kind.measure(bodies);
                for (std::size_t k = 0; k < kept.size(); ++k)
                    ASSERT_NEAR(now[k], kept[k], 1e-6) << "measure " << k << " after " << model.solver->GetTime();
                // An ideal joint to a fixed body does no work, so the moving body keeps its own
                // energy. In a loop it trades energy with the rope, and at a stop some may be
                // lost, so neither can be compared.
                if (!setting.inLoop && !kind.hasStop) {
                    EXPECT_NEAR(model.Energy(model.moving), energy, 0.05);
                }
            }
            // Keeping a relation is no achievement for a body that stands still. This makes sure
            // that it went at least a centimetre.
            EXPECT_GT((model.Position(model.moving) - start).Norm(), 0.01);
            model.ExpectClosedJoints();
        }
    }
}

/// A body that spins beside the other line needs nobody to hold it: it turns on where the lines are parallel.
TEST(GeometricJoint, LinesGoOnThroughThePlaceWhereTheyAreParallel) {
    // The line of the body starts one radian off the x axis and turns back at 3 radians a second,
    // so the two are parallel after a third of a second. Their distance is 0.5 until then, while
    // the points are 0.86 apart seen along the lines: a joint that went over to that distance
    // would jerk.
    constexpr double spin = 3.0;
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
        for (const bool areCylinders : {false, true}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", cylinders " << areCylinders);
            Scene scene({.gravity = {}});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(type);
            const Vector place{0.2, 0.7, 0.5};
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *body = scene.Rod(2.0, place);
            ground->SetFixed(true);
            const auto add = [&](auto* joint) {
                SetLines(scene.Keep(joint), {}, place, {std::cos(1.0), std::sin(1.0), 0});
                // SetLines has just put alongA here. This replaces it and so has to come after, to
                // lay both lines across z.
                joint->SetFirstDirection(1, 0, 0);
                scene.solver->AddJoint(joint);
            };
            TYVDynFactory& factory = scene.Factory();
            // The two factories return different types, which no single pointer with these setters
            // could hold. The generic function takes either, and both branches return nothing.
            areCylinders ? add(factory.CreateCylinderCylinderTangencyJoint(ground, body))
                         : add(factory.CreateLineLineDistanceJoint(ground, body, true));
            scene.SetVelocity(body, {}, {0, 0, -spin});
            for (int i = 0; i < 200; ++i) {
                ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
                // No force acts and the distance is right, so the joint has no reason to push. Any
                // drift of the centre, or change of the spin below, comes from a force that it
                // made up.
                ASSERT_LT((scene.Position(body) - place).Norm(), 1e-3) << scene.solver->GetTime();
                Vector w;
                body->GetAngularVelocity(w.x, w.y, w.z);
                ASSERT_NEAR(w.z, -spin, 1e-3) << scene.solver->GetTime();
            }
        }
    }
}

/// A ring that lies straight in its cone has a generatrix for every direction. It slides along the one to which it is
/// pushed.
TEST(GeometricJoint, ARingLeavesTheAxisOfItsCone) {
    for (const double step : {0.002, 0.01}) {
        Scene scene({.gravity = {}, .step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *cone = scene.Rod(1.0, {}), *ring = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.2}, {0, 0, 1});
        // The ring is upright one unit above the apex and has a radius of 0.3, so it touches the
        // cone all round. None of its directions is preferred until something pushes.
        cone->SetFixed(true);
        auto* joint = scene.Keep(scene.Factory()->CreateConeCircleTangencyJoint(cone, ring));
        joint->SetConeParameters(0, 0, 0);
        joint->SetSecondDirection(0, 0, 1);
        joint->SetFirstPoint(0, 0, 1);
        joint->SetFirstDirection(0, 0, 1);
        joint->SetCircleParameters(0.3, 0, 1);
        scene.solver->AddJoint(joint);
        auto* push = scene.Keep(scene.Factory()->CreateForce(ring));
        push->SetForce(0, 1, 0);
        scene.solver->AddForce(push);
        // A failed step ends the test at once. Going on would risk a loop without end if the time
        // stood still.
        while (scene.solver->GetTime() < 1.0) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done) << step;
            // A force of 1 along y has done as much work as the ring has gone along y. More
            // kinetic energy than that would have come out of the joint.
            EXPECT_LE(ring->GetKineticEnergy(), scene.Position(ring).y + 1e-3);
        }
    }
}

/// The host moves a body time and again while it swings: the joint brings it back and never takes the wrong place for
/// the right one.
TEST(GeometricJoint, BringsBackWhatTheHostMoves) {
    for (const Kind& kind : kinds) {
        if (kind.hasStop) continue;
        Model model({});
        const Bodies bodies(model, model.a, model.b);
        TYVDynJoint* joint = model.Keep(kind.make(model.Factory(), bodies));
        model.solver->AddJoint(joint);
        const std::vector<double> kept = kind.measure(bodies);
        for (int i = 0; i < 100; ++i) {
            // The moves add up to 1 m along x, 0.495 m along y and -1 m along z, with a short run
            // after each. They do not care about the joint, so each can pull it open, and without
            // it the body would end far off.
            model.moving->Translate(0.01, 0.005 * (i % 3), -0.01);
            model.Run(0.01);
        }
        // Compared once, after the last run. What matters is that the joint returns to its first
        // relation and not to a neighbouring solution such as the mirrored side.
        const std::vector<double> now = kind.measure(bodies);
        for (std::size_t k = 0; k < kept.size(); ++k)
            EXPECT_NEAR(now[k], kept[k], 1e-6) << kind.name << ", measure " << k;
    }
}

/// Whoever moves a cone off the other one can read how far.
TEST(GeometricJoint, TellsHowFarConesAreFromTouching) {
    Model model({});
    const Bodies bodies(model, model.a, model.b);
    auto* joint = SetLines(model.Factory()->CreateConeConeTangencyJoint(model.a, model.b), bodies.p, bodies.q, alongB);
    model.solver->AddJoint(model.Keep(joint));
    const auto getTilts = [&] {
        // Taken from B to A, the other way round than in the table. The angles become their
        // supplements, but their changes have the same size.
        const Vector way = bodies.ofA.Point() - bodies.ofB.Point();
        return std::pair(std::acos(Dot(way, bodies.ofA.Direction()) / way.Norm()),
                         std::acos(Dot(way, bodies.ofB.Direction()) / way.Norm()));
    };
    const auto kept = getTilts();
    double error[6];
    model.Run(0.1);
    joint->GetRelativePosition(error);
    // After a run all six entries must vanish, which shows that the joint counts from its start
    // and is closed before the body is moved.
    for (const double value : error)
        EXPECT_NEAR(value, 0.0, 1e-6);
    model.moving->Translate(0.0, 0.2, 0.1);
    // No step lies between the move and this call, so the error is worked out from the present
    // poses and not remembered from the last step.
    joint->GetRelativePosition(error);
    EXPECT_NEAR(error[4], std::abs(getTilts().first - kept.first), 1e-6);
    EXPECT_NEAR(error[5], std::abs(getTilts().second - kept.second), 1e-6);
    // Both sides of the comparison would also agree if nothing had changed. This shows that the
    // move did open the joint.
    EXPECT_GT(error[4], 0.01);
}

/// Cones that slide towards each other fast stop a tenth of a unit before their apexes meet, which may be very little.
TEST(GeometricJoint, StopsShortOfTheApexInLongSteps) {
    for (const Kind& kind : kinds) {
        if (!kind.hasStop) continue;
        for (const double metre : {1.0, 1000.0}) {
            SCOPED_TRACE(kind.name + ", metre " + std::to_string(metre));
            Model model({.metre = metre});
            // Ten times the default step, so a single step covers a good part of the way to the
            // apex.
            model.solver->SetTimeStep(0.02);
            const Bodies bodies(model, model.a, model.b);
            TYVDynJoint* joint = model.Keep(kind.make(model.Factory(), bodies));
            model.solver->AddJoint(joint);
            // Straight along the line that joins the apexes, at 8.6 m/s over a distance of 0.86 m.
            // The meeting is a tenth of a second away, about five steps of 0.17 m, so the stop has
            // to catch the body in the middle of a step.
            model.SetVelocity(model.a, 10.0 * (startB - startA));
            const std::vector<double> kept = kind.measure(bodies);
            // More than the 0.86 at the start, so the first run already lowers it.
            double nearest = 1.0;
            for (int i = 0; i < 50; ++i) {
                model.Run(0.02);
                const std::vector<double> now = kind.measure(bodies);
                for (std::size_t k = 0; k < kept.size(); ++k)
                    ASSERT_NEAR(now[k], kept[k], 1e-6) << "measure " << k << " after " << model.solver->GetTime();
                nearest = std::min(nearest, (bodies.ofA.Point() - bodies.ofB.Point()).Norm());
            }
            // The stop is counted in units of the host: 0.1 m for a host with metres but 0.1 mm,
            // or 0.0001 m, for one with millimetres. The upper bound proves that the bodies did
            // come near and were not halted early.
            EXPECT_GT(nearest, 0.1 / metre - 1e-6);
            EXPECT_LT(nearest, 0.11);
        }
    }
}

/// A point on a line that is 2 m beside the plane in which it is to lie: no place fits, however far away.
TEST(GeometricJoint, LeavesBodiesAloneThatCannotBePutTogether) {
    Scene scene;
    scene.solver->EnableRRMode();
    const Vector startOfOne = {0, 0, -1}, startOfOther = {-2, 2.3, 2.9};
    TYVDynRigidBody *one = scene.Body(nullptr, 1.0, {1, 1, 1}, startOfOne),
                    *other = scene.Body(nullptr, 1.0, {1, 1, 1}, startOfOther);
    // No element is set and both bodies are free, so it is the two joints against each other that
    // cannot be met, not a lack of freedom.
    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreatePointLineCoincidenceJoint(other, one)));
    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreatePlanarJoint(one, other)));
    // The step has to report its failure and leave both bodies where they were. A solver that kept
    // its last attempt would have carried them off in search of a solution.
    EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::motionFailed);
    EXPECT_LT((scene.Position(one) - startOfOne).Norm(), 1e-9);
    EXPECT_LT((scene.Position(other) - startOfOther).Norm(), 1e-9);
}

/// A crank drives a rocker by a rod that is nothing but a distance: it goes round and round, as four bars on paper.
TEST(GeometricJoint, ServesAsTheRodOfACrank) {
    // Shortest and longest bar add up to 1.3, less than the 1.8 of the other two, so the crank can
    // turn all the way round while the rocker swings.
    constexpr double crankLength = 0.3, rodLength = 1.0, rockerLength = 0.8, base = 1.0, speed = 6.0;
    for (const double step : {0.002, 0.01, 0.02}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 2}), *crank = scene.Rod(1.0, {0, 0, 0}),
                        *rocker = scene.Rod(1.0, {base, 0, 0});
        ground->SetFixed(true);
        TYVDynHingeJoint* motor = scene.Hinge(ground, crank, {0, 0, 0}, {0, -1, 0});  // from x towards z
        // The same axis as the crank, so both angles count from x towards z and can be read from
        // the matrices in the same way.
        scene.Hinge(ground, rocker, {base, 0, 0}, {0, -1, 0});
        // The triangle of rod, rocker and the way between their ends, at the start and later.
        const auto getRocker = [&](double angle) {
            const Vector end = {crankLength * std::cos(angle), 0, crankLength * std::sin(angle)};
            const Vector back = end - Vector{base, 0, 0};
            const double d = back.Norm();
            // The law of cosines gives the angle at the foot of the rocker. For a crank angle of
            // 0, d is 0.7 and the cosine 0.13 / 1.12 = 0.116, so the opening is 1.454 and the
            // rocker stands at 3.142 - 1.454 = 1.687 radians. As d stays between 0.7 and 1.3, the
            // triangle neither breaks nor folds flat, and the rocker remains on this side.
            const double opening =
                std::acos((d * d + rockerLength * rockerLength - rodLength * rodLength) / (2.0 * d * rockerLength));
            return std::atan2(back.z, back.x) - opening;
        };
        const double start = getRocker(0.0);
        auto* rod = scene.Keep(scene.Factory()->CreatePointPointDistanceJoint(crank, rocker, true));
        rod->SetFirstPoint(crankLength, 0, 0);
        rod->SetSecondPoint(base + rockerLength * std::cos(start), 0, rockerLength * std::sin(start));
        scene.solver->AddJoint(rod);
        // The second point was computed from the triangle, so this checks the geometry of the test
        // before anything moves.
        EXPECT_NEAR(rod->ComputeDistance(), rodLength, 1e-12);
        motor->SetMotor(speed, 1e4);
        for (int i = 0; i < 50; ++i) {
            scene.Run(0.1);
            double r[3][3];
            crank->GetRotationMatrix(r);
            // A body starts unturned, so its matrix gives only the turn since then. For the crank
            // that is the angle itself, as it starts at 0; for the rocker the starting angle has
            // to be taken off.
            const double expected = getRocker(std::atan2(r[2][0], r[0][0])) - start;
            rocker->GetRotationMatrix(r);
            // The two angles may differ by a full turn, depending on where atan2 jumps. The sine
            // drops that and equals the error for small ones.
            ASSERT_NEAR(std::sin(std::atan2(r[2][0], r[0][0]) - expected), 0.0, 1e-6) << scene.solver->GetTime();
            ASSERT_NEAR(rod->ComputeDistance(), rodLength, 1e-6);
            Vector w;
            crank->GetAngularVelocity(w.x, w.y, w.z);
            // The hinge turns about -y, hence the sign. The speed is given some room, since the
            // motor has to work against the changing load of rod and rocker.
            EXPECT_NEAR(w.y, -speed, 0.05 * speed);
        }
    }
}

/// Straight below the fixed body, a link carries the weight, and breaks under more.
TEST(GeometricJoint, ShowsWhatItCarriesAndBreaksUnderMore) {
    for (const double metre : {1.0, 1000.0}) {
        for (const bool reversed : {false, true}) {
            // The roles of A and B are exchanged together with the body that is fixed, so the
            // weight hangs from B in one run and from A in the other. The remaining lump of the
            // model is not linked to anything and just falls.
            Model model({.isBFixed = reversed, .metre = metre, .gravity = {0, 0, -9.81}});
            TYVDynRigidBody* hung = model.Lump(2.0, {0, 0, -3});
            TYVDynRigidBody* ground = reversed ? model.b : model.a;
            const double top = metre * model.Position(ground).z;
            auto* link = model.Keep(model.Factory()->CreatePointPointDistanceJoint(reversed ? hung : ground,
                                                                                   reversed ? ground : hung, true));
            // Both points lie on the vertical through the centre of the hung body, so the weight
            // pulls along the link and nothing swings. The lower one is half a metre above that
            // centre.
            const Vector up = {0, 0, top}, down = {0, 0, -2.5 * metre};
            link->SetFirstPoint(0, 0, reversed ? down.z : up.z);
            link->SetSecondPoint(0, 0, reversed ? up.z : down.z);
            model.solver->AddJoint(link);
            // Has to be asked for before the run whose forces are read.
            link->SetReactionForceComputed(true);
            model.Run(0.1);
            double onA[6], onB[6];
            link->GetReactionForces(onA, onB);
            // The host's forces grow with its unit of length, so division by it gives newtons. The
            // hung body is drawn up with its weight of 19.62 and the ground down with the same.
            EXPECT_NEAR((reversed ? onA : onB)[2] / metre, 2 * 9.81, 1e-6);
            EXPECT_NEAR((reversed ? onB : onA)[2] / metre, -2 * 9.81, 1e-6);
            // The limits are 0.1 N above and below the weight: the first must hold and the second
            // must give, which ties the breaking to the load that was just read.
            link->SetBreakingForceAndTorque((2 * 9.81 + 0.1) * metre, -1.0);
            model.Run(0.1);
            EXPECT_FALSE(link->IsBroken());
            link->SetBreakingForceAndTorque((2 * 9.81 - 0.1) * metre, -1.0);
            model.Run(0.1);
            EXPECT_TRUE(link->IsBroken());
            // The solver lets go of a broken joint by itself; the host need not remove it.
            EXPECT_FALSE(link->IsInSolver());
        }
    }
}

/// Forces of the host along a line of A, through the joint as a whole and through its slide.
TEST(GeometricJoint, PassesOnForcesOfTheHost) {
    for (const bool asAWhole : {false, true}) {
        Scene scene({.gravity = {0, 0, 0}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 0}), *body = scene.Rod(2.0, {1, 0, 0});
        ground->SetFixed(true);
        auto* joint = SetLines(scene.Factory()->CreateLineLineAngleJoint(ground, body), {0, 0, 0}, {1, 0, 0}, alongB);
        scene.Keep(joint);
        scene.solver->AddJoint(joint);
        const double load[] = {0, 0, 3, 0, 0, 0};
        // The same force of 3 by two roads: given for the joint as a whole, or for a single slide
        // by its index. With 2 kg over one second both come to 3 / 2 * 1 = 1.5 m/s.
        asAWhole ? joint->SetActiveForces(load) : joint->SetDofActiveForce(1, 3.0);
        scene.Run(1.0);
        EXPECT_NEAR(scene.Velocity(body).Norm(), 1.5, 1e-6);
        // The last degree of freedom is the turn about the line of B, as A sees it.
        double origin[3], direction[3];
        // Starts with a value that the check below does not accept, so a call that writes nothing
        // fails.
        VEQDynDofKind kind = DOF_UNKNOW;
        joint->GetDofInfo(4, origin, direction, &kind);
        EXPECT_EQ(kind, DOF_ROTATE);
        // The body was pushed without being turned, so the line of B still has the direction that
        // it was given.
        EXPECT_LT((Vector{direction[0], direction[1], direction[2]} - alongB).Norm(), 1e-9);
        // The second point was the centre of the body, and the axis has to travel with it over the
        // whole slide.
        EXPECT_NEAR(origin[0], scene.Position(body).x, 1e-9);
    }
}

/// Radii of zero, axes that are one line and elements that were never set: the joint holds less, but nothing explodes.
TEST(GeometricJoint, BearsElementsThatCoincide) {
    // Plain function pointers, so each function below has to state its return type: one that
    // returned its concrete joint would not convert.
    const std::pair<const char*, TYVDynJoint* (*)(TYVDynFactory&, TYVDynRigidBody*, TYVDynRigidBody*)> rows[] = {
        {"point on the axis of its circle",
         [](TYVDynFactory& factory, TYVDynRigidBody* a, TYVDynRigidBody* b) -> TYVDynJoint* {
             auto* joint = factory.CreatePointCircleCoincidenceJoint(a, b);
             joint->SetFirstPoint(0.3, 0, 0);
             // The centre lies on the axis right below the point, so the circle shrinks to that
             // point and has no radial direction.
             joint->SetCircle(0.3, 0, -1);
             joint->SetFirstDirection(0, 0, 1);
             return joint;
         }},
        {"no distance",
         [](TYVDynFactory& factory, TYVDynRigidBody* a, TYVDynRigidBody* b) -> TYVDynJoint* {
             auto* joint = factory.CreatePointPointDistanceJoint(a, b, true);
             joint->SetFirstPoint(0.3, 0, 0);
             // Both ends are the same point, and a distance of zero has no direction in which to
             // push.
             joint->SetSecondPoint(0.3, 0, 0);
             return joint;
         }},
        {"point on its line",
         [](TYVDynFactory& factory, TYVDynRigidBody* a, TYVDynRigidBody* b) -> TYVDynJoint* {
             auto* joint = factory.CreatePointLineDistanceJoint(a, b, true);
             joint->SetFirstPoint(0.3, 0, 0);
             joint->SetSecondPoint(0.3, 0, -1);
             joint->SetFirstDirection(0, 0, 1);
             return joint;
         }},
        {"upright cylinder",
         [](TYVDynFactory& factory, TYVDynRigidBody* a, TYVDynRigidBody* b) -> TYVDynJoint* {
             auto* joint = factory.CreatePlaneCylinderTangencyJoint(a, b);
             joint->SetFirstPoint(0.3, 0, 0);
             joint->SetPlaneParameters(0, 0, 1);
             joint->SetSecondPoint(0.3, 0, -1);
             // The axis is square to the plane instead of parallel to it, so the cylinder cannot
             // lie on the plane with its side.
             joint->SetFirstDirection(0, 0, 1);
             return joint;
         }},
        {"one line",
         [](TYVDynFactory& factory, TYVDynRigidBody* a, TYVDynRigidBody* b) -> TYVDynJoint* {
             // The second point is alongA seen from the origin, so it lies on the first line, and
             // both lines run the same way: neither a distance nor a common normal is left.
             return SetLines(factory.CreateLineLineDistanceJoint(a, b, true), {0, 0, 0}, alongA, alongA);
         }},
        {"cylinders around one axis",
         [](TYVDynFactory& factory, TYVDynRigidBody* a, TYVDynRigidBody* b) -> TYVDynJoint* {
             auto* joint = SetLines(factory.CreateCylinderCylinderTangencyJoint(a, b), {0, 0, 0}, alongA, alongA);
             joint->SetAxisAngleConstraint(true);
             return joint;
         }},
        {"nothing set",
         [](TYVDynFactory& factory, TYVDynRigidBody* a, TYVDynRigidBody* b) -> TYVDynJoint* {
             return factory.CreateConeCircleTangencyJoint(a, b);
         }},
    };
    for (const auto& [what, make] : rows) {
        for (const bool isBFixed : {false, true}) {
            Model model({.isBFixed = isBFixed});
            TYVDynJoint* joint = model.Keep(make(model.Factory(), model.a, model.b));
            model.solver->AddJoint(joint);
            const double energy = model.Energy(model.moving);
            model.Run(0.5);
            // How much such a joint holds is left open. But a division by a vanishing length would
            // show as energy out of nowhere.
            EXPECT_NEAR(model.Energy(model.moving), energy, 0.05) << what << isBFixed;
        }
    }
}

/// Elements of A and B are mirror images in a plane that a third body carries.
struct Symmetry {
    std::string name;
    int nbDof;
    bool isPlanar;  // in the xy plane
    // How B has to turn when A turns, both seen from the plane: as it likes, as the mirror image,
    // or in the very same way. The test checks directions only in the last two cases.
    enum { eFreely, eMirrored, eAlike } turns;
    std::function<TYVDynJoint*(TYVDynFactory&, const Bodies&, TYVDynRigidBody*)> make;
};

/// The plane of symmetry lies midway, across the way from one point to the other.
template <class Joint>
Joint* SetPoints(Joint* joint, const Bodies& bodies, TYVDynRigidBody* reference) {
    // The reference body is the one that carries the plane. Points are scaled to the host's unit
    // through p and q, while the vectors in the table below are directions and need no scale.
    joint->SetReferenceBody(reference);
    EXPECT_EQ(joint->GetReferenceBody(), reference);
    joint->SetFirstPoint(bodies.p.x, bodies.p.y, bodies.p.z);
    joint->SetSecondPoint(bodies.q.x, bodies.q.y, bodies.q.z);
    return joint;
}
// The way from A to B is also the normal of the plane. It has to stand after the two points and
// before the table, as such constants are initialised in the order of their definition.
const Vector way = startB - startA;

const std::vector<Symmetry> symmetries = {
    {"points", 4 + 3 + 3, false, Symmetry::eFreely,
     [](TYVDynFactory& factory, const Bodies& bodies, TYVDynRigidBody* reference) {
         auto* joint = SetPoints(factory.CreatePointPointSymmetryJoint(bodies.a, bodies.b), bodies, reference);
         joint->SetFirstVector(way.x, way.y, way.z);
         return joint;
     }},
    {"lines", 4 + 2, false, Symmetry::eMirrored,
     [](TYVDynFactory& factory, const Bodies& bodies, TYVDynRigidBody* reference) {
         auto* joint = SetPoints(factory.CreateLineLineSymmetryJoint(bodies.a, bodies.b), bodies, reference);
         joint->SetFirstVector(alongA.x, alongA.y, alongA.z);
         // Which setter takes the plane differs from kind to kind: here the third vector, for
         // points the first and for axes the fifth. The first one is the line of A.
         joint->SetThirdVector(way.x, way.y, way.z);
         return joint;
     }},
    {"axes", 4 + 2, false, Symmetry::eMirrored,
     [](TYVDynFactory& factory, const Bodies& bodies, TYVDynRigidBody* reference) {
         auto* joint = SetPoints(factory.CreateAxisAxisSymmetryJoint(bodies.a, bodies.b), bodies, reference);
         joint->SetFifthVector(way.x, way.y, way.z);
         joint->SetFirstVector(alongA.x, alongA.y, alongA.z);
         return joint;
     }},
    {"points in the plane", 3 + 2, true, Symmetry::eFreely,
     [](TYVDynFactory& factory, const Bodies& bodies, TYVDynRigidBody* reference) {
         auto* joint = SetPoints(factory.CreatePointPointSymmetryJoint2D(bodies.a, bodies.b), bodies, reference);
         // In the plane the mirror is a line, and the vector runs along it rather than across:
         // (-0.3, -0.7) is square to the (-0.7, 0.3) of the way. The 7 has no meaning within the
         // plane.
         joint->SetFirstVector(-way.y, way.x, 7);
         return joint;
     }},
    {"lines in the plane", 3 + 2, true, Symmetry::eMirrored,
     [](TYVDynFactory& factory, const Bodies& bodies, TYVDynRigidBody* reference) {
         auto* joint = SetPoints(factory.CreateLineLineSymmetryJoint2D(bodies.a, bodies.b), bodies, reference);
         joint->SetThirdVector(-way.y, way.x, 7);
         return joint;
     }},
    {"circles in the plane", 3 + 2, true, Symmetry::eAlike,
     [](TYVDynFactory& factory, const Bodies& bodies, TYVDynRigidBody* reference) {
         auto* joint = SetPoints(factory.CreateCircleCircleSymmetryJoint2D(bodies.a, bodies.b), bodies, reference);
         joint->SetThirdVector(-way.y, way.x, 0);
         return joint;
     }},
};

TEST(SymmetryJoint, KeepsMirrorImages) {
    // In the last case A and the plane stand fast, and B alone has to find its place. In the
    // others two of the three bodies move and share the correction.
    enum { eReference, eA, eB, eAll };
    for (const Symmetry& symmetry : symmetries) {
        for (const Setting& setting : {Setting{.step = 1e-3}, Setting{.metre = 1000.0}, Setting{.step = 0.02}}) {
            for (const int fixed : {eReference, eA, eB, eAll}) {
                SCOPED_TRACE(symmetry.name + ", body " + std::to_string(fixed) + " fixed, metre " +
                             std::to_string(setting.metre) + ", step " + std::to_string(setting.step));
                Model model(setting);
                // The model has already fixed B by default, so this also sets it free again. It
                // comes before the joint is made and added.
                model.b->SetFixed(fixed == eB);
                model.a->SetFixed(fixed == eA || fixed == eAll);
                TYVDynRigidBody* reference = model.Lump(1.0, {-0.3, 0.1, 0.2});
                reference->SetFixed(fixed == eReference || fixed == eAll);
                // B gets a spin of its own wherever it can move, so that the joint has to carry
                // turns over and not just falls.
                if (fixed != eB) model.SetVelocity(model.b, {}, {0.3, 0.2, 0.5});
                const Bodies bodies(model, model.a, model.b);
                TYVDynJoint* joint = model.Keep(symmetry.make(model.Factory(), bodies, reference));
                model.solver->AddJoint(joint);
                EXPECT_EQ(joint->GetNbDof(), symmetry.nbDof);
                Vector normal = way;
                // A mirror of the plane stands upright, so the height between the two points, 0.4
                // m, is no part of its normal.
                if (symmetry.isPlanar) normal.z = 0.0;
                normal = 1.0 / normal.Norm() * normal;
                // The plane runs through the middle of both points and from now on goes wherever
                // the reference body goes.
                const Carried plane(model, reference, 0.5 * (startA + startB), normal);
                const auto turn = [&](const Vector& direction) {  // as B turns it, when A turns it so
                    const Vector n = plane.Direction();
                    // A reflection takes off twice the share along the normal. In space alongA has
                    // -0.860 of it, which gives (-0.8, 0.6, 0), again of length 1.
                    return symmetry.turns == Symmetry::eAlike ? direction : direction - 2.0 * Dot(direction, n) * n;
                };
                // Finds the direction of B that is the image of alongA at the start. From then on
                // it belongs to B, and is compared with the image of what A has become.
                const Carried image(model, model.b, startB, turn(alongA));
                const auto measure = [&] {
                    const Vector offset = bodies.ofB.Point() - bodies.ofA.Point(), n = plane.Direction();
                    // The signed distances of both points from the plane: for mirror images they
                    // are opposite and add up to 0.
                    const double across =
                        Dot(bodies.ofB.Point() - plane.Point(), n) + Dot(bodies.ofA.Point() - plane.Point(), n);
                    // What is left of the way between the points after the part along the normal:
                    // 0 in space, and the difference in height of 0.4 in the plane.
                    return std::pair(across, (offset - Dot(offset, n) * n).Norm());
                };
                const auto kept = measure();
                for (int i = 0; i < 8; ++i) {
                    model.Run(0.1);
                    const auto now = measure();
                    ASSERT_NEAR(now.first, 0.0, 1e-6) << model.solver->GetTime();
                    ASSERT_NEAR(now.second, kept.second, 1e-6) << model.solver->GetTime();
                    if (symmetry.turns == Symmetry::eFreely) continue;
                    ASSERT_LT((image.Direction() - turn(bodies.ofA.Direction())).Norm(), 1e-6);
                }
                double errors[6];
                joint->GetRelativePosition(errors);
                // The first entry is a length in the host's unit, so it has to be brought back to
                // metres.
                EXPECT_NEAR(errors[0] / model.GetMetre(), 0.0, 1e-6);
                model.ExpectClosedJoints();
            }
        }
    }
}

/// A slide midway between two posts: it follows them wherever the host places them, and feels what acts on its joint.
struct Midway : Scene {
    Midway() : Scene({.gravity = {}}) {
        solver->EnableRRMode();
        for (TYVDynRigidBody* post : {left, right})
            post->SetFixed(true);
        joint->SetReferenceBody(slide);
        joint->SetFirstVector(1, 0, 0);
        solver->AddJoint(joint);
        // One short run lets the solver take up the joint before a test moves a post.
        Run(0.02);
    }
    // How far the slide has gone from its place at the start, in whatever direction.
    double GetWay() const { return (Position(slide) - Vector{1, 0, 0}).Norm(); }

    // Declared in the order of use: the joint needs both posts, and all of these exist before the
    // body of the constructor runs.
    TYVDynRigidBody *left = Rod(1.0, {}), *right = Rod(1.0, {2, 0, 0}), *slide = Rod(1.0, {1, 0, 0});
    TYVDynPointPointSymmetryJoint* joint = Keep(Factory()->CreatePointPointSymmetryJoint(left, right));
};

TEST(SymmetryJoint, LeadsItsThirdBodyBetweenTwoThatStandFast) {
    // The slide has to follow to half of each place: 1.005, 2.5 and -1.5. In the last case the
    // right post has passed the left one.
    for (const double place : {2.01, 5.0, -3.0}) {
        Midway s;
        // Leads the slide along x without turning it and closes a loop with the joint of symmetry.
        s.Join(s.Factory()->CreateSliderJoint(s.left, s.slide), {}, {1, 0, 0});
        s.Run(0.02);
        s.right->SetPosition(place, 0, 0);
        s.Run(0.02);
        EXPECT_NEAR(s.Position(s.slide).x, 0.5 * place, 1e-6);
    }
    Midway driven;
    auto* motor = driven.Keep(driven.Factory()->CreateDofMotorController());
    // The posts cannot move, so a motor on this degree of freedom drives the slide: half a unit a
    // second for half a second makes 0.25.
    motor->SetJoint(driven.joint, 0);
    motor->SetTargetAndMaxForce(0.5, 1000.0);
    driven.solver->AddDofController(motor);
    driven.Run(0.5);
    EXPECT_NEAR(driven.GetWay(), 0.25, 0.01);
    Midway torn;
    // About this hinge the slide can move only by turning, and a turned plane no longer stands
    // square to the line of the posts. It would have to be at 1.5 and still square, so no place
    // fits.
    torn.Hinge(torn.left, torn.slide, {1, 1, 0}, {0, 0, 1});
    torn.right->SetPosition(3, 0, 0);
    EXPECT_EQ(torn.solver->Simulate(), TYVDynSolver::motionFailed);
}

/// Whomever a spring on one of the degrees of freedom moves, it draws that to its rest, and gives what it has stored.
TEST(SymmetryJoint, SpringsKeepTheirEnergy) {
    // The spring starts out by 0.05 and holds 0.5 * 50 * 0.0025 = 0.0625, all the energy there is.
    // The numbers serve slides and turns alike.
    constexpr double stiffness = 50.0, stretch = 0.05, stored = 0.5 * stiffness * stretch * stretch;
    for (const Symmetry& symmetry : symmetries) {
        for (int dof = 0; dof < symmetry.nbDof; ++dof) {
            SCOPED_TRACE(symmetry.name + ", " + std::to_string(dof));
            Scene scene({.gravity = {}, .step = 1e-3});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(TYVDyn_RK4);
            TYVDynRigidBody *a = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, startA),
                            *b = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, startB), *ground = scene.Floor();
            const Bodies bodies(scene, a, b);
            TYVDynJoint* joint = scene.Keep(symmetry.make(scene.Factory(), bodies, ground));
            scene.solver->AddJoint(joint);
            scene.Run(1e-3);
            const auto measure = [&] {
                double value, rate, acceleration;
                joint->GetDofValues(dof, value, rate, acceleration);
                return value;
            };
            // Read after a first step, so that the rest can be set exactly one stretch beyond the
            // present value.
            const double begin = measure();
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, dof));
            spring->SetStiffness(stiffness);
            spring->SetRestDof(begin + stretch);
            scene.solver->AddSpring(spring);
            for (int i = 0; i < 5; ++i) {
                scene.Run(0.05);
                // Positive until the rest is reached and negative beyond it, so the bound says
                // that the value sets out towards the rest. Its square is right on both sides.
                const double left = begin + stretch - measure();
                EXPECT_LT(left, stretch);
                // There is no gravity, so the spring and the motion of A and B share one sum.
                // Either body may be the one that moves, so both are counted.
                EXPECT_NEAR(scene.Energy(a) + scene.Energy(b) + 0.5 * stiffness * left * left, stored, 0.02 * stored);
            }
        }
    }
}

/// Two weights on arms lean towards each other, as their feet are tied: each arm bears its weight, and nothing turns
/// it.
TEST(DistanceJoint, LeavesTheOtherJointsOfItsLoopWhatTheyHaveToCarry) {
    // Each anchor is 0.2 further out than its weight and 1 higher. The line from anchor to centre
    // has this slope, and a force along it has no lever to turn the weight.
    constexpr double mass = 3.0, slope = 0.2, step = 1e-4;
    Scene scene({.step = step});
    scene.solver->EnableRRMode();
    TYVDynRigidBody* ceiling = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
    ceiling->SetFixed(true);
    TYVDynRigidBody* weights[2];
    TYVDynPointToPointJoint* arms[2];
    for (const int i : {0, 1}) {
        const double side = i == 0 ? -1.0 : 1.0;
        weights[i] = scene.Body(nullptr, mass, {0.1, 0.2, 0.3}, {side * 0.1, 0, -1});
        arms[i] = scene.Keep(scene.Factory()->CreatePointToPointJoint(ceiling, weights[i]));
        arms[i]->SetAnchorPoint(side * (0.1 + slope), 0, 0);
        arms[i]->SetReactionForceComputed(true);
        scene.solver->AddJoint(arms[i]);
    }
    // The tie runs from centre to centre. Without it the weights would swing outwards, each to
    // below its own anchor.
    auto* tie = scene.Keep(scene.Factory()->CreatePointPointDistanceJoint(weights[0], weights[1], true));
    tie->SetFirstPoint(-0.1, 0, -1);
    tie->SetSecondPoint(0.1, 0, -1);
    scene.solver->AddJoint(tie);
    // Two very short steps: long enough for forces to be computed, too short for the weights to
    // leave their places.
    scene.Run(2.0 * step);
    constexpr double weight = 9.81 * mass;
    for (const int i : {0, 1}) {
        double onCeiling[6], onWeight[6];
        arms[i]->GetReactionForces(onCeiling, onWeight);
        // The upper part carries 29.43 of weight, and 0.2 times that, 5.89, points outwards and is
        // held by the tie. A share along y or a wrong split between the joints of the loop would
        // show here.
        const double expected[] = {(i == 0 ? -1.0 : 1.0) * slope * weight, 0.0, weight};
        for (int k = 0; k < 3; ++k)
            EXPECT_NEAR(onWeight[k], expected[k], 0.001 * weight) << i << k;
    }
}

}  // namespace
