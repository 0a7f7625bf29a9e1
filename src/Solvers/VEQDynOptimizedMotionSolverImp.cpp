#include "Solvers/VEQDynOptimizedMotionSolverImp.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <optional>

#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/LastWay.h"
#include "Model/VEQDynEventManager.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/BodyValues.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/PairJoints.h"
#include "Solvers/VEQDynMSOptimizedConstraintSolverSimulator.h"
#include "Solvers/VEQDynMSSingleBodySimulator.h"
#include "Support/EnvironmentVariables.h"

namespace {

/// Cosine between the normals of two contacts up to which they still count as the same one.
constexpr double sameNormalCosine = 0.6;

/// Distance, as a share of a body's radius, up to which contacts on different features count as the same one.
constexpr double samePlaceShare = 0.1;

VEQDynPhysical* BodyOf(VEQDynCollidable* collidable) {
    return collidable ? collidable->AsPhysical() : nullptr;
}

bool IsAsleep(const VEQDynCollisionMapItem& item) {
    const VEQDynPhysical* other = BodyOf(item.GetOther());
    return other && other->proximityIsland;
}

/// Share of a body's radius that it hardly sinks in at rest. Loads that take it farther in a step may take it through
/// others.
constexpr double farShare = 0.01;

double MeasureWay(const VEQDynPhysical& body) {
    return body.wayByLoads.Norm() + body.wayByOthers;
}

bool GoesFar(const VEQDynPhysical& body) {
    return MeasureWay(body) > farShare * body.GetRadius();
}

/// Steps for which bodies remember a contact that has gone.
int GetContactMemory(double outputStep) {
    static const int configured = [] {
        const char* text = std::getenv(Listed("VEQDynFreezeLife"));
        int life = 0;
        return text && std::sscanf(text, "%d", &life) == 1 ? life : 0;
    }();
    // Five steps of a hundredth of a second, at least two.
    return configured != 0 ? configured : std::max(2, static_cast<int>(outputStep * 5.0 / 0.01f));
}

/// Gives a contact the impulses of the one that it continues. The friction directions follow the sliding and may have
/// turned since.
void TakeOverImpulses(VEQDynCollision& former, VEQDynCollision& current) {
    const auto tangents = [](const VEQDynCollision& contact) {
        const VEQTYV3Vector& t = contact.GetFrictionDirection();
        return std::pair(t, Cross(t, contact.GetContactInfo().normal));
    };
    const double* from = former.GetRowMultipliers();
    const auto [f1, f2] = tangents(former);
    const auto [t1, t2] = tangents(current);
    const VEQTYV3Vector friction = from[1] * f1 + from[2] * f2;
    double* to = current.GetRowMultipliers();
    to[0] = from[0];
    to[1] = Dot(friction, t1);
    to[2] = Dot(friction, t2);
}

/// Finds for each contact of a pair the one of the last step that it continues: the one between the same features, else
/// the nearest.
void WarmStart(std::span<const VEQDynRef<VEQDynCollision>> former, std::span<const VEQDynRef<VEQDynCollision>> current,
               double radius) {
    constexpr std::size_t most = 64;
    unsigned long long taken = 0, started = 0;  // a bit for each contact
    const std::size_t nbFormer = std::min(former.size(), most), nbCurrent = std::min(current.size(), most);
    const auto match = [&](std::size_t i, auto accept) {
        for (std::size_t k = 0; k < nbFormer; ++k) {
            if ((taken >> k & 1) || !accept(former[k]->GetContactInfo(), current[i]->GetContactInfo())) continue;
            TakeOverImpulses(*former[k], *current[i]);
            taken |= 1ull << k;
            started |= 1ull << i;
            return;
        }
    };
    for (std::size_t i = 0; i < nbCurrent; ++i) {
        match(i, [](const VEQDynContactData& f, const VEQDynContactData& c) {
            return f.featureA == c.featureA && f.featureB == c.featureB &&
                   std::abs(Dot(f.normal, c.normal)) > sameNormalCosine;
        });
    }
    const double reach = samePlaceShare * radius;
    for (std::size_t i = 0; i < nbCurrent && std::popcount(taken) < static_cast<int>(nbFormer); ++i) {
        if (started >> i & 1) continue;
        match(i, [&](const VEQDynContactData& f, const VEQDynContactData& c) {
            return (f.point - c.point).SquareNorm() < reach * reach && Dot(f.normal, c.normal) > sameNormalCosine;
        });
    }
}

}  // namespace

VEQDynOptimizedMotionSolverImp::VEQDynOptimizedMotionSolverImp(MotionOwner& solver)
    : VEQDynMotionSolverImp(solver, [&settings = solver.GetMotionSettings()](VEQMemAllocator& allocator) {
          return std::make_unique<VEQDynMSOptimizedConstraintSolverSimulator>(allocator, settings);
      }) {}

VEQDynOptimizedMotionSolverImp::~VEQDynOptimizedMotionSolverImp() = default;

void VEQDynOptimizedMotionSolverImp::SetTimeStep(double step) {
    recomputeDamping_ |= step != GetStep();
    VEQDynMotionSolverImp::SetTimeStep(step);
}

void VEQDynOptimizedMotionSolverImp::RemovePhysical(VEQDynPhysical* physical, bool removeJoints) {
    VEQDynMotionSolverImp::RemovePhysical(physical, removeJoints);
    if (!physical) return;
    if (physical->proximityIsland) {
        physical->proximityIsland->RemoveBody(*physical);
    } else if (physical->nbSleepingOn > 0) {
        for (auto& island : asleep_)
            island->RemoveBody(*physical);
    }
}

// What the host has changed

