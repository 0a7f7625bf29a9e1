#pragma once

#include <optional>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynHeightField;
class VEQDynMesh;

/// Measures how much of a body lies under water: submerged volume, its centroid and the wetted surface. The body is the
/// inside of a closed mesh, whichever way its triangles face; the water lies below a plane that is given in the frame
/// of the mesh.
///
/// Made for many planes one after the other: the first run prepares sums over the parts of the mesh, later ones look
/// only at the triangles along the waterline. Each run stands for itself, whatever planes came before. The mesh is kept
/// alive and must not change.
class VEQDynWetBodyOp final : public VEQDynPolyMeshOp {
public:
    VEQDynWetBodyOp(VEQMemAllocator& allocator, VEQDynMesh& mesh);
    ~VEQDynWetBodyOp() override;

    VEQDynMesh& GetMesh() const { return *mesh_; }
    /// The normal points out of the water; its length does not matter, but without one the run fails.
    void SetPlaneParameters(const VEQTYV3Vector& point, const VEQTYV3Vector& normal);

    /// Takes water with waves in place of the plane: a height field with its placement in the frame of the mesh, which
    /// must outlive every run. Null stands for the plane again. Here nothing is prepared: each run looks at every
    /// triangle.
    void SetWaterField(const VEQDynHeightField* water, const VEQTYVTransformation& placement = {}) {
        waterField_ = water;
        waterPlacement_ = placement;
    }
    /// Whether sections through the body count as wetted where the field ends. At first they do not.
    void SetIncludeBorderWalls(bool include) { includesBorderWalls_ = include; }

    /// Gives back what the first run has prepared, and forgets the water field. The next run begins anew.
    void ReleaseBuffers();

    double GetSubmergedVolume() const { return submergedVolume_; }
    /// Centroid of the submerged volume; the origin when there is none.
    const VEQTYV3Vector& GetCenterOfBuoyancy() const { return centerOfBuoyancy_; }
    /// Surface of the body under water; the waterline's plane does not count.
    double GetWettedArea() const { return wettedArea_; }
    double GetTotalVolume() const { return totalVolume_; }
    double GetTotalArea() const { return totalArea_; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_WetBody; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    struct Triangle {
        VEQTYV3Vector corners[3];  // relative to the origin of the sums
    };
    /// Part of the mesh, in the order of a depth-first walk, with the sums over its tetrahedra: those between a
    /// triangle (a, b, c) and a point r. They are linear in r.
    struct Node {
        VEQTYV3Vector centre;  // of a ball around the triangles
        double radius = 0.0;
        double area = 0.0;
        double volume = 0.0;               // Σ V for r = 0
        VEQTYV3Vector slope;               // volume for any r: volume − slope · r
        VEQTYV3Vector moment;              // Σ V (a + b + c) for r = 0
        VEQTYV3x3Matrix momentSlope{0.0};  // moment for any r: moment − momentSlope r
        std::size_t next = 0;              // node after the subtree
        std::size_t firstTriangle = 0, nbTriangles = 0;
        bool isLeaf = true;

        void AddSums(const Triangle& triangle);
        void AddSums(const Node& child);
    };
    /// What lies under water, summed up for one r.
    struct Wet {
        VEQTYV3Vector r;
        double area = 0.0;
        double volume = 0.0;
        VEQTYV3Vector moment;

        void Add(const Node& node);
        void Add(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c);
        void AddPartBelow(const Triangle& triangle, const VEQTYV3Vector& normal, double level);
    };

    TYVDynHRESULT Compute() override;
    TYVDynHRESULT ComputeUnderWaves();
    bool Prepare();
    VEQDynMesh& GetOutwardMesh();

    VEQDynPublicRef<VEQDynMesh> mesh_;
    std::optional<VEQDynRef<VEQDynMesh>> outward_;  // null: the mesh itself
    VEQTYV3Vector planePoint_;
    VEQTYV3Vector planeNormal_;  // unit, or zero
    const VEQDynHeightField* waterField_ = nullptr;
    VEQTYVTransformation waterPlacement_;
    bool includesBorderWalls_ = false;

    VEQTYV3Vector origin_;  // of the sums, in the middle of the mesh
    std::vector<Node> nodes_;
    std::vector<Triangle> triangles_;

    double submergedVolume_ = 0.0;
    VEQTYV3Vector centerOfBuoyancy_;
    double wettedArea_ = 0.0;
    double totalVolume_ = 0.0;
    double totalArea_ = 0.0;
};
