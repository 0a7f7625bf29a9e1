/*
 * Turns snapshots of scenes that have run into bytes and back. What is read has to give the same
 * bytes when written again, and shortened or altered bytes have to be refused. The last test
 * leaves the stream out: it hands the model of one scene to another that was built differently,
 * and lets both run on to see whether they move alike.
 */
#include "Solvers/Snapshots/GraphDataStream.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>
#include <string>

#include "Solvers/Snapshots/SimulationSnapshot.h"
#include "tests/Host/Scene.h"

namespace {

std::string Write(const SimulationSnapshot& model) {
    std::ostringstream stream;
    WriteGraphDataModel(stream, model);
    return stream.str();
}

bool Read(const std::string& bytes, SimulationSnapshot& model) {
    std::istringstream stream(bytes);
    return ReadGraphDataModel(stream, model);
}

/// Two pendulums, one of them with a block that has fallen on it.
std::string MakeSnapshot(TYVDynIntegratorType integrator) {
    Scene scene;
    scene.solver->EnableRRMode();
    scene.solver->SetIntegratorType(integrator);
    TYVDynRigidBody* floor = scene.Floor();
    // The arms are 2 apart, and only the one at y = 0 has the block above it.
    for (const double y : {0.0, 2.0})
        scene.Hinge(floor, scene.Box({0.5, 0.1, 0.1}, 1.0, {0.5, y, 0.2}), {0, y, 0.2}, {0, 1, 0});
    scene.Box({0.1, 0.1, 0.1}, 1.0, {0.5, 0, 0.5});
    scene.Run(0.5);
    // The bytes are complete before the scene goes, so the caller needs neither the scene nor the
    // model.
    return Write(dynamic_cast<const SimulationSnapshot&>(*scene.solver->BuildGraphDataModel()));
}

TEST(GraphDataStream, ReadsWhatWasWritten) {
    for (const TYVDynIntegratorType integrator : {TYVDyn_BDF2Gear, TYVDyn_DASSL}) {
        const std::string bytes = MakeSnapshot(integrator);
        SimulationSnapshot model;
        ASSERT_TRUE(Read(bytes, model));
        // The floor, two arms and the block.
        EXPECT_EQ(model.nodes.size(), 4u);
        // The block and the arm under it make one island, the other arm the second. The floor does
        // not tie them together.
        EXPECT_EQ(model.islands.size(), 2u);
        EXPECT_FALSE(model.contacts.empty());
        // Equal bytes show that every value that is written also comes back, without a comparison
        // field by field.
        EXPECT_EQ(Write(model), bytes);
    }
    SimulationSnapshot empty;
    // Write has finished before Read begins to fill the same object.
    EXPECT_TRUE(Read(Write(empty), empty));
}

TEST(GraphDataStream, RefusesWhatIsIncompleteOrDamaged) {
    const std::string whole = MakeSnapshot(TYVDyn_DASSL);
    // From no bytes at all to all but the last one.
    for (std::size_t size = 0; size < whole.size(); ++size) {
        SimulationSnapshot model;
        ASSERT_FALSE(Read(whole.substr(0, size), model)) << size;
    }
    // The fixed seed gives the same damage in every run, so the number of a failure can be used to
    // find it again.
    std::mt19937 random(1);
    for (int i = 0; i < 1000; ++i) {
        std::string damaged = whole;
        // One to four hits. None of them is by zero, so each changes its byte, but two hits by 5
        // on the same byte restore it. That is why bytes equal to the whole are let through below.
        for (unsigned k = random() % 4 + 1; k > 0; --k)
            damaged[random() % damaged.size()] ^= static_cast<char>(random() % 255 + 1);
        SimulationSnapshot model;
        ASSERT_TRUE(damaged == whole || !Read(damaged, model)) << i;
    }
}

/// Its host has turned one of two bodies before he welded them. A model that still has them straight takes that over.
TEST(GraphDataStream, HoldsWhatOlderFilesHaveWelded) {
    const auto build = [](Scene& scene, double angle) {
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 2}),
                        *arm = scene.Box({0.1, 0.1, 0.3}, 1.0, {0, 0, 1}),
                        *end = scene.Box({0.1, 0.1, 0.3}, 1.0, {0.5, 0, 1});
        ground->SetFixed(true);
        scene.Hinge(ground, arm, {0, 0, 2}, {0, 1, 0});
        // The turn comes before the joint is made, so the weld holds the bodies at this angle.
        end->RotateAroundAxis(0.5, 0, 1, angle, 0, 1, 0);
        scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(arm, end)));
        return end;
    };
    Scene first, second;
    const TYVDynRigidBody *end = build(first, 0.5), *other = build(second, 0.0);
    first.Run(0.01);
    const auto model = first.solver->BuildGraphDataModel();
    // Without references, the turn of 0.5 has to be found from the rest of the model, since the
    // second scene was welded straight.
    for (SimulationSnapshot::JointMemory& joint : dynamic_cast<SimulationSnapshot&>(*model).jointMemories)
        joint.references.clear();
    ASSERT_TRUE(second.solver->RebuildFromGraphDataModel(model));
    for (Scene* scene : {&first, &second})
        scene->Run(0.1);
    double turn[3][3], same[3][3];
    end->GetRotationMatrix(turn);
    other->GetRotationMatrix(same);
    // All turns here are about y, so this entry is the sine of the angle up to its sign. A lost
    // turn of 0.5 would show as a difference of about 0.48.
    EXPECT_NEAR(same[2][0], turn[2][0], 1e-6);
    EXPECT_LT((second.Position(other) - first.Position(end)).Norm(), 1e-6);
}

}  // namespace
