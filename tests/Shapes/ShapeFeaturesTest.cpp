/*
 * Tests how boxes, cylinders, capsules and triangles name the vertex, edge, face or other surface
 * part that a contact touches. A test fills Records with up to three support points, each with the
 * id of its feature, and hands them to FindSupportFeature, which returns an id and a normal. Where
 * the ids follow a system, the tests run through all combinations and derive the expected answer
 * from it; elsewhere they use chosen points and tolerances.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "Shapes/Meshes/VEQDynTriangle.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "tests/CountingAllocator.h"

// Vertices, edges and faces: what a contact's support points say about the place that is touched.

namespace {

/// Support points of a contact.
struct Records {
    VEQDynSupportMappingData data[3];
    // Entries without a support point stay null. The others point into data of the same object, so
    // a copy of Records would still refer to the original.
    const VEQDynSupportMappingData* records[3] = {};

    void Set(int i, int featureId, const VEQTYV3Vector& point) {
        data[i].featureId = featureId;
        data[i].point = point;
        records[i] = &data[i];
    }
};

TEST(BoxFeatures, AreTheSmallestThatHoldTheGivenCorners) {
    CountingAllocator allocator;
    const VEQDynBox box(allocator, 1, 2, 3);
    for (int a = 0; a < 8; ++a) {
        for (int b = 0; b < 8; ++b) {
            for (int c = 0; c < 8; ++c) {
                Records contact;
                const int corners[3] = {a, b, c};
                for (int i = 0; i < 3; ++i)
                    contact.Set(i, VEQDynBox::firstVertexId + corners[i], box.GetVertex(corners[i]));
                const int nbDistinct = 1 + (b != a) + (c != a && c != b);
                // For corners 0, 1 and 3 the differences are 1 and 3, so only bit 4 is common and
                // the three lie on one face. Three common bits mean a single vertex, two an edge,
                // one a face, and none a set that no face holds.
                const int common = ~((a ^ b) | (a ^ c)) & 7;  // bits: coordinates in which the corners agree
                const int nbCommon = (common & 1) + (common >> 1 & 1) + (common >> 2);

                const VEQDynSupportFeature feature = box.FindSupportFeature({}, contact.records, 0.0);
                if (nbCommon == 0) {
                    EXPECT_EQ(feature.id, 0);
                    continue;
                }
                // The ids are ordered vertices, edges, faces, so one comparison tells the kind.
                EXPECT_EQ(feature.id >= VEQDynBox::firstFaceId, nbCommon == 1);
                EXPECT_EQ(feature.id < VEQDynBox::firstEdgeId, nbCommon == 3);
                EXPECT_LT(feature.id, box.GetNbFeatures());
                // The vertices are listed only for a vertex or an edge, with a negative number in
                // the unused last place. Two corners across a face diagonal share one coordinate
                // and count as a face.
                EXPECT_EQ(feature.vertices[0] >= 0 && feature.vertices[2] < 0, nbDistinct < 3 && nbCommon > 1);
                EXPECT_NEAR(feature.normal.Norm(), 1, 1e-15);
                for (int i = 0; i < 3; ++i) {  // the normal points along the common coordinates, outward
                    // Bit 4 of a corner's number stands for x, 2 for y and 1 for z; a set bit is
                    // the positive side. An edge thus has two components of 1/√2 and a vertex
                    // three of 1/√3.
                    const int bit = 4 >> i;
                    const double outward = common & bit ? (a & bit ? 1 : -1) / std::sqrt(nbCommon) : 0.0;
                    EXPECT_NEAR(feature.normal[i], outward, 1e-15);
                }
            }
        }
    }
}

TEST(BoxFeatures, TablesAgreeWithEachOther) {
    for (int face = 0; face < VEQDynBox::nbFaces; ++face) {
        VEQTYV3Vector corners[4];
        CountingAllocator allocator;
        const VEQDynBox box(allocator, 1, 1, 1);
        for (int i = 0; i < 4; ++i) {
            // Edge i of a face must join corner i to the next one, in either direction, with the
            // last corner leading back to the first.
            const int v = VEQDynBox::FaceVertices[face][i], next = VEQDynBox::FaceVertices[face][(i + 1) % 4];
            corners[i] = box.GetVertex(v);
            const auto& edge = VEQDynBox::EdgeVertices[VEQDynBox::FaceEdges[face][i]];
            EXPECT_TRUE((edge[0] == v && edge[1] == next) || (edge[0] == next && edge[1] == v));
            const auto& faces = VEQDynBox::EdgeFaces[VEQDynBox::FaceEdges[face][i]];
            EXPECT_TRUE(faces[0] == face || faces[1] == face);
            // Faces 2k and 2k + 1 face each other along axis k, so a vertex touches one face of
            // each pair and face / 2 selects the entry.
            EXPECT_EQ(VEQDynBox::VertexFaces[v][face / 2], face);
        }
        // The sides have length 2, so the cross product has length 4. Its sign also checks that
        // the corners run counterclockwise seen from outside.
        EXPECT_EQ(Cross(corners[1] - corners[0], corners[2] - corners[1]) / 4.0, VEQDynBox::GetFaceNormal(face));
    }
}

TEST(BoxFeatures, EdgeNextToAPoint) {
    CountingAllocator allocator;
    const VEQDynBox box(allocator, 1, 2, 3);
    // An edge is where exactly two coordinates reach the surface within the tolerance, here x = 1
    // and y = -2. A point in the middle of a face reaches one and a corner reaches three; both
    // give 0.
    EXPECT_EQ(box.GetEdgeIdAtPoint({0.999, -2.001, 0.5}, 0.01), VEQDynBox::firstEdgeId + 2);
    EXPECT_EQ(box.GetEdgeIdAtPoint({0.5, 2, 3}, 0.01), VEQDynBox::firstEdgeId + 11);
    EXPECT_EQ(box.GetEdgeIdAtPoint({1, 0, 0}, 0.01), 0);
    EXPECT_EQ(box.GetEdgeIdAtPoint({1, 2, 3}, 0.01), 0);
}

TEST(CylinderFeatures, FollowFromTheRimsThatWereTouched) {
    CountingAllocator allocator;
    const VEQDynCylinder cylinder(allocator, 2, 1);
    struct Case {
        std::vector<VEQTYV3Vector> supports;
        VEQTYV3Vector point;
        int feature;
        VEQTYV3Vector normal;
    };
    // The half length is 2 and the radius 1. A rim's normal is the mean of the normals of disk and
    // side, (0.5, 0, 0.5), and is not brought to unit length. Two supports 1e-9 apart are closer
    // than the tolerance and count as one, which leaves the rim. A point on the axis has no
    // direction towards the side, so no feature is named.
    const Case cases[] = {
        {{{1, 0, 2}}, {1, 0, 2}, VEQDynCylinder::topRim, {0.5, 0, 0.5}},
        {{{1, 0, 2}, {-1, 0, 2}}, {0.5, 0, 2}, VEQDynCylinder::topDisk, {0, 0, 1}},
        {{{1, 0, -2}, {-1, 0, -2}, {0, 1, -2}}, {0, 0.2, -2}, VEQDynCylinder::bottomDisk, {0, 0, -1}},
        {{{0, 1, -2}, {0, 1, 2}}, {0, 1, 0.3}, VEQDynCylinder::side, {0, 1, 0}},
        {{{0, 1, 2}, {0, 1, 2 - 1e-9}}, {0, 1, 2}, VEQDynCylinder::topRim, {0, 0.5, 0.5}},  // one point after all
        {{{0, 1, -2}, {0, 1, 2}}, {0, 0, 0}, 0, {0, 0, 1}},                                 // the side has no normal
    };
    for (const Case& c : cases) {
        Records contact;
        for (int i = 0; i < static_cast<int>(c.supports.size()); ++i) {
            const VEQTYV3Vector& p = c.supports[static_cast<std::size_t>(i)];
            contact.Set(i, cylinder.IsPointOnCircle(p, 1e-6), p);
        }
        const VEQDynSupportFeature feature = cylinder.FindSupportFeature(c.point, contact.records, 1e-6);
        EXPECT_EQ(feature.id, c.feature);
        EXPECT_EQ(feature.normal, c.normal);
    }
}

TEST(CylinderFeatures, PointsOnTheSurface) {
    CountingAllocator allocator;
    const VEQDynCylinder cylinder(allocator, 2, 1);
    EXPECT_EQ(cylinder.IsPointOnDisk({0.2, 0, 2}, 1e-6), VEQDynCylinder::topDisk);
    EXPECT_EQ(cylinder.IsPointOnDisk({0.2, 0, -2}, 1e-6), VEQDynCylinder::bottomDisk);
    EXPECT_EQ(cylinder.IsPointOnDisk({0.2, 0, 1.9}, 1e-6), 0);
    EXPECT_EQ(cylinder.IsPointOnSide({0, -1, 0.3}, 1e-6), VEQDynCylinder::side);
    EXPECT_EQ(cylinder.IsPointOnSide({0, -0.9, 0.3}, 1e-6), 0);
    EXPECT_EQ(cylinder.IsPointOnCircle({0, 1, -2}, 1e-6), VEQDynCylinder::bottomRim);
    // The tolerance widens radius and half length alike: 1.05 and 2.05 lie within 1.1 and 2.1,
    // while 1.15 does not.
    EXPECT_TRUE(cylinder.IsPointInCylinder({0, 1.05, 2.05}, 0.1));
    EXPECT_FALSE(cylinder.IsPointInCylinder({0, 1.15, 0}, 0.1));
}

TEST(CapsuleFeatures, TellEndsFromSide) {
    CountingAllocator allocator;
    const VEQDynCapsule capsule(allocator, 1, 0.5, 0.25);
    // The sine of the side's slope is the difference of the radii over the distance of the
    // centres, (0.5 − 0.25) / 2 = 0.125. The normal of the side is (c, 0, s), and onSide is the
    // top centre plus 0.25 times it, just where the side meets the top end.
    const double s = 0.125, c = std::sqrt(1 - s * s);
    const VEQTYV3Vector onSide(0.25 * c, 0, 1 + 0.25 * s), onTop(0, 0, 1.25), onBottom(-0.5, 0, -1);
    Records contact;
    contact.Set(0, VEQDynCapsule::topEnd, onSide);
    contact.Set(1, VEQDynCapsule::bottomEnd, {0.5 * c, 0, -1 + 0.5 * s});
    EXPECT_EQ(capsule.FindSupportFeature(onSide, contact.records, 1e-6).id, VEQDynCapsule::side);
    EXPECT_LT((capsule.FindSupportFeature(onSide, contact.records, 1e-6).normal - VEQTYV3Vector(c, 0, s)).Norm(),
              1e-15);
    // The supports are the same as before, one on each end, so here the point alone decides. Far
    // from the surface it gives no feature.
    EXPECT_EQ(capsule.FindSupportFeature(onTop, contact.records, 1e-6).id, VEQDynCapsule::topEnd);
    EXPECT_EQ(capsule.FindSupportFeature(onBottom, contact.records, 1e-6).id, VEQDynCapsule::bottomEnd);
    EXPECT_EQ(capsule.FindSupportFeature({3, 0, 0}, contact.records, 1e-6).id, 0);
}

TEST(Capsule, GrowsWhereOneEndWouldSwallowTheOther) {
    CountingAllocator allocator;
    const VEQDynCapsule capsule(allocator, 0.1, -1.0, 0.5);
    EXPECT_EQ(capsule.GetRadius1(), 1.0);
    // The smaller end would lie inside the larger one at the requested half length of 0.1. With
    // 0.75 the centres are 1.5 apart and the sine is (1 − 0.5) / 1.5 = 1/3. The negative radius
    // counts by its size.
    EXPECT_EQ(capsule.GetHalfLength(), 0.75);
    EXPECT_NEAR(capsule.GetSine(), 1.0 / 3.0, 1e-15);
}

TEST(TriangleFeatures, NameCornersEdgesAndTheFace) {
    CountingAllocator allocator;
    VEQDynTriangle triangle(allocator, {0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    // Ids 1 to 3 are corners, 4 to 6 edges and 7 the face. The way from id to vertices and back
    // must return the same id.
    for (int id = 1; id <= 7; ++id) {
        int vertices[3];
        const int n = VEQDynTriangle::GetVerticesById(id, vertices);
        EXPECT_EQ(n, id < 4 ? 1 : id < 7 ? 2 : 3);
        EXPECT_EQ(VEQDynTriangle::GetFeatureId(vertices), id);
        Records contact;
        for (int i = 0; i < n; ++i)
            contact.Set(i, vertices[i] + 1, triangle.GetVertex(vertices[i]));
        const VEQDynSupportFeature feature = triangle.FindSupportFeature({}, contact.records, 1e-6);
        EXPECT_EQ(feature.id, id);
        EXPECT_EQ(feature.normal, VEQTYV3Vector(0, 0, 1));
        if (id >= 4 && id < 7) {
            // An edge is numbered after the corner opposite to it, so edge 4 does not contain
            // corner 0.
            EXPECT_NE(vertices[0], id - 4);
            EXPECT_NE(vertices[1], id - 4);
        }
    }
    int vertices[3];
    EXPECT_EQ(VEQDynTriangle::GetVerticesById(8, vertices), 0);
    EXPECT_EQ(VEQDynTriangle::GetVerticesById(0, vertices), 0);
}

TEST(Triangle, HoldsTheOriginWhateverItsSize) {
    CountingAllocator allocator;
    for (const double size : {1e-3, 1.0, 1e3}) {
        const VEQDynTriangle triangle(allocator, {-size, -size, 0}, {size, -size, 0}, {0, size, 0});
        EXPECT_TRUE(triangle.IsPointInside(0, 0, 0, 0)) << size;
        // At y = 0 the right side of the triangle lies at x = size / 2, so this point is outside
        // at each size.
        EXPECT_FALSE(triangle.IsPointInside(size, 0, 0, 0)) << size;
        EXPECT_FALSE(triangle.IsPointInside(0, 0, 0.001, 0)) << size;
    }
    // The corners lie on one line, so the triangle has no area and not even a point between them
    // counts as inside.
    const VEQDynTriangle needle(allocator, {0, 0, 0}, {1, 0, 0}, {2, 0, 0});
    EXPECT_FALSE(needle.IsPointInside(1, 0, 0, 0));
}

}  // namespace
