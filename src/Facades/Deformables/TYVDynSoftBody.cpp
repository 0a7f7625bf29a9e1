/*
 * Puts a soft body made from a mesh under a host's control: masses, weighted constraints,
 * contacts, solver settings and results. The usual path is to create the body, add constraints,
 * set targets and collidables, let it be simulated, then read vertex states, contacts or timings.
 * Setters taking floating-point values test them first, so a refused call leaves the body
 * unchanged. Self-collision settings live in one shared object that several setters edit, and some
 * of them choose a distance when none is given. Arrays returned through int** belong to the host.
 */
#include <TYVDynamics/TYVDynSoftBody.h>

#include <TYVDynamics/TYVDynMesh.h>
#include <TYVDynamics/TYVDynRigidBody.h>
#include <TYVDynamics/TYVDynWorld.h>

#include <algorithm>
#include <vector>

#include "Deformables/VEQDynSoftBody.h"
#include "Facades/HostValues.h"
#include "Facades/MemoryGuard.h"
#include "Frame/PublishObject.h"
#include "Shapes/Meshes/VEQDynMesh.h"

// Values go on as they are: a soft body works in the host's units.

namespace {

// Null stays null, which lets constraints take an optional body. AddCylinderConstraint
// dereferences the result instead, so it has to test its two bodies beforehand.
VEQDynPositionable* GetBody(TYVDynRigidBody* body) {
    return body ? &body->GetTYVDynRigidBodyImpl() : nullptr;
}

/// For the host to keep.
template <class Values, class Read>
int* CopyForHost(const Values& values, Read read) {
    // An empty list gives null instead of an array of length zero. Otherwise the array comes from
    // new[] and no pointer to it is kept here, so the host must release it with delete[].
    if (values.empty()) return nullptr;
    int* copy = new int[values.size()];
    std::transform(values.begin(), values.end(), copy, read);
    return copy;
}

// The vertices lie flat, two entries to a pair: {0, 1, 1, 2} gives a count of 2 and an array of
// four ints. With no constraints of the kind, the count is 0, the pointer stays null and the call
// still succeeds.
int CopyPairs(const std::vector<int>& vertices, int* count, int** pairs) {
    *count = 0;
    // A pointer that is already set is refused, so an array the host still holds cannot be
    // overwritten and lost. The host has to reset it to null before asking again. The count has
    // already been set to 0 at this point.
    if (*pairs) return TYVDynSoftBody::badArgument;
    *pairs = CopyForHost(vertices, [](int v) { return v; });
    *count = static_cast<int>(vertices.size() / 2);
    return 0;
}

}  // namespace

TYVDynSoftBody* TYVDynFactory::CreateSoftBody(TYVDynMesh* mesh, double density, int* error) {
    if (Refuse(error, mesh ? TYVDynCreateError_None : TYVDynCreateError_Missing)) return nullptr;
    // The mesh is tested first, so a call with both a null mesh and a bad density reports the
    // missing mesh.
    if (!AreSound(NotNegative{density}) && Refuse(error, TYVDynCreateError_BadCoefficient)) return nullptr;
    TYVDynSoftBody* body = Create<TYVDynSoftBody>(allocator_, mesh->GetTYVDynMeshImpl());
    if (!body) return nullptr;
    // The density goes through the same setter the host can call later, after the body exists and
    // can take it.
    body->SetDensity(density);
    // These three calls reset the factory's own origin and scales, not something on the new body,
    // so they also matter to whatever the host does next with this factory. A refused or failed
    // creation returns before them and leaves the factory's settings alone.
    SetTranslateOrigin(0.0, 0.0, 0.0);
    SetScaleDistance(1.0);
    SetScaleMass(1.0);
    return body;
}

TYVDynSoftBody::TYVDynSoftBody(VEQDynSoftBody& implementation, TYVDynFactory& factory)
    : TYVDynPhysical(implementation, factory) {}

VEQDynSoftBody* TYVDynSoftBody::GetTYVDynSoftBodyImpl() const {
    return static_cast<VEQDynSoftBody*>(GetImplementation());
}

// Both calls are accepted without effect. The geometry is the mesh given at creation, and mass is
// set through densities, vertex masses or a total mass instead of an inertia object.
void TYVDynSoftBody::SetShape(TYVDynShape* /*shape*/) {}
void TYVDynSoftBody::SetInertia(TYVDynInertia* /*inertia*/) {}

