#pragma once

#include <vector>

#include "Joint/Controllers/VEQDynKeyframeConstraint.h"
#include "Model/Controllers/VEQDynController.h"

/// A body on its way to where the host wants it.
struct VEQDynKeyframedControlAction {
    enum Kind { ePositionAndOrientation = 1, ePointToPoint = 2, eOrientation = 3 };

    Kind kind;
    VEQDynPublicRef<VEQDynPhysical> body;
    VEQTYV3Point point;     // of the body, in its frame
    VEQTYV3Point position;  // that the point goes to
    VEQTYVQuaternion orientation;
    double maximumForce;  // negative: as before, and at first whatever it takes
    double maximumTorque;
    std::optional<VEQTYV3Vector> freeDirection;
    VEQDynRef<VEQDynKeyframeConstraint> constraint;  // from the first step on
    bool isFinished = false;                         // its output step is over
    VEQDynTwist velocity{};                          // that it had when the host last heard of it
    std::optional<VEQDynTwist> thrown{};             // that the host has given it since then, for when it is free

    /// How the host leads the target on, by one output step after the other.
    struct Course {
        VEQTYV3Point position;  // of the target before this step
        VEQTYVQuaternion orientation;
        double way = 0.0, turn = 0.0;  // farthest that it has gone in a step of late
        VEQDynTwist leap;              // what it goes farther than hands speed up in this step
        double time = 0.0;             // that the step takes; 0: it has not begun
        VEQDynTwist lag;               // of the body after the last step, wherever the host has put it since
    } course{};
};

/// Moves bodies to places that the host gives: one move a body, which lasts for an output step. The body then stays
/// there for one more, and is free again unless the host has given a new place.
class VEQDynKeyframedController final : public VEQDynController {
public:
    VEQDynKeyframedController(VEQMemAllocator& allocator, Simulation& solver);

    // A body that is on its way gets its new target; another one starts only if `start` says so. False: nothing has
    // changed.

    /// False for a body without inertia, too.
    bool AddCoGToPointMove(VEQDynPhysical& body, const VEQTYV3Point& target, bool start, double maximumForce,
                           double maximumTorque);
    /// The point that moves is given in the world.
    bool AddPointToPointMove(VEQDynPhysical& body, const VEQTYV3Point& point, const VEQTYV3Point& target, bool start,
                             double maximumForce, double maximumTorque);
    bool AddOrientationMove(VEQDynPhysical& body, const VEQTYVQuaternion& target, bool start, double maximumForce,
                            double maximumTorque);
    bool AddPositionAndOrientationMove(VEQDynPhysical& body, const VEQTYV3Point& position,
                                       const VEQTYVQuaternion& orientation, bool start, double maximumForce,
                                       double maximumTorque);

    int GetNbActions() const { return actions_.size(); }
    /// Null outside the list.
    VEQDynKeyframedControlAction* GetAction(int i);

    /// Moves that begin from now on leave their point free along a direction; null: along none.
    void SetFreeDirection(const VEQTYV3Vector* direction);
    /// Whether moves hold their bodies as joints do, or push them by a force that would bring a free body there.
    void SetUseConstraint(bool use) { usesConstraint_ = use; }
    bool GetUseConstraint() const { return usesConstraint_; }

    /// Before an output step: finds out whom the host throws.
    void NoteThrows();
    /// Before a step of length h: leads the bodies on by this share of the way that their targets have left.
    void ApplyActions(double h, double share);
    /// After an output step.
    void RemoveFinishedActions();

    // Snapshots

    /// How a body is held until the next step.
    struct Hold {
        VEQDynKeyframeConstraint::Target target;
        double maximumForce = 0.0, maximumTorque = 0.0;
        VEQDynKeyframeConstraint::Memory memory{};
    };
    static std::optional<Hold> GetHold(const VEQDynKeyframedControlAction& action);
    void ForgetActions();
    /// Goes on with a move.
    void ResumeAction(VEQDynKeyframedControlAction action, const std::optional<Hold>& hold);
    /// The solver goes.
    void LeaveSolver();

private:
    ~VEQDynKeyframedController() override;

    bool AddAction(VEQDynKeyframedControlAction action, bool start);
    static void FollowCourse(const VEQDynKeyframedControlAction* former, VEQDynKeyframedControlAction& action);
    static VEQDynTwist MeasureLag(const VEQDynKeyframedControlAction& action);
    void HoldBody(VEQDynKeyframedControlAction& action, const VEQDynKeyframeConstraint::Target& target);
    static void Push(const VEQDynKeyframedControlAction& action, const VEQDynKeyframeConstraint::Target& target,
                     double h);
    void LetGo(VEQDynKeyframedControlAction& action);

    std::vector<VEQDynKeyframedControlAction> actions_;
    std::optional<VEQTYV3Vector> freeDirection_;
    bool usesConstraint_ = true;
};
