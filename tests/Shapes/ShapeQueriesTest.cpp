/*
 * Compares the answers of shapes with brute force over dense samples of their surfaces. The
 * samplers build point clouds in each shape's own frame, and the fixture pairs every solid with
 * its cloud. The tests then place the shapes at random and hold support points, polytopes, boxes
 * and sphere contacts against the extreme or nearest sample. Samples lie on the surface but can
 * miss its farthest point, so bounds are tight on one side and allow some slack on the other.
 */
#include <gtest/gtest.h>

#include <functional>
#include <numbers>
#include <random>
#include <string>

#include "Shapes/Meshes/VEQDynTriangle.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPoint.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"
#include "Shapes/VEQDynVirtualShape.h"
#include "tests/CountingAllocator.h"

// What shapes say about themselves, held against points all over their surfaces.

namespace {

constexpr double pi = std::numbers::pi;
using Points = std::vector<VEQTYV3Vector>;

VEQTYV3Vector RandomDirection(std::mt19937& random) {
    std::normal_distribution<double> normal;
    // Normally distributed components favour no direction, which uniform ones in a cube would.
    VEQTYV3Vector d(normal(random), normal(random), normal(random));
    d.Normalize();
    return d;
}

VEQTYVTransformation RandomPlacement(std::mt19937& random) {
    std::normal_distribution<double> normal;
    VEQTYVQuaternion q(normal(random), normal(random), normal(random), normal(random));
    // Four normal components, once normalised, give evenly spread rotations. Placements lie 10
    // from the origin, so a forgotten translation shows.
    q.Normalize();
    return {RandomDirection(random) * 10.0, q.GetMatrix()};
}

/// Points (u, v) of a grid over the unit square, the sides included.
void ForGrid(int n, const std::function<void(double, double)>& visit) {
    for (int i = 0; i <= n; ++i) {
        for (int j = 0; j <= n; ++j)
            visit(double(i) / n, double(j) / n);
    }
}

Points SampleBox(double hx, double hy, double hz) {
    Points points;
    ForGrid(150, [&](double u, double v) {
        const double a = 2 * u - 1, b = 2 * v - 1;
        for (const double side : {-1.0, 1.0}) {
            points.push_back({side * hx, a * hy, b * hz});
            points.push_back({a * hx, side * hy, b * hz});
            points.push_back({a * hx, b * hy, side * hz});
        }
    });
    return points;
}

/// Zone of a sphere on the z axis between two latitudes.
void SampleZone(Points& points, double centre, double radius, double from, double to) {
    ForGrid(200, [&](double u, double v) {
        const double latitude = std::lerp(from, to, u), longitude = 2 * pi * v;
        points.push_back({radius * std::cos(latitude) * std::cos(longitude),
                          radius * std::cos(latitude) * std::sin(longitude), centre + radius * std::sin(latitude)});
    });
}

/// Truncated cone around the z axis; a disk when the heights agree.
void SampleCone(Points& points, double r0, double z0, double r1, double z1) {
    ForGrid(200, [&](double u, double v) {
        const double r = std::lerp(r0, r1, u), longitude = 2 * pi * v;
        points.push_back({r * std::cos(longitude), r * std::sin(longitude), std::lerp(z0, z1, u)});
    });
}

Points SampleCylinder(double h, double r) {
    Points points;
    SampleCone(points, 0, -h, r, -h);
    SampleCone(points, r, -h, r, h);
    SampleCone(points, r, h, 0, h);
    return points;
}

Points SampleCapsule(double h, double r1, double r2) {
    // The cone touches both spheres where their normals agree, so one latitude serves for both
    // seams. Radii 0.5 and 0.2 with h = 0.8 give asin(0.3 / 1.6), about 10.8 degrees; equal radii
    // give 0, a plain cylinder. The radii may not differ by more than 2h, or asin has no answer.
    const double seam = std::asin((r1 - r2) / (2 * h));
    Points points;
    SampleZone(points, -h, r1, -pi / 2, seam);
    SampleCone(points, r1 * std::cos(seam), -h + r1 * std::sin(seam), r2 * std::cos(seam), h + r2 * std::sin(seam));
    SampleZone(points, h, r2, seam, pi / 2);
    return points;
}

VEQDynInterval Project(const Points& points, const VEQTYV3Vector& axis) {
    VEQDynInterval interval;
    for (const VEQTYV3Vector& point : points)
        interval.Add({Dot(point, axis), Dot(point, axis)});
    return interval;
}

// A shape under test with samples of its surface in its own frame; the name labels failures.
struct Solid {
    std::string name;
    VEQDynRef<VEQDynShape> shape;
    Points surface;
};

class Shapes : public testing::Test {
protected:
    template <class Shape, class... Arguments>
    VEQDynRef<VEQDynShape> Make(Arguments... arguments) {
        // Adopt takes over the reference a new shape starts with. The allocator belongs to the
        // fixture, so handles local to a test are gone before it is.
        return VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, arguments...));
    }

    std::vector<Solid> MakeSolids() {
        Points sphere;
        SampleZone(sphere, 0, 0.7, -pi / 2, pi / 2);
        // The numbers given to Make and to the sampler have to stay equal, or the shape is
        // measured against another one's surface.
        return {{"sphere", Make<VEQDynSphere>(0.7), sphere},
                {"box", Make<VEQDynBox>(1.0, 0.3, 0.5), SampleBox(1.0, 0.3, 0.5)},
                {"cylinder", Make<VEQDynCylinder>(0.8, 0.5), SampleCylinder(0.8, 0.5)},
                {"disk", Make<VEQDynCylinder>(0.1, 1.0), SampleCylinder(0.1, 1.0)},
                {"capsule", Make<VEQDynCapsule>(0.8, 0.4, 0.4), SampleCapsule(0.8, 0.4, 0.4)},
                {"bottle", Make<VEQDynCapsule>(0.8, 0.5, 0.2), SampleCapsule(0.8, 0.5, 0.2)},
                {"club", Make<VEQDynCapsule>(0.3, 0.1, 0.6), SampleCapsule(0.3, 0.1, 0.6)}};
    }

    CountingAllocator allocator;
    // The fixed seed makes failures repeatable; each test gets a new fixture and so starts the
    // sequence afresh.
    std::mt19937 random{7};
    // The disk of radius 1 has samples 2 pi / 200 apart around its rim, so the worst miss is 1 -
    // cos(pi / 200), about 1.2e-4.
    const double spacing = 1e-3;  // samples miss the farthest point of a round surface by less
};

