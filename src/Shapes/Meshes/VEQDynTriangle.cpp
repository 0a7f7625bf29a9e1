/*
 * Translates between a triangle's feature numbers and its corners, tests points against it and
 * names the feature or face that support queries ask for. The numbering rests on one sum: corners
 * 0, 1 and 2 add up to 3, so the two corners of an edge tell the third, after which the edge is
 * numbered. FindSupportFeature collects corners and leaves their naming to GetFeatureId, the
 * inverse of GetVerticesById.
 */
#include "Shapes/Meshes/VEQDynTriangle.h"

#include <algorithm>

namespace {

constexpr double singlePrecision = std::numeric_limits<float>::epsilon();

}  // namespace

int VEQDynTriangle::GetVerticesById(int featureId, int (&vertices)[3]) {
    // An unknown number leaves the array as it was, so the result must be looked at first.
    if (featureId < 1 || featureId > faceId) return 0;
    if (featureId == faceId) {
        vertices[0] = 0, vertices[1] = 1, vertices[2] = 2;
        return 3;
    }
    vertices[0] = featureId - 1, vertices[1] = vertices[2] = -1;
    if (featureId < firstEdgeId) return 1;
    // Feature 5 gives (5 − 4 + 1) % 3 = 2 and (5 − 4 + 2) % 3 = 0, the ends of the edge opposite
    // corner 1.
    vertices[0] = (featureId - firstEdgeId + 1) % 3;
    vertices[1] = (featureId - firstEdgeId + 2) % 3;
    return 2;
}

int VEQDynTriangle::GetFeatureId(const int (&vertices)[3]) {
    const auto [a, b, c] = vertices;
    if (c >= 0) return faceId;
    if (a < 0 || a > 2 || b > 2 || a == b) return 0;
    return b < 0 ? a + 1 : firstEdgeId + 3 - a - b;  // opposite the third corner
}

bool VEQDynTriangle::GetEdgeVertices(int edge, int (&vertices)[2]) {
    if (edge < 0 || edge > 2) return false;
    vertices[0] = (edge + 1) % 3, vertices[1] = (edge + 2) % 3;
    return true;
}

double VEQDynTriangle::GetDiameter() const {
    return std::sqrt(std::max({GetEdge(0).SquareNorm(), GetEdge(1).SquareNorm(), GetEdge(2).SquareNorm()}));
}

bool VEQDynTriangle::IsPointInside(double x, double y, double z, double) const {
    const VEQTYV3Vector arm = VEQTYV3Vector(x, y, z) - vertices_[0];
    // Negated so that NaN is refused, too. The zero normal of a triangle without area passes here;
    // the determinant turns it away.
    if (!(std::abs(Dot(arm, normal_)) < singlePrecision)) return false;
    // Barycentric coordinates: arm = u a + w b
    const VEQTYV3Vector a = vertices_[1] - vertices_[0], b = vertices_[2] - vertices_[0];
    const double aa = Dot(a, a), ab = Dot(a, b), bb = Dot(b, b);
    const double determinant = aa * bb - ab * ab;
    if (!(determinant > singlePrecision * singlePrecision * aa * bb)) return false;  // no area
    // With a = (2, 0, 0), b = (0, 2, 0) and arm = (1, 0.5, 0), the determinant is 16, u = 4 · 2 /
    // 16 = 0.5 and w = 4 · 1 / 16 = 0.25: inside, as their sum is 0.75.
    const double u = (bb * Dot(arm, a) - ab * Dot(arm, b)) / determinant;
    const double w = (aa * Dot(arm, b) - ab * Dot(arm, a)) / determinant;
    return u >= 0.0 && w >= 0.0 && u + w <= 1.0;
}

VEQDynSupportFeature VEQDynTriangle::FindSupportFeature(const VEQTYV3Vector&,
                                                        const VEQDynSupportMappingData* const (&records)[3],
                                                        double) const {
    const VEQDynSupportMappingData* distinct[3];
    const int n = GetDistinctRecords(records, std::numeric_limits<double>::infinity(), distinct);
    VEQDynSupportFeature feature;
    feature.normal = normal_;
    for (int i = 0; i < n; ++i) {
        const int id = distinct[i]->featureId;
        feature.vertices[i] = id >= 1 && id <= 3 ? id - 1 : -1;
    }
    feature.id = GetFeatureId(feature.vertices);
    return feature;
}

/// The side that looks along the direction.
void VEQDynTriangle::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    const bool isBack = Dot(direction, normal_) < 0.0;
    face.corners.clear();
    for (int i = 0; i < 3; ++i) {
        // Seen from behind, the corners go 2, 1, 0 to stay counter-clockwise. Each carries the
        // edge to its successor: from 2 to 1 that is 4 + 3 − 2 − 1 = 4.
        const int vertex = isBack ? 2 - i : i, next = isBack ? (vertex + 2) % 3 : (vertex + 1) % 3;
        face.corners.push_back({vertices_[vertex], vertex, vertex + 1, firstEdgeId + 3 - vertex - next});
    }
    face.normal = isBack ? -normal_ : normal_;
    face.id = faceId;
}
