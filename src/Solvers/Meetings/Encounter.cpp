/*
 * Finds when in a step two bodies meet and how deep they are, by following both ways instead of
 * looking at the end alone. FindTime and FindMeetingOfMechanisms go forward to the first touch and
 * on until the pair is too deep; FindLanding goes back from the end. MeasureDepth fills `found_`
 * as a side effect, which later lines read, so the order of calls matters. Normals point from B to
 * A, depths are positive where bodies overlap, and the ways need converting from implementation
 * units to those of the contacts.
 */
#include "Solvers/Meetings/Encounter.h"

#include <array>
#include <cmath>

#include "Model/Contacts/ContactForceLaw.h"
#include "Model/Contacts/ContactMaterials.h"
#include "Model/Contacts/TouchedShape.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Controllers/LedBody.h"
#include "Model/Simulation.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/VEQDynCompound.h"

Encounter::Encounter(VEQDynCollisionDetection& detector, VEQDynNarrowPhase& narrowPhase, const Traveller& a,
                     const Traveller& b, bool areThrown, Notes& notes)
    : detector_(detector),
      factory_(detector.GetSimulation().GetFactory()),
      narrowPhase_(narrowPhase),
      a_(*a.collidable.AsPhysical()),
      b_(b.collidable),
      wayOfA_(a.way),
      wayOfB_(b.way),
      areThrown_(areThrown),
      mayGoFar_(a.mayGoFar || b.mayGoFar),
      arePressed_(!a.isFree && !b.isFree),
      found_(notes.found),
      onSide_(notes.onSide),
      gaps_(notes.gaps),
      formerDepths_(notes.formerDepths) {
    size_ = a.size > 0.0 && b.size > 0.0 ? std::min(a.size, b.size) : std::max(a.size, b.size);
    thickness_ = FromImplDistance(factory_, GetThinner(a_, b_));
    narrowPhase_.BeginPair(nullptr, 0, 0, {}, nullptr);
    narrowPhase_.SetBodies(a_, b_, detector.GetSimulation().GetStep());
}

// Returns `latest` if nothing has to stop the pair before. Cheap tests come first; then the first
// touch, and from there the time at which they are deeper than may be.
double Encounter::FindTime(double latest) {
    fastest_ = FromImplDistance(factory_, BodyWay::GetFastest(wayOfA_, wayOfB_));
    if (!(size_ > 0.0) || !(fastest_ > 0.0) || !std::isfinite(fastest_) || AreHarmless()) return latest;
    if (AreOutOfReach() || AreStillBeside()) return latest;
    slack_ = GetSlack();
    const double touch = FindTouch(latest);
    if (touch == latest) return latest;
    areHeld_ = touch == 0.0 && wayOfA_.GetEnd() == 1.0 && wayOfB_.GetEnd() == 1.0;
    // Fills `found_` for the time of touch, which SlideOn reads next.
    const double atTouch = MeasureDepth(touch);
    if (!mayGoFar_ && SlideOn(touch)) return latest;
    if (!areThrown_ && areHeld_ && std::isfinite(atTouch) && GetDeepest() > 0.0) slack_ = GetDeepest();
    // Who turns about a place that a contact holds would hang in the air if he were stopped there at once.
    if (areThrown_ && areHeld_ && AreSolid()) slack_ = std::max(slack_, 0.5 * GetPassable());
    // Measured from the depth at the touch, so that bodies already in each other are stopped only
    // when they get deeper.
    const double most = std::max(atTouch, 0.0) + 2.0 * slack_;
    const double met = FindDeeper(touch, latest, most);
    return met < latest && (!areThrown_ || arePressed_) && StayInEachOther(met) ? latest : met;
}

/// Goes back by the way on which the deepest place has come in, again and again: others may have come before it.
std::optional<double> Encounter::FindLanding(double shallow) {
    constexpr int mostLooks = 10;
    if (!(size_ > 0.0)) return {};
    const VEQDynNarrowPhase::Operand a = Place(a_, wayOfA_, 1.0), b = Place(b_, wayOfB_, 1.0);
    FindContacts(a, b);
    detector_.KeepSearch(a_, b_, a.placement, b.placement, found_);
    if (found_.empty() || !(FindDeepest().depth > GetKept())) return {};
    const bool mayStay = FindDeepest().depth <= FromImplDistance(factory_, shallow);
    if (mayStay || !(MeasureFound(1.0, areThrown_) > 0.0)) return 1.0;
    slack_ = GetSlack();
    double out = 0.0, in = 1.0, time = 1.0;
    for (int i = 0; i < mostLooks; ++i) {
        const double depth = MeasureDepth(time, false);
        if (depth > 0.0) {
            in = time;
            if (depth < 2.0 * slack_) return in;
            const double come = MeasureParting(found_[deepestThatPushes_], time, 0.0);
            // Supposes that the depth shrinks evenly on the way back. At time 1, with a depth of
            // 0.3, a slack of 0.1 and 0.8 come since the start, it goes back by 0.2 / 0.8, to
            // 0.75.
            time -= (depth - slack_) / FromImplDistance(factory_, come) * time;
        } else {
            out = time;
        }
        // A guess outside the known bounds, also from a parting of zero, is replaced by the
        // middle.
        if (!(time > out && time < in)) time = 0.5 * (out + in);
    }
    return out > 0.0 ? in : 1.0;  // else he has been in it all the time
}

