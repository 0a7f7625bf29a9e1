/*
 * Finds how far a sphere can travel along its displacement before it meets the other shape.
 * Compute splits the displacement into direction_ and length_, which the later steps share.
 * ComputeProximity first tests the start with the pair's ordinary operator, then searches the way,
 * and measures a distance if neither finds a touch. The search picks a method by the kind of B;
 * meshes that aren't convex and height fields are cut into triangles that go through Advance. A
 * Touch passed along starts with the full length and shrinks, so later obstacles have less way to
 * cover.
 */
#include "Collision/VEQDynContinuousCollisionDetectionOp.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Collision/OperatorRecords.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Meshes/VEQDynTriangle.h"
#include "Shapes/Queries/VEQDynBoxTree.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynVirtualShape.h"
#include "Support/PrintOut.h"

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

}  // namespace

// The base inputs come first, then the constant, then the displacement as it was given; a reader
// of the record must keep to this order.
void VEQDynContinuousCollisionDetectionOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    VEQDynCollisionDetectionOp::RecordInputs(writer);
    writer.Write(1);
    WriteRecord(writer, displacement);
}

// A displacement whose length isn't finite is refused, while one of zero length passes and gets
// just the test at the start. On failure the flags and contacts are cleared, so that none of an
// earlier run remain.
TYVDynHRESULT VEQDynContinuousCollisionDetectionOp::Compute() {
    direction_ = displacement;
    length_ = direction_.NormalizeRobustly();
    if (a_->GetKind() == eSphere && std::isfinite(length_) && operators_.Get(*a_, *b_)) {
        return VEQDynCollisionDetectionOp::Compute();
    }
    intersecting_ = inProximity_ = false;
    contacts_.clear();
    return TYVDynFailure;
}

// A touch at the start leaves touch.normal zero, which later tells it apart from one found on the
// way. Such a contact keeps the point and normal of the ordinary operator and gets depth 0.
void VEQDynContinuousCollisionDetectionOp::ComputeProximity() {
    const bool wantsContacts = collisionMode != eFlagsOnly;
    Touch touch{length_, {}};
    if (const VEQDynCDContact* contact = FindContactAt(0.0)) {
        if (wantsContacts) contacts_.push_back(*contact);
    } else if (length_ > GetTolerance() && FindTouch(touch)) {
        // Only the operator for the pair knows how the other shape numbers its elements.
        const VEQDynCDContact* sunkIn = wantsContacts ? FindContactAt(touch.travel + 2.0 * GetTolerance()) : nullptr;
        // At the touch itself the shapes barely meet, so the operator is run two tolerances
        // farther on. If it still reports nothing, an empty contact stands in; point, normal and
        // depth are overwritten below in either case.
        if (wantsContacts) contacts_.push_back(sunkIn ? *sunkIn : VEQDynCDContact());
    } else {
        if (proximityMode != eTouchOnly) MeasureDistance();
        return;
    }
    intersecting_ = inProximity_ = true;
    distance_ = 0.0;
    if (!wantsContacts) return;
    VEQDynCDContact& contact = contacts_.front();
    contact.depth = 0.0;
    if (touch.normal == VEQTYV3Vector()) return;
    contact.normal = touch.normal;
    // From the sphere's centre at the touch, one radius back against the normal. With radius 0.5,
    // a centre 3 above a plane and a straight fall, the travel is 2.5 and the point lies at 3 -
    // 2.5 - 0.5 = 0.
    contact.point = placementA_.GetVector() + touch.travel * direction_ - 0.5 * a_->GetDiameter() * touch.normal;
    contact.depth = touch.travel;
}

// Relies on Compute having checked that an operator for the pair exists. The result points into
// that operator's own contacts, so copy it before the operator runs again.
const VEQDynCDContact* VEQDynContinuousCollisionDetectionOp::FindContactAt(double travel) {
    VEQDynCollisionDetectionOp& op = *operators_.Get(*a_, *b_);
    op.SetPlacements({placementA_.GetVector() + travel * direction_, placementA_.GetMatrix()}, placementB_);
    op.Run();
    const auto& contacts = op.GetContacts();
    const auto deepest = std::max_element(contacts.begin(), contacts.end(),
                                          [](const auto& x, const auto& y) { return x.depth < y.depth; });
    return deepest == contacts.end() ? nullptr : &*deepest;
}

