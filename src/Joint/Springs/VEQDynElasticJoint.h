#pragma once

#include <array>
#include <span>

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
    const VEQDynElasticJoint* AsElastic() const override { return this; }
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
        lastStep_ = 0.0;
        if (rates) formerRates_ = *rates;
    }
    void EndStep();
    /// All that the last steps leave for the next one, besides these.
    void VisitReferences(const ReferenceVisitor& visit) override;

    /// Before a step in the default mode. An element goes on as it has swung as long as its bodies are calm: nothing
    /// touches them, and those on beams do not turn far in a step. Others need steps of one length, and bearings one
    /// body that stands still. After anything else the past leads astray: then its load goes by where the step ends,
    /// which can only take energy, until two steps have told how it swings now.
    void LookBack(bool isCalm, double step);
    bool GoesOn() const;
    /// The step that has begun with `LookBack` is taken again, in parts.
    void GoBack();
    /// Whether it is a beam in the default mode that has been through a step. It knows well what it stores.
    bool KnowsEnergy() const;
    /// What it stores at the end of a step, or before one. Of one that goes on, in the middle of the last step: since
    /// then its bodies are as fast as they are.
    double MeasureEnergy(bool isOver) const;
    /// What it has stored less in the middle of the step than at both of its ends, as its load has turned.
    void SetTurningEnergy(double energy) { turningEnergy_ = energy; }

    /// Whether it is solved in joint coordinates: these move bodies by the mean of their speeds before and after the
    /// step, instead of by the latter, and turn a line with its ends.
    bool isInJointCoordinates = false;

private:
    static constexpr int nbStepsKnown = 2;  // of which the load takes account, besides the one that it acts in

    bool IsBeam() const;
    bool IsInWorld() const;
    bool IsEven(double h) const;
    bool IsAskew(const VEQDynElasticLaw& law, const JointPose& pose) const;

    ~VEQDynElasticJoint() override = default;
    void AddTies(JointRows& rows) const override;
    void AddSpring(JointRows& rows) const;

    void Remember(const JointPose& pose, double h) override;

    using Values = std::array<double, 6>;
    VEQDynElasticLaw ComputeLaw() const;
    static VEQDynConstraintRow& AddRow(const VEQDynElasticLaw& law, int direction, JointRows& rows);
    void ListDirections(const VEQDynElasticLaw& law);
    void ListRows(const VEQDynElasticLaw& law, int nbRows, JointRows& rows) const;
    /// How far B has moved relative to A since the beginning of the step.
    Values MeasureWay(const VEQDynElasticLaw& law, const JointPose& pose) const;
    VEQTYV3Vector MeasureTurn(const JointPose& pose) const;
    VEQTYV3Vector MeasureTilt(int freeAxis, const JointPose& pose) const;
    double MeasureResponse(const VEQDynConstraintRow& row, const VEQDynConstraintRow& other) const;
    bool IsBeside(const VEQDynConstraint& constraint) const;
    bool MeasureResponses(std::span<const VEQDynConstraintRow> own, double* responses) const;

    bool StaysTaut(const VEQDynElasticLaw& law) const;
    void TakeAlongCrossAxes(VEQDynElasticLaw& law) const;
    double MeasureQuivering(const VEQDynElasticLaw& law, double length, double h) const;
    void RememberLine(const JointPose& pose, double h);

    struct Start {
        double step = 0.0;  // its length
        double displacement[6] = {};
        VEQTYV3x3Matrix axes;  // of frame B in frame A
        VEQTYV3Vector turn;    // that the speeds promise; in the axes of frame A
        // Likewise, but for a line, which does not turn with A, in those of the world:
        VEQTYV3Vector offset;        // of frame B
        VEQTYV3x3Matrix directions;  // of the law
        double side = 0.0;           // of a line, as its law told it
    };
    Start start_;

    int nbRows_ = 0, directions_[6] = {};
    /// Share of each direction in the rows that follow it, in the order of the directions that the law has: what its
    /// stiffness and damping leave of a triangular matrix with ones on its diagonal.
    double shares_[6][6] = {};
    double softnesses_[6] = {}, biases_[6] = {}, ofStarts_[6] = {};  // of the rows in this step
    /// What the way in each direction gains by a spin about the free axis, which damping slows all the same.
    double spun_[6][6] = {};

    Values rates_ = {}, formerRates_ = {};  // at the beginning of this step and of the one before
    bool hasFormerRates_ = false;
    /// How far B has moved relative to A in the last step, and with what the host has moved since then.
    Values lastWay_ = {}, wayToHere_ = {};
    Values steadyRates_ = {};  // of a line: means of late
    double lastStep_ = 0.0;    // its length; 0: not known
    double stepOfHost_ = 0.0;  // which may have been taken in parts; 0: none yet
    double ofWay_[36] = {};    // stiffness by which a way adds to the energy in its middle, as the load goes by speeds
    double turningEnergy_ = 0.0;
    int nbCalmSteps_ = nbStepsKnown;
    struct Past {
        bool hasFormerRates = false;
        double step = 0.0;
        Values formerRates = {}, steadyRates = {}, way = {};
        VEQTYV3x3Matrix directions;
    };
    Past past_;  // all of this for a line, as the step has found it

    const VEQDynSpringBase& element_;
};
