#pragma once

#include <Eigen/Core>
#include <Eigen/SparseCholesky>
#include <span>
#include <vector>

#include "Model/VEQDynPhysical.h"

class VEQDynJoint;
class VEQDynSpringBase;

/// Bodies that joints and springs tie together, and how they answer in their next step to somebody who pushes some of
/// them. Contacts, motors and end stops don't count.
///
/// A motion is that of the centre of mass, then the turn; world axes.
class PushedMechanism {
public:
    /// That of a body which can move. The pusher tells how firmly joints have to hold.
    PushedMechanism(const VEQDynPhysical& body, const VEQDynBodyState& pusher, double step);

    /// Whether springs belong to it, and the rest is known. What joints alone hold is met by what they have done so
    /// far.
    bool IsSprung() const { return isSprung_; }
    /// Number of a body; −1: it is no part of the mechanism.
    int Find(const VEQDynPhysical& body) const;
    /// Of its velocity in the step, when nobody pushes.
    VEQDynTwist GetChange(int body) const;
    /// How bodies resist together to changes of their velocities: impulses, less those for their own inertia. All
    /// others give way as they like.
    Eigen::MatrixXd ComputeResistance(std::span<const int> bodies) const;

private:
    using Matrix = Eigen::Matrix<double, 6, 6>;
    struct Tie;

    struct Relations {
        std::vector<const VEQDynJoint*> joints;
        std::vector<const VEQDynSpringBase*> springs;
    };
    /// Those that belong to the mechanism of the first body, each once.
    Relations FindMembers();
    static Matrix GetInertia(const VEQDynPhysical& body);
    void Solve(const std::vector<Tie>& ties, double step);

    std::vector<const VEQDynPhysical*> bodies_;
    bool isSprung_ = false;
    Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> factor_;
    Eigen::VectorXd changes_;
};
