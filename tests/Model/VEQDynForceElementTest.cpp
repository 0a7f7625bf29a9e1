/*
 * Lets a formula drive one stiffness of a bushing and checks the value in the units of the host
 * and in those used inside. The parameter is first mapped to a variable, then given to an
 * expression and set, and at last given back. While it is driven its own value of 5 is hidden but
 * kept.
 */
#include "Model/Forces/VEQDynForceElement.h"

#include <TYVDynamics/TYVDynRigidBody.h>
#include <TYVDynamics/TYVDynSpring.h>
#include <TYVDynamics/VEQKJFactory.h>

#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Joint/Springs/VEQDynBushing.h"
#include "tests/Support/TestFactory.h"

namespace {

/// Whoever drives a parameter hands the formula to the element, which reads it in the host's units.
TEST(ForceElement, FollowsTheFormulaThatDrivesAParameter) {
    VEQKJFactory formulas;
    VEQKJVariable* driven = formulas.CreateVariable();
    TestFactory factory;
    factory->SetScaleDistance(10.0);
    factory->SetScaleMass(2.0);
    TYVDynRigidBody *a = factory->CreateRigidBody(nullptr), *b = factory->CreateRigidBody(nullptr);
    TYVDynBushing* bushing = factory->CreateBushing(a, b);
    bushing->MapOuputParamValue(P_Stiffness_RY, driven);
    const double stiffness[6] = {1, 2, 3, 4, 5, 6};
    // Set after the mapping: the entry at index 4 is the stiffness about y, and its 5 has to
    // return once the formula lets go.
    bushing->SetStiffnessValues(stiffness);

    VEQDynBushing& element = bushing->GetTYVDynBushingImpl();
    VEQDynParameterForExpression* parameter = element.FindParameterForExpression(P_Stiffness_RY);
    ASSERT_TRUE(parameter);
    const VEQDynRef<VEQDynExpression> formula =
        factory->GetExpressionManager()->CreateExpression(formulas.CreateRealConstant(21.0));
    ASSERT_TRUE(formula);
    parameter->UpdateOwner(formula.Get());
    parameter->SetValue(21.0);
    double read[6];
    bushing->GetStiffnessValues(read);
    EXPECT_DOUBLE_EQ(read[4], 21.0);
    // A stiffness against rotation scales with mass times distance squared, 2 * 10² = 200, so the
    // holder has 4200 where the host reads 21.
    EXPECT_DOUBLE_EQ(element.FindParameter(P_Stiffness_RY)->holder.GetValue(), 21.0 * 200.0);
    EXPECT_DOUBLE_EQ(read[5], 6.0);

    // Without an owner the parameter falls back to the value set by the host.
    parameter->UpdateOwner(nullptr);
    bushing->GetStiffnessValues(read);
    EXPECT_DOUBLE_EQ(read[4], 5.0);
    // The list names its type because the pointers differ in theirs. The bushing goes before the
    // bodies it connects.
    for (TYVDynObject* object : std::initializer_list<TYVDynObject*>{bushing, a, b})
        factory->Release(object);
}

}  // namespace
