#include "Deformables/VEQDynClothSolverFSM.h"

namespace {

constexpr double anchorStiffness = 10000.0;
constexpr double keptSpeed = 0.8f;
constexpr int nbAlternations = 20;

}  // namespace

void VEQDynClothSolverFSM::FixVertex(int i) {
    VEQDynClothSolver::FixVertex(i);
    step_ = 0.0;
}

void VEQDynClothSolverFSM::BuildSystem(double h) {
    step_ = h;
    system_.Begin(cloth_.GetNbVertices());
    for (int i = 0; i < cloth_.GetNbVertices(); ++i) {
        system_.AddPull(i, cloth_.GetMass(i) / (h * h));
        if (cloth_.IsVertexFixed(i)) system_.AddPull(i, anchorStiffness);
    }
    cloth_.GetSprings().ForEach([&](const VEQDynClothSpring& spring) {
        system_.Add(spring.a, spring.a, spring.stiffness);
        system_.Add(spring.b, spring.b, spring.stiffness);
        system_.Add(spring.a, spring.b, -spring.stiffness);
    });
    system_.Prepare();
}

int VEQDynClothSolverFSM::Step(double h) {
    if (h != step_) BuildSystem(h);
    cloth_.ComputeForces(forces_);
    VertexVectors& x = cloth_.GetPositions();
    for (int v = 0; v < cloth_.GetNbVertices(); ++v) {
        const std::size_t i = v;
        const bool isFixed = cloth_.IsVertexFixed(v);
        if (isFixed) x[i] += FollowHold(v, h);
        start_[i] = x[i];
        if (!isFixed) x[i] += h * velocities_[i];
        inertia_[i] = cloth_.GetMass(v) / (h * h) * x[i] + forces_[i];
        if (isFixed) inertia_[i] += anchorStiffness * x[i];
    }
    for (int alternation = 0; alternation < nbAlternations; ++alternation) {
        rightHandSide_ = inertia_;
        cloth_.GetSprings().ForEach([&](const VEQDynClothSpring& spring) {
            const auto a = static_cast<std::size_t>(spring.a), b = static_cast<std::size_t>(spring.b);
            VEQTYV3Vector target = x[a] - x[b];
            target.Normalize();
            target *= spring.stiffness * spring.length;
            rightHandSide_[a] += target;
            rightHandSide_[b] -= target;
        });
        system_.Solve(rightHandSide_, x);
    }
    for (int v = 0; v < cloth_.GetNbVertices(); ++v) {
        const std::size_t i = v;
        if (cloth_.IsVertexFixed(v)) {
            x[i] = start_[i];
        } else {
            velocities_[i] = keptSpeed / h * (x[i] - start_[i]);
        }
    }
    return 0;
}
