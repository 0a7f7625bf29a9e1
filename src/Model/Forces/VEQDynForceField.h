#pragma once

#include <algorithm>
#include <vector>

#include "Frame/Revision.h"
#include "Frame/VEQDynImplClass.h"
#include "Support/VEQTYV3Vector.h"

class VEQDynPhysical;

/// Place where a body has entered the collidable that a force field fills.
struct VEQDynFieldContact {
    VEQTYV3Point surfacePoint;  // of the collidable, world, implementation units
    VEQTYV3Vector normal;       // out of the collidable, unit length
    double depth = 0.0;         // of the body below that point

    /// How the surface stands to where the body is now, once it has gone on for a time.
    VEQDynFieldContact SeenAfter(double time, const VEQDynPhysical& body) const;
};

/// A force that grows with the depth t below a surface with the normal n: F₀ + k₁ n + t (F₁ + k₂ n), at the centre of
/// mass, and a torque T₀ + t T₁. Implementation units.
struct VEQDynFieldLaw {
    VEQTYV3Vector force;                // F₀
    double positionCoefficient1 = 0.0;  // k₁
    double positionCoefficient2 = 0.0;  // k₂
    VEQTYV3Vector forceRate;            // F₁
    VEQTYV3Vector torque;               // T₀
    VEQTYV3Vector torqueRate;           // T₁

    friend bool operator==(const VEQDynFieldLaw&, const VEQDynFieldLaw&) = default;
};

/// Acts on every rigid body that touches the collidable it is attached to, once a step: by where the body will be after
/// a part of it, the lead.
class VEQDynForceField : public VEQDynImplClass {
public:
    explicit VEQDynForceField(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    virtual void ApplyToPhysical(VEQDynPhysical& body, const VEQDynFieldContact& contact, double step,
                                 double lead) const;

    // Bodies that have had their share in this step, by any number that tells them apart.
    void AddAppliedBody(int body) { appliedBodies_.push_back(body); }
    bool HasAppliedBody(int body) const { return std::ranges::find(appliedBodies_, body) != appliedBodies_.end(); }
    void ClearAppliedBodies() { appliedBodies_.clear(); }

    const VEQDynFieldLaw& GetLaw() const { return law_; }
    void SetLaw(const VEQDynFieldLaw& law) { Change(revision_, law_, law); }
    const Revision& GetRevision() const { return revision_; }

protected:
    ~VEQDynForceField() override = default;

    Revision revision_;

private:
    VEQDynFieldLaw law_;
    std::vector<int> appliedBodies_;
};

/// Water, or any other fluid at rest: bodies in it weigh less by what they displace, and are braked along gravity.
///
/// The contact tells the plane of the surface. Balls, boxes, cylinders, capsules and meshes float; other shapes sink.
class VEQDynBuoyancy final : public VEQDynForceField {
public:
    explicit VEQDynBuoyancy(VEQMemAllocator& allocator) : VEQDynForceField(allocator) {}

    void ApplyToPhysical(VEQDynPhysical& body, const VEQDynFieldContact& contact, double step,
                         double lead) const override;

    /// In thousands of mass units per volume unit: 1 is water in kilograms and metres.
    double GetFluidDensity() const { return fluidDensity_; }
    void SetFluidDensity(double density) { Change(revision_, fluidDensity_, density); }
    /// Drag coefficient for the wetted surface.
    double GetFactor() const { return dragFactor_; }
    void SetFactor(double factor) { Change(revision_, dragFactor_, factor); }

private:
    ~VEQDynBuoyancy() override = default;

    double fluidDensity_ = 1.0;
    double dragFactor_ = 1.0;
};
