#pragma once

#include "Equations/TreeEquations.h"
#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Joint/VEQDynJoint.h"
#include "Model/VEQDynPhysical.h"

/// Formulas of the host inside the equations of a mechanism. They are computed for every state that the equations are
/// asked for: the bodies go there for a moment, and the objects of the model tell where they are and how they move. The
/// time goes on, too. Everything else stays as it was at the beginning of the step, such as accelerations, what joints
/// and contacts carry, and what the host sets.
class InnerFormulas {
public:
    InnerFormulas(VEQDynFunctionFactory& factory, const TreeEquations& equations)
        : factory_(factory), equations_(equations) {}

    /// The formula that drives a parameter of an object in this way; null: none. Forces of the host always follow
    /// theirs, all else where the host has chosen it.
    static VEQDynExpression* Find(const VEQDynImplClass& owner, TYVDynOutputParamEnum id);
    /// The bodies that such a formula makes one mechanism: those that it pushes, and those on whose motion it depends.
    /// Empty when it gives a constant in each step.
    static std::vector<VEQDynPhysical*> FindTiedBodies(const VEQDynParameterForExpression& driven);

    /// A parameter that follows a formula, as a function in implementation units, whose powers of length and mass are
    /// given. Where the formula is no finite number, the parameter is what it was when the step began.
    RealPtr Write(const VEQDynImplClass& owner, TYVDynOutputParamEnum id, int distancePower, int massPower);
    /// Takes over what the formulas read at the beginning of a step, or of a part of one of which some time has passed.
    void Refresh(double timePassed);
    /// How much has passed since then.
    void SetElapsedTime(double time) const;
    /// Takes over what they read of the model where the equations have it now.
    void FollowMotion();
    /// Whether there are none.
    bool IsEmpty() const { return formulas_.empty(); }
    /// Whether they change with time or motion.
    bool FollowAnything() const { return !times_.empty() || !ofMotion_.empty(); }
    /// Whether what the formulas read of each other is still what it was.
    bool IsUpToDate() const;

private:
    void KeepJoints();
    RealPtr WriteFormula(VEQDynInputForExpression& driven);
    RealPtr Read(VEQDynInputForExpression& input);
    using Inputs = std::vector<std::pair<VariablePtr, VEQDynRef<VEQDynInputForExpression>>>;
    RealPtr ReadFrom(VEQDynInputForExpression& input, Inputs& inputs);

    VEQDynFunctionFactory& factory_;
    const TreeEquations& equations_;
    Inputs times_, ofMotion_, others_;
    struct Formula {
        VEQDynRef<VEQDynInputForExpression> driven;
        VEQDynRef<VEQDynExpression> formula;
        bool isBeingWritten = true;  // it may read itself, by way of others
    };
    std::vector<Formula> formulas_;
    // Work space: what bodies and joints are told while they measure
    struct KeptDof {
        VEQDynJoint* joint;
        int number;
        VEQDynDofValues values;
    };
    std::vector<std::pair<VEQDynPhysical*, VEQDynPhysical::Motion>> kept_;
    std::vector<KeptDof> keptDofs_;
    double timePassed_ = 0.0;  // of the step, when it was refreshed last
};
