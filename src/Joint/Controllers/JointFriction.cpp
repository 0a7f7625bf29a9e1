/*
 * Turns the load that a joint carries into friction, in two forms that go side by side. The
 * builders read reaction and rate outputs of the joint as variables and combine them into a
 * formula, coefficient times load, which drives a friction parameter of the joint. The controller
 * made with it also keeps the law and the load's part of the formula. At the beginning of a step
 * it evaluates both and stores the load; the rows it adds later are made from that load and the
 * law, not from the formula's result.
 */
#include "Joint/Controllers/JointFriction.h"

#include <TYVDynamics/TYVDynExpression.h>
#include <TYVDynamics/TYVDynParamController.h>
#include <TYVDynamics/VEQKJFactory.h>

#include <cmath>

#include "Frame/PublishObject.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Simulation.h"

namespace {

/// Formula with the operators of mathematics.
struct Term {
    // Must not be null: even the factory for the next operation is taken from it. Operators
    // compute nothing; they only add nodes, and an operand that is used twice is shared.
    VEQKJExpression* formula;

    VEQKJFactory& Make() const { return formula->GetFactory(); }
    friend Term operator+(const Term& a, const Term& b) { return {a.Make().CreateSum(a.formula, b.formula)}; }
    friend Term operator-(const Term& a, const Term& b) { return {a.Make().CreateDifference(a.formula, b.formula)}; }
    friend Term operator*(const Term& a, const Term& b) { return {a.Make().CreateProduct(a.formula, b.formula)}; }
    friend Term operator*(double s, const Term& a) { return Term{a.Make().CreateRealConstant(s)} * a; }
    friend Term Abs(const Term& a) { return {a.Make().CreateAbs(a.formula)}; }
    friend Term Root(const Term& a) { return {a.Make().CreateSqrt(a.formula)}; }
    friend Term Sine(const Term& a) { return {a.Make().CreateSin(a.formula)}; }
    friend Term Length(const Term& a, const Term& b) { return Root(a * a + b * b); }
};

/// What the formulas of a joint's friction are made of.
class FrictionBuilder {
public:
    explicit FrictionBuilder(VEQDynJoint& joint)
        : joint_(joint), formulas_(joint.GetExpressionManager()->GetFormulas()) {}

    Term Read(TYVDynOutputParamEnum id, const char* name) const {
        return {GetReactionVariable(joint_, id, formulas_, name)};
    }
    Term Fx() const { return Read(O_Fx_FromB_InA, "Fx_"); }
    Term Fy() const { return Read(O_Fy_FromB_InA, "Fy_"); }
    Term Fz() const { return Read(O_Fz_FromB_InA, "Fz_"); }
    Term Tx() const { return Read(O_Tx_FromB_InA, "Tx_"); }
    Term Ty() const { return Read(O_Ty_FromB_InA, "Ty_"); }
    Term Tz() const { return Read(O_Tz_FromB_InA, "Tz_"); }

    /// Forces by which a torque is carried over a length; one that is 0 carries none.
    static Term Share(const Term& torque, double length) { return (length > 0.0 ? 1.0 / length : 0.0) * torque; }
    /// Load on the two rings of a bearing.
    Term Bearing(double length) const {
        // Half the transverse force goes to each ring, and a torque adds to one ring what it takes
        // from the other. With Fy = 10, Tz = 4, a length of 0.5 and no other load, y is 5 and
        // tiltZ is 8, so the rings bear 3 and 13. The sum of 16 exceeds the force, since both
        // press, whichever way.
        const Term y = 0.5 * Fy(), z = 0.5 * Fz(), tiltY = Share(Ty(), length), tiltZ = Share(Tz(), length);
        return Length(y - tiltZ, z + tiltY) + Length(y + tiltZ, z - tiltY);
    }

    /// Friction by a load. The lever is the speed of the degree of freedom where the rate is 1.
    void Rub(int dof, const HostFrictionLaw& law, const Term& rate, const Term& load, double lever = 1.0) const {
        // The formula takes the law as it is, because it is fed with the rate. The controller's
        // copy is held against the motion of the degree of freedom itself, so its speeds are
        // converted by the lever.
        FrictionLaw own;
        SetFrictionLaw(own, law[0], law[1], law[2], law[3]);
        ConvertUnits(own, {lever, 1.0}, DOF_TRANSLATE);
        Drive(dof, Term{FrictionCoefficientExpression(law, rate.formula)} * load, own, load,
              VEQDynFrictionController::eOwn);
    }
    void Drive(int dof, const Term& force, const FrictionLaw& law, const Term& load,
               VEQDynFrictionController::Motion motion) const {
        // The load has to be a part of the force's formula, since the controller keeps only a
        // reference to it.
        VEQMemAllocator& allocator = joint_.GetMemAllocator();
        DriveJointParameterByExpression(
            joint_, static_cast<TYVDynOutputParamEnum>(P_FrictionForce_Dof0 + dof), force.formula,
            MakeObject<VEQDynFrictionController>(allocator, allocator, law, *load.formula, motion));
    }

private:
    VEQDynJoint& joint_;
    VEQKJFactory& formulas_;
};

// Without an expression manager there is no factory for the formulas, and without a solver nothing
// to add the controllers to. Builders ask this before they make a FrictionBuilder, whose
// constructor already uses the manager.
bool CanHaveFriction(const VEQDynJoint& joint) {
    return joint.GetSolver() && joint.GetExpressionManager();
}

}  // namespace

