/*
 * Checks how a flexible descriptor judges its matrices, lends its nodes to a rigid body and keeps
 * its mode values finite. Stretching builds a descriptor with one mode and two nodes and holds
 * what it created until its destructor gives it back. The tests that use it call CheckMatrices
 * first, since the number of modes stays 0 until that check succeeds. They then change one thing
 * and look at what the descriptor, the body or a node reports.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <gtest/gtest.h>

#include <limits>

#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "tests/Support/TestFactory.h"

namespace {

/// One mode that stretches a body along x.
struct Stretching {
    // The mode count is the shared size: node matrices are 3x1, modal ones 1x1 and coupling ones
    // 1x3. Changing one of them alone makes CheckMatrices fail.
    Stretching() {
        for (const double x : {0.5, 1.0}) {
            TYVDynFlexibleNode* node = Keep(factory->CreateFlexibleNode());
            node->SetPosition(x, 0, 0);
            // The displacement grows with x, so the node at 0.5 moves half as far as the one at
            // 1.0.
            const double displacement[] = {x, 0, 0};
            node->SetFirstMatrix(Matrix(3, 1, displacement));
            node->SetSecondMatrix(Matrix(3, 1));
            descriptor->AddNode(node);
        }
        const double one = 1.0;
        descriptor->SetScalarA(3.0);
        descriptor->SetMassMatrix(Matrix(1, 1, &one));
        descriptor->SetStiffnessMatrix(Matrix(1, 1, &one));
        descriptor->SetDampingMatrix(Matrix(1, 1));
        descriptor->SetTranslationCouplingMatrix(Matrix(1, 3), nullptr);
        descriptor->SetRotationCouplingMatrix(Matrix(1, 3), nullptr);
        descriptor->SetGrMatrix(Matrix(3, 3), nullptr);
        descriptor->SetGeMatrix(Matrix(1, 3), nullptr);
        descriptor->SetOeMatrix(Matrix(1, 6), nullptr);
    }
    // Runs before the members are destroyed, so the factory still exists when the objects go back
    // to it.
    ~Stretching() {
        for (TYVDynObject* object : objects)
            factory->Release(object);
    }
    template <class Object>
    Object* Keep(Object* object) {
        objects.push_back(object);
        return object;
    }
    TYVDynRealMatrix* Matrix(int rows, int columns, const double* values = nullptr) {
        return Keep(factory->CreateRealMatrix(rows, columns, values));
    }

    TestFactory factory;
    std::vector<TYVDynObject*> objects;
    // Must stay below factory and objects: members are initialised in the order of declaration,
    // and this initialiser uses both.
    TYVDynFlexibleDescriptor* descriptor = Keep(factory->CreateFlexibleDescriptor());
};

TEST(TYVDynFlexibleDescriptor, TellsWhichMatrixDoesNotFit) {
    Stretching model;
    EXPECT_EQ(model.descriptor->GetNbModes(), 0);
    ASSERT_TRUE(model.descriptor->CheckMatrices());
    ASSERT_EQ(model.descriptor->GetNbModes(), 1);
    // The second matrix has two columns where three are needed, and the message names it and both
    // sizes.
    model.descriptor->SetTranslationCouplingMatrix(model.Matrix(1, 3), model.Matrix(1, 2));
    testing::internal::CaptureStdout();
    EXPECT_FALSE(model.descriptor->CheckMatrices());
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Matrix _Ct have not the correct size 1x3 vs 1x2 !!!\n");
    // A failed check also takes back the mode count that the earlier success had set.
    EXPECT_EQ(model.descriptor->GetNbModes(), 0);
    MessageLog messages;
    model.descriptor->GetTYVDynFlexibleDescriptorImpl().SetTYVDynMessageReceiver(&messages);
    testing::internal::CaptureStdout();
    EXPECT_FALSE(model.descriptor->CheckMatrices());
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "") << "the host's receiver is told instead";
    EXPECT_EQ(messages.entries.size(), 1U);
}

TEST(TYVDynFlexibleDescriptor, LendsItsNodesToTheBody) {
    Stretching model;
    ASSERT_TRUE(model.descriptor->CheckMatrices());
    TYVDynRigidBody* body = model.Keep(model.factory->CreateRigidBody(nullptr));
    body->SetPosition(0, 2, 0);
    body->SetFlexibleDescriptor(model.descriptor);
    EXPECT_EQ(body->GetFlexibleDescriptor(), model.descriptor);
    EXPECT_EQ(body->GetNbChildren(), 3);  // with the one at the origin
    double x, y, z;
    // Node 1 is the second one, at x = 1. With the body at y = 2, it stands at (1, 2, 0) in the
    // world.
    model.descriptor->GetNode(1)->GetWorldPosition(x, y, z);
    EXPECT_EQ(x, 1.0);
    EXPECT_EQ(y, 2.0);
    body->SetFlexibleDescriptor(nullptr);
    EXPECT_EQ(body->GetNbChildren(), 0);
}

TEST(TYVDynFlexibleDescriptor, LendsNodesThatComeLater) {
    TestFactory factory;
    TYVDynFlexibleDescriptor* descriptor = factory->CreateFlexibleDescriptor();
    TYVDynRigidBody* body = factory->CreateRigidBody(nullptr);
    body->SetPosition(0, 2, 0);
    body->SetFlexibleDescriptor(descriptor);
    TYVDynFlexibleNode* node = factory->CreateFlexibleNode();
    descriptor->AddNode(node);
    double x, y, z;
    node->GetWorldPosition(x, y, z);
    EXPECT_EQ(y, 2.0);
    // With the body gone, adding the node again must not tie it to that body: its world y falls
    // from 2 back to its own 0.
    factory->Release(body);
    descriptor->AddNode(node);
    node->GetWorldPosition(x, y, z);
    EXPECT_EQ(y, 0.0);
    factory->Release(descriptor);
    factory->Release(node);
}

TEST(TYVDynFlexibleDescriptor, KeepsModesFinite) {
    Stretching model;
    ASSERT_TRUE(model.descriptor->CheckMatrices());
    model.descriptor->SetModeData(0, 1.0, 2.0, 3.0);
    // One value that is not a number is enough to have the new position refused, so 1.0 remains.
    model.descriptor->SetModeData(0, std::numeric_limits<double>::quiet_NaN(), 0.0, 0.0);
    double position, velocity, acceleration;
    model.descriptor->GetModeData(0, &position, &velocity, &acceleration);
    EXPECT_EQ(position, 1.0);
}

}  // namespace
