#include "GeometryOps/CastRay.h"

#include <limits>

#include "GeometryOps/VEQDynCSOSimplex.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "Support/Numbers.h"

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

struct Crossing {
    double distance;
    int element;
};

/// The part of a whole line that lies in a convex solid. It begins as all of the line and is cut down to what lies in
/// each of the solids whose intersection the shape is.
struct Stretch {
    Crossing in{-infinity, 0};
    Crossing out{infinity, 0};

    void Cut(const Crossing& first, const Crossing& last) {
        if (first.distance > in.distance) in = first;
        if (last.distance < out.distance) out = last;
    }
    void Clear() { in.distance = infinity; }

    /// Cuts to −half ≤ x ≤ half for a coordinate that begins with x and changes by dx a unit of distance.
    void CutToSlab(double x, double dx, double half, int lowerElement, int upperElement) {
        if (dx == 0.0) {
            if (std::abs(x) > half) Clear();
        } else if (dx > 0.0) {
            Cut({(-half - x) / dx, lowerElement}, {(half - x) / dx, upperElement});
        } else {
            Cut({(half - x) / dx, upperElement}, {(-half - x) / dx, lowerElement});
        }
    }

    /// The crossing that a ray from distance 0 hits.
    std::optional<Crossing> FindHit(double tolerance) const {
        if (!(in.distance <= out.distance) || out.distance < -tolerance) return std::nullopt;
        const Crossing& hit = in.distance > -tolerance ? in : out;
        return Crossing{std::max(hit.distance, 0.0), hit.element};
    }
};

/// Distance along the ray to its point nearest to the origin of the frame. Counted from there the numbers stay small,
/// however far away the ray begins.
double GetDistanceToMiddle(const VEQDynUnitRay& ray) {
    return -Dot(ray.origin, ray.direction);
}

VEQDynRayHit MakeHit(const VEQDynUnitRay& ray, const Crossing& crossing, const VEQTYV3Vector& normal) {
    return {crossing.distance, ray.GetPoint(crossing.distance), normal, crossing.element};
}

}  // namespace

std::optional<VEQDynRayHit> CastRay(const VEQDynPlane&, const VEQDynUnitRay& ray, double tolerance) {
    double distance = 0.0;
    if (ray.origin.z >= tolerance) {
        if (ray.direction.z > -1e-15) return std::nullopt;
        distance = -ray.origin.z / ray.direction.z;
    }
    return MakeHit(ray, {distance, 1}, {0, 0, 1});
}

std::optional<VEQDynRayHit> CastRay(const VEQDynSphere& sphere, const VEQDynUnitRay& ray, double tolerance) {
    const double middle = GetDistanceToMiddle(ray), radius = sphere.GetRadius();
    const double squareHalf = radius * radius - ray.GetPoint(middle).SquareNorm();
    // Rounding must not let a tangent miss.
    if (squareHalf < -1e-15 * (radius * radius + ray.origin.SquareNorm())) return std::nullopt;
    const double half = std::sqrt(std::max(squareHalf, 0.0));
    const auto crossing = Stretch{{middle - half, 1}, {middle + half, 1}}.FindHit(tolerance);
    if (!crossing) return std::nullopt;
    VEQTYV3Vector normal = ray.GetPoint(crossing->distance);
    normal.Normalize();
    return MakeHit(ray, *crossing, normal);
}

std::optional<VEQDynRayHit> CastRay(const VEQDynBox& box, const VEQDynUnitRay& ray, double tolerance) {
    const VEQTYV3Vector& half = box.GetHalfExtents();
    const auto cut = [&](double rim) {
        Stretch inside;
        for (int axis = 0; axis < 3; ++axis)
            inside.CutToSlab(ray.origin[axis], ray.direction[axis], half[axis] + rim, 2 * axis, 2 * axis + 1);
        return inside;
    };
    const auto makeHit = [&](const Crossing& crossing) {
        VEQDynRayHit hit = MakeHit(ray, crossing, VEQDynBox::GetFaceNormal(crossing.element));
        hit.element += VEQDynBox::firstFaceId;
        return hit;
    };
    if (const auto crossing = cut(0.0).FindHit(tolerance)) return makeHit(*crossing);

    const Stretch near = cut(tolerance);
    if (!(near.in.distance <= near.out.distance) || near.in.distance <= -tolerance) return std::nullopt;
    VEQDynRayHit hit = makeHit({std::max(near.in.distance, 0.0), near.in.element});
    for (int axis = 0; axis < 3; ++axis)
        hit.point[axis] = std::clamp(hit.point[axis], -half[axis], half[axis]);
    return hit;
}

