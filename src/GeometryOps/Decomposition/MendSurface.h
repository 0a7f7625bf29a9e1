#pragma once

#include "GeometryOps/Decomposition/TriangleNeighbours.h"

/// Makes one surface of triangles as files hold them. Open borders are joined where their vertices stand in the same
/// places, to the tolerance, also where one side has more vertices than the other. Triangles that repeat another one
/// are left out. Gives for each vertex the one that stands for it now.
std::vector<int> MendSurface(const std::vector<VEQTYV3Vector>& vertices, std::vector<IndexTriangle>& triangles,
                             double tolerance);
