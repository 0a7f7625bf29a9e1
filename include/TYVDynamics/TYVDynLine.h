#pragma once

#include <TYVDynamics/TYVDynShape.h>

class VEQDynLine;

/// The whole x axis of its frame.
class TYVDynLine final : public TYVDynShape {
public:
    using Implementation = VEQDynLine;
    TYVDynLine(VEQDynLine& implementation, TYVDynFactory& factory);

    virtual VEQDynLine* GetTYVDynLineImpl() const;
};
