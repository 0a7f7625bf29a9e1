#include "Shapes/VEQDynShape.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynCompound.h"

VEQDynShape::VEQDynShape(VEQMemAllocator& allocator, TYVDynShapeEnum kind)
    : VEQDynImplClass(allocator, /*named*/ kind != eTriangle && kind != eVirtualShape), kind_(kind) {}

VEQDynShape::~VEQDynShape() = default;

VEQDynInterval VEQDynShape::GetExtent(const VEQTYV3Vector& axis, double) const {
    VEQDynSupportMappingData lowest, highest;
    if (GetSupportPoint(-axis, lowest) != TYVDynSuccess || GetSupportPoint(axis, highest) != TYVDynSuccess) return {};
    return {Dot(axis, lowest.point), Dot(axis, highest.point)};
}

VEQDynInterval VEQDynShape::GetRayExtent(const VEQTYV3Vector& axis) const {
    VEQDynInterval extent;
    for (int i = 0; i < metaData_.GetNbRays(); ++i) {
        const VEQDynRay& ray = *metaData_.GetRay(i);
        VEQTYV3Vector direction = ray.direction;
        direction.Normalize();
        const double origin = Dot(axis, ray.origin), end = origin + (ray.length + ray.reach) * Dot(axis, direction);
        extent.Add({std::min(origin, end), std::max(origin, end)});
    }
    return extent;
}

void VEQDynShape::ComputeAABB(const VEQTYVTransformation& placement, VEQDynAABB& box) const {
    box = {};
    VEQDynAABB extents;
    for (int axis = 0; axis < 3; ++axis) {
        const VEQDynInterval extent = GetExtent(placement.GetMatrix().GetRow(axis), 0.0) + placement.GetVector()[axis];
        if (extent.IsEmpty()) return;
        extents.min[axis] = extent.lower;
        extents.max[axis] = extent.upper;
    }
    box = extents;
}

void VEQDynShape::GetLocalAABB(VEQTYV3Vector& min, VEQTYV3Vector& max) const {
    VEQDynAABB box;
    ComputeAABB(VEQTYVTransformation(), box);
    min = box.min;
    max = box.max;
}

TYVDynHRESULT VEQDynShape::ComputeKDOP(const VEQTYVTransformation& placement, std::span<const VEQTYV3Vector> axes,
                                       double reach, VEQDynKDOP& kdop) const {
    kdop.Resize(axes.size());
    for (int i = 0; i < kdop.GetNbAxes(); ++i) {
        const VEQTYV3Vector& axis = axes[i];
        const VEQTYV3Vector ownAxis = placement.GetMatrix().MultTranspose(axis);
        VEQDynInterval extent = GetExtent(ownAxis, reach);
        if (extent.IsEmpty()) return TYVDynFailure;
        extent.Add(GetRayExtent(ownAxis));
        extent = extent + Dot(axis, placement.GetVector());
        if (std::isinf(extent.lower)) extent.lower = -reach;
        if (std::isinf(extent.upper)) extent.upper = reach;
        kdop[i] = extent;
    }
    return TYVDynSuccess;
}

double VEQDynShape::GetDiameter() const {
    if (!IsConvex()) return 0.0;
    VEQTYV3Vector min, max;
    GetLocalAABB(min, max);
    const double diagonal = (max - min).Norm();
    return std::isfinite(diagonal) ? diagonal : 0.0;
}

bool VEQDynShape::IsConvex() const {
    VEQDynSupportMappingData record;
    return GetSupportPoint({1, 0, 0}, record) == TYVDynSuccess;
}

std::optional<double> VEQDynShape::GetWidestRadius() const {
    const double diameter = GetDiameter();
    return IsConvex() && diameter > 0.0 ? std::optional(0.5 * diameter) : std::nullopt;
}

bool VEQDynShape::IsPointInside(double, double, double, double) const {
    return true;
}

