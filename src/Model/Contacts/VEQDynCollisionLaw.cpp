#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "Frame/UnitScaling.h"
#include "Model/Contacts/CommonBend.h"
#include "Model/Contacts/ContactMaterials.h"
#include "Model/Contacts/ContactMeasures.h"
#include "Model/Contacts/TouchedShape.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Simulation.h"

// The law of a contact: how the surfaces answer each other's touch, by rebound, resistance and friction.

namespace {

/// Damping over the critical one: the springs creep back.
constexpr double dampingRatio = 7.0;

/// Depth from which a spring may still throw a body, as a share of its half length.
constexpr double partingDepth = 0.001;

/// What lies on a surface that goes round moves straight on in a step of length h, and would get farther and farther
/// out. So the surface leads it inwards by this speed, as far as the two turn together: a ball rolls on elsewhere. The
/// delay, in steps, is that by which the speed of its way runs behind the one that the contact sets.
VEQTYV3Vector ComputeBend(double h, double delay, const VEQTYV3Vector& spin, const VEQTYV3Vector& spinOfLoad,
                          const VEQTYV3Vector& velocityOfLoad) {
    const VEQTYV3Vector mean = 0.5 * (spin + spinOfLoad);
    const double apart = 0.5 * (spin - spinOfLoad).Norm(), turn = mean.Norm();
    if (!(turn > apart)) return {};
    const VEQTYV3Vector bend = Cross(mean, velocityOfLoad);
    return (1.0 - apart / turn) * (delay * h * bend + ComputeFurtherBend(mean, bend, h, true));
}

/// By loads throughout a whole step. Its first part, of length h, takes up all of their impulses: as forces in that,
/// these are the larger the shorter it is.
VEQTYV3Vector ComputeLastingAcceleration(const VEQDynPhysical& body, double h, double whole) {
    return body.ComputeAcceleration(true).linear -
           (1.0 / h - 1.0 / whole) * body.ComputeResponse(body.GetMotion().appliedImpulse).linear;
}

/// Surface motors of the two touching materials together.
struct SurfaceMotion {
    SurfaceMotion(const VEQDynCollidable& a, const VEQDynCollidable& b, const VEQDynContactData& contact) {
        Add(a, contact.featureA, contact.point, 1.0);
        Add(b, contact.featureB, contact.point, -1.0);
    }

    bool active = false;
    double forceLimit = 0.0;
    VEQTYV3Vector velocity;  // of A's surface less that of B's
    VEQTYV3Vector spin;      // likewise, of surfaces that go round

private:
    void Add(const VEQDynCollidable& collidable, unsigned feature, const VEQTYV3Point& point, double sign) {
        const VEQDynMaterial* material = GetContactPartMaterial(collidable, feature);
        const VEQDynMotor* motor = material ? material->GetMotor() : nullptr;
        if (!motor) return;
        active |= motor->IsActive();
        forceLimit += std::max(motor->GetForceLimit(), 0.0);
        velocity += sign * motor->ComputeSurfaceVelocity(point, collidable.GetTransformationRef());
        spin += sign * (collidable.GetTransformationRef() * motor->GetAngularVelocity());
    }
};

/// Whether an impact pushes by a force, which does not feel that a surface moves.
bool IsImpactForce(const VEQDynCollisionRule* rule, const Simulation* solver) {
    const VEQDynCollisionModel* model = rule ? rule->GetCollisionModel() : nullptr;
    if (!model || model->GetType() != CollisionModelImpact || !solver || !solver->IsInJointCoordinates()) return false;
    const auto& impact = static_cast<const VEQDynImpactCollisionModel&>(*model);
    return impact.stiffness != 0.0 || impact.damping != 0.0;
}

}  // namespace

