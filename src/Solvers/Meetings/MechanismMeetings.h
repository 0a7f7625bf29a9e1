#pragma once

#include <span>
#include <utility>
#include <vector>

#include "Model/LastWay.h"
#include "Solvers/Meetings/StepContacts.h"
#include "Solvers/Meetings/Travellers.h"
#include "Support/DisjointSets.h"

/// Finds out which mechanisms go back to where they have met others in a step that holds, and moves nobody: their
/// solver sees to that.
///
/// Two that meet in flight, as the balls of a cradle do, are both taken back to that moment, and so is one that meets a
/// loose body which is no lighter; a lighter one makes way for it. Loose bodies that a mechanism pushes are of its
/// party, and go back with it, or it would go on into whatever they meet.
///
/// What a motor or a hand leads goes on, and so does what it pushes along, as washing in a drum: back in time, that
/// would be in it. Only who comes from the front to it, and faster than that, stops there all the same.
class MechanismMeetings {
public:
    /// A loose one that stops where it has met a mechanism, as that does.
    struct MetLoose {
        VEQDynPhysical *body, *mechanism;
        double time;
    };

    MechanismMeetings(VEQDynCollisionDetection& detector, StepContacts& contacts)
        : detector_(detector), contacts_(contacts), travellers_(detector, contacts) {}

    void Find(std::span<VEQDynPhysical* const> moved);
    const std::vector<WayBack>& GetWaysBack() const { return waysBack_; }
    /// When each body stops that goes back, by its number in the detector, and 1 for all others; empty if nobody does.
    std::span<const double> GetEnds() const { return ends_; }
    bool GoesBack(const VEQDynCollidable& body) const { return !ends_.empty() && ends_[body.detectorIndex] < 1.0; }
    const std::vector<MetLoose>& GetMetLoose() const { return metLoose_; }
    /// Other loose ones, by a mechanism that goes on.
    const std::vector<VEQDynPhysical*>& GetRunInto() const { return runInto_; }
    /// Whom it makes move out of its way, if it goes on.
    double MeasureHeaviestToPress(const VEQDynPhysical& body);
    /// From now on all stand where they have gone back to.
    void Arrive();

private:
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

    void LookBack();
    void FindWaysBack(std::span<VEQDynPhysical* const> moved);
    bool FindParties();
    void FindMechanisms(std::span<VEQDynPhysical* const> moved);
    void FindWhoGoesOn();
    void LetPushedGoOn();
    void Expect(int a, int b);
    bool HavePushed(int a, int b);
    bool MayStopAt(const VEQDynPhysical& mechanism, const VEQDynPhysical& loose);
    void StopParty(int party, double time);
    void FindLooseToGoBack();
    void FindRunInto();
    /// The number of a body's mechanism.
    int FindMechanism(int body) { return contacts_.GetTied().Find(body); }
    /// Likewise, of the first one of its party.
    int FindParty(int body) { return together_.Find(body); }
    // Of a traveller
    int GetMechanism(int traveller) { return FindMechanism(travellers_[traveller].collidable->detectorIndex); }
    int GetParty(int traveller) { return FindParty(travellers_[traveller].collidable->detectorIndex); }
    bool IsStopped(int traveller) { return mechanisms_[GetParty(traveller)].end < 1.0; }

    VEQDynCollisionDetection& detector_;
    StepContacts& contacts_;
    Travellers travellers_;
    std::vector<VEQDynPhysical*> bodies_;              // that joints hold, and loose ones that go along with them
    std::vector<Mechanism> mechanisms_;                // by the smallest number of those that joints tie together
    DisjointSets together_;                            // the same with loose ones that they push: parties
    DisjointSets pushedAlong_;                         // parties that have gone on together
    std::vector<std::pair<int, int>> pairsOfParties_;  // in order: a party, and a pair of neighbours it is in
    std::vector<std::pair<int, int>> pushing_;         // mechanisms that have pushed each other in the step, in order
    std::vector<WayBack> waysBack_;
    std::vector<double> ends_;
    std::vector<MetLoose> metLoose_;
    std::vector<VEQDynPhysical*> runInto_;
};
