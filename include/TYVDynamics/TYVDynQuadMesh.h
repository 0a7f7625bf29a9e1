#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynQuadMesh;

/// Surface of quadrilaterals, for cloth: bodies pass through it. Indices are not checked.
class TYVDynQuadMesh final : public TYVDynShape {
public:
    using Implementation = VEQDynQuadMesh;
    TYVDynQuadMesh(VEQDynQuadMesh& implementation, TYVDynFactory& factory);

    virtual int GetNbVertices() const;
    virtual int GetNbQuads() const;
    virtual void GetVertexPosition(int i, double position[3]) const;
    /// Four vertices in order around the quad.
    virtual void GetQuad(int i, int vertices[4]) const;
    /// To be called before normals are read, when the vertices have moved.
    virtual void ComputeNormals();
    /// Sum over the quads around the vertex, four times their area long.
    virtual void GetVertexNormal(int i, double normal[3]) const;
    /// Two triangles a quad. The caller deletes the three arrays with `delete[]`. Each corner of a triangle is given as
    /// the index of its x in the positions, three times the number of the vertex.
    virtual void GetTriangulation(int& nbVertices, int& nbTriangles, double** positions, double** normals,
                                  int** triangles) const;
    virtual VEQDynQuadMesh* GetTYVDynQuadMeshImpl() const;
};
