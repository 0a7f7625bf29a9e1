/*
 * Reads and moves vertices, measures the mesh and derives normals for triangles, vertices and
 * edges. Each move ends in VerticesMoved, which drops what was derived from the old positions and
 * empties the box; ComputeAABB and ComputeDiameter then measure anew. Normals all come from
 * GetTriangleNormal, whose zero result for a degenerate triangle is what CheckFlatness and
 * SumNormals test for. Sums over triangles run from firstTriangle_ to lastTriangle_ and pass over
 * numbers that have no triangle.
 */
#include "Shapes/Meshes/VEQDynMesh.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Frame/LoadTimeSwitches.h"
#include "Shapes/Meshes/VEQDynSupportCubeMap.h"
#include "Support/PrintOut.h"

namespace {

/// Keeps a single broken triangle out of a sum.
double OrZero(double x) {
    return std::isfinite(x) ? x : 0.0;
}

/// Where the tetrahedra of the volume meet: close to the surface, so that they don't cancel, and in the middle of the
/// open borders, which close towards there.
VEQTYV3Vector FindApex(const VEQDynMesh& mesh) {
    VEQTYV3Vector sum;
    int nbBorders = 0;
    for (const VEQDynMeshTopology::Edge& edge : mesh.GetTopology().GetEdges()) {
        if (edge.t2 >= 0) continue;
        sum += 0.5 * (mesh.GetPolyMesh().GetPosition(edge.a) + mesh.GetPolyMesh().GetPosition(edge.b));
        ++nbBorders;
    }
    // The maximum avoids a division by zero on a closed mesh, which takes the box centre below. So
    // does a mesh whose border has a position that is not finite.
    const VEQTYV3Vector middle = sum / std::max(nbBorders, 1);
    return nbBorders > 0 && std::isfinite(middle.SquareNorm()) ? middle : mesh.GetBoxCentre();
}

}  // namespace

// Positions and sizes

TYVDynHRESULT VEQDynMesh::GetVertexPosition(int i, VEQTYV3Vector& p) const {
    if (!polyMesh_->IsUsedVertex(i)) return TYVDynFailure;
    p = polyMesh_->GetPosition(i);
    return TYVDynSuccess;
}

void VEQDynMesh::SetConvex(bool isConvex) {
    if (std::exchange(isConvex_, isConvex) != isConvex) NotifyChange();
}

TYVDynHRESULT VEQDynMesh::SetVertexPosition(int i, const VEQTYV3Vector& p) {
    if (!polyMesh_->IsUsedVertex(i)) return TYVDynFailure;
    polyMesh_->SetPosition(i, p);
    VerticesMoved((p - boxCentre_).Norm());
    return TYVDynSuccess;
}

// The place in the span is the vertex index; entries for unused vertices are ignored. The farthest
// move is tracked as a square, so one root at the end is enough.
void VEQDynMesh::SetVertexPositions(std::span<const VEQTYV3Vector> positions) {
    double square = 0.0;
    for (std::size_t i = 0; i < positions.size(); ++i) {
        if (!polyMesh_->IsUsedVertex(i)) continue;
        polyMesh_->SetPosition(i, positions[i]);
        square = std::max(square, (positions[i] - boxCentre_).SquareNorm());
    }
    VerticesMoved(std::sqrt(square));
}

void VEQDynMesh::VerticesMoved(double farthestFromCentre) {
    ForgetGeometry();
    box_ = VEQDynAABB();
    // Keeps the diameter large enough without visiting the other vertices: one moved to a distance
    // of 3 from the old centre raises it to at least 6. It never shrinks here; ComputeDiameter
    // sets the exact box diagonal.
    diameter_ = std::max(diameter_, 2.0 * farthestFromCentre);
}

TYVDynHRESULT VEQDynMesh::GetTriangleCentroid(int t, VEQTYV3Vector& centroid) const {
    VEQTYV3Vector p[3];
    if (GetTriangleCorners(t, p) != TYVDynSuccess) return TYVDynFailure;
    centroid = (p[0] + p[1] + p[2]) / 3.0;
    return TYVDynSuccess;
}

VEQTYV3Vector VEQDynMesh::GetAnyPoint() const {
    return lastVertex_ >= 0 ? polyMesh_->GetPosition(firstVertex_) : VEQTYV3Vector();
}

