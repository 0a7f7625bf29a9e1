#pragma once

#include <TYVDynamics/VEQTYVCollisionData.h>
#include <TYVDynamics/VEQTYVExternalObject.h>

class TYVDynCollidable;
class TYVDynSolver;

/// Collision detector of the host, for shapes that only the host knows or where it knows better. Add it with
/// `TYVDynSolver::AddCollisionDetector`; the solver then runs it in every step, after its own, and lets bodies react to
/// what it finds. Everything is in the host's units.
class ExternalCollisionDetector : public VEQTYVExternalObject {
public:
    /// A solver takes one detector of each name. Null counts as an empty one.
    virtual const char16_t* GetName() const = 0;

    /// Called when a compound, a mesh or a custom shape joins the solver.
    virtual void AddCollidableObject(TYVDynCollidable* collidable) = 0;
    /// Finds all contacts; those less deep than the limit may be left out. False refuses what it has found: no other
    /// detector is asked, and where joint coordinates let steps vary, bodies get there in a shorter one.
    virtual bool ComputeCollisions(double depthLimit) = 0;
    virtual int GetNbCollisionData() const = 0;
    /// Of the last run. Anything but 0 refuses what it has found, too.
    virtual unsigned GetStatus() const = 0;
    /// Contacts without a direction, or with numbers that are none, are left out, with a message.
    virtual void GetCollisionData(int i, VEQTYVCollisionData& data) const = 0;
    /// Of the last run.
    virtual double GetMaxPenetration() const = 0;
    /// While it is off, only pairs with a collision rule collide.
    virtual void SetCollisionDetectionEnabled(bool enabled) = 0;
    /// Collidable of a number that the collision data use.
    virtual TYVDynCollidable* GetCollidableObject(int index) const = 0;

    /// The model has changed: `SetSolverObject`, then `Refresh`.
    virtual void Refresh() = 0;
    virtual void SetSolverObject(TYVDynSolver* solver) = 0;
};
