#pragma once

#include <array>

#include "Joint/JointRows.h"
#include "Joint/VEQDynJoint.h"

struct VEQDynElasticLaw;
class VEQDynSpringBase;

/// How a stiff spring or beam acts on its bodies: as rows that give way. Their loads are those at the end of a step, so
/// the element holds at any stiffness. What is slow against the step swings on freely; what is too fast for it comes to
/// rest.
///
/// The element owns its joint, which hosts never see.
class VEQDynElasticJoint final : public VEQDynJoint {
public:
    VEQDynElasticJoint(VEQMemAllocator& allocator, const VEQDynSpringBase& element);

    const char* GetClassName() const override { return "VEQDynElasticJoint"; }
    /// Those at which the element holds on to its bodies.
    VEQTYVTransformation GetFrameAPlacement() const override;
    VEQTYVTransformation GetFrameBPlacement() const override;

    /// Whether the element pulls along a line that turns with its ends.
    bool IsLine() const;
    const VEQDynSpringBase& GetElement() const { return element_; }

    /// How fast the ends have moved before the last step, along and about the axes of the law; null: not known.
    const std::array<double, 6>* GetFormerRates() const { return hasFormerRates_ ? &formerRates_ : nullptr; }
    void SetFormerRates(const std::array<double, 6>* rates) {
        hasFormerRates_ = rates;
        if (rates) formerRates_ = *rates;
    }
    void EndStep() { SetFormerRates(&rates_); }

    /// How the motion solver moves bodies: by the mean of their speeds before and after the step, or by the latter.
    bool usesMeanSpeed = false;

private:
    ~VEQDynElasticJoint() override = default;
    void AddTies(JointRows& rows) const override;
    void AddSpring(JointRows& rows) const;
    bool IsLoneBeam() const;

    void Remember(const JointPose& pose, double h) override;

    using Values = std::array<double, 6>;
    VEQDynElasticLaw ComputeLaw() const;
    static VEQDynConstraintRow& AddRow(const VEQDynElasticLaw& law, int direction, JointRows& rows);
    void ListDirections(const VEQDynElasticLaw& law);
    void ListRows(const VEQDynElasticLaw& law, int nbRows, JointRows& rows) const;
    /// How far B has moved relative to A since the beginning of the step.
    Values MeasureWay(const VEQDynElasticLaw& law, const JointPose& pose) const;
    void KeepCrossAxes(VEQDynElasticLaw& law, const JointPose& pose) const;

    struct Start {
        double displacement[6] = {};
        VEQTYV3x3Matrix axes;        // of frame B in frame A
        VEQTYV3Vector turn;          // that the speeds promise; like all that follows, in the axes of frame A
        VEQTYV3Vector offset;        // of frame B
        VEQTYV3x3Matrix directions;  // of the law
    };
    Start start_;

    int nbRows_ = 0, directions_[6] = {};
    /// Share of each direction in the rows that follow it, in the order of the directions that the law has: what its
    /// stiffness and damping leave of a triangular matrix with ones on its diagonal.
    double shares_[6][6] = {};
    double softnesses_[6] = {}, biases_[6] = {};  // of the rows in this step

    /// At the beginning of this step and of the one before; of a lone beam with the steady ones added.
    Values rates_ = {}, formerRates_ = {};
    bool hasFormerRates_ = false;

    const VEQDynSpringBase& element_;
};
