/*
 * Builds small mechanisms from four bodies, simulates them and checks the equations that the
 * motion solver has set up for their trees. Most tests fill a Mechanism with joints or springs and
 * end with its Check, which simulates and then runs EquationsCheck on the trees it finds. They
 * vary the kind of joint, the order of its two bodies and the number of ways to the ground, so
 * that the same joint is met in a chain, in a ring and between free bodies. One test instead looks
 * up the functions of a tree by name and counts them.
 */
#include <gtest/gtest.h>

#include "Driver/VEQDynSolver.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "tests/Host/HostCurve.h"
#include "tests/Host/HostSkin.h"
#include "tests/Host/Scene.h"
#include "tests/Support/CheckEquations.h"

namespace {

/// Two bodies in the air and two fixed ones, joined to a ring or a chain by one kind of joint.
struct Mechanism : Scene {
    Mechanism() : Scene({.step = 1e-3}) {
        const Vector places[] = {{0, 0, 0}, {1, 0.2, 0.1}, {1.5, 1, -0.3}, {0.4, 1.3, 0.2}};
        for (std::size_t i = 0; i < 4; ++i) {
            bodies[i] = Body(nullptr, 1.0 + static_cast<double>(i), {0.2, 0.3, 0.4}, places[i]);
            // The two ends are fixed: joints 0 and 1 make a chain that hangs from body 0, and
            // joint 2 leads on to body 3 and closes a ring through the ground.
            bodies[i]->SetFixed(i == 0 || i == 3);
            // The axis goes through the body's own place, so the turn changes its orientation and
            // not its position. The angles are 0.5, 1.5, 2.5 and 3.5, so no two bodies are
            // aligned.
            bodies[i]->RotateAroundAxis(places[i].x, places[i].y, places[i].z, 0.5 + static_cast<double>(i), 1, 2, 3);
        }
    }

    /// The joint number i stands between the bodies i and i + 1.
    void AddJoint(TYVDynJoint* joint, int i) {
        // The midpoint of the two places: joint 0 sits at (0.5, 0.1, 0.05).
        const Vector p = 0.5 * (Position(bodies[i]) + Position(bodies[i + 1]));
        VEQDynJoint& implementation = joint->GetTYVDynJointImpl();
        // Gives the three joints the axes (1, 2, 0), (2, 2, -1) and (3, 2, -2), no two of them
        // parallel. Going through the implementation lets one call serve every kind of joint that
        // comes in here.
        implementation.SetAxis({1.0 + i, 2.0, -1.0 * i});
        implementation.SetAnchorPoint(VEQTYV3Point(p.x, p.y, p.z));
        solver->AddJoint(Keep(joint));
    }
    // Call it last, when the joints and springs are in the solver, since the trees are read after
    // its one simulation step. A failed ASSERT leaves only this function, so the loops of a test
    // go on with their next case.
    void Check() {
        solver->EnableRRMode();
        ASSERT_EQ(solver->Simulate(), TYVDynSolver::done);
        auto& motion = static_cast<VEQDynMotionSolverImpSC&>(solver->GetTYVDynSolverImpl().GetMotionSolver());
        ASSERT_FALSE(motion.GetTrees().empty());
        for (const auto& tree : motion.GetTrees())
            EquationsCheck(*tree).Run();
    }

