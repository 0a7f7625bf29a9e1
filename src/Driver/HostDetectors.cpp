/*
 * Runs the host's collision detectors and feeds what they find into the solver's own collision
 * detection. For each run, AddContacts asks one detector after the other to compute, reads its
 * results in the host's units, drops those that the solver cannot use, and converts the rest.
 * Detectors are told beforehand of the collidables and of the solver they work for. Two flags
 * outlast a run: whether a detector has refused, and whether contacts were unsound, so that a
 * lasting fault is reported once.
 */
#include "Driver/HostDetectors.h"

#include <TYVDynamics/ExternalCollisionDetector.h>
#include <TYVDynamics/TYVDynCollidable.h>
#include <TYVDynamics/TYVDynSolver.h>

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

#include "Driver/VEQDynSolver.h"
#include "Frame/HostMessages.h"
#include "Frame/LoadTimeSwitches.h"
#include "Frame/UnitScaling.h"
#include "Shapes/VEQDynCompound.h"
#include "Support/PrintOut.h"

namespace {

/// Some feature of a part, which stands for it.
unsigned GetPartFeature(const VEQDynCollidable& collidable, int part) {
    // Feature 0 stands for anything without parts: no shape, a shape that is no compound, or a
    // part index out of range.
    const VEQDynShape* shape = collidable.GetShape();
    if (part < 0 || !shape || shape->GetKind() != eCompound) return 0;
    const auto& compound = static_cast<const VEQDynCompound&>(*shape);
    return part < compound.GetNbParts() ? static_cast<unsigned>(compound.GetFeatureOffset(part)) : 0;
}

/// What a detector has found, in the host's units.
struct HostContact {
    HostContact(const ExternalCollisionDetector& detector, int i) {
        detector.GetCollisionData(i, data);
        data.GetIndices(a, b, partA, partB);
        data.GetCollisionPoint(point.x, point.y, point.z);
        data.GetCollisionNormal(normal.x, normal.y, normal.z);
    }

    /// A single number that is none would spread over all bodies that are solved with these.
    bool IsSound() const {
        double v[9];
        data.GetTriangleCoordinates(v);
        // The norm is not finite as soon as one coordinate is not, so one test covers all three.
        const bool isPlaced = std::isfinite(point.Norm()) && std::isfinite(data.depth) && std::isfinite(data.area) &&
                              std::ranges::all_of(v, [](double x) { return std::isfinite(x); });
        // A normal of length zero is finite but gives no direction to push in, so it is refused
        // too.
        return isPlaced && std::isfinite(normal.Norm()) && normal.Norm() > 0.0;
    }

    void Dump(unsigned run, int i) const {
        PrintOut("ProcessCollisions Frame %u : collision %d : %d,%d,%d,%d,%1.4f,%1.4f,%1.4f,%1.4f,%1.4f,%1.4f,%1.4f\n",
                 run, i, a, b, partA, partB, point.x, point.y, point.z, normal.x, normal.y, normal.z, data.depth);
    }

    VEQTYVCollisionData data;
    int a, b, partA, partB;
    VEQTYV3Vector point, normal;  // on B
};

void AddContact(const HostContact& found, VEQDynCollidable& a, VEQDynCollidable& b, VEQDynSolver& solver) {
    TYVDynFactory& factory = solver.GetFactory();
    const VEQTYVCollisionData& data = found.data;
    VEQDynContactData contact;
    contact.indexA = a.detectorIndex;
    contact.indexB = b.detectorIndex;
    contact.featureA = GetPartFeature(a, found.partA);
    contact.featureB = GetPartFeature(b, found.partB);
    // The detector gives the point on B; going back along the normal by the depth gives the one on
    // A. With z = 1, depth 0.25 and normal (0, 0, 1), the point on A has z = 0.75.
    contact.point = ToImplPosition(factory, found.point - data.depth * found.normal);  // on A
    contact.normal = found.normal;
    contact.depth = ToImplDistance(factory, data.depth);
    // An area scales with the square of the length unit, hence twice: at a factor of 0.001,
    // 5,000,000 becomes 5,000 and then 5.
    contact.area = ToImplDistance(factory, ToImplDistance(factory, data.area));
    VEQTYV3Point triangle[3];
    const bool hasTriangle = data.isA(VEQTYVCollisionData::TriangleContact);
    if (hasTriangle) {
        double v[9];
        data.GetTriangleCoordinates(v);
        for (int k = 0; k < 3; ++k)
            triangle[k] = ToImplPosition(factory, {v[3 * k], v[3 * k + 1], v[3 * k + 2]});
    }
    solver.GetCollisionDetection().AddContact(a, b, contact, hasTriangle ? triangle : nullptr);
}

std::u16string_view GetNameOf(const ExternalCollisionDetector& detector) {
    const char16_t* name = detector.GetName();
    // A string view must not be built from a null pointer. Detectors without a name therefore all
    // share the empty one, and Add keeps only the first of them.
    return name ? name : u"";
}

}  // namespace

