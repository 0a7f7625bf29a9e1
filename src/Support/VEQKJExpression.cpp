#include <TYVDynamics/VEQKJExpression.h>
#include <TYVDynamics/VEQKJFactory.h>

#include <algorithm>
#include <cstdlib>

#include "Support/ExpressionProgram.h"

VEQKJExpression::VEQKJExpression(VEQKJFactory& factory, VEQKJExpressionType type, const Operands& operands,
                                 double constant)
    : factory_(factory),
      type_(type),
      nbOperands_(std::ranges::find(operands, nullptr) - operands.begin()),
      operands_(operands),
      constant_(constant) {}

VEQKJExpression::~VEQKJExpression() = default;

const ExpressionProgram& VEQKJExpression::GetProgram() const {
    // A variable lists itself, and whoever reads the list may set it.
    if (!program_) program_ = std::make_unique<ExpressionProgram>(const_cast<VEQKJExpression&>(*this));
    return *program_;
}

double VEQKJExpression::Eval() const {
    return GetProgram().Run();
}

VEQKJExpression* VEQKJExpression::ReplaceVar(const VEQKJVariable* variable, VEQKJExpression* by) {
    return factory_.CloneExpression(this, {{variable, by}});
}

const std::vector<VEQKJVariable*>& VEQKJExpression::GetPresentVariables() const {
    return GetProgram().GetVariables();
}

int VEQKJExpression::FindPresentVariables(VEQKJVariable**& variables) const {
    const std::vector<VEQKJVariable*>& present = GetPresentVariables();
    variables =
        static_cast<VEQKJVariable**>(std::malloc(std::max<std::size_t>(present.size(), 1) * sizeof(*variables)));
    if (!variables) return 0;
    std::ranges::copy(present, variables);
    return present.size();
}
