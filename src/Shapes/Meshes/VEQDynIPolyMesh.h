#pragma once

#include "Shapes/Meshes/VEQDynIPolySurface.h"

class VEQDynIPolyMeshTriangleIterator;
struct VEQDynAABB;

/// Triangle mesh that can be edited: the form in which meshes travel between host, factory, operators and shapes.
/// A removed triangle leaves its slot behind, so the indices of the others stay valid.
class VEQDynIPolyMesh : public VEQDynIPolySurface {
public:
    /// The expected numbers only reserve room.
    VEQDynIPolyMesh(VEQMemAllocator& allocator, int expectedVertices, int expectedTriangles);

    /// Takes any vertex indices, also of vertices that do not exist.
    TYVDynHRESULT AddTriangle(const int v[3], int& index);
    /// Appends a triangle and returns its index.
    int AddTriangle(int a, int b, int c);
    /// Fails for a triangle that does not exist and for a non-zero flag.
    TYVDynHRESULT RemoveTriangle(int t, unsigned char flag = 0);
    TYVDynHRESULT UpdateTriangle(int t, const int v[3]);
    TYVDynHRESULT GetTriangle(int t, int v[3]) const;

    /// Number of triangles that are not removed.
    int GetNbTriangles() const { return nbTriangles_; }
    /// Number of slots, removed triangles included; indices run below it.
    int GetNbTriangleSlots() const { return triangles_.Size() / 3; }
    bool IsLiveTriangle(int t) const { return t >= 0 && t < GetNbTriangleSlots() && triangles_[3 * t] >= 0; }

    /// Three vertex indices a slot; −1, −1, −1 where the triangle is removed. Adding a triangle may move them.
    const int* GetTriangles() const { return triangles_.GetBuffer(); }

    virtual TYVDynHRESULT CreateTriangleIterator(VEQDynIPolyMeshTriangleIterator*& iterator);

private:
    Array<int> triangles_;
    int nbTriangles_ = 0;
};

/// Makes poly meshes from one allocator.
struct VEQIPolyMeshCreator {
    VEQMemAllocator* allocator = nullptr;

    /// Empty mesh with room for the given numbers, the caller's to release; null without memory.
    VEQDynIPolyMesh* CreatePolyMesh(int nbVertices, int nbTriangles) const;
};

/// Walks over the triangles that are not removed: `for (VEQDynPolyMeshTriangleCursor t(mesh); !t.IsEnd(); t.Next())`.
struct VEQDynPolyMeshTriangleCursor {
    explicit VEQDynPolyMeshTriangleCursor(const VEQDynIPolyMesh& walked) : mesh(&walked) { SkipRemoved(); }

    void Begin() {
        index = 0;
        SkipRemoved();
    }
    bool IsEnd() const { return index >= mesh->GetNbTriangleSlots(); }
    void Next() {
        if (!IsEnd()) ++index;
        SkipRemoved();
    }
    /// Moves to the first triangle at or after the index.
    void SkipRemoved() {
        while (!IsEnd() && !mesh->IsLiveTriangle(index))
            ++index;
    }

    const VEQDynIPolyMesh* mesh;
    int index = 0;
};

/// The same walk as a counted object. It does not keep the mesh alive.
class VEQDynIPolyMeshTriangleIterator final : public VEQDynAddRefClass {
public:
    explicit VEQDynIPolyMeshTriangleIterator(const VEQDynIPolyMesh& mesh)
        : VEQDynAddRefClass(mesh.GetMemAllocator()), cursor_(mesh) {}

    void Begin() { cursor_.Begin(); }
    bool IsEnd() const { return cursor_.IsEnd(); }
    void Next() { cursor_.Next(); }
    int GetIndex() const { return cursor_.index; }
    int GetTriangleIndex() const { return cursor_.index; }
    int GetCurrent() const { return cursor_.index; }

private:
    VEQDynPolyMeshTriangleCursor cursor_;
};

/// Box of the used vertices. Fails when there is none whose coordinates are numbers; the box then stays as it was.
TYVDynHRESULT VEQDynComputePolyMeshBoundingBox(const VEQDynIPolyMesh& mesh, VEQDynAABB& box);
