/*
 * Turns one detected contact into velocity rows for the motion solver: a normal row that only
 * pushes and two friction rows across it. The constructor keeps the contact in the bodies' own
 * axes. UpdateContact then settles the friction direction and which rows exist, and
 * ComputeConstraintRows writes the rows from that state, so the update has to come first. Friction
 * comes from the pair's collision model or from the two materials, and surface motors or a
 * direction with bounds of its own change the friction rows. Responses without rows share the
 * record and use FollowBodies instead.
 */
#include "Model/VEQDynCollision.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "Driver/VEQDynCollisionRule.h"
#include "Driver/VEQDynSolver.h"
#include "Frame/UnitScaling.h"
#include "Model/ContactMaterials.h"
#include "Model/VEQDynPhysical.h"

namespace {

/// Share of the penetration that one step takes back.
constexpr double penetrationCorrection = 0.05;

// Null for a fixed body as well as for an object that is no body, so callers treat both as
// immovable with a single test.
const VEQDynPhysical* MovableBody(const VEQDynCollidable* collidable) {
    const VEQDynPhysical* body = collidable->AsPhysical();
    return body && !body->IsFixed() ? body : nullptr;
}

VEQTYV3Vector PointVelocity(const VEQDynCollidable* collidable, const VEQTYV3Point& point) {
    const VEQDynPhysical* body = MovableBody(collidable);
    return body ? body->GetPointVelocity(point) : VEQTYV3Vector();
}

/// One body's half of a row that holds its point back along a direction.
void FillJacobian(double* half, const VEQDynCollidable* collidable, const VEQTYV3Point& point,
                  const VEQTYV3Vector& direction) {
    const VEQDynPhysical* body = MovableBody(collidable);
    if (!body) {
        std::fill_n(half, 6, 0.0);
        return;
    }
    // The point moves with v + ω × r, whose part along the direction is v · d + ω · (r × d). Hence
    // r × d, with r taken from the centre of mass, is the angular half. The copies below rely on
    // x, y and z lying next to each other.
    const VEQTYV3Vector angular = Cross(point - body->GetState().comPosition, direction);
    std::copy_n(&direction.x, 3, half);
    std::copy_n(&angular.x, 3, half + 3);
}

/// Surface motors of the two touching materials.
struct SurfaceMotion {
    // Adds up both sides: B's velocity counts negatively because the rows measure A against B,
    // while the force limits add without sign. A motor that is not active still sets `exists`.
    SurfaceMotion(const VEQDynCollidable& a, const VEQDynCollidable& b, const VEQDynContactData& contact) {
        Add(a, contact.featureA, contact.point, 1.0);
        Add(b, contact.featureB, contact.point, -1.0);
    }

    bool exists = false;
    bool active = false;
    double forceLimit = 0.0;
    VEQTYV3Vector velocity;  // of A's surface less that of B's

private:
    void Add(const VEQDynCollidable& collidable, unsigned feature, const VEQTYV3Point& point, double sign) {
        const VEQDynMaterial* material = GetContactPartMaterial(collidable, feature);
        const VEQDynMotor* motor = material ? material->GetMotor() : nullptr;
        if (!motor) return;
        exists = true;
        active |= motor->IsActive();
        forceLimit += motor->GetForceLimit();
        velocity += sign * motor->ComputeSurfaceVelocity(point, collidable.GetTransformationRef());
    }
};

const MaterialPairTable* GetMaterialPairs(const VEQDynSolver* solver) {
    return solver ? &solver->GetMaterialPairs() : nullptr;
}

}  // namespace

// The point on B is rebuilt from the depth before it goes into B's frame, so that FollowBodies can
// later measure the depth anew from the two stored points. With `keepLocalFrame` no rows are
// chosen and rows_ stays 0.
VEQDynCollision::VEQDynCollision(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                                 const VEQDynContactData& contact, bool keepLocalFrame)
    : VEQDynConstraint(allocator, &a, &b),
      contact_(contact),
      localPointOnA_(a.GetTransformationRef().Inverse() * contact.point),
      localPointOnB_(b.GetTransformationRef().Inverse() * (contact.point + contact.depth * contact.normal)),
      localNormal_(a.GetTransformationRef().Inverse() * contact.normal),
      rule_(VEQDynCollidable::FindCollisionRule(a, b).rule) {
    rowMultipliers_ = multipliers_;
    // The qualified name makes it plain that no override of a derived class can run here, as that
    // part does not exist yet.
    if (!keepLocalFrame) VEQDynCollision::UpdateContact();
}

// Depends on motorsIgnored_, which ComputeContactFrame sets when the motors hardly move the
// surfaces along the contact; such a contact counts as plain again.
bool VEQDynCollision::HasReaction() const {
    if (anisotropic_) return true;
    return !motorsIgnored_ && SurfaceMotion(*a_, *b_, contact_).exists;
}

