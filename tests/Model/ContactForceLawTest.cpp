/*
 * Checks the normal force and the friction coefficient that are read from a single contact. The
 * fixture prepares the bodies and the contact data; Touch ties them to a collision model through a
 * rule, and the law is then taken from the resulting collision. Tests set the velocity of body A
 * before they make the collision, so that the law is found for the motion under test. Expected
 * values are worked out by hand from stiffness, damping, area and depth.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Model/Contacts/ContactForceLaw.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/VEQDynPhysical.h"
#include "tests/CountingAllocator.h"

// What the host's collision models say of a contact. Body A moves above the fixed body B.

namespace {

class ContactLaws : public testing::Test {
protected:
    ContactLaws() {
        b_->SetFixed(true);
        contact_.normal = {0, 0, 1};
        contact_.depth = 0.01;
        contact_.area = 0.5;
    }

    template <class T, class... Arguments>
    VEQDynRef<T> Make(Arguments&&... arguments) {
        return VEQDynRef<T>::Adopt(new (allocator_) T(allocator_, std::forward<Arguments>(arguments)...));
    }

    VEQDynRef<VEQDynCollision> Touch(VEQDynCollisionModel& model) {
        const auto rule = Make<VEQDynCollisionRule>(CollisionReaction, &model);
        rule->useModelParameters = true;
        VEQDynContactLaw law;
        law.rule = rule.Get();
        law.hasFrictionSpeeds = HasFrictionSpeeds(model);
        return Make<VEQDynCollision>(*a_, *b_, contact_, law);
    }

    /// Of an area model of stiffness 1000 and damping 50.
    ContactForceLaw FindAreaLaw(VEQDynAreaParameters parameters) {
        parameters.stiffness = 1000.0;
        parameters.damping = 50.0;
        // The model and the collision are temporaries that live until the end of this statement,
        // so the law has to leave by value.
        return FindContactForceLaw(*Touch(*Make<VEQDynAreaCollisionModel>(parameters))).value();
    }
    double ComputePush(const VEQDynAreaParameters& parameters, double approach) {
        a_->SetVelocity({0, 0, -approach}, {});
        // The normal speed is negative while the bodies approach, and GetPart takes the part of
        // the law for that speed. With both depths equal, the mean force is the force at that
        // depth.
        const ContactForceLaw law = FindAreaLaw(parameters).GetPart(-approach);
        return law.ComputeMeanForce(contact_.depth, contact_.depth) + law.GetDamping(contact_.depth) * approach;
    }

    // Declared first, because the bodies below are allocated from it during construction and have
    // to be destroyed before it.
    CountingAllocator allocator_;
    VEQDynRef<VEQDynRigidBody> a_ = Make<VEQDynRigidBody>(nullptr, nullptr);
    VEQDynRef<VEQDynRigidBody> b_ = Make<VEQDynRigidBody>(nullptr, nullptr);
    VEQDynContactData contact_;
};

TEST_F(ContactLaws, AreasPushLikeDampedSprings) {
    EXPECT_NEAR(ComputePush({}, 0.1), 0.5 * (1000 * 0.01 + 50 * 0.1), 1e-9);
    // The damping counts in proportion to the depth here: 0.01 of 0.04 leaves a quarter of it.
    EXPECT_NEAR(ComputePush({.areaFlag = true, .contactDistance = 0.04}, 0.1), 0.5 * (1000 * 0.01 + 0.25 * 50 * 0.1),
                1e-9);
    EXPECT_NEAR(ComputePush({}, -0.1), 0.5 * (1000 * 0.01 - 50 * 0.1), 1e-9);
    // The spring drops out while the bodies part, which leaves -2.5: the law itself does not cut
    // the force off at zero.
    EXPECT_NEAR(ComputePush({.frictionMode = eDampingExpansion}, -0.1), -0.5 * 50 * 0.1, 1e-9);
    EXPECT_NEAR(ComputePush({.frictionMode = eElasticExpansion}, -0.1), 0.5 * 1000 * 0.01, 1e-9);
    EXPECT_FALSE(FindAreaLaw({}).pulls);
}

TEST_F(ContactLaws, FrictionOfAreasRisesWithTheSpeed) {
    const GrowingFriction friction = FindAreaLaw({.friction = 0.4, .frictionSpeed = 0.2}).friction;
    // Half the friction speed gives three quarters of the friction, as s (2 - s) does for s = 0.5.
    EXPECT_NEAR(friction.GetCoefficient(0.1), 0.75 * 0.4, 1e-12);
    EXPECT_NEAR(friction.GetCoefficient(5.0), 0.4, 1e-12);
}

TEST_F(ContactLaws, FrictionFollowsTheSpeedsOfTheModel) {
    struct Case {
        double speed, ofImpulses, ofForces;
    };
    // From speed 5 to 10 the friction falls from 0.8 to 0.1. Impulses blend linearly: at 6.25, a
    // quarter of the way, 0.8 - 0.25 * 0.7 = 0.625. Forces follow 3 t² - 2 t³, which is 0.15625
    // there and gives 0.690625; they also begin without friction at rest.
    for (const auto& [speed, ofImpulses, ofForces] : {Case{0.0, 0.8, 0.0},
                                                      {2.5, 0.8, 0.4},
                                                      {5.0, 0.8, 0.8},
                                                      {6.25, 0.625, 0.690625},
                                                      {7.5, 0.45, 0.45},
                                                      {12.0, 0.1, 0.1}}) {
        a_->SetVelocity({0.6 * speed, -0.8 * speed, -3.0}, {});
        const auto find = [&](VEQDynCollisionModel& model) {
            return Touch(model)->FindFriction().GetCoefficient(speed);
        };
        EXPECT_NEAR(find(*Make<VEQDynRestitutionCollisionModel>(VEQDynRestitutionParameters{
                        .friction = 0.1, .dynamicFriction = 0.8, .frictionSpeed = 10.0, .dynamicFrictionSpeed = 5.0})),
                    ofImpulses, 1e-9)
            << speed;
        EXPECT_NEAR(find(*Make<VEQDynImpactCollisionModel>(VEQDynImpactParameters{
                        .friction = 0.1, .dynamicFriction = 0.8, .frictionSpeed = 10.0, .dynamicFrictionSpeed = 5.0})),
                    ofForces, 1e-9)
            << speed;
    }
}

}  // namespace
