#pragma once

#include <array>
#include <functional>

#include "Model/Forces/VEQDynForceElement.h"

class Simulation;

/// Base of everything that drives or limits the motion of others, or one of their parameters, without a place of its
/// own.
class VEQDynController : public VEQDynForceElement {
public:
    bool IsController() const override { return true; }
    TYVDynControllerType GetControllerType() const { return type_; }

    /// That it acts in; null: it does nothing.
    Simulation* GetSolver() const { return solver_; }
    /// Called by the solver, which holds the controller from then on, or lets go of it (null).
    virtual void SetSolver(Simulation* solver) {
        solver_ = solver;
        WakeBodies();
    }
    /// Whether what it acts on takes part there; if not, the host gets a message.
    virtual bool CheckMembers(const Simulation& /*solver*/) const { return true; }
    /// Called before each step of its solver.
    virtual void BeginStep() {}
    /// Called when that step has been taken back and will be a shorter one.
    virtual void ShortenStep() {}
    /// Visits what it remembers from step to step of where it leads others.
    virtual void VisitAim(const std::function<void(double&)>& /*visit*/) {}
    /// Whether the library has made it by itself for an object that is gone; the solver then lets go of it.
    virtual bool IsObsolete() const { return false; }

    std::span<VEQDynElementParameter> GetParameters() override { return {}; }

protected:
    VEQDynController(VEQMemAllocator& allocator, TYVDynControllerType type)
        : VEQDynForceElement(allocator, true), type_(type) {}
    ~VEQDynController() override = default;

    /// For a change of what the controller acts on: with the kind of motion the units of its values change, but the
    /// host means the same numbers.
    template <class Change>
    void KeepHostValues(Change change) {
        std::array<double, 3> values{};
        std::size_t count = 0;
        for (const VEQDynElementParameter& parameter : GetParameters())
            values[count++] = GetHostValue(parameter.id);
        change();
        count = 0;
        for (const VEQDynElementParameter& parameter : GetParameters())
            SetHostValue(parameter.id, values[count++]);
    }

private:
    TYVDynControllerType type_;
    Simulation* solver_ = nullptr;
};