std::optional<VEQDynRayHit> CastRay(const VEQDynCylinder& cylinder, const VEQDynUnitRay& ray, double tolerance) {
    const double start = GetDistanceToMiddle(ray), radius = cylinder.GetRadius();
    const VEQTYV3Vector o = ray.GetPoint(start), &d = ray.direction;
    Stretch inside;
    inside.CutToSlab(o.z, d.z, cylinder.GetHalfHeight(), VEQDynCylinder::bottomDisk, VEQDynCylinder::topDisk);
    const double squareSpeed = d.x * d.x + d.y * d.y;  // away from the axis
    if (squareSpeed > 1e-30) {
        const double offset = o.x * d.y - o.y * d.x;
        const double squareHalf = (radius * radius - offset * offset / squareSpeed) / squareSpeed;
        if (squareHalf < 0.0) return std::nullopt;
        const double middle = -(o.x * d.x + o.y * d.y) / squareSpeed, half = std::sqrt(squareHalf);
        inside.Cut({middle - half, VEQDynCylinder::side}, {middle + half, VEQDynCylinder::side});
    } else if (o.x * o.x + o.y * o.y > radius * radius) {
        return std::nullopt;
    }
    inside.in.distance += start;
    inside.out.distance += start;
    const auto crossing = inside.FindHit(tolerance);
    if (!crossing) return std::nullopt;
    VEQTYV3Vector normal(0, 0, crossing->element == VEQDynCylinder::topDisk ? 1 : -1);
    if (crossing->element == VEQDynCylinder::side) {
        normal = ray.GetPoint(crossing->distance);
        normal.z = 0.0;
        normal.Normalize();
    }
    return MakeHit(ray, *crossing, normal);
}

std::optional<VEQDynRayHit> CastRay(const VEQDynCapsule& capsule, const VEQDynUnitRay& ray, double tolerance) {
    const double start = GetDistanceToMiddle(ray);
    const VEQTYV3Vector o = ray.GetPoint(start), &d = ray.direction;
    const double h = capsule.GetHalfLength(), r1 = capsule.GetRadius1(), r2 = capsule.GetRadius2();
    const double s = capsule.GetSine(), c = capsule.GetCosine();

    // A line enters and leaves a convex solid once: those are the outermost of its crossings with the three surfaces,
    // each taken only where it bounds the capsule. Near the seams both surfaces count, so that none is lost there.
    Stretch inside{{infinity, 0}, {-infinity, 0}};
    const double slack = 1e-9 * c * (h + r1 + r2);
    const double lowerSeam = s * r1 - h, upperSeam = s * r2 + h;
    const auto addRoots = [&](double a, double halfB, double constant, double zMin, double zMax, int element) {
        const double discriminant = halfB * halfB - a * constant;
        if (discriminant < 0.0) return;
        const double q = -(halfB + std::copysign(std::sqrt(discriminant), halfB));
        for (const double distance : {q / a, constant / q}) {  // not finite where there is no such root
            const double z = o.z + distance * d.z;
            if (!std::isfinite(distance) || z < zMin - slack || z > zMax + slack) continue;
            if (distance < inside.in.distance) inside.in = {distance, element};
            if (distance > inside.out.distance) inside.out = {distance, element};
        }
    };
    const auto addBall = [&](double centre, double radius, double zMin, double zMax, int element) {
        const VEQTYV3Vector arm = o - VEQTYV3Vector(0, 0, centre);
        addRoots(1.0, Dot(arm, d), arm.SquareNorm() - radius * radius, zMin, zMax, element);
    };
    // On the side c² (x² + y²) = w² with w = r2 − s (z − h).
    const double w = r2 - s * (o.z - h);
    if (c > 0.0) {
        addRoots(c * c * (d.x * d.x + d.y * d.y) - s * s * d.z * d.z, c * c * (o.x * d.x + o.y * d.y) + s * w * d.z,
                 c * c * (o.x * o.x + o.y * o.y) - w * w, lowerSeam, upperSeam, VEQDynCapsule::side);
    }
    addBall(h, r2, upperSeam, infinity, VEQDynCapsule::topEnd);
    addBall(-h, r1, -infinity, lowerSeam, VEQDynCapsule::bottomEnd);

    inside.in.distance += start;
    inside.out.distance += start;
    const auto crossing = inside.FindHit(tolerance);
    if (!crossing) return std::nullopt;
    return MakeHit(ray, *crossing, capsule.GetNormal(ray.GetPoint(crossing->distance)));
}

