/*
 * Finds the nearest place or triangle of the mesh for a point, and reads clearances from a
 * distance field. Searches go through a box tree that is built on first need and then kept; a mesh
 * that is not deforming also has shells, which turn the distance of a point inside them into a
 * negative depth. The distance field is independent of both: it must be computed or loaded before
 * GetClearance gives an answer.
 */
#include "Shapes/Meshes/VEQDynMesh.h"

#include "Frame/Memory/Shortage.h"
#include "Shapes/Meshes/MeshClosestPoint.h"
#include "Shapes/Meshes/MeshShells.h"
#include "Shapes/Meshes/VEQDynDistanceField.h"
#include "Shapes/Queries/VEQDynBoxTree.h"

/// Distance within which faces meet although they have vertices of their own.
double VEQDynMesh::GetWeldTolerance() const {
    // The second term follows the rounding of coordinates far from the origin: a diameter of 2 at
    // a distance of 1000 gives 2e-9 + 1e-11.
    return 1e-9 * diameter_ + 1e-14 * boxCentre_.Norm();
}

// Both ends belong to the range, so (t, t) visits one triangle. Numbers without a triangle are
// passed over, and what visit returns is not used.
template <class Visit>
void VEQDynMesh::VisitCorners(int first, int last, Visit visit) const {
    for (int t = first; t <= last; ++t) {
        VEQTYV3Vector corners[3];
        if (GetTriangleCorners(t, corners) == TYVDynSuccess) visit(corners);
    }
}

const VEQDynBoxTree* VEQDynMesh::GetBoxTree() const {
    return isDeforming_ ? nullptr : &GetBoxes();
}

const VEQDynBoxTree& VEQDynMesh::GetBoxes() const {
    return boxTree_.Get([&] {
        std::vector<int> triangles;
        triangles.reserve(GetNbTriangles());
        for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next())
            triangles.push_back(t.index);
        return std::make_unique<const VEQDynBoxTree>(*this, triangles);
    });
}

/// Boxes for a search that comes alone; null: to look at all triangles is as fast. Those of a deforming mesh pay after
/// a few searches in the same form.
const VEQDynBoxTree* VEQDynMesh::GetBoxTreeForSearch() const {
    constexpr int nbSearchesBeforeTree = 4;
    // The counter moves only while a deforming mesh has no tree: searches one to four get null,
    // the fifth builds the boxes.
    if (isDeforming_ && !boxTree_.Find() && ++nbSearchesOfForm_ <= nbSearchesBeforeTree) return nullptr;
    return &GetBoxes();
}

const MeshShells& VEQDynMesh::GetShells() const {
    return shells_.Get([&] { return std::make_unique<const MeshShells>(*this); });
}

bool VEQDynMesh::IsSolid() const {
    return !isDeforming_ && GetShells().AreAll();
}

// Builds ahead what the searches would otherwise build on first use. Shells are left out for a
// deforming mesh, since FindNearestPlace and IsSolid don't ask for them then.
void VEQDynMesh::PrepareSearches() const {
    GetBoxes();
    if (!isDeforming_) GetShells();
}

void VEQDynMesh::SetBoxTree(VEQDynBoxTree tree) {
    boxTree_.Reset(std::make_unique<const VEQDynBoxTree>(std::move(tree)));
}

std::optional<SurfacePlace> VEQDynMesh::FindNearestPlace(const VEQTYV3Vector& p, double reach) const {
    const VEQDynBoxTree* tree = GetBoxTreeForSearch();
    auto place =
        ::FindNearestPlace(p, reach, GetWeldTolerance(), [&](const VEQTYV3Vector& from, double within, auto visit) {
            if (tree)
                tree->VisitNear(from, within, [&](const VEQDynBoxTree::Triangle& t) { return visit(t.corners); });
            else
                VisitCorners(firstTriangle_, lastTriangle_, visit);
        });
    // With no surface within reach the answer stays empty, and the shells are not asked.
    if (!place || isDeforming_) return place;
    const MeshShells& shells = GetShells();
    if (shells.IsEmpty()) return place;
    VEQTYV3Vector onShell;
    const double depth = shells.FindDepth(p, GetWeldTolerance(), onShell);
    // A depth of 0.2 becomes the distance -0.2, with the direction leading from p out to the
    // shell. Depths up to the weld tolerance keep the place found on the surface, which also keeps
    // the division away from zero.
    if (depth > GetWeldTolerance()) place = {-depth, onShell, (onShell - p) / depth};
    return place;
}

int VEQDynMesh::FindNearestTriangle(const VEQTYV3Vector& p) const {
    ClosestPlace place(p);
    int nearest = -1;
    GetBoxes().VisitNear(p, std::numeric_limits<double>::infinity(), [&](const VEQDynBoxTree::Triangle& triangle) {
        // The former distance must be read before Try, which may lower it. Among equally near
        // triangles the first one visited stays, and without any triangle the result is -1.
        const double former = place.GetSquareDistance(), reach = place.Try(triangle.corners);
        if (reach < former) nearest = triangle.index;
        return reach;
    });
    return nearest;
}

namespace {

double ReadPlace(const std::optional<SurfacePlace>& place, VEQTYV3Vector* closest) {
    // Stands for "nothing found", about 94868.3; closest is then left as it was.
    if (!place) return std::sqrt(static_cast<double>(9e9F));
    if (closest) *closest = place->point;
    return place->distance;
}

}  // namespace

double VEQDynMesh::ComputeClosestPoint(const VEQTYV3Vector& p, VEQTYV3Vector* closest) const {
    return ReadPlace(FindNearestPlace(p), closest);
}

// Looks at the listed triangles one by one, without boxes and without the depth inside shells.
double VEQDynMesh::ComputeClosestPoint(const VEQTYV3Vector& p, VEQTYV3Vector* closest,
                                       std::span<const int> triangles) const {
    const auto visitAll = [&](const VEQTYV3Vector&, double, auto visit) {
        for (const int t : triangles)
            VisitCorners(t, t, visit);
    };
    constexpr double infinity = std::numeric_limits<double>::infinity();
    return ReadPlace(::FindNearestPlace(p, infinity, GetWeldTolerance(), visitAll), closest);
}

std::optional<VEQDynClearance> VEQDynMesh::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    if (!distanceField_) return std::nullopt;
    const double distance = distanceField_->GetDistance(point), side = outside ? 1.0 : -1.0;
    if (!outside && distance == VEQDynDistanceField::farAway) return std::nullopt;  // above the rim of a bowl
    // Keeping a point inside reverses both distance and gradient: a field value of 0.3 becomes
    // -0.3.
    return VEQDynClearance{side * distance, side * distanceField_->GetGradient(point)};
}

TYVDynHRESULT VEQDynMesh::ComputeDistanceField(double cellSize) {
    auto field = std::make_unique<VEQDynDistanceField>(GetMemAllocator());
    // The new field is filled apart from the one in use, so that a failure leaves the former field
    // in place.
    if (DoOrGiveUp(TYVDynFailure, [&] { return field->Compute(*this, cellSize); }) != TYVDynSuccess)
        return TYVDynFailure;
    distanceField_ = std::move(field);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::LoadDistanceField(const char* path) {
    auto field = std::make_unique<VEQDynDistanceField>(GetMemAllocator());
    if (DoOrGiveUp(TYVDynFailure, [&] { return field->Load(path, *this); }) != TYVDynSuccess) return TYVDynFailure;
    distanceField_ = std::move(field);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynMesh::SaveDistanceField(const char* path) const {
    return distanceField_ ? distanceField_->Save(path) : TYVDynFailure;
}
