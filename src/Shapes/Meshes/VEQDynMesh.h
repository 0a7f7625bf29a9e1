#pragma once

#include <array>
#include <atomic>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "Frame/Memory/ModelArray.h"
#include "Shapes/Meshes/VEQDynIPolyMesh.h"
#include "Shapes/Meshes/VEQDynMeshTopology.h"
#include "Shapes/Queries/VEQDynSpatialHashTable.h"
#include "Shapes/VEQDynShape.h"
#include "Support/OnDemand.h"

class MeshCrests;
class MeshFaces;
class MeshPlaces;
class MeshShells;
class MeshWheel;
class VEQDynBoxTree;
class VEQDynSupportCubeMap;
struct SurfacePlace;

/// Triangle mesh as a shape: the surface of a part, or, with the convex flag set, a convex solid.
///
/// It stands on a poly mesh, whose slot numbers it uses for vertices and triangles. After an edit of the poly mesh
/// `BuildAdjacencyMaps` brings it up to date; until then it answers for the old mesh. Positions are in the mesh frame.
/// Vertices that no triangle uses count only while there is no triangle at all.
class VEQDynMesh final : public VEQDynShape {
public:
    /// Keeps the poly mesh alive. Topology, edges and normals at vertices and edges need the adjacency.
    VEQDynMesh(VEQMemAllocator& allocator, VEQDynIPolyMesh& polyMesh, bool buildAdjacency);

    VEQDynIPolyMesh& GetPolyMesh() const { return *polyMesh_; }
    int GetNbVertices() const { return polyMesh_->GetNbVertices(); }
    int GetNbTriangles() const { return polyMesh_->GetNbTriangles(); }

    /// As the host says.
    bool IsConvex() const override { return isConvex_; }
    std::optional<double> GetWidestRadius() const override { return {}; }
    void SetConvex(bool isConvex);
    /// A cloth takes the mesh over as `eClothMesh`.
    using VEQDynShape::SetKind;
    /// Vertices of a deforming mesh move at any time, so it keeps nothing that is computed from their positions.
    void SetDeforming(bool isDeforming);

    /// Two objects of the host, such as matrices, that go with the mesh; null for none.
    void SetLinkedObjects(VEQDynImplClass* first, VEQDynImplClass* second);
    VEQDynImplClass* GetFirstLinkedObject() const { return firstLinkedObject_.Get(); }
    VEQDynImplClass* GetSecondLinkedObject() const { return secondLinkedObject_.Get(); }

    // Topology

    /// Fails, and leaves the mesh without adjacency, when a triangle names a vertex that is not there.
    TYVDynHRESULT BuildAdjacencyMaps();
    bool HasAdjacency() const { return hasAdjacency_; }
    /// Made when somebody asks for the first time; without adjacency it knows nothing.
    const VEQDynMeshTopology& GetTopology() const {
        return topology_.Get([&] { return MakeTopology(); });
    }

    /// Lowest and highest slot in use; the last one is −1 when there is none.
    int GetFirstVertex() const { return firstVertex_; }
    int GetLastVertex() const { return lastVertex_; }
    /// Calls the function with each vertex of the surface and its position; leaves out those that are not finite.
    template <class Function>
    void ForEachVertex(Function function) const;
    int GetFirstTriangle() const { return firstTriangle_; }
    int GetLastTriangle() const { return lastTriangle_; }

    /// Vertices of a triangle in the order that makes its normal point outward: the stored order, unless the normals
    /// of the poly mesh speak against it. Fails for a triangle that does not exist.
    TYVDynHRESULT GetOrientedTriangle(int t, int v[3]) const;
    /// Positions of these vertices.
    TYVDynHRESULT GetTriangleCorners(int t, VEQTYV3Vector (&p)[3]) const;
    /// Whether the oriented order differs from the stored one.
    bool IsReversed(int t) const;
    /// Triangle with these three vertices in any order, −1 when there is none.
    int GetTriangleIndex(const int v[3]) const { return GetTopology().FindTriangle(*polyMesh_, v); }

