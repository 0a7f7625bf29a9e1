#include "Frame/EntryFunctions.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynInertiaComputer.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <memory>

#include "Frame/VEQDynDebugGlobals.h"
#include "tests/Support/EnvironmentVariable.h"
#include "tests/Support/TestFactory.h"

namespace {

TEST(EntryFunctions, RefuseHostsThatAreTooOld) {
    CountingAllocator allocator;
    int error = -1;
    EXPECT_EQ(TYVDynCreateFactory(allocator.Get(), 144, &error), nullptr);
    EXPECT_EQ(error, 1);
    EXPECT_EQ(TYVDynCreateFactory(nullptr, 659, &error), nullptr);
    EXPECT_EQ(error, 4);
    for (const int level : {145, 659}) {
        TYVDynFactory* factory = TYVDynCreateFactory(allocator.Get(), level, &error);
        EXPECT_NE(factory, nullptr);
        EXPECT_EQ(error, 0);
        TYVDynRemoveFactory(factory);
    }
    TYVDynRemoveFactory(TYVDynCreateFactory(allocator.Get(), 659, nullptr));
    TYVDynRemoveFactory(nullptr);
}

TEST(EntryFunctions, GiveNullWithoutMemory) {
    CountingAllocator allocator;
    for (const bool throws : {false, true}) {
        allocator.throws = throws;
        for (const int available : {0, 1}) {
            allocator.FailAfter(available);
            int error = -1;
            EXPECT_EQ(TYVDynCreateThreadSafeFactory(allocator.Get(), 659, &error), nullptr);
            EXPECT_EQ(error, 0);
        }
    }
}

TEST(EntryFunctions, TheThreadSafeFactoryHasTheUnitsOfTheHost) {
    CountingAllocator allocator;
    int error = -1;
    TYVDynFactory* factory = TYVDynCreateThreadSafeFactory(allocator.Get(), 659, &error);
    EXPECT_TRUE(factory->IsScalingFixed());
    EXPECT_EQ(factory->GetScaleDistance(), 1.0);
    EXPECT_EQ(factory->GetScaleMass(), 1.0);
    TYVDynRemoveFactory(factory);
}

TEST(EntryFunctions, ReadTheRecordModeFromTheEnvironment) {
    struct Case {
        const char* record;
        const char* viewer;
        RecordMode mode;
    };
    const Case cases[] = {
        {"1", nullptr, RecordMode::Record}, {"2", nullptr, RecordMode::DumpFile}, {"10", nullptr, RecordMode::None},
        {"1 ", nullptr, RecordMode::None},  {"", nullptr, RecordMode::None},      {"1", "", RecordMode::Viewer},
        {"4", "1", RecordMode::DumpFile},   {"2", "1", RecordMode::Viewer},
    };
    for (const Case& c : cases) {
        const EnvironmentVariable record("VEQDynRecord", c.record);
        const auto viewer = c.viewer ? std::make_unique<EnvironmentVariable>("VEQDynActivateQV", c.viewer) : nullptr;
        EXPECT_EQ(ReadRecordMode(), c.mode) << "record " << c.record;
    }
}

TEST(EntryFunctions, GoOnWithoutAMissingPlugIn) {
    const EnvironmentVariable mode("VEQDynRecord", "2");
    const EnvironmentVariable debugger("VEQDynAttachRemoteDebugger", "1");
    testing::internal::CaptureStdout();
    { EXPECT_EQ(TestFactory().error, 0); }
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Loading ... TYVDynamicsDumpFile\n"
              "Could not find record dll 'TYVDynamicsDumpFile'.\n"
              "Could not find record dll 'TYVDynamicsRemoteDebuggerQUIRA'.\n");
}

TEST(EntryFunctions, AskTheRecorderForTheFactory) {
    // A library that has been loaded is found by its bare name.
    void* plugIn = dlopen(PLUG_IN_FOLDER "/libTYVDynamicsRecord.so", RTLD_NOW);
    ASSERT_NE(plugIn, nullptr) << dlerror();
    const EnvironmentVariable mode("VEQDynRecord", "1");
    testing::internal::CaptureStdout();
    void* dictionary = dlsym(plugIn, "nbDictionaries");
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(TestFactory()->GetUserData(), dictionary);
    EXPECT_EQ(*static_cast<int*>(dictionary), 1) << "the process has one dictionary";
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Loading ... TYVDynamicsRecord\nLoading ... TYVDynamicsRecord\n");

    CountingAllocator allocator;
    int isPlain = 0;
    TYVDynRemoveToolOp(TYVDynCreateInertiaComputer(allocator, &isPlain, nullptr, 1.0));
    EXPECT_EQ(isPlain, 0) << "it came through the recorder";
}

TEST(EntryFunctions, LookForTheDebugPlugInOnce) {
    EXPECT_EQ(VEQDynInitDebug(), 1);
    EXPECT_EQ(VEQDynInitInertiaReplay(), 5);
    EXPECT_EQ(gpDebugGlobals, nullptr);
}

}  // namespace