void VEQDynOptimizedMotionSolverImp::FollowChanges(const std::vector<VEQDynCollidable*>& changed) {
    ForgetImpulses(changed);
    const bool hasSupports = std::ranges::any_of(changed, [](const VEQDynCollidable* collidable) {
        return collidable->AsPhysical() && collidable->AsPhysical()->nbSleepingOn > 0;
    });
    if (!hasSupports) return;
    for (auto& island : asleep_) {
        if (island->IsAsleep() && island->RestsOnChanged()) island->WakeUp();
    }
}

/// Of the contacts on those that have been moved.
void VEQDynOptimizedMotionSolverImp::ForgetImpulses(const std::vector<VEQDynCollidable*>& changed) {
    const auto forget = [](const VEQDynCollisionMapItem& item) {
        for (const VEQDynRef<VEQDynCollision>& contact : item.GetCollisions())
            std::fill_n(contact->GetRowMultipliers(), 3, 0.0);
    };
    bool hasMovedGround = false;
    for (VEQDynCollidable* moved : changed) {
        if (!moved->hasMoved || !moved->AsPhysical()) continue;
        hasMovedGround |= moved->IsFixed();
        for (const VEQDynCollisionMapItem& item : moved->AsPhysical()->GetCollisionMap()) {
            forget(item);
            const VEQDynPhysical* other = BodyOf(item.GetOther());
            if (!other) continue;
            for (const VEQDynCollisionMapItem& back : other->GetCollisionMap()) {
                if (back.GetOther() == moved) forget(back);
            }
        }
    }
    for (const VEQDynPhysical* body : physicals_) {
        if (!hasMovedGround) break;
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            if (item.GetOther()->IsFixed() && item.GetOther()->hasMoved) forget(item);
        }
    }
    for (VEQDynCollidable* collidable : changed)
        collidable->hasMoved = false;
}

/// What the host moves or changes pushes those who sleep as it pushes those who are awake, and so do fields.
void VEQDynOptimizedMotionSolverImp::WakeTouched() {
    for (const VEQDynRef<VEQDynCollision>& contact : solver_.GetContacts()) {
        if (contact->StandsForPair()) continue;
        const VEQDynCollidable *a = contact->GetCollidableA(), *b = contact->GetCollidableB();
        for (const auto& [changed, other] : {std::pair(a, b), std::pair(b, a)}) {
            const VEQDynPhysical* sleeper = other->AsPhysical();
            if (changed->isQueued && sleeper && sleeper->proximityIsland) Wake(*sleeper->proximityIsland);
        }
    }
}

// Contacts

/// Adds the pairs of the contacts that have come since the last call. Contacts of a pair stand side by side.
void VEQDynOptimizedMotionSolverImp::FindPairs() {
    for (std::size_t i = pairs_.empty() ? 0 : pairs_.back().end; i < currentContacts_.size();) {
        const VEQDynCollidable* a = currentContacts_[i]->GetCollidableA();
        const VEQDynCollidable* b = currentContacts_[i]->GetCollidableB();
        std::size_t end = i + 1;
        while (end < currentContacts_.size() && currentContacts_[end]->GetCollidableA() == a &&
               currentContacts_[end]->GetCollidableB() == b)
            ++end;
        pairs_.push_back({currentContacts_[i]->GetCollidableA()->AsPhysical(),
                          currentContacts_[i]->GetCollidableB()->AsPhysical(), i, end});
        i = end;
    }
}

/// Farther than any body falls in a step, and than it may sink in at rest.
double VEQDynOptimizedMotionSolverImp::GetFarWay(const VEQDynPhysical& body) const {
    const double h = GetStep();
    return farShare * body.GetRadius() + (world_ ? h * h * world_->GetGravity().Norm() : 0.0);
}

/// Which is taken in parts because bodies meet in it.
bool VEQDynOptimizedMotionSolverImp::IsPartOfStep() const {
    return GetStep() < solver_.GetWholeStep();
}

