#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/VEQMemAllocator.h>

#include "Frame/MakeObject.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"

// What tools do when memory runs out: hosts get no exception. Results, which `CopyShape` makes, are null then.

/// Null without memory.
template <class Tool, class... Arguments>
Tool* MakeTool(VEQMemAllocator& allocator, Arguments&&... arguments) {
    return NullWithoutMemory(
        [&] { return VEQMemAllocator::NewObject<Tool>(allocator, allocator, std::forward<Arguments>(arguments)...); });
}

/// Fails without memory.
inline TYVDynHRESULT RunTool(VEQDynPolyMeshOp& op) {
    return DoOrGiveUp(TYVDynFailure, [&] { return op.Run(); });
}
