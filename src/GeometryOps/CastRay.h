#pragma once

#include <optional>

#include <TYVDynamics/TYVDynHRESULT.h>

#include "Support/VEQTYV3Vector.h"

class VEQDynBox;
class VEQDynCapsule;
class VEQDynCylinder;
class VEQDynHeightField;
class VEQDynMesh;
class VEQDynPlane;
class VEQDynShape;
class VEQDynSphere;

/// Where a ray meets a shape, in the frame of the shape.
struct VEQDynRayHit {
    double distance = 0.0;  // from the origin of the ray
    VEQTYV3Vector point;
    VEQTYV3Vector normal;  // of the surface, outward, unit length
    int element = 0;       // feature of the shape
};

/// Half line in the frame of a shape.
struct VEQDynUnitRay {
    VEQTYV3Vector origin;
    VEQTYV3Vector direction;  // unit length

    VEQTYV3Vector GetPoint(double distance) const { return origin + direction * distance; }
};

// First hit of a ray with a shape. An origin within the tolerance of the surface hits it there.

// Solids: from an origin deeper inside, the hit is where the ray leaves.
std::optional<VEQDynRayHit> CastRay(const VEQDynSphere& sphere, const VEQDynUnitRay& ray, double tolerance);
/// A ray that passes the box within the tolerance hits its edge.
std::optional<VEQDynRayHit> CastRay(const VEQDynBox& box, const VEQDynUnitRay& ray, double tolerance);
std::optional<VEQDynRayHit> CastRay(const VEQDynCylinder& cylinder, const VEQDynUnitRay& ray, double tolerance);
std::optional<VEQDynRayHit> CastRay(const VEQDynCapsule& capsule, const VEQDynUnitRay& ray, double tolerance);

/// Any origin in the solid below the plane is a hit.
std::optional<VEQDynRayHit> CastRay(const VEQDynPlane& plane, const VEQDynUnitRay& ray, double tolerance);

// Surfaces: a ray that passes the border within the tolerance hits it.

/// Only where the surface faces the ray, so a ray from inside a closed mesh hits nothing.
std::optional<VEQDynRayHit> CastRay(const VEQDynMesh& mesh, const VEQDynUnitRay& ray, double tolerance);
/// From above and from below; the normal points upward.
std::optional<VEQDynRayHit> CastRay(const VEQDynHeightField& field, const VEQDynUnitRay& ray, double tolerance);

/// Tolerance that suits a shape and the place from where a ray is cast at it.
double GetRayTolerance(const VEQDynShape& shape, const VEQTYV3Vector& origin);

/// Whether a shape is of one of these kinds, another convex solid or a compound.
bool CanBeHit(const VEQDynShape& shape);

/// The same for a shape of any of these kinds, for other convex solids and for compounds of them, where every part is
/// tested with the tolerance that suits it when that is larger: `coarsest`, if given, then rises to it. Fails for other
/// shapes and parts, and for a ray without direction.
TYVDynHRESULT CastRay(const VEQDynShape& shape, const VEQDynUnitRay& ray, double tolerance,
                      std::optional<VEQDynRayHit>& hit, double* coarsest = nullptr);
