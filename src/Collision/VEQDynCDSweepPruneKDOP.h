#pragma once

#include <span>
#include <vector>

#include "Collision/VEQDynCDSPOverlapMgr.h"
#include "Shapes/Queries/VEQDynKDOP.h"
#include "Support/VEQTYV3Vector.h"

/// How the detector finds the pairs that it looks at closely.
enum VEQDynBroadPhaseMethod : int {
    eBroadPhaseNone = 0,   // every pair
    eBroadPhaseBasic = 1,  // every pair, whatever the solver's switches say
    // 2 to 11: sweep and prune over k-DOPs
    eBroadPhaseDefault = 2,
    eBroadPhaseNoDetector = 12,
};
/// Method of a name such as "SP6DOP_F"; the default one for any other text.
VEQDynBroadPhaseMethod GetBroadPhaseMethod(const char* name);

/// Finds the pairs of objects whose k-DOPs overlap, by sweep and prune: on a direction it keeps the ends of all
/// intervals in one sorted list. From step to step such a list hardly changes, and every exchange of two neighbours
/// says which pair may have begun or ceased to overlap.
///
/// In a large heap so many ends lie at nearly the same height that they would change places all the time. So large
/// models keep lists on the two directions only on which their objects are spread out most. Who overlaps there is
/// compared along the others.
///
/// Objects are numbers from 0; the caller keeps their bounds alive and up to date.
class VEQDynCDSweepPruneKDOP {
public:
    explicit VEQDynCDSweepPruneKDOP(VEQDynBroadPhaseMethod method);

    /// Unit directions on which the bounds are to be given.
    const std::vector<VEQTYV3Vector>& GetDirections() const { return directions_; }

    /// Bounds of all objects, in the order of their numbers; one without bounds (null) never meets anything.
    /// `newNumbers`: what has become of the former ones, in their order; −1 for those that have left. Newcomers may
    /// stand behind their numbers. A few changes take little time.
    void SetObjects(std::vector<const VEQDynKDOP*> bounds, std::span<const int> newNumbers = {});
    /// Takes over the present bounds of an object for the next update. Several threads may do so for several ones.
    void TakeOverBounds(int object);
    /// Finds the pairs anew. Told is whose bounds have been taken over since the last update; when nothing is, those of
    /// all are now.
    void Update(std::span<const unsigned char> haveChanged = {});

    /// Overlapping pairs (lower, higher) in ascending order, as of the last update.
    const VEQDynCDSPOverlapMgr& GetPairs() const { return pairs_; }

private:
    struct Endpoint {
        double value;
        int object;
        bool isUpper;
    };
    using Axis = std::vector<Endpoint>;
    /// Intervals that touch overlap: of equal ends the lower ones come first.
    static bool IsBefore(const Endpoint& a, const Endpoint& b) {
        return a.value < b.value || (a.value == b.value && !a.isUpper && b.isUpper);
    }

    void OrderDirections();
    void Build();
    void Renumber(std::span<const int> newNumbers);
    void TakeOverAllBounds();
    /// Places in a list; none where the first one lies behind the last one.
    struct Range {
        std::size_t first, last;
    };
    /// Returns where those ends stand that have changed.
    Range Refresh(int direction, std::span<const unsigned char> haveChanged);
    void Sort(int direction, const Range& changed);
    void SortIn(int newcomer);
    bool Overlap(int i, int j) const;
    bool OverlapBeside(int i, int j, int direction) const;
    bool OverlapAside(int i, int j) const;
    /// On all directions, in their order here.
    VEQDynInterval* GetIntervals(int object) { return intervals_.data() + object * directions_.size(); }
    const VEQDynInterval* GetIntervals(int object) const { return intervals_.data() + object * directions_.size(); }

    std::vector<VEQTYV3Vector> directions_;
    std::vector<int> order_;  // of the directions: the first ones have lists
    std::vector<Axis> axes_;  // these
    std::vector<const VEQDynKDOP*> bounds_;
    // The same side by side: sorting looks them up all the time. On a direction with a list they are those that it is
    // sorted by, and wait among the next ones until then.
    std::vector<VEQDynInterval> intervals_, next_;
    VEQDynCDSPOverlapMgr pairs_;
    bool built_ = false;
    std::size_t nbWhenBuilt_ = 0;
    bool areObjectsNew_ = true;  // since the last update
    int firstNewcomer_ = 0;      // since the last update: he and those behind him are in no list yet
};
