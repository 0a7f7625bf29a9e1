/*
 * Gives a tool back to the allocator it carries; null is ignored.
 */
#include <TYVDynamics/TYVDynToolsOp.h>

void TYVDynRemoveToolOp(TYVDynToolsOp* tool) {
    if (tool) VEQMemAllocator::DeleteObject(tool->GetMemAllocator(), tool);
}
