#include "Equations/VEQDynFunctionEquation.h"

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"

void VEQDynFunctionEquation::SetVariables(const double* values) {
    for (const auto& variable : variables_)
        variable->SetResult(*values++);
}

double VEQDynFunctionEquation::Eval(const double* values) {
    SetVariables(values);
    return function_->GetCurrentResult();
}

double VEQDynFunctionEquation::EvalFirstDeriv(int i, const double* values) {
    SetVariables(values);
    return derivatives_[i]->GetCurrentResult();
}

void VEQDynFunctionEquation::EvalGradient(const double* values, double* gradient) {
    SetVariables(values);
    for (const Real& derivative : derivatives_)
        *gradient++ = derivative->GetCurrentResult();
}

std::unique_ptr<VEQTYVSystemOfEquations> BuildSystemOfEquations(
    const std::vector<VEQDynFunctionPtr<VEQDynRealFunction>>& functions,
    const VEQDynFunctionEquation::Variables& variables, VEQDynFunctionRewriter& rewriter) {
    auto system = std::make_unique<VEQTYVSystemOfEquations>(variables.size(), static_cast<int>(functions.size()));
    for (int i = 0; i < system->GetNbOfEquations(); ++i) {
        const auto& function = functions[i];
        const auto rewritten = rewriter.RewriteArgument(function);
        std::vector<VEQDynFunctionPtr<VEQDynRealFunction>> derivatives;
        for (const auto& variable : variables)
            derivatives.push_back(rewritten->Differentiate(variable));
        system->ReplaceOneEquation(
            std::make_unique<VEQDynFunctionEquation>(function, std::move(derivatives), variables), i);
    }
    return system;
}
