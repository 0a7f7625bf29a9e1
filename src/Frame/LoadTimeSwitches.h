#pragma once

#include <string>

/// What the environment switches on in the whole process. A flag is on when its variable is set at all, to the empty
/// text too, where nothing else is said.
struct LoadTimeSwitches {
    /// VEQDYN_USE_GetProcessTimes: `VEQDynGetProcessTime` tells processor time instead of wall time.
    bool useProcessTimes = false;
    /// VEQDynApproxCurve: the host's curves answer in the frame of the body that carries them, and joints search them
    /// for the closest parameter by themselves.
    bool approximateCurves = false;
    /// VEQDynPardisoDebug: the sparse solver tells what it does.
    bool traceSparseSolver = false;
    /// TYVDynDebug, "true" or "1" in any letter case: messages of the mesh and unfolding checks.
    bool debug = false;
    /// VEQDynZOR4RigidificationDebug: prints how dependent loop equations are found.
    bool traceRigidification = false;
    /// VEQDynDumpCollision: prints the contacts of the host's collision detectors.
    bool dumpCollisions = false;
    /// Threads that look for contacts until the host says otherwise. VEQDYN_MULTITHREAD_ENABLE beginning with 1, with
    /// VEQDisableCheckerAllocator set, asks for NB_THREAD of them, or two; a negative NB_CHUNK takes it back.
    int nbCollisionThreads = 1;
    /// VEQDynDebugDasslStream: name of the integrator's log file; empty for none.
    std::string integratorLog;

    static LoadTimeSwitches FromEnvironment();
};

/// Read when the library is loaded, before any of its other initialisers run; the environment may change afterwards.
extern const LoadTimeSwitches Switches;
