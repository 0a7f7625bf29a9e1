/*
 * Carries a body through its steps and decides what it needs to fall asleep and wake. The
 * placement of the body and that of its centre of mass tell the same thing twice:
 * `UpdateCenterOfMass` derives the second from the first after a change from outside,
 * `FollowCenterOfMass` the first from the second after a motion. Inverse moments are kept in the
 * principal axes and turned into world axes by `UpdateWorldInertia`, which has to run after a
 * turn. At the end of a step `EndStep` takes the accelerations and feeds the rest timer. Bodies
 * that sleep together wake through their island.
 */
#include "Model/VEQDynPhysical.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <TYVDynamics/TYVDynObject.h>

#include "Frame/UnitScaling.h"
#include "Frame/VEQDynInputForExpression.h"
#include "GeometryOps/VEQDynWetBodyOp.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/Simulation.h"
#include "Model/VEQDynMSProximityIsland.h"
#include "Model/VEQDynWorld.h"
#include "Numerics/Integrators/FreeRotation.h"
#include "Shapes/VEQDynShape.h"

namespace {

// Damping is the share of velocity lost in one unit of time, so the factor is (1 - damping) to the
// power of the step, however finely time is cut: 0.19 over a step of 0.5 leaves 0.9, and two such
// steps leave 0.81. From 1 on nothing is left, and the logarithm is not asked.
double DampingFactor(double damping, double step) {
    if (damping <= 0.0) return 1.0;
    return damping < 1.0 ? std::exp(step * std::log1p(-damping)) : 0.0;
}

}  // namespace

VEQDynPhysical::VEQDynPhysical(VEQMemAllocator& allocator, VEQDynShape* shape, VEQDynMaterial* material)
    : VEQDynCollidable(allocator, shape), material_(material) {
    physical_ = this;
    objectType_ = eRigidBody;
    SetDefaultSleepParameters();
}

VEQDynPhysical::~VEQDynPhysical() {
    // A force may live longer than the body and must not find it any more.
    for (VEQDynForce* force : forces_)
        force->body_ = nullptr;
    // Another body may have become the carrier meanwhile; then the descriptor is left to it.
    if (flexibleDescriptor_ && flexibleDescriptor_->GetCarrier() == this) flexibleDescriptor_->SetCarrier(nullptr);
}

void VEQDynPhysical::SetMaterial(VEQDynMaterial* material) {
    if (material_ == material) return;
    material_ = VEQDynPublicRef<VEQDynMaterial>(material);
    ContactsChanged();
}

void VEQDynPhysical::SetInertia(VEQDynInertia* inertia) {
    if (inertia_ == inertia) return;
    inertia_ = VEQDynPublicRef<VEQDynInertia>(inertia);
    // `UpdateCenterOfMass` renews moments and size only when there is an inertia whose revision
    // differs, so both are done here as well. That covers a null inertia too, which gives inverse
    // moments of 1.
    inertiaRevision_ = {};
    isInertiaNew = true;
    InvertMoments();
    rest_.FollowRadius(MeasureSize());
    UpdateCenterOfMass();
    ContactsChanged();
}

void VEQDynPhysical::SetFlexibleDescriptor(VEQDynFlexibleDescriptor* descriptor) {
    if (flexibleDescriptor_ == descriptor) return;
    // Reads the member at the time of the call: the same function visits the nodes of the former
    // descriptor before the exchange and those of the new one after it.
    const auto forEachNode = [this](auto visit) {
        if (!flexibleDescriptor_) return;
        for (int i = 0; i < flexibleDescriptor_->GetNbNodes(); ++i)
            visit(flexibleDescriptor_->GetNode(i));
        visit(flexibleDescriptor_->GetReferenceNode());
    };
    forEachNode([this](VEQDynFlexibleNode* node) { RemoveChild(node); });
    if (flexibleDescriptor_ && flexibleDescriptor_->GetCarrier() == this) flexibleDescriptor_->SetCarrier(nullptr);
    flexibleDescriptor_ = VEQDynPublicRef<VEQDynFlexibleDescriptor>(descriptor);
    if (descriptor) descriptor->SetCarrier(this);
    forEachNode([this](VEQDynFlexibleNode* node) { AddChild(node); });
    WakeUp();
}

