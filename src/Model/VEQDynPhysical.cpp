#include "Model/VEQDynPhysical.h"

#include <algorithm>
#include <cmath>

#include <TYVDynamics/TYVDynObject.h>

#include "Driver/VEQDynSolver.h"
#include "Frame/UnitScaling.h"
#include "Frame/VEQDynInputForExpression.h"
#include "GeometryOps/VEQDynWetBodyOp.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/VEQDynShape.h"
#include "Solvers/VEQDynMSProximityIsland.h"

namespace {

/// Share of the old value in the smoothed velocity of the sleep test.
constexpr double sleepSmoothing = 0.95;

/// A body that begins at rest, or is put to sleep, has rested for its sleep time and a little longer.
constexpr double restedShare = 1.1f;

constexpr double defaultSleepTime = 0.05f;

/// The sleep threshold is this share of the radius a second.
constexpr double sleepVelocityShare = 0.1f;

double DampingFactor(double damping, double step) {
    if (damping <= 0.0) return 1.0;
    return damping < 1.0 ? std::exp(step * std::log1p(-damping)) : 0.0;
}

/// Turn by the length of a vector about its direction.
VEQTYVQuaternion MakeTurn(const VEQTYV3Vector& turn) {
    const double square = 0.25 * turn.SquareNorm();
    if (square < 0.01) {  // series of the cosine and the sine of half the angle, exact to rounding
        const double cosine = 1 - square / 2 * (1 - square / 12 * (1 - square / 30 * (1 - square / 56)));
        const double sine = 1 - square / 6 * (1 - square / 20 * (1 - square / 42 * (1 - square / 72)));
        return {cosine, 0.5 * sine * turn.x, 0.5 * sine * turn.y, 0.5 * sine * turn.z};
    }
    const double half = std::sqrt(square), share = 0.5 * std::sin(half) / half;
    return {std::cos(half), share * turn.x, share * turn.y, share * turn.z};
}

void AddAtPoint(VEQDynWrench& sum, const VEQTYV3Vector& arm, const VEQTYV3Vector& impulse) {
    sum += {impulse, Cross(arm, impulse)};
}

bool IsSpecialModeActive(const VEQDynPhysical& body) {
    return body.GetSolver() && body.GetSolver()->IsSpecialModeActive();
}

}  // namespace

VEQDynPhysical::VEQDynPhysical(VEQMemAllocator& allocator, VEQDynShape* shape, VEQDynMaterial* material)
    : VEQDynCollidable(allocator, shape), material_(material) {
    objectType_ = eRigidBody;
    SetDefaultSleepParameters();
}

VEQDynPhysical::~VEQDynPhysical() {
    for (VEQDynForce* force : forces_)
        force->body_ = nullptr;
}

void VEQDynPhysical::SetMaterial(VEQDynMaterial* material) {
    material_ = VEQDynPublicRef<VEQDynMaterial>(material);
    ContactsChanged();
}

void VEQDynPhysical::SetInertia(VEQDynInertia* inertia) {
    inertia_ = VEQDynPublicRef<VEQDynInertia>(inertia);
    UpdateCenterOfMass();
}

// Placement

void VEQDynPhysical::SetPosition(double x, double y, double z) {
    VEQDynCollidable::SetPosition(x, y, z);
    ComputeBoundingVolume();
}

void VEQDynPhysical::ConvertUnits(double factor, const VEQTYV3Vector& shift) {
    const double threshold = sleepVelocityThreshold_ * factor;
    VEQDynCollidable::ConvertUnits(factor, shift);
    sleepVelocityThreshold_ = threshold;
    SetVelocity(state_.linearVelocity * factor, state_.angularVelocity);
    ScaleAppliedImpulsesForDistance(factor);
    UpdateCenterOfMass();
}

void VEQDynPhysical::PlacementChanged() {
    VEQDynCollidable::PlacementChanged();
    UpdateCenterOfMass();
    WakeUp();
}

