#pragma once

#include <TYVDynamics/TYVDynShape.h>
#include <TYVDynamics/VEQTYVExternalObject.h>

class VEQDynCustomShape;

/// Shape that only the host knows: the host's own detectors find its contacts.
class TYVDynCustomShape final : public TYVDynShape {
public:
    using Implementation = VEQDynCustomShape;
    TYVDynCustomShape(VEQDynCustomShape& implementation, TYVDynFactory& factory);

    /// Null when there is none.
    virtual VEQTYVExternalShape* GetExternalShape(const char* name) const;
    virtual VEQTYVExternalShape* GetExternalShapeByIndex(int i) const;
    virtual int GetNbExternalShapes() const;
    /// Takes a reference.
    virtual void AddExternalShape(VEQTYVExternalShape* shape);
    virtual VEQDynCustomShape* GetTYVDynCustomShapeImpl() const;
};
