#pragma once

#include <optional>
#include <span>
#include <vector>

#include "Collision/VEQDynCDContact.h"
#include "Collision/VEQDynCollisionDetection.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Model/LastWay.h"
#include "Solvers/Meetings/BodyWay.h"
#include "Solvers/Meetings/Encounter.h"
#include "Solvers/Meetings/HeldPlaces.h"
#include "Support/DisjointSets.h"

class VEQDynMotionSolverImp;

/// Looks back on the ways that bodies have gone in a step: contacts are only found where they touch when it begins.
///
/// `FindFirst` tells when a step should have ended, because bodies have gone through each other in it. Once a step
/// holds, `Settle` puts them to where the next one is to begin, in this order:
/// - `FindMet` finds out which mechanisms will go back to where they have met others, so that loose ones stop there.
/// - `StopThrown` puts loose bodies back to where they have met others, in the order of time; slow ones then get out of
///   each other by the least way (`HeldPlaces`).
/// - The mechanisms go back, and `FindSunk` tells where they still have to get out of others. Their solver sees to
/// both.
/// - `StopAtSunk` stops loose bodies that have gone on into them.
class Meetings {
public:
    explicit Meetings(VEQDynCollisionDetection& detector) : detector_(detector) {}

    /// Looks back on the step that has just been taken, after its contacts were looked for: these bodies may have gone
    /// through others. Returns after which share of the step the first two have met, and gone on; 1 for none. It is a
    /// guess from where they stand now, by the speeds that loads or, for steady ways, blows would have given them.
    double FindFirst(const FarGone& bodies, bool areSteady);

    /// Once that step holds: puts all that have moved to where the next one is to begin. Mechanisms only go back where
    /// nobody has met their contacts as events on the way.
    void Settle(VEQDynMotionSolverImp& solver, bool mayMechanismsGoBack);

private:
    /// Loose bodies may have gone on into others, or passed them without ever touching them. Puts them back to where
    /// they have met; the next step begins with the blow.
    void StopThrown(std::span<VEQDynPhysical* const> moved);
    /// The same for mechanisms that have met each other, or loose bodies: finds out where they were then. Comes before
    /// `StopThrown`, and holds until the next call.
    const std::vector<WayBack>& FindMet(std::span<VEQDynPhysical* const> moved);
    /// The same for bodies that joints hold: finds out where these have to get out of others. Holds until the next
    /// call.
    const std::vector<SunkPlace>& FindSunk(std::span<VEQDynPhysical* const> moved);
    /// Measures the places of one of these pairs anew, once the bodies have moved.
    void MeasurePlaces(int pair, std::vector<SunkPlace>& places);
    /// Once they have got out: stops loose bodies that have gone on into them, as `StopThrown` does.
    void StopAtSunk(std::span<VEQDynPhysical* const> moved);

    struct Traveller {
        VEQDynCollidable* collidable;
        bool looksBack;
        bool isStray;                  // those who look back only see strays among themselves, and all others
        bool isDriven;                 // by loads
        bool isPressed;                // touches others that move
        bool goesOn;                   // likewise, and is too slow to pass anybody: he does not stop
        std::optional<BodyWay> way{};  // once it is asked for
        double size = 0.0;             // likewise; see `MeasureSize`
        int met = -1;                  // who has ended it
        int carrier = -1;              // mechanism that has come to him there, and taken him along
        double carried = 1.0;          // since that time
        bool isBack = false;           // where they have met
        bool isCarried = false;        // from there, by whoever has gone on
        double left = 1.0;             // of the step, once he has been stopped
        int held = -1;                 // his number among the held ones, if he is one
        double late = 0.0;             // for so long he has gone on after he has met another one in flight
        int rank = 0;                  // in the order of the sweep; others come later

        /// Whether he looks back, and nobody would press on into him if he stopped.
        bool IsFree() const { return looksBack && !isPressed; }
    };
    /// Of two travellers, of whom the first looks back.
    struct Meeting {
        double time;
        int a, b;
        double ends[2];  // of their ways, as far as these were known
    };

    /// Two travellers who may be so, but not through.
    struct InEachOther {
        std::pair<int, int> ranks;
        int a, b;
    };
    /// Who may get out of others.
    struct Pushed {
        int traveller;
        VEQDynTwist seen{};  // his way, when others have last looked out for him
    };

