#pragma once

#include <cmath>
#include <vector>

#include "tests/Host/Scene.h"

struct Block {
    TYVDynRigidBody* body;
    Vector half;
};

/// How deep two boxes are in each other, by the axis along which that is least.
inline double MeasureOverlap(const Scene& scene, const Block& a, const Block& b) {
    const Vector apart = scene.Position(a.body) - scene.Position(b.body);
    std::vector<Vector> edges, normals;  // halves of the edges
    for (const Block& block : {a, b}) {
        double r[3][3];
        block.body->GetRotationMatrix(r);
        const double half[] = {block.half.x, block.half.y, block.half.z};
        for (int i = 0; i < 3; ++i)
            edges.push_back(half[i] * Vector{r[0][i], r[1][i], r[2][i]});
    }
    for (int i = 0; i < 6; ++i) {
        normals.push_back(edges[i]);
        for (int k = 3; k < 6 && i < 3; ++k)
            normals.push_back(Cross(edges[i], edges[k]));
    }
    double least = HUGE_VAL;
    for (const Vector& normal : normals) {
        const auto project = [&](const Vector& v) {
            return std::abs(v.x * normal.x + v.y * normal.y + v.z * normal.z) / normal.Norm();
        };
        double overlap = -project(apart);
        for (const Vector& edge : edges)
            overlap += project(edge);
        if (normal.Norm() > 1e-9) least = std::min(least, overlap);  // else the edges are parallel
    }
    return least;
}
