#include <algorithm>
#include <utility>

#include "GeometryOps/VEQDynWetBodyOp.h"
#include "Model/Contacts/ContactMeasures.h"
#include "Model/Contacts/TouchedShape.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/VEQDynShape.h"

// What pushes a body, and how it answers.

namespace {

void AddAtPoint(VEQDynWrench& sum, const VEQTYV3Vector& arm, const VEQTYV3Vector& impulse) {
    sum += {impulse, Cross(arm, impulse)};
}

}  // namespace

void VEQDynPhysical::AddImpulseAtPoint(const VEQTYV3Point& point, const VEQTYV3Vector& impulse, bool wake) {
    RefreshInertia();
    isPushed_ = true;
    AddAtPoint(appliedImpulse_, point - state_.comPosition, impulse);
    if (wake && !IsFixed()) WakeUp();
}

int VEQDynPhysical::CountRuns() const {
    return GetSolver() ? static_cast<int>(GetSolver()->GetNbRuns()) : 0;
}

VEQDynPhysical::PushAges VEQDynPhysical::GetPushAges() const {
    const int now = CountRuns();
    return {now - firstPush_, now - latestPush_};
}

void VEQDynPhysical::SetPushAges(const PushAges& ages) {
    const int now = CountRuns();
    firstPush_ = now - ages.first;
    latestPush_ = now - ages.latest;
}

void VEQDynPhysical::PushAtPoint(const VEQTYV3Point& point, const VEQTYV3Vector& impulse, bool wake) {
    // Nothing moves out there, and it would come back with all its pushes. The world's box may hold it by now.
    if (IsOutsideWorld() && !IsInsideWorldBox() && !tree) return;
    const int now = CountRuns();
    if (latestPush_ + 1 < now) firstPush_ = now;
    latestPush_ = now;
    AddImpulseAtPoint(point, impulse, wake);
    if (firstPush_ == now) AddAtPoint(kick_, point - state_.comPosition, impulse);
}

void VEQDynPhysical::EndKick() {
    appliedImpulse_ = appliedImpulse_ - std::exchange(kick_, {});
}

void VEQDynPhysical::ForgetPushes() {
    if (!isPushed_) return;
    appliedImpulse_ = kick_ = VEQDynWrench();
    appliedTorque_ = VEQTYV3Vector();
}

void VEQDynPhysical::ResetForces() {
    if (!std::exchange(isPushed_, false)) return;
    resultant_ = appliedImpulse_ = kick_ = VEQDynWrench();
    appliedTorque_ = VEQTYV3Vector();
}

void VEQDynPhysical::ComputeResultantForce(double step) {
    if (IsFixed() || !HasLoads()) return;
    isPushed_ = true;
    const double rate = step != 0.0 ? 1.0 / step : 0.0;
    resultant_ = VEQDynWrench();
    if (!IsInertiaIgnored()) {
        resultant_ = {rate * appliedImpulse_.force, rate * appliedImpulse_.torque + appliedTorque_};
    } else if (!tree) {
        return;  // mechanisms feel their springs all the same
    }
    for (const auto& element : forceElements_) {
        const VEQTYV3Vector force = element->GetForce(), arm = element->GetApplicationPoint() - state_.comPosition;
        resultant_ += {force, element->GetTorque() + Cross(arm, force)};
    }
}

VEQDynWrench VEQDynPhysical::GetAppliedForce(bool withGravity) const {
    VEQDynWrench wrench = GetAppliedLoad();
    if (withGravity && inertia_ && GetWorld()) wrench.force += inertia_->GetMass() * GetWorld()->GetGravity();
    return wrench;
}

bool VEQDynPhysical::IsInertiaIgnored() const {
    return GetSolver() && GetSolver()->IsInertiaIgnored();
}

VEQDynTwist VEQDynPhysical::ComputeAcceleration(bool withGravity) const {
    if (!inertia_) return {};
    const VEQTYV3Vector weight = withGravity && GetWorld() ? GetWorld()->GetGravity() : VEQTYV3Vector();
    if (!isPushed_) return {weight, {}};
    const VEQDynTwist byLoad = ComputeResponse(resultant_);
    return {byLoad.linear + weight, byLoad.angular};
}

