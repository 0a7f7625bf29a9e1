/*
 * Puts equal and opposite loads on two bodies through a pair of force elements, one on each.
 * ComputeForces measures the line between the two application points and overwrites both forces;
 * for a stiff spring AddElasticForces then adds what the elastic joint has reacted with. Energy
 * and most outputs are measured anew from where the bodies stand.
 */
#include "Model/Forces/VEQDynSpringBase.h"

#include "Joint/VEQDynElasticJoint.h"

VEQDynSpringBase::VEQDynSpringBase(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, bool isStiff)
    : VEQDynForceElement(allocator, true),
      bodyA_(&a),
      bodyB_(&b),
      forceA_(VEQDynRef<VEQDynForce>::Adopt(new (allocator) VEQDynForce(allocator, a, true))),
      forceB_(VEQDynRef<VEQDynForce>::Adopt(new (allocator) VEQDynForce(allocator, b, true))),
      isStiff_(isStiff) {
    // Only a stiff spring gets the joint, and only once both forces exist; IsComplete tells
    // afterwards whether any allocation has failed.
    if (isStiff && forceA_ && forceB_)
        elasticJoint_ =
            VEQDynRef<VEQDynElasticJoint>::Adopt(MakeObject<VEQDynElasticJoint>(allocator, allocator, *this));
}

VEQDynSpringBase::~VEQDynSpringBase() = default;

bool VEQDynSpringBase::IsComplete() const {
    return forceA_ && forceB_ && forceA_->IsComplete() && forceB_->IsComplete() && (elasticJoint_ || !isStiff_);
}

// Has to follow ComputeForces, whose SetForce would wipe out what is added here. The body's step
// force gets the joint's load alone, not the sum.
void VEQDynSpringBase::AddElasticForces() {
    if (!elasticJoint_) return;
    VEQDynWrench onA, onB;
    elasticJoint_->GetReactionWrenches(onA, onB);
    const auto add = [](VEQDynForce& force, const VEQDynWrench& load) {
        force.SetForce(force.GetForce() + load.force);
        force.SetTorque(force.GetTorque() + load.torque);
        force.GetPhysical()->AddStepForce(force.GetApplicationPoint(), load);
    };
    add(*forceA_, onA);
    add(*forceB_, onB);
}

void VEQDynSpringBase::WakeBodies() {
    bodyA_->WakeUp();
    bodyB_->WakeUp();
}

// One-sided springs let go beyond their rest measure: with a rest of 1.0, one for compression acts
// at 0.8 but not at 1.2. At the rest measure itself all of them act.
bool VEQDynSpringBase::ActsAt(double measure, double rest) const {
    return !(state_ == eCompression && measure > rest) && !(state_ == eExtension && rest > measure);
}

// Spring between two points

VEQDynSpring::Line VEQDynSpring::MeasureLine() const {
    const VEQTYV3Point a = GetForceA().GetApplicationPoint(), b = GetForceB().GetApplicationPoint();
    Line line{b - a, 0.0, 0.0};
    line.length = line.direction.Normalize();
    // Positive while the points move apart.
    line.rate = Dot(line.direction, GetBodyB().GetPointVelocity(b) - GetBodyA().GetPointVelocity(a));
    return line;
}

void VEQDynSpring::ComputeForces() {
    const auto& [stiffness, damping, restLength, actuator] = parameters_;
    const Line line = MeasureLine();
    const double rest = GetValue(restLength);
    // The actuator pulls even where a one-sided spring has let go.
    double pull = GetValue(actuator);
    if (ActsAt(line.length, rest)) {
        // Positive draws the bodies together: stiffness 100, length 1.2, rest 1.0, damping 4 and
        // rate 0.5 give 20 + 2 = 22, along the line on A and against it on B.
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
