#include "Solvers/VEQDynTimeIntegrator.h"

#include <cstddef>

void VEQDynTimeIntegrator::Integrate(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf,
                                     State& state) {
    if (type == TYVDyn_RK4) {
        StepRungeKutta(h, accelerationsOf, state);
    } else {
        accelerationsOf(state, a_);
        switch (type) {
            case TYVDyn_Euler:
                state.Move(h, state.velocities);
                state.AddVelocities(h, a_);
                break;
            case TYVDyn_MidPoint:
                stage_ = state;
                stage_.Move(0.5 * h, state.velocities);
                stage_.AddVelocities(0.5 * h, a_);
                accelerationsOf(stage_, a_);
                state.Move(h, stage_.velocities);
                state.AddVelocities(h, a_);
                break;
            case TYVDyn_Verlet:
                stage_ = state;
                stage_.AddVelocities(0.5 * h, a_);
                state.Move(h, stage_.velocities);
                sumOfAccelerations_ = a_;
                accelerationsOf(state, a_);
                for (std::size_t i = 0; i < a_.size(); ++i)
                    a_[i] = 0.5 * (a_[i] + sumOfAccelerations_[i]);
                state.AddVelocities(h, a_);
                break;
            default:  // symplectic Euler
                state.AddVelocities(h, a_);
                state.Move(h, state.velocities);
        }
        state.accelerations = a_;
    }
    state.time += h;
}

/// The classical method of fourth order.
void VEQDynTimeIntegrator::StepRungeKutta(double h, const Accelerations& accelerationsOf, State& state) {
    sumOfAccelerations_.assign(state.velocities.size(), 0.0);
    sumOfRates_.assign(state.positions.size(), 0.0);
    stage_ = state;
    constexpr double shares[] = {1.0 / 6.0, 1.0 / 3.0, 1.0 / 3.0, 1.0 / 6.0};
    constexpr double nextStages[] = {0.5, 0.5, 1.0, 0.0};
    for (int stage = 0; stage < 4; ++stage) {
        accelerationsOf(stage_, a_);
        stage_.ComputePositionRates(rates_);
        for (std::size_t i = 0; i < a_.size(); ++i)
            sumOfAccelerations_[i] += shares[stage] * a_[i];
        for (std::size_t i = 0; i < rates_.size(); ++i)
            sumOfRates_[i] += shares[stage] * rates_[i];
        if (stage == 3) break;
        stage_ = state;
        stage_.AddPositions(nextStages[stage] * h, rates_);
        stage_.AddVelocities(nextStages[stage] * h, a_);
    }
    state.AddPositions(h, sumOfRates_);
    state.AddVelocities(h, sumOfAccelerations_);
    state.accelerations = sumOfAccelerations_;
}
