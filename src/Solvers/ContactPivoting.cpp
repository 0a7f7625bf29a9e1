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

double Sum(const Four& v) {
    return (v[0] + v[1]) + (v[2] + v[3]);
}

}  // namespace

/// Mostly a few contacts have jammed: those that sweeps leave restless. They are solved for, and sweeps go on with all
/// others, in turns. So it takes no longer in a large heap. Where more are restless than can be solved for, nothing has
/// jammed: it would take more sweeps, and these have come near.
BoundedImpulses::Outcome BoundedImpulses::SolveAtOnce(const MotionSettings::Exactness& wanted) {
    const auto hasForceLaw = [](const Contact& contact) { return contact.isSpring || contact.law.Creeps(); };
    if (std::ranges::any_of(contacts_, hasForceLaw)) return eSettled;  // they always have a force
    const ModelArray<Row> drives = drives_;
    const ModelArray<Contact> contacts = contacts_;
    constexpr int mostTurns = 3;
    for (int turn = 0; turn < mostTurns; ++turn) {
        if (!FindJam() || !Pivot(true, true) || !IsValid()) break;
        SweepBesideJam(wanted);
        if (!IsRestless(mostUnrest)) return eSettled;
    }
    drives_ = drives;
    contacts_ = contacts;
    AddUp();
    if (drives_.size() + 6 * contacts_.size() > mostUnknowns) return eApproximate;
    jammed_.assign(contacts_.size(), 1);
    jammedDrives_.assign(drives_.size(), 1);
    return SolveJam();
}

/// Solves for what has jammed; everything else goes on pushing as it does. Friction is left out only where it would
/// throw the bodies: else what the sweeps have found is nearer.
BoundedImpulses::Outcome BoundedImpulses::SolveJam() {
    const ModelArray<Row> drives = drives_;
    const ModelArray<Contact> contacts = contacts_;
    const auto goBack = [&](Outcome outcome) {
        drives_ = drives;
        contacts_ = contacts;
        AddUp();
        return outcome;
    };
    const bool areSweepsSound = !DoContactsAddEnergy() && !IsRestless(1.0);
    const bool hasSolution = Pivot(true, true);
    if (hasSolution && IsValid()) return eSettled;
    if (areSweepsSound) return goBack(eApproximate);
    if (Pivot(true, false)) return hasSolution ? eInvalidWithFriction : eWithoutFriction;
    return Pivot(false, false) ? eWithoutDrives : goBack(eNothing);
}

/// How much another sweep would change the speeds of a contact.
double BoundedImpulses::MeasureUnrest(const Contact& contact) const {
    double impulse[3], speed[3], next[3];
    for (int k = 0; k < 3; ++k) {
        impulse[k] = contact.impulse[k];
        speed[k] = contact.speed[k] + MeasureChange(contact.run, k);
    }
    contact.law.Solve(impulse, speed, next);
    return std::max(contact.normalResponse * std::abs(next[0] - impulse[0]),
                    contact.tangentResponse * std::hypot(next[1] - impulse[1], next[2] - impulse[2]));
}

/// The restless contacts, and the drives of the mechanisms that they touch. False: they are too many.
bool BoundedImpulses::FindJam() {
    jammed_.assign(contacts_.size(), 0);
    jammedDrives_.assign(drives_.size(), 0);
    std::vector<char> isTouched(nbChanges_);
    std::size_t nbUnknowns = 0;
    const auto forEachIndex = [this](const Run& run, auto visit) {
        for (int i = run.firstBlock; i < run.firstBlock + run.nbBlocks; ++i)
            visit(indices_[i]);
    };
    const auto addDrives = [&] {
        for (std::size_t i = 0; i < drives_.size(); ++i) {
            char& isJammed = jammedDrives_[i];
            if (isJammed) continue;
            forEachIndex(drives_[i].run, [&](int index) { isJammed |= isTouched[index]; });
            nbUnknowns += isJammed;
        }
    };
    const double little = 0.1 * mostUnrest * MeasureScale();
    for (std::size_t i = 0; i < contacts_.size() && nbUnknowns <= mostUnknowns; ++i) {
        if (MeasureUnrest(contacts_[i]) < little) continue;
        nbUnknowns += 6;
        jammed_[i] = 1;
        forEachIndex(contacts_[i].run, [&](int index) { isTouched[index] = 1; });
        addDrives();
    }
    return nbUnknowns <= mostUnknowns;
}

