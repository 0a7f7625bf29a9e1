#include "Solvers/Meetings/LateBlows.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Model/VEQDynWorld.h"
#include "Solvers/BodyValues.h"

namespace {

void NumberBodies(const VEQDynMSSimuIsland& island) {
    int index = 0;
    for (VEQDynPhysical* body : island.GetBodies())
        body->solverIndex = index++;
}

/// Of a push of one that a contact gives to one of its bodies, whose centre of mass is there.
VEQDynWrench GetPush(const VEQDynCollision& contact, const VEQDynPhysical& body, const VEQTYV3Point& centre) {
    const VEQTYV3Vector push = (contact.GetCollidableA() == &body ? 1.0 : -1.0) * contact.GetContactInfo().normal;
    return {push, Cross(contact.GetMeetingPoint() - centre, push)};
}

/// Whether a blow has changed its speed by more than its weight does in a step.
bool IsThrown(const VEQDynPhysical& body, const VEQDynTwist& before, double h) {
    const VEQDynTwist change = body.GetVelocity() - before;
    const double fall = body.GetWorld() ? h * body.GetWorld()->GetGravity().Norm() : 0.0;
    return change.linear.Norm() + body.GetRadius() * change.angular.Norm() > fall;
}

}  // namespace

LateBlows::RootOfInverseMass::RootOfInverseMass(const VEQDynPhysical& body)
    : linear(std::sqrt(body.GetState().inverseMass)) {
    for (int i = 0; i < 3; ++i)
        angular[i] = body.GetInertia() ? std::sqrt(body.GetInverseMoments()[i]) : 0.0;
}

void LateBlows::Begin(const VEQDynMSSimuIsland& island, double h) {
    const auto isLate = [](const VEQDynPhysical* body) { return body->delay.time > 0.0 && body->delay.hasMet; };
    delays_.clear();
    const auto isLed = [](const VEQDynPhysical* body) { return body->tree || !body->constraints.empty(); };
    if (std::ranges::none_of(island.GetBodies(), isLate) || std::ranges::any_of(island.GetBodies(), isLed)) return;
    for (const VEQDynPhysical* body : island.GetBodies())
        delays_.push_back(isLate(body) ? body->delay : VEQDynPhysical::Delay{0.0, body->GetVelocity(), {}, false});
    NumberBodies(island);
    FindPushed(island);
    rolls_ = island.GetBodies().size() == 1 && arePushed_.front();
    GiveBackSpeeds(island, h);
}

void LateBlows::FindPushed(const VEQDynMSSimuIsland& island) {
    const auto getIndex = [](const VEQDynCollision& contact, int side) {
        const VEQDynPhysical* body = GetBody(contact, side);
        return body && body->IsActive() ? body->solverIndex : -1;
    };
    pushes_.clear();
    arePushed_.assign(delays_.size(), false);
    for (const VEQDynCollision* contact : island.GetContacts()) {
        if (!(contact->GetRowMultipliers()[0] > 0.0)) continue;
        const Push& push = pushes_.emplace_back(Push{contact, {getIndex(*contact, 0), getIndex(*contact, 1)}});
        for (const int body : push.bodies) {
            if (body >= 0) arePushed_[body] = true;
        }
    }
}

/// Loads press those together who have been lying on something, also for the time by which they have been taken back.
/// Who has come flying and rebounds flies on under them after the blow.
void LateBlows::GiveBackSpeeds(const VEQDynMSSimuIsland& island, double h) {
    const bool rebound = island.HasBlows(h);
    for (VEQDynPhysical* body : island.GetBodies()) {
        VEQDynTwist& taken = delays_[body->solverIndex].taken;
        if (rolls_ || (rebound && !arePushed_[body->solverIndex])) {
            taken.angular = {};
        } else {
            const VEQDynTwist velocity = body->GetVelocity() + std::exchange(taken, {});
            body->SetVelocity(velocity.linear, velocity.angular);
        }
    }
}

/// Whether a single body leaves all that it touches faster than its loads take it back.
bool LateBlows::HasFlownOff(const VEQDynMSSimuIsland& island, double h) const {
    const VEQDynPhysical& body = *island.GetBodies().front();
    const double fall = (h + delays_.front().time) * body.ComputeAcceleration(true).linear.Norm();
    return std::ranges::all_of(island.GetContacts(), [&](const VEQDynCollision* contact) {
        return ComputePower(GetPush(*contact, body, body.GetPreviousState().comPosition), body.GetVelocity()) > fall;
    });
}

