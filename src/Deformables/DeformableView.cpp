#include "Deformables/DeformableView.h"

VEQTYVTransformation DeformableView::See(const VEQDynPositionable& other) const {
    VEQTYVTransformation seen = placement.Inverse() * other.GetTransformation();
    seen.SetVector(1.0 / scale * seen.GetVector());
    return seen;
}

void DeformableView::Place(VEQDynPositionable& other, const VEQTYVTransformation& seen) const {
    const VEQTYVTransformation world = placement * VEQTYVTransformation(scale * seen.GetVector(), seen.GetMatrix());
    const VEQTYV3Vector position = world.GetVector();
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(world.GetMatrix());
    other.SetPosition(position.x, position.y, position.z);
    other.SetOrientation(orientation);
}
