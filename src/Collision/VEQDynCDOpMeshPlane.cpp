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
    const VEQDynMesh& mesh = Mesh();
    seenVertices_.resize(mesh.GetPolyMesh().GetNbVertexSlots());
    if (++run_ == 0) {
        std::fill(seenVertices_.begin(), seenVertices_.end(), 0);
        run_ = 1;
    }
    const VEQDynBoxTree* tree = mesh.GetBoxTree();
    if (!tree || tree->IsEmpty()) {
        for (int v = mesh.GetFirstVertex(); v <= mesh.GetLastVertex(); ++v) {
            if (mesh.GetPolyMesh().IsUsedVertex(v)) TouchVertex(v);
        }
        return TYVDynSuccess;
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
                for (const int vertex : vertices)
                    TouchVertex(vertex);
            }
        }
        ++n;
    }
    return TYVDynSuccess;
}

void VEQDynCDOpMeshPlane::TouchVertex(int vertex) {
    if (std::exchange(seenVertices_[vertex], run_) == run_) return;
    const VEQTYV3Point p = relative_ * Mesh().GetPolyMesh().GetPosition(vertex);
    if (p.z > GetTolerance()) return;
    VEQDynCDContact* contact =
        AddContact(placementB_ * VEQTYV3Point(p.x, p.y, std::max(p.z, 0.0)), placementB_ * VEQTYV3Vector(0, 0, 1),
                   std::max(-p.z, 0.0), Mesh().GetVertexFeatureId(vertex), 1);
    if (contact) contact->featureA[0] = static_cast<unsigned>(vertex);
}
