#include <cmath>

#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynPhysical.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Solvers/JointCoordinates/TreeStep.h"

// Flexible bodies of a mechanism: their modes, which the host may set and read, and what moves with them.

namespace {

/// Where the modes of a link stand among the positions and the velocities.
std::size_t GetFirstPosition(const TreeEquations::Link& link) {
    return link.firstPosition + link.nbPositions - link.nbModes;
}
std::size_t GetFirstVelocity(const TreeEquations::Link& link) {
    return link.firstVelocity + link.nbVelocities - link.nbModes;
}

}  // namespace

template <class Visit>
void VEQDynRRTree::ForEachMode(Visit visit) const {
    for (std::size_t i = 0; hasModes_ && i < equations_.GetLinks().size(); ++i) {
        const TreeEquations::Link& link = equations_.GetLinks()[i];
        for (int k = 0; k < link.nbModes; ++k) {
            double position = 0.0, velocity = 0.0, acceleration = 0.0;
            equations_.GetParts().links[i].body->GetFlexibleDescriptor()->GetModeData(k, position, velocity,
                                                                                      acceleration);
            const std::size_t number = k;
            const double unit = link.flexible->GetModeUnit();
            visit(GetFirstPosition(link) + number, GetFirstVelocity(link) + number, unit * position, unit * velocity);
        }
    }
}

bool VEQDynRRTree::AreModesMoved() const {
    bool areMoved = false;
    ForEachMode([&](std::size_t position, std::size_t velocity, double q, double rate) {
        constexpr double rounding = 1e-14;
        areMoved |= std::abs(q - state_.positions[position]) > rounding * std::abs(q) ||
                    std::abs(rate - state_.velocities[velocity]) > rounding * std::abs(rate);
    });
    return areMoved;
}

void VEQDynRRTree::ReadModes() {
    ForEachMode([&](std::size_t position, std::size_t velocity, double q, double rate) {
        state_.positions[position] = q;
        state_.velocities[velocity] = rate;
        equations_.positions[position]->SetResult(q);
    });
}

VEQDynRRSpatialVector VEQDynRRTree::GetVelocityOfModes(std::size_t i) const {
    VEQDynRRSpatialVector sum(VEQDynRRSpatialVector::eMotion);
    const TreeEquations::Link& link = equations_.GetLinks()[i];
    const auto add = [&](const TreeEquations::Link& flexible, const SpatialPtr* axes) {
        for (int k = 0; k < flexible.nbModes; ++k)
            sum += axes[k]->GetCurrentResult() * state_.velocities[GetFirstVelocity(flexible) + k];
    };
    add(link, link.motion.axes.data() + (link.nbVelocities - link.nbModes));
    if (!link.carriedAxes.empty()) {
        const int parent = equations_.GetParts().links[i].parent;
        add(equations_.GetLinks()[parent], link.carriedAxes.data());
    }
    return sum;
}

void VEQDynRRTree::WriteModes(std::size_t i) const {
    const TreeEquations::Link& link = equations_.GetLinks()[i];
    VEQDynPhysical& body = *equations_.GetParts().links[i].body;
    VEQDynFlexibleDescriptor& descriptor = *body.GetFlexibleDescriptor();
    const double* q = state_.positions.data() + GetFirstPosition(link);
    const double* rates = state_.velocities.data() + GetFirstVelocity(link);
    const double* accelerations = state_.accelerations.data() + GetFirstVelocity(link);
    const double unit = 1.0 / link.flexible->GetModeUnit();
    for (int k = 0; k < link.nbModes; ++k)
        descriptor.SetModeData(k, unit * q[k], unit * rates[k], unit * accelerations[k]);

    auto* mesh = dynamic_cast<VEQDynMesh*>(body.GetShape());
    auto* deformation = mesh ? dynamic_cast<VEQDynRealMatrix*>(mesh->GetSecondLinkedObject()) : nullptr;
    const int nbNodes = descriptor.GetNbNodes();
    if (deformation &&
        (deformation->GetMatrix().GetNbRows() < 6 * nbNodes || deformation->GetMatrix().GetNbColumns() < 1))
        deformation = nullptr;
    double fastest = 0.0;
    for (int node = 0; node < nbNodes; ++node) {
        descriptor.GetNode(node)->Deform(link.flexible->GetPlacement(node, q));
        const std::array<double, 6> displacement = link.flexible->GetDisplacement(node, q);
        descriptor.GetNode(node)->SetNodeData(displacement);
        for (int k = 0; deformation && k < 6; ++k)
            deformation->GetMatrix().SetValue(6 * node + k, 0, displacement[k]);
        fastest = std::max(fastest, link.flexible->GetVelocity(node, rates).Norm());
    }
    // Its frame may rest while the body vibrates.
    if (fastest > body.GetSleepVelocityThreshold()) body.WakeUp();
}
