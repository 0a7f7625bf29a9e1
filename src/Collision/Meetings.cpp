#include <algorithm>
#include <cmath>

#include "Collision/BodyWay.h"
#include "Collision/VEQDynCollisionDetection.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Frame/UnitScaling.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/PairJoints.h"

// Looks back on a step: contacts are only found where bodies touch when it begins.

namespace {

/// Rays, those of wheels, reach beyond their shape.
bool MayMeetOthers(const VEQDynCollidable& collidable) {
    return collidable.detectorIndex >= 0 && collidable.GetObjectType() == eRigidBody && collidable.GetShape() &&
           !collidable.IsOutsideWorld() && collidable.GetShape()->GetMetaData().GetNbRays() == 0;
}

/// No point has gone farther in the last step, by the speeds before and after it.
double GetLongestWay(const VEQDynCollidable& collidable, double step) {
    const VEQDynPhysical& body = *collidable.AsPhysical();
    if (!body.IsActive()) return 0.0;
    const VEQTYV3Vector(&former)[2] = body.GetPreviousState().velocity;
    const double radius = 2.0 * body.GetRadius();  // as good as that of the whole body, whatever its shape
    const auto getSpeed = [&](const VEQTYV3Vector& linear, const VEQTYV3Vector& angular) {
        return linear.Norm() + radius * angular.Norm();
    };
    const VEQDynBodyState& state = body.GetState();
    return step * (getSpeed(former[0], former[1]) + getSpeed(state.linearVelocity, state.angularVelocity));
}

}  // namespace

/// Two bodies on their ways. Lengths are those of the host, times shares of the step.
class VEQDynCollisionDetection::Encounter {
public:
    Encounter(VEQDynCollisionDetection& detector, VEQDynPhysical& a, const BodyWay& wayOfA, VEQDynCollidable& b,
              const BodyWay& wayOfB)
        : detector_(detector),
          factory_(detector.solver_.GetFactory()),
          narrowPhase_(detector.GetNarrowPhase()),
          a_(a),
          b_(b),
          wayOfA_(wayOfA),
          wayOfB_(wayOfB),
          fastest_(FromImplDistance(factory_, wayOfA.GetFastest() + wayOfB.GetFastest())) {
        const double ofA = MeasureSize(*a.GetShape()), ofB = MeasureSize(*b.GetShape());
        size_ = ofA > 0.0 && ofB > 0.0 ? std::min(ofA, ofB) : std::max(ofA, ofB);
        narrowPhase_.BeginPair(nullptr, 0, 0, {}, nullptr);
    }

    /// When the two have met, if one has then gone on into the other; else the latest time.
    double FindTime(double latest) {
        if (!(size_ > 0.0) || !(fastest_ > 0.0) || !std::isfinite(fastest_)) return latest;
        const double atStart = MeasureDepth(0.0);
        const bool haveTouched = std::isfinite(atStart);
        slack_ = haveTouched ? GetDeepest() : meeting * size_;
        const double touch = haveTouched ? 0.0 : FindTouch(latest), most = std::max(atStart, 0.0) + 2.0 * slack_;
        double step = slack_ / fastest_;
        for (double before = touch; before < latest; step *= 2.0) {
            const double after = std::min(before + step, latest);
            if (MeasureDepth(after) > most) return Divide(before, after, most - slack_);
            before = after;
        }
        return latest;
    }

private:
    /// Depth of those who have just met, as a share of the smaller diameter.
    static constexpr double meeting = 0.001;
    /// The contacts of the step hold those who have touched before, and let nobody deeper.
    double GetDeepest() const {
        return FromImplDistance(factory_, VEQDynCollision::MeasureDeepest(a_, b_, detector_.solver_.GetStep()));
    }

    VEQDynNarrowPhase::Operand Place(const VEQDynCollidable& collidable, const BodyWay& way, double time) const {
        return {collidable.GetShape(), FromImplTransformation(factory_, way.GetPlacement(time))};
    }

    /// When they first touch. While a plane lies between them, only what goes across it brings them together.
    double FindTouch(double latest) {
        constexpr int mostLooks = 200;
        constexpr double precision = 0.01;
        double time = 0.0;
        for (int i = 0; i < mostLooks && time < latest; ++i) {
            const VEQDynNarrowPhase::Gap gap =
                narrowPhase_.MeasureGap(Place(a_, wayOfA_, time), Place(b_, wayOfB_, time), fastest_);
            if (gap.distance <= precision * slack_) return time;
            time += FindFreeTime(gap, time);
        }
        return std::min(time, latest);
    }

    /// How long they surely need from there to close a gap.
    double FindFreeTime(const VEQDynNarrowPhase::Gap& gap, double from) const {
        const double left = 1.0 - from;
        const auto measureApproach = [&](double time) {
            if (!gap.isBetween) return time * fastest_;
            return time * FromImplDistance(factory_, wayOfA_.GetFastest(-gap.normal, from, from + time) +
                                                         wayOfB_.GetFastest(gap.normal, from, from + time));
        };
        const double approach = measureApproach(left);
        if (approach <= gap.distance) return left;
        constexpr double precise = 1.5;
        double free = left * gap.distance / approach, tooLong = left;  // speeds are lower at first
        while (tooLong > precise * free) {
            const double between = std::sqrt(tooLong * free);
            (measureApproach(between) > gap.distance ? tooLong : free) = between;
        }
        return free;
    }