std::optional<Encounter::Overlap> Encounter::FindOverlap(bool isAny) {
    // MeasureDepth has to come last: it leaves the contact that is read below. Unless `isAny` is
    // set, just those count which would go through.
    if (!(size_ > 0.0) || AreHarmless() || AreClearlyApart(1.0, 0.0) || !(MeasureDepth(1.0, !isAny) > 0.0)) return {};
    const VEQDynCDContact& last = found_[deepestThatPushes_];
    const double depth = ToImplDistance(factory_, last.depth - GetKept());
    if (!(depth > 0.0)) return {};
    return Overlap{last.normal, ToImplDistanceVector(factory_, last.point), depth};
}

double Encounter::GetKept() const {
    constexpr double ofBall = 1e-5;
    const bool isAnyBall = a_.GetShape()->GetKind() == eSphere || b_.GetShape()->GetKind() == eSphere;
    return isAnyBall ? ofBall * size_ : std::max(GetSlack(), GetShallowOnSide());
}

Encounter::Side Encounter::FindSide(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b,
                                    double reach) {
    onSide_.clear();
    narrowPhase_.ComputePair(a, b, &onSide_);
    if (!onSide_.empty()) {
        const VEQDynCDContact& deepest = FindDeepest(onSide_);
        return {deepest.normal, deepest.depth};
    }
    const VEQDynNarrowPhase::Gap gap = narrowPhase_.MeasureGap(a, b, reach);
    return gap.distance < reach ? Side{gap.normal, -gap.distance} : Side{};
}

// Finds the share of A's way to take back so that about the kept depth remains; B stays at its
// end.
double Encounter::FindShareBack(const VEQTYV3Vector& way, double share) {
    constexpr int nbLooks = 2;
    constexpr double grazing = 0.1;  // cosine
    const VEQTYV3Vector comes = FromImplDistanceVector(factory_, way);
    const VEQDynNarrowPhase::Operand b = Place(b_, wayOfB_, 1.0);
    for (int i = 0; i < nbLooks; ++i) {
        VEQDynNarrowPhase::Operand a = Place(a_, wayOfA_, 1.0);
        a.placement = {a.placement.GetVector() - share * comes, a.placement.GetMatrix()};
        const Side side = FindSide(a, b, size_);
        const double nearer = -Dot(comes, side.normal);
        if (!(nearer > grazing * comes.Norm())) break;
        // With a depth of 0.3, 0.1 kept and 0.8 of the way along the normal, the share grows by
        // 0.25. The second look corrects for a normal that has changed.
        share = std::clamp(share + (side.depth - GetKept()) / nearer, 0.0, 1.0);
    }
    return share;
}

// Returns 1 when no stop is needed. Pairs already in touch may first get slightly deeper than at
// the start; the others are followed from their first touch.
double Encounter::FindMeetingOfMechanisms(bool mayHavePassed, bool haveTouched, bool haveLinks, bool haveMissed) {
    areThrown_ = false;
    fastest_ = FromImplDistance(factory_, BodyWay::GetFastest(wayOfA_, wayOfB_));
    if (!(size_ > 0.0) || !(fastest_ > 0.0) || !std::isfinite(fastest_) || AreOutOfReach()) return 1.0;
    constexpr double slight = 0.01;  // of what may stay, or those who come behind take them for pressed together
    slack_ = slight * GetKept();
    if (!mayHavePassed && !AreDeeper(1.0, 2.0 * slack_)) return 1.0;
    const double missed = std::max(0.5 * GetKept(), haveLinks ? GetSlack() : 0.0);
    if (!haveTouched && haveMissed) slack_ = missed;  // nobody asks when they have been less deep
    double touch = FindTouch(1.0);
    if (haveTouched) {  // their contacts hold those who go on together, until one is stopped
        // Pairs that began in each other may stay so: the depth at the start, a little enlarged,
        // counts if it is more than the usual limit.
        const double deepest = std::max(GetDeepest(), slightlyDeeper * MeasureDepth(0.0));
        if (FindDeeper(touch, 1.0, deepest) == 1.0) return 1.0;
        const double stopped = std::min(wayOfA_.GetEnd(), wayOfB_.GetEnd());
        if (stopped < 1.0) touch = std::max(touch, stopped);
    }
    if (touch == 1.0) return 1.0;
    if (!haveTouched && AreNearer(0.0, missed)) slack_ = missed;
    return FindDeeper(touch, 1.0, std::max(MeasureDepth(touch), 0.0) + 2.0 * slack_);
}

