#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "Collision/VEQDynCDContact.h"
#include "Collision/VEQDynCollisionDetection.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Frame/UnitScaling.h"
#include "Joint/PairJoints.h"
#include "Solvers/Meetings/BodyWay.h"
#include "Solvers/Meetings/HeldPlaces.h"
#include "Solvers/Meetings/MeetingRules.h"

/// Two bodies on their ways. Lengths are those of the host, times shares of the step.
class Encounter {
public:
    /// What two find out on the way: it takes no new memory for each.
    struct Notes {
        std::vector<VEQDynCDContact> found, onSide;
        std::vector<VEQDynNarrowPhase::Gap> gaps;  // of all parts, as measured last
        std::vector<double> formerDepths;          // of those found last, when the step began
    };
    struct Traveller {
        VEQDynCollidable& collidable;
        const BodyWay& way;
        double size;    // diameter; 0 for an unbounded one
        bool mayGoFar;  // by loads
        bool isFree;    // nobody would press on into him if he stopped
    };
    Encounter(VEQDynCollisionDetection& detector, VEQDynNarrowPhase& narrowPhase, const Traveller& a,
              const Traveller& b, bool areThrown, Notes& notes);

    /// When the two have met, if one has then gone on into the other; else the latest time.
    double FindTime(double latest);

    /// When one who comes flying has met the ground, if he then gets deeper into it than the next step may find him,
    /// and than he may stay there (in implementation units); else 1. None: in the end he is not in it. He cannot have
    /// passed it.
    std::optional<double> FindLanding(double shallow);

    /// In implementation units.
    struct Overlap {
        VEQTYV3Vector normal;  // towards A
        VEQTYV3Point point;
        double depth;  // more than the next step may find
    };
    /// Where one is deeper in the other one in the end than the next step may find it.
    std::optional<Overlap> FindOverlap(bool isAny = false);

    /// So deep they may stay. Who lands on a side goes on to touch with all of it, although the blow leaves him turning
    /// a little: so piles stand on which boxes are dropped. Balls hand on a blow the better, the less deep they are.
    double GetKept() const;

    /// Where the two are nearest to each other at some time: from B towards A. Zero where they are not that near.
    struct Side {
        VEQTYV3Vector normal;
        double depth = 0.0;
    };
    Side FindSide(double time, double reach) {
        return FindSide(Place(a_, wayOfA_, time), Place(b_, wayOfB_, time), reach);
    }
    Side FindSide(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b, double reach);

    /// Such a share of a way of A, as seen by B, takes it back to where they just touch: about as much as that one.
    /// They have turned on since they have met.
    double FindShareBack(const VEQTYV3Vector& way, double share);

    /// When two that joints hold have met, if they have come deeper into each other than the next step may find them,
    /// or through; else 1. Those whom the step has missed, although they were that near when it began, or had gone back
    /// for a blow, get a little deeper: they would meet there again and again. Where joints link several bodies, these
    /// have stood a little beside the ways on which we look back.
    double FindMeetingOfMechanisms(bool mayHavePassed, bool haveTouched, bool haveLinks, bool haveMissed);

    /// All places where they are in each other on that side, or nearly, as if they had come so much nearer: to turn out
    /// of one must not lead into the next one.
    const std::vector<VEQDynCDContact>& FindPlaces(const VEQTYV3Vector& normal, double nearer);

