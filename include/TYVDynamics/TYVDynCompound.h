#pragma once

#include <TYVDynamics/TYVDynShape.h>

class TYVDynMaterial;
class VEQDynCompound;

/// Shape made of other shapes, its parts. Quaternions have the order that `VEQDynXYZWAutoSwapActive` tells.
class TYVDynCompound final : public TYVDynShape {
public:
    using Implementation = VEQDynCompound;
    /// Code of a part that would make the compound hold itself.
    static constexpr TYVDynHRESULT wouldHoldItself = 9;

    TYVDynCompound(VEQDynCompound& implementation, TYVDynFactory& factory);

    /// A part without a material has that of the body.
    virtual TYVDynHRESULT AddPart(TYVDynShape* shape, const double position[3], const double quaternion[4],
                                  TYVDynMaterial* material);
    /// Later parts move up.
    virtual TYVDynHRESULT RemovePart(int i);
    virtual int GetNbParts() const;
    /// The material is left out when the caller gives null for it.
    virtual TYVDynHRESULT GetPart(int i, TYVDynShape*& shape, double position[3], double quaternion[4],
                                  TYVDynMaterial** material) const;
    virtual VEQDynCompound* GetTYVDynCompoundImpl() const;
};
