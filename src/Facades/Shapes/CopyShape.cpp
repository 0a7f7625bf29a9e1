/*
 * Rebuilds engine shapes as new public shapes by way of the factory. The general MakeCopy picks
 * the overload for the shape's kind; the one for compounds calls it again for every part, so
 * nested compounds are followed to any depth, and bounding shapes are added to parts as well as to
 * the whole. Objects under construction are mostly held by NewShape, so that leaving early gives
 * them back, and release() hands the finished one to the caller.
 */
#include "Facades/Shapes/CopyShape.h"

#include <TYVDynamics/TYVDynCompound.h>
#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynMesh.h>
#include <TYVDynamics/TYVDynSphereSet.h>

#include <memory>

#include "Facades/HostValues.h"
#include "Frame/MakeObject.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynSphereSet.h"

namespace {

/// Gives a new object back unless it is handed on.
struct Releaser {
    // Not owned: the factory has to outlive every NewShape that refers to it.
    TYVDynFactory* factory;
    void operator()(TYVDynObject* object) const { factory->Release(object); }
};
// A unique_ptr does not call its deleter for null, so the result of a failed creation can be
// stored without a check.
template <class Shape>
using NewShape = std::unique_ptr<Shape, Releaser>;

// Declared ahead because the overload for compounds calls it for parts whose kind is not known
// there.
TYVDynShape* MakeCopy(TYVDynFactory& factory, const VEQDynShape& shape);

TYVDynMesh* MakeCopy(TYVDynFactory& factory, const VEQDynMesh& mesh) {
    const int nbVertices = mesh.GetPolyMesh().GetNbVertexSlots(), nbTriangles = mesh.GetNbTriangles();
    // The count is widened before it is used as a size, so 3 * 1,000,000,000 indices do not
    // overflow an int.
    std::vector<int> triangles(3 * static_cast<std::size_t>(nbTriangles));
    mesh.GetOrientedTriangles(triangles.data());
    TYVDynMesh* copy = factory.CreateMesh(nbVertices, nbTriangles, mesh.GetPolyMesh().GetPositions(), triangles.data());
    if (copy) copy->SetConvex(mesh.IsConvex());
    return copy;
}

TYVDynShape* MakeCopy(TYVDynFactory& factory, const VEQDynSphereSet& set) {
    // The factory wants one array for each coordinate, so the spheres are split up; entry i of all
    // four belongs to sphere i.
    std::vector<double> x, y, z, radii;
    for (const VEQDynSphereSet::Sphere& sphere : set.GetSpheres()) {
        x.push_back(sphere.centre.x);
        y.push_back(sphere.centre.y);
        z.push_back(sphere.centre.z);
        radii.push_back(sphere.radius);
    }
    return factory.CreateSphereSet(set.GetNbSpheres(), x.data(), y.data(), z.data(), radii.data());
}

TYVDynShape* MakeCopy(TYVDynFactory& factory, const VEQDynCompound& compound) {
    // A compound without parts comes out as null, since CreateCompound refuses a count of 0.
    NewShape<TYVDynCompound> copy(factory.CreateCompound(compound.GetNbParts()), {&factory});
    for (const VEQDynCompound::Part& part : compound.GetParts()) {
        // If the compound could not be made, the part is null too, so the next line covers both
        // failures. Returning there also gives back the compound with the parts added so far.
        const NewShape<TYVDynShape> shape(copy ? MakeCopy(factory, *part.shape) : nullptr, {&factory});
        if (!shape) return nullptr;
        double orientation[4];
        WriteOrientation(part.placement.GetMatrix(), orientation);
        // The copy's parts get no material of their own, whatever the original's had.
        copy->AddPart(shape.get(), &part.placement.GetVector().x, orientation, nullptr);
    }
    return copy.release();
}

/// With its bounding shape.
TYVDynShape* MakeCopy(TYVDynFactory& factory, const VEQDynShape& shape) {
    NewShape<TYVDynShape> copy(nullptr, {&factory});
    if (shape.GetKind() == eSphereSet) copy.reset(MakeCopy(factory, static_cast<const VEQDynSphereSet&>(shape)));
    if (shape.GetKind() == eMesh) copy.reset(MakeCopy(factory, static_cast<const VEQDynMesh&>(shape)));
    if (shape.GetKind() == eCompound) copy.reset(MakeCopy(factory, static_cast<const VEQDynCompound&>(shape)));
    // Kinds matched by none of the three tests leave the copy null and end here.
    if (!copy || !shape.GetBoundingShape()) return copy.release();

    const NewShape<TYVDynShape> bounding(
        VEQDynCreateTYVDynShapeFromVEQDynShape(factory, *shape.GetBoundingShape(), 1.0), {&factory});
    // A bounding shape that can't be made is no failure: the copy is returned without it.
    if (!bounding) return copy.release();
    const VEQTYVTransformation& placement = *shape.GetBoundingShapePlacement();
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(placement.GetMatrix());
    copy->SetBoundingShape(bounding.get());
    copy->SetBoundingShapeOrigin(placement.GetVector().x, placement.GetVector().y, placement.GetVector().z);
    copy->SetBoundingShapeOrientation(orientation.w, orientation.x, orientation.y, orientation.z);
    return copy.release();
}

}  // namespace

TYVDynMesh* CopyMesh(TYVDynFactory& factory, const VEQDynMesh& mesh) {
    return NullWithoutMemory([&] { return MakeCopy(factory, mesh); });
}

TYVDynShape* CopyShape(TYVDynFactory& factory, const VEQDynShape& shape) {
    return NullWithoutMemory([&] { return MakeCopy(factory, shape); });
}
