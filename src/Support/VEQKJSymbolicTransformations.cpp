#include "Support/VEQKJSymbolicTransformations.h"

#include "Support/ExpressionProgram.h"

namespace {

using Formula = VEQKJFactory::Formula;

/// A number times an expression.
struct Multiple {
    double factor;
    Formula formula;
};

class Simplification {
public:
    explicit Simplification(VEQKJFactory& factory) : factory_(factory) {}

    Formula Of(Formula root) {
        for (Formula part : ListOperandsFirst(*root))
            multiples_[part] = OfPart(part);
        return Write(multiples_[root]);
    }

private:
    Formula Write(const Multiple& m) const {
        return factory_.CreateProduct(factory_.CreateRealConstant(m.factor), m.formula);
    }

    Multiple OfPart(Formula part) const {
        const auto operand = [&](int i) { return multiples_.at(part->GetOperand(i)); };
        switch (part->GetType()) {
            case eKJConstant:
                return {part->GetConstant(), factory_.GetOne()};
            case eKJNegation:
                return {-operand(0).factor, operand(0).formula};
            case eKJSum:
                return Add(operand(0), operand(1));
            case eKJDifference:
                return Add(operand(0), {-operand(1).factor, operand(1).formula});
            case eKJProduct:
                return {operand(0).factor * operand(1).factor, Multiply(operand(0).formula, operand(1).formula)};
            case eKJQuotient:
                return {operand(0).factor / operand(1).factor,
                        factory_.CreateQuotient(operand(0).formula, operand(1).formula)};
            case eKJVariable:
            case eKJIntegral:
                return {1.0, part};
            default:
                return {1.0, Rebuild(*part)};
        }
    }

    Multiple Add(const Multiple& a, const Multiple& b) const {
        if (a.formula == b.formula) return {a.factor + b.factor, a.formula};
        if (b.factor < 0.0) return {1.0, factory_.CreateDifference(Write(a), Write({-b.factor, b.formula}))};
        return {1.0, factory_.CreateSum(Write(a), Write(b))};
    }

    Formula Multiply(Formula a, Formula b) const {
        return a == b && a != factory_.GetOne() ? factory_.CreatePower(a, factory_.CreateIntegerConstant(2))
                                                : factory_.CreateProduct(a, b);
    }

    Formula Rebuild(const VEQKJExpression& part) const {
        std::array<Formula, 3> operands{};
        for (int i = 0; i < part.GetNbOperands(); ++i)
            operands[i] = Write(multiples_.at(part.GetOperand(i)));
        return factory_.Create(part.GetType(), operands);
    }

    VEQKJFactory& factory_;
    std::unordered_map<Formula, Multiple> multiples_;
};

}  // namespace

int VEQKJSymbolicTransformations::Run() {
    VEQKJEquation* equation = factory_.GetEquation(equation_);
    if (!equation) return 1;
    equation->SetRoot(Simplification(factory_).Of(equation->GetRoot()));
    return 0;
}

VEQKJSymbolicTransformations* VEQCreateKJSymbolicTransformations(VEQKJFactory& factory) {
    return new VEQKJSymbolicTransformations(factory);
}