TYVDynHRESULT TYVDynSoftBody::SetLinearVelocity(double vx, double vy, double vz) {
    if (RefuseBadNumbers(*this, vx, vy, vz)) return TYVDynBadValue;
    VEQDynSoftBody& body = *GetTYVDynSoftBodyImpl();
    // A fixed body is refused with its own code, after the numbers have been tested, so bad
    // numbers on a fixed body return TYVDynBadValue.
    if (body.IsFixed()) return bodyIsFixed;
    // SetMeanVelocity takes both parts together, so the present angular velocity is found and
    // handed back to keep it. Passing zero there would stop the body's spin whenever its linear
    // velocity is set.
    body.SetMeanVelocity(
        {ToImplDistanceVector(*GetTYVDynFactory(), {vx, vy, vz}), body.FindMassMotion().velocity.angular});
    return TYVDynSuccess;
}

TYVDynHRESULT TYVDynSoftBody::SetAngularVelocity(double wx, double wy, double wz) {
    if (RefuseBadNumbers(*this, wx, wy, wz)) return TYVDynBadValue;
    VEQDynSoftBody& body = *GetTYVDynSoftBodyImpl();
    if (body.IsFixed()) return bodyIsFixed;
    // The linear part comes from FindMassMotion already in the implementation's units and must not
    // be converted again. Angular velocity contains no length, so the host's values are used
    // directly.
    body.SetMeanVelocity({body.FindMassMotion().velocity.linear, {wx, wy, wz}});
    return TYVDynSuccess;
}

int TYVDynSoftBody::GetNbVertices() const {
    return GetTYVDynSoftBodyImpl()->GetNbVertices();
}

void TYVDynSoftBody::SetGravityFromWorld(TYVDynWorld* world) {
    // A null world is ignored, so the gravity in use before the call remains.
    if (world) GetTYVDynSoftBodyImpl()->SetGravityFromWorld(world->GetTYVDynWorldImpl());
}

void TYVDynSoftBody::AddAcceleration(const double acceleration[3]) {
    if (RefuseBadNumbers(*this, ReadVector(acceleration))) return;
    GetTYVDynSoftBodyImpl()->AddAcceleration(ReadVector(acceleration));
}

// Masses

void TYVDynSoftBody::SetDensityOnTriangles(double density, int count, const int* triangles) {
    if (RefuseBadNumbers(*this, NotNegative{density})) return;
    GetTYVDynSoftBodyImpl()->SetDensityOnTriangles(density, count, triangles);
}

void TYVDynSoftBody::SetDensity(double density) {
    // A density of the wrong kind is dropped without a result, unlike in CreateSoftBody, which
    // reports it through its error argument.
    if (RefuseBadNumbers(*this, NotNegative{density})) return;
    GetTYVDynSoftBodyImpl()->SetDensity(density);
}

void TYVDynSoftBody::SetVerticesMass(double mass, int count, const int* vertices) {
    if (RefuseBadNumbers(*this, NotNegative{mass})) return;
    GetTYVDynSoftBodyImpl()->SetVerticesMass(mass, count, vertices);
}

void TYVDynSoftBody::SetTotalMass(double mass) {
    if (RefuseBadNumbers(*this, NotNegative{mass})) return;
    GetTYVDynSoftBodyImpl()->SetTotalMass(mass);
}

// Constraints

void TYVDynSoftBody::AddEdgeConstraints(double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    // Constraints built over many edges, triangles or vertices run inside WithinMemory, as their
    // storage grows with the mesh. Methods that name a few vertices, such as AddEdgeConstraint,
    // call the implementation directly.
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddEdgeConstraints(weight); });
}

void TYVDynSoftBody::AddBorderEdgeConstraints(double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddBorderEdgeConstraints(weight); });
}

void TYVDynSoftBody::AddTriangleConstraints(double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddTriangleConstraints(weight); });
}

void TYVDynSoftBody::AddOrientedTriangleConstraints(double weight, const void* /*ignored*/) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddOrientedTriangleConstraints(weight); });
}

