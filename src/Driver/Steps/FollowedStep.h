#pragma once

#include <algorithm>
#include <utility>

#include "Driver/Steps/MechanismStep.h"
#include "Joint/DriveForces.h"

/// A step in joint coordinates that is taken in as many parts as there are events on the way: a smooth motion ends
/// where bodies meet and where something happens that depends on the state. Where mechanisms are followed to a
/// tolerance, so are these.
class FollowedStep final : public MechanismStep {
public:
    FollowedStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms);

    bool Take() override;

private:
    struct Happening;
    using Pair = std::pair<const VEQDynCollidable*, const VEQDynCollidable*>;
    static bool Knows(const std::vector<Pair>& pairs, const Pair& pair) {
        return std::ranges::find(pairs, pair) != pairs.end();
    }
    void Warn(const char* reason) const;
    TakenStep Show(TakenStep step, const Happening& met);
    void ShowEnd(bool areNew);
    double Divide(double time, double step) const;
    double GetLongestStep() const;
    double GetLongestWay(double left) const;
    /// After a trial that is so long.
    double GetLongestPartOfBlows(double part) const;
    Happening FindEvent(TakenStep& step);
    void NotePressed(double part);
    /// After a trial of a part, in which nothing happens before a time. `isWhole`: it is as long as planned.
    Happening LookForEvents(double before, double part, bool isWhole);
    void LookForReturns(double before, double part, bool isWhole, Happening& found) const;
    bool AreMeeting(const VEQDynCollision& contact, double speed) const;
    bool HasCornerMet(const VEQDynCollision& contact, double speed) const;
    bool HaveMet(const VEQDynCollision& contact, double speed) const;
    double GetPositionTolerance() const;
    double GetExactDepth() const;
    double GetLeastReboundSpeed() const;
    void Rebound();
    void KeepContactForces();

    const bool isExact_;    // mechanisms are followed to a tolerance; if not, contacts alone are met
    DriveForces ofDrives_;  // in its parts
    std::vector<Pair> touchingPairs_, partingPairs_;             // where a part begins
    std::vector<Pair> pressedPairs_;                             // see `NotePressed`
    std::vector<std::pair<Pair, VEQTYV3Vector>> springyPlaces_;  // there, of contacts that give way
};
