#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <vector>

#include "tests/Host/Scene.h"
#include "tests/Support/EnvironmentVariable.h"

// What the environment asks to print of mechanisms.

namespace {

/// A rod on the ground and one on it, made the other way round; two steps.
std::string SwingTwoRods() {
    testing::internal::CaptureStdout();
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *upper = scene.Rod(1.0, {0.5, 0, 0}),
                    *lower = scene.Rod(1.0, {1.5, 0, 0});
    ground->SetFixed(true);
    upper->SetUniqueStringId("upper \"arm\"");
    upper->SetTag(71);
    TYVDynHingeJoint* shoulder = scene.Hinge(ground, upper, {0, 0, 0}, {0, 1, 0});
    shoulder->SetUniqueStringId("Shoulder");
    const double torque[] = {0, 0, 0, 1, 0, 0};
    shoulder->SetActiveForces(torque);
    scene.Hinge(lower, upper, {1, 0, 0}, {0, 1, 0});
    scene.Run(0.02);
    return testing::internal::GetCapturedStdout();
}

int Count(const std::string& text, const std::string& part) {
    int count = 0;
    for (std::size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

TEST(Dumps, DrawAMechanismInOneStep) {
    const EnvironmentVariable variable("VEQDynRRSolverDumpTree", "2");
    const std::string drawing = SwingTwoRods();
    EXPECT_EQ(Count(drawing, "digraph G { \n"), 1);
    EXPECT_EQ(Count(drawing, "label=\"upper \\\"arm\\\"\""), 1);
    EXPECT_EQ(Count(drawing, "shape=trapezium"), 1) << "the ground";
    EXPECT_EQ(Count(drawing, "eHinge NBDof:"), 2);
    EXPECT_EQ(Count(drawing, "->"), 4);
    EXPECT_EQ(Count(drawing, "// Node 1,IdRecord 71\n71\n"), 1);
    EXPECT_EQ(Count(drawing, "\nShoulder[ xlabel=\"\",label=\"Shoulder\\n eHinge NBDof:1\\n dof["), 1);
    EXPECT_EQ(Count(drawing, "eHinge NBDof:2\\n dof["), 1) << "of both together";
}

/// What nothing holds hangs on the ground by joints that no host has made.
TEST(Dumps, DrawWhatFloats) {
    const EnvironmentVariable variable("VEQDynRRSolverDumpTree", "2");
    testing::internal::CaptureStdout();
    {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *first = scene.Rod(1.0, {0.5, 0, 0}), *second = scene.Rod(1.0, {1.5, 0, 0});
        scene.Hinge(first, second, {1, 0, 0}, {0, 1, 0});
        scene.Run(0.02);
    }
    const std::string drawing = testing::internal::GetCapturedStdout();
    EXPECT_EQ(Count(drawing, "shape=trapezium"), 1) << "the ground";
    for (const char* joint :
         {"eSlider NBDof:1", "eSlider NBDof:2", "eSlider NBDof:3", "ePointToPoint NBDof:6", "eHinge NBDof:7"})
        EXPECT_EQ(Count(drawing, joint), 1) << joint;
    EXPECT_EQ(Count(drawing, "->"), 2 * 5);
}

TEST(Dumps, PrintFunctionsByTheirNames) {
    const EnvironmentVariable variable("TYVDynFunctionNameStream", "Shoulder_F4");
    // Drawings are written to the folder in which the program runs.
    const std::filesystem::path home = std::filesystem::current_path(),
                                folder = std::filesystem::temp_directory_path() /
                                         ("TYVDynamicsDrawings" + std::to_string(::getpid()));
    std::filesystem::create_directory(folder);
    std::filesystem::current_path(folder);
    const std::string dump = SwingTwoRods();
    std::filesystem::current_path(home);
    EXPECT_EQ(std::filesystem::remove_all(folder), 1u + 2u) << "the folder, and a drawing before and after";
    const std::size_t before = dump.find("<hr> Before Rewrite Looking for function named : 'Shoulder_F4' ...\n"),
                      after = dump.find("<hr> After Rewrite Looking for function named : 'Shoulder_F4' ...\n");
    EXPECT_LT(before, after);
    EXPECT_NE(after, std::string::npos);
    EXPECT_EQ(Count(dump, "<hr> "), 2);
    EXPECT_EQ(Count(dump, "StartDumpAndGraph"), 2);
}

TEST(Dumps, PrintTheMatrixOfEveryStep) {
    const EnvironmentVariable variable("VEQDynRRSolverDump", "-2");
    EXPECT_EQ(Count(SwingTwoRods(), "Global info size of proble [2x2] : \n"), 2);
}

/// The numbers between two texts.
std::vector<double> Read(const std::string& dump, const std::string& from, const std::string& to) {
    const std::size_t begin = dump.find(from) + from.size();
    std::string text = dump.substr(begin, dump.find(to, begin) - begin);
    std::ranges::replace_if(
        text, [](char c) { return c == ';' || c == ',' || c == ':'; }, ' ');
    std::stringstream stream(text);
    return {std::istream_iterator<double>(stream), {}};
}

/// A door that a motor turns, on two hinges: the rows of the second one, the bounds of the motor, and how it answers
/// itself.
TEST(Dumps, PrintLoopsAndControllersOfAMechanism) {
    const EnvironmentVariable variable("VEQDynRRSolverDump", "2");
    testing::internal::CaptureStdout();
    {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *crank = scene.Rod(1.0, {0.5, 0, 0});
        ground->SetFixed(true);
        TYVDynHingeJoint* hinge = scene.Hinge(ground, crank, {0, 0, 0}, {0, 1, 0});
        scene.Hinge(ground, crank, {0, 1, 0}, {0, 1, 0});  // holds what is held
        auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
        motor->SetJoint(hinge, 0);
        motor->SetTargetAndMaxForce(100.0, 5.0);
        scene.solver->AddDofController(motor);
        scene.Run(0.03);
    }
    const std::string dump = testing::internal::GetCapturedStdout();
    for (const char* timing : {"Formal mapping take ", "Differenciate take ", "Build Impact Formulation "})
        EXPECT_EQ(Count(dump, timing), 1) << timing;
    EXPECT_EQ(Count(dump, "Global info size of proble [7x7] : \n"), 1);
    EXPECT_EQ(Count(dump, "\t\tNbDofControl : 1\n"), 1);
    EXPECT_EQ(Count(dump, "(loop_eHinge_on_"), 5);
    const std::vector<double> whole =
        Read(dump, "mA:\n\n---------------------------------\nSize[ Row=7 ,Line7]", "\nReduce");
    ASSERT_EQ(whole.size(), 7u * 10u);
    const double inertia = 0.25 + 1.01 / 12.0;  // of a rod about its end
    EXPECT_NEAR(whole[0], inertia, 1e-9);
    EXPECT_NEAR(whole[7], 5.0 / inertia, 1e-6) << "acceleration";
    EXPECT_NEAR(whole[17], -5.0, 1e-6) << "torque of the motor";
    EXPECT_EQ(whole[18], -5.0);
    EXPECT_EQ(whole[19], 5.0);
    const std::vector<double> singular = Read(dump, "SVD value:\n", "\n"),
                              response =
                                  Read(dump, "Alcp\n---------------------------------\nSize[ Row=1 ,Line1]", "\n-");
    ASSERT_EQ(singular.size(), 1u) << "all rows of the loop are redundant";
    EXPECT_NEAR(singular[0], inertia, 1e-9);
    ASSERT_EQ(response.size(), 1u);
    EXPECT_NEAR(response[0], 1.0 / inertia, 1e-9);
}

TEST(Dumps, WriteTheFunctionsOfTheEquations) {
    const std::string name = (std::filesystem::temp_directory_path() / "TYVDynamicsDumpsTest").string();
    {
        const EnvironmentVariable variable("TYVDynFunctionGraphStream", name.c_str());
        const std::string output = SwingTwoRods();
        EXPECT_EQ(output.rfind("Formal mapping take ", 0), 0u);
        EXPECT_EQ(Count(output, "\n"), 1);
    }
    std::stringstream graph, list;
    graph << std::ifstream(name + ".dot").rdbuf();
    list << std::ifstream(name + ".txt").rdbuf();
    EXPECT_EQ(graph.str().rfind("digraph", 0), 0u);
    for (const char* unknown : {"q0", "q1", "w0", "w1", "dw0", "dw1"})
        EXPECT_EQ(Count(list.str(), std::string(" = ") + unknown + "(0)\n"), 1) << unknown;
    std::filesystem::remove(name + ".dot");
    std::filesystem::remove(name + ".txt");
}

}  // namespace