// Placement

void VEQDynPhysical::SetPosition(double x, double y, double z) {
    VEQDynCollidable::SetPosition(x, y, z);
    ComputeBoundingVolume();
}

void VEQDynPhysical::ConvertUnits(double factor, const VEQTYV3Vector& shift) {
    // Kept aside and put back after the base class has converted, so that a threshold set by the
    // host survives as the same speed in new units.
    const bool isByRadius = rest_.isByRadius;
    const double threshold = rest_.sleepVelocity * factor;
    VEQDynCollidable::ConvertUnits(factor, shift);
    rest_.sleepVelocity = threshold;
    rest_.isByRadius = isByRadius;
    // Angular velocities contain no length and stay as they are, here and in the lead and the
    // delay.
    SetVelocity(state_.linearVelocity * factor, state_.angularVelocity);
    lead.speed.linear = factor * lead.speed.linear;
    lead.gravity = factor * lead.gravity;
    delay.gone.linear = factor * delay.gone.linear;
    delay.taken.linear = factor * delay.taken.linear;
    ScaleAppliedImpulsesForDistance(factor);
    UpdateCenterOfMass();
    inertiaRevision_ = {};       // the world may not have been converted yet
    if (IsFixed()) BeginStep();  // it has not moved
}

void VEQDynPhysical::PlacementChanged() {
    VEQDynCollidable::PlacementChanged();
    UpdateCenterOfMass();
    WakeUp();
}

void VEQDynPhysical::TakeOverChanges() {
    // Asked before the base class takes over its changes. The inertia is not among them, since
    // `RefreshInertia` reports its own change.
    const bool isNew = IsNew(framesRevision_) || (material_ && IsNew(material_->revision)) ||
                       (flexibleDescriptor_ && IsNew(flexibleDescriptor_->GetRevision()));
    VEQDynCollidable::TakeOverChanges();
    RefreshInertia();
    if (isNew) ContactsChanged();
}

/// Squares of the distances from its principal axes at which the mass of a body counts that has no moments. What
/// touches others needs some: a box without any would turn away under its own corners.
static VEQTYV3Vector FindLeastMoments(const VEQDynPhysical& body) {
    constexpr double point = 1e-10, share = 0.01;  // square metres; of the squares of its own distances
    const double metre = body.GetWorld() ? body.GetWorld()->GetMetre() : 1.0, ofPoint = point * metre * metre;
    VEQTYV3Vector squares;
    const VEQTYV3x3Matrix axes = body.GetInertia()->GetPrincipalAxes().GetMatrix();
    for (int i = 0; i < 3 && body.GetShape(); ++i) {
        const VEQDynInterval extent = body.GetShape()->GetExtent(axes.GetColumn(i), 0.0);
        // Half the width along this principal axis. A box of half widths 1, 2 and 3 gets the
        // squares 0.01, 0.04 and 0.09, and so 0.13, 0.10 and 0.05 as sums of the two axes across.
        // An endless extent adds nothing.
        const double half = 0.5 * body.GetScaleDistance() * (extent.upper - extent.lower);
        if (std::isfinite(half)) squares[i] = share * half * half;
    }
    return {std::max(squares.y + squares.z, ofPoint), std::max(squares.x + squares.z, ofPoint),
            std::max(squares.x + squares.y, ofPoint)};
}

void VEQDynPhysical::InvertMoments() {
    inverseMoments_ = {1, 1, 1};
    if (!inertia_) return;
    constexpr double least = 1e-20;  // that can be inverted
    const VEQTYV3Vector& moments = inertia_->GetPrincipalMoments();
    const bool areThere = std::min({moments.x, moments.y, moments.z}) > least;
    // Left at zero when all moments can be inverted, for then the division by them below is not
    // reached.
    const VEQTYV3Vector others = areThere ? VEQTYV3Vector() : FindLeastMoments(*this);
    // Chosen for each axis: a moment that is large enough keeps its own inverse even if another
    // one is missing. The replacement is a square of a distance, so the inverse mass over it is an
    // inverse moment.
    for (int i = 0; i < 3; ++i)
        inverseMoments_[i] = moments[i] > least ? 1.0 / moments[i] : inertia_->GetInverseMass() / others[i];
    UpdateWorldInertia();
}

