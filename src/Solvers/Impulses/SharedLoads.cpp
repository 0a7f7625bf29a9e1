#include <algorithm>
#include <cmath>
#include <utility>

#include "Solvers/Impulses/BoundedImpulses.h"

// Where several contacts can carry the same load, as the corners of a block between two jaws do, they share it in many
// ways that move nobody otherwise. Which one is right depends on how they give way, and in long steps that is so little
// that sweeps stop long before they find it. As long as friction holds, nobody sees that. What slides would be turned
// by it.

/// Lets all contacts share their loads as they give way, if any of them slides. False: they do so already, or it cannot
/// be found.
bool BoundedImpulses::ShareLoads() {
    const double calm = GetCalm();  // sweeps may have left so much
    const auto glides = [&](const Contact& contact) {
        return Slides(contact) && std::hypot(contact.speed[1] + MeasureChange(contact.run, 1),
                                             contact.speed[2] + MeasureChange(contact.run, 2)) > calm;
    };
    if (std::ranges::none_of(contacts_, glides) || !GatherShares()) return false;
    const auto pulls = [](const Share& share) { return share.contact->impulse[0] <= 0.0 && share.impulse < 0.0; };
    do {
        if (!FindShares()) return false;
    } while (std::erase_if(sharing_, pulls) > 0);
    return TakeShares();
}

/// Whether friction does all that it can.
bool BoundedImpulses::Slides(const Contact& contact) {
    constexpr double nearly = 0.999;
    const double most = contact.law.friction * contact.impulse[0];
    return !contact.law.HasOwnFriction() && most > 0.0 &&
           std::hypot(contact.impulse[1], contact.impulse[2]) >= nearly * most;
}

/// Finds who carries something, or would. False: each carries what it wants, or there are so many that `FindShares`
/// would not get through.
bool BoundedImpulses::GatherShares() {
    constexpr std::size_t most = 128;
    sharing_.clear();
    double largest = 0.0, missing = 0.0;
    for (Contact& contact : contacts_) {
        const ContactNormalLaw& law = contact.law.normal;
        if (contact.isSpring || !(contact.normalResponse > 0.0) || !(law.softness > 0.0)) continue;
        const double impulse = contact.impulse[0],
                     wanted = std::max((law.drive - MeasureNormalSpeed(contact)) / law.softness, 0.0);
        if (impulse > 0.0 || wanted > 0.0) sharing_.push_back({&contact, 1.0 / std::sqrt(law.softness), wanted});
        largest = std::max(largest, impulse);
        missing = std::max(missing, std::abs(wanted - impulse));
    }
    return missing > slightShare * largest && sharing_.size() <= most;
}

/// Of all impulses that move the bodies as the present ones do, finds those nearest to what each contact wants,
/// measured by the energy that they store there: the conjugate gradient method for least squares (M. Hestenes and E.
/// Stiefel, Methods of conjugate gradients for solving linear systems, 1952). False: that would take too long.
bool BoundedImpulses::FindShares() {
    constexpr int mostRounds = 30;
    constexpr double exact = 1e-12;  // share of the squares
    for (Share& share : sharing_)
        share.course = share.contact->impulse[0] / share.scale;
    AddUpCourses(left_);
    const double enough = exact * LookAt(left_);
    for (Share& share : sharing_) {
        share.course -= share.wanted / share.scale;
        share.impulse = share.wanted;
    }
    AddUpCourses(left_);
    double squares = LookAt(left_);
    for (Share& share : sharing_)
        share.course = share.seen;
    for (int round = 0; round < mostRounds && squares > enough; ++round) {
        AddUpCourses(change_);
        Four length{};
        for (const Four& y : change_)
            length += y * y;
        const double step = squares / Sum(length);
        for (std::size_t i = 0; i < nbChanges_; ++i)
            left_[i] -= step * change_[i];
        const double former = std::exchange(squares, LookAt(left_));
        for (Share& share : sharing_) {
            share.impulse += step * share.scale * share.course;
            share.course = share.seen + squares / former * share.course;
        }
    }
    return squares <= enough;
}

/// What the courses do to y.
void BoundedImpulses::AddUpCourses(std::vector<Four>& y) const {
    y.assign(nbChanges_, Four{});
    for (const Share& share : sharing_) {
        const double impulse = share.scale * share.course;
        VisitBlocks(share.contact->run,
                    [&](std::size_t index, const Four(&rows)[3]) { y[index] += impulse * rows[0]; });
    }
}

/// Tells each contact what it sees of y. Gives the sum of the squares.
double BoundedImpulses::LookAt(const std::vector<Four>& y) {
    double squares = 0.0;
    for (Share& share : sharing_) {
        Four along{};
        VisitBlocks(share.contact->run, [&](std::size_t index, const Four(&rows)[3]) { along += rows[0] * y[index]; });
        share.seen = share.scale * Sum(along);
        squares += share.seen * share.seen;
    }
    return squares;
}

/// Goes towards what has been found, as far as nobody pulls; friction that slides follows. False: that changes little.
bool BoundedImpulses::TakeShares() {
    double part = 1.0, largest = 0.0, farthest = 0.0;
    for (const Share& share : sharing_) {
        const double impulse = share.contact->impulse[0];
        if (share.impulse < 0.0) part = std::min(part, impulse / (impulse - share.impulse));
        largest = std::max(largest, impulse);
        farthest = std::max(farthest, std::abs(share.impulse - impulse));
    }
    if (part * farthest <= slightShare * largest) return false;
    for (const Share& share : sharing_) {
        Four& impulse = share.contact->impulse;
        const double next = impulse[0] + part * (share.impulse - impulse[0]);
        const double ofFriction = Slides(*share.contact) ? next / impulse[0] : 1.0;
        impulse = Four{next, ofFriction * impulse[1], ofFriction * impulse[2]};
    }
    return true;
}
