#include "Solvers/VEQDynMSOptimizedConstraintSolverSimulator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

#include "Model/VEQDynPhysical.h"
#include "Solvers/MotionSettings.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Solvers/VEQDynMSSingleBodySimulator.h"

namespace {

/// An impulse is found when a sweep changes it by less than this share of the tolerance: in a high stack the loads
/// settle slowly, and many more sweeps may follow that change them by as much.
constexpr double toleranceShare = 0.03;

/// An impact takes many sweeps. They may end with one that moves less than this share of its energy: the next steps
/// find the rest.
constexpr double energyShare = 1e-4;

/// Impulses below this share of the usual one may be found less exactly.
constexpr double smallImpulseShare = 0.1;

constexpr int nbCorrectionSweeps = 5;

const bool isWide = __builtin_cpu_supports("avx2");

/// Places for bodies that cannot move. Contacts take them in turn, so that they need not wait for each other.
constexpr std::size_t nbWalls = 4;

/// What falls farther than its own size in a step, as under a press, is held exactly or not at all. That takes long
/// where many bodies touch.
bool IsPressedHard(const VEQDynMSSimuIsland& island, double h) {
    constexpr std::size_t mostBodies = 20;
    const std::vector<VEQDynPhysical*>& bodies = island.GetBodies();
    return bodies.size() <= mostBodies && std::ranges::any_of(bodies, [&](VEQDynPhysical* body) {
               body->ComputeResultantForce(h);
               const double push = body->GetAppliedForce(false).force.Norm() * body->GetState().inverseMass;
               return h * h * push > body->GetRadius();
           });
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

void Set(Four& four, const VEQTYV3Vector& v) {
    four = Four{v.x, v.y, v.z, 0.0};
}

double Sum(const Four& v) {
    return (v[0] + v[1]) + v[2];
}

}  // namespace

/// It runs some dozen times over all contacts, so it is built twice: for every processor, and for those that add four
/// doubles at once. Both do the same operations in the same order.
struct VEQDynMSOptimizedConstraintSolverSimulator::Sweep {
    VEQDynMSOptimizedConstraintSolverSimulator& s;
    double smallImpulse = 0.0;  // squared
    double carried = 0.0;       // what the impulses of the last step move, measured like the progress
    double share = 0.0;         // of the course that is added to each impulse before the next sweep
    double progress = 0.0;  // of the sweep: sum of the squares of its changes, measured by the energy that they move
    bool converged = false;
    const MotionSettings::Exactness wanted = s.settings_.GetExactness(false);
    const double tolerance = toleranceShare * wanted.tolerance;

    /// Begins with the impulses of the last step, and ends when a sweep changes next to nothing. The impulses and what
    /// they make of the bodies always go on together, so whatever takes part in the sweeps has to follow the course,
    /// too.
    [[gnu::always_inline]] inline void Run() {
        for (const Contact& contact : s.contacts_)
            Push(contact, contact.impulse, s.changes_);
        for (const Row& row : s.rows_)
            Push(row, row.impulse, s.changes_);
        for (std::size_t i = 0; i < s.courses_.size(); ++i)
            s.courses_[i].former = s.changes_[i];

        double former = 0.0, largest = 0.0;
        for (int sweep = 1;; ++sweep) {
            progress = 0.0;
            converged = true;
            for (Contact& contact : s.contacts_)
                SolveContact(contact);
            for (Row& row : s.rows_)
                SolveRow(row);
            largest = std::max(largest, progress);
            if (converged || progress < energyShare * (largest - carried) || sweep >= wanted.maxIterations) return;
            share = former > progress ? progress / former : 0.0;
            former = progress;
            FollowCourse();
        }
    }
    [[gnu::target("avx2")]] void RunWide() { Run(); }

    [[gnu::always_inline]] inline void FollowCourse() const {
        for (std::size_t i = 0; i < s.courses_.size(); ++i) {
            Change& w = s.changes_[i];
            Course& course = s.courses_[i];
            const auto follow = [&](Four& value, Four& direction, Four& formerValue) {
                const Four change = value - formerValue;
                value += share * direction;
                direction = share * direction + change;
                formerValue = value;
            };
            follow(w.linear, course.direction.linear, course.former.linear);
            follow(w.angular, course.direction.angular, course.former.angular);
        }
    }

    /// Notes a change of an impulse; all values are squares.
    [[gnu::always_inline]] inline void Note(double change, double impulse) {
        converged &= change <= tolerance * tolerance * std::max(impulse, smallImpulse);
    }