void VEQDynPhysical::RefreshInertia() {
    if (!inertia_ || inertia_->GetRevision() == inertiaRevision_) return;
    UpdateCenterOfMass();
    ContactsChanged();
}

void VEQDynPhysical::UpdateCenterOfMass() {
    // The revision is noted before the work, so that a second call with the same inertia only
    // renews the placement.
    if (inertia_ && inertia_->GetRevision() != inertiaRevision_) {
        inertiaRevision_ = inertia_->GetRevision();
        isInertiaNew = true;
        InvertMoments();
        rest_.FollowRadius(MeasureSize());
    }
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(transformation_.GetMatrix());
    // Turns from the principal axes into the world: first by the axes within the body, then by the
    // body. `FollowCenterOfMass` undoes this with the conjugate, so the order matters in both
    // places.
    SetComOrientation(inertia_ ? orientation * inertia_->GetPrincipalAxes() : orientation);
    state_.comPosition = transformation_ * VEQTYV3Point(inertia_ ? inertia_->GetCenterOfGravity() : VEQTYV3Vector());
    // Needed even after `InvertMoments`, which has still used the former axes.
    UpdateWorldInertia();
}

void VEQDynPhysical::UpdateWorldInertia() {
    if (!inertia_) return;
    const VEQTYV3Vector& inverse = inverseMoments_;
    state_.inverseMass = inertia_->GetInverseMass();
    const VEQTYV3x3Matrix& r = state_.principalAxes;
    // The product R D Rᵀ with the inverse moments as diagonal D. It is symmetric, so one half is
    // computed and mirrored, which keeps both halves exactly equal.
    for (int i = 0; i < 3; ++i) {
        const VEQTYV3Vector row(r(i, 0) * inverse.x, r(i, 1) * inverse.y, r(i, 2) * inverse.z);
        for (int j = i; j < 3; ++j)
            state_.worldInverseInertia(i, j) = state_.worldInverseInertia(j, i) = Dot(row, r.GetRow(j));
    }
}

void VEQDynPhysical::FollowCenterOfMass() {
    if (!inertia_) return;
    const VEQTYVQuaternion& axes = inertia_->GetPrincipalAxes();
    // Without turned principal axes the matrix of the state is already that of the body, and the
    // detour over quaternions is spared.
    const VEQTYV3x3Matrix rotation =
        axes == VEQTYVQuaternion() ? state_.principalAxes : (state_.comOrientation * axes.Conjugate()).GetMatrix();
    // With the centre of mass at (5, 0, 0), a centre of gravity of (1, 0, 0) and no turn, the body
    // lies at (4, 0, 0).
    transformation_ = {state_.comPosition - rotation * inertia_->GetCenterOfGravity(), rotation};
}

void VEQDynPhysical::ApplyCenterOfMassPlacement(const VEQDynTwist& meanVelocity, double step) {
    Move(meanVelocity, step);
    EndStep(step);
}

void VEQDynPhysical::GoFrom(const VEQTYV3Vector& position, const VEQTYVQuaternion& orientation,
                            const VEQDynTwist& meanVelocity, double step) {
    // Starts from the given placement, not from the present one, so it can be repeated with other
    // mean velocities from the same start. The turn is only noted here, and the world inertia is
    // still the former one; `Arrive` settles both.
    SetComOrientation(TurnFreely(orientation, inverseMoments_, meanVelocity.angular, step));
    state_.comPosition = position + step * meanVelocity.linear;
    turnOnWay_ = step * meanVelocity.angular;
    FollowCenterOfMass();
}

void VEQDynPhysical::Arrive(const VEQTYV3Vector& spin, const VEQTYV3Vector& turn) {
    CountTurn(turn);
    turnOnWay_ = {};
    if (!inertia_) return;
    // Before the velocity, which comes from the spin through the inertia of the orientation just
    // reached.
    UpdateWorldInertia();
    state_.angularVelocity = state_.worldInverseInertia * spin;
}

