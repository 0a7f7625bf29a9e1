#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <vector>

#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"

/// Holds the equations of a mechanism against each other and against central differences, at random states near the
/// present one: mass matrix, derivatives of forces and rows by every unknown, and the rows' errors, rates and
/// accelerations. For mechanisms of any kind; run it over each model that something new has been written for.
class EquationsCheck {
public:
    explicit EquationsCheck(VEQDynRRTree& tree)
        : equations_(tree.GetEquations()), dynamics_(tree.GetDynamics()), state_(tree.GetState()) {}

    void Run() {
        const VEQDynRRDataForIntegrator start = state_;
        for (int round = 0; round < 3; ++round) {
            state_ = start;
            state_.Move(0.2, MakeRandom());
            state_.velocities = MakeRandom();
            CheckMassMatrix();
            CheckFreeMotion();
            CheckDerivatives();
            CheckRates();
            CheckPower();
        }
    }

    /// The same for a single state and without derivatives by every unknown: cheap enough for each mechanism that comes
    /// along. Afterwards everything is as before.
    void RunBriefly() {
        if (dynamics_.IsInertiaIgnored()) return;  // then the mass matrix is none of the equations'
        const VEQDynRRDataForIntegrator start = state_;
        state_.Move(1e-3, MakeRandom());  // away from the ends of curves, where these bend at once
        state_.velocities = MakeRandom();
        CheckMassMatrix();
        CheckFreeMotion();
        CheckRates();
        const auto pushes = [](const auto& part) { return part.joint && part.joint->HasActiveForces(); };
        const TreeParts& parts = equations_.GetParts();
        if (equations_.GetSprings().empty() && std::ranges::none_of(parts.links, pushes) &&
            std::ranges::none_of(parts.loops, pushes))
            CheckPower();
        dynamics_.SetState(start);
    }

private:
    using Values = std::vector<double>;

    Values MakeRandom() {
        Values values(state_.velocities.size());
        for (double& value : values)
            value = std::uniform_real_distribution<double>(-1.0, 1.0)(random_);
        return values;
    }
    static double Read(const RealPtr& function) { return function->GetCurrentResult(); }
    static void Write(const std::vector<VariablePtr>& variables, const Values& values) {
        for (std::size_t i = 0; i < values.size(); ++i)
            variables[i]->SetResult(values[i]);
    }
    /// The size is that of the terms whose sum the value is.
    static void ExpectSame(double value, double expected, double accuracy, double size = 0.0) {
        EXPECT_NEAR(value, expected, accuracy * (1.0 + std::abs(expected) + size));
    }

    /// M times these rates.
    Values MeasureMomenta(Values rates) const {
        dynamics_.GetTree().FindMomenta(rates.data());
        return rates;
    }
    static double Multiply(const Values& a, const Values& b) {
        return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
    }

    /// The forces grow with the accelerations by M.
    void CheckMassMatrix() {
        dynamics_.SetState(state_);
        const Values a = MakeRandom();
        Write(equations_.accelerations, a);
        const Values ma = MeasureMomenta(a);
        for (std::size_t i = 0; i < a.size(); ++i) {
            Values unit(a.size(), 0.0);
            unit[i] = 1.0;
            const double size = std::sqrt(MeasureMomenta(unit)[i] * Multiply(a, ma));  // of the terms of a row
            ExpectSame(Read(equations_.forces[i]), ma[i] + Read(equations_.biasForces[i]), 1e-9, size);
        }
    }

    /// As the mechanism moves by itself, its degrees of freedom need no force; and its bodies move as the functions
    /// say, also where they are moved in plain numbers.
    void CheckFreeMotion() {
        dynamics_.SetState(state_);
        std::vector<TreeEquations::BodyMotion> motions;
        dynamics_.FindBodyMotions(state_, motions);
        for (std::size_t i = 0; i < motions.size(); ++i) {
            if (equations_.GetParts().links[i].isPart) continue;
            const TreeEquations::BodyMotion expected = equations_.GetBodyMotion(i);
            const auto measure = [](const VEQDynTwist& v) { return v.linear.Norm() + v.angular.Norm(); };
            ExpectSame(measure(motions[i].velocity - expected.velocity), 0.0, 1e-9, measure(expected.velocity));
            const VEQTYV3Vector place = expected.placement.GetVector();
            ExpectSame((motions[i].placement.GetVector() - place).Norm(), 0.0, 1e-9, place.Norm());
        }
        if (!equations_.GetRows().empty()) return;
        Values a, ofSteps;
        std::swap(dynamics_.dofForces, ofSteps);
        dynamics_.ComputeAccelerations(std::vector<VEQDynWrench>(motions.size()), a);
        std::swap(dynamics_.dofForces, ofSteps);
        Write(equations_.accelerations, a);
        const double energy = Multiply(a, MeasureMomenta(a));
        for (std::size_t i = 0; i < a.size(); ++i) {
            Values unit(a.size(), 0.0);
            unit[i] = 1.0;
            const double size = std::sqrt(MeasureMomenta(unit)[i] * energy);  // of the terms of a row
            ExpectSame(Read(equations_.forces[i]), 0.0, 1e-6, size);
        }
    }