/// Height fields have no operator that measures.
void VEQDynContinuousCollisionDetectionOp::MeasureDistance() {
    if (b_->GetKind() == ePlane) {
        separationNormal_ = placementB_.GetMatrix().GetColumn(2);
        // The nearest end of the way counts: a move towards the plane lowers the distance, a move
        // away doesn't raise it. Centre at 3, radius 0.5 and a displacement of -1 along the normal
        // give 1.5.
        distance_ = Dot(placementA_.GetVector() - placementB_.GetVector(), separationNormal_) +
                    std::min(Dot(displacement, separationNormal_), 0.0) - 0.5 * a_->GetDiameter();
    } else {
        // The shape swept along the way takes the displacement in A's own frame, hence the
        // transposed rotation.
        const VEQDynVirtualShape way(allocator_, *a_, placementA_.GetMatrix().MultTranspose(displacement));
        VEQDynCollisionDetectionOp* op = operators_.Get(way, *b_);
        if (!op) return;
        op->collisionMode = eFlagsOnly;
        op->proximityMode = proximityMode;
        op->proximityTolerance = proximityTolerance;
        op->SetPlacements(placementA_, placementB_);
        op->Run();
        distance_ = op->GetDistance();
        separationNormal_ = op->GetSeparationNormal();
    }
    inProximity_ = distance_ >= 0.0 && distance_ <= proximityTolerance;
}

// The way

bool VEQDynContinuousCollisionDetectionOp::FindTouch(Touch& touch) {
    if (b_->GetKind() == ePlane) return FindTouchWithPlane(touch);
    if (b_->GetKind() == eHeightField) return FindTouchWithHeightField(touch);
    const bool isSurface = b_->GetKind() == eMesh && !static_cast<const VEQDynMesh&>(*b_).IsConvex();
    return isSurface ? FindTouchWithMesh(touch) : Advance(*b_, touch);
}

bool VEQDynContinuousCollisionDetectionOp::FindTouchWithPlane(Touch& touch) const {
    const VEQTYV3Vector normal = placementB_.GetMatrix().GetColumn(2);
    const double height = Dot(placementA_.GetVector() - placementB_.GetVector(), normal) - 0.5 * a_->GetDiameter();
    const double speed = -Dot(direction_, normal);
    // Moving away or parallel never touches. An end of the way within the tolerance of the plane
    // counts as a touch, so height / speed may exceed the way and is cut to it.
    if (!(speed > 0.0) || !(speed * touch.travel > height - GetTolerance())) return false;
    touch = {std::min(height / speed, touch.travel), normal};
    return true;
}

bool VEQDynContinuousCollisionDetectionOp::FindTouchWithMesh(Touch& touch) {
    const VEQDynBoxTree* tree = static_cast<const VEQDynMesh&>(*b_).GetBoxTree();
    if (!tree) return false;
    const VEQTYVTransformation toMesh = placementB_.Inverse();
    VEQDynTriangle triangle(allocator_, {}, {}, {});
    bool touches = false;
    tree->VisitAlong(toMesh * VEQTYV3Point(placementA_.GetVector()), toMesh * direction_,
                     0.5 * a_->GetDiameter() + GetTolerance(), [&](const VEQDynBoxTree::Triangle& part) {
                         triangle.SetVertices(part.corners[0], part.corners[1], part.corners[2]);
                         // Advance comes out false for a triangle that isn't reached within the
                         // current travel, and never lengthens it. Returning the travel tells the
                         // tree how much of the way still matters.
                         touches |= Advance(triangle, touch);
                         return touch.travel;
                     });
    return touches;
}

