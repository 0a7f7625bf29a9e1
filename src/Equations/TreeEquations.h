#pragma once

#include <algorithm>
#include <array>
#include <list>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "Equations/JointMotion.h"
#include "Equations/TreeParts.h"
#include "Equations/TurningGimbal.h"
#include "Frame/Revision.h"
#include "FunctionGraph/Values/VEQDynInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynWrench.h"

class AppliedLoads;
class FlexibleBody;
class VEQDynInertia;
class VEQDynPositionableNode;
struct LinkSpring;

/// The equations of motion of a mechanism, written in the function graph.
///
/// The unknowns are the coordinates of its joints: positions q, velocities v and accelerations a. A joint's coordinates
/// are its degrees of freedom, of body B relative to A, whichever of them hangs on the other. A quaternion has four
/// positions and three velocities; everything else as many of one as of the other.
///
/// Everything that concerns a link is written in the link's frame, which is the frame of its joint on its body: the
/// recursive Newton-Euler method with spatial vectors (Featherstone, Rigid Body Dynamics Algorithms, 2008). Gravity
/// enters as an acceleration of the ground, so that bodies without other loads need no force at all.
///
/// The modes of a flexible body are coordinates, too, and follow those of its joint. What holds on to one of its nodes
/// moves with them.
class TreeEquations {
public:
    struct Link {
        int firstPosition, nbPositions;
        int firstVelocity, nbVelocities;
        JointKind kind{JointFreedom::None()};
        VEQTYVTransformation frame;          // of the joint on the body
        VEQTYVTransformation frameOnParent;  // of the joint on the parent's body, as the parent's frame sees it
        VEQDynRRInertia inertia;             // in the link's frame
        std::shared_ptr<const FlexibleBody> flexible;  // null: the body is rigid
        int nbModes = 0;                               // the last ones of the coordinates:
        std::vector<VariablePtr> modes, modeRates, modeAccelerations;
        bool isFixed = false;                 // a flexible body that the host holds
        int parentNode = -1, ownNode = -1;    // of flexible bodies, that the joint holds on to; −1: none
        std::vector<SpatialPtr> carriedAxes;  // velocity for a rate of one of each mode of the parent; empty: none
        JointMotion motion;                   // relative to the parent's joint frame
        PlacementPtr inParent;                // of the link's frame in that of the parent
        PlacementPtr inWorld;
        SpatialPtr velocity;
        SpatialPtr acceleration;  // less gravity
        SpatialPtr bias;          // the acceleration while all a are 0
        SpatialPtr force;         // that the joint transmits to the link and all that hangs on it
    };

    /// Something that the mechanism holds besides its joints, by a force of its own (a multiplier): the acceleration
    /// has to be 0.
    struct Row {
        RealPtr position;                               // error; its rate is the velocity
        RealPtr acceleration;                           // of the error
        RealPtr bias;                                   // the acceleration while all a are 0
        std::vector<std::pair<int, RealPtr>> jacobian;  // derivatives of the acceleration by a
    };

    TreeEquations(VEQDynFunctionFactory& factory, const TreeParts& parts);
    ~TreeEquations();

    /// Springs whose forces the equations hold.
    const std::vector<VEQDynSpringBase*>& GetSprings() const { return springs_; }
    /// The same for forces of the host that follow a formula.
    struct DrivenForce {
        VEQDynRef<VEQDynForce> force;
        VEQDynRef<VEQDynPositionableNode> node;
        bool isBodyFixed;

        friend bool operator==(const DrivenForce&, const DrivenForce&) = default;
    };
    const std::vector<DrivenForce>& GetDrivenForces() const { return drivenForces_; }
    bool Drives(const VEQDynForce& force) const {
        return std::ranges::any_of(drivenForces_, [&](const DrivenForce& driven) { return driven.force == &force; });
    }
    /// Takes over what the host has set of them, at the beginning of a step, or of a part of one of which some time has
    /// passed.
    void RefreshParameters(double timePassed) const;
    /// How much has passed since then, for formulas that read the time.
    void SetElapsedTime(double time) const;
    /// Once the unknowns have been set: lets formulas of the host read the model as it is there.
    void FollowMotion() const;
    /// Whether springs pull at free turns, which count on from where the equations are whenever they are told to.
    bool CountTurns() const;
    void CountTurnsOn() const;
    /// Those of their springs that plain numbers can follow as well, and whether they hold other loads besides.
    const std::vector<LinkSpring>& GetLinkSprings() const;
    bool HasOtherLoads() const;
    /// How often parameters have been taken over.
    int GetNbRefreshes() const;
    /// Whether they compute formulas of the host, which serve one thread at a time.
    bool HasFormulas() const;
    /// Whether such formulas change with time or motion.
    bool FollowFormulas() const;

    /// Whether the joints and masses are still those that the equations were made for.
    bool IsUpToDate() const;

