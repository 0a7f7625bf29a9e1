#include "Support/ExpressionProgram.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "Support/VEQKJIntegral.h"

namespace {

double Modulo(double x, double divisor) {
    const double rest = std::fmod(x, divisor);
    return rest != 0.0 && (rest < 0.0) != (divisor < 0.0) ? rest + divisor : rest;
}

}  // namespace

double ComputeOperation(VEQKJExpressionType type, double a, double b, double c) {
    switch (type) {
        case eKJSum:
            return a + b;
        case eKJDifference:
            return a - b;
        case eKJProduct:
            return a * b;
        case eKJQuotient:
            return a / b;
        case eKJPower:
            return std::pow(a, b);
        case eKJAtan2:
            return std::atan2(a, b);
        case eKJMod:
            return Modulo(a, b);
        case eKJMax:
            return a < b ? b : a;
        case eKJEqual:
            return a == b;
        case eKJLess:
            return a < b;
        case eKJLessEqual:
            return a <= b;
        case eKJAnd:
            return a != 0.0 && b != 0.0;
        case eKJOr:
            return a != 0.0 || b != 0.0;
        case eKJIfThenElse:
            return a != 0.0 ? b : c;
        case eKJNegation:
            return -a;
        case eKJNot:
            return a == 0.0;
        case eKJAbs:
            return std::abs(a);
        case eKJSqrt:
            return a <= 0.0 ? 0.0 : std::sqrt(a);
        case eKJExp:
            return std::exp(a);
        case eKJLn:
            return std::log(a);
        case eKJSin:
            return std::sin(a);
        case eKJCos:
            return std::cos(a);
        case eKJTan:
            return std::tan(a);
        case eKJAsin:
            return std::asin(a);
        case eKJAcos:
            return std::acos(a);
        case eKJConstant:
        case eKJVariable:
        case eKJIntegral:
            break;
    }
    return a;
}

std::vector<VEQKJExpression*> ListOperandsFirst(VEQKJExpression& root) {
    struct Open {
        VEQKJExpression* expression;
        int nextOperand;
    };
    std::vector<VEQKJExpression*> list;
    std::unordered_set<const VEQKJExpression*> seen{&root};
    std::vector<Open> open{{&root, 0}};
    while (!open.empty()) {
        Open& last = open.back();
        if (last.nextOperand == last.expression->GetNbOperands()) {
            list.push_back(last.expression);
            open.pop_back();
            continue;
        }
        VEQKJExpression* operand = last.expression->GetOperand(last.nextOperand++);
        if (seen.insert(operand).second) open.push_back({operand, 0});
    }
    return list;
}

ExpressionProgram::ExpressionProgram(VEQKJExpression& root) {
    const std::vector<VEQKJExpression*> parts = ListOperandsFirst(root);
    std::unordered_map<const VEQKJExpression*, int> slotOf;
    slots_.resize(parts.size());
    for (VEQKJExpression* part : parts) {
        const int slot = slotOf.size();
        slotOf[part] = slot;
        if (part->GetType() == eKJConstant) {
            slots_[slot] = part->GetConstant();
        } else if (part->GetType() == eKJVariable) {
            AddVariable(static_cast<VEQKJVariable*>(part), slot);
        } else {
            const auto operand = [&](int i) { return i < part->GetNbOperands() ? slotOf[part->GetOperand(i)] : 0; };
            const auto* integral = part->GetType() == eKJIntegral ? static_cast<VEQKJIntegral*>(part) : nullptr;
            instructions_.push_back({part->GetType(), operand(0), operand(1), operand(2), slot, integral});
        }
    }
    result_ = static_cast<int>(parts.size()) - 1;

    // An integral changes with the variables of its integrand, which no instruction here reads.
    for (const Instruction& instruction : instructions_) {
        if (!instruction.integral) continue;
        for (VEQKJVariable* parameter : instruction.integral->GetParameters()) {
            if (std::ranges::find(variables_, parameter) != variables_.end()) continue;
            AddVariable(parameter, slots_.size());
            slots_.push_back(0.0);
        }
    }
}

void ExpressionProgram::AddVariable(VEQKJVariable* variable, int slot) {
    variables_.push_back(variable);
    variableSlots_.push_back(slot);
}

double ExpressionProgram::Run() const {
    bool changed = !hasRun_;
    for (std::size_t i = 0; i < variables_.size(); ++i) {
        double& slot = slots_[variableSlots_[i]];
        const double value = variables_[i]->GetValue();
        changed |= slot != value;
        slot = value;
    }
    if (changed) {
        double* const slots = slots_.data();
        for (const Instruction& instruction : instructions_) {
            slots[instruction.result] = instruction.integral
                                            ? instruction.integral->Compute(slots[instruction.a])
                                            : ComputeOperation(instruction.type, slots[instruction.a],
                                                               slots[instruction.b], slots[instruction.c]);
        }
        hasRun_ = true;
    }
    return slots_[result_];
}
