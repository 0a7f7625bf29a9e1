/*
 * Fills one constant structure from the environment while the library is being loaded, so that
 * later readers of Switches need no further lookup.
 */
#include "Frame/LoadTimeSwitches.h"

#include <algorithm>
#include <cstdlib>

#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"

LoadTimeSwitches LoadTimeSwitches::FromEnvironment() {
    const auto isSet = [](const char* name) { return std::getenv(name) != nullptr; };
    const VEQTYVString debug = VEQTYVGetEnv(Listed("TYVDynDebug")).ToLower();

    LoadTimeSwitches switches;
    switches.useProcessTimes = isSet(Listed("VEQDYN_USE_GetProcessTimes"));
    switches.approximateCurves = isSet(Listed("VEQDynApproxCurve"));
    switches.traceSparseSolver = isSet(Listed("VEQDynPardisoDebug"));
    switches.debug = debug == "true" || debug == "1";
    switches.traceRigidification = isSet(Listed("VEQDynZOR4RigidificationDebug"));
    switches.dumpCollisions = isSet(Listed("VEQDynDumpCollision"));
    if (VEQTYVGetEnv(Listed("VEQDYN_MULTITHREAD_ENABLE")).GetText()[0] == '1' &&
        isSet(Listed("VEQDisableCheckerAllocator")) && VEQTYVGetEnvI(Listed("NB_CHUNK")) >= 0) {
        // The count is at least 1: NB_THREAD of 0 or below gives one thread, 6 gives six, and an
        // unset variable gives two.
        switches.nbCollisionThreads = isSet(Listed("NB_THREAD")) ? std::max(VEQTYVGetEnvI(Listed("NB_THREAD")), 1) : 2;
    }
    switches.integratorLog = VEQTYVGetEnv(Listed("VEQDynDebugDasslStream")).GetText();
    return switches;
}

// Priorities up to 100 are reserved for the implementation, so 101 is the earliest one free.
// Initialisers without a priority run later and can already read Switches.
[[gnu::init_priority(101)]] const LoadTimeSwitches Switches = LoadTimeSwitches::FromEnvironment();
