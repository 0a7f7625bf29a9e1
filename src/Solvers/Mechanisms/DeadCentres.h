#pragma once

#include <algorithm>
#include <limits>
#include <vector>

#include "Solvers/Mechanisms/JointedBodies.h"

/// In a dead centre the rows of a loop do not tell which way it goes on, and where its rods do not quite fit, they tell
/// a wrong one. There it goes on as it moves, unless a hand leads it. A rope that is taut between posts stands in such
/// a place for good.
class DeadCentres : protected JointedBodies {
protected:
    /// Radians within which a loop always goes on as it moves.
    static constexpr double nearDeadCentre = 0.03;
    /// Of a row; shorter ones are found far from it alone. Rods that lead astray from there are meant to be that long.
    static constexpr double longLever = 4.0;

    ~DeadCentres() = default;

    /// Factorises the rows without bounds, and leaves out those that mislead a loop.
    void FactorizeRows(double h);
    bool IsAnyInDeadCentre() const {
        return std::ranges::any_of(areInDeadCentre_, [](char isIn) { return isIn != 0; });
    }
    /// Whether some loop was so near to one when the step began that its rows might ask for any speed.
    bool IsNearDeadCentre() const { return std::ranges::any_of(levers_, IsLong); }
    /// The same by the rows that the tree has factorised last.
    bool AreLeversLong();
    /// Takes from what joints ask the forecast of how their ways bend, where a rope is nearly straight or a hand leads
    /// a linkage.
    void ForgetBends(double h);
    /// Whether a row that the others make up for tells of a rope, by how the ways bend.
    bool IsOfRope(std::size_t hardRow, const Values& bends);
    /// Takes from the impulses that hosts hear of what only rods that do not quite fit carry.
    void ForgetMisfits(Values& toldImpulses);

private:
    static bool IsLong(double lever) { return lever > longLever; }

    /// Of a dead centre, if all goes on as it moves. Infinite: there is none.
    struct Passage {
        double time = std::numeric_limits<double>::infinity();  // until the mechanism is nearest to it
        double aside = 0.0;                                     // what is left of the way then, likewise
        double astray = 0.0;  // before and after that, rods that do not quite fit tell a wrong way
        double misfit = 0.0;  // of these rods
    };
    /// Says little besides others. The shares are what these carry where it carries one.
    struct WeakRow {
        int mechanism, row;
        Values shares;
        Passage passage;
    };

    void PassDeadCentres(double h, bool areTaut);
    bool HaveStayed(bool areTaut);
    void FindPassages(const Mechanism& mechanism);
    void FindDeadCentres(Mechanism& mechanism, double near, double h);
    /// Whether a loop that turns by `nearDeadCentre` may get there.
    bool IsNearlyIn(int row) const { return levers_[row] * nearDeadCentre > 1.0; }
    void LookAhead(const Mechanism& mechanism, double moment);
    Passage MeasurePassage(const Mechanism& mechanism, int row);
    double FindFastestTurn(const Mechanism& mechanism) const;
    bool IsLedByHand(const Mechanism& mechanism) const;
    double MeasureTimeOfMotion(const Mechanism& mechanism, double h) const;

    Values levers_;                       // of rows: how far bodies get before these show an error of one
    std::vector<char> areInDeadCentre_;   // rows
    std::vector<char> areLeftOut_;        // likewise: that others say, too
    std::vector<WeakRow> besideCentres_;  // that are in one before long, or have been
    std::vector<WeakRow> passages_;       // of all weak rows, where the bodies have stood and moved like this:
    Values places_, formerRows_;
    Values rowChanges_;                  // how fast `hardRows_` change meanwhile
    Values errorsNow_, speeds_, bends_;  // of the rows, and how the speeds change if all goes on as it moves
    std::vector<int> weakRows_;          // of the mechanism that is looked at
    std::vector<char> areSpared_;        // meanwhile
    // Of the row that is looked at: how it asks for motions, and what others carry for it
    Values slope_, unknowns_;
    Values slopeChange_, shares_;  // work space
};
