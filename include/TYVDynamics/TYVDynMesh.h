#pragma once

#include <TYVDynamics/TYVDynShape.h>

class TYVDynRealMatrix;
class VEQDynMesh;

/// Surface of triangles, or, with the convex flag, the solid that it encloses.
///
/// A new mesh is taken for convex, which is fast: call `SetConvex(false)` for any other. Triangles run
/// counter-clockwise seen from outside, which is where normals point. A closed mesh of which some run the other way
/// weighs and floats as it should, but counts as a mere surface where things touch it. Operations that return a code
/// give `outOfRange` when they fail. Depths in one that is not convex are those of the way out, along a hole: take
/// convex parts for them.
class TYVDynMesh final : public TYVDynShape {
public:
    using Implementation = VEQDynMesh;
    TYVDynMesh(VEQDynMesh& implementation, TYVDynFactory& factory);

    virtual int GetNbVertices() const;
    virtual int GetNbTriangles() const;
    virtual TYVDynHRESULT GetVertex(int i, double position[3]) const;
    virtual TYVDynHRESULT GetTriangle(int i, int vertices[3]) const;
    /// Three coordinates a vertex.
    virtual TYVDynHRESULT GetVertices(double* positions) const;
    /// Three vertices a triangle.
    virtual TYVDynHRESULT GetTriangles(int* triangles) const;

    /// Normal of the triangle with these vertices; zero when there is none.
    virtual TYVDynHRESULT GetTriangleNormal(const int vertices[3], double normal[3]) const;
    virtual TYVDynHRESULT GetTriangleNormalByIndex(int i, double normal[3]) const;
    virtual TYVDynHRESULT GetEdgeNormal(int a, int b, double normal[3]) const;
    virtual TYVDynHRESULT GetVertexNormal(int i, double normal[3]) const;
    /// Three components a vertex.
    virtual TYVDynHRESULT GetVertexNormals(double* normals) const;

    virtual VEQDynMesh& GetTYVDynMeshImpl() const;
    virtual void SetConvex(bool isConvex);
    virtual bool IsConvex() const;

    /// Distances on a grid of this spacing, for fast contacts with surfaces that are not convex.
    virtual TYVDynHRESULT ComputeDistanceField(double cellSize);
    virtual TYVDynHRESULT SaveDistanceField(const char* path) const;
    virtual TYVDynHRESULT LoadDistanceField(const char* path);
    /// Prepare searches for what lies within a margin of a point; all triangles or vertices without a list.
    virtual void BuildTriangleSpatialHash(double margin, int count = 0, const int* triangles = nullptr);
    virtual void BuildVertexSpatialHash(double margin, int stamp, int count = 0, const int* vertices = nullptr);

    /// Null stands for the origin.
    virtual TYVDynHRESULT SetVertexPosition(int i, const double position[3]);

    /// Projects the vertices into the unit square; two numbers a vertex.
    virtual void ComputeTextureCoordinates(bool swap, bool flipV);
    virtual TYVDynHRESULT GetTextureCoordinates(double* coordinates) const;

    virtual double ComputeArea() const;
    virtual double ComputeBorderLength() const;
    /// The border is known once its loops have been computed; the first loop is the longest.
    virtual bool IsBorderVertex(int i) const;
    virtual bool IsOnFirstBorderLoop(int i) const;
    /// Whether no normal differs from the first one by more than a cosine of 1 − tolerance.
    virtual bool CheckFlatness(double tolerance) const;
    virtual void ComputeBorderLoops();
    /// Loops count from 1; 0 inside the surface, −1 as long as they are not computed.
    virtual int GetBorderLoopOfVertex(int i) const;
    virtual int GetNbBorderLoops() const;

    /// Two matrices that go with the mesh; null for none.
    virtual TYVDynRealMatrix* GetFirstLinkedObject() const;
    virtual TYVDynRealMatrix* GetSecondLinkedObject() const;
    virtual void SetLinkedObjects(TYVDynRealMatrix* first, TYVDynRealMatrix* second);

    /// Without vertices the minimum is (1, 1, 1) and the maximum (−1, −1, −1).
    virtual void GetAABB(double min[3], double max[3]) const;
};

extern "C" {
/// New mesh of a sphere, box, cylinder or capsule, or a copy of a mesh; the host's to release. No triangle lies deeper
/// below a round surface than the tolerance, as far as 720 vertices on a circle allow, and no edge is longer than the
/// length, but for those across the squares of a box; 0 sets no limit. Null for other shapes.
TYVDynMesh* CreateTYVDynMeshFromTYVDynShape(TYVDynFactory& factory, TYVDynShape& shape, double tolerance = 1e-14,
                                            double maxEdgeLength = 0.0);
}