void TYVDynSoftBody::AddDefaultTriangleConstraints(double /*ignored*/) {
    // The weight argument is ignored, so no number test is needed here.
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddDefaultTriangleConstraints(); });
}

void TYVDynSoftBody::AddShapeMatchingConstraint(double weight, double stiffness) {
    if (RefuseBadNumbers(*this, NotNegative{weight}, NotNegative{stiffness})) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddShapeMatchingConstraint(weight, stiffness); });
}

void TYVDynSoftBody::AddBendingConstraints(double weight, int type, int count, const int* vertices) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddBendingConstraints(weight, type, count, vertices); });
}

void TYVDynSoftBody::AddPressureConstraint(double weight, double pressure, int count, const int* triangles) {
    // Pressure is tested without NotNegative, so it may have either sign; the weight may not be
    // negative.
    if (RefuseBadNumbers(*this, NotNegative{weight}, pressure)) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->AddPressureConstraint(weight, pressure, count, triangles); });
}

void TYVDynSoftBody::AddCoGAlignConstraint(double weight, const double point[3], const double direction[3]) {
    if (RefuseBadNumbers(*this, NotNegative{weight}, ReadVector(point), ReadVector(direction))) return;
    GetTYVDynSoftBodyImpl()->AddCoGAlignConstraint(weight, ReadVector(point), ReadVector(direction));
}

void TYVDynSoftBody::AddFixConstraint(double weight, int vertex, TYVDynRigidBody* body, double stiffness) {
    if (RefuseBadNumbers(*this, NotNegative{weight}, NotNegative{stiffness})) return;
    // The implementation takes the stiffness second, while this method takes it last. Weight and
    // stiffness are both doubles, so exchanging them would compile without complaint.
    GetTYVDynSoftBodyImpl()->AddFixConstraint(weight, stiffness, vertex, GetBody(body));
}

void TYVDynSoftBody::FixBorderVertices(double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->FixBorderVertices(weight); });
}

void TYVDynSoftBody::FixFirstBorderLoop(double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    WithinMemory(*this, [&] { GetTYVDynSoftBodyImpl()->FixFirstBorderLoop(weight); });
}

void TYVDynSoftBody::AddCylinderConstraint(double weight, int vertex, TYVDynRigidBody* a, const double pointOfA[3],
                                           TYVDynRigidBody* b, const double pointOfB[3]) {
    if (RefuseBadNumbers(*this, NotNegative{weight}, ReadVector(pointOfA), ReadVector(pointOfB))) return;
    // Both bodies are required, because GetBody is dereferenced for each. A null one adds no
    // constraint and gives the caller no result to test.
    if (!a || !b) return;
    GetTYVDynSoftBodyImpl()->AddCylinderConstraint(weight, vertex, *GetBody(a), ReadVector(pointOfA), *GetBody(b),
                                                   ReadVector(pointOfB));
}

void TYVDynSoftBody::AddEdgeConstraint(double weight, int a, int b) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynSoftBodyImpl()->AddEdgeConstraint(weight, a, b);
}

void TYVDynSoftBody::AddDistanceConstraint(double weight, int moved, int reference) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynSoftBodyImpl()->AddDistanceConstraint(weight, moved, reference);
}

void TYVDynSoftBody::AddCoincidenceConstraint(double weight, int a, int b) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynSoftBodyImpl()->AddCoincidenceConstraint(weight, a, b);
}

void TYVDynSoftBody::AddTriangleConstraint(double weight, int a, int b, int c) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynSoftBodyImpl()->AddTriangleConstraint(weight, a, b, c);
}

void TYVDynSoftBody::AddTetrahedronConstraint(double weight, int a, int b, int c, int d) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynSoftBodyImpl()->AddTetrahedronConstraint(weight, a, b, c, d);
}

void TYVDynSoftBody::AddBendingConstraint(double weight, int a, int b, int c, int d) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynSoftBodyImpl()->AddBendingConstraint(weight, a, b, c, d);
}

void TYVDynSoftBody::AddShapeMatchingConstraintOnVertices(double weight, int count, const int* vertices,
                                                          double stiffness, TYVDynRigidBody* body) {
    if (RefuseBadNumbers(*this, NotNegative{weight}, NotNegative{stiffness})) return;
    WithinMemory(*this, [&] {
        GetTYVDynSoftBodyImpl()->AddShapeMatchingConstraintOnVertices(weight, count, vertices, stiffness,
                                                                      GetBody(body));
    });
}

