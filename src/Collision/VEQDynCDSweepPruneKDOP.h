#pragma once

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

/// Finds the pairs of objects whose k-DOPs overlap, by sweep and prune: on every direction it keeps the ends of all
/// intervals in one sorted list. From step to step these lists hardly change, and every exchange of two neighbours says
/// which pair may have begun or ceased to overlap.
///
/// Objects are numbers from 0; the caller keeps their bounds alive and up to date.
class VEQDynCDSweepPruneKDOP {
public:
    explicit VEQDynCDSweepPruneKDOP(VEQDynBroadPhaseMethod method);

    /// Unit directions on which the bounds are to be given.
    const std::vector<VEQTYV3Vector>& GetDirections() const { return directions_; }

    /// Bounds of all objects, in the order of their numbers; one without bounds (null) never meets anything.
    void SetObjects(std::vector<const VEQDynKDOP*> bounds);
    /// Takes over the present bounds.
    void Update();

    /// Overlapping pairs (lower, higher) in ascending order, as of the last update.
    const VEQDynCDSPOverlapMgr& GetPairs() const { return pairs_; }

private:
    struct Endpoint {
        double value;
        int object;
        bool isUpper;
    };
    using Axis = std::vector<Endpoint>;

    void Build();
    void Refresh(Axis& axis, int direction) const;
    void Sort(Axis& axis);
    bool Overlap(int i, int j) const;

    std::vector<VEQTYV3Vector> directions_;
    std::vector<Axis> axes_;
    std::vector<const VEQDynKDOP*> bounds_;
    VEQDynCDSPOverlapMgr pairs_;
    bool built_ = false;
};
