#pragma once

#include <vector>

#include "Frame/VEQDynRef.h"

class ExternalCollisionDetector;
class VEQDynCollidable;
class VEQDynSolver;

/// Collision detectors that the host has added to a solver.
class HostDetectors {
public:
    /// Ignored when there is one of the same name.
    void Add(ExternalCollisionDetector& detector, bool isEnabled);
    void SetEnabled(bool isEnabled);

    /// Tells them of a collidable that has joined the solver. They hear of compounds, meshes and custom shapes only.
    void AddCollidable(const VEQDynCollidable& collidable);
    void FollowChangedModel(const VEQDynSolver& solver);

    /// Lets them look for contacts and adds these to the solver's own; false when there are none. Only its rigid bodies
    /// react.
    bool AddContacts(VEQDynSolver& solver);
    /// Whether one of them has not accepted what it found in its last run.
    bool HaveRefused() const { return haveRefused_; }
    /// Deepest contact, in the host's units; −1 without any detector.
    double GetMaxPenetration() const;

private:
    std::vector<VEQDynRef<ExternalCollisionDetector>> detectors_;
    bool haveRefused_ = false;
    bool wereUnsound_ = false;  // some of the last contacts; the host hears of it when that begins
};