/// A round body among others that spins on the spot would keep all of them awake, although nobody has to make way for
/// it, and a real one would soon be stopped by the small spots where it touches them: so that turn counts little.
static VEQTYV3Vector GetTurnThatCounts(const VEQDynPhysical& body) {
    constexpr double onTheSpot = 0.1;
    const VEQTYV3Vector turn = body.GetVelocity().angular;
    // With fewer than two touched the whole turn counts.
    if (body.GetMotionNotes().nbTouched < 2) return turn;
    const VEQTYV3Vector ofSurface = body.GetTurnOfSurface();
    // A turn of 10 about a direction in which the surface does not turn counts as 1.
    return ofSurface + onTheSpot * (turn - ofSurface);
}

void VEQDynPhysical::EndStep(double step) {
    const bool isLate = delay.time != 0.0 || delay.hasMet;
    if (isLate && constraints.empty() && !tree) delay = {};  // that of mechanisms adds up
    // Both differences are against the velocities in `previous_`, which must still be those of the
    // start of the step. A step of zero keeps the former accelerations.
    if (step > 0.0) {
        acceleration_[0] = (state_.linearVelocity - previous_.velocity[0]) / step;
        acceleration_[1] = (state_.angularVelocity - previous_.velocity[1]) / step;
    }
    // Who is too fast starts the timer again, and the size and the support need not be found.
    if (!rest_.enabled || rest_.IsTooFast(state_.linearVelocity)) return rest_.Restart();
    rest_.Advance(step, {state_.linearVelocity, GetTurnThatCounts(*this)}, MeasureSize(), GetSupport());
}

void VEQDynPhysical::Displace(const VEQDynTwist& displacement, double step) {
    state_.comPosition += displacement.linear;
    // The angular velocity turns with the body, so its components along the principal axes stay
    // and with them the energy of rotation. The linear velocity is not touched: this is a shift,
    // not a motion.
    if (displacement.angular != VEQTYV3Vector()) {
        const VEQTYVQuaternion turn = MakeTurn(displacement.angular);
        SetComOrientation(turn * state_.comOrientation);
        state_.angularVelocity = turn.GetMatrix() * state_.angularVelocity;
        UpdateWorldInertia();
    }
    FollowCenterOfMass();
    rest_.Displace(displacement, step);
}

void VEQDynPhysical::TakeOverMotion(const VEQTYVTransformation& placement, const VEQDynTwist& velocity, double step) {
    transformation_ = placement;
    SetVelocity(velocity.linear, velocity.angular);
    UpdateCenterOfMass();
    if (step > 0.0) EndStep(step);
}

// Angular momentum about the centre of mass: the velocity is taken into the axes `r`, divided by
// the inverse moments and turned back. It uses these and not the moments of the inertia, so that
// it agrees with `UpdateWorldInertia` where moments are missing.
VEQTYV3Vector VEQDynPhysical::ComputeSpin(const VEQTYV3Vector& angularVelocity, const VEQTYV3x3Matrix& r) const {
    if (!inertia_) return angularVelocity;
    const VEQTYV3Vector w = r.MultTranspose(angularVelocity);
    const VEQTYV3Vector& inverse = inverseMoments_;
    return r * VEQTYV3Vector(w.x / inverse.x, w.y / inverse.y, w.z / inverse.z);
}

void VEQDynPhysical::IntegrateStep(double step, bool withGravity, double shareOfNewVelocity) {
    if (!inertia_) return;
    stepForce_ = GetAppliedForce(withGravity);
    // Both are taken before `SetVelocity` overwrites the state, since the displacement below mixes
    // the former velocity with the acceleration.
    const VEQDynTwist v = GetVelocity(), acceleration = ComputeAcceleration(withGravity);
    // A share of 0 moves the body by its former velocity, 1 by the new one, 0.5 by their mean,
    // each without damping. From speed 1 with an acceleration of 2, a step of 0.1 and share 1 go
    // 0.12 far.
    const double share = shareOfNewVelocity * step;
    SetVelocity(linearDampingFactor_ * (v.linear + step * acceleration.linear),
                angularDampingFactor_ * (v.angular + step * acceleration.angular));
    // After the new velocity is set, because `EndStep` reads it for the accelerations and for the
    // rest.
    ApplyCenterOfMassPlacement({v.linear + share * acceleration.linear, v.angular + share * acceleration.angular},
                               step);
}

