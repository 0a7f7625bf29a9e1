/*
 * Checks holders of a parameter, whose value can be a plain number or come from an expression of
 * the host. A holder is given its value and units, then builds a function for the equations, and
 * later changes must reach that function without building it again. The fixture for driven
 * parameters connects a host formula in time with a stiffness, so that values, derivatives and
 * integrals can be compared with the formula worked out by hand.
 */
#include "FunctionGraph/VEQDynParameterHolder.h"

#include <TYVDynamics/VEQKJFactory.h>

#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Model/VEQDynWorld.h"
#include "tests/Support/FunctionGraphFixture.h"
#include "tests/Support/TestPart.h"

namespace {

using Holder = VEQDynExpressionParameterHolder<double>;

struct VEQDynParameterHolderTest : FunctionGraph {};

TEST_F(VEQDynParameterHolderTest, ItsFunctionFollowsTheValue) {
    const VEQTYV3x3Matrix half = VEQTYV3x3Matrix() * 0.5;
    // The holder is taken by value, so a call works on a copy of its own. The value is set once
    // before the function exists and twice afterwards.
    const auto expectFollows = [this](auto holder, const auto& value, const auto& other) {
        holder.SetValue(value);
        EXPECT_TRUE(holder.GetValue() == value);
        holder.BuildFunction(factory, "parameter");
        EXPECT_EQ(holder.GetFunction()->GetName(), "parameter");
        const auto state = factory.GetState();
        // Setting an equal value must leave the state of the factory alone, while a different one
        // raises it by exactly one.
        holder.SetValue(value);
        EXPECT_EQ(factory.GetState(), state) << "nothing has changed";
        holder.SetValue(other);
        EXPECT_EQ(factory.GetState(), state + 1);
        EXPECT_TRUE(holder.GetFunction()->GetCurrentResult() == other);
        holder.ResetFunction();
        // The value that was set through the function outlives it.
        EXPECT_TRUE(holder.GetValue() == other);
    };
    expectFollows(VEQDynParameterHolder<double>(), 2.5, 3.0);
    expectFollows(VEQDynParameterHolder<bool>(true), true, false);
    // The two vectors differ in the last component alone, so a comparison that stops early would
    // miss the change.
    expectFollows(VEQDynParameterHolder<VEQTYV3Vector>(), VEQTYV3Vector(1, 2, 3), VEQTYV3Vector(1, 2, 4));
    expectFollows(VEQDynParameterHolder<VEQTYV3x3Matrix>(), VEQTYV3x3Matrix(), half);
}

TEST_F(VEQDynParameterHolderTest, GravityIsAVariableOfTheEquations) {
    const auto world =
        VEQDynRef<VEQDynWorld>::Adopt(new (static_cast<VEQMemAllocator&>(allocator)) VEQDynWorld(allocator, 1.0));
    world->SetGravity({0, 0, -9.81});
    // Turns the gravity into three variables. The weight is built from them once and has to follow
    // the later SetGravity: twice (1, 2, 3) is (2, 4, 6).
    world->CreateGravityFunctions(factory);
    const Vector weight = 2.0 * world->GetGravityFunction();
    EXPECT_EQ(factory.GetFunctionByName("^G[xyz]$").Size(), 3);
    world->SetGravity({1, 2, 3});
    EXPECT_TRUE(weight->GetCurrentResult() == VEQTYV3Vector(2, 4, 6));
    EXPECT_TRUE(world->GetGravity() == VEQTYV3Vector(1, 2, 3));
    world->ReleaseGravityFunctions();
    EXPECT_TRUE(world->GetGravity() == VEQTYV3Vector(1, 2, 3));
}

/// A stiffness that the host's formula 3 t² + 2 drives. Its unit has the mass once, and here the length as well.
struct ADrivenParameter : FunctionGraph {
    ADrivenParameter() {
        // The same two scales go to the host here and to the variables of the factory below,
        // because the value and the function are both expected in scaled units.
        host->SetScaleDistance(1000);
        host->SetScaleMass(10);
        part->MapOuputParamValue(P_Stiffness, formulas.CreateVariable());
        parameter = part->GetPart()->FindParameterForExpression(P_Stiffness);
        // A driven value is multiplied by mass scale / distance scale = 10 / 1000 = 0.01. The
        // powers are set before the function is built.
        holder.SetDistanceUnitPower(-1);
        holder.SetMassUnitPower(1);
        factory.GetDistanceScalingVariable()->SetResult(1000);
        factory.GetMassScalingVariable()->SetResult(10);
        // Ties the variable of the formula to the time of the equations, without which the
        // function could not be differentiated by time.
        factory.MapVariable(*t, time);
        holder.SetValue(7);
        holder.BuildFunction(factory, "stiffness");
    }
    // Runs before the members are destroyed, so the host still exists when the part goes back to
    // it.
    ~ADrivenParameter() override { host->Release(part); }

