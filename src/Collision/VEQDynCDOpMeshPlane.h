#pragma once

#include <vector>

#include "Collision/VEQDynCollisionDetectionOp.h"
#include "Shapes/Queries/VEQDynBoxTree.h"

/// A mesh, convex or not, against a plane, which bounds a half-space: its vertices below the plane are the contacts.
class VEQDynCDOpMeshPlane final : public VEQDynCollisionDetectionOp {
public:
    using VEQDynCollisionDetectionOp::VEQDynCollisionDetectionOp;

private:
    void ComputeProximity() override;
    TYVDynHRESULT ComputeContacts() override;
    void TouchVertex(int vertex, const VEQTYV3Vector& position);

    const VEQDynMesh& Mesh() const;

    VEQTYVTransformation relative_;       // of the mesh in the frame of the plane
    std::vector<unsigned> seenVertices_;  // number of the run that has last seen each: triangles share them
    unsigned run_ = 0;
};
