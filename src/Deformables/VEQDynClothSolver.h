#pragma once

#include <algorithm>

#include "Deformables/VEQDynCloth.h"

/// Moves the vertices of one cloth.
class VEQDynClothSolver {
public:
    explicit VEQDynClothSolver(VEQDynCloth& cloth)
        : cloth_(cloth), velocities_(cloth.GetNbVertices(), cloth.GetMemAllocator()), forces_(velocities_) {}
    virtual ~VEQDynClothSolver() = default;
    VEQDynClothSolver(const VEQDynClothSolver&) = delete;
    VEQDynClothSolver& operator=(const VEQDynClothSolver&) = delete;

    /// Returns how many iterations the solution took.
    virtual int Step(double h) = 0;
    /// Once that is done.
    virtual void PushOthers(double /*h*/) {}
    virtual void FixVertex(int i) { velocities_[i] = {}; }
    virtual void ReleaseVertex(int /*i*/) {}
    virtual void MassesChanged() {}
    /// Of all bodies that it would move.
    virtual void LetGo() {}
    virtual void StandStill() { std::fill(velocities_.begin(), velocities_.end(), VEQTYV3Vector()); }
    const VEQTYV3Vector& GetVelocity(int i) const { return velocities_[i]; }
    const VertexVectors& GetVelocities() const { return velocities_; }

protected:
    /// Gives a fixed vertex the speed that takes it to where it is held by now, and returns the way.
    VEQTYV3Vector FollowHold(int i, double h) {
        const std::size_t v = i;
        const VEQTYV3Vector way = cloth_.GetPosition(i) - cloth_.GetPositions()[v];
        velocities_[v] = way / h;
        return way;
    }

    VEQDynCloth& cloth_;
    VertexVectors velocities_;  // in the cloth's frame
    VertexVectors forces_;      // that act from outside in this step
};