    /// Along the normal and both tangents.
    [[gnu::always_inline]] static inline void ComputeSpeed(const Contact& c, const ModelArray<Change>& changes,
                                                           Four& speed) {
        const Change& a = changes[static_cast<std::size_t>(c.a)];
        const Change& b = changes[static_cast<std::size_t>(c.b)];
        const Four sliding = c.rootInverseMassA * a.linear - c.rootInverseMassB * b.linear;
        const Four p0 = c.directions[0] * sliding + (c.angularA[0] * a.angular + c.angularB[0] * b.angular);
        const Four p1 = c.directions[1] * sliding + (c.angularA[1] * a.angular + c.angularB[1] * b.angular);
        const Four p2 = c.directions[2] * sliding + (c.angularA[2] * a.angular + c.angularB[2] * b.angular);
        // The sums of p0, p1 and p2.
        const Four s01 = __builtin_shufflevector(p0, p1, 0, 4, 2, 6) + __builtin_shufflevector(p0, p1, 1, 5, 3, 7);
        const Four s22 = __builtin_shufflevector(p2, p2, 0, 4, 2, 6) + __builtin_shufflevector(p2, p2, 1, 5, 3, 7);
        speed =
            c.bias + (__builtin_shufflevector(s01, s22, 0, 1, 4, 5) + __builtin_shufflevector(s01, s22, 2, 3, 6, 7));
    }

    [[gnu::always_inline]] static inline void Push(const Contact& c, const Four& impulse, ModelArray<Change>& changes) {
        Change& a = changes[static_cast<std::size_t>(c.a)];
        Change& b = changes[static_cast<std::size_t>(c.b)];
        const Four push = impulse[0] * c.directions[0] + impulse[1] * c.directions[1] + impulse[2] * c.directions[2];
        a.linear += c.rootInverseMassA * push;
        b.linear -= c.rootInverseMassB * push;
        a.angular += impulse[0] * c.angularA[0] + impulse[1] * c.angularA[1] + impulse[2] * c.angularA[2];
        b.angular += impulse[0] * c.angularB[0] + impulse[1] * c.angularB[1] + impulse[2] * c.angularB[2];
    }

    [[gnu::always_inline]] inline void SolveContact(Contact& c) {
        Four speed;
        ComputeSpeed(c, s.changes_, speed);
        const Four former = c.impulse + share * c.course;
        c.course = share * c.course + c.change;
        Four impulse;
        c.law.Solve(former, speed, impulse);
        const Four change = impulse - former;
        c.impulse = impulse;
        c.change = change;

        Push(c, change, s.changes_);

        const double squareNormal = change[0] * change[0],
                     squareTangent = change[1] * change[1] + change[2] * change[2];
        progress += c.normalResponse * squareNormal + c.tangentResponse * squareTangent;
        Note(squareNormal + squareTangent, Sum(impulse * impulse));
    }

    [[gnu::always_inline]] inline void SolveRow(Row& row) {
        const double former = row.impulse + share * row.course;
        row.course = share * row.course + row.change;
        row.impulse = former;
        row.change = PushRow(row, s.changes_);
        progress += row.change * row.change / std::max(row.mass, 1e-300);
        Note(row.change * row.change, row.impulse * row.impulse);
    }

    /// Brings one row to rest, as far as its bounds allow, and returns how much its impulse has changed.
    [[gnu::always_inline]] static inline double PushRow(Row& row, ModelArray<Change>& changes) {
        const Change& a = changes[static_cast<std::size_t>(row.a)];
        const Change& b = changes[static_cast<std::size_t>(row.b)];
        const Four p =
            row.linearA * a.linear + row.angularA * a.angular + (row.linearB * b.linear + row.angularB * b.angular);
        const double speed = row.bias + ((p[0] + p[1]) + p[2]) + row.softness * row.impulse;
        const double impulse = std::min(std::max(row.impulse - row.mass * speed, row.lower), row.upper);
        const double change = impulse - row.impulse;
        row.impulse = impulse;
        Push(row, change, changes);
        return change;
    }

