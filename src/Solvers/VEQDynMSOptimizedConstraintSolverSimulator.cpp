#include "Solvers/VEQDynMSOptimizedConstraintSolverSimulator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

#include "Model/VEQDynPhysical.h"
#include "Solvers/VEQDynMSSimuIsland.h"

namespace {

constexpr int defaultIterations = 25;

/// Speed with which a contact gives way to an impulse, as a share of what the impulse makes of its bodies. It lets the
/// sweeps converge in high stacks.
constexpr double compliance = 0.04;

/// Impulses below this share of the usual one may be found less exactly.
constexpr double smallImpulseShare = 0.1;

const bool isWide = __builtin_cpu_supports("avx2");

/// Places for bodies that cannot move. Contacts take them in turn, so that they need not wait for each other.
constexpr std::size_t nbWalls = 16;

int ReadMaxIterations() {
    const char* value = std::getenv("VEQDYN_OPTIMIZED_CONSTRAINT_SOLVER_ITER_MAX");
    return value && *value ? std::atoi(value) : defaultIterations;
}

/// Bodies that are fixed or asleep hold like walls.
const VEQDynPhysical* ActiveBody(const VEQDynCollidable* collidable) {
    const VEQDynPhysical* body = collidable ? collidable->AsPhysical() : nullptr;
    return body && body->IsActive() ? body : nullptr;
}

VEQTYV3Vector ToVector(const double* v) {
    return {v[0], v[1], v[2]};
}

double Invert(double x) {
    return std::abs(x) > 1e-10 ? 1.0 / x : 0.0;
}

}  // namespace

/// It runs some dozen times over all contacts, so it is built twice: for every processor, and for those that add four
/// doubles at once. Both do the same operations in the same order.
struct VEQDynMSOptimizedConstraintSolverSimulator::Sweep {
    VEQDynMSOptimizedConstraintSolverSimulator& s;
    double smallImpulse = 0.0;  // squared

    /// Until a sweep changes no impulse by more than the tolerance.
    [[gnu::always_inline]] inline void Run() const {
        int sweep = 0;
        bool converged;
        do {
            converged = true;
            for (Contact& contact : s.contacts_)
                converged &= SolveContact(contact);
            for (const Block& block : s.blocks_)
                converged &= SolveRows(block);
        } while (!converged && ++sweep < s.maxIterations_);
    }
    [[gnu::target("avx2")]] void RunWide() const { Run(); }

    [[gnu::always_inline]] inline void PushApart() const {
        constexpr int nbSweeps = 5;
        for (int sweep = 0; sweep < nbSweeps; ++sweep) {
            for (Separation& c : s.separations_) {
                Change& a = s.pushes_[static_cast<std::size_t>(c.a)];
                Change& b = s.pushes_[static_cast<std::size_t>(c.b)];
                const Four p =
                    c.linearA * a.linear + c.angularA * a.angular + (c.linearB * b.linear + c.angularB * b.angular);
                const double impulse = std::max(c.impulse + c.mass * (c.speed - ((p[0] + p[1]) + p[2])), 0.0);
                const double change = impulse - c.impulse;
                c.impulse = impulse;
                a.linear += change * c.linearA;
                a.angular += change * c.angularA;
                b.linear += change * c.linearB;
                b.angular += change * c.angularB;
            }
        }
    }
    [[gnu::target("avx2")]] void PushApartWide() const { PushApart(); }

    /// Compares squares. Loads settle slowly in a high stack: some ten sweeps may still follow that change them by as
    /// much.
    [[gnu::always_inline]] inline bool IsSmall(double change, double impulse) const {
        const double tolerance = 0.1 * s.tolerance_;
        return change <= tolerance * tolerance * std::max(impulse, smallImpulse);
    }

