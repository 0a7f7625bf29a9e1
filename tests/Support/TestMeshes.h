/*
 * Builds triangle meshes from formulas, so that tests know their shape beforehand. Static
 * functions fill a plain list of vertices and of index triples; the round shapes start from one
 * grid that is closed in one direction, then cap it or join its ends. The result can be appended
 * to another mesh or split into loose triangles before it is turned into the library's mesh
 * classes.
 */
#pragma once

#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>
#include <vector>

#include "Frame/VEQDynRef.h"
#include "Shapes/Meshes/VEQDynMesh.h"

/// Vertices and triangles, made here rather than read from a file.
struct TestMesh {
    std::vector<VEQTYV3Vector> vertices;
    // Each triple holds positions in the vertex list, counted from 0.
    std::vector<std::array<int, 3>> triangles;

    VEQDynRef<VEQDynIPolyMesh> MakePolyMesh(VEQMemAllocator& allocator) const {
        const VEQIPolyMeshCreator creator{&allocator};
        auto mesh = VEQDynRef<VEQDynIPolyMesh>::Adopt(
            creator.CreatePolyMesh(static_cast<int>(vertices.size()), static_cast<int>(triangles.size())));
        // Vertices go in first and in list order, because the triangles refer to them by position.
        for (const VEQTYV3Vector& vertex : vertices)
            mesh->AddVertex(vertex);
        for (const auto& [a, b, c] : triangles)
            mesh->AddTriangle(a, b, c);
        return mesh;
    }
    VEQDynRef<VEQDynMesh> Make(VEQMemAllocator& allocator) const {
        // The poly mesh is a temporary that lives until the end of this whole expression, thus
        // throughout the constructor.
        return VEQDynRef<VEQDynMesh>::Adopt(new (allocator) VEQDynMesh(allocator, *MakePolyMesh(allocator), true));
    }

    /// Surface over a grid of places u, v in [0, 1], closed along u.
    static TestMesh Ring(int nu, int nv, const std::function<VEQTYV3Vector(double u, double v)>& surface) {
        TestMesh mesh;
        for (int j = 0; j <= nv; ++j) {
            // u stops short of 1, where the vertices would repeat those at u = 0, while v takes
            // both ends: nv + 1 rows of nu vertices.
            for (int i = 0; i < nu; ++i)
                mesh.vertices.push_back(surface(static_cast<double>(i) / nu, static_cast<double>(j) / nv));
        }
        for (int j = 0; j < nv; ++j) {
            for (int i = 0; i < nu; ++i) {
                // The modulo joins the last column to the first: for nu = 4, the cell at j = 0, i
                // = 3 has a = 3 and b = 0 and gives {3, 0, 4} and {3, 4, 7}.
                const int a = j * nu + i, b = j * nu + (i + 1) % nu;
                mesh.triangles.push_back({a, b, b + nu});
                mesh.triangles.push_back({a, b + nu, a + nu});
            }
        }
        return mesh;
    }

    /// Cube or block around the origin, outward.
    static TestMesh Box(double hx, double hy, double hz) {
        TestMesh mesh;
        // The bits of i choose the signs of x, y and z: vertex 5, binary 101, is (hx, -hy, hz).
        // The triangles below rely on this numbering.
        for (int i = 0; i < 8; ++i)
            mesh.vertices.push_back({i & 1 ? hx : -hx, i & 2 ? hy : -hy, i & 4 ? hz : -hz});
        mesh.triangles = {{0, 2, 3}, {0, 3, 1}, {4, 5, 7}, {4, 7, 6}, {0, 1, 5}, {0, 5, 4},
                          {2, 6, 7}, {2, 7, 3}, {0, 4, 6}, {0, 6, 2}, {1, 3, 7}, {1, 7, 5}};
        return mesh;
    }

