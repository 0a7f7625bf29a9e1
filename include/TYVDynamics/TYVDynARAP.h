#pragma once

#include <TYVDynamics/TYVDynObject.h>

class TYVDynMesh;
class VEQDynARAP;

/// Lays a surface flat with as little distortion as possible, as for a pattern of cloth or sheet metal.
///
/// It starts from a first plan: a mesh with the vertices and triangles of the surface, whose x and y say where about
/// they belong. Triangles that the plan has mirrored stay mirrored.
///
///     TYVDynARAP* unfolding = factory->CreateARAP(surface, plan, 1.0, 1e-6);
///     unfolding->Compute(100);
///     unfolding->GetResult(&xy);  // two numbers a vertex
class TYVDynARAP final : public TYVDynObject {
public:
    using Implementation = VEQDynARAP;
    TYVDynARAP(VEQDynARAP& implementation, TYVDynFactory& factory);

    /// Largest difference of the cosines between normals, from 1.
    virtual void SetFlatnessTolerance(double tolerance);
    /// Fixed vertices stand where the surface has them, seen from above, instead of where the plan has them.
    virtual void SetUseInputPositions(bool use);

    // The weights of fixed vertices count for nothing: they stay exactly where they are. Without any the first vertex
    // is fixed.

    virtual void AddFixedVertex(int vertex, double weight);
    virtual void AddFixedVertices(int count, const int* vertices, double weight);
    virtual void FixBorderVertices(double weight);
    virtual void FixFirstBorderLoop(double weight);

    /// Keeps the edges of the longest border at their length.
    virtual void AddBorderEdgeConstraints(double weight);
    /// Weighs all triangles; else each counts 1.
    virtual void BuildConstraints(double weight);
    /// Weighs one triangle. The others then need weights of their own, too.
    virtual void AddTriangleConstraint(int triangle, double weight);
    /// Keeps three vertices or more on a line; none moves farther than this in an iteration.
    virtual void AddLineConstraint(int count, const int* vertices, double weight, double largestMove);

    /// Of the surface and of the result, or of the plan while there is none, and the relative difference.
    virtual void CompareArea(double* input, double* result, double* relative) const;
    virtual void CompareBorderLength(double* input, double* result, double* relative) const;

    /// 0, or 1 when it fails. Each call starts from the plan again.
    virtual int Compute(int iterations);
    virtual bool IsResultFlat() const;

    virtual TYVDynMesh* GetInputMesh() const;
    virtual TYVDynMesh* GetFlatMesh() const;
    /// Writes x and y of each vertex into the array.
    virtual void GetResult(double** out) const;
    /// Stays the unfolding's.
    virtual TYVDynMesh* GetResultMesh() const;

    virtual VEQDynARAP* GetTYVDynARAPImpl() const;
};
