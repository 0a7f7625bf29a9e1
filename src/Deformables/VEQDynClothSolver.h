#pragma once

#include "Deformables/VEQDynCloth.h"

/// Moves the vertices of one cloth.
class VEQDynClothSolver {
public:
    explicit VEQDynClothSolver(VEQDynCloth& cloth);
    virtual ~VEQDynClothSolver() = default;
    VEQDynClothSolver(const VEQDynClothSolver&) = delete;
    VEQDynClothSolver& operator=(const VEQDynClothSolver&) = delete;

    /// Returns how many iterations the solution took.
    virtual int Step(double h) = 0;
    virtual void FixVertex(int i) { velocities_[static_cast<std::size_t>(i)] = {}; }
    virtual void ReleaseVertex(int /*i*/) {}
    const VEQTYV3Vector& GetVelocity(int i) const { return velocities_[static_cast<std::size_t>(i)]; }

protected:
    VEQDynCloth& cloth_;
    VertexVectors positions_, velocities_;  // in the cloth's frame
};

inline VEQDynClothSolver::VEQDynClothSolver(VEQDynCloth& cloth)
    : cloth_(cloth),
      positions_(static_cast<std::size_t>(cloth.GetNbVertices()), cloth.GetMemAllocator()),
      velocities_(positions_.size(), cloth.GetMemAllocator()) {
    for (int i = 0; i < cloth.GetNbVertices(); ++i)
        positions_[static_cast<std::size_t>(i)] = cloth.GetPosition(i);
}