namespace {

/// Whether a ray passes a triangle by far more than the tolerance, or sees its back: so do most of those near it. By
/// the shares that the corners have in the place where it crosses the plane (T. Möller and B. Trumbore, Fast, minimum
/// storage ray/triangle intersection, 1997).
bool IsMissedBy(const VEQDynUnitRay& ray, const VEQTYV3Vector (&corners)[3], double tolerance) {
    const VEQTYV3Vector b = corners[1] - corners[0], c = corners[2] - corners[0], o = ray.origin - corners[0];
    const VEQTYV3Vector across = Cross(ray.direction, c);
    const double whole = Dot(b, across);  // six times the volume between the triangle and a unit of the ray
    if (!(whole > 0.0)) return true;
    const double shareB = Dot(o, across), shareC = Dot(ray.direction, Cross(o, b));
    const double least = std::min({shareB, shareC, whole - shareB - shareC});
    // Beside an edge, a share is the area between it and the ray's place, seen along the ray.
    return least < 0.0 &&
           least * least > tolerance * tolerance * std::max({b.SquareNorm(), c.SquareNorm(), (c - b).SquareNorm()});
}

/// Distance along a ray to the plane of a triangle, infinite where the ray misses it.
double FindTriangle(const VEQDynUnitRay& ray, const VEQTYV3Vector (&corners)[3], const VEQTYV3Vector& normal,
                    double tolerance) {
    const double distance = Dot(corners[0] - ray.origin, normal) / Dot(ray.direction, normal);
    if (!(distance >= -tolerance)) return infinity;
    const VEQTYV3Vector p = ray.GetPoint(distance);
    const double squareTolerance = tolerance * tolerance;
    bool isInside = true;
    double squareDistance = infinity;  // from the nearest edge
    for (int i = 0; i < 3; ++i) {
        const VEQTYV3Vector &a = corners[i], edge = corners[(i + 1) % 3] - a, arm = p - a;
        const double side = Dot(Cross(edge, arm), normal);
        if (side >= 0.0) continue;
        if (side * side > squareTolerance * edge.SquareNorm() * normal.SquareNorm()) return infinity;
        isInside = false;
        const double along = std::clamp(Dot(arm, edge) / edge.SquareNorm(), 0.0, 1.0);
        squareDistance = std::min(squareDistance, (arm - edge * along).SquareNorm());
    }
    return isInside || squareDistance < squareTolerance ? std::max(distance, 0.0) : infinity;
}

}  // namespace

