#include "Collision/VEQDynCDOpShapeMesh.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCollisionReduction.h"
#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"
#include "Shapes/RoundSolid.h"
#include "Shapes/VEQDynSphere.h"

namespace {

/// Directions that differ by less than half a degree are the same: its sine.
constexpr double halfDegree = 0.00872653549837393;

/// Slope by which the mesh may rise beside a contact: rounding of its coordinates, but no flat neighbour that the shape
/// touches at a slant.
constexpr double rising = 1e-4;

/// Of coordinates in single precision.
constexpr double rounding = 1e-7;

/// Cosine of half a degree. A body at rest leans by less, now to one side, now to the other; every triangle under it
/// has to carry its share all the time.
constexpr double upright = 0.9999619230641713;

/// Cosine between a face and a triangle that lie flat on each other.
constexpr double straight = 1.0 - 1e-9;

/// Cosine between triangles that belong to one side of the mesh.
constexpr double sameWay = 0.95;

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

/// Of A, by support points: swept shapes have their way only in these.
BodyBox VEQDynCDOpShapeMesh::MeasureBox() const {
    BodyBox box;
    for (int i = 0; i < 3; ++i) {
        VEQTYV3Vector axis;
        axis[i] = 1.0;
        VEQDynSupportMappingData lowest, highest;
        a_->GetSupportPoint(-axis, lowest);
        a_->GetSupportPoint(axis, highest);
        box.min[i] = lowest.point[i];
        box.max[i] = highest.point[i];
    }
    return box;
}

/// Calls `visit(triangle, corners, apart)`, corners in the frame of A, for the triangles that come within the reach of
/// A's box. The reach may shrink on the way. `apart` is what is known of the triangle: the direction along which A was
/// beyond it, or zero.
template <class Visit>
void VEQDynCDOpShapeMesh::VisitNearTriangles(const double& reach, Visit visit) const {
    const VEQDynBoxTree* tree = Mesh().GetBoxTree();
    if (!tree || tree->IsEmpty()) return;
    const BodyBox box = MeasureBox();
    const auto look = [&](const VEQDynBoxTree::Triangle& triangle, VEQTYV3Vector& apart) {
        VEQTYV3Vector corners[3];
        return !box.Place(triangle, toA_, reach, corners) || visit(triangle.index, corners, apart);
    };
    if (GetMemory() && proximityMode == eTouchOnly) {
        std::unique_ptr<NearTriangles>& known = GetMemory()->nearTriangles;
        if (!known) known = std::make_unique<NearTriangles>();
        for (NearTriangles::Item& item : known->Find(*tree, box, toA_, reach)) {
            if (!look(item.triangle, item.apart)) return;
        }
    } else {
        box.VisitTriangles(*tree, toA_, reach, [&](const VEQDynBoxTree::Triangle& triangle) {
            VEQTYV3Vector apart;
            return look(triangle, apart);
        });
    }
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

    VisitNearTriangles(reach, [&](int index, const VEQTYV3Vector(&corners)[3], VEQTYV3Vector& apart) {
        if (IsBeyond(corners, apart, reach)) return true;
        apart = {};
        triangle_->SetVertices(corners[0], corners[1], corners[2]);
        const VEQTYV3Vector& normal = triangle_->GetNormal();
        if (normal == VEQTYV3Vector()) return true;
        Hit hit{index, {corners[0], corners[1], corners[2]}, normal, {}, eFree};
        const Span span = MeasureAlongNormal(hit);
        if (span.lowest > reach) {
            apart = normal;
            return true;
        }
        std::optional<ConvexPair::Gap> gap;
        if (const VEQTYV3Vector side = FindSide(hit, span); side != VEQTYV3Vector()) {
            if (!pair_.Set(*a_, *triangle_, {})) return true;
            gap = pair_.FindGap(side, reach);
            if (gap->distance > reach) {
                apart = gap->normal;
                return true;
            }
            if (gap->distance > GetTolerance()) {
                reach = distance_ = gap->distance;
                separationNormal_ = placementA_ * gap->normal;
                return true;
            }
        }
        intersecting_ = true;
        reach = GetTolerance();
        if (!wantsContacts) return false;
        FindDeepestContact(hit, span, gap);
        hits_.push_back(hit);
        return true;
    });
    if (intersecting_) {
        distance_ = 0.0;
        separationNormal_ = {};
    }
    inProximity_ = intersecting_ || (distance_ >= 0.0 && distance_ <= proximityTolerance);
}

/// Whether A is still beyond a triangle along a direction; zero for none.
bool VEQDynCDOpShapeMesh::IsBeyond(const VEQTYV3Vector (&corners)[3], const VEQTYV3Vector& direction,
                                   double reach) const {
    if (direction == VEQTYV3Vector()) return false;
    VEQDynSupportMappingData nearest;
    a_->GetSupportPoint(-direction, nearest);
    return Dot(nearest.point, direction) - reach >
           std::max({Dot(corners[0], direction), Dot(corners[1], direction), Dot(corners[2], direction)});
}

VEQDynCDOpShapeMesh::Span VEQDynCDOpShapeMesh::MeasureAlongNormal(const Hit& hit) const {
    VEQDynSupportMappingData bottom, top;
    a_->GetSupportPoint(-hit.normal, bottom);
    a_->GetSupportPoint(hit.normal, top);
    return {bottom.point, top.point, Dot(bottom.point - hit.corners[0], hit.normal),
            Dot(top.point - hit.corners[0], hit.normal)};
}

/// Where the line between its ends along the normal passes by the triangle, the shape is most likely apart from it
/// towards that side. Zero when the line meets the triangle: the quickest proof that the shape touches it.
VEQTYV3Vector VEQDynCDOpShapeMesh::FindSide(const Hit& hit, const Span& span) {
    if (!(span.lowest <= 0.0 && span.highest > 0.0)) return hit.normal;
    const VEQTYV3Vector place = span.bottom + (span.top - span.bottom) * (span.lowest / (span.lowest - span.highest));
    VEQTYV3Vector side;
    double farthest = 0.0;
    for (int k = 0; k < 3; ++k) {
        const VEQTYV3Vector &from = hit.corners[k], edge = hit.corners[(k + 1) % 3] - from;
        const VEQTYV3Vector outward = Cross(edge, hit.normal);
        const double beyond = Dot(place - from, outward);
        if (beyond > farthest) farthest = beyond, side = outward;
    }
    return side;
}

/// A shape that is sunk in by less than half of what it reaches over any edge leaves upward if it stands on the
/// triangle with a corner or a face, unless that hardly reaches over it. So it is with most triangles under a body at
/// rest, and saves the search for the shortest way out.
void VEQDynCDOpShapeMesh::FindDeepestContact(Hit& hit, const Span& span, std::optional<ConvexPair::Gap> gap) {
    const VEQTYV3Vector& up = hit.normal;
    const double depth = -span.lowest;
    bool isUpward = depth < 0.5 * span.highest, isOverTriangle = true;
    for (int k = 0; k < 3 && isUpward; ++k) {
        const VEQTYV3Vector& from = hit.corners[k];
        VEQTYV3Vector inward = Cross(up, hit.corners[(k + 1) % 3] - from);
        inward.Normalize();
        VEQDynSupportMappingData farthest;
        a_->GetSupportPoint(inward, farthest);
        isUpward = depth < 0.5 * Dot(farthest.point - from, inward);
        isOverTriangle &= Dot(span.bottom - from, inward) >= depth;
    }
    if (isUpward && isOverTriangle) {
        hit.deepest.normal = up;
        hit.deepest.depth = std::max(depth, 0.0);
        hit.deepest.point = span.bottom + depth * up;
        return;
    }
    if (!gap) pair_.Set(*a_, *triangle_, {});
    if (isUpward) {
        a_->GetSupportFace(-up, face_);
        if (face_.corners.size() > 2 && Dot(face_.normal, up) < -straight && IsOverFace(hit, depth)) {
            if (pair_.FindStraightContact(up, hit.deepest)) return;
            gap.reset();
        }
    }
    if (!gap) gap = pair_.FindGap(up, GetTolerance());
    hit.deepest = pair_.FindDeepestContact(*gap);
    hit.way = FindWay(hit);
}

/// Whether the triangle reaches that far over each edge of A's face.
bool VEQDynCDOpShapeMesh::IsOverFace(const Hit& hit, double reach) const {
    for (std::size_t i = 0; i < face_.corners.size(); ++i) {
        const VEQTYV3Vector& from = face_.corners[i].point;
        VEQTYV3Vector inward = Cross(face_.normal, face_.corners[(i + 1) % face_.corners.size()].point - from);
        inward.Normalize();
        if (std::ranges::all_of(hit.corners,
                                [&](const VEQTYV3Vector& corner) { return Dot(corner - from, inward) < reach; }))
            return false;
    }
    return true;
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
    VEQTYV3Vector along;  // beside a long edge, even what lies far along it may hardly be off it
    if (nbTouched == 2) along = VEQTYV3Vector(Mesh().GetPolyMesh().GetPosition(touched[1])) - corner;
    along.Normalize();
    VEQTYV3Vector outward;
    Way way = eFree;
    const auto look = [&](int triangle) {
        VEQTYV3Vector side, corners[3];
        Mesh().GetTriangleNormal(triangle, side);
        Mesh().GetTriangleCorners(triangle, corners);
        outward += side;
        for (const VEQTYV3Vector& other : corners) {
            const VEQTYV3Vector toOther = other - corner, arm = toOther - Dot(toOther, along) * along;
            const double slack = rising * arm.Norm() + rounding * toOther.Norm();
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
    // Whatever edge it rolls over on that way, nothing but friction turns a ball about its centre, or a roller about
    // its axis.
    if (a_->GetKind() == eSphere) hit.deepest.point = Dot(hit.deepest.point, hit.normal) * hit.normal;
    if (!IsRoller(*a_) && a_->GetKind() != eCapsule) return;
    a_->GetSupportFace(-hit.normal, face_);
    if (face_.corners.size() != 2) return;
    const VEQTYV3Vector& from = face_.corners[0].point;
    VEQTYV3Vector across = Cross(face_.corners[1].point - from, hit.normal);
    if (across.Normalize() > 0.0) hit.deepest.point += Dot(from - VEQTYV3Vector(hit.deepest.point), across) * across;
}

TYVDynHRESULT VEQDynCDOpShapeMesh::ComputeContacts() {
    const bool isAnyFree = std::ranges::any_of(hits_, [](const Hit& hit) { return hit.way == eFree; });
    if (isAnyFree && !IsSunkDeep()) LeaveNearby();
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

/// Gathers the free triangles by the sides that they look to, each as deep as its deepest one.
void VEQDynCDOpShapeMesh::FindSides() {
    sides_.clear();
    for (Hit& hit : hits_) {
        if (hit.way != eFree) continue;
        const auto side = std::ranges::find_if(
            sides_, [&](const VEQTYV3Vector& way) { return Dot(way, hit.deepest.normal) > sameWay * way.Norm(); });
        hit.side = side - sides_.begin();
        if (const VEQTYV3Vector way = GetWayOut(hit); side == sides_.end())
            sides_.push_back(way);
        else if (way.SquareNorm() > side->SquareNorm())
            *side = way;
    }
}

/// Whether the way out by one side also leads out of another one, beyond doubt.
bool VEQDynCDOpShapeMesh::LeadsOutOf(int side, int other) {
    return std::ranges::all_of(hits_, [&](const Hit& hit) {
        return hit.way != eFree || hit.side != other || IsClearedBy(2.0 * sides_[side], hit);
    });
}

/// A shape that comes to an edge as high as what it lies on only seems to run into what is below.
void VEQDynCDOpShapeMesh::LeaveOutEdges() {
    FindSides();
    const int nbSides = static_cast<int>(sides_.size());
    for (int side = 0; nbSides > 1 && side < nbSides; ++side) {
        for (int other = 0; other < nbSides; ++other) {
            // Both sides of a valley carry, however unevenly.
            const double square = sides_[other].Norm() * sides_[side].Norm();
            if (other == side || Dot(sides_[other], sides_[side]) > halfDegree * square) continue;
            if (!LeadsOutOf(other, side) || LeadsOutOf(side, other)) continue;
            for (Hit& hit : hits_) {
                if (hit.way == eFree && hit.side == side) hit.way = eCovered;
            }
            break;
        }
    }
}

/// A shape that hardly touches leaves each triangle for itself.
void VEQDynCDOpShapeMesh::LeaveNearby() {
    LeaveOutEdges();
    const Hit* deepestFree = nullptr;
    for (const Hit& hit : hits_) {
        if (hit.way != eFree) continue;
        if (!deepestFree || hit.deepest.depth > deepestFree->deepest.depth) deepestFree = &hit;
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
        if (leadsBack && deepestFree && hit.deepest.depth <= deepestFree->deepest.depth + GetTolerance()) continue;
        PushAlongNormal(hit);
        // Between solids that are stuck together it would lead from one into the next.
        const bool isBeside = deepestFree && Dot(deepestFree->deepest.normal, hit.normal) < sameWay;
        if (isBeside && IsClearedBy(GetWayOut(*deepestFree), hit)) continue;
        AddContacts(hit);
    }
}

/// The triangles that look the same way are one side of the mesh, in which the shape is as deep as in the deepest one.
/// It leaves by the nearest side; another one counts if the shape is still in it then. Where one of them alone leads
/// out as soon, only that counts: the sides between solids that are stuck together lead from one into the next.
void VEQDynCDOpShapeMesh::LeaveSideBySide() {
    for (Hit& hit : hits_) {
        hit.isStraight = hit.way == eBlocked || Dot(hit.deepest.normal, hit.normal) > upright;
        if (hit.way != eFree) PushAlongNormal(hit);
        hit.way = eFree;
    }
    std::ranges::sort(hits_, std::greater(), [](const Hit& hit) { return hit.deepest.depth; });
    FindSides();
    for (const Hit& hit : hits_) {  // at a slant the way out of a triangle is longer
        VEQTYV3Vector& side = sides_[hit.side];
        const VEQTYV3Vector way = GetWayOut(hit);
        side *= std::max(way.SquareNorm() / Dot(way, side), 1.0);
    }
    double way = 0.0;
    int nbSides = 0;
    for (int side = sides_.size(); side-- > 0;) {
        bool isIn = false;
        for (Hit& hit : hits_) {
            if (hit.side == side && !hit.isCleared) isIn = hit.isCleared = hit.counts = true;
        }
        if (!isIn) continue;
        way += sides_[side].Norm();
        ++nbSides;
        for (Hit& hit : hits_)
            hit.isCleared = hit.isCleared || IsClearedBy(sides_[side], hit);
    }
    for (int side = sides_.size(); nbSides > 1 && side-- > 0 && sides_[side].Norm() <= way;) {
        if (!std::ranges::all_of(hits_, [&](const Hit& hit) { return IsClearedBy(sides_[side], hit); })) continue;
        for (Hit& hit : hits_)
            hit.counts = hit.side == side;
        nbSides = 1;
    }
    for (int side = sides_.size(); side-- > 0;)
        AddSide(side);
}

/// Triangles that the shape only leans over, at their edges, count if it would still be in them once it has left those
/// on which it stands.
void VEQDynCDOpShapeMesh::AddSide(int side) {
    const auto isIn = [side](const Hit& hit) { return hit.side == side && hit.counts; };
    const auto deepest = std::ranges::find_if(hits_, [&](const Hit& hit) { return isIn(hit) && hit.isStraight; });
    for (const Hit& hit : hits_) {
        if (!isIn(hit)) continue;
        if (hit.isStraight || deepest == hits_.end() || !IsClearedBy(GetWayOut(*deepest), hit)) AddContacts(hit);
    }
}

/// To where the shape no longer touches the triangle.
VEQTYV3Vector VEQDynCDOpShapeMesh::GetWayOut(const Hit& hit) const {
    return (hit.deepest.depth + 2.0 * GetTolerance()) * hit.deepest.normal;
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
    for (VEQDynCDContact contact : clipper_.Run({*a_, *triangle_, {}}, hit.deepest, GetTolerance(), cornerReach)) {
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

VEQDynCDOpSphereMesh::VEQDynCDOpSphereMesh(VEQMemAllocator& allocator, const VEQDynSphere& a, const VEQDynMesh& b)
    : VEQDynCDOpShapeMesh(allocator, a, b) {}

TYVDynHRESULT VEQDynCDOpSphereMesh::ComputeContacts() {
    const TYVDynHRESULT status = VEQDynCDOpShapeMesh::ComputeContacts();
    for (VEQDynCDContact& contact : contacts_)
        contact.elementA = 1;
    return status;
}