/// From those who have met to all others whom the blow has reached. Where there was none yet, nobody has lost time.
void LateBlows::Spread(const VEQDynMSSimuIsland& island, double h) {
    FindPushed(island);
    for (const VEQDynPhysical* body : island.GetBodies()) {
        char& isPushed = arePushed_[body->solverIndex];
        if (!isPushed) delays_[body->solverIndex] = {};
        isPushed = isPushed && IsThrown(*body, delays_[body->solverIndex].gone, h);
    }
    const auto isWaiting = [this](int body) { return arePushed_[body] && delays_[body].time == 0.0; };
    touching_.clear();
    for (const auto& [contact, bodies] : pushes_) {
        if (std::min(bodies[0], bodies[1]) >= 0 && (isWaiting(bodies[0]) || isWaiting(bodies[1])))
            touching_.emplace_back(bodies[0], bodies[1]);
    }
    bool isSpreading = true;
    const auto isDone = [&](const std::pair<int, int>& pair) {
        double &ofA = delays_[pair.first].time, &ofB = delays_[pair.second].time;
        if (!isWaiting(pair.first) && !isWaiting(pair.second)) return true;
        if ((ofA > 0.0) == (ofB > 0.0)) return false;
        ofA = ofB = std::max(ofA, ofB);
        return isSpreading = true;
    };
    while (std::exchange(isSpreading, false))
        std::erase_if(touching_, isDone);
}

/// Contacts give way under a blow, but not for longer by that: towers would lean over.
void LateBlows::StayApart(const VEQDynMSSimuIsland& island, const MotionSettings::Exactness& wanted) {
    constexpr double farTurn = 1.0;  // radians
    constexpr double little = 0.01;  // of what the first sweeps move, measured by energy: the next steps go the rest
    const std::vector<VEQDynPhysical*>& bodies = island.GetBodies();
    roots_.clear();
    for (const VEQDynPhysical* body : bodies)
        roots_.emplace_back(*body);
    touches_.Begin(2 * ways_.size());
    for (const Push& push : pushes_) {
        const auto isAny = [&](const auto& holds) {
            return std::ranges::any_of(push.bodies, [&](int body) { return body >= 0 && holds(ways_[body]); });
        };
        if (!isAny([](const VEQDynTwist& way) { return way != VEQDynTwist(); })) continue;
        // They touch elsewhere by then.
        if (isAny([](const VEQDynTwist& way) { return way.angular.Norm() > farTurn; })) continue;
        double way = std::max(-push.contact->GetContactInfo().depth, 0.0);
        for (const int index : push.bodies) {
            if (index < 0) continue;
            const VEQDynBodyState& state = bodies[index]->GetState();
            const VEQDynWrench ofPush = GetPush(*push.contact, *bodies[index], state.comPosition);
            const RootOfInverseMass& root = roots_[index];
            way += ComputePower(ofPush, ways_[index]);
            Set(touches_.AddBlock(2 * index)[0], root.linear * ofPush.force);
            Set(touches_.AddBlock(2 * index + 1)[0], root.Scale(state.principalAxes.MultTranspose(ofPush.torque)));
        }
        Impulses::Row& row = touches_.AddRow();
        row.speed = way;
        row.LetPush(VEQDynConstraintRow::Role::eTouches, 1);
    }
    touches_.Solve(wanted, little);
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        const Four &linear = touches_.GetChange(2 * i), &angular = touches_.GetChange(2 * i + 1);
        const VEQTYV3Vector turn = roots_[i].Scale({angular[0], angular[1], angular[2]});
        ways_[i] += {roots_[i].linear * VEQTYV3Vector(linear[0], linear[1], linear[2]),
                     bodies[i]->GetState().principalAxes * turn};
    }
}

void LateBlows::MakeUp(const VEQDynMSSimuIsland& island, double h, const MotionSettings::Exactness& wanted) {
    if (delays_.empty()) return;
    // The ground may bend where it rolls: it would run on into that.
    if (rolls_ && !HasFlownOff(island, h)) return;
    NumberBodies(island);
    Spread(island, h);
    ways_.clear();
    for (const VEQDynPhysical* body : island.GetBodies()) {
        const VEQDynPhysical::Delay& delay = delays_[body->solverIndex];
        ways_.push_back(delay.time * (body->GetVelocity() - delay.gone) + 0.5 * (h + delay.time) * delay.taken);
    }
    StayApart(island, wanted);
    for (VEQDynPhysical* body : island.GetBodies()) {
        const VEQDynPhysical::Delay& delay = delays_[body->solverIndex];
        if (delay.time == 0.0 && ways_[body->solverIndex] == VEQDynTwist()) continue;
        const VEQTYV3Vector spin = body->ComputeSpin(), turn = delay.time * body->GetVelocity().angular;
        const VEQDynTwist rest = ways_[body->solverIndex] - delay.time * body->GetVelocity();
        body->GoFrom(body->GetState().comPosition, body->GetState().comOrientation, body->GetVelocity(), delay.time);
        body->Arrive(spin, turn);
        body->GoesFurther(delay.time);
        body->CountTurn(rest.angular);
        body->Displace(rest, h);
        const VEQDynTwist velocity = body->GetVelocity() + delay.taken;
        body->SetVelocity(velocity.linear, velocity.angular);
    }
}
