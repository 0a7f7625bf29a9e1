#pragma once

#include <cmath>
#include <vector>

#include "Collision/CollisionOperators.h"
#include "Collision/ConvexPair.h"
#include "Collision/PairMemory.h"
#include "Collision/VEQDynPairCDInitCacheMgr.h"
#include "Frame/VEQDynRef.h"
#include "Model/Contacts/TouchedShape.h"
#include "Model/VEQDynCollidable.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynPoint.h"
#include "Shapes/VEQDynSphere.h"

/// How wide the gap is that a plane across a unit direction, from B towards A, has on both sides between two placed
/// convex shapes; negative: the plane meets them.
template <class Placed>
double MeasureGapAlong(const VEQTYV3Vector& direction, const Placed& a, const Placed& b) {
    VEQDynSupportMappingData nearestA, nearestB;
    a.shape->SupportMapping(a.placement.GetMatrix(), -direction, nearestA);
    b.shape->SupportMapping(b.placement.GetMatrix(), direction, nearestB);
    const VEQTYV3Vector way = a.placement * VEQTYV3Point(nearestA.point) - b.placement * VEQTYV3Point(nearestB.point);
    return Dot(way, direction);
}

/// Finds the contacts of two placed shapes of any kinds: takes compounds and sphere sets apart, and runs the operator
/// that knows the pair.
class VEQDynNarrowPhase {
public:
    explicit VEQDynNarrowPhase(VEQMemAllocator& allocator);

    struct Operand {
        const VEQDynShape* shape;
        VEQTYVTransformation placement;
        int elementOffset = 0;                      // added to the contacts' elements: a part's index in its compound
        int leaf = 0;                               // of a compound, −1 for a ball of a set
        const VEQDynCollidable* carrier = nullptr;  // of the parts of a compound; null: they are touched as they are
    };
    /// What others touch of a collidable in this placement, in the host's units.
    static Operand Place(const VEQDynCollidable& collidable, const VEQTYVTransformation& placement);
    /// Appends the contacts, with A and B as given; null: only tells whether the shapes touch. Pairs that no operator
    /// knows never do.
    bool ComputePair(const Operand& a, const Operand& b, std::vector<VEQDynCDContact>* contacts);
    /// The collidables of the next pair, whose searches begin where they ended in the last pass. Without a cache, as at
    /// first, they begin anew each time, or with the normal of a contact in the last step, from B towards A; zero for
    /// none. What is kept of the two shapes may be null.
    void BeginPair(VEQDynPairCDInitCacheMgr* cache, int i, int j, const VEQTYV3Vector& formerNormal,
                   PairMemory* memory) {
        warmStart_ = {cache, i, j};
        formerNormal_ = formerNormal;
        memory_ = memory;
        gap_ = {};
        gapsOfParts_ = nullptr;
        reach_ = cornerReach_ = 0.0;
        tellsNearCorners_ = true;
        onlyGraze_ = false;
    }
    /// Corners and edges of convex shapes or parts that touch are told, too, up to this gap: with a depth below 0.
    void LookForCorners(double reach) { cornerReach_ = reach; }
    /// Whether it has done so for all that touch: some operators do not.
    bool TellsNearCorners() const { return tellsNearCorners_; }
    /// Whether two convex shapes without parts have only grazed each other: they have no contacts then.
    bool OnlyGraze() const { return onlyGraze_; }
    /// Who has these shapes, and the length of a step: who moves past the other one at an edge is let pass. It holds
    /// until the next call.
    void SetBodies(const VEQDynCollidable& a, const VEQDynCollidable& b, double step) {
        collidableA_ = &a;
        collidableB_ = &b;
        step_ = step;
    }
    /// Normal of the deepest contact that two convex bodies have had in the last step, from B towards A; zero for none.
    static VEQTYV3Vector GetFormerNormal(const VEQDynCollidable& a, const VEQDynCollidable& b);
    /// Shapes that are apart, but that A's way relative to B may bring together, get contacts, too, whose depth is less
    /// than 0. The reach is longer than the way by what others may add to it in any direction.
    void LookAhead(const VEQTYV3Vector& way, double reach) {
        way_ = way;
        reach_ = reach;
    }
    /// Begins the search for contacts of compounds with what told their parts apart in the last pass.
    void RememberParts(const VEQDynShape& a, const VEQDynShape& b, double clearGap, PairMemory& memory);
    struct Gap {
        double distance;         // 0: they touch
        VEQTYV3Vector normal{};  // unit, from B towards A where they are nearest; zero where nobody knows
        bool isBetween = false;  // a plane across it lies between them
    };
    /// How far two shapes are from each other, up to the reach. Appends the gaps of all pairs of their parts within it,
    /// if they are asked for: the plane that lies between the nearest ones may cut others.
    Gap MeasureGap(const Operand& a, const Operand& b, double reach, std::vector<Gap>* ofParts = nullptr);
    /// Unit direction from B towards A along which two convex shapes have turned out to be apart; zero when they touch.
    const VEQTYV3Vector& GetGapDirection() const { return gap_; }
    /// Pairs that the cache did not know, to be merged with it.
    std::vector<VEQDynPairCDInit>& GetNewPairs() { return newPairs_; }
    /// Coarser shapes around the two may tell that they are apart; a pair of them that no operator knows tells nothing.
    bool PassesBoundingShapes(const Operand& a, const Operand& b);

private:
    /// Appends the parts of a compound that may come within the reach of the other one.
    void FindNearParts(const Operand& compound, const Operand& other, double reach);
    bool DispatchParts(const Operand& compound, const Operand& other, bool swapped,
                       std::vector<VEQDynCDContact>* contacts);
    struct TouchingSide;
    bool LeadsInto(const TouchingSide& own, const TouchingSide& next);
    void LeaveOutSeams(const Operand& compound, std::size_t firstTouching, std::vector<VEQDynCDContact>& contacts);
    bool DispatchSpheres(const Operand& set, const Operand& other, bool swapped,
                         std::vector<VEQDynCDContact>* contacts);
    static bool CastRays(const Operand& carrier, const Operand& ground, bool swapped,
                         std::vector<VEQDynCDContact>* contacts);
    void LetPass(VEQDynCollisionDetectionOp& op, const Operand& a, const Operand& b, bool swapped, double gap,
                 VEQTYV3Vector& moved);
    bool OnlyGraze(const VEQDynCollisionDetectionOp& op, const Operand& a, const Operand& b) const;
    bool RunOperator(const Operand& a, const Operand& b, bool swapped, std::vector<VEQDynCDContact>* contacts);
    void RunWarm(VEQDynCollisionDetectionOp& op, int leafA, int leafB);
    VEQTYV3Vector FindGapDirection(const Operand& a, const Operand& b);
    /// The same for two shapes without parts, which the operator knows.
    Gap FindGap(VEQDynCollisionDetectionOp& op, const Operand& a, const Operand& b, double reach);
    bool WillMeet(VEQDynCollisionDetectionOp& op, const Operand& a, const Operand& b, bool swapped, Gap gap);
    void FindContactsAhead(VEQDynCollisionDetectionOp& op, const Operand& a, const Operand& b, bool swapped,
                           std::vector<VEQDynCDContact>& contacts);
    void FindSidesAhead(VEQDynCollisionDetectionOp& op, const Operand& a, const Operand& b, bool swapped,
                        std::vector<VEQDynCDContact>& contacts);

