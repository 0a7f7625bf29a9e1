#pragma once

#include <optional>

#include "Shapes/RoundSolid.h"
#include "Shapes/VEQDynCylinder.h"

class VEQDynMesh;

/// Round wheel for which a convex mesh stands that looks turned, with many sides: a prism, or one with chamfered or
/// rounded rims. Rolling, it would lose speed at each side that comes down, and turn aside where one end touches and
/// the other does not.
class MeshWheel {
public:
    /// Finds none in meshes of other forms.
    explicit MeshWheel(const VEQDynMesh& mesh);

    /// Touches all sides from within, and reaches from face to face; its axis is z. Null for other forms.
    const VEQDynShape* GetShape() const;
    /// Of its widest ring.
    double GetRadius() const { return radius_; }
    /// In the frame of the mesh.
    const VEQTYVTransformation& GetPlacement() const { return placement_; }
    /// How far the corners stand out of it.
    double GetHeightOfCorners() const { return heightOfCorners_; }

private:
    bool FitTo(const VEQDynMesh& mesh, const VEQTYV3Vector& axis);

    std::optional<VEQDynCylinder> cylinder_;
    std::optional<RoundSolid> solid_;  // of another form
    VEQTYVTransformation placement_;
    double radius_ = 0.0;
    double heightOfCorners_ = 0.0;
};
