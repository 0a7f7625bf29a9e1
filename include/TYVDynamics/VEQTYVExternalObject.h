#pragma once

/// Counted object of the host that the library keeps a hold on.
class VEQTYVExternalObject {
public:
    virtual ~VEQTYVExternalObject() = default;
    virtual void AddRef() = 0;
    virtual void Release() = 0;
};

/// Shape of the host: its collisions are computed by the host's own detector.
class VEQTYVExternalShape : public VEQTYVExternalObject {
public:
    virtual const char* GetName() const = 0;
    /// Distance below which a contact counts, in the host's length unit.
    virtual double GetContactTolerance() const = 0;
};
