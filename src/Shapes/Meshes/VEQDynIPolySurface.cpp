#include "Shapes/Meshes/VEQDynIPolySurface.h"

#include <limits>

VEQDynIPolySurface::VEQDynIPolySurface(VEQMemAllocator& allocator, int expectedVertices)
    : VEQDynAddRefClass(allocator), positions_(allocator), normals_(allocator), used_(allocator) {
    positions_.Reserve(3 * std::min(expectedVertices, std::numeric_limits<int>::max() / 3));
    used_.Reserve(expectedVertices);
}

TYVDynHRESULT VEQDynIPolySurface::AddVertex(int& index) {
    index = AddVertex(VEQTYV3Vector());
    return TYVDynSuccess;
}

int VEQDynIPolySurface::AddVertex(const VEQTYV3Vector& position) {
    positions_.Append(position.x);
    positions_.Append(position.y);
    positions_.Append(position.z);
    used_.Append(1);
    ++nbVertices_;
    return used_.Size() - 1;
}

TYVDynHRESULT VEQDynIPolySurface::RemoveVertex(int i) {
    if (!IsUsedVertex(i)) return TYVDynFailure;
    used_[i] = 0;
    SetPosition(i, VEQTYV3Vector());
    --nbVertices_;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynIPolySurface::GetVertexPositionLayer(VEQDynIPolySurfaceVertexPositionLayer*& layer) {
    layer = new (GetMemAllocator()) VEQDynIPolySurfaceVertexPositionLayer(*this);
    return layer ? TYVDynSuccess : TYVDynFailure;
}

TYVDynHRESULT VEQDynIPolySurface::GetVertexNormalLayer(VEQDynIPolySurfaceVertexNormalLayer*& layer) {
    layer = new (GetMemAllocator()) VEQDynIPolySurfaceVertexNormalLayer(*this);
    return layer ? TYVDynSuccess : TYVDynFailure;
}

TYVDynHRESULT VEQDynIPolySurface::CreateVertexIterator(VEQDynIPolySurfaceVertexIterator*& iterator) {
    iterator = new (GetMemAllocator()) VEQDynIPolySurfaceVertexIterator(*this);
    return iterator ? TYVDynSuccess : TYVDynFailure;
}

VEQDynIPolySurfaceVertexPositionLayer::VEQDynIPolySurfaceVertexPositionLayer(VEQDynIPolySurface& surface)
    : VEQDynAddRefClass(surface.GetMemAllocator()), surface_(surface) {
    surface_.AddRef();
}

TYVDynHRESULT VEQDynIPolySurfaceVertexPositionLayer::GetPosition(int i, double& x, double& y, double& z) const {
    const VEQTYV3Point p = surface_.GetPosition(i);
    x = p.x, y = p.y, z = p.z;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynIPolySurfaceVertexPositionLayer::SetPosition(int i, double x, double y, double z) {
    surface_.SetPosition(i, {x, y, z});
    return TYVDynSuccess;
}

VEQDynIPolySurfaceVertexNormalConstLayer::VEQDynIPolySurfaceVertexNormalConstLayer(VEQDynIPolySurface& surface)
    : VEQDynAddRefClass(surface.GetMemAllocator()), surface_(surface) {
    surface_.AddRef();
}

TYVDynHRESULT VEQDynIPolySurfaceVertexNormalConstLayer::GetNormal(int i, VEQTYV3Vector& normal) const {
    const auto& normals = surface_.GetNormals();
    if (i < 0 || i >= normals.Size() / 3) return TYVDynFailure;
    const double* n = normals.GetBuffer() + 3 * static_cast<std::ptrdiff_t>(i);
    normal = {n[0], n[1], n[2]};
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynIPolySurfaceVertexNormalLayer::SetNormal(int i, const VEQTYV3Vector& normal) {
    const int nbSlots = surface_.GetNbVertexSlots();
    if (i < 0 || i >= nbSlots) return TYVDynFailure;
    auto& normals = surface_.GetNormals();
    if (normals.Size() < 3 * nbSlots) normals.Resize(3 * nbSlots, 0.0);
    double* n = normals.GetBuffer() + 3 * static_cast<std::ptrdiff_t>(i);
    n[0] = normal.x, n[1] = normal.y, n[2] = normal.z;
    return TYVDynSuccess;
}
