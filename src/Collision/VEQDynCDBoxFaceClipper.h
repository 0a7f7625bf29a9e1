#pragma once

#include <vector>

#include "Collision/VEQDynCollisionDetectionOp.h"
#include "Shapes/VEQDynBox.h"

/// Contacts between a face of a box (the reference) and a flat polygon of another shape (the incident one) that lie
/// against each other. The polygon is pushed along the contact normal onto the face; its corners inside the face and
/// the crossings of its edges with the sides of the face are the contacts.
///
/// Face coordinates: x and y run along the face from one corner, s is how deep a point lies behind it.
class VEQDynCDBoxFaceClipper {
public:
    struct Reference {
        const VEQDynBox& box;
        int face;
        const VEQTYVTransformation& placement;  // world
        bool isA;                               // the box is operand A of the pair
    };
    /// Three or four corners of the incident shape, in the frame of the reference box.
    struct Polygon {
        int nbCorners;
        VEQTYV3Point corners[4];
        unsigned vertices[4];   // numbers in the incident shape, for the contact's features
        int vertexElements[4];  // feature ids
        int edgeElements[4];    // of the edge from each corner to the next
    };

    /// The normal points from operand B towards A, in the world. Corners across a gap up to the reach are contacts
    /// ahead. `depthWindow`: contacts that much shallower than the deepest one are left out.
    VEQDynCDBoxFaceClipper(const Reference& reference, const VEQTYV3Vector& normal, double tolerance, double reach,
                           double depthWindow, bool keepDeepest, std::vector<VEQDynCDContact>& contacts);

    void ClipVertices(const Polygon& polygon);
    /// After `ClipVertices` of the same polygon.
    void ClipEdges(const Polygon& polygon);

private:
    /// Feature of the reference box in a contact: the face, or the side of it that an edge crosses.
    enum Side { eWholeFace = -1, eLeft, eBottom, eRight, eTop };
    struct FacePoint {
        double x, y, s;
    };

    FacePoint Project(const VEQTYV3Point& corner) const;
    void AddPoint(const FacePoint& point, Side side, const Polygon& polygon, int corner);
    void AddContact(const VEQDynCDContact& contact);

    Reference reference_;
    VEQTYV3Vector normal_;
    FacePoint direction_;  // in which points are pushed
    double tolerance_, reach_;
    double margin_;  // by which points may lie beside the face
    double depthWindow_;
    bool keepDeepest_;
    std::vector<VEQDynCDContact>& contacts_;

    int u_, v_, n_;  // axes of the box along the face and across it
    double width_, height_, offset_;

    FacePoint points_[4];
    unsigned outcodes_[4];
    bool someOutside_ = true;
};