/// Loads take small bodies far in a step, and light ones that are pressed hard: through each other, if nobody looks who
/// is on their way. What joints tie together goes about as far as the fastest of them.
bool VEQDynOptimizedMotionSolverImp::ForeseeWays() {
    for (VEQDynPhysical* body : physicals_) {
        body->wayByLoads = {};
        body->wayByOthers = body->reach = 0.0;
        body->isDriven &= IsPartOfStep();
    }
    if (GetIntegratorType() == TYVDyn_DASSL) return false;  // meets others where they touch
    const double h = GetStep();
    const VEQTYV3Vector fall = world_ ? h * h * world_->GetGravity() : VEQTYV3Vector();
    for (const auto& spring : springs_) {  // whose loads of the last step are over
        if (IsMoved(spring->GetBodyA()) || IsMoved(spring->GetBodyB())) spring->ComputeWholeForces(HUGE_VAL);
    }
    for (VEQDynPhysical* body : physicals_) {
        if (!body->IsActive()) continue;
        body->springForces = 0.0;
        body->ComputeResultantForce(h);
        const VEQDynTwist change = body->ComputeAcceleration(true);
        body->wayByLoads = h * h * change.linear;
        const double way = (body->wayByLoads - fall).Norm() + h * h * body->GetRadius() * change.angular.Norm();
        body->isDriven |= body->HasLoads() && way > GetFarWay(*body);
    }
    for (const auto& spring : springs_) {
        for (const VEQDynForce* end : {&spring->GetForceA(), &spring->GetForceB()})
            end->GetPhysical()->springForces += end->GetForce().Norm();
    }
    // Joints lead their bodies elsewhere than loads push them.
    for (const auto& joint : joints_) {
        VEQDynPhysical* bodies[] = {&joint->GetBodyA(), &joint->GetBodyB()};
        const auto isPushedFar = [&](VEQDynPhysical* body) { return IsMoved(*body) && GoesFar(*body); };
        if (joint->isOff || std::ranges::none_of(bodies, isPushedFar)) continue;
        VEQDynConstraintRow rows[VEQDynJoint::maxRows];
        const int nbRows = joint->BuildRows(h, rows);
        VEQDynTwist ways[2];
        for (const int side : {0, 1}) {
            if (IsMoved(*bodies[side])) ways[side].linear = bodies[side]->wayByLoads - fall;
        }
        constexpr int nbRounds = 5;
        for (int i = 0; i < nbRounds * nbRows; ++i) {
            const VEQDynConstraintRow& row = rows[i % nbRows];
            if (row.role != VEQDynConstraintRow::Role::eHolds) continue;
            VEQDynTwist answers[2];
            double way = 0.0, response = 0.0;
            for (const int side : {0, 1}) {
                if (!IsMoved(*bodies[side])) continue;
                const double* j = row.jacobian + 6 * side;
                const VEQDynWrench push{ToVector(j), ToVector(j + 3)};
                answers[side] = bodies[side]->ComputeResponse(push);
                response += Dot(push.force, answers[side].linear) + Dot(push.torque, answers[side].angular);
                way += Dot(push.force, ways[side].linear) + Dot(push.torque, ways[side].angular);
            }
            if (!(response > 0.0)) continue;
            for (const int side : {0, 1}) {
                ways[side].linear -= way / response * answers[side].linear;
                ways[side].angular -= way / response * answers[side].angular;
            }
        }
        for (const int side : {0, 1}) {
            if (!IsMoved(*bodies[side])) continue;
            bodies[side]->wayByLoads = fall + ways[side].linear;
            bodies[side]->wayByOthers += bodies[side]->GetRadius() * ways[side].angular.Norm();
        }
    }
    bool areFast = false;
    const auto isFast = [&](const VEQDynPhysical& body) {
        const double thickness = body.GetHalfThickness();
        const VEQDynTwist velocity = body.GetVelocity();
        return IsMoved(body) &&
               h * (velocity.linear.Norm() + (body.GetRadius() - thickness) * velocity.angular.Norm()) > thickness;
    };
    for (const auto& joint : joints_) {
        VEQDynPhysical &a = joint->GetBodyA(), &b = joint->GetBodyB();
        if (joint->isOff) continue;
        if (joint->IsDriven()) a.isDriven = b.isDriven = true;
        areFast |= isFast(a) || isFast(b);
    }
    if (std::ranges::any_of(physicals_, [](const auto* body) { return GoesFar(*body); })) SetReaches(fall);
    return IsPartOfStep() || areFast ||
           std::ranges::any_of(physicals_, [&](const auto* body) { return body->isDriven && IsMoved(*body); });
}

bool VEQDynOptimizedMotionSolverImp::IsTakenToKeyframe(const VEQDynPhysical& body) {
    return std::ranges::any_of(body.constraints, [](const VEQDynConstraint* constraint) {
        return constraint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
    });
}

/// Of all that loads take far, and of those that joints tie to them.
void VEQDynOptimizedMotionSolverImp::SetReaches(const VEQTYV3Vector& fall) {
    const double h = GetStep();
    const auto measureDriven = [&](const VEQDynPhysical& body) {
        return body.wayByOthers + (body.wayByLoads - fall).Norm();
    };
    groups_.Reset(physicals_.size());
    for (const auto& joint : joints_) {
        const VEQDynPhysical &a = joint->GetBodyA(), &b = joint->GetBodyB();
        if (!joint->isOff && IsMoved(a) && IsMoved(b)) groups_.Join(a.motionIndex, b.motionIndex);
    }
    farthestWays_.assign(physicals_.size(), 0.0);
    for (const VEQDynPhysical* body : physicals_) {
        const double way = measureDriven(*body);
        double& farthest = farthestWays_[groups_.Find(body->motionIndex)];
        if (GoesFar(*body) && std::isfinite(way)) farthest = std::max(farthest, way);
    }
    for (VEQDynPhysical* body : physicals_) {
        const double farthest = farthestWays_[groups_.Find(body->motionIndex)];
        body->wayByOthers += std::max(farthest - measureDriven(*body), 0.0);
    }
    for (VEQDynPhysical* body : physicals_) {
        if (!GoesFar(*body)) continue;
        body->reach = MeasureWay(*body);
        // What only falls does so beside others that fall as fast.
        if (measureDriven(*body) > farShare * body->GetRadius()) {
            const VEQDynTwist velocity = body->GetVelocity();
            body->reach += h * (velocity.linear.Norm() + body->GetRadius() * velocity.angular.Norm());
        }
    }
}