TYVDynHRESULT VEQDynShape::GetSupportPoint(const VEQTYV3Vector&, VEQDynSupportMappingData&) const {
    return TYVDynFailure;
}

TYVDynHRESULT VEQDynShape::GetFeaturePoint(VEQDynSupportMappingData&) const {
    return TYVDynFailure;
}

TYVDynHRESULT VEQDynShape::GetFeatureNormal(const VEQDynSupportMappingData&, VEQTYV3Vector&) const {
    return TYVDynFailure;
}

VEQDynSupportFeature VEQDynShape::FindSupportFeature(const VEQTYV3Vector&, const VEQDynSupportMappingData* const (&)[3],
                                                     double) const {
    return {};
}

void VEQDynShape::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    face.corners.clear();
    VEQDynSupportMappingData record;
    if (GetSupportPoint(direction, record) != TYVDynSuccess) return;
    face.corners.push_back({record.point, -1, record.featureId, 0});
    face.id = record.featureId;
}

int VEQDynShape::GetDistinctRecords(const VEQDynSupportMappingData* const (&records)[3], double tolerance,
                                    const VEQDynSupportMappingData* (&distinct)[3]) {
    int n = 0;
    for (const VEQDynSupportMappingData* const* record = records; record != records + 3; ++record) {
        const bool isRepeated = std::any_of(records, record, [&](const VEQDynSupportMappingData* earlier) {
            return earlier && *record && earlier->featureId == (*record)->featureId &&
                   (earlier->point - (*record)->point).Norm() < tolerance;
        });
        if (*record && !isRepeated) distinct[n++] = *record;
    }
    return n;
}

std::optional<VEQDynClearance> VEQDynShape::GetClearance(const VEQTYV3Vector&, bool) const {
    return {};
}

bool VEQDynShape::ComputeSphereContact(const VEQTYV3Vector& centre, double radius, VEQTYV3Vector& normal, double& depth,
                                       bool outside) const {
    if (!outside && radius >= GetContainerRadius()) return false;
    const std::optional<VEQDynClearance> clearance = GetClearance(centre, outside);
    if (!clearance || !(clearance->distance < radius)) return false;
    normal = clearance->normal;
    depth = radius - clearance->distance;
    return true;
}

bool VEQDynShape::KeepsAlive(const VEQDynShape& other) const {
    std::vector<const VEQDynShape*> waiting{this};
    std::unordered_set<const VEQDynShape*> seen;
    const auto visit = [&](const VEQDynShape* held) {
        if (held && seen.insert(held).second) waiting.push_back(held);
    };
    while (!waiting.empty()) {
        const VEQDynShape* shape = waiting.back();
        waiting.pop_back();
        if (shape == &other) return true;
        visit(shape->GetBoundingShape());
        visit(shape->GetMetaData().GetApproximatedShape());
        if (shape->GetKind() != eCompound) continue;
        for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound*>(shape)->GetParts())
            visit(part.shape.Get());
    }
    return false;
}

bool VEQDynShape::AddContainer(VEQDynShape& compound) {
    if (KeepsAlive(compound)) return false;
    if (std::find(containers_.begin(), containers_.end(), &compound) == containers_.end())
        containers_.push_back(&compound);
    return true;
}

void VEQDynShape::RemoveContainer(VEQDynShape& compound) {
    std::erase(containers_, &compound);
}

bool VEQDynShape::IsContainedIn(const VEQDynShape& other) const {
    std::vector<const VEQDynShape*> waiting{this};
    std::unordered_set<const VEQDynShape*> seen;
    while (!waiting.empty()) {
        const VEQDynShape* shape = waiting.back();
        waiting.pop_back();
        for (const VEQDynShape* container : shape->containers_) {
            if (container == &other) return true;
            if (seen.insert(container).second) waiting.push_back(container);
        }
    }
    return false;
}

void VEQDynShape::NotifyChange() {
    revision_.Count();
    for (VEQDynShape* container : containers_)
        container->NotifyChange();
}