    int GetNbEdges() const;
    /// Number of the edge between two vertices, −1 when there is none.
    int GetEdgeIdx(int a, int b) const { return GetTopology().FindEdge(a, b); }
    /// The lower vertex comes first.
    void GetEdgeVertices(int e, int pair[2]) const;
    /// Triangles on the edge, −1 where one is missing. Fails when there is no such edge.
    TYVDynHRESULT GetTriangleNeighborsOfBar(int a, int b, int& t1, int& t2) const;

    /// Triangles that use a vertex, in increasing order.
    std::span<const int> GetTriangleNeighborsOfVertex(int i) const { return GetTopology().GetTriangles(i); }
    /// Vertices joined to a vertex by an edge, in the order in which its triangles name them.
    std::vector<int> GetVertexNeighborsOfVertex(int i) const;
    bool AreNeighborVertices(int a, int b) const { return GetTopology().FindEdge(a, b) >= 0; }

    /// How triangles hang together by the positions of their corners. Not for a deforming mesh.
    const MeshPlaces& GetPlaces() const;

    // Features: the ids number the vertices from the first used slot on, then the edges, then the triangles

    int GetNbFeatures() const override;
    /// 0 for what does not exist.
    int GetVertexFeatureId(int i) const;
    int GetEdgeFeatureId(int a, int b) const;
    int GetTriangleFeatureId(int t) const;
    /// Of the first used slot; the others follow.
    int GetFirstTriangleFeatureId() const { return GetNbVertexIds() + GetNbEdges() + 1; }
    int GetTriangleFeatureId(const int v[3]) const { return GetTriangleFeatureId(GetTriangleIndex(v)); }
    /// Vertices of a feature, −1 in the rest; returns their number, 0 for an id that names nothing.
    int GetVerticesById(int id, int v[3]) const;

    // Positions and sizes

    TYVDynHRESULT GetVertexPosition(int i, VEQTYV3Vector& p) const;
    /// Moves a vertex; what the mesh has kept of its old form is computed anew when it is asked for. The diameter never
    /// shrinks by it.
    TYVDynHRESULT SetVertexPosition(int i, const VEQTYV3Vector& p);
    /// The same for all vertices at once.
    void SetVertexPositions(std::span<const VEQTYV3Vector> positions);
    TYVDynHRESULT GetTriangleCentroid(int t, VEQTYV3Vector& centroid) const;
    VEQTYV3Vector GetAnyPoint() const override;
    /// Diagonal of the mesh's own box.
    double GetDiameter() const override { return diameter_; }
    const VEQTYV3Vector& GetBoxCentre() const { return boxCentre_; }
    void ComputeDiameter(bool force);
    using VEQDynShape::ComputeAABB;
    /// The mesh's own box, kept until `force` or a rebuild; empty for a mesh without vertices.
    void ComputeAABB(VEQDynAABB& box, bool force);
    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;

    /// Positive for triangles that run, as stored, counter-clockwise seen from outside. A fan closes open borders.
    double CalcVolume() const;
    double ComputeArea() const;
    double ComputeBorderLength() const;
    /// Not a number without triangles.
    double ComputeAverageEdgeLength();
    /// Whether all normals agree with the first one: no cosine lies below 1 − tolerance.
    bool CheckFlatness(double tolerance) const;

    // Normals: outward, of unit length; zero where every triangle is degenerate

    /// Without `normalized` the length is twice the area.
    TYVDynHRESULT GetTriangleNormal(int t, VEQTYV3Vector& normal, bool normalized = true) const;
    /// Mean of the normals around the vertex.
    TYVDynHRESULT GetInternalVertexNormal(int i, VEQTYV3Vector& normal) const;
    /// Mean weighted with the angles at the vertex: it doesn't depend on how the faces are cut into triangles.
    TYVDynHRESULT GetVertexNormal(int i, VEQTYV3Vector& normal) const;
    TYVDynHRESULT GetEdgeNormal(int a, int b, VEQTYV3Vector& normal) const;
    /// Cosine between the normals on both sides of an edge. Fails when it has no two triangles.
    TYVDynHRESULT GetEdgeCosine(int a, int b, double& cosine) const;

