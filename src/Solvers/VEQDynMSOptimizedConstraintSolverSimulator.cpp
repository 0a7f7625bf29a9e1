#include "Solvers/VEQDynMSOptimizedConstraintSolverSimulator.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Model/VEQDynCollision.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/VEQDynMSSimuIsland.h"

namespace {

constexpr int defaultIterations = 25;

int ReadMaxIterations() {
    const char* value = std::getenv("VEQDYN_OPTIMIZED_CONSTRAINT_SOLVER_ITER_MAX");
    return value && *value ? std::atoi(value) : defaultIterations;
}

/// Bodies that are fixed or asleep hold like walls.
VEQDynPhysical* MovableBody(VEQDynCollidable* collidable) {
    VEQDynPhysical* body = collidable ? collidable->AsPhysical() : nullptr;
    return body && body->IsActive() ? body : nullptr;
}

VEQTYV3Vector ToVector(const double* v) {
    return {v[0], v[1], v[2]};
}

/// Scale that makes J M⁻¹ Jᵀ one; rows that nothing can move keep theirs.
double GetScale(double mass, int nbRows = 1) {
    return std::abs(mass) > 1e-10 ? nbRows / mass : 1.0;
}

}  // namespace

/// The inner loop. It runs some dozen times over all contacts, so it is built twice: for every processor, and for those
/// that add four doubles at once. Both do the same operations in the same order.
struct VEQDynMSOptimizedConstraintSolverSimulator::Sweep {
    VEQDynMSOptimizedConstraintSolverSimulator& s;

    /// Until a sweep changes no impulse by more than the tolerance.
    [[gnu::always_inline]] inline void Run() const {
        int sweep = 0;
        bool converged;
        do {
            converged = true;
            for (const Block& block : s.frictionless_)
                converged &= SolveRows(block);
            for (Contact& contact : s.contacts_)
                converged &= SolveContact(contact);
            for (const Block& block : s.others_)
                converged &= SolveRows(block);
        } while (!converged && ++sweep < s.maxIterations_);
    }
    [[gnu::target("avx2")]] void RunWide() const { Run(); }

    [[gnu::always_inline]] inline bool IsSmall(double change, double impulse) const {
        const double size = std::abs(impulse);
        return std::abs(change) <= s.tolerance_ * (size > 1e-6 ? size : 1.0);
    }
    [[gnu::always_inline]] static inline double Sum(const double (&v)[4]) { return (v[0] + v[2]) + (v[1] + v[3]); }

    [[gnu::always_inline]] inline bool SolveRows(const Block& block) const {
        Velocity& a = s.velocities_[static_cast<std::size_t>(block.a)];
        Velocity& b = s.velocities_[static_cast<std::size_t>(block.b)];
        bool converged = true;
        for (int k = 0; k < block.nbRows; ++k) {
            Row& row = s.rows_[static_cast<std::size_t>(block.firstRow + k)];
            double speed[4];
            for (int i = 0; i < 4; ++i) {
                speed[i] = row.jacobianA.linear.v[i] * a.linear.v[i] + row.jacobianA.angular.v[i] * a.angular.v[i] +
                           row.jacobianB.linear.v[i] * b.linear.v[i] + row.jacobianB.angular.v[i] * b.angular.v[i];
            }
            const double impulse = std::min(std::max(row.impulse - row.bias - Sum(speed), row.lower), row.upper);
            const double change = impulse - row.impulse;
            row.impulse = impulse;
            for (int i = 0; i < 4; ++i) {
                a.linear.v[i] += change * row.responseA.linear.v[i];
                a.angular.v[i] += change * row.responseA.angular.v[i];
                b.linear.v[i] += change * row.responseB.linear.v[i];
                b.angular.v[i] += change * row.responseB.angular.v[i];
            }
            converged &= IsSmall(change, impulse);
        }
        return converged;
    }

