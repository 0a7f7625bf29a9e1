#pragma once

class VEQDynOperatorRecorder;
class VEQDynPolyMeshOp;

/// What the debug plug-in offers to the library: settings that trade speed for other ways to the same result, and
/// recorders of geometry operators. The defaults are what holds without a plug-in.
class VEQDynDebugGlobals {
public:
    virtual ~VEQDynDebugGlobals() = default;

    /// False: element pools take every element from the allocator, so that memory checkers see each one.
    virtual bool IsPoolEnabled() const { return true; }

    /// How convex decompositions run.
    virtual bool UseSymmetryForACD() const { return true; }
    virtual int GetNbThreadsForACD() const { return 1; }

    /// Recorder of one run of an operator; may be null.
    virtual VEQDynOperatorRecorder* CreateOperatorRecorder(VEQDynPolyMeshOp*) { return nullptr; }
    virtual void BeginOperatorRecording() {}
    virtual void ReleaseOperatorRecorder(VEQDynOperatorRecorder**) {}
};

/// Null as long as no debug plug-in has been loaded.
extern VEQDynDebugGlobals* gpDebugGlobals;
