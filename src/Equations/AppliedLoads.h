#pragma once

#include <algorithm>
#include <array>
#include <list>
#include <optional>

#include "Equations/InnerFormulas.h"
#include "Equations/LinkSpring.h"
#include "Equations/TreeEquations.h"
#include "Equations/TurningGimbal.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"
#include "Joint/Springs/VEQDynTorsionSpring.h"

class VEQDynBeam;
class VEQDynBushing;
class VEQDynDofSpring;
class VEQDynForce;
class VEQDynForceElement;
class VEQDynPositionableNode;

/// Loads on the bodies of a mechanism as functions of where they are and how they move. A force element whose law
/// stands here acts exactly at every stage of a step; all others push with a constant force.
///
/// A parameter of an element is a variable, which takes the element's value at the beginning of each step, unless a
/// formula inside the equations drives it.
class AppliedLoads {
public:
    using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;

    /// The equations have their links already.
    AppliedLoads(VEQDynFunctionFactory& factory, const TreeEquations& equations)
        : factory_(factory),
          equations_(equations),
          parts_(equations.GetParts()),
          links_(equations.GetLinks()),
          loads_(links_.size()),
          formulas_(factory, equations) {}

    /// False when there is no law for this kind.
    bool AddSpring(VEQDynSpringBase& element);
    /// A load of the host's on a body of the mechanism.
    void AddForce(VEQDynForce& force);
    /// What the host applies along a joint: on body B, and backwards on A.
    void AddActiveForces(const VEQDynJoint& joint);

    /// Sum of the loads on a link, in its frame; null: none.
    const SpatialPtr& GetLoad(std::size_t link) const { return loads_[link]; }
    /// What they do along the modes of flexible bodies: degree of freedom and force.
    const std::vector<std::pair<int, RealPtr>>& GetModalLoads() const { return modalLoads_; }
    void RefreshParameters(double timePassed);
    void SetElapsedTime(double time) const;
    void FollowMotion() { formulas_.FollowMotion(); }
    bool CountsTurns() const { return !gimbals_.empty(); }
    void CountTurnsOn() const { std::ranges::for_each(gimbals_, &TurningGimbal::FollowMotion); }
    const InnerFormulas& GetFormulas() const { return formulas_; }
    /// Those of the springs that plain numbers can follow as well.
    const std::vector<LinkSpring>& GetLinkSprings() const { return linkSprings_; }
    /// How often the parameters have been taken over.
    int GetNbRefreshes() const { return nbRefreshes_; }
    /// False when an element holds on elsewhere by now, or acts on another side.
    bool IsUpToDate() const;

private:
    /// Frame in which an element holds on to a body; world axes.
    struct Hold {
        int link;                    // or the ground
        VEQTYVTransformation frame;  // in the link's frame, or in the world
        Vector position, velocity, spin;
        VEQDynFunctionPtr<VEQDynMatrix3x3Function> axes;  // of the frame
        Vector arm;                                       // from the link's frame, in its axes
        std::vector<SpatialPtr> modes;  // velocity of the frame for each mode of the body, in its axes
    };

