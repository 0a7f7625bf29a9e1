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

}  // namespace

VEQDynMSOptimizedConstraintSolverSimulator::VEQDynMSOptimizedConstraintSolverSimulator()
    : maxIterations_(ReadMaxIterations()) {}

int VEQDynMSOptimizedConstraintSolverSimulator::Advance(double) {
    if (!island_ || !(step > 0.0)) return 0;
    BuildRows(step);
    ApplyForces(step);
    Solve();
    StoreImpulses();
    ReportReactions(step);
    MoveBodies(step);
    return 0;
}

void VEQDynMSOptimizedConstraintSolverSimulator::BuildRows(double h) {
    int index = 0;
    for (VEQDynPhysical* body : island_->GetBodies()) {
        body->solverIndex = index++;
        body->ComputeResultantForce(h);
    }
    velocities_.assign(static_cast<std::size_t>(index) + 1, Velocity());

    rows_.clear();
    bounded_.clear();
    friction_.clear();
    general_.clear();
    for (VEQDynConstraint* contact : island_->GetOneRowRelations())
        AddBlock(*contact, h, true);
    for (VEQDynConstraint* contact : island_->GetThreeRowRelations())
        AddBlock(*contact, h, true);
    for (VEQDynConstraint* constraint : island_->GetRelations())
        AddBlock(*constraint, h, false);
}

