#pragma once

#include <TYVDynamics/TYVDynamics.h>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <utility>
#include <vector>

#include "tests/Support/TestFactory.h"

struct Vector {
    double x = 0.0, y = 0.0, z = 0.0;

    double Norm() const { return std::hypot(x, y, z); }
    friend Vector operator+(const Vector& a, const Vector& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend Vector operator-(const Vector& a, const Vector& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend Vector operator*(double s, const Vector& v) { return {s * v.x, s * v.y, s * v.z}; }
    friend Vector Cross(const Vector& a, const Vector& b) {
        return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
    }
};

inline double Degrees(double angle) {
    return angle / 180.0 * std::numbers::pi;
}

/// A simulation as a host writes it, through the public classes alone. Tests speak in metres, kilograms and seconds;
/// the scene turns them into the units of the host that it plays. At its end everything has to have been given back.
///
/// With the environment variable IN_JOINT_COORDINATES the same tests run in joint coordinates.
class Scene {
public:
    struct Setup {
        Vector gravity = {0.0, 0.0, -9.81};
        double friction = 0.5;
        double restitution = 0.0;
        double step = 0.01;
        // How many of the host's units make a metre and a kilogram.
        double metre = 1.0;
        double kilogram = 1.0;
        // Set by the host; 0: left to the library.
        double scaleDistance = 0.0;
        double scaleMass = 0.0;
    };

    explicit Scene(const Setup& setup) : setup_(setup) {
        factory_->SetTYVDynMessageReceiver(&messages);
        if (setup.scaleDistance != 0.0) factory_->SetScaleDistance(setup.scaleDistance);
        if (setup.scaleMass != 0.0) factory_->SetScaleMass(setup.scaleMass);
        solver = Keep(factory_->CreateSolver(Keep(factory_->CreateSolverConfig())));
        world = Keep(factory_->CreateWorld(nullptr, 1.0 / setup.metre));
        const Vector g = setup.metre * setup.gravity;
        world->SetGravity(g.x, g.y, g.z);
        solver->SetWorld(world);
        solver->SetTimeStep(setup.step);
        if (std::getenv("IN_JOINT_COORDINATES")) solver->EnableRRMode();
        material = Keep(factory_->CreateMaterial(setup.restitution, setup.friction));
    }
    Scene() : Scene(Setup()) {}
    ~Scene() {
        while (!objects_.empty()) {
            factory_->Release(objects_.back());
            objects_.pop_back();
        }
    }

    /// Gives an object back at the end of the scene.
    template <class Object>
    Object* Keep(Object* object) {
        objects_.push_back(object);
        return object;
    }

    // Bodies, all of one material

    /// Takes over the shape, which is in the host's units.
    TYVDynRigidBody* Body(TYVDynShape* shape, double mass, const Vector& moments, const Vector& at) {
        TYVDynInertia* inertia = Keep(factory_->CreateInertia());
        const double unit = setup_.kilogram * setup_.metre * setup_.metre;
        const double hostMoments[] = {unit * moments.x, unit * moments.y, unit * moments.z}, axes[] = {0, 0, 0, 1};
        inertia->SetMass(setup_.kilogram * mass);
        inertia->SetPrincipalInertia(hostMoments, axes);
        TYVDynRigidBody* body = Keep(factory_->CreateRigidBody(shape ? Keep(shape) : nullptr, material, inertia));
        const Vector p = setup_.metre * at;
        body->SetPosition(p.x, p.y, p.z);
        solver->AddPhysical(body);
        return body;
    }

    /// The ground below z = 0, turned about y by an angle: it falls towards +x.
    TYVDynRigidBody* Floor(double slope = 0.0) {
        TYVDynRigidBody* floor = Body(factory_->CreatePlane(), 1.0, {1.0, 1.0, 1.0}, {});
        floor->RotateAroundAxis(0, 0, 0, slope, 0, 1, 0);
        floor->SetFixed(true);
        return floor;
    }
    TYVDynRigidBody* Box(const Vector& half, double mass, const Vector& at) {
        const Vector h = setup_.metre * half;
        const auto moment = [&](double a, double b) { return mass / 3.0 * (a * a + b * b); };
        return Body(factory_->CreateBox(h.x, h.y, h.z), mass,
                    {moment(half.y, half.z), moment(half.x, half.z), moment(half.x, half.y)}, at);
    }
    TYVDynRigidBody* Ball(double radius, double mass, const Vector& at) {
        const double moment = 0.4 * mass * radius * radius;
        return Body(factory_->CreateSphere(setup_.metre * radius), mass, {moment, moment, moment}, at);
    }

    /// Axis along z.
    TYVDynRigidBody* Cylinder(double radius, double halfHeight, double mass, const Vector& at) {
        const double across = mass * (radius * radius / 4.0 + halfHeight * halfHeight / 3.0);
        return Body(factory_->CreateCylinder(setup_.metre * halfHeight, setup_.metre * radius), mass,
                    {across, across, 0.5 * mass * radius * radius}, at);
    }
    /// 1 m along x, 10 cm thick, and nothing that collides; it keeps moving until it has come to rest for good.
    TYVDynRigidBody* Rod(double mass, const Vector& at) {
        constexpr double thickness = 0.1;
        const double along = mass * thickness * thickness / 6.0, across = mass * (1.0 + thickness * thickness) / 12.0;
        TYVDynRigidBody* rod = Body(nullptr, mass, {along, across, across}, at);
        rod->SetAutoSleep(false);
        rod->SetAngularDamping(0.0);
        return rod;
    }

    // Joints

    /// Sets up a joint between bodies of this scene and adds it.
    template <class Joint>
    Joint* Join(Joint* joint, const Vector& anchor, const Vector& axis) {
        const Vector p = setup_.metre * anchor;
        Keep(joint)->SetAnchorPoint(p.x, p.y, p.z);
        joint->SetAxis(axis.x, axis.y, axis.z);
        solver->AddJoint(joint);
        return joint;
    }
    TYVDynHingeJoint* Hinge(TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& anchor, const Vector& axis) {
        return Join(factory_->CreateHingeJoint(a, b), anchor, axis);
    }

    /// Water below z = 0, or in a basin with its origin at the given height.
    TYVDynCollidable* Sea(double dragFactor, TYVDynShape* basin = nullptr, double height = 0.0) {
        TYVDynCollidable* sea = Keep(factory_->CreateCollidable(Keep(basin ? basin : factory_->CreatePlane())));
        sea->SetPosition(0.0, 0.0, setup_.metre * height);
        const double density = setup_.kilogram / std::pow(setup_.metre, 3);
        sea->SetForceField(Keep(factory_->CreateBuoyancy(density, dragFactor)));
        solver->AddCollidable(sea);
        return sea;
    }
    /// Around the z axis; its moments are those of a cylinder.
    TYVDynRigidBody* Capsule(double halfLength, double radius, double mass, const Vector& at) {
        const double across = mass * (radius * radius / 4.0 + halfLength * halfLength / 3.0);
        const double r = setup_.metre * radius;
        return Body(factory_->CreateCapsule(setup_.metre * halfLength, r, r), mass,
                    {across, across, mass * radius * radius / 2.0}, at);
    }
    /// Upright prism around z = 0, as a convex mesh; its base has these corners.
    TYVDynMesh* Plate(const std::vector<Vector>& corners, double halfHeight, bool isInsideOut = false) {
        std::vector<double> vertices;
        std::vector<int> triangles;
        const int nb = static_cast<int>(corners.size());
        for (int i = 0; i < nb; ++i) {
            for (const double z : {-halfHeight, halfHeight})
                vertices.insert(vertices.end(),
                                {setup_.metre * corners[i].x, setup_.metre * corners[i].y, setup_.metre * z});
            const int a = 2 * i, b = 2 * ((i + 1) % nb);
            triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
            if (i > 1) triangles.insert(triangles.end(), {0, a, a - 2, 1, a - 1, a + 1});
        }
        if (isInsideOut) std::ranges::reverse(triangles);
        return factory_->CreateMesh(2 * nb, static_cast<int>(triangles.size() / 3), vertices.data(), triangles.data());
    }
    /// The same with a regular polygon as its base; its moments are those of a cylinder.
    TYVDynRigidBody* Prism(int nbSides, double halfHeight, double radius, double mass, const Vector& at,
                           bool isInsideOut = false) {
        std::vector<Vector> corners;
        for (int i = 0; i < nbSides; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / nbSides;
            corners.push_back({radius * std::cos(angle), radius * std::sin(angle), 0.0});
        }
        const double across = mass * (radius * radius / 4.0 + halfHeight * halfHeight / 3.0);
        return Body(Plate(corners, halfHeight, isInsideOut), mass, {across, across, mass * radius * radius / 2.0}, at);
    }
    /// Adds a closed block to a mesh.
    static void AddBlock(const Vector& from, const Vector& to, std::vector<double>& vertices,
                         std::vector<int>& triangles) {
        const int first = static_cast<int>(vertices.size() / 3);
        for (int i = 0; i < 8; ++i)
            vertices.insert(vertices.end(), {i & 1 ? to.x : from.x, i & 2 ? to.y : from.y, i & 4 ? to.z : from.z});
        for (const int i : {0, 2, 3, 0, 3, 1, 4, 5, 7, 4, 7, 6, 0, 1, 5, 0, 5, 4,
                            2, 6, 7, 2, 7, 3, 0, 4, 6, 0, 6, 2, 1, 3, 7, 1, 7, 5})
            triangles.push_back(first + i);
    }
    /// A soft cube that keeps its shape, for the test to place and to add.
    TYVDynSoftBody* SoftCube(double half, double mass) {
        std::vector<double> vertices;
        std::vector<int> triangles;
        AddBlock({-half, -half, -half}, {half, half, half}, vertices, triangles);
        TYVDynMesh* mesh = Keep(factory_->CreateMesh(8, 12, vertices.data(), triangles.data()));
        TYVDynSoftBody* cube = Keep(factory_->CreateSoftBody(mesh, 1.0));
        cube->SetTotalMass(mass);
        cube->AddShapeMatchingConstraint(20000.0, 1.0);
        cube->SetGravityFromWorld(world);
        cube->SetSelfCollisionThickness(0.005);
        return cube;
    }
    /// A top on two legs, as high as wide, given as one mesh.
    TYVDynRigidBody* Table(double height, double mass, const Vector& at) {
        std::vector<double> vertices;
        std::vector<int> triangles;
        const double r = setup_.metre * height / 2.0;
        AddBlock({-r, -r, 0.5 * r}, {r, r, r}, vertices, triangles);
        AddBlock({-r, -r, -r}, {-0.5 * r, r, 0.5 * r}, vertices, triangles);
        AddBlock({0.5 * r, -r, -r}, {r, r, 0.5 * r}, vertices, triangles);
        TYVDynMesh* mesh = factory_->CreateMesh(24, 36, vertices.data(), triangles.data());
        mesh->SetConvex(false);
        const double moment = mass * height * height / 8.0;
        return Body(mesh, mass, {moment, moment, moment}, at);
    }
    /// Three balls of this radius that touch each other, around the z axis.
    TYVDynRigidBody* Trefoil(double radius, double mass, const Vector& at) {
        const double r = setup_.metre * radius, arm = 2.0 / std::sqrt(3.0) * r;
        const double x[] = {arm, -arm / 2.0, -arm / 2.0}, y[] = {0.0, r, -r}, z[] = {0, 0, 0}, radii[] = {r, r, r};
        const double own = 0.4 * mass * radius * radius, around = 4.0 / 3.0 * mass * radius * radius;
        return Body(factory_->CreateSphereSet(3, x, y, z, radii), mass,
                    {own + around / 2.0, own + around / 2.0, own + around}, at);
    }

    /// Fixed body with a mesh that is not convex.
    TYVDynRigidBody* Surface(std::vector<double> vertices, const std::vector<int>& triangles) {
        for (double& c : vertices)
            c *= setup_.metre;
        TYVDynMesh* mesh =
            factory_->CreateMesh(static_cast<int>(vertices.size() / 3), static_cast<int>(triangles.size() / 3),
                                 vertices.data(), triangles.data());
        mesh->SetConvex(false);
        TYVDynRigidBody* body = Body(mesh, 1.0, {1.0, 1.0, 1.0}, {});
        body->SetFixed(true);
        return body;
    }
    /// Flat floor at z = 0 with x and y in [−size, size], of nb x nb squares cut into two triangles each. Loose
    /// triangles have vertices of their own, as many exports give them.
    TYVDynRigidBody* TiledFloor(double size, int nb, bool loose = false) {
        std::vector<double> vertices;
        std::vector<int> triangles;
        const auto getCoordinate = [&](int i) { return size * (2.0 * i / nb - 1.0); };
        for (int i = 0; i <= nb; ++i) {
            for (int j = 0; j <= nb; ++j) {
                vertices.insert(vertices.end(), {getCoordinate(i), getCoordinate(j), 0.0});
                const int a = i * (nb + 1) + j, b = a + nb + 1;
                if (i < nb && j < nb) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
            }
        }
        if (!loose) return Surface(vertices, triangles);
        std::vector<double> corners;
        for (int& vertex : triangles) {
            const auto first = vertices.begin() + 3 * vertex;
            vertex = static_cast<int>(corners.size() / 3);
            corners.insert(corners.end(), first, first + 3);
        }
        return Surface(corners, triangles);
    }
    /// Fixed height field over x and y in [−size, size], `height(x, y)` high at n × n places.
    template <class Height>
    TYVDynRigidBody* Terrain(double size, int n, Height height) {
        std::vector<double> heights;
        const auto place = [&](int i) { return size * (2.0 * i / (n - 1) - 1.0); };
        for (int j = 0; j < n; ++j) {
            for (int i = 0; i < n; ++i)
                heights.push_back(setup_.metre * height(place(i), place(j)));
        }
        const double half = setup_.metre * size;
        TYVDynRigidBody* body =
            Body(factory_->CreateHeightField(n, n, half, half, heights.data()), 1.0, {1.0, 1.0, 1.0}, {});
        body->SetFixed(true);
        return body;
    }
    /// Walls, floor and ceiling around the origin, seen from inside.
    TYVDynRigidBody* Room(double half) {
        std::vector<double> vertices;
        for (int i = 0; i < 8; ++i)
            vertices.insert(vertices.end(), {i & 1 ? half : -half, i & 2 ? half : -half, i & 4 ? half : -half});
        return Surface(vertices, {0, 3, 2, 0, 1, 3, 4, 7, 5, 4, 6, 7, 0, 5, 1, 0, 4, 5,
                                  2, 7, 6, 2, 3, 7, 0, 6, 4, 0, 2, 6, 1, 7, 3, 1, 5, 7});
    }

    void SetVelocity(TYVDynRigidBody* body, const Vector& linear, const Vector& angular = {}) {
        const Vector v = setup_.metre * linear;
        EXPECT_EQ(body->SetLinearVelocity(v.x, v.y, v.z), TYVDynSuccess);
        EXPECT_EQ(body->SetAngularVelocity(angular.x, angular.y, angular.z), TYVDynSuccess);
    }

    // What a host sees of them

    Vector Position(const TYVDynPhysical* body) const {
        Vector p;
        body->GetCenterOfMassPosition(p.x, p.y, p.z);
        return 1.0 / setup_.metre * p;
    }
    Vector Velocity(const TYVDynPhysical* body) const {
        Vector v;
        body->GetLinearVelocity(v.x, v.y, v.z);
        return 1.0 / setup_.metre * v;
    }
    double Mass(const TYVDynPhysical* body) const { return body->GetInertia()->GetMass() / setup_.kilogram; }
    /// About the world's origin.
    Vector AngularMomentum(const TYVDynPhysical* body) const {
        double moments[3], axes[4], r[3][3];
        body->GetInertia()->GetPrincipalInertia(moments, axes);
        body->GetRotationMatrix(r);
        Vector w;
        body->GetAngularVelocity(w.x, w.y, w.z);
        Vector spin;
        for (int axis = 0; axis < 3; ++axis) {
            const Vector e = {r[0][axis], r[1][axis], r[2][axis]};
            const double along = e.x * w.x + e.y * w.y + e.z * w.z;
            spin = spin + moments[axis] / (setup_.kilogram * setup_.metre * setup_.metre) * along * e;
        }
        return spin + Mass(body) * Cross(Position(body), Velocity(body));
    }

    /// Which all contacts of a body have had in the last step, as the host hears of them.
    Vector ContactForce(const TYVDynPhysical* body) {
        if (!events_) events_ = Keep(solver->GetEventManager());
        Vector sum;
        for (int i = 0; i < events_->GetNbCollisionEvents(); ++i) {
            TYVDynCollisionEventData event;
            events_->GetCollisionEvent(i, &event);
            const double* force = event.collidableA == body ? event.forceOnA : event.forceOnB;
            if (event.collidableA == body || event.collidableB == body)
                sum = sum + Vector{force[0], force[1], force[2]};
        }
        return 1.0 / (setup_.kilogram * setup_.metre) * sum;
    }

    double GetMetre() const { return setup_.metre; }
    /// Kinetic and potential, from the height of the world's origin.
    double Energy(const TYVDynPhysical* body) const {
        double moments[3], axes[4], r[3][3];
        body->GetInertia()->GetPrincipalInertia(moments, axes);
        body->GetRotationMatrix(r);
        Vector w;
        body->GetAngularVelocity(w.x, w.y, w.z);
        const Vector v = Velocity(body), p = Position(body);
        double turning = 0.0;
        for (int axis = 0; axis < 3; ++axis) {
            const double along = r[0][axis] * w.x + r[1][axis] * w.y + r[2][axis] * w.z;
            turning += moments[axis] / (setup_.kilogram * setup_.metre * setup_.metre) * along * along;
        }
        const Vector& g = setup_.gravity;
        return 0.5 * Mass(body) * (v.x * v.x + v.y * v.y + v.z * v.z) + 0.5 * turning -
               Mass(body) * (g.x * p.x + g.y * p.y + g.z * p.z);
    }

    /// Every step has to succeed.
    void Run(double seconds) {
        for (double end = solver->GetTime() + seconds - 1e-9; solver->GetTime() < end;)
            ASSERT_EQ(solver->Simulate(), TYVDynSolver::done);
        if (inspect && std::has_single_bit(++nbRuns_)) inspect(*solver);
    }
    /// Looks at every model that the tests move, now and then.
    static inline void (*inspect)(TYVDynSolver&) = nullptr;

    TestFactory& Factory() { return factory_; }

    MessageLog messages;
    TYVDynSolver* solver;
    TYVDynWorld* world;
    TYVDynMaterial* material;

private:
    Setup setup_;
    unsigned nbRuns_ = 0;
    TestFactory factory_;
    std::vector<TYVDynObject*> objects_;
    TYVDynEventManager* events_ = nullptr;
};