TEST_F(Shapes, SupportPointsAreTheFarthestOfTheSurface) {
    for (const Solid& solid : MakeSolids()) {
        SCOPED_TRACE(solid.name);
        for (int i = 0; i < 100; ++i) {
            const VEQTYVTransformation placement = RandomPlacement(random);
            const VEQTYV3Vector direction = RandomDirection(random);
            VEQDynSupportMappingData support;
            ASSERT_EQ(solid.shape->SupportMapping(placement.GetMatrix(), direction, support), TYVDynSuccess);
            // The support point comes back in the shape's frame although the direction is the
            // world's. As a vector it is turned but not moved, which matches the projection below,
            // where the direction is turned back instead of all the samples.
            const double reach = Dot(placement * support.point, direction);
            const double farthest = Project(solid.surface, placement.GetMatrix().MultTranspose(direction)).upper;
            // No sample may lie beyond the support point except by rounding, while the support
            // point may pass the samples by their spacing.
            EXPECT_GE(reach, farthest - 1e-12);
            EXPECT_LE(reach, farthest + spacing);
            const VEQTYV3Vector& p = support.point;
            // Reach alone would accept a point beside the shape at the right height, so the point
            // must also belong to it.
            EXPECT_TRUE(solid.shape->IsPointInside(p.x, p.y, p.z, 1e-9));
        }
    }
}

