#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynObject.h>

class TYVDynCollidable;
class VEQDynEventManager;

/// One contact between A and B; world axes. Of a watched pair that has parted, only the two collidables are given.
struct TYVDynCollisionEventData {
    TYVDynCollidable* collidableA = nullptr;
    TYVDynCollidable* collidableB = nullptr;
    int hasParted = 0;                // 1 for a watched pair that no longer touches
    double point[3] = {};             // on A
    double normal[3] = {};            // unit
    double impulseDirection[3] = {};  // unit; what a restitution model has given A in the step, else zero
    double impulseMagnitude = 0.0;
    double depth = 0.0;          // the point on B is point + depth · normal
    double area = 0.0;           // of contacts that have one
    double triangle[3][3] = {};  // touched, when a collision detector of the host has named it
    double forceOnA[6] = {};     // force, then torque about the centre of mass
    double forceOnB[6] = {};
    bool reservedFlags[2] = {};
    double relativeVelocity[3] = {};  // of A's point against B's, before the contact acted
    double reservedVector[3] = {};
};

/// A joint that has reached a limit.
struct TYVDynObjectEventData {
    TYVDynObject* object = nullptr;
    int isUpperLimit = 0;
};

/// What happened in the last step of a solver. Records of objects last until the next step.
///
/// Contacts of bodies that sleep are not computed: there are no events for them, although the bodies still touch.
class TYVDynEventManager final : public TYVDynObject {
public:
    /// Code of operations that change nothing: there is no such event.
    static constexpr TYVDynHRESULT outOfRange = 6;

    using Implementation = VEQDynEventManager;
    TYVDynEventManager(VEQDynEventManager& implementation, TYVDynFactory& factory);

    // Contacts of the last step, one event each, and of the step before it.

    virtual int GetNbCollisionEvents() const;
    virtual TYVDynHRESULT GetCollisionEvent(int i, TYVDynCollisionEventData* event) const;
    virtual int GetNbPreviousCollisionEvents() const;
    virtual TYVDynHRESULT GetPreviousCollisionEvent(int i, TYVDynCollisionEventData* event) const;
    /// Lets the pair of a present event report, once, that it has parted.
    virtual TYVDynHRESULT WatchCollisionEvent(int i);

    virtual int GetNbObjectEvents() const;
    /// Upper limits first. An index past the end gives a null object.
    virtual TYVDynHRESULT GetObjectEvent(int i, TYVDynObjectEventData* event) const;

    /// Whether contacts give events where the two collidables leave it open; they do at first.
    virtual TYVDynEventGenerationMode GetEventGenerationMode() const;
    virtual void SetEventGenerationMode(TYVDynEventGenerationMode mode);
    virtual VEQDynEventManager& GetTYVDynEventManagerImpl() const;
};
