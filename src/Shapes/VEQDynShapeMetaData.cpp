/*
 * Keeps what is attached to a shape consistent as it changes. The bounding shape and its placement
 * are separate members, but setting or removing the shape also resets the placement. Origin,
 * orientation and rotation only edit a placement that is already there.
 */
#include "Shapes/VEQDynShapeMetaData.h"

#include "Shapes/Meshes/VEQDynMesh.h"

VEQDynShapeMetaData::VEQDynShapeMetaData() = default;
VEQDynShapeMetaData::~VEQDynShapeMetaData() = default;

void VEQDynShapeMetaData::SetBoundingShape(VEQDynShape* shape) {
    boundingShape_ = VEQDynPublicRef<VEQDynShape>(shape);
    // Set the shape first and its placement afterwards, since a placement given earlier is
    // overwritten here.
    boundingShapePlacement_ = VEQTYVTransformation();
}

void VEQDynShapeMetaData::RemoveBoundingShape() {
    boundingShape_.Reset();
    boundingShapePlacement_.reset();
}

void VEQDynShapeMetaData::SetBoundingShapeOrigin(double x, double y, double z) {
    if (boundingShapePlacement_) boundingShapePlacement_->SetVector({x, y, z});
}

void VEQDynShapeMetaData::SetBoundingShapeOrientation(double w, double x, double y, double z) {
    if (boundingShapePlacement_) boundingShapePlacement_->SetOrientation(w, x, y, z);
}

void VEQDynShapeMetaData::SetBoundingShapeRotation(const VEQTYV3x3Matrix& rotation) {
    if (boundingShapePlacement_) boundingShapePlacement_->SetMatrix(rotation);
}

void VEQDynShapeMetaData::SetApproximatedShape(VEQDynShape* shape) {
    approximatedShape_ = VEQDynPublicRef<VEQDynShape>(shape);
}

void VEQDynShapeMetaData::SetMesh(VEQDynMesh* mesh) {
    mesh_ = VEQDynPublicRef<VEQDynMesh>(mesh);
}

const VEQDynRay* VEQDynShapeMetaData::GetRay(int i) const {
    return i >= 0 && i < GetNbRays() ? &rays_[i] : nullptr;
}

void VEQDynShapeMetaData::SetRay(int i, const VEQDynRay& ray) {
    // GetRay does the range check, so an index outside the list changes nothing; AddRay is what
    // makes the list longer.
    if (GetRay(i)) rays_[i] = ray;
}
