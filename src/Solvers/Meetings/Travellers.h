#pragma once

#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "Collision/VEQDynCollisionDetection.h"
#include "Solvers/Meetings/BodyWay.h"
#include "Solvers/Meetings/Encounter.h"
#include "Solvers/Meetings/StepContacts.h"

/// Who looks back on his way in the last step, and whom he may have met there. They go by their numbers here.
class Travellers {
public:
    struct Traveller {
        VEQDynCollidable* collidable;
        bool looksBack = false;
        bool isStray = false;          // those who look back only see strays among themselves, and all others
        bool mayGoFar = false;         // by loads
        bool isPressed = false;        // touches others that move
        bool goesOn = false;           // likewise, and is too slow to pass anybody: he does not stop
        int rank = 0;                  // in the order of the sweep; others come later
        double left = 1.0;             // of the step, if he has been stopped before
        int met = -1;                  // who has ended his way
        std::optional<BodyWay> way{};  // once it is asked for
        double size = 0.0;             // likewise: see `MeasureSize`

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
            if (!detector_.IsIgnored(*one.collidable, *bounds.collidable)) visit(Find(*one.collidable));
        });
    }
    /// Calls `visit` with those who have been put elsewhere, and those who do not look back near them.
    template <class Visit>
    void VisitOthersNear(SortedWays& moved, const Visit& visit) {
        if (moved.IsEmpty()) return;
        moved.Sort(axis_);
        const WayBounds all = moved.GetWhole();
        for (const WayBounds& other : others_) {
            if (!other.Overlap(all)) continue;
            moved.VisitNear(other, [&](const WayBounds& one) {
                if (one.collidable != other.collidable && !detector_.IsIgnored(*one.collidable, *other.collidable))
                    visit(Find(*one.collidable), Add(*other.collidable));
            });
        }
    }

private:
    void FindPairs();

    VEQDynCollisionDetection& detector_;
    const StepContacts& contacts_;
    double step_ = 0.0;
    bool areThrown_ = false, areSteady_ = false;
    std::span<const double> ends_;
    std::span<const VEQTYV3Vector> directions_;
    std::vector<Traveller> travellers_;
    std::vector<int> numbers_;    // of the collidables among them; −1: none
    SortedWays sweep_;            // of those who look back, along the axis on which they are spread out most
    int axis_ = 0;                // this one
    std::vector<char> areStray_;  // in that order
    std::vector<WayBounds> others_;
    std::vector<Pair> neighbours_;
    std::vector<Meeting> expected_;        // as `std::push_heap` puts them: the first one is on top
    std::vector<Encounter::Notes> notes_;  // of each thread
};