    /// What holds two that may be in each other.
    struct Hold {
        bool areLoaded = false;
        double shallow = 0.0;  // so deep they may stay in any case; in implementation units
        bool isNew = false;    // in place of what has held them before
        bool goesOn = false;   // they have to get out of each other
        std::vector<HeldPlaces::Place> places{};
    };
    /// Finds the places where they touch, as they stand now. If they have come in nowhere deeper than the next step may
    /// find them, only those are held whom others push there. Whom loads press together may be as deep as that takes
    /// them: they would come back in each step, and be thrown apart by that.
    void FindHold(const HeldPlaces& places, int a, int b, bool arePushed, Hold& hold);

private:
    /// Of a compound; of others, the whole.
    struct Part {
        const VEQDynShape* shape;
        VEQTYVTransformation placement{};  // in the body
        const VEQDynCollidable* carrier = nullptr;
    };
    /// Depth of those who have just met, as a share of the smaller diameter, and at most as one of a sheet's half
    /// thickness.
    static constexpr double meeting = 0.001, shallow = 0.1;
    double GetSlack() const;
    double GetShallowOnSide() const { return shallowOnSide * FromImplDistance(factory_, GetShorterSide(a_, b_)); }
    /// The contacts of the step hold those who have touched before, and let nobody deeper.
    double GetDeepest() const;

    /// Of the thicker one. Who gets no deeper into the other one is found by the next step: the middle of neither has
    /// gone through.
    double GetHalfThickness() const {
        return FromImplDistance(factory_, std::max(a_.GetHalfThickness(), b_.GetHalfThickness()));
    }

    VEQDynNarrowPhase::Operand Place(const VEQDynCollidable& collidable, const BodyWay& way, double time) const {
        return VEQDynNarrowPhase::Place(collidable, FromImplTransformation(factory_, way.GetPlacement(time)));
    }

    static Part GetPart(const VEQDynCollidable& collidable, int part);
    VEQDynNarrowPhase::Operand Place(const Part& part, const BodyWay& way, double time) const {
        return {part.shape, FromImplTransformation(factory_, way.GetPlacement(time)) * part.placement, 0, 0,
                part.carrier};
    }

    bool AreSolid() const { return HasSolidParts(*a_.GetShape()) && HasSolidParts(*b_.GetShape()); }

    /// Whether thrown ones never come near each other.
    bool AreHarmless() const;

    /// Whether the way is too short to bring them together from where they have begun.
    bool AreOutOfReach() const;

    /// Whether one is never through the other, nor deeper than the next step may find them. Between two looks nobody
    /// gets from one side to the other one.
    bool AreStillBeside();
    bool AreNearer(double time, double distance);
    bool AreDeeper(double time, double depth) { return !AreClearlyApart(time, -depth) && MeasureDepth(time) > depth; }

    static const VEQDynCDContact& FindDeepest(const std::vector<VEQDynCDContact>& contacts) {
        return *std::ranges::max_element(contacts, {}, &VEQDynCDContact::depth);
    }
    const VEQDynCDContact& FindDeepest() const { return FindDeepest(found_); }

    /// Whether a plane across the line between their centres has such a gap on both sides; negative: so much of them
    /// may reach across it.
    bool AreClearlyApart(double time, double gap) const;
    bool MayBeClearlyApart() const {
        return a_.GetShape()->IsConvex() && b_.GetShape()->IsConvex() && wayOfB_.GetReach() > 0.0;
    }
    static bool AreApartAlong(const VEQTYV3Vector& line, const VEQDynNarrowPhase::Operand& a,
                              const VEQDynNarrowPhase::Operand& b, double gap);

    /// When they first touch. While a plane lies between them, only what goes across it brings them together.
    double FindTouch(double latest) { return FindTouch(latest, GetPart(a_, -1), GetPart(b_, -1)); }
    double FindTouch(double latest, const Part& a, const Part& b);

    /// How long they surely need from there to close a gap.
    double FindFreeTime(const VEQDynNarrowPhase::Gap& gap, double from) const;

    /// The same for convex ones, who stay beside each other along a direction for as long as their farthest points do:
    /// these leave the straight way between two times by no more than their acceleration allows. The direction may turn
    /// with one of them, as the side of a box does.
    double FindTimeBeside(const VEQTYV3Vector& normal, double from, double latest, const Part& a, const Part& b) const;

