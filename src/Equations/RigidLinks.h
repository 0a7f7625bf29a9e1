#pragma once

#include <vector>

#include "Equations/TreeEquations.h"
#include "Numerics/Trees/LinkTree.h"
#include "Numerics/WideVector.h"

/// What the functions of `TreeEquations` say of a tree of rigid links whose joints slide and turn, while nothing else
/// stands in its equations but plain springs. In plain numbers that takes a fraction of the time.
///
/// Everything is written in world axes about one point, the origin of the first link. There a link goes along with its
/// parent, and an axis with the frame that carries it (Featherstone, Rigid Body Dynamics Algorithms, 2008).
class RigidLinks {
public:
    static bool CanDescribe(const TreeEquations& equations);
    explicit RigidLinks(const TreeEquations& equations);

    void SetPositions(const std::vector<double>& positions);
    const VEQTYVTransformation& GetPlacement(std::size_t link) const { return state_.placements[link]; }
    /// The forces that the degrees of freedom need at these rates, and the positions set last, without accelerating.
    void FindBiasForces(const std::vector<double>& positions, const std::vector<double>& rates,
                        std::vector<double>& forces);
    /// Whether these would be others now at the same rates.
    bool AreLoadsNew() const {
        return !(state_.gravity == equations_.GetGravity()) || state_.nbRefreshes != equations_.GetNbRefreshes();
    }
    /// Of a link's centre of mass at the rates asked for last.
    VEQDynTwist GetVelocity(std::size_t link) const;
    /// How the velocity of a link's point changes there while nothing accelerates the degrees of freedom; world axes.
    VEQDynTwist MeasureDrift(std::size_t link, const VEQTYV3Point& point) const;
    /// How the links move and what they weigh as they stand, all of a tree of them.
    void WriteTo(LinkTree& tree) const;
    double GetMass() const { return mass_; }

    struct Frame {
        WideMatrix axes;
        WideVector origin;
    };
    struct Mass {
        WideVector center;   // from the point of reference
        WideMatrix inertia;  // about that centre
    };
    struct Twist {
        WideVector linear, angular;  // the first one of the point of reference
    };
    struct Motion {
        Twist velocity, acceleration;
        WideVector force, torque;  // that the link needs, and all that hangs on it
    };
    /// What has been found for the last positions and rates, for who comes back there.
    struct State {
        std::vector<Frame> frames;
        std::vector<VEQTYVTransformation> placements;
        std::vector<Mass> masses;
        std::vector<Twist> axes;  // of the degrees of freedom: velocities for a rate of one
        std::vector<Motion> motions;
        // That they were found for
        VEQTYV3Vector gravity;
        int nbRefreshes = 0;  // of the springs' parameters
    };
    const State& GetState() const { return state_; }
    void Exchange(State& state);

private:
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
    void Place(const double* positions);
    void Go(const Step& step, const double* q, Frame& frame);
    void Follow(const double* positions, const double* rates, double* forces);
    void AddSprings(const double* positions, const double* rates, double* forces);

    const TreeEquations& equations_;
    std::vector<Link> links_;
    std::vector<Step> steps_;
    double mass_ = 0.0;  // of all
    State state_;
};
