#pragma once

#include <TYVDynamics/TYVDynController.h>

class TYVDynPhysical;
class VEQDynKeyframedController;

/// Takes bodies where the host wants them. A solver has one such controller (`TYVDynSolver::GetKeyframedController`).
///
/// A move brings its body to a place by the end of the next output step. The body stays there for one step more, and is
/// free again then, but has no speed, however fast it has been led. To throw it, give it a velocity after the last
/// target: it flies off at once. To drag a body, give a target in every step. Where targets come more rarely, as from a
/// mouse, spread the way to each over the steps until the next one: else the body leaps there in a single step, and
/// then waits. In joint coordinates it does not leap: it goes along with a target that moves on, and speeds up by
/// 1 m/s² and 100 rad/s² at most if that leaps. Give the target until it is there.
///
/// To drag a body by the mouse, let the output step be the time between two frames, remember which point of the body
/// has been caught, in the frame of the body, and do this in each frame:
///
///     const double now[3] = ...;    // where that point is in the world, as the body stands now
///     const double mouse[3] = ...;  // where it is to go
///     controller->AddPointToPointMove(body, now, mouse, true, maxForce, -1.0);
///     solver->Simulate();
///
/// When the mouse lets go, the body stops dead unless you tell how fast it goes on, as the mouse has gone of late:
///
///     body->SetLinearVelocity(vx, vy, vz);
///
/// `examples/Drag.cpp` does all that.
///
/// A body has one move at a time, and a new one takes its place; a body without any begins to move only if `start` is
/// set. A move has at most the given force and torque. Negative ones leave those of a move of the same kind as they
/// are; else they stand for whatever it takes. A limit has to do for weight, friction and speeding up, of all that
/// moves along: about ten times its weight keeps it under a mouse, with less it lags behind, and whatever it takes may
/// crush and throw loose things. Joints hold all the same, and so do fixed bodies that it collides with: it then goes
/// as near as they let it, and rests there. To take a body through others, let them not collide
/// (`TYVDynSolver::CreateCollisionRule`).
///
/// Operations that add a move return 0, or 10 when nothing has come of it. Quaternions have the order
/// that `VEQDynXYZWAutoSwapActive` tells.
class TYVDynKeyframedController final : public TYVDynController {
public:
    using Implementation = VEQDynKeyframedController;
    TYVDynKeyframedController(VEQDynKeyframedController& implementation, TYVDynFactory& factory);

    /// Moves the centre of mass; the body needs an inertia.
    virtual int AddCoGToPointMove(TYVDynPhysical* body, const double target[3], bool start, double maxForce,
                                  double maxTorque);
    /// Moves the point of the body that is now at this place in the world. The body turns about it as it likes; the
    /// torque only serves to turn it where joints or walls do not let it get there otherwise.
    virtual int AddPointToPointMove(TYVDynPhysical* body, const double point[3], const double target[3], bool start,
                                    double maxForce, double maxTorque);
    virtual int AddOrientationMove(TYVDynPhysical* body, const double quaternion[4], bool start, double maxForce,
                                   double maxTorque);
    /// Moves the frame of the body, as `TYVDynPositionable::SetPosition` and `SetOrientation` place it.
    virtual int AddPositionAndOrientationMove(TYVDynPhysical* body, const double position[3],
                                              const double quaternion[4], bool start, double maxForce,
                                              double maxTorque);
    /// Moves that are added from now on leave their point free along this direction; null: along none. Otherwise they
    /// hold its height, too: what is drawn over a table or lies on a scale then does not weigh on it.
    virtual void SetFreeDirection(const double direction[3]);
    virtual VEQDynKeyframedController& GetTYVDynKeyframedControllerImpl() const;

    virtual int GetNbActions() const;
    /// A body that moves, where it goes and where it is: target and present place of its moved point, and its
    /// orientation at the target. Outside the list only the body is written, as null.
    virtual void GetAction(int i, TYVDynPhysical** body, double target[3], double quaternion[4], double point[3]) const;
    virtual void SetActionMaxForceAndTorque(int i, double maxForce, double maxTorque);

    /// Without the constraint, which is on at first, moves push their bodies by the force that would take a free body
    /// to its target in one step. Orientations alone cannot be reached that way.
    virtual void SetUseConstraint(bool use);
    virtual bool GetUseConstraint() const;
};
