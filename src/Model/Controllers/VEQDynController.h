#pragma once

#include "Frame/VEQDynImplClass.h"

class VEQDynSolver;

/// Base of everything that drives or limits the motion of others, or one of their parameters, without a place of its
/// own.
class VEQDynController : public VEQDynImplClass {
public:
    bool IsController() const override { return true; }
    TYVDynControllerType GetControllerType() const { return type_; }
    /// That it acts in; null: it does nothing.
    VEQDynSolver* GetSolver() const { return solver_; }
    void SetSolver(VEQDynSolver* solver) { solver_ = solver; }

protected:
    VEQDynController(VEQMemAllocator& allocator, TYVDynControllerType type)
        : VEQDynImplClass(allocator, true), type_(type) {}
    ~VEQDynController() override = default;

private:
    TYVDynControllerType type_;
    VEQDynSolver* solver_ = nullptr;  // holds the controller
};