// Looks for contacts at the end of the step that face along `normal` and push. The result is
// `found_` itself, so the next search overwrites it.
const std::vector<VEQDynCDContact>& Encounter::FindPlaces(const VEQTYV3Vector& normal, double nearer) {
    constexpr double sameSide = 0.7;  // cosine
    VEQDynNarrowPhase::Operand a = Place(a_, wayOfA_, 1.0);
    const VEQDynNarrowPhase::Operand b = Place(b_, wayOfB_, 1.0);
    const auto counts = [&](const VEQDynCDContact& contact) {
        return Dot(contact.normal, normal) > sameSide && Pushes(contact);
    };
    const auto find = [&](double way) {  // returns how deep they are there
        found_.clear();
        a.placement = {a.placement.GetVector() - way * normal, a.placement.GetMatrix()};
        narrowPhase_.ComputePair(a, b, &found_);
        a.placement = {a.placement.GetVector() + way * normal, a.placement.GetMatrix()};
        std::erase_if(found_, [&](const VEQDynCDContact& contact) { return !counts(contact); });
        // Takes the shift out of the depths again: 0.25 found after moving 0.2 nearer straight
        // along the normal is really 0.05, and less than zero is a gap.
        for (VEQDynCDContact& contact : found_)
            contact.depth -= way * Dot(contact.normal, normal);
        return found_.empty() ? -HUGE_VAL : FindDeepest().depth;
    };
    constexpr double nearly = 0.9;
    const double deepest = find(0.0);
    if (find(nearer) < nearly * deepest) find(0.0);  // so much nearer, it may be through a thin thing
    return found_;
}

// Finds where the pair touches at the placements that `places` gives, and how deep it may stay
// there. `hold` is left as it was when there is nothing to hold; `areLoaded` and `shallow` are
// read from it.
void Encounter::FindHold(const HeldPlaces& places, int a, int b, bool arePushed, Hold& hold) {
    if (!(size_ > 0.0)) return;
    VEQDynNarrowPhase::Operand now[] = {
        VEQDynNarrowPhase::Place(a_, FromImplTransformation(factory_, places.GetPlacement(a))),
        VEQDynNarrowPhase::Place(b_, FromImplTransformation(factory_, places.GetPlacement(b)))};
    const double kept = hold.areLoaded ? std::max(GetKept(), GetDeepest()) : GetKept(),
                 shallow = FromImplDistance(factory_, hold.shallow);
    VEQTYV3Vector push = places.FindPush(a, b);  // there they have to stay in touch
    double nearer = GetShallowOnSide();
    if (push != VEQTYV3Vector()) {
        const double depth = MayBeClearlyApart() ? -MeasureGapAlong(push, now[0], now[1]) : HUGE_VAL;
        if (depth > 0.0 && depth <= shallow && !places.HaveParted(a, b)) return;
        // Round ones may have gone too far, since their sides turn on the way.
        const VEQDynNarrowPhase::Gap gap = narrowPhase_.MeasureGap(now[0], now[1], size_);
        if (gap.normal != VEQTYV3Vector()) push = gap.normal, nearer += gap.distance;
    } else if (MayBeClearlyApart() && (AreApartAlong(places.GetCentre(a) - places.GetCentre(b), now[0], now[1], 0.0) ||
                                       AreApartAlong(detector_.GetFormerGap(a_, b_), now[0], now[1], 0.0))) {
        return;
    }
    now[0].placement = {now[0].placement.GetVector() - nearer * push, now[0].placement.GetMatrix()};
    FindContacts(now[0], now[1]);
    if (push == VEQTYV3Vector()) detector_.KeepSearch(a_, b_, now[0].placement, now[1].placement, found_);
    if (found_.empty() && wayOut_ != VEQTYV3Vector()) detector_.KeepGap(a_, b_, wayOut_);
    now[0].placement = {now[0].placement.GetVector() + nearer * push, now[0].placement.GetMatrix()};
    // Depths are brought back to the unshifted place; with a push they may become negative, and
    // such contacts stay.
    for (VEQDynCDContact& contact : found_)
        contact.depth -= nearer * Dot(contact.normal, push);
    const auto isWrong = [&](const VEQDynCDContact& contact) {
        return (push == VEQTYV3Vector() && !(contact.depth > 0.0)) || !Pushes(contact);
    };
    std::erase_if(found_, isWrong);
    // Comes after the wrong ones are gone, as it fills one former depth for each contact, and may
    // exchange contacts for others.
    FindFormerDepths(now[0], now[1]);
    bool areDeep = false, areApart = push != VEQTYV3Vector();
    for (std::size_t i = 0; i < found_.size(); ++i) {
        formerDepths_[i] = std::max(kept, formerDepths_[i]);
        areDeep |= found_[i].depth > std::max(slightlyDeeper * formerDepths_[i], shallow);
        areApart &= !(found_[i].depth > 0.0);
    }
    if (!areDeep && !arePushed) return;
    hold.isNew = true;
    hold.goesOn = areDeep || areApart || places.HaveParted(a, b);
    if (found_.empty()) return;
    const Then start = GoBack(now[0], now[1], 0.0), end = GoBack(now[0], now[1], 1.0);
    hold.places.reserve(found_.size());
    for (std::size_t i = 0; i < found_.size(); ++i) {
        const VEQDynCDContact& contact = found_[i];
        // Who goes along with the other one stays as deep as he has come by himself: a blow goes on between them.
        const double byItself = end.MeasureDepth(contact);
        // With 0.1 kept, a pair that was 0.05 apart and would end 0.04 deep by itself goes along,
        // and may stay 0.04 deep. Otherwise the former depth is the limit.
        const bool goAlong = start.MeasureDepth(contact) > -kept && byItself > -kept && byItself < kept;
        hold.places.push_back({ToImplDistanceVector(factory_, contact.point - contact.depth * contact.normal),
                               ToImplDistanceVector(factory_, contact.point), contact.normal,
                               ToImplDistance(factory_, goAlong ? std::max(byItself, 0.0) : formerDepths_[i])});
    }
}

