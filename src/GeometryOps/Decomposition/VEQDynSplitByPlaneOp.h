#pragma once

#include "Frame/VEQDynPublicRef.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/Meshes/VEQDynMesh.h"

/// Cuts a mesh by a plane into connected pieces. Solids are closed where they are cut, sheets stay open. Triangles in
/// the plane go to the side that their normals point away from.
class VEQDynSplitByPlaneOp final : public VEQDynPolyMeshOp {
public:
    /// The plane lies in the frame of the mesh. With a zero normal there is no cut, and solids that don't hang together
    /// come apart all the same.
    VEQDynSplitByPlaneOp(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator, const VEQDynMesh& mesh,
                         const VEQTYV3Vector& point, const VEQTYV3Vector& normal)
        : VEQDynPolyMeshOp(allocator), creator_(creator), mesh_(mesh), point_(point), normal_(normal) {}

    /// Vertices nearer to the plane than this lie in it. At first it only covers rounding.
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }

    /// Those behind the plane, opposite its normal, come first.
    const std::vector<VEQDynPublicRef<VEQDynMesh>>& GetPieces() const { return pieces_; }
    int GetNbPiecesBehind() const { return nbPiecesBehind_; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_SplitByPlane; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    /// Fails for a mesh without usable triangles.
    TYVDynHRESULT Compute() override;

    VEQIPolyMeshCreator creator_;
    const VEQDynMesh& mesh_;
    VEQTYV3Vector point_, normal_;
    double tolerance_ = 0.0;
    std::vector<VEQDynPublicRef<VEQDynMesh>> pieces_;
    int nbPiecesBehind_ = 0;
};