/// Who has only been stopped has not gone far, and who is taken to a keyframe goes where the host wants, however far.
const FarGone& VEQDynOptimizedMotionSolverImp::FindFarGone() {
    constexpr double fast = 0.1;  // way in a step, as a share of the radius: thinner things may be passed
    farGone_.byLoads.clear();
    farGone_.bySpeed.clear();
    const double h = GetStep();
    // Those whom the driven ones have met go on in another part of the step.
    const bool areHit = IsPartOfStep() && std::ranges::any_of(physicals_, &VEQDynPhysical::isDriven);
    areDriven_.assign(islands_.size(), areHit);
    for (const VEQDynPhysical* body : physicals_) {
        if (body->isDriven && body->islandIndex >= 0) areDriven_[body->islandIndex] = true;
    }
    for (VEQDynPhysical* body : physicals_) {
        const bool isAlone = body->islandIndex < 0;
        if (!IsMoved(*body) || !(isAlone || islands_[body->islandIndex]->hasSolution) || IsTakenToKeyframe(*body))
            continue;
        const VEQDynPhysical::PreviousState& former = body->GetPreviousState();
        const auto measureRest = [h](const VEQTYV3Vector& way, const VEQTYV3Vector& speed) {
            const double square = speed.SquareNorm();
            return (way - (square > 0.0 ? std::clamp(Dot(way, speed) / square, 0.0, h) : 0.0) * speed).Norm();
        };
        const VEQTYV3Vector way = GetLastWay(*body), turn = body->GetTurned() - former.turned;
        const double radius = body->GetRadius(),
                     rest = measureRest(way, former.velocity[0]) + radius * measureRest(turn, former.velocity[1]);
        const bool mayBeDriven = isAlone ? body->isDriven || areHit : areDriven_[body->islandIndex],
                   isFast = areHit || way.Norm() + radius * turn.Norm() > fast * radius;
        if (mayBeDriven && (rest > GetFarWay(*body) || (body->isDriven && isFast))) {
            farGone_.byLoads.push_back(body);
        } else if ((!body->constraints.empty() || body->tree) && HasGoneFar(*body)) {
            farGone_.bySpeed.push_back(body);
        }
    }
    return farGone_;
}

void VEQDynOptimizedMotionSolverImp::KeepMotion() {
    keptMotions_.clear();
    for (VEQDynPhysical* body : physicals_) {
        keptMotions_.emplace_back(body, body->GetMotion());
        body->KeepParts();
    }
    for (const bool upper : {false, true})
        nbKeptEvents_[upper] = solver_.GetEventManager().GetLimitEvents(upper).size();
}

void VEQDynOptimizedMotionSolverImp::TakeBackStep() {
    for (const auto& [body, motion] : keptMotions_) {
        body->SetMotion(motion);
        body->TakeBackParts();
    }
    for (const auto& joint : joints_)
        joint->Mend();
    for (const bool upper : {false, true})
        solver_.GetEventManager().TakeBackLimitEvents(upper, nbKeptEvents_[upper]);
    ForgetContacts();
}

/// Contacts are only found where bodies touch. What is pressed together hard would go far in a step without one, and so
/// would small bodies that tilt.
void VEQDynOptimizedMotionSolverImp::KeepTouch() {
    const double h = GetStep();
    const auto mayFallThrough = [h](const VEQDynPhysical* body) {
        return body && body->IsActive() &&
               (body->springForces != 0.0 || !body->GetForceElements().empty() || body->FallsFar(h));
    };
    if (std::ranges::none_of(awake_, mayFallThrough)) return;

    keptContacts_.clear();
    ++pass_;
    const auto keep = [&](const VEQDynCollisionMapItem& item, std::size_t pair, auto isFoundAgain) {
        for (const VEQDynRef<VEQDynCollision>& contact : item.GetCollisions()) {
            const std::optional<VEQDynContactData> now =
                isFoundAgain(*contact) ? std::nullopt : contact->FindAcrossGap(h);
            if (!now) continue;
            VEQDynRef<VEQDynCollision> kept =
                solver_.MakeContact(*contact->GetCollidableA(), *contact->GetCollidableB(), *now);
            if (!kept) continue;
            kept->HoldAcrossGap();
            keptContacts_.push_back({pair, std::move(kept)});
        }
    };
    for (std::size_t i = 0; i < pairs_.size(); ++i) {
        const TouchingPair& pair = pairs_[i];
        VEQDynPhysical &body = pair.a->IsFixed() ? *pair.b : *pair.a, &other = pair.a->IsFixed() ? *pair.a : *pair.b;
        if (!mayFallThrough(&body) && !mayFallThrough(&other)) continue;
        VEQDynCollisionMapItem *item = body.FindCollisionMapItem(other), *back = other.FindCollisionMapItem(body);
        if (back) back->latestPass = pass_;
        if (!item) continue;
        item->latestPass = pass_;
        if (item->GetAge() != -1) continue;
        keep(*item, i, [&](const VEQDynCollision& former) {
            return std::any_of(currentContacts_.begin() + static_cast<std::ptrdiff_t>(pair.first),
                               currentContacts_.begin() + static_cast<std::ptrdiff_t>(pair.end), [&](const auto& c) {
                                   return c->GetContactInfo().featureA == former.GetContactInfo().featureA &&
                                          c->GetContactInfo().featureB == former.GetContactInfo().featureB;
                               });
        });
    }
    for (VEQDynPhysical* body : awake_) {
        if (!body->IsActive()) continue;
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            if (item.latestPass == pass_ || item.GetAge() != -1) continue;
            if (mayFallThrough(body) || mayFallThrough(item.GetOther()->AsPhysical()))
                keep(item, pairs_.size(), [](const VEQDynCollision&) { return false; });
        }
    }
    InsertKeptContacts();
}

/// Lets bodies push each other that loads bring together within the step.
void VEQDynOptimizedMotionSolverImp::MeetAhead() {
    keptContacts_.clear();
    for (const VEQDynRef<VEQDynCollision>& contact : contactsAhead_) {
        if (!contact->IsReaction() || !contact->WillMeet(GetStep())) continue;
        contact->HoldAcrossGap();
        keptContacts_.push_back({pairs_.size(), contact});
    }
    if (keptContacts_.empty()) return;
    const auto getIndices = [](const VEQDynCollidable* a, const VEQDynCollidable* b) {
        return std::pair(a->detectorIndex, b->detectorIndex);
    };
    const auto getPair = [&](const KeptContact& kept) {
        return getIndices(kept.contact->GetCollidableA(), kept.contact->GetCollidableB());
    };
    std::ranges::stable_sort(keptContacts_, {}, getPair);
    for (std::size_t i = 0; i < pairs_.size(); ++i) {
        for (KeptContact& kept :
             std::ranges::equal_range(keptContacts_, getIndices(pairs_[i].a, pairs_[i].b), {}, getPair))
            kept.pair = i;
    }
    std::ranges::stable_sort(keptContacts_, {}, &KeptContact::pair);
    InsertKeptContacts();
}

