#include <gtest/gtest.h>

#include <cmath>
#include <utility>

#include "tests/Host/Scene.h"

// Models whose joints hold more than they need to, with coordinates that a file has rounded: they move all the same.

namespace {

struct Case {
    double misfit;  // as a share of a metre, or in radians
    double metre;
};

constexpr Case cases[] = {{0.0, 1.0}, {1e-12, 1.0}, {1e-9, 1000.0}, {1e-7, 1.0}, {1e-6, 1000.0}};

/// On hinges that are not quite in line, or that hold it where it does not quite stand.
TEST(RoundedModel, ADoorSwingsOnTwoHinges) {
    for (const Case& c : cases) {
        for (const bool isOpen : {false, true}) {
            Scene scene({.step = 1e-3, .metre = c.metre});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *frame = scene.Rod(1.0, {-0.5, 0, 0}), *door = scene.Rod(1.0, {0.5, 0.5, 0});
            frame->SetFixed(true);
            scene.Hinge(frame, door, {0, 0, 0}, {0, 1, 0});
            const double off = isOpen ? 0.0 : c.misfit, gap = isOpen ? c.metre * c.misfit : 0.0;
            door->Translate(gap, gap, gap);
            scene.Hinge(frame, door, {off, 1, off}, {0, 1, 0});
            const double energy = scene.Energy(door);
            scene.Run(0.4);
            EXPECT_LT(scene.Position(door).z, -0.4) << c.misfit;
            EXPECT_NEAR(scene.Energy(door), energy, 1e-6 + 20.0 * c.misfit);
        }
    }
}

/// Two cranks and a coupler in a plane: three of the rows that close the loop hold what is held anyway.
TEST(RoundedModel, AFourBarLinkageTurnsAboutAxesThatAreNotQuiteParallel) {
    for (const Case& c : cases) {
        Scene scene({.gravity = {}, .step = 1e-3, .metre = c.metre});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *coupler = scene.Rod(1.0, {0.5, 0, 1});
        ground->SetFixed(true);
        scene.SetVelocity(coupler, {1, 0, 0});
        double skew = c.misfit;
        for (const double x : {0.0, 1.0}) {
            TYVDynRigidBody* crank = scene.Rod(1.0, {x, 0, 0.5});
            scene.SetVelocity(crank, {0.5, 0, 0}, {0, 1, 0});
            scene.Hinge(ground, crank, {x, 0, 0}, {skew, 1, 0});
            scene.Hinge(crank, coupler, {x, 0, 1}, {0, 1, skew *= -0.7});
        }
        scene.Run(1.0);
        EXPECT_LT((scene.Position(coupler) - Vector{0.5 + std::sin(1.0), 0, std::cos(1.0)}).Norm(),
                  1e-6 + 10.0 * c.misfit)
            << c.misfit;
    }
}

/// Three pins out of line by a tenth of a millimetre, and askew by as much: in both modes the door swings as on one,
/// in whatever unit the library counts.
TEST(RoundedModel, ADoorSwingsOnPinsThatAreNotQuiteInLine) {
    const Vector offs[] = {{1, -1, 0}, {-1, -1, 1}, {0, 1, -1}};
    for (const bool isInJointCoordinates : {false, true}) {
        for (const auto& [step, scale] : {std::pair(1e-3, 1.0), std::pair(1e-2, 1.0), std::pair(1e-2, 10.0)}) {
            Vector ends[2];
            for (const double misfit : {0.0, 1e-4}) {
                Scene scene({.step = step, .scaleDistance = scale});
                if (isInJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody *frame = scene.Rod(1.0, {-0.5, 0, 0}), *door = scene.Rod(1.0, {0.5, 0.5, 0});
                frame->SetFixed(true);
                for (int i = 0; i < 3; ++i) {
                    const Vector off = misfit * offs[i], askew = misfit * offs[(i + 1) % 3];
                    scene.Hinge(frame, door, Vector{0, 0.5 * i, 0} + off, Vector{0, 1, 0} + askew);
                }
                scene.Run(3.0);
                EXPECT_NEAR(scene.Energy(door), 0.0, 0.1) << misfit;  // it falls from the height of its pins
                ends[misfit > 0.0] = scene.Position(door);
            }
            EXPECT_LT((ends[1] - ends[0]).Norm(), 0.01) << isInJointCoordinates << ' ' << step << ' ' << scale;
        }
    }
}

}  // namespace