void BuildCylindricalJointFriction(VEQDynJoint& joint, const HostFrictionLaw& rotation,
                                   const HostFrictionLaw& translation, double length, double radius) {
    if (!CanHaveFriction(joint)) return;
    const FrictionBuilder f(joint);
    const Term load = f.Bearing(length);
    // The turn gets a torque, hence the radius; the slide gets the load itself as a force.
    f.Rub(0, rotation, f.Read(O_dDof0, "dDof0_"), radius * load);
    f.Rub(1, translation, f.Read(O_dDof1, "dDof1_"), load);
}

void BuildHingeJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double length, double radius,
                             double axialArm) {
    if (!CanHaveFriction(joint)) return;
    const FrictionBuilder f(joint);
    f.Rub(0, law, f.Read(O_dDof0, "dDof_"), radius * f.Bearing(length) + axialArm * Abs(f.Fx()));
}

void BuildPointToPointJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double radius) {
    if (!CanHaveFriction(joint)) return;
    const FrictionBuilder f(joint);
    const Term rates[] = {f.Read(O_dDof0, "dDof_"), f.Read(O_dDof1, "dDof_"), f.Read(O_dDof2, "dDof_")};
    // The hinges about x and z are square to that about y, but not to each other.
    const Term rate = Root(rates[0] * rates[0] + rates[1] * rates[1] + rates[2] * rates[2] -
                           2.0 * Sine(f.Read(O_Dof1, "Dof_")) * rates[0] * rates[2]);
    const Term load = radius * Root(f.Fx() * f.Fx() + f.Fy() * f.Fy() + f.Fz() * f.Fz());
    // Friction goes by the speed of the whole turn, so the coefficient is formed once and then
    // divided among the three degrees of freedom.
    const Term friction = Term{FrictionCoefficientExpression(law, rate.formula)} * load;
    FrictionLaw own;
    SetFrictionLaw(own, law[0], law[1], law[2], law[3]);
    VEQKJFactory& make = rate.Make();
    for (int i = 0; i < 3; ++i) {
        // Each gets the part that its rate has in the whole. At rest the quotient would divide by
        // zero, so the share is zero there.
        const Term share = {make.CreateIfThenElse(make.CreateLess(make.GetZero(), rate.formula),
                                                  make.CreateQuotient(rates[i].formula, rate.formula), make.GetZero())};
        // Only the first controller adds a row, which stands for the whole ball. The other two
        // give their parameters a value but add none, or the friction would count three times.
        f.Drive(i, friction * share, own, load,
                i == 0 ? VEQDynFrictionController::eEveryTurn : VEQDynFrictionController::eOfAnother);
    }
}

/// Friction along the thread takes part of its power from the turn and part from the slide.
void BuildScrewJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double length, double radius,
                             double lead) {
    if (!CanHaveFriction(joint)) return;
    const FrictionBuilder f(joint);
    // The bearing's load is joined by that of the thread: the axial force and, square to it, the
    // axial torque as a force at the radius.
    const Term rate = f.Read(O_dDof0, "w_"), load = f.Bearing(length) + Length(f.Fx(), f.Share(f.Tx(), radius));
    const double thread = std::hypot(radius, lead);
    // With neither radius nor lead the divisions below would have no meaning.
    if (!(thread > 0.0)) return;
    // Per unit of load, a radius of 3 and a lead of 4 give a thread of 5, a torque of 9/5 and a
    // sliding force of 4/5. At a rate of 1 the slide goes at 4, so the power is 1.8 + 3.2 = 5,
    // just that of a force of 1 along the thread.
    f.Rub(0, law, rate, radius * radius / thread * load);
    f.Rub(1, law, rate, std::abs(lead) / thread * load, std::abs(lead));
}

void BuildSliderJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double length, double width) {
    if (!CanHaveFriction(joint)) return;
    const FrictionBuilder f(joint);
    // Equals twice the larger of the two magnitudes: a load of 2 with a tilt of 3 gives 1 + 5 = 6.
    // A tilt therefore adds nothing until it outweighs the load.
    const auto share = [](const Term& load, const Term& tilt) { return Abs(load - tilt) + Abs(load + tilt); };
    // A quarter, because Fz enters two of the shares below and each doubles it: without torques
    // they add up to Fz once.
    const Term quarter = 0.25 * f.Fz();
    f.Rub(0, law, f.Read(O_dDof0, "dDof_"),
          share(quarter, f.Share(f.Ty(), length)) + share(quarter, f.Share(f.Tx(), width)) +
              share(0.5 * f.Fy(), f.Share(f.Tz(), length)));
}

