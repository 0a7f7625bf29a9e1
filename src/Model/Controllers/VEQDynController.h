#pragma once

#include "Model/Forces/VEQDynForceElement.h"

class VEQDynSolver;

/// Base of everything that drives or limits the motion of others, or one of their parameters, without a place of its
/// own.
class VEQDynController : public VEQDynForceElement {
public:
    bool IsController() const override { return true; }
    TYVDynControllerType GetControllerType() const { return type_; }
    /// That it acts in; null: it does nothing.
    VEQDynSolver* GetSolver() const { return solver_; }
    void SetSolver(VEQDynSolver* solver) {
        solver_ = solver;
        WakeBodies();
    }

    /// Wakes those whose motion the controller changes.
    virtual void WakeBodies() {}
    std::span<VEQDynElementParameter> GetParameters() override { return {}; }

protected:
    VEQDynController(VEQMemAllocator& allocator, TYVDynControllerType type)
        : VEQDynForceElement(allocator, true), type_(type) {}
    ~VEQDynController() override = default;

private:
    TYVDynControllerType type_;
    VEQDynSolver* solver_ = nullptr;  // holds the controller
};
