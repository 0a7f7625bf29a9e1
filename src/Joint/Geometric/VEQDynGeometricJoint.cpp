/*
 * Turns a plan of steps into elementary joints between body A and body B, and records the relation
 * that they hold. Each element is stored in the frame of its carrier, so it moves along and is
 * read back in the world. Setting one leads through PlanChain to PlaceChain, which makes joints
 * only if the steps differ, places them, and measures the relation last. RenewInternalJoints plans
 * anew a chain that has bent too far, and lets its values go on. GetRelativePosition compares the
 * present measures with the recorded ones.
 */
#include "Joint/Geometric/VEQDynGeometricJoint.h"

#include <algorithm>
#include <cmath>

#include "Joint/Couplings/VEQDynEquationParameterJoint.h"
#include "Joint/VEQDynCylindricalJoint.h"
#include "Joint/VEQDynHingeJoint.h"
#include "Joint/VEQDynPointToPointJoint.h"
#include "Joint/VEQDynRigidJoint.h"
#include "Joint/VEQDynSliderJoint.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Model/Simulation.h"

namespace {

bool IsFinite(const VEQTYV3Vector& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

/// Null when memory runs out.
VEQDynJoint* MakeElementaryJoint(VEQMemAllocator& allocator, TYVDynJointTypeEnum type, VEQDynPhysical* from,
                                 VEQDynPhysical* to) {
    switch (type) {
        case eHinge:
            return MakeJoint<VEQDynHingeJoint>(allocator, from, to);
        case eSlider:
            return MakeJoint<VEQDynSliderJoint>(allocator, from, to);
        case eCylindrical:
            return MakeJoint<VEQDynCylindricalJoint>(allocator, from, to);
        default:
            return MakeJoint<VEQDynPointToPointJoint>(allocator, from, to);
    }
}

}  // namespace

// Elements

/// Placement of the body that carries an element.
VEQTYVTransformation VEQDynGeometricJoint::GetCarrier(Element element) const {
    if (element == eDirectionOfReference)
        return GetReferenceBody() ? GetReferenceBody()->GetTransformationRef() : VEQTYVTransformation();
    // The order of the enumeration matters here: what comes before ePointOfB belongs to A.
    const bool isOfA = element < ePointOfB || element == eDirectionOfA || element == eSecondDirectionOfA;
    return GetCarrier(isOfA ? 0 : 1);
}

/// Where the body would be if it had not bent, but moved as a whole with the node.
VEQTYVTransformation VEQDynGeometricJoint::GetCarrier(int side) const {
    const VEQTYVTransformation& body = (side == 0 ? GetBodyA() : GetBodyB()).GetTransformationRef();
    const VEQDynFlexibleNode* node = FindNode(side);
    // A node that rests at x = 10 and has moved to 10.2 shifts the carrier by 0.2 from the body.
    // An unbent one leaves it where the body is.
    return node ? body * node->GetRelativeTransformation() * node->GetRestPlacement().Inverse() : body;
}

const VEQDynFlexibleNode* VEQDynGeometricJoint::FindNode(int side) const {
    return dynamic_cast<const VEQDynFlexibleNode*>(side == 0 ? GetFrameA() : GetFrameB());
}

void VEQDynGeometricJoint::SetFrame(int side, VEQDynPositionableNode& node) {
    const bool wasOnNode = FindNode(side);
    // Between ordinary frames the chain can stay. Only nodes get a massless body and a weld, so
    // when one comes or goes, the chain is forgotten, and SetPoint below has it made anew.
    if (!wasOnNode && !dynamic_cast<VEQDynFlexibleNode*>(&node)) return VEQDynJoint::SetFrame(side, node);
    ForgetChain();
    VEQDynJoint::SetFrame(side, node);
    SetPoint(side == 0 ? ePointOfA : ePointOfB, node.GetTransformation().GetVector());
}

void VEQDynGeometricJoint::Carry(Element element, const VEQTYV3Vector& vector) {
    At(element).own = GetCarrier(element).Inverse() * vector;
}

void VEQDynGeometricJoint::SetPoint(Element element, const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    const VEQTYV3Point world = relativeTo ? relativeTo->GetTransformation() * point : point;
    if (!IsFinite(world)) return;
    At(element).own = GetCarrier(element).Inverse() * world;
    UpdateInternalJoints();
}

void VEQDynGeometricJoint::SetDirection(Element element, const VEQTYV3Vector& direction,
                                        const VEQDynPositionable* relativeTo) {
    // Stored before the check, so GetGivenDirection also returns what is refused below.
    At(element).given = direction;
    constexpr double shortest = 1e-6;
    if (!IsFinite(direction) || !(direction.Norm() > shortest)) return;
    Carry(element, relativeTo ? relativeTo->GetTransformation() * direction : direction);
    UpdateInternalJoints();
}

VEQTYV3Point VEQDynGeometricJoint::GetPoint(Element element) const {
    // Points and directions are both stored as vectors. The conversion makes this one shift with
    // its carrier and not only turn.
    return GetCarrier(element) * VEQTYV3Point(At(element).own);
}

VEQTYV3Vector VEQDynGeometricJoint::GetVector(Element element) const {
    return GetCarrier(element) * At(element).own;
}

VEQTYV3Vector VEQDynGeometricJoint::GetDirection(Element element) const {
    VEQTYV3Vector direction = GetVector(element);
    return direction.Normalize() > 0.0 ? direction : GetCarrier(element).GetMatrix().GetColumn(2);
}

VEQDynGeometricJoint::Axes VEQDynGeometricJoint::MakeAxesAlong(VEQTYV3Vector way) const {
    constexpr double shortest = 1e-6;
    Axes axes;
    axes.along = way.Normalize() > shortest ? way : GetBodyA().GetTransformationRef().GetMatrix().GetColumn(2);
    ComputeOrthonormalBasis(axes.along, axes.u, axes.w);
    return axes;
}

VEQDynGeometricJoint::LinePair VEQDynGeometricJoint::GetLines() const {
    const VEQTYV3Vector line = GetDirection(eDirectionOfA);
    VEQTYV3Vector normal = Cross(line, GetDirection(eDirectionOfB));
    constexpr double leastAngle = 1e-3;  // below it the host means parallel lines, in rounded numbers
    const bool areParallel = !(normal.Norm() > leastAngle);
    bool areOne = false;
    if (areParallel) {
        const VEQTYV3Vector offset = GetPoint(ePointOfB) - GetPoint(ePointOfA);
        // Parallel lines have no usable cross product, so the normal is the part of the offset
        // across the line: for a line along z, (3, 0, 7) gives (3, 0, 0).
        normal = offset - Dot(offset, line) * line;
        areOne = IsSamePoint(normal, {});
        if (areOne) normal = MakeAxesAlong(line).u;
    }
    normal.Normalize();
    return {areParallel, areOne, normal, Cross(normal, line)};
}

JointChain VEQDynGeometricJoint::PlanLineDistance() const {
    const VEQTYV3Point p = GetPoint(ePointOfA), q = GetPoint(ePointOfB);
    const VEQTYV3Vector line = GetDirection(eDirectionOfA);
    const LinePair lines = GetLines();
    // Here the distance is 0: the point of B stays on the line of A, and B turns freely about it.
    if (lines.areOne) return JointChain(eBodyA).Slide(q, line).Swivel(q).End(eBodyB);
    if (!lines.areParallel) return PlanCrossingLines(lines.normal);
    // Parallel lines would gape if they went sideways.
    return JointChain(eBodyA).TurnAndSlide(p, line).Turn(q, lines.normal).Turn(q, line).End(eBodyB);
}

/// Where lines become parallel, they slide in one direction only, and the place where they cross is nowhere. So what
/// slides along the second line goes across the first one there.
JointChain VEQDynGeometricJoint::PlanCrossingLines(const VEQTYV3Vector& normal) const {
    constexpr double nearlyParallel = 0.3, most = 0.8;  // radians
    const VEQTYV3Point p = GetPoint(ePointOfA), q = GetPoint(ePointOfB);
    const VEQTYV3Vector line = GetDirection(eDirectionOfA), other = GetDirection(eDirectionOfB),
                        across = Cross(normal, line);
    // Absolute values fold the angle into 0 to π/2, whichever way the lines point.
    const double angle = std::atan2(std::abs(Dot(across, other)), std::abs(Dot(line, other)));
    const bool areNearlyParallel = angle < nearlyParallel;
    // The bend limit has the chain planned again before the second slide comes to run along the
    // first. An angle of 0.5 allows a bend of 0.35, which leaves at least 0.15, and from there the
    // slide goes across.
    return JointChain(eBodyA)
        .TurnAndSlide(p, line)
        .Bend(p, normal, areNearlyParallel ? most : std::min(angle - 0.5 * nearlyParallel, most))
        .Slide(q, areNearlyParallel ? across : other)
        .Turn(q, other)
        .End(eBodyB)
        .CountLastFirst();
}

/// Nearly parallel lines cross far away. They keep any distance that is not less than the one between parallel lines.
double VEQDynGeometricJoint::MeasureLineDistance() const {
    const LinePair lines = GetLines();
    const double distance = std::abs(Dot(GetPoint(ePointOfB) - GetPoint(ePointOfA), lines.normal));
    const bool haveCrossed = !steps_.empty() && steps_.back().type == eSlider;
    // PlaceChain measures while kept_ still has the former length, so the distance does not grow
    // when a chain is renewed with parallel lines: with 5 kept, 7 counts as 5, and 4 as 4.
    return lines.areParallel && haveCrossed ? std::min(distance, kept_.length) : distance;
}

// The chain

VEQDynPhysical& VEQDynGeometricJoint::GetNode(int node) const {
    if (node == JointChain::eBodyA) return onNodes_[0] ? *onNodes_[0] : GetBodyA();
    if (node == JointChain::eBodyB) return onNodes_[1] ? *onNodes_[1] : GetBodyB();
    if (node == JointChain::eReferenceBody) return *GetReferenceBody();
    return *GetFakeBodies()[node];
}

void VEQDynGeometricJoint::UpdateInternalJoints() {
    // Asks the base class, because this class's own IsComplete is false for a torn chain, which
    // could then never be built again.
    if (!VEQDynJoint::IsComplete()) return;
    try {
        PlaceChain(PlanChain());
    } catch (const std::bad_alloc&) {
        TearChain();
    }
}

/// Memory has run out: the joint holds nothing until an element is set again.
void VEQDynGeometricJoint::TearChain() {
    isTorn_ = true;
    ForgetChain();
}

void VEQDynGeometricJoint::ForgetChain() {
    ReleaseChain();
    // These point to bodies made for the chain that goes. The steps go too, since they must match
    // the elementary joints index by index.
    onNodes_ = {};
    steps_.clear();
    if (GetSolver()) GetSolver()->JointsHaveChanged();
}

/// Frame B stands to frame A as it did before.
void VEQDynGeometricJoint::GoOnFrom(VEQDynJoint& joint, const VEQTYVTransformation& placement,
                                    const VEQDynDofValues* values) {
    const VEQTYVTransformation world = joint.GetFrameA()->GetTransformation() * placement;
    VEQTYVQuaternion orientation;  // free of the rounding that would add up
    orientation.ImportMatrix(world.GetMatrix());
    orientation.Normalize();
    joint.GetFrameB()->SetWorldTransformation({world.GetVector(), orientation.GetMatrix()});
    // Whole turns do not show in a placement, so the values are put back as they were counted.
    for (int k = 0; k < joint.GetNbDof(); ++k)
        joint.SetDofValues(k, values[k]);
}

void VEQDynGeometricJoint::PlaceChain(const JointChain& chain, bool goesOn) {
    const bool isSame =
        std::ranges::equal(chain.steps, steps_, [](const auto& a, const auto& b) { return a.IsLike(b); });
    if (isSame) {
        // The joints are used again, but the record takes over the present anchors, axes and bend
        // limits.
        steps_ = chain.steps;
    } else {
        MakeChain(chain);
    }
    // Joints that were just made have no former values to go on from.
    goesOn &= isSame;
    starts_.assign(steps_.size(), 0.0);
    if (isTorn_) return;
    // Bodies on nodes are placed first, since the ends of the chain are anchored to them.
    for (const int side : {0, 1}) {
        if (onNodes_[side]) onNodes_[side]->SetTransformation(GetCarrier(side));
    }
    VEQTYVTransformation ends[] = {GetFrameAPlacement(), GetFrameBPlacement()};
    for (std::size_t i = 0; i < steps_.size(); ++i) {
        const JointChain::Step& step = chain.steps[i];
        VEQDynJoint& joint = *GetElementaryJoints()[i];
        // Read before the anchor and axis move, since GoOnFrom needs the old placement and values.
        const VEQTYVTransformation former = joint.ComputeRelativeFramePlacement();
        VEQDynDofValues formerValues[3];
        for (int k = 0; k < joint.GetNbDof(); ++k)
            joint.GetDofValues(k, formerValues[k]);
        joint.SetAnchorPoint(step.anchor);
        if (step.type == ePointToPoint) {
            static_cast<VEQDynPointToPointJoint&>(joint).RefreshFrames();
        } else {
            joint.SetAxis(step.axis);
        }
        for (int k = 0; k < joint.GetNbDof(); ++k)
            joint.SetDofValues(k, {});
        for (const int node : {step.from, step.to}) {
            // Only a step that ends on A or B tells where the joint's own frame belongs.
            if (node >= 0 || node == JointChain::eReferenceBody) continue;
            ends[node == JointChain::eBodyA ? 0 : 1] =
                node == step.from ? joint.GetFrameAPlacement() : joint.GetFrameBPlacement();
        }
        if (goesOn) {
            GoOnFrom(joint, former, formerValues);
            starts_[i] = formerValues[0].value;
        }
        // A slide that goes on keeps its count, so its limit stays as well.
        if (VEQDynDofLimit* limit = goesOn ? nullptr : FindSlideLimit(i)) *limit = step.upperLimit;
        joint.UpdateDofValues(true);
    }
    for (std::size_t i = 0; i < chain.ties.size(); ++i) {
        const auto getJoint = [&](int step) { return GetElementaryJoints()[step].Get(); };
        static_cast<VEQDynEquationParameterJoint&>(*GetElementaryJoints()[steps_.size() + i])
            .SetCoupledDofs(getJoint(chain.ties[i].first), getJoint(chain.ties[i].second), 0, 0);
    }
    // A frame on a node stays with the node; others move to the ends of the chain.
    if (!onNodes_[0]) GetFrameA()->SetTransformation(ends[0]);
    if (!onNodes_[1]) GetFrameB()->SetTransformation(ends[1]);
    // Whatever the elements have between them now becomes the relation to keep.
    kept_ = Measure();
}

void VEQDynGeometricJoint::RenewInternalJoints() {
    for (std::size_t i = 0; i < steps_.size(); ++i) {
        VEQDynDofValues bend;
        const double most = steps_[i].mostBend;
        if (most > 0.0) GetElementaryJoints()[i]->GetDofValues(0, bend);
        // A mostBend of 0 marks a step that is not watched. With a start of 2 and 0.8 allowed,
        // values from 1.2 to 2.8 pass.
        if (most == 0.0 || std::abs(bend.value - starts_[i]) <= most) continue;
        // Bodies that the host has just moved come back first: the joint keeps its relation.
        double error[6];
        VEQDynGeometricJoint::GetRelativePosition(error);
        // PlaceChain would record a wrong distance as the one to keep, so renewal waits for a
        // later call unless the length is right: with 99 kept, to within 1e-7.
        if (std::abs(error[0]) <= 1e-9 * (1.0 + kept_.length)) PlaceChain(PlanBentChain(), true);
        return;
    }
}

void VEQDynGeometricJoint::Resume() {
    constexpr double most = 1e-6;  // that a step leaves
    double errors[6];
    VEQDynGeometricJoint::GetRelativePosition(errors);
    errors[0] /= 1.0 + kept_.length;
    // Small errors leave the record alone, since taking them over at each call would let the
    // relation drift. With a length of 9 kept, up to 1e-5 counts as small. Beyond that, the
    // present relation becomes the one to keep.
    if (isTorn_ || std::ranges::all_of(errors, [](double error) { return std::abs(error) <= most; })) return;
    kept_ = Measure();
}

VEQDynDofLimit* VEQDynGeometricJoint::FindSlideLimit(std::size_t step) const {
    if (steps_[step].type != eSlider) return nullptr;
    // The cast relies on MakeElementaryJoint, which makes a slider for this type.
    return &static_cast<VEQDynSliderJoint&>(*GetElementaryJoints()[step]).GetLaw().limits.upper;
}

void VEQDynGeometricJoint::VisitReferences(const ReferenceVisitor& visit) {
    std::ranges::for_each(starts_, visit);
    for (std::size_t i = 0; i < steps_.size() && !isTorn_; ++i) {
        if (VEQDynDofLimit* limit = FindSlideLimit(i)) visit(limit->value);
    }
}

// Others find the parts by index, so the order is fixed: the chain's massless bodies come before
// those for nodes, and joints for steps before ties, then welds. With 4 steps, the first tie is
// joint 4.
void VEQDynGeometricJoint::MakeChain(const JointChain& chain) {
    ForgetChain();
    isTorn_ = false;
    for (int i = 0; i < chain.nbMasslessBodies; ++i)
        isTorn_ |= !AddFakeBody(chain.steps[0].anchor);
    for (const int side : {0, 1})
        isTorn_ |= FindNode(side) && !(onNodes_[side] = AddFakeBody({}));
    for (const JointChain::Step& step : chain.steps) {
        if (isTorn_) break;
        isTorn_ = !AddElementaryJoint(
            MakeElementaryJoint(GetMemAllocator(), step.type, &GetNode(step.from), &GetNode(step.to)));
    }
    for (std::size_t i = 0; i < chain.ties.size() && !isTorn_; ++i)
        isTorn_ =
            !AddElementaryJoint(MakeJoint<VEQDynEquationParameterJoint>(GetMemAllocator(), &GetBodyA(), &GetBodyB()));
    for (const int side : {0, 1})
        isTorn_ = isTorn_ || !WeldToNode(side);
    steps_ = chain.steps;
    if (isTorn_) TearChain();
}

/// True if there is none.
bool VEQDynGeometricJoint::WeldToNode(int side) {
    if (!onNodes_[side]) return true;
    VEQDynPhysical& body = side == 0 ? GetBodyA() : GetBodyB();
    onNodes_[side]->SetTransformation(body.GetTransformationRef());
    auto* weld = AddElementaryJoint(MakeJoint<VEQDynRigidJoint>(GetMemAllocator(), &body, onNodes_[side]));
    if (!weld) return false;
    // The weld ties the moving node to the place where it rests in the massless body. That body so
    // stands where GetCarrier puts the carrier, and follows the bending.
    weld->SetFrameA(*(side == 0 ? GetFrameA() : GetFrameB()));
    weld->GetFrameB()->SetTransformation(FindNode(side)->GetRestPlacement());
    return true;
}

// What the joint keeps

void VEQDynGeometricJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    const Measures now = Measure();
    // Only the length keeps its sign; differences of angles count by size.
    position[0] = now.length - kept_.length;
    position[3] = std::abs(now.angle - kept_.angle);
    position[4] = std::abs(now.tiltOfA - kept_.tiltOfA);
    position[5] = std::abs(now.tiltOfB - kept_.tiltOfB);
}

void VEQDynGeometricJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    // Directions and kept angles hold no length, so only the points and the kept length change.
    for (const Element point : {ePointOfA, eSecondPointOfA, ePointOfB})
        At(point).own *= units.distance;
    units.Length(kept_.length);
}