void VEQDynPhysical::RefreshCenterOfMassPlacement() {
    UpdateCenterOfMass();
    ContactsChanged();
}

void VEQDynPhysical::UpdateCenterOfMass() {
    if (inertia_) inertiaRevision_ = inertia_->GetRevision();
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(transformation_.GetMatrix());
    state_.comOrientation = inertia_ ? orientation * inertia_->GetPrincipalAxes() : orientation;
    state_.comPosition = transformation_ * VEQTYV3Point(inertia_ ? inertia_->GetCenterOfGravity() : VEQTYV3Vector());
    UpdateWorldInertia();
}

void VEQDynPhysical::UpdateWorldInertia() {
    if (!inertia_) return;
    const VEQTYV3x3Matrix r = state_.comOrientation.GetMatrix();
    const VEQTYV3Vector& inverse = inertia_->GetInversePrincipalMoments();
    state_.inverseMass = inertia_->GetInverseMass();
    state_.worldInverseInertia = r * VEQTYV3x3Matrix::Diagonal(inverse.x, inverse.y, inverse.z) * r.Transpose();
}

void VEQDynPhysical::ApplyCenterOfMassPlacement(const VEQDynTwist& meanVelocity, const VEQDynTwist& push, double step) {
    TurnCenterOfMass(meanVelocity.angular, step);
    const VEQTYVQuaternion turn = MakeTurn(push.angular * step);
    state_.comOrientation = turn * state_.comOrientation;
    state_.angularVelocity = turn.GetMatrix() * state_.angularVelocity;
    state_.comPosition += step * (meanVelocity.linear + push.linear);
    if (step > 0.0) {
        acceleration_[0] = (state_.linearVelocity - previous_.velocity[0]) / step;
        acceleration_[1] = (state_.angularVelocity - previous_.velocity[1]) / step;
    }
    if (inertia_) {
        const VEQTYV3x3Matrix rotation = (state_.comOrientation * inertia_->GetPrincipalAxes().Conjugate()).GetMatrix();
        transformation_ = {state_.comPosition - rotation * inertia_->GetCenterOfGravity(), rotation};
        UpdateWorldInertia();
    }
    AdvanceRestTimer(step);
    if (push.linear.Norm() > 0.25 * sleepVelocityThreshold_) restTime_ = 0.0;  // still on its way out of something
}

/// The free rotation as a sequence of turns that keep the angular momentum: the exact one of a symmetric top between
/// two halves of what the third moment adds. However slender the body, its energy stays (F. Fassò, Comparison of
/// splitting algorithms for the rigid body, 2003).
void VEQDynPhysical::TurnCenterOfMass(const VEQTYV3Vector& angularVelocity, double step) {
    const VEQTYV3Vector spin = ComputeSpin();
    VEQTYVQuaternion& q = state_.comOrientation;
    const VEQTYV3Vector inverse = inertia_ ? inertia_->GetInversePrincipalMoments() : VEQTYV3Vector(1, 1, 1);
    // The moments of axes i and j are the most alike.
    const VEQTYV3Vector gaps(std::abs(inverse.y - inverse.z), std::abs(inverse.z - inverse.x),
                             std::abs(inverse.x - inverse.y));
    const int k = gaps.x <= gaps.y && gaps.x <= gaps.z ? 0 : gaps.y <= gaps.z ? 1 : 2;
    const int i = (k + 1) % 3, j = (k + 2) % 3;

    VEQTYV3Vector w = q.GetMatrix().MultTranspose(angularVelocity);
    if (!(inverse.x > 0.0 && inverse.y > 0.0 && inverse.z > 0.0) || gaps[k] + gaps[i] == 0.0) {
        q = MakeTurn(angularVelocity * step) * q;
    } else {
        const VEQTYV3Vector momentum = q.GetMatrix() * VEQTYV3Vector(w.x / inverse.x, w.y / inverse.y, w.z / inverse.z);
        const auto turnAbout = [&](int axis, double time) {
            VEQTYV3Vector turn;
            turn[axis] = time * (inverse[axis] - inverse[j]) * q.GetMatrix().MultTranspose(momentum)[axis];
            if (turn[axis] != 0.0) q = q * MakeTurn(turn);
        };
        turnAbout(i, 0.5 * step);
        turnAbout(k, step);
        q = MakeTurn(momentum * (inverse[j] * step)) * q;
        turnAbout(i, 0.5 * step);
    }
    q.Normalize();
    SetSpin(spin);
}