    [[gnu::always_inline]] inline bool SolveContact(Contact& c) const {
        Change& a = s.changes_[static_cast<std::size_t>(c.a)];
        Change& b = s.changes_[static_cast<std::size_t>(c.b)];
        const Four wa = a.angular, wb = b.angular;
        const Four sliding = c.rootInverseMassA * a.linear - c.rootInverseMassB * b.linear;
        const Four p0 = c.directions[0] * sliding + (c.angularA[0] * wa + c.angularB[0] * wb);
        const Four p1 = c.directions[1] * sliding + (c.angularA[1] * wa + c.angularB[1] * wb);
        const Four p2 = c.directions[2] * sliding + (c.angularA[2] * wa + c.angularB[2] * wb);
        // The sums of p0, p1 and p2.
        const Four s01 = __builtin_shufflevector(p0, p1, 0, 4, 2, 6) + __builtin_shufflevector(p0, p1, 1, 5, 3, 7);
        const Four s22 = __builtin_shufflevector(p2, p2, 0, 4, 2, 6) + __builtin_shufflevector(p2, p2, 1, 5, 3, 7);
        const Four speed =
            c.bias + (__builtin_shufflevector(s01, s22, 0, 1, 4, 5) + __builtin_shufflevector(s01, s22, 2, 3, 6, 7));

        const Four former = c.impulse;
        // A contact gives way like a damped spring, but not beyond its slack.
        const double soft = (former[0] - c.normalMass * (speed[0] - c.lift)) * (1.0 / (1.0 + compliance));
        const double hard = former[0] - c.normalMass * (speed[0] + c.slack);
        const double normal = std::max({soft, hard, 0.0});
        const double v1 = speed[1] + c.coupling[0] * (normal - former[0]);
        const double v2 = speed[2] + c.coupling[1] * (normal - former[0]);
        double t1 = former[1] - c.tangentMass * v1;
        double t2 = former[2] - c.tangentMass * v2;
        const double limit = c.friction * normal, tangential = t1 * t1 + t2 * t2;
        if (tangential > limit * limit) {
            const double shrink = limit / std::sqrt(tangential);
            t1 *= shrink;
            t2 *= shrink;
        }
        const Four impulse = {normal, t1, t2, 0.0};
        const Four change = impulse - former;
        c.impulse = impulse;

        const Four push = change[0] * c.directions[0] + change[1] * c.directions[1] + change[2] * c.directions[2];
        a.linear += c.rootInverseMassA * push;
        b.linear -= c.rootInverseMassB * push;
        a.angular = wa + (change[0] * c.angularA[0] + change[1] * c.angularA[1] + change[2] * c.angularA[2]);
        b.angular = wb + (change[0] * c.angularB[0] + change[1] * c.angularB[1] + change[2] * c.angularB[2]);
        return IsSmall(change[0] * change[0] + change[1] * change[1] + change[2] * change[2],
                       normal * normal + t1 * t1 + t2 * t2);
    }

    [[gnu::always_inline]] inline bool SolveRows(const Block& block) const {
        Change& a = s.changes_[static_cast<std::size_t>(block.a)];
        Change& b = s.changes_[static_cast<std::size_t>(block.b)];
        bool converged = true;
        for (std::size_t k = block.firstRow; k < block.firstRow + static_cast<std::size_t>(block.nbRows); ++k) {
            Row& row = s.rows_[k];
            const Four p =
                row.linearA * a.linear + row.angularA * a.angular + (row.linearB * b.linear + row.angularB * b.angular);
            const double speed = row.bias + ((p[0] + p[1]) + p[2]);
            const double impulse = std::min(std::max(row.impulse - row.mass * speed, row.lower), row.upper);
            const double change = impulse - row.impulse;
            row.impulse = impulse;
            a.linear += change * row.linearA;
            a.angular += change * row.angularA;
            b.linear += change * row.linearB;
            b.angular += change * row.angularB;
            converged &= IsSmall(change * change, impulse * impulse);
        }
        return converged;
    }
};

