#pragma once

#include <cstddef>

#include <TYVDynamics/TYVDynHRESULT.h>

#include "Frame/Memory/ModelArray.h"
#include "Frame/VEQDynAddRefClass.h"
#include "Support/VEQTYV3Vector.h"
#include "Support/VEQTYVArray.h"

class VEQDynIPolySurfaceVertexIterator;
class VEQDynIPolySurfaceVertexNormalLayer;
class VEQDynIPolySurfaceVertexPositionLayer;

/// Vertices of a surface that can be edited. A vertex lives in a slot; a removed one frees its slot for good, so the
/// indices of the others stay valid and every reader skips the free slots.
class VEQDynIPolySurface : public VEQDynAddRefClass {
public:
    template <class T>
    using Array = VEQTYVArray<T, ModelMemory<T>>;

    /// Appends a vertex at the origin.
    TYVDynHRESULT AddVertex(int& index);
    /// Appends a vertex and returns its index.
    int AddVertex(const VEQTYV3Vector& position);
    /// Fails for a slot that is free or does not exist.
    TYVDynHRESULT RemoveVertex(int i);

    /// Number of used slots.
    int GetNbVertices() const { return nbVertices_; }
    /// Number of slots, used or free; indices run below it.
    int GetNbVertexSlots() const { return used_.Size(); }
    bool IsUsedVertex(int i) const { return i >= 0 && i < used_.Size() && used_[i] != 0; }

    /// Position of a slot that exists; not checked.
    VEQTYV3Point GetPosition(int i) const {
        const double* p = positions_.GetBuffer() + 3 * static_cast<std::ptrdiff_t>(i);
        return {p[0], p[1], p[2]};
    }
    void SetPosition(int i, const VEQTYV3Vector& position) {
        double* p = positions_.GetBuffer() + 3 * static_cast<std::ptrdiff_t>(i);
        p[0] = position.x, p[1] = position.y, p[2] = position.z;
    }
    /// Three coordinates a slot. Adding a vertex may move them.
    double* GetPositions() { return positions_.GetBuffer(); }
    const double* GetPositions() const { return positions_.GetBuffer(); }

    /// Three components a slot, pointing outward; empty unless a writer fills it.
    Array<double>& GetNormals() { return normals_; }
    const Array<double>& GetNormals() const { return normals_; }

    /// The caller releases what these make. Without memory: null and a failure.
    TYVDynHRESULT GetVertexPositionLayer(VEQDynIPolySurfaceVertexPositionLayer*& layer);
    TYVDynHRESULT GetVertexNormalLayer(VEQDynIPolySurfaceVertexNormalLayer*& layer);
    virtual TYVDynHRESULT CreateVertexIterator(VEQDynIPolySurfaceVertexIterator*& iterator);

protected:
    VEQDynIPolySurface(VEQMemAllocator& allocator, int expectedVertices);

private:
    Array<double> positions_;
    Array<double> normals_;
    Array<unsigned char> used_;
    int nbVertices_ = 0;
};

/// Reads and writes the coordinates of a surface, which it keeps alive. Indices are not checked.
class VEQDynIPolySurfaceVertexPositionLayer final : public VEQDynAddRefClass {
public:
    explicit VEQDynIPolySurfaceVertexPositionLayer(VEQDynIPolySurface& surface);

    TYVDynHRESULT GetPosition(int i, double& x, double& y, double& z) const;
    TYVDynHRESULT SetPosition(int i, double x, double y, double z);

private:
    ~VEQDynIPolySurfaceVertexPositionLayer() override { surface_.Release(); }

    VEQDynIPolySurface& surface_;
};

/// Reads the vertex normals of a surface, which it keeps alive.
class VEQDynIPolySurfaceVertexNormalConstLayer : public VEQDynAddRefClass {
public:
    explicit VEQDynIPolySurfaceVertexNormalConstLayer(VEQDynIPolySurface& surface);

    /// Fails when the surface holds no normal for the vertex.
    TYVDynHRESULT GetNormal(int i, VEQTYV3Vector& normal) const;

protected:
    ~VEQDynIPolySurfaceVertexNormalConstLayer() override { surface_.Release(); }

    VEQDynIPolySurface& surface_;
};

/// Writes them too.
class VEQDynIPolySurfaceVertexNormalLayer final : public VEQDynIPolySurfaceVertexNormalConstLayer {
public:
    using VEQDynIPolySurfaceVertexNormalConstLayer::VEQDynIPolySurfaceVertexNormalConstLayer;

    /// Makes room for the normals of all slots, zero at first. Fails for a slot that does not exist.
    TYVDynHRESULT SetNormal(int i, const VEQTYV3Vector& normal);
};

/// Walks over the used vertices: `for (VEQDynPolySurfaceVertexCursor v(surface); !v.IsEnd(); v.Next())`.
struct VEQDynPolySurfaceVertexCursor {
    explicit VEQDynPolySurfaceVertexCursor(const VEQDynIPolySurface& walked) : surface(&walked) { SkipFree(); }

    void Begin() {
        index = 0;
        SkipFree();
    }
    bool IsEnd() const { return index >= surface->GetNbVertexSlots(); }
    void Next() {
        if (!IsEnd()) ++index;
        SkipFree();
    }
    void SkipFree() {
        while (!IsEnd() && !surface->IsUsedVertex(index))
            ++index;
    }

    const VEQDynIPolySurface* surface;
    int index = 0;
};

/// The same walk as a counted object. It does not keep the surface alive.
class VEQDynIPolySurfaceVertexIterator final : public VEQDynAddRefClass {
public:
    explicit VEQDynIPolySurfaceVertexIterator(const VEQDynIPolySurface& surface)
        : VEQDynAddRefClass(surface.GetMemAllocator()), cursor_(surface) {}

    void Begin() { cursor_.Begin(); }
    bool IsEnd() const { return cursor_.IsEnd(); }
    void Next() { cursor_.Next(); }
    int GetIndex() const { return cursor_.index; }

private:
    VEQDynPolySurfaceVertexCursor cursor_;
};