std::optional<VEQDynRayHit> CastRay(const VEQDynMesh& mesh, const VEQDynUnitRay& ray, double tolerance) {
    VEQDynRayHit hit;
    hit.distance = infinity;
    int triangle = -1;
    const auto tryTriangle = [&](int t, const VEQTYV3Vector(&corners)[3]) {
        if (IsMissedBy(ray, corners, tolerance)) return hit.distance;
        const VEQTYV3Vector normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
        const double cosine = Dot(normal, ray.direction);  // times the length of the normal
        constexpr double edgeOn = 1e-8;                    // a surface seen so does not stop a ray
        if (cosine < 0.0 && cosine * cosine > edgeOn * edgeOn * normal.SquareNorm()) {
            const double distance = FindTriangle(ray, corners, normal, tolerance);
            if (distance < hit.distance || (distance == hit.distance && t < triangle)) {
                hit.distance = distance;
                hit.normal = normal;
                triangle = t;
            }
        }
        return hit.distance;
    };
    if (const VEQDynBoxTree* tree = mesh.GetBoxTreeForSearch()) {
        tree->VisitAlong(ray.origin, ray.direction, tolerance,
                         [&](const VEQDynBoxTree::Triangle& t) { return tryTriangle(t.index, t.corners); });
    } else {
        for (int t = mesh.GetFirstTriangle(); t <= mesh.GetLastTriangle(); ++t) {
            VEQTYV3Vector corners[3];
            if (mesh.GetTriangleCorners(t, corners) == TYVDynSuccess) tryTriangle(t, corners);
        }
    }
    if (triangle < 0) return std::nullopt;
    hit.normal.Normalize();
    hit.point = ray.GetPoint(hit.distance);
    hit.element = mesh.GetFirstTriangleFeatureId() + triangle - mesh.GetFirstTriangle();  // it is there
    return hit;
}

namespace {

/// Walks the cells of a grid that lie under a ray (Amanatides and Woo, A fast voxel traversal algorithm, 1987).
class GridWalk {
public:
    GridWalk(const VEQDynHeightField& field, const VEQDynUnitRay& ray, double start)
        : axes_{{ray.origin.x, ray.direction.x, start, field.GetHalfSizeX(), field.GetCellSizeX(), field.GetNbNodesX()},
                {ray.origin.y, ray.direction.y, start, field.GetHalfSizeY(), field.GetCellSizeY(),
                 field.GetNbNodesY()}} {}

    int GetI() const { return axes_[0].cell; }
    int GetJ() const { return axes_[1].cell; }
    /// Distance along the ray to the border of the cell.
    double GetEnd() const { return std::min(axes_[0].next, axes_[1].next); }
    void Step() {
        Axis& axis = axes_[0].next < axes_[1].next ? axes_[0] : axes_[1];
        axis.cell += axis.step;
        axis.next += axis.cellLength;
    }

private:
    struct Axis {
        Axis(double origin, double direction, double start, double halfSize, double cellSize, int nbNodes)
            : step(direction < 0.0 ? -1 : 1) {
            const double place = (origin + start * direction + halfSize) / cellSize;
            cell = ToIndex(place, 0, nbNodes - 2);
            if (direction == 0.0) return;
            next = ((cell + (direction > 0.0)) * cellSize - halfSize - origin) / direction;
            cellLength = cellSize / std::abs(direction);
        }
        int step;
        int cell;
        double next = infinity;        // distance along the ray to the next cell
        double cellLength = infinity;  // the same from one cell to the next
    };
    Axis axes_[2];
};

std::optional<VEQDynRayHit> CastRayAtCell(const VEQDynHeightField& field, int i, int j, const VEQDynUnitRay& ray,
                                          double tolerance) {
    using Node = VEQDynHeightField::Node;
    std::optional<VEQDynRayHit> hit;
    for (const Node& corner : {Node{i, j + 1}, Node{i + 1, j}}) {
        const Node nodes[3] = {{i, j}, {i + 1, j + 1}, corner};
        VEQTYV3Vector corners[3];
        for (int k = 0; k < 3; ++k)
            corners[k] = field.GetNode(nodes[k].i, nodes[k].j);
        VEQTYV3Vector normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
        normal.Normalize();
        const double distance = FindTriangle(ray, corners, normal, tolerance);
        if (distance == infinity || (hit && hit->distance <= distance)) continue;
        hit = {distance, ray.GetPoint(distance), normal.z < 0.0 ? -normal : normal, field.GetTriangleId(nodes)};
    }
    return hit;
}

}  // namespace

