#pragma once

#include <TYVDynamics/VEQMemAllocator.h>

/// Tool for shapes and meshes that works outside any simulation: made by a function of its own, run, asked for its
/// results and removed with `TYVDynRemoveToolOp`. Results are in the units of the shapes.
class TYVDynToolsOp {
public:
    virtual ~TYVDynToolsOp() = default;
    TYVDynToolsOp(const TYVDynToolsOp&) = delete;
    TYVDynToolsOp& operator=(const TYVDynToolsOp&) = delete;

    VEQMemAllocator& GetMemAllocator() const { return allocator_; }

protected:
    explicit TYVDynToolsOp(VEQMemAllocator& allocator) : allocator_(allocator) {}

private:
    VEQMemAllocator& allocator_;
};

extern "C" {
/// Null is ignored.
void TYVDynRemoveToolOp(TYVDynToolsOp* tool);
}