VEQDynContactLaw VEQDynContactLaw::Find(const VEQDynCollidable& a, unsigned featureA, const VEQDynCollidable& b,
                                        unsigned featureB) {
    const int partA = GetContactPart(a, featureA), partB = GetContactPart(b, featureB);
    VEQDynContactLaw law;
    law.rule = VEQDynCollidable::FindCollisionRule(a, b, partA, partB).rule;
    law.type = law.rule ? law.rule->GetType() : VEQDynCollidable::FilterPair(a, b, partA, partB);
    const VEQDynMaterial *materialA = GetPartMaterial(a, partA), *materialB = GetPartMaterial(b, partB);
    const auto mayRoll = [](const VEQDynPhysical* body) { return body && MayHaveRoundSide(*body); };
    law.mayRoll = mayRoll(MovableBody(&a)) || mayRoll(MovableBody(&b));
    law.hasMotors = ((materialA && materialA->GetMotor()) || (materialB && materialB->GetMotor())) &&
                    !IsImpactForce(law.rule, a.GetSolver());
    if (const VEQDynCollisionModel* model = law.rule ? law.rule->GetCollisionModel() : nullptr) {
        const VEQDynConstraintParameters parameters = GetRestitutionAndFriction(*model);
        law.hasFrictionSpeeds = HasFrictionSpeeds(*model);
        std::tie(law.restitution, law.friction, law.dynamicFriction) =
            std::tie(parameters.restitution, parameters.friction, parameters.dynamicFriction);
    } else {
        const Simulation* solver = a.GetSolver();
        const VEQDynContactProperties combined =
            CombineMaterials(solver ? &solver->GetMaterialPairs() : nullptr, materialA, materialB);
        std::tie(law.restitution, law.friction, law.dynamicFriction) =
            std::tie(combined.restitution, combined.friction, combined.dynamicFriction);
        const bool hasSpeeds = combined.frictionSpeed > 0.0 || combined.dynamicFrictionSpeed > 0.0;
        law.hasFrictionSpeeds = hasSpeeds && solver->GetDefaultCollisionModel()->GetType() == CollisionModelRestitution;
    }
    return law;
}

// Along the normal

double VEQDynCollision::ComputeReboundSpeed(double least) const {
    const double approach = -Dot(sliding_, contact_.normal);
    return approach > least && !IsAnisotropic() ? law_.restitution * approach : 0.0;
}

double VEQDynCollision::ComputeReboundSpeed(double h, double gain) const {
    if (law_.restitution == 0.0 || contact_.depth < 0.0) return 0.0;
    // Bodies at rest don't rebound from the speed that their weight gives them in one step, nor do those that a turning
    // drum presses to its wall from what the turn has given them, in a whole step if need be.
    const VEQDynWorld* world = a_->GetWorld();
    const double former = GetSolver() ? GetSolver()->GetWholeStep() : h;
    double byLoads = world ? h * world->GetGravity().Norm() : 0.0;
    for (const VEQDynCollidable* collidable : {a_, b_}) {
        const VEQDynPhysical* body = MovableBody(collidable);
        if (!body || !(multipliers_[0] > 0.0)) continue;
        const VEQTYV3Vector turn = body->GetTurnOfSurface(),
                            arm = contact_.point - VEQTYV3Point(body->GetState().comPosition);
        const VEQTYV3Vector bend = Cross(turn, body->GetState().linearVelocity + Cross(turn, arm));
        byLoads += former * std::abs(Dot(bend, contact_.normal));
    }
    return ComputeReboundSpeed(std::max(byLoads, gain));
}

double VEQDynCollision::MeasureTimeInTouch() const {
    const double approach = -Dot(sliding_, contact_.normal), former = GetSolver() ? GetSolver()->GetFormerStep() : 0.0;
    const bool haveJustMet = multipliers_[0] == 0.0 && contact_.depth > 0.0 && contact_.depth < former * approach;
    return haveJustMet ? contact_.depth / approach : 0.0;
}

bool VEQDynCollision::IsParting() const {
    constexpr double atOnce = 1e-3;  // seconds
    return contact_.depth < atOnce * Dot(sliding_, contact_.normal);
}

