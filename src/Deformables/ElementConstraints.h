#pragma once

#include <array>
#include <span>

#include "Deformables/MakeRoom.h"
#include "Deformables/ProjectiveSystem.h"
#include "Support/VEQTYVQuaternion.h"

/// What the vertices of a soft body are tied to: elements that keep their length, shape, volume or bend.
///
/// Each kind keeps its constraints in arrays, in the order in which they were added. A constraint adds constant terms
/// to the matrix of the body. In each iteration it finds the form at rest that is nearest to where its vertices are,
/// and pulls them there: its forces, taken together, neither push nor turn the body. Lengths are in the frame and the
/// units of the body's mesh.
template <std::size_t N>
class ElementConstraints {
public:
    explicit ElementConstraints(VEQMemAllocator& allocator)
        : vertices_(allocator), weights_(allocator), baseWeights_(allocator) {}

    int GetNb() const { return vertices_.size(); }
    std::span<const int> GetVertices(int i) const { return vertices_[i]; }
    /// With the size of the element at rest, and as given.
    double GetWeight(int i) const { return weights_[i]; }
    double GetBaseWeight(int i) const { return baseWeights_[i]; }

protected:
    /// Without memory it throws and adds nothing. Otherwise there is room in the kind's own arrays as well.
    template <class... OwnArrays>
    void AddElement(const std::array<int, N>& vertices, double weight, double measure, OwnArrays&... ownArrays) {
        MakeRoomForOneMore(vertices_, weights_, baseWeights_, ownArrays...);
        vertices_.push_back(vertices);
        baseWeights_.push_back(weight);
        weights_.push_back(weight * measure);
    }

    ModelArray<std::array<int, N>> vertices_;
    ModelArray<double> weights_, baseWeights_;
};

/// Keeps the length of an edge.
class EdgeConstraints : public ElementConstraints<2> {
public:
    explicit EdgeConstraints(VEQMemAllocator& allocator)
        : ElementConstraints(allocator), lengths_(allocator), springs_(allocator) {}
    void Add(const VertexVectors& x, int a, int b, double weight);
    void AddTo(ProjectiveSystem& system) const;
    void AddForces(const VertexVectors& x, VertexVectors& forces);
    /// Lengths at the vertices, weighted with themselves: sums of l²/L and of l.
    void AddStatistics(const VertexVectors& x, double* values, double* weights) const;
    double GetLargestStretch(const VertexVectors& x) const;

private:
    /// The same in the order of their vertices, so that a vertex is looked up once for several edges.
    struct Spring {
        int a, b;
        double weight, length;
    };
    void Sort();

    ModelArray<double> lengths_;
    ModelArray<Spring> springs_;
};

/// Keeps a vertex at its distance from another one, which feels it only where something holds that: it carries both.
class DistanceConstraints : public ElementConstraints<1> {
public:
    explicit DistanceConstraints(VEQMemAllocator& allocator)
        : ElementConstraints(allocator), references_(allocator), lengths_(allocator) {}
    void Add(const VertexVectors& x, int moved, int reference, bool isReferenceHeld, double weight);
    int GetReference(int i) const { return references_[i].vertex; }
    void AddTo(ProjectiveSystem& system) const;
    void AddForces(const VertexVectors& x, VertexVectors& forces) const;

private:
    struct Reference {
        int vertex;
        bool isHeld;
    };
    ModelArray<Reference> references_;
    ModelArray<double> lengths_;
};

/// Pulls two vertices together.
class CoincidenceConstraints : public ElementConstraints<2> {
public:
    using ElementConstraints::ElementConstraints;
    void Add(int a, int b, double weight) { AddElement({a, b}, weight, 1.0); }
    void AddTo(ProjectiveSystem& system) const;
    void AddForces(const VertexVectors& x, VertexVectors& forces) const;
};

/// Keeps the shape of a triangle, wherever it turns.
class TriangleConstraints : public ElementConstraints<3> {
public:
    explicit TriangleConstraints(VEQMemAllocator& allocator) : ElementConstraints(allocator), shapes_(allocator) {}
    void Add(const VertexVectors& x, int a, int b, int c, double weight);
    void AddTo(ProjectiveSystem& system) const;
    void AddForces(const VertexVectors& x, VertexVectors& forces) const;
    /// Areas at the vertices, weighted with themselves: sums of A²/A₀ and of A.
    void AddStatistics(const VertexVectors& x, double* values, double* weights) const;

private:
    struct Shape {
        double inverse[2][2];  // of the edges from the first vertex, in the triangle's plane, at rest
        double g[3][2];        // what each vertex adds to the deformation
        double area;
    };
    ModelArray<Shape> shapes_;
};

/// Keeps the shape of a tetrahedron, wherever it turns. Many of them are projected side by side.
class TetrahedronConstraints : public ElementConstraints<4> {
public:
    explicit TetrahedronConstraints(VEQMemAllocator& allocator) : ElementConstraints(allocator), blocks_(allocator) {}
    void Add(const VertexVectors& x, int a, int b, int c, int d, double weight);
    void AddTo(ProjectiveSystem& system) const;
    void AddForces(const VertexVectors& x, VertexVectors& forces);

private:
    static constexpr int nbLanes = 32;
    struct Block {
        double inverse[3][3][nbLanes] = {};  // of the edges from the first vertex, at rest
        double rotation[4][nbLanes];         // w, x, y, z: found last time, where the search begins
        double weight[nbLanes] = {};
    };
    static void Turn(const double (&deformation)[3][3][nbLanes], Block& block);
    static void ExportRotation(const Block& block, double (&r)[3][3][nbLanes]);
    VEQTYV3Vector GetRow(std::size_t i, int row) const;

    ModelArray<Block> blocks_;
};

/// Keeps the bend between two triangles (x0, x1 is their common edge): the length of the mean curvature vector there.
class BendingConstraints : public ElementConstraints<4> {
public:
    explicit BendingConstraints(VEQMemAllocator& allocator) : ElementConstraints(allocator), stencils_(allocator) {}
    void Add(const VertexVectors& x, int x0, int x1, int x2, int x3, double weight);
    void AddTo(ProjectiveSystem& system) const;
    void AddForces(const VertexVectors& x, VertexVectors& forces) const;
    /// Product of (r₀/r)^r₀ and sum of r₀ at the ends of the edges.
    void AddStatistics(const VertexVectors& x, double* values, double* weights) const;

private:
    struct Stencil {
        double c[4];
        double curvature;  // at rest
    };
    VEQTYV3Vector ComputeCurvature(const VertexVectors& x, std::size_t i) const;

    ModelArray<Stencil> stencils_;
};