VEQDynMSOptimizedConstraintSolverSimulator::VEQDynMSOptimizedConstraintSolverSimulator()
    : maxIterations_(ReadMaxIterations()) {}

int VEQDynMSOptimizedConstraintSolverSimulator::Advance(double) {
    if (!island_ || !(step > 0.0)) return 0;
    if (island_->HasJoints()) {
        mechanisms_.Advance(*island_, step);
        return 0;
    }
    GatherBodies(step);
    OrderContacts();
    BuildContacts(step);
    BuildBlocks(step);
    WarmStart();
    Solve();
    PushApart();
    StoreImpulses(step);
    StoreReactions(step);
    MoveBodies(step);
    return 0;
}

// Preparation

void VEQDynMSOptimizedConstraintSolverSimulator::GatherBodies(double h) {
    const std::vector<VEQDynPhysical*>& bodies = island_->GetBodies();
    bodies_.assign(bodies.size() + nbWalls, Body());
    changes_.assign(bodies_.size(), Change());
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        VEQDynPhysical& body = *bodies[i];
        body.solverIndex = static_cast<int>(i);
        body.BeginStep();
        body.ComputeResultantForce(h);
        const VEQDynWrench load = body.GetAppliedForce(true);
        body.SetStepForce(load);
        const VEQDynBodyState& state = body.GetState();
        const VEQDynTwist velocity = body.GetVelocity();
        Body& b = bodies_[i];
        b.comPosition = state.comPosition;
        b.linearVelocity = velocity.linear;
        b.angularVelocity = velocity.angular;
        const VEQDynInertia* inertia = body.GetInertia();
        if (!inertia) continue;
        b.linearVelocity += h * state.inverseMass * load.force;
        b.angularVelocity += state.worldInverseInertia * (h * load.torque);
        b.rootInverseMass = std::sqrt(state.inverseMass);
        const VEQTYV3Vector& inverse = inertia->GetInversePrincipalMoments();
        b.toPrincipalAxes =
            VEQTYV3x3Matrix::Diagonal(std::sqrt(inverse.x), std::sqrt(inverse.y), std::sqrt(inverse.z)) *
            state.comOrientation.GetMatrix().Transpose();
    }
}

int VEQDynMSOptimizedConstraintSolverSimulator::GetPlace(const VEQDynCollidable* collidable, std::size_t turn) const {
    const VEQDynPhysical* body = ActiveBody(collidable);
    return body ? body->solverIndex : static_cast<int>(bodies_.size() - nbWalls + turn % nbWalls);
}

/// Puts contacts that share a body far apart ("colours" them), so that the processor can work on several at once.
void VEQDynMSOptimizedConstraintSolverSimulator::OrderContacts() {
    const std::vector<VEQDynCollision*>& contacts = island_->GetFrictionContacts();
    constexpr int nbColours = 64;  // the last one is for contacts of bodies that have all others already
    std::size_t ends[nbColours + 2] = {};
    places_.resize(contacts.size());
    coloursOfBody_.assign(bodies_.size(), 0);
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        const VEQDynPhysical* a = ActiveBody(contacts[i]->GetCollidableA());
        const VEQDynPhysical* b = ActiveBody(contacts[i]->GetCollidableB());
        unsigned long long none = 0;
        unsigned long long& coloursOfA = a ? coloursOfBody_[static_cast<std::size_t>(a->solverIndex)] : none;
        unsigned long long& coloursOfB = b ? coloursOfBody_[static_cast<std::size_t>(b->solverIndex)] : none;
        const int colour = std::countr_one(coloursOfA | coloursOfB);
        if (colour < nbColours) {
            coloursOfA |= 1ull << colour;
            coloursOfB |= 1ull << colour;
        }
        places_[i] = static_cast<std::size_t>(colour);
        ++ends[colour + 1];
    }
    for (int colour = 0; colour < nbColours; ++colour)
        ends[colour + 1] += ends[colour];
    for (std::size_t& place : places_)
        place = ends[place]++;
}