    // Members are initialised in the order of declaration: the formula needs t and formulas, the
    // part needs the host, and the expression needs the formula.
    VEQKJFactory formulas;
    TestFactory host;
    PublicPart* part = PublicPart::Create(host);
    VEQDynParameterForExpression* parameter = nullptr;
    VEQKJVariable* t = formulas.CreateVariable();
    VEQKJExpression* formula =
        formulas.CreateSum(formulas.CreateProduct(formulas.CreateRealConstant(3), formulas.CreateProduct(t, t)),
                           formulas.CreateRealConstant(2));
    const VEQDynRef<VEQDynExpression> expression = VEQDynRef<VEQDynExpression>::Adopt(
        new (static_cast<VEQMemAllocator&>(allocator)) VEQDynExpression(allocator, *formula, {}));
    const RealVariable time = factory.GetTimeVariable();
    Holder holder;
};

TEST_F(ADrivenParameter, IsWhatTheFormulaSaysInImplementationUnits) {
    EXPECT_EQ(holder.GetValue(), 7);
    holder.SetExpressionParameter(parameter, expression.Get());
    // GetValue reads the number stored in the parameter, 5 * 0.01 = 0.05. The function evaluates
    // the formula instead, which at time 1 is 3 + 2 = 5 and gives the same.
    parameter->SetValue(5);
    EXPECT_DOUBLE_EQ(holder.GetValue(), 0.05);
    EXPECT_EQ(holder.GetFunction()->GetName(), "stiffness");
    time->SetResult(1);
    EXPECT_DOUBLE_EQ(holder.GetFunction()->GetCurrentResult(), 0.05);
    ExpectDerivative(Real(holder.GetFunction()), time);

    // Without an expression the holder returns to its own 7, which is not scaled.
    holder.SetExpressionParameter(parameter, nullptr);
    EXPECT_EQ(holder.GetValue(), 7);
    EXPECT_EQ(holder.GetFunction()->GetCurrentResult(), 7);
}

TEST_F(ADrivenParameter, HasDerivativesAndIntegralsOverTime) {
    const auto expectAtTwo = [this](const Real& f, double value) {
        time->SetResult(2);
        // Relative to the value, so an expected 0 has to be met exactly.
        EXPECT_NEAR(f->GetCurrentResult(), value, 1e-12 * value);
    };
    expectAtTwo(holder.BuildFirstDerivative(), 0);
    expectAtTwo(holder.BuildSecondDerivative(), 0);
    // The constant 7 has the integrals 7 t and 7 t² / 2, which happen to be both 14 at t = 2.
    expectAtTwo(holder.BuildFirstIntegral(), 14);
    expectAtTwo(holder.BuildSecondIntegral(), 14);
    holder.SetExpressionParameter(parameter, expression.Get());
    expectAtTwo(holder.BuildFirstDerivative(), 0.12);           // 6 t
    expectAtTwo(holder.BuildSecondDerivative(), 0.06);          // 6
    expectAtTwo(holder.BuildFirstIntegral(), 0.01 * (8 + 4));   // t³ + 2 t
    expectAtTwo(holder.BuildSecondIntegral(), 0.01 * (4 + 4));  // t⁴ / 4 + t²
}

TEST_F(ADrivenParameter, CanBeASwitch) {
    VEQDynExpressionParameterHolder<bool> enabled(true);
    enabled.BuildFunction(factory, "enabled");
    enabled.SetExpressionParameter(parameter, expression.Get());
    parameter->SetValue(0);
    EXPECT_FALSE(enabled.GetValue());
    time->SetResult(0);
    // The formula gives 2 at time 0, and the function takes that for false although it is not
    // zero.
    EXPECT_FALSE(enabled.GetFunction()->GetCurrentResult()) << "the formula is 2";
    enabled.SetExpressionParameter(parameter, nullptr);
    EXPECT_TRUE(enabled.GetValue());
}

}  // namespace
