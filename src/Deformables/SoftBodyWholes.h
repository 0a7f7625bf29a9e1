#pragma once

#include <Eigen/Cholesky>
#include <vector>

#include "Deformables/SoftBodySupports.h"
#include "Support/DisjointSets.h"

/// The pieces of a soft body, each with the bodies that hang on it or lie on it, as wholes.
///
/// Inner constraints neither push a whole nor turn it. They don't resist when it moves and turns as if it were rigid,
/// either; the matrix of the system does, though, because it takes every turn for a deformation. So after each
/// iteration every whole is moved as its inertia and what acts from outside demand: then momentum and angular momentum
/// are right, however few iterations there are.
class SoftBodyWholes {
public:
    /// Vertices with the same number belong to one piece.
    void SetPieces(std::vector<int> pieces) { pieces_ = std::move(pieces); }

    struct Inertia {
        double ofMass;  // force of a mass of one for each unit of displacement
        const ModelArray<double>& masses;
        const VertexVectors& free;   // where the vertices would be without any force
        const VertexVectors& start;  // where they come from
        /// Backward Euler keeps the spin if inertia acts where the vertices come from, and the second order if it does
        /// so where they are.
        bool actsAtStart;
    };
    /// Finds the wholes of a step.
    void Join(const SoftBodySupports& supports, const Inertia& inertia);
    int GetNb() const { return wholes_.size(); }
    int GetWhole(int vertex) const { return wholeOfVertex_[vertex]; }
    int CountVertices(int whole) const;
    const VEQTYV3Vector& GetCentreOfMass(int whole) const { return wholes_[whole].free; }
    /// How they resist to moves and turns, as they stand now.
    void Prepare(const std::vector<PushFromOutside>& pushes);
    /// Returns the largest turn, which tells how much was wrong.
    double Balance(const Inertia& inertia, const std::vector<PushFromOutside>& pushes, VertexVectors& x,
                   std::vector<SoftBodyCarrier>& carriers);

private:
    struct Whole {
        double mass = 0.0;
        VEQTYV3Vector free, start;     // centre of mass
        VEQTYV3x3Matrix spread{0.0};   // of the masses about it
        VEQTYV3x3Matrix carried{0.0};  // moments of inertia of the bodies that hang on it
        Eigen::Matrix<double, 6, 6> resistance;
        Eigen::LDLT<Eigen::Matrix<double, 6, 6>> factor;
        double turned = 0.0;  // since then

        VEQTYV3Vector centre;         // of mass, where the whole is now
        VEQTYV3Vector force, torque;  // about it
        VEQTYV3Vector way, turn;      // the turn comes first
        VEQTYV3x3Matrix rotation;

        void ResistByInertia();
        void Factorize();
        void FindMotion();
        VEQTYV3Vector Move(const VEQTYV3Vector& x) const { return centre + way + rotation * (x - centre); }
    };
    /// Calls `visit(whole, first, end)` for neighbouring vertices of the same whole.
    template <class Visit>
    void ForEachRun(Visit visit);
    void FindMembers(const SoftBodySupports& supports);
    void FindCentres(const Inertia& inertia, const std::vector<SoftBodyCarrier>& carriers);
    Whole& At(int i) { return wholes_[i]; }

    std::vector<int> pieces_;  // by vertex
    std::vector<int> wholeOfVertex_;
    std::vector<int> wholeOfCarrier_;
    std::vector<Whole> wholes_;
    DisjointSets sets_;
    std::vector<int> numbers_;
};
