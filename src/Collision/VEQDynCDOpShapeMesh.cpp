#include "Collision/VEQDynCDOpShapeMesh.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCollisionReduction.h"
#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"

namespace {

/// Directions that differ by less than half a degree are the same: its sine.
constexpr double halfDegree = 0.00872653549837393;

/// Slope by which the mesh may rise beside a contact: rounding of its coordinates, but no flat neighbour that the shape
/// touches at a slant.
constexpr double rising = 1e-4;

/// Cosine of half a degree. A body at rest leans by less, now to one side, now to the other; every triangle under it
/// has to carry its share all the time.
constexpr double upright = 0.9999619230641713;

/// Cosine between a face and a triangle that lie flat on each other.
constexpr double straight = 1.0 - 1e-9;

/// So many contacts are thinned out before more are added.
constexpr std::size_t manyContacts = 64;

}  // namespace

VEQDynCDOpShapeMesh::VEQDynCDOpShapeMesh(VEQMemAllocator& allocator, const VEQDynShape& a, const VEQDynShape& b)
    : VEQDynCollisionDetectionOp(allocator, a, b),
      triangle_(VEQDynRef<VEQDynTriangle>::Adopt(
          new (allocator) VEQDynTriangle(allocator, VEQTYV3Vector(), VEQTYV3Vector(), VEQTYV3Vector()))) {}

bool VEQDynCDOpShapeMesh::CanTest(const VEQDynShape& a, const VEQDynShape& b) {
    return a.IsConvex() && b.GetKind() == eMesh && !static_cast<const VEQDynMesh&>(b).IsConvex();
}

TYVDynHRESULT VEQDynCDOpShapeMesh::Reset(const VEQDynShape& a, const VEQDynShape& b) {
    return CanTest(a, b) ? VEQDynCollisionDetectionOp::Reset(a, b) : TYVDynFailure;
}

const VEQDynMesh& VEQDynCDOpShapeMesh::Mesh() const {
    return static_cast<const VEQDynMesh&>(*b_);
}

/// Calls `visit(triangle, corners)`, corners in the frame of A, for the triangles that come within the reach of A's
/// box. The reach may shrink on the way.
template <class Visit>
void VEQDynCDOpShapeMesh::VisitNearTriangles(const double& reach, Visit visit) const {
    const VEQDynBoxTree* tree = Mesh().GetBoxTree();
    if (!tree || tree->IsEmpty()) return;
    // By support points: swept shapes have their way only in these.
    const auto measure = [&](const VEQTYV3Vector& axis, const VEQTYV3Vector& origin, double& from, double& to) {
        VEQDynSupportMappingData lowest, highest;
        a_->GetSupportPoint(-axis, lowest);
        a_->GetSupportPoint(axis, highest);
        from = Dot(lowest.point - origin, axis);
        to = Dot(highest.point - origin, axis);
    };
    VEQTYV3Vector from, to, min, max;  // along the axes of the tree, and those of A
    for (int i = 0; i < 3; ++i) {
        VEQTYV3Vector axis;
        axis[i] = 1.0;
        measure(axis, {}, min[i], max[i]);
        measure(toA_ * tree->GetAxes().GetColumn(i), toA_.GetVector(), from[i], to[i]);
    }
    tree->VisitAround(from, to, reach, [&](const VEQDynBoxTree::Triangle& triangle) {
        VEQTYV3Vector corners[3];
        for (int k = 0; k < 3; ++k)
            corners[k] = toA_ * VEQTYV3Point(triangle.corners[k]);
        for (int i = 0; i < 3; ++i) {
            if (std::min({corners[0][i], corners[1][i], corners[2][i]}) - max[i] > reach) return true;
            if (min[i] - std::max({corners[0][i], corners[1][i], corners[2][i]}) > reach) return true;
        }
        return visit(triangle.index, corners);
    });
}

