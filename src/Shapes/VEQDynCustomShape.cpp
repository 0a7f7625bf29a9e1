/*
 * Keeps a list of the host's external shapes and finds one by index or name; the first comes with
 * the constructor, and null pointers never enter the list.
 */
#include "Shapes/VEQDynCustomShape.h"

#include <string_view>

VEQDynCustomShape::VEQDynCustomShape(VEQMemAllocator& allocator, VEQTYVExternalShape* shape)
    : VEQDynShape(allocator, eCustom) {
    AddExternalShape(shape);
}

void VEQDynCustomShape::AddExternalShape(VEQTYVExternalShape* shape) {
    if (shape) externalShapes_.emplace_back(shape);
}

VEQTYVExternalShape* VEQDynCustomShape::GetExternalShapeByIndex(int i) const {
    return i >= 0 && i < GetNbExternalShapes() ? externalShapes_[i].Get() : nullptr;
}

VEQTYVExternalShape* VEQDynCustomShape::GetExternalShape(const char* name) const {
    if (!name) return nullptr;
    for (const VEQDynRef<VEQTYVExternalShape>& shape : externalShapes_) {
        const char* itsName = shape->GetName();
        // Compares characters, not pointers, and passes over shapes without a name.
        if (itsName && std::string_view(itsName) == name) return shape.Get();
    }
    return nullptr;
}
