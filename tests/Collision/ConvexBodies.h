/*
 * Supplies random poses and a fixture that builds a body of each kind listed in Body, for tests
 * that run over many pairs of shapes. Random values are drawn from a generator that the caller
 * passes in, so a test with a fixed seed repeats its run. MakeBody picks the proportions for a
 * given size and goes through Make or MakeHull, which place the shapes in the fixture's allocator.
 */
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>
#include <utility>

#include "GeometryOps/Bounds/ConvexHull.h"
#include "Shapes/Meshes/VEQDynTriangle.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynVirtualShape.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

// Values index the names below, so both lists must keep the same order. Tests also use sweptBox as
// the count of the bodies before it.
enum Body { ball, box, plate, cylinder, disc, capsule, cone, hull, brick, triangle, sweptBox, nbBodies };
inline constexpr const char* names[] = {"ball", "box",  "plate", "cylinder", "disc",    "capsule",
                                        "cone", "hull", "brick", "triangle", "sweptBox"};

using Random = std::mt19937;

inline double Uniform(Random& random, double from, double to) {
    return std::uniform_real_distribution<double>(from, to)(random);
}

inline VEQTYV3Vector AnyDirection(Random& random) {
    // Three independent normal values favour no direction once normalized, unlike a point drawn
    // from a cube.
    std::normal_distribution<double> normal;
    VEQTYV3Vector direction(normal(random), normal(random), normal(random));
    direction.Normalize();
    return direction;
}

inline VEQTYVTransformation AnyPlacement(Random& random, double distance) {
    const VEQTYV3Vector axis = AnyDirection(random);
    // This is the half angle of the quaternion, so turns go up to 6 radians. The offset below has
    // exactly the given length.
    const double angle = Uniform(random, 0.0, 3.0), s = std::sin(angle);
    VEQTYVTransformation placement(distance * AnyDirection(random), {});
    placement.SetOrientation(std::cos(angle), s * axis.x, s * axis.y, s * axis.z);
    return placement;
}

/// Bodies of every convex kind.
class ConvexBodies : public testing::Test {
protected:
    template <class Shape, class... Arguments>
    VEQDynRef<VEQDynShape> Make(Arguments&&... arguments) {
        return VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, std::forward<Arguments>(arguments)...));
    }

    // Takes a copy because its triangles are replaced by those of the hull. That makes the surface
    // convex before it is marked so.
    VEQDynRef<VEQDynShape> MakeHull(TestMesh mesh) {
        mesh.triangles = ComputeConvexHull(mesh.vertices);
        auto shape = mesh.Make(allocator);
        shape->SetConvex(true);
        return VEQDynRef<VEQDynShape>(shape);
    }

    /// About `size` wide.
    VEQDynRef<VEQDynShape> MakeBody(int body, double size) {
        const double s = size / 2;
        switch (body) {
            case ball:
                return Make<VEQDynSphere>(s);
            case box:
                return Make<VEQDynBox>(s, 0.5 * s, 0.7 * s);
            case plate:
                return Make<VEQDynBox>(s, s, 1e-3 * s);
            case cylinder:
                return Make<VEQDynCylinder>(s, 0.6 * s);
            case disc:
                return Make<VEQDynCylinder>(0.01 * s, s);
            case capsule:
                return Make<VEQDynCapsule>(0.7 * s, 0.3 * s, 0.3 * s);
            case cone:
                return Make<VEQDynCapsule>(0.5 * s, 0.5 * s, 0.1 * s);
            case hull: {
                // The fixed seed gives the same 30 directions in each call, so hulls of different
                // sizes are scaled copies of one another.
                Random random(5);
                TestMesh mesh;
                for (int i = 0; i < 30; ++i)
                    mesh.vertices.push_back(s * AnyDirection(random));
                return MakeHull(mesh);
            }
            case brick:
                return MakeHull(TestMesh::Box(0.4 * s, 0.7 * s, s));
            case triangle:
                return Make<VEQDynTriangle>(VEQTYV3Vector(-s, -s, 0), VEQTYV3Vector(s, 0, 0), VEQTYV3Vector(0, s, 0));
            default:
                // The inner box is held in a member and so outlives this call, until the next
                // swept body replaces it.
                swept = Make<VEQDynBox>(0.5 * s, 0.3 * s, 0.3 * s);
                return Make<VEQDynVirtualShape>(*swept, VEQTYV3Vector(s, 0.5 * s, 0));
        }
    }

    // Declared before swept because members are destroyed in reverse order: the box is released
    // while its allocator still exists.
    CountingAllocator allocator;
    VEQDynRef<VEQDynShape> swept;
};