    TYVDynRigidBody* bodies[4];
};

TYVDynJoint* MakeJoint(TYVDynFactory& factory, TYVDynJointTypeEnum kind, TYVDynPhysical* a, TYVDynPhysical* b) {
    switch (kind) {
        case eHinge:
            return factory.CreateHingeJoint(a, b);
        case eSlider:
            return factory.CreateSliderJoint(a, b);
        case eCylindrical:
            return factory.CreateCylindricalJoint(a, b);
        case ePlanar:
            return factory.CreatePlanarJoint(a, b);
        case ePointToPoint:
            return factory.CreatePointToPointJoint(a, b);
        case eRigid:
            return factory.CreateRigidJoint(a, b);
        case eCone:
            return factory.CreateConeJoint(a, b);
        case eUniversal:
            return factory.CreateUniversalJoint(a, b);
        case eScrew:
            return factory.CreateScrewJoint(a, b);
        case eConstantVelocity:
            return factory.CreateConstantVelocityJoint(a, b);
        // e6DoF arrives here, and so would a kind that has no case of its own. A kind added to the
        // list of a test needs a case too, or it would be tested as a joint with six degrees of
        // freedom under the wrong name.
        default:
            return factory.Create6DoFJoint(a, b);
    }
}

/// Each kind of joint hangs in a tree in either order, and closes a loop.
TEST(TreeEquations, AgreeWithCentralDifferences) {
    for (const TYVDynJointTypeEnum kind : {eHinge, eSlider, eCylindrical, ePlanar, ePointToPoint, eRigid, e6DoF, eScrew,
                                           eUniversal, eCone, eConstantVelocity}) {
        for (const bool closed : {false, true}) {
            SCOPED_TRACE(testing::Message() << "joint kind " << kind << (closed ? " in a ring" : " in a chain"));
            Mechanism m;
            for (int i = 0; i < (closed ? 3 : 2); ++i) {
                // The middle joint gets its bodies in the opposite order: the pairs are (0, 1),
                // (2, 1) and (2, 3). So a chain already holds one joint that names the body nearer
                // to the root first and one that names it second.
                const int a = i == 1 ? i + 1 : i, b = i == 1 ? i : i + 1;
                m.AddJoint(MakeJoint(m.Factory(), kind, m.bodies[a], m.bodies[b]), i);
            }
            m.Check();
        }
    }
}

/// On a curve that a moving or a fixed body carries, on the ground, in a chain and closing a ring.
TEST(TreeEquations, AgreeWithCentralDifferencesOnCurves) {
    // The joints are given the address of this curve, so it stands outside the loops and outlives
    // the mechanisms that use it.
    HostCurve helix;
    helix.along = {0.3, 0.1, 0.2};
    helix.cosine = {0.0, 1.5, 0.0};
    helix.sine = {0.0, 0.2, 1.2};
    helix.end = 3.0;
    const auto make = [](TYVDynFactory& factory, TYVDynJointTypeEnum kind, TYVDynPhysical* a,
                         TYVDynPhysical* b) -> TYVDynCurveJoint* {
        if (kind == ePointCurve) return factory.CreatePointCurveJoint(a, b);
        if (kind == ePointCurve2D) return factory.CreatePointCurveJoint2D(a, b);
        return factory.CreateSlideCurveJoint(a, b);
    };
    for (const TYVDynJointTypeEnum kind : {ePointCurve, ePointCurve2D, eSlideCurve}) {
        // Hinge 0 holds body 1 to body 0, and the second one, number 2, holds body 2 to body 3.
        // With none, the curve joint links two free bodies; with one, it extends a chain; with
        // two, it closes the ring.
        for (int nbHinges = 0; nbHinges < 3; ++nbHinges) {
            for (const bool swapped : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << "joint kind " << kind << ", hinges " << nbHinges << ", exchanged " << swapped);
                Mechanism m;
                for (int i = 0; i < nbHinges; ++i)
                    m.AddJoint(m.Factory()->CreateHingeJoint(m.bodies[2 * i], m.bodies[2 * i + 1]), 2 * i);
                TYVDynCurveJoint* joint = make(m.Factory(), kind, m.bodies[swapped ? 2 : 1], m.bodies[swapped ? 1 : 2]);
                // The anchor is taken from the curve itself, so the joint starts without a gap
                // between point and curve.
                const Vector p = helix.At(1.0);
                joint->SetAnchorPoint(p.x, p.y, p.z);
                joint->SetCurve(&helix);
                m.solver->AddJoint(m.Keep(joint));
                m.Check();
            }
        }
    }
}

TEST(TreeEquations, AgreeWithCentralDifferencesOnSkins) {
    HostSphere sphere(1.5);
    // The counter covers all twelve combinations, because 3 and 2 have no common factor: six
    // successive values give each number of hinges in both orders. For example, 4 is one hinge
    // with a plane, and 10 is one hinge with a point, neither of them exchanged.
    for (int i = 0; i < 12; ++i) {
        const int nbHinges = i % 3;
        const bool isPlane = i < 6, swapped = i % 2 != 0;
        SCOPED_TRACE(testing::Message() << "hinges " << nbHinges << ", plane " << isPlane << ", exchanged " << swapped);
        Mechanism m;
        for (int k = 0; k < nbHinges; ++k)
            m.AddJoint(m.Factory()->CreateHingeJoint(m.bodies[2 * k], m.bodies[2 * k + 1]), 2 * k);
        TYVDynRigidBody *a = m.bodies[swapped ? 2 : 1], *b = m.bodies[swapped ? 1 : 2];
        TYVDynSkinJoint* joint = nullptr;
        if (isPlane) {
            TYVDynPlaneSkinTangencyJoint* tangency = m.Factory()->CreatePlaneSkinTangencyJoint(a, b);
            // The squares add up to 2.26, so the point is about 1.503 from the origin, close to
            // the 1.5 given to the sphere. The same numbers serve as the normal, since on a sphere
            // about the origin the normal runs along the radius.
            tangency->SetFirstPoint(0.8, 0.9, 0.9);
            tangency->SetNormal(0.8, 0.9, 0.9);
            joint = tangency;
        } else {
            TYVDynPointSkinJoint* point = m.Factory()->CreatePointSkinJoint(a, b);
            point->SetAnchorPoint(0.8, 0.9, 0.9);
            joint = point;
        }
        joint->SetSkin(&sphere, nullptr);
        m.solver->AddJoint(m.Keep(joint));
        m.Check();
    }
}