VEQTYV3Vector VEQDynPhysical::ComputeSpin() const {
    if (!inertia_) return state_.angularVelocity;
    const VEQTYV3x3Matrix r = state_.comOrientation.GetMatrix();
    const VEQTYV3Vector w = r.MultTranspose(state_.angularVelocity);
    const VEQTYV3Vector& inverse = inertia_->GetInversePrincipalMoments();
    return r * VEQTYV3Vector(w.x / inverse.x, w.y / inverse.y, w.z / inverse.z);
}

void VEQDynPhysical::SetSpin(const VEQTYV3Vector& spin) {
    if (!inertia_) return;
    const VEQTYV3x3Matrix r = state_.comOrientation.GetMatrix();
    const VEQTYV3Vector l = r.MultTranspose(spin);
    const VEQTYV3Vector& inverse = inertia_->GetInversePrincipalMoments();
    state_.angularVelocity = r * VEQTYV3Vector(l.x * inverse.x, l.y * inverse.y, l.z * inverse.z);
}

void VEQDynPhysical::IntegrateStep(double step, bool withGravity, double shareOfNewVelocity) {
    if (!inertia_) return;
    const bool ignoresInertia = GetSolver() && GetSolver()->IsInertiaIgnored();
    stepForce_ = GetAppliedForce(withGravity);
    const VEQTYV3Vector acceleration = (ignoresInertia ? 1.0 : state_.inverseMass) * stepForce_.force;
    const VEQTYV3Vector spin = ignoresInertia ? stepForce_.torque : state_.worldInverseInertia * stepForce_.torque;

    const VEQDynTwist v = GetVelocity();
    const double share = shareOfNewVelocity * step;
    SetVelocity(linearDampingFactor_ * (v.linear + step * acceleration),
                angularDampingFactor_ * (v.angular + step * spin));
    ApplyCenterOfMassPlacement({v.linear + share * acceleration, v.angular + share * spin}, {}, step);
}

// Velocities and energies

VEQDynTwist VEQDynPhysical::GetVelocity() const {
    return IsSpecialModeActive(*this) ? VEQDynTwist() : VEQDynTwist{state_.linearVelocity, state_.angularVelocity};
}

void VEQDynPhysical::GetVelocity(double (&velocity)[6]) const {
    const VEQDynTwist v = GetVelocity();
    std::copy_n(&v.linear.x, 3, velocity);
    std::copy_n(&v.angular.x, 3, velocity + 3);
}

void VEQDynPhysical::SetVelocity(const VEQTYV3Vector& linear, const VEQTYV3Vector& angular) {
    state_.linearVelocity = linear;
    state_.angularVelocity = angular;
}

VEQTYV3Vector VEQDynPhysical::GetPointVelocity(const VEQTYV3Point& point) const {
    return state_.linearVelocity + Cross(state_.angularVelocity, point - state_.comPosition);
}

void VEQDynPhysical::StandStill() {
    SetMotionMode(eMS, true, false);
    SetVelocity({}, {});
    appliedImpulse_ = contactImpulse_ = VEQDynWrench();
    filteredAcceleration_.reset();
    restTime_ = restedShare * sleepTimeThreshold_;
}

void VEQDynPhysical::SetDamping(double linear, double angular) {
    linearDamping_ = linear;
    angularDamping_ = angular;
}