// Velocities and energies

VEQDynTwist VEQDynPhysical::GetVelocity() const {
    return {state_.linearVelocity, state_.angularVelocity};
}

void VEQDynPhysical::GetVelocity(double (&velocity)[6]) const {
    const VEQDynTwist v = GetVelocity();
    // Linear part first, then the angular one, each in the order x, y, z.
    std::copy_n(&v.linear.x, 3, velocity);
    std::copy_n(&v.angular.x, 3, velocity + 3);
}

void VEQDynPhysical::SetVelocity(const VEQTYV3Vector& linear, const VEQTYV3Vector& angular) {
    state_.linearVelocity = linear;
    state_.angularVelocity = angular;
}

void VEQDynPhysical::StandStill() {
    // First of all, because waking sets the motion mode and the awake state of this body as well.
    if (proximityIsland) proximityIsland->WakeUp();
    SetMotionMode(eMS, true, false);
    SetVelocity({}, {});
    // Pushes that still wait would set the body in motion again.
    appliedImpulse_ = kick_ = VEQDynWrench();
    rest_.Restart();
}

VEQDynPhysical::Motion VEQDynPhysical::GetMotion() const {
    return {transformation_, state_, previous_,      {acceleration_[0], acceleration_[1]},
            appliedImpulse_, kick_,  appliedTorque_, rest_,
            tautness,        lead,   delay,          turned_,
            formerPush};
}

// The counterpart of `GetMotion`: a field added to one has to be added to the other. The world
// inertia needs no renewal, as it is part of the state.
void VEQDynPhysical::SetMotion(const Motion& motion) {
    transformation_ = motion.placement;
    state_ = motion.state;
    previous_ = motion.previous;
    std::copy_n(motion.acceleration, 2, acceleration_);
    appliedImpulse_ = motion.appliedImpulse;
    kick_ = motion.kick;
    appliedTorque_ = motion.appliedTorque;
    // The saved motion may hold a push or a lead, so both flags are raised without looking.
    isPushed_ = true;
    rest_ = motion.rest;
    tautness = motion.tautness;
    lead = motion.lead;
    mayHaveLead = true;
    delay = motion.delay;
    turned_ = motion.turned;
    formerPush = motion.formerPush;
    // The way that `GoFrom` had noted belongs to the motion just discarded.
    turnOnWay_ = {};
}

void VEQDynPhysical::SetLinearDamping(double damping) {
    if (std::exchange(linearDamping_, damping) != damping && !IsFixed()) NotifyChanged();
}

void VEQDynPhysical::SetAngularDamping(double damping) {
    // The first call counts as a change even with the value already there, since a damping that
    // was set also acts where `ComputeDampingFactors` would otherwise let the body turn freely.
    const bool wasSet = std::exchange(isAngularDampingSet_, true);
    const double former = std::exchange(angularDamping_, damping);
    if ((!wasSet || former != damping) && !IsFixed()) NotifyChanged();
}

void VEQDynPhysical::ComputeDampingFactors(double step) {
    // Without a step the former factors stay.
    if (!(step > 0.0)) return;
    const bool turnsFreely = !isAngularDampingSet_ && GetSolver() && GetSolver()->IsInJointCoordinates();
    linearDampingFactor_ = DampingFactor(linearDamping_, step);
    angularDampingFactor_ = turnsFreely ? 1.0 : DampingFactor(angularDamping_, step);
}

// The load that would take away in one step what the factors take: with factor 0.9, mass 2, speed
// 10 and a step of 0.1 it is -20, whose impulse of -2 lowers the speed by 1.
VEQDynWrench VEQDynPhysical::ComputeDampingForce(double step) const {
    if (!inertia_ || !(step > 0.0)) return {};
    return {(linearDampingFactor_ - 1.0) * inertia_->GetMass() / step * state_.linearVelocity,
            (angularDampingFactor_ - 1.0) / step * ComputeSpin()};
}

