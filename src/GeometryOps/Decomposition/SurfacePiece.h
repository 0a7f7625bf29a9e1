#pragma once

#include "GeometryOps/Decomposition/TriangleNeighbours.h"
#include "GeometryOps/MakeTriangleMesh.h"
#include "Shapes/Queries/VEQDynAABB.h"

/// Plane normal · p = offset. What the normal points to lies in front of it.
struct CuttingPlane {
    VEQTYV3Vector normal;  // unit length
    double offset = 0.0;

    static CuttingPlane Through(const VEQTYV3Vector& point, const VEQTYV3Vector& normal) {
        return {normal, Dot(normal, point)};
    }
    double GetHeight(const VEQTYV3Vector& p) const { return Dot(normal, p) - offset; }
    VEQTYV3Vector Mirror(const VEQTYV3Vector& p) const { return p - 2.0 * GetHeight(p) * normal; }
};

/// Cut that leaves solids open.
struct OpenCut {
    enum InPlane : int { ByNormal, Behind, InFront, OnBothSides, Nowhere };
    InPlane inPlane = ByNormal;  // where triangles in the plane go; by normal: to the side that they look away from
    bool cutsTriangles = true;   // otherwise those that cross the plane are left out
};

/// Surface of a solid, or of a piece of it, in plain arrays: for operators that take meshes apart, on any thread.
class SurfacePiece {
public:
    using Triangle = IndexTriangle;

    SurfacePiece() = default;
    /// Takes dirty meshes, too: triangles that are not finite or beyond measure or name a vertex twice are left out,
    /// and the others mended to one surface that faces outward. The roughness is a fraction of the size of the mesh,
    /// within which places are the same. `substitutes`, if given, gets for each vertex of the mesh the one that stands
    /// for it now; only then the piece, and what is taken from it, remember the origins of their vertices.
    explicit SurfacePiece(const VEQDynMesh& mesh, double roughness = 0.0, std::vector<int>* substitutes = nullptr);

    bool IsEmpty() const { return triangles_.empty(); }
    bool IsClosed() const;
    /// Whether some triangles of the mesh, or all, have faced the wrong way.
    bool IsTurned() const { return isTurned_; }
    VEQDynAABB GetBox() const;
    /// Open borders are closed by triangles towards their common middle. Negative for the walls of cavities.
    double GetVolume() const;
    /// Distance from a plane that rounding explains.
    double GetRoundingTolerance() const;
    const std::vector<VEQTYV3Vector>& GetVertices() const { return vertices_; }
    /// Keys of the edges of the mesh on which the vertices lie; a vertex of the mesh is an edge from itself to itself.
    const std::vector<std::uint64_t>& GetOrigins() const { return origins_; }
    /// Counter-clockwise seen from outside.
    const std::vector<Triangle>& GetTriangles() const { return triangles_; }
    /// Triangle on the other side of the edge from corner k to the next one, −1 at a border.
    int GetNeighbour(int t, int k) const { return neighbours_[t][k]; }

    /// Closes solids of which some triangles are missing. Sheets, pipes and boxes without a lid stay open.
    void CloseHoles();
    /// Drops vertices that the surface looks the same without, such as those that cuts leave in flat faces.
    void DropFlatVertices();
    /// What lies behind and in front of a plane. New triangles close a solid where it is cut, unless the cut is an open
    /// one; a sheet stays open. Vertices within the tolerance of the plane count as lying in it.
    std::array<SurfacePiece, 2> CutBy(const CuttingPlane& plane, double tolerance, const OpenCut* open = nullptr) const;
    /// The solids, in the order of their first triangles. A cavity stays with the solid around it; a closed solid that
    /// was inside out is turned. Surfaces are just what hangs together.
    std::vector<SurfacePiece> SeparateComponents(bool areSolids = true) const;

    /// Null without triangles and without memory.
    VEQDynRef<VEQDynMesh> MakeMesh(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator) const {
        return MakeTriangleMesh(allocator, creator, vertices_, triangles_);
    }

private:
    /// Keeps the vertices that the triangles use. The list of new indices serves for one such piece after another, so
    /// that the work depends on the piece and not on all vertices; it is empty at first.
    SurfacePiece(const std::vector<VEQTYV3Vector>& vertices, const std::vector<std::uint64_t>& origins,
                 std::vector<Triangle> triangles, std::vector<int>& newIndices);

    void TurnInsideOut();
    /// Outward, twice as long as the triangle's area.
    VEQTYV3Vector GetAreaVector(int t) const {
        const auto& [a, b, c] = triangles_[t];
        return Cross(vertices_[b] - vertices_[a], vertices_[c] - vertices_[a]);
    }
    SurfacePiece Select(const std::vector<int>& triangles, std::vector<int>& newIndices) const;

    std::vector<VEQTYV3Vector> vertices_;
    std::vector<std::uint64_t> origins_;  // empty if nobody has asked for them
    std::vector<Triangle> triangles_;
    std::vector<Triangle> neighbours_;
    bool isTurned_ = false;
};

/// The same solid with all triangles outward, for who measures it by them: files hold meshes of which some, or all,
/// face the wrong way. Null where none does, and for an open mesh.
VEQDynRef<VEQDynMesh> TurnOutward(const VEQDynMesh& mesh);
