/*
 * Checks how much of a closed triangle mesh lies under water: its submerged volume, wetted area
 * and centre of buoyancy. Measure hands a plane to the operator, runs it and then collects the
 * three results. ExpectNear compares them with closed formulas for blocks, balls, cylinders and
 * columns under waves, or with what another run has given. The water is bounded by that plane
 * unless SetWaterField has set a height field, which rules until it is replaced by null or the
 * buffers are released.
 */
#include "GeometryOps/VEQDynWetBodyOp.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "Shapes/VEQDynHeightField.h"
#include "Support/VEQTYVQuaternion.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestMeshes.h"

namespace {

constexpr double pi = std::numbers::pi;

// What one run gives, or what is expected of it. The area is that of the body's own skin under
// water, without the cut across the body.
struct Immersion {
    double volume = 0.0, area = 0.0;
    VEQTYV3Vector centre;
};

Immersion Measure(VEQDynWetBodyOp& op, const VEQTYV3Vector& point, const VEQTYV3Vector& normal) {
    op.SetPlaneParameters(point, normal);
    EXPECT_EQ(op.Run(), TYVDynSuccess);
    return {op.GetSubmergedVolume(), op.GetWettedArea(), op.GetCenterOfBuoyancy()};
}

// b is the reference: above 1 its volume and area widen the bound in proportion, while the centre
// is held to an absolute distance. A tolerance of 0 demands equal numbers.
void ExpectNear(const Immersion& a, const Immersion& b, double tolerance) {
    EXPECT_NEAR(a.volume, b.volume, tolerance * std::max(1.0, b.volume));
    EXPECT_NEAR(a.area, b.area, tolerance * std::max(1.0, b.area));
    EXPECT_LE((a.centre - b.centre).Norm(), tolerance);
}

/// Part of the block [0, 1]³ with n · u ≤ c, n positive: the corner's tetrahedron less those beyond the other corners.
/// Returns the volume and the first moment.
double CutUnitCube(const VEQTYV3Vector& n, double c, VEQTYV3Vector& moment) {
    // With n = (1, 1, 1) and c = 3 the corners give (27 - 3 * 8 + 3 * 1 - 0) / 6 = 1, the whole
    // cube. A component of n that is zero would divide by zero.
    double volume = 0.0;
    for (int corner = 0; corner < 8; ++corner) {
        const VEQTYV3Vector v(corner & 1, corner >> 1 & 1, corner >> 2);
        const double rest = std::max(0.0, c - Dot(n, v));
        // Corners with an odd number of ones are taken away, the others added, so that overlaps
        // count once.
        const double sign = (corner ^ corner >> 1 ^ corner >> 2) & 1 ? -1.0 : 1.0;
        const double own = sign * rest * rest * rest / (6.0 * n.x * n.y * n.z);
        volume += own;
        // The legs from the corner are rest / n long, and a tetrahedron's centroid lies a quarter
        // of the way along them.
        moment += own * (v + 0.25 * rest * VEQTYV3Vector(1 / n.x, 1 / n.y, 1 / n.z));
    }
    return volume;
}

/// The same in the unit square.
double CutUnitSquare(double nx, double ny, double c) {
    // Beyond the line there is no triangle; without the cut-off the square of a negative length
    // would count.
    const auto square = [](double x) { return x > 0.0 ? x * x : 0.0; };
    return (square(c) - square(c - nx) - square(c - ny) + square(c - nx - ny)) / (2.0 * nx * ny);
}

/// Block centred on the origin, in water below N · x = d.
Immersion CutBlock(const VEQTYV3Vector& half, const VEQTYV3Vector& normal, double d) {
    VEQTYV3Vector n;
    for (int i = 0; i < 3; ++i)
        n[i] = 2.0 * std::abs(normal[i]) * half[i];
    // With x = half * (2u - 1), mirrored where the normal is negative, the plane N · x = d becomes
    // n · u = c.
    const double c = d + 0.5 * (n.x + n.y + n.z);
    Immersion result;
    VEQTYV3Vector moment;
    const double share = CutUnitCube(n, c, moment);
    result.volume = 8.0 * half.x * half.y * half.z * share;
    for (int i = 0; i < 3; ++i) {
        const int j = (i + 1) % 3, k = (i + 2) % 3;
        // The face at u[i] = 0 meets the water at c, the opposite one at c - n[i], as its own
        // share of n · u is spent.
        const double sides = CutUnitSquare(n[j], n[k], c) + CutUnitSquare(n[j], n[k], c - n[i]);
        result.area += 4.0 * half[j] * half[k] * sides;
        result.centre[i] = (normal[i] < 0 ? -1 : 1) * half[i] * (2.0 * moment[i] / share - 1.0);
    }
    return result;
}

class WetBody : public testing::Test {
protected:
    VEQDynWetBodyOp Make(const TestMesh& mesh) { return {allocator, *mesh.Make(allocator)}; }

