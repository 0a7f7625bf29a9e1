#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "Solvers/BoundedImpulses.h"

// Contacts that sweeps do not settle, as where friction jams, or a motor is far stronger than what it pushes is heavy:
// all impulses at once, as one linear complementarity problem with friction in pyramids (Anitescu, Potra, Formulating
// dynamic multi-rigid-body contact problems with friction as solvable linear complementarity problems, 1997).

namespace {

constexpr std::size_t mostUnknowns = 300;
/// Share of the speeds by which a solution may be wrong.
constexpr double negligible = 1e-3;

}  // namespace

BoundedImpulses::Outcome BoundedImpulses::SolveAtOnce() {
    const auto hasForceLaw = [](const Contact& contact) {
        return contact.manner.isSpring || contact.manner.creeping.fullSpeed > 0.0;
    };
    if (std::ranges::any_of(contacts_, hasForceLaw)) return eSettled;  // they always have a force
    std::vector<double> swept;
    for (const Row& row : rows_)
        swept.push_back(row.impulse);
    if (nbDrives_ + 6 * contacts_.size() > mostUnknowns) return eApproximate;
    if (Pivot(nbDrives_, true)) {
        if (IsValid()) return eSettled;
        if (Pivot(nbDrives_, false)) return eInvalidWithFriction;
    } else if (Pivot(nbDrives_, false)) {
        return eWithoutFriction;
    }
    if (Pivot(0, false)) return eWithoutDrives;
    for (std::size_t i = 0; i < rows_.size(); ++i)
        rows_[i].impulse = swept[i];
    AddUpChanges();
    return eNothing;
}

/// Solves for the first rows and all contacts.
bool BoundedImpulses::Pivot(std::size_t nbDrives, bool withFriction) {
    struct Unknown {
        Row* row;
        double sign;
        const Contact* cone;  // null: bounds of its own
    };
    std::vector<Unknown> unknowns;
    const auto add = [&](Row& row, double sign, const Contact* cone) {
        if (row.mass > 0.0) unknowns.push_back({&row, sign, cone});
    };
    for (std::size_t i = 0; i < nbDrives; ++i)
        add(rows_[i], 1.0, nullptr);
    for (const Contact& contact : contacts_) {
        const bool hasCone = contact.hasCone;
        for (int k = 0; k < contact.nbRows; ++k) {
            Row& row = rows_[contact.normal + k];
            if (hasCone && k > 0 && !withFriction) continue;
            add(row, 1.0, hasCone ? &contact : nullptr);
            if (hasCone && k > 0) add(row, -1.0, &contact);
        }
    }
    const std::size_t nbForces = unknowns.size(), n = nbForces + (withFriction ? contacts_.size() : 0);
    if (n == 0) return true;

    matrix_.assign(n * n, 0.0);
    speeds_.assign(n, 0.0);
    lower_.assign(n, 0.0);
    upper_.assign(n, std::numeric_limits<double>::infinity());
    impulses_.resize(n);
    const auto isNormal = [&](const Unknown& unknown) {
        return unknown.cone && unknown.row == &rows_[unknown.cone->normal];
    };
    for (std::size_t i = 0; i < nbForces; ++i) {
        const Unknown& unknown = unknowns[i];
        for (std::size_t k = 0; k < nbForces; ++k) {
            const double softness = unknown.row == unknowns[k].row ? unknown.row->softness : 0.0;
            matrix_[i * n + k] =
                unknown.sign * unknowns[k].sign * (Multiply(*unknown.row, *unknowns[k].row) + softness);
        }
        speeds_[i] = unknown.sign * unknown.row->speed;
        if (!unknown.cone) {
            matrix_[i * n + i] +=
                Impulses::GetNegligibleSoftness(unknown.row->lower, unknown.row->upper) / unknown.row->mass;
            lower_[i] = unknown.row->lower;
            upper_[i] = unknown.row->upper;
        } else if (withFriction) {
            const std::size_t slack = nbForces + static_cast<std::size_t>(unknown.cone - contacts_.data());
            matrix_[slack * n + i] = isNormal(unknown) ? unknown.cone->manner.friction : -1.0;
            if (!isNormal(unknown)) matrix_[i * n + slack] = 1.0;
        }
    }
    // Each contact gives way to its load, or has one of the speeds that bound this.
    std::vector<char> givesWay(nbForces, 1);
    std::vector<double> wanted(nbForces, 0.0);
    for (std::size_t i = 0; i < nbForces; ++i) {
        if (isNormal(unknowns[i])) wanted[i] = unknowns[i].cone->law.normal.drive;
    }
    constexpr int maxRounds = 5;
    for (int round = 0; round < maxRounds; ++round) {
        std::vector<double> matrix = matrix_, speeds = speeds_;
        for (std::size_t i = 0; i < nbForces; ++i) {
            speeds[i] -= wanted[i];
            if (isNormal(unknowns[i]) && givesWay[i]) matrix[i * n + i] += unknowns[i].cone->manner.normal.softness;
        }
        const LemkePivoting::Problem problem{static_cast<int>(n), matrix.data(), speeds.data(), lower_.data(),
                                             upper_.data()};
        if (pivoting_.Solve(problem, 50 * static_cast<int>(n) + 50, impulses_.data()) != 0) return false;
        bool hasChanged = false;
        for (std::size_t i = 0; i < nbForces; ++i) {
            if (!isNormal(unknowns[i]) || !(impulses_[i] > 0.0)) continue;
            const ContactNormalLaw& law = unknowns[i].cone->law.normal;
            const double speed = law.ComputeSpeed(impulses_[i]);
            const char gives = speed == law.drive - law.softness * impulses_[i];
            hasChanged |= std::exchange(givesWay[i], gives) != gives;
            wanted[i] = gives ? law.drive : speed;
        }
        if (!hasChanged) break;
    }
    for (Row& row : rows_)
        row.impulse = 0.0;
    for (std::size_t i = 0; i < nbForces; ++i)
        unknowns[i].row->impulse += unknowns[i].sign * impulses_[i];
    AddUpChanges();
    return true;
}

/// Whether nothing comes nearer that the contacts should keep apart, and no energy comes from them. Where one carries
/// the load of several, the others seem to give way.
bool BoundedImpulses::IsValid() const {
    const double tolerance = negligible * MeasureScale();
    return !DoContactsAddEnergy() && std::ranges::all_of(contacts_, [&](const Contact& contact) {
        const Row& normal = rows_[contact.normal];
        if (!contact.hasCone || normal.mass == 0.0) return true;
        return MeasureSpeed(normal) >= contact.manner.normal.leastSpeed - tolerance;
    });
}

/// An impulse does the work that it would do at the mean of the speeds before and after. Contacts may only give what
/// parts the bodies.
bool BoundedImpulses::DoContactsAddEnergy() const {
    double work = 0.0, size = 0.0;
    for (const Contact& contact : contacts_) {
        for (std::size_t k = 0; contact.hasCone && k < 3; ++k) {
            const Row& row = rows_[contact.normal + k];
            const double after = MeasureSpeed(row) - row.softness * row.impulse,
                         own = 0.5 * row.impulse * (row.speed + after);
            work += own;
            size += std::abs(own);
            if (k == 0) work -= row.impulse * std::max(contact.law.normal.partingSpeed, 0.0);
        }
    }
    return work > negligible * size;
}

double BoundedImpulses::MeasureScale() const {
    double scale = 0.0;
    for (const Row& row : rows_) {
        if (row.mass > 0.0) scale = std::max(scale, std::abs(row.speed));
    }
    return scale;
}
