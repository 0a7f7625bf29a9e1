#pragma once

#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Controllers/VEQDynController.h"
#include "Model/Simulation.h"

class ThreadTeam;
class VEQDynSolverConfig;
class VEQDynVTSEngine;

/// What a motion solver asks of the simulation that it moves.
class MotionOwner : public Simulation {
public:
    using Controllers = std::vector<VEQDynPublicRef<VEQDynController>>;

    virtual const std::vector<VEQDynPublicRef<VEQDynCollidable>>& GetCollidables() const = 0;
    virtual const std::vector<VEQDynPublicRef<VEQDynCollisionRule>>& GetCollisionRules() const = 0;
    virtual const Controllers& GetDofControllers() const = 0;
    virtual const Controllers& GetParamControllers() const = 0;
    virtual VEQDynSolverConfig* GetConfiguration() const = 0;

    virtual double GetOutputTimeStep() const = 0;
    /// Until what the host has set for the step under way is to be reached.
    virtual double GetTimeLeftInSubstep() const = 0;
    virtual VEQDynVTSEngine& GetVariableStep() = 0;
    /// Those that the host lets the solver use.
    virtual ThreadTeam& GetThreads() = 0;

    /// Those that have been found for the step under way.
    virtual const std::vector<VEQDynRef<VEQDynCollision>>& GetContacts() const = 0;
    /// Whether contacts of the two have been looked for in this step; not where both rest.
    virtual bool HasLookedAt(const VEQDynCollidable& a, const VEQDynCollidable& b) const = 0;
    /// Another one between the same two.
    virtual VEQDynRef<VEQDynCollision> MakeContact(VEQDynCollidable& a, VEQDynCollidable& b,
                                                   const VEQDynContactData& contact) const = 0;
    /// Whether bodies have to be met where they touch. What pushes them apart by a force law would else give back
    /// energy that it has not taken.
    virtual bool MeetsContacts() const = 0;

    /// Tells the host when a joint gapes or has turned more than the configuration allows.
    virtual void ReportTolerances(const VEQDynJoint& joint) = 0;
    /// After a step: joints that could not be closed. Tells the host of those that do not come nearer.
    virtual void NoteOpenJoints(const std::vector<const VEQDynJoint*>& joints, bool isNewModel) = 0;
    /// Whether it has come apart so far that no mechanism of this size can have it.
    virtual bool IsBroken(const VEQDynJoint& joint, double size) const = 0;
    /// Whether the host watches the steps that followed mechanisms take within this one. It hears when one of them
    /// begins, and when bodies and joints are shown as they are at its end.
    virtual bool ShowsInnerSteps() const = 0;
    virtual void BeginInnerStep(double time) = 0;
    virtual void EndInnerStep(double time) = 0;
    virtual void CountSolverCalls(unsigned jacobianCalls, unsigned residualCalls) = 0;

protected:
    using Simulation::Simulation;
};