TEST_F(Shapes, BoxesAndPolytopesFitTightly) {
    std::vector<Solid> shapes = MakeSolids();
    shapes.push_back({"point", Make<VEQDynPoint>(), {{0, 0, 0}}});
    const VEQTYV3Vector corners[] = {{1, 0, 0}, {0, 2, 0}, {0, 1, 3}};
    shapes.push_back({"triangle", Make<VEQDynTriangle>(corners[0], corners[1], corners[2]),
                      Points(std::begin(corners), std::end(corners))});

    const auto spheres = VEQDynRef<VEQDynSphereSet>::Adopt(new (allocator) VEQDynSphereSet(allocator));
    const auto compound = VEQDynRef<VEQDynCompound>::Adopt(new (allocator) VEQDynCompound(allocator));
    Points inSpheres, inCompound;
    // These solids' handles end with the loop, so from then on the compound's own references have
    // to keep its parts alive.
    for (const Solid& solid : MakeSolids()) {
        const VEQTYVTransformation placement = RandomPlacement(random);
        ASSERT_EQ(compound->AddPart(solid.shape.Get(), placement, nullptr), TYVDynSuccess);
        for (const VEQTYV3Vector& p : solid.surface)
            inCompound.push_back(placement * VEQTYV3Point(p));
        Points ball;
        SampleZone(ball, 0, 0.5, -pi / 2, pi / 2);
        spheres->AddSphere(placement.GetVector(), 0.5);
        for (const VEQTYV3Vector& p : ball)
            inSpheres.push_back(p + placement.GetVector());
    }
    shapes.push_back({"sphere set", VEQDynRef<VEQDynShape>(spheres), inSpheres});
    shapes.push_back({"compound", VEQDynRef<VEQDynShape>(compound), inCompound});

    // The world axes come first because the box is compared with intervals 0 to 2 below; the
    // random ones make eight.
    std::vector<VEQTYV3Vector> axes{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (int i = 0; i < 5; ++i)
        axes.push_back(RandomDirection(random));
    for (const Solid& solid : shapes) {
        SCOPED_TRACE(solid.name);
        for (int i = 0; i < 20; ++i) {
            const VEQTYVTransformation placement = RandomPlacement(random);
            VEQDynKDOP kdop;
            ASSERT_EQ(solid.shape->ComputeKDOP(placement, axes, 100.0, kdop), TYVDynSuccess);
            ASSERT_EQ(kdop.GetNbAxes(), 8);
            for (int a = 0; a < kdop.GetNbAxes(); ++a) {
                const VEQTYV3Vector& axis = axes[static_cast<std::size_t>(a)];
                // Turning the axis back and shifting the interval by the translation gives the
                // same result as moving every sample.
                const VEQDynInterval expected = Project(solid.surface, placement.GetMatrix().MultTranspose(axis)) +
                                                Dot(axis, placement.GetVector());
                EXPECT_LE(kdop[a].lower, expected.lower + 1e-12);
                EXPECT_GE(kdop[a].lower, expected.lower - spacing);
                EXPECT_GE(kdop[a].upper, expected.upper - 1e-12);
                EXPECT_LE(kdop[a].upper, expected.upper + spacing);
            }
            VEQDynAABB box;
            solid.shape->ComputeAABB(placement, box);
            // Equality is exact: the box has to agree with the polytope to the last bit.
            EXPECT_EQ(box.min, VEQTYV3Vector(kdop[0].lower, kdop[1].lower, kdop[2].lower));
            EXPECT_EQ(box.max, VEQTYV3Vector(kdop[0].upper, kdop[1].upper, kdop[2].upper));
        }
    }
}

TEST_F(Shapes, SphereSetsReachAsFarAsTheirFarthestBall) {
    const double x[] = {-2, 2, 0}, y[] = {0, 0, 1}, z[] = {0, 0, 3}, radii[] = {1, 0.5, -7};  // the last becomes 1
    const VEQDynSphereSet set(allocator, 3, x, y, z, radii);
    for (int i = 0; i < 50; ++i) {
        const VEQTYVTransformation placement = RandomPlacement(random);
        const VEQTYV3Vector direction[] = {RandomDirection(random)};
        VEQDynKDOP kdop;
        set.ComputeKDOP(placement, direction, 100.0, kdop);
        EXPECT_NEAR(Dot(set.SupportMapping(placement, direction[0]), direction[0]), kdop[0].upper, 1e-12);
    }
    EXPECT_TRUE(set.IsPointInside(0, 1, 3.9, 0));
    EXPECT_FALSE(set.IsPointInside(0, 0, 0, 0));
    // The nearest ball has its centre at (-2, 0, 0) and radius 1, so the origin is exactly 1 away
    // from it and a tolerance of 1 just takes it in.
    EXPECT_TRUE(set.IsPointInside(0, 0, 0, 1));
    // This is the extent along x, from -2 - 1 to 2 + 0.5; y gives 3 and z gives 5.
    EXPECT_EQ(set.GetDiameter(), 5.5);
}

TEST_F(Shapes, SmallSpheresTouchWhereTheSurfaceIsNearest) {
    const double radius = 0.08;
    for (const Solid& solid : MakeSolids()) {
        SCOPED_TRACE(solid.name);
        for (int i = 0; i < 300; ++i) {
            const VEQTYV3Vector centre = RandomDirection(random) * std::uniform_real_distribution(0.1, 1.6)(random);
            double distance = 1e9;
            for (const VEQTYV3Vector& p : solid.surface)
                distance = std::min(distance, (p - centre).Norm());
            const bool isInside = solid.shape->IsPointInside(centre.x, centre.y, centre.z, 0);
            // From here on the distance is signed, negative inside, so one formula covers centres
            // on both sides of the surface.
            if (isInside) distance = -distance;

            VEQTYV3Vector normal;
            double depth = 0;
            const bool touches = solid.shape->ComputeSphereContact(centre, radius, normal, depth, /*outside*/ true);
            // The sampled distance is slightly too large, so cases close to touching could go
            // either way and are left undecided.
            if (std::abs(distance - radius) > 0.01) {
                ASSERT_EQ(touches, distance < radius);
            }
            if (touches) {
                EXPECT_NEAR(depth, radius - distance, 0.01);
                EXPECT_NEAR(normal.Norm(), 1, 1e-12);
                // The normal points out of the shape, and depth - radius is the signed distance
                // negated. A centre 0.2 inside has depth 0.28 and moves 0.2 outwards to the
                // surface; a tiny step either way must then change sides.
                const VEQTYV3Vector foot = centre + normal * (depth - radius), out = foot + normal * 1e-6,
                                    in = foot - normal * 1e-6;
                EXPECT_FALSE(solid.shape->IsPointInside(out.x, out.y, out.z, 0));
                EXPECT_TRUE(solid.shape->IsPointInside(in.x, in.y, in.z, 0));
            }
            // The same shape as a container: from inside its wall is as near, and it pushes the other way.
            if (!isInside || solid.name == "disk") continue;
            const bool touchesWall = solid.shape->ComputeSphereContact(centre, radius, normal, depth, false);
            if (std::abs(distance + radius) > 0.01) {
                ASSERT_EQ(touchesWall, -distance < radius);
            }
            if (touchesWall) {
                // Now the normal points inwards, so the wall lies against it. With the wall 0.05
                // away the depth is 0.03, and going back 0.05 and a little more must leave the
                // shape.
                const VEQTYV3Vector out = centre - normal * (radius - depth + 1e-6);
                EXPECT_NEAR(depth, radius + distance, 0.01);
                EXPECT_FALSE(solid.shape->IsPointInside(out.x, out.y, out.z, 0));
            }
        }
    }
}

}  // namespace
