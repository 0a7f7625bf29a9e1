#include "GeometryOps/Decomposition/VEQDynSplitByPlaneOp.h"

#include <algorithm>

#include "GeometryOps/Decomposition/SurfacePiece.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"

TYVDynHRESULT VEQDynSplitByPlaneOp::Compute() {
    pieces_.clear();
    nbPiecesBehind_ = 0;
    std::array<SurfacePiece, 2> sides{SurfacePiece(mesh_), SurfacePiece()};
    if (sides[0].IsEmpty()) return TYVDynFailure;
    VEQTYV3Vector normal = normal_;
    if (normal.Normalize() > 0.0) {
        const double tolerance = std::max(tolerance_, sides[0].GetRoundingTolerance());
        sides = sides[0].CutBy(CuttingPlane::Through(point_, normal), tolerance);
    }
    for (const SurfacePiece& side : sides) {
        for (const SurfacePiece& solid : side.SeparateComponents()) {
            pieces_.emplace_back(solid.MakeMesh(allocator_, creator_).Get());
            if (!pieces_.back()) return TYVDynFailure;
        }
        if (&side == &sides[0]) nbPiecesBehind_ = pieces_.size();
    }
    return TYVDynSuccess;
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