    /// When they are nearly that deep in each other, if they get deeper; else the latest time.
    double FindDeeper(double touch, double latest, double most);

    /// The time between two others when they are about that deep in each other.
    double Divide(double before, double after, double depth);

    /// By how much farther the places that touch at one time are from each other at another one.
    double MeasureParting(const VEQDynCDContact& contact, double time, double otherTime) const;

    /// Tells how deep two places that touch now have been in each other at some time.
    struct Then {
        VEQTYVTransformation intoA, intoB;  // from where they are now
        VEQTYVTransformation a, b;          // where they were

        double MeasureDepth(const VEQDynCDContact& contact) const;
    };
    Then GoBack(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b, double time) const {
        return {a.placement.Inverse(), b.placement.Inverse(), Place(a_, wayOfA_, time).placement,
                Place(b_, wayOfB_, time).placement};
    }

    /// Of all places where they touch now. Who has gone far may be nearer to another side than to the one by which he
    /// has come in: he gets out by that.
    void FindFormerDepths(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b);

    /// Finds the places of two parts on the side on which they have met; none if the shortest way out leads there, too,
    /// or nobody knows. Returns how deep they were in each other when the step began.
    double FindOnSideOfMeeting(const Part& partA, const Part& partB, const VEQDynNarrowPhase::Operand& a,
                               const VEQDynNarrowPhase::Operand& b, const VEQTYV3Vector& shortest);

    /// Whether the shortest way out of each other is mostly the one that they have come since: the next step takes them
    /// back there, as it takes slower ones. Others have gone through each other, or to a middle.
    bool StayInEachOther(double met);

    /// Loads may press bodies so deep into each other where one of them yields in the next step: as whoever falls to
    /// the ground sinks in.
    double GetShallow() const;

    /// Thrown ones may be so deep in each other at the end of the step: the next one finds them, as it finds slower
    /// ones. The ends of what tips over fall up to twice as far as its weight takes it.
    double GetPassable() const;

    /// Whether two convex ones that have just touched go on along each other.
    bool SlideOn(double touch) const;

    /// Whether the rest of the step takes them through each other where they touch: as a whole, or by a turn. The
    /// contacts of the step have held the places of those who have touched before.
    bool GoThrough(const VEQDynCDContact& contact, double time) const;

    /// False where a way out like the shortest one that was found last is no longer: that is soon known of convex ones.
    /// It may have turned with one of them.
    bool MayBeDeeper(double time, double depth) const;

    void FindContacts(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b);

    /// Of the deepest contact that would push; −infinity without any.
    double MeasureDepth(double time) { return MeasureDepth(time, areThrown_); }
    double MeasureDepth(double time, bool goThrough);
    /// The same of what has been found for that time.
    double MeasureFound(double time, bool goThrough);

    bool Pushes(const VEQDynCDContact& contact);

    VEQDynCollisionDetection& detector_;
    TYVDynFactory& factory_;
    VEQDynNarrowPhase& narrowPhase_;
    VEQDynPhysical& a_;
    VEQDynCollidable& b_;
    const BodyWay &wayOfA_, &wayOfB_;
    double fastest_ = 0.0;  // once `FindTime` has asked
    double size_;           // of the smaller one
    double thickness_;      // half of it, of the thinner one that can move
    double slack_ = 0.0;
    VEQTYV3Vector wayOut_, wayOutFromA_, wayOutFromB_;  // of A, in the world's and either one's axes; 0: none is known
    bool areHeld_ = false;  // by contacts: they touched when the step began, and neither has been stopped since
    bool areThrown_;
    const bool mayGoFar_, arePressed_;
    std::optional<PairJoints> joints_;   // once somebody asks
    std::size_t deepestThatPushes_ = 0;  // of those found last
    std::vector<VEQDynCDContact>&found_, &onSide_;
    std::vector<VEQDynNarrowPhase::Gap>& gaps_;
    std::vector<double>& formerDepths_;
};
