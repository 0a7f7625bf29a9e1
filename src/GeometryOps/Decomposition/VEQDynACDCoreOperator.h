#pragma once

#include "GeometryOps/Bounds/VEQDynConvexHullOp.h"
#include "GeometryOps/Decomposition/Fold.h"

/// Edge where the surface folds inward.
struct VEQDynACDCandidate {
    int triangle, corner;  // the edge runs from this corner of the triangle to the next one
    double concavity;      // how far the convex hull reaches beyond the edge, at most
    double middleConcavity;
    bool isClear;  // its folding inward is no matter of rounding
};

/// Piece of a mesh that is being decomposed, with what there is to know before it is cut.
struct VEQDynACDPiece {
    SurfacePiece surface;
    SolidHull hull;
    std::vector<FaceNormal> normals;  // of the triangles
    /// Clear ones come first, and of them the one that is most concave in its middle: at the ends, edges only share the
    /// depth of others.
    std::vector<VEQDynACDCandidate> candidates;

    /// At the edge from corner k of a triangle to the next one.
    Fold GetFold(int t, int k) const;
    /// That of the most concave edge.
    double GetConcavity() const;
    std::size_t CountClearCandidates() const;
    /// Forgets edges that are no more concave than the threshold.
    void PruneCandidates(double concavityThreshold);
};

/// One step of the approximate convex decomposition: cuts a piece by a plane through its most concave edge.
///
/// What becomes of a piece depends on nothing but the piece, so that several threads may use one operator.
class VEQDynACDCoreOperator {
public:
    /// Which planes through an edge are tried. The one that leaves the fewest concave edges wins.
    enum Mode : int {
        BisectEdge = 0,          ///< the one that halves the material at the edge
        JoinEdges = 1,           ///< and those that hold another concave edge
        PrincipalDirections = 2  ///< and those along the sides of a box around the piece
    };

    /// Vertices nearer to a plane than the distance tolerance lie in it. Where nothing speaks against it so do those
    /// within the minimum size: the pieces then get no slices thinner than that.
    VEQDynACDCoreOperator(int mode, double distanceTolerance, double concavityThreshold, double minimumSize)
        : mode_(mode),
          distanceTolerance_(distanceTolerance),
          concavityThreshold_(concavityThreshold),
          minimumSize_(minimumSize) {}

    /// Finds the hull and the edges that are more concave than the threshold.
    VEQDynACDPiece Measure(SurfacePiece surface) const;
    /// The pieces into which a piece falls; none when no plane through a concave edge cuts it.
    std::vector<VEQDynACDPiece> Split(const VEQDynACDPiece& piece) const;

    /// The same for a given plane; the pieces behind it come first, and alone unless those in front are kept.
    std::vector<VEQDynACDPiece> Cut(const SurfacePiece& surface, const CuttingPlane& plane, bool keepFront) const {
        return Cut(surface, plane, distanceTolerance_, keepFront);
    }

private:
    std::vector<VEQDynACDPiece> Cut(const SurfacePiece& surface, const CuttingPlane& plane, double tolerance,
                                    bool keepFront) const;
    /// None when the cut brings nothing.
    std::vector<VEQDynACDPiece> TryCut(const VEQDynACDPiece& piece, const CuttingPlane& plane) const;
    std::vector<CuttingPlane> FindPlanes(const VEQDynACDPiece& piece, const VEQDynACDCandidate& candidate) const;

    int mode_;
    double distanceTolerance_;
    double concavityThreshold_;
    double minimumSize_;
};
