#pragma once

#include <utility>
#include <vector>

#include "Collision/VEQDynCollisionDetectionOp.h"

/// Contacts of two convex shapes where their surfaces lie against each other.
///
/// The faces or edges that look at each other along the contact normal are laid over each other; the corners of their
/// overlap are the contacts, as far as the shapes touch there (clipping after Sutherland and Hodgman).
class SupportFaceClipper {
public:
    SupportFaceClipper();

    struct Pair {
        const VEQDynShape& a;
        const VEQDynShape& b;
        const VEQTYVTransformation& placementOfB;
    };
    /// The deepest contact is given, and comes back first unless a corner says the same. Everything is in the frame of
    /// A. Lengths below the tolerance count as nothing. Corners across a gap up to the reach are contacts ahead.
    const std::vector<VEQDynCDContact>& Run(const Pair& pair, const VEQDynCDContact& deepest, double tolerance,
                                            double reach = 0.0);

private:
    /// A face in the plane across the contact normal, with heights along the normal.
    struct FlatFace {
        struct Corner {
            double x, y, z;
        };
        VEQDynSupportFace face;
        std::vector<Corner> corners;
        double slopeX, slopeY;  // of a polygon
        double rounding;        // radius of the side that touches along a line, negative where it looks up; 0: an edge

        bool IsPolygon() const { return corners.size() > 2; }
        std::size_t Next(std::size_t i) const { return i + 1 < corners.size() ? i + 1 : 0; }
        double GetHeight(double x, double y) const;
        void KeepLineTowards(double up);
        void KeepEdge(std::size_t first);
    };
    /// Corner of the overlap. Where two features cross, these are edges.
    struct Point {
        double x, y;
        enum Kind { eCornerOfSubject, eCornerOfClip, eCrossing } kind;
        int onSubject, onClip;  // corner or edge; the other face when that is one's corner
        int edge;               // towards the next point: of the subject, or −1 − edge of the clip face
        double inside = 0.0;    // distance from the edge that cuts
    };

    /// A leaning capsule that has sunk in through a flat face rests on both ends.
    static bool LieOnBothEnds(const VEQDynShape& shape, const VEQTYV3Vector& direction, double depth,
                              VEQDynSupportFace& face);
    /// Names the corner, edge or face that holds the deepest contact.
    void NameDeepest(const FlatFace& flat, unsigned& element, unsigned (&vertices)[3]) const;
    void Flatten(FlatFace& flat, const VEQTYVTransformation* placement, double up);
    void LeanOnEdge(FlatFace& polygon, const FlatFace& side) const;
    void MeasureRounding(const VEQDynShape& shape, const VEQTYV3Vector& outward, double up, FlatFace& flat) const;
    void LayOver(const VEQDynCDContact& deepest);
    void OverlapPolygon(const FlatFace& subject, const FlatFace& clip, double turn);
    void OverlapLines(double deepest);
    void AddContact(const VEQDynCDContact& deepest, const Point& point, bool isSubjectA);

    double tolerance_ = 0.0, reach_ = 0.0;
    bool isLeaning_ = false;  // a capsule, of which only the ends lie on the line between them
    VEQTYV3Vector origin_, ex_, ey_, normal_;
    FlatFace a_, b_;
    std::vector<Point> points_, clipped_;  // the first: corners of the overlap
    std::vector<VEQDynCDContact> contacts_;
};
