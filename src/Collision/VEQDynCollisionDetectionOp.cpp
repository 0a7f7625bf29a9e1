/*
 * Tests one pair in two stages. `Compute` starts stage 0, which clears the old results, sets the
 * tolerance and calls `ComputeProximity`; only if the shapes then intersect and contacts are
 * wanted does stage 1 call `ComputeContacts`. Both stages end by filtering the shared `contacts_`.
 * A derived class can fill that through `AddContact`, or all at once and then trim it with
 * `KeepWantedContacts` and `FollowCustomDirection`. A contact's point lies on B; A's point is at
 * `point - depth * normal`.
 */
#include "Collision/VEQDynCollisionDetectionOp.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Collision/OperatorRecords.h"
#include "Support/PrintOut.h"

VEQDynCollisionDetectionOp::VEQDynCollisionDetectionOp(VEQMemAllocator& allocator, const VEQDynShape& a,
                                                       const VEQDynShape& b)
    : VEQDynPolyMeshOp(allocator), a_(&a), b_(&b) {
    contacts_.reserve(30);
}

// Placements and `tolerance_` keep the values of the former pair, so `SetPlacements` has to follow
// before a run; stage 0 works out the tolerance anew.
TYVDynHRESULT VEQDynCollisionDetectionOp::Reset(const VEQDynShape& a, const VEQDynShape& b) {
    a_ = &a;
    b_ = &b;
    collisionMode = eAllContacts;
    proximityMode = eTouchOnly;
    proximityTolerance = 1e-35;
    baseTolerance = 0.0;
    manifoldDepthRange = -1.0;
    cornerReach = 0.0;
    customDirection_ = searchDirection_ = formerNormal_ = {};
    memory_ = nullptr;
    operandData_[0].reset();
    operandData_[1].reset();
    ClearResults();
    return TYVDynSuccess;
}

void VEQDynCollisionDetectionOp::ClearResults() {
    intersecting_ = inProximity_ = false;
    distance_ = -1.0;
    separationNormal_ = {};
    contacts_.clear();
}

TYVDynHRESULT VEQDynCollisionDetectionOp::SetCustomDirection(const VEQTYV3Vector& direction) {
    // The limit is for the square: 1.2e-7 there is a length of about 0.00035. Shorter ones become
    // exactly zero, because `FollowCustomDirection` compares with the zero vector to see that
    // there is no direction.
    constexpr double leastSquare = std::numeric_limits<float>::epsilon();
    customDirection_ = direction.SquareNorm() < leastSquare ? VEQTYV3Vector() : direction;
    customDirection_.Normalize();
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynCollisionDetectionOp::SetOperandSupportMappingData(int operand,
                                                                       const VEQDynSupportMappingData& data) {
    if (operand != 0 && operand != 1) return TYVDynFailure;
    operandData_[operand] = data;
    // `GetFirstDirection` prefers a stored direction, which would hide the points just set.
    searchDirection_ = {};
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynCollisionDetectionOp::GetOperandSupportMappingData(int operand,
                                                                       VEQDynSupportMappingData& data) const {
    if ((operand != 0 && operand != 1) || !operandData_[operand]) return TYVDynFailure;
    data = *operandData_[operand];
    return TYVDynSuccess;
}

TYVDynShapeEnum VEQDynCollisionDetectionOp::GetOperandShapeType(int operand, int* tag) const {
    const VEQDynShape& shape = operand == 0 ? *a_ : *b_;
    if (tag) *tag = shape.GetTag();
    return shape.GetKind();
}

// Without a stored direction, the way from B's point to A's point stands in for the normal. Each
// point is in the frame of its own shape, so both go to world axes first. The result is not
// normalized, and zero if the points coincide.
VEQTYV3Vector VEQDynCollisionDetectionOp::GetFirstDirection() const {
    if (searchDirection_ != VEQTYV3Vector() || !operandData_[0] || !operandData_[1]) return searchDirection_;
    return placementA_.GetMatrix().MultTranspose(placementA_ * VEQTYV3Point(operandData_[0]->point) -
                                                 placementB_ * VEQTYV3Point(operandData_[1]->point));
}

/// The places that look most at each other.
void VEQDynCollisionDetectionOp::RenewOperandData() {
    // Only the slots that have been set are renewed. The normal points towards A, so the side of A
    // that faces B lies along its opposite.
    if (searchDirection_ == VEQTYV3Vector()) return;
    const VEQTYV3Vector normal = placementA_ * searchDirection_;
    if (operandData_[0]) a_->SupportMapping(placementA_.GetMatrix(), -normal, *operandData_[0]);
    if (operandData_[1]) b_->SupportMapping(placementB_.GetMatrix(), normal, *operandData_[1]);
}

void VEQDynCollisionDetectionOp::PrintInfo() const {
    PrintOut("Info:\tNbContacts\t%d\n", static_cast<int>(contacts_.size()));
}

namespace {

/// Operand and feature for each shape that has one, then the end of the list.
void WriteFeatures(VEQDynOperatorRecordWriter& writer, const VEQDynCollisionDetectionOp& op) {
    VEQDynSupportMappingData data;
    for (int operand = 0; operand < 2; ++operand) {
        if (op.GetOperandSupportMappingData(operand, data) != TYVDynSuccess) continue;
        writer.Write(operand);
        writer.Write(data.featureId);
    }
    writer.Write(-1);
    writer.Write(-1);
}

}  // namespace

void VEQDynCollisionDetectionOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(proximityMode);
    writer.Write(collisionMode);
    for (const double length : {proximityTolerance, tolerance_, manifoldDepthRange})
        writer.Write(length);
    writer.Write(2);
    writer.Write(a_);
    writer.Write(b_);
    WriteRecord(writer, placementA_);
    WriteRecord(writer, placementB_);
    WriteFeatures(writer, *this);
    if (customDirection_ != VEQTYV3Vector()) WriteRecord(writer, customDirection_);
}

void VEQDynCollisionDetectionOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    WriteFeatures(writer, *this);
    writer.Write(static_cast<int>(inProximity_));
    writer.Write(distance_);
    writer.Write(static_cast<int>(intersecting_));
    WriteRecord(writer, contacts_);
}

