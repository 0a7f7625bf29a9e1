#include <TYVDynamics/TYVDynamics.h>
#include <gtest/gtest.h>

#include "tests/Support/TestFactory.h"

namespace {

TEST(CreateOperations, LeaveNothingBehindWithoutMemory) {
    using Factory = TYVDynFactory;
    static constexpr double heights[] = {0, 1, 2, 3};
    const std::pair<const char*, TYVDynObject* (*)(Factory&)> operations[] = {
        {"solver configuration", [](Factory& f) -> TYVDynObject* { return f.CreateSolverConfig(); }},
        {"solver",
         [](Factory& f) -> TYVDynObject* {
             TYVDynSolverConfig* configuration = f.CreateSolverConfig();
             TYVDynSolver* solver = f.CreateSolver(configuration);
             f.Release(configuration);
             return solver;
         }},
        {"world", [](Factory& f) -> TYVDynObject* { return f.CreateWorld(); }},
        {"height field", [](Factory& f) -> TYVDynObject* { return f.CreateHeightField(2, 2, 1, 1, heights); }},
        {"quad mesh", [](Factory& f) -> TYVDynObject* { return f.CreateSquareQuadMesh(1, 2); }},
        {"compound", [](Factory& f) -> TYVDynObject* { return f.CreateCompound(3); }},
        {"material", [](Factory& f) -> TYVDynObject* { return f.CreateMaterial(0.5, 0.5); }},
        {"node", [](Factory& f) -> TYVDynObject* { return f.CreatePositionableNode(); }},
        {"body with its inertia", [](Factory& f) -> TYVDynObject* { return f.CreateRigidBody(nullptr); }},
        {"collidable", [](Factory& f) -> TYVDynObject* { return f.CreateCollidable(nullptr); }},
        {"spring",
         [](Factory& f) -> TYVDynObject* {
             TYVDynRigidBody* body = f.CreateRigidBody(nullptr);
             TYVDynSpring* spring = f.CreateSpring(body, body);
             f.Release(body);
             return spring;
         }},
        {"water", [](Factory& f) -> TYVDynObject* { return f.CreateBuoyancy(1000, 1); }},
        {"force field", [](Factory& f) -> TYVDynObject* { return f.CreateForceField(); }},
        {"layer", [](Factory& f) -> TYVDynObject* { return f.CreateCollisionLayer(); }},
        {"constraint model", [](Factory& f) -> TYVDynObject* { return f.CreateConstraintCollisionModel(); }},
        {"restitution model", [](Factory& f) -> TYVDynObject* { return f.CreateRestitutionCollisionModel(); }},
        {"area model", [](Factory& f) -> TYVDynObject* { return f.CreateAreaCollisionModel(); }},
        {"impact model", [](Factory& f) -> TYVDynObject* { return f.CreateImpactCollisionModel(); }},
    };
    for (const auto& [what, create] : operations) {
        SCOPED_TRACE(what);
        ExpectNoLeakWithoutMemory(create);
    }
}

}  // namespace