void VEQDynPhysical::ComputeDampingFactors(double step) {
    if (!(step > 0.0)) return;
    linearDampingFactor_ = DampingFactor(linearDamping_, step);
    angularDampingFactor_ = DampingFactor(angularDamping_, step);
}

double VEQDynPhysical::ComputeKineticEnergy() const {
    if (!inertia_ || IsSpecialModeActive(*this)) return 0.0;
    const VEQTYV3Vector w = state_.comOrientation.GetMatrix().MultTranspose(state_.angularVelocity);
    const VEQTYV3Vector& moments = inertia_->GetPrincipalMoments();
    return 0.5 * (inertia_->GetMass() * state_.linearVelocity.SquareNorm() + moments.x * w.x * w.x +
                  moments.y * w.y * w.y + moments.z * w.z * w.z);
}

double VEQDynPhysical::ComputeGravityPotentialEnergy() const {
    if (!inertia_ || !GetWorld()) return 0.0;
    VEQTYV3Vector origin;
    if (TYVDynObject* object = GetPublicObject()) origin = GetTranslateOriginVector(*object->GetTYVDynFactory());
    return -inertia_->GetMass() * Dot(GetWorld()->GetGravity(), state_.comPosition - origin);
}

// Forces

void VEQDynPhysical::AddImpulseAtPoint(const VEQTYV3Point& point, const VEQTYV3Vector& impulse, bool wake) {
    AddAtPoint(appliedImpulse_, point - state_.comPosition, impulse);
    if (wake && !IsFixed()) WakeUp();
}

void VEQDynPhysical::AddContactImpulseAtPoint(const VEQTYV3Point& point, const VEQTYV3Vector& impulse, bool wake) {
    AddAtPoint(contactImpulse_, point - state_.comPosition, impulse);
    if (wake && !IsFixed()) WakeUp();
}

void VEQDynPhysical::ResetForces() {
    isForceVariable = false;
    resultant_ = appliedImpulse_ = contactImpulse_ = VEQDynWrench();
    appliedTorque_ = VEQTYV3Vector();
}

void VEQDynPhysical::ComputeResultantForce(double step) {
    if (IsFixed()) return;
    const double rate = step != 0.0 ? 1.0 / step : 0.0;
    resultant_ = {rate * contactImpulse_.force, rate * contactImpulse_.torque};
    if (GetSolver() && GetSolver()->IsInertiaIgnored()) return;
    resultant_ += {rate * appliedImpulse_.force, rate * appliedImpulse_.torque + appliedTorque_};
    for (const auto& element : forceElements_) {
        const VEQTYV3Vector force = element->GetForce(), arm = element->GetApplicationPoint() - state_.comPosition;
        resultant_ += {force, element->GetTorque() + Cross(arm, force)};
    }
}

VEQDynWrench VEQDynPhysical::GetAppliedForce(bool withGravity) const {
    VEQDynWrench wrench = resultant_;
    if (withGravity && inertia_ && GetWorld()) wrench.force += inertia_->GetMass() * GetWorld()->GetGravity();
    return wrench;
}

void VEQDynPhysical::ScaleAppliedImpulsesForDistance(double factor) {
    appliedImpulse_.force *= factor;
    appliedImpulse_.torque *= factor * factor;
}

void VEQDynPhysical::ScaleAppliedImpulsesForMass(double factor) {
    appliedImpulse_.force *= factor;
    appliedImpulse_.torque *= factor;
}

