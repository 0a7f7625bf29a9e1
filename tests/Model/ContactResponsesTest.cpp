/*
 * Checks the forces and impulses by which contacts act on the bodies themselves. The fixture gives
 * body A a mass of 2 and puts its centre one metre above the contact. Area contacts are made,
 * asked to distribute their forces and then read as wrenches on both bodies. The derived fixture
 * asks for an impulse instead and works out which relative velocity it leaves behind after a step.
 */
#include <gtest/gtest.h>

#include "Model/Contacts/VEQDynArealCollisionReaction.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Contacts/VEQDynImpulseBasedCollision.h"
#include "Model/VEQDynPhysical.h"
#include "tests/CountingAllocator.h"

// Contacts that are answered by forces or impulses instead of rows. Body A slides along x on the fixed body B.

namespace {

class ContactResponses : public testing::Test {
protected:
    ContactResponses() {
        const auto inertia = Make<VEQDynInertia>();
        inertia->SetMass(2.0);
        inertia->SetPrincipalInertia({1, 1, 1}, {});
        a_->SetInertia(inertia.Get());
        a_->SetPosition(0, 0, 1);
        b_->SetFixed(true);
        contact_.normal = {0, 0, 1};
        contact_.depth = 0.01;
        contact_.area = 0.5;
        law_.restitution = 0.5;
        law_.friction = law_.dynamicFriction = 0.3;
    }

    template <class T, class... Arguments>
    VEQDynRef<T> Make(Arguments&&... arguments) {
        return VEQDynRef<T>::Adopt(new (allocator_) T(allocator_, std::forward<Arguments>(arguments)...));
    }

    /// On A, of an area model of stiffness 1000 and damping 50.
    VEQDynWrench ComputeAreaForce(VEQDynAreaParameters parameters) {
        parameters.stiffness = 1000.0;
        parameters.damping = 50.0;
        const auto model = Make<VEQDynAreaCollisionModel>(parameters);
        const auto rule = Make<VEQDynCollisionRule>(CollisionReaction, model.Get());
        law_.rule = rule.Get();
        const auto contact = Make<VEQDynArealCollisionReaction>(*a_, *b_, contact_, law_);
        // The wrenches are read only after the forces have been distributed over the contact.
        contact->DistributeContactForces();
        VEQDynWrench onA, onB;
        contact->GetReactionWrenches(onA, onB);
        // Whatever pushes A has to push B back equally.
        EXPECT_EQ(onA.force, -onB.force);
        return onA;
    }

    CountingAllocator allocator_;
    VEQDynRef<VEQDynRigidBody> a_ = Make<VEQDynRigidBody>(nullptr, nullptr);
    VEQDynRef<VEQDynRigidBody> b_ = Make<VEQDynRigidBody>(nullptr, nullptr);
    VEQDynContactData contact_;
    VEQDynContactLaw law_;
};

TEST_F(ContactResponses, AreasPushLikeDampedSprings) {
    a_->SetVelocity({0, 0, -0.1}, {});
    EXPECT_NEAR(ComputeAreaForce({}).force.z, 0.5 * (1000 * 0.01 + 50 * 0.1), 1e-9);
    EXPECT_NEAR(ComputeAreaForce({.areaFlag = true, .contactDistance = 0.04}).force.z,
                0.5 * (1000 * 0.01 + 0.25 * 50 * 0.1), 1e-9);

    a_->SetVelocity({0, 0, 0.1}, {});
    EXPECT_NEAR(ComputeAreaForce({}).force.z, 0.5 * (1000 * 0.01 - 50 * 0.1), 1e-9);
    // Without the spring the damping alone would give -2.5, a pull, and the contact cuts that off
    // at zero.
    EXPECT_EQ(ComputeAreaForce({.frictionMode = 1}).force.z, 0.0) << "parting bodies are not pushed";
    EXPECT_NEAR(ComputeAreaForce({.frictionMode = 2}).force.z, 0.5 * 1000 * 0.01, 1e-9);
    // Here the damping outweighs the spring by far: 0.5 * (10 - 500) = -245 before the cut.
    a_->SetVelocity({0, 0, 10}, {});
    EXPECT_EQ(ComputeAreaForce({}).force.z, 0.0) << "nothing pulls";
}

TEST_F(ContactResponses, FrictionOfAreasRisesWithTheSpeed) {
    const VEQDynAreaParameters parameters{.friction = 0.4, .frictionSpeed = 0.2};
    // The spring alone, 0.5 * 1000 * 0.01: the bodies only slide, so the damping adds nothing
    // along the normal.
    const double normal = 5.0;
    a_->SetVelocity({0.1, 0, 0}, {});
    const VEQDynWrench slow = ComputeAreaForce(parameters);
    EXPECT_NEAR(slow.force.x, -0.75 * 0.4 * normal, 1e-9);
    // The arm is (0, 0, -1), so the torque about y is -1 times the force along x: -1.5 becomes
    // 1.5.
    EXPECT_NEAR(slow.torque.y, slow.force.x * -1.0, 1e-9) << "the contact lies one metre below the centre";
    a_->SetVelocity({3, 4, 0}, {});
    const VEQTYV3Vector fast = ComputeAreaForce(parameters).force;
    // The speed of 5 is far above 0.2, so the full coefficient applies. The force of 2 is shared
    // out along (0.6, 0.8) against the motion.
    EXPECT_NEAR(fast.x, -0.6 * 0.4 * normal, 1e-9);
    EXPECT_NEAR(fast.y, -0.8 * 0.4 * normal, 1e-9);
}

TEST_F(ContactResponses, ForcesFollowTheBodies) {
    const auto contact = Make<VEQDynCollisionByForce>(*a_, *b_, contact_, law_);
    // The contact was made at height 1 with a depth of 0.01. Lifting A by 0.004 leaves 0.006,
    // without a new collision being made.
    a_->SetPosition(0, 0, 1.004);
    contact->ComputeContactForce();
    EXPECT_NEAR(contact->GetContactInfo().depth, 0.006, 1e-12);
    // Lifted by half a metre the surfaces are apart, and the depth stops at zero instead of
    // turning negative.
    a_->SetPosition(0, 0, 1.5);
    contact->ComputeContactForce();
    EXPECT_EQ(contact->GetContactInfo().depth, 0.0);
}

// Asks for the impulse on a body whose inverse mass of 0.5 fits the 2 kg of A, without any
// coupling between the directions.
class Impulses : public ContactResponses {
protected:
    static constexpr double step = 0.01;

