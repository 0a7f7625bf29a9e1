#include <TYVDynamics/VEQMemAllocator.h>

#include "Collision/VEQDynCDOpGJK.h"
#include "GeometryOps/VEQDynMassPropertiesOp.h"
#include "Shapes/VEQDynBox.h"

/// Constructs operators of its own.
int main() {
    VEQMemAllocator& allocator = *VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr);
    auto* box = new (allocator) VEQDynBox(allocator, 1.0, 1.0, 1.0);
    VEQDynMassPropertiesOp properties(allocator, box, 1.0);
    VEQDynCDOpGJK contacts(allocator, *box, *box);
    const bool works = properties.Run() == TYVDynSuccess && contacts.Run() == TYVDynSuccess;
    return works && properties.GetVolume() == 8.0 && contacts.IsIntersecting() ? 0 : 1;
}