// Only stores the values. The direction is made a unit vector, and the frame built on it, in the
// next ComputeContactFrame.
void VEQDynCollision::SetAnisotropicFriction(const VEQTYV3Vector& direction, double bound1, double bound2) {
    friction1_ = direction;
    anisotropic_ = true;
    anisotropicBounds_[0] = bound1;
    anisotropicBounds_[1] = bound2;
}

void VEQDynCollision::UpdateContact() {
    // Has to be cleared before the frame is computed, which sets it again where motors have no
    // effect.
    motorsIgnored_ = false;
    ComputeContactFrame();
    // Without a usable normal there are no tangents, so friction is left out. Bodies that are
    // still apart get no normal row: a depth of −0.01 leaves bits 2 and 4, thus two rows.
    rows_ = valid_ ? eNormal | eFriction1 | eFriction2 : eNormal;
    if (contact_.depth < 0.0) rows_ &= ~eNormal;
    rowCount_ = __builtin_popcount(rows_);
    std::fill_n(multipliers_, 3, 0.0);
}

void VEQDynCollision::FollowBodies() {
    contact_.point = a_->GetTransformationRef() * localPointOnA_;
    contact_.normal = a_->GetTransformationRef() * localNormal_;
    // The distance between the two carried points along the normal is the new depth. With the
    // point on B 0.03 further along the normal it is 0.03; at −0.02 the bodies have parted and it
    // becomes 0.
    contact_.depth = std::max(Dot(b_->GetTransformationRef() * localPointOnB_ - contact_.point, contact_.normal), 0.0);
}

void VEQDynCollision::ComputeContactFrame() {
    const VEQTYV3Vector& n = contact_.normal;
    // Compares the squared length, so a normal of length 1.01 already fails (1.0201). The
    // projections below hold only for a unit normal.
    if (std::abs(1.0 - n.SquareNorm()) > 1e-3) {
        approaching_ = valid_ = false;
        return;
    }
    if (!a_->AsPhysical() || !b_->AsPhysical()) return;

    const VEQTYV3Vector sliding = PointVelocity(a_, contact_.point) - PointVelocity(b_, contact_.point);
    // The normal points from B towards A, so a negative speed of A against B along it means that
    // they close in.
    approaching_ = Dot(sliding, n) < 0.0;

    const auto tangential = [&](const VEQTYV3Vector& v) { return v - Dot(v, n) * n; };
    const SurfaceMotion surface(*a_, *b_, contact_);
    const VEQTYV3Vector surfaceSliding = tangential(surface.velocity);
    if (surface.exists && surfaceSliding.Norm() > 1e-3) {
        friction1_ = surfaceSliding;
    } else {
        // Motors that move the surface no faster than 1e-3 along the contact plane give no
        // reliable direction; friction then follows the bodies' own sliding.
        motorsIgnored_ = surface.exists;
        if (!anisotropic_) friction1_ = tangential(sliding);
    }

    // At rest any direction will do; friction still has to hold the bodies.
    if (friction1_.SquareNorm() <= 1e-6) {
        // Both candidates are perpendicular to n. The second is taken when n lies nearly along x,
        // where the first would shrink to nothing: n = (0, 0, 1) gives (0, −1, 0), n = (1, 0, 0)
        // gives (0, 0, −1).
        friction1_ = std::abs(1.0 - n.x * n.x) > 0.1 ? VEQTYV3Vector(0, -n.z, n.y) : VEQTYV3Vector(n.z, 0, -n.x);
    }
    friction1_.Normalize();
    const VEQTYV3Vector binormal = Cross(n, friction1_);
    frame_ = VEQTYV3x3Matrix::FromColumns(friction1_, binormal, n).Transpose();
}

void VEQDynCollision::ComputeConstraintErrors(double* errors) {
    const VEQTYV3Vector v = PointVelocity(a_, contact_.point) - PointVelocity(b_, contact_.point);
    const VEQTYV3Vector directions[] = {contact_.normal, friction1_, Cross(friction1_, contact_.normal)};
    for (int row = 0; row < rowCount_; ++row)
        errors[row] = Dot(v, directions[row]);
}

