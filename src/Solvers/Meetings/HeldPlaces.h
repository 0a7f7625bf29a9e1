#pragma once

#include <span>
#include <vector>

#include "Model/VEQDynWrench.h"
#include "Support/DisjointSets.h"
#include "Support/ThreadTeam.h"
#include "Support/VEQTYV3x3Matrix.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynPhysical;

/// Finds the least ways by which bodies get out of each other that have come too deep: as if they had been held at some
/// places while they came. A post that has tipped over into the ground turns about its foot, and a tray takes along
/// what lies on it. All is in implementation units and world axes.
class HeldPlaces {
public:
    enum class Role {
        eStands,  // whoever gets into it
        eRests,   // likewise, but makes way for whom somebody presses who goes on
        eMoves
    };
    void Clear();
    /// Returns the number by which it is known here. One that goes on presses all
    /// others out of its way that are no heavier than that, also by those between them.
    int Add(const VEQDynPhysical& body, Role role, double heaviestToPress = 0.0);
    int GetNbBodies() const { return static_cast<int>(bodies_.size()); }

    /// Where a body gets to.
    VEQTYVTransformation GetPlacement(int body) const;
    const VEQDynTwist& GetWay(int body) const { return bodies_[body].way; }
    VEQTYV3Point GetCentre(int body) const;
    /// Where two touch where they have got to.
    struct Place {
        VEQTYV3Point onA, onB;
        VEQTYV3Vector normal;  // unit, towards A
        double deepest;        // that they may be in each other there
    };
    /// Lets two that nobody else holds go back by such a way of A, as seen by B: their common centre goes on.
    void GoBack(int a, int b, const VEQTYV3Vector& way);
    /// From now on these hold two bodies, in place of former ones.
    void Hold(int a, int b, std::span<const Place> places);
    /// Unit direction in which B pushes A hardest; zero if they don't push each other.
    VEQTYV3Vector FindPush(int a, int b) const;
    /// Whether A has been pushed out too far somewhere.
    bool HaveParted(int a, int b) const;
    /// Lets the bodies go so far that this holds. Groups that do not touch each other do so side by side.
    void Push(ThreadTeam& threads);
    /// Calls `visit` with two of which one has pushed the other one out of itself.
    template <class Visit>
    void VisitPushes(Visit visit) const {
        for (const Held& place : places_) {
            if (place.push > 0.0) visit(place.bodies[0], place.bodies[1]);
        }
    }
    /// Bodies that have pushed each other, one by one.
    DisjointSets FindGroups() const;
    /// By their numbers: whether others that move hold them.
    std::vector<char> FindHeldByMoved() const;

private:
    struct Held {
        int bodies[2];
        double deepest;
        double push;
        VEQTYV3Vector arms[2];  // as the bodies stand without their ways
        VEQTYV3Vector normal;   // likewise, of B
        bool isFormer = false;  // others hold the two in its place
    };
    /// What holds a body and another one: places that follow each other.
    struct Pair {
        int other;
        int first, end;
        int former;     // of the same body; −1: there is none
        int next = -1;  // likewise, of the same group
    };
    struct Body {
        const VEQDynPhysical* body;
        double heaviestToPress;
        Role role;
        int sweep = 0;          // that has moved it last, while all push
        VEQDynTwist further{};  // way, meanwhile
        VEQDynTwist way{};
        VEQTYV3x3Matrix turn{};  // of that way
        int lastPair = -1;       // where it is A; none before anybody has pushed
        bool isInHeap = false;   // others that can move hold it
        int metInFlight = -1;    // with whom it has gone back

        bool CanMove() const { return role == Role::eMoves; }
    };
    /// What pushing at a place does, for small ways.
    struct Row {
        Held* place;
        int sweep;       // that has looked at it last
        double tooDeep;  // before they go their further ways
        double answer;   // how much less deep they get
        VEQDynTwist answers[2];
        VEQTYV3Vector torques[2];
        VEQTYV3Vector normal;  // towards A
    };
    VEQTYV3Point GetPointOnB(const Held& place) const;
    double MeasureDepth(const Held& place) const;
    /// In a heap, where one pushes the next, nobody is drawn back: it would take more sweeps than there are.
    bool HaveParted(const Held& place) const {
        return !bodies_[place.bodies[0]].isInHeap && MeasureDepth(place) < -place.deepest;
    }
    /// Calls `visit` with the numbers of the places that held two when all have been pushed last.
    template <class Visit>
    void VisitPlaces(int a, int b, const Visit& visit) const {
        for (int pair = bodies_[a].lastPair; pair >= 0; pair = pairs_[pair].former) {
            if (pairs_[pair].other != b) continue;
            for (int i = pairs_[pair].first; i < pairs_[pair].end; ++i)
                visit(i);
        }
    }
    void ListPairs();
    void PassOnPress();
    void ListGroups();
    void PushGroup(int firstPair, std::vector<Row>& rows);
    Row MakeRow(Held& place) const;
    static double Push(const Row& row, Body& a, Body& b);

    std::vector<Body> bodies_;
    std::vector<Held> places_;  // in the order in which they have been held
    std::vector<Pair> pairs_;
    std::vector<int> groups_;             // that push each other: the first pair of each
    std::vector<std::vector<Row>> rows_;  // work space of each thread
};