/// Contacts of a pair stand side by side.
void VEQDynOptimizedMotionSolverImp::InsertKeptContacts() {
    if (keptContacts_.empty()) return;
    VEQDynCollisionList all;
    all.reserve(currentContacts_.size() + keptContacts_.size());
    auto kept = keptContacts_.begin();
    for (std::size_t i = 0; i <= pairs_.size(); ++i) {
        if (i < pairs_.size()) {
            const auto first = currentContacts_.begin() + static_cast<std::ptrdiff_t>(pairs_[i].first);
            const auto end = currentContacts_.begin() + static_cast<std::ptrdiff_t>(pairs_[i].end);
            all.insert(all.end(), first, end);
        }
        for (; kept != keptContacts_.end() && kept->pair == i; ++kept)
            all.push_back(kept->contact);
    }
    for (const KeptContact& contact : keptContacts_)
        contactsAcrossGaps_.push_back(contact.contact);
    keptContacts_.clear();
    currentContacts_.swap(all);
    pairs_.clear();
    FindPairs();
}

/// Lets the contacts start from the impulses of the last step.
void VEQDynOptimizedMotionSolverImp::StartFromLastStep() {
    for (const TouchingPair& pair : pairs_) {
        const std::span contacts(currentContacts_.data() + pair.first, pair.end - pair.first);
        if (contacts.front()->StandsForPair()) continue;
        VEQDynPhysical &body = pair.a->IsFixed() ? *pair.b : *pair.a, &other = pair.a->IsFixed() ? *pair.a : *pair.b;
        const VEQDynCollisionMapItem* item = body.FindCollisionMapItem(other);
        if (item && item->GetAge() == -1) WarmStart(item->GetCollisions(), contacts, body.GetRadius());
    }
}

/// Bodies know the contacts of a step that holds for the next one.
void VEQDynOptimizedMotionSolverImp::RememberContacts() {
    for (const TouchingPair& pair : pairs_) {
        VEQDynPhysical &body = pair.a->IsFixed() ? *pair.b : *pair.a, &other = pair.a->IsFixed() ? *pair.a : *pair.b;
        if (body.IsFixed()) continue;
        body.GetCollisionMapItem(other).SetCollisions({currentContacts_.data() + pair.first, pair.end - pair.first});
        if (!other.IsFixed()) other.GetCollisionMapItem(body).SetCollisions({});
    }
}

// Sleep

void VEQDynOptimizedMotionSolverImp::UpdateSleepingPhysicals(const std::vector<VEQDynCollidable*>& changed) {
    for (VEQDynCollidable* collidable : changed) {
        VEQDynPhysical* body = BodyOf(collidable);
        if (!body || body->GetObjectType() != eRigidBody) continue;
        if (body->IsOutsideWorld() && !body->tree) {
            RemovePhysical(body, false);
        } else if (body->IsActive()) {
            AddPhysical(body, false);
            body->ComputeDampingFactors(GetStep());
        }
    }
    if (!changed.empty() && !asleep_.empty()) WakeTouched();
}

void VEQDynOptimizedMotionSolverImp::Wake(VEQDynMSProximityIsland& island) {
    // The detector did not look at the sleeping pairs in this step. Nothing has moved since they fell asleep, so their
    // last contacts still hold.
    for (const VEQDynPhysical* body : island.GetBodies()) {
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            const VEQDynPhysical* other = BodyOf(item.GetOther());
            if (other->proximityIsland != &island && !other->IsFixed()) continue;
            currentContacts_.insert(currentContacts_.end(), item.GetCollisions().begin(), item.GetCollisions().end());
        }
    }
    island.WakeUp();
}

void VEQDynOptimizedMotionSolverImp::WakeHitIslands() {
    if (asleep_.empty()) return;
    const std::size_t nbHits = pairs_.size();
    for (std::size_t i = 0; i < nbHits; ++i) {
        const TouchingPair pair = pairs_[i];
        for (int side = 0; side < 2; ++side) {
            const VEQDynPhysical& moving = side == 0 ? *pair.a : *pair.b;
            const VEQDynPhysical& sleeper = side == 0 ? *pair.b : *pair.a;
            if (!moving.IsActive() || !sleeper.proximityIsland) continue;
            const double threshold = moving.GetSleepVelocityThreshold();
            const double deep = 10.0 * threshold * solver_.GetOutputTimeStep();
            const bool isHit =
                std::any_of(currentContacts_.begin() + static_cast<std::ptrdiff_t>(pair.first),
                            currentContacts_.begin() + static_cast<std::ptrdiff_t>(pair.end), [&](const auto& contact) {
                                return contact->GetContactInfo().depth >= deep ||
                                       contact->GetBodyPointVelocity(side).Norm() >= threshold;
                            });
            if (isHit) Wake(*sleeper.proximityIsland);
        }
    }
}

void VEQDynOptimizedMotionSolverImp::RemoveWokenIslands() {
    if (!std::exchange(hasWoken_, false)) return;
    std::erase_if(asleep_, [](const auto& island) { return !island->IsAsleep(); });
}

void VEQDynOptimizedMotionSolverImp::AddSleepers(std::vector<VEQDynPhysical*> bodies,
                                                 std::vector<VEQDynPhysical*> supports) {
    asleep_.push_back(std::make_unique<VEQDynMSProximityIsland>(std::move(bodies), std::move(supports), hasWoken_));
}

