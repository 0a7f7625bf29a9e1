#pragma once

#include <Eigen/Core>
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
    /// At the beginning of a step.
    void Join(const SoftBodySupports& supports);
    int GetNb() const { return static_cast<int>(sums_.size()); }
    int GetWhole(int vertex) const { return wholes_[static_cast<std::size_t>(vertex)]; }

    struct Inertia {
        double ofMass;  // force of a mass of one for each unit of displacement
        const ModelArray<double>& masses;
        const VertexVectors& free;  // where the vertices would be without any force
        const VertexVectors& arms;  // places about which forces turn
    };
    void Balance(const Inertia& inertia, const std::vector<PushFromOutside>& pushes, VertexVectors& x,
                 std::vector<SoftBodyCarrier>& carriers);

private:
    struct Whole {
        bool isEmpty = true;
        VEQTYV3Vector origin;  // near which the sums are taken
        double mass = 0.0;
        VEQTYV3Vector place;          // times mass
        VEQTYV3x3Matrix spread{0.0};  // the same, squared
        VEQTYV3Vector force, torque;
        Eigen::Matrix<double, 6, 6> resistance = Eigen::Matrix<double, 6, 6>::Zero();  // apart from that of the masses

        // The motion: a turn about the origin comes after the way
        VEQTYV3Vector way, turn;
        VEQTYV3x3Matrix rotation;

        void Add(double mass, const VEQTYV3Vector& x, const VEQTYV3Vector& arm, const VEQTYV3Vector& force);
        void FindMotion();
        VEQTYV3Vector Move(const VEQTYV3Vector& x) const { return origin + way + rotation * (x - origin); }
    };

    std::vector<int> pieces_;  // by vertex
    std::vector<int> wholes_;  // by vertex
    std::vector<int> wholesOfCarriers_;
    std::vector<Whole> sums_;
    DisjointSets sets_;
    std::vector<int> numbers_;
};