void TYVDynSoftBody::AddReducedDimensionConstraint2D(double weight, int count, const int* vertices,
                                                     double largestMove) {
    // The largest move may be infinite, which an ordinary number test would refuse; the weight
    // gets no such allowance.
    if (RefuseBadNumbers(*this, NotNegative{weight}, OrInfinite{largestMove})) return;
    WithinMemory(
        *this, [&] { GetTYVDynSoftBodyImpl()->AddReducedDimensionConstraint2D(weight, count, vertices, largestMove); });
}

void TYVDynSoftBody::AddReducedDimensionConstraint3D(double weight, int count, const int* vertices,
                                                     double largestMove) {
    if (RefuseBadNumbers(*this, NotNegative{weight}, OrInfinite{largestMove})) return;
    WithinMemory(
        *this, [&] { GetTYVDynSoftBodyImpl()->AddReducedDimensionConstraint3D(weight, count, vertices, largestMove); });
}

// Contacts

int TYVDynSoftBody::AddCollidable(TYVDynCollidable* collidable, int side) {
    // The body cannot be added as its own collidable; contact with itself is set up through the
    // self-collision methods below. Any side other than 0 counts as true, so 1 and -1 mean the
    // same.
    if (!collidable || collidable == this) return badArgument;
    GetTYVDynSoftBodyImpl()->AddCollidable(collidable->GetTYVDynCollidableImpl(), side != 0);
    return 0;
}

void TYVDynSoftBody::SetSelfCollisionModes(bool vertexVertex, bool vertexTriangle, bool edgeEdge) {
    SelfCollisions& collisions = GetTYVDynSoftBodyImpl()->GetSelfCollisions();
    collisions.vertexVertex = vertexVertex;
    collisions.vertexTriangle = vertexTriangle;
    collisions.edgeEdge = edgeEdge;
    // Changing the modes keeps a distance that is already positive. Only a zero or negative one is
    // replaced, so that a mode is not switched on without a usable distance.
    if (collisions.distance <= 0.0) collisions.ChooseDistance(/*renew*/ true);
}

void TYVDynSoftBody::SetSelfCollisionCells(bool on, int divisions) {
    SelfCollisions& collisions = GetTYVDynSoftBodyImpl()->GetSelfCollisions();
    collisions.usesCells = on;
    // At least one division is kept: 0 and -3 are both stored as 1, and 8 stays 8. The value is
    // stored even when cells are switched off.
    collisions.nbDivisions = std::max(divisions, 1);
}

void TYVDynSoftBody::SetSelfCollisionThickness(double thickness) {
    if (RefuseBadNumbers(*this, thickness)) return;
    GetTYVDynSoftBodyImpl()->SetThickness(thickness);
}

void TYVDynSoftBody::SetSelfCollisionDistance(double distance) {
    if (RefuseBadNumbers(*this, distance)) return;
    SelfCollisions& collisions = GetTYVDynSoftBodyImpl()->GetSelfCollisions();
    // Zero or a negative number asks for a chosen distance instead of being stored, so 0.5 is
    // taken literally while -1 leads to ChooseDistance.
    if (distance > 0.0) {
        collisions.distance = distance;
    } else {
        collisions.ChooseDistance(/*renew*/ true);
    }
}

void TYVDynSoftBody::SetSelfCollisionParameters(double thickness, double /*ignored*/, double friction) {
    // Both numbers are tested here although each setter tests its own again. Without this, a bad
    // friction would be refused only after the new thickness had been stored. Friction goes to the
    // body's general contact coefficient, so this call also changes what SetContactCoefficient
    // set.
    if (RefuseBadNumbers(*this, thickness, NotNegative{friction})) return;
    SetSelfCollisionThickness(thickness);
    SetContactCoefficient(friction);
}

void TYVDynSoftBody::SetSelfCollisionOptions(double distance, int passes, double passTolerance) {
    // Tested before SetSelfCollisionDistance runs, so a bad passTolerance cannot leave a new
    // distance with the old pass settings.
    if (RefuseBadNumbers(*this, distance, passTolerance)) return;
    SetSelfCollisionDistance(distance);
    SelfCollisions& collisions = GetTYVDynSoftBodyImpl()->GetSelfCollisions();
    collisions.nbPasses = passes;
    // A negative tolerance is stored as 0, while the number of passes above is stored as given.
    collisions.passTolerance = std::max(passTolerance, 0.0);
}

