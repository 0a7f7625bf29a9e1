#include "Shapes/Meshes/VEQDynIPolyMesh.h"

#include <limits>

#include "Shapes/Queries/VEQDynAABB.h"

VEQDynIPolyMesh::VEQDynIPolyMesh(VEQMemAllocator& allocator, int expectedVertices, int expectedTriangles)
    : VEQDynIPolySurface(allocator, expectedVertices), triangles_(allocator) {
    triangles_.Reserve(3 * std::min(expectedTriangles, std::numeric_limits<int>::max() / 3));
}

TYVDynHRESULT VEQDynIPolyMesh::AddTriangle(const int v[3], int& index) {
    index = AddTriangle(v[0], v[1], v[2]);
    return TYVDynSuccess;
}

int VEQDynIPolyMesh::AddTriangle(int a, int b, int c) {
    triangles_.Append(a);
    triangles_.Append(b);
    triangles_.Append(c);
    if (a >= 0) ++nbTriangles_;  // a negative first index is the mark of a removed triangle
    return GetNbTriangleSlots() - 1;
}

TYVDynHRESULT VEQDynIPolyMesh::RemoveTriangle(int t, unsigned char flag) {
    if (flag != 0 || !IsLiveTriangle(t)) return TYVDynFailure;
    triangles_[3 * t] = triangles_[3 * t + 1] = triangles_[3 * t + 2] = -1;
    --nbTriangles_;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynIPolyMesh::UpdateTriangle(int t, const int v[3]) {
    if (!IsLiveTriangle(t)) return TYVDynFailure;
    std::copy(v, v + 3, &triangles_[3 * t]);
    if (v[0] < 0) --nbTriangles_;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynIPolyMesh::GetTriangle(int t, int v[3]) const {
    if (!IsLiveTriangle(t)) return TYVDynFailure;
    std::copy_n(&triangles_[3 * t], 3, v);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynIPolyMesh::CreateTriangleIterator(VEQDynIPolyMeshTriangleIterator*& iterator) {
    iterator = new (GetMemAllocator()) VEQDynIPolyMeshTriangleIterator(*this);
    return iterator ? TYVDynSuccess : TYVDynFailure;
}

VEQDynIPolyMesh* VEQIPolyMeshCreator::CreatePolyMesh(int nbVertices, int nbTriangles) const {
    return new (*allocator) VEQDynIPolyMesh(*allocator, nbVertices, nbTriangles);
}

TYVDynHRESULT VEQDynComputePolyMeshBoundingBox(const VEQDynIPolyMesh& mesh, VEQDynAABB& box) {
    VEQDynAABB found;
    for (VEQDynPolySurfaceVertexCursor v(mesh); !v.IsEnd(); v.Next())
        found.Add(mesh.GetPosition(v.index));
    if (found.IsEmpty()) return TYVDynFailure;
    box = found;
    return TYVDynSuccess;
}