TYVDynHRESULT VEQDynCollisionDetectionOp::Compute() {
    const TYVDynHRESULT status = RunStage(0);
    return intersecting_ && collisionMode != eFlagsOnly ? RunStage(1) : status;
}

TYVDynHRESULT VEQDynCollisionDetectionOp::RunStage(int stage) {
    TYVDynHRESULT status = TYVDynSuccess;
    if (stage == 0) {
        ClearResults();
        tolerance_ = ComputeTolerance();
        ComputeProximity();
        if (operandData_[0] || operandData_[1]) RenewOperandData();
    } else if (stage == 1) {
        status = ComputeContacts();
    }
    // Unsound contacts go first, lest one of them set the deepest depth from which the range is
    // measured.
    std::erase_if(contacts_, [](const VEQDynCDContact& contact) { return !contact.IsSound(); });
    if (manifoldDepthRange >= 0.0) DropShallowContacts(manifoldDepthRange);
    return status;
}

// An exact rotation gives (1, 1, 1) back, and a deviation counts in proportion to the larger
// diameter. Diameters 2 and 100 with exact rotations give 0.00002; a deviation of 1e-6 adds
// 0.0001. If both shapes are unbounded, only the deviation term, then 0, and `baseTolerance` are
// compared.
double VEQDynCollisionDetectionOp::ComputeTolerance() const {
    double deviation = 0.0;  // from orthonormal rotations
    for (const VEQTYVTransformation* placement : {&placementA_, &placementB_}) {
        const VEQTYV3x3Matrix& r = placement->GetMatrix();
        const VEQTYV3Vector ones(1, 1, 1), difference = r * r.MultTranspose(ones) - ones;
        deviation = std::max({deviation, std::abs(difference.x), std::abs(difference.y), std::abs(difference.z)});
    }
    // A small part on a large floor is measured by its own size: it must not hover over the floor. Unbounded shapes
    // have no diameter.
    const auto [smaller, larger] = std::minmax({a_->GetDiameter(), b_->GetDiameter()});
    return std::max(1e-5f * (smaller > 0.0 ? smaller : larger) + deviation * larger, baseTolerance);
}

// Depths 0.5, 0.3 and 0.1 with a range of 0.25 leave the first two. `deepest` begins at 0, so
// contacts that all have negative depths are measured from mere touching.
void VEQDynCollisionDetectionOp::DropShallowContacts(double range) {
    double deepest = 0.0;
    for (const VEQDynCDContact& contact : contacts_)
        deepest = std::max(deepest, contact.depth);
    std::erase_if(contacts_, [&](const VEQDynCDContact& contact) { return contact.depth < deepest - range; });
}

void VEQDynCollisionDetectionOp::KeepWantedContacts() {
    if (collisionMode == eDeepestContacts) DropShallowContacts(tolerance_);
}

void VEQDynCollisionDetectionOp::FollowCustomDirection() {
    if (customDirection_ == VEQTYV3Vector()) return;
    constexpr double steep = 0.5;  // cosine; beyond it a face would throw A far away
    std::erase_if(contacts_, [&](const VEQDynCDContact& c) { return !(Dot(c.normal, customDirection_) > 0.0); });
    for (VEQDynCDContact& contact : contacts_) {
        // A's point stays, so it must be taken before depth and normal change. Along the new
        // direction A leaves the face after depth / cosine: 0.1 at a cosine of 0.8 becomes 0.125.
        // A cosine of 0.25 counts as 0.5, and the resulting 0.2 undoes only half of the depth.
        const VEQTYV3Point onA = contact.point - contact.depth * contact.normal;
        contact.depth /= std::max(Dot(contact.normal, customDirection_), steep);
        contact.normal = customDirection_;
        contact.point = onA + contact.depth * contact.normal;
    }
}

VEQDynCDContact* VEQDynCollisionDetectionOp::AddContact(const VEQTYV3Point& point, const VEQTYV3Vector& normal,
                                                        double depth, int elementA, int elementB) {
    // Comparing with the first contact keeps the depths from creeping away step by step. With a
    // tolerance of 0.01 and a first depth of 0.10, 0.085 is refused, 0.105 joins, and 0.12 throws
    // the others out and becomes the first. Pointers returned earlier are invalid after that, and
    // after the vector has grown.
    if (collisionMode == eDeepestContacts && !contacts_.empty()) {
        const double first = contacts_.front().depth;
        if (first > depth + tolerance_) return nullptr;
        if (depth > first + tolerance_) contacts_.clear();
    }
    VEQDynCDContact& contact = contacts_.emplace_back();
    contact.elementA = static_cast<unsigned>(elementA);
    contact.elementB = static_cast<unsigned>(elementB);
    contact.point = point;
    contact.normal = normal;
    contact.depth = depth;
    return &contact;
}
