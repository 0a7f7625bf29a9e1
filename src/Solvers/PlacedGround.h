#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "Joint/VEQDynJoint.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/Impulses/Impulses.h"
#include "Support/DisjointSets.h"

/// Fixed bodies that the host puts from one place to the next, and whoever lies on them. Such ground has no speed,
/// however far it goes, or a single move would throw its loads. So these are taken along before the next step begins,
/// which then goes on as if nothing had happened.
///
/// Ground lifts, lowers and tilts what lies on it, and pushes what is in its way. It slides along below its loads.
/// These fly on from a lift that has gone up step by step and stops.
class PlacedGround {
public:
    /// Fixed bodies that have been placed since the last step, which has taken this time; none where the host has left
    /// all where they are. The others know their places in the list.
    void TakeLoadsAlong(std::span<const VEQDynCollidable* const> placed, std::span<VEQDynPhysical* const> bodies,
                        std::span<const VEQDynJoint* const> joints, const VEQTYV3Vector& gravity, double time);
    /// How fast two bodies go from place to place, where the host takes one of them there again and again.
    std::optional<std::array<VEQDynTwist, 2>> FindVelocities(const VEQDynPhysical& a, const VEQDynPhysical& b) const;
    /// Whether any of them has been placed lately.
    bool HasWays() const { return !ways_.empty() || !formerWays_.empty(); }
    void Forget() {
        ways_.clear();
        formerWays_.clear();
    }

private:
    /// From one place to another.
    struct Way {
        const VEQDynCollidable* ground = nullptr;
        VEQTYV3Point center;  // at first
        VEQTYV3Vector linear, turn;
        bool goesOn = false;  // in the step before, it was on its way, too

        /// How far it takes a point.
        VEQTYV3Vector At(const VEQTYV3Point& point) const;
    };
    /// Who touches whom.
    struct Touch {
        const VEQDynCollision* contact;
        int bodies[2];        // −1: ground, or one that stays
        const Way* ofGround;  // null: none
        const Way* before;    // of the same one, if it went on then
    };

    void FindWays(std::span<const VEQDynCollidable* const> placed);
    bool HasLeft(const Way& way, const VEQTYV3Point& point) const;
    static const Way* FindWay(const std::vector<Way>& ways, const VEQDynCollidable* ground);
    bool IsLoose(const VEQDynPhysical& body) const;
    void FindGroups(std::span<const VEQDynJoint* const> joints);
    void FindTouches();
    void FindLifts(double fall);
    void FindLeaps(double fall);
    const Way& GetLift(int body) { return lifts_[groups_.Find(body)]; }
    double MakeWay();
    double AddTouch(const Touch& touch);

    std::vector<Way> ways_, formerWays_;
    double time_ = 0.0;  // that these have taken
    VEQTYV3Vector up_;
    std::span<VEQDynPhysical* const> bodies_;
    std::vector<char> areHeld_;   // by joints to ground
    DisjointSets groups_;         // of those who lie on each other, or hang together
    std::vector<Touch> touches_;  // of groups that touch ground which has been moved
    std::vector<Way> lifts_;      // by group: they go along as one
    std::vector<double> leaps_;   // by group: speed at which it leaves the ground
    Impulses impulses_;           // ways, where they cannot
};