/// Its contacts keep their impulses.
void BoundedImpulses::SweepBesideJam(const MotionSettings::Exactness& wanted) {
    std::vector<ContactImpulseLaw> laws;
    for (std::size_t i = 0; i < contacts_.size(); ++i) {
        ContactImpulseLaw& law = contacts_[i].law;
        laws.push_back(law);
        if (!jammed_[i]) continue;
        law.driveMass = law.normalMass = law.tangentMass = law.tangentMasses[0] = law.tangentMasses[1] = 0.0;
    }
    GoOn();
    Impulses::Solve(wanted, 0.0);
    for (std::size_t i = 0; i < contacts_.size(); ++i)
        contacts_[i].law = laws[i];
}

/// Whether another sweep would change the speeds by more than a share of them.
bool BoundedImpulses::IsRestless(double share) const {
    const double much = share * MeasureScale();
    return std::ranges::any_of(contacts_, [&](const Contact& contact) { return MeasureUnrest(contact) > much; });
}

/// Solves for the contacts that have jammed, and for the drives if wanted.
bool BoundedImpulses::Pivot(bool withDrives, bool withFriction) {
    GatherUnknowns(withDrives, withFriction);
    const std::size_t n = unknowns_.size() + nbSlacks_;
    if (unknowns_.empty()) return true;
    FillProblem(n);
    if (!FollowLaws(n)) return false;
    for (std::size_t i = 0; i < unknowns_.size(); ++i) {
        const Unknown& unknown = unknowns_[i];
        const double impulse = unknown.sign * solution_[i];
        if (unknown.drive) {
            unknown.drive->impulse = impulse;
        } else {
            unknown.contact->impulse[unknown.direction] += impulse;
        }
    }
    AddUp();
    return true;
}

/// They do nothing until they are found.
void BoundedImpulses::GatherUnknowns(bool withDrives, bool withFriction) {
    unknowns_.clear();
    nbSlacks_ = 0;
    for (std::size_t i = 0; i < drives_.size(); ++i) {
        if (!jammedDrives_[i]) continue;
        Row& drive = drives_[i];
        drive.impulse = 0.0;
        if (drive.mass > 0.0 && withDrives) unknowns_.push_back({drive.run, 0, 1.0, &drive});
    }
    for (std::size_t i = 0; i < contacts_.size(); ++i) {
        if (!jammed_[i]) continue;
        Contact& contact = contacts_[i];
        contact.impulse = Four{};
        for (int k = 0; k < (withFriction ? 3 : 1); ++k) {
            if (!(MeasureResponse(contact.run, k) > 1e-14)) continue;
            unknowns_.push_back({contact.run, k, 1.0, nullptr, &contact, nbSlacks_});
            if (k > 0 && !contact.law.hasBounds)
                unknowns_.push_back({contact.run, k, -1.0, nullptr, &contact, nbSlacks_});
        }
        nbSlacks_ += withFriction;
    }
    AddUp();
}

/// The unknowns are followed by a slack for the friction of each contact.
void BoundedImpulses::FillProblem(std::size_t n) {
    matrix_.assign(n * n, 0.0);
    speeds_.assign(n, 0.0);
    lower_.assign(n, 0.0);
    upper_.assign(n, std::numeric_limits<double>::infinity());
    solution_.resize(n);
    std::vector<Four> own(nbChanges_);
    for (std::size_t i = 0; i < unknowns_.size(); ++i) {
        const Unknown& unknown = unknowns_[i];
        const auto forEachBlock = [&](const Unknown& of, auto visit) {
            for (int b = of.run.firstBlock; b < of.run.firstBlock + of.run.nbBlocks; ++b)
                visit(own[indices_[b]], blocks_[b].rows[of.direction]);
        };
        forEachBlock(unknown, [](Four& y, const Four& row) { y = row; });
        for (std::size_t k = 0; k <= i; ++k) {
            Four product{};
            forEachBlock(unknowns_[k], [&](const Four& y, const Four& row) { product += y * row; });
            matrix_[i * n + k] = matrix_[k * n + i] = unknown.sign * unknowns_[k].sign * Sum(product);
        }
        forEachBlock(unknown, [](Four& y, const Four&) { y = Four{}; });
        if (const Row* row = unknown.drive) {
            speeds_[i] = row->speed + MeasureChange(row->run);
            matrix_[i * n + i] += row->softness + GetNegligibleSoftness(row->lower, row->upper) / row->mass;
            lower_[i] = row->lower;
            upper_[i] = row->upper;
            continue;
        }
        const Contact& contact = *unknown.contact;
        speeds_[i] = unknown.sign * (contact.speed[unknown.direction] + MeasureChange(unknown.run, unknown.direction));
        if (contact.law.hasBounds && !unknown.IsNormal()) {
            upper_[i] = contact.law.bounds[unknown.direction - 1];
            lower_[i] = -upper_[i];
        }
        if (nbSlacks_ == 0 || contact.law.hasBounds) continue;
        const std::size_t slack = unknowns_.size() + unknown.slack;
        matrix_[slack * n + i] = unknown.IsNormal() ? contact.law.friction : -1.0;
        if (!unknown.IsNormal()) matrix_[i * n + slack] = 1.0;
    }
}

