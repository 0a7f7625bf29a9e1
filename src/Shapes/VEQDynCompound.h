#pragma once

#include "Shapes/Queries/PartBoxes.h"
#include "Shapes/VEQDynShape.h"
#include "Support/OnDemand.h"

class VEQDynMaterial;

/// Shape made of other shapes, its parts, each in a place of its own. Compounds may hold compounds, but no compound can
/// hold itself.
///
/// The features of the parts are numbered one part after another: those of part i begin at `GetFeatureOffset(i)`. The
/// leaves, parts that are no compounds, are counted in the same way, also those of the compounds inside.
class VEQDynCompound final : public VEQDynShape {
public:
    /// Outcomes of changes.
    static constexpr TYVDynHRESULT nullShape = 4, noSuchPart = 6, wouldHoldItself = 9;

    struct Part {
        VEQDynPublicRef<VEQDynShape> shape;        // may be null
        VEQTYVTransformation placement;            // in the compound's frame
        VEQDynPublicRef<VEQDynMaterial> material;  // null: that of the body
    };

    explicit VEQDynCompound(VEQMemAllocator& allocator, int expectedParts = 0);
    ~VEQDynCompound() override;

    TYVDynHRESULT AddPart(VEQDynShape* shape, const VEQTYVTransformation& placement, VEQDynMaterial* material);
    TYVDynHRESULT AddPart(VEQDynShape* shape, double x, double y, double z, const VEQTYVQuaternion& orientation,
                          VEQDynMaterial* material);
    TYVDynHRESULT SetPart(int i, VEQDynShape* shape, const VEQTYVTransformation& placement, VEQDynMaterial* material);
    /// Later parts move up.
    TYVDynHRESULT RemovePart(int i);

    const std::vector<Part>& GetParts() const { return parts_; }
    int GetNbParts() const { return parts_.size(); }
    /// Null for a part that does not exist.
    const Part* GetPart(int i) const { return HasPart(i) ? &parts_[i] : nullptr; }
    /// Around the parts and their rays.
    const PartBoxes& GetPartBoxes() const;
    VEQDynMaterial* GetPartMaterial(int i) const { return HasPart(i) ? GetPart(i)->material.Get() : nullptr; }

    /// For i from 0 to the number of parts.
    int GetFeatureOffset(int i) const { return featureOffsets_[i]; }
    int GetLeafOffset(int i) const { return leafOffsets_[i]; }
    int GetNbLeaves() const { return leafOffsets_.back(); }
    /// Part that has the feature; −1 for a feature beyond the last one.
    int GetPartOfFeature(int featureId) const;

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;
    VEQDynInterval GetRayExtent(const VEQTYV3Vector& axis) const override;
    bool IsPointInside(double x, double y, double z, double tolerance) const override;
    int GetNbFeatures() const override { return featureOffsets_.back(); }
    /// Of several containers a sphere leaves the compound only where it leaves them all.
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;
    double GetContainerRadius() const override;
    void NotifyChange() override;
    Revision GetSurfaceRevision() const override;

private:
    bool HasPart(int i) const { return i >= 0 && i < GetNbParts(); }
    bool Holds(const VEQDynShape* shape) const;
    void Leave(VEQDynShape* former);
    void CountFrom(int part);

    std::vector<Part> parts_;
    std::vector<int> featureOffsets_{0};  // one more than there are parts
    std::vector<int> leafOffsets_{0};
    mutable OnDemand<PartBoxes> boxes_;
};