void VEQDynMesh::ComputeAABB(VEQDynAABB& box, bool force) {
    // A deforming mesh is measured at every call; otherwise the box is kept until it is emptied or
    // force is set.
    if (force || isDeforming_ || box_.IsEmpty()) {
        box_ = VEQDynAABB();
        ForEachVertex([&](int, const VEQTYV3Vector& p) { box_.Add(p); });
    }
    box = box_;
}

void VEQDynMesh::ComputeDiameter(bool force) {
    VEQDynAABB box;
    ComputeAABB(box, force);
    // A mesh without vertices keeps its former diameter and centre.
    if (box.IsEmpty()) return;
    diameter_ = (box.max - box.min).Norm();
    boxCentre_ = (box.min + box.max) * 0.5;
}

VEQDynInterval VEQDynMesh::GetExtent(const VEQTYV3Vector& axis, double) const {
    // The kept box answers for the three positive coordinate axes, but only while it is filled and
    // the mesh does not deform. Other axes are not normalized, so the extent scales with the
    // length of axis.
    for (int k = 0; k < 3 && !isDeforming_ && !box_.IsEmpty(); ++k) {
        VEQTYV3Vector unit;
        unit[k] = 1.0;
        if (axis == unit) return {box_.min[k], box_.max[k]};
    }
    VEQDynInterval extent;
    if (const VEQDynSupportCubeMap* map = GetSupportMap()) {
        // The support along the axis gives the upper end and the one against it the lower end: for
        // vertices at 1, 2 and 4 along the axis, the reaches 4 and 1 make the interval from 1 to
        // 4.
        for (const VEQTYV3Vector& direction : {axis, -axis}) {
            const int i = map->FindSupport(direction);
            if (i < 0) return {};
            const double reach = Dot(polyMesh_->GetPosition(i), axis);
            extent.Add({reach, reach});
        }
    } else {
        ForEachVertex([&](int, const VEQTYV3Vector& p) {
            const double reach = Dot(p, axis);
            // Two separate tests, since the first vertex has to set both ends. A reach that is not
            // a number fails both and changes nothing.
            if (reach < extent.lower) extent.lower = reach;
            if (reach > extent.upper) extent.upper = reach;
        });
    }
    return extent;
}

double VEQDynMesh::CalcVolume() const {
    const VEQTYV3Vector centre = FindApex(*this);
    double volume = 0.0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t) {
        VEQTYV3Vector p[3];
        if (GetTriangleCorners(t, p) != TYVDynSuccess) continue;
        // Signed volume of the tetrahedron between triangle and apex: corners at distance 1 on the
        // three axes, seen from the origin, give 1/6. Parts facing opposite ways cancel, which
        // leaves the enclosed volume.
        const double signedVolume = OrZero(Dot(Cross(p[0] - centre, p[1] - centre), p[2] - centre) / 6.0);
        volume += IsReversed(t) ? -signedVolume : signedVolume;
    }
    return volume;
}

double VEQDynMesh::ComputeArea() const {
    double area = 0.0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t) {
        VEQTYV3Vector normal;
        // The normal is left at its full length, twice the area: legs of 3 and 4 at a right angle
        // give 12, hence an area of 6.
        if (GetTriangleNormal(t, normal, false) == TYVDynSuccess) area += OrZero(0.5 * normal.Norm());
    }
    return area;
}

/// 0 for a triangle that is not there or not finite.
double VEQDynMesh::GetPerimeter(int t) const {
    VEQTYV3Vector p[3];
    if (GetTriangleCorners(t, p) != TYVDynSuccess) return 0.0;
    return OrZero((p[1] - p[0]).Norm() + (p[2] - p[1]).Norm() + (p[0] - p[2]).Norm());
}

// Compares each normal with that of the first triangle that isn't degenerate. The tolerance is a
// difference in cosine, not an angle: 0.01 allows about 8 degrees. A normal facing backwards fails
// at any tolerance, and a mesh with nothing to compare counts as flat.
bool VEQDynMesh::CheckFlatness(double tolerance) const {
    constexpr double rounding = 1e-12;
    tolerance = std::max(tolerance, 0.0);
    VEQTYV3Vector reference;
    int nbReversed = 0, nbBent = 0;
    for (int t = firstTriangle_; t <= lastTriangle_; ++t) {
        VEQTYV3Vector normal;
        if (GetTriangleNormal(t, normal) != TYVDynSuccess || !(normal.SquareNorm() > 0.5)) continue;  // degenerate
        if (reference.SquareNorm() == 0.0) reference = normal;
        const double cosine = Dot(reference, normal);
        if (cosine < 0.0) ++nbReversed;
        // The rounding term lets equal normals pass at tolerance 0, where their computed cosine
        // may fall just below 1.
        if (cosine < 1.0 - tolerance - rounding) ++nbBent;
    }
    const bool isFlat = nbReversed + nbBent == 0;
    if (!isFlat && Switches.debug) {
        PrintOut("TYVDynMesh Flatness test failed : %d reversed, %d not flat (with tolerance %f).\n", nbReversed,
                 nbBent, tolerance);
    }
    return isFlat;
}

