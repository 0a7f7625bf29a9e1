#pragma once

#include <algorithm>
#include <cmath>

/// Variable time step: shrinks when an attempt fails and grows again after a run of accepted steps.
class VEQDynVTSEngine {
public:
    VEQDynVTSEngine(double minimum, double maximum) : minimum_(minimum), maximum_(maximum), current_(maximum) {}

    double GetMinimum() const { return minimum_; }
    void SetMinimum(double minimum) {
        minimum_ = minimum;
        current_ = std::max(current_, minimum);
    }
    double GetMaximum() const { return maximum_; }
    void SetMaximum(double maximum) {
        maximum_ = maximum;
        current_ = std::min(current_, maximum);
    }
    double GetCurrent() const { return current_; }

    /// Takes the step as near as the bounds allow, and returns it.
    double SetTimeStep(double step) {
        const double former = current_;
        successes_ = 0;
        current_ = std::min(std::max(step, minimum_), maximum_);
        stepChanged_ |= std::abs(current_ - former) > 1e-10f;
        return current_;
    }
    void CountAcceptedStep() {
        ++successes_;
        stepChanged_ = false;
    }
    void TryGrowStep() {
        stepChanged_ = true;
        if (successes_ < successThreshold || !(maximum_ > current_)) return;
        successes_ = 0;
        current_ = std::min(std::max(current_ * growthFactor, minimum_), maximum_);
    }

    /// Accepted steps since the step has changed.
    int GetNbSuccesses() const { return successes_; }
    void SetNbSuccesses(int successes) { successes_ = successes; }
    /// Shows a visitor what else it goes by.
    template <class Visit>
    void VisitMemory(Visit visit) {
        visit(minimum_, maximum_, current_, stepChanged_, enabled);
    }

    int successThreshold = 5;
    double growthFactor = 2.0;
    bool enabled = false;

private:
    double minimum_;
    double maximum_;
    double current_;
    int successes_ = 0;
    bool stepChanged_ = false;  // since the last accepted one; kept for snapshots alone
};

/// How the time of a simulation advances.
struct VEQDynStepping {
    double outputStep = 0.0;
    double maximumStep = 0.0;
    double substep = 0.0;
    VEQDynVTSEngine variableStep{0.0, 0.0};
};