/// Each contact gives way to its load, or has one of the speeds that bound this. False: there is no solution.
bool BoundedImpulses::FollowLaws(std::size_t n) {
    std::vector<char> givesWay(unknowns_.size(), 1);
    std::vector<double> wanted(unknowns_.size(), 0.0);
    for (std::size_t i = 0; i < unknowns_.size(); ++i) {
        if (unknowns_[i].IsNormal()) wanted[i] = unknowns_[i].contact->law.normal.drive;
    }
    constexpr int maxRounds = 5;
    bool hasChanged = true;
    for (int round = 0; round < maxRounds && hasChanged; ++round) {
        std::vector<double> matrix = matrix_, speeds = speeds_;
        for (std::size_t i = 0; i < unknowns_.size(); ++i) {
            speeds[i] -= wanted[i];
            if (unknowns_[i].IsNormal() && givesWay[i]) matrix[i * n + i] += unknowns_[i].contact->law.normal.softness;
        }
        const LemkePivoting::Problem problem{static_cast<int>(n), matrix.data(), speeds.data(), lower_.data(),
                                             upper_.data()};
        // Who finds a solution does so within a few pivots for each unknown; others may run in circles by rounding.
        const int mostPivots = 10 * static_cast<int>(n) + 50;
        if (pivoting_.Solve(problem, mostPivots, solution_.data()) != 0) return false;
        hasChanged = false;
        for (std::size_t i = 0; i < unknowns_.size(); ++i) {
            if (!unknowns_[i].IsNormal() || !(solution_[i] > 0.0)) continue;
            const ContactNormalLaw& law = unknowns_[i].contact->law.normal;
            const double speed = law.ComputeSpeed(solution_[i]);
            const char gives = speed == law.drive - law.softness * solution_[i];
            hasChanged |= std::exchange(givesWay[i], gives) != gives;
            wanted[i] = gives ? law.drive : speed;
        }
    }
    return true;
}

/// Whether nothing comes nearer that the contacts should keep apart, and no energy comes from them. Where one carries
/// the load of several, the others seem to give way.
bool BoundedImpulses::IsValid() const {
    const double tolerance = negligible * MeasureScale();
    return !DoContactsAddEnergy() && std::ranges::all_of(contacts_, [&](const Contact& contact) {
        return contact.normalResponse == 0.0 ||
               MeasureNormalSpeed(contact) >= contact.law.normal.leastSpeed - tolerance;
    });
}

/// An impulse does the work that it would do at the mean of the speeds before and after. Contacts may only give what
/// parts the bodies.
bool BoundedImpulses::DoContactsAddEnergy() const {
    double work = 0.0, size = 0.0;
    for (const Contact& contact : contacts_) {
        for (int k = 0; k < 3; ++k) {
            Four gain{};
            for (int i = contact.run.firstBlock; i < contact.run.firstBlock + contact.run.nbBlocks; ++i) {
                const std::size_t index = indices_[i];
                if (index < nbBodyChanges_) gain += blocks_[i].rows[k] * GetChange(index);
            }
            const double own = contact.impulse[k] * (contact.speed[k] + 0.5 * Sum(gain));
            work += own;
            size += std::abs(own);
        }
        work -= contact.impulse[0] * std::max(contact.law.normal.partingSpeed, 0.0);
    }
    return work > negligible * size;
}
