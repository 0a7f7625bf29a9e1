#include "Solvers/JointCoordinates/LastingLoads.h"

#include <algorithm>
#include <cmath>

#include "Solvers/JointCoordinates/TreeDynamics.h"
#include "Solvers/Mechanisms/Tension.h"

void LastingLoads::Clear() {
    forces_.clear();
    contacts_.clear();
}

void LastingLoads::Reserve() {
    if (!IsEmpty()) return;
    forces_.assign(dynamics_.GetNbDofs(), 0.0);
    sizes_ = forces_;
}

void LastingLoads::AddOfJoint(int link, const VEQDynWrench& load, const VEQDynPositionableNode* node) {
    Reserve();
    work_.assign(forces_.size(), 0.0);
    dynamics_.AddLoad(link, load, work_);
    dynamics_.AddNodeLoad(link, node, load, work_);
    for (std::size_t i = 0; i < work_.size(); ++i) {
        forces_[i] += work_[i];
        sizes_[i] += std::abs(work_[i]);
    }
}

void LastingLoads::AddOfContact(int link, const VEQDynWrench& load) {
    if (load.force == VEQTYV3Vector() && load.torque == VEQTYV3Vector()) return;
    Reserve();
    contacts_.resize(dynamics_.GetTree().GetLinks().size());
    contacts_[link] += load;
}

/// What all contacts pass on through the joints pulls at each link, or presses it, like `MeasurePull`.
std::vector<double> LastingLoads::MeasurePullsOfContacts() const {
    std::vector<double> pulls(contacts_.size());
    std::vector<VEQTYV3Vector> forces(contacts_.size());
    for (std::size_t i = pulls.size(); i-- > 0;) {
        forces[i] += contacts_[i].force;
        pulls[i] += Dot(forces[i], dynamics_.GetCenter(i) - dynamics_.GetPlace(i));
        const int parent = dynamics_.GetTree().GetLinks()[i].parent;
        if (parent == LinkTree::ground) continue;
        forces[parent] += forces[i];
        pulls[parent] += Dot(forces[i], dynamics_.GetPlace(i) - dynamics_.GetCenter(parent));
    }
    return pulls;
}

void LastingLoads::Begin(const std::vector<VEQTYV3x3Matrix>& tension) {
    if (contacts_.empty()) return;
    constexpr double rounding = 1e-9;
    isHeld_.resize(forces_.size());
    for (std::size_t i = 0; i < forces_.size(); ++i)
        isHeld_[i] = std::abs(forces_[i]) > rounding * sizes_[i] ? 1 : 0;
    const std::vector<double> pulls = tension.empty() ? MeasurePullsOfContacts() : std::vector<double>();
    const auto measurePull = [&](std::size_t i) {
        if (tension.empty()) return pulls[i];
        // A foot that has hung until now is pressed by what it comes to stand on.
        return MeasurePull(tension[i]) + Dot(contacts_[i].force, dynamics_.GetCenter(i) - dynamics_.GetPlace(i));
    };
    for (std::size_t i = 0; i < contacts_.size(); ++i) {
        const LinkTree::Link& link = dynamics_.GetTree().GetLinks()[i];
        if (measurePull(i) < 0.0) std::fill_n(isHeld_.begin() + link.firstMotion, link.nbMotions, 1);
    }
    work_.assign(forces_.size(), 0.0);
    dynamics_.AddLoads(contacts_, work_);
    for (std::size_t i = 0; i < forces_.size(); ++i)
        forces_[i] += isHeld_[i] != 0 ? work_[i] : 0.0;
}

std::vector<double>& LastingLoads::HoldAll() {
    if (!contacts_.empty()) dynamics_.AddLoads(contacts_, forces_);
    contacts_.clear();
    return forces_;
}

void LastingLoads::AddForces(std::vector<double>& forces) {
    for (std::size_t i = 0; i < forces_.size(); ++i)
        forces[i] += forces_[i];
    if (contacts_.empty()) return;
    work_.assign(forces_.size(), 0.0);
    dynamics_.AddLoads(contacts_, work_);
    for (std::size_t i = 0; i < forces_.size(); ++i)
        forces[i] += isHeld_[i] != 0 ? 0.0 : work_[i];
}