    CollisionOperators operators_;
    /// Of a compound: contacts of a part that push the same way.
    struct TouchingSide {
        const VEQDynCompound::Part* part;
        TouchedShape::Part touched;
        VEQTYV3Vector outward;
        std::size_t first, end = 0;
        double depth = -HUGE_VAL;  // of the deepest one
        VEQTYV3Point point{};      // there
        bool leadsOut = true;      // of the whole compound
    };
    std::vector<int> nearParts_;               // likewise, by their numbers
    std::vector<TouchingSide> touchingSides_;  // of the compounds in hand, the innermost last
    std::vector<VEQTYV3Vector> sides_;         // of a mesh that a body comes to: normals
    VEQDynSupportFace face_;
    VEQDynRef<VEQDynSphere> spheres_[2];  // stand for each sphere of a set in turn: of A, of B
    VEQDynRef<VEQDynPoint> point_;        // stands for a place that a part may hold
    struct {
        VEQDynPairCDInitCacheMgr* cache;
        int i, j;
    } warmStart_{};
    VEQTYV3Vector formerNormal_;
    PairMemory* memory_ = nullptr;
    const VEQDynCollidable *collidableA_ = nullptr, *collidableB_ = nullptr;
    double step_ = 0.0;
    VEQTYV3Vector gap_;
    VEQTYV3Vector* gapsOfParts_ = nullptr;  // null: nothing is kept of them
    int nbLeavesOfB_ = 1;
    double clearGap_ = 0.0;  // between parts that are apart for sure
    double reach_ = 0.0, cornerReach_ = 0.0;
    bool tellsNearCorners_ = true, onlyGraze_ = false;
    VEQTYV3Vector way_;
    ConvexPair pair_;
    std::vector<VEQDynPairCDInit> newPairs_;
};