VEQDynTwist VEQDynPhysical::ComputeResponse(const VEQDynWrench& impulse) const {
    if (!inertia_) return {};
    if (IsInertiaIgnored()) return {impulse.force, GetInverseUnitMoment(*this) * impulse.torque};
    return {state_.inverseMass * impulse.force, state_.worldInverseInertia * impulse.torque};
}

VEQTYV3Vector VEQDynPhysical::GetTurnOfSurface() const {
    constexpr double centred = 1e-6;  // of the radius
    const VEQTYV3Vector turn = GetVelocity().angular;
    if (!TouchedShape::MayHaveAxis(*this)) return turn;
    const TouchedShape touched(*this);
    const TYVDynShapeEnum kind = touched.Get() ? touched.Get()->GetKind() : eCompound;
    const bool hasAnyAxis = kind == eSphere || kind == eCapsule;
    const auto placement = hasAnyAxis ? touched.GetPlacement() : touched.FindAxis();
    if (!placement) return turn;
    const VEQTYV3Vector arm = state_.comPosition - placement->GetVector();
    const VEQTYV3Vector axis = kind == eSphere ? VEQTYV3Vector() : placement->GetMatrix().GetColumn(2);
    if ((arm - Dot(arm, axis) * axis).Norm() > centred * GetRadius()) return turn;
    return kind == eSphere ? VEQTYV3Vector() : turn - Dot(turn, axis) * axis;
}

bool VEQDynPhysical::FallsFar(double step) const {
    if (!GetWorld()) return false;
    const double fall = step * step * GetWorld()->GetGravity().Norm(), size = GetRadius();
    // Less does not set a loose body rocking that comes to rest.
    return fall > 0.01 * size || (fall > 0.004 * size && constraints.empty() && !tree && IsSlowerThanFall(step));
}

bool VEQDynPhysical::IsSlowerThanFall(double step) const {
    if (!GetWorld()) return false;
    const double fall = step * GetWorld()->GetGravity().Norm(), turning = fall / GetRadius();
    return state_.linearVelocity.SquareNorm() < fall * fall && state_.angularVelocity.SquareNorm() < turning * turning;
}

void VEQDynPhysical::ScaleAppliedImpulsesForDistance(double factor) {
    for (VEQDynWrench* impulse : {&appliedImpulse_, &kick_}) {
        impulse->force *= factor;
        impulse->torque *= factor * factor;
    }
}

void VEQDynPhysical::ScaleAppliedImpulsesForMass(double factor) {
    for (VEQDynWrench* impulse : {&appliedImpulse_, &kick_}) {
        impulse->force *= factor;
        impulse->torque *= factor;
    }
}

VEQTYV3x3Matrix VEQDynPhysical::ComputeImpulseResponseMatrix(const VEQDynCollision& at,
                                                             const VEQDynCollision& from) const {
    if (IsFixed()) return VEQTYV3x3Matrix(0.0);
    const double inverseMass = IsInertiaIgnored() ? 1.0 : state_.inverseMass;
    const VEQTYV3x3Matrix inverseInertia =
        IsInertiaIgnored() ? GetInverseUnitMoment(*this) * VEQTYV3x3Matrix() : state_.worldInverseInertia;
    const auto arm = [&](const VEQDynCollision& contact) {
        return VEQTYV3x3Matrix::CrossProduct(contact.GetContactInfo().point - state_.comPosition);
    };
    const VEQTYV3x3Matrix response = inverseMass * VEQTYV3x3Matrix() - arm(at) * inverseInertia * arm(from);
    return at.GetContactFrame() * response * from.GetContactFrame().Transpose();
}

void VEQDynPhysical::AddForceElement(VEQDynForce& force) {
    if (std::any_of(forceElements_.begin(), forceElements_.end(), [&](const auto& f) { return f == &force; })) return;
    forceElements_.emplace_back(&force);
    WakeUp();
}

void VEQDynPhysical::RemoveForceElement(VEQDynForce& force) {
    if (std::erase_if(forceElements_, [&](const auto& f) { return f == &force; }) > 0) WakeUp();
}

VEQDynWetBodyOp& VEQDynPhysical::GetWetBodyOperator(VEQDynMesh& mesh) {
    if (!wetBody_ || &wetBody_->GetMesh() != &mesh) {
        wetBody_ = std::make_unique<VEQDynWetBodyOp>(GetMemAllocator(), mesh);
    }
    return *wetBody_;
}