double Encounter::GetDeepest() const {
    return FromImplDistance(factory_, VEQDynCollision::MeasureDeepest(a_, b_, detector_.GetSimulation().GetStep()));
}

double Encounter::GetSlack() const {
    const double slack = meeting * size_;
    return thickness_ > 0.0 ? std::min(slack, shallow * thickness_) : slack;  // a point sinks in as deep as it wants
}

// A negative number means the whole collidable; otherwise its shape must be a compound, as the
// cast does not check. An empty part gives a null shape, which callers have to test.
Encounter::Part Encounter::GetPart(const VEQDynCollidable& collidable, int part) {
    if (part < 0) {
        const VEQDynNarrowPhase::Operand whole = VEQDynNarrowPhase::Place(collidable, {});
        return {whole.shape, whole.placement, whole.carrier};
    }
    const auto& compound = static_cast<const VEQDynCompound&>(*collidable.GetShape());
    const VEQDynShape* shape = compound.GetPart(part)->shape.Get();
    if (!shape) return {nullptr};
    const auto touched = TouchedShape::FindPart(collidable, *shape, compound.GetPart(part)->placement, 1.0);
    return {touched.shape, touched.placement, &collidable};
}

bool Encounter::AreHarmless() const {
    if (!areThrown_ || wayOfA_.GetEnd() != wayOfB_.GetEnd()) return false;
    const VEQTYV3Vector start = wayOfA_.GetCentre(0.0) - wayOfB_.GetCentre(0.0),
                        way = wayOfA_.GetCentre(1.0) - wayOfB_.GetCentre(1.0) - start;
    const double reachOfA = wayOfA_.GetReach(), reachOfB = wayOfB_.GetReach();
    // Time at which the centres are closest, if both go straight and evenly: starting at (3, 1, 0)
    // with a way of (-6, 0, 0) it is 18 / 36 = 0.5, and they pass at a distance of 1. Without
    // relative way this is no number, the comparison fails and the pair is looked at further.
    const double nearest = std::clamp(-Dot(start, way) / way.SquareNorm(), 0.0, 1.0);
    return reachOfA > 0.0 && reachOfB > 0.0 && (start + nearest * way).Norm() > reachOfA + reachOfB;
}

// The distance at the start is too large even if they approach at the greatest speed for the whole
// step. A reach of 0 is unknown, and proves nothing.
bool Encounter::AreOutOfReach() const {
    const double reachOfA = wayOfA_.GetReach(), reachOfB = wayOfB_.GetReach();
    return reachOfA > 0.0 && reachOfB > 0.0 &&
           (wayOfA_.GetCentre(0.0) - wayOfB_.GetCentre(0.0)).Norm() >
               reachOfA + reachOfB + ToImplDistance(factory_, fastest_);
}

bool Encounter::AreStillBeside() {
    if (areThrown_) return false;
    const double deepest = mayGoFar_ ? GetShallow() : 0.5 * thickness_;
    if (!(deepest > 0.0)) return false;
    if (fastest_ <= deepest) return true;
    constexpr double mostLooks = 6.0;  // more cost as much as to find out when they touch
    // So many looks that between two of them the pair cannot go from barely allowed to through: a
    // thickness of 1, 0.5 allowed and a speed of 2 need 2 / 0.5 = 4.
    const double nbLooks = fastest_ > thickness_ ? std::ceil(fastest_ / (thickness_ - deepest)) : 1.0;
    if (nbLooks > mostLooks) return false;
    for (double look = nbLooks; look > 0.0; --look) {
        if (AreDeeper(look / nbLooks, deepest)) return false;
    }
    return true;
}

bool Encounter::AreNearer(double time, double distance) {
    return narrowPhase_.MeasureGap(Place(a_, wayOfA_, time), Place(b_, wayOfB_, time), distance).distance < distance;
}