/// Nothing presses the bodies together, and nothing but a blow could in the step. Weight along the contact might: what
/// lies on each other falls alike until something below holds it. So might a hand, which goes on after the blow, and
/// what has pushed them on together, as a drawer does with a row of marbles.
bool VEQDynCollision::OnlyTouches(double h, double gain, double depthAtRest) const {
    constexpr double slight = 0.01;  // share of what weight does
    double slower = HUGE_VAL, faster = -HUGE_VAL;
    for (const VEQDynPhysical* body : {MovableBody(a_), MovableBody(b_)}) {
        if (body && body->GetMotionNotes().isPushedOn) return false;
        const double acceleration = body ? Dot(body->GetAcceleration()[0], contact_.normal) : 0.0;
        slower = std::min(slower, acceleration);
        faster = std::max(faster, acceleration);
    }
    const double together = multipliers_[0] > 0.0 ? std::max({slower, -faster, 0.0}) : 0.0;
    const VEQDynWorld* world = a_->GetWorld();
    const double weight = world ? std::abs(Dot(world->GetGravity(), contact_.normal)) : 0.0,
                 parting = Dot(sliding_, contact_.normal) - gain, least = slight * h * gravityOnEarth * GetMetre(*a_);
    return h * (weight + together) < least && parting > -least &&
           contact_.depth - h * std::max(parting, 0.0) < slight * depthAtRest;
}

bool VEQDynCollision::IsBeingLeft(double time) const {
    double halfLength = mostHalfLength * GetMetre(*a_), speed = 0.0;
    for (const double side : {-1.0, 1.0}) {
        const VEQDynPhysical* body = MovableBody(side < 0.0 ? b_ : a_);
        if (!body) continue;
        if (body->GetHalfLength() > 0.0) halfLength = std::min(halfLength, body->GetHalfLength());  // it is known
        const VEQDynTwist mean = body->GetMeanVelocity();
        const VEQTYV3Vector arm = contact_.point - VEQTYV3Point(body->GetState().comPosition);
        speed += side * Dot(mean.linear + Cross(mean.angular, arm), contact_.normal);
    }
    return std::min(time * speed, contact_.depth) > restingDepth * halfLength;
}

/// The bodies have met somewhere in the last step and have fallen on; now they go apart for a whole step with this
/// speed. It is such that of the energy with which they met they keep just the share that they rebound with.
double VEQDynCollision::SlowRebound(double speed, double h, const Pressure& pressure) const {
    const double share = law_.restitution * law_.restitution, approach = speed / law_.restitution;
    const double fall = (1.0 + pressure.lag) * pressure.gain, late = 2.0 * pressure.part * pressure.lag * pressure.gain;
    return std::sqrt(fall * fall + share * approach * std::max(approach - late, 0.0) +
                     2.0 * pressure.gain / h * contact_.depth * std::max(1.0 - share, 0.0)) -
           fall;
}

double VEQDynCollision::MeasureDeepest(const VEQDynCollidable& a, const VEQDynCollidable& b, double h) {
    double halfLength = std::numeric_limits<double>::infinity();
    for (const VEQDynCollidable* collidable : {&a, &b}) {
        if (!collidable->IsFixed()) halfLength = std::min(halfLength, collidable->GetHalfLength());
    }
    return GetDeepest(halfLength, h, GetMetre(a));
}

