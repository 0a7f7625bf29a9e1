#pragma once

/// Root of the implementation classes.
class VEQDynClass {
public:
    VEQDynClass() = default;
    VEQDynClass(const VEQDynClass&) {}
    VEQDynClass& operator=(const VEQDynClass&) { return *this; }
    virtual ~VEQDynClass() = default;
};
