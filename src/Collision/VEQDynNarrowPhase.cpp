#include "Collision/VEQDynNarrowPhase.h"

#include <algorithm>
#include <utility>

#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "GeometryOps/CastRay.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynSphereSet.h"

namespace {

/// The same contact with A and B exchanged.
VEQDynCDContact Swap(VEQDynCDContact contact) {
    contact.point = contact.point - contact.depth * contact.normal;
    contact.normal = -contact.normal;
    std::swap(contact.featureA, contact.featureB);
    std::swap(contact.elementA, contact.elementB);
    return contact;
}

bool IsGround(const VEQDynShape& shape) {
    return shape.GetKind() == ePlane || shape.GetKind() == eHeightField || shape.GetKind() == eMesh;
}

}  // namespace

VEQDynNarrowPhase::VEQDynNarrowPhase(VEQMemAllocator& allocator) : operators_(allocator) {
    for (VEQDynRef<VEQDynSphere>& sphere : spheres_)
        sphere = VEQDynRef<VEQDynSphere>::Adopt(new (allocator) VEQDynSphere(allocator, 1.0));
}

bool VEQDynNarrowPhase::ComputePair(const Operand& a, const Operand& b, std::vector<VEQDynCDContact>* contacts) {
    // Rays, those of wheels, may reach beyond their shape.
    const bool hasRaysA = a.shape->GetMetaData().GetNbRays() > 0, hasRaysB = b.shape->GetMetaData().GetNbRays() > 0;
    if (hasRaysA && !hasRaysB && IsGround(*b.shape)) return CastRays(a, b, false, contacts);
    if (hasRaysB && !hasRaysA && IsGround(*a.shape)) return CastRays(b, a, true, contacts);
    if (!PassesBoundingShapes(a, b)) return false;

    const TYVDynShapeEnum kindA = a.shape->GetKind(), kindB = b.shape->GetKind();
    if (kindA == eCompound) return DispatchParts(a, b, false, contacts);
    if (kindB == eCompound) return DispatchParts(b, a, true, contacts);
    if (VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(*a.shape, *b.shape)) {
        return RunOperator(a, b, false, contacts);
    }
    if (VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(*b.shape, *a.shape)) {
        return RunOperator(b, a, true, contacts);
    }
    if (kindA == eSphereSet) return DispatchSpheres(a, b, false, contacts);
    if (kindB == eSphereSet) return DispatchSpheres(b, a, true, contacts);
    return false;
}

/// Every ray that meets the ground makes a contact, as deep as the ray reaches in.
bool VEQDynNarrowPhase::CastRays(const Operand& carrier, const Operand& ground, bool swapped,
                                 std::vector<VEQDynCDContact>* contacts) {
    constexpr double beside = 1e-4;  // of its length, that a ray may miss an edge by: cracks between triangles
    const VEQDynShapeMetaData& rays = carrier.shape->GetMetaData();
    const VEQTYVTransformation toGround = ground.placement.Inverse() * carrier.placement;
    bool touches = false;
    for (int i = 0; i < rays.GetNbRays(); ++i) {
        const VEQDynRay ray = rays.GetRay(i)->Transform(toGround);
        VEQTYV3Vector direction = ray.direction;
        direction.Normalize();
        std::optional<VEQDynRayHit> hit;
        const TYVDynHRESULT result = CastRay(*ground.shape, {ray.origin, direction}, beside * ray.length, hit);
        if (result != TYVDynSuccess || !hit || hit->distance > ray.length + ray.reach) continue;
        touches = true;
        if (!contacts) return true;
        VEQDynCDContact contact;
        contact.elementA = static_cast<unsigned>(carrier.elementOffset + i);
        contact.elementB = static_cast<unsigned>(ground.elementOffset);
        contact.point = ground.placement * VEQTYV3Point(hit->point);
        contact.normal = ground.placement * hit->normal;
        contact.depth = ray.length - hit->distance;
        if (contact.IsSound()) contacts->push_back(swapped ? Swap(contact) : contact);
    }
    return touches;
}

bool VEQDynNarrowPhase::PassesBoundingShapes(const Operand& a, const Operand& b) {
    const bool hasA = a.shape->GetBoundingShape(), hasB = b.shape->GetBoundingShape();
    if (!hasA && !hasB) return true;
    const auto bounding = [](const Operand& operand) {
        const VEQTYVTransformation* placement = operand.shape->GetBoundingShapePlacement();
        return Operand{operand.shape->GetBoundingShape(),
                       placement ? operand.placement * *placement : operand.placement};
    };
    const auto mayTouch = [&](const Operand& x, const Operand& y) {
        const bool known = VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(*x.shape, *y.shape);
        const bool knownSwapped = VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(*y.shape, *x.shape);
        if (known) return RunOperator(x, y, false, nullptr);
        return !knownSwapped || RunOperator(y, x, true, nullptr);
    };
    if (hasA && hasB && !mayTouch(bounding(a), bounding(b))) return false;
    if (hasA && !mayTouch(bounding(a), b)) return false;
    return !hasB || mayTouch(a, bounding(b));
}

