/*
 * Evaluates equations into arrays of the caller, who provides one value, or one row of derivatives
 * by all unknowns, per equation.
 */
#include "Support/VEQTYVSystemOfEquations.h"

#include <algorithm>

void VEQTYVSystemOfEquations::Eval(const VEQTYVParams& params, double* values) const {
    for (const auto& equation : equations_)
        *values++ = equation ? equation->Eval(params.data()) : 0.0;
}

void VEQTYVSystemOfEquations::EvalDeriv(const VEQTYVParams& params, double* derivatives) const {
    // Empty positions write nothing and so keep zeros.
    std::fill_n(derivatives, equations_.size() * nbVariables_, 0.0);
    for (const auto& equation : equations_) {
        if (equation) equation->EvalGradient(params.data(), derivatives);
        derivatives += nbVariables_;
    }
}
