/*
 * Answers collision queries for many pairs and remembers the last computed result of each in a
 * hash table. `SetShapes` chooses the operator and the pair; `Compute` then looks up the record
 * and tries to answer from it, first by a separating direction, then by carrying the contacts
 * along, and otherwise runs the operator. The answer goes to `description_`. Shortcuts leave the
 * record alone, so motion is measured from the last real run and small steps add up until the
 * operator runs again.
 */
#include "Collision/VEQDynCollisionDetectionOpProxy.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "Collision/OperatorRecords.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/PrintOut.h"

namespace {

/// Shapes that have moved by less than this many tolerances keep their contacts.
constexpr double reuseFactor = 10.0;

/// n log₂ n, within bounds.
int GetNbBuckets(int expectedPairs) {
    // At least 1, because log₂ 0 is not finite. 100 pairs give 664 buckets; 1 pair gives 0, raised
    // to 256; 10000 pairs would give over 130000, cut to 32768.
    const double n = std::max(expectedPairs, 1);
    return static_cast<int>(std::clamp(n * std::log2(n), 256.0, 32768.0));
}

/// Whether support points tell sooner than the operator itself that the shape is apart from another one.
bool IsWorthSupportPoints(const VEQDynShape& shape) {
    // A kind that is not listed counts as worth it. If its `SupportMapping` fails, `AreStillApart`
    // merely gives up and the motion is looked at instead.
    switch (shape.GetKind()) {
        case eSphere:
        case ePlane:
        case eHeightField:
        case ePoint:
            return false;
        case eMesh:
            return static_cast<const VEQDynMesh&>(shape).IsConvex();
        default:
            return true;
    }
}

/// How a shape has moved since a result was found.
struct Motion {
    // References, so both placements must outlive this object.
    const VEQTYVTransformation& before;
    const VEQTYVTransformation& now;

    // Back into the frame of the shape with the old placement, then out again with the new one:
    // where a point fixed to the shape is now.
    VEQTYV3Point Move(const VEQTYV3Point& point) const { return now * (before.Inverse() * point); }
    VEQTYV3Vector Turn(const VEQTYV3Vector& direction) const {
        return now * before.GetMatrix().MultTranspose(direction);
    }
    /// How far the turn alone moves a point at a distance of 1 from its axis: 2 sin(angle / 2).
    double GetTurn() const {
        // The squared shifts of the three axes add up to 8 sin²(angle / 2), of which half is the
        // square of the result. A quarter turn about z moves x and y by √2 each and z not at all:
        // the sum is 4, the result √2.
        double sum = 0.0;
        for (const VEQTYV3Vector& axis : {VEQTYV3Vector(1, 0, 0), VEQTYV3Vector(0, 1, 0), VEQTYV3Vector(0, 0, 1)})
            sum += (now * axis - before * axis).SquareNorm();
        return std::sqrt(0.5 * sum);
    }
};

/// Distance within which a shape may touch the other one. Unbounded shapes have no diameter.
double GetReach(const VEQDynShape& shape, const VEQDynShape& other,
                const VEQDynCollisionDetectionOpProxy::CollisionDescription& last) {
    // The reach is the lever by which a turn is multiplied. For a floor whose origin is 10 away
    // from that of a box with diameter 2 it is 12, so turning the floor by 0.001 counts as a shift
    // of 0.012.
    if (shape.GetDiameter() > 0.0) return shape.GetDiameter();
    return (last.placementA.GetVector() - last.placementB.GetVector()).Norm() + other.GetDiameter();
}

}  // namespace

void VEQDynHashKeyCallBack_Default(VEQDynShape* const shapes[2], int keys[2]) {
    // Only the low 32 bits of the address count, so addresses that differ above them share a key.
    // The shift is done unsigned and leaves at most 30 bits, which fit an int without a sign.
    for (int i = 0; i < 2; ++i)
        keys[i] = static_cast<int>(static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(shapes[i])) >> 2);
}

