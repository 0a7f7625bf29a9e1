#pragma once

#include <memory>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "GeometryOps/Decomposition/VEQDynACDCoreOperator.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/VEQDynCompound.h"
#include "Support/VEQTYVArray.h"

/// Takes a triangle mesh apart into parts that are nearly convex, and gives their convex hulls.
///
/// Solids that do not hang together come apart first. Then the part with the most concave edge is cut by a plane
/// through that edge, again and again, until no edge is more concave than a tolerance or the number of cuts is used up.
/// The concavity of an edge is the distance from there to the hull of its part, so the hulls stay that near to the
/// mesh.
///
/// The parts do not depend on the number of threads.
///
/// Meshes may be rough: places that differ by a hundred thousandth of the size of the mesh count as the same.
class VEQDynConvexDecompositionOp final : public VEQDynPolyMeshOp {
public:
    /// Status of a run whose parts together have less than 0.99 or more than 1.3 times the volume of the closed solids
    /// in the mesh, so that hollows may be filled.
    static constexpr TYVDynHRESULT VolumeNotKept = 1;

    enum BoundingShapeKind : int { Sphere = 2, OrientedBox = 3 };

    VEQDynConvexDecompositionOp(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator, VEQDynMesh& mesh);
    ~VEQDynConvexDecompositionOp() override;

    /// Length that edges may be concave by, and that cuts may be uneven by: no smaller slices are cut off.
    void SetConcavityTolerance(double tolerance) { concavityTolerance_ = tolerance; }
    /// Between 0 and 1: edges may also be concave by a fraction, 1 − threshold, of the most concave one.
    /// With the default or a larger one also by less, where the parts would not keep to the volume of the solids.
    void SetThreshold(double threshold) { threshold_ = threshold; }
    /// Number of cuts; 0 for any.
    void SetMaxSplits(int maxSplits) { maxSplits_ = maxSplits; }
    /// A `VEQDynACDCoreOperator::Mode`.
    void SetMode(int mode) { mode_ = mode; }
    /// Up to 32.
    void SetNbThreads(int nbThreads) { nbThreads_ = nbThreads; }
    void SetBoundingShapeKind(BoundingShapeKind kind) { boundingShapeKind_ = kind; }
    /// Solids that are their own mirror image, to this tolerance, are decomposed on one side only, and the parts
    /// mirrored. 0 for none.
    void SetSymmetryTolerance(double tolerance) { symmetryTolerance_ = tolerance; }

    /// Convex hulls of the parts, each with a bounding shape. Empty after a run that failed.
    const std::vector<VEQDynPublicRef<VEQDynMesh>>& GetParts() const { return result_.parts; }
    int GetNbParts() const { return result_.parts.size(); }
    /// Compound that follows the cuts: its parts are what the first cut has left, and so on. The hull itself when there
    /// is only one part.
    VEQDynShape* GetTreeResult() const { return result_.tree.Get(); }
    /// Compound of all parts.
    VEQDynCompound* GetFlatResult() const { return result_.flat.Get(); }
    /// Where a part stands in the tree result: its index, and those of the compounds that hold it, outermost first.
    void GetId(int part, VEQTYVArray<int>& indices) const;
    /// What edges may still be concave by.
    double GetConcavity() const { return tree_.concavity; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_ConvexDecomposition; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    void PrintInfo() const override;

private:
    struct Node;
    struct Tree {
        bool KeepsVolume() const {
            return solidVolume <= 0.0 ||
                   (partsVolume >= leastVolume * solidVolume && partsVolume <= mostVolume * solidVolume);
        }

        std::vector<std::unique_ptr<Node>>
            nodes;                       // the first one is the whole mesh; a parent comes before its children
        double distanceTolerance = 0.0;  // of rounding
        double concavity = 0.0;
        double symmetryError = 0.0;  // how far images may lie from the mesh
        double solidVolume = 0.0;    // 0 when the mesh is open
        double partsVolume = 0.0;
    };
    struct Result {
        std::vector<VEQDynPublicRef<VEQDynMesh>> parts;
        std::vector<int> partNodes;
        VEQDynPublicRef<VEQDynShape> tree;
        VEQDynPublicRef<VEQDynCompound> flat;
    };
    static constexpr double leastVolume = 0.99, mostVolume = 1.3;  // of the parts, over that of the solids

    /// Fails for a mesh without usable triangles.
    TYVDynHRESULT Compute() override;
    void Decompose(double roughness);
    VEQDynACDCoreOperator MakeCore() const {
        return {mode_, tree_.distanceTolerance, tree_.concavity, concavityTolerance_};
    }
    int AddNode(int parent, VEQDynACDPiece piece);
    void AddChildren(int node, std::vector<VEQDynACDPiece> pieces);
    void AddSolids(const VEQDynACDCoreOperator& core, const SurfacePiece& surface);
    void SplitBySymmetries(const VEQDynACDCoreOperator& core);
    void RunSplits(const VEQDynACDCoreOperator& core);
    void RefineParts();
    double GetPartsVolume() const;
    void RestoreSymmetries();
    void MirrorSubtree(int node, int parent, const CuttingPlane& mirror);
    TYVDynHRESULT BuildResult();
    VEQDynPublicRef<VEQDynMesh> MakeHull(const SolidHull& hull) const;
    VEQDynRef<VEQDynCompound> MakeCompound(int nbParts, const VEQDynMesh& hull) const;

    VEQIPolyMeshCreator creator_;
    VEQDynPublicRef<VEQDynMesh> mesh_;

    double concavityTolerance_ = 0.0;
    double threshold_ = 0.9;
    int maxSplits_ = 0;
    int mode_ = VEQDynACDCoreOperator::JoinEdges;
    int nbThreads_ = 1;
    BoundingShapeKind boundingShapeKind_ = Sphere;
    double symmetryTolerance_ = 0.0;

    Tree tree_;
    Result result_;
};