std::optional<VEQDynRayHit> CastRay(const VEQDynHeightField& field, const VEQDynUnitRay& ray, double tolerance) {
    const double top = field.GetMaxHeight(), bottom = field.GetMinHeight(), middle = 0.5 * (top + bottom);
    Stretch over;
    over.CutToSlab(ray.origin.x, ray.direction.x, field.GetHalfSizeX() + tolerance, 0, 0);
    over.CutToSlab(ray.origin.y, ray.direction.y, field.GetHalfSizeY() + tolerance, 0, 0);
    over.CutToSlab(ray.origin.z - middle, ray.direction.z, top - middle + tolerance, 0, 0);
    const double start = std::max(over.in.distance, 0.0), end = over.out.distance;
    if (!(start <= end)) return std::nullopt;
    for (GridWalk walk(field, ray, start); field.HasCell(walk.GetI(), walk.GetJ()); walk.Step()) {
        if (field.IsCellDefined(walk.GetI(), walk.GetJ())) {
            if (const auto hit = CastRayAtCell(field, walk.GetI(), walk.GetJ(), ray, tolerance)) return hit;
        }
        if (walk.GetEnd() > end) break;
    }
    return std::nullopt;
}

double GetRayTolerance(const VEQDynShape& shape, const VEQTYV3Vector& origin) {
    VEQTYV3Vector centre;
    if (shape.GetKind() == eMesh) {  // its coordinates may be far from the origin of their frame
        const VEQDynBoxTree* tree = static_cast<const VEQDynMesh&>(shape).GetBoxTree();
        if (tree && !tree->IsEmpty()) centre = tree->GetBox(0).placement.GetVector();
    }
    return 1e-5 * ((origin - centre).Norm() + shape.GetDiameter());
}

namespace {

TYVDynHRESULT CastRayAtParts(const VEQDynCompound& compound, const VEQDynUnitRay& ray, double tolerance,
                             std::optional<VEQDynRayHit>& hit, double* coarsest) {
    for (int i = 0; i < compound.GetNbParts(); ++i) {
        const VEQDynCompound::Part& part = *compound.GetPart(i);
        if (!part.shape) continue;
        const VEQTYVTransformation& placement = part.placement;
        const VEQDynUnitRay partRay{placement.Inverse() * VEQTYV3Point(ray.origin),
                                    placement.GetMatrix().MultTranspose(ray.direction)};
        std::optional<VEQDynRayHit> partHit;
        const double partTolerance = std::max(tolerance, GetRayTolerance(*part.shape, partRay.origin));
        if (CastRay(*part.shape, partRay, partTolerance, partHit, coarsest) != TYVDynSuccess) return TYVDynFailure;
        if (!partHit || (hit && hit->distance <= partHit->distance)) continue;
        hit = {partHit->distance, placement * VEQTYV3Point(partHit->point), placement * partHit->normal,
               compound.GetFeatureOffset(i) + partHit->element};
    }
    return TYVDynSuccess;
}

}  // namespace

