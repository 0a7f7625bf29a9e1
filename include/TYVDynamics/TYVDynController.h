#pragma once

#include <TYVDynamics/TYVDynObject.h>

class VEQDynController;

/// Drives or limits the motion of other objects, or one of their parameters, while it is in a solver.
class TYVDynController : public TYVDynObject {
public:
    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    virtual TYVDynControllerType GetControllerType() const;
    virtual VEQDynController& GetTYVDynControllerImpl() const;

protected:
    TYVDynController(VEQDynController& implementation, TYVDynFactory& factory);

    // Quantities that the controller has, in the host's units.
    void SetParameter(TYVDynOutputParamEnum id, double value);
    double GetParameter(TYVDynOutputParamEnum id) const;
};
