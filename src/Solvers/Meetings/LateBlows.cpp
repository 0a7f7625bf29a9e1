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

/// Calls `visit` with each contact that has pushed, and its bodies; null for one that does not move.
template <class Visit>
void VisitPushes(const VEQDynMSSimuIsland& island, const Visit& visit) {
    const auto getMoving = [](const VEQDynCollision& contact, int side) {
        const VEQDynPhysical* body = GetBody(contact, side);
        return body && body->IsActive() ? body : nullptr;
    };
    for (const VEQDynCollision* contact : island.GetContacts()) {
        if (contact->GetRowMultipliers()[0] > 0.0) visit(*contact, getMoving(*contact, 0), getMoving(*contact, 1));
    }
}

/// Of a push of one that a contact gives to one of its bodies, whose centre of mass is there.
VEQDynWrench GetPush(const VEQDynCollision& contact, const VEQDynPhysical& body, const VEQTYV3Point& centre) {
    const VEQTYV3Vector push = (contact.GetCollidableA() == &body ? 1.0 : -1.0) * contact.GetContactInfo().normal;
    return {push, Cross(contact.GetMeetingPoint() - centre, push)};
}

/// By which the energy of a body is half the square of M^½ v, in principal axes.
struct RootOfInverseMass {
    explicit RootOfInverseMass(const VEQDynPhysical& body)
        : axes(body.GetState().principalAxes), linear(std::sqrt(body.GetState().inverseMass)) {
        for (int i = 0; i < 3; ++i)
            angular[i] = body.GetInertia() ? std::sqrt(body.GetInverseMoments()[i]) : 0.0;
    }
    VEQTYV3Vector Scale(const VEQTYV3Vector& v) const { return {angular.x * v.x, angular.y * v.y, angular.z * v.z}; }
    const VEQTYV3x3Matrix& axes;
    double linear;
    VEQTYV3Vector angular;
};

/// Whether a blow has changed its speed by more than its weight does in a step.
bool IsThrown(const VEQDynPhysical& body, const VEQDynTwist& before, double h) {
    const VEQDynTwist change = body.GetVelocity() - before;
    const double fall = body.GetWorld() ? h * body.GetWorld()->GetGravity().Norm() : 0.0;
    return change.linear.Norm() + body.GetRadius() * change.angular.Norm() > fall;
}

}  // namespace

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
    arePushed_.assign(delays_.size(), false);
    VisitPushes(island, [this](const VEQDynCollision&, const VEQDynPhysical* a, const VEQDynPhysical* b) {
        for (const VEQDynPhysical* body : {a, b}) {
            if (body) arePushed_[body->solverIndex] = true;
        }
    });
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
    touching_.clear();
    VisitPushes(island, [this](const VEQDynCollision&, const VEQDynPhysical* a, const VEQDynPhysical* b) {
        if (a && b) touching_.emplace_back(a->solverIndex, b->solverIndex);
    });
    const auto handOn = [this](const std::pair<int, int>& pair) {
        double &ofA = delays_[pair.first].time, &ofB = delays_[pair.second].time;
        if ((ofA > 0.0) == (ofB > 0.0) || !arePushed_[ofA > 0.0 ? pair.second : pair.first]) return false;
        ofA = ofB = std::max(ofA, ofB);
        return true;
    };
    while (std::erase_if(touching_, handOn) > 0) {
    }
}

/// Contacts give way under a blow, but not for longer by that: towers would lean over.
void LateBlows::StayApart(const VEQDynMSSimuIsland& island, const MotionSettings::Exactness& wanted) {
    constexpr double farTurn = 1.0;  // radians
    touches_.Begin(2 * ways_.size());
    VisitPushes(island, [this](const VEQDynCollision& contact, const VEQDynPhysical* a, const VEQDynPhysical* b) {
        const auto turnsFar = [this](const VEQDynPhysical* body) {
            return body && ways_[body->solverIndex].angular.Norm() > farTurn;
        };
        if (turnsFar(a) || turnsFar(b)) return;  // they touch elsewhere by then
        const auto stays = [this](const VEQDynPhysical* body) {
            return !body || ways_[body->solverIndex] == VEQDynTwist();
        };
        if (stays(a) && stays(b)) return;
        double way = std::max(-contact.GetContactInfo().depth, 0.0);
        for (const VEQDynPhysical* body : {a, b}) {
            if (!body) continue;
            const VEQDynWrench push = GetPush(contact, *body, body->GetState().comPosition);
            const RootOfInverseMass root(*body);
            way += ComputePower(push, ways_[body->solverIndex]);
            Set(touches_.AddBlock(2 * body->solverIndex)[0], root.linear * push.force);
            Set(touches_.AddBlock(2 * body->solverIndex + 1)[0], root.Scale(root.axes.MultTranspose(push.torque)));
        }
        Impulses::Row& row = touches_.AddRow();
        row.speed = way;
        row.LetPush(VEQDynConstraintRow::Role::eTouches, 1);
    });
    touches_.Solve(wanted);
    for (const VEQDynPhysical* body : island.GetBodies()) {
        const double *linear = touches_.GetChanges(8 * body->solverIndex), *angular = linear + 4;
        const RootOfInverseMass root(*body);
        ways_[body->solverIndex] += {root.linear * ToVector(linear), root.axes * root.Scale(ToVector(angular))};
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
        body->CountTurn(rest.angular);
        body->Displace(rest, h);
        const VEQDynTwist velocity = body->GetVelocity() + delay.taken;
        body->SetVelocity(velocity.linear, velocity.angular);
    }
}