/// An overdamped spring, integrated implicitly: its force follows from the depth at the end of the step. That is stable
/// at any step, and what rests does not feel when the step changes.
ContactNormalLaw VEQDynCollision::ComputeNormalLaw(double h, double response, const Pressure& pressure) const {
    if (double speed = ComputeReboundSpeed(h, pressure.gain); speed > 0.0) {
        if (pressure.gain > 0.0) {
            Pressure ofFlight = pressure;
            if (const double former = GetSolver() ? GetSolver()->GetFormerStep() : 0.0; former > h) {
                // It has lagged behind by steps of another length, as far as loads bring the bodies together: a stiff
                // spring that throws a light one back has not done so on all of the way.
                const double whole = GetSolver()->GetWholeStep();
                double byLoads = 0.0;
                for (const VEQDynPhysical* body : {MovableBody(a_), MovableBody(b_)})
                    byLoads += body ? ComputeLastingAcceleration(*body, h, whole).Norm() : 0.0;
                ofFlight.lag *= std::max(std::min(former / h, former * byLoads / pressure.gain), 1.0);
            }
            const double late = (1.0 + law_.restitution) * (pressure.lag - ofFlight.lag) * pressure.gain;
            speed = std::min(SlowRebound(speed, h, ofFlight), speed + std::max(late, 0.0));
        }
        return {.drive = speed, .partingSpeed = speed, .leastSpeed = speed};
    }
    double halfLength = std::numeric_limits<double>::infinity();
    double pressing = 0.0, bySprings = 0.0;  // accelerations
    for (const VEQDynCollidable* collidable : {a_, b_}) {
        if (collidable->IsFixed()) continue;
        halfLength = std::min(halfLength, collidable->GetHalfLength());
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body) continue;
        const double inverseMass = body->GetState().inverseMass, side = collidable == a_ ? -1.0 : 1.0;
        pressing = std::max(pressing, side * inverseMass * Dot(body->GetAppliedLoad().force, contact_.normal));
        bySprings = std::max(bySprings, inverseMass * body->GetMotionNotes().springForces);
    }
    const double metre = GetMetre(*a_), perStep = 1.0 / h, size = std::min(halfLength, mostHalfLength * metre);
    double squarePeriod = restingDepth / gravityOnEarth * size / metre;  // over 2π
    if (pressing + bySprings > 0.0) {
        // Held harder than it is exactly, a body that falls far in a step would soon be out of touch.
        pressing = std::min(pressing, (pressure.isRough ? 1.0 : 10.0) * halfLength * perStep * perStep);
        pressing = std::max(pressing, std::min(bySprings, response * GetRowMultipliers()[0]));
        squarePeriod /= std::max(pressing / (mostWeights * gravityOnEarth * metre), 1.0);
    }
    const double deepest = GetDeepest(halfLength, h, metre);
    if (pressure.areBlowsNear && law_.restitution > 0.0 && OnlyTouches(h, pressure.gain, restingDepth * size)) {
        // A blow that reaches one of them comes to the other a step later, as from ball to ball in a row of them. All
        // at once, the first one would be thrown back, and the others would go on together.
        constexpr double anywhere = 100.0;  // half lengths in a step: who meets others on his way is taken back there
        const double speed = -anywhere * halfLength * perStep;
        return {.drive = speed, .partingSpeed = speed, .leastSpeed = speed};
    }
    // Who crosses a gap is not slowed down there, nor where he will lie as deep as a load presses bodies at rest.
    const double slack = contact_.isAhead ? mostWeights * restingDepth * size + MeasureBend(h) : 0.0,
                 depth = contact_.depth - slack;
    // At which it takes back its depth.
    const double rate = contact_.isAhead ? perStep : 1.0 / (h + 2.0 * dampingRatio * std::sqrt(squarePeriod));
    return {.drive = depth * rate,
            .softness = response * squarePeriod * perStep * rate,
            .partingSpeed = std::min(depth, partingDepth * size) * rate,
            .deepestWay = std::min(correctionRate * h, 1.0) * std::max(depth - deepest, 0.0),
            .leastSpeed = std::min(depth - deepest, 0.0) * perStep};
}

// Along the surface

bool VEQDynCollision::Conveys() const {
    if (!IsDriven()) return false;
    const VEQTYV3Vector surface = SurfaceMotion(*a_, *b_, contact_).velocity;
    return (sliding_ + surface).Norm() < 0.5 * surface.Norm();  // under what is held it slides
}

