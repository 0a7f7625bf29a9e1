#pragma once

#include <optional>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Shapes/Queries/VEQDynRay.h"

class VEQDynMesh;
class VEQDynShape;

/// What others attach to a shape: coarser stand-ins, a triangulation and the rays of wheels.
class VEQDynShapeMetaData {
public:
    VEQDynShapeMetaData();
    ~VEQDynShapeMetaData();
    VEQDynShapeMetaData(const VEQDynShapeMetaData&) = delete;
    VEQDynShapeMetaData& operator=(const VEQDynShapeMetaData&) = delete;

    /// Coarser shape around this one; null when there is none.
    VEQDynShape* GetBoundingShape() const { return boundingShape_.Get(); }
    /// Also places the new bounding shape, even a null one, at the origin of the shape's frame.
    void SetBoundingShape(VEQDynShape* shape);
    /// Forgets the placement too.
    void RemoveBoundingShape();

    /// Placement of the bounding shape in the shape's frame. Null until a bounding shape or a placement is set; the
    /// setters of origin and orientation do nothing until then.
    const VEQTYVTransformation* GetBoundingShapePlacement() const {
        return boundingShapePlacement_ ? &*boundingShapePlacement_ : nullptr;
    }
    void SetBoundingShapePlacement(const VEQTYVTransformation& placement) { boundingShapePlacement_ = placement; }
    void SetBoundingShapeOrigin(double x, double y, double z);
    void SetBoundingShapeOrientation(double w, double x, double y, double z);
    void SetBoundingShapeRotation(const VEQTYV3x3Matrix& rotation);

    /// Shape that stands for this one in approximate computations.
    VEQDynShape* GetApproximatedShape() const { return approximatedShape_.Get(); }
    void SetApproximatedShape(VEQDynShape* shape);

    /// The shape's last triangulation.
    VEQDynMesh* GetMesh() const { return mesh_.Get(); }
    void SetMesh(VEQDynMesh* mesh);
    void ReleaseMesh() { SetMesh(nullptr); }

    /// Rays in the shape's frame that touch what they meet, such as those of wheels.
    int GetNbRays() const { return rays_.size(); }
    /// Null for a ray that does not exist.
    const VEQDynRay* GetRay(int i) const;
    void AddRay(const VEQDynRay& ray) { rays_.push_back(ray); }
    void SetRay(int i, const VEQDynRay& ray);

private:
    VEQDynPublicRef<VEQDynShape> boundingShape_;
    std::optional<VEQTYVTransformation> boundingShapePlacement_;
    VEQDynPublicRef<VEQDynShape> approximatedShape_;
    VEQDynPublicRef<VEQDynMesh> mesh_;
    std::vector<VEQDynRay> rays_;
};
