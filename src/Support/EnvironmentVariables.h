#pragma once

#include <string_view>

/// All that the library reads from the environment: each variable with what it does when it is set.
struct ListedVariable {
    std::string_view name;
    std::string_view effect;
};
inline constexpr ListedVariable environmentVariables[] = {
    // Settings
    {"VEQDynOldTol", "new configurations begin with the tolerances of former versions"},
    {"TYVDynScaleDistance", "0 or false: factories keep the host's lengths"},
    {"TYVDynScaleMass", "0 or false: factories keep the host's masses"},
    {"TYVDynTranslateOrigin", "0 or false: factories keep the host's origin"},
    {"VEQDynDisableVTS", "steps never vary"},
    {"VEQDYN_NEW_INTEGRATOR", "a digit: integrator that solvers begin with"},
    {"VEQDYN_OPTIMIZED_CONSTRAINT_SOLVER_ITER_MAX", "rounds that the solution of contacts begins with"},
    {"VEQDYN_BROADPHASEMETHOD", "how a solver looks for bodies that are near each other"},
    {"VEQDynUseInitNarrowCD", "1: the search for contacts begins where it has ended in the step before"},
    {"VEQDynFreezeLife", "steps for which bodies remember a contact that has gone"},
    {"VEQDynApproxCurve", "joints search the host's curves for the nearest point by themselves"},
    {"VEQDynDAEFormulation", "formulation of the equations that DASSL integrates"},
    {"VEQDynDisableFlexMatrix", "bits of the terms that flexible bodies leave out"},
    {"VEQDynClothFSM", "cloths are moved by the explicit method"},
    {"ForceIterativeSolver", "tolerance to which soft bodies solve by conjugate gradients"},
    {"TYVDynVennomarVersion", "variant of unfolding"},
    {"VEQ_Test_Unfold_VennoMar", "the third variant of unfolding, if no other one is set"},
    {"VEQDYN_USE_GetProcessTimes", "times of computing are those of the processor"},
    {"VEQDYN_MULTITHREAD_ENABLE", "1, with the next one set: solvers begin with several threads for contacts"},
    {"VEQDisableCheckerAllocator", "allows these threads"},
    {"NB_THREAD", "how many of them; 2 if it is not set"},
    {"NB_CHUNK", "negative: none of them"},
    // What is printed or written to files
    {"TYVDynDebug", "true or 1: messages of meshes and unfolding"},
    {"VEQDynTraceLevel", "how much the tracer tells"},
    {"VEQDevelopmentStage", "TRUE: a broken assumption of the library stops the program"},
    {"VEQDynPardisoDebug", "the sparse solver tells what it does"},
    {"VEQDynDumpCollision", "contacts of the host's own detectors"},
    {"VEQDynZOR4RigidificationDebug", "how dependent loop equations are found"},
    {"VEQDynDebugSpatialHT", "size of the spatial hash of meshes"},
    {"VEQDynSaveDistanceField", "file for every distance field that is computed"},
    {"VEQDynDebugSelfCollision", "soft bodies keep the contacts with themselves for the host"},
    {"VEQDynDumpPerf", "times of soft bodies"},
    {"VEQDynSoftDumpMatrix", "file for the matrices of soft bodies"},
    {"VEQDynRRSolverDump", "step in which the system of each mechanism is printed; below -1: every step"},
    {"VEQDynRRSolverDumpTree", "step in which the tree of each mechanism is printed"},
    {"VEQDynDiagMatrix", "prints these systems without their scaling"},
    {"TYVDynFunctionNameStream", "prints the functions of a mechanism whose names hold this text"},
    {"TYVDynFunctionGraphStream", "file for the graph of these functions"},
    {"VEQDynDebugDasslStream", "file for what DASSL does"},
    {"TYVDynEvaluationStream", "file for all states that DASSL evaluates"},
    {"TYVDynDAEToFile", "file for the problem that DASSL begins with"},
    {"TYVDynTStopInternalFrames", "true or 1: the host's observer sees every step of DASSL"},
    // Plug-ins
    {"VEQDynRecord", "1: records what the host does; 2 or 4: dumps it to a file"},
    {"VEQDynActivateQV", "shows the model in the viewer"},
    {"VEQDynAttachRemoteDebugger", "lets a debugger follow the model"},
    // Known to hosts; there is nothing here that they would switch
    {"VEQDynForceMKL", "none but on what `IsMKLForced` says: the library solves all systems by itself"},
    {"VEQDynSparseMKL", "none: loop equations are always solved as dense systems"},
    {"VEQDynRRNoRecompute", "none: systems are always built anew"},
    {"VEQDynRecomputeNumber", "none, for the same reason"},
    {"VEQDYN_DEACTIVATEPROXIMITY", "none: several threads find the same contacts as one"},
};

/// Gives the name back; one that is not in the table does not compile.
consteval const char* Listed(const char* name) {
    for (const ListedVariable& variable : environmentVariables) {
        if (variable.name == name) return name;
    }
    throw "add the variable to the table";
}