void VEQDynMSOptimizedConstraintSolverSimulator::BuildContacts(double h) {
    const std::vector<VEQDynCollision*>& contacts = island_->GetFrictionContacts();
    contacts_.resize(contacts.size());
    separations_.clear();
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        Contact& contact = contacts_[places_[i]];
        contact.a = GetPlace(contacts[i]->GetCollidableA(), places_[i]);
        contact.b = GetPlace(contacts[i]->GetCollidableB(), places_[i]);
        const VEQDynContactSpeeds speeds = contacts[i]->ComputeNormalSpeeds(h);
        BuildContact(*contacts[i], speeds, contact);
        if (speeds.separation > 0.0) {
            separations_.push_back({contact.rootInverseMassA * contact.directions[0],
                                    -contact.rootInverseMassB * contact.directions[0], contact.angularA[0],
                                    contact.angularB[0], contact.normalMass, speeds.separation, 0.0, contact.a,
                                    contact.b});
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::BuildContact(const VEQDynCollision& collision,
                                                              const VEQDynContactSpeeds& speeds,
                                                              Contact& contact) const {
    const Body& a = bodies_[static_cast<std::size_t>(contact.a)];
    const Body& b = bodies_[static_cast<std::size_t>(contact.b)];
    const VEQDynContactData& data = collision.GetContactInfo();
    const VEQTYV3Vector armA = data.point - VEQTYV3Point(a.comPosition),
                        armB = data.point - VEQTYV3Point(b.comPosition);
    const VEQTYV3Vector sliding =
        a.linearVelocity + Cross(a.angularVelocity, armA) - b.linearVelocity - Cross(b.angularVelocity, armB);
    const VEQTYV3Vector& tangent = collision.GetFrictionDirection();
    const VEQTYV3Vector directions[] = {data.normal, tangent, Cross(tangent, data.normal)};

    VEQTYV3Vector ga[3], gb[3];
    for (int k = 0; k < 3; ++k) {
        const VEQTYV3Vector& d = directions[k];
        ga[k] = a.toPrincipalAxes * Cross(armA, d);
        gb[k] = b.toPrincipalAxes * Cross(d, armB);
        contact.directions[k] = Four{d.x, d.y, d.z, 0.0};
        contact.angularA[k] = Four{ga[k].x, ga[k].y, ga[k].z, 0.0};
        contact.angularB[k] = Four{gb[k].x, gb[k].y, gb[k].z, 0.0};
    }
    contact.bias = Four{Dot(sliding, directions[0]) - speeds.rebound, Dot(sliding, directions[1]),
                        Dot(sliding, directions[2]), 0.0};
    contact.lift = speeds.lift;
    contact.slack = speeds.slack;
    contact.friction = collision.ComputeFrictionCoefficient();
    contact.rootInverseMassA = a.rootInverseMass;
    contact.rootInverseMassB = b.rootInverseMass;

    const double inverseMass = a.rootInverseMass * a.rootInverseMass + b.rootInverseMass * b.rootInverseMass;
    const auto product = [&](int i, int j) {
        return (i == j ? inverseMass : 0.0) + Dot(ga[i], ga[j]) + Dot(gb[i], gb[j]);
    };
    contact.normalMass = Invert(product(0, 0));
    contact.coupling[0] = product(0, 1);
    contact.coupling[1] = product(0, 2);
    // One mass for both tangents, or friction would not point against the sliding: that of the direction which gives
    // way most.
    const double t11 = product(1, 1), t12 = product(1, 2), t22 = product(2, 2);
    contact.tangentMass = Invert(0.5 * (t11 + t22) + std::sqrt(0.25 * (t11 - t22) * (t11 - t22) + t12 * t12));
}

/// Constraints describe their rows themselves, with J and b.
void VEQDynMSOptimizedConstraintSolverSimulator::BuildBlocks(double h) {
    blocks_.clear();
    rows_.clear();
    constraintRows_.clear();
    for (VEQDynConstraint* constraint : island_->GetRelations()) {
        const int nbRows = constraint->GetNbConstraintRows();
        if (nbRows == 0) continue;
        const Block block{constraint, rows_.size(), nbRows, GetPlace(constraint->GetCollidableA(), blocks_.size()),
                          GetPlace(constraint->GetCollidableB(), blocks_.size())};
        blocks_.push_back(block);
        constraintRows_.resize(rows_.size() + static_cast<std::size_t>(nbRows));
        constraint->ComputeConstraintRows(h, &constraintRows_[block.firstRow]);
        const double* impulses = constraint->GetRowMultipliers();
        const Body* bodies[] = {&bodies_[static_cast<std::size_t>(block.a)],
                                &bodies_[static_cast<std::size_t>(block.b)]};
        for (int k = 0; k < nbRows; ++k) {
            const VEQDynConstraintRow& from = constraintRows_[block.firstRow + static_cast<std::size_t>(k)];
            Row& row = rows_.emplace_back();
            double inverseMass = 0.0;
            row.bias = from.bias;
            for (int side = 0; side < 2; ++side) {
                const Body& body = *bodies[side];
                const VEQTYV3Vector j = ToVector(from.jacobian + 6 * side), jw = ToVector(from.jacobian + 6 * side + 3);
                const VEQTYV3Vector linear = body.rootInverseMass * j, angular = body.toPrincipalAxes * jw;
                (side == 0 ? row.linearA : row.linearB) = Four{linear.x, linear.y, linear.z, 0.0};
                (side == 0 ? row.angularA : row.angularB) = Four{angular.x, angular.y, angular.z, 0.0};
                inverseMass += linear.SquareNorm() + angular.SquareNorm();
                row.bias += Dot(j, body.linearVelocity) + Dot(jw, body.angularVelocity);
            }
            row.mass = Invert(inverseMass);
            row.lower = h * from.lowerForce;
            row.upper = h * from.upperForce;
            row.impulse = impulses ? impulses[k] : 0.0;
        }
    }
}

// Solution

void VEQDynMSOptimizedConstraintSolverSimulator::WarmStart() {
    const std::vector<VEQDynCollision*>& contacts = island_->GetFrictionContacts();
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        Contact& c = contacts_[places_[i]];
        const double* start = contacts[i]->GetRowMultipliers();
        c.impulse = Four{start[0], start[1], start[2], 0.0};
        Change& a = changes_[static_cast<std::size_t>(c.a)];
        Change& b = changes_[static_cast<std::size_t>(c.b)];
        for (int k = 0; k < 3; ++k) {
            a.linear += c.rootInverseMassA * start[k] * c.directions[k];
            b.linear -= c.rootInverseMassB * start[k] * c.directions[k];
            a.angular += start[k] * c.angularA[k];
            b.angular += start[k] * c.angularB[k];
        }
    }
    for (const Block& block : blocks_) {
        Change& a = changes_[static_cast<std::size_t>(block.a)];
        Change& b = changes_[static_cast<std::size_t>(block.b)];
        for (std::size_t k = block.firstRow; k < block.firstRow + static_cast<std::size_t>(block.nbRows); ++k) {
            const Row& row = rows_[k];
            a.linear += row.impulse * row.linearA;
            a.angular += row.impulse * row.angularA;
            b.linear += row.impulse * row.linearB;
            b.angular += row.impulse * row.angularB;
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::Solve() {
    double sum = 0.0;
    for (const Contact& contact : contacts_)
        sum += contact.impulse[0] * contact.impulse[0];
    const double meanSquare = sum / static_cast<double>(std::max<std::size_t>(contacts_.size(), 1));
    const Sweep sweep{*this, std::max(smallImpulseShare * smallImpulseShare * meanSquare, 1e-12)};
    if (isWide) {
        sweep.RunWide();
    } else {
        sweep.Run();
    }
}

/// Takes back a share of the penetrations, by moving the bodies beside their velocities. A correction that went into
/// the velocities would live on in the impulses from which the next step starts, and stacks would sway more and more.
void VEQDynMSOptimizedConstraintSolverSimulator::PushApart() {
    pushes_.assign(bodies_.size(), Change());
    if (isWide) {
        Sweep{*this}.PushApartWide();
    } else {
        Sweep{*this}.PushApart();
    }
}

// Results

/// Contacts also learn their reactions here: hosts read them from the collision events.
void VEQDynMSOptimizedConstraintSolverSimulator::StoreImpulses(double h) {
    const std::vector<VEQDynCollision*>& contacts = island_->GetFrictionContacts();
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        VEQDynCollision& collision = *contacts[i];
        const Contact& c = contacts_[places_[i]];
        double* impulses = collision.GetRowMultipliers();
        for (int k = 0; k < 3; ++k)
            impulses[k] = c.impulse[k];
        const Four push =
            (c.impulse[0] * c.directions[0] + c.impulse[1] * c.directions[1] + c.impulse[2] * c.directions[2]) / h;
        const VEQTYV3Vector force(push[0], push[1], push[2]);
        const VEQTYV3Point& point = collision.GetContactInfo().point;
        const auto arm = [&](int place) {
            return point - VEQTYV3Point(bodies_[static_cast<std::size_t>(place)].comPosition);
        };
        collision.SetReactionWrenches({force, Cross(arm(c.a), force)}, {-force, Cross(force, arm(c.b))});
    }
}

/// Joints begin every step from zero.
void VEQDynMSOptimizedConstraintSolverSimulator::StoreReactions(double h) {
    for (const Block& block : blocks_) {
        VEQDynConstraint& constraint = *block.constraint;
        const bool isContact = constraint.GetConstraintKind() == VEQDynConstraint::eContactKind;
        double* impulses = constraint.GetRowMultipliers();
        VEQDynWrench onA, onB;
        for (int k = 0; k < block.nbRows; ++k) {
            const std::size_t place = block.firstRow + static_cast<std::size_t>(k);
            if (impulses) impulses[k] = isContact ? rows_[place].impulse : 0.0;
            const double* j = constraintRows_[place].jacobian;
            const double force = rows_[place].impulse / h;
            onA += {force * ToVector(j), force * ToVector(j + 3)};
            onB += {force * ToVector(j + 6), force * ToVector(j + 9)};
        }
        if (constraint.IsBreakable()) constraint.CheckBreak(onA, onB);
        if (isContact || constraint.IsReactionForceComputed()) constraint.SetReactionWrenches(onA, onB);
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::MoveBodies(double h) {
    for (VEQDynPhysical* body : island_->GetBodies()) {
        const Body& b = bodies_[static_cast<std::size_t>(body->solverIndex)];
        const auto toVelocity = [&](const Change& w) {
            return VEQDynTwist{
                b.rootInverseMass * VEQTYV3Vector(w.linear[0], w.linear[1], w.linear[2]),
                b.toPrincipalAxes.MultTranspose(VEQTYV3Vector(w.angular[0], w.angular[1], w.angular[2]))};
        };
        const VEQDynTwist change = toVelocity(changes_[static_cast<std::size_t>(body->solverIndex)]);
        const VEQDynTwist separation = toVelocity(pushes_[static_cast<std::size_t>(body->solverIndex)]);
        const VEQTYV3Vector v = b.linearVelocity + change.linear, w = b.angularVelocity + change.angular;
        body->SetVelocity(v * body->GetLinearDampingFactor(), w * body->GetAngularDampingFactor());
        body->ApplyCenterOfMassPlacement({v, w}, separation, h);
    }
}
