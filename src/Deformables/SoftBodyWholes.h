#pragma once

#include <Eigen/Core>
#include <vector>

#include "Deformables/SoftBodySupports.h"

/// The pieces of a soft body as wholes.
///
/// Inner constraints neither push a whole nor turn it. They don't resist when it moves and turns as if it were rigid,
/// either; the matrix of the system does, though, because it takes every turn for a deformation. So after each
/// iteration every whole is moved as its inertia and what acts from outside demand: then momentum and angular momentum
/// are right, however few iterations there are.
class SoftBodyWholes {
public:
    /// Vertices with the same number belong to one piece.
    void SetPieces(const std::vector<int>& pieces);

    struct Inertia {
        double ofMass;  // force of a mass of one for each unit of displacement
        const ModelArray<double>& masses;
        const VertexVectors& free;   // where the vertices would be without any force
        const VertexVectors& start;  // where they come from
        /// Backward Euler keeps the spin if inertia acts where the vertices come from, and the second order if it does
        /// so where they are.
        bool actsAtStart;
    };
    /// Begins a step.
    void Begin(const Inertia& inertia);
    int GetNb() const { return wholes_.size(); }
    int GetWhole(int vertex) const { return wholeOfVertex_[vertex]; }
    int CountVertices(int whole) const;
    /// Force that it takes for each unit of displacement.
    double GetMass(int whole) const { return wholes_[whole].mass; }
    const VEQTYV3Vector& GetCentreOfMass(int whole) const { return wholes_[whole].free; }
    /// Where it is now.
    const VEQTYV3Vector& GetCentre(int whole) const { return wholes_[whole].centre; }

    /// Way and turn of a whole, or force and torque about its centre of mass.
    using Vector = Eigen::Matrix<double, 6, 1>;
    using Matrix = Eigen::Matrix<double, 6, 6>;
    /// What resists when they move and turn as they stand now.
    void Prepare(const std::vector<PushFromOutside>& pushes);
    const Matrix& GetResistance(int whole) const { return wholes_[whole].resistance; }
    /// What they feel where the vertices are now.
    void FindLoads(const Inertia& inertia, const std::vector<PushFromOutside>& pushes, const VertexVectors& x);
    Vector GetLoad(int whole) const;
    /// Whether what pushes a whole does so by other levers than when it was prepared.
    bool HaveTurned() const;
    /// The turn comes first.
    void Move(int whole, const Vector& motion);
    /// Takes the vertices along.
    void MoveVertices(VertexVectors& x) const;

private:
    struct Whole {
        double mass = 0.0;
        VEQTYV3Vector free, start;    // centre of mass
        VEQTYV3x3Matrix spread{0.0};  // of the masses about it
        Matrix resistance;
        double turned = 0.0;  // since then

        VEQTYV3Vector centre;         // of mass, where the whole is now
        VEQTYV3Vector force, torque;  // about it
        VEQTYV3Vector way;
        VEQTYV3x3Matrix rotation;

        void ResistByInertia();
        VEQTYV3Vector Move(const VEQTYV3Vector& x) const { return centre + way + rotation * (x - centre); }
    };
    /// Calls `visit(whole, first, end)` for neighbouring vertices of the same whole.
    template <class Visit>
    void ForEachRun(Visit visit) const;

    std::vector<int> wholeOfVertex_;
    std::vector<Whole> wholes_;
};
