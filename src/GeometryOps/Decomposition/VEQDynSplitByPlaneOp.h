#pragma once

#include <optional>
#include <span>
#include <utility>

#include "Frame/VEQDynPublicRef.h"
#include "GeometryOps/Decomposition/SurfacePiece.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"

/// Cuts a mesh by a plane into connected pieces, which are open where they are cut.
class VEQDynSplitByPlaneOp final : public VEQDynPolyMeshOp {
public:
    /// The plane lies in the frame of the mesh. With a zero normal there is no cut, and pieces that don't hang together
    /// come apart all the same.
    VEQDynSplitByPlaneOp(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator, const VEQDynMesh& mesh,
                         const VEQTYV3Vector& point, const VEQTYV3Vector& normal)
        : VEQDynPolyMeshOp(allocator), creator_(creator), mesh_(mesh), point_(point), normal_(normal) {}

    /// Vertices nearer to the plane than this lie in it. At first it only covers rounding.
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }
    /// Closes solids where they are cut, as the convex decomposition does; cavities then stay with the solid around
    /// them, and sheets stay open.
    void SetClosed(bool closed) { isClosed_ = closed; }
    /// What becomes of triangles in the plane and across it, where pieces stay open.
    void SetCut(const OpenCut& cut) { cut_ = cut; }
    /// Otherwise each side of the plane stays one piece.
    void SetSeparateComponents(bool separate) { separatesComponents_ = separate; }
    /// Numbers that pieces take over, one for each vertex of the mesh. Vertices in the plane get the bits of the mark
    /// in addition, and those that the cut has made have no others.
    void SetTags(std::span<const int> tags, int mark) {
        tags_.assign(tags.begin(), tags.end());
        mark_ = mark;
    }

    /// Those behind the plane, opposite its normal, come first.
    const std::vector<VEQDynPublicRef<VEQDynMesh>>& GetPieces() const { return pieces_; }
    int GetNbPiecesBehind() const { return nbPiecesBehind_; }
    /// Hands over the tags of a piece, one for each of its vertices; empty without tags, and when they have been taken.
    std::vector<int> TakeTagArray(int piece) {
        return piece >= 0 && piece < std::ssize(tagsOfPieces_) ? std::exchange(tagsOfPieces_[piece], {})
                                                               : std::vector<int>();
    }

    struct PieceEdge {
        int piece;
        int a, b;  // vertices of the piece, the lower one first
    };
    /// Where an edge of the mesh, or what the cut has left of it, lies behind the plane (side 0) or in front of it (1).
    std::optional<PieceEdge> MapEdgeToPiece(int side, int a, int b) const;

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_SplitByPlane; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    /// Vertex of a piece, and where it comes from (see `SurfacePiece::GetOrigins`).
    struct Place {
        std::pair<int, std::uint64_t> origin;  // with the side
        int piece, vertex;
        friend auto operator<=>(const Place&, const Place&) = default;
    };

    /// Fails for a mesh without usable triangles.
    TYVDynHRESULT Compute() override;
    bool AddPiece(int side, const SurfacePiece& surface);
    std::vector<int> FindTags(const SurfacePiece& surface) const;

    VEQIPolyMeshCreator creator_;
    const VEQDynMesh& mesh_;
    VEQTYV3Vector point_, normal_;
    double tolerance_ = 0.0;
    bool isClosed_ = false, separatesComponents_ = true;
    OpenCut cut_;
    std::vector<int> tags_;
    int mark_ = 0;

    std::optional<CuttingPlane> plane_;
    double inPlane_ = 0.0;  // tolerance that it has been cut with
    std::vector<VEQDynPublicRef<VEQDynMesh>> pieces_;
    int nbPiecesBehind_ = 0;
    std::vector<std::vector<int>> tagsOfPieces_;
    std::vector<int> substitutes_;  // for vertices of the mesh that others stand for
    std::vector<Place> places_;     // in order
};