    void CheckDerivatives() {
        std::vector<RealPtr> functions = equations_.forces;
        for (const TreeEquations::Row& row : equations_.GetRows())
            functions.insert(functions.end(), {row.position, row.acceleration});
        for (const auto* variables : {&equations_.positions, &equations_.velocities, &equations_.accelerations}) {
            for (const VariablePtr& x : *variables) {
                const double at = x->GetResult(), h = 1e-5;
                Values derivatives, after, before;
                for (const RealPtr& f : functions)
                    derivatives.push_back(Read(f->Differentiate(x)));
                x->SetResult(at + h);
                std::transform(functions.begin(), functions.end(), std::back_inserter(after), Read);
                x->SetResult(at - h);
                std::transform(functions.begin(), functions.end(), std::back_inserter(before), Read);
                x->SetResult(at);
                for (std::size_t i = 0; i < functions.size(); ++i)
                    ExpectSame((after[i] - before[i]) / (2.0 * h), derivatives[i], 1e-6);
            }
        }
    }

    /// While the mechanism moves on with constant rates, an error changes by the derivatives times the velocities, and
    /// these rates by the row's acceleration.
    void CheckRates() {
        constexpr double h = 1e-5;
        const auto measure = [&](double time, Values& errors, Values& rates) {
            VEQDynRRDataForIntegrator state = state_;
            state.Move(time, state.velocities);
            Write(equations_.positions, state.positions);
            for (const TreeEquations::Row& row : equations_.GetRows()) {
                errors.push_back(Read(row.position));
                double& rate = rates.emplace_back(0.0);
                for (const auto& [dof, derivative] : row.jacobian)
                    rate += Read(derivative) * state.velocities[Index(dof)];
            }
        };
        Values errors[3], rates[3];
        for (const int i : {0, 2, 1})
            measure((i - 1) * h, errors[i], rates[i]);
        for (std::size_t i = 0; i < errors[1].size(); ++i) {
            ExpectSame((errors[2][i] - errors[0][i]) / (2.0 * h), rates[1][i], 1e-6);
            ExpectSame((rates[2][i] - rates[0][i]) / (2.0 * h), Read(equations_.GetRows()[i].bias), 1e-6);
        }
    }

    /// While the mechanism moves on with constant rates, its kinetic energy grows by what the inertial forces ask for.
    void CheckPower() {
        constexpr double h = 1e-5;
        const auto measureEnergy = [&](double time) {
            VEQDynRRDataForIntegrator state = state_;
            state.Move(time, state.velocities);
            dynamics_.SetState(state);
            return 0.5 * Multiply(state.velocities, MeasureMomenta(state.velocities));
        };
        double size = 0.0;
        const auto measurePower = [&](double share) {
            Values velocities = state_.velocities;
            for (double& v : velocities)
                v *= share;
            dynamics_.SetState(state_.positions, velocities);
            double power = 0.0;
            for (std::size_t i = 0; i < velocities.size(); ++i) {
                const double term = Read(equations_.biasForces[i]) * state_.velocities[i];
                power += term;
                size += std::abs(term);
            }
            return power;
        };
        // At rest the forces hold the weight alone.
        const double power = measurePower(1.0) - measurePower(0.0);
        ExpectSame((measureEnergy(h) - measureEnergy(-h)) / (2.0 * h), power, 1e-6, size + measureEnergy(0.0));
    }

    static std::size_t Index(int i) { return static_cast<std::size_t>(i); }

    const TreeEquations& equations_;
    TreeDynamics& dynamics_;
    VEQDynRRDataForIntegrator state_;
    std::mt19937 random_{1};
};