bool Encounter::AreClearlyApart(double time, double gap) const {
    return MayBeClearlyApart() && AreApartAlong(wayOfA_.GetCentre(time) - wayOfB_.GetCentre(time),
                                                Place(a_, wayOfA_, time), Place(b_, wayOfB_, time), gap);
}

bool Encounter::AreApartAlong(const VEQTYV3Vector& line, const VEQDynNarrowPhase::Operand& a,
                              const VEQDynNarrowPhase::Operand& b, double gap) {
    // The line has to go from B to A; one of length zero gives no direction and proves nothing.
    const double length = line.Norm();
    return length > 0.0 && MeasureGapAlong(line / length, a, b) >= gap;
}

double Encounter::FindTouch(double latest, const Part& a, const Part& b) {
    constexpr int mostLooks = 200;
    constexpr double precision = 0.01;
    const auto isSimple = [](const Part& part, const BodyWay& way) { return part.shape->IsConvex() && !way.Tumbles(); };
    const bool areSimple = isSimple(a, wayOfA_) && isSimple(b, wayOfB_);
    double time = 0.0;
    for (int i = 0; i < mostLooks && time < latest; ++i) {
        gaps_.clear();
        const double reach = (latest - time) * fastest_ + slack_;
        const VEQDynNarrowPhase::Gap nearest =
            narrowPhase_.MeasureGap(Place(a, wayOfA_, time), Place(b, wayOfB_, time), reach, &gaps_);
        if (nearest.distance <= precision * slack_) return time;
        double free = latest - time;
        for (const VEQDynNarrowPhase::Gap& gap : gaps_) {
            if (!(gap.distance < free * fastest_)) continue;
            const double alongWays = areSimple && gap.isBetween ? FindTimeBeside(gap.normal, time, latest, a, b) : 0.0;
            // Both times are proven on their own, so the longer one counts for a gap; over the
            // gaps the shortest does.
            if (alongWays < free) free = std::min(free, std::max(alongWays, FindFreeTime(gap, time)));
        }
        time += free;
    }
    return std::min(time, latest);
}

// Time for which a plane across `normal` stays between two convex parts. The plane either keeps
// its direction or turns with A or with B, and the longest proof wins.
double Encounter::FindTimeBeside(const VEQTYV3Vector& normal, double from, double latest, const Part& a,
                                 const Part& b) const {
    double longest = latest - from;
    // The bounds hold while both go on; a sudden stop within the time would break them.
    for (const BodyWay* way : {&wayOfA_, &wayOfB_}) {
        if (way->GetEnd() > from) longest = std::min(longest, way->GetEnd() - from);
    }
    const auto place = [&](double time) { return std::array{Place(a, wayOfA_, time), Place(b, wayOfB_, time)}; };
    const std::array first = place(from), last = place(from + longest);
    const double gap = MeasureGapAlong(normal, first[0], first[1]);
    const std::array accelerations = BodyWay::FindMostAccelerations(wayOfA_, wayOfB_, from);
    double free = 0.0;
    for (int seenBy = -1; seenBy < 2 && gap > 0.0; ++seenBy) {
        if (std::isinf(accelerations[seenBy + 1])) continue;  // nobody knows
        const double bend = FromImplDistance(factory_, accelerations[seenBy + 1]);
        const VEQTYV3Vector own = seenBy < 0 ? normal : first[seenBy].placement.GetMatrix().MultTranspose(normal);
        // Tries the whole time, then shorter ones, as a shorter one needs less room for the bend;
        // stops when a try could not beat what is proven.
        for (double time = longest; time > free; time = std::min(2.0 * free, 0.5 * time)) {
            const std::array then = time == longest ? last : place(from + time);
            const double left = MeasureGapAlong(seenBy < 0 ? own : then[seenBy].placement.GetMatrix() * own, then[0],
                                                then[1]),
                         speed = (left - gap) / time - 0.5 * bend * time, square = speed * speed - 2.0 * bend * gap;
            // From the gaps at both ends and the bend, the gap after t is at least gap + speed * t
            // + 0.5 * bend * t * t. If that never reaches zero, the whole time is free; otherwise
            // the time up to its first root is. A gap of 1 that ends at -1 after time 1 without
            // bend has speed -2 and square 4: free for 2 / (2 + 2) = 0.5.
            const bool areBeside = speed >= 0.0 || square < 0.0;
            free = std::max(free, areBeside ? time : std::min(2.0 * gap / (std::sqrt(square) - speed), time));
        }
    }
    return free;
}

