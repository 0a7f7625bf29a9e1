#pragma once

#include "FunctionGraph/Values/VEQDynVector3Function.h"

class CurveFollower;
class PointGuide;

/// The errors of a point that a guide holds, and the parameters of its place, for a point in the frame of the guide's
/// body. The guide must outlive the function.
VEQDynFunctionPtr<VEQDynVector3Function> GuideErrors(const PointGuide& guide,
                                                     const VEQDynFunctionPtr<VEQDynVector3Function>& point);
/// Derivative of one of these numbers by the point's coordinates; of the first one for a surface: its normal.
VEQDynFunctionPtr<VEQDynVector3Function> GuideSlope(const PointGuide& guide,
                                                    const VEQDynFunctionPtr<VEQDynVector3Function>& point,
                                                    int number = 0);
/// Second derivatives of the errors by time, for a point with this velocity and acceleration.
VEQDynFunctionPtr<VEQDynVector3Function> GuideAccelerations(
    const PointGuide& guide, const VEQDynFunctionPtr<VEQDynVector3Function>& point,
    const VEQDynFunctionPtr<VEQDynVector3Function>& velocity,
    const VEQDynFunctionPtr<VEQDynVector3Function>& acceleration);

/// Point of a curve for a parameter, or its derivative by it of an order up to 3; in the frame of the curve's body.
VEQDynFunctionPtr<VEQDynVector3Function> CurvePoint(const CurveFollower& curve,
                                                    const VEQDynFunctionPtr<VEQDynRealFunction>& parameter,
                                                    int order = 0);