    Hold GetHold(const VEQDynPhysical& body, VEQDynPositionableNode& node);
    Hold GetHold(const VEQDynForce& force);
    /// Of a vector that the body carries along, given in its axes.
    Vector GetDirection(const VEQDynPhysical& body, const VEQTYV3Vector& direction) const;
    /// Or the ground.
    int FindLink(const VEQDynPhysical& body) const;
    VEQTYVTransformation GetFrame(const VEQDynPhysical& body, const VEQDynPositionableNode& node, int link) const;
    void AddLoad(const Hold& at, const Vector& force, const Vector& torque, const VEQTYVString& name);
    RealPtr GetParameter(const VEQDynForceElement& element, const VEQDynElementParameter& parameter);
    /// 1, or 0 in steps in which the solver finds the element's elastic load.
    RealPtr GetElasticShare(const VEQDynSpringBase& element);
    /// The formula that drives a parameter inside the equations, if there is one; the equations then depend on it.
    const VEQDynExpression* FindFormula(const VEQDynImplClass& owner, TYVDynOutputParamEnum id);
    /// 0 where a one-sided element does not act.
    RealPtr LimitToSide(const VEQDynSpringBase& element, const RealPtr& measure, const RealPtr& rest,
                        const RealPtr& load) const;
    /// Of variables, as all parameters are that no formula drives.
    static LinkSpring::Parameters ReadPlainly(const RealPtr& share, const RealPtr& stiffness, const RealPtr& damping,
                                              const RealPtr& rest, const RealPtr& actuator);
    void AddPointSpring(VEQDynSpring& spring);
    void AddTorsionSpring(VEQDynTorsionSpring& spring);
    Vector GetTurnTorque(const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& turn,
                         const std::array<RealPtr, 3>& stiffness) const;
    void AddBushing(VEQDynBushing& bushing);
    void AddBeam(VEQDynBeam& beam);
    bool AddDofSpring(VEQDynDofSpring& spring);
    /// How far a degree of freedom is from a rest value, how fast it moves, and the axis along or about which a load
    /// pushes it alone.
    struct Motion {
        RealPtr stretch, rate;
        Vector axis;
        RealPtr unit = nullptr;            // how far the bodies go where it goes one; null: as far
        int position = -1, velocity = -1;  // of its coordinate, if that stands for a slide or a turn
    };
    /// Nothing for those that no function tells.
    std::optional<Motion> FindMotion(const VEQDynJoint& joint, int dof, const RealPtr& rest, const Hold& a,
                                     const Hold& b);
    /// The same from 0, for the parameters of a curve or a surface that holds a point.
    std::optional<Motion> FindMotionOnGuide(const VEQDynJoint& joint, const JointKind& kind, int dof, const Hold& a,
                                            const Hold& b) const;
    /// An axis of frame A or B that pushes a degree of freedom and no other; null where there is none.
    Vector FindOwnAxis(const VEQDynJoint& joint, const JointKind& kind, int dof, const Hold& a, const Hold& b) const;
    const TurningGimbal& FindGimbal(const VEQDynJoint& joint, const Hold& a, const Hold& b);

    VEQDynFunctionFactory& factory_;
    const TreeEquations& equations_;
    const TreeParts& parts_;
    const std::vector<TreeEquations::Link>& links_;
    std::vector<SpatialPtr> loads_;
    std::vector<std::pair<int, RealPtr>> modalLoads_;
    std::vector<std::pair<VariablePtr, const VEQDynElementParameter*>> parameters_;
    std::vector<std::pair<VariablePtr, const VEQDynSpringBase*>> elasticShares_;
    std::vector<LinkSpring> linkSprings_;
    int nbRefreshes_ = 0;
    std::list<TurningGimbal> gimbals_;  // by the axes of the world
    struct CountedTwist {
        VariablePtr start;  // from which the turn counts on by up to half a turn; it goes on with the bodies
        const VEQDynTorsionSpring* spring;
        double rate = 0.0;
    };
    std::vector<CountedTwist> countedTwists_;
    using LoadVariables = std::array<VariablePtr, 6>;  // on B, in the axes of frame A
    struct ActiveForces {
        LoadVariables load;
        const VEQDynJoint* joint;
        unsigned innerDofs = 0;  // bits of those whose force is a formula inside the equations
        /// For a force of one along some of these, as the joint stands when a step begins.
        std::vector<std::pair<int, LoadVariables>> directions = {};
    };
    std::vector<ActiveForces> activeForces_;
    struct Known {
        const VEQDynPhysical* body;
        VEQDynPublicRef<VEQDynPositionableNode> node;
        int link;
        VEQTYVTransformation frame;
    };
    std::vector<Known> holds_;
    /// Keeps the frame alive that the equations go by, also when the host gives the element another one.
    struct End {
        const VEQDynForce* force;
        VEQDynPublicRef<VEQDynPositionableNode> node;
    };
    std::vector<End> ends_;
    std::vector<std::pair<const VEQDynSpringBase*, TYVDynSpringStateEnum>> states_;
    std::vector<std::pair<const VEQDynTorsionSpring*, VEQDynTorsionSpring::Geometry>> geometries_;
    struct KnownBeam {
        const VEQDynBeam* beam;
        double length;
        std::array<double, 36> stiffness, damping;

        bool IsUpToDate() const;
    };
    std::vector<KnownBeam> beams_;
    InnerFormulas formulas_;
    struct KnownFormula {
        const VEQDynImplClass* owner;
        TYVDynOutputParamEnum id;
        VEQDynRef<VEQDynExpression> formula;  // or null
    };
    std::vector<KnownFormula> knownFormulas_;
};
