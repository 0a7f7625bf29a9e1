#include "Solvers/BoundedForces.h"

#include <algorithm>

#include "Joint/VEQDynElasticJoint.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Forces/VEQDynSpringBase.h"
#include "Solvers/VEQDynRRTree.h"

namespace {

VEQDynWrench ReadLoad(const double* jacobian, double factor) {
    return {factor * VEQTYV3Vector(jacobian[0], jacobian[1], jacobian[2]),
            factor * VEQTYV3Vector(jacobian[3], jacobian[4], jacobian[5])};
}

bool IsHard(const VEQDynConstraintRow& row) {
    return row.lowerForce <= -VEQDynConstraint::unboundedForce && row.upperForce >= VEQDynConstraint::unboundedForce;
}

const VEQDynPhysical* GetBody(const VEQDynConstraint& relation, int side) {
    VEQDynCollidable* collidable = side == 0 ? relation.GetCollidableA() : relation.GetCollidableB();
    const VEQDynPhysical* body = collidable ? collidable->AsPhysical() : nullptr;
    return body && body->islandIndex >= 0 ? body : nullptr;
}

}  // namespace

bool BoundedForces::Solve(const Trees& trees, const std::vector<VEQDynPublicRef<VEQDynJoint>>& joints,
                          const std::vector<VEQDynPublicRef<VEQDynSpringBase>>& springs,
                          const std::vector<VEQDynRef<VEQDynCollision>>& contacts, double h) {
    trees_ = &trees;
    firstCoordinates_.clear();
    int nbCoordinates = 0;
    for (const auto& tree : trees) {
        firstCoordinates_.push_back(nbCoordinates);
        nbCoordinates += tree->GetEquations().GetNbVelocities();
    }
    impulses_.Init(nbCoordinates);
    acting_.clear();
    for (const auto& joint : joints)
        AddJoint(*joint, h);
    for (const auto& spring : springs) {
        if (VEQDynElasticJoint* joint = spring->GetElasticJoint()) AddJoint(*joint, h);
    }
    for (const VEQDynRef<VEQDynCollision>& contact : contacts)
        AddContact(*contact, h);
    if (impulses_.IsEmpty()) return true;
    const bool isSolved = impulses_.Solve();
    Apply(h);
    if (!impulses_.SolveWays(h)) return isSolved;
    for (std::size_t i = 0; i < trees.size(); ++i)
        trees[i]->AddDisplacement(impulses_.GetDisplacement(firstCoordinates_[i]));
    return isSolved;
}

void BoundedForces::Measure(const VEQDynConstraintRow& row, VEQDynConstraint& relation, double h,
                            BoundedImpulses::Row& measured) {
    measured = {};
    measured.speed = row.bias;
    measured.softness = row.softness / h;
    measured.way = -row.error;
    measured.lower = h * row.lowerForce;
    measured.upper = h * row.upperForce;
    acting_.push_back({&relation, {}});
    std::copy_n(row.jacobian, 12, acting_.back().jacobian);
    const VEQDynPhysical* bodies[] = {GetBody(relation, 0), GetBody(relation, 1)};
    for (const int side : {0, 1}) {
        const VEQDynPhysical* body = bodies[side];
        if (!body || (side == 1 && bodies[0] && bodies[0]->islandIndex == body->islandIndex)) continue;
        const auto number = static_cast<std::size_t>(body->islandIndex);
        VEQDynRRTree& tree = *(*trees_)[number];
        column_.assign(static_cast<std::size_t>(tree.GetEquations().GetNbVelocities()), 0.0);
        for (const int other : {0, 1}) {
            if (!bodies[other] || bodies[other]->islandIndex != body->islandIndex) continue;
            tree.GetDynamics().AddLoad(bodies[other]->solverIndex, ReadLoad(row.jacobian + 6 * other, 1.0), column_);
        }
        measured.speed += tree.MeasureSpeed(column_);
        tree.GetDynamics().ComputeResponse(column_);
        impulses_.AddPart(measured, firstCoordinates_[number], static_cast<int>(column_.size()), column_.data());
    }
}

void BoundedForces::AddJoint(VEQDynJoint& joint, double h) {
    VEQDynConstraintRow rows[VEQDynJoint::maxRows] = {};
    const int nbRows = joint.BuildRows(h, JointRows::eVelocities, rows);
    for (int i = 0; i < nbRows; ++i) {
        if (!joint.isHeldByTree || !IsHard(rows[i])) Measure(rows[i], joint, h, impulses_.AddDrive());
    }
}

void BoundedForces::AddContact(VEQDynCollision& contact, double h) {
    const int nbRows = contact.StandsForPair() ? 0 : contact.GetNbConstraintRows();
    if (nbRows == 0 || (!GetBody(contact, 0) && !GetBody(contact, 1))) return;
    VEQDynConstraintRow rows[3] = {};
    contact.ComputeConstraintRows(h, rows);
    BoundedImpulses::Row measured[3];
    for (int i = 0; i < nbRows; ++i) {
        Measure(rows[i], contact, h, measured[i]);
        if (const double* forces = contact.GetRowMultipliers()) measured[i].impulse = h * forces[i];
    }
    const bool hasCone = nbRows == 3 && rows[1].normalRow != 0;
    if (!hasCone) return impulses_.AddContact(measured, nbRows, {-1.0, {}});
    measured[0].speed -= rows[0].bias;  // the law takes its place
    measured[0].way = 0.0;
    impulses_.AddContact(
        measured, nbRows,
        {contact.ComputeFrictionCoefficient(), contact.ComputeNormalLaw(h, impulses_.ComputeResponse(measured[0]))});
}

void BoundedForces::Apply(double h) {
    for (std::size_t i = 0; i < acting_.size();) {
        VEQDynConstraint& relation = *acting_[i].relation;
        VEQDynWrench loads[2];
        double* multipliers = relation.GetRowMultipliers();
        for (int row = 0; i < acting_.size() && acting_[i].relation == &relation; ++i, ++row) {
            const double impulse = impulses_.GetRows()[i].impulse;
            if (multipliers) multipliers[row] = impulse / h;
            for (const int side : {0, 1}) {
                if (impulse != 0.0) loads[side] += ReadLoad(acting_[i].jacobian + 6 * side, impulse / h);
            }
        }
        const bool isContact = relation.GetConstraintKind() == VEQDynConstraint::eContactKind;
        VEQDynJoint* joint = isContact ? nullptr : static_cast<VEQDynJoint*>(&relation);
        if (isContact) relation.SetReactionWrenches(loads[0], loads[1]);
        // The trees do not know the joints of springs.
        if (joint && joint->motionPlace < 0) joint->StoreReactions(loads[0], loads[1]);
        for (const int side : {0, 1}) {
            const VEQDynPhysical* body = GetBody(relation, side);
            if (!body) continue;
            VEQDynRRTree& tree = *(*trees_)[static_cast<std::size_t>(body->islandIndex)];
            tree.AddStepLoad(body->solverIndex, loads[side], joint && joint->isTreeEdge ? joint : nullptr);
            if (joint && !joint->isTreeEdge && (side == 1 || !GetBody(relation, 1)))
                tree.AddLoopDrive(*joint, loads[1]);
        }
    }
}
