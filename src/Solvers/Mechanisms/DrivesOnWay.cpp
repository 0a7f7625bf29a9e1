#include "Solvers/Mechanisms/DrivesOnWay.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "Solvers/Mechanisms/EnergyBalance.h"

using Role = VEQDynConstraintRow::Role;

bool DrivesOnWay::HoldWhileClosing(double h) {
    const auto isMoved = [&](const Link& link) { return (link.a < 0 || link.b < 0) && IsOpen(link); };
    if (std::ranges::none_of(links_, isMoved)) return false;
    bool areAny = false;
    for (const Link& link : links_) {
        if (link.joint->isGrip) continue;  // it lets go where it would be in the way
        const auto rows = std::span(rows_).subspan(link.firstRow, link.nbRows);
        std::ranges::stable_partition(rows, &VEQDynConstraintRow::IsTie);  // errors are measured in this order
        for (VEQDynConstraintRow& row : rows) {
            if (row.role != Role::eDrives && !(row.IsHardStop() && row.isReached)) continue;
            row.role = Role::eHolds;
            row.bias = row.error = row.swerve = row.softness = 0.0;
            areAny = true;
        }
    }
    if (areAny) MeasureJoints(h);
    return areAny;
}

bool DrivesOnWay::DoDrivesSlip(double h) const {
    constexpr double slight = 0.01;
    if (HaveKeptWay()) return false;
    return std::ranges::any_of(acting_, [&](const Acting& acting) {
        if (acting.row.role != Role::eDrives) return false;
        double slip = 0.0, way = 0.0;
        ForEachMoved(*acting.relation, [&](int side, int index) {
            const VEQDynWrench load = GetLoad(acting.row, side);
            const Body& b = bodies_[index];
            slip += ComputePower(load, b.correction);
            way += h * (load.force.Norm() * b.velocity.linear.Norm() + load.torque.Norm() * b.velocity.angular.Norm());
        });
        return std::abs(slip) > slight * way;
    });
}

bool DrivesOnWay::HoldDrives() {
    constexpr double reached = 1e-6;  // share of a speed that is no longer missing
    bool areAny = false;
    int end = 0;  // of the link's rows in `acting_`
    for (Link& link : links_) {
        const auto rows = std::span(rows_).subspan(link.firstRow, link.nbRows);
        int nbDriven = 0, nbHeld = 0, i = end;
        for (end += link.nbRows - link.nbHard; i < end; ++i) {
            if (acting_[i].row.role != Role::eDrives) continue;
            const Impulses::Row& drive = impulses_.GetDrives()[i];
            const bool isStrong = drive.impulse > drive.lower && drive.impulse < drive.upper;
            nbHeld += isStrong && std::abs(impulses_.MeasureRest(drive)) <= reached * std::abs(drive.speed);
            ++nbDriven;
        }
        if (nbHeld == 0 || nbHeld < nbDriven || link.joint->isGrip || IsKeyframe(link)) continue;
        for (VEQDynConstraintRow& row : rows) {
            if (row.role != Role::eDrives) continue;
            row.role = Role::eHolds;
            row.error = 0.0;
        }
        std::ranges::stable_partition(rows, &VEQDynConstraintRow::IsTie);
        link.nbHeld = nbHeld;
        areAny = true;
    }
    return areAny;
}

bool DrivesOnWay::LetDrivesGo(double h, double part) {
    bool areAny = false;
    for (Link& link : links_) {
        const std::size_t end = link.firstHard + link.nbHard, first = end - link.nbHeld;
        const auto measureNeed = [&](std::size_t k) {
            return formerImpulses_[k] + hardImpulses_[k] + correctionImpulses_[k] / part;
        };
        const auto getStrength = [&](std::size_t k) { return h * rows_[link.firstRow + k - link.firstHard].strength; };
        if (std::ranges::none_of(std::views::iota(first, end),
                                 [&](std::size_t k) { return std::abs(measureNeed(k)) > getStrength(k); }))
            continue;
        if (!std::exchange(areAny, true)) changes_.assign(width * bodies_.size(), 0.0);
        Loads loads;
        for (std::size_t k = first; k < end; ++k) {
            VEQDynConstraintRow& row = rows_[link.firstRow + k - link.firstHard];
            const double whole = std::clamp(measureNeed(k), -getStrength(k), getStrength(k));
            const double own = whole - std::exchange(formerImpulses_[k], whole);
            Push(own - std::exchange(hardImpulses_[k], 0.0), &hardRows_[2 * width * k], link.a, link.b, changes_);
            AddLoads(row, own / h, loads);
            overcome_.push_back({link.joint, row, whole});
            std::fill_n(&hardRows_[2 * width * k], 2 * width, 0.0);
            std::ranges::fill(row.jacobian, 0.0);
        }
        CarryLoads(link, loads, link.loads);
        link.nbHeld = 0;
        mechanisms_[FindMechanism(link)].energy = 0.0;
    }
    if (areAny) PushOn();
    return areAny;
}

/// Adds changes of the velocities, and what the joints make of them.
void DrivesOnWay::PushOn() {
    tree_.Factorize(hardRows_.data(), hardSoftness_.data());
    for (std::size_t k = 0; k < hardBias_.size(); ++k)
        hardBias_[k] = -hardSoftness_[k] * hardImpulses_[k];
    SolveHardRows(GetWhole(), hardBias_, hardImpulses_, changes_);
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        const VEQDynTwist velocity = bodies_[i].body->GetVelocity() + ToTwist(i, changes_);
        bodies_[i].body->SetVelocity(velocity.linear, velocity.angular);
    }
}

void DrivesOnWay::TellWork(EnergyBalance& balance) const {
    if (!balance.HaveGained()) return;
    ActingRows::TellWork(balance);
    const auto tell = [&](const VEQDynJoint& joint, VEQDynConstraintRow row, double impulse) {
        row.role = Role::eDrives;
        balance.AddWork(joint, row, impulse);
    };
    for (const Link& link : links_) {
        for (int i = link.nbHard - link.nbHeld; i < link.nbHard; ++i)
            tell(*link.joint, rows_[link.firstRow + i],
                 formerImpulses_[link.firstHard + i] + hardImpulses_[link.firstHard + i]);
    }
    for (const auto& [joint, row, impulse] : overcome_)
        tell(*joint, row, impulse);
}
