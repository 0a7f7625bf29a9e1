#pragma once

#include <vector>

#include "Joint/VEQDynJoint.h"

/// What motors, end stops and the like of some joints have done in the parts of a step. They tell the mean of it: a tug
/// in one of them counts as little as that lasts.
class DriveForces {
public:
    void Clear() {
        duration_ = 0.0;
        impulses_.clear();
    }
    /// Of all parts; 0: there have been none.
    double GetDuration() const { return duration_; }
    bool IsEmpty() const { return duration_ == 0.0; }
    /// A part is over.
    template <class Joints>
    void Add(double duration, Joints&& joints);
    /// After the last one, to the same joints.
    template <class Joints>
    void Tell(Joints&& joints) const;

private:
    double duration_ = 0.0;
    std::vector<double> impulses_;
};

template <class Joints>
void DriveForces::Add(double duration, Joints&& joints) {
    std::size_t i = 0;
    duration_ += duration;
    for (const auto& joint : joints) {
        joint->VisitRowOwners([&](const VEQDynRowOwner& owner) {
            if (i == impulses_.size()) impulses_.push_back(0.0);
            impulses_[i++] += duration * owner.GetForce();
        });
    }
}

template <class Joints>
void DriveForces::Tell(Joints&& joints) const {
    std::size_t i = 0;
    for (const auto& joint : joints) {
        joint->VisitRowOwners([&](VEQDynRowOwner& owner) {
            if (i < impulses_.size()) owner.StoreForce(impulses_[i++] / duration_);
        });
    }
}
