#include "Model/Forces/VEQDynSpringBase.h"

VEQDynSpringBase::VEQDynSpringBase(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynForceElement(allocator, true),
      bodyA_(&a),
      bodyB_(&b),
      forceA_(VEQDynRef<VEQDynForce>::Adopt(new (allocator) VEQDynForce(allocator, a, true))),
      forceB_(VEQDynRef<VEQDynForce>::Adopt(new (allocator) VEQDynForce(allocator, b, true))) {}

bool VEQDynSpringBase::IsComplete() const {
    return forceA_ && forceB_ && forceA_->IsComplete() && forceB_->IsComplete();
}

void VEQDynSpringBase::WakeBodies() {
    bodyA_->WakeUp();
    bodyB_->WakeUp();
}

bool VEQDynSpringBase::ActsAt(double measure, double rest) const {
    return !(state_ == eCompression && measure > rest) && !(state_ == eExtension && rest > measure);
}

// Spring between two points

VEQDynSpring::Line VEQDynSpring::MeasureLine() const {
    const VEQTYV3Point a = GetForceA().GetApplicationPoint(), b = GetForceB().GetApplicationPoint();
    Line line{b - a, 0.0, 0.0};
    line.length = line.direction.Normalize();
    line.rate = Dot(line.direction, GetBodyB().GetPointVelocity(b) - GetBodyA().GetPointVelocity(a));
    return line;
}

void VEQDynSpring::ComputeForces() {
    const auto& [stiffness, damping, restLength, actuator] = parameters_;
    const Line line = MeasureLine();
    const double rest = GetValue(restLength);
    double pull = GetValue(actuator);
    if (ActsAt(line.length, rest)) {
        pull += GetValue(stiffness) * (line.length - rest) + GetValue(damping) * line.rate;
    }
    GetForceA().SetForce(pull * line.direction);
    GetForceB().SetForce(-pull * line.direction);
}

double VEQDynSpring::ComputePotentialEnergy() const {
    const auto& [stiffness, damping, restLength, actuator] = parameters_;
    const double stretch = MeasureLine().length - GetValue(restLength);
    return 0.5 * GetValue(stiffness) * stretch * stretch;
}

std::optional<VEQDynForceElement::Output> VEQDynSpring::ComputeOutput(TYVDynOutputParamEnum id) const {
    switch (id) {
        case O_SpringForce:
            return Output{GetForceA().GetForce().Norm(), 1, 1};
        case O_SpringLength:
            return Output{MeasureLine().length, 1};
        case O_SpringVelocity:
            return Output{MeasureLine().rate, 1};
        default:
            return std::nullopt;
    }
}
