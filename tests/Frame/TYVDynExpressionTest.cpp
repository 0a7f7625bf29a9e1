/*
 * Exercises formulas whose variables are bound to quantities of a part, and the manager that keeps
 * these bindings. The fixture binds one variable, time, to the spring length of a part.
 * Expressions built from it must find that binding again, and the manager is asked to look up,
 * refresh and write back the bound values.
 */
#include <TYVDynamics/TYVDynExpression.h>

#include <TYVDynamics/VEQKJFactory.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"
#include "tests/Support/TestPart.h"

namespace {

using testing::ElementsAre;

// The order of the members matters: time comes from formulas and part from factory, so each source
// is declared before what it creates. Destruction runs backwards, so the variables outlive the
// factory and its bindings.
class Expressions : public testing::Test {
protected:
    Expressions() {
        time->SetName("time");
        part->MapOuputParamValue(O_SpringLength, time);
    }
    // The part is released here because the body of a destructor runs before the members are
    // destroyed, while the factory still exists.
    ~Expressions() override { factory->Release(part); }

    VEQKJFactory formulas;
    VEQKJVariable* time = formulas.CreateVariable();
    TestFactory factory;
    PublicPart* part = PublicPart::Create(factory);
    VEQDynInputForExpression* input() const { return part->GetPart()->FindInputForExpression(O_SpringLength); }
};

TEST_F(Expressions, KnowTheBindingsOfTheirVariables) {
    VEQKJVariable* stiffness = formulas.CreateVariable();
    part->MapOuputParamValue(P_Stiffness, stiffness);
    TYVDynExpression* force = factory->CreateExpression(formulas.CreateProduct(stiffness, time));
    const VEQDynExpression& implementation = *force->GetTYVDynExpressionImpl();
    ASSERT_EQ(implementation.GetInputs().size(), 2u);
    // The inputs stand in the order of the variables in the product. Stiffness was bound as a
    // parameter and time as an output, and both kinds resolve to the entry that the part holds.
    EXPECT_EQ(implementation.GetInputs()[0].Get(), part->GetPart()->FindParameterForExpression(P_Stiffness));
    EXPECT_EQ(implementation.GetInputs()[1].Get(), input());
    stiffness->SetValue(3.0);
    time->SetValue(2.0);
    EXPECT_EQ(force->GetKJExpression()->Eval(), 6.0);
    factory->Release(force);
}

TEST_F(Expressions, AreRefusedWithVariablesThatNobodyKnows) {
    MessageLog log;
    factory->SetTYVDynMessageReceiver(&log);
    VEQKJVariable* unknown = formulas.CreateVariable();
    unknown->SetName("u");
    // The known variable time does not rescue the sum: one unbound variable is enough for null and
    // a fatal message that names it.
    EXPECT_EQ(factory->CreateExpression(formulas.CreateSum(time, unknown)), nullptr);
    EXPECT_EQ(factory->CreateExpression(nullptr), nullptr);
    ASSERT_EQ(log.entries.size(), 2u);
    EXPECT_EQ(log.entries[0].text, "VEQDynExpressionManager::CreateExpression\\ the var u is not know by tyvdyn");
    EXPECT_EQ(log.entries[0].level, TYVDynMessageLevel_FATAL);
    EXPECT_EQ(log.entries[1].id, TYVDynMessageID_DEV_NULL_POINTER);
}

TEST_F(Expressions, LeaveNothingBehindWithoutMemory) {
    // The formula is a constant, so the factory passed in needs no bindings to accept it.
    ExpectNoLeakWithoutMemory([&](TYVDynFactory& f) { return f.CreateExpression(formulas.GetOne()); });
}

TEST_F(Expressions, DifferentiateAndIntegrateOverTime) {
    // f = 6 t, so ∫f = 3 t² + c1 and ∫∫f = t³ + c1 t + c2.
    TYVDynExpression* public_ = factory->CreateExpression(formulas.CreateProduct(formulas.CreateRealConstant(6), time));
    VEQDynExpression& f = *public_->GetTYVDynExpressionImpl();
    time->SetValue(2.0);
    EXPECT_EQ(f.GetFirstDerivative(time)->Eval(), 6.0);
    EXPECT_EQ(f.GetSecondDerivative(time)->Eval(), 0.0);
    // At t = 1 the first integral is 5, so 3 + c1 = 5 and c1 = 2. The second is 7 there, so 1 + 2
    // + c2 = 7 and c2 = 4. At t = 2 this gives 12 + 2 = 14 and 8 + 4 + 4 = 16.
    f.SetSecondIntegralInitialValue(time, /*at*/ 1.0, /*first*/ 5.0, /*second*/ 7.0);
    // The initial values belong to t = 1, but the variable must keep its own value, since the
    // integrals below are evaluated at t = 2.
    EXPECT_EQ(time->GetValue(), 2.0);
    EXPECT_DOUBLE_EQ(f.GetFirstIntegral(time)->Eval(), 14.0);   // 3 t² + 2
    EXPECT_DOUBLE_EQ(f.GetSecondIntegral(time)->Eval(), 16.0);  // t³ + 2 t + 4
    factory->Release(public_);
}

TEST_F(Expressions, TheManagerFindsTheLatestBindingOfAVariableAndTheFirstOfAName) {
    PublicPart* other = PublicPart::Create(factory);
    other->MapOuputParamValue(O_SpringLength, time);
    VEQDynExpressionManager& manager = *factory->GetExpressionManager();
    // If registering again moved the entry to the end, the part's own input would become the
    // latest binding and the next check would fail.
    manager.RegisterObject(input());  // is there already, and stays first
    EXPECT_EQ(manager.FindInputByVariable(time)->GetOwner(), other->GetPart());
    EXPECT_EQ(manager.FindInputByVariableName("time")->GetOwner(), part->GetPart());
    factory->Release(other);
    // With its owner gone, the later binding must no longer be found, and the lookup falls back to
    // the earlier one.
    EXPECT_EQ(manager.FindInputByVariable(time), input());
}

TEST_F(Expressions, OutputsAreRefreshedInTwoGroups) {
    // Records which entries the manager asks it to refresh, and in which order, instead of
    // computing values.
    struct Solved : Part {
        using Part::Part;
        void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* v) override { MapInputForExpression(id, v); }
        void UpdateOutputParamValue(VEQDynRRTree*, VEQDynInputForExpression* entry) override {
            updated.push_back(entry->GetOutputParam());
        }
        std::vector<TYVDynOutputParamEnum> updated;
    };
    auto solved = VEQDynRef<Solved>::Adopt(new (factory.allocator) Solved(factory.allocator));
    solved->SetExpressionManager(factory->GetExpressionManager());
    for (const auto id :
         {O_Gx, O_dGWz, O_ddGx, O_GTz, O_ddDof2, O_dDof3, O_ForceUsed, O_BeamForce_X, O_BeamVelocity_RZ})
        solved->MapOuputParamValue(id, nullptr);
    factory->GetExpressionManager()->UpdateInputs(nullptr, VEQDynExpressionManager::BeforeForces);
    // The nine mapped quantities are split without overlap, four here and five after the forces,
    // and each group keeps the order of mapping.
    EXPECT_THAT(solved->updated, ElementsAre(O_Gx, O_dGWz, O_dDof3, O_BeamVelocity_RZ));
    solved->updated.clear();
    factory->GetExpressionManager()->UpdateInputs(nullptr, VEQDynExpressionManager::AfterForces);
    EXPECT_THAT(solved->updated, ElementsAre(O_ddGx, O_GTz, O_ddDof2, O_ForceUsed, O_BeamForce_X));
}

TEST_F(Expressions, StoredValuesAreWrittenBackBeforeFormulasAreRead) {
    // The entry stores 4 while the variable is then set to 1 directly. Pushing makes the stored
    // value win.
    input()->SetValue(4.0);
    time->SetValue(1.0);
    factory->GetExpressionManager()->PushInputValues();
    EXPECT_EQ(time->GetValue(), 4.0);
}

}  // namespace