// Time in which the pair cannot use up a gap, from speeds along its normal; where `isBetween` is
// not set, the greatest speed counts instead.
double Encounter::FindFreeTime(const VEQDynNarrowPhase::Gap& gap, double from) const {
    const double left = 1.0 - from;
    const auto measureApproach = [&](double time) {
        if (!gap.isBetween) return time * fastest_;
        return time * FromImplDistance(factory_, wayOfA_.GetFastest(-gap.normal, from, from + time) +
                                                     wayOfB_.GetFastest(gap.normal, from, from + time));
    };
    const double approach = measureApproach(left);
    if (approach <= gap.distance) return left;
    constexpr double precise = 1.5;
    // Holds at once, since the speed bound for a shorter time is no higher. The loop then tries to
    // lengthen it: with 1 left, a gap of 0.2 and an approach of 0.8 it begins at 0.25 and tries
    // 0.5 next.
    double free = left * gap.distance / approach, tooLong = left;  // speeds are lower at first
    while (free > 0.0 && tooLong > precise * free) {
        const double between = std::sqrt(tooLong * free);
        (measureApproach(between) > gap.distance ? tooLong : free) = between;
    }
    return free;
}

// Looks after `touch` for a time deeper than `most`, then goes back to where the depth passes
// `most - slack_`; `latest` if there is none. It divides by `fastest_`, which must be above zero.
double Encounter::FindDeeper(double touch, double latest, double most) {
    constexpr double mostLooks = 200.0;
    // Steps stay short against a thin wall, lest it be jumped, but may grow to a 200th of the step
    // at least, to limit the number of looks.
    const double longest = std::max(0.5 * FromImplDistance(factory_, GetHalfWall(a_, b_)) / fastest_, 1.0 / mostLooks);
    double step = slack_ / fastest_;
    for (double before = touch; before < latest; step = std::min(2.0 * step, longest)) {
        const double after = std::min(before + step, latest);
        if (MayBeDeeper(after, most) && MeasureDepth(after) > most) return Divide(before, after, most - slack_);
        before = after;
    }
    return latest;
}

// The depth at `after` stays above `depth` all along, so the answer is on the deep side; eight
// halvings leave 1/256 of the interval.
double Encounter::Divide(double before, double after, double depth) {
    constexpr int nbHalves = 8;
    constexpr double near = 0.1;
    for (int i = 0; i < nbHalves; ++i) {
        const double between = 0.5 * (before + after), depthThere = MeasureDepth(between);
        (depthThere > depth ? after : before) = between;
        if (depthThere > depth && depthThere < depth + near * slack_) break;
    }
    return after;
}

// How far apart the point of contact moves if both bodies go from `time` to `otherTime`; negative
// if they come closer.
double Encounter::MeasureParting(const VEQDynCDContact& contact, double time, double otherTime) const {
    const VEQTYV3Point point = ToImplDistanceVector(factory_, contact.point);
    double apart = 0.0;
    for (const auto& [way, side] : {std::pair(&wayOfA_, 1.0), std::pair(&wayOfB_, -1.0)}) {
        // A ball looks the same however it turns.
        const bool isBall = (way == &wayOfA_ ? a_.GetShape() : b_.GetShape())->GetKind() == eSphere;
        const VEQTYV3Vector moved =
            isBall ? way->GetPlacement(otherTime).GetVector() - way->GetPlacement(time).GetVector()
                   : way->GetPlacement(otherTime) * (way->GetPlacement(time).Inverse() * point) - point;
        apart += side * Dot(moved, contact.normal);
    }
    return apart;
}

// Carries the places on A and B where the contact is now to that other time, by the motion of the
// body they belong to. Unmoved bodies give back the depth itself, and a gap comes out negative.
double Encounter::Then::MeasureDepth(const VEQDynCDContact& contact) const {
    const VEQTYV3Point onA = contact.point - contact.depth * contact.normal, onB = contact.point;
    return Dot(b * (intoB * onB) - a * (intoA * onA), contact.normal);
}

// Measures how deep the contacts were when the step began, in the order of `found_`. Neighbours
// there with the same parts are judged together.
void Encounter::FindFormerDepths(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b) {
    const auto getParts = [this](const VEQDynCDContact& contact) {
        return std::pair(GetContactPart(a_, contact.elementA), GetContactPart(b_, contact.elementB));
    };
    formerDepths_.clear();
    if (found_.empty()) return;
    const Then start = GoBack(a, b, 0.0);
    for (std::size_t first = 0, last = 0; first < found_.size(); first = last) {
        const auto parts = getParts(found_[first]);
        bool isClear = true;
        for (; last < found_.size() && getParts(found_[last]) == parts; ++last) {
            formerDepths_.push_back(start.MeasureDepth(found_[last]));
            isClear &= formerDepths_.back() <= std::max(GetKept(), 0.5 * found_[last].depth);
        }
        if (isClear) continue;
        const VEQDynCDContact any = found_[first];
        const double former =
            FindOnSideOfMeeting(GetPart(a_, parts.first), GetPart(b_, parts.second), a, b, any.normal);
        if (!onSide_.empty()) {
            for (VEQDynCDContact& contact : onSide_) {
                contact.elementA = any.elementA;
                contact.elementB = any.elementB;
            }
            // The contacts with the nearest way out give place to those on the side where the pair
            // met. Both lists are cut and filled alike, to stay in step, and `last` moves behind
            // the new ones.
            found_.erase(found_.begin() + first, found_.begin() + last);
            found_.insert(found_.begin() + first, onSide_.begin(), onSide_.end());
            last = first + onSide_.size();
            formerDepths_.resize(first);
            formerDepths_.resize(last, former);
        }
        // The former depth is endless if no meeting could be sought, which leaves the values
        // unchanged.
        for (std::size_t i = first; i < last; ++i)
            formerDepths_[i] = std::min(formerDepths_[i], former);
    }
}