VEQDynCollision::OwnFriction VEQDynCollision::ComputeOwnFriction(double delay) const {
    const double friction = ComputeFrictionCoefficient();
    OwnFriction own{{}, {GetFrictionForceBound(0, friction), GetFrictionForceBound(1, friction)}, 0.0};
    if (!IsDriven()) {
        own.softness = extras_->frictionSoftness;
        return own;
    }
    const SurfaceMotion surface(*a_, *b_, contact_);
    const VEQDynPhysical *a = MovableBody(a_), *b = MovableBody(b_);
    VEQTYV3Vector velocity = surface.velocity;
    if (!a != !b && surface.spin != VEQTYV3Vector()) {
        const VEQDynPhysical& body = a ? *a : *b;
        const VEQDynBodyState& load = body.GetState();
        const double side = a ? -1.0 : 1.0;
        velocity += side * ComputeBend(GetSolver() ? GetSolver()->GetStep() : 0.0, delay, side * surface.spin,
                                       load.angularVelocity, load.linearVelocity);
    }
    own.speeds[0] = Dot(velocity, friction1_);
    own.speeds[1] = Dot(velocity, Cross(friction1_, contact_.normal));
    const double most = friction * surface.forceLimit;
    if (IsAnisotropic()) {  // a tyre holds on to it as to any other ground
        own.softness = extras_->frictionSoftness;
        for (double& force : own.forces)
            force = std::min(force, most);
    } else {
        own.forces[0] = most;
        if (surface.active) own.forces[1] = most;
        own.isRound = surface.active;
    }
    return own;
}

VEQTYV3Vector VEQDynCollision::GetSurfaceVelocity() const {
    return law_.hasMotors ? SurfaceMotion(*a_, *b_, contact_).velocity : VEQTYV3Vector();
}

double VEQDynCollision::GetFrictionForceBound(int direction, double friction) const {
    const double bound = IsAnisotropic() ? extras_->frictionBounds[direction] : friction;
    Simulation* solver = GetSolver();
    if (!solver) return bound;
    return ToImplMass(solver->GetFactory(), ToImplDistance(solver->GetFactory(), bound));
}

/// By which the surfaces slide in the middle of the step, if they go on as in the last one. After a blow nobody knows.
static double ForeseeSliding(const VEQDynCollision& contact, VEQTYV3Vector sliding) {
    const VEQDynContactData& data = contact.GetContactInfo();
    const double speed = sliding.Norm(), h = contact.GetSolver() ? contact.GetSolver()->GetStep() : 0.0;
    for (const int i : {0, 1}) {
        const VEQDynPhysical* body = MovableBody(i == 0 ? contact.GetCollidableA() : contact.GetCollidableB());
        if (!body) continue;
        const auto& [linear, angular] = body->GetAcceleration();
        const VEQTYV3Vector change = 0.5 * h * (linear + Cross(angular, data.point - contact.GetBodyCenter(i)));
        sliding += (i == 0 ? 1.0 : -1.0) * (change - Dot(change, data.normal) * data.normal);
    }
    return std::abs(sliding.Norm() - speed) < 0.5 * speed ? sliding.Norm() : speed;
}

GrowingFriction VEQDynCollision::FindFriction() const {
    const double sliding = law_.friction, resting = law_.dynamicFriction;
    if (!law_.hasFrictionSpeeds && std::abs(sliding - resting) <= 1e-3) return {sliding};
    VEQTYV3Vector v = GetBodyPointVelocity(0) - GetBodyPointVelocity(1);
    if (IsDriven()) v += GetSurfaceVelocity();  // what a belt carries rests on it
    const VEQTYV3Vector along = v - Dot(v, contact_.normal) * contact_.normal;
    if (law_.hasFrictionSpeeds) return FindFrictionBySpeed(*this, ForeseeSliding(*this, along));
    constexpr double restingSpeed = 1e-4, slidingSpeed = 1e-2;  // metres a second
    const double share =
        RiseSmoothly(std::max(along.Norm() / GetMetre(*a_) - restingSpeed, 0.0), slidingSpeed - restingSpeed);
    return {resting - share * (resting - sliding)};
}
