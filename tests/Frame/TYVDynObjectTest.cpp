/*
 * Checks the pair of a public object, which the host holds, and the implementation behind it. The
 * public object owns a reference on its implementation, and the implementation knows its public
 * object for as long as that lives. Through the public side the host binds variables to quantities
 * of the part, gets handles for them and finds them by name. The tests also follow these handles
 * past the death of the part and through failed allocations.
 */
#include <TYVDynamics/TYVDynObject.h>

#include <TYVDynamics/TYVDynInputForExpression.h>
#include <TYVDynamics/VEQKJFactory.h>
#include <gtest/gtest.h>

#include <cstdint>

#include "Frame/VEQDynInputForExpression.h"
#include "Frame/VEQDynPublicRef.h"
#include "tests/Support/TestPart.h"

namespace {

// Owns the variables for a test. It is declared before the TestFactory so that the variables
// outlive the parts bound to them.
struct Variables {
    VEQKJVariable* Named(const char* name) {
        VEQKJVariable* variable = formulas.CreateVariable();
        variable->SetName(name);
        return variable;
    }
    VEQKJFactory formulas;
};

TEST(TYVDynObject, HoldsTheOnlyReferenceOnItsImplementation) {
    TestFactory factory;
    PublicPart* part = PublicPart::Create(factory);
    EXPECT_EQ(part->GetTag(), -1);
    EXPECT_EQ(part->GetPart()->GetNbRef(), 1);
    EXPECT_EQ(part->GetPart()->GetPublicObject(), part);

    // This second reference lets the implementation be examined after its public object has gone.
    // The count then drops from 2 to 1 and the link back is cleared.
    const VEQDynRef<Part> implementation(part->GetPart());
    factory->Release(part);
    EXPECT_EQ(implementation->GetNbRef(), 1);
    EXPECT_EQ(implementation->GetPublicObject(), nullptr);
}

TEST(TYVDynObject, APublicReferenceKeepsBothAlive) {
    TestFactory factory;
    PublicPart* part = PublicPart::Create(factory);
    // Unlike a plain reference on the implementation, this one also holds the public object, so
    // the link back still works after the host has released the part.
    VEQDynPublicRef<Part> reference(part->GetPart());
    factory->Release(part);
    EXPECT_EQ(reference->GetPublicObject(), part);
    reference.Reset();
    // The factory must still answer a lookup after the last reference has taken both objects away.
    EXPECT_EQ(factory->FindVarForExpression("nothing"), nullptr);
}

TEST(TYVDynObject, ASecondPublicObjectStaysKnownToTheImplementation) {
    TestFactory factory;
    PublicPart* first = PublicPart::Create(factory);
    Part* implementation = first->GetPart();
    // Two public objects will share the implementation, and each gives back one reference when it
    // dies, so a second one is added beforehand.
    implementation->AddRef();
    auto* second = VEQMemAllocator::NewObject<PublicPart>(factory.allocator, *implementation, factory);
    factory->Release(first);
    // The death of the first object must not clear the link, because it already points to the
    // second.
    EXPECT_EQ(implementation->GetPublicObject(), second);
    factory->Release(second);
}

TEST(TYVDynObject, HasAUniqueIdentifierUntilTheHostGivesOne) {
    TestFactory factory;
    PublicPart* a = PublicPart::Create(factory);
    PublicPart* b = PublicPart::Create(factory);
    EXPECT_FALSE(a->GetUniqueStringId() == b->GetUniqueStringId());
    // A position of 0 means that the generated identifier begins with this text.
    EXPECT_EQ(a->GetUniqueStringId().find("VEQDynImplClass"), 0);
    a->SetUniqueStringId("crank");
    EXPECT_STREQ(a->GetUniqueStringId().str(), "crank");
    factory->Release(a);
    factory->Release(b);
}

TEST(TYVDynObject, OffersItsQuantitiesToVariables) {
    Variables variables;
    TestFactory factory;
    PublicPart* part = PublicPart::Create(factory);
    EXPECT_EQ(part->GetOutputVarForExpression(O_SpringLength), nullptr);

    VEQKJVariable* length = variables.Named("length");
    part->MapOuputParamValue(O_SpringLength, variables.Named("unused"));
    // Mapping the same quantity again swaps the variable in the existing entry, so there is still
    // one input and its variable is now length.
    part->MapOuputParamValue(O_SpringLength, length);
    TYVDynInputForExpression* output = part->GetOutputVarForExpression(O_SpringLength);
    EXPECT_EQ(part->GetPart()->GetNbInputsForExpression(), 1);
    EXPECT_EQ(part->GetOutputVarForExpression(O_SpringLength), output);
    EXPECT_EQ(output->GetKJVariable(), length);
    // Setting the output once reaches both the handle and the bound variable.
    Part::SetOutputValue(part->GetPart()->GetInputForExpression(0), 2.5);
    EXPECT_EQ(output->GetValue(), 2.5);
    EXPECT_EQ(length->GetValue(), 2.5);

    VEQKJVariable* stiffness = variables.Named("stiffness");
    stiffness->SetValue(100.0);
    // A parameter works the other way round from an output: its value is read from the variable,
    // here 100.
    part->MapOuputParamValue(P_Stiffness, stiffness);
    TYVDynParameterForExpression* parameter = part->GetParamVarForExpression(P_Stiffness);
    EXPECT_EQ(parameter->GetValue(), 100.0);
    EXPECT_EQ(parameter->GetParamController(), nullptr);

    EXPECT_EQ(factory->FindVarForExpression("length"), output);
    EXPECT_EQ(factory->FindVarForExpression("stiffness"), parameter);
    // The general lookup finds outputs and parameters, while this one skips outputs.
    EXPECT_EQ(factory->FindParamVarForExpression("length"), nullptr);
    EXPECT_EQ(factory->FindParamVarForExpression("stiffness"), parameter);
    EXPECT_EQ(part->GetPart()->GetInputForExpression(-1), nullptr);
    // The index 1 is out of range although two quantities are mapped, since parameters are not
    // counted among the inputs.
    EXPECT_EQ(part->GetPart()->GetInputForExpression(1), nullptr);
    factory->Release(part);
}

TEST(TYVDynObject, TellsItsAddressAsNumber) {
    Variables variables;
    TestFactory factory;
    PublicPart* part = PublicPart::Create(factory);
    part->MapOuputParamValue(O_UID, variables.Named("who"));
    Part* implementation = part->GetPart();
    // The identifier does not depend on the solver, so null is enough for the tree.
    implementation->UpdateOutputParamValue(nullptr, implementation->FindInputForExpression(O_UID));
    EXPECT_EQ(part->GetOutputVarForExpression(O_UID)->GetValue(),
              static_cast<double>(reinterpret_cast<std::uintptr_t>(implementation)));
    factory->Release(part);
}

TEST(TYVDynObject, ReportsQuantitiesThatItDoesNotOffer) {
    Variables variables;
    MessageLog log;
    TestFactory factory;
    factory->SetTYVDynMessageReceiver(&log);
    PublicPart* part = PublicPart::Create(factory);
    // This part does not offer O_Time. The request is reported with the implementation as sender
    // and leaves no entry behind.
    part->MapOuputParamValue(O_Time, variables.Named("t"));
    ASSERT_EQ(log.entries.size(), 1u);
    EXPECT_EQ(log.entries[0].id, TYVDynMessageID_BAD_INPUT_UNKNOWN_VAR);
    EXPECT_EQ(log.entries[0].sender, part->GetPart());
    EXPECT_EQ(part->GetPart()->GetNbInputsForExpression(), 0);
    factory->Release(part);
}

TEST(TYVDynObject, HandlesSurviveTheirOwnerAndTooManyReleases) {
    Variables variables;
    TestFactory factory;
    PublicPart* part = PublicPart::Create(factory);
    part->MapOuputParamValue(O_SpringLength, variables.Named("length"));
    // The handle belongs to the part. A release without a matching AddRef must not take it away,
    // so the next line can still obtain it.
    factory->Release(part->GetOutputVarForExpression(O_SpringLength));  // not the host's to release
    TYVDynInputForExpression* output = part->GetOutputVarForExpression(O_SpringLength);
    // With a reference of its own, the host may keep the handle beyond the life of the part. The
    // handle then has no owner and is no longer found by name.
    factory->AddRef(output);
    factory->Release(part);
    EXPECT_EQ(output->GetTYVDynInputForExpressionImpl()->GetOwner(), nullptr);
    EXPECT_EQ(factory->FindVarForExpression("length"), nullptr);
    factory->Release(output);
}

TEST(TYVDynObject, MapsNothingWithoutMemory) {
    Variables variables;
    // Mapping needs two allocations. With 0 or 1 available it must leave nothing mapped, and with
    // 2 it succeeds.
    for (int available = 0; available < 3; ++available) {
        TestFactory factory;
        PublicPart* part = PublicPart::Create(factory);
        factory.allocator.FailAfter(available);
        part->MapOuputParamValue(O_SpringLength, variables.Named("length"));
        // Lifts the limit again, so that the check and the release run with memory.
        factory.allocator.FailAfter(-1);
        EXPECT_EQ(part->GetOutputVarForExpression(O_SpringLength) != nullptr, available == 2);
        factory->Release(part);
    }
}

}  // namespace
