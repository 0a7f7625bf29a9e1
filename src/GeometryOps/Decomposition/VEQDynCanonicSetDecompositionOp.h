#pragma once

#include <array>
#include <span>
#include <vector>

#include "Frame/VEQDynRef.h"
#include "GeometryOps/Bounds/BoundingBall.h"
#include "GeometryOps/Bounds/VEQDynBoundingTree.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"

class Limb;
class VEQDynMesh;
class VEQDynSkeletonTree;

/// Replaces a mesh with a skeleton inside by a few simple shapes for each edge of the skeleton: a capsule, a ball or a
/// row of balls, and a box where the host asks for one. Edges that the skeleton declares symmetric get mirror images of
/// the same shapes.
class VEQDynCanonicSetDecompositionOp final : public VEQDynPolyMeshOp {
public:
    enum Fit : int {
        AroundSurface = 0,  ///< the shapes of an edge hold its part of the mesh
        InsideSurface = 1   ///< they touch the surface from inside, where the mesh is closed
    };
    enum Frame : int {
        PrincipalAxes = 0,  ///< shapes follow the part of the mesh, boxes the axes of the mesh frame
        EdgeAxes = 1        ///< all follow the edge
    };

    /// Both must outlive the operator.
    VEQDynCanonicSetDecompositionOp(VEQMemAllocator& allocator, const VEQDynSkeletonTree& skeleton, VEQDynMesh& mesh)
        : VEQDynPolyMeshOp(allocator), skeleton_(skeleton), mesh_(mesh) {}

    void SetFit(Fit fit) { fit_ = fit; }
    void SetFrame(Frame frame) { frame_ = frame; }
    /// In a row; limbs that need more get a capsule. 5 unless it is set.
    void SetMostSpheres(int count) { mostSpheres_ = count; }
    /// Edges that get boxes.
    void SetBoxesList(std::span<const int> edges) { boxes_.assign(edges.begin(), edges.end()); }
    /// Edges that get capsules when shapes are fitted inside the surface, however short they are.
    void SetCapsuleList(std::span<const int> edges) { capsules_.assign(edges.begin(), edges.end()); }
    /// Result of a mesh edge mapper for the same mesh and skeleton, which is not changed; with null the operator maps
    /// the mesh itself.
    void SetMeshEdgeMapping(VEQDynBoundingTree* mapping) { mapping_ = VEQDynRef<VEQDynBoundingTree>(mapping); }

    /// Root with one element for each edge, that of edge e at e − 1. Its bounding volume is the shape of the edge or
    /// the first of several; the others are those of its children. Null until a run succeeds.
    VEQDynBoundingTree* GetResult() const { return result_.Get(); }

    // Balls inside a mesh, as `Limb` finds them.
    static double CalcSphereRadius(const VEQDynMesh& mesh, const VEQTYV3Point& centre, VEQTYV3Vector& nearest);
    static BoundingBall InflateSphere(const VEQDynMesh& mesh, const BoundingBall& bound);

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_CanonicSetDecomposition; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    /// Has no figures to tell, but its line all the same.
    void PrintInfo() const override;

private:
    struct PlacedShape {
        VEQDynRef<VEQDynShape> shape;
        VEQTYVTransformation placement;  // in the mesh frame
    };
    struct Fitting {
        std::vector<PlacedShape> shapes;
        VEQTYVTransformation frame;  // of the limb, the same for limbs that look alike
    };

    TYVDynHRESULT Compute() override;
    Fitting FitEdge(int edge, std::span<const int> triangles, const std::vector<Fitting>& former) const;
    std::vector<PlacedShape> FitAround(const Limb& limb) const;
    std::vector<PlacedShape> FitInside(const Limb& limb, const VEQTYV3Vector& a, const VEQTYV3Vector& b,
                                       bool isCapsule) const;
    TYVDynHRESULT BuildTree(const std::vector<Fitting>& fittings);

    PlacedShape MakeBox(const Limb& limb, const VEQTYV3x3Matrix& axes) const;
    PlacedShape MakeSphere(const BoundingBall& ball) const;
    std::vector<PlacedShape> MakeSpheres(const std::vector<BoundingBall>& balls) const;
    PlacedShape MakeCapsule(const std::array<BoundingBall, 2>& ends) const;

    const VEQDynSkeletonTree& skeleton_;
    VEQDynMesh& mesh_;
    Fit fit_ = AroundSurface;
    Frame frame_ = PrincipalAxes;
    int mostSpheres_ = 5;
    std::vector<int> boxes_, capsules_;
    VEQDynRef<VEQDynBoundingTree> mapping_, result_;
};
