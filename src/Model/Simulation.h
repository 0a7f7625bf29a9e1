#pragma once

#include "Frame/VEQDynImplClass.h"
#include "Model/MotionSettings.h"

class MaterialPairTable;
class StateEvent;
class TYVDynFactory;
class VEQDynCollidable;
class VEQDynCollisionModel;
class VEQDynController;
class VEQDynEventManager;
class VEQDynJoint;
class VEQDynWorld;

/// What the objects of a model may ask of the simulation that they take part in. The solver implements it.
class Simulation : public VEQDynImplClass {
public:
    virtual TYVDynFactory& GetFactory() const = 0;
    virtual VEQDynWorld* GetWorld() const = 0;
    /// What happened in the last output step.
    virtual VEQDynEventManager& GetEventManager() const = 0;
    virtual double GetTime() const = 0;
    /// Seconds of the step under way.
    virtual double GetStep() const = 0;
    /// The same of the steps before and after it: this one may be a part of such a step.
    virtual double GetWholeStep() const = 0;
    /// Seconds of the step before it, or of the parts of that one: their mean by the time that they have taken. 0:
    /// there was none.
    virtual double GetFormerStep() const = 0;
    /// Seconds until the host can set anything anew, which may take several steps.
    virtual double GetTimeLeftInCall() const = 0;
    /// Calls of the host that have moved the model.
    virtual unsigned GetNbRuns() const = 0;

    const MotionSettings& GetMotionSettings() const { return motionSettings_; }
    MotionSettings& GetMotionSettings() { return motionSettings_; }
    bool IsInJointCoordinates() const { return motionSettings_.isInJointCoordinates; }
    bool IsSpecialModeActive() const { return motionSettings_.LosesVelocities(); }
    bool IsInertiaIgnored() const { return motionSettings_.isInertiaIgnored; }

    // Contacts

    virtual const MaterialPairTable& GetMaterialPairs() const = 0;
    /// Of pairs without a rule.
    virtual VEQDynCollisionModel* GetDefaultCollisionModel() const = 0;
    /// How deep bodies may sink into each other where no rule says otherwise.
    virtual double GetPermittedDepth() const = 0;
    /// Pairs without a rule collide only while this is on.
    virtual bool IsCollisionDetectionEnabled() const = 0;

    // What changes

    /// Queues a collidable whose placement or state has changed for the next step.
    virtual void AddModifiedCollidable(VEQDynCollidable& collidable) = 0;
    /// To be called when a joint holds its bodies otherwise than before.
    virtual void JointsHaveChanged() = 0;
    /// Joints that the host has added, when they change what they are made of.
    virtual void AddJointAgain(VEQDynJoint& joint) = 0;
    virtual void RemoveJointForNow(VEQDynJoint& joint) = 0;
    /// Joints by which controllers drive bodies. Hosts do not see them.
    virtual void AddGrip(VEQDynJoint& joint) = 0;
    virtual void RemoveGrip(VEQDynJoint& joint) = 0;
    virtual void AddController(VEQDynController& controller) = 0;
    virtual void RemoveController(VEQDynController& controller) = 0;
    /// Lets the event happen when its time has come, in joint coordinates. Whoever adds it takes it out again before it
    /// is destroyed, but not while it happens.
    virtual void AddStateEvent(StateEvent& event) = 0;
    virtual void RemoveStateEvent(StateEvent& event) = 0;

protected:
    using VEQDynImplClass::VEQDynImplClass;

private:
    MotionSettings motionSettings_;
};
