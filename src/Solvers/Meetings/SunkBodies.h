#pragma once

#include <span>
#include <vector>

#include "Model/LastWay.h"
#include "Solvers/Meetings/StepContacts.h"
#include "Solvers/Meetings/Travellers.h"

/// Finds out where bodies that joints hold have got into others in a step that holds, and moves nobody: their solver
/// lets them out, as their joints allow.
///
/// They get out of what does not move and of what hangs on the same joints or touches them, as a lid does that falls
/// onto its chest or the links of a chain out of their load. Loose bodies are knocked away by the next step, or carry
/// on what lies on them: out of these gets only who has been turned far into them by a blow. Parts that
/// are drawn into each other at their joint stay so.
class SunkBodies {
public:
    SunkBodies(VEQDynCollisionDetection& detector, StepContacts& contacts)
        : detector_(detector), contacts_(contacts), travellers_(detector, contacts) {}

    /// Holds until the next call.
    const std::vector<SunkPlace>& Find(std::span<VEQDynPhysical* const> moved);
    /// Measures the places of one of these pairs anew, once its bodies have moved.
    void MeasurePlaces(int pair, std::vector<SunkPlace>& places);
    /// By their numbers in the detector: all whose mechanisms have had to get out; empty if nobody has.
    std::vector<char> FindWhoGotOut();

private:
    /// Of a traveller whom joints hold, and one that does not move or is of the same island. In the host's units.
    struct Pair {
        int a, b;
        VEQTYV3Vector normal;  // towards A
        double come;           // so much deeper they have got than they may stay
        double kept;           // which is that deep
        bool yields;           // B
    };
    void Note(int a, int b);

    VEQDynCollisionDetection& detector_;
    StepContacts& contacts_;
    Travellers travellers_;
    std::vector<VEQDynPhysical*> jointed_;
    std::vector<Pair> pairs_;
    std::vector<SunkPlace> places_;
};

/// Where a mechanism that has touched nothing until then has got into others first.
struct FirstMeeting {
    int place = -1;      // −1: it has come to none of them in the step
    double share = 0.0;  // of the step that is over since then
};
FirstMeeting FindFirstMeeting(std::span<const SunkPlace> places);
