#pragma once

#include <TYVDynamics/TYVDynPhysical.h>

class TYVDynRigidBody;
class TYVDynWorld;
class VEQDynSoftBody;

/// Deformable body made of the vertices of a mesh, which moves with it. Constraints pull vertices towards lengths,
/// shapes, volumes and places; their weights say how much each counts. A constraint holds what it finds when it is
/// added.
///
/// Positions and velocities of vertices are in the body's own frame, unless said otherwise. Vertices have numbers from
/// 0; those that do not exist are ignored. Numbers that are not finite are refused, and so are negative masses and
/// weights. Creating a soft body fixes the units of its factory.
///
/// A weight is a force for each unit of displacement. That of an edge counts times its length at rest, that of a
/// triangle times its area, that of a tetrahedron times its volume (it then is a modulus of elasticity), and that of a
/// bend times a third of the area of its triangles: a host in millimetres has to choose others than one in metres.
///
/// Bodies that vertices are fixed to or touch feel the soft body, and it feels forces and springs as a whole. Joints
/// take a soft body for something fixed: to hang one on a joint, fix some of its vertices to a body, and join that. Two
/// soft bodies touch where one has the other as a collidable, and better still where each has.
///
///     TYVDynSoftBody* cushion = factory->CreateSoftBody(mesh, /*mass of an area of 1*/ 2.0);
///     cushion->SetGravityFromWorld(world);
///     cushion->AddEdgeConstraints(1000.0);
///     cushion->AddPressureConstraint(10.0, /*share of the volume*/ 1.0, 0, nullptr);
///     cushion->AddCollidable(ground, 1);
///     solver->AddSoftBody(cushion);
class TYVDynSoftBody final : public TYVDynPhysical {
public:
    using Implementation = VEQDynSoftBody;
    TYVDynSoftBody(VEQDynSoftBody& implementation, TYVDynFactory& factory);

    /// Code of operations that get a null or a wrong kind of constraint, and do nothing.
    static constexpr int badArgument = 3;

    TYVDynSoftBody* AsSoftBody() override { return this; }
    /// It keeps the mesh that it was made of, and its masses are those of its vertices: these have no effect.
    void SetShape(TYVDynShape* shape) override;
    void SetInertia(TYVDynInertia* inertia) override;
    /// Of the body as a whole: they add the same motion to all vertices.
    TYVDynHRESULT SetLinearVelocity(double vx, double vy, double vz) override;
    TYVDynHRESULT SetAngularVelocity(double wx, double wy, double wz) override;

    virtual int GetNbVertices() const;

    // What moves it

    /// The gravity of now, wherever the body is turned later.
    virtual void SetGravityFromWorld(TYVDynWorld* world);
    /// World axes.
    virtual void AddAcceleration(const double acceleration[3]);

    // Masses; at first each vertex has that of the area around it

    virtual void SetDensityOnTriangles(double density, int count, const int* triangles);
    /// Mass of an area of 1.
    virtual void SetDensity(double density);
    /// Shared out among the vertices; null: all of them.
    virtual void SetVerticesMass(double mass, int count, const int* vertices);
    virtual void SetTotalMass(double mass);

    // Constraints all over the mesh. Weights act times what is held at rest: an edge is a spring of weight × length

    virtual void AddEdgeConstraints(double weight);
    virtual void AddBorderEdgeConstraints(double weight);
    virtual void AddTriangleConstraints(double weight);
    virtual void AddOrientedTriangleConstraints(double weight, const void* ignored = nullptr);
    virtual void AddDefaultTriangleConstraints(double ignored = 0.0);
    /// Stiffness from 0 (as it is) to 1 (as it was, moved and turned as a whole).
    virtual void AddShapeMatchingConstraint(double weight, double stiffness);
    /// Type 0 keeps the distance between the vertices across each edge, type 1 the bend there. With a list, only where
    /// both are in it.
    virtual void AddBendingConstraints(double weight, int type, int count = 0, const int* vertices = nullptr);

    // Contacts

    /// Vertices touch the collidable from outside (1), or from inside of a container (0). They keep a distance from it,
    /// see `SetSelfCollisionThickness`. The body itself is refused: its layers have modes of their own. A collidable
    /// stays for good, also when it has left the solver: move it out of the way.
    virtual int AddCollidable(TYVDynCollidable* collidable, int side);
    virtual void SetSelfCollisionModes(bool vertexVertex, bool vertexTriangle, bool edgeEdge);
    virtual void SetSelfCollisionCells(bool on, int divisions);
    /// Distance that vertices keep from collidables. Negative, and until it is set: the mean length of edges.
    virtual void SetSelfCollisionThickness(double thickness);
    /// That layers keep; 0: chosen from the mean length of edges. What hangs together and is nearer at rest may stay
    /// so.
    virtual void SetSelfCollisionDistance(double distance);

    // Single constraints