    [[gnu::always_inline]] inline bool SolveContact(Contact& c) const {
        Velocity& a = s.velocities_[static_cast<std::size_t>(c.a)];
        Velocity& b = s.velocities_[static_cast<std::size_t>(c.b)];
        double sliding[4];
        for (int i = 0; i < 4; ++i)
            sliding[i] = a.linear.v[i] - b.linear.v[i];

        double impulse[3];
        for (int k = 0; k < 3; ++k) {
            const Contact::Direction& d = c.directions[k];
            double speed[4];
            for (int i = 0; i < 4; ++i) {
                speed[i] =
                    d.linear.v[i] * sliding[i] + d.angularA.v[i] * a.angular.v[i] + d.angularB.v[i] * b.angular.v[i];
            }
            impulse[k] = c.impulse[k] - c.bias[k] - Sum(speed);
        }
        impulse[0] = std::max(impulse[0], 0.0);
        const double limit = c.friction * impulse[0];
        const double tangential = impulse[1] * impulse[1] + impulse[2] * impulse[2];
        if (tangential > limit * limit) {
            const double shrink = limit / std::sqrt(tangential);
            impulse[1] *= shrink;
            impulse[2] *= shrink;
        }

        bool converged = true;
        double push[4] = {};
        for (int k = 0; k < 3; ++k) {
            const Contact::Direction& d = c.directions[k];
            const double change = impulse[k] - c.impulse[k];
            c.impulse[k] = impulse[k];
            converged &= IsSmall(change, impulse[k]);
            for (int i = 0; i < 4; ++i) {
                push[i] += change * d.linear.v[i];
                a.angular.v[i] += change * d.responseA.v[i];
                b.angular.v[i] += change * d.responseB.v[i];
            }
        }
        for (int i = 0; i < 4; ++i) {
            a.linear.v[i] += c.massA * push[i];
            b.linear.v[i] -= c.massB * push[i];
        }
        return converged;
    }
};

VEQDynMSOptimizedConstraintSolverSimulator::VEQDynMSOptimizedConstraintSolverSimulator()
    : maxIterations_(ReadMaxIterations()) {}

int VEQDynMSOptimizedConstraintSolverSimulator::Advance(double) {
    if (!island_ || !(step > 0.0)) return 0;
    BuildRows(step);
    ApplyForces(step);
    WarmStart();
    Solve();
    StoreImpulses();
    ReportReactions(step);
    MoveBodies(step);
    return 0;
}

// Rows

int VEQDynMSOptimizedConstraintSolverSimulator::GetPlace(const VEQDynPhysical* body) const {
    return body ? body->solverIndex : static_cast<int>(velocities_.size()) - 1;
}

void VEQDynMSOptimizedConstraintSolverSimulator::BuildRows(double h) {
    int index = 0;
    for (VEQDynPhysical* body : island_->GetBodies()) {
        body->solverIndex = index++;
        body->BeginStep();
        body->ComputeResultantForce(h);
    }
    velocities_.assign(static_cast<std::size_t>(index) + 1, Velocity());

    rows_.clear();
    frictionless_.clear();
    contacts_.clear();
    others_.clear();
    for (VEQDynConstraint* contact : island_->GetOneRowRelations())
        AddBlock(*contact, h, true);
    for (VEQDynConstraint* contact : island_->GetThreeRowRelations())
        AddContact(*contact, h);
    for (VEQDynConstraint* constraint : island_->GetRelations())
        AddBlock(*constraint, h, false);
}

void VEQDynMSOptimizedConstraintSolverSimulator::AddContact(VEQDynConstraint& constraint, double h) {
    VEQDynConstraintRow rows[3];
    constraint.ComputeConstraintRows(h, rows);
    const VEQDynPhysical* a = MovableBody(constraint.GetCollidableA());
    const VEQDynPhysical* b = MovableBody(constraint.GetCollidableB());
    const double massA = a && a->GetInertia() ? a->GetState().inverseMass : 0.0;
    const double massB = b && b->GetInertia() ? b->GetState().inverseMass : 0.0;

    Contact& contact = contacts_.emplace_back();
    double mass = 0.0;
    for (int k = 0; k < 3; ++k) {
        Contact::Direction& d = contact.directions[k];
        const double* j = rows[k].jacobian;
        const VEQTYV3Vector linear = a ? ToVector(j) : -ToVector(j + 6);
        const VEQTYV3Vector angularA = ToVector(j + 3), angularB = ToVector(j + 9);
        VEQTYV3Vector responseA, responseB;
        if (massA > 0.0) responseA = a->GetState().worldInverseInertia * angularA;
        if (massB > 0.0) responseB = b->GetState().worldInverseInertia * angularB;
        mass += (massA + massB) * linear.SquareNorm() + Dot(responseA, angularA) + Dot(responseB, angularB);
        std::copy_n(&linear.x, 3, d.linear.v);
        std::copy_n(&angularA.x, 3, d.angularA.v);
        std::copy_n(&angularB.x, 3, d.angularB.v);
        std::copy_n(&responseA.x, 3, d.responseA.v);
        std::copy_n(&responseB.x, 3, d.responseB.v);
    }
    // One scale for the three rows, so that friction keeps its direction.
    const double scale = GetScale(mass, 3);
    const double* impulses = constraint.GetRowMultipliers();
    for (int k = 0; k < 3; ++k) {
        Contact::Direction& d = contact.directions[k];
        for (int i = 0; i < 3; ++i) {
            d.linear.v[i] *= scale;
            d.angularA.v[i] *= scale;
            d.angularB.v[i] *= scale;
        }
        contact.bias[k] = scale * rows[k].bias;
        contact.impulse[k] = impulses ? impulses[k] : 0.0;
    }
    contact.massA = massA / scale;
    contact.massB = massB / scale;
    contact.scale = scale;
    contact.friction = 0.0;
    contact.a = GetPlace(a);
    contact.b = GetPlace(b);
    contact.constraint = &constraint;
}

