#pragma once

#include <vector>

#include "Solvers/Mechanisms/MechanismReactions.h"

/// What drives joints to their speeds, and is strong enough for that, holds them on the way like joints, or a long step
/// would slow them down.
class DrivesOnWay : public MechanismReactions {
public:
    /// Tells the impulses of motors and the like in the last step.
    void TellWork(EnergyBalance& balance) const;

protected:
    ~DrivesOnWay() = default;

    /// Where the host has moved what a mechanism stands on, motors and end stops hold while the joints close: its arms
    /// go along. False: there is nothing that would.
    bool HoldWhileClosing(double h);
    /// For a new step.
    void ForgetDrives() { overcome_.clear(); }
    /// Whether holding the joints has changed speeds that are driven, by more than a slight share of what moves there.
    bool DoDrivesSlip(double h) const;
    /// Lets them hold from now on. False: there are none.
    bool HoldDrives();
    /// Whoever needs more than his strength for that gives what is left of it, and does not hold any more. False: there
    /// is nobody.
    bool LetDrivesGo(double h, double part);

private:
    void PushOn();

    struct Overcome {
        const VEQDynJoint* joint;
        VEQDynConstraintRow row;
        double impulse;
    };
    std::vector<Overcome> overcome_;  // drives that have held on the way until they were too weak
};
