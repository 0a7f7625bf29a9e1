#pragma once

#include <vector>

#include "Deformables/VEQDynSoftBody.h"

class VEQDynMesh;

/// Lays a surface flat with as little distortion as possible: starting from a first plan in the plane, every triangle
/// is pulled back to the shape that it has on the surface (as rigid as possible: Liu et al., A Local/Global Approach to
/// Mesh Parameterization, 2008).
class VEQDynARAP final : public VEQDynImplClass {
public:
    /// Both meshes have the same vertices and triangles, and so has the result, a mesh of its own. The plan's z does
    /// not count.
    VEQDynARAP(VEQMemAllocator& allocator, VEQDynMesh& surface, VEQDynMesh& plan, VEQDynMesh& result,
               double flatnessTolerance);
    bool IsComplete() const { return static_cast<bool>(body_); }
    /// Tells the host of a plan that is not flat, while the debug switch is on.
    void CheckPlan() const;

    VEQDynMesh& GetSurface() const { return *surface_; }
    VEQDynMesh& GetPlan() const { return *plan_; }
    /// Null, with a message, while the debug switch is on and nothing has been computed.
    VEQDynMesh* GetResultMesh() const;

    void SetFlatnessTolerance(double tolerance) { flatnessTolerance_ = tolerance; }
    /// Fixed vertices stand where the surface has them, seen from above, instead of where the plan has them.
    void SetUseInputPositions(bool use) { usesSurfacePositions_ = use; }

    // What has to hold. Without any fixed vertex or line the first vertex is fixed.

    /// For every triangle; done by the first `Compute` unless a triangle has its own already.
    void BuildConstraints(double weight);
    void AddTriangleConstraint(int triangle, double weight);
    void AddFixedVertices(int count, const int* vertices);
    void FixBorderVertices();
    void FixFirstBorderLoop();
    void AddBorderEdgeConstraints(double weight) { body_->AddBorderEdgeConstraints(weight); }
    /// Keeps vertices on a line.
    void AddLineConstraint(int count, const int* vertices, double weight, double largestMove);

    /// 0, or 1 when it fails.
    int Compute(int iterations);
    bool HasResult() const { return hasResult_; }
    bool IsResultFlat() const;
    /// x and y of each vertex.
    void GetResult(double* values) const;

private:
    void TellError(const char* text) const;
    ~VEQDynARAP() override;
    void PinVertex(int vertex);
    VEQTYV3Vector GetPlace(const VEQDynMesh& mesh, int vertex) const;

    VEQDynPublicRef<VEQDynMesh> surface_, plan_, result_;
    VEQDynRef<VEQDynSoftBody> body_;
    double flatnessTolerance_;
    bool usesSurfacePositions_ = false;
    bool hasConstraints_ = false, hasLines_ = false, hasResult_ = false;
    std::vector<int> fixedVertices_;
};