    VEQDynFunctionFactory& GetFactory() const { return factory_; }
    const TreeParts& GetParts() const { return parts_; }
    /// Variables of the equations: 0 until they are set.
    void SetGravity(const VEQTYV3Vector& gravity);
    const VEQTYV3Vector& GetGravity() const { return gravity_; }
    const std::vector<Link>& GetLinks() const { return links_; }
    const std::vector<Row>& GetRows() const { return rows_; }
    /// What a loop holds, in the order of its rows.
    const std::vector<JointCondition>& GetConditions(std::size_t loop) const { return conditions_[loop]; }
    /// Number of the velocity or position that belongs to a degree of freedom of a joint; −1: there is none, as for the
    /// positions of a ball joint.
    int FindDof(const VEQDynJoint& joint, int dof, bool position) const;
    /// The farthest that a link reaches from its joint, by its mass or by the next joint: what a length is long
    /// against.
    double GetReach() const { return reach_; }
    /// Placement of a link's body, and the velocity of its centre of mass, as the functions have them now.
    struct BodyMotion {
        VEQTYVTransformation placement;
        VEQDynTwist velocity;
    };
    BodyMotion GetBodyMotion(std::size_t link) const;
    int GetNbPositions() const { return positions.size(); }
    int GetNbVelocities() const { return velocities.size(); }

    // The unknowns
    std::vector<VariablePtr> positions;
    std::vector<VariablePtr> velocities;
    std::vector<VariablePtr> accelerations;

    // One equation a degree of freedom: the force that the motion needs along it.
    std::vector<RealPtr> forces;      // M a + h
    std::vector<RealPtr> biasForces;  // h

private:
    /// Of a joint that closes a loop, in the links that carry them or in the world.
    struct LoopFrames {
        VEQTYVTransformation a, b;

        friend bool operator==(const LoopFrames&, const LoopFrames&) = default;
    };

    /// Where a link's frames and its inertia come from.
    struct Source {
        VEQTYVTransformation onBody, onParent;  // the joint's frames
        const VEQDynInertia* inertia;
        Revision revision;  // of that

        friend bool operator==(const Source&, const Source&) = default;
    };
    static Source GetSource(const TreeParts::Link& part);
    template <class Visit>
    void ForEachJoint(Visit visit) const;
    VEQTYVTransformation GetFrameOnParent(const TreeParts::Link& part) const;
    void AddDeformations(const TreeParts::Link& part, Link& link);
    SpatialPtr BuildFlexibleForce(const Link& link, bool withAccelerations, std::vector<RealPtr>& result) const;
    /// Frame that a link carries, or the ground: its placement there, and how it moves, in its own axes.
    struct CarriedFrame {
        PlacementPtr placement;
        SpatialPtr velocity, acceleration, bias;
    };
    CarriedFrame Carry(int link, const VEQTYVTransformation& frame, const VEQDynPositionableNode* node) const;
    std::vector<DrivenForce> FindDrivenForces() const;
    LoopFrames GetLoopFrames(const TreeParts::Loop& loop) const;
    void AddLink(const TreeParts::Link& part);
    void BuildForces(bool withAccelerations, std::vector<RealPtr>& result);
    void MeasureReach();
    void AddLoop(const TreeParts::Loop& loop);
    /// A degree of freedom as a relation sees it.
    struct DofFunctions {
        RealPtr value, acceleration;
        RealPtr bias;  // the acceleration while all a are 0
    };
    /// Angular motion of a joint's frame B relative to frame A; in the axes of B, but for the rotation to those of A.
    struct RelativeTurn {
        VEQDynFunctionPtr<VEQDynMatrix3x3Function> rotation;
        VEQDynFunctionPtr<VEQDynVector3Function> spin, acceleration, bias;
    };
    DofFunctions FindTurn(const VEQDynJoint& joint, int dof, const RelativeTurn& turn);
    std::optional<DofFunctions> FindDofFunctions(const VEQDynJoint& joint, int dof);
    void AddRelation(const DofRelation& relation);
    void AddRow(const RealPtr& position, const RealPtr& acceleration, const RealPtr& bias);
    void DifferentiateRows();
    void FindWay(const TreeParts::Loop& loop, std::vector<int>& way) const;
    void LeadGuides() const;
    void NameFunctions();

    VEQDynFunctionFactory& factory_;
    TreeParts parts_;
    VEQTYV3Vector gravity_;
    std::array<VariablePtr, 3> gravityVariables_;
    SpatialPtr groundAcceleration_;
    std::vector<Link> links_;
    std::vector<Source> sources_;  // of the links
    double reach_ = 1.0;
    std::unique_ptr<AppliedLoads> loads_;
    std::vector<VEQDynSpringBase*> springs_;
    std::vector<DrivenForce> drivenForces_;
    /// What the equations know of a joint besides where it is.
    struct KnownJoint {
        explicit KnownJoint(const VEQDynJoint& joint);

        int locks;
        bool isActive;                                        // the host applies forces along it
        std::array<const VEQDynPositionableNode*, 2> frames;  // only told apart

        friend bool operator==(const KnownJoint&, const KnownJoint&) = default;
    };
    std::vector<KnownJoint> joints_;
    std::vector<Row> rows_;
    std::vector<std::vector<JointCondition>> conditions_;  // of each loop
    std::vector<LoopFrames> loopFrames_;
    /// Of joints that close loops.
    struct TiedDof {
        const VEQDynJoint* joint;
        int dof;
        DofFunctions functions;
    };
    std::vector<TiedDof> tiedDofs_;
    std::list<TurningGimbal> gimbals_;  // with turns that a relation ties, by the axes of frame B
};
