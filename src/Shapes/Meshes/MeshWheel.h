#pragma once

#include <optional>

#include "Shapes/VEQDynCylinder.h"

class VEQDynMesh;

/// Round wheel for which a convex mesh stands that is a prism with many sides. Rolling, it would lose speed at each
/// side that comes down, and turn aside where one end touches and the other does not.
class MeshWheel {
public:
    /// Finds none in meshes of other forms.
    explicit MeshWheel(const VEQDynMesh& mesh);

    /// Touches all sides from within, and reaches from face to face; null for other forms.
    const VEQDynCylinder* GetCylinder() const { return cylinder_ ? &*cylinder_ : nullptr; }
    /// In the frame of the mesh.
    const VEQTYVTransformation& GetPlacement() const { return placement_; }
    /// How far the corners stand out of it.
    double GetHeightOfCorners() const { return heightOfCorners_; }

private:
    bool FitTo(const VEQDynMesh& mesh, const VEQTYV3Vector& axis);

    std::optional<VEQDynCylinder> cylinder_;
    VEQTYVTransformation placement_;
    double heightOfCorners_ = 0.0;
};
