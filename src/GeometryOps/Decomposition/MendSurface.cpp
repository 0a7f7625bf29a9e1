#include "GeometryOps/Decomposition/MendSurface.h"

#include <numeric>
#include <unordered_map>

#include "Shapes/Queries/VEQDynSpatialHashTable.h"

namespace {

class Mender {
public:
    Mender(const std::vector<VEQTYV3Vector>& vertices, std::vector<IndexTriangle>& triangles, double tolerance)
        : vertices_(vertices), triangles_(triangles), tolerance_(tolerance), substitutes_(vertices.size()) {
        std::iota(substitutes_.begin(), substitutes_.end(), 0);
    }

    std::vector<int> Mend();

private:
    std::vector<int> GetBorderVertices() const;
    void JoinSamePlaces();
    void JoinNearPlaces();
    void Replace(const std::vector<int>& substitutes);
    void RemoveRepeatedTriangles();
    bool SplitOpenEdges();
    void FindNeighbours() { neighbours_ = ::FindNeighbours(vertices_, triangles_); }

    const std::vector<VEQTYV3Vector>& vertices_;
    std::vector<IndexTriangle>& triangles_;
    double tolerance_;
    std::vector<int> substitutes_;  // by vertex
    std::vector<IndexTriangle> neighbours_;
};

std::vector<int> Mender::Mend() {
    FindNeighbours();
    JoinSamePlaces();
    RemoveRepeatedTriangles();
    FindNeighbours();
    if (!GetBorderVertices().empty()) {
        JoinNearPlaces();
        RemoveRepeatedTriangles();
        FindNeighbours();
        constexpr int mostRounds = 10;  // each edge of a triangle takes one, and borders split on both sides take more
        for (int round = 0; round < mostRounds && SplitOpenEdges(); ++round)
            FindNeighbours();
    }
    return std::move(substitutes_);
}

/// At open edges, in ascending order.
std::vector<int> Mender::GetBorderVertices() const {
    std::vector<char> areAtBorder(vertices_.size());
    for (std::size_t t = 0; t < triangles_.size(); ++t) {
        for (int k = 0; k < 3; ++k) {
            if (neighbours_[t][k] < 0) areAtBorder[triangles_[t][k]] = areAtBorder[triangles_[t][(k + 1) % 3]] = true;
        }
    }
    std::vector<int> border;
    for (int v = 0; v < std::ssize(vertices_); ++v) {
        if (areAtBorder[v]) border.push_back(v);
    }
    return border;
}

void Mender::JoinSamePlaces() {
    std::vector<int> border = GetBorderVertices();
    std::sort(border.begin(), border.end(), [&](int a, int b) {
        const int order = Compare(vertices_[a], vertices_[b]);
        return order != 0 ? order < 0 : a < b;
    });
    std::vector<int> substitutes(vertices_.size());
    std::iota(substitutes.begin(), substitutes.end(), 0);
    for (std::size_t i = 1; i < border.size(); ++i) {
        if (vertices_[border[i]] == vertices_[border[i - 1]]) substitutes[border[i]] = substitutes[border[i - 1]];
    }
    Replace(substitutes);
}

void Mender::JoinNearPlaces() {
    const std::vector<int> border = GetBorderVertices();
    std::vector<int> substitutes(vertices_.size());
    std::iota(substitutes.begin(), substitutes.end(), 0);
    VEQDynSpatialHashTable table(static_cast<int>(border.size()) + 1);
    table.SetInverseCellSize(0.25 / tolerance_);
    VEQTYVArray<int> near;
    for (const int v : border) {
        near.RemoveAll();
        table.Query(vertices_[v], near);
        for (int i = 0; i < near.Size() && substitutes[v] == v; ++i) {
            if ((vertices_[near[i]] - vertices_[v]).Norm() <= tolerance_) substitutes[v] = near[i];
        }
        if (substitutes[v] == v) table.Insert(v, vertices_[v], tolerance_, 1);
    }
    Replace(substitutes);
}

void Mender::Replace(const std::vector<int>& substitutes) {
    for (int& v : substitutes_)
        v = substitutes[v];
    for (IndexTriangle& triangle : triangles_) {
        for (int& v : triangle)
            v = substitutes[v];
    }
    std::erase_if(triangles_, [](const IndexTriangle& t) { return t[0] == t[1] || t[1] == t[2] || t[2] == t[0]; });
}

void Mender::RemoveRepeatedTriangles() {
    std::vector<std::pair<IndexTriangle, int>> sorted;
    sorted.reserve(triangles_.size());
    for (IndexTriangle triangle : triangles_) {
        std::sort(triangle.begin(), triangle.end());
        sorted.push_back({triangle, static_cast<int>(sorted.size())});
    }
    std::sort(sorted.begin(), sorted.end());
    for (std::size_t i = 1; i < sorted.size(); ++i) {
        if (sorted[i].first == sorted[i - 1].first) triangles_[sorted[i].second][0] = -1;
    }
    std::erase_if(triangles_, [](const IndexTriangle& triangle) { return triangle[0] < 0; });
}

/// Splits triangles at vertices in the middle of an open edge, at which the triangles beyond it end. At most one edge
/// of each triangle; false when nothing is left to do.
bool Mender::SplitOpenEdges() {
    std::unordered_map<int, std::vector<int>> ends;  // of open edges, by their other end
    const std::size_t nbTriangles = triangles_.size();
    for (std::size_t t = 0; t < nbTriangles; ++t) {
        for (int k = 0; k < 3; ++k) {
            const int a = triangles_[t][k], b = triangles_[t][(k + 1) % 3];
            if (neighbours_[t][k] >= 0) continue;
            ends[a].push_back(b);
            ends[b].push_back(a);
        }
    }
    const auto findStops = [&](int from, int to) {
        VEQTYV3Vector direction = vertices_[to] - vertices_[from];
        const double length = direction.Normalize();
        std::vector<int> stops{from};
        double reached = tolerance_;
        for (int next = from; next >= 0;) {
            double nearest = length - tolerance_;
            next = -1;
            for (const int v : ends[stops.back()]) {
                const VEQTYV3Vector arm = vertices_[v] - vertices_[from];
                const double distance = Dot(arm, direction);
                if (distance <= reached || distance >= nearest || Cross(arm, direction).Norm() > tolerance_) continue;
                nearest = distance;
                next = v;
            }
            if (next >= 0) stops.push_back(next);
            reached = nearest;
        }
        stops.push_back(to);
        return stops;
    };
    for (std::size_t t = 0; t < nbTriangles; ++t) {
        for (int k = 0; k < 3; ++k) {
            if (neighbours_[t][k] >= 0) continue;
            const int apex = triangles_[t][(k + 2) % 3];
            const std::vector<int> stops = findStops(triangles_[t][k], triangles_[t][(k + 1) % 3]);
            if (stops.size() <= 2 || std::find(stops.begin(), stops.end(), apex) != stops.end()) continue;
            triangles_[t] = {stops[0], stops[1], apex};
            for (std::size_t i = 2; i < stops.size(); ++i)
                triangles_.push_back({stops[i - 1], stops[i], apex});
            break;
        }
    }
    return triangles_.size() > nbTriangles;
}

}  // namespace

std::vector<int> MendSurface(const std::vector<VEQTYV3Vector>& vertices, std::vector<IndexTriangle>& triangles,
                             double tolerance) {
    return Mender(vertices, triangles, tolerance).Mend();
}