    /// Relative velocity at the contact after a step, along the sliding, across it and along the normal.
    VEQTYV3Vector Answer(const VEQTYV3Vector& velocity, const VEQTYV3Vector& acceleration = {}) {
        a_->SetVelocity(velocity, {});
        const auto contact = Make<VEQDynImpulseBasedCollision>(*a_, *b_, contact_, law_);
        EXPECT_TRUE(contact->ComputeImpulse(VEQTYV3x3Matrix::Diagonal(0.5, 0.5, 0.5), step, acceleration, response_));
        // The target velocity is what has to be taken out of the predicted velocity, so the
        // difference is the velocity after the step. The acceleration is given in the contact
        // frame already and is not turned.
        return contact->GetContactFrame() * velocity + step * acceleration - response_.targetVelocity;
    }
    VEQDynImpulseBasedCollision::Response response_;
};

TEST_F(Impulses, BounceWithTheRestitution) {
    contact_.depth = 0.0;
    const VEQTYV3Vector after = Answer({1, 0, -3}, {0, 0, -9.81});
    EXPECT_NEAR(after.x, 0.0, 1e-12) << "friction stops the sliding, if it can";
    // The approach of 3 comes back as 0.5 * 3, and the step of gravity does not reduce it: the
    // prediction is -3.0981, so the target has to be -4.5981.
    EXPECT_NEAR(after.z, 1.5, 1e-12);
    EXPECT_EQ(response_.friction, 0.3);
}

TEST_F(Impulses, BringBodiesOutThatFellInDeeper) {
    contact_.depth = 0.01;
    // A fall through the depth of 0.01 gains about 0.443 m/s. The body gets that speed back less
    // the 0.2 it arrives with, about 0.243.
    const double gained = std::sqrt(2 * 9.81 * 0.01);
    EXPECT_NEAR(Answer({0, 0, -0.2}, {0, 0, -9.81}).z, gained - 0.2, 1e-12);
    // The same difference would be about 0.433 here, so the limit of 5 * 0.01 = 0.05 applies.
    EXPECT_NEAR(Answer({0, 0, -0.01}, {0, 0, -9.81}).z, 5 * 0.01, 1e-12) << "but no more than five times as fast";
}

TEST_F(Impulses, LeavePartingBodiesAtRestWithEachOther) {
    // The target equals the whole parting speed of 0.1, but reaching it would need a pull, so the
    // impulse stays zero.
    EXPECT_NEAR(Answer({0, 0, 0.1}).z, 0.0, 1e-12);
    EXPECT_EQ(response_.impulse, VEQTYV3Vector());
}

TEST_F(Impulses, DriveBodiesApartWhenAsked) {
    a_->SetVelocity({0, 0, 0.5}, {});
    const auto contact = Make<VEQDynImpulseBasedCollision>(*a_, *b_, contact_, law_);
    // The negative sign asks for parting at 2 m/s. A already parts at 0.5, so 1.5 is missing, and
    // 1.5 / 0.5 = 3.
    contact->SetTargetVelocity(-2.0, 100.0);
    ASSERT_TRUE(contact->ComputeImpulse(VEQTYV3x3Matrix::Diagonal(0.5, 0.5, 0.5), step, {}, response_));
    EXPECT_NEAR(response_.impulse.z, 3.0, 1e-12) << "1.5 m/s for 2 kg";
    // A response of zero cannot be divided by: the call still succeeds, but with no impulse.
    ASSERT_TRUE(contact->ComputeImpulse(VEQTYV3x3Matrix(0.0), step, {}, response_));
    EXPECT_EQ(response_.impulse, VEQTYV3Vector());

    contact->ReportImpulse(step);
    // Now neither body can move, and the contact reports that there is nothing to compute.
    a_->SetFixed(true);
    EXPECT_FALSE(contact->ComputeImpulse(VEQTYV3x3Matrix(), step, {}, response_));
}

}  // namespace
