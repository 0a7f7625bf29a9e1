#include <TYVDynamics/TYVDynamics.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>

#include "Frame/VEQDynMeasuredBody.h"
#include "Model/Contacts/VEQDynCollisionModel.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/VEQDynInertia.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/VEQDynMaterial.h"
#include "Solvers/VEQDynSolverConfig.h"
#include "tests/Support/TestFactory.h"

// Every value that a host hands over is kept in the library's units, and comes back in the host's: right away, and also
// when the units change in between.

namespace {

struct Quantity {
    const char* what;
    int lengths, masses;  // powers of the scales
    std::function<void(double)> set;
    std::function<double()> get;
    std::function<double()> stored;
};

class Units : public testing::Test {
protected:
    template <class Object>
    Object* Keep(Object* object) {
        objects_.push_back(object);
        return object;
    }
    ~Units() override {
        for (TYVDynObject* object : objects_)
            factory->Release(object);
    }

    /// The library chooses its units after the values have been set, as in the first step of a simulation.
    void ChooseUnits(const VEQTYV3Vector& centerOfGravity = {}) {
        const VEQTYV3Vector moments(1e-7, 1e-7, 1e-7);
        factory->DetectAutomaticScale({{0.02, moments, centerOfGravity, false}});
        EXPECT_NE(factory->GetScaleDistance(), 1.0);
        EXPECT_NE(factory->GetScaleMass(), 1.0);
    }

    void Check(const std::vector<Quantity>& quantities) {
        const double value = 3.0;
        for (const Quantity& q : quantities)
            q.set(value);
        ChooseUnits();
        for (const char* when : {" before the units are chosen", " after that"}) {
            for (const Quantity& q : quantities) {
                const double scale =
                    std::pow(factory->GetScaleDistance(), q.lengths) * std::pow(factory->GetScaleMass(), q.masses);
                EXPECT_NEAR(q.get(), value, 1e-12) << q.what << when;
                EXPECT_NEAR(q.stored(), value * scale, 1e-12 * value * scale) << q.what << when;
                q.set(value);
            }
        }
    }

