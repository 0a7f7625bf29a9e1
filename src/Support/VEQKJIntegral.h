#pragma once

#include <TYVDynamics/VEQKJExpression.h>

#include <memory>
#include <vector>

/// Integral of a function from 0 to a limit, one or more times over, computed by quadrature. The variable of
/// integration belongs to the integral: nobody outside sees or sets it.
///
/// Integrating n times over is one integral with a weight, ∫ (x − s)ⁿ⁻¹ / (n − 1)! f(s) ds (Cauchy's formula), so its
/// derivative is the integral that is taken once less, to the last digit.
///
/// Whoever integrates over an integral asks for it at many places of an interval. So it is first followed along all of
/// that, and then read: integrals of integrals cost the sum of what each takes, and not the product.
class VEQKJIntegral final : public VEQKJExpression {
public:
    /// The factorial of more is no number.
    static constexpr int mostTimes = 170;

    VEQKJIntegral(VEQKJFactory& factory, VEQKJExpression* integrand, VEQKJVariable* variable, VEQKJExpression* limit,
                  int times);
    ~VEQKJIntegral() override;

    VEQKJExpression* GetIntegrand() const { return integrand_; }
    VEQKJVariable* GetVariable() const { return variable_; }
    VEQKJExpression* GetLimit() const { return GetOperand(0); }
    int GetTimes() const { return times_; }
    /// The other variables of the integrand.
    const std::vector<VEQKJVariable*>& GetParameters() const { return parameters_; }

    double Compute(double limit) const;

private:
    struct Samples;
    struct Course;
    class InnerCourses;

    bool TakeOverParameters() const;
    void ForgetPanels(double width) const;
    int Advance(double from, double to, int mostIntervals, Course* course = nullptr) const;
    void Warn() const;
    std::unique_ptr<Course> Follow(double from, double to) const;
    Samples Sample(double from, double to) const;
    void AddToIntegrals(const Samples& samples, double from, double to) const;

    VEQKJExpression* integrand_;
    VEQKJVariable* variable_;
    int times_;
    std::vector<VEQKJVariable*> parameters_;
    std::vector<const VEQKJIntegral*> inner_;  // in the integrand, with limits that move with the variable

    // The way from 0 is cut into panels of equal width. The integrals up to each panel's end are kept, so a time that
    // moves on costs the same at every step, and a value never depends on what was asked before.
    mutable double width_ = 0.0;                   // negative for limits below 0
    mutable std::vector<double> parameterValues_;  // for which the panels hold
    mutable std::vector<double> panelEnds_;        // `times_` numbers for each end, beginning with 0
    mutable int nbIntervals_ = 0;                  // that they have taken
    mutable std::size_t nbSearchedPanels_ = 0;     // in which jumps are looked for
    mutable std::vector<double> integrals_;        // taken once, twice, ...: at the place that is reached

    mutable bool hasWarned_ = false;

    mutable std::unique_ptr<Course> course_;  // for who integrates over it now
    struct Place {
        double limit;
        std::vector<double> integrals;
    };
    mutable std::vector<Place> ends_;  // of the last one
};