    /// Bodies that move and touch each other, maybe by others.
    struct Heap {
        int nbBodies = 0;
        bool hasMachine = false;    // some of them go along joints, which do not hold them on the ground
        bool isPushedHard = false;  // some of them are, and may press all others together
    };
    struct Touching {
        std::pair<int, int> pair;  // of collidables
        VEQTYV3Vector normal;      // of one of their contacts, towards the first one
        VEQTYV3Point place;        // where that was
        double depth;              // of the deepest one
        bool isSpring;             // a force law lets them get into each other
        bool hasPushed;            // in the step
    };
    /// Bodies that joints hold together.
    struct Mechanism {
        static constexpr int nobody = -1, several = -2;
        double end = 1.0;       // when its party has met somebody; 1: it has not. Only the first one of a party knows
        bool goesOn = false;    // likewise: whatever it meets
        double heaviest = 0.0;  // likewise: mass of its heaviest body
        double mass = 0.0;      // likewise, of all
        bool isDriven = false;  // by a motor or a hand
        bool hasLinks = false;  // several bodies
        int pushedBy = nobody;  // mechanism that has done so in the step, also across a gap

        bool IsPushedByOthers(int than) const { return pushedBy != nobody && pushedBy != than; }
    };
    /// Of a traveller whom joints hold, and one that does not move or is of the same island. In implementation units.
    struct SunkPair {
        int a, b;
        VEQTYV3Vector normal;  // towards A
        double nearer;         // so far away they may have to look out for each other
        double kept;           // so deep they may stay; in the host's units
        bool yields;           // B
    };

    void Begin(bool areThrown, bool areSteady);
    void LookBack(VEQDynPhysical& body, bool isStray, bool isDriven);
    void LookBack(std::span<VEQDynPhysical* const> fast);
    void FindNeighbours(bool (*counts)(const VEQDynCollidable& other));
    template <class Visit>
    void VisitNear(const WayBounds& bounds, Visit visit);
    int FindPlace(VEQDynCollidable& collidable);
    Traveller& Ask(int traveller);
    Encounter Meet(int a, int b, int thread = 0);
    void Expect(int a, int b);
    void ExpectAt(double time, int a, int b);
    Meeting TakeFirst();
    /// Whether neither of them has met somebody else before.
    bool IsStillExpected(const Meeting& meeting) {
        return Ask(meeting.a).way->GetEnd() == meeting.ends[0] && Ask(meeting.b).way->GetEnd() == meeting.ends[1];
    }
    void FindTouching();
    void FindTied();
    bool GatherJointed(std::span<VEQDynPhysical* const> moved);
    void FindPairs();
    void FindWaysBack(std::span<VEQDynPhysical* const> moved);
    void FindMechanisms(std::span<VEQDynPhysical* const> moved);
    bool FindParties();
    void FindWhoGoesOn();
    void LetPushedGoOn();
    void ExpectOfMechanisms(int a, int b);
    bool HaveMechanismsPushed(int a, int b);
    void FindLooseToGoBack();
    void StopParty(int party, double time);
    bool MayStopAt(const VEQDynPhysical& mechanism, const VEQDynPhysical& loose);
    bool IsAnyBehind(const VEQDynPhysical& mechanism, const VEQDynPhysical& loose);
    void SortAll();
    void FindRunInto();
    /// Whether it belongs to a mechanism that has got out of others since the step was taken.
    bool HasGotOut(const VEQDynCollidable& body) {
        return !haveGotOut_.empty() && haveGotOut_[tied_.Find(body.detectorIndex)];
    }
    double GetEndOfMechanism(const VEQDynCollidable& collidable);
    bool GoesBack(const VEQDynCollidable& collidable) { return GetEndOfMechanism(collidable) < 1.0; }
    /// Its number in the arrays of mechanisms.
    int GetMechanism(int traveller) { return tied_.Find(travellers_[traveller].collidable->detectorIndex); }
    /// Likewise, of the first one of his party.
    int GetParty(int traveller) { return together_.Find(travellers_[traveller].collidable->detectorIndex); }
    bool IsHeldOnGround(const VEQDynCollidable& body);
    bool IsPressed(const VEQDynPhysical& body) const;
    bool AreTied(const VEQDynCollidable& a, const VEQDynCollidable& b);
    bool HasOthersBehind(const VEQDynPhysical& body, const VEQTYV3Vector& way, const VEQDynPhysical* by);
    bool IsGroundBehind(const VEQDynPhysical& body, const VEQTYV3Vector& way) const;
    const Touching* FindTouching(const VEQDynCollidable& a, const VEQDynCollidable& b) const;
    const Heap& GetHeap(const VEQDynCollidable& collidable);
    bool ArePressedTogether(const VEQDynCollidable& a, const VEQDynCollidable& b);
    bool HaveStayedOutside(const VEQDynPhysical& a, const VEQDynCollidable& b) const;
    void LetGetApart(int a, int b);
    bool IsHeldAgainst(const VEQDynPhysical& body, const VEQDynPhysical& other) const;
    void StopAt(double time, int traveller, int met);
    void FindCarriers();
    VEQTYV3Vector GetFurtherTurn(const Traveller& one, double since) const;
    VEQTYVTransformation TakeAlong(const VEQTYVTransformation& placement, const Traveller& by, double since) const;
    void PutBack(Traveller& one);
    void StopCarried();
    void GetApart();
    void LetGoBackInFlight();
    void FindHolds(bool arePushed);
    void NoteInEachOther(int a, int b);
    int AddHeld(int traveller, int met);
    double MeasureHeaviestToPress(const VEQDynPhysical& body);
    bool MayReach(int a, int b) const;
    template <class Visit>
    void VisitOthersNearPushed(Visit visit);
    void FindPushed();
    void GoOut();
    double NoteSunk(int a, int b);
    static bool TouchAtJoint(VEQDynPhysical& a, VEQDynPhysical& b, const VEQTYV3Point& point,
                             const VEQTYV3Vector& normal);
    /// Whether he looks back, and nobody has stopped him yet.
    bool MayStop(int traveller) const {
        return travellers_[traveller].looksBack && !travellers_[traveller].goesOn && travellers_[traveller].met < 0;
    }