// Members are built in the order of their declaration, so `recordPool_` has to be declared before
// `records_`, which takes it.
VEQDynCollisionDetectionOpProxy::VEQDynCollisionDetectionOpProxy(
    VEQMemAllocator& allocator, int expectedPairs, VEQDynHashKeyCallBack callback,
    VEQDynCollisionDetectionOp::CollisionMode collisionMode, VEQDynCollisionDetectionOp::ProximityMode proximityMode)
    : VEQDynPolyMeshOp(allocator),
      expectedPairs_(expectedPairs),
      callback_(callback),
      collisionMode_(collisionMode),
      proximityMode_(proximityMode),
      operators_(allocator),
      recordPool_(allocator, sizeof(Record), 32),
      records_(recordPool_, GetNbBuckets(expectedPairs)) {}

// Both tolerances go back to "not set", so a caller has to set them after this and before the run.
// After a failure `operator_` is null, and `Compute` fails too until a pair is accepted.
TYVDynHRESULT VEQDynCollisionDetectionOpProxy::SetShapes(VEQDynShape* a, VEQDynShape* b) {
    manifoldDepthRange = proximityTolerance = -1.0;
    operator_ = a && b ? operators_.Get(*a, *b) : nullptr;
    if (!operator_) return TYVDynFailure;
    pair_ = Record(a, b, callback_);
    return TYVDynSuccess;
}

// Keeps one record for a pair: a known one is overwritten in place. `Compute` may answer from it
// later as if it had found the result itself.
TYVDynHRESULT VEQDynCollisionDetectionOpProxy::AddCollisionDescription(const Record& record) {
    if (auto* known = static_cast<Record*>(records_.Find(record))) {
        *known = record;
        return TYVDynSuccess;
    }
    return records_.Insert(recordPool_.New<Record>(record));
}

TYVDynHRESULT VEQDynCollisionDetectionOpProxy::Compute() {
    if (!operator_) return TYVDynFailure;
    // Virtual shapes are made anew for every query.
    if (A().GetKind() == eVirtualShape || B().GetKind() == eVirtualShape) return RunOperator(description_);

    // A pair met for the first time gets a record without a result. Changed tags put such a record
    // in place of the old one, so nothing found for the former state of a shape is reused.
    auto* record = static_cast<Record*>(records_.Find(pair_));
    if (!record) {
        record = recordPool_.New<Record>(pair_);
        if (records_.Insert(record) != TYVDynSuccess) return TYVDynFailure;
    } else if (!record->HasSameTags(pair_)) {
        *record = pair_;
    } else if (const CollisionDescription& last = record->description; IsSameQuestion(last)) {
        // Comes before the look at the motion because it tests the present placements: it can
        // succeed however far the shapes have moved.
        if (AreStillApart(last)) return TYVDynSuccess;
        if (bool hasBMovedMore; HaveHardlyMoved(last, hasBMovedMore)) {
            CarryContactsAlong(last, hasBMovedMore);
            return TYVDynSuccess;
        }
    }
    // The record is written first and copied only on success, so after a failure both it and
    // `description_` keep what they had.
    const TYVDynHRESULT status = RunOperator(record->description);
    if (status == TYVDynSuccess) description_ = record->description;
    return status;
}

/// Leaves the result as it is when the operator fails.
TYVDynHRESULT VEQDynCollisionDetectionOpProxy::RunOperator(CollisionDescription& result) {
    VEQDynCollisionDetectionOp& op = *operator_;
    op.SetPlacements(placementA_, placementB_);
    op.collisionMode = collisionMode_;
    op.proximityMode = proximityMode_;
    op.manifoldDepthRange = manifoldDepthRange;
    // The operator can serve other queries later, so its own value is put back, after a failure as
    // well. Otherwise a tolerance set for this pair would also hold for those that set none.
    const double usualProximityTolerance = op.proximityTolerance;
    if (proximityTolerance >= 0.0) op.proximityTolerance = proximityTolerance;
    const TYVDynHRESULT status = op.Run();
    op.proximityTolerance = usualProximityTolerance;
    if (status != TYVDynSuccess) return TYVDynFailure;

    result.collisionMode = collisionMode_;
    result.proximityMode = proximityMode_;
    result.tolerance = op.GetTolerance();
    result.manifoldDepthRange = manifoldDepthRange;
    // The value asked for, even when it is negative and the operator used its own:
    // `IsSameQuestion` compares it with the member of the proxy.
    result.proximityTolerance = proximityTolerance;
    result.placementA = placementA_;
    result.placementB = placementB_;
    result.intersecting = op.IsIntersecting();
    result.inProximity = op.IsInProximity();
    result.distance = op.GetDistance();
    result.separationNormal = op.GetSeparationNormal();
    result.contacts.Resize(0);
    for (const VEQDynCDContact& contact : op.GetContacts())
        result.contacts.Append(contact);
    return TYVDynSuccess;
}