VEQTYV3x3Matrix VEQDynPhysical::ComputeImpulseResponseMatrix(const VEQDynCollision& at,
                                                             const VEQDynCollision& from) const {
    if (IsFixed()) return VEQTYV3x3Matrix(0.0);
    const bool ignoresInertia = GetSolver() && GetSolver()->IsInertiaIgnored();
    const double inverseMass = ignoresInertia ? 1.0 : state_.inverseMass;
    const VEQTYV3x3Matrix inverseInertia = ignoresInertia ? VEQTYV3x3Matrix() : state_.worldInverseInertia;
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

// Sleep

void VEQDynPhysical::SetFixed(bool fixed) {
    const bool hasDefaultThreshold = sleepVelocityThreshold_ == sleepVelocityShare * GetRadius();
    if (proximityIsland) proximityIsland->WakeUp();
    if (fixed != IsFixed()) {
        SetVelocity({}, {});
        restTime_ = 0.0;
        ClampFilteredVelocity();
    }
    VEQDynCollidable::SetFixed(fixed);
    if (hasDefaultThreshold) sleepVelocityThreshold_ = sleepVelocityShare * GetRadius();
}

void VEQDynPhysical::WakeUpAlone() {
    frozen_ = false;
    awake_ = true;
    motionMode_ = eMS;
    restTime_ = 0.0;
    filteredAcceleration_.reset();
    ClampFilteredVelocity();
}

void VEQDynPhysical::WakeUp() {
    if (!IsWakeable() || IsFixed()) return;
    WakeUpAlone();
    if (proximityIsland) proximityIsland->WakeUp();
}

void VEQDynPhysical::Freeze() {
    frozen_ = awake_ = false;
    motionMode_ = eMS;
    restTime_ = restedShare * sleepTimeThreshold_;
    std::fill_n(filteredVelocity_, 6, 0.0);
    SetVelocity({}, {});
    acceleration_[0] = acceleration_[1] = VEQTYV3Vector();
}

void VEQDynPhysical::SetSleepParameters(int enabled, double time, double velocity) {
    if (enabled >= 0) autoSleep_ = enabled != 0;
    if (time > -0.5) sleepTimeThreshold_ = time;
    if (velocity > -0.5) sleepVelocityThreshold_ = velocity;
}

void VEQDynPhysical::SetDefaultSleepParameters() {
    SetSleepParameters(1, defaultSleepTime, sleepVelocityShare * GetRadius());
}

void VEQDynPhysical::UpdateBoundingData() {
    wetBody_.reset();  // the shape may be another one
    VEQDynCollidable::UpdateBoundingData();
    sleepVelocityThreshold_ = sleepVelocityShare * GetRadius();
    std::fill_n(filteredVelocity_, 6, 0.0);
}

void VEQDynPhysical::AdvanceRestTimer(double step) {
    const bool gainsSpeed = IsGainingSpeed();
    if (IsMoving(sleepSmoothing) || gainsSpeed) {
        restTime_ = 0.0;
        ClampFilteredVelocity();
    } else {
        restTime_ += step;
    }
}

bool VEQDynPhysical::IsGainingSpeed() {
    constexpr double smoothing = 0.9, share = 0.03;  // of gravity
    const VEQTYV3Vector& a = acceleration_[0];
    filteredAcceleration_ = filteredAcceleration_ ? smoothing * *filteredAcceleration_ + (1.0 - smoothing) * a : a;
    const double gravity = GetWorld() ? GetWorld()->GetGravity().Norm() : 0.0;
    return gravity > 0.0 && filteredAcceleration_->Norm() > share * gravity;
}

void VEQDynPhysical::ClampFilteredVelocity() {
    const double limit = 5.0 * sleepVelocityThreshold_;
    for (int i = 0; i < 3; ++i) {
        filteredVelocity_[i] = std::clamp(state_.linearVelocity[i], -limit, limit);
        filteredVelocity_[3 + i] = std::clamp(state_.angularVelocity[i] * GetRadius(), -limit, limit);
    }
}

bool VEQDynPhysical::IsMoving(double smoothing) {
    if (!autoSleep_) return true;

    // Too few contacts to rest on: a sphere needs one, a capsule two, a box three. A joint may hold anything.
    const int nbSupports = nbContacts + static_cast<int>(constraints.size());
    const bool hasJoint = std::any_of(constraints.begin(), constraints.end(), [](const VEQDynConstraint* c) {
        return c->GetConstraintKind() == VEQDynConstraint::eJointKind;
    });
    const int needed = GetShape() ? GetShape()->GetNbRestingContacts() : 3;
    if (!hasJoint && nbSupports < std::min(needed, 3)) return true;

    const double limit = 5.0 * sleepVelocityThreshold_;
    const auto smooth = [&](double& filtered, double velocity) {
        filtered = (1.0 - smoothing) * std::clamp(velocity, -limit, limit) + smoothing * filtered;
        return filtered * filtered;
    };
    double linear = 0.0, angular = 0.0;
    for (int i = 0; i < 3; ++i) {
        linear += smooth(filteredVelocity_[i], state_.linearVelocity[i]);
        angular += smooth(filteredVelocity_[3 + i], state_.angularVelocity[i] * GetRadius());
    }
    return std::max(linear, angular) > sleepVelocityThreshold_ * sleepVelocityThreshold_;
}

// Contacts of recent steps

VEQDynCollisionMapItem& VEQDynPhysical::GetCollisionMapItem(VEQDynCollidable& other) {
    const auto item = std::find_if(collisionMap_.begin(), collisionMap_.end(),
                                   [&](const VEQDynCollisionMapItem& i) { return i.GetOther() == &other; });
    return item != collisionMap_.end() ? *item : collisionMap_.emplace_back(other);
}

void VEQDynPhysical::AgeCollisionMap(int limit) {
    for (VEQDynCollisionMapItem& item : collisionMap_)
        item.Age();
    std::erase_if(collisionMap_, [&](const VEQDynCollisionMapItem& item) { return item.GetAge() <= limit; });
}

void VEQDynPhysical::RemoveCollisionMapEntriesOfThoseWhoLeft() {
    std::erase_if(collisionMap_, [](const VEQDynCollisionMapItem& item) { return item.GetOther()->hasLeft; });
}

void VEQDynPhysical::ClearCollisionMap() {
    collisionMap_.clear();
}

void VEQDynPhysical::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (!GetExpressionManager()) return;
    if (id >= O_Gx && id <= O_GTz) {
        MapInputForExpression(id, variable);
    } else {
        VEQDynCollidable::MapOuputParamValue(id, variable);
    }
}