void VEQDynMSOptimizedConstraintSolverSimulator::AddBlock(VEQDynConstraint& constraint, double h, bool isContact) {
    const int nbRows = constraint.GetNbConstraintRows();
    if (nbRows == 0) return;
    constraintRows_.resize(static_cast<std::size_t>(nbRows));
    constraint.ComputeConstraintRows(h, constraintRows_.data());

    const VEQDynPhysical* bodies[2] = {MovableBody(constraint.GetCollidableA()),
                                       MovableBody(constraint.GetCollidableB())};
    (isContact ? frictionless_ : others_)
        .push_back({&constraint, static_cast<int>(rows_.size()), nbRows, GetPlace(bodies[0]), GetPlace(bodies[1])});

    const double* impulses = constraint.GetRowMultipliers();
    for (int k = 0; k < nbRows; ++k) {
        const VEQDynConstraintRow& from = constraintRows_[static_cast<std::size_t>(k)];
        Row& row = rows_.emplace_back();
        double mass = 0.0;
        for (int side = 0; side < 2; ++side) {
            if (!bodies[side] || !bodies[side]->GetInertia()) continue;
            const VEQTYV3Vector j[2] = {ToVector(from.jacobian + 6 * side), ToVector(from.jacobian + 6 * side + 3)};
            const VEQDynBodyState& state = bodies[side]->GetState();
            const VEQTYV3Vector linear = state.inverseMass * j[0], angular = state.worldInverseInertia * j[1];
            mass += Dot(linear, j[0]) + Dot(angular, j[1]);
            Velocity& response = side == 0 ? row.responseA : row.responseB;
            std::copy_n(&linear.x, 3, response.linear.v);
            std::copy_n(&angular.x, 3, response.angular.v);
        }
        row.scale = GetScale(mass);
        for (int i = 0; i < 3; ++i) {
            row.jacobianA.linear.v[i] = row.scale * from.jacobian[i];
            row.jacobianA.angular.v[i] = row.scale * from.jacobian[3 + i];
            row.jacobianB.linear.v[i] = row.scale * from.jacobian[6 + i];
            row.jacobianB.angular.v[i] = row.scale * from.jacobian[9 + i];
        }
        row.bias = row.scale * from.bias;
        row.lower = h * from.lowerForce;
        row.upper = h * from.upperForce;
        row.impulse = impulses ? impulses[k] : 0.0;
    }
}

// Solution

