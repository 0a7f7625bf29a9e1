#pragma once

#include <TYVDynamics/TYVDynObject.h>

class VEQDynController;

/// Drives or limits the motion of other objects, or one of their parameters, while it is in a solver.
class TYVDynController : public TYVDynObject {
public:
    virtual TYVDynControllerType GetControllerType() const;
    virtual VEQDynController& GetTYVDynControllerImpl() const;

protected:
    TYVDynController(VEQDynController& implementation, TYVDynFactory& factory);
};
