/*
 * Compares what ComputeTurning returns for one beam with a result found by central differences.
 * The beam is bent and pulled once, and the law is evaluated there to get the axes, point and
 * stiffness that stay fixed from then on. Each of twelve small motions then gives a column of load
 * slopes. The part that the stiffness explains is subtracted from them, and what is left has to
 * match.
 */
#include "Joint/Springs/BeamTurning.h"

#include <gtest/gtest.h>

#include "Joint/Springs/VEQDynBeam.h"
#include "tests/Host/Scene.h"

/// How the loads of a bent and pulled beam change with the motions of its bodies, against differences.
TEST(BeamTurning, TellsWhatTheStiffnessOfTheLawLeavesOut) {
    constexpr double small = 1e-5;
    Scene scene({.gravity = {}});
    TYVDynRigidBody *a = scene.Body(nullptr, 1.0, {1, 1, 1}, {}), *b = scene.Body(nullptr, 1.0, {1, 1, 1}, {1, 0, 0});
    TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(a, b));
    beam->SetPointA(0.2, 0.1, 0);
    beam->SetPointB(0.7, 0.1, 0);
    beam->SetLength(0.5);
    const double moments[] = {2e-3, 1e-3, 2e-3};
    beam->SetSectionProperties(0.1, 1e3, 0.3, moments, 0.0);
    // Points A and B were given 0.7 - 0.2 = 0.5 apart, the set length, so this pose is what loads
    // the beam. The turn by 0.3 goes about B's new position and does not shift it.
    b->SetPosition(1.02, 0.03, -0.02);
    b->RotateAroundAxis(1.02, 0.03, -0.02, 0.3, 0.4, 0.5, 0.77);

    VEQDynBeam& law = beam->GetTYVDynBeamImpl();
    TYVDynRigidBody* const bodies[] = {a, b};
    using Loads = std::array<double, 12>;
    const auto measureLoads = [&] {
        law.ComputeWholeForces(HUGE_VAL);
        Loads loads;
        for (const int side : {0, 1}) {
            const VEQDynForce& force = side == 0 ? law.GetForceA() : law.GetForceB();
            // Torques are taken about the centre of mass, so a force that acts beside it adds its
            // lever arm. Entries 0 to 5 are force and torque on A, 6 to 11 those on B.
            const VEQTYV3Vector arm = force.GetApplicationPoint() - force.GetPhysical()->GetState().comPosition,
                                torque = force.GetTorque() + Cross(arm, force.GetForce());
            for (int i = 0; i < 3; ++i) {
                loads[6 * side + i] = force.GetForce()[i];
                loads[6 * side + 3 + i] = torque[i];
            }
        }
        return loads;
    };
    const auto move = [&](int direction, double way) {
        // Direction 10, for example, is B (10 / 6 = 1), a turn (10 % 6 = 4) about y (10 % 3 = 1).
        TYVDynRigidBody* body = bodies[direction / 6];
        const double axis[] = {direction % 3 == 0 ? 1.0 : 0.0, direction % 3 == 1 ? 1.0 : 0.0,
                               direction % 3 == 2 ? 1.0 : 0.0};
        const Vector p = scene.Position(body);
        if (direction % 6 < 3) {
            body->SetPosition(p.x + way * axis[0], p.y + way * axis[1], p.z + way * axis[2]);
        } else {
            body->RotateAroundAxis(p.x, p.y, p.z, way, axis[0], axis[1], axis[2]);
        }
    };
    const VEQDynElasticLaw elastic = law.ComputeLaw();
    // The pull along the first axis, stiffness times stretch, has to be in the law before
    // ComputeTurning gets it.
    law.GetForceA().found.force = elastic.stiffness[0] * elastic.displacement[0] * elastic.axes.GetColumn(0);
    double slopes[12][12];
    for (int k = 0; k < 12; ++k) {
        move(k, small);
        const Loads after = measureLoads();
        // From one side of the pose to the other, and back below, so that the next direction
        // starts from the same pose.
        move(k, -2.0 * small);
        const Loads before = measureLoads();
        move(k, small);
        // Before minus after: a load that resists the motion counts as positive, like a stiffness.
        for (int i = 0; i < 12; ++i)
            slopes[i][k] = (before[i] - after[i]) / (2.0 * small);
    }

    // What the law tells by its own: rows of B's motion relative to A.
    double rows[6][12];
    for (int row = 0; row < 6; ++row) {
        const VEQTYV3Vector axis = elastic.axes.GetColumn(row % 3);
        for (const int side : {0, 1}) {
            const VEQDynPhysical& body = side == 0 ? law.GetBodyA() : law.GetBodyB();
            // A turn w moves the point by w x r, and its share along the axis is w * (r x axis).
            // So the first three rows tell the shift at the point, the last three the turn.
            const VEQTYV3Vector turn = row < 3 ? Cross(elastic.point - body.GetState().comPosition, axis) : axis;
            for (int i = 0; i < 3; ++i) {
                rows[row][6 * side + i] = row < 3 ? (side == 0 ? -1.0 : 1.0) * axis[i] : 0.0;
                rows[row][6 * side + 3 + i] = (side == 0 ? -1.0 : 1.0) * turn[i];
            }
        }
    }
    const std::array<double, 144> turning = ComputeTurning(law);
    for (int i = 0; i < 12; ++i) {
        for (int k = 0; k < 12; ++k) {
            // Only the symmetric part of the slopes is compared. Entry j of the stiffness belongs
            // to row j / 6 and column j % 6, so 8 is row 1, column 2.
            double expected = 0.5 * (slopes[i][k] + slopes[k][i]);
            for (int j = 0; j < 36; ++j)
                expected -= elastic.stiffness[j] * rows[j / 6][i] * rows[j % 6][k];
            EXPECT_NEAR(turning[12 * i + k], expected, 1e-5) << i << ", " << k;
        }
    }
}
