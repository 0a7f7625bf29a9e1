#pragma once

#include <span>

class TYVDynCollidable;
class TYVDynCollisionLayer;
class TYVDynCollisionRule;
class TYVDynForce;
class TYVDynJoint;
class TYVDynSolver;
class TYVDynWorld;

/// Receives everything that a solver works with, to log it, store it or show it. Implemented by the host; see
/// `TYVDynSolver::WriteInput`. The calls come in this order; what a solver does not have is left out.
class TYVDynSolverWriter {
public:
    virtual ~TYVDynSolverWriter() = default;

    virtual void WriteCollidables(std::span<TYVDynCollidable* const> collidables) = 0;
    virtual void WriteWorld(TYVDynWorld& world) = 0;
    virtual void WriteSolver(TYVDynSolver& solver) = 0;
    /// Of the bodies, one body after the other; what springs do to them belongs to the springs.
    virtual void WriteForceElements(std::span<TYVDynForce* const> forces) = 0;
    virtual void WriteJoints(std::span<TYVDynJoint* const> joints) = 0;
    virtual void WriteCollisionRules(std::span<TYVDynCollisionRule* const> rules) = 0;
    virtual void WriteCollisionLayers(std::span<TYVDynCollisionLayer* const> layers) = 0;
};
