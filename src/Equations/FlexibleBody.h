#pragma once

#include <array>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "Equations/JointMotion.h"
#include "Frame/Revision.h"

class VEQDynFlexibleDescriptor;
class VEQDynFlexibleNode;
class VEQDynPhysical;
class VEQDynPositionableNode;

/// A flexible body in plain numbers: how its inertia and what moves it depend on the coordinates q of its modes.
/// Implementation units, the body's axes, about its origin.
///
/// The displacements are linear in q. What this does to the inertia of the whole body counts to the second order, so
/// that momentum and energy are kept.
class FlexibleBody {
public:
    /// Whether the body has modes: its modal data have been accepted.
    static bool IsFlexible(const VEQDynPhysical& body);
    /// False when neither its modal data nor the host say how it resists turning: then it does so as one point.
    static bool HasInertia(const VEQDynPhysical& body);
    /// Null for a body without modes.
    static std::shared_ptr<const FlexibleBody> Make(const VEQDynPhysical& body);

    int GetNbModes() const { return nbModes_; }
    /// By which the host's modal coordinates are multiplied here. Deformations are small, and integrators are to follow
    /// them as exactly as large motions.
    double GetModeUnit() const { return 100.0 * length_ * std::sqrt(massUnit_); }
    double GetMass() const { return mass_; }
    double GetModalMass(int i, int j) const { return pairs_[Index(i, j)].mass; }
    /// Of a mode, in rad/s.
    double GetFastestRate() const;
    /// Whether modes and body feel each other's accelerations.
    bool AreModesCoupled() const { return !(leftOut_ & (eOnModes | eOnBody)); }
    /// Whether the data are still those that it was made from.
    bool IsUpToDate(const VEQDynPhysical& body) const;

    struct Inertia {
        VEQTYV3Vector moment;                // mass times centre of mass
        VEQTYV3x3Matrix inertia;             // about the origin
        std::vector<VEQTYV3Vector> momenta;  // of each mode at a rate of one
        std::vector<VEQTYV3Vector> spins;    // its angular momentum
    };
    void ComputeInertia(const double* q, Inertia& inertia) const;

    /// Twelve numbers: angular and linear velocity of the body's frame, then its angular and linear acceleration (a
    /// spatial one); then coordinates, rates and accelerations of the modes.
    static constexpr int firstMode = 12;
    /// Torque and force that the motion takes, then the force along each mode.
    void ComputeForces(const double* motion, double* forces) const;

    // Nodes

    /// −1 when the frame is none that moves with the deformation.
    int FindNode(const VEQDynPositionableNode* frame) const;
    const VEQTYVTransformation& GetRestPlacement(int node) const { return nodes_[node].rest; }
    /// Placement in the body, as it is deformed.
    VEQTYVTransformation GetPlacement(int node, const double* q) const;
    /// Displacement, in the host's units, and the angles about x, y and z.
    std::array<double, 6> GetDisplacement(int node, const double* q) const;
    struct Twist {
        VEQTYV3Vector angular, linear;
    };
    /// Velocity of the node at a rate of one of each mode.
    void ComputeTwists(int node, const double* q, std::vector<Twist>& twists) const;
    VEQTYV3Vector GetVelocity(int node, const double* rates) const;
    /// Largest angle by which a node is turned.
    double GetLargestTurn(const double* q) const;
    /// Largest displacement and turn of a node at a coordinate of one.
    double GetModeSize(int mode) const;
    /// Motion of the node relative to its place at rest, in its own axes.
    JointMotion BuildNodeMotion(VEQDynFunctionFactory& factory, int node, const VariablePtr* positions,
                                const VariablePtr* rates) const;

private:
    struct Mode {
        VEQTYV3Vector momentum, spin;
        VEQTYV3x3Matrix gyroscopic;   // torque at a rate of one for each angular velocity
        VEQTYV3x3Matrix centrifugal;  // force ω · C ω
    };
    /// What mode i feels of mode j.
    struct Pair {
        double mass, stiffness, damping;
        VEQTYV3Vector momentum, spin;  // derivatives by q_j
        VEQTYV3Vector gyroscopic;
        VEQTYV3x3Matrix centrifugal;
    };
    struct Node {
        const VEQDynFlexibleNode* node;
        VEQTYVTransformation rest;
        std::vector<VEQTYV3Vector> displacements, turns;  // of each mode
        bool isStill;
    };

    /// Terms that VEQDynDisableFlexMatrix leaves out, to find out what they do. The first two are one here: what the
    /// body does to its modes, they do to it.
    enum Term {
        eOnModes = 1,
        eOnBody = 2,
        eCoriolis = 4,
        eGyroscopicOnBody = 8,
        eGyroscopicOnModes = 16,
        eCentrifugal = 32
    };

    FlexibleBody() = default;
    void ReadInertia(const VEQDynPhysical& body);
    void TellLeftOut() const;
    void ReadNodes(const VEQDynFlexibleDescriptor& descriptor);
    std::size_t Index(int i, int j) const { return i * nbModes_ + j; }
    /// Half the turn as a Rodrigues vector.
    VEQTYV3Vector GetTurn(const Node& node, const double* q) const;

    int nbModes_ = 0;
    double mass_ = 0.0;
    VEQTYV3Vector moment_;
    VEQTYV3x3Matrix inertia_{0.0};
    std::vector<Mode> modes_;
    std::vector<Pair> pairs_;
    std::vector<Node> nodes_;
    std::vector<std::pair<const void*, Revision>> sources_;  // matrices that it was made from, and their revisions
    int leftOut_ = 0;
    double length_ = 1.0, massUnit_ = 1.0;
    mutable Inertia work_;
};

/// `FlexibleBody::ComputeForces` as functions of the body's motion.
std::vector<RealPtr> FlexibleForces(const std::shared_ptr<const FlexibleBody>& body, const SpatialPtr& velocity,
                                    const SpatialPtr& acceleration, const std::vector<RealPtr>& modes);
