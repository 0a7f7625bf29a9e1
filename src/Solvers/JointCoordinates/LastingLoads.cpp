#include "Solvers/JointCoordinates/LastingLoads.h"

#include <algorithm>
#include <cmath>

#include "Solvers/JointCoordinates/TreeDynamics.h"

void LastingLoads::Clear() {
    forces_.clear();
    contacts_.clear();
}

void LastingLoads::Reserve() {
    if (!IsEmpty()) return;
    forces_.assign(dynamics_.GetNbDofs(), 0.0);
    sizes_ = forces_;
}

void LastingLoads::AddOfJoint(const std::vector<double>& forces) {
    Reserve();
    for (std::size_t i = 0; i < forces.size(); ++i) {
        forces_[i] += forces[i];
        sizes_[i] += std::abs(forces[i]);
    }
}

void LastingLoads::AddOfContact(int link, const VEQDynWrench& load) {
    if (load.force == VEQTYV3Vector() && load.torque == VEQTYV3Vector()) return;
    Reserve();
    contacts_.resize(dynamics_.GetTree().GetLinks().size());
    contacts_[link] += load;
}

void LastingLoads::Begin() {
    if (contacts_.empty()) return;
    constexpr double rounding = 1e-9;
    isHeld_.resize(forces_.size());
    work_.assign(forces_.size(), 0.0);
    dynamics_.AddLoads(contacts_, work_);
    for (std::size_t i = 0; i < forces_.size(); ++i) {
        isHeld_[i] = std::abs(forces_[i]) > rounding * sizes_[i] ? 1 : 0;
        if (isHeld_[i] != 0) forces_[i] += work_[i];
    }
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
