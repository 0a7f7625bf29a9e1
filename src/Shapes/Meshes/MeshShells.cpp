#include "Shapes/Meshes/MeshShells.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "Shapes/Meshes/EdgeBalance.h"
#include "Shapes/Meshes/MeshClosestPoint.h"
#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

/// Share of its area that the rim of a closed surface may span by rounding.
constexpr double closed = 1e-6;

/// Triangles that hang together, by their places.
class Pieces {
public:
    explicit Pieces(const VEQDynMesh& mesh) : parents_(mesh.GetLastTriangle() + 1) {
        std::iota(parents_.begin(), parents_.end(), 0);
        const MeshPlaces places(mesh);  // of the mesh as it is now
        for (int t = mesh.GetFirstTriangle(); t <= mesh.GetLastTriangle(); ++t) {
            int v[3];
            if (mesh.GetOrientedTriangle(t, v) != TYVDynSuccess || !places.HasCorners(v)) continue;
            for (const int vertex : v)
                parents_[Find(t)] = static_cast<int>(Find(places.GetTriangles(places.GetPlace(vertex)).front()));
        }
    }

    /// A triangle that stands for the piece.
    std::size_t Find(int triangle) {
        std::size_t i = triangle;
        while (parents_[i] != static_cast<int>(i)) {
            parents_[i] = parents_[parents_[i]];
            i = parents_[i];
        }
        return i;
    }

private:
    std::vector<int> parents_;
};

struct Piece {
    std::vector<int> triangles;
    VEQDynAABB box;
    VEQTYV3Vector areaVector;
    double area = 0.0, volume = 0.0;  // twice and six times
    EdgeBalance edges;

    void Add(int triangle, const VEQTYV3Vector (&p)[3], const VEQTYV3Vector& origin) {
        triangles.push_back(triangle);
        for (const VEQTYV3Vector& corner : p)
            box.Add(corner);
        const VEQTYV3Vector normal = Cross(p[1] - p[0], p[2] - p[0]);
        areaVector += normal;
        area += normal.Norm();
        volume += Dot(p[0] - origin, normal);
        edges.Add(p);
    }
    /// Where some triangles face the other way, nobody knows by the nearest one what is inside.
    bool IsClosed() const {
        const bool facesOneWay = edges.IsEven() || !edges.IsClosed();  // rounded corners tell nothing
        return facesOneWay && areaVector.Norm() <= closed * area && volume != 0.0;
    }
    bool Meets(const Piece& other) const {
        for (int i = 0; i < 3; ++i) {
            if (box.min[i] > other.box.max[i] || other.box.min[i] > box.max[i]) return false;
        }
        return true;
    }
};

}  // namespace

MeshShells::MeshShells(const VEQDynMesh& mesh) {
    Pieces pieces(mesh);
    std::vector<int> numbers(mesh.GetLastTriangle() + 1, -1);
    std::vector<Piece> found;
    for (int t = mesh.GetFirstTriangle(); t <= mesh.GetLastTriangle(); ++t) {
        VEQTYV3Vector corners[3];
        if (mesh.GetTriangleCorners(t, corners) != TYVDynSuccess) continue;
        int& number = numbers[pieces.Find(t)];
        if (number < 0) {
            number = found.size();
            found.emplace_back();
        }
        found[number].Add(t, corners, mesh.GetBoxCentre());
    }
    const auto nbOpen = std::erase_if(found, [](const Piece& piece) { return !piece.IsClosed(); });
    areAll_ = nbOpen == 0 && std::ranges::any_of(found, [](const Piece& piece) { return piece.volume > 0.0; });
    const auto isStuck = [&](const Piece& piece) {
        return std::any_of(found.begin(), found.end(),
                           [&](const Piece& other) { return &other != &piece && piece.Meets(other); });
    };
    for (const Piece& piece : found) {
        if (piece.volume > 0.0 && isStuck(piece))
            shells_.push_back({piece.box, piece.volume, VEQDynBoxTree(mesh, piece.triangles)});
    }
    for (const Piece& piece : found) {
        if (piece.volume > 0.0) continue;
        Shell* around = nullptr;  // a hole may stick out of its solid
        for (std::size_t i = 0; !around && i < piece.triangles.size(); ++i) {
            VEQTYV3Vector corners[3];
            mesh.GetTriangleCorners(piece.triangles[i], corners);
            around = FindSolid(corners[0]);
        }
        if (around) around->cavities.push_back({piece.box, piece.volume, VEQDynBoxTree(mesh, piece.triangles)});
    }
}

/// The smallest one around a point; null: none.
MeshShells::Shell* MeshShells::FindSolid(const VEQTYV3Vector& p) {
    Shell* smallest = nullptr;
    for (Shell& shell : shells_) {
        VEQTYV3Vector place;
        const bool isSmaller = !smallest || shell.volume < smallest->volume;
        if (isSmaller && shell.MeasureDepth(p, 0.0, place) > 0.0) smallest = &shell;
    }
    return smallest;
}

double MeshShells::Shell::MeasureDepth(const VEQTYV3Vector& p, double tolerance, VEQTYV3Vector& closest) const {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    const auto place =
        FindNearestPlace(p, infinity, tolerance, [&](const VEQTYV3Vector& from, double reach, auto visit) {
            tree.VisitNear(from, reach, [&](const VEQDynBoxTree::Triangle& t) { return visit(t.corners); });
        });
    if (!place) return -infinity;
    closest = place->point;
    return -place->distance;
}

double MeshShells::FindDepth(const VEQTYV3Vector& p, double tolerance, VEQTYV3Vector& closest) const {
    double deepest = -1.0;
    for (const Shell& shell : shells_) {
        VEQDynAABB grown = shell.box;
        grown.Add(p);
        if (grown.min != shell.box.min || grown.max != shell.box.max) continue;
        VEQTYV3Vector place;
        double depth = shell.MeasureDepth(p, tolerance, place);
        for (const Shell& cavity : shell.cavities) {
            VEQTYV3Vector onCavity;
            const double below = cavity.MeasureDepth(p, tolerance, onCavity);
            if (below >= depth) continue;
            depth = below;
            place = onCavity;
        }
        if (depth <= 0.0 || depth <= deepest) continue;
        deepest = depth;
        closest = place;
    }
    return deepest;
}
