#pragma once

#include "Collision/ConvexPair.h"
#include "Collision/SupportFaceClipper.h"
#include "Collision/VEQDynCollisionDetectionOp.h"
#include "Frame/VEQDynRef.h"
#include "Shapes/Meshes/VEQDynTriangle.h"

class VEQDynMesh;
class VEQDynSphere;

/// Convex shape against the surface of a mesh that is not convex, triangle by triangle.
///
/// The mesh is solid below its triangles, and one surface: a shape that slides over it does not stumble over the edges
/// between triangles of a flat or hollow place. The shortest way out of a triangle counts only if it does not run into
/// its neighbours.
class VEQDynCDOpShapeMesh : public VEQDynCollisionDetectionOp {
public:
    VEQDynCDOpShapeMesh(VEQMemAllocator& allocator, const VEQDynShape& a, const VEQDynShape& b);

    /// A has to be convex, B not.
    static bool CanTest(const VEQDynShape& a, const VEQDynShape& b);
    TYVDynHRESULT Reset(const VEQDynShape& a, const VEQDynShape& b) override;

protected:
    TYVDynHRESULT ComputeContacts() override;

private:
    /// What becomes of the shortest way out of one triangle.
    enum Way {
        eFree,     // it also leads out of the mesh
        eCovered,  // a neighbour that the triangle falls off to is in the way, and has a better one
        eBlocked   // the mesh rises there; the shape has to leave along the triangle's normal
    };
    struct Hit {
        int triangle;
        VEQTYV3Vector corners[3];  // frame of A
        VEQTYV3Vector normal;      // of the triangle
        VEQDynCDContact deepest;
        Way way;
        // When the shape is in deep:
        int side = 0;             // of the mesh
        bool isStraight = false;  // the shape stands on it
        bool isCleared = false;   // on the way out by other triangles
        bool counts = false;
    };

    void ComputeProximity() override;
    bool TellsNearCorners() const override { return true; }

    BodyBox MeasureBox() const;
    template <class Visit>
    void VisitNearTriangles(const double& reach, Visit visit) const;
    /// What A covers of the normal of a triangle, from its plane.
    struct Span {
        VEQTYV3Vector bottom, top;
        double lowest, highest;
    };
    bool IsBeyond(const VEQTYV3Vector (&corners)[3], const VEQTYV3Vector& direction, double reach) const;
    Span MeasureAlongNormal(const Hit& hit) const;
    static VEQTYV3Vector FindSide(const Hit& hit, const Span& span);
    /// The gap as far as it has been measured for this triangle.
    void FindDeepestContact(Hit& hit, const Span& span, std::optional<ConvexPair::Gap> gap);
    bool IsOverFace(const Hit& hit, double reach) const;
    Way FindWay(const Hit& hit) const;
    void PushAlongNormal(Hit& hit);
    bool IsSunkDeep() const;
    void FindSides();
    bool LeadsOutOf(int side, int other);
    void LeaveOutEdges();
    void LeaveNearby();
    void LeaveSideBySide();
    void AddSide(int side);
    VEQTYV3Vector GetWayOut(const Hit& hit) const;
    bool IsClearedBy(const VEQTYV3Vector& way, const Hit& hit);
    void AddContacts(const Hit& hit);
    void AddMerged(const VEQDynCDContact& contact);
    const VEQDynMesh& Mesh() const;

    VEQTYVTransformation toA_;  // from the mesh frame
    VEQDynRef<VEQDynTriangle> triangle_;
    ConvexPair pair_;
    SupportFaceClipper clipper_;
    VEQDynSupportFace face_;
    std::vector<Hit> hits_;
    std::vector<VEQTYV3Vector> sides_;  // the way out by each side of the mesh, the farthest first
};

/// The same for a sphere alone, which calls its surface 1.
class VEQDynCDOpSphereMesh final : public VEQDynCDOpShapeMesh {
public:
    VEQDynCDOpSphereMesh(VEQMemAllocator& allocator, const VEQDynSphere& a, const VEQDynMesh& b);
    TYVDynHRESULT Reset(const VEQDynShape& a, const VEQDynShape& b) override {
        return a.GetKind() == eSphere ? VEQDynCDOpShapeMesh::Reset(a, b) : TYVDynFailure;
    }

private:
    TYVDynHRESULT ComputeContacts() override;
};
