/*
 * Checks how geometric joints convert the points and directions that a host gives them. A table
 * pairs each setter with the value expected inside the library and, where there is a getter, with
 * the value the host should read back. The factory has a scale of 10 and a moved origin, and body
 * b is shifted and turned, so a conversion that is left out or done twice changes the numbers. The
 * loop sets, compares the stored value and then compares what is read.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "Joint/Geometric/VEQDynGeometricJoint.h"
#include "tests/Support/TestFactory.h"

// Hosts give elements as points and directions, in the world or in the frame of a body, and read them in the world.

namespace {

using Values = std::array<double, 3>;

// The tolerance is absolute, because the quarter turn leaves tiny remainders where the exact
// result is zero.
void ExpectNear(const Values& values, const Values& expected, const char* what) {
    for (std::size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(values[i], expected[i], 1e-12) << what << ", coordinate " << i;
}

TEST(GeometricJointElements, AreConvertedByWhatTheyAre) {
    TestFactory factory;
    factory->SetScaleDistance(10.0);
    factory->SetTranslateOrigin(0.0, 0.0, 5.0);
    TYVDynRigidBody *a = factory->CreateRigidBody(nullptr), *b = factory->CreateRigidBody(nullptr);
    b->SetPosition(1, 1, 1);
    // In the frame of b, (1, 2, 3) turns into (-2, 1, 3) and the position adds (1, 1, 1), which
    // gives (-1, 2, 4) in the host's world. The library keeps ten times that, with the shift added
    // to z. Directions are turned but neither moved nor scaled: (0, 3, 0) becomes (-3, 0, 0).
    b->RotateAroundAxis(1, 1, 1, std::acos(-1.0) / 2.0, 0, 0, 1);  // x goes to y
    auto* sphere = factory->CreatePointSphereCoincidenceJoint(a, b);
    auto* plane = factory->CreatePointPlaneCoincidenceJoint(a, b);
    auto* circle = factory->CreatePointCircleCoincidenceJoint(a, b);
    auto* points = factory->CreatePointPointSymmetryJoint2D(a, b);
    auto* lines = factory->CreateLineLineSymmetryJoint2D(a, b);
    auto* cylinder = factory->CreatePlaneCylinderTangencyJoint(a, b);

    using enum TYVDynGeometricElement;
    struct Row {
        const char* what;
        VEQDynGeometricJoint& joint;
        TYVDynGeometricElement element;
        std::function<void()> set;
        Values stored;                       // in the library's world
        std::function<void(double*)> get{};  // null: there is none
        Values read{};
    };
    // Unchecked, so it may be used only for joints whose implementation is a VEQDynGeometricJoint,
    // as with the six above.
    const auto of = [](TYVDynJoint* joint) -> VEQDynGeometricJoint& {
        return static_cast<VEQDynGeometricJoint&>(joint->GetTYVDynJointImpl());
    };
    // Asked from the factory, as the stored points contain it in the library's own units: a host's
    // z is kept as 10 * z + shift[2]. The point of the 2D symmetry joint is stored with z = 0 and
    // therefore reads back as -shift[2] / 10.
    double shift[3];
    factory->GetTranslateOrigin(&shift[0], &shift[1], &shift[2]);
    const Row rows[] = {
        {"centre in the world", of(sphere), ePointOfB, [&] { sphere->SetSphere(1, 2, 3); }, {10, 20, 30 + shift[2]}},
        {"point in the world",
         of(sphere),
         ePointOfA,
         [&] { sphere->SetFirstPoint(1, 2, 3); },
         {10, 20, 30 + shift[2]},
         [&](double* v) { sphere->GetFirstPoint(v[0], v[1], v[2]); },
         {1, 2, 3}},
        {"point of a turned body",
         of(sphere),
         ePointOfA,
         [&] { sphere->SetFirstPoint(1, 2, 3, b); },
         {-10, 20, 40 + shift[2]},
         [&](double* v) { sphere->GetFirstPoint(v[0], v[1], v[2]); },
         {-1, 2, 4}},
        {"normal",
         of(plane),
         eDirectionOfB,
         [&] { plane->SetPlaneParameters(0, 0, 5); },
         {0, 0, 5},
         [&](double* v) { plane->GetFirstVector(&v[0], &v[1], &v[2]); },
         {0, 0, 5}},
        {"axis of a circle",
         of(circle),
         eDirectionOfB,
         [&] { circle->SetFirstDirection(0, 3, 0, b); },
         {-3, 0, 0},
         [&](double* v) { circle->GetFirstDirection(v[0], v[1], v[2]); },
         {-3, 0, 0}},
        {"point in the plane",
         of(points),
         ePointOfA,
         [&] { points->SetFirstPoint(1, 2, 3); },
         {10, 20, 0},
         [&](double* v) { points->GetFirstPoint(v[0], v[1], v[2]); },
         {1, 2, -shift[2] / 10}},
        {"point of a line in the plane",
         of(lines),
         ePointOfA,
         [&] { lines->SetFirstPoint(1, 2, 3); },
         {10, 20, 30 + shift[2]},
         [&](double* v) { lines->GetFirstPoint(v[0], v[1], v[2]); },
         {1, 2, 3}},
        {"direction in the plane",
         of(lines),
         eDirectionOfA,
         [&] { lines->SetFirstVector(1, 0, 7); },
         {1, 0, 0},
         [&](double* v) { lines->GetFirstVector(v[0], v[1], v[2]); },
         {1, 0, 0}},
        {"direction of a turned body",
         of(cylinder),
         eDirectionOfB,
         [&] { cylinder->SetFirstDirection(0, 1, 0, b); },
         {-1, 0, 0},
         [&](double* v) { cylinder->GetSecondVector(&v[0], &v[1], &v[2]); },
         {0, 1, 0}},
    };
    // The check follows directly on the setter because several rows share a joint: the second
    // point given to the sphere joint replaces the first.
    for (const Row& row : rows) {
        row.set();
        // Relies on the order of the enumeration, in which the elements for points come before
        // eDirectionOfA. The two kinds are read by different methods.
        const bool isPoint = row.element < eDirectionOfA;
        const VEQTYV3Vector stored = isPoint ? row.joint.GetPoint(row.element) : row.joint.GetVector(row.element);
        ExpectNear({stored.x, stored.y, stored.z}, row.stored, row.what);
        // The centre of the sphere is checked by its stored value alone.
        if (!row.get) continue;
        Values read;
        row.get(read.data());
        ExpectNear(read, row.read, row.what);
    }
    // The joints are released before the two bodies they connect.
    for (TYVDynObject* object :
         std::initializer_list<TYVDynObject*>{sphere, plane, circle, points, lines, cylinder, a, b})
        factory->Release(object);
}

}  // namespace