namespace {

/// The side of a convex solid that looks most at a point outside.
struct Side {
    VEQTYV3Vector normal;
    double distance;  // of the point; 0 for one inside
};

/// By the method of Gilbert, Johnson and Keerthi.
Side FindNearestSide(const VEQDynShape& solid, const VEQTYV3Vector& point, VEQTYV3Vector normal, double precision) {
    constexpr int maxSteps = 100;
    VEQDynCSOSimplex simplex;
    Side nearest{normal, 0.0};
    for (int i = 0; i < maxSteps; ++i) {
        VEQDynSupportMappingData farthest;
        solid.GetSupportPoint(normal, farthest);
        const VEQTYV3Vector from = farthest.point - point;
        if (const double distance = -Dot(from, normal); distance > nearest.distance) nearest = {normal, distance};
        const bool isNearer = simplex.AddVertex({from, farthest.point, {}, normal});
        const double atMost = simplex.GetNearestPoint().Norm();
        if (simplex.SurroundsOrigin() || atMost <= precision) return {normal, 0.0};
        if (!isNearer || atMost - nearest.distance <= precision) break;
        normal = simplex.GetNearestPoint() / -atMost;
    }
    return nearest;
}

/// Where a whole line enters a convex solid: it goes on to the tangent plane of the side that is nearest to it, until
/// it is there (conservative advancement).
std::optional<VEQDynRayHit> FindEntry(const VEQDynShape& solid, const VEQDynUnitRay& line) {
    constexpr int maxSteps = 100;
    const double precision = 1e-9 * solid.GetDiameter();
    VEQDynSupportMappingData first, last;
    solid.GetSupportPoint(-line.direction, first);
    solid.GetSupportPoint(line.direction, last);
    const double end = Dot(last.point - line.origin, line.direction);
    Side side{-line.direction, 0.0};
    double distance = Dot(first.point - line.origin, line.direction) - solid.GetDiameter();
    for (int i = 0; i < maxSteps && distance <= end; ++i) {
        const VEQTYV3Vector point = line.GetPoint(distance);
        const Side next = FindNearestSide(solid, point, side.normal, precision);
        if (next.distance <= precision) return VEQDynRayHit{distance, point, side.normal, 1};
        side = next;
        const double towards = -Dot(side.normal, line.direction);
        if (!(towards > 0.0)) break;
        distance += side.distance / towards;
    }
    return std::nullopt;
}

std::optional<VEQDynRayHit> CastRayAtSolid(const VEQDynShape& solid, const VEQDynUnitRay& ray, double tolerance) {
    std::optional<VEQDynRayHit> hit = FindEntry(solid, ray);
    if (!hit) return std::nullopt;
    if (hit->distance <= -tolerance) {  // it begins inside, or beyond
        hit = FindEntry(solid, {ray.origin, -ray.direction});
        if (!hit || hit->distance > tolerance) return std::nullopt;
        hit->distance = -hit->distance;
    }
    hit->distance = std::max(hit->distance, 0.0);
    return hit;
}

}  // namespace

bool CanBeHit(const VEQDynShape& shape) {
    const TYVDynShapeEnum kind = shape.GetKind();
    return kind == eCompound || kind == eMesh || kind == ePlane || kind == eHeightField || shape.GetWidestRadius();
}

TYVDynHRESULT CastRay(const VEQDynShape& shape, const VEQDynUnitRay& ray, double tolerance,
                      std::optional<VEQDynRayHit>& hit, double* coarsest) {
    hit.reset();
    if (coarsest) *coarsest = std::max(*coarsest, tolerance);
    if (!(ray.direction.SquareNorm() > 0.5) || !std::isfinite(ray.origin.SquareNorm())) return TYVDynFailure;
    const auto cast = [&](const auto& known) {
        hit = CastRay(known, ray, tolerance);
        return TYVDynSuccess;
    };
    switch (shape.GetKind()) {
        case eCompound:
            return CastRayAtParts(static_cast<const VEQDynCompound&>(shape), ray, tolerance, hit, coarsest);
        case eSphere:
            return cast(static_cast<const VEQDynSphere&>(shape));
        case eBox:
            return cast(static_cast<const VEQDynBox&>(shape));
        case eCylinder:
            return cast(static_cast<const VEQDynCylinder&>(shape));
        case eCapsule:
            return cast(static_cast<const VEQDynCapsule&>(shape));
        case eMesh:
            return cast(static_cast<const VEQDynMesh&>(shape));
        case ePlane:
            return cast(static_cast<const VEQDynPlane&>(shape));
        case eHeightField:
            return cast(static_cast<const VEQDynHeightField&>(shape));
        default:
            if (!CanBeHit(shape)) return TYVDynFailure;
            hit = CastRayAtSolid(shape, ray, tolerance);
            return TYVDynSuccess;
    }
}
