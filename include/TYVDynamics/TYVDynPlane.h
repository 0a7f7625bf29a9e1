#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynPlane;

/// The plane z = 0 of its frame, solid below.
class TYVDynPlane final : public TYVDynShape {
public:
    using Implementation = VEQDynPlane;
    TYVDynPlane(VEQDynPlane& implementation, TYVDynFactory& factory);

    virtual VEQDynPlane* GetTYVDynPlaneImpl() const;
};
