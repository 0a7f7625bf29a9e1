#pragma once

#include <optional>
#include <vector>

#include "Collision/PairMemory.h"
#include "Collision/VEQDynCDContact.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/VEQDynShape.h"

/// Tests one pair of shapes in given placements: do they touch, how far apart are they, where do they touch.
///
/// Make it once for a pair of kinds; for every pair, `Reset` it to the shapes, place them, and `Run` it. Results last
/// until then. It does not hold the shapes. One thread at a time.
class VEQDynCollisionDetectionOp : public VEQDynPolyMeshOp {
public:
    enum CollisionMode {
        eFlagsOnly,        // no contacts
        eDeepestContacts,  // contacts about as deep as the first
        eAllContacts       // as many as hold a body at rest
    };
    enum ProximityMode {
        eTouchOnly,      // of shapes apart from each other nothing more is asked
        eWithinReach,    // whether their gap is below the proximity tolerance
        eExactDistance,  // and how wide it is
    };

    VEQDynCollisionDetectionOp(VEQMemAllocator& allocator, const VEQDynShape& a, const VEQDynShape& b);
    VEQDynCollisionDetectionOp(const VEQDynCollisionDetectionOp&) = delete;
    VEQDynCollisionDetectionOp& operator=(const VEQDynCollisionDetectionOp&) = delete;

    /// Takes two other shapes of the same kinds and goes back to the default modes and tolerances, without a direction.
    virtual TYVDynHRESULT Reset(const VEQDynShape& a, const VEQDynShape& b);
    void SetPlacements(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
        placementA_ = a;
        placementB_ = b;
    }
    /// Lets contacts push A along a direction of the caller's, in world axes, instead of the shortest way: two convex
    /// shapes, convex shapes on the surface of a mesh, capsules and cylinders on a height field. A point leaves a mesh
    /// so only by faces that look that way. Other pairs have one way out. Next to no length takes the direction back.
    TYVDynHRESULT SetCustomDirection(const VEQTYV3Vector& direction);

    /// Normal of the contact that the two have had in the last step, from B towards A in world axes. Bodies that have
    /// hardly moved since and not sunk in deep still touch there, which is soon found.
    void SetFormerNormal(const VEQTYV3Vector& normal) { formerNormal_ = normal; }
    /// What has been found of these two shapes then, to be kept for the next step; null where nobody keeps it.
    void SetMemory(PairMemory* memory) { memory_ = memory; }

    /// One stage of a run alone, in this order: 0 tells whether the shapes touch, 1 finds the contacts that the first
    /// stage has left out. Later stages have nothing to add.
    TYVDynHRESULT RunStage(int stage);

    // Where a run ended, for the next one of the same pair to begin there: shapes that have hardly moved since then
    // need a step or two. What is found depends on the beginning by no more than rounding.

    /// Normal from B towards A, in the frame of A; zero for none.
    const VEQTYV3Vector& GetSearchDirection() const { return searchDirection_; }
    void SetSearchDirection(const VEQTYV3Vector& direction) { searchDirection_ = direction; }
    /// The same by a feature of each shape and a point of it. The operand is 0 for A and 1 for B; fails for others.
    TYVDynHRESULT SetOperandSupportMappingData(int operand, const VEQDynSupportMappingData& data);
    /// Fails also for a shape for which none have been set.
    TYVDynHRESULT GetOperandSupportMappingData(int operand, VEQDynSupportMappingData& data) const;

    /// Kind and, when it is asked for, tag of A (0) or B (any other number).
    TYVDynShapeEnum GetOperandShapeType(int operand, int* tag = nullptr) const;

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_CollisionDetection; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    void PrintInfo() const override;

    CollisionMode collisionMode = eAllContacts;
    ProximityMode proximityMode = eTouchOnly;
    double proximityTolerance = 1e-35;
    double baseTolerance = 0.0;        // the least that `GetTolerance` may become
    double manifoldDepthRange = -1.0;  // contacts that lie this much less deep than the deepest one are left out;
                                       // negative: none
    /// Corners and edges besides those that touch are told, too, up to this gap: with a depth below 0.
    double cornerReach = 0.0;
    /// Whether this operator knows them. For others the shapes have to be moved together.
    virtual bool TellsNearCorners() const { return false; }

    bool IsIntersecting() const { return intersecting_; }
    /// Also true for shapes whose gap is below the proximity tolerance.
    bool IsInProximity() const { return inProximity_; }
    /// −1 when it was not asked for or not found.
    double GetDistance() const { return distance_; }
    /// From B towards A, for shapes that are apart; zero when it was not found.
    const VEQTYV3Vector& GetSeparationNormal() const { return separationNormal_; }
    const std::vector<VEQDynCDContact>& GetContacts() const { return contacts_; }
    int GetNbContacts() const { return contacts_.size(); }
    /// Lengths below this count as nothing; grows with the smaller shape and with the error of the rotations.
    double GetTolerance() const { return tolerance_; }
    /// As deep as bodies at rest may sink into each other: 0.004 of the smaller one's diameter. Those that are deeper
    /// are moved apart at once.
    double GetRestingDepth() const { return 400.0 * tolerance_; }

protected:
    /// Fails only when the shapes touch but their contacts could not be found.
    TYVDynHRESULT Compute() override;
    /// Sets the flags and, when asked, distance and separation normal.
    virtual void ComputeProximity() = 0;
    /// For shapes that touch.
    virtual TYVDynHRESULT ComputeContacts() { return TYVDynSuccess; }

    /// Where to begin, in the frame of A; zero when nobody has said.
    VEQTYV3Vector GetFirstDirection() const;

    /// Takes away the contacts that are this much less deep than the deepest one.
    void DropShallowContacts(double range);
    /// For operators that find their contacts together: leaves those that the collision mode asks for.
    void KeepWantedContacts();
    /// Unit vector, or zero.
    const VEQTYV3Vector& GetCustomDirection() const { return customDirection_; }
    /// For operators that find the shortest ways out: turns them into the caller's direction, if there is one. Faces
    /// that do not look that way are left out.
    void FollowCustomDirection();
    /// The new contact; null when the collision mode leaves it out.
    VEQDynCDContact* AddContact(const VEQTYV3Point& point, const VEQTYV3Vector& normal, double depth, int elementA,
                                int elementB);

    /// Zero when there is none.
    const VEQTYV3Vector& GetFormerNormal() const { return formerNormal_; }
    PairMemory* GetMemory() const { return memory_; }

    const VEQDynShape* a_;
    const VEQDynShape* b_;
    VEQTYVTransformation placementA_;
    VEQTYVTransformation placementB_;
    std::vector<VEQDynCDContact> contacts_;
    bool intersecting_ = false;
    bool inProximity_ = false;
    double distance_ = -1.0;
    VEQTYV3Vector separationNormal_;

private:
    void ClearResults();
    double ComputeTolerance() const;
    void RenewOperandData();

    double tolerance_ = 0.0;
    VEQTYV3Vector searchDirection_;
    std::optional<VEQDynSupportMappingData> operandData_[2];
    VEQTYV3Vector customDirection_, formerNormal_;
    PairMemory* memory_ = nullptr;
};
