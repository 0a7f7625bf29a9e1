#pragma once

#include "Equations/TreeEquations.h"
#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynInputForExpression.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

class VEQDynTorsionSpring;

/// Formulas of the host inside the equations of a mechanism. What a formula reads of where the mechanism is and how it
/// moves changes throughout a step, like the time: coordinates of joints, places, turns and velocities of bodies, and
/// what springs measure. Everything else stays as it was at the beginning of the step.
class InnerFormulas {
public:
    InnerFormulas(VEQDynFunctionFactory& factory, const TreeEquations& equations)
        : factory_(factory), equations_(equations) {}

    /// The formula that drives a parameter of an object in this way; null: none. Forces of the host always follow
    /// theirs, all else where the host has chosen it.
    static VEQDynExpression* Find(const VEQDynImplClass& owner, TYVDynOutputParamEnum id);

    /// A parameter that follows a formula, as a function in implementation units, whose powers of length and mass are
    /// given. Where the formula is no finite number, the parameter is what it was when the step began.
    RealPtr Write(const VEQDynImplClass& owner, TYVDynOutputParamEnum id, int distancePower, int massPower);
    /// Takes over what the formulas read besides.
    void Refresh() const;
    /// How much of the step has passed.
    void SetElapsedTime(double time) const;

    using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;
    /// What a torsion spring measures, and the axis about which it turns its body A to make that smaller.
    struct Turn {
        RealPtr angle;
        Vector normal;
    };
    Turn MeasureTurn(const VEQDynTorsionSpring& spring) const;

private:
    /// Point of a body, in world axes.
    struct Point {
        Vector position, velocity;
    };

    RealPtr Read(VEQDynInputForExpression& input);
    RealPtr ReadAtBeginning(VEQDynInputForExpression& input);
    // In implementation units; null: nothing that changes with the mechanism.
    RealPtr ReadJoint(const VEQDynInputForExpression& input) const;
    RealPtr ReadBody(const VEQDynInputForExpression& input) const;
    RealPtr ReadSpring(const VEQDynInputForExpression& input) const;
    RealPtr ReadDof(const VEQDynJoint& whole, int dof, bool isPosition) const;
    /// Null for a body outside the mechanism.
    const TreeEquations::Link* FindLink(const VEQDynPhysical& body) const;
    // Given in the body's frame
    Point FindPoint(const VEQDynPhysical& body, const VEQTYV3Point& point) const;
    Vector FindDirection(const VEQDynPhysical& body, const VEQTYV3Vector& direction) const;

    VEQDynFunctionFactory& factory_;
    const TreeEquations& equations_;
    using Inputs = std::vector<std::pair<VariablePtr, VEQDynRef<VEQDynInputForExpression>>>;
    Inputs times_, others_;
};
