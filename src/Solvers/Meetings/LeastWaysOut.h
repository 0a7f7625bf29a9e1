#pragma once

#include <utility>
#include <vector>

#include "Solvers/Meetings/HeldPlaces.h"
#include "Solvers/Meetings/MechanismMeetings.h"
#include "Solvers/Meetings/StepContacts.h"
#include "Solvers/Meetings/Travellers.h"
#include "Support/SharedFindings.h"

/// Lets travellers out of each other by the least way, as if they had been held where they have come in: a post that
/// tips over turns about its foot until it lies on the ground. They take along whoever is in their way, as a tray does
/// with what lies on it. They lose no time by that, so nobody hangs in the air, and go on as fast as they have come:
/// the next step begins with the blow.
///
/// - Two that have met in flight go back to that place instead.
/// - Whom loads press together, as a row of books between two hands, stay as deep in each other as that takes them.
class LeastWaysOut {
public:
    LeastWaysOut(VEQDynCollisionDetection& detector, StepContacts& contacts, MechanismMeetings& mechanisms,
                 Travellers& travellers)
        : detector_(detector), contacts_(contacts), mechanisms_(mechanisms), travellers_(travellers) {}

    void Begin() { pairs_.clear(); }
    /// Two who may be in each other, but not through. The first one looks back.
    void Note(int a, int b);
    void Go();

private:
    struct Pair {
        std::pair<int, int> ranks;
        int a, b;
    };
    /// Who may get out of others.
    struct Held {
        int traveller;
        double late = 0.0;   // for so long he has gone on after he has met another one in flight
        VEQDynTwist seen{};  // his way, when others have last looked out for him
    };

    void LetGoBackInFlight();
    void FindHolds(bool arePushed);
    /// His number among the held ones; −1: he is none.
    int GetNumber(int traveller) const {
        return traveller < static_cast<int>(numbers_.size()) ? numbers_[traveller] : -1;
    }
    int Add(int traveller, int met);
    VEQTYVTransformation GetPlacement(int traveller) const;
    bool PushEachOther(int a, int b) const;
    bool MayTouch(int a, int b) const;
    void FindPushed();
    void Displace();

    VEQDynCollisionDetection& detector_;
    StepContacts& contacts_;
    MechanismMeetings& mechanisms_;
    Travellers& travellers_;
    std::vector<Pair> pairs_;
    std::vector<Encounter::Hold> holds_;  // of these
    HeldPlaces places_;
    std::vector<Held> held_;    // by their numbers there
    std::vector<int> numbers_;  // of the travellers
    SortedWays pushed_;
    SharedFindings<Travellers::Pair> touching_;  // work space
};
