#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>

class VEQDynOperatorRecordWriter;
class VEQMemAllocator;

/// Kinds of operators, as the debug plug-in tells them apart.
enum VEQDynPolyMeshOpType : int {
    VEQDynPolyMeshOpType_CollisionDetection = 0,
    VEQDynPolyMeshOpType_CollisionDetectionProxy = 1,
    VEQDynPolyMeshOpType_ConvexHull = 2,
    VEQDynPolyMeshOpType_ConvexDecomposition = 3,
    VEQDynPolyMeshOpType_SplitByPlane = 4,
    VEQDynPolyMeshOpType_Triangulation = 5,
    VEQDynPolyMeshOpType_BoundingShape = 6,
    VEQDynPolyMeshOpType_MassProperties = 7,
    VEQDynPolyMeshOpType_RayCasting = 8,
    VEQDynPolyMeshOpType_RayCastingShapeSet = 9,
    VEQDynPolyMeshOpType_SymmetryDetection = 10,
    VEQDynPolyMeshOpType_WetBody = 11,
    VEQDynPolyMeshOpType_BoundingTree = 12,
    VEQDynPolyMeshOpType_MeshEdgeMapper = 15,
    VEQDynPolyMeshOpType_CanonicSetDecomposition = 16,
    VEQDynPolyMeshOpType_SphereSetDecomposition = 17,
    VEQDynPolyMeshOpType_CompoundImprovement = 21,
    VEQDynPolyMeshOpType_CompoundCompound = 22,
};

/// Operator that computes something from shapes or meshes: made with its inputs, run once, read, thrown away.
class VEQDynPolyMeshOp {
public:
    virtual ~VEQDynPolyMeshOp() = default;

    /// A `VEQDynPolyMeshOpType`.
    virtual int GetOperatorType() const = 0;

    /// 0 for success; some operators have positive outcomes of their own. A debug plug-in may watch the run.
    TYVDynHRESULT Run();

    /// For the debug plug-in.
    virtual void RecordInputs(VEQDynOperatorRecordWriter&) const {}
    virtual void RecordOutputs(VEQDynOperatorRecordWriter&) const {}
    /// Whether the plug-in may run the operator again from its record, and whether it has to break that off.
    virtual bool RecordReplay() const { return true; }
    virtual bool CancelReplay() const { return false; }
    /// Prints a line with statistics of the last run, where there are any.
    virtual void PrintInfo() const {}

protected:
    explicit VEQDynPolyMeshOp(VEQMemAllocator& allocator) : allocator_(allocator) {}
    VEQDynPolyMeshOp(const VEQDynPolyMeshOp&) = default;

    virtual TYVDynHRESULT Compute() = 0;

    VEQMemAllocator& allocator_;  // of the shapes and meshes that the operator makes
};