bool VEQDynNarrowPhase::DispatchParts(const Operand& compound, const Operand& other, bool swapped,
                                      std::vector<VEQDynCDContact>* contacts) {
    const auto& shape = static_cast<const VEQDynCompound&>(*compound.shape);
    bool touches = false;
    for (int i = 0; i < shape.GetNbParts(); ++i) {
        const VEQDynCompound::Part& part = *shape.GetPart(i);
        if (!part.shape) continue;
        const std::size_t first = contacts ? contacts->size() : 0;
        const Operand operand{part.shape.Get(), compound.placement * part.placement, 0,
                              compound.leaf + shape.GetLeafOffset(i)};
        touches |= swapped ? ComputePair(other, operand, contacts) : ComputePair(operand, other, contacts);
        if (!contacts) {
            if (touches) return true;
            continue;
        }
        // Operators may number elements beyond the part's own features; they must not run into the next part's.
        const unsigned last = static_cast<unsigned>(std::max(part.shape->GetNbFeatures() - 1, 0));
        const unsigned offset = static_cast<unsigned>(compound.elementOffset + shape.GetFeatureOffset(i));
        for (std::size_t c = first; c < contacts->size(); ++c) {
            unsigned& element = swapped ? (*contacts)[c].elementB : (*contacts)[c].elementA;
            element = offset + std::min(element, last);
        }
    }
    return touches;
}

bool VEQDynNarrowPhase::DispatchSpheres(const Operand& set, const Operand& other, bool swapped,
                                        std::vector<VEQDynCDContact>* contacts) {
    if (!spheres_[swapped]) return false;
    const auto& spheres = static_cast<const VEQDynSphereSet&>(*set.shape).GetSpheres();
    bool touches = false;
    for (std::size_t i = 0; i < spheres.size(); ++i) {
        if (!(spheres[i].radius > 0.0)) continue;
        VEQDynSphere& sphere = *spheres_[swapped];
        sphere.SetRadius(spheres[i].radius);
        const std::size_t first = contacts ? contacts->size() : 0;
        const Operand operand{&sphere, {set.placement * spheres[i].centre, set.placement.GetMatrix()}, 0, -1};
        touches |= swapped ? ComputePair(other, operand, contacts) : ComputePair(operand, other, contacts);
        if (!contacts && touches) return true;
        for (std::size_t c = first; contacts && c < contacts->size(); ++c) {
            unsigned& element = swapped ? (*contacts)[c].elementB : (*contacts)[c].elementA;
            element = static_cast<unsigned>(set.elementOffset) + static_cast<unsigned>(i);
        }
    }
    return touches;
}

bool VEQDynNarrowPhase::RunOperator(const Operand& a, const Operand& b, bool swapped,
                                    std::vector<VEQDynCDContact>* contacts) {
    VEQDynCollisionDetectionOp* op = operators_.Get(*a.shape, *b.shape);
    if (!op) return false;
    op->SetPlacements(a.placement, b.placement);
    op->collisionMode = contacts ? VEQDynCollisionDetectionOp::eAllContacts : VEQDynCollisionDetectionOp::eFlagsOnly;
    op->SetFormerNormal(swapped ? -formerNormal_ : formerNormal_);
    const bool isWarm = warmStart_.cache && contacts && a.leaf >= 0 && b.leaf >= 0;
    if (isWarm) {
        swapped ? RunWarm(*op, b.leaf, a.leaf) : RunWarm(*op, a.leaf, b.leaf);
    } else {
        op->Run();
    }
    if (!op->IsIntersecting() || op->HaveMetAlongEdges()) return false;
    if (!contacts) return true;
    for (VEQDynCDContact contact : op->GetContacts()) {
        contact.elementA += static_cast<unsigned>(a.elementOffset);
        contact.elementB += static_cast<unsigned>(b.elementOffset);
        contacts->push_back(swapped ? Swap(contact) : contact);
    }
    return true;
}

void VEQDynNarrowPhase::RunWarm(VEQDynCollisionDetectionOp& op, int leafA, int leafB) {
    const auto& [cache, i, j] = warmStart_;
    VEQDynPairCDInit* known = cache->Lookup(i, leafA, j, leafB);
    VEQDynPairCDInit& pair = known ? *known : VEQDynPairCDInitCacheMgr::Add(newPairs_, i, leafA, j, leafB);
    op.SetOperandSupportMappingData(0, pair.a);
    op.SetOperandSupportMappingData(1, pair.b);
    op.SetSearchDirection(pair.direction);
    op.Run();
    op.GetOperandSupportMappingData(0, pair.a);
    op.GetOperandSupportMappingData(1, pair.b);
    pair.direction = op.GetSearchDirection();
}