// Normals

TYVDynHRESULT VEQDynMesh::GetTriangleNormal(int t, VEQTYV3Vector& normal, bool normalized) const {
    VEQTYV3Vector p[3];
    if (GetTriangleCorners(t, p) != TYVDynSuccess) return TYVDynFailure;
    normal = Cross(p[1] - p[0], p[2] - p[0]);
    // A length that is not finite gives a zero normal and still success, so callers must test the
    // normal itself.
    if (normalized && !std::isfinite(normal.Normalize())) normal = {};
    return TYVDynSuccess;
}

/// Sum of weight(triangle) · unit normal over the triangles of a vertex, made a unit vector.
template <class Weight>
TYVDynHRESULT VEQDynMesh::SumNormals(int i, Weight weight, VEQTYV3Vector& normal) const {
    const std::span<const int> triangles = GetTopology().GetTriangles(i);
    if (triangles.empty()) return TYVDynFailure;
    VEQTYV3Vector sum;
    for (const int t : triangles) {
        VEQTYV3Vector unit;
        // One triangle without corners fails the whole sum; normal is written at the end, so the
        // caller's value then survives.
        if (GetTriangleNormal(t, unit) != TYVDynSuccess) return TYVDynFailure;
        if (unit.SquareNorm() > 0.5) sum += weight(t) * unit;  // skips degenerate triangles
    }
    sum.Normalize();
    normal = sum;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetInternalVertexNormal(int i, VEQTYV3Vector& normal) const {
    return SumNormals(
        i, [](int) { return 1.0; }, normal);
}

TYVDynHRESULT VEQDynMesh::GetVertexNormal(int i, VEQTYV3Vector& normal) const {
    // Weighting by angle makes the result independent of how a flat face is cut: two triangles
    // with 45 degrees each at the vertex count as much as one with 90.
    const auto angleAtVertex = [&](int t) {
        int v[3];
        VEQTYV3Vector p[3];
        GetOrientedTriangle(t, v);
        GetTriangleCorners(t, p);
        // Relies on GetTriangleCorners giving the corners in the same order as
        // GetOrientedTriangle.
        const int k = v[0] == i ? 0 : v[1] == i ? 1 : 2;
        return (p[(k + 1) % 3] - p[k]).AngleTo(p[(k + 2) % 3] - p[k]);
    };
    return SumNormals(i, angleAtVertex, normal);
}

TYVDynHRESULT VEQDynMesh::GetEdgeNormal(int a, int b, VEQTYV3Vector& normal) const {
    int triangles[2];
    if (GetTriangleNeighborsOfBar(a, b, triangles[0], triangles[1]) != TYVDynSuccess) return TYVDynFailure;
    normal = VEQTYV3Vector();
    for (const int t : triangles) {
        VEQTYV3Vector unit;
        // A border edge has one triangle, whose normal is then the result.
        if (t < 0) continue;
        if (GetTriangleNormal(t, unit) != TYVDynSuccess) return TYVDynFailure;
        normal += unit;
    }
    normal.Normalize();
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::GetEdgeCosine(int a, int b, double& cosine) const {
    cosine = 0.0;
    int t1, t2;
    VEQTYV3Vector n1, n2;
    // The order of the tests matters: t2 is known only after the first call, and a border edge
    // must fail before t2 is used. The cosine is 1 for coplanar neighbors and 0 at a right angle.
    if (GetTriangleNeighborsOfBar(a, b, t1, t2) != TYVDynSuccess || t2 < 0 ||
        GetTriangleNormal(t1, n1) != TYVDynSuccess || GetTriangleNormal(t2, n2) != TYVDynSuccess)
        return TYVDynFailure;
    cosine = Dot(n1, n2);
    return TYVDynSuccess;
}
