#include <TYVDynamics/VEQDynAssert.h>
#include <TYVDynamics/VEQDynTracer.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "Frame/VEQDynDbgStackTrace.h"

namespace {

using testing::HasSubstr;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

TEST(Assert, ReportsTheConditionAndTheCallsThatLedThere) {
    CaptureStdout();
    [[maybe_unused]] const int line = __LINE__ + 1;
    VEQDynAssert("mass > 0", "body.cpp", 12);
    const std::string report = GetCapturedStdout();
    EXPECT_THAT(report, HasSubstr("### TYVDyn assertion failed (mass > 0)\n### in file body.cpp, line 12\n"));
    EXPECT_THAT(report, HasSubstr("### Current Stack :\n"));
#ifndef NDEBUG  // source lines need debug information
    EXPECT_THAT(report, HasSubstr("DiagnosticsTest.cpp:" + std::to_string(line) + "\n"));
#endif
}

TEST(AssertDeathTest, EndsTheProcessOnlyInTheDevelopmentStage) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, because the stage is read once
    for (const char* stage : {"true", "TRUE ", "TRUE"}) {
        setenv("VEQDevelopmentStage", stage, 1);
        const int expected = std::string(stage) == "TRUE" ? 100 : 3;
        EXPECT_EXIT((VEQDynAssert("", "", 0), std::exit(3)), testing::ExitedWithCode(expected), "");
    }
    unsetenv("VEQDevelopmentStage");
}

TEST(NullPointer, IsReportedOnlyWhenItIsNull) {
    int number;
    CaptureStdout();
    EXPECT_FALSE(VEQDynNullPtr(&number, "&number", "body.cpp", 1));
    EXPECT_EQ(GetCapturedStdout(), "");
    CaptureStdout();
    EXPECT_TRUE(VEQDynNullPtr(nullptr, "shape", "body.cpp", 1));
    EXPECT_THAT(GetCapturedStdout(), HasSubstr("### A nullptr pointer has been met (shape)\n"));
}

int Descend(VEQDynDbgStackTrace& tracer, int depth) {
    static int (*volatile deeper)(VEQDynDbgStackTrace&, int) = Descend;  // keeps the compiler from making a loop of it
    return depth == 0 ? tracer.Capture(0, 500) : deeper(tracer, depth - 1) % 1000;
}

TEST(StackTrace, HoldsAHundredCalls) {
    EXPECT_EQ(Descend(*createStackTracer(), 200), 100);
}

TEST(Tracer, WritesToStandardOutputOrToTheLatestLog) {
    const std::filesystem::path folder = testing::TempDir() + "tracer";
    std::filesystem::create_directories(folder);
    const auto read = [&](const char* name) {
        std::stringstream text;
        text << std::ifstream(folder / name).rdbuf();
        return text.str();
    };
    {
        VEQDynTracer tracer;
        tracer.SetIndentation(4);
        tracer.SetDebugMode(0, (folder / "none").c_str());
        CaptureStdout();
        tracer.GetTraceStream(3) << "step" << std::endl;
        EXPECT_EQ(GetCapturedStdout(), "[3]     step\n");

        setenv("VEQDynTraceLevel", "2", 1);
        tracer.SetDebugMode(-1, (folder / "first").c_str());
        unsetenv("VEQDynTraceLevel");
        EXPECT_EQ(tracer.GetLevel(), 2);
        tracer.GetTraceStream(1) << "one\n";
        tracer.SetDebugMode(1, (folder / "second").c_str());
        tracer.GetTraceStream(1) << "a line of an earlier log\n";
        tracer.SetDebugMode(1, (folder / "second").c_str());
        tracer.GetTraceStream(1) << "two\n";
        EXPECT_EQ(read("first.log"), "[1]     one\n");
    }
    EXPECT_EQ(read("second.log"), "[1]     two\n");
    EXPECT_FALSE(std::filesystem::exists(folder / "none.log"));
    std::filesystem::remove_all(folder);
}

}  // namespace
