#pragma once

#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "Collision/VEQDynCollisionDetection.h"
#include "Solvers/Meetings/BodyWay.h"
#include "Solvers/Meetings/Encounter.h"
#include "Solvers/Meetings/StepContacts.h"
#include "Support/SharedFindings.h"

/// Who looks back on his way in the last step, and whom he may have met there. They go by their numbers here.
class Travellers {
public:
    struct Traveller {
        VEQDynCollidable* collidable;
        bool looksBack = false;
        bool isStray = false;            // those who look back only see strays among themselves, and all others
        bool mayGoFar = false;           // by loads
        bool isPressed = false;          // touches others that move
        bool goesOn = false;             // likewise, and is too slow to pass anybody: he does not stop
        int rank = 0;                    // in the order of the sweep; others come later
        double left = 1.0;               // of the step, if he has been stopped before
        int met = -1;                    // who has ended his way
        std::unique_ptr<BodyWay> way{};  // once it is asked for: of many nobody does
        double size = 0.0;               // likewise: see `MeasureSize`

        VEQDynPhysical& GetBody() const { return *collidable->AsPhysical(); }
        /// Whether he looks back, and nobody would press on into him if he stopped.
        bool IsFree() const { return looksBack && !isPressed; }
    };
    using Pair = std::pair<int, int>;

    Travellers(VEQDynCollisionDetection& detector, const StepContacts& contacts)
        : detector_(detector), contacts_(contacts) {}

    /// Forgets all. Those who are thrown look for where they have gone on into others in a step that holds. The ends
    /// tell when mechanisms stop, by numbers in the detector; without any, all have gone their whole ways.
    void Begin(bool areThrown, bool areSteady, std::span<const double> ends = {});
    void LookBack(VEQDynPhysical& body, bool isStray, bool mayGoFar);
    /// Those who fly together, as rain does, only meet each other where one of them has been stopped.
    void LookBack(std::span<VEQDynPhysical* const> fast);
    /// Once all do who look back: who may have met among themselves, and with others who count.
    void FindNeighbours(bool (*counts)(const VEQDynCollidable& other));
    /// Each with one who looks back first. The caller may leave some out.
    std::vector<Pair>& GetNeighbours() { return neighbours_; }

    int GetNb() const { return static_cast<int>(travellers_.size()); }
    Traveller& operator[](int traveller) { return travellers_[traveller]; }
    const Traveller& operator[](int traveller) const { return travellers_[traveller]; }
    /// With his way.
    Traveller& Ask(int traveller);
    /// His number; −1: he is none yet.
    int Find(const VEQDynCollidable& collidable) const { return numbers_[collidable.detectorIndex]; }
    /// Likewise; he becomes one.
    int Add(VEQDynCollidable& collidable);
    Encounter Meet(int a, int b, int thread = 0);

    /// Two who will meet, if neither meets somebody else before.
    struct Meeting {
        double time;
        int a, b;
        double ends[2];  // of their ways, as far as these were known
    };
    void Expect(double time, int a, int b);
    bool IsAnyExpected() const { return !expected_.empty(); }
    Meeting TakeFirst();
    bool IsStillExpected(const Meeting& meeting) {
        return Ask(meeting.a).way->GetEnd() == meeting.ends[0] && Ask(meeting.b).way->GetEnd() == meeting.ends[1];
    }

    double GetStep() const { return step_; }
    WayBounds GetBounds(int traveller, bool withWay = true) const {
        return {*travellers_[traveller].collidable, step_, directions_, withWay};
    }
    /// Of those near them who do not look back.
    std::span<const WayBounds> GetOthers() const { return others_; }
    /// Calls `visit` with those who look back, and may have been there.
    template <class Visit>
    void VisitNear(const WayBounds& bounds, const Visit& visit) {
        sweep_.VisitNear(bounds, [&](const WayBounds& one) {
            if (!detector_.IsIgnored(*one.collidable, *bounds.collidable)) visit(Find(one));
        });
    }
    /// Each of those who have been put elsewhere, with everybody who is near him there.
    const std::vector<Pair>& FindNear(SortedWays& moved);
    /// Likewise, with those alone who do not look back.
    const std::vector<Pair>& FindOthersNear(SortedWays& moved);

private:
    struct Newcomer {
        WayBounds bounds;
        bool isStray, mayGoFar, isPressed, goesOn;
    };
    int Find(const WayBounds& bounds) const { return numbers_[bounds.number]; }
    Newcomer Look(VEQDynPhysical& body, bool isStray, bool mayGoFar) const;
    void Add(const Newcomer& newcomer);
    void FindPairs();
    void AddOthersNear(SortedWays& moved, std::vector<Pair>& near);

    VEQDynCollisionDetection& detector_;
    const StepContacts& contacts_;
    double step_ = 0.0;
    bool areThrown_ = false, areSteady_ = false;
    std::span<const double> ends_;
    std::span<const VEQTYV3Vector> directions_;
    std::vector<Traveller> travellers_;
    std::vector<std::unique_ptr<BodyWay>> formerWays_;  // whose memory the next ones take
    std::vector<int> numbers_;                          // of the collidables among them; −1: none
    SortedWays sweep_;            // of those who look back, along the axis on which they are spread out most
    int axis_ = 0;                // this one
    std::vector<char> areStray_;  // in that order
    std::vector<WayBounds> others_;
    std::vector<Pair> neighbours_, near_;
    std::vector<Meeting> expected_;        // as `std::push_heap` puts them: the first one is on top
    std::vector<Encounter::Notes> notes_;  // of each thread
    // Work space
    SharedFindings<Newcomer> newcomers_;
    SharedFindings<WayBounds> boundsFound_;
    SharedFindings<Pair> pairsFound_;
};
