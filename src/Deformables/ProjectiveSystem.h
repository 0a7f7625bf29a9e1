#pragma once

#include <cstdio>
#include <memory>
#include <vector>

#include "Frame/Memory/ModelArray.h"
#include "Support/SparseDirectSolver.h"
#include "Support/VEQTYV3Vector.h"

/// Something that each vertex has, such as its position.
using VertexVectors = ModelArray<VEQTYV3Vector>;

/// The half of projective dynamics that concerns all vertices at once (Bouaziz et al., Projective Dynamics: Fusing
/// Constraint Projections for Fast Simulation, 2014): one sparse symmetric matrix A, the same for x, y and z, that
/// stays from step to step, and A dX = F solved for the displacements that forces make.
///
/// Each constraint adds terms w (gᵀ x − target)². A piece whose terms only say how its vertices stand to each other has
/// no place of its own; its first vertex resists as much as it is held by the others.
class ProjectiveSystem {
public:
    explicit ProjectiveSystem(VEQMemAllocator& allocator);
    ~ProjectiveSystem();

    /// Forgets all terms.
    void Begin(int nbVertices);
    /// Adds to A(i, j) and A(j, i), or once to A(i, i).
    void Add(int i, int j, double value) { terms_.push_back({std::min(i, j), std::max(i, j), value}); }
    /// Term that pulls a vertex to a place.
    void AddPull(int i, double weight);
    /// Conjugate gradients from now on, up to this residual, instead of a factorisation.
    void SolveIteratively(double tolerance);

    /// All terms are there. False: they are not enough, and every vertex resists a little.
    bool Prepare();
    /// What was missing then, as a number below 0.
    double GetSmallestPivot() const { return smallestPivot_; }
    /// Forces and displacements may be one array. What a fourth array holds is solved, too.
    void Solve(const VertexVectors& forces, VertexVectors& moves, ModelArray<double>* more = nullptr);

    /// Force for each unit of displacement while all others stand, without what `Stiffen` has added.
    double GetStiffness(int vertex) const;
    /// A stiffness that seldom changes, and the matrix with it.
    static double RoundUp(double stiffness, double perOctave);
    /// Lets a vertex resist by so much more for as long as it touches something; 0: no more.
    void Stiffen(int vertex, double weight);
    /// Grows with every change.
    int GetRevision() const { return revision_; }

    /// Vertices that hang together.
    struct Piece {
        int nbVertices = 0;
        int nbEntries = 0;
        int nbFactorEntries = 0;  // −1: not factorised
    };
    /// Vertices that stand alone are left out.
    std::vector<Piece> GetPieces() const;
    /// As text, in coordinates that count from 1.
    void Write(std::FILE* file) const;
    /// As conjugate gradients need it: y = A x.
    void Multiply(const double* x, double* y) const;

private:
    struct Term {
        int i, j;
        double value;
    };

    class Coordinate;

    bool Factorize();
    void Compress();
    void HoldLoosePieces();
    SparseMatrixView GetMatrix() const;
    /// It comes first in its row.
    double& GetDiagonal(int i) { return values_[rowStarts_[i]]; }

    int nbVertices_ = 0;
    ModelArray<Term> terms_;
    ModelArray<double> pulls_;  // weights by vertex
    ModelArray<int> rowStarts_, columns_;
    ModelArray<double> values_;
    ModelArray<int> pieces_;        // by vertex
    ModelArray<double> additions_;  // by `Stiffen`
    SparseDirectSolver factor_;
    SparseDirectSolver::Times solutionTimes_;
    double orderTime_ = 0.0, factorTime_ = 0.0;
    double smallestPivot_ = 0.0;
    bool isRough_ = false;
    int revision_ = 0;
    bool isIterative_ = false;
    double tolerance_ = 0.0;
    std::unique_ptr<Coordinate> coordinate_;  // that is being solved iteratively
};
