#pragma once

#include <vector>

#include <TYVDynamics/VEQKJExpression.h>

class VEQKJIntegral;

/// What an operation makes of numbers; unused operands are ignored.
double ComputeOperation(VEQKJExpressionType type, double a, double b, double c);

/// Everything that an expression is made of, each part once, operands before what uses them; the expression itself is
/// the last. What an integral integrates is its own affair and not listed.
std::vector<VEQKJExpression*> ListOperandsFirst(VEQKJExpression& root);

/// An expression as a flat list of instructions: each part is computed once, however often it is used, and a sum of any
/// length needs no stack.
class ExpressionProgram {
public:
    explicit ExpressionProgram(VEQKJExpression& root);

    /// Computes nothing when no variable has changed since the last time.
    double Run() const;
    const std::vector<VEQKJVariable*>& GetVariables() const { return variables_; }

private:
    struct Instruction {
        VEQKJExpressionType type;
        int a, b, c;  // slots of the operands
        int result;
        const VEQKJIntegral* integral;  // null for other operations
    };

    void AddVariable(VEQKJVariable* variable, int slot);

    std::vector<VEQKJVariable*> variables_;
    std::vector<int> variableSlots_;
    std::vector<Instruction> instructions_;
    mutable std::vector<double> slots_;
    int result_;
    mutable bool hasRun_ = false;
};