    CountingAllocator allocator;
    // The seed is fixed and each test gets a fixture of its own, so a test draws the same numbers
    // whichever tests ran before it.
    std::mt19937 random{3};
    std::normal_distribution<double> normal;
    std::uniform_real_distribution<double> uniform{-1.0, 1.0};

    VEQTYV3Vector RandomDirection() {
        // Three normal variates favour no direction, which three uniform ones would.
        VEQTYV3Vector direction(normal(random), normal(random), normal(random));
        direction.Normalize();
        return direction;
    }
};

TEST_F(WetBody, MeasuresBlocksAtAnyAngle) {
    const VEQTYV3Vector half(0.5, 0.7, 1.1);
    VEQDynWetBodyOp op = Make(TestMesh::Box(half.x, half.y, half.z));
    for (int i = 0; i < 200; ++i) {
        const VEQTYV3Vector up = RandomDirection();
        const double reach = std::abs(up.x) * half.x + std::abs(up.y) * half.y + std::abs(up.z) * half.z;
        // The plane stays within 95 % of the block's reach, so it cuts the block and CutBlock
        // doesn't divide by an empty share.
        const double height = 0.95 * reach * uniform(random);
        // Any point of the plane will do.
        const VEQTYV3Vector point = height * up + 3.0 * Cross(up, RandomDirection());
        // The doubled normal shows that its length doesn't matter.
        ExpectNear(Measure(op, point, 2.0 * up), CutBlock(half, up, height), 1e-8);
    }
    EXPECT_NEAR(op.GetTotalVolume(), 8 * half.x * half.y * half.z, 1e-14);
}

TEST_F(WetBody, MeasuresTheUnitCubeWhicheverTrianglesFaceInward) {
    for (const int nbInward : {0, 4, 12}) {  // the first four make opposite faces
        TestMesh cube = TestMesh::Box(0.5, 0.5, 0.5);
        for (int t = 0; t < nbInward; ++t)
            std::swap(cube.triangles[t][1], cube.triangles[t][2]);
        VEQDynWetBodyOp op = Make(cube);
        ExpectNear(Measure(op, {}, {0, 0, 1}), {0.5, 3, {0, 0, -0.25}}, 1e-15);
        ExpectNear(Measure(op, {0, 0, 1}, {0, 0, 1}), {1, 6, {}}, 1e-15);
        ExpectNear(Measure(op, {0, 0, -1}, {0, 0, 1}), {0, 0, {}}, 0);
        // The bottom lies in the plane: it counts as wetted, with no volume and hence a centre of
        // zero.
        ExpectNear(Measure(op, {0, 0, -0.5}, {0, 0, 1}), {0, 1, {}}, 0);  // just touches the water
    }
}

TEST_F(WetBody, MeasuresBalls) {
    const double r = 1.5;
    VEQDynWetBodyOp op = Make(TestMesh::Sphere(r, 200000));
    for (double h : {0.1, 0.8, 1.5, 2.2, 2.9}) {  // immersed depth
        const VEQTYV3Vector up = RandomDirection();
        // Distance of a cap's centroid from the ball's centre; for h = r = 1.5 it is 6.75 / 12 =
        // 0.5625, or 3r / 8.
        const double below = 3 * (2 * r - h) * (2 * r - h) / (4 * (3 * r - h));
        const Immersion cap{pi * h * h * (3 * r - h) / 3, 2 * pi * r * h, -below * up};
        ExpectNear(Measure(op, (h - r) * up, up), cap, 1e-3);
    }
}

TEST_F(WetBody, MeasuresCylindersThatLean) {
    const double r = 0.4, halfHeight = 1.0;
    TestMesh cylinder = TestMesh::Ring(2000, 1, [&](double u, double v) {
        return VEQTYV3Vector(r * std::cos(2 * pi * u), r * std::sin(2 * pi * u), halfHeight * (2 * v - 1));
    });
    // Fans close the two ends. They wind opposite ways, since the ends face opposite ways.
    for (int i = 2; i < 2000; ++i) {
        cylinder.triangles.push_back({0, i, i - 1});
        cylinder.triangles.push_back({2000, 1999 + i, 2000 + i});
    }
    VEQDynWetBodyOp op = Make(cylinder);
    for (double degrees : {0.0, 10.0, 30.0, 55.0}) {
        const double slope = std::tan(degrees / 180 * pi), level = 0.2;  // of the water: z = level + slope x
        // Holds while the water crosses the side wall alone: at 55 degrees it spans 0.2 ± 0.57,
        // within the half height of 1.
        const double length = halfHeight + level;
        const Immersion expected{
            pi * r * r * length,
            pi * r * r + 2 * pi * r * length,
            {slope * r * r / (4 * length), 0, 0.5 * (level - halfHeight) + slope * slope * r * r / (8 * length)}};
        ExpectNear(Measure(op, {0, 0, level}, {-slope, 0, 1}), expected, 1e-5);
    }
}

TEST_F(WetBody, RemembersNothingOfEarlierPlanes) {
    const TestMesh torus = TestMesh::Torus(1.0, 0.3, 5000);
    VEQDynWetBodyOp op = Make(torus);
    VEQTYV3Vector up(0, 0, 1);
    double height = 0.0;
    for (int i = 0; i < 100; ++i) {
        if (i % 10 == 0) {  // sudden turns and jumps, also from dry to drowned
            up = RandomDirection();
            height = 3.0 * uniform(random);
        }
        height += 1e-3 * uniform(random);
        up += 1e-3 * RandomDirection();
        VEQDynWetBodyOp fresh = Make(torus);
        // A tolerance of 0: the operator that has seen other planes must give the very numbers of
        // a new one.
        ExpectNear(Measure(op, height * up, up), Measure(fresh, height * up, up), 0);
    }
}

TEST_F(WetBody, IsExactFarFromTheOrigin) {
    TestMesh far;
    far.Append(TestMesh::Box(0.5, 0.5, 0.5), {1e6, -1e6, 1e6});
    // Volumes summed from the world's origin would have terms near 1e18, where neighbouring
    // doubles are 128 apart.
    VEQDynWetBodyOp op = Make(far);
    ExpectNear(Measure(op, {0, 0, 1e6}, {0, 0, 1}), {0.5, 3, {1e6, -1e6, 1e6 - 0.25}}, 1e-9);
}

TEST_F(WetBody, MeasuresTheSameUnderAFieldWithoutWaves) {
    const double heights[] = {0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1};
    const VEQDynHeightField water(allocator, 4, 3, 9, 9, heights);
    for (const TestMesh& mesh : {TestMesh::Box(0.5, 0.7, 1.1), TestMesh::Torus(3.0, 1.0, 200)}) {
        VEQDynWetBodyOp op = Make(mesh);
        for (int i = 0; i < 50; ++i) {
            VEQTYV3x3Matrix rotation;
            rotation.SetRotation(RandomDirection(), 3.0 * uniform(random));
            const VEQTYVTransformation placement(RandomDirection(), rotation);
            // The point is moved and turned by the placement, the normal only turned, which gives
            // the plane in which the flat field lies.
            const Immersion plane =
                Measure(op, placement * VEQTYV3Point(0, 0, 0.1), placement * VEQTYV3Vector(0, 0, 1));
            op.SetWaterField(&water, placement);
            ExpectNear(Measure(op, {}, {}), plane, 1e-12);
            // Back to the plane, which the next round measures first.
            op.SetWaterField(nullptr);
        }
    }
}

TEST_F(WetBody, FollowsWaves) {
    // A block stands in the sea with its sides along the grid; some of it lies beside the water and under a hole.
    const int n = 9;
    double heights[n * n];
    for (double& height : heights)
        height = 0.3 * uniform(random);
    VEQDynHeightField water(allocator, n, n, 4, 4, heights);
    water.RemoveCell(4, 4);
    TestMesh block;
    block.Append(TestMesh::Box(3, 2, 1), {2, 0, 0});  // over the cells 3 to 7 and 2 to 5
    Immersion expected{0, 0, {}};
    for (int i = 3; i < 8; ++i) {
        for (int j = 2; j < 6; ++j) {
            if (i == 4 && j == 4) continue;
            // The cell's diagonal runs from (i, j) to (i + 1, j + 1); k picks the corner beside
            // it.
            for (const int k : {0, 1}) {  // columns over triangles
                const VEQTYV3Vector p[] = {water.GetNode(i, j), water.GetNode(i + 1, j + 1),
                                           water.GetNode(i + k, j + 1 - k)};
                // Depths above the block's bottom at z = -1, each between 0.7 and 1.3, so the
                // surface meets neither bottom nor top. A triangle has area 1/2.
                const double a = p[0].z + 1, b = p[1].z + 1, c = p[2].z + 1, volume = (a + b + c) / 6;
                const VEQTYV3Vector weighted = p[0] * (2 * a + b + c) + p[1] * (a + 2 * b + c) + p[2] * (a + b + 2 * c);
                expected.volume += volume;
                expected.centre += VEQTYV3Vector(weighted.x, weighted.y, 0) / 24;
                // Integral of z from the bottom to the surface. For depths of 1 it is 6 / 24 - 0.5
                // = -0.25, or a mean z of -0.5.
                expected.centre.z += (a * a + b * b + c * c + a * b + b * c + c * a) / 24 - volume;
            }
        }
    }
    expected.centre /= expected.volume;

    VEQDynWetBodyOp op = Make(block);
    op.SetWaterField(&water);
    // The slanting edge of the wetted sides isn't computed here, so the area is only checked
    // against the 19 cells of bottom and for repeating itself.
    expected.area = Measure(op, {}, {}).area;
    EXPECT_GT(expected.area, 19);  // the bottom
    ExpectNear(Measure(op, {}, {}), expected, 1e-12);
}

TEST_F(WetBody, CountsTheWallsAtTheBorderOfTheWaterIfTold) {
    // A pond of 2 by 4 within a block; its surface leans along x.
    const double heights[] = {-0.1, 0.1, 0.3, -0.1, 0.1, 0.3, -0.1, 0.1, 0.3};
    const VEQDynHeightField water(allocator, 3, 3, 1, 2, heights);
    const VEQTYVTransformation placement({1, 2, 3}, VEQTYVQuaternion(0.5, 0.1, -0.7, 0.5).GetMatrix());
    TestMesh block = TestMesh::Box(3, 3, 1);
    for (VEQTYV3Vector& vertex : block.vertices)
        vertex = placement * VEQTYV3Point(vertex);
    VEQDynWetBodyOp op = Make(block);
    op.SetWaterField(&water, placement);
    EXPECT_NEAR(Measure(op, {}, {}).area, 8, 1e-12);
    op.SetIncludeBorderWalls(true);
    // The pond's outline is 2 * (2 + 4) = 12 long, and the mean depth along it is 1 + 0.1.
    EXPECT_NEAR(Measure(op, {}, {}).area, 8 + 12 * 1.1, 1e-12);

    op.ReleaseBuffers();
    const VEQTYV3Vector up = placement * VEQTYV3Vector(0, 0, 1);
    // Half of the 6 by 6 by 2 block; the pond would give 8 * 1.1 = 8.8, so the field is gone with
    // the buffers.
    EXPECT_NEAR(Measure(op, placement.GetVector(), up).volume, 36, 1e-12) << "the plane again";
}

TEST_F(WetBody, FailsWithoutAPlaneOrABody) {
    VEQDynWetBodyOp op = Make(TestMesh::Box(1, 1, 1));
    op.SetPlaneParameters({}, {});
    EXPECT_EQ(op.Run(), TYVDynFailure);
    // A failed run does no lasting harm: the same operator works once it has a normal.
    ExpectNear(Measure(op, {}, {0, 0, 1}), {4, 12, {0, 0, -0.5}}, 1e-14);

    VEQDynWetBodyOp nothing = Make({});
    nothing.SetPlaneParameters({}, {0, 0, 1});
    EXPECT_EQ(nothing.Run(), TYVDynFailure);
}

}  // namespace