    /// About `nbTriangles` triangles between two poles on the z axis.
    static TestMesh Sphere(double radius, int nbTriangles) {
        const int n = std::max(2, static_cast<int>(std::sqrt(nbTriangles / 4.0)));
        const int nu = 2 * n;
        TestMesh mesh = Ring(nu, n - 2, [&](double u, double v) {
            // The rows leave out the poles: theta runs from pi / n to pi (n - 1) / n. For 400
            // triangles n is 10, so 9 rows of 20 vertices make 320 triangles and the two caps add
            // 40.
            const double phi = 2.0 * std::numbers::pi * u, theta = std::numbers::pi * (1.0 + v * (n - 2)) / n;
            return radius *
                   VEQTYV3Vector(std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi), -std::cos(theta));
        });
        const int south = static_cast<int>(mesh.vertices.size()), north = south + 1;
        mesh.vertices.push_back({0, 0, -radius});
        mesh.vertices.push_back({0, 0, radius});
        for (int i = 0; i < nu; ++i) {
            // Row 0 lies next to the south pole, and top is the first vertex of the last row. The
            // two caps turn in opposite directions so that both face outward.
            const int next = (i + 1) % nu, top = south - nu;
            mesh.triangles.push_back({south, next, i});
            mesh.triangles.push_back({north, top + i, top + next});
        }
        return mesh;
    }

    /// Ring around the z axis.
    static TestMesh Torus(double radius, double tubeRadius, int nbTriangles) {
        const int n = std::max(3, static_cast<int>(std::sqrt(nbTriangles / 2.0)));
        TestMesh mesh = Ring(n, n, [&](double u, double v) {
            const double phi = 2.0 * std::numbers::pi * u, psi = 2.0 * std::numbers::pi * v;
            const double r = radius + tubeRadius * std::cos(psi);
            return VEQTYV3Vector(r * std::cos(phi), r * std::sin(phi), tubeRadius * std::sin(psi));
        });
        // The grid's last row, at v = 1, lies on its first. Taking the indices modulo n * n leads
        // them back to row 0, after which the extra row can be cut off: for n = 10, 100 to 109
        // become 0 to 9.
        for (auto& triangle : mesh.triangles) {
            for (int& i : triangle)
                i %= n * n;
        }
        mesh.vertices.resize(static_cast<std::size_t>(n) * static_cast<std::size_t>(n));
        return mesh;
    }

    /// Open square sheet over x and y in [−size, size] with random heights up to `roughness`.
    static TestMesh Terrain(double size, double roughness, int nbTriangles) {
        const int n = std::max(1, static_cast<int>(std::sqrt(nbTriangles / 2.0)));
        // The fixed seed gives the same heights on each run with the same standard library.
        std::mt19937 random(7);
        std::uniform_real_distribution<double> height(0.0, roughness);
        TestMesh mesh;
        for (int j = 0; j <= n; ++j) {
            for (int i = 0; i <= n; ++i)
                mesh.vertices.push_back({size * (2.0 * i / n - 1.0), size * (2.0 * j / n - 1.0), height(random)});
        }
        for (int j = 0; j < n; ++j) {
            for (int i = 0; i < n; ++i) {
                // A row has n + 1 vertices here, as nothing is closed, so a + n + 1 is the
                // neighbour in the next row.
                const int a = j * (n + 1) + i;
                mesh.triangles.push_back({a, a + 1, a + n + 2});
                mesh.triangles.push_back({a, a + n + 2, a + n + 1});
            }
        }
        return mesh;
    }

    /// Row of thin blocks along x, each a part of its own.
    static TestMesh Comb(int nbTeeth) {
        TestMesh mesh;
        // Blocks 0.4 thick stand 1 apart and leave gaps of 0.6. Four teeth have their centres at
        // -2, -1, 0 and 1.
        for (int i = 0; i < nbTeeth; ++i)
            mesh.Append(Box(0.2, 5.0, 1.0), {i - 0.5 * nbTeeth, 0, 0});
        return mesh;
    }

    void Append(const TestMesh& other, const VEQTYV3Vector& shift = {}) {
        // Taken before the vertices are added: it is what the other mesh's indices have to be
        // moved by.
        const int first = static_cast<int>(vertices.size());
        for (const VEQTYV3Vector& vertex : other.vertices)
            vertices.push_back(vertex + shift);
        for (const auto& [a, b, c] : other.triangles)
            triangles.push_back({first + a, first + b, first + c});
    }
    /// Gives every triangle vertices of its own, as many CAD exports do.
    void Unweld() {
        // Collected apart, since the old vertices are read until the last triangle is done. A box
        // goes from 8 vertices to 36.
        TestMesh loose;
        for (const auto& triangle : triangles) {
            const int first = static_cast<int>(loose.vertices.size());
            for (const int i : triangle)
                loose.vertices.push_back(vertices[static_cast<std::size_t>(i)]);
            loose.triangles.push_back({first, first + 1, first + 2});
        }
        *this = loose;
    }
};
