#pragma once

#include <vector>

#include "Support/VEQTYV3Vector.h"
#include "Support/VEQTYVArray.h"

class VEQDynMesh;

/// What soft bodies and cloths ask of their meshes.
class VEQDynSoftBodyServices {
public:
    /// Appends every edge once, the lower vertex to the first list.
    static void GetAllEdgesIndices(const VEQDynMesh* mesh, VEQTYVArray<int>& firstVertices,
                                   VEQTYVArray<int>& secondVertices);
    /// The vertices c and d across an edge between two triangles. With a list they both have to be in it.
    static bool GetOppositeVertices(const VEQDynMesh* mesh, int a, int b, int& c, int& d, int count, const int* list);

    /// Parts of a triangle's area around its corners: what lies nearest to each, or, in an obtuse one, on its side of
    /// the middle of the edges (Meyer et al., Discrete Differential-Geometry Operators for Triangulated 2-Manifolds,
    /// 2003).
    static void DivideArea(const VEQTYV3Vector (&p)[3], double (&areas)[3]);
    /// Density times the area around each vertex. Without a list for all triangles; vertices without area keep their
    /// mass.
    static void ComputeVertexMasses(double density, const VEQDynMesh& mesh, int triangleCount, const int* triangles,
                                    double* masses);

    /// Divides the mesh's box into cells and says in which one each vertex and each triangle lies. False for a mesh
    /// that is flat along two axes.
    static bool ComputeCellIndices(const VEQDynMesh* mesh, int divisions, std::vector<int>& triangleCells,
                                   std::vector<int>& vertexCells, int& cellCount);
    /// For each cell whether its triangles do not all face one side, so that they may fold onto each other.
    static std::vector<char> CheckOneSidedCells(const VEQDynMesh& mesh, const std::vector<int>& triangleCells,
                                                int cellCount);
    /// The same for one cell; −1: for the whole mesh.
    static bool CheckOneSidedCell(const VEQDynMesh* mesh, int cell, const std::vector<int>& triangleCells);
};
