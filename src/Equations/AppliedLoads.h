#pragma once

#include <array>

#include "Equations/TreeEquations.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

class VEQDynForce;
class VEQDynPositionableNode;
class VEQDynSpring;
class VEQDynSpringBase;
struct VEQDynElementParameter;

/// Loads on the bodies of a mechanism as functions of where they are and how they move. A force element whose law
/// stands here acts exactly at every stage of a step; all others push with a constant force.
///
/// A parameter of an element is a variable. It takes the element's value at the beginning of each step.
class AppliedLoads {
public:
    using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;

    AppliedLoads(VEQDynFunctionFactory& factory, const TreeParts& parts, const std::vector<TreeEquations::Link>& links)
        : factory_(factory), parts_(parts), links_(links), loads_(links.size()) {}

    /// False when there is no law for this kind.
    bool AddSpring(VEQDynSpringBase& element);
    /// What the host applies along a joint: on body B, and backwards on A, where B's frame is.
    void AddActiveForces(const VEQDynJoint& joint);

    /// Sum of the loads on a link, in its frame; null: none.
    const SpatialPtr& GetLoad(std::size_t link) const { return loads_[link]; }
    void RefreshParameters() const;
    /// False when an element holds on elsewhere by now, or acts on another side.
    bool IsUpToDate() const;

private:
    /// Frame in which an element holds on to a body; world axes.
    struct Hold {
        int link;                    // or the ground
        VEQTYVTransformation frame;  // in the link's frame, or in the world
        Vector position, velocity, spin;
        VEQDynFunctionPtr<VEQDynMatrix3x3Function> axes;  // of the frame
    };

    Hold GetHold(const VEQDynPhysical& body, const VEQDynPositionableNode& node);
    Hold GetHold(const VEQDynForce& force);
    VEQTYVTransformation GetFrame(const VEQDynPhysical& body, const VEQDynPositionableNode& node, int link) const;
    void AddLoad(const Hold& at, const Vector& force, const Vector& torque);
    RealPtr GetParameter(const VEQDynElementParameter& parameter);
    /// 0 where a one-sided element does not act.
    RealPtr LimitToSide(const VEQDynSpringBase& element, const RealPtr& measure, const RealPtr& rest,
                        const RealPtr& load) const;
    void AddPointSpring(VEQDynSpring& spring);

    VEQDynFunctionFactory& factory_;
    const TreeParts& parts_;
    const std::vector<TreeEquations::Link>& links_;
    std::vector<SpatialPtr> loads_;
    std::vector<std::pair<VariablePtr, const VEQDynElementParameter*>> parameters_;
    std::vector<std::pair<std::array<VariablePtr, 6>, const VEQDynJoint*>> activeForces_;
    struct Known {
        const VEQDynPhysical* body;
        const VEQDynPositionableNode* node;
        int link;
        VEQTYVTransformation frame;
    };
    std::vector<Known> holds_;
    std::vector<std::pair<const VEQDynSpringBase*, TYVDynSpringStateEnum>> states_;
};