double TYVDynSoftBody::GetSelfCollisionThickness() const {
    return GetTYVDynSoftBodyImpl()->GetSelfCollisionThickness();
}

double TYVDynSoftBody::GetSelfCollisionDistance() const {
    return GetTYVDynSoftBodyImpl()->GetSelfCollisions().distance;
}

bool TYVDynSoftBody::GetVertexContact(int vertex, double position[3], double normal[3], double* depth,
                                      double slide[3]) const {
    const VEQDynSoftBody& body = *GetTYVDynSoftBodyImpl();
    const VEQDynSoftBody::Contact* found = body.GetContact(vertex);
    // A contact record can exist without touching, so both conditions are needed. In either
    // failing case a default Contact and a default point are written, which means the outputs are
    // filled on every call and only the return value tells whether they describe a contact.
    const bool touches = found && found->touches;
    const VEQDynSoftBody::Contact contact = touches ? *found : VEQDynSoftBody::Contact();
    const VEQTYV3Point at = touches ? body.GetWorldPosition(vertex) : VEQTYV3Point();
    WriteVector(FromImplPosition(*GetTYVDynFactory(), at), position);
    WriteVector(contact.normal, normal);
    WriteVector(contact.slide, slide);
    *depth = contact.depth;
    return touches;
}

int TYVDynSoftBody::GetNbDebugContacts() const {
    return GetTYVDynSoftBodyImpl()->GetSelfCollisions().GetRecords().size();
}

void TYVDynSoftBody::GetDebugContact(int i, double firstAfter[3], double secondAfter[3], double firstBefore[3],
                                     double secondBefore[3]) const {
    const VEQDynSoftBody& body = *GetTYVDynSoftBodyImpl();
    const auto& records = GetTYVDynSoftBodyImpl()->GetSelfCollisions().GetRecords();
    // An index outside the records does not stop the method. A default record stands in, and write
    // sends a default point to the four outputs instead of transforming it, so callers should stay
    // below GetNbDebugContacts.
    const bool exists = i >= 0 && i < GetNbDebugContacts();
    const SelfCollisions::Record record = exists ? records[i] : SelfCollisions::Record();
    // Recorded points are in the body's own frame: ToWorld places them in the world, then
    // FromImplPosition turns them into the host's units. The order matters, since the second step
    // expects an implementation position.
    const auto write = [&](const VEQTYV3Vector& x, double* to) {
        WriteVector(FromImplPosition(*GetTYVDynFactory(), exists ? body.ToWorld(x) : VEQTYV3Point()), to);
    };
    write(record.after[0], firstAfter);
    write(record.after[1], secondAfter);
    write(record.before[0], firstBefore);
    write(record.before[1], secondBefore);
}

bool TYVDynSoftBody::DetectSelfCollisions() {
    // WithinMemory is given false as an alternative result, so false alone does not prove that a
    // full search found nothing.
    return WithinMemory(*this, false, [&] { return GetTYVDynSoftBodyImpl()->DetectSelfCollisions(); });
}

void TYVDynSoftBody::SetNbVertexGroups(int count) {
    GetTYVDynSoftBodyImpl()->GetSelfCollisions().SetNbGroups(count);
}

void TYVDynSoftBody::SetGroupOrder(int upper, int lower, bool /*ignored*/) {
    GetTYVDynSoftBodyImpl()->GetSelfCollisions().SetGroupOrder(upper, lower);
}

void TYVDynSoftBody::SetVertexGroup(int vertex, int group) {
    GetTYVDynSoftBodyImpl()->GetSelfCollisions().SetVertexGroup(vertex, group);
}

void TYVDynSoftBody::SetDirection(const double direction[3]) {
    if (RefuseBadNumbers(*this, ReadVector(direction))) return;
    GetTYVDynSoftBodyImpl()->GetSelfCollisions().SetDirection(ReadVector(direction));
}

// Steps