VEQDynPhysical::MassMotion VEQDynPhysical::FindMassMotion() const {
    return {GetMass(),
            state_.comPosition,
            state_.comOrientation,
            GetVelocity(),
            {acceleration_[0], acceleration_[1]},
            GetWorld() ? GetWorld()->GetGravity() : VEQTYV3Vector()};
}

// Acceleration and gravity are not filled in and keep their defaults.
VEQDynPhysical::MassMotion VEQDynPhysical::FindFormerMassMotion() const {
    MassMotion former;
    former.mass = GetMass();
    former.position = previous_.comPosition;
    former.orientation = previous_.comOrientation;
    former.velocity = {previous_.velocity[0], previous_.velocity[1]};
    return former;
}

double VEQDynPhysical::ComputeKineticEnergy() const {
    if (!inertia_) return 0.0;
    // In the principal axes the inertia has no mixed terms, so three squares are enough. Here the
    // moments are those of the inertia itself: where they are zero, turning has no energy.
    const VEQTYV3Vector w = state_.principalAxes.MultTranspose(state_.angularVelocity);
    const VEQTYV3Vector& moments = inertia_->GetPrincipalMoments();
    return 0.5 * (inertia_->GetMass() * state_.linearVelocity.SquareNorm() + moments.x * w.x * w.x +
                  moments.y * w.y * w.y + moments.z * w.z * w.z);
}

double VEQDynPhysical::ComputeGravityPotentialEnergy() const {
    const MassMotion whole = FindMassMotion();
    if (whole.gravity == VEQTYV3Vector()) return 0.0;
    VEQTYV3Vector origin;
    if (TYVDynObject* object = GetPublicObject()) origin = GetTranslateOriginVector(*object->GetTYVDynFactory());
    // The height counts from the host's origin, not from the shifted one of the implementation.
    // Mass 2 under gravity (0, 0, -10) at z = 3 has 60.
    return -whole.mass * Dot(whole.gravity, whole.position - origin);
}

// Sleep

void VEQDynPhysical::SetFixed(bool fixed) {
    // Before the base class fixes the body: the island passes over fixed bodies when it wakes its
    // members.
    if (proximityIsland) proximityIsland->WakeUp();
    if (fixed != IsFixed()) {
        if (fixed && !hasMoved) BeginStep();  // what the host does from now on counts as a way of the ground
        SetVelocity({}, {});
        rest_.Restart();
    }
    VEQDynCollidable::SetFixed(fixed);
    rest_.FollowRadius(MeasureSize());
}

// Does not touch the island, which calls this for each of its movable bodies after letting go of
// them.
void VEQDynPhysical::WakeUpAlone() {
    if (outsideWorld_) {
        outsideWorld_ = !IsInsideWorldBox();
        NotifyChanged();  // the motion solver has let go of it
    }
    awake_ = true;
    motionMode_ = eMS;
    rest_.Restart();
}

void VEQDynPhysical::WakeUp() {
    if (!IsWakeable() || IsFixed()) return;
    WakeUpAlone();
    // The island clears its list and the pointer here, and may wake this body a second time, which
    // changes nothing more.
    if (proximityIsland) proximityIsland->WakeUp();
}

void VEQDynPhysical::FallAsleep() {
    awake_ = false;
    motionMode_ = eMS;
    rest_.SetRested();
    SetVelocity({}, {});
    acceleration_[0] = acceleration_[1] = VEQTYV3Vector();
}

/// Who rises or sinks steadily is on his way, however slow he is: his weight does work. Damping is no load: it ends
/// with the motion.
bool VEQDynPhysical::IsBalanced(double step) const {
    if (!inertia_) return true;
    constexpr double steadyShare = 0.1;  // of the sleep velocity
    const VEQTYV3Vector gravity = GetWorld() ? GetWorld()->GetGravity() : VEQTYV3Vector();
    // The product with gravity leaves the vertical part of the mean velocity: with a sleep
    // velocity of 0.01, more than 0.001 up or down is a way. Without gravity both sides are zero
    // and nobody is held back.
    if (std::abs(Dot(gravity, rest_.GetMeanVelocity().linear)) > steadyShare * rest_.sleepVelocity * gravity.Norm())
        return false;
    const VEQDynTwist acceleration = rest_.GetMeanAcceleration();
    // What the mean accelerations tell of the load left over, less what damping alone explains.
    const VEQDynWrench sum{inertia_->GetMass() * acceleration.linear,
                           ComputeSpin(acceleration.angular, state_.principalAxes)};
    return IsNegligible(sum - ComputeDampingForce(step));
}

