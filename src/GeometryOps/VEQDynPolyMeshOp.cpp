#include "GeometryOps/VEQDynPolyMeshOp.h"

#include "Frame/VEQDynDebugGlobals.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"

TYVDynHRESULT VEQDynPolyMeshOp::Run() {
    VEQDynOperatorRecorder* recorder = gpDebugGlobals ? gpDebugGlobals->CreateOperatorRecorder(this) : nullptr;
    if (!recorder) return Compute();

    gpDebugGlobals->BeginOperatorRecording();
    recorder->Start();
    recorder->BeforeCompute();
    const TYVDynHRESULT status = Compute();
    recorder->AfterCompute();
    recorder->Finish();
    gpDebugGlobals->ReleaseOperatorRecorder(&recorder);
    return status;
}