void TYVDynSoftBody::SetSolverParameters(int maxIterations, double tolerance) {
    if (RefuseBadNumbers(*this, tolerance)) return;
    GetTYVDynSoftBodyImpl()->SetSolverParameters(maxIterations, tolerance);
}

void TYVDynSoftBody::SetDynamic(bool dynamic) {
    GetTYVDynSoftBodyImpl()->SetDynamic(dynamic);
}

void TYVDynSoftBody::SetIntegrationScheme(int scheme) {
    GetTYVDynSoftBodyImpl()->SetIntegrationScheme(scheme);
}

void TYVDynSoftBody::SetDamping(double damping) {
    if (RefuseBadNumbers(*this, NotNegative{damping})) return;
    GetTYVDynSoftBodyImpl()->SetDamping(damping);
}

void TYVDynSoftBody::SetContactCoefficient(double friction) {
    if (RefuseBadNumbers(*this, NotNegative{friction})) return;
    GetTYVDynSoftBodyImpl()->SetContactCoefficient(friction);
}

void TYVDynSoftBody::SetIterativeGlobalStep(bool iterative, double tolerance) {
    if (RefuseBadNumbers(*this, tolerance)) return;
    GetTYVDynSoftBodyImpl()->SetIterativeGlobalStep(iterative, tolerance);
}

void TYVDynSoftBody::SetPressure(bool isRatio, double value) {
    if (RefuseBadNumbers(*this, value)) return;
    GetTYVDynSoftBodyImpl()->SetPressure(isRatio, value);
}

void TYVDynSoftBody::SetConstraintTarget(int vertex, double x, double y, double z) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The target is converted from the host's position here, whereas SetVertexState passes its
    // position on unchanged.
    GetTYVDynSoftBodyImpl()->SetConstraintTarget(vertex, ToImplPosition(*GetTYVDynFactory(), {x, y, z}));
}

void TYVDynSoftBody::SetConstraintTargets(const double* points) {
    // With null points no vertex counts as held, so both loops pass over the array without reading
    // it.
    const auto isHeld = [&](int i) { return points && GetTYVDynSoftBodyImpl()->HasConstraintTarget(i); };
    // Two passes make the update all or nothing as far as bad numbers go: each held vertex is
    // tested before any target moves. Points are laid out three per vertex, so vertex 2 reads
    // entries 6, 7 and 8. Entries of vertices without a target are skipped, and a bad number there
    // does no harm.
    for (int i = 0; i < GetNbVertices(); ++i)
        if (isHeld(i) && RefuseBadNumbers(*this, ReadVector(points + 3 * i))) return;
    for (int i = 0; i < GetNbVertices(); ++i)
        if (isHeld(i)) SetConstraintTarget(i, points[3 * i], points[3 * i + 1], points[3 * i + 2]);
}

void TYVDynSoftBody::SetPositionsAndVelocities(const double* positions, const double* velocities) {
    // Each array needs three numbers per vertex, so a body with 50 vertices reads 150 from
    // positions and 150 from velocities. Both are tested in full before either is applied.
    const int count = 3 * GetNbVertices();
    if (RefuseBadNumbers(*this, HostArray{positions, count}, HostArray{velocities, count})) return;
    GetTYVDynSoftBodyImpl()->SetPositionsAndVelocities(positions, velocities);
}

void TYVDynSoftBody::GetVertexState(int vertex, double position[3], double velocity[3]) const {
    GetTYVDynSoftBodyImpl()->GetVertexState(vertex, position, velocity);
}

void TYVDynSoftBody::SetVertexState(int vertex, const double position[3], const double velocity[3]) {
    if (RefuseBadNumbers(*this, ReadVector(position), ReadVector(velocity))) return;
    GetTYVDynSoftBodyImpl()->SetVertexState(vertex, position, velocity);
}

// Results

double TYVDynSoftBody::ComputeConstraintRatio() const {
    return GetTYVDynSoftBodyImpl()->ComputeConstraintRatio();
}

double TYVDynSoftBody::ComputeEnclosedVolume() const {
    // WithinMemory is given 0.0 as an alternative result, so a zero here need not mean that the
    // mesh encloses no volume.
    return WithinMemory(*this, 0.0, [&] { return GetTYVDynSoftBodyImpl()->ComputeEnclosedVolume(); });
}

