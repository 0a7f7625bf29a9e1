#pragma once

#include <TYVDynamics/VEQTYVExternalObject.h>

#include "Shapes/VEQDynShape.h"

/// Shape that only the host knows: the host's own detectors find its contacts.
class VEQDynCustomShape final : public VEQDynShape {
public:
    VEQDynCustomShape(VEQMemAllocator& allocator, VEQTYVExternalShape* shape);

    /// Null is ignored.
    void AddExternalShape(VEQTYVExternalShape* shape);
    int GetNbExternalShapes() const { return externalShapes_.size(); }
    /// Null when there is no such shape. Of several with one name the first counts.
    VEQTYVExternalShape* GetExternalShapeByIndex(int i) const;
    VEQTYVExternalShape* GetExternalShape(const char* name) const;

    int GetNbFeatures() const override { return 1; }

private:
    std::vector<VEQDynRef<VEQTYVExternalShape>> externalShapes_;
};
