#include "Shapes/VEQDynMotor.h"

VEQDynMotor::VEQDynMotor(VEQMemAllocator& allocator, const VEQTYV3Vector& linearVelocity, const VEQTYV3Point& axisPoint,
                         const VEQTYV3Vector& angularVelocity, double forceLimit, bool active)
    : VEQDynAddRefClass(allocator),
      linearVelocity_(linearVelocity),
      axisPoint_(axisPoint),
      angularVelocity_(angularVelocity),
      forceLimit_(forceLimit),
      active_(active) {}

VEQTYV3Vector VEQDynMotor::ComputeSurfaceVelocity(const VEQTYV3Point& worldPoint,
                                                  const VEQTYVTransformation& body) const {
    return body * linearVelocity_ + Cross(body * angularVelocity_, worldPoint - body * axisPoint_);
}