void VEQDynCDOpShapeMesh::ComputeProximity() {
    toA_ = placementA_.Inverse() * placementB_;
    hits_.clear();
    double reach = GetTolerance();
    if (proximityMode == eWithinReach) reach = std::max(reach, proximityTolerance);
    if (proximityMode == eExactDistance) {  // no more than that of any point of A
        const VEQTYV3Point somePoint = toA_.Inverse() * VEQTYV3Point(a_->GetAnyPoint());
        reach += std::abs(Mesh().ComputeClosestPoint(somePoint));
    }
    const bool wantsContacts = collisionMode != eFlagsOnly;
    pair_.SetPrecision(proximityMode == eTouchOnly ? ConvexPair::rough : ConvexPair::exact);

    VisitNearTriangles(reach, [&](int index, const VEQTYV3Vector(&corners)[3]) {
        triangle_->SetVertices(corners[0], corners[1], corners[2]);
        const VEQTYV3Vector& normal = triangle_->GetNormal();
        if (normal == VEQTYV3Vector() || !pair_.Set(*a_, *triangle_, {})) return true;
        Hit hit{index, {corners[0], corners[1], corners[2]}, normal, {}, eFree};
        const Span span = MeasureAlongNormal(hit);
        if (span.lowest > reach) return true;
        if (!GoesThrough(hit, span)) {
            const ConvexPair::Gap gap = pair_.FindGap(normal, reach);
            if (gap.distance > reach) return true;
            if (gap.distance > GetTolerance()) {
                reach = distance_ = gap.distance;
                separationNormal_ = placementA_ * gap.normal;
                return true;
            }
        }
        intersecting_ = true;
        reach = GetTolerance();
        if (!wantsContacts) return false;
        if (!LeavesByFace(hit, span)) {
            hit.deepest = pair_.FindDeepestContact(pair_.FindGap(normal, reach));
            hit.way = FindWay(hit);
        }
        hits_.push_back(hit);
        return true;
    });
    if (intersecting_) {
        distance_ = 0.0;
        separationNormal_ = {};
    }
    inProximity_ = intersecting_ || (distance_ >= 0.0 && distance_ <= proximityTolerance);
}

VEQDynCDOpShapeMesh::Span VEQDynCDOpShapeMesh::MeasureAlongNormal(const Hit& hit) const {
    VEQDynSupportMappingData bottom, top;
    a_->GetSupportPoint(-hit.normal, bottom);
    a_->GetSupportPoint(hit.normal, top);
    return {bottom.point, top.point, Dot(bottom.point - hit.corners[0], hit.normal),
            Dot(top.point - hit.corners[0], hit.normal)};
}

/// Whether the line between its ends along the normal meets the triangle: the quickest proof that a shape touches it.
bool VEQDynCDOpShapeMesh::GoesThrough(const Hit& hit, const Span& span) {
    if (!(span.lowest <= 0.0 && span.highest > 0.0)) return false;
    const VEQTYV3Vector place = span.bottom + (span.top - span.bottom) * (span.lowest / (span.lowest - span.highest));
    for (int k = 0; k < 3; ++k) {
        const VEQTYV3Vector& from = hit.corners[k];
        if (Dot(Cross(hit.corners[(k + 1) % 3] - from, place - from), hit.normal) < 0.0) return false;
    }
    return true;
}

/// Most triangles under a resting shape: it is sunk in by less than half of what it reaches over any edge, so it leaves
/// upward. Saves the search for the shortest way out where the shape stands on the triangle with a corner or a face.
bool VEQDynCDOpShapeMesh::LeavesByFace(Hit& hit, const Span& span) {
    const VEQTYV3Vector(&p)[3] = hit.corners;
    const VEQTYV3Vector& up = hit.normal;
    const auto getFarthest = [&](const VEQTYV3Vector& direction) {
        VEQDynSupportMappingData farthest;
        a_->GetSupportPoint(direction, farthest);
        return farthest.point;
    };
    const VEQTYV3Vector& lowest = span.bottom;
    const double depth = -span.lowest;
    if (!(depth < 0.5 * span.highest)) return false;
    bool isOverTriangle = true;
    for (int k = 0; k < 3; ++k) {
        VEQTYV3Vector inward = Cross(up, p[(k + 1) % 3] - p[k]);
        inward.Normalize();
        if (!(depth < 0.5 * Dot(getFarthest(inward) - p[k], inward))) return false;
        isOverTriangle &= Dot(lowest - p[k], inward) >= 0.0;
    }
    if (isOverTriangle) {
        hit.deepest.normal = up;
        hit.deepest.depth = std::max(depth, 0.0);
        hit.deepest.point = lowest + depth * up;
        return true;
    }
    a_->GetSupportFace(-up, face_);
    return face_.corners.size() > 2 && Dot(face_.normal, up) < -straight && pair_.FindStraightContact(up, hit.deepest);
}

