#pragma once

/// Computation that is prepared by setters, done by `Run`, and read back by getters. Made by a `VEQCreate...` function
/// and given back with `VEQRemove`.
class VEQTYVOperator {
public:
    /// 0 when it succeeded.
    virtual int Run() = 0;

protected:
    virtual ~VEQTYVOperator() = default;
    friend void VEQRemove(VEQTYVOperator* op);
};

/// Null is allowed.
inline void VEQRemove(VEQTYVOperator* op) {
    delete op;
}