/// Of somebody into whom it has sunk. That is slow, and a plate that fell asleep meanwhile would lie crooked.
bool VEQDynPhysical::IsGettingOut() const {
    const auto isLeaving = [this](const auto& contact) { return contact->IsBeingLeft(rest_.sleepTime); };
    return std::ranges::any_of(collisionMap_,
                               [&](const auto& item) { return std::ranges::any_of(item.GetCollisions(), isLeaving); });
}

bool VEQDynPhysical::IsPushedHard() const {
    // The stronger of the two pushes, not their sum. It is hard when it alone would accelerate the
    // body more than gravity does: at mass 2 and gravity 10, a push of 30 does and one of 10 does
    // not. Without gravity any push is hard.
    const double push = std::max(GetAppliedLoad().force.Norm(), motionNotes_.springForces);
    return push > 0.0 && state_.inverseMass * push > (GetWorld() ? GetWorld()->GetGravity().Norm() : 0.0);
}

bool VEQDynPhysical::IsNegligible(const VEQDynWrench& load) const {
    if (!inertia_) return true;
    constexpr double share = 2e-4;   // of what they balance: solvers leave so much
    constexpr double ages = 1000.0;  // who takes so long to gain his sleep velocity is not on his way anywhere
    const double mass = inertia_->GetMass(), slow = rest_.sleepVelocity / ages, radius = MeasureSize();
    const VEQTYV3Vector& moments = inertia_->GetPrincipalMoments();
    const double weight = GetWorld() ? mass * GetWorld()->GetGravity().Norm() : 0.0;
    const double felt = weight + GetMotionNotes().springForces + resultant_.force.Norm();
    // Two allowances add up: a share of the forces felt, and the load that gives the sleep
    // velocity only after 1000 units of time. For mass 10 under gravity 10 with a sleep velocity
    // of 0.01, without springs or resultant, the force may be 0.02 + 0.0001. Torques use the size
    // as lever.
    return load.force.Norm() <= share * felt + slow * mass &&
           load.torque.Norm() <= share * (felt * radius + resultant_.torque.Norm()) +
                                     slow / radius * std::max({moments.x, moments.y, moments.z});
}

void VEQDynPhysical::SetSleepParameters(int enabled, double time, double velocity) {
    // Negative arguments leave a parameter as it is, while zero is a value of its own; hence the
    // bounds at -0.5.
    if (enabled >= 0) rest_.enabled = enabled != 0;
    if (time > -0.5) rest_.sleepTime = time;
    if (velocity > -0.5) {
        rest_.sleepVelocity = velocity;
        // A velocity given by the host no longer follows the size of the body.
        rest_.isByRadius = false;
    }
}

void VEQDynPhysical::SetDefaultSleepParameters() {
    rest_.SetDefaults(MeasureSize());
}

void VEQDynPhysical::UpdateBoundingData() {
    wetBody_.reset();  // the shape may be another one
    VEQDynCollidable::UpdateBoundingData();
    // Missing moments are replaced by way of the shape's extent, so they change with it, as does
    // the sleep velocity that goes by size.
    InvertMoments();
    rest_.SetDefaultVelocity(MeasureSize());
}

/// Only there it is known how long a metre is.
void VEQDynPhysical::SetSolver(Simulation* solver) {
    VEQDynCollidable::SetSolver(solver);
    InvertMoments();
    // Only a size guessed from the moments is capped by the metre; a known radius does not depend
    // on it.
    if (!HasKnownSize()) rest_.FollowRadius(MeasureSize());
}

/// Shapes of the host's own have none.
bool VEQDynPhysical::HasKnownSize() const {
    return GetShape() && GetRadius() > 0.0;
}