void HostDetectors::Add(ExternalCollisionDetector& detector, bool isEnabled) {
    const std::u16string_view name = GetNameOf(detector);
    // A second detector of the same name is left untouched, its enabled state included.
    if (std::ranges::any_of(detectors_, [&](const auto& known) { return name == GetNameOf(*known); })) return;
    detector.SetCollisionDetectionEnabled(isEnabled);
    detectors_.emplace_back(&detector);
}

void HostDetectors::SetEnabled(bool isEnabled) {
    for (const auto& detector : detectors_)
        detector->SetCollisionDetectionEnabled(isEnabled);
}

void HostDetectors::AddCollidable(const VEQDynCollidable& collidable) {
    const VEQDynShape* shape = collidable.GetShape();
    // Without a shape the kind is eShape, which the next test turns away.
    const TYVDynShapeEnum kind = shape ? shape->GetKind() : eShape;
    if (kind != eCompound && kind != eMesh && kind != eCustom) return;
    for (const auto& detector : detectors_)
        detector->AddCollidableObject(static_cast<TYVDynCollidable*>(collidable.GetPublicObject()));
}

void HostDetectors::FollowChangedModel(const VEQDynSolver& solver) {
    for (const auto& detector : detectors_) {
        detector->SetSolverObject(static_cast<TYVDynSolver*>(solver.GetPublicObject()));
        detector->Refresh();
    }
}

bool HostDetectors::AddContacts(VEQDynSolver& solver) {
    const auto canReact = [&](const VEQDynCollidable& collidable) {
        // The index goes into the contact, so a negative one cannot be used. A detector may also
        // name a body that is in another solver or in none.
        return collidable.GetObjectType() == eRigidBody && collidable.detectorIndex >= 0 &&
               collidable.GetSolver() == &solver;
    };
    bool hasContacts = false, areUnsound = false;
    haveRefused_ = false;
    for (const auto& detector : detectors_) {
        haveRefused_ = !detector->ComputeCollisions(0.0) || detector->GetStatus() != 0;
        const int nbContacts = detector->GetNbCollisionData();
        // Counted before the contacts are sifted, so the result is true even when each of them is
        // dropped below.
        hasContacts |= nbContacts > 0;
        for (int i = 0; i < nbContacts; ++i) {
            const HostContact found(*detector, i);
            if (Switches.dumpCollisions) found.Dump(solver.GetNbRuns(), i);
            TYVDynCollidable *a = detector->GetCollidableObject(found.a), *b = detector->GetCollidableObject(found.b);
            if (!a || !b) continue;
            VEQDynCollidable &ca = a->GetTYVDynCollidableImpl(), &cb = b->GetTYVDynCollidableImpl();
            if (!canReact(ca) || !canReact(cb)) continue;
            if (found.IsSound()) {
                AddContact(found, ca, cb, solver);
            } else {
                areUnsound = true;
            }
        }
        // Stopping here keeps the flag, which the next detector would overwrite. What the refusing
        // detector found has already been added; the detectors after it do not run.
        if (haveRefused_) break;
    }
    // The exchange comes first so that the state is stored on each run. If runs are sound,
    // unsound, unsound, sound, unsound, the host is warned at the second and the fifth.
    if (!std::exchange(wereUnsound_, areUnsound) && areUnsound) {
        Complain(solver, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
                 "a collision detector of the host has found contacts that are nowhere; they are left out");
    }
    return hasContacts;
}

double HostDetectors::GetMaxPenetration() const {
    double deepest = -1.0;
    for (const auto& detector : detectors_)
        deepest = std::max(deepest, detector->GetMaxPenetration());
    return deepest;
}
