#pragma once

#include <memory>
#include <utility>
#include <vector>

/// Values of a system's unknowns, in their order.
using VEQTYVParams = std::vector<double>;

/// Left side of an equation f(x) = 0. Every operation gets the values of all unknowns.
class VEQTYVEquation {
public:
    virtual ~VEQTYVEquation() = default;

    virtual double Eval(const double* values) = 0;
    /// Derivative by unknown i.
    virtual double EvalFirstDeriv(int i, const double* values) = 0;
    /// The derivatives by all unknowns.
    virtual void EvalGradient(const double* values, double* gradient) = 0;
    virtual std::unique_ptr<VEQTYVEquation> Clone() const = 0;
};

/// Equations in common unknowns; there may be more or fewer of them than unknowns.
class VEQTYVSystemOfEquations {
public:
    VEQTYVSystemOfEquations(int nbVariables, int nbEquations) : nbVariables_(nbVariables), equations_(nbEquations) {}

    int GetNbOfVariables() const { return nbVariables_; }
    int GetNbOfEquations() const { return equations_.size(); }
    /// Null while nothing stands at this position; the equation then counts as 0 = 0.
    VEQTYVEquation* GetEquation(int i) const { return equations_[i].get(); }
    void ReplaceOneEquation(std::unique_ptr<VEQTYVEquation> equation, int i) { equations_[i] = std::move(equation); }

    /// Writes the value of each equation.
    void Eval(const VEQTYVParams& params, double* values) const;
    /// Writes the derivatives by all unknowns, equation by equation.
    void EvalDeriv(const VEQTYVParams& params, double* derivatives) const;

private:
    int nbVariables_;
    std::vector<std::unique_ptr<VEQTYVEquation>> equations_;
};