    VEQDynCollisionDetection& detector_;
    double step_ = 0.0;
    bool areSteady_ = false, areThrown_ = false;
    std::span<const VEQTYV3Vector> directions_;
    std::vector<Traveller> travellers_;
    std::vector<int> places_;        // of the collidables among them; -1: none
    SortedWays sweep_;               // of those who look back, along the axis on which they are spread out most
    int axis_ = 0;                   // this one
    SortedWays all_;                 // along it, once somebody asks
    std::vector<WayBounds> others_;  // who do not look back, near them
    std::vector<std::pair<int, int>> neighbours_;      // travellers whose ways may cross
    std::vector<Touching> touching_;                   // in order
    std::vector<char> arePressed_;                     // likewise: others that move touch them, or a spring pushes them
    std::vector<char> doGlide_;                        // likewise: over ground that does not move, straight on
    DisjointSets tied_;                                // collidables that move, by joints
    DisjointSets together_;                            // the same with loose ones that they push: parties
    DisjointSets pushedAlong_;                         // parties that have gone on together
    std::vector<char> areHeldOnGround_;                // by the smallest number of such a set, once somebody asks
    std::vector<Mechanism> mechanisms_;                // likewise
    std::vector<std::pair<int, int>> pairsOfParties_;  // in order: a party, and a pair of neighbours it is in
    std::vector<std::pair<int, int>> pushing_;         // mechanisms that have pushed each other in the step, in order
    std::vector<WayBack> waysBack_;
    /// A loose one that stops where it has met a mechanism, as that does.
    struct MetLoose {
        VEQDynPhysical *body, *mechanism;
        double time;
    };
    std::vector<MetLoose> metLoose_;
    std::vector<VEQDynPhysical*> runInto_;  // other loose ones, by a mechanism that goes on
    std::vector<int> loaded_;               // who presses a far lighter one, or is pressed so
    DisjointSets inHeap_;                   // collidables that move and touch each other
    std::vector<Heap> heaps_;               // by the smallest number in it
    std::vector<Meeting> expected_;         // as `std::push_heap` puts them: the first one is on top
    std::vector<int> stopped_;              // travellers, one after the other
    std::vector<InEachOther> inEachOther_;
    HeldPlaces held_;
    std::vector<Pushed> areHeld_;  // by their numbers there
    SortedWays pushed_;
    std::vector<VEQDynPhysical*> thrown_;
    std::vector<SunkPair> sunkPairs_;
    std::vector<SunkPlace> sunk_;
    std::vector<double> leftOfStep_;       // of the collidables, once they have been stopped
    std::vector<char> haveGotOut_;         // by the smallest number in `tied_`: mechanisms; empty but in `StopAtSunk`
    std::vector<Encounter::Notes> notes_;  // of each thread
    std::vector<Encounter::Hold> holds_;   // of those in each other
};
