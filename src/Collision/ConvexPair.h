#pragma once

#include <optional>

#include "Collision/PairMemory.h"
#include "Collision/VEQDynCDContact.h"
#include "Collision/VEQDynExpandingPolytope.h"

/// Measures the gap or the overlap of two convex shapes. Everything is in the frame of A.
class ConvexPair {
public:
    /// False when there is nothing to measure: a shape without support points, a placement that is not finite.
    bool Set(const VEQDynShape& a, const VEQDynShape& b, const VEQTYVTransformation& placementOfB) {
        return cso_.Set(a, b, placementOfB);
    }
    /// Error that curved shapes may leave in gaps and depths, as a share of these or of the smaller shape. Contacts of
    /// a step need no more than the rough one.
    static constexpr double exact = 1e-11, rough = 1e-9;
    void SetPrecision(double precision) { precision_ = precision; }

    struct Gap {
        double distance;       // negative where the margins of round shapes overlap; minus infinity where the cores do
        VEQTYV3Vector normal;  // unit, from B towards A; zero when the cores overlap
        bool isWider = false;  // than was asked for: they are at least that far apart
    };
    /// Begins with a guess of the normal: a good one, such as the last result for shapes that have hardly moved since,
    /// saves most of the work. Stops early when the gap is wider than `enough`; the distance is then one that the
    /// shapes have at least.
    Gap FindGap(const VEQTYV3Vector& direction, double enough);
    /// With a precision of its own, as a share of the gap: for who needs no more than a rough one.
    Gap FindGap(VEQTYV3Vector direction, double enough, double precision);

    /// Deepest contact of shapes that touch, after `FindGap` has given their gap. Moving A along the normal by the
    /// depth is the least that parts them.
    VEQDynCDContact FindDeepestContact(const Gap& gap);

    /// The same from the normal of a contact that they have had, in a fraction of the time: null where another way out
    /// is, or may be, shorter by more than the slack. The depth is negative for shapes that are apart; by more than
    /// `enough` it need not be exact. What the last step has found and is known here saves most of what is left.
    std::optional<VEQDynCDContact> FindContactNear(const VEQTYV3Vector& normal, double slack, double enough,
                                                   PairMemory::Features& known);

    /// How far A has to move along a unit direction to get free, and where the shapes then touch last.
    VEQDynCDContact FindContactAlong(const VEQTYV3Vector& direction, double precision);
    /// The same, but only if the surfaces look at each other straight along the direction in that place: takes one
    /// search for the gap.
    bool FindStraightContact(const VEQTYV3Vector& direction, VEQDynCDContact& contact);

    /// Unit direction in which A is soonest past B, for who looks along a way.
    VEQTYV3Vector FindWayPast(const VEQTYV3Vector& way) const;

    /// Steps of the last search, and of the last polytope.
    int GetNbIterations() const { return nbIterations_; }
    int GetNbPolytopeIterations() const { return polytope_.GetNbIterations(); }

private:
    bool RefineByFeatures(Gap& gap);
    VEQDynExpandingPolytope::Penetration FindPenetration();
    bool IsShortestWay(const VEQDynExpandingPolytope::Penetration& found, double slack);
    bool FollowFeatures(const PairMemory::Features& known, VEQDynExpandingPolytope::Penetration& found);
    bool Improve(VEQDynExpandingPolytope::Penetration& found);
    Gap FindGapAfter(const VEQTYV3Vector& way, const VEQTYV3Vector& direction, VEQDynCSOVertex& witness);
    double GetWayOut(const VEQTYV3Vector& direction) const;
    /// Of the cores: moving B that far along the unit direction parts them.
    double GetDepth(const VEQTYV3Vector& direction) const { return Dot(cso_.GetSupport(direction).w, direction); }
    double GetMargin() const { return cso_.GetMarginA() + cso_.GetMarginB(); }

    VEQDynCSO cso_;
    VEQDynCSOSimplex simplex_;
    VEQDynExpandingPolytope polytope_;
    double precision_ = exact;
    int nbIterations_ = 0;
    PairMemory::Features features_;  // that `Improve` has been led to; none where it has gone on without them
};