    // Support mapping: that of the convex hull

    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override;
    TYVDynHRESULT GetFeaturePoint(VEQDynSupportMappingData& record) const override;
    TYVDynHRESULT GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const override;
    VEQDynSupportFeature FindSupportFeature(const VEQTYV3Vector& point,
                                            const VEQDynSupportMappingData* const (&records)[3],
                                            double tolerance) const override;
    void GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const override;
    /// Prepares fast support queries; fails for a mesh without the convex flag.
    TYVDynHRESULT OptimizeSupportMapping() const;
    /// For which a convex one stands. Not for a deforming mesh.
    const MeshWheel& GetWheel() const;
    /// Where it sticks out. Not for a deforming mesh.
    const MeshCrests& GetCrests() const;
    /// Mean number of vertices that a prepared query compares; 0 while nothing is prepared.
    double GetAverageEfficiency() const;

    // Arrays for the host

    /// Positions of the first slots, as many as there are used vertices.
    void GetVertexArray(double* out) const;
    /// Positions of the used vertices, packed.
    void GetUsedVertexPositions(double* out) const;
    /// Normals that the poly mesh holds for its used vertices, packed; false when one is missing.
    bool GetVertexNormals(double* out) const;
    /// Oriented vertices of the triangles, packed.
    void GetOrientedTriangles(int* out) const;
    /// Vertex feature ids of the triangles in stored order, packed; 0 for a vertex that is not there.
    void GetCompactTriangles(int* out) const;

    // Border

    /// Numbers the closed lines of edges with one triangle: the longest is 1, the others follow as they are found.
    void ComputeBorderLoops();
    int GetNbBorderLoops() const { return nbBorderLoops_; }
    /// 0 for a vertex inside the surface, −1 while the loops are not computed.
    int GetBorderLoopOfVertex(int i) const;
    bool IsBorderVertex(int i) const { return GetBorderLoopOfVertex(i) > 0; }
    bool IsOnFirstBorderLoop(int i) const { return GetBorderLoopOfVertex(i) == 1; }

    /// Projects the vertices along the normal of the first three into the unit square.
    void ComputeTextureCoordinates(bool swap, bool flipV);
    /// Two numbers a used vertex; zero until they are computed.
    void GetTextureCoordinates(double* out) const;

    // Distances

    /// Boxes around the triangles, to find those near a point, along a ray or in a volume. The first call makes them;
    /// `BuildAdjacencyMaps` forgets them. Null for a deforming mesh.
    const VEQDynBoxTree* GetBoxTree() const;
    const VEQDynBoxTree* GetBoxTreeForSearch() const;
    void SetBoxTree(VEQDynBoxTree tree);
    /// The place nearest to a point, when it lies within the reach. Where closed shells are stuck into each other, a
    /// point in any of them is inside.
    std::optional<SurfacePlace> FindNearestPlace(const VEQTYV3Vector& p,
                                                 double reach = std::numeric_limits<double>::infinity()) const;
    /// Whether its triangles enclose a room, also where they have vertices of their own: behind others is no inside. No
    /// deforming mesh counts as solid.
    bool IsSolid() const;
    /// Triangle that comes nearest to a point; −1 without any.
    int FindNearestTriangle(const VEQTYV3Vector& p) const;
    /// Its distance, negative behind the surface; writes the closest point unless null. A very large distance, and no
    /// point, when there is no triangle.
    double ComputeClosestPoint(const VEQTYV3Vector& p, VEQTYV3Vector* closest = nullptr) const;
    /// The same for some of the triangles.
    double ComputeClosestPoint(const VEQTYV3Vector& p, VEQTYV3Vector* closest, std::span<const int> triangles) const;

    /// Makes what these searches share, before threads begin with them: these could not tell of a lack of memory.
    void PrepareSearches() const;

    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;
    VEQDynDistanceField* GetDistanceField() const override { return distanceField_.get(); }
    /// Samples the distance on a grid of this spacing. Fails when the spacing is not positive or too fine for the
    /// memory, and for a mesh without triangles.
    TYVDynHRESULT ComputeDistanceField(double cellSize);
    TYVDynHRESULT LoadDistanceField(const char* path);
    /// Fails without a field.
    TYVDynHRESULT SaveDistanceField(const char* path) const;

    // Spatial hash: what lies within a margin of a point. It holds one sort of items at a time

