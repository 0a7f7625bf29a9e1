/*
 * Lets the host supply its own shapes, which are kept in the engine's custom shape and can be
 * looked up there by name or index.
 */
#include <TYVDynamics/TYVDynCustomShape.h>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynCustomShape.h"

TYVDynCustomShape* TYVDynFactory::CreateCustomShape(VEQTYVExternalShape* externalShape, int* error) {
    TYVDynCustomShape* shape = Create<TYVDynCustomShape>(allocator_, externalShape);
    // There is no check beforehand; a failed creation is reported as not built.
    if (!shape) {
        Refuse(error, TYVDynCreateError_NotBuilt);
    } else if (externalShape) {
        // The tolerance is taken from the first external shape once, at creation. Without one, the
        // new shape keeps the tolerance it was made with.
        shape->GetTYVDynShapeImpl()->SetContactTolerance(externalShape->GetContactTolerance());
    }
    return shape;
}

TYVDynCustomShape::TYVDynCustomShape(VEQDynCustomShape& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

VEQTYVExternalShape* TYVDynCustomShape::GetExternalShape(const char* name) const {
    return GetTYVDynCustomShapeImpl()->GetExternalShape(name);
}

VEQTYVExternalShape* TYVDynCustomShape::GetExternalShapeByIndex(int i) const {
    return GetTYVDynCustomShapeImpl()->GetExternalShapeByIndex(i);
}

int TYVDynCustomShape::GetNbExternalShapes() const {
    return GetTYVDynCustomShapeImpl()->GetNbExternalShapes();
}

// Goes straight to the engine, without setting the contact tolerance as creation does.
void TYVDynCustomShape::AddExternalShape(VEQTYVExternalShape* shape) {
    GetTYVDynCustomShapeImpl()->AddExternalShape(shape);
}

VEQDynCustomShape* TYVDynCustomShape::GetTYVDynCustomShapeImpl() const {
    return static_cast<VEQDynCustomShape*>(GetImplementation());
}
