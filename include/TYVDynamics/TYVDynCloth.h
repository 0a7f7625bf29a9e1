#pragma once

#include <TYVDynamics/TYVDynPhysical.h>

class TYVDynClothProperties;
class TYVDynWorld;
class VEQDynCloth;
class VEQDynClothLearning;
class VEQDynClothProperties;

/// Cloth: the vertices of a mesh with springs between them. It falls, hangs and lies on other bodies. They feel the
/// vertices that are fixed to them, but not those that lie on them. Two cloths do not touch each other.
///
/// Vertices have numbers from 0. Their positions are in the cloth's own frame. Operations answer 0, or a code that says
/// which argument was wrong.
///
///     TYVDynCloth* cloth = factory->CreateCloth(mesh, factory->CreateClothProperties(0.3, 500, 2, 200, 0, 2, 0));
///     cloth->SetGravityFromWorld(world);
///     cloth->FixVertex(0);
///     solver->AddCloth(cloth);
class TYVDynCloth final : public TYVDynPhysical {
public:
    using Implementation = VEQDynCloth;
    TYVDynCloth(VEQDynCloth& implementation, TYVDynFactory& factory);

    static constexpr int missing = 3;
    static constexpr int noSuchVertex = 6;

    TYVDynCloth* AsCloth() override { return this; }
    /// A cloth keeps the mesh that it was made of, and its masses are those of its vertices: these have no effect.
    void SetShape(TYVDynShape* shape) override;
    void SetInertia(TYVDynInertia* inertia) override;

    /// Copies the values into the cloth's own properties, which it may share with others. Stiffness, damping and
    /// density of a cloth that exists stay as they are.
    virtual int SetProperties(TYVDynClothProperties* properties);
    /// Mass of an area of 1.
    virtual int SetSurfaceDensity(double density);
    /// Moves all vertices as the body has been moved from the origin.
    virtual int ApplyPlacement(TYVDynCollidable* body);

    // Holding vertices: where they are, or on a body, with which they move from then on

    virtual int FixVertex(int i, TYVDynCollidable* body = nullptr);
    virtual int FixVertices(int n, const int* indices, TYVDynCollidable* body = nullptr);
    virtual int FixAllVertices(TYVDynCollidable* body = nullptr);
    /// Puts the vertex on the surface of a body whose shape is a mesh, and holds it there.
    virtual int AttachVertex(int i, TYVDynPhysical* body);
    virtual int ReleaseVertex(int i);
    virtual int ReleaseVertices(int n, const int* indices);
    virtual int ReleaseAllVertices();

    /// Weight by the gravity of now, wherever the cloth is turned later. Replaces forces that were added before.
    virtual int SetGravityFromWorld(TYVDynWorld* world);
    /// Acts in every step from then on. The cloth's own axes.
    virtual int AddVertexForce(int i, double fx, double fy, double fz);
    /// Distance that vertices keep from others.
    virtual int SetThickness(double thickness);

    virtual int GetNbVertices() const;
    /// Null means the origin.
    virtual int SetVertexPosition(int i, const double position[3]);
    /// The body that a vertex is fixed to may be asked for, too: null when it is fixed in its place.
    virtual int GetVertex(int i, double position[3], bool* fixed, TYVDynCollidable** body = nullptr) const;
    /// −1 without vertices.
    virtual int FindNearestVertex(const double position[3]) const;

    // Springs: along edges, across quads, for bending, and against self-collision. States: 0 slack, 1 linear, 2
    // buckling

    virtual int GetNbSprings() const;
    virtual int GetNbSecondarySprings() const;
    virtual int GetNbTertiarySprings() const;
    virtual int GetNbExtraSprings() const;
    virtual int GetSpring(int i, double endA[3], double endB[3], int* state) const;
    virtual int GetSecondarySpring(int i, double endA[3], double endB[3], int* state) const;
    virtual int GetTertiarySpring(int i, double endA[3], double endB[3], int* state) const;
    virtual int GetExtraSpring(int i, double endA[3], double endB[3], int* state) const;

    /// Mean length of the edges at each vertex, over that at rest.
    virtual int ComputeVertexStretch(double* stretch) const;
    virtual int GetNbSolverIterations() const;
    virtual VEQDynCloth& GetTYVDynClothImpl() const;
};

/// Material of cloths, and how they are solved. What has no name here has no effect; it is kept for older hosts.
class TYVDynClothProperties final : public TYVDynObject {
public:
    using Implementation = VEQDynClothProperties;
    TYVDynClothProperties(VEQDynClothProperties& implementation, TYVDynFactory& factory);

    virtual void SetTimeStepControl(bool, double);
    virtual void SetSolverValue(double);
    virtual void SetSolverConvergence(int, double);
    /// Ends a search for the velocities after so many iterations, or when what is left is this share of what was there
    /// at first. A step takes up to six searches, as vertices begin to slide: `GetNbSolverIterations` tells their sum.
    virtual void SetConjugateGradientControl(int limit, double tolerance, int);
    virtual void SetIntegerOption(int);
    virtual void SetFriction(double friction);
    /// Vertices that come closer than the distance are pushed apart.
    virtual void SetSelfCollision(bool enabled, double stiffness, double damping, double distance);
    /// Folds give way under pressure as those of thin sheets do.
    virtual void SetBucklingBending(bool buckles);
    /// Springs pull only, and bending ones push only.
    virtual void SetUnilateralSprings(bool unilateral);
    /// 1: backward Euler, as at first; others: second order, which damps less.
    virtual void SetIntegrationScheme(int scheme);
    virtual VEQDynClothProperties& GetTYVDynClothPropertiesImpl() const;
};

/// No factory makes one.
class TYVDynClothLearning : public TYVDynObject {
public:
    virtual VEQDynClothLearning& GetTYVDynClothLearningImpl() const = 0;

protected:
    using TYVDynObject::TYVDynObject;
};