/// A spring between two links, and one to the ground.
TEST(TreeEquations, AgreeWithCentralDifferencesForSprings) {
    Mechanism m;
    // Body 2 gets no joint at all: the two springs are its only ties to the rest.
    m.AddJoint(m.Factory()->CreateHingeJoint(m.bodies[0], m.bodies[1]), 0);
    for (TYVDynRigidBody* partner : {m.bodies[1], m.bodies[3]}) {
        TYVDynSpring* spring = m.Keep(m.Factory()->CreateSpring(partner, m.bodies[2]));
        spring->SetStiffness(7.0);
        spring->SetRestLength(0.3);
        m.solver->AddSpring(spring);
    }
    m.Check();
}

/// Two rods on the ground in a ring of hinges, a spring from one to the other, and a torque of the host on the last
/// one.
TEST(TreeEquations, HaveNamesToFindThemBy) {
    Mechanism m;
    TYVDynHingeJoint* joints[3];
    for (int i = 0; i < 3; ++i) {
        joints[i] = m.Factory()->CreateHingeJoint(m.bodies[i], m.bodies[i + 1]);
        // The ids become part of the function names, and the patterns below search for J0 to J2, B
        // and S.
        joints[i]->SetUniqueStringId(("J" + std::to_string(i)).c_str());
        m.AddJoint(joints[i], i);
    }
    // Without this force there would be no function for the last pattern, F.Active.OnB.J0.
    joints[0]->SetDofActiveForce(0, 1.0);
    m.bodies[1]->SetUniqueStringId("B");
    TYVDynSpring* spring = m.Keep(m.Factory()->CreateSpring(m.bodies[1], m.bodies[2]));
    spring->SetUniqueStringId("S");
    m.solver->AddSpring(spring);
    m.solver->EnableRRMode();
    m.solver->Simulate();
    auto& motion = static_cast<VEQDynMotionSolverImpSC&>(m.solver->GetTYVDynSolverImpl().GetMotionSolver());
    ASSERT_EQ(motion.GetTrees().size(), 1u);
    const VEQDynFunctionFactory& functions = motion.GetTrees()[0]->GetEquations().GetFactory();
    // The ring has two moving bodies, so two of the three hinges carry the tree and the third
    // closes it. That gives two functions per joint quantity, the four names w0, w1, dw0 and dw1,
    // and five closing equations, as a hinge leaves one of six freedoms. The patterns accept J0 to
    // J2 because the test does not prescribe which hinge closes the ring.
    const struct {
        // A regular expression tied to both ends of the name, so that longer names which contain
        // it are not counted.
        const char* pattern;
        int count;
    } cases[] = {{"^placement\\.B$", 1},
                 {"^Xjoint_RRJ[0-2]$", 2},
                 {"^vi\\.J[0-2]$", 2},
                 {"^ai\\.J[0-2]$", 2},
                 {"^fi\\.J[0-2]$", 2},
                 {"^d?w[01]$", 4},
                 {"^DynEq[01]$", 2},
                 {"^Constr1Eq[0-4]$", 5},
                 {"^Bposition\\[2\\]\\[[0-4]\\]$", 5},
                 {"^F\\.On[AB]\\.S$", 2},
                 {"^forces\\.S$", 1},
                 {"^S_(K|D|L0|A)$", 4},
                 {"^F\\.Active\\.OnB\\.J0$", 1}};
    for (const auto& c : cases)
        EXPECT_EQ(functions.GetFunctionByName(c.pattern).Size(), c.count) << c.pattern;
}

/// Bodies that nothing holds to the ground.
TEST(TreeEquations, AgreeWithCentralDifferencesForFreeMechanisms) {
    Mechanism m;
    // Joint 1 links the two moving bodies, and nothing leads to the fixed bodies 0 and 3.
    m.AddJoint(m.Factory()->CreateHingeJoint(m.bodies[1], m.bodies[2]), 1);
    m.Check();
}

}  // namespace
