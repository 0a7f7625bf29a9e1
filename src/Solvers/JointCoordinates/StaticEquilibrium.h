#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <vector>

#include "Solvers/Dae/FollowedDrives.h"

class VEQDynRRTree;

/// Finds out where a mechanism rests.
///
/// It creeps from where it is, as through something viscous, q' = a, which ends in an equilibrium that holds. The steps
/// are implicit and grow while the accelerations fall, until they are Newton's (pseudo-transient continuation; Kelley
/// and Keyes, Convergence Analysis of Pseudo-Transient Continuation, 1998).
class StaticEquilibrium {
public:
    using Values = std::vector<double>;
    using JointState = TYVDynStaticEquilibriumJointStateEnum;

    /// What may be changed of each degree of freedom of the tree, and which acceleration still counts as rest.
    /// Joints that the tree cannot follow have stops all the same.
    StaticEquilibrium(VEQDynRRTree& tree, const std::vector<JointState>& states, const Values& tolerances,
                      const std::vector<VEQDynJoint*>& unfollowed);
    /// False: there is none that can be reached; the mechanism is anywhere then.
    bool Find();

private:
    struct Unknown {
        std::size_t velocity;  // number of the degree of freedom
        bool isPosition;
    };

    bool Search();
    bool Stiffen();
    bool Soften(FollowedDrives::Drive& stop, double stiffness);
    void AddTurningStops(VEQDynJoint& joint, std::vector<FollowedDrives::Drive>& drives);
    void Measure();
    void ChooseUnknowns();
    void Differentiate();
    bool ComputeWay(double resistance);
    bool DoAllWaysLeadDown() const;
    void Move(double share);
    double MeasureError(const Values& units) const;
    double MeasureLength(const Values& way) const;
    double MeasureNextLength();

    VEQDynRRTree& tree_;
    const std::vector<JointState>& states_;
    const Values& tolerances_;
    std::vector<FollowedDrives::Drive> stops_, softStops_;
    Values stiffnesses_;                    // that the soft ones are to have in the end; infinite: hard
    double square_ = 0.0;                   // of the highest frequency that they may have for now
    std::vector<VEQDynJoint*> unfollowed_;  // with stops that push along other coordinates wherever the mechanism goes

    FollowedDrives holders_;  // of what may not move, and of what lies at a stop
    std::vector<bool> isHeld_;
    std::vector<Unknown> unknowns_;
    Values accelerations_, start_, derivatives_, matrix_, way_, next_, rates_;
    Dense::Factorisation factors_;  // of the last way
};