double VEQDynPhysical::MeasureSize() const {
    if (HasKnownSize() || !inertia_) return GetRadius();
    const VEQTYV3Vector& moments = inertia_->GetPrincipalMoments();
    // The radius of a full sphere with this largest moment, from I = 0.4 m r²: mass 10 and moment
    // 4 give 1. At most a metre is believed.
    const double square = 2.5 * inertia_->GetInverseMass() * std::max({moments.x, moments.y, moments.z});
    const double longest = GetWorld() ? GetWorld()->GetMetre() : 1.0;
    return square > 0.0 ? std::min(std::sqrt(square), longest) : GetRadius();
}

/// A sphere rests on one contact, a capsule on two, a box on three. A joint may hold anything, and so may a contact of
/// a shape that only the host knows.
RestTimer::Support VEQDynPhysical::GetSupport() const {
    const bool hasJoint = std::ranges::any_of(constraints, [](const VEQDynConstraint* constraint) {
        return constraint->GetConstraintKind() == VEQDynConstraint::eJointKind;
    });
    const MotionNotes& notes = GetMotionNotes();
    // Held by a joint and touching nobody, it can swing, whatever else is attached.
    if (hasJoint && notes.nbTouched == 0) return RestTimer::Support::eSwing;
    // Constraints of other kinds than joints count as supports just like contacts.
    const int nbSupports = notes.nbContacts + static_cast<int>(constraints.size());
    const bool isOfHost = GetShape() && GetShape()->GetKind() == eCustom;
    const int needed = isOfHost ? 1 : GetShape() ? GetShape()->GetNbRestingContacts() : 3;
    // A box with two contacts and no constraint falls short of three: it is between others if it
    // touches more than one, else without support.
    if (hasJoint || nbSupports >= std::min(needed, 3)) {
        return hasJoint || notes.springForces > 0.0 ? RestTimer::Support::eTies : RestTimer::Support::eContacts;
    }
    return notes.nbTouched > 1 ? RestTimer::Support::eBetween : RestTimer::Support::eNone;
}

// Contacts of recent steps

const VEQDynCollisionMapItem* VEQDynPhysical::FindCollisionMapItem(const VEQDynCollidable& other) const {
    for (const VEQDynCollisionMapItem& item : collisionMap_) {
        if (item.GetOther() == &other) return &item;
    }
    return nullptr;
}

VEQDynCollisionMapItem& VEQDynPhysical::GetCollisionMapItem(VEQDynCollidable& other) {
    VEQDynCollisionMapItem* item = FindCollisionMapItem(other);
    // Adds an item only when the search finds none, so that a pair keeps a single one.
    return item ? *item : collisionMap_.emplace_back(other);
}

void VEQDynPhysical::AgeCollisionMap(int limit) {
    for (VEQDynCollisionMapItem& item : collisionMap_)
        item.Age();
    std::erase_if(collisionMap_, [&](const VEQDynCollisionMapItem& item) { return item.GetAge() <= limit; });
}

void VEQDynPhysical::RemoveCollisionMapEntriesOfThoseWhoLeft() {
    // Looks into the other collidable, so it has to run while those who left still exist.
    std::erase_if(collisionMap_, [](const VEQDynCollisionMapItem& item) { return item.GetOther()->hasLeft; });
}

void VEQDynPhysical::ClearCollisionMap() {
    collisionMap_.clear();
}

void VEQDynPhysical::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (!GetExpressionManager()) return;
    // The values of the mass as a whole are one unbroken range of the enumeration; all other
    // numbers belong to the base class.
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
    const MassMotion whole = FindMassMotion();
    const VEQTYV3Vector values = [&]() -> VEQTYV3Vector {
        // Three numbers in a row make one quantity, and the remainder picks the axis: `O_Gx` + 7
        // gives 7 / 3 = 2, the linear velocity, and 7 % 3 = 1, its y.
        switch ((id - O_Gx) / 3) {
            case 0:
                return FromImplPosition(*factory, whole.position);
            case 1: {
                double angles[3];
                whole.orientation.ExportAngles(angles);
                return {angles[0], angles[1], angles[2]};
            }
            case 2:
                return length(whole.velocity.linear);
            case 3:
                // Angular values hold no length and go out unconverted.
                return whole.velocity.angular;
            case 4:
                return length(whole.acceleration.linear);
            case 5:
                return whole.acceleration.angular;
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
