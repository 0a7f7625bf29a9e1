#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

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
    scene.Hinge(ground, upper, {0, 0, 0}, {0, 1, 0});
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
}

TEST(Dumps, PrintTheMatrixOfEveryStep) {
    const EnvironmentVariable variable("VEQDynRRSolverDump", "-2");
    EXPECT_EQ(Count(SwingTwoRods(), "Global info size of proble [2x2] : \n"), 2);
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