    /// Enters the given triangles, or all without a list, in cells two edges long.
    void BuildTriangleSpatialHash(double margin, int count = 0, const int* triangles = nullptr);
    bool HasTriangleSpatialHash() const { return spatialHashContent_ == SpatialHashContent::Triangles; }
    /// Enters the given vertices, or all without a list. Does not empty the table; a new stamp does.
    void BuildVertexSpatialHash(double margin, int stamp, int count = 0, const int* vertices = nullptr);
    /// Enters the feature ids of the chosen elements with their present positions; a new stamp forgets the old ones.
    void UpdateSpatialHash(bool vertices, bool triangles, bool edges, double margin, int nbBuckets, int stamp);
    /// Appends the items near a point; nothing without a hash.
    void GetSpatialHashNeighbors(const VEQTYV3Vector& p, VEQTYVArray<int>& items) const;

private:
    enum class SpatialHashContent { Nothing, Triangles, Vertices, Features };

    ~VEQDynMesh() override;

    template <class Weight>
    TYVDynHRESULT SumNormals(int i, Weight weight, VEQTYV3Vector& normal) const;
    const VEQDynBoxTree& GetBoxes() const;
    const MeshShells& GetShells() const;
    template <class Visit>
    void VisitCorners(int first, int last, Visit visit) const;

    std::unique_ptr<const VEQDynMeshTopology> MakeTopology() const;
    bool FindSurface();
    void UpdateIndexRange();
    void OrientTriangles();
    void ForgetGeometry();
    void VerticesMoved(double farthestFromCentre);
    VEQDynSpatialHashTable& PrepareSpatialHash(SpatialHashContent content, int nbBuckets, double cellSize);
    double GetPerimeter(int t) const;
    double GetWeldTolerance() const;
    int GetNbVertexIds() const { return lastVertex_ - firstVertex_ + 1; }
    const VEQDynSupportCubeMap* GetSupportMap() const;
    const VEQDynSupportCubeMap& PrepareSupportMap() const;

    VEQDynRef<VEQDynIPolyMesh> polyMesh_;
    VEQDynPublicRef<VEQDynImplClass> firstLinkedObject_, secondLinkedObject_;
    bool isConvex_ = false;
    bool isDeforming_ = false;

    bool hasAdjacency_ = false;
    ModelArray<bool> isOnSurface_;  // by vertex slot: some triangle uses it; empty without adjacency
    mutable OnDemand<VEQDynMeshTopology> topology_;
    mutable OnDemand<int> nbEdges_;
    int firstVertex_ = 0, lastVertex_ = -1;
    int firstTriangle_ = 0, lastTriangle_ = -1;
    ModelArray<bool> reversed_;  // by triangle slot; empty when all are taken as stored

    VEQDynAABB box_;
    double diameter_ = 0.0;
    VEQTYV3Vector boxCentre_;
    double averageEdgeLength_ = -1.0;  // negative until it is computed
    ModelArray<int> borderLabels_;     // by vertex slot; empty until the loops are computed
    int nbBorderLoops_ = 0;
    ModelArray<double> textureCoordinates_;  // two a used vertex

    mutable OnDemand<VEQDynSupportCubeMap> supportMap_;
    mutable std::atomic<int> nbSupportSearches_ = 0;  // that went without the map
    mutable OnDemand<VEQDynBoxTree> boxTree_;
    mutable std::atomic<int> nbSearchesOfForm_ = 0;  // that went without the tree
    mutable OnDemand<MeshFaces> faces_;
    mutable OnDemand<MeshPlaces> places_;
    mutable OnDemand<MeshShells> shells_;
    mutable OnDemand<MeshWheel> wheel_;
    mutable OnDemand<MeshCrests> crests_;

    std::unique_ptr<VEQDynDistanceField> distanceField_;
    std::optional<VEQDynSpatialHashTable> spatialHash_;
    SpatialHashContent spatialHashContent_ = SpatialHashContent::Nothing;
    std::array<bool, 3> hashedFeatures_{};  // vertices, triangles, edges
};

template <class Function>
void VEQDynMesh::ForEachVertex(Function function) const {
    const bool hasSurface = HasAdjacency() && lastTriangle_ >= 0;
    for (int i = firstVertex_; i <= lastVertex_; ++i) {
        if (!polyMesh_->IsUsedVertex(i) || (hasSurface && !isOnSurface_[i])) continue;
        const VEQTYV3Vector p = polyMesh_->GetPosition(i);
        if (std::isfinite(p.SquareNorm())) function(i, p);
    }
}