void VEQDynCollision::ComputeConstraintRows(double h, VEQDynConstraintRow* rows) {
    const VEQTYV3Vector& n = contact_.normal;
    const SurfaceMotion surface(*a_, *b_, contact_);
    const bool driven = surface.exists && !motorsIgnored_;
    const double friction = ComputeFrictionCoefficient();

    // B gets the opposite direction, so J · v is the velocity of A against B. Each call moves
    // `rows` on by one, which makes the order of the calls the order of the rows.
    const auto addRow = [&](const VEQTYV3Vector& direction, double bias, double lower, double upper, int normalRow) {
        FillJacobian(rows->jacobian, a_, contact_.point, direction);
        FillJacobian(rows->jacobian + 6, b_, contact_.point, -direction);
        rows->bias = bias;
        rows->lowerForce = lower;
        rows->upperForce = upper;
        rows->normalRow = normalRow;
        ++rows;
    };

    if (rows_ & eNormal) {
        const double approach = Dot(PointVelocity(a_, contact_.point) - PointVelocity(b_, contact_.point), n);
        const double bounce = anisotropic_ ? 0.0 : GetRestitution() * approach;
        // The row asks for J · v ≥ −bias. With h = 0.01, depth 0.2, restitution 0.5 and an
        // approach of −2, the bias is −1 − 1 = −2, so the bodies must separate at 2 or more: 1
        // from the bounce and 1 from the correction.
        addRow(n, bounce - penetrationCorrection / h * contact_.depth, 0.0, unboundedForce, 0);
    }
    // The friction rows refer to the normal row by its offset, −1 and −2, which is right only when
    // all three rows are there. Driven contacts are bounded by the motors' force limit instead and
    // refer to none.
    const bool limitedByNormal = rows_ == (eNormal | eFriction1 | eFriction2) && !driven;
    if (rows_ & eFriction1) {
        const double bound = driven ? friction * surface.forceLimit : GetFrictionForceBound(0, friction);
        // The bias makes the bodies' relative velocity cancel that of the surfaces, so a belt
        // running forwards at 2 under a body carries it along at 2.
        addRow(friction1_, driven ? Dot(surface.velocity, friction1_) : 0.0, -bound, bound, limitedByNormal ? -1 : 0);
    }
    if (rows_ & eFriction2) {
        // Across the motion, a motor that is not active leaves ordinary friction; only an active
        // one brings its force limit here too.
        const double bound =
            driven && surface.active ? friction * surface.forceLimit : GetFrictionForceBound(1, friction);
        addRow(Cross(friction1_, n), 0.0, -bound, bound, limitedByNormal ? -2 : 0);
    }
}

double VEQDynCollision::GetFrictionForceBound(int direction, double friction) const {
    // Direction 0 is along friction1_, 1 across it. Bounds given with an anisotropic direction
    // take the place of the coefficient.
    const double bound = anisotropic_ ? anisotropicBounds_[direction] : friction;
    VEQDynSolver* solver = GetSolver();
    if (!solver) return bound;
    return ToImplMass(solver->GetFactory(), ToImplDistance(solver->GetFactory(), bound));
}

double VEQDynCollision::GetRestitution() const {
    if (const VEQDynCollisionModel* model = rule_ ? rule_->GetCollisionModel() : nullptr) {
        return GetRestitutionAndFriction(*model).restitution;
    }
    return CombineContactMaterials(GetMaterialPairs(GetSolver()), *a_, contact_.featureA, *b_, contact_.featureB)
        .restitution;
}

double VEQDynCollision::ComputeFrictionCoefficient() const {
    double sliding, resting;
    if (const VEQDynCollisionModel* model = rule_ ? rule_->GetCollisionModel() : nullptr) {
        const VEQDynConstraintParameters parameters = GetRestitutionAndFriction(*model);
        std::tie(sliding, resting) = std::tuple(parameters.friction, parameters.dynamicFriction);
    } else {
        const VEQDynContactProperties combined =
            CombineContactMaterials(GetMaterialPairs(GetSolver()), *a_, contact_.featureA, *b_, contact_.featureB);
        std::tie(sliding, resting) = std::tuple(combined.friction, combined.dynamicFriction);
    }
    // Values this close need no blending, which saves computing the sliding speed.
    if (std::abs(sliding - resting) <= 1e-3) return sliding;

    const VEQTYV3Vector v = GetBodyPointVelocity(1) - GetBodyPointVelocity(0);
    const double speed = (v - Dot(v, contact_.normal) * contact_.normal).Norm();
    constexpr double restingSpeed = 1e-4, slidingSpeed = 1e-2;
    // Blends smoothly between the two values, with no jump at either end. At a speed of 0.00505, s
    // is 0.5 and the weight (3 − 1) · 0.25 = 0.5, so 0.6 at rest and 0.4 in sliding give 0.5.
    const double s = std::clamp((speed - restingSpeed) / (slidingSpeed - restingSpeed), 0.0, 1.0);
    return resting - (3 - 2 * s) * s * s * (resting - sliding);
}

VEQTYV3Vector VEQDynCollision::GetBodyPointVelocity(int body) const {
    return PointVelocity(body == 0 ? a_ : b_, contact_.point);
}

int VEQDynCollision::Compare(const VEQDynCollision& a, const VEQDynCollision& b) {
    // Depth and position are left out, so the order stays the same while a contact between the
    // same features moves.
    const auto key = [](const VEQDynContactData& c) { return std::tuple(c.indexA, c.indexB, c.featureA, c.featureB); };
    const auto ka = key(a.contact_), kb = key(b.contact_);
    return ka < kb ? -1 : ka > kb ? 1 : 0;
}