double TYVDynSoftBody::ComputeMeshArea() const {
    return GetTYVDynSoftBodyImpl()->GetMesh().ComputeArea();
}

double TYVDynSoftBody::ComputeBorderLength() const {
    return GetTYVDynSoftBodyImpl()->GetMesh().ComputeBorderLength();
}

bool TYVDynSoftBody::CheckFlatness(double tolerance) const {
    return GetTYVDynSoftBodyImpl()->GetMesh().CheckFlatness(tolerance);
}

void TYVDynSoftBody::ComputeCenterOfMass(double* x, double* y, double* z) const {
    WriteVector(GetTYVDynSoftBodyImpl()->ComputeCenterOfMass(), *x, *y, *z);
}

int TYVDynSoftBody::GetVertexConstraintData(int kind, double** values, double** weights) const {
    // Both outer pointers and the buffers they point to must be supplied; the outer tests come
    // first because the inner ones dereference them. Kinds run from 0 to 11, so 12 is refused. The
    // buffers are filled in place and the pointers themselves are not changed.
    if (!values || !weights || !*values || !*weights || kind < 0 || kind > 11) return badArgument;
    GetTYVDynSoftBodyImpl()->GetVertexConstraintData(kind, *values, *weights);
    return 0;
}

int TYVDynSoftBody::ComputeBendingVertexRatios(double* values) const {
    if (!values) return badArgument;
    GetTYVDynSoftBodyImpl()->ComputeBendingVertexRatios(values);
    return 0;
}

int TYVDynSoftBody::ComputeTriangleVertexValues(double* values) const {
    if (!values) return badArgument;
    GetTYVDynSoftBodyImpl()->ComputeTriangleVertexValues(values);
    return 0;
}

int TYVDynSoftBody::ComputeEdgeVertexValues(double* values) const {
    if (!values) return badArgument;
    GetTYVDynSoftBodyImpl()->ComputeEdgeVertexValues(values);
    return 0;
}

int TYVDynSoftBody::GetEdgeConstraintVertices(int* count, int** pairs) const {
    // The enum is cast because GetConstraintVertices takes the kind as an int, as
    // HasConstraintKind does.
    constexpr int edges = static_cast<int>(VEQDynSoftConstraintKind::eEdge);
    return CopyPairs(GetTYVDynSoftBodyImpl()->GetConstraintVertices(edges), count, pairs);
}

int TYVDynSoftBody::GetCoincidenceConstraintVertices(int* count, int** pairs) const {
    constexpr int coincidences = static_cast<int>(VEQDynSoftConstraintKind::eCoincidence);
    return CopyPairs(GetTYVDynSoftBodyImpl()->GetConstraintVertices(coincidences), count, pairs);
}

bool TYVDynSoftBody::HasConstraintKind(int kind) const {
    return GetTYVDynSoftBodyImpl()->HasConstraintKind(kind);
}

void TYVDynSoftBody::GetTimings(double* matrix, double* global, double* local, double* contacts, double* selfCollision,
                                int* iterations) const {
    const VEQDynSoftBody::Timings& timings = GetTYVDynSoftBodyImpl()->GetTimings();
    *matrix = timings.matrix;
    *global = timings.global;
    *local = timings.local;
    *contacts = timings.contacts;
    *selfCollision = timings.selfCollisions;
    *iterations = GetTYVDynSoftBodyImpl()->GetNbIterations();
}

void TYVDynSoftBody::GetGlobalStepFactorInfo(int* count, int** sizes, int** entries, int** factorEntries) const {
    using Piece = ProjectiveSystem::Piece;
    // The list is fetched once so that the three arrays stay in step: entry i of each describes
    // piece i, and each has *count entries. With no pieces the count is 0 and all three pointers
    // become null. Incoming pointer values are overwritten without the test CopyPairs makes, so
    // the host must release earlier arrays before calling again, each with its own delete[].
    const std::vector<Piece> pieces = GetTYVDynSoftBodyImpl()->GetPieces();
    *count = pieces.size();
    *sizes = CopyForHost(pieces, [](const Piece& piece) { return piece.nbVertices; });
    *entries = CopyForHost(pieces, [](const Piece& piece) { return piece.nbEntries; });
    *factorEntries = CopyForHost(pieces, [](const Piece& piece) { return piece.nbFactorEntries; });
}
