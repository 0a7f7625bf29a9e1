#pragma once

#include <array>
#include <optional>

#include "Model/Controllers/VEQDynController.h"
#include "Model/StateEvent.h"

/// Holds a number that changes when its condition rises through a threshold. Formulas tell condition and new state.
class VEQDynStateController final : public VEQDynController, public StateEvent {
public:
    explicit VEQDynStateController(VEQMemAllocator& allocator) : VEQDynController(allocator, eTYVDynStateController) {}

    double conditionTolerance = 0.0;  // width of the band around the threshold
    double conditionThreshold = 0.0;
    double initialState = 0.0;
    std::optional<double> finalState;

    double GetState() const { return state_.value_or(initialState); }
    void SetState(double state) { state_ = state; }

    void SetSolver(Simulation* solver) override;
    std::span<VEQDynElementParameter> GetParameters() override { return parameters_; }

    double Measure() override;
    double GetTolerance() const override { return 0.5 * conditionTolerance; }
    Consequence Happen() override;

private:
    ~VEQDynStateController() override = default;
    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;
    double ComputeFormula(TYVDynOutputParamEnum id) const;

    std::array<VEQDynElementParameter, 2> parameters_{{{P_Condition, 0, 0}, {P_State, 0, 0}}};
    std::optional<double> state_;  // since the first change
    double nextState_ = 0.0;
};
