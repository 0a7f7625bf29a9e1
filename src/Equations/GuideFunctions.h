#pragma once

#include "FunctionGraph/Values/VEQDynVector3Function.h"

class PointGuide;

/// The errors of a point that a guide holds, for a point in the frame of the guide's body. The guide must outlive the
/// function.
VEQDynFunctionPtr<VEQDynVector3Function> GuideErrors(const PointGuide& guide,
                                                     const VEQDynFunctionPtr<VEQDynVector3Function>& point);
/// Their second derivatives by time, for a point with this velocity and acceleration.
VEQDynFunctionPtr<VEQDynVector3Function> GuideAccelerations(
    const PointGuide& guide, const VEQDynFunctionPtr<VEQDynVector3Function>& point,
    const VEQDynFunctionPtr<VEQDynVector3Function>& velocity,
    const VEQDynFunctionPtr<VEQDynVector3Function>& acceleration);
