#pragma once

#include <vector>

#include "Equations/TreeEquations.h"
#include "Numerics/WideVector.h"

/// What the functions of `TreeEquations` say of a tree of rigid links whose joints slide and turn, while nothing else
/// stands in its equations. In plain numbers that takes a fraction of the time.
///
/// Everything is written in world axes about one point, the origin of the first link. There a link goes along with its
/// parent, and an axis with the frame that carries it (Featherstone, Rigid Body Dynamics Algorithms, 2008).
class RigidLinks {
public:
    static bool CanDescribe(const TreeEquations& equations);
    explicit RigidLinks(const TreeEquations& equations);

    void SetPositions(const std::vector<double>& positions);
    const VEQTYVTransformation& GetPlacement(std::size_t link) const { return placements_[link]; }
    struct Twist {
        WideVector linear, angular;  // the first one of the point of reference
    };
    /// Velocity for a rate of one.
    const Twist& GetAxis(std::size_t dof) const { return axes_[dof]; }
    struct Mass {
        WideVector center;   // from the point of reference
        WideMatrix inertia;  // about that centre
    };
    const Mass& GetMass(std::size_t link) const { return masses_[link]; }

    /// The forces that the degrees of freedom need at these rates without accelerating.
    void FindBiasForces(const std::vector<double>& rates, std::vector<double>& forces);
    /// Whether these would be others now at the same rates.
    bool IsGravityNew() const { return !(gravity_ == equations_.GetGravity()); }
    /// Of a link's centre of mass at the rates asked for last.
    VEQDynTwist GetVelocity(std::size_t link) const;

private:
    struct Frame {
        WideMatrix axes;
        WideVector origin;
    };
    struct Link {
        int parent, firstStep, endStep;  // from there on
        double mass;
        Mass own;        // in its own frame
        Frame onParent;  // where the steps begin
    };
    struct Step {
        JointStep kind;
        bool isReversed;
        int position, velocity, endVelocity;
    };
    struct Motion {
        Twist velocity, acceleration;
        WideVector force, torque;  // that the link needs, and all that hangs on it
    };
    void Place(const double* positions);
    void Go(const Step& step, const double* q, Frame& frame);
    void Follow(const double* rates, double* forces);

    const TreeEquations& equations_;
    std::vector<Link> links_;
    std::vector<Step> steps_;

    // At the last state
    std::vector<Frame> frames_;
    std::vector<VEQTYVTransformation> placements_;
    std::vector<Mass> masses_;
    std::vector<Twist> axes_;
    std::vector<Motion> motions_;
    VEQTYV3Vector gravity_;  // that they were found for
};