void VEQDynMSOptimizedConstraintSolverSimulator::AddBlock(VEQDynConstraint& constraint, double h, bool isContact) {
    const int nbRows = constraint.GetNbConstraintRows();
    if (nbRows == 0) return;
    constraintRows_.resize(static_cast<std::size_t>(nbRows));
    constraint.ComputeConstraintRows(h, constraintRows_.data());

    const VEQDynPhysical* bodies[2] = {MovableBody(constraint.GetCollidableA()),
                                       MovableBody(constraint.GetCollidableB())};
    const int ground = static_cast<int>(velocities_.size()) - 1;
    const Block block{&constraint,
                      static_cast<int>(rows_.size()),
                      nbRows,
                      bodies[0] ? bodies[0]->solverIndex : ground,
                      bodies[1] ? bodies[1]->solverIndex : ground,
                      0.0};
    (isContact ? (nbRows == 1 ? bounded_ : friction_) : general_).push_back(block);

    const double* impulses = constraint.GetRowMultipliers();
    double contactMass = 0.0;  // sum of J M⁻¹ Jᵀ over the rows
    for (int k = 0; k < nbRows; ++k) {
        const VEQDynConstraintRow& from = constraintRows_[static_cast<std::size_t>(k)];
        Row& row = rows_.emplace_back();
        double mass = 0.0;
        for (int side = 0; side < 2; ++side) {
            const double* j = from.jacobian + 6 * side;
            Velocity& jacobian = side == 0 ? row.jacobianA : row.jacobianB;
            Velocity& response = side == 0 ? row.responseA : row.responseB;
            std::copy_n(j, 3, jacobian.linear.v);
            std::copy_n(j + 3, 3, jacobian.angular.v);
            if (!bodies[side] || !bodies[side]->GetInertia()) continue;
            const VEQDynBodyState& state = bodies[side]->GetState();
            const VEQTYV3Vector linear = state.inverseMass * VEQTYV3Vector(j[0], j[1], j[2]);
            const VEQTYV3Vector angular = state.worldInverseInertia * VEQTYV3Vector(j[3], j[4], j[5]);
            std::copy_n(&linear.x, 3, response.linear.v);
            std::copy_n(&angular.x, 3, response.angular.v);
            mass += Dot(linear, {j[0], j[1], j[2]}) + Dot(angular, {j[3], j[4], j[5]});
        }
        contactMass += mass;
        row.bias = from.bias;
        row.lower = h * from.lowerForce;
        row.upper = h * from.upperForce;
        row.impulse = impulses ? impulses[k] : 0.0;
        row.scale = std::abs(mass) > 1e-10 ? 1.0 / mass : 1.0;
    }

    // The rows of a contact share one scale, so that friction keeps its direction.
    for (int k = 0; k < nbRows; ++k) {
        Row& row = rows_[static_cast<std::size_t>(block.firstRow + k)];
        if (isContact) row.scale = std::abs(contactMass) > 1e-10 ? nbRows / contactMass : 1.0;
        row.bias *= row.scale;
        for (Velocity* jacobian : {&row.jacobianA, &row.jacobianB}) {
            for (double& entry : jacobian->linear.v)
                entry *= row.scale;
            for (double& entry : jacobian->angular.v)
                entry *= row.scale;
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::ApplyForces(double h) {
    for (VEQDynPhysical* body : island_->GetBodies()) {
        double velocity[6];
        body->GetVelocity(velocity);
        VEQTYV3Vector linear(velocity[0], velocity[1], velocity[2]), angular(velocity[3], velocity[4], velocity[5]);
        if (body->GetInertia()) {
            const VEQDynWrench force = body->GetAppliedForce(true);
            const double* f = force.values;
            linear += h * body->GetState().inverseMass * VEQTYV3Vector(f[0], f[1], f[2]);
            angular += body->GetState().worldInverseInertia * (h * VEQTYV3Vector(f[3], f[4], f[5]));
        }
        body->SetVelocity(linear, angular);
        Velocity& v = velocities_[static_cast<std::size_t>(body->solverIndex)];
        std::copy_n(&linear.x, 3, v.linear.v);
        std::copy_n(&angular.x, 3, v.angular.v);
    }
    // Friction depends on the sliding speed, which the bodies keep until the end of the solve.
    for (Block& block : friction_) {
        const VEQDynCollision* contact = block.constraint->AsCollision();
        block.friction = contact ? contact->ComputeFrictionCoefficient() : 0.0;
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::Solve() {
    for (const auto* blocks : {&bounded_, &friction_, &general_}) {
        for (const Block& block : *blocks) {
            for (int k = 0; k < block.nbRows; ++k) {
                const Row& row = rows_[static_cast<std::size_t>(block.firstRow + k)];
                if (row.impulse == 0.0) continue;
                AddScaled(velocities_[static_cast<std::size_t>(block.a)], row.responseA, row.impulse);
                AddScaled(velocities_[static_cast<std::size_t>(block.b)], row.responseB, row.impulse);
            }
        }
    }
    int sweep = 0;
    bool converged;
    do {
        converged = true;
        for (const Block& block : bounded_)
            converged &= SweepBounded(block);
        for (const Block& block : friction_)
            converged &= SweepFriction(block);
        for (const Block& block : general_)
            converged &= SweepBounded(block);
    } while (!converged && ++sweep < maxIterations_);

    for (VEQDynPhysical* body : island_->GetBodies()) {
        const Velocity& v = velocities_[static_cast<std::size_t>(body->solverIndex)];
        body->SetVelocity({v.linear.v[0], v.linear.v[1], v.linear.v[2]},
                          {v.angular.v[0], v.angular.v[1], v.angular.v[2]});
    }
}

bool VEQDynMSOptimizedConstraintSolverSimulator::SweepBounded(const Block& block) {
    bool converged = true;
    for (int k = 0; k < block.nbRows; ++k) {
        Row& row = rows_[static_cast<std::size_t>(block.firstRow + k)];
        const double free = row.impulse - row.bias -
                            Project(row, velocities_[static_cast<std::size_t>(block.a)],
                                    velocities_[static_cast<std::size_t>(block.b)]);
        converged &= ChangeImpulse(block, row, std::clamp(free, row.lower, row.upper));
    }
    return converged;
}

bool VEQDynMSOptimizedConstraintSolverSimulator::SweepFriction(const Block& block) {
    Row* rows = &rows_[static_cast<std::size_t>(block.firstRow)];  // normal, then two tangents
    double impulse[3];
    for (int k = 0; k < 3; ++k) {
        impulse[k] = rows[k].impulse - rows[k].bias -
                     Project(rows[k], velocities_[static_cast<std::size_t>(block.a)],
                             velocities_[static_cast<std::size_t>(block.b)]);
    }
    impulse[0] = std::max(impulse[0], 0.0);
    const double limit = block.friction > 1e-12 ? block.friction * impulse[0] : 0.0;
    const double tangential = impulse[1] * impulse[1] + impulse[2] * impulse[2];
    if (tangential > limit * limit) {
        const double shrink = limit / std::sqrt(tangential);
        impulse[1] *= shrink;
        impulse[2] *= shrink;
    }
    bool converged = true;
    for (int k = 0; k < 3; ++k)
        converged &= ChangeImpulse(block, rows[k], impulse[k]);
    return converged;
}

/// True when the change is small against the impulse.
bool VEQDynMSOptimizedConstraintSolverSimulator::ChangeImpulse(const Block& block, Row& row, double impulse) {
    const double change = impulse - row.impulse;
    row.impulse = impulse;
    AddScaled(velocities_[static_cast<std::size_t>(block.a)], row.responseA, change);
    AddScaled(velocities_[static_cast<std::size_t>(block.b)], row.responseB, change);
    const double size = std::abs(impulse);
    return std::abs(change) <= tolerance_ * (size > 1e-6 ? size : 1.0);
}

double VEQDynMSOptimizedConstraintSolverSimulator::Project(const Row& row, const Velocity& a, const Velocity& b) {
    double sum[4];
    for (int i = 0; i < 4; ++i) {
        sum[i] = row.jacobianA.linear.v[i] * a.linear.v[i] + row.jacobianA.angular.v[i] * a.angular.v[i] +
                 row.jacobianB.linear.v[i] * b.linear.v[i] + row.jacobianB.angular.v[i] * b.angular.v[i];
    }
    return (sum[0] + sum[2]) + (sum[1] + sum[3]);
}

void VEQDynMSOptimizedConstraintSolverSimulator::AddScaled(Velocity& sum, const Velocity& response, double factor) {
    for (int i = 0; i < 4; ++i) {
        sum.linear.v[i] += factor * response.linear.v[i];
        sum.angular.v[i] += factor * response.angular.v[i];
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::StoreImpulses() {
    for (const auto* blocks : {&bounded_, &friction_, &general_}) {
        for (const Block& block : *blocks) {
            double* impulses = block.constraint->GetRowMultipliers();
            if (!impulses) continue;
            for (int k = 0; k < block.nbRows; ++k) {
                // Joints begin every step from zero.
                impulses[k] = blocks == &general_ ? 0.0 : rows_[static_cast<std::size_t>(block.firstRow + k)].impulse;
            }
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::ReportReactions(double h) {
    for (const auto* blocks : {&bounded_, &friction_, &general_}) {
        for (const Block& block : *blocks) {
            VEQDynConstraint& constraint = *block.constraint;
            if (!constraint.IsBreakable() && !constraint.IsReactionForceComputed()) continue;
            VEQDynWrench onA, onB;
            for (int k = 0; k < block.nbRows; ++k) {
                const Row& row = rows_[static_cast<std::size_t>(block.firstRow + k)];
                const double force = row.impulse / (row.scale * h);
                for (int i = 0; i < 3; ++i) {
                    onA.values[i] += force * row.jacobianA.linear.v[i];
                    onA.values[3 + i] += force * row.jacobianA.angular.v[i];
                    onB.values[i] += force * row.jacobianB.linear.v[i];
                    onB.values[3 + i] += force * row.jacobianB.angular.v[i];
                }
            }
            constraint.CheckBreak(onA, onB);
            if (constraint.IsReactionForceComputed()) constraint.SetReactionWrenches(onA, onB);
        }
    }
}

void VEQDynMSOptimizedConstraintSolverSimulator::MoveBodies(double h) {
    for (VEQDynPhysical* body : island_->GetBodies()) {
        body->SetStepForce(body->GetAppliedForce(true));
        double v[6];
        body->GetVelocity(v);
        const VEQDynBodyState& state = body->GetState();
        const VEQTYV3Vector position = state.comPosition + h * VEQTYV3Vector(v[0], v[1], v[2]);
        VEQTYVQuaternion orientation =
            state.comOrientation + (0.5 * h) * (VEQTYVQuaternion(0, v[3], v[4], v[5]) * state.comOrientation);
        orientation.Normalize();
        body->SetVelocity(state.linearVelocity * body->GetLinearDampingFactor(),
                          state.angularVelocity * body->GetAngularDampingFactor());
        body->ApplyCenterOfMassPlacement(position, orientation, h);
    }
}
