#pragma once

#include <cstddef>
#include <vector>

#include "Joint/VEQDynJoint.h"

/// What motors, end stops and the like of some joints have done in the parts of a step. They tell the mean of it: a tug
/// in one of them counts as little as that lasts.
class DriveForces {
public:
    void Clear() {
        duration_ = 0.0;
        driven_.clear();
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
    struct Driven {
        const VEQDynRowOwner* owner;
        double impulse;
    };
    /// The number of an owner, who mostly comes next; others do where a joint has broken. Behind the last: he is new.
    std::size_t Find(const VEQDynRowOwner& owner, std::size_t next) const {
        for (std::size_t k = 0; k < driven_.size(); ++k) {
            const std::size_t i = (next + k) % driven_.size();
            if (driven_[i].owner == &owner) return i;
        }
        return driven_.size();
    }

    double duration_ = 0.0;
    std::vector<Driven> driven_;
};

template <class Joints>
void DriveForces::Add(double duration, Joints&& joints) {
    std::size_t i = 0;
    const bool isFirst = IsEmpty();
    duration_ += duration;
    for (const auto& joint : joints) {
        joint->VisitRowOwners([&](const VEQDynRowOwner& owner) {
            if (!isFirst) i = Find(owner, i);
            if (i == driven_.size()) driven_.push_back({&owner, 0.0});
            driven_[i++].impulse += duration * owner.GetForce();
        });
    }
}

template <class Joints>
void DriveForces::Tell(Joints&& joints) const {
    std::size_t i = 0;
    for (const auto& joint : joints) {
        joint->VisitRowOwners([&](VEQDynRowOwner& owner) {
            i = Find(owner, i);
            if (i < driven_.size()) owner.StoreForce(driven_[i++].impulse / duration_);
        });
    }
}
