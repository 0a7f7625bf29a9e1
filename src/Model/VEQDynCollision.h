#pragma once

#include "Model/VEQDynConstraint.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynCollisionRule;
class VEQDynPhysical;

/// One contact as the detector found it, in implementation units and world axes.
struct VEQDynContactData {
    static constexpr unsigned noFeature = ~0u;

    int indexA = -1;  // places of the two collidables in the detector's list
    int indexB = -1;
    unsigned featureA = 0;  // touching triangle, vertex, part ...
    unsigned featureB = 0;
    VEQTYV3Point point;    // on A
    VEQTYV3Vector normal;  // unit
    double depth = 0.0;    // the point on B is point + depth · normal; negative: the bodies are apart
    double area = 0.0;
};

/// Contact as a constraint: one unilateral normal row and up to two friction rows. Base of the other responses to a
/// contact, which share its record, frame and friction and give no rows.
class VEQDynCollision : public VEQDynConstraint {
public:
    /// `keepLocalFrame` is for responses that follow the bodies between two detections instead of giving rows.
    VEQDynCollision(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                    const VEQDynContactData& contact, bool keepLocalFrame = false);

    bool IsCollision() const override { return true; }
    VEQDynCollision* AsCollision() override { return this; }
    Kind GetConstraintKind() const override { return eContactKind; }
    virtual TYVDynCollisionModelType GetCollisionModelType() const { return CollisionModelConstraint; }

    int GetNbConstraintRows() override { return rowCount_; }
    void ComputeConstraintErrors(double* errors) override;
    void ComputeConstraintRows(double h, VEQDynConstraintRow* rows) override;
    bool CheckValidity() override { return valid_; }
    bool HasReaction() const override;

    /// Renews frame, friction direction and rows after the bodies have moved.
    virtual void UpdateContact();
    /// Brings point, normal and depth up to the bodies' placements; only responses that follow the bodies do.
    virtual void ComputeContactForce() {}
    /// Computes the response's own force, when it has one, as reaction wrenches.
    virtual void DistributeContactForces() {}

    /// Impulse that a response by impulses has given to A; zero for all others.
    virtual VEQTYV3Vector GetImpulse() const { return {}; }
    /// Stores that impulse, spread over a step, as the reaction on the bodies.
    virtual void ReportImpulse(double /*step*/) {}

    const VEQDynContactData& GetContactInfo() const { return contact_; }
    /// Says only that two collidables at rest may touch; nobody has looked closer.
    bool StandsForPair() const { return contact_.featureA == VEQDynContactData::noFeature; }
    const VEQTYV3x3Matrix& GetContactFrame() const { return frame_; }  // rows t1, n × t1, n
    const VEQTYV3Point& GetLocalPointOnA() const { return localPointOnA_; }
    const VEQTYV3Point& GetLocalPointOnB() const { return localPointOnB_; }
    const VEQTYV3Vector& GetLocalNormal() const { return localNormal_; }
    VEQDynCollisionRule* GetCollisionRule() const { return rule_; }
    bool IsApproaching() const { return approaching_; }

    /// Friction with a direction and force bounds of its own (tyres).
    void SetAnisotropicFriction(const VEQTYV3Vector& direction, double bound1, double bound2);
    void SetMotorsIgnored(bool ignored) { motorsIgnored_ = ignored; }

    /// From the pair's collision model, else from the two materials; depends on the sliding speed.
    double ComputeFrictionCoefficient() const;
    /// Velocity of the first (0) or second (1) body at the contact point; zero when it does not move.
    VEQTYV3Vector GetBodyPointVelocity(int body) const;

    /// Order by index of A, index of B, feature on A, feature on B: negative, 0 or positive.
    static int Compare(const VEQDynCollision& a, const VEQDynCollision& b);

    /// Contacts of the same pair in this pass, this one included.
    int pairCount = 0;

protected:
    ~VEQDynCollision() override = default;

    /// Brings point, normal and depth up to the bodies' placements; bodies that have parted have depth 0.
    void FollowBodies();
    /// Settles friction direction and frame.
    void ComputeContactFrame();

    VEQDynContactData contact_;
    VEQTYV3Vector friction1_;  // t1; t2 = t1 × n
    VEQTYV3x3Matrix frame_;
    VEQTYV3Point localPointOnA_;  // frame of A
    VEQTYV3Point localPointOnB_;  // frame of B
    VEQTYV3Vector localNormal_;   // frame of A
    VEQDynCollisionRule* rule_ = nullptr;

private:
    double GetRestitution() const;
    double GetFrictionForceBound(int direction, double friction) const;

    enum Row : unsigned char { eNormal = 1, eFriction1 = 2, eFriction2 = 4 };

    double multipliers_[3] = {};
    double anisotropicBounds_[2] = {};
    bool anisotropic_ = false;
    bool motorsIgnored_ = false;
    bool approaching_ = false;
    bool valid_ = true;
    unsigned char rows_ = 0;
};