/// Looks whether the mesh around the touched edge or corner lies below the plane through it.
VEQDynCDOpShapeMesh::Way VEQDynCDOpShapeMesh::FindWay(const Hit& hit) const {
    const VEQTYV3Vector& normal = hit.deepest.normal;
    if (Dot(normal, hit.normal) >= 1.0 - 0.5 * rising * rising) return eFree;

    // The corners that the contact lies between have a weight in the triangle.
    const VEQTYV3Vector(&p)[3] = hit.corners;
    const VEQTYV3Vector place = hit.deepest.point;
    const double area = Cross(p[1] - p[0], p[2] - p[0]).Norm();
    int v[3], touched[3], nbTouched = 0;
    if (Mesh().GetOrientedTriangle(hit.triangle, v) != TYVDynSuccess) return eBlocked;
    for (int k = 0; k < 3; ++k) {
        const VEQTYV3Vector from = p[(k + 1) % 3] - place, to = p[(k + 2) % 3] - place;
        if (Dot(Cross(from, to), hit.normal) > 1e-5 * area) touched[nbTouched++] = v[k];
    }
    if (nbTouched == 0 || nbTouched == 3) return eBlocked;

    const VEQTYV3Vector out = toA_.GetMatrix().MultTranspose(normal);
    const VEQTYV3Vector up = toA_.GetMatrix().MultTranspose(hit.normal);
    const VEQTYV3Vector corner = Mesh().GetPolyMesh().GetPosition(touched[0]);
    VEQTYV3Vector outward;
    Way way = eFree;
    const auto look = [&](int triangle) {
        VEQTYV3Vector side, corners[3];
        Mesh().GetTriangleNormal(triangle, side);
        Mesh().GetTriangleCorners(triangle, corners);
        outward += side;
        for (const VEQTYV3Vector& other : corners) {
            const VEQTYV3Vector arm = other - corner;
            const double slack = rising * arm.Norm();
            if (Dot(arm, out) > slack) way = std::max(way, Dot(arm, up) > slack ? eBlocked : eCovered);
        }
    };
    const MeshPlaces& places = Mesh().GetPlaces();
    if (nbTouched == 1) {
        for (const int triangle : places.GetTriangles(places.GetPlace(touched[0])))
            look(triangle);
    } else {
        places.VisitTriangles(places.GetPlace(touched[0]), places.GetPlace(touched[1]), look);
    }
    if (Dot(out, outward) < 0.0) return Dot(out, up) < 0.0 ? eBlocked : eCovered;  // it leads through the mesh
    return way == eCovered && Dot(normal, hit.normal) > upright ? eBlocked : way;
}

void VEQDynCDOpShapeMesh::PushAlongNormal(Hit& hit) {
    triangle_->SetVertices(hit.corners[0], hit.corners[1], hit.corners[2]);
    pair_.Set(*a_, *triangle_, {});
    hit.deepest = pair_.FindContactAlong(hit.normal, 0.1 * GetTolerance());
}

TYVDynHRESULT VEQDynCDOpShapeMesh::ComputeContacts() {
    if (!IsSunkDeep()) LeaveNearby();
    if (contacts_.empty()) LeaveSideBySide();
    for (VEQDynCDContact& contact : contacts_) {
        contact.point = placementA_ * VEQTYV3Point(contact.point);
        contact.normal = placementA_ * contact.normal;
    }
    FollowCustomDirection();
    KeepWantedContacts();
    return contacts_.empty() ? TYVDynFailure : TYVDynSuccess;
}

bool VEQDynCDOpShapeMesh::IsSunkDeep() const {
    const double deep = GetRestingDepth();
    return std::any_of(hits_.begin(), hits_.end(), [&](const Hit& hit) { return hit.deepest.depth > deep; });
}