/// Goes along the way piece by piece, each over a few cells.
bool VEQDynContinuousCollisionDetectionOp::FindTouchWithHeightField(Touch& touch) {
    const auto& field = static_cast<const VEQDynHeightField&>(*b_);
    const VEQTYVTransformation toField = placementB_.Inverse();
    const VEQTYV3Point start = toField * VEQTYV3Point(placementA_.GetVector());
    const VEQTYV3Vector along = toField * direction_;
    const double margin = 0.5 * a_->GetDiameter() + GetTolerance();
    // The last term bounds the work on long ways to about a thousand pieces: with cells of 1 and a
    // length of 5000, a piece is 5 long.
    const double piece = std::max({margin, field.GetCellSizeX(), field.GetCellSizeY(), 1e-3 * length_});
    VEQDynTriangle triangle(allocator_, {}, {}, {});
    bool touches = false;
    // A touch found in one piece may lie beyond it, so the loop goes on until the pieces pass the
    // shortened travel.
    for (double travel = 0.0; travel < touch.travel; travel += piece) {
        const VEQTYV3Vector from = start + travel * along, to = from + piece * along;
        int i0, i1, j0, j1;
        field.GetIndexRange(std::min(from.x, to.x) - margin, std::max(from.x, to.x) + margin,
                            std::min(from.y, to.y) - margin, std::max(from.y, to.y) + margin, i0, i1, j0, j1);
        if (i0 >= i1 || j0 >= j1) continue;
        if (std::min(from.z, to.z) - margin > field.GetMaxHeight(i0, i1, j0, j1)) continue;
        for (int j = j0; j < j1; ++j) {
            for (int i = i0; i < i1; ++i) {
                const VEQTYV3Point corner = field.GetNode(i, j), opposite = field.GetNode(i + 1, j + 1);
                // Both triangles of a cell share the diagonal from corner to opposite; Advance
                // measures from the start of the whole way, not of the piece.
                triangle.SetVertices(corner, field.GetNode(i + 1, j), opposite);
                touches |= Advance(triangle, touch);
                triangle.SetVertices(corner, opposite, field.GetNode(i, j + 1));
                touches |= Advance(triangle, touch);
            }
        }
    }
    return touches;
}

/// Lets the sphere go on as far as the gap to a convex obstacle allows, until there is none (conservative advancement).
/// The obstacle is in the frame of B.
bool VEQDynContinuousCollisionDetectionOp::Advance(const VEQDynShape& obstacle, Touch& touch) {
    const double precision = 1e-3 * GetTolerance();
    VEQTYV3Vector normal = -direction_;
    double travel = 0.0;
    for (int i = 0; i < 100; ++i) {
        const VEQTYV3Vector centre = placementA_.GetVector() + travel * direction_;
        // The sphere's centre is the origin here, so B's position is taken relative to it while
        // the axes stay those of the world.
        if (!pair_.Set(*a_, obstacle, {placementB_.GetVector() - centre, placementB_.GetMatrix()})) return false;
        const ConvexPair::Gap gap = pair_.FindGap(normal, infinity);
        if (!(gap.distance > precision)) break;
        normal = gap.normal;
        const double speed = -Dot(normal, direction_);
        // The gap's normal gives a plane with the convex obstacle behind it. A sphere that doesn't
        // approach this plane, or can't come within the tolerance of it on the remaining way,
        // can't touch.
        if (!(speed > 0.0) || !(speed * (touch.travel - travel) > gap.distance - GetTolerance())) return false;
        // The sphere can't meet the obstacle before it has crossed the gap along the normal, so
        // this step doesn't jump over it. A gap of 2 closed at speed 0.5 allows 4 more.
        travel += gap.distance / speed;
    }
    touch = {std::min(travel, touch.travel), normal};
    return true;
}

void VEQDynCollisionDetectionOpReference2::PrintInfo() const {
    // The iteration counts are fixed zeros; just the number of contacts comes from the object.
    PrintOut("Info:\tNbContacts\t%d\tGJKIter\t0\tEPAIter\t0\n", static_cast<int>(contacts_.size()));
}