/// Whether the body is active and one of this solver.
bool VEQDynOptimizedMotionSolverImp::IsMoved(const VEQDynPhysical& body) const {
    return body.IsActive() && body.motionIndex >= 0 && body.GetSolver() == &solver_;  // massless ones have no place
}

/// What a joint ties together moves together, with the bodies of the joints that it is coupled to.
void VEQDynOptimizedMotionSolverImp::JoinGroups(const VEQDynJoint& joint) {
    const VEQDynPhysical* first = nullptr;
    const auto add = [&](const VEQDynPhysical& body) {
        if (!IsMoved(body)) return;
        if (first) groups_.Join(first->motionIndex, body.motionIndex);
        first = &body;
    };
    add(joint.GetBodyA());
    add(joint.GetBodyB());
    for (const auto& coupled : joint.GetCoupledJoints()) {
        add(coupled->GetBodyA());
        add(coupled->GetBodyB());
    }
}

/// Visits each load that applies at a frame of another body, or of none (null): when that moves, the load changes.
template <class Visit>
void VEQDynOptimizedMotionSolverImp::VisitLoadsAtOthers(Visit visit) const {
    for (VEQDynPhysical* body : awake_) {
        for (const auto& force : body->GetForceElements()) {
            VEQDynPhysical* carrier = force->GetCarrier();
            if (carrier != body && IsMoved(*body)) visit(*body, carrier);
        }
    }
}

/// Groups the awake bodies that touched within the last steps, and puts each group to sleep that rests on something
/// fixed and whose bodies have all been at rest for their sleep time.
void VEQDynOptimizedMotionSolverImp::PutRestingGroupsToSleep() {
    const auto mayRest = [&](const VEQDynPhysical* body) { return body->IsActive() && body->HasRested(GetStep()); };
    if (std::ranges::none_of(awake_, mayRest)) return;

    groups_.Reset(physicals_.size());
    for (const VEQDynPhysical* body : awake_) {
        if (!body->IsActive()) continue;
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            const VEQDynPhysical* other = BodyOf(item.GetOther());
            if (other && other->IsActive()) groups_.Join(body->motionIndex, other->motionIndex);
        }
    }
    // What a spring ties together moves together.
    for (const auto& spring : springs_) {
        const VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (IsMoved(a) && IsMoved(b)) groups_.Join(a.motionIndex, b.motionIndex);
    }
    VisitLoadsAtOthers([&](const VEQDynPhysical& body, const VEQDynPhysical* carrier) {
        if (carrier && IsMoved(*carrier)) groups_.Join(body.motionIndex, carrier->motionIndex);
    });
    // So does a mechanism, with those that it drives.
    for (const VEQDynJoint* joint : actingJoints_)
        JoinGroups(*joint);
    groupStates_.assign(physicals_.size(), GroupState());
    for (const VEQDynJoint* joint : actingJoints_) {
        const VEQDynPhysical &a = joint->GetBodyA(), &b = joint->GetBodyB();
        GroupState& group = groupStates_[groups_.Find((IsMoved(a) ? a : b).motionIndex)];
        group.rests &= !joint->IsDriven();
        group.isSupported |= a.IsFixed() || b.IsFixed();
    }
    for (const VEQDynPhysical* body : awake_) {
        if (!body->IsActive()) continue;
        GroupState& group = groupStates_[groups_.Find(body->motionIndex)];
        group.rests &= mayRest(body);
        group.isSupported |= std::any_of(body->GetCollisionMap().begin(), body->GetCollisionMap().end(),
                                         [](const auto& item) { return item.GetOther()->IsFixed() || IsAsleep(item); });
    }
    for (const auto& spring : springs_) {
        const VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (!IsMoved(a) && !IsMoved(b)) continue;
        GroupState& group = groupStates_[groups_.Find((IsMoved(a) ? a : b).motionIndex)];
        group.rests = group.rests && !spring->IsCreeping();
    }
    VisitLoadsAtOthers([&](const VEQDynPhysical& body, const VEQDynPhysical* carrier) {
        const bool isWatched = carrier && carrier->GetSolver() == &solver_;
        groupStates_[groups_.Find(body.motionIndex)].rests &= isWatched;
    });
    PutToSleep();
}

void VEQDynOptimizedMotionSolverImp::PutToSleep() {
    struct Sleepers {
        std::vector<VEQDynPhysical*> bodies, supports;
    };
    std::map<int, Sleepers> sleepers;  // by group
    const auto find = [&](const VEQDynPhysical& body) {
        const int root = groups_.Find(body.motionIndex);
        const GroupState& group = groupStates_[root];
        return group.rests && group.isSupported ? &sleepers[root] : nullptr;
    };
    for (VEQDynPhysical* body : awake_) {
        Sleepers* group = body->IsActive() ? find(*body) : nullptr;
        if (!group) continue;
        group->bodies.push_back(body);
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            if (item.GetOther()->IsFixed()) group->supports.push_back(item.GetOther()->AsPhysical());
        }
    }
    const auto addSupport = [&](VEQDynPhysical& a, VEQDynPhysical& b) {
        if (!a.IsFixed() && !b.IsFixed()) return;
        VEQDynPhysical &support = a.IsFixed() ? a : b, &body = a.IsFixed() ? b : a;
        Sleepers* group = IsMoved(body) ? find(body) : nullptr;
        if (group) group->supports.push_back(&support);
    };
    for (const auto& spring : springs_)
        addSupport(spring->GetBodyA(), spring->GetBodyB());
    for (const VEQDynJoint* joint : actingJoints_)
        addSupport(joint->GetBodyA(), joint->GetBodyB());
    VisitLoadsAtOthers([&](VEQDynPhysical& body, VEQDynPhysical* carrier) {
        if (carrier) addSupport(body, *carrier);
    });
    for (auto& [root, group] : sleepers)
        AddSleepers(std::move(group.bodies), std::move(group.supports));
    JoinSleepers();
}

