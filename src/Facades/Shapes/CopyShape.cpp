#include "Facades/Shapes/CopyShape.h"

#include <TYVDynamics/TYVDynCompound.h>
#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynMesh.h>
#include <TYVDynamics/TYVDynSphereSet.h>

#include "Facades/HostValues.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynSphereSet.h"

namespace {

TYVDynShape* CopySphereSet(TYVDynFactory& factory, const VEQDynSphereSet& set) {
    std::vector<double> x, y, z, radii;
    for (const VEQDynSphereSet::Sphere& sphere : set.GetSpheres()) {
        x.push_back(sphere.centre.x);
        y.push_back(sphere.centre.y);
        z.push_back(sphere.centre.z);
        radii.push_back(sphere.radius);
    }
    return factory.CreateSphereSet(set.GetNbSpheres(), x.data(), y.data(), z.data(), radii.data());
}

TYVDynShape* CopyCompound(TYVDynFactory& factory, const VEQDynCompound& compound) {
    TYVDynCompound* copy = factory.CreateCompound(compound.GetNbParts());
    for (const VEQDynCompound::Part& part : compound.GetParts()) {
        TYVDynShape* shape = copy ? CopyShape(factory, *part.shape) : nullptr;
        if (!shape) {
            factory.Release(copy);
            return nullptr;
        }
        double orientation[4];
        WriteOrientation(part.placement.GetMatrix(), orientation);
        copy->AddPart(shape, &part.placement.GetVector().x, orientation, nullptr);
        factory.Release(shape);
    }
    return copy;
}

}  // namespace

TYVDynMesh* CopyMesh(TYVDynFactory& factory, const VEQDynMesh& mesh) {
    const int nbVertices = mesh.GetPolyMesh().GetNbVertexSlots(), nbTriangles = mesh.GetNbTriangles();
    std::vector<int> triangles(3 * static_cast<std::size_t>(nbTriangles));
    mesh.GetOrientedTriangles(triangles.data());
    TYVDynMesh* copy = factory.CreateMesh(nbVertices, nbTriangles, mesh.GetPolyMesh().GetPositions(), triangles.data());
    if (copy) copy->SetConvex(mesh.IsConvex());
    return copy;
}

TYVDynShape* CopyShape(TYVDynFactory& factory, const VEQDynShape& shape) {
    TYVDynShape* copy = nullptr;
    if (shape.GetKind() == eSphereSet) copy = CopySphereSet(factory, static_cast<const VEQDynSphereSet&>(shape));
    if (shape.GetKind() == eMesh) copy = CopyMesh(factory, static_cast<const VEQDynMesh&>(shape));
    if (shape.GetKind() == eCompound) copy = CopyCompound(factory, static_cast<const VEQDynCompound&>(shape));
    if (!copy || !shape.GetBoundingShape()) return copy;

    TYVDynShape* bounding = VEQDynCreateTYVDynShapeFromVEQDynShape(factory, *shape.GetBoundingShape(), 1.0);
    if (!bounding) return copy;
    const VEQTYVTransformation& placement = *shape.GetBoundingShapePlacement();
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(placement.GetMatrix());
    copy->SetBoundingShape(bounding);
    copy->SetBoundingShapeOrigin(placement.GetVector().x, placement.GetVector().y, placement.GetVector().z);
    copy->SetBoundingShapeOrientation(orientation.w, orientation.x, orientation.y, orientation.z);
    factory.Release(bounding);
    return copy;
}
