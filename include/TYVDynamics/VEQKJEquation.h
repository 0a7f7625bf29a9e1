#pragma once

#include <TYVDynamics/VEQTYVString.h>

class VEQKJExpression;

enum VEQKJEquationType {
    eKJFormula = 0,   // a left side alone
    eKJEquality = 1,  // left side = right side
};

/// An expression that its factory knows by a number, with a right side or without. Made by `VEQKJFactory::AddEquation`.
class VEQKJEquation {
public:
    VEQKJEquation(int id, VEQKJEquationType type, VEQKJExpression* root, VEQKJExpression* rightSide)
        : id_(id), type_(type), root_(root), rightSide_(rightSide) {}

    int GetId() const { return id_; }
    VEQKJEquationType GetType() const { return type_; }
    /// The left side.
    VEQKJExpression* GetRoot() const { return root_; }
    void SetRoot(VEQKJExpression* root) { root_ = root; }
    /// Null when there is none.
    VEQKJExpression* GetRightSide() const { return rightSide_; }

private:
    int id_;
    VEQKJEquationType type_;
    VEQKJExpression* root_;
    VEQKJExpression* rightSide_;
};

/// Writes formulas as an engineer would type them, e.g. "2 * sin(t) + a ^ 2". What repeats is written again each time;
/// a text that grows beyond a megabyte is cut with "...".
class VEQKJEquationPrinter {
public:
    /// Appends to the text.
    static void Print(VEQTYVString& text, const VEQKJExpression& expression);
    static void Print(VEQTYVString& text, const VEQKJEquation& equation);
};