/// Whoever has come to rest on sleepers sleeps and wakes with them from now on.
void VEQDynOptimizedMotionSolverImp::JoinSleepers() {
    const auto join = [](const VEQDynPhysical& body, const VEQDynPhysical* other) {
        if (!body.proximityIsland || !other || !other->proximityIsland) return;
        if (other->proximityIsland != body.proximityIsland) body.proximityIsland->Absorb(*other->proximityIsland);
    };
    for (VEQDynPhysical* body : awake_) {
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap())
            join(*body, BodyOf(item.GetOther()));
        for (const auto& force : body->GetForceElements())
            join(*body, force->GetCarrier());
    }
}

// The step

int VEQDynOptimizedMotionSolverImp::StepBodies() {
    GatherIslands();
    return StepIslands();
}

void VEQDynOptimizedMotionSolverImp::GatherIslands() {
    FindAwake();
    pairs_.clear();
    contactsAcrossGaps_.clear();
    FindPairs();
    if (GetIntegratorType() != TYVDyn_DASSL) {
        KeepTouch();
        MeetAhead();
    }
    WakeHitIslands();
    if (hasWoken_) FindAwake();
    RemoveWokenIslands();
    FindPairs();
    StartFromLastStep();
    BuildIslands();
}

void VEQDynOptimizedMotionSolverImp::FindAwake() {
    awake_.clear();
    std::ranges::copy_if(physicals_, std::back_inserter(awake_),
                         [](const VEQDynPhysical* body) { return !body->proximityIsland; });
}

void VEQDynOptimizedMotionSolverImp::TellLoads() {
    for (const auto& spring : springs_) {
        if (IsMoved(spring->GetBodyA()) || IsMoved(spring->GetBodyB()))
            spring->TellForces(solver_.IsInJointCoordinates());
    }
    VEQDynMotionSolverImp::TellLoads();
}

void VEQDynOptimizedMotionSolverImp::FinishStep() {
    for (const auto& spring : springs_) {
        if (IsMoved(spring->GetBodyA()) || IsMoved(spring->GetBodyB())) spring->EndStep();
    }
    if (!IsPartOfStep()) RemoveBrokenJoints();  // what joints carry in a short part may be far more than in the whole
    RememberContacts();
    const int life = GetContactMemory(solver_.GetOutputTimeStep());
    for (VEQDynPhysical* body : awake_) {
        if (body->IsActive()) body->AgeCollisionMap(-life);
    }
    if (MaySleep()) PutRestingGroupsToSleep();
    for (VEQDynPhysical* body : awake_) {
        body->ResetForces();
        if (!body->GetForceElements().empty()) body->ComputeResultantForce(GetStep());
    }
    ForgetContacts();
}

/// Bodies that touch, directly or through others, make an island. Free bodies stay alone.
void VEQDynOptimizedMotionSolverImp::BuildIslands() {
    ResetIslands();
    groups_.Reset(physicals_.size());
    for (VEQDynPhysical* body : awake_) {
        body->islandIndex = -1;
        body->nbContacts = body->nbTouched = 0;
        body->springForces = 0.0;
    }
    std::erase_if(pairs_, [&](const TouchingPair& pair) { return currentContacts_[pair.first]->StandsForPair(); });
    for (const TouchingPair& pair : pairs_) {
        const int nbContacts = static_cast<int>(pair.end - pair.first);
        for (VEQDynPhysical* body : {pair.a, pair.b}) {
            if (!body->IsActive()) continue;
            body->nbContacts += nbContacts;
            ++body->nbTouched;
        }
        if (pair.a->IsActive() && pair.b->IsActive()) groups_.Join(pair.a->motionIndex, pair.b->motionIndex);
    }
    actingJoints_.clear();
    const auto addJoint = [&](VEQDynJoint* joint) {
        if (joint && (IsMoved(joint->GetBodyA()) || IsMoved(joint->GetBodyB()))) actingJoints_.push_back(joint);
    };
    for (const auto& joint : joints_) {
        if (joint->isOff) continue;
        addJoint(joint.Get());
        if (!joint->ActsThroughParts() || solver_.IsInJointCoordinates()) continue;  // there it asks them itself
        for (const auto& part : joint->GetElementaryJoints())
            addJoint(part.Get());
    }
    for (const auto& grip : grips_)
        addJoint(grip.Get());
    for (const auto& spring : springs_) {
        VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (!a.IsActive() && !b.IsActive()) continue;
        const auto [change, force] = spring->MeasureLiveliness(GetStep(), GetNoticeableChange());
        a.springForces += force.Norm();
        b.springForces += force.Norm();
        spring->SetElastic(IsElastic(*spring, change));
    }
    for (const auto& spring : springs_)
        addJoint(spring->GetElasticJoint());
    for (VEQDynJoint* joint : actingJoints_)
        Tie(*joint);
    if (!solver_.IsInJointCoordinates()) LetTumblingBodiesAskSprings();
    TieBodies();
    for (VEQDynPhysical* body : awake_) {
        if (!body->IsActive() || (body->nbContacts == 0 && !body->tree)) continue;
        // The first body of a group has its smallest index, so it comes first.
        VEQDynPhysical& first = *physicals_[groups_.Find(body->motionIndex)];
        if (first.islandIndex < 0) {
            first.islandIndex = islands_.size();
            NewIsland();
        }
        body->islandIndex = first.islandIndex;
        islands_[body->islandIndex]->AddBody(*body);
    }
    for (const TouchingPair& pair : pairs_) {
        const VEQDynPhysical& body = pair.a->IsActive() ? *pair.a : *pair.b;
        if (!body.IsActive()) continue;
        VEQDynMSSimuIsland& island = *islands_[body.islandIndex];
        const PairJoints joints(*pair.a, *pair.b);
        for (std::size_t i = pair.first; i < pair.end; ++i) {
            VEQDynCollision& contact = *currentContacts_[i];
            contact.isAtJoint = joints.MeetAtJoint();
            if (joints.Prevent(contact) && !(solver_.IsInJointCoordinates() && FindContactForceLaw(contact))) {
                std::fill_n(contact.GetRowMultipliers(), 3, 0.0);
            } else {
                island.AddConstraint(&contact);
            }
        }
    }
    for (VEQDynJoint* joint : actingJoints_) {
        const VEQDynPhysical& body = IsMoved(joint->GetBodyA()) ? joint->GetBodyA() : joint->GetBodyB();
        islands_[body.islandIndex]->AddConstraint(joint);
    }
    modified_ = false;
}