    [[gnu::always_inline]] static inline void Push(const Row& row, double impulse, ModelArray<Change>& changes) {
        Change& a = changes[static_cast<std::size_t>(row.a)];
        Change& b = changes[static_cast<std::size_t>(row.b)];
        a.linear += impulse * row.linearA;
        a.angular += impulse * row.angularA;
        b.linear += impulse * row.linearB;
        b.angular += impulse * row.angularB;
    }
};

VEQDynMSOptimizedConstraintSolverSimulator::VEQDynMSOptimizedConstraintSolverSimulator(VEQMemAllocator& allocator,
                                                                                       const MotionSettings& settings)
    : VEQDynConstraintSolverSimulator(settings),
      bodies_(allocator),
      changes_(allocator),
      courses_(allocator),
      contacts_(allocator),
      places_(allocator),
      coloursOfBody_(allocator),
      constraintRows_(allocator),
      rows_(allocator),
      blocks_(allocator),
      corrections_(allocator),
      displacements_(allocator) {}

int VEQDynMSOptimizedConstraintSolverSimulator::Advance(VEQDynMSSimuIsland& island, double step) {
    if (!(step > 0.0)) return 0;
    island_ = &island;
    MotionSettings::Exactness wanted = settings_.GetExactness(false);
    constexpr double exact = 1e-7;
    const bool isPressedHard = !island.HasJoints() && IsPressedHard(island, step);
    if (isPressedHard) wanted.tolerance = exact;
    if (isPressedHard || island.HasJoints()) {
        mechanisms_.Advance(island, step, wanted);
        return 0;
    }
    GatherBodies(step);
    BuildContacts(step);
    BuildRows(step);
    SolveVelocities();
    StoreImpulses(step);
    StoreReactions(step);
    MoveBodies(step);
    CorrectPositions(step);
    return 0;
}

// Preparation

void VEQDynMSOptimizedConstraintSolverSimulator::GatherBodies(double h) {
    const std::vector<VEQDynPhysical*>& bodies = island_->GetBodies();
    bodies_.assign(bodies.size() + nbWalls, Body());
    changes_.assign(bodies_.size(), Change());
    courses_.assign(bodies.size(), Course());
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        VEQDynPhysical& body = *bodies[i];
        body.solverIndex = static_cast<int>(i);
        body.BeginStep();
        body.ComputeResultantForce(h);
        body.SetStepForce(body.GetAppliedForce(true));
        const VEQDynBodyState& state = body.GetState();
        const VEQDynTwist velocity = body.GetVelocity(), acceleration = body.ComputeAcceleration(true);
        Body& b = bodies_[i];
        b.comPosition = state.comPosition;
        b.linearVelocity = velocity.linear + h * acceleration.linear;
        b.angularVelocity = velocity.angular + h * acceleration.angular;
        const VEQDynInertia* inertia = body.GetInertia();
        if (!inertia) continue;
        const bool isIgnored = body.IsInertiaIgnored();
        const VEQTYV3Vector inverse = isIgnored ? VEQTYV3Vector(1, 1, 1) : inertia->GetInversePrincipalMoments();
        b.rootInverseMass = isIgnored ? 1.0 : std::sqrt(state.inverseMass);
        const Four root{std::sqrt(inverse.x), std::sqrt(inverse.y), std::sqrt(inverse.z), 0.0};
        const VEQTYV3x3Matrix& axes = state.principalAxes;
        for (int k = 0; k < 3; ++k) {
            Set(b.toPrincipalAxes[k], axes.GetRow(k));
            b.toPrincipalAxes[k] *= root;
        }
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
    OrderContacts();
    const std::vector<VEQDynCollision*>& contacts = island_->GetFrictionContacts();
    const double lag = 0.5 - GetShareOfNewVelocity(settings_.integratorType);
    contacts_.resize(contacts.size());
    corrections_.clear();
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        Contact& c = contacts_[places_[i]];
        c.a = GetPlace(contacts[i]->GetCollidableA(), places_[i]);
        c.b = GetPlace(contacts[i]->GetCollidableB(), places_[i]);
        BuildContact(*contacts[i], h, lag, c);
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::BuildContact(VEQDynCollision& collision, double h, double lag,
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

    for (int k = 0; k < 3; ++k) {
        const VEQTYV3Vector& d = directions[k];
        Set(contact.directions[k], d);
        a.ToPrincipalAxes(Cross(armA, d), contact.angularA[k]);
        b.ToPrincipalAxes(Cross(d, armB), contact.angularB[k]);
    }
    const VEQTYV3Vector onWay = sliding + collision.ComputeDrift(h);
    contact.bias = Four{Dot(sliding, directions[0]), Dot(onWay, directions[1]), Dot(onWay, directions[2]), 0.0};
    const double* forces = collision.GetRowMultipliers();
    contact.impulse = Four{h * forces[0], h * forces[1], h * forces[2], 0.0};
    contact.change = contact.course = Four{};
    contact.rootInverseMassA = a.rootInverseMass;
    contact.rootInverseMassB = b.rootInverseMass;

    const double inverseMass = a.rootInverseMass * a.rootInverseMass + b.rootInverseMass * b.rootInverseMass;
    const auto product = [&](int i, int j) {
        return (i == j ? inverseMass : 0.0) +
               Sum(contact.angularA[i] * contact.angularA[j] + contact.angularB[i] * contact.angularB[j]);
    };
    const double parting = Dot(collision.GetSliding(), data.normal);
    const ContactResponse response{
        product(0, 0), {product(0, 1), product(0, 2)}, product(1, 1), product(1, 2), product(2, 2)};
    contact.law = {collision.ComputeNormalLaw(h, response.normal, {parting - contact.bias[0], lag, true}),
                   collision.ComputeFrictionCoefficient(), response};
    contact.normalResponse = response.normal;
    contact.tangentResponse = contact.law.tangentMass > 0.0 ? 1.0 / contact.law.tangentMass : 0.0;
}

/// Constraints describe their rows themselves, with J and b.
void VEQDynMSOptimizedConstraintSolverSimulator::BuildRows(double h) {
    blocks_.clear();
    rows_.clear();
    constraintRows_.clear();
    for (VEQDynConstraint* constraint : island_->GetRelations()) {
        const int nbRows = constraint->GetNbConstraintRows();
        if (nbRows == 0) continue;
        const Block block{constraint, rows_.size(), nbRows};
        const int a = GetPlace(constraint->GetCollidableA(), blocks_.size());
        const int b = GetPlace(constraint->GetCollidableB(), blocks_.size());
        blocks_.push_back(block);
        constraintRows_.resize(rows_.size() + static_cast<std::size_t>(nbRows));
        constraint->ComputeConstraintRows(h, &constraintRows_[block.firstRow]);
        const double* forces = constraint->GetRowMultipliers();
        for (int k = 0; k < nbRows; ++k) {
            Row& row = rows_.emplace_back(Row{.a = a, .b = b});
            BuildRow(constraintRows_[block.firstRow + static_cast<std::size_t>(k)], h, row);
            row.impulse = forces ? h * forces[k] : 0.0;
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::BuildRow(const VEQDynConstraintRow& from, double h, Row& row) {
    const auto scale = [&](int place, const double* jacobian, Four& linear, Four& angular) {
        const Body& body = bodies_[static_cast<std::size_t>(place)];
        const VEQTYV3Vector j = ToVector(jacobian), jw = ToVector(jacobian + 3);
        Set(linear, body.rootInverseMass * j);
        body.ToPrincipalAxes(jw, angular);
        row.bias += Dot(j, body.linearVelocity) + Dot(jw, body.angularVelocity);
        return Sum(linear * linear + angular * angular);
    };
    row.bias = from.bias;
    const double response = scale(row.a, from.jacobian, row.linearA, row.angularA) +
                            scale(row.b, from.jacobian + 6, row.linearB, row.angularB);
    row.softness = from.softness / h;
    row.mass = Invert(response + row.softness);
    row.lower = h * from.GetLeastForce();
    row.upper = h * from.GetMostForce();

    if (from.error < 0.0) AddCorrection(row.linearA, row.linearB, row.a, row.b, -from.error);
}

// Solution

void VEQDynMSOptimizedConstraintSolverSimulator::SolveVelocities() {
    double sum = 0.0, carried = 0.0;
    for (const Contact& contact : contacts_) {
        const double square = contact.impulse[0] * contact.impulse[0];
        sum += square;
        carried += contact.normalResponse * square;
    }
    const double meanSquare = sum / static_cast<double>(std::max<std::size_t>(contacts_.size(), 1));
    Sweep sweep{*this, std::max(smallImpulseShare * smallImpulseShare * meanSquare, 1e-12), carried};
    if (isWide) {
        sweep.RunWide();
    } else {
        sweep.Run();
    }
}

// Results

/// Contacts also learn their reactions here: hosts read them from the collision events.
void VEQDynMSOptimizedConstraintSolverSimulator::StoreImpulses(double h) {
    const std::vector<VEQDynCollision*>& contacts = island_->GetFrictionContacts();
    const std::size_t nbMoved = bodies_.size() - nbWalls;
    const double perStep = 1.0 / h;
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        VEQDynCollision& collision = *contacts[i];
        const Contact& c = contacts_[places_[i]];
        const Four forces = perStep * c.impulse;
        for (int k = 0; k < 3; ++k)
            collision.GetRowMultipliers()[k] = forces[k];
        const Four push = forces[0] * c.directions[0] + forces[1] * c.directions[1] + forces[2] * c.directions[2];
        const VEQTYV3Vector force(push[0], push[1], push[2]);
        const auto getCenter = [&](int place, int side) {
            const auto k = static_cast<std::size_t>(place);
            return k < nbMoved ? VEQTYV3Point(bodies_[k].comPosition) : collision.GetBodyCenter(side);
        };
        collision.SetReactionForce(force, getCenter(c.a, 0), getCenter(c.b, 1));
    }
}

/// Joints begin every step from zero.
void VEQDynMSOptimizedConstraintSolverSimulator::StoreReactions(double h) {
    for (const Block& block : blocks_) {
        VEQDynConstraint& constraint = *block.constraint;
        const bool isContact = constraint.GetConstraintKind() == VEQDynConstraint::eContactKind;
        double* forces = constraint.GetRowMultipliers();
        VEQDynWrench onA, onB;
        for (int k = 0; k < block.nbRows; ++k) {
            const std::size_t place = block.firstRow + static_cast<std::size_t>(k);
            const double force = rows_[place].impulse / h;
            if (forces) forces[k] = isContact ? force : 0.0;
            const double* j = constraintRows_[place].jacobian;
            onA += {force * ToVector(j), force * ToVector(j + 3)};
            onB += {force * ToVector(j + 6), force * ToVector(j + 9)};
        }
        if (constraint.IsBreakable()) constraint.CheckBreak(onA, onB);
        if (isContact) {
            constraint.AsCollision()->SetReactionForces(onA.force, onB.force);
        } else if (constraint.IsReactionForceComputed()) {
            constraint.SetReactionWrenches(onA, onB);
        }
    }
}

VEQDynTwist VEQDynMSOptimizedConstraintSolverSimulator::ToTwist(const Body& body, const Change& change) const {
    const Four &v = change.linear, &w = change.angular;
    return {body.rootInverseMass * VEQTYV3Vector(v[0], v[1], v[2]),
            {Sum(body.toPrincipalAxes[0] * w), Sum(body.toPrincipalAxes[1] * w), Sum(body.toPrincipalAxes[2] * w)}};
}

void VEQDynMSOptimizedConstraintSolverSimulator::MoveBodies(double h) {
    for (VEQDynPhysical* body : island_->GetBodies()) {
        const std::size_t place = static_cast<std::size_t>(body->solverIndex);
        const VEQDynTwist change = ToTwist(bodies_[place], changes_[place]);
        const VEQTYV3Vector v = bodies_[place].linearVelocity + change.linear;
        const VEQTYV3Vector w = bodies_[place].angularVelocity + change.angular;
        body->SetVelocity(v * body->GetLinearDampingFactor(), w * body->GetAngularDampingFactor());
        body->ApplyCenterOfMassPlacement({v, w}, h);
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::AddCorrection(const Four& linearA, const Four& linearB, int a, int b,
                                                               double way) {
    Row& row = corrections_.emplace_back();
    row.linearA = linearA;
    row.linearB = linearB;
    const Four squares = linearA * linearA + linearB * linearB;
    row.mass = Invert(squares[0] + squares[1] + squares[2]);
    row.bias = -way;
    row.upper = HUGE_VAL;
    row.a = a;
    row.b = b;
}

/// What drives bodies apart faster than they may part moves them beside their velocities. In the velocities it would
/// throw them, the more the shorter the step. They do not turn: a body that lies deep on two contacts, of which one is
/// deeper for the moment, would seesaw on them and stay there.
void VEQDynMSOptimizedConstraintSolverSimulator::CorrectPositions(double h) {
    for (const Contact& c : contacts_) {
        if (c.law.normal.deepestWay <= 0.0 ||
            c.law.normal.ComputeCorrection(h, c.impulse[0], c.law.normal.partingSpeed) <= 0.0)
            continue;
        Four speed;
        Sweep::ComputeSpeed(c, changes_, speed);
        const double way = c.law.normal.ComputeCorrection(h, c.impulse[0], speed[0]);
        if (way <= 0.0) continue;
        AddCorrection(c.rootInverseMassA * c.directions[0], -c.rootInverseMassB * c.directions[0], c.a, c.b, way);
    }
    if (corrections_.empty()) return;

    displacements_.assign(bodies_.size(), Change());
    for (int sweep = 0; sweep < nbCorrectionSweeps; ++sweep) {
        for (Row& row : corrections_)
            Sweep::PushRow(row, displacements_);
    }
    for (VEQDynPhysical* body : island_->GetBodies()) {
        const std::size_t place = static_cast<std::size_t>(body->solverIndex);
        body->Displace(ToTwist(bodies_[place], displacements_[place]), h);
    }
}