    /// Keeps the volume within triangles at a share of what it is now, 1 for as it is. Null: all triangles.
    virtual void AddPressureConstraint(double weight, double pressure, int count, const int* triangles);
    /// Keeps the centre of the volume on a line.
    virtual void AddCoGAlignConstraint(double weight, const double point[3], const double direction[3]);
    /// Holds a vertex where it is, in the world or on a body. A stiffness of 1 leaves it no freedom.
    virtual void AddFixConstraint(double weight, int vertex, TYVDynRigidBody* body, double stiffness);
    virtual void FixBorderVertices(double weight);
    virtual void FixFirstBorderLoop(double weight);
    /// Keeps a vertex at its distance from the line between a point of A and one of B.
    virtual void AddCylinderConstraint(double weight, int vertex, TYVDynRigidBody* a, const double pointOfA[3],
                                       TYVDynRigidBody* b, const double pointOfB[3]);
    virtual void AddEdgeConstraint(double weight, int a, int b);
    /// The reference vertex does not feel it.
    virtual void AddDistanceConstraint(double weight, int moved, int reference);
    virtual void AddCoincidenceConstraint(double weight, int a, int b);
    virtual void AddTriangleConstraint(double weight, int a, int b, int c);
    virtual void AddTetrahedronConstraint(double weight, int a, int b, int c, int d);
    virtual void AddBendingConstraint(double weight, int a, int b, int c, int d);
    /// The body, if there is one, goes along with the vertices.
    virtual void AddShapeMatchingConstraintOnVertices(double weight, int count, const int* vertices, double stiffness,
                                                      TYVDynRigidBody* body);
    /// To a line (2D) or a plane (3D), no vertex by more than the largest move in one iteration.
    virtual void AddReducedDimensionConstraint2D(double weight, int count, const int* vertices, double largestMove);
    virtual void AddReducedDimensionConstraint3D(double weight, int count, const int* vertices, double largestMove);

    // Steps

    /// Iterations end when no vertex moves as far as the tolerance any more. 20 and 0 at first.
    virtual void SetSolverParameters(int maxIterations, double tolerance);
    /// A body that is not dynamic has no inertia: each step brings it nearer to what its constraints ask.
    virtual void SetDynamic(bool dynamic);
    /// Largest stretch of an edge constraint, at least 1.
    virtual double ComputeConstraintRatio() const;
    /// Of all pressure constraints: a share of the volume at rest, or six times the volume itself.
    virtual void SetPressure(bool isRatio, double value);
    /// Moves the point that a vertex is fixed to; in the world.
    virtual void SetConstraintTarget(int vertex, double x, double y, double z);
    /// For every vertex; what stands there for those that are not fixed does not matter.
    virtual void SetConstraintTargets(const double* points);

    // Results

    /// Six times the volume.
    virtual double ComputeEnclosedVolume() const;
    virtual double ComputeMeshArea() const;
    virtual double ComputeBorderLength() const;
    virtual double GetSelfCollisionThickness() const;
    virtual double GetSelfCollisionDistance() const;
    /// Whether the vertex touched a collidable in the last step: its place in the host's world, the direction out and
    /// the way that friction held it back, in the body's axes.
    virtual bool GetVertexContact(int vertex, double position[3], double normal[3], double* depth,
                                  double slide[3]) const;
    /// Pairs that self-collision moved apart in the last step, while VEQDynDebugSelfCollision is set.
    virtual int GetNbDebugContacts() const;
    virtual void GetDebugContact(int i, double firstAfter[3], double secondAfter[3], double firstBefore[3],
                                 double secondBefore[3]) const;

    /// Kinds: 0 edge, 1 triangle, 2 tetrahedron, 3 bending, 4 pressure, 5 fix, 6 shape matching, 7 cylinder, 8 centre
    /// alignment, 9 distance, 10 reduced dimension, 11 coincidence. Arrays have one value a vertex.
    virtual int GetVertexConstraintData(int kind, double** values, double** weights) const;
    virtual int ComputeBendingVertexRatios(double* values) const;
    virtual int ComputeTriangleVertexValues(double* values) const;
    virtual int ComputeEdgeVertexValues(double* values) const;
    /// Makes an array of vertex pairs, to be given back with `delete[]`; the pointer has to be null before.
    virtual int GetEdgeConstraintVertices(int* count, int** pairs) const;
    virtual int GetCoincidenceConstraintVertices(int* count, int** pairs) const;
    virtual bool HasConstraintKind(int kind) const;

    // Settings

    virtual void SetSelfCollisionParameters(double thickness, double ignored, double friction);
    /// Passes end when the sum of all corrections falls below the tolerance.
    virtual void SetSelfCollisionOptions(double distance, int passes, double passTolerance);
    /// 1: backward Euler, as at first; 2: second order, which damps less. Longer steps damp more, and whatever bounces
    /// on a soft body loses speed by that with either: take steps of 1 ms where a trampoline has to throw back.
    virtual void SetIntegrationScheme(int scheme);
    /// Share of all motion within the body that a step takes away.
    virtual void SetDamping(double damping);
    /// Friction with collidables, and between layers.
    virtual void SetContactCoefficient(double friction);

    /// Seconds and iterations since the body was made.
    virtual void GetTimings(double* matrix, double* global, double* local, double* contacts, double* selfCollision,
                            int* iterations) const;
    /// For each piece of the body: vertices, entries of its matrix, entries of the factor. Arrays to be given back with
    /// `delete[]`.
    virtual void GetGlobalStepFactorInfo(int* count, int** sizes, int** entries, int** factorEntries) const;
    virtual void ComputeCenterOfMass(double* x, double* y, double* z) const;

    // Layers that must not pass through each other along a direction

    virtual void SetNbVertexGroups(int count);
    virtual void SetGroupOrder(int upper, int lower, bool ignored = true);
    virtual void SetVertexGroup(int vertex, int group);
    virtual void SetDirection(const double direction[3]);

    /// All x, then all y, then all z; null leaves them alone.
    virtual void SetPositionsAndVelocities(const double* positions, const double* velocities);
    /// Each may be null.
    virtual void GetVertexState(int vertex, double position[3], double velocity[3]) const;
    virtual void SetVertexState(int vertex, const double position[3], const double velocity[3]);

    virtual bool DetectSelfCollisions();
    virtual bool CheckFlatness(double tolerance) const;
    /// Conjugate gradients instead of a factorisation; to be chosen before the first step.
    virtual void SetIterativeGlobalStep(bool iterative, double tolerance);

    virtual VEQDynSoftBody* GetTYVDynSoftBodyImpl() const;
};