void VEQDynPhysical::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    const TYVDynOutputParamEnum id = entry->GetOutputParam();
    TYVDynFactory* factory = FindFactory();
    if (id < O_Gx || id > O_GTz || !factory) return VEQDynCollidable::UpdateOutputParamValue(tree, entry);
    const auto length = [&](const VEQTYV3Vector& v) { return FromImplDistanceVector(*factory, v); };
    const VEQTYV3Vector values = [&]() -> VEQTYV3Vector {
        switch ((id - O_Gx) / 3) {
            case 0:
                return FromImplPosition(*factory, state_.comPosition);
            case 1: {
                double angles[3];
                state_.comOrientation.ExportAngles(angles);
                return {angles[0], angles[1], angles[2]};
            }
            case 2:
                return length(state_.linearVelocity);
            case 3:
                return state_.angularVelocity;
            case 4:
                return length(acceleration_[0]);
            case 5:
                return acceleration_[1];
            case 6:
                return FromImplForce(*factory, stepForce_.force);
            default:
                return FromImplTorque(*factory, stepForce_.torque);
        }
    }();
    SetOutputValue(entry, values[(id - O_Gx) % 3]);
}

VEQDynRigidBody::VEQDynRigidBody(VEQMemAllocator& allocator, VEQDynShape* shape, VEQDynMaterial* material)
    : VEQDynPhysical(allocator, shape, material) {}

void VEQDynRigidBody::Advance(double) {
    if (GetMaterial()) GetMaterial()->hasChanged = false;
}
