#pragma once

#include <array>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "Deformables/ProjectiveSystem.h"
#include "Support/DisjointSets.h"
#include "Support/VEQTYVArray.h"

class VEQDynMesh;

/// Keeps the layers of a soft body apart: vertices, edges and triangles that are nearer to each other than a distance.
/// What hangs together and is nearer at rest, as neighbours in a fine mesh are, may stay so. Pairs come from the
/// spatial hash of the mesh.
///
/// While the body moves, `SoftBodyTouches` stops who comes nearer, by forces in balance with all others. What is left
/// to do afterwards goes pair by pair, until little changes: who has been too near before gets apart without any speed,
/// and who has passed through all the same goes back. Each moves by its masses, so that no momentum comes from it.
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
        VertexVectors& start;  // of the step; go along with ways that give no speed
        /// Of a body that moves: by so much layers may be too near. Forces have stopped who has come nearer in the
        /// step, and who put their last error right would lift what lies there again and again. Nothing: there are
        /// none.
        std::optional<double> slack;
        /// Share of the missing way that layers go apart in a step when they are too near again at once after that:
        /// they are squeezed, and would be strained by it again and again. All others go all of it.
        double paceOfSqueezed;
        std::vector<double> inverseMasses;   // 0: it stays where it is
        std::vector<VEQTYV3Vector> normals;  // of what it lies on: it does not go in there; 0 without
    };
    /// Two places of layers that are near each other, each between some vertices.
    struct Near {
        struct End {
            int vertex;
            double share;  // of the place; negative for the second one
        };
        std::array<End, 4> ends;
        std::array<int, 2> names;  // of a vertex, or beyond all vertices of an edge; −1: a triangle
        VEQTYV3Vector normal;      // from the second one to the first one, on their sides when the step began
        double distance;           // that is wanted

        /// The first one becomes the second one.
        void TurnRound() {
            std::swap(names[0], names[1]);
            normal = -normal;
            for (End& end : ends)
                end.share = -end.share;
        }
    };
    /// Where the mesh stands now, the nearest ones first: those that are less farther apart than wanted than this.
    std::vector<Near> FindNear(const VertexVectors& start, const VertexVectors& now, double slack, int stamp);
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
    /// What may come too near to each other: two vertices, two edges, or a vertex and a triangle.
    struct Features {
        enum Kind { eVertices, eEdges, eVertexAndTriangle } kind;
        std::array<int, 4> vertices;
    };
    /// Where they are nearest to each other.
    struct Pair {
        std::array<Near::End, 4> ends;
        VEQTYV3Vector first, second;
        bool haveSides;  // one can only be on the other side by having passed through
    };
    static Pair Locate(const Features& features, const VertexVectors& x);
    std::array<int, 2> Name(const Features& features, const Pair& pair) const;
    /// How a pair stands, and should.
    struct Approach {
        VEQTYV3Vector direction;          // in which the first place gets away from the second one
        double distance, wanted, before;  // before: when the step began
    };
    /// Nothing where there is no direction.
    std::optional<Approach> Look(const Features& features, const Pair& pair, const VertexVectors& start) const;
    /// Calls `visit(features)` for all that may be nearer to each other than a distance, as far as the hash knows.
    template <class Visit>
    void ForEachPair(const VertexVectors& x, double reach, Visit visit);
    void Prepare();
    void FindPieces();
    void PrepareCells();
    void UpdateHash(double reach, int stamp);
    double SeparateAll(const Vertices& vertices, int stamp);
    /// Returns by how much they were too near.
    double Separate(const Vertices& vertices, const Features& features);
    void KeepOrder(const Vertices& vertices, int i, int j) const;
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
    double mostMissed_ = 0.0;   // by which layers have been too near when the step under way began
    bool wereTooNear_ = false;  // in the last step
    double pace_ = 1.0;         // share of the missing way that they go apart in this one

    // Work space
    std::vector<char> isDone_;  // by the ids of features
    std::vector<int> lastMet_;
    VEQTYVArray<int> candidates_;
};

template <class Show>
void SelfCollisions::Resolve(const Vertices& vertices, int& stamp, const Show& showPositions) {
    if (!IsOn()) return;
    showPositions();
    Prepare();
    records_.clear();
    const VertexVectors start = vertices.start;
    double previous = -1.0;
    const bool areTooNear = !vertices.slack || std::exchange(mostMissed_, 0.0) > *vertices.slack;
    pace_ = std::exchange(wereTooNear_, areTooNear) ? vertices.paceOfSqueezed : 1.0;
    for (int pass = 0; areTooNear && pass < nbPasses; ++pass) {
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
