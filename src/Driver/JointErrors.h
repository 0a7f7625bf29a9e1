#pragma once

#include <vector>

class VEQDynJoint;
class VEQDynSolver;

/// How far the joints of a simulation have come apart, and what the host hears of it.
class JointErrors {
public:
    explicit JointErrors(VEQDynSolver& solver) : solver_(solver) {}

    /// Tells the host when a joint gapes or has turned more than the configuration allows.
    void Report(const VEQDynJoint& joint) const;
    /// Whether it has come apart so far that no mechanism of this size can have it.
    bool IsBroken(const VEQDynJoint& joint, double size) const;

    /// Whether the step has opened a joint too far that its mechanism could hold.
    bool AreTooLarge() const;
    /// After a step that holds.
    void NoteStep();
    /// After one in the default mode: joints that could not be closed. The host hears once of those that come no
    /// nearer, and again in another model.
    void NoteOpen(const std::vector<const VEQDynJoint*>& joints, bool isNewModel);
    /// That any step has left.
    double GetLargestOffset() const { return largestOffset_; }
    double GetLargestTurn() const { return largestTurn_; }

private:
    void NoteErrors(const VEQDynJoint& joint);

    VEQDynSolver& solver_;
    double largestOffset_ = 0.0;
    double largestTurn_ = 0.0;
    struct OpenJoint {
        const VEQDynJoint* joint;
        double offset, turn;
        bool isTold;
    };
    std::vector<OpenJoint> open_;  // after the last step
};