/// A shape that hardly touches leaves each triangle for itself.
void VEQDynCDOpShapeMesh::LeaveNearby() {
    double deepestFree = -std::numeric_limits<double>::infinity();
    for (const Hit& hit : hits_) {
        if (hit.way != eFree) continue;
        deepestFree = std::max(deepestFree, hit.deepest.depth);
        AddContacts(hit);
    }
    for (Hit& hit : hits_) {
        if (hit.way != eBlocked) continue;
        // The far side of a thin wall would pull the shape through it.
        const bool isFarSide = std::any_of(hits_.begin(), hits_.end(), [&](const Hit& other) {
            return other.way == eFree && Dot(other.deepest.normal, hit.normal) < -halfDegree;
        });
        if (isFarSide) continue;
        // Hardly in front of this triangle, the shape lies over the edge of another face, which takes it out.
        const bool leadsBack = Dot(hit.deepest.normal, hit.normal) < 0.0;
        if (leadsBack && hit.deepest.depth <= deepestFree + GetTolerance()) continue;
        PushAlongNormal(hit);
        AddContacts(hit);
    }
}

/// The triangles that look the same way are one side of the mesh, in which the shape is as deep as in the deepest one.
/// It leaves by the nearest side; another one counts if the shape is still in it then.
void VEQDynCDOpShapeMesh::LeaveSideBySide() {
    constexpr double sameWay = 0.95;  // cosine
    for (Hit& hit : hits_) {
        if (hit.way != eFree) PushAlongNormal(hit);
    }
    std::sort(hits_.begin(), hits_.end(),
              [](const Hit& hit, const Hit& other) { return hit.deepest.depth > other.deepest.depth; });
    sides_.clear();
    for (Hit& hit : hits_) {
        const auto side = std::find_if(sides_.begin(), sides_.end(), [&](const VEQTYV3Vector& way) {
            return Dot(way, hit.deepest.normal) > sameWay * way.Norm();
        });
        hit.side = static_cast<int>(side - sides_.begin());
        if (side == sides_.end()) sides_.push_back((hit.deepest.depth + 2.0 * GetTolerance()) * hit.deepest.normal);
    }
    for (int side = static_cast<int>(sides_.size()); side-- > 0;) {
        bool isIn = false;
        for (Hit& hit : hits_) {
            if (hit.side != side || hit.isCleared) continue;
            isIn = hit.isCleared = true;
            AddContacts(hit);
        }
        if (!isIn) continue;
        for (Hit& hit : hits_)
            hit.isCleared = hit.isCleared || IsClearedBy(sides_[side], hit);
    }
}

bool VEQDynCDOpShapeMesh::IsClearedBy(const VEQTYV3Vector& way, const Hit& hit) {
    triangle_->SetVertices(hit.corners[0], hit.corners[1], hit.corners[2]);
    return !pair_.Set(*a_, *triangle_, VEQTYVTransformation(-way, {})) ||
           pair_.FindGap(way, GetTolerance()).distance > GetTolerance();
}

void VEQDynCDOpShapeMesh::AddContacts(const Hit& hit) {
    triangle_->SetVertices(hit.corners[0], hit.corners[1], hit.corners[2]);
    int v[3];
    Mesh().GetOrientedTriangle(hit.triangle, v);
    for (VEQDynCDContact contact : clipper_.Run({*a_, *triangle_, {}}, hit.deepest, GetTolerance())) {
        int corners[3];
        const int nbCorners = VEQDynTriangle::GetVerticesById(static_cast<int>(contact.elementB), corners);
        for (int k = 0; k < 3; ++k)
            contact.featureB[k] = k < nbCorners ? static_cast<unsigned>(v[corners[k]]) : VEQDynCDContact::none;
        const int id = nbCorners == 1   ? Mesh().GetVertexFeatureId(v[corners[0]])
                       : nbCorners == 2 ? Mesh().GetEdgeFeatureId(v[corners[0]], v[corners[1]])
                                        : Mesh().GetTriangleFeatureId(hit.triangle);
        contact.elementB = static_cast<unsigned>(id);
        AddMerged(contact);
    }
}

/// Triangles that share an edge report the same contacts there.
void VEQDynCDOpShapeMesh::AddMerged(const VEQDynCDContact& contact) {
    const double same = 2.0 * GetTolerance();
    for (VEQDynCDContact& other : contacts_) {
        if ((other.point - contact.point).SquareNorm() > same * same) continue;
        if (Dot(other.normal, contact.normal) < 1.0 - halfDegree) continue;
        if (contact.depth > other.depth) other = contact;
        return;
    }
    if (contacts_.size() >= manyContacts) VEQDynCollisionReduction::Run(contacts_, 0);
    contacts_.push_back(contact);
}
