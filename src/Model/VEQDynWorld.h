#pragma once

#include <array>

#include "Frame/Revision.h"
#include "Frame/VEQDynImplClass.h"
#include "FunctionGraph/VEQDynParameterHolder.h"
#include "Support/VEQTYV3Vector.h"

/// Surroundings of a simulation: gravity, and a box that bounds it. Objects that leave the box stand still; planes and
/// height fields are cut off at it. Implementation units.
class VEQDynWorld final : public VEQDynImplClass {
public:
    /// The host's length unit in metres.
    VEQDynWorld(VEQMemAllocator& allocator, double lengthUnit)
        : VEQDynImplClass(allocator, true), lengthUnit_(lengthUnit), metre_(1.0 / lengthUnit) {}

    double GetLengthUnit() const { return lengthUnit_; }
    /// The length of a metre in implementation units. What is known of real surfaces refers to it.
    double GetMetre() const { return metre_; }
    void SetMetre(double length) { metre_ = length; }

    VEQTYV3Vector GetGravity() const {
        return {gravity_[0].GetValue(), gravity_[1].GetValue(), gravity_[2].GetValue()};
    }
    void SetGravity(const VEQTYV3Vector& gravity);
    /// Variables "Gx", "Gy" and "Gz" for the equations of motion; they follow the gravity until they are released.
    void CreateGravityFunctions(VEQDynFunctionFactory& factory);
    void ReleaseGravityFunctions();
    /// The vector of these variables.
    VEQDynFunctionPtr<VEQDynVector3Function> GetGravityFunction() const;

    const VEQTYV3Vector& GetBoxSize() const { return boxSize_; }
    void SetBoxSize(const VEQTYV3Vector& size) { Change(revision_, boxSize_, size); }
    const VEQTYV3Vector& GetBoxCenter() const { return boxCenter_; }
    void SetBoxCenter(const VEQTYV3Vector& center) { Change(revision_, boxCenter_, center); }

    /// A solver that sees a new one wakes everything.
    const Revision& GetRevision() const { return revision_; }

private:
    ~VEQDynWorld() override = default;

    double lengthUnit_;
    double metre_;
    std::array<VEQDynParameterHolder<double>, 3> gravity_;
    VEQTYV3Vector boxSize_{200, 200, 200};
    VEQTYV3Vector boxCenter_;
    Revision revision_;
};