/// Whether there is a result, and it answers what is asked now.
bool VEQDynCollisionDetectionOpProxy::IsSameQuestion(const CollisionDescription& last) const {
    // A negative tolerance marks a record without a result. The lengths are compared exactly, so
    // the slightest change makes a new question.
    return last.tolerance >= 0.0 && last.collisionMode == collisionMode_ && last.proximityMode == proximityMode_ &&
           last.manifoldDepthRange == manifoldDepthRange && last.proximityTolerance == proximityTolerance;
}

/// Tries the direction that separated the shapes last time, or that they touched along. It gives no distance.
bool VEQDynCollisionDetectionOpProxy::AreStillApart(const CollisionDescription& last) {
    if (proximityMode_ != VEQDynCollisionDetectionOp::eTouchOnly) return false;
    if (!IsWorthSupportPoints(A()) || !IsWorthSupportPoints(B())) return false;
    const bool hasContacts = last.intersecting && last.contacts.Size() > 0;
    const VEQTYV3Vector direction = hasContacts ? last.contacts[0].normal : last.separationNormal;
    // Normals have length 1 and a missing one is zero; the bound only tells these two apart.
    if (direction.SquareNorm() < 0.1) return false;
    VEQDynSupportMappingData a, b;
    if (A().SupportMapping(placementA_.GetMatrix(), -direction, a) != TYVDynSuccess ||
        B().SupportMapping(placementB_.GetMatrix(), direction, b) != TYVDynSuccess) {
        return false;
    }
    const VEQTYV3Vector gap = placementA_ * VEQTYV3Point(a.point) - placementB_ * VEQTYV3Point(b.point);
    // The two points are the ones nearest to the other shape along the direction. With the
    // direction up, A's lowest point at 1.02 and B's highest at 1.00, the gap is 0.02, and no
    // other points can be closer along it. An outdated direction may miss a gap but cannot make
    // one up. Written so that NaN counts as not apart.
    if (!(Dot(direction, gap) >= last.tolerance)) return false;

    description_ = last;
    description_.placementA = placementA_;
    description_.placementB = placementB_;
    description_.intersecting = description_.inProximity = false;
    description_.distance = -1.0;
    // The direction has just proved itself, so it replaces the old separation normal, which is
    // zero if the shapes touched before.
    description_.separationNormal = direction;
    description_.contacts.Resize(0);
    return true;
}

/// Looks at the motion of the touching points, or of any point of shapes that were apart.
bool VEQDynCollisionDetectionOpProxy::HaveHardlyMoved(const CollisionDescription& last, bool& hasBMovedMore) const {
    // One point for each shape is enough, since the turn is limited separately below. For shapes
    // that touched, the first contact gives the two points: `point` on B, and the one deeper by
    // `depth` on A.
    VEQTYV3Point probeA = last.placementA * VEQTYV3Point(A().GetAnyPoint());
    VEQTYV3Point probeB = last.placementB * VEQTYV3Point(B().GetAnyPoint());
    if (last.intersecting && last.contacts.Size() > 0) {
        const VEQDynCDContact& contact = last.contacts[0];
        probeA = contact.point - contact.depth * contact.normal;
        probeB = contact.point;
    }
    const Motion motionOfA{last.placementA, placementA_}, motionOfB{last.placementB, placementB_};
    const double shiftOfA = (motionOfA.Move(probeA) - probeA).Norm(),
                 shiftOfB = (motionOfB.Move(probeB) - probeB).Norm();
    // Set before either way out, as `Compute` hands in an uninitialized flag. Equal shifts count
    // as A having moved more.
    hasBMovedMore = shiftOfB > shiftOfA;
    const double limit = reuseFactor * last.tolerance;
    // With a tolerance of 0.00002 the limit is 0.0002: a shape of diameter 2 may turn by 0.00005
    // (0.0001 at its reach) but not by 0.00015 (0.0003). Each shape is measured against the world,
    // so two that travel far together do not pass.
    return shiftOfA < limit && shiftOfB < limit && motionOfA.GetTurn() * GetReach(A(), B(), last) < limit &&
           motionOfB.GetTurn() * GetReach(B(), A(), last) < limit;
}

