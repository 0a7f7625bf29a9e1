#include "Solvers/JointCoordinates/TreeTension.h"

#include <algorithm>
#include <span>

#include "Model/VEQDynInertia.h"
#include "Model/VEQDynPhysical.h"
#include "Numerics/NumberLists.h"
#include "Solvers/JointCoordinates/TreeDynamics.h"
#include "Solvers/Mechanisms/Tension.h"

namespace {

/// (h ω)² from which on it shows in a step.
constexpr double tautFrom = 0.1;

}  // namespace

/// It could swing too fast for the step if each body answered its joints alone.
bool TreeTension::MayBeFelt(const std::vector<VEQTYV3x3Matrix>& ofLinks, const VEQDynRRDataForIntegrator& state,
                            double h) {
    stiffening_.clear();
    double most = 0.0;  // (h ω)²
    for (std::size_t i = 0; i < ofLinks.size(); ++i) {
        const VEQTYV3x3Matrix& k = stiffening_.emplace_back(h * h * KeepPullingBack(ofLinks[i]));
        const VEQDynInertia* inertia = equations_.GetParts().links[i].body->GetInertia();
        if (!inertia) continue;
        const VEQTYV3Vector inverse = inertia->GetInversePrincipalMoments();
        most = std::max(most, (k(0, 0) + k(1, 1) + k(2, 2)) * std::max({inverse.x, inverse.y, inverse.z}));
    }
    if (!(most > tautFrom)) return false;
    dynamics_.SetState(state);
    return true;
}

void TreeTension::Follow(const std::vector<double>& pushes, const VEQDynRRDataForIntegrator& state, double h) {
    const std::size_t size = state.velocities.size();
    answers_.clear();
    for (std::size_t first = 0; first < pushes.size(); first += size)
        answers_.push_back(MeasureAnswer({&pushes[first], size}));
    for (std::size_t i = 0; i < stiffening_.size(); ++i) {
        const VEQTYV3x3Matrix& axes = equations_.GetLinks()[i].inWorld->GetCurrentResult().GetMatrix();
        stiffening_[i] = axes.Transpose() * stiffening_[i] * axes;
    }
    dynamics_.SetTension(stiffening_);
    dynamics_.SetState(state);
    double x = 0.0;  // (h ω)² of what is pushed
    for (std::size_t i = 0; i < answers_.size(); ++i)
        x = std::max(x, answers_[i] / MeasureAnswer({&pushes[i * size], size}) - 1.0);
    if (x > tautFrom) return KeepMomentum(h);
    dynamics_.SetTension({});
    dynamics_.SetState(state);
}

/// The square of what an impulse that pushes like this does to the velocities.
double TreeTension::MeasureAnswer(std::span<const double> push) {
    answer_.assign(push.begin(), push.end());
    dynamics_.ComputeResponse(answer_);
    return SquareNorm(answer_);
}

/// The turn that the bodies share goes on. All that turns with them: a light link would soon spin about its own axis by
/// a torque that does not.
void TreeTension::KeepMomentum(double h) {
    const std::vector<BodiesBeside> beside = FindBodiesBeside();
    for (std::size_t i = 0; i < stiffening_.size(); ++i) {
        const VEQTYV3x3Matrix& axes = equations_.GetLinks()[i].inWorld->GetCurrentResult().GetMatrix();
        const VEQTYV3Vector turn = axes.MultTranspose(equations_.GetParts().links[i].body->GetState().angularVelocity);
        const VEQTYV3Vector shared = FindSharedTurn(turn, axes.MultTranspose(beside[i].GetMeanTurn()), stiffening_[i]);
        torques_.push_back(-1.0 / h * (stiffening_[i] * (turn - shared)));
    }
}

/// Of each link, by joints of the tree.
std::vector<BodiesBeside> TreeTension::FindBodiesBeside() const {
    const std::vector<TreeParts::Link>& links = equations_.GetParts().links;
    std::vector<BodiesBeside> beside(links.size());
    for (std::size_t i = 0; i < links.size(); ++i) {
        if (links[i].isInner) continue;
        int parent = links[i].parent;
        while (parent != TreeParts::ground && links[parent].isInner)
            parent = links[parent].parent;
        if (parent == TreeParts::ground) continue;
        beside[i].Add(links[parent].body->GetState().angularVelocity);
        beside[parent].Add(links[i].body->GetState().angularVelocity);
    }
    return beside;
}

void TreeTension::AddTorques(std::vector<VEQDynWrench>& loads) const {
    for (std::size_t i = 0; i < torques_.size(); ++i)
        loads[i].torque += equations_.GetLinks()[i].inWorld->GetCurrentResult().GetMatrix() * torques_[i];
}

void TreeTension::Forget() {
    torques_.clear();
    dynamics_.SetTension({});
}
