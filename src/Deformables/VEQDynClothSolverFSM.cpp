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
    const int n = cloth_.GetNbVertices();
    const VertexVectors start = positions_;
    VertexVectors inertia = positions_;
    for (int v = 0; v < n; ++v) {
        const auto i = static_cast<std::size_t>(v);
        positions_[i] += h * velocities_[i];
        inertia[i] = cloth_.GetMass(v) / (h * h) * positions_[i] + cloth_.GetForces()[i];
        if (cloth_.IsVertexFixed(v)) inertia[i] += anchorStiffness * cloth_.GetPosition(v);
    }
    for (int alternation = 0; alternation < nbAlternations; ++alternation) {
        rightHandSide_ = inertia;
        cloth_.GetSprings().ForEach([&](const VEQDynClothSpring& spring) {
            const auto a = static_cast<std::size_t>(spring.a), b = static_cast<std::size_t>(spring.b);
            VEQTYV3Vector target = positions_[a] - positions_[b];
            target.Normalize();
            target *= spring.stiffness * spring.length;
            rightHandSide_[a] += target;
            rightHandSide_[b] -= target;
        });
        system_.Solve(rightHandSide_, positions_);
    }
    for (int v = 0; v < n; ++v) {
        const auto i = static_cast<std::size_t>(v);
        velocities_[i] = keptSpeed / h * (positions_[i] - start[i]);
        if (!cloth_.IsVertexFixed(v)) cloth_.SetPosition(v, positions_[i]);
    }
    return 0;
}
