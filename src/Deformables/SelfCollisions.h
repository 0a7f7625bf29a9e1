#pragma once

#include <array>
#include <set>
#include <utility>
#include <vector>

#include "Deformables/ProjectiveSystem.h"
#include "Support/DisjointSets.h"
#include "Support/VEQTYVArray.h"

class VEQDynMesh;

/// Keeps the layers of a soft body apart: moves vertices, edges and triangles that are nearer to each other than a
/// distance, pair by pair, until little changes. What hangs together and is nearer at rest, as neighbours in a fine
/// mesh are, may stay so. Pairs come from the spatial hash of the mesh. Each moves by its masses, so that no momentum
/// comes from it. Who comes nearer in a step is stopped, and sent back if he has passed through; who has been too near
/// before gets apart without any speed.
class SelfCollisions {
public:
    SelfCollisions(VEQDynMesh& mesh, const VertexVectors& atRest) : mesh_(mesh), atRest_(atRest) {}

    bool vertexVertex = false, vertexTriangle = false, edgeEdge = false;
    double distance = -1.0;  // not positive: not set yet
    int nbPasses = 10;
    double passTolerance = 0.01f;  // sum of all corrections at which passes end
    bool usesCells = false;        // leave out pairs within a cell whose triangles all face one side
    int nbDivisions = 3;           // of the mesh's box, for the cells

    bool IsOn() const { return vertexVertex || vertexTriangle || edgeEdge; }
    /// From the mean length of edges, where the host gives none.
    void ChooseDistance(bool renew);

    // Layers that have to stay on their sides along a direction

    void SetNbGroups(int count);
    void SetGroupOrder(int upper, int lower);
    void SetVertexGroup(int vertex, int group);
    void SetDirection(VEQTYV3Vector direction);
    bool IsGroupOrdered(int vertex, int other) const;

    struct Vertices {
        VertexVectors& now;
        VertexVectors& start;                // of the step; go along with ways that give no speed
        std::vector<double> inverseMasses;   // 0: it stays where it is
        std::vector<VEQTYV3Vector> normals;  // of what it lies on: it does not go in there; 0 without
    };
    /// `showPositions` writes the positions into the mesh.
    template <class Show>
    void Resolve(const Vertices& vertices, int& stamp, const Show& showPositions);
    /// Whether triangles cut each other where the mesh stands now.
    bool Detect(int& stamp);

    /// Corrections of the last step, while the environment asks for them.
    struct Record {
        VEQTYV3Vector before[2], after[2];
    };
    const std::vector<Record>& GetRecords() const { return records_; }

private:
    /// Two places, each between some vertices.
    struct Pair {
        struct End {
            int vertex;
            double share;  // of the place; negative for the second one
        };
        std::array<End, 4> ends;
        VEQTYV3Vector first, second;
        bool haveSides;  // one can only be on the other side by having passed through
    };
    void FindPieces();
    void PrepareCells();
    double SeparateAll(const Vertices& vertices, int stamp);
    double SeparateVertices(const Vertices& vertices);
    double SeparateEdges(const Vertices& vertices);
    double SeparateVerticesFromTriangles(const Vertices& vertices);
    /// Returns by how much the pair was too near. `findPair` finds the two places among given positions.
    template <class FindPair>
    double Separate(const Vertices& vertices, const FindPair& findPair);
    template <class Visit>
    void ForEachCut(const Visit& visit) const;
    bool FindZones(const VertexVectors& start, int stamp, DisjointSets& zones);
    static void MoveZones(const Vertices& vertices, const VertexVectors& start, DisjointSets& zones);
    bool IsWithinOneSidedCell(std::initializer_list<int> vertices) const;
    void AddRecord(const VEQTYV3Vector (&before)[2], const VEQTYV3Vector (&after)[2]);

    VEQDynMesh& mesh_;
    const VertexVectors& atRest_;
    int nbGroups_ = 0;
    std::set<std::pair<int, int>> order_;  // the first lies on the positive side of the second
    std::vector<int> groups_;              // by vertex; −1: none
    std::vector<int> pieces_;              // of the mesh, by vertex
    VEQTYV3Vector direction_;
    std::vector<int> vertexCells_, triangleCells_;
    int nbCells_ = -1;
    std::vector<char> cellMayFold_;
    std::vector<Record> records_;

    // Work space
    std::vector<char> isDone_;
    VEQTYVArray<int> candidates_;
};

template <class Show>
void SelfCollisions::Resolve(const Vertices& vertices, int& stamp, const Show& showPositions) {
    if (!IsOn()) return;
    showPositions();
    if (pieces_.empty()) FindPieces();
    if (usesCells) PrepareCells();
    records_.clear();
    const VertexVectors start = vertices.start;
    double previous = -1.0;
    for (int pass = 0; pass < nbPasses; ++pass) {
        const double total = SeparateAll(vertices, ++stamp);
        showPositions();
        const double gain = previous - total;
        if (total < passTolerance || (gain >= 0.0 && gain < passTolerance)) break;
        previous = total;
    }
    // Passes may end before all is apart, and who is fast is beyond their reach.
    constexpr int mostRounds = 20;
    DisjointSets zones(static_cast<int>(vertices.now.size()));
    for (int round = 0; vertexTriangle && round < mostRounds && FindZones(start, ++stamp, zones); ++round) {
        MoveZones(vertices, start, zones);
        showPositions();
    }
}
