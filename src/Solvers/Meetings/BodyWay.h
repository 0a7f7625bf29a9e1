#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "Model/VEQDynWrench.h"
#include "Numerics/SixNumbers.h"
#include "Support/VEQTYV3Vector.h"
#include "Support/VEQTYVQuaternion.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynCollidable;
class VEQDynPhysical;

/// The way on which a body has come in the last step, in implementation units. Times are shares of the step: a shorter
/// one would have ended about there.
///
/// Loads make a body faster and faster, but for those who go steadily: who has been hit does so when the step begins.
/// Joints lead it along an arc, from one place to the other by a single turn. A loose one that goes steadily tumbles.
class BodyWay {
public:
    /// Who does not move stays where he is.
    BodyWay(const VEQDynCollidable& collidable, double step, bool isSteady);

    VEQTYVTransformation GetPlacement(double time) const;
    VEQTYV3Vector GetCentre(double time) const { return centre_ + std::min(time, end_) * way_; }
    /// From where it has got to, back to where it was.
    VEQDynTwist GetWayBack(double time) const;
    /// From the spin that it has now to that at some time: others than its own motion have turned it on the way.
    VEQTYV3Vector GetTurnOfSpin(double time) const { return tumble_ ? (1.0 - time) * tumble_->rest : VEQTYV3Vector(); }
    /// No point of the body goes faster along a unit direction, between these times; in lengths per step.
    double GetFastest(const VEQTYV3Vector& direction, double from, double to) const;
    /// The same in any direction, at any time.
    double GetFastest() const;
    /// The same as seen by who goes along with another body, and turns with it; in any order.
    static double GetFastest(const BodyWay& a, const BodyWay& b);
    /// From that time on, until one of them ends: no point of either gets faster towards the other one by more than
    /// that, in lengths per step and step. As seen by nobody, by A, and by B, who also see what their own turn adds.
    static std::array<double, 3> FindMostAccelerations(const BodyWay& a, const BodyWay& b, double from);
    /// Of a ball about the centre of mass that holds the whole body; 0: of none that is known.
    double GetReach() const { return reach_; }
    /// It goes no farther.
    void EndAt(double time) { end_ = time; }
    double GetEnd() const { return end_; }
    bool Tumbles() const { return tumble_.has_value(); }

private:
    struct Motion {
        VEQTYV3Vector centre, linear, angular;  // velocities per step
    };
    Motion GetMotion(double time) const;
    /// What a body never exceeds; without any motion once it has ended.
    struct Bounds {
        VEQTYV3Vector speed;                   // mean one, of the centre of mass
        double acceleration = 0.0;             // likewise
        double turn = 0.0, turnsFaster = 0.0;  // angular speed and acceleration
        double radius = 0.0;                   // about the centre of mass, of what turning takes elsewhere

        double GetAccelerationOfPoints() const { return acceleration + radius * (turn * turn + turnsFaster); }
    };
    Bounds GetBounds(double from) const;
    double GetBend() const;
    VEQTYV3Vector FindWay(double time, const VEQTYV3x3Matrix& rotation) const;
    VEQTYVQuaternion FindRotation(double share) const;
    double GetShare(double time) const { return time * (steadiness_ + (1.0 - steadiness_) * time); }
    double GetRate(double time) const { return steadiness_ + 2.0 * (1.0 - steadiness_) * time; }

    VEQTYVTransformation start_, finish_;  // the latter of the whole way
    VEQTYV3Vector centre_, way_;           // of the centre of mass
    VEQTYV3Vector firstWay_;               // that its first speed alone would have taken it
    VEQTYV3Vector turn_;                   // angle times axis
    double mostTurn_ = 0.0;                // angle, at its highest speed
    double turnOfSurface_ = 0.0;           // the same without what a round body turns about its axis
    VEQTYV3Vector toAxis_;                 // from the centre of mass to that of an arc; zero where the way is straight
    double reach_ = 0.0, radius_ = 0.0;    // about the centre of mass: of all, and of what turning takes elsewhere
    double steadiness_ = 1.0;              // first speed, as a share of the mean one: 0 for who has begun at rest
    double end_ = 1.0;
    bool isFree_ = false;
    /// Of a body that tumbles freely: no single turn leads through what is between. It is followed back from the end,
    /// so that its spin gives it the same energy wherever it is stopped: a rod would get many times as much if it stood
    /// a little askew.
    struct Tumble {
        VEQTYVQuaternion first, last;  // orientations of the principal axes
        VEQTYV3Vector inverseMoments;
        VEQTYV3Vector turn;  // in the whole way, at its last speed
        VEQTYV3Vector rest;  // from where it would have begun by that to where it has
    };
    std::optional<Tumble> tumble_;
    Motion ends_[2];  // at the beginning and the end of the whole way; where it tumbles or turns far, nobody asks
};

/// Where a collidable may have been in the last step, along the first three directions of the broad phase.
struct WayBounds {
    static constexpr int nbAxes = 3;

    /// The directions are those of the broad phase. Without the way: where it has got to.
    WayBounds(VEQDynCollidable& of, double step, std::span<const VEQTYV3Vector> directions, bool withWay = true);
    void Include(const WayBounds& other);
    /// By so much to all sides.
    void Widen(double margin);
    int FindWidestAxis() const;
    /// Without branches, as nobody can foretell on which axis they are apart; two axes at a time.
    bool Overlap(const WayBounds& other) const {
        const auto isAbove = [](const double* one, const double* than) {
            const auto get = [](const double* axes) { return *reinterpret_cast<const Two*>(axes); };
            return (get(one) > get(than)) | (get(one + 1) > get(than + 1));
        };
        const auto areApart = isAbove(lower, other.upper) | isAbove(other.lower, upper);
        return !(areApart[0] | areApart[1]);
    }

    double lower[nbAxes], upper[nbAxes];
    VEQDynCollidable* collidable;
    int number;  // its own in the detector
};

/// Bounds in order along an axis, so that one soon knows who is near.
class SortedWays {
public:
    void Clear() { ways_.clear(); }
    void Add(const WayBounds& way) { ways_.push_back(way); }
    bool IsEmpty() const { return ways_.empty(); }
    /// Around all of them.
    WayBounds GetWhole() const;
    /// Once all have been added.
    void Sort(int axis);
    std::span<const WayBounds> Get() const { return ways_; }

    /// Calls `visit` with those that overlap others, in order.
    template <class Visit>
    void VisitNear(const WayBounds& near, const Visit& visit) const {
        const WayBounds other = near;  // a copy stays in registers
        const auto end = ways_.end();
        const int axis = axis_;
        const auto getLower = [axis](const WayBounds& way) { return way.lower[axis]; };
        auto way = std::ranges::lower_bound(ways_, other.lower[axis] - longest_, {}, getLower);
        for (; way != end && way->lower[axis] <= other.upper[axis]; ++way) {
            if (way->Overlap(other)) visit(*way);
        }
    }

private:
    std::vector<WayBounds> ways_;
    std::vector<WayBounds> sorted_;  // work space, as the next one
    std::vector<std::pair<double, std::size_t>> order_;
    int axis_ = 0;
    double longest_ = 0.0;  // of them, along it
};
