/*
 * Tests shapes without a finite extent, and a custom shape whose content belongs to the host.
 * Polytopes of the plane and the line are cut off at a given reach, which the tests pass in and
 * then look for in the intervals. Local boxes cannot express this, so they come back inverted, and
 * a compound has to merge both kinds of part. The host's shapes are checked for lookup and for
 * balanced reference counts.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynCustomShape.h"
#include "Shapes/VEQDynLine.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"

namespace {

constexpr double reach = 100.0;
const std::vector<VEQTYV3Vector> axes{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

VEQTYVTransformation Tilted(double degrees, const VEQTYV3Vector& translation = {}) {
    VEQTYV3x3Matrix rotation;
    rotation.SetRotation({1, 0, 0}, degrees * std::numbers::pi / 180.0);
    return {translation, rotation};
}

TEST(Plane, PolytopeHoldsTheGroundOfTheWorld) {
    CountingAllocator allocator;
    const VEQDynPlane plane(allocator);
    VEQDynKDOP kdop;
    ASSERT_EQ(plane.ComputeKDOP({}, axes, reach, kdop), TYVDynSuccess);
    EXPECT_EQ(kdop[0].lower, -reach);
    EXPECT_EQ(kdop[0].upper, reach);
    EXPECT_EQ(kdop[2].lower, -reach);
    EXPECT_EQ(kdop[2].upper, 0);

    // Turned over and raised to 7, the plane is solid above, so the interval runs from 7 to the
    // reach. The lower end is only near 7 because the sine of pi is not exactly 0 in doubles.
    plane.ComputeKDOP(Tilted(180, {0, 0, 7}), axes, reach, kdop);
    EXPECT_NEAR(kdop[2].lower, 7, 1e-10);
    EXPECT_EQ(kdop[2].upper, reach);

    // A gentle ramp rises far away.
    for (const double degrees : {0.5, 1.5, -1.5, 3.0, 45.0}) {
        // At 100 from the middle a ramp of 0.5 degrees has already risen 0.87, so treating it as
        // level would cut off ground. Both signs of y are tried because a negative angle rises on
        // the other side.
        const VEQTYVTransformation ramp = Tilted(degrees);
        plane.ComputeKDOP(ramp, axes, reach, kdop);
        for (const double y : {-reach, reach})
            EXPECT_LE((ramp * VEQTYV3Point(0, y, 0)).z, kdop[2].upper + 1e-12) << degrees;
        EXPECT_EQ(kdop[2].lower, -reach);
    }
}

TEST(Line, PolytopeHoldsBothEnds) {
    CountingAllocator allocator;
    const VEQDynLine line(allocator);
    for (const VEQTYV3Vector& axis : {VEQTYV3Vector(0, 0, 1), VEQTYV3Vector(1, 1, 0), VEQTYV3Vector(0, 1, 5)}) {
        VEQTYVTransformation placement;
        placement.SetVector({1, 2, 3});
        VEQTYV3x3Matrix rotation;
        rotation.SetRotation(axis, 0.9);
        placement.SetMatrix(rotation);
        VEQDynKDOP kdop;
        ASSERT_EQ(line.ComputeKDOP(placement, axes, reach, kdop), TYVDynSuccess);
        // The line runs along its own x. Points 90 from its middle stay within 100 on each axis
        // even after the translation of at most 3.
        for (const double s : {-0.9 * reach, 0.9 * reach}) {
            const VEQTYV3Point p = placement * VEQTYV3Point(s, 0, 0);
            for (int i = 0; i < 3; ++i) {
                EXPECT_LE(kdop[i].lower, p[i]);
                EXPECT_GE(kdop[i].upper, p[i]);
            }
        }
    }
    // An offset of 0.05 squares to 0.0025, below 0.01, while 0.2 squares to 0.04. The position
    // along the line does not matter.
    EXPECT_TRUE(line.IsPointInside(1e6, 0.05, 0, 0.01));  // the tolerance is a squared distance
    EXPECT_FALSE(line.IsPointInside(0, 0.2, 0, 0.01));
}

TEST(Plane, PushesSpheresUpFromAnyDepth) {
    CountingAllocator allocator;
    const VEQDynPlane plane(allocator);
    VEQTYV3Vector normal;
    double depth;
    for (const bool outside : {true, false}) {
        ASSERT_TRUE(plane.ComputeSphereContact({0, 0, -3}, 0.5, normal, depth, outside));
        // The centre is 3 below the surface and the radius adds 0.5. The plane pushes up whichever
        // side is asked for.
        EXPECT_EQ(depth, 3.5);
        EXPECT_EQ(normal, VEQTYV3Vector(0, 0, 1));
        EXPECT_FALSE(plane.ComputeSphereContact({0, 0, 0.6}, 0.5, normal, depth, outside));
    }
}

TEST(UnboundedShapes, HaveNoBox) {
    CountingAllocator allocator;
    const VEQDynPlane plane(allocator);
    const VEQDynLine line(allocator);
    VEQTYV3Vector min, max;
    for (const VEQDynShape* shape : {static_cast<const VEQDynShape*>(&plane), static_cast<const VEQDynShape*>(&line)}) {
        shape->GetLocalAABB(min, max);
        // A minimum above the maximum marks a box that holds nothing, so callers have to test for
        // it before using the corners.
        EXPECT_EQ(min, VEQTYV3Vector(1, 1, 1));
        EXPECT_EQ(max, VEQTYV3Vector(-1, -1, -1));
    }

    // A compound's box is that of its other parts; its polytope reaches as far as the plane.
    const auto ground = VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynPlane(allocator));
    const auto ball = VEQDynRef<VEQDynShape>::Adopt(new (allocator) VEQDynSphere(allocator, 2));
    VEQDynCompound compound(allocator);
    compound.AddPart(nullptr, {}, nullptr);
    compound.AddPart(ground.Get(), {}, nullptr);
    compound.AddPart(ball.Get(), 0, 0, 5, {}, nullptr);
    compound.GetLocalAABB(min, max);
    // The ball of radius 2 sits at z = 5, hence 3 to 7. The null part and the plane add nothing to
    // the box.
    EXPECT_EQ(min, VEQTYV3Vector(-2, -2, 3));
    EXPECT_EQ(max, VEQTYV3Vector(2, 2, 7));
    VEQDynKDOP kdop;
    compound.ComputeKDOP({}, axes, reach, kdop);
    EXPECT_EQ(kdop[2].lower, -reach);
    EXPECT_EQ(kdop[2].upper, 7);
}

// Counts references without ever deleting itself, so it can live on the stack. The name is not
// copied and may be null.
class HostShape : public VEQTYVExternalShape {
public:
    explicit HostShape(const char* name) : name_(name) {}
    void AddRef() override { ++nbRefs; }
    void Release() override { --nbRefs; }
    const char* GetName() const override { return name_; }
    double GetContactTolerance() const override { return 0.1; }

    int nbRefs = 0;

private:
    const char* name_;
};

TEST(CustomShape, KeepsTheHostsShapesAndFindsThemByName) {
    CountingAllocator allocator;
    HostShape wheel("wheel"), otherWheel("wheel"), nameless(nullptr);
    {
        VEQDynCustomShape shape(allocator, &nameless);
        shape.AddExternalShape(nullptr);
        shape.AddExternalShape(&wheel);
        shape.AddExternalShape(&otherWheel);
        EXPECT_EQ(shape.GetNbExternalShapes(), 3);
        // The search has to pass the nameless shape, takes the first of two equal names and, as
        // the next line shows, does not accept a mere beginning.
        EXPECT_EQ(shape.GetExternalShape("wheel"), &wheel);
        EXPECT_EQ(shape.GetExternalShape("whee"), nullptr);
        EXPECT_EQ(shape.GetExternalShapeByIndex(0), &nameless);
        EXPECT_EQ(shape.GetExternalShapeByIndex(3), nullptr);
        EXPECT_EQ(shape.GetExternalShapeByIndex(-1), nullptr);
        EXPECT_EQ(wheel.nbRefs, 1);
        VEQDynKDOP kdop;
        EXPECT_NE(shape.ComputeKDOP({}, axes, reach, kdop), TYVDynSuccess);
    }
    // The custom shape was destroyed with the inner scope and has given back its reference.
    EXPECT_EQ(wheel.nbRefs, 0);
}

}  // namespace
