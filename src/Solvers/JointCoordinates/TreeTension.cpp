#include <algorithm>

#include "Model/VEQDynInertia.h"
#include "Numerics/NumberLists.h"
#include "Solvers/JointCoordinates/TreeStep.h"
#include "Solvers/Mechanisms/Tension.h"

// What touches a taut mechanism has to feel how stiff it is. The loads of its joints are those of the step before.

namespace {

/// (h ω)² from which on it shows in a step.
constexpr double tautFrom = 0.1;

}  // namespace

void TreeStep::AddTension(int link, const VEQTYV3Vector& force, const VEQTYV3Vector& at) {
    if (tree_.tension_.empty() || link == TreeParts::ground) return;
    const std::size_t i = link;
    tree_.tension_[i] += ComputeTension(force, at - equations_.GetParts().links[i].body->GetState().comPosition);
}

/// Of each link, by joints of the tree.
std::vector<BodiesBeside> TreeStep::FindBodiesBeside() const {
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

/// Whether it could swing too fast for the step if each body answered its joints alone.
bool TreeStep::MayBeTaut() {
    if (!HasTension()) return false;
    stiffening_.clear();
    double most = 0.0;  // (h ω)²
    for (std::size_t i = 0; i < tree_.tension_.size(); ++i) {
        const VEQDynInertia* inertia = equations_.GetParts().links[i].body->GetInertia();
        stiffening_.push_back(step_ * step_ * KeepPullingBack(tree_.tension_[i]));
        if (!inertia) continue;
        const VEQTYV3Vector inverse = inertia->GetInversePrincipalMoments();
        const VEQTYV3x3Matrix& k = stiffening_.back();
        most = std::max(most, (k(0, 0) + k(1, 1) + k(2, 2)) * std::max({inverse.x, inverse.y, inverse.z}));
    }
    if (!(most > tautFrom)) return false;
    dynamics_.SetState(state_);
    return true;
}

/// The square of what an impulse that pushes like one of these does to the velocities.
double TreeStep::MeasureAnswer(const double* push) {
    work_.assign(push, push + state_.velocities.size());
    dynamics_.ComputeResponse(work_);
    return SquareNorm(work_);
}

/// What swings too fast for the step only matters where somebody pushes it: he would find that the mechanism hardly
/// answers. There the bodies turn as if they were heavier, with the momentum that they have. The turn that they share
/// goes on. All that turns with them: a light link would soon spin about its own axis by a torque that does not.
void TreeStep::Stiffen(const std::vector<double>& pushes) {
    const std::size_t size = state_.velocities.size();
    answers_.clear();
    for (std::size_t first = 0; first < pushes.size(); first += size)
        answers_.push_back(MeasureAnswer(&pushes[first]));
    for (std::size_t i = 0; i < stiffening_.size(); ++i) {
        const VEQTYV3x3Matrix& axes = equations_.GetLinks()[i].inWorld->GetCurrentResult().GetMatrix();
        stiffening_[i] = axes.Transpose() * stiffening_[i] * axes;
    }
    dynamics_.SetTension(stiffening_);
    dynamics_.SetState(state_);
    double x = 0.0;  // (h ω)² of what is pushed
    for (std::size_t i = 0; i < answers_.size(); ++i)
        x = std::max(x, answers_[i] / MeasureAnswer(&pushes[i * size]) - 1.0);
    if (x > tautFrom) {
        const std::vector<BodiesBeside> beside = FindBodiesBeside();
        for (std::size_t i = 0; i < stiffening_.size(); ++i) {
            const VEQTYV3x3Matrix& axes = equations_.GetLinks()[i].inWorld->GetCurrentResult().GetMatrix();
            const VEQTYV3Vector turn =
                axes.MultTranspose(equations_.GetParts().links[i].body->GetState().angularVelocity);
            const VEQTYV3Vector shared =
                FindSharedTurn(turn, axes.MultTranspose(beside[i].GetMeanTurn()), stiffening_[i]);
            tensionTorques_.push_back(-1.0 / step_ * (stiffening_[i] * (turn - shared)));
        }
        dynamics_.SetTension(stiffening_);
    } else {
        dynamics_.SetTension({});
    }
    dynamics_.SetState(state_);
}

/// In the axes of the links.
void TreeStep::AddTensionTorques(std::vector<VEQDynWrench>& loads) const {
    for (std::size_t i = 0; i < tensionTorques_.size(); ++i)
        loads[i].torque += equations_.GetLinks()[i].inWorld->GetCurrentResult().GetMatrix() * tensionTorques_[i];
}

/// The tension no longer counts.
void TreeStep::Soften() {
    tensionTorques_.clear();
    dynamics_.SetTension({});
}
