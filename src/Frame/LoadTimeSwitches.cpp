#include "Frame/LoadTimeSwitches.h"

#include <algorithm>
#include <cstdlib>

#include "Support/Environment.h"

LoadTimeSwitches LoadTimeSwitches::FromEnvironment() {
    const auto isSet = [](const char* name) { return std::getenv(name) != nullptr; };
    const VEQTYVString debug = VEQTYVGetEnv("TYVDynDebug").ToLower();

    LoadTimeSwitches switches;
    switches.useProcessTimes = isSet("VEQDYN_USE_GetProcessTimes");
    switches.approximateCurves = isSet("VEQDynApproxCurve");
    switches.traceSparseSolver = isSet("VEQDynPardisoDebug");
    switches.debug = debug == "true" || debug == "1";
    switches.sparseLoopEquations = isSet("VEQDynSparseMKL");
    switches.reuseMatrixProblems = isSet("VEQDynRRNoRecompute");
    if (isSet("VEQDynRecomputeNumber")) switches.recomputeNumber = VEQTYVGetEnvI("VEQDynRecomputeNumber");
    switches.traceRigidification = isSet("VEQDynZOR4RigidificationDebug");
    switches.dumpCollisions = isSet("VEQDynDumpCollision");
    if (VEQTYVGetEnv("VEQDYN_MULTITHREAD_ENABLE").GetText()[0] == '1' && isSet("VEQDisableCheckerAllocator") &&
        VEQTYVGetEnvI("NB_CHUNK") >= 0) {
        switches.nbCollisionThreads = isSet("NB_THREAD") ? std::max(VEQTYVGetEnvI("NB_THREAD"), 1) : 2;
    }
    switches.integratorLog = VEQTYVGetEnv("VEQDynDebugDasslStream").GetText();
    return switches;
}

[[gnu::init_priority(101)]] const LoadTimeSwitches Switches = LoadTimeSwitches::FromEnvironment();