/// The points go with their shapes, the normals with the one that has moved less.
void VEQDynCollisionDetectionOpProxy::CarryContactsAlong(const CollisionDescription& last, bool hasBMovedMore) {
    const Motion motionOfA{last.placementA, placementA_}, motionOfB{last.placementB, placementB_};
    const Motion& calmer = hasBMovedMore ? motionOfA : motionOfB;
    // Flags, distance and tolerance are taken over unchanged, and so is the number of contacts,
    // which the loop relies on when it writes by index.
    description_ = last;
    description_.placementA = placementA_;
    description_.placementB = placementB_;
    description_.separationNormal = calmer.Turn(last.separationNormal);
    for (int i = 0; i < last.contacts.Size(); ++i) {
        const VEQDynCDContact& before = last.contacts[i];
        VEQDynCDContact& contact = description_.contacts[i];
        const VEQTYV3Point onA = motionOfA.Move(before.point - before.depth * before.normal);
        const VEQTYV3Point onB = motionOfB.Move(before.point);
        contact.normal = calmer.Turn(before.normal);
        // The two points may have drifted apart: with the normal up, B's at 1.0 and A's at 1.0005
        // give -0.0005, which becomes 0. The contact stays in the list as a mere touch.
        contact.depth = std::max(Dot(contact.normal, onB - onA), 0.0);
        // The point too is tied to the shape that moved less. If that is A, it is rebuilt from A's
        // point, so that going back by the depth gives A's point again.
        contact.point = hasBMovedMore ? onA + contact.depth * contact.normal : onB;
    }
}

// Debug plug-in

void VEQDynCollisionDetectionOpProxy::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(reuseFactor);
    writer.Write(expectedPairs_);
    writer.Write(records_.GetCount());
    const auto writePair = [&](const Record& record) {
        writer.Write(record.GetShapeA());
        writer.Write(record.GetShapeB());
    };
    // The table has a single iterator, so `visit` must not walk or look through the records
    // itself. The two walks here run one after the other.
    const auto forEachRecord = [&](auto visit) {
        records_.ResetIterator();
        while (const VEQDynHashRecord* record = records_.Next())
            visit(static_cast<const Record&>(*record));
    };
    forEachRecord(writePair);
    writePair(pair_);

    const auto writeQuestion = [&](const Record& record, const VEQTYVTransformation& a, const VEQTYVTransformation& b,
                                   int collisionMode, int proximityMode) {
        writePair(record);
        writer.Write(record.GetHashKeyPart(0));
        writer.Write(record.GetHashKeyPart(1));
        WriteRecord(writer, a);
        WriteRecord(writer, b);
        writer.Write(collisionMode);
        writer.Write(proximityMode);
    };
    int index = 0;
    forEachRecord([&](const Record& record) {
        const CollisionDescription& result = record.description;
        writer.Write(index++);
        writeQuestion(record, result.placementA, result.placementB, result.collisionMode, result.proximityMode);
        for (const double tolerance : {result.tolerance, result.manifoldDepthRange, result.proximityTolerance})
            writer.Write(tolerance);
        writer.Write(static_cast<int>(result.inProximity));
        writer.Write(result.distance);
        writer.Write(static_cast<int>(result.intersecting));
        WriteRecord(writer, result.separationNormal);
        WriteRecord(writer, result.contacts);
    });
    writeQuestion(pair_, placementA_, placementB_, collisionMode_, proximityMode_);
    writer.Write(manifoldDepthRange);
    writer.Write(proximityTolerance);
}

void VEQDynCollisionDetectionOpProxy::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    // Reads `description_` and not the record, because an answer found by a shortcut stands only
    // there.
    writer.Write(static_cast<int>(description_.inProximity));
    writer.Write(description_.distance);
    writer.Write(static_cast<int>(description_.intersecting));
    WriteRecord(writer, description_.contacts);
}

void VEQDynCollisionDetectionOpProxy::PrintInfo() const {
    PrintOut("Info:\tNbContacts\t%d\n", description_.contacts.Size());
}
