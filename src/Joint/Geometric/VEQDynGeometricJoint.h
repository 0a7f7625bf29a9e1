#pragma once

#include <TYVDynamics/TYVDynGeometricElement.h>

#include "Joint/Geometric/JointChain.h"
#include "Joint/VEQDynJoint.h"

class VEQDynFlexibleNode;

/// Base of the joints that keep a relation between a point, line, plane or other element of body A and one of body B.
/// It acts in joint coordinates only.
///
/// Each element is carried by its body from the moment when it is set. The relation that the joint keeps is the one
/// that it finds when the last element is set: a radius, a distance or an angle is what the elements have between them
/// then. Where a node of a flexible body becomes the joint's frame, the point comes to it, and the node carries all.
///
/// A kind is a chain of elementary joints that leave the bodies just the freedom that the relation leaves:
/// `PlanChain` writes it down, and the degrees of freedom are those of the chain.
class VEQDynGeometricJoint : public VEQDynJoint {
public:
    using Element = TYVDynGeometricElement;

    /// False when there was not enough memory.
    bool IsComplete() const { return VEQDynJoint::IsComplete() && !isTorn_; }

    /// Values that are not finite change nothing.
    void SetPoint(Element element, const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr);
    /// A direction without length is remembered, but the joint keeps to the former one.
    void SetDirection(Element element, const VEQTYV3Vector& direction, const VEQDynPositionable* relativeTo = nullptr);
    /// In the world.
    VEQTYV3Point GetPoint(Element element) const;
    VEQTYV3Vector GetVector(Element element) const;
    /// Of unit length; the z axis of the body as long as there is none.
    VEQTYV3Vector GetDirection(Element element) const;
    /// As it was set.
    const VEQTYV3Vector& GetGivenDirection(Element element) const { return At(element).given; }

    /// Plans the chain anew, for the bodies as they stand: all its degrees of freedom start from 0.
    void UpdateInternalJoints() override;
    void RenewInternalJoints() override;
    void Resume() override;
    void VisitReferences(const ReferenceVisitor& visit) override;

    /// How far the relation is from the one that the joint keeps: a length first, angles from the fourth on.
    void GetRelativePosition(double (&position)[6]) const override;
    void ConvertUnits(const UnitChange& units) override;

protected:
    using enum TYVDynGeometricElement;
    static constexpr int eBodyA = JointChain::eBodyA, eBodyB = JointChain::eBodyB;

    VEQDynGeometricJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, TYVDynJointTypeEnum type)
        : VEQDynJoint(allocator, a, b, type) {}
    ~VEQDynGeometricJoint() override = default;

    /// The elementary joints, placed by the elements as they are at the moment. Constructors end with
    /// `UpdateInternalJoints`, which asks for it first.
    virtual JointChain PlanChain() const = 0;
    /// The same for a chain that has bent far: its degrees of freedom go on.
    virtual JointChain PlanBentChain() const { return PlanChain(); }
    /// For a chain that is to hold on to other bodies than before.
    void ForgetChain();
    /// Lets the element's body carry a world vector instead of the former one.
    void Carry(Element element, const VEQTYV3Vector& vector);
    /// Where the chain ends on body B, in the world.
    VEQTYV3Point GetEndOnB() const { return (GetBodyB().GetTransformationRef() * GetFrameBPlacement()).GetVector(); }
    /// What the elements have between them at the moment, of what the joint keeps.
    struct Measures {
        double length = 0.0;
        double angle = 0.0;
        double tiltOfA = 0.0, tiltOfB = 0.0;
    };
    virtual Measures Measure() const { return {}; }
    /// Unit vectors: along a way, and two across it. A way without length counts as the z axis of body A.
    struct Axes {
        VEQTYV3Vector along, u, w;
    };
    Axes MakeAxesAlong(VEQTYV3Vector way) const;
    static bool IsSamePoint(const VEQTYV3Point& p, const VEQTYV3Point& q) { return (p - q).Norm() <= 1e-6; }

    // Two lines, by the point and direction of A and those of B

    struct LinePair {
        bool areParallel, areOne;
        VEQTYV3Vector normal;  // to both
        VEQTYV3Vector across;  // to the line of A and to the normal
    };
    LinePair GetLines() const;
    /// They keep their distance and turn about their common normal. Lines that are parallel when they are set stay so;
    /// others may become parallel on their way, and cross again beyond.
    JointChain PlanLineDistance() const;
    JointChain PlanCrossingLines(const VEQTYV3Vector& normal) const;
    /// By the normal about which they have turned.
    JointChain PlanBentLines() const { return PlanCrossingLines(GetElementaryJoints()[1]->GetAxis()); }
    double MeasureLineDistance() const;
    double MeasureAxisAngle() const { return GetDirection(eDirectionOfA).AngleTo(GetDirection(eDirectionOfB)); }

private:
    struct CarriedElement {
        VEQTYV3Vector own;  // in the frame of the body that carries it
        VEQTYV3Vector given;
    };
    void SetFrame(int side, VEQDynPositionableNode& node) override;
    /// By which the joint holds on to body A (0) or B (1), if that is flexible; null: it is not.
    const VEQDynFlexibleNode* FindNode(int side) const;
    VEQTYVTransformation GetCarrier(Element element) const;
    VEQTYVTransformation GetCarrier(int side) const;
    CarriedElement& At(Element element) { return elements_[static_cast<std::size_t>(element)]; }
    const CarriedElement& At(Element element) const { return elements_[static_cast<std::size_t>(element)]; }
    VEQDynPhysical& GetNode(int node) const;
    /// With `goesOn` the degrees of freedom keep their values, and count on along their new axes.
    void PlaceChain(const JointChain& chain, bool goesOn = false);
    void GoOnFrom(VEQDynJoint& joint, const VEQTYVTransformation& placement, const VEQDynDofValues* values);
    /// Null for a step that is no slide.
    VEQDynDofLimit* FindSlideLimit(std::size_t step) const;
    void MakeChain(const JointChain& chain);
    bool WeldToNode(int side);
    void TearChain();

    std::array<CarriedElement, static_cast<std::size_t>(Element::eDirectionOfReference) + 1> elements_;
    std::vector<JointChain::Step> steps_;       // that the elementary joints were made for
    std::vector<double> starts_;                // of their first degrees of freedom, where they were placed last
    std::array<VEQDynPhysical*, 2> onNodes_{};  // massless bodies that move as the nodes; null: none
    Measures kept_;
    bool isTorn_ = false;  // memory has run out
};
