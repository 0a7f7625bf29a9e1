/*
 * Manages a list of placed shapes and answers queries on them as one shape. Links run both ways: a
 * part refers to its shape, and the shape knows the compound as its container, so changes to the
 * list must keep both in step. Each change ends in CountFrom, which renumbers features and leaves,
 * drops the cached boxes and passes the news on. Geometric queries turn their input into the frame
 * of each part, ask its shape and combine the answers.
 */
#include "Shapes/VEQDynCompound.h"

#include <algorithm>

#include "Shapes/VEQDynMaterial.h"

VEQDynCompound::VEQDynCompound(VEQMemAllocator& allocator, int expectedParts) : VEQDynShape(allocator, eCompound) {
    // The count is only a hint: a negative one reserves nothing and a huge one no more than 1000
    // places.
    parts_.reserve(std::clamp(expectedParts, 0, 1000));
}

VEQDynCompound::~VEQDynCompound() {
    for (const Part& part : parts_) {
        if (part.shape) part.shape->RemoveContainer(*this);
    }
}

TYVDynHRESULT VEQDynCompound::AddPart(VEQDynShape* shape, const VEQTYVTransformation& placement,
                                      VEQDynMaterial* material) {
    // Without memory nothing may change: the shape would know a compound that does not hold it.
    const auto makeRoom = [](auto& list, std::size_t size) {
        if (list.capacity() < size) list.reserve(2 * size);
    };
    makeRoom(parts_, parts_.size() + 1);
    // There is one more offset than there are parts: 3 parts have 4, and the next part needs 5 = 3
    // + 2. With the room made here, CountFrom can resize without allocating.
    makeRoom(featureOffsets_, parts_.size() + 2);
    makeRoom(leafOffsets_, parts_.size() + 2);
    if (shape && !shape->AddContainer(*this)) return wouldHoldItself;
    parts_.push_back({VEQDynPublicRef<VEQDynShape>(shape), placement, VEQDynPublicRef<VEQDynMaterial>(material)});
    CountFrom(GetNbParts() - 1);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynCompound::AddPart(VEQDynShape* shape, double x, double y, double z,
                                      const VEQTYVQuaternion& orientation, VEQDynMaterial* material) {
    return AddPart(shape, VEQTYVTransformation({x, y, z}, orientation.GetMatrix()), material);
}

TYVDynHRESULT VEQDynCompound::SetPart(int i, VEQDynShape* shape, const VEQTYVTransformation& placement,
                                      VEQDynMaterial* material) {
    if (!HasPart(i)) return noSuchPart;
    if (!shape) return nullShape;
    if (!shape->AddContainer(*this)) return wouldHoldItself;
    // The former part keeps its reference to the shape until Leave is done. If a part gets its own
    // shape again, Leave finds it in the list and the link stays.
    const Part former = std::exchange(
        parts_[i], {VEQDynPublicRef<VEQDynShape>(shape), placement, VEQDynPublicRef<VEQDynMaterial>(material)});
    Leave(former.shape.Get());
    CountFrom(i);
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynCompound::RemovePart(int i) {
    if (!HasPart(i)) return noSuchPart;
    const Part former = std::move(parts_[i]);
    parts_.erase(parts_.begin() + i);
    Leave(former.shape.Get());
    // Later parts need new offsets. When the last part went, nothing is counted, but the lists are
    // still cut and the change is told.
    CountFrom(i);
    return TYVDynSuccess;
}

bool VEQDynCompound::Holds(const VEQDynShape* shape) const {
    return std::any_of(parts_.begin(), parts_.end(), [&](const Part& part) { return part.shape == shape; });
}

/// To be called when a part is gone: its shape may still stand in another one.
void VEQDynCompound::Leave(VEQDynShape* former) {
    if (former && !Holds(former)) former->RemoveContainer(*this);
}

/// Counts features and leaves again from a part on and tells the compounds that hold this one.
void VEQDynCompound::CountFrom(int part) {
    boxes_.Reset();
    // Entry 0 stays 0, and the entries up to the given part must be right already. A capsule, a
    // compound of two capsules and a cylinder give feature offsets 0, 3, 9, 21 and leaf offsets 0,
    // 1, 3, 4.
    featureOffsets_.resize(parts_.size() + 1);
    leafOffsets_.resize(parts_.size() + 1);
    for (std::size_t i = part; i < parts_.size(); ++i) {
        const VEQDynShape* shape = parts_[i].shape.Get();
        const bool isCompound = shape && shape->GetKind() == eCompound;
        const int nbLeaves = isCompound ? static_cast<const VEQDynCompound*>(shape)->GetNbLeaves() : shape ? 1 : 0;
        featureOffsets_[i + 1] = featureOffsets_[i] + (shape ? shape->GetNbFeatures() : 0);
        leafOffsets_[i + 1] = leafOffsets_[i] + nbLeaves;
    }
    // The base version must be named here: the override would call CountFrom again without end.
    VEQDynShape::NotifyChange();
}

void VEQDynCompound::NotifyChange() {
    CountFrom(0);
}

Revision VEQDynCompound::GetSurfaceRevision() const {
    Revision latest;
    for (const Part& part : parts_) {
        if (part.material) latest = std::max(latest, part.material->revision);
        if (part.shape) latest = std::max(latest, part.shape->GetSurfaceRevision());
    }
    return latest;
}

const PartBoxes& VEQDynCompound::GetPartBoxes() const {
    return boxes_.Get([this] {
        static constexpr VEQTYV3Vector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        constexpr double anywhere = std::numeric_limits<double>::max();  // the ground below a height field counts, too
        std::vector<VEQDynAABB> boxes(parts_.size());
        VEQDynKDOP extent(3);
        for (std::size_t i = 0; i < parts_.size(); ++i) {
            const auto& [shape, placement, material] = parts_[i];
            // A part without a shape or an extent keeps a default box, so box i still belongs to
            // part i.
            if (!shape || shape->ComputeKDOP(placement, axes, anywhere, extent) != TYVDynSuccess) continue;
            for (int axis = 0; axis < 3; ++axis) {
                boxes[i].min[axis] = extent[axis].lower;
                boxes[i].max[axis] = extent[axis].upper;
            }
        }
        return std::make_unique<const PartBoxes>(boxes);
    });
}

int VEQDynCompound::GetPartOfFeature(int featureId) const {
    // Finds the first part whose end lies past the id. With offsets 0, 3, 9, 21 the id 3 leads to
    // 9 and so to part 1. Parts without features are passed over, as they end where they begin.
    const auto end = std::upper_bound(featureOffsets_.begin() + 1, featureOffsets_.end(), featureId);
    return end == featureOffsets_.end() ? -1 : static_cast<int>(end - featureOffsets_.begin()) - 1;
}

VEQDynInterval VEQDynCompound::GetExtent(const VEQTYV3Vector& axis, double reach) const {
    VEQDynInterval extent;
    for (const Part& part : parts_) {
        if (!part.shape) continue;
        // The axis is turned into the part's frame and the result shifted by the part's place: an
        // extent from −5 to 3 along z, placed 5 higher, becomes 0 to 8.
        const VEQTYV3Vector local = part.placement.GetMatrix().MultTranspose(axis);
        extent.Add(part.shape->GetExtent(local, reach) + Dot(axis, part.placement.GetVector()));
    }
    return extent;
}

VEQDynInterval VEQDynCompound::GetRayExtent(const VEQTYV3Vector& axis) const {
    VEQDynInterval extent = VEQDynShape::GetRayExtent(axis);
    for (const Part& part : parts_) {
        if (!part.shape) continue;
        const VEQTYV3Vector local = part.placement.GetMatrix().MultTranspose(axis);
        extent.Add(part.shape->GetRayExtent(local) + Dot(axis, part.placement.GetVector()));
    }
    return extent;
}

bool VEQDynCompound::IsPointInside(double x, double y, double z, double tolerance) const {
    return std::any_of(parts_.begin(), parts_.end(), [&](const Part& part) {
        const VEQTYV3Point local = part.placement.Inverse() * VEQTYV3Point(x, y, z);
        return part.shape && part.shape->IsPointInside(local.x, local.y, local.z, tolerance);
    });
}

std::optional<VEQDynClearance> VEQDynCompound::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    std::optional<VEQDynClearance> nearest;
    for (const Part& part : parts_) {
        if (!part.shape) continue;
        const VEQTYV3Point local = part.placement.Inverse() * VEQTYV3Point(point);
        std::optional<VEQDynClearance> clearance = part.shape->GetClearance(local, outside);
        if (!clearance) {
            if (outside || part.shape->GetDistanceField()) continue;  // beyond what a field knows
            return {};                                                // nothing holds a sphere back there
        }
        // Outside the smallest distance wins, inside the largest: of 0.4 and 0.1 that is 0.1 and
        // 0.4. On a tie the earlier part stays.
        if (nearest && (outside ? clearance->distance >= nearest->distance : clearance->distance <= nearest->distance))
            continue;
        clearance->normal = part.placement * clearance->normal;
        nearest = clearance;
    }
    return nearest;
}

double VEQDynCompound::GetContainerRadius() const {
    // Infinity remains when no part has a shape, so such a compound sets no limit.
    double smallest = std::numeric_limits<double>::infinity();
    for (const Part& part : parts_) {
        if (part.shape) smallest = std::min(smallest, part.shape->GetContainerRadius());
    }
    return smallest;
}