// Finds from which side two convex parts came together. It returns their depth at the start of the
// step, 0 if they met later, and leaves contacts in `onSide_` only if that side differs from
// `shortest`.
double Encounter::FindOnSideOfMeeting(const Part& partA, const Part& partB, const VEQDynNarrowPhase::Operand& a,
                                      const VEQDynNarrowPhase::Operand& b, const VEQTYV3Vector& shortest) {
    constexpr double sameSide = 0.7;  // cosine
    onSide_.clear();
    if (!partA.shape || !partB.shape || !partA.shape->IsConvex() || !partB.shape->IsConvex()) return HUGE_VAL;
    // Overwrites the speed and slack of the whole pair, on which FindTouch depends.
    fastest_ = FromImplDistance(factory_, BodyWay::GetFastest(wayOfA_, wayOfB_));
    slack_ = GetSlack();
    if (!(fastest_ > 0.0) || !std::isfinite(fastest_)) return HUGE_VAL;
    const double met = FindTouch(1.0, partA, partB);
    const VEQDynNarrowPhase::Operand thenA = Place(partA, wayOfA_, met), thenB = Place(partB, wayOfB_, met);
    const Side meeting = FindSide(thenA, thenB, slack_);
    const double former = met == 0.0 ? meeting.depth : 0.0;
    const auto place = [](const Part& part, const VEQDynNarrowPhase::Operand& whole) {
        return part.shape == whole.shape ? whole
                                         : VEQDynNarrowPhase::Operand{part.shape, whole.placement * part.placement};
    };
    VEQDynNarrowPhase::Operand nowA = place(partA, a), nowB = place(partB, b);
    VEQTYV3Vector side;
    double out = HUGE_VAL;
    for (const auto& [then, now] : {std::pair(&thenA, &nowA), std::pair(&thenB, &nowB)}) {  // it has turned with one
        const VEQTYV3Vector turned =
            now->placement.GetMatrix() * then->placement.GetMatrix().MultTranspose(meeting.normal);
        // The normal of the meeting has turned with A or with B; the one along which they overlap
        // less is taken.
        const double overlap = -MeasureGapAlong(turned, nowA, nowB);
        if (overlap < out) side = turned, out = overlap;
    }
    onSide_.clear();
    if (side == VEQTYV3Vector() || Dot(side, shortest) > sameSide) return former;
    // Leaves just the slack as overlap, so that the contact search sees this side. Of 0.5 overlap
    // and 0.1 slack A goes out by 0.4; a depth of 0.1 found there becomes 0.5 again below.
    out = std::max(out - slack_, 0.0);
    nowA.placement = {nowA.placement.GetVector() + out * side, nowA.placement.GetMatrix()};
    narrowPhase_.ComputePair(nowA, nowB, &onSide_);
    std::erase_if(onSide_, [&](const auto& contact) { return Dot(contact.normal, side) < sameSide; });
    for (VEQDynCDContact& contact : onSide_)
        contact.depth += out * Dot(contact.normal, side);
    return former;
}

bool Encounter::StayInEachOther(double met) {
    // Comes before the depth at 1, which leaves the contacts of the end in `found_` for the lines
    // below.
    const double first = MeasureDepth(met);
    if (!(MeasureDepth(1.0) > 0.0)) return false;
    const VEQDynCDContact& last = FindDeepest();
    if (mayGoFar_ && last.depth > GetShallow()) return false;
    const double come = FromImplDistance(factory_, MeasureParting(last, 1.0, met));
    // Depth that the motion does not explain has to be less than half. At 0.3 deep now, 0.05 at
    // `met` and 0.2 come since, 0.05 is left, and they stay.
    return last.depth - first - come < 0.5 * last.depth;
}

double Encounter::GetShallow() const {
    const auto yields = [](const VEQDynPhysical* body) {
        return body && body->IsActive() && !body->GetMotionNotes().mayGoFar;
    };
    const VEQDynWorld* world = a_.GetWorld();
    if (!world || !(yields(&a_) || yields(b_.AsPhysical()))) return 0.0;
    // For steps of 0.01 and gravity of 9.81 this is 2 * 0.0001 * 9.81, about 0.002; half the
    // thickness limits it below.
    const double h = detector_.GetSimulation().GetWholeStep(), deepest = 2.0 * h * h * world->GetGravity().Norm();
    return std::min(FromImplDistance(factory_, deepest), 0.5 * thickness_);
}