    TestFactory factory;

private:
    std::vector<TYVDynObject*> objects_;
};

TEST_F(Units, OfTheWorldAndItsBodies) {
    TYVDynWorld* world = Keep(factory->CreateWorld());
    TYVDynInertia* inertia = Keep(factory->CreateInertia());
    TYVDynMaterial* material = Keep(factory->CreateMaterial(0.5, 0.5));
    TYVDynRigidBody* body = Keep(factory->CreateRigidBody(Keep(factory->CreateSphere(1.0)), nullptr, inertia));
    TYVDynPositionableNode* node = Keep(factory->CreatePositionableNode());
    const auto& worldImpl = world->GetTYVDynWorldImpl();
    const auto& inertiaImpl = inertia->GetTYVDynInertiaImpl();
    const auto& materialImpl = material->GetTYVDynMaterialImpl();
    const auto& bodyImpl = body->GetTYVDynPhysicalImpl();
    const auto& nodeImpl = node->GetTYVDynPositionableNodeImpl();
    double x, y, z, v[3], a[3], w[3], q[4], force;
    const double noTurn[] = {0, 0, 0, 1};
    bool active;
    const auto setMotor = [&](double value) {
        const double all[] = {value, value, value};
        material->SetMotor(all, all, all, value, nullptr, true);
    };
    const auto getMotor = [&] { material->GetMotor(v, a, w, &force, nullptr, &active); };

    Check({
        {"gravity", 1, 0, [&](double g) { world->SetGravity(0, 0, g); },
         [&] { return world->GetGravity(&x, &y, &z), z; }, [&] { return worldImpl.GetGravity().z; }},
        {"size of the world", 1, 0, [&](double s) { world->SetBoxSize(s, 1, 1); },
         [&] { return world->GetBoxSize(&x, &y, &z), x; }, [&] { return worldImpl.GetBoxSize().x; }},
        {"centre of the world", 1, 0, [&](double c) { world->SetBoxCenter(0, c, 0); },
         [&] { return world->GetBoxCenter(&x, &y, &z), y; }, [&] { return worldImpl.GetBoxCenter().y; }},
        {"mass", 0, 1, [&](double m) { inertia->SetMass(m); }, [&] { return inertia->GetMass(); },
         [&] { return inertiaImpl.GetMass(); }},
        {"centre of gravity", 1, 0, [&](double c) { inertia->SetCenterOfGravity(0, c, 0); },
         [&] { return inertia->GetCenterOfGravity(&x, &y, &z), y; },
         [&] { return inertiaImpl.GetCenterOfGravity().y; }},
        {"moment of inertia", 2, 1,
         [&](double m) {
             inertia->SetPrincipalInertia(std::array{m, m, m}.data(), noTurn);
         },
         [&] { return inertia->GetPrincipalInertia(v, q), v[1]; }, [&] { return inertiaImpl.GetPrincipalMoments().y; }},
        {"position", 1, 0, [&](double p) { body->SetPosition(p, 0, 0); }, [&] { return body->GetPosition(x, y, z), x; },
         [&] { return bodyImpl.GetTransformationRef().GetVector().x; }},
        {"place in a frame", 1, 0, [&](double p) { node->SetPosition(p, 0, 0); },
         [&] { return node->GetPosition(x, y, z), x; },
         [&] { return nodeImpl.GetRelativeTransformation().GetVector().x; }},
        {"velocity", 1, 0, [&](double speed) { body->SetLinearVelocity(0, speed, 0); },
         [&] { return body->GetLinearVelocity(x, y, z), y; }, [&] { return bodyImpl.GetVelocity().linear.y; }},
        {"angular velocity", 0, 0, [&](double speed) { body->SetAngularVelocity(0, speed, 0); },
         [&] { return body->GetAngularVelocity(x, y, z), y; }, [&] { return bodyImpl.GetVelocity().angular.y; }},
        {"speed of sleep", 1, 0, [&](double speed) { body->SetSleepVelocityThreshold(speed); },
         [&] { return body->GetSleepVelocityThreshold(); }, [&] { return bodyImpl.GetSleepVelocityThreshold(); }},
        {"speed of a surface", 1, 0, setMotor, [&] { return getMotor(), v[0]; },
         [&] { return materialImpl.GetMotor()->GetLinearVelocity().x; }},
        {"axis of a surface", 1, 0, setMotor, [&] { return getMotor(), a[0]; },
         [&] { return materialImpl.GetMotor()->GetAxisPoint().x; }},
        {"force of a surface", 1, 1, setMotor, [&] { return getMotor(), force; },
         [&] { return materialImpl.GetMotor()->GetForceLimit(); }},
    });
}

TEST_F(Units, OfCollisionsAndTolerances) {
    TYVDynSolverConfig* config = Keep(factory->CreateSolverConfig());
    TYVDynSolver* solver = Keep(factory->CreateSolver(config));
    TYVDynCollidable* a = Keep(factory->CreateCollidable(nullptr));
    TYVDynCollidable* b = Keep(factory->CreateCollidable(nullptr));
    solver->AddCollidable(a);
    solver->AddCollidable(b);
    TYVDynCollisionRule* rule = Keep(solver->CreateCollisionRule(CollisionReaction, a, b));
    TYVDynImpactCollisionModel* impact = Keep(factory->CreateImpactCollisionModel());
    TYVDynAreaCollisionModel* area = Keep(factory->CreateAreaCollisionModel());
    TYVDynRestitutionCollisionModel* impulse = Keep(factory->CreateRestitutionCollisionModel());
    const auto& configImpl = *config->GetTYVDynSolverConfigImpl();
    const auto& impactImpl = static_cast<VEQDynImpactCollisionModel&>(impact->GetTYVDynCollisionModelImpl());
    const auto& areaImpl = static_cast<VEQDynAreaCollisionModel&>(area->GetTYVDynCollisionModelImpl());
    const auto& impulseImpl = static_cast<VEQDynRestitutionCollisionModel&>(impulse->GetTYVDynCollisionModelImpl());
    const auto quantity = [](const char* what, int lengths, int masses, auto& object, auto set, auto get,
                             const double& stored) {
        return Quantity{what,
                        lengths,
                        masses,
                        [&object, set](double value) { (object.*set)(value); },
                        [&object, get] { return (object.*get)(); },
                        [&stored] { return stored; }};
    };
    const auto tolerance = [&](const char* what, int lengths, auto set, auto get, const double& stored) {
        return Quantity{what,
                        lengths,
                        0,
                        [=](double value) { (config->*set)(value, 0.5); },
                        [=] {
                            double absolute, relative;
                            (config->*get)(absolute, relative);
                            EXPECT_EQ(relative, 0.5);
                            return absolute;
                        },
                        [&stored] { return stored; }};
    };
    using Config = TYVDynSolverConfig;
    using Impact = TYVDynImpactCollisionModel;
    using Area = TYVDynAreaCollisionModel;
    using Impulse = TYVDynRestitutionCollisionModel;

    Check({
        {"depth of a rule", 1, 0, [&](double depth) { rule->SetTolerance(depth); },
         [&] { return rule->GetTolerance(); }, [&] { return rule->GetTYVDynCollisionRuleImpl().GetTolerance(); }},
        quantity("depth", 1, 0, *config, &Config::SetMaxPenetrationDepth, &Config::GetMaxPenetrationDepth,
                 configImpl.maxPenetrationDepth),
        quantity("gap of a joint", 1, 0, *config, &Config::SetLinearTolerance, &Config::GetLinearTolerance,
                 configImpl.linearTolerance),
        quantity("angle of a joint", 0, 0, *config, &Config::SetAngularTolerance, &Config::GetAngularTolerance,
                 configImpl.angularTolerance),
        tolerance("translation", 1, &Config::SetTranslationPositionTolerances,
                  &Config::GetTranslationPositionTolerances, configImpl.translationPosition.absolute),
        tolerance("translation speed", 1, &Config::SetTranslationVelocityTolerances,
                  &Config::GetTranslationVelocityTolerances, configImpl.translationVelocity.absolute),
        tolerance("rotation", 0, &Config::SetRotationPositionTolerances, &Config::GetRotationPositionTolerances,
                  configImpl.rotationPosition.absolute),
        tolerance("loop", 1, &Config::SetConstraintTolerances, &Config::GetConstraintTolerances,
                  configImpl.constraint.absolute),
        tolerance("multiplier", 2, &Config::SetTranslationMultiplierTolerances,
                  &Config::GetTranslationMultiplierTolerances, configImpl.translationMultiplier.absolute),

        quantity("stiffness", 0, 1, *impact, &Impact::SetStiffness, &Impact::GetStiffness, impactImpl.stiffness),
        quantity("damping", 0, 1, *impact, &Impact::SetDamping, &Impact::GetDamping, impactImpl.damping),
        quantity("distance", 1, 0, *impact, &Impact::SetContactDistance, &Impact::GetContactDistance,
                 impactImpl.contactDistance),
        quantity("friction speed", 1, 0, *impact, &Impact::SetFrictionSpeed, &Impact::GetFrictionSpeed,
                 impactImpl.frictionSpeed),
        quantity("stiffness per area", -2, 1, *area, &Area::SetStiffness, &Area::GetStiffness, areaImpl.stiffness),
        quantity("damping per area", -2, 1, *area, &Area::SetDamping, &Area::GetDamping, areaImpl.damping),
        quantity("distance of an area", 1, 0, *area, &Area::SetContactDistance, &Area::GetContactDistance,
                 areaImpl.contactDistance),
        quantity("speed of an area", 1, 0, *area, &Area::SetDynamicFrictionSpeed, &Area::GetDynamicFrictionSpeed,
                 areaImpl.dynamicFrictionSpeed),
        quantity("speed in an impulse", 1, 0, *impulse, &Impulse::SetFrictionSpeed, &Impulse::GetFrictionSpeed,
                 impulseImpl.frictionSpeed),
        quantity("friction", 0, 0, *impulse, &Impulse::SetFriction, &Impulse::GetFriction, impulseImpl.friction),
    });
}

TEST_F(Units, ShiftedOriginsCountForPlacesOnly) {
    TYVDynRigidBody* body = Keep(factory->CreateRigidBody(nullptr));
    body->SetPosition(1, 2, 3);
    body->SetLinearVelocity(1, 2, 3);
    ChooseUnits({5, 0, 0});
    const double scale = factory->GetScaleDistance();
    double x, y, z;
    body->GetPosition(x, y, z);
    EXPECT_NEAR(x, 1.0, 1e-12);
    EXPECT_NEAR(body->GetTYVDynPhysicalImpl().GetTransformationRef().GetVector().x, -4.0 * scale, 1e-12);
    body->GetLinearVelocity(x, y, z);
    EXPECT_NEAR(x, 1.0, 1e-12);
    body->SetPosition(2, 0, 0);
    EXPECT_NEAR(body->GetTYVDynPhysicalImpl().GetTransformationRef().GetVector().x, -3.0 * scale, 1e-12);
}

}  // namespace
