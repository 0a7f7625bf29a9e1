/*
 * Cuts the surface of a mesh into a part behind a plane and one in front, and turns each part, or
 * each connected component of it, into a mesh. `Compute` also notes the origin of every vertex of
 * a piece, from which `FindTags` derives tags and `MapEdgeToPiece` finds edges again. Tags must
 * therefore be set before the run, and edges looked up after it.
 */
#include "GeometryOps/Decomposition/VEQDynSplitByPlaneOp.h"

#include <algorithm>

#include "GeometryOps/VEQDynOperatorRecorder.h"

TYVDynHRESULT VEQDynSplitByPlaneOp::Compute() {
    pieces_.clear();
    tagsOfPieces_.clear();
    places_.clear();
    nbPiecesBehind_ = 0;
    std::array<SurfacePiece, 2> sides{SurfacePiece(mesh_, 0.0, &substitutes_), SurfacePiece()};
    if (sides[0].IsEmpty()) return TYVDynFailure;
    VEQTYV3Vector normal = normal_;
    plane_.reset();
    // With a zero normal the whole mesh stays on side 0, so its pieces count as lying behind.
    if (normal.Normalize() > 0.0) {
        plane_ = CuttingPlane::Through(point_, normal);
        inPlane_ = std::max(tolerance_, sides[0].GetRoundingTolerance());
        sides = sides[0].CutBy(*plane_, inPlane_, isClosed_ ? nullptr : &cut_);
    }
    for (int side = 0; side < 2; ++side) {
        if (sides[side].IsEmpty()) continue;
        if (!separatesComponents_) {
            if (!AddPiece(side, sides[side])) return TYVDynFailure;
            continue;
        }
        for (const SurfacePiece& component : sides[side].SeparateComponents(isClosed_)) {
            if (!AddPiece(side, component)) return TYVDynFailure;
        }
    }
    // `MapEdgeToPiece` searches by bisection and relies on this order, in which side and origin
    // come first.
    std::ranges::sort(places_);
    return TYVDynSuccess;
}

bool VEQDynSplitByPlaneOp::AddPiece(int side, const SurfacePiece& surface) {
    const int piece = pieces_.size();
    pieces_.emplace_back(surface.MakeMesh(allocator_, creator_).Get());
    if (!pieces_.back()) return false;
    if (side == 0) ++nbPiecesBehind_;
    for (int v = 0; v < std::ssize(surface.GetOrigins()); ++v)
        places_.push_back({{side, surface.GetOrigins()[v]}, piece, v});
    if (!tags_.empty()) tagsOfPieces_.push_back(FindTags(surface));
    return true;
}

std::vector<int> VEQDynSplitByPlaneOp::FindTags(const SurfacePiece& surface) const {
    std::vector<int> tags;
    for (std::size_t v = 0; v < surface.GetVertices().size(); ++v) {
        const std::uint64_t origin = surface.GetOrigins()[v];
        // An origin holds two vertex numbers of 32 bits. Equal halves, such as 5 and 5, mean
        // vertex 5 of the mesh; 2 and 7 mean a point that the cut made between these two. With a
        // mark of 4, a vertex in the plane tagged 1 gets 5, and a cut point there gets 4.
        const std::size_t a = origin >> 32, b = origin & 0xffffffff;
        const bool isInPlane = plane_ && std::abs(plane_->GetHeight(surface.GetVertices()[v])) <= inPlane_;
        tags.push_back((a == b && a < tags_.size() ? tags_[a] : 0) | (isInPlane ? mark_ : 0));
    }
    return tags;
}

std::optional<VEQDynSplitByPlaneOp::PieceEdge> VEQDynSplitByPlaneOp::MapEdgeToPiece(int side, int a, int b) const {
    const int nbVertices = substitutes_.size();
    if (a < 0 || b < 0 || a >= nbVertices || b >= nbVertices) return {};
    a = substitutes_[a];
    b = substitutes_[b];
    const auto find = [&](int from, int to) {
        return std::ranges::equal_range(places_, std::pair(side, GetEdgeKey(from, to)), {}, &Place::origin);
    };
    const auto ofA = find(a, a), ofB = find(b, b), cut = find(a, b);
    // Without this, the cut point would stand for both ends and pair with itself.
    if (ofA.empty() && ofB.empty()) return {};
    // An end that is missing on this side is replaced by the cut point. A vertex can occur in
    // several pieces, so the ends are paired until both lie in the same one.
    for (const Place& start : ofA.empty() ? cut : ofA) {
        for (const Place& end : ofB.empty() ? cut : ofB) {
            if (start.piece != end.piece) continue;
            return PieceEdge{start.piece, std::min(start.vertex, end.vertex), std::max(start.vertex, end.vertex)};
        }
    }
    return {};
}

void VEQDynSplitByPlaneOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(&mesh_);
    writer.Write(std::span(&point_.x, 3));
    writer.Write(std::span(&normal_.x, 3));
}

void VEQDynSplitByPlaneOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    for (const VEQDynPublicRef<VEQDynMesh>& piece : pieces_)
        writer.Write(piece.Get());
    writer.Write(static_cast<int>(pieces_.size()));
}