VEQKJExpression* FrictionCoefficientExpression(const HostFrictionLaw& hostLaw, VEQKJExpression* rate) {
    FrictionLaw law;
    SetFrictionLaw(law, hostLaw[0], hostLaw[1], hostLaw[2], hostLaw[3]);
    VEQKJFactory& make = rate->GetFactory();
    const auto number = [&](double value) { return make.CreateRealConstant(value); };
    VEQKJExpression* speed = make.CreateAbs(rate);
    VEQKJExpression* sign =
        make.CreateIfThenElse(make.CreateLessEqual(rate, make.GetZero()), make.GetOne(), make.GetMinusOne());
    // The speeds may be equal, and the low one 0: then the coefficient jumps.
    VEQKJExpression* coefficient = make.CreateProduct(sign, number(law.dynamicCoefficient));
    if (law.highSpeed > law.lowSpeed) {
        // Straight line between the two speeds. With 0.3 at a low speed of 0.1 and 0.2 at a high
        // speed of 0.5 the slope is -0.25, so a rate of 0.3 gives 0.25, and -0.25 with the sign.
        const double slope = (law.dynamicCoefficient - law.staticCoefficient) / (law.highSpeed - law.lowSpeed);
        VEQKJExpression* between =
            make.CreateSum(number(law.staticCoefficient),
                           make.CreateProduct(number(slope), make.CreateDifference(speed, number(law.lowSpeed))));
        coefficient = make.CreateIfThenElse(make.CreateLess(speed, number(law.highSpeed)),
                                            make.CreateProduct(sign, between), coefficient);
    }
    // In the low range the rate itself brings the sign, and the line meets the static coefficient
    // at the low speed: 0.3 at 0.1 makes a growth of 3. A low speed of 0 leaves only rest in this
    // range, where the coefficient is 0.
    const double growth = law.lowSpeed > 0.0 ? law.staticCoefficient / law.lowSpeed : 0.0;
    return make.CreateIfThenElse(make.CreateLessEqual(speed, number(law.lowSpeed)),
                                 make.CreateProduct(number(-growth), rate), coefficient);
}

VEQKJVariable* GetReactionVariable(VEQDynJoint& joint, TYVDynOutputParamEnum id, VEQKJFactory& formulas,
                                   const char* name) {
    const VEQDynInputForExpression* known = joint.FindInputForExpression(id);
    // Formulas of one joint thus share a variable for the same output. The name given here then
    // goes unused.
    if (known && known->GetVariable()) return known->GetVariable();
    VEQKJVariable* variable = formulas.CreateVariable();
    variable->SetName(name + joint.GetUniqueStringId());
    joint.MapOuputParamValue(id, variable);
    return variable;
}

void DriveJointParameterByExpression(VEQDynJoint& joint, TYVDynOutputParamEnum id, VEQKJExpression* formula,
                                     VEQDynParamController* controller) {
    TYVDynFactory& factory = joint.GetExpressionManager()->GetFactory();
    TYVDynParamController* object = factory.Publish<TYVDynParamController>(controller);
    TYVDynExpression* expression = factory.CreateExpression(formula);
    Simulation* solver = joint.GetSolver();
    // A parameter that is not bound yet is mapped without a variable first, so that the lookup
    // below can find it.
    if (!joint.FindParameterForExpression(id)) joint.MapOuputParamValue(id, nullptr);
    VEQDynParameterForExpression* parameter = joint.FindParameterForExpression(id);
    if (object && expression && parameter && solver) {
        auto* former = dynamic_cast<VEQDynFrictionController*>(parameter->GetController());
        // The former friction has to go before the new one is added, or both would act on the same
        // parameter. A controller of another kind is left in place.
        if (former) solver->RemoveController(*former);
        controller->SetInternal(true);
        controller->SetParameter(parameter);
        controller->SetExpression(expression->GetTYVDynExpressionImpl());
        solver->AddController(*controller);
    }
    // Reached whether or not the controller was added, so the references taken above are given
    // back either way.
    factory.Release(expression);
    factory.Release(object);
}

void VEQDynFrictionController::BeginStep() {
    // Cleared first, so that a missing parameter or formula, or a load that is not finite, leaves
    // this step without friction instead of with the load of the last one.
    loadValue_ = 0.0;
    if (!HasParameter() || !GetExpression()) return;
    Evaluate();
    const double load = load_.Eval();  // the variables have their values by now
    if (std::isfinite(load)) loadValue_ = load;
}

void VEQDynFrictionController::AddRows(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& axis) const {
    const TYVDynFactory& factory = GetExpressionManager()->GetFactory();
    const UnitChange toImplementation{factory.GetScaleDistance(), factory.GetScaleMass()};
    // Converted in a copy, as the member stays in the host's units for the next call.
    FrictionLaw law = law_;
    ConvertUnits(law, toImplementation, kind);
    double load = loadValue_;
    // The load of a turn already contains its arm and so is converted as a torque.
    kind == DOF_ROTATE ? toImplementation.Torque(load) : toImplementation.Force(load);
    if (motion_ == eOfAnother) return;
    if (motion_ == eOwn) return rows.Rub(kind, axis, law, load);
    rows.RubBall(law, load);
}
