#include "Solvers/JointCoordinates/VelocityPresolve.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Joint/VEQDynInitialConditions.h"
#include "Solvers/BodyValues.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"

namespace {

double Multiply(const std::vector<double>& a, const std::vector<double>& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

}  // namespace

void VelocityPresolve::AddMotors(VEQDynJoint& joint) {
    VEQDynConstraintRow rows[VEQDynJoint::maxRows] = {};
    const int nbRows = joint.BuildRows(1.0, rows);
    for (int i = 0; i < nbRows; ++i) {
        const VEQDynConstraintRow& row = rows[i];
        if (row.role != VEQDynConstraintRow::Role::eDrives || row.bias == 0.0) continue;
        Wish wish{std::vector<double>(tree_.GetState().velocities.size()), -row.bias, row.strength};
        tree_.AddLoads(joint, {GetLoad(row, 0), GetLoad(row, 1)}, wish.factors);
        wishes_.push_back(std::move(wish));
    }
}

void VelocityPresolve::AddPoint(const VEQDynPhysical& body, const VEQDynWrench& direction, double speed) {
    Wish wish{std::vector<double>(tree_.GetState().velocities.size()), speed, 0.0};
    tree_.GetDynamics().AddLoad(body.link, direction, wish.factors);
    wishes_.push_back(std::move(wish));
}

void VelocityPresolve::Add(const VEQDynInitialConditions& conditions) {
    const std::vector<Wish> motors = wishes_;
    for (const auto& [joint, dof, rate] : conditions.GetJointRates()) {
        int number = dof;
        const VEQDynJoint& owner = joint->GetElementaryJointOfDof(number);
        const int index = tree_.GetEquations().FindDof(owner, number, false);
        if (index < 0) continue;
        Wish wish{std::vector<double>(tree_.GetState().velocities.size()), rate, 0.0};
        wish.factors[index] = 1.0;
        const bool contradicts = rate != 0.0 && std::ranges::any_of(motors, [&](const Wish& motor) {
                                     double difference = 0.0;
                                     for (std::size_t i = 0; i < wish.factors.size(); ++i)
                                         difference =
                                             std::max(difference, std::abs(motor.factors[i] - wish.factors[i]));
                                     return difference < 1e-9 && std::abs(motor.speed - rate) > 1e-9;
                                 });
        if (contradicts) {
            wishes_ = motors;
            return;
        }
        wishes_.push_back(std::move(wish));
    }
    const VEQTYV3Vector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (const auto& [body, point, velocity] : conditions.GetBodyVelocities()) {
        if (body->tree != &tree_ || body->IsFixed()) continue;
        for (const VEQTYV3Vector& axis : axes)
            AddPoint(*body, {axis, Cross(point - body->GetState().comPosition, axis)}, Dot(velocity, axis));
    }
    for (const auto& [body, angularVelocity] : conditions.GetBodySpins()) {
        if (body->tree != &tree_ || body->IsFixed()) continue;
        for (const VEQTYV3Vector& axis : axes)
            AddPoint(*body, {{}, axis}, Dot(angularVelocity, axis));
    }
}

double VelocityPresolve::MeasureMissingPower() const {
    double sum = 0.0;
    for (const Wish& wish : wishes_)
        sum += wish.strength * std::abs(wish.speed - Multiply(wish.factors, tree_.GetState().velocities));
    return sum;
}

int VelocityPresolve::Solve() {
    if (wishes_.empty()) return 0;
    TreeDynamics::WantedRates wanted;
    for (const Wish& wish : wishes_)
        wanted.emplace_back(wish.factors, wish.speed);
    tree_.ImposeRates(wanted);
    const std::vector<double>& velocities = tree_.GetState().velocities;
    return static_cast<int>(std::ranges::count_if(wishes_, [&](const Wish& wish) {
        return !(std::abs(Multiply(wish.factors, velocities) - wish.speed) <= 1e-9 * (1.0 + std::abs(wish.speed)));
    }));
}