void VEQDynOptimizedMotionSolverImp::Tie(VEQDynJoint& joint) {
    for (VEQDynPhysical* body : {&joint.GetBodyA(), &joint.GetBodyB()}) {
        ++body->nbContacts;
        if (IsMoved(*body)) body->constraints.push_back(&joint);
    }
    JoinGroups(joint);
}

/// What tumbles on a torsion spring takes its steps in parts (`EnergyBalance`). A load that was the same in all of them
/// would drive whatever swings on it, so the others of its springs are solved with the joints, too.
void VEQDynOptimizedMotionSolverImp::LetTumblingBodiesAskSprings() {
    tumbles_.clear();
    for (const auto& spring : springs_) {
        if (spring->GetSpringType() != eTorsionSpring) continue;
        const VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        tumbles_.resize(physicals_.size());
        if (IsMoved(a) || IsMoved(b)) tumbles_[groups_.Find((IsMoved(a) ? a : b).motionIndex)] = true;
    }
    const auto tumbles = [&](const VEQDynPhysical& body) {
        return IsMoved(body) && tumbles_[groups_.Find(body.motionIndex)];
    };
    for (bool areMore = !tumbles_.empty(); std::exchange(areMore, false);) {
        for (const auto& spring : springs_) {
            if (spring->IsElastic() || !(tumbles(spring->GetBodyA()) || tumbles(spring->GetBodyB()))) continue;
            spring->SetElastic(true);
            VEQDynJoint* joint = spring->GetElasticJoint();
            if (!joint) continue;  // it holds on to a soft body
            actingJoints_.push_back(joint);
            Tie(*joint);
            const VEQDynPhysical& moved = IsMoved(joint->GetBodyA()) ? joint->GetBodyA() : joint->GetBodyB();
            tumbles_[groups_.Find(moved.motionIndex)] = areMore = true;
        }
    }
}

/// A torsion spring pushes about an axis that turns with its bodies: as a plain force it would drive what tumbles.
bool VEQDynOptimizedMotionSolverImp::IsElastic(const VEQDynSpringBase& spring, double change) {
    return spring.IsAlwaysElastic() || spring.GetSpringType() == eTorsionSpring ||
           change > VEQDynSpringBase::mostChange;
}

double VEQDynOptimizedMotionSolverImp::GetNoticeableChange() const {
    return VEQDynSpringBase::mostChange;
}

int VEQDynOptimizedMotionSolverImp::StepIslands() {
    if (recomputeDamping_) {
        for (VEQDynPhysical* body : physicals_)
            body->ComputeDampingFactors(GetStep());
        recomputeDamping_ = false;
    }
    for (VEQDynPhysical* body : awake_)
        body->UpdateForces(GetStep());
    ComputeSpringForces();
    StepFreeBodies();
    return VEQDynMotionSolverImp::StepIslands();
}

void VEQDynOptimizedMotionSolverImp::RemoveBrokenJoints() {
    for (std::size_t i = joints_.size(); i-- > 0;) {
        VEQDynJoint& joint = *joints_[i];
        if (joint.IsBreakable() && !joint.isOff) {
            VEQDynWrench onA, onB;
            joint.ComputeReactionForces(onA, onB);
            joint.CheckBreak(onA, onB);
        }
        if (!joint.IsBroken()) continue;
        std::erase_if(actingJoints_, [&](VEQDynJoint* acting) { return &acting->GetOriginalJoint(false) == &joint; });
        RemoveJoint(joint);
    }
}

void VEQDynOptimizedMotionSolverImp::ComputeSpringForces() {
    for (const auto& spring : springs_) {
        VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (!a.IsActive() && !b.IsActive()) continue;
        spring->BeginStep(GetStep());
        if (VEQDynElasticJoint* joint = spring->GetElasticJoint()) joint->usesMeanSpeed = UsesMeanSpeed();
        a.isForceVariable = b.isForceVariable = true;
    }
}

void VEQDynOptimizedMotionSolverImp::StepFreeBodies() {
    for (VEQDynPhysical* body : awake_) {
        if (!body->IsActive() || body->islandIndex != -1) continue;
        VEQDynMSSingleBodySimulator simulator(*body);
        // The others would feed energy to a swinging body: they take the force as constant over the step.
        simulator.SetIntegratorType(body->isForceVariable ? TYVDyn_Symplectic_Euler : GetMethod());
        simulator.Advance(GetStep());
    }
}
