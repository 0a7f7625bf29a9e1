#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "Solvers/Dae/FollowedDrives.h"

class TreeDynamics;
class TreeEquations;
class VEQDynJoint;
class VEQDynRRTree;
struct VEQDynConstraintRow;

/// What drives, stops, rubs or springs along the coordinates of a mechanism, told by rows of its joints.
class TreeDrives {
public:
    using Drive = FollowedDrives::Drive;

    explicit TreeDrives(VEQDynRRTree& tree);

    /// A step of length h begins. Motors have more time to get to their places, when it is a part of a longer one.
    void Begin(double h, double timeLeft);

    /// Lets the integration follow what a row asks, throughout the step. False: that cannot be said without a step.
    bool Follow(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row);
    /// What the last step followed, or has been asked to follow since.
    const std::vector<Drive>& GetFollowed() const { return followed_; }
    void ForgetFollowed() { followed_.clear(); }
    /// The same for any row, as long as the mechanism stands about as it does. Tells whether it moves along a sum of
    /// coordinates, wherever that is.
    Drive Linearize(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row, bool* isSum = nullptr);

    /// Whether the motion along a row is a sum of coordinates, given the forces of a load of one along it.
    static bool IsSum(const std::vector<double>& forces, const CoordinateLayout& layout);

    /// Something has held a motion in this step, given the forces of a load of one along it.
    void NoteHold(std::span<const double> forces) { held_.insert(held_.end(), forces.begin(), forces.end()); }
    void ForgetHolds() { held_.clear(); }
    /// All such forces, one after the other. Snapshots hold them.
    const std::vector<double>& GetHolds() const { return held_; }
    void SetHolds(const std::vector<double>& forces) { held_ = forces; }
    /// Takes out of a change of the velocities, in the coordinates of impulses, what has been held.
    void Hold(std::vector<double>& changes);

    /// A motor keeps its speed in this step, and so gets as far as that takes it; given the forces of a load of one
    /// along it. A brake may let it go on before.
    void KeepPace(const VEQDynConstraintRow& motor, std::span<const double> forces, double wayOn);
    /// Forgets those that have been followed and have not got to their speeds.
    void LetWeakOnesGo(const std::vector<Drive>& drives);
    /// At the end: takes the motors that have done so to where they should be.
    void ReturnToPace(VEQDynRRDataForIntegrator& state);

private:
    using Terms = std::vector<Drive::Term>;
    /// Of a motor that moves a sum of coordinates.
    struct Pace {
        std::size_t firstTerm, endTerm;  // in `paceTerms_`
        double way;                      // in the step
        int followed = -1;               // its number among these; −1: it is not
    };

    bool FindTerms(std::span<const double> forces, Terms& terms) const;
    bool TurnsAbout(const VEQTYV3Vector& direction) const;
    double MeasureRest(const Pace& pace, const VEQDynRRDataForIntegrator& state) const;

    const VEQDynRRTree& tree_;
    const TreeEquations& equations_;
    TreeDynamics& dynamics_;
    double step_ = 0.0, timeLeft_ = 0.0;
    std::vector<Drive> followed_;
    std::vector<Pace> paces_;
    Terms paceTerms_;
    std::vector<double> held_;               // forces along the coordinates, of one hold after the other
    std::vector<double> forces_, response_;  // work space
};
