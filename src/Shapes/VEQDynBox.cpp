/*
 * Answers geometric queries about a box from its half-extents and the constant tables that link
 * vertices, edges and faces. Normals of edges and vertices are built from those of their faces,
 * and feature searches look up vertex or face numbers in the tables. Feature ids are table indices
 * plus the first id of their kind, so the order of the tables and the ids belong together.
 */
#include "Shapes/VEQDynBox.h"

#include <algorithm>
#include <numbers>

void VEQDynBox::SetHalfExtents(const VEQTYV3Vector& halfExtents) {
    // Stores the new size and compares the old one with it. Equal extents keep the mesh and notify
    // nobody; otherwise the new size is already in place when the mesh is released and the change
    // announced.
    if (std::exchange(halfExtents_, halfExtents) == halfExtents) return;
    GetMetaData().ReleaseMesh();
    NotifyChange();
}

VEQTYV3Vector VEQDynBox::GetFaceNormal(int face) {
    VEQTYV3Vector normal;
    // Face 3, for example, has axis 3 / 2 = 1 and is odd, which gives (0, 1, 0). The other
    // components rely on a new vector being zero.
    normal[face / 2] = face % 2 ? 1.0 : -1.0;
    return normal;
}

TYVDynHRESULT VEQDynBox::GetEdgeNormal(int edge, VEQTYV3Vector& normal) const {
    if (edge < 0 || edge >= nbEdges) return TYVDynFailure;
    const auto& faces = EdgeFaces[edge];
    // Two perpendicular unit normals add up to length √2, so this gives a unit vector; for the
    // three faces at a vertex it is √3.
    normal = (GetFaceNormal(faces[0]) + GetFaceNormal(faces[1])) / std::numbers::sqrt2;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBox::GetVertexNormal(int vertex, VEQTYV3Vector& normal) const {
    if (vertex < 0 || vertex >= nbVertices) return TYVDynFailure;
    const auto& faces = VertexFaces[vertex];
    normal = (GetFaceNormal(faces[0]) + GetFaceNormal(faces[1]) + GetFaceNormal(faces[2])) / std::numbers::sqrt3;
    return TYVDynSuccess;
}

int VEQDynBox::GetEdgeIdAtPoint(const VEQTYV3Vector& point, double tolerance) const {
    int nearFaces[3];
    int nbNearFaces = 0;
    for (int axis = 0; axis < 3; ++axis) {
        // At most one face per axis is noted, in ascending order, just as EdgeFaces lists its
        // pairs. With half-extents (1, 2, 3), the point (1, −2, 0) is near faces 1 and 2, which is
        // edge 2 and feature 11.
        if (std::abs(std::abs(point[axis]) - halfExtents_[axis]) < tolerance)
            nearFaces[nbNearFaces++] = 2 * axis + (point[axis] < 0.0 ? 0 : 1);
    }
    if (nbNearFaces != 2) return 0;
    const auto edge = std::find_if(std::begin(EdgeFaces), std::end(EdgeFaces), [&](const auto& faces) {
        return faces[0] == nearFaces[0] && faces[1] == nearFaces[1];
    });
    return firstEdgeId + static_cast<int>(edge - std::begin(EdgeFaces));
}

VEQDynSupportFeature VEQDynBox::FindSupportFeature(const VEQTYV3Vector&,
                                                   const VEQDynSupportMappingData* const (&records)[3], double) const {
    const VEQDynSupportMappingData* distinct[3];
    const int n = GetDistinctRecords(records, std::numeric_limits<double>::infinity(), distinct);
    VEQDynSupportFeature feature;
    for (int i = 0; i < n; ++i)
        feature.vertices[i] = distinct[i]->featureId - firstVertexId;
    const auto& v = feature.vertices;

    if (n == 1 && GetVertexNormal(v[0], feature.normal) == TYVDynSuccess) {
        feature.id = firstVertexId + v[0];
        return feature;
    }
    const auto holdsAll = [&](const auto& vertices) {
        return std::all_of(v, v + n, [&](int vertex) {
            return std::find(std::begin(vertices), std::end(vertices), vertex) != std::end(vertices);
        });
    };
    // Edges are tried before faces, because the two ends of an edge also lie on common faces.
    if (n == 2) {
        const auto edge = std::find_if(std::begin(EdgeVertices), std::end(EdgeVertices), holdsAll);
        if (edge != std::end(EdgeVertices)) {
            const int index = static_cast<int>(edge - std::begin(EdgeVertices));
            GetEdgeNormal(index, feature.normal);
            feature.id = firstEdgeId + index;
            return feature;
        }
    }
    if (n >= 2) {  // two opposite corners of a face, or three of its corners
        const auto face = std::find_if(std::begin(FaceVertices), std::end(FaceVertices), holdsAll);
        if (face != std::end(FaceVertices)) {
            const int index = static_cast<int>(face - std::begin(FaceVertices));
            // Two opposite corners do not span the face, so three of its corners replace them.
            // Vertices 0 and 3 share no edge but lie on face 0, and become 2, 0, 1.
            if (n == 2) std::copy_n(*face, 3, feature.vertices);
            feature.normal = GetFaceNormal(index);
            feature.id = firstFaceId + index;
            return feature;
        }
    }
    // Reached by vertices without a common face, such as 0 and 7 at opposite corners of the box.
    return {};
}

void VEQDynBox::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    const double ax = std::abs(direction.x), ay = std::abs(direction.y), az = std::abs(direction.z);
    // Equal components prefer x, then y; a zero direction ends up at the +x face.
    const int axis = ax >= ay && ax >= az ? 0 : ay >= az ? 1 : 2;
    const int index = 2 * axis + (direction[axis] >= 0.0);
    face.corners.resize(4);
    for (int i = 0; i < 4; ++i) {
        const int vertex = FaceVertices[index][i];
        face.corners[i] = {GetVertex(vertex), vertex, firstVertexId + vertex, firstEdgeId + FaceEdges[index][i]};
    }
    face.normal = GetFaceNormal(index);
    face.id = firstFaceId + index;
}

std::optional<VEQDynClearance> VEQDynBox::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    int nearestFace = 0;
    double largest = -std::numeric_limits<double>::infinity();
    VEQTYV3Vector beyond;  // from the nearest point of the box
    int nbBeyond = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const bool positive = point[axis] >= 0.0;
        const double distance = std::abs(point[axis]) - halfExtents_[axis];
        if (distance > largest) largest = distance, nearestFace = 2 * axis + positive;
        if (distance > 0.0) beyond[axis] = positive ? distance : -distance, ++nbBeyond;
    }
    // Here the nearest point lies on an edge or corner, so the distance is Euclidean. With
    // half-extents of 1, the point (4, 5, 0) is beyond by (3, 4, 0), which gives distance 5 and
    // direction (0.6, 0.8, 0).
    if (outside && nbBeyond >= 2) {  // past an edge or a corner
        const double distance = beyond.Norm();
        return VEQDynClearance{distance, beyond / distance};
    }
    // Inside, the largest of the negative distances belongs to the nearest face: with half-extents
    // of 1, (0.5, 0, 0) gives −0.5 and the +x face.
    const VEQDynClearance clearance{largest, GetFaceNormal(nearestFace)};
    return outside ? clearance : -clearance;
}
