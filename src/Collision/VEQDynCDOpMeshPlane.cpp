#include "Collision/VEQDynCDOpMeshPlane.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Shapes/Meshes/VEQDynMesh.h"

const VEQDynMesh& VEQDynCDOpMeshPlane::Mesh() const {
    return static_cast<const VEQDynMesh&>(*a_);
}

void VEQDynCDOpMeshPlane::ComputeProximity() {
    // The lowest vertex of a mesh is that of its convex hull.
    relative_ = placementB_.Inverse() * placementA_;
    VEQDynSupportMappingData lowest;
    if (a_->SupportMapping(relative_.GetMatrix(), {0, 0, -1}, lowest) != TYVDynSuccess) return;
    const double height = (relative_ * VEQTYV3Point(lowest.point)).z;
    if (height <= GetTolerance()) {
        intersecting_ = inProximity_ = true;
        distance_ = 0.0;
    } else if (proximityMode != eTouchOnly) {
        distance_ = height;
        inProximity_ = height <= proximityTolerance;
        separationNormal_ = placementB_ * VEQTYV3Vector(0, 0, 1);
    }
}

TYVDynHRESULT VEQDynCDOpMeshPlane::ComputeContacts() {
    constexpr int fewVertices = 64;  // as soon tried as looked for
    const VEQDynMesh& mesh = Mesh();
    const VEQDynBoxTree* tree = mesh.GetNbVertices() > fewVertices ? mesh.GetBoxTree() : nullptr;
    if (!tree || tree->IsEmpty()) {
        mesh.ForEachVertex([this](int vertex, const VEQTYV3Vector& position) { TouchVertex(vertex, position); });
        return TYVDynSuccess;
    }
    seenVertices_.resize(mesh.GetPolyMesh().GetNbVertexSlots());
    if (++run_ == 0) {
        std::fill(seenVertices_.begin(), seenVertices_.end(), 0);
        run_ = 1;
    }
    const VEQTYV3Vector up = relative_.GetMatrix().GetRow(2);  // frame of the mesh
    const VEQTYV3Vector along = tree->GetAxes().MultTranspose(up);
    for (std::size_t n = 0; n < tree->GetNbNodes();) {
        const VEQDynBoxTree::Box box = tree->GetBox(n);
        const double reach = std::abs(along.x) * box.halfExtents.x + std::abs(along.y) * box.halfExtents.y +
                             std::abs(along.z) * box.halfExtents.z;
        if (Dot(up, box.placement.GetVector()) + relative_.GetVector().z - reach > GetTolerance()) {
            n = tree->GetNext(n);
            continue;
        }
        if (tree->IsLeaf(n)) {
            for (const VEQDynBoxTree::Triangle& triangle : tree->GetTriangles(n)) {
                int vertices[3];
                if (mesh.GetOrientedTriangle(triangle.index, vertices) != TYVDynSuccess) continue;
                for (const int vertex : vertices) {
                    if (std::exchange(seenVertices_[vertex], run_) != run_)
                        TouchVertex(vertex, mesh.GetPolyMesh().GetPosition(vertex));
                }
            }
        }
        ++n;
    }
    return TYVDynSuccess;
}

void VEQDynCDOpMeshPlane::TouchVertex(int vertex, const VEQTYV3Vector& position) {
    if (Dot(relative_.GetMatrix().GetRow(2), position) + relative_.GetVector().z > GetTolerance()) return;
    const VEQTYV3Point p = relative_ * VEQTYV3Point(position);
    VEQDynCDContact* contact =
        AddContact(placementB_ * VEQTYV3Point(p.x, p.y, std::max(p.z, 0.0)), placementB_ * VEQTYV3Vector(0, 0, 1),
                   std::max(-p.z, 0.0), Mesh().GetVertexFeatureId(vertex), 1);
    if (contact) contact->featureA[0] = static_cast<unsigned>(vertex);
}