double Encounter::GetPassable() const {
    const VEQDynPhysical* other = b_.AsPhysical();
    const auto measureFall = [](const VEQDynPhysical* body) {
        return body && body->IsActive() && !IsLed(*body) ? body->GetMotionNotes().wayByLoads.Norm() : 0.0;
    };
    const double fall = measureFall(&a_) + measureFall(other);
    const double deepest = std::max(areHeld_ ? 0.5 * a_.GetHalfThickness() : 0.0, 2.0 * fall);
    return std::min(FromImplDistance(factory_, deepest), thickness_);
}

bool Encounter::SlideOn(double touch) const {
    if (found_.empty() || !a_.GetShape()->IsConvex() || !b_.GetShape()->IsConvex()) return false;
    const VEQDynCDContact& deepest = FindDeepest();
    const double room = (areThrown_ ? GetPassable() : GetHalfThickness()) - deepest.depth;
    // Takes the room left as a gap: if the closing speed along the deepest normal cannot use it up
    // by the end, nobody is stopped. The exact comparison works because FindFreeTime then returns
    // 1 - `touch` itself.
    return room > 0.0 && FindFreeTime({room, deepest.normal, true}, touch) == 1.0 - touch;
}

bool Encounter::GoThrough(const VEQDynCDContact& contact, double time) const {
    constexpr double moment = 1e-3;
    double apart = areHeld_ ? 0.0 : MeasureParting(contact, time, time + moment);
    const VEQTYV3Vector wayOfA = wayOfA_.GetCentre(time + moment) - wayOfA_.GetCentre(time),
                        wayOfB = wayOfB_.GetCentre(time + moment) - wayOfB_.GetCentre(time);
    apart = std::min(apart, Dot(wayOfA - wayOfB, contact.normal));
    const double nearer = std::max(0.0, -apart) / moment;
    // The speed over a thousandth of the step is drawn out to the end: 0.1 deep at half time,
    // coming nearer by 0.6 per step, makes 0.4.
    return contact.depth + FromImplDistance(factory_, (1.0 - time) * nearer) > GetPassable();
}

bool Encounter::MayBeDeeper(double time, double depth) const {
    if (wayOut_ == VEQTYV3Vector()) return true;
    const VEQDynNarrowPhase::Operand a = Place(a_, wayOfA_, time), b = Place(b_, wayOfB_, time);
    const VEQTYV3Vector ways[] = {a.placement * wayOutFromA_, b.placement * wayOutFromB_, wayOut_};
    // The depth is the shortest way out, so a single direction with less overlap rules a greater
    // depth out. The last way out is tried as carried by A, by B and unturned.
    return std::ranges::all_of(ways, [&](const auto& way) { return -MeasureGapAlong(way, a, b) > depth; });
}

void Encounter::FindContacts(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b) {
    found_.clear();
    narrowPhase_.ComputePair(a, b, &found_);
    if (a.shape->IsConvex() && b.shape->IsConvex()) {
        // Just for convex pairs, where one direction parts the whole bodies; without contact it is
        // that of the gap.
        wayOut_ = found_.empty() ? narrowPhase_.GetGapDirection() : FindDeepest().normal;
        wayOutFromA_ = a.placement.GetMatrix().MultTranspose(wayOut_);
        wayOutFromB_ = b.placement.GetMatrix().MultTranspose(wayOut_);
    }
}

double Encounter::MeasureDepth(double time, bool goThrough) {
    FindContacts(Place(a_, wayOfA_, time), Place(b_, wayOfB_, time));
    return MeasureFound(time, goThrough);
}

double Encounter::MeasureFound(double time, bool goThrough) {
    double deepest = -HUGE_VAL;
    for (std::size_t i = 0; i < found_.size(); ++i) {
        const VEQDynCDContact& contact = found_[i];
        if (!(contact.depth > deepest) || (goThrough && !GoThrough(contact, time)) || !Pushes(contact)) continue;
        deepest = contact.depth;
        deepestThatPushes_ = i;
    }
    // Without any contact that counts this is minus infinity and `deepestThatPushes_` keeps an old
    // place, so callers have to look at the depth first.
    return deepest;
}

bool Encounter::Pushes(const VEQDynCDContact& contact) {
    const VEQDynContactLaw law = VEQDynContactLaw::Find(a_, contact.elementA, b_, contact.elementB);
    if (detector_.IsIgnored(law.type) || law.type == CollisionNoReaction) return false;
    // Made on first need and kept for the other contacts of the pair.
    if (!joints_) joints_.emplace(a_, *b_.AsPhysical());
    if (joints_->IsEmpty()) return true;
    VEQDynContactData data;
    detector_.Convert(contact, data);
    // The joints judge a response, not a contact, hence the conversion. No response counts as no
    // push.
    const VEQDynRef<VEQDynCollision> response = detector_.MakeResponse(a_, b_, data);
    return response && !joints_->Prevent(*response);
}
