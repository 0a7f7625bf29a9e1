#pragma once

#include <vector>

#include "Collision/VEQDynCollisionDetection.h"
#include "Driver/Steps/StepInParts.h"
#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/VEQDynSolverConfig.h"

class StateEvents;
class VEQDynMotionSolverImpSC;

/// What the ways through a step in joint coordinates have in common.
class MechanismStep : public StepInParts {
protected:
    MechanismStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms);

    /// The first trial of a step. Tells the host, too, of bodies that are too deep in each other when it begins.
    TakenStep TryFirst(double h, bool mayGoBack);
    void Keep(TakenStep step) override;

    /// Looks for contacts at the end of a trial step, and remembers those that it was solved with.
    void LookForContacts();
    /// They come back: the host wants to know what they have carried.
    void RestoreContacts();

    VEQDynMotionSolverImpSC& mechanisms_;
    const VEQDynPublicRef<VEQDynSolverConfig> configuration_;  // the host may exchange it meanwhile
    VEQDynCollisionDetection& detector_;
    StateEvents& events_;
    std::vector<VEQDynRef<VEQDynCollision>> formerContacts_;
    // Where the step began
    double startPenetrationRatio_ = 0.0;  // of the largest depth to what is permitted
    bool wasRefused_ = false;             // by a detector of the host

private:
    void ReportClash(const VEQDynCollision& worst) const;
    void ReportPenetration(const VEQDynCollisionDetection::Penetration& worst) const;
};