void VEQDynMSOptimizedConstraintSolverSimulator::ApplyForces(double h) {
    for (VEQDynPhysical* body : island_->GetBodies()) {
        double velocity[6];
        body->GetVelocity(velocity);
        VEQTYV3Vector linear = ToVector(velocity), angular = ToVector(velocity + 3);
        if (body->GetInertia()) {
            const VEQDynWrench force = body->GetAppliedForce(true);
            linear += h * body->GetState().inverseMass * ToVector(force.values);
            angular += body->GetState().worldInverseInertia * (h * ToVector(force.values + 3));
        }
        body->SetVelocity(linear, angular);
        Velocity& v = velocities_[static_cast<std::size_t>(body->solverIndex)];
        std::copy_n(&linear.x, 3, v.linear.v);
        std::copy_n(&angular.x, 3, v.angular.v);
    }
    // Friction depends on the sliding speed, which the bodies keep until the end of the solve.
    for (Contact& contact : contacts_) {
        const VEQDynCollision* collision = contact.constraint->AsCollision();
        const double friction = collision ? collision->ComputeFrictionCoefficient() : 0.0;
        contact.friction = friction > 1e-12 ? friction : 0.0;
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::WarmStart() {
    const auto add = [](Padded& sum, double factor, const Padded& v) {
        for (int i = 0; i < 4; ++i)
            sum.v[i] += factor * v.v[i];
    };
    for (const Contact& contact : contacts_) {
        Velocity& a = velocities_[static_cast<std::size_t>(contact.a)];
        Velocity& b = velocities_[static_cast<std::size_t>(contact.b)];
        for (int k = 0; k < 3; ++k) {
            const Contact::Direction& d = contact.directions[k];
            add(a.linear, contact.massA * contact.impulse[k], d.linear);
            add(b.linear, -contact.massB * contact.impulse[k], d.linear);
            add(a.angular, contact.impulse[k], d.responseA);
            add(b.angular, contact.impulse[k], d.responseB);
        }
    }
    for (const auto* blocks : {&frictionless_, &others_}) {
        for (const Block& block : *blocks) {
            for (int k = 0; k < block.nbRows; ++k) {
                const Row& row = rows_[static_cast<std::size_t>(block.firstRow + k)];
                for (const auto& [place, response] : {std::pair(block.a, &row.responseA), {block.b, &row.responseB}}) {
                    Velocity& v = velocities_[static_cast<std::size_t>(place)];
                    add(v.linear, row.impulse, response->linear);
                    add(v.angular, row.impulse, response->angular);
                }
            }
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::Solve() {
    static const bool isWide = __builtin_cpu_supports("avx2");
    const Sweep sweep{*this};
    if (isWide) {
        sweep.RunWide();
    } else {
        sweep.Run();
    }
    for (VEQDynPhysical* body : island_->GetBodies()) {
        const Velocity& v = velocities_[static_cast<std::size_t>(body->solverIndex)];
        body->SetVelocity(ToVector(v.linear.v), ToVector(v.angular.v));
    }
}

// Results

void VEQDynMSOptimizedConstraintSolverSimulator::StoreImpulses() {
    for (const Contact& contact : contacts_) {
        if (double* impulses = contact.constraint->GetRowMultipliers()) std::copy_n(contact.impulse, 3, impulses);
    }
    for (const Block& block : frictionless_) {
        double* impulses = block.constraint->GetRowMultipliers();
        if (impulses) *impulses = rows_[static_cast<std::size_t>(block.firstRow)].impulse;
    }
    // Joints begin every step from zero.
    for (const Block& block : others_) {
        if (double* impulses = block.constraint->GetRowMultipliers()) std::fill_n(impulses, block.nbRows, 0.0);
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::ReportReactions(double h) {
    const auto report = [](VEQDynConstraint& constraint, const VEQDynWrench& onA, const VEQDynWrench& onB) {
        constraint.CheckBreak(onA, onB);
        if (constraint.IsReactionForceComputed()) constraint.SetReactionWrenches(onA, onB);
    };
    const auto add = [](VEQDynWrench& sum, double force, const Padded& linear, const Padded& angular) {
        for (int i = 0; i < 3; ++i) {
            sum.values[i] += force * linear.v[i];
            sum.values[3 + i] += force * angular.v[i];
        }
    };
    for (const Contact& contact : contacts_) {
        if (!contact.constraint->IsReactionForceComputed()) continue;
        VEQDynWrench onA, onB;
        for (int k = 0; k < 3; ++k) {
            const Contact::Direction& d = contact.directions[k];
            const double force = contact.impulse[k] / (contact.scale * h);
            add(onA, force, d.linear, d.angularA);
            add(onB, force, d.linear, d.angularB);
        }
        for (int i = 0; i < 3; ++i)
            onB.values[i] = -onB.values[i];
        report(*contact.constraint, onA, onB);
    }
    for (const auto* blocks : {&frictionless_, &others_}) {
        for (const Block& block : *blocks) {
            if (!block.constraint->IsBreakable() && !block.constraint->IsReactionForceComputed()) continue;
            VEQDynWrench onA, onB;
            for (int k = 0; k < block.nbRows; ++k) {
                const Row& row = rows_[static_cast<std::size_t>(block.firstRow + k)];
                const double force = row.impulse / (row.scale * h);
                add(onA, force, row.jacobianA.linear, row.jacobianA.angular);
                add(onB, force, row.jacobianB.linear, row.jacobianB.angular);
            }
            report(*block.constraint, onA, onB);
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::MoveBodies(double h) {
    for (VEQDynPhysical* body : island_->GetBodies()) {
        body->SetStepForce(body->GetAppliedForce(true));
        double v[6];
        body->GetVelocity(v);
        const VEQDynBodyState& state = body->GetState();
        const VEQTYV3Vector position = state.comPosition + h * ToVector(v);
        VEQTYVQuaternion orientation =
            state.comOrientation + (0.5 * h) * (VEQTYVQuaternion(0, v[3], v[4], v[5]) * state.comOrientation);
        orientation.Normalize();
        body->SetVelocity(state.linearVelocity * body->GetLinearDampingFactor(),
                          state.angularVelocity * body->GetAngularDampingFactor());
        body->ApplyCenterOfMassPlacement(position, orientation, h);
    }
}