    /// The time between two others when they are that deep in each other.
    double Divide(double before, double after, double depth) {
        constexpr int nbHalves = 8;
        for (int i = 0; i < nbHalves; ++i) {
            const double between = 0.5 * (before + after);
            (MeasureDepth(between) > depth ? after : before) = between;
        }
        return after;
    }

    /// Of the deepest contact that would push; −infinity without any.
    double MeasureDepth(double time) {
        found_.clear();
        const VEQDynNarrowPhase::Operand a = Place(a_, wayOfA_, time), b = Place(b_, wayOfB_, time);
        narrowPhase_.ComputePair(a, b, &found_);
        double deepest = -HUGE_VAL;
        for (const VEQDynCDContact& contact : found_) {
            if (contact.depth > deepest && Pushes(contact)) deepest = contact.depth;
        }
        return deepest;
    }

    bool Pushes(const VEQDynCDContact& contact) {
        const VEQDynContactLaw law = VEQDynContactLaw::Find(a_, contact.elementA, b_, contact.elementB);
        if (detector_.IsIgnored(law.type) || law.type == CollisionNoReaction) return false;
        if (detector_.GetResponseType(law) != CollisionModelConstraint) return false;
        if (joints_.IsEmpty()) return true;
        VEQDynContactData data;
        data.featureA = contact.elementA;
        data.featureB = contact.elementB;
        data.normal = contact.normal;
        data.depth = ToImplDistance(factory_, contact.depth);
        data.point = ToImplDistanceVector(factory_, contact.point - contact.depth * contact.normal);
        const VEQDynRef<VEQDynCollision> response = detector_.MakeResponse(a_, b_, data);
        return response && !joints_.Prevent(*response);
    }

    VEQDynCollisionDetection& detector_;
    TYVDynFactory& factory_;
    VEQDynNarrowPhase& narrowPhase_;
    VEQDynPhysical& a_;
    VEQDynCollidable& b_;
    const BodyWay &wayOfA_, &wayOfB_;
    const double fastest_;
    double size_;  // of the smaller one
    double slack_ = 0.0;
    PairJoints joints_{a_, *b_.AsPhysical()};
    std::vector<VEQDynCDContact>& found_{detector_.foundOnWay_};
};

/// Pairs are found by a sweep, as those of the broad phase are: along the direction in which the driven bodies are
/// spread out most.
double VEQDynCollisionDetection::FindMeeting(std::span<VEQDynPhysical* const> driven, bool areSteady) {
    const double step = solver_.GetStep();
    travellers_.clear();
    areDriven_.assign(collidables_.size(), 0);
    for (VEQDynPhysical* body : driven) {
        if (!MayMeetOthers(*body)) continue;
        const BodyWay way(*body, step, areSteady);
        travellers_.push_back({{*body, way.GetFastest()}, way, true});
        areDriven_[body->detectorIndex] = 1;
    }
    if (travellers_.empty()) return 1.0;
    WayBounds all = travellers_.front().bounds;
    for (const Traveller& one : travellers_)
        all.Include(one.bounds);
    for (const auto& collidable : collidables_) {
        if (!collidable || areDriven_[collidable->detectorIndex] || !MayMeetOthers(*collidable)) continue;
        const WayBounds bounds(*collidable, GetLongestWay(*collidable, step));
        if (bounds.Overlap(all)) travellers_.push_back({bounds, std::nullopt, false});
    }
    const int axis = all.FindWidestAxis();
    sweep_.clear();
    for (Traveller& one : travellers_)
        sweep_.push_back(&one);
    std::ranges::sort(sweep_, {}, [axis](const Traveller* one) { return one->bounds.lower[axis]; });

    double earliest = 1.0;
    const auto overlap = [&](const Traveller& a, Traveller& b) {
        if (!a.bounds.Overlap(b.bounds) || IsIgnored(*a.bounds.collidable, *b.bounds.collidable)) return false;
        if (b.way) return true;
        b.way.emplace(*b.bounds.collidable, step, areSteady);
        b.bounds = {*b.bounds.collidable, b.way->GetFastest()};
        return a.bounds.Overlap(b.bounds);
    };
    const auto meet = [&](const Traveller& a, Traveller& b) {
        if (!overlap(a, b)) return;
        VEQDynPhysical& body = *a.bounds.collidable->AsPhysical();
        earliest = Encounter(*this, body, *a.way, *b.bounds.collidable, *b.way).FindTime(earliest);
    };
    for (auto& near : near_)
        near.clear();
    for (Traveller* one : sweep_) {
        for (auto& near : near_) {
            std::erase_if(near,
                          [&](const Traveller* other) { return other->bounds.upper[axis] < one->bounds.lower[axis]; });
        }
        for (Traveller* other : near_[true])
            meet(*other, *one);
        if (one->isDriven) {
            for (Traveller* other : near_[false])
                meet(*one, *other);
        }
        near_[one->isDriven].push_back(one);
    }
    return earliest;
}
