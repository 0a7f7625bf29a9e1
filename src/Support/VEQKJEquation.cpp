#include <TYVDynamics/VEQKJEquation.h>
#include <TYVDynamics/VEQKJExpression.h>

#include <charconv>
#include <vector>

#include "Support/VEQKJIntegral.h"

namespace {

constexpr int maxLength = 1 << 20;

/// How tightly an expression holds together; weaker operands need brackets.
enum Strength { Any, Or, And, Comparison, Sum, Product, Sign, Power, Atom };

struct Infix {
    const char* text;
    Strength strength, left, right;  // of the whole; what its operands must have
};

Infix GetInfix(VEQKJExpressionType type) {
    switch (type) {
        case eKJSum:
            return {" + ", Sum, Sum, Sum};
        case eKJDifference:
            return {" - ", Sum, Sum, Product};
        case eKJProduct:
            return {" * ", Product, Product, Product};
        case eKJQuotient:
            return {" / ", Product, Product, Sign};
        case eKJPower:
            return {" ^ ", Power, Atom, Power};
        case eKJEqual:
            return {" = ", Comparison, Sum, Sum};
        case eKJLess:
            return {" < ", Comparison, Sum, Sum};
        case eKJLessEqual:
            return {" <= ", Comparison, Sum, Sum};
        case eKJAnd:
            return {" and ", And, And, And};
        case eKJOr:
            return {" or ", Or, Or, Or};
        case eKJNegation:
            return {"-", Sign, Any, Sign};
        default:
            return {nullptr, Atom, Any, Any};
    }
}

const char* GetFunctionName(VEQKJExpressionType type) {
    switch (type) {
        case eKJAtan2:
            return "atan2(";
        case eKJMod:
            return "mod(";
        case eKJMax:
            return "max(";
        case eKJIfThenElse:
            return "if(";
        case eKJIntegral:
            return "integral(";
        case eKJNot:
            return "not(";
        case eKJAbs:
            return "abs(";
        case eKJSqrt:
            return "sqrt(";
        case eKJExp:
            return "exp(";
        case eKJLn:
            return "ln(";
        case eKJSin:
            return "sin(";
        case eKJCos:
            return "cos(";
        case eKJTan:
            return "tan(";
        case eKJAsin:
            return "asin(";
        case eKJAcos:
            return "acos(";
        default:
            return "(";
    }
}

/// Writes from left to right; what is still to be written waits on a stack, so long formulas are safe.
class Writer {
public:
    explicit Writer(VEQTYVString& text) : text_(text), limit_(text.GetLength() + maxLength) {}

    void Write(const VEQKJExpression& root) {
        Push(root, Any);
        while (!waiting_.empty()) {
            if (text_.GetLength() > limit_) {
                text_ += "...";
                return;
            }
            const Piece piece = waiting_.back();
            waiting_.pop_back();
            if (piece.expression) {
                Open(*piece.expression, piece.atLeast);
            } else {
                text_ += piece.text;
            }
        }
    }

private:
    struct Piece {
        const char* text;
        const VEQKJExpression* expression;  // null for a text
        Strength atLeast;
    };

    void Push(const char* text) { waiting_.push_back({text, nullptr, Any}); }
    void Push(const VEQKJExpression& x, Strength atLeast) { waiting_.push_back({nullptr, &x, atLeast}); }

    /// Writes a number or name, or puts the pieces on the stack, the first one last.
    void Open(const VEQKJExpression& x, Strength atLeast) {
        if (x.GetType() == eKJConstant) return WriteNumber(x.GetConstant(), atLeast);
        if (x.GetType() == eKJVariable) {
            text_ += static_cast<const VEQKJVariable&>(x).GetName();
            return;
        }
        const Infix infix = GetInfix(x.GetType());
        if (!infix.text) return OpenFunction(x);
        if (infix.strength < atLeast) Push(")");
        Push(*x.GetOperand(x.GetNbOperands() - 1), infix.right);
        Push(infix.text);
        if (x.GetNbOperands() == 2) Push(*x.GetOperand(0), infix.left);
        if (infix.strength < atLeast) Push("(");
    }

    void OpenFunction(const VEQKJExpression& x) {
        Push(")");
        for (int i = x.GetNbOperands() - 1; i >= 0; --i) {
            Push(*x.GetOperand(i), Any);
            if (i > 0) Push(", ");
        }
        if (x.GetType() == eKJIntegral) {
            const auto& integral = static_cast<const VEQKJIntegral&>(x);
            for (int i = 0; i < integral.GetTimes(); ++i) {
                Push(", ");
                Push(*integral.GetVariable(), Any);
            }
            Push(", ");
            Push(*integral.GetIntegrand(), Any);
        }
        Push(GetFunctionName(x.GetType()));
    }

    /// The shortest text that reads back as the same number.
    void WriteNumber(double number, Strength atLeast) {
        char digits[32];
        *std::to_chars(digits, digits + sizeof(digits) - 1, number).ptr = '\0';
        const bool brackets = digits[0] == '-' && atLeast > Sign;
        text_ += brackets ? VEQTYVString("(") + digits + ")" : VEQTYVString(digits);
    }

    VEQTYVString& text_;
    int limit_;
    std::vector<Piece> waiting_;
};

}  // namespace

void VEQKJEquationPrinter::Print(VEQTYVString& text, const VEQKJExpression& expression) {
    Writer(text).Write(expression);
}

void VEQKJEquationPrinter::Print(VEQTYVString& text, const VEQKJEquation& equation) {
    Print(text, *equation.GetRoot());
    if (!equation.GetRightSide()) return;
    text += " = ";
    Print(text, *equation.GetRightSide());
}
