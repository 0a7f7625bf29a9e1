/*
 * Builds cloths from a triangle or quad mesh and lets a host pin, move, load and inspect their
 * vertices and springs. A properties object has to exist first, since both cloth factories need
 * one beside the mesh; SetProperties can later replace the whole set. Calls on one vertex test the
 * index before they touch it, and result codes use 0 for success. The four kinds of spring share
 * one reader and differ only in the list they pass to it.
 */
#include <TYVDynamics/TYVDynCloth.h>

#include <TYVDynamics/TYVDynMesh.h>
#include <TYVDynamics/TYVDynQuadMesh.h>
#include <TYVDynamics/TYVDynWorld.h>

#include <algorithm>

#include "Deformables/VEQDynCloth.h"
#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Meshes/VEQDynQuadMesh.h"

// Values go on as they are: a cloth works in the host's units.

TYVDynClothProperties* TYVDynFactory::CreateClothProperties(double surfaceDensity, double structuralStiffness,
                                                            double structuralDamping, double shearStiffness,
                                                            double shearDamping, double bendingStiffness,
                                                            double bendingDamping, int* error) {
    // The seven coefficients are judged together before anything is created, so one bad value
    // refuses the call and the error does not say which one it was.
    const bool isSound =
        AreSound(NotNegative{surfaceDensity}, NotNegative{structuralStiffness}, NotNegative{structuralDamping},
                 NotNegative{shearStiffness}, NotNegative{shearDamping}, NotNegative{bendingStiffness},
                 NotNegative{bendingDamping});
    if (Refuse(error, isSound ? TYVDynCreateError_None : TYVDynCreateError_BadCoefficient)) return nullptr;
    auto* properties = Create<TYVDynClothProperties>(allocator_);
    if (!properties) return nullptr;
    VEQDynClothProperties::Values& values = properties->GetTYVDynClothPropertiesImpl().values;
    values.surfaceDensity = surfaceDensity;
    values.structural = {structuralStiffness, structuralDamping};
    values.shear = {shearStiffness, shearDamping};
    values.bending = {bendingStiffness, bendingDamping};
    SetScaleDistance(1.0);
    SetScaleMass(1.0);
    return properties;
}

TYVDynCloth* TYVDynFactory::CreateCloth(TYVDynMesh* mesh, TYVDynClothProperties* properties, int* error) {
    if (Refuse(error, mesh && properties ? TYVDynCreateError_None : TYVDynCreateError_Missing)) return nullptr;
    auto* cloth =
        Create<TYVDynCloth>(allocator_, mesh->GetTYVDynMeshImpl(), properties->GetTYVDynClothPropertiesImpl());
    if (!cloth) return nullptr;
    cloth->GetTYVDynClothImpl().TellSize("Triangle");
    // This marks the caller's own mesh, not a copy. A shape whose kind is eClothMesh fails the
    // eMesh test in AttachVertex. The marking waits until the cloth exists, so a refused or failed
    // call leaves the mesh as it was.
    mesh->GetTYVDynMeshImpl().SetKind(eClothMesh);
    SetScaleDistance(1.0);
    SetScaleMass(1.0);
    return cloth;
}

TYVDynCloth* TYVDynFactory::CreateQuadMeshCloth(TYVDynQuadMesh* mesh, TYVDynClothProperties* properties, int* error) {
    if (Refuse(error, mesh && properties ? TYVDynCreateError_None : TYVDynCreateError_Missing)) return nullptr;
    auto* cloth =
        Create<TYVDynCloth>(allocator_, *mesh->GetTYVDynQuadMeshImpl(), properties->GetTYVDynClothPropertiesImpl());
    if (cloth) cloth->GetTYVDynClothImpl().TellSize("Quad");
    SetScaleDistance(1.0);
    SetScaleMass(1.0);
    return cloth;
}

TYVDynCloth::TYVDynCloth(VEQDynCloth& implementation, TYVDynFactory& factory)
    : TYVDynPhysical(implementation, factory) {}

VEQDynCloth& TYVDynCloth::GetTYVDynClothImpl() const {
    return static_cast<VEQDynCloth&>(*GetImplementation());
}

// Shape and inertia calls have no effect on a cloth: its geometry is the mesh given at creation
// and its mass follows from the surface density.
void TYVDynCloth::SetShape(TYVDynShape* /*shape*/) {}
void TYVDynCloth::SetInertia(TYVDynInertia* /*inertia*/) {}

int TYVDynCloth::SetProperties(TYVDynClothProperties* properties) {
    if (!properties) return missing;
    // The whole set of values is assigned at once, so the solver, friction, self-collision and
    // spring settings are replaced along with the density and stiffnesses. A density given earlier
    // through SetSurfaceDensity does not exempt it from this.
    GetTYVDynClothImpl().GetProperties().values = properties->GetTYVDynClothPropertiesImpl().values;
    return 0;
}

int TYVDynCloth::SetSurfaceDensity(double density) {
    if (RefuseBadNumbers(*this, NotNegative{density})) return missing;
    GetTYVDynClothImpl().SetSurfaceDensity(density);
    return 0;
}

int TYVDynCloth::ApplyPlacement(TYVDynCollidable* body) {
    if (!body) return missing;
    // The body's placement is kept in the implementation's units and the cloth works in the
    // host's, so it is converted before it moves the vertices.
    GetTYVDynClothImpl().TransformVertices(
        FromImplPlacement(*GetTYVDynFactory(), body->GetTYVDynCollidableImpl().GetTransformationRef()));
    return 0;
}

// Vertices

int TYVDynCloth::FixVertex(int i, TYVDynCollidable* body) {
    // The index is tested before the body is looked at. A null body is accepted and means that the
    // vertex is fixed without an attachment.
    if (!GetTYVDynClothImpl().IsVertex(i)) return noSuchVertex;
    GetTYVDynClothImpl().FixVertex(i, body ? &body->GetTYVDynCollidableImpl() : nullptr);
    return 0;
}

int TYVDynCloth::FixVertices(int n, const int* indices, TYVDynCollidable* body) {
    if (!indices && n > 0) return missing;
    // all_of stops at the first failure and does not undo earlier work. With indices {0, 99, 2}
    // and no vertex 99, vertex 0 ends up fixed, vertex 2 is not reached, and the result is missing
    // rather than noSuchVertex. A zero or negative n makes an empty range, which succeeds even
    // with null indices.
    return std::all_of(indices, indices + std::max(n, 0), [&](int i) { return FixVertex(i, body) == 0; }) ? 0 : missing;
}

int TYVDynCloth::FixAllVertices(TYVDynCollidable* body) {
    // The loop stays within the vertex count, so the result of each FixVertex is not looked at.
    for (int i = 0; i < GetNbVertices(); ++i)
        FixVertex(i, body);
    return 0;
}

int TYVDynCloth::AttachVertex(int i, TYVDynPhysical* body) {
    // These codes belong to this method and differ from the missing and noSuchVertex used by its
    // neighbours. The tests run in this order, so a negative index with a null body returns 2.
    constexpr int negative = 2, beyond = 3, noBody = 4, noMesh = 14;
    VEQDynCloth& cloth = GetTYVDynClothImpl();
    if (i < 0) return negative;
    if (!cloth.IsVertex(i)) return beyond;
    if (!body) return noBody;
    const VEQDynShape* shape = body->GetTYVDynPhysicalImpl().GetShape();
    if (!shape || shape->GetKind() != eMesh) return noMesh;
    // The body's placement as the cloth sees it. Its inverse takes the vertex into the body's own
    // frame, where the mesh can be searched, and the same placement takes the found point back out
    // below.
    const VEQTYVTransformation seen = cloth.GetView().See(body->GetTYVDynPhysicalImpl());
    const VEQTYV3Vector at = seen.Inverse() * VEQTYV3Point(cloth.GetPosition(i));
    VEQTYV3Vector closest;
    // The downcast relies on the eMesh test above, so that test has to stay ahead of it.
    const double distance = static_cast<const VEQDynMesh*>(shape)->ComputeClosestPoint(at, &closest);
    // Backs the target off the surface by the thickness, towards where the vertex was. For a
    // vertex at (0, 0, 5), a closest point (0, 0, 0) and a thickness of 0.1, inward is (0, 0, -1)
    // and the target becomes (0, 0, 0.1). At distance 0 there may be no direction to normalize, so
    // the closest point is used as it is.
    if (distance > 0.0) {
        VEQTYV3Vector inward = closest - at;
        inward.Normalize();
        closest -= cloth.GetThickness() * inward;
    }
    cloth.SetPosition(i, seen * VEQTYV3Point(closest));
    cloth.FixVertex(i, &body->GetTYVDynPhysicalImpl());
    // The positions were changed directly, so the mesh has to be brought up to date before
    // returning.
    cloth.UpdateMeshVertices();
    return 0;
}

int TYVDynCloth::ReleaseVertex(int i) {
    if (!GetTYVDynClothImpl().IsVertex(i)) return noSuchVertex;
    GetTYVDynClothImpl().ReleaseVertex(i);
    return 0;
}

int TYVDynCloth::ReleaseVertices(int n, const int* indices) {
    if (!indices && n > 0) return missing;
    // As in FixVertices, the first bad index ends the run and the vertices released before it stay
    // released.
    return std::all_of(indices, indices + std::max(n, 0), [&](int i) { return ReleaseVertex(i) == 0; }) ? 0 : missing;
}

int TYVDynCloth::ReleaseAllVertices() {
    for (int i = 0; i < GetNbVertices(); ++i)
        ReleaseVertex(i);
    return 0;
}

int TYVDynCloth::SetGravityFromWorld(TYVDynWorld* world) {
    if (!world) return missing;
    VEQDynCloth& cloth = GetTYVDynClothImpl();
    // Gravity is divided by the view's scale to bring it into the cloth's units: with a scale of
    // 0.001, 9.81 becomes 9810. It is read once here, so a later change of the world's gravity
    // needs another call.
    cloth.SetGravity(world->GetTYVDynWorldImpl().GetGravity() / cloth.GetView().scale);
    return 0;
}

int TYVDynCloth::AddVertexForce(int i, double fx, double fy, double fz) {
    const VEQTYV3Vector force(fx, fy, fz);
    if (!GetTYVDynClothImpl().IsVertex(i)) return noSuchVertex;
    // A refused number returns missing, the code also used for null pointers, so callers cannot
    // tell those cases apart by the result.
    if (RefuseBadNumbers(*this, force)) return missing;
    GetTYVDynClothImpl().AddVertexForce(i, force);
    return 0;
}

int TYVDynCloth::SetThickness(double thickness) {
    if (RefuseBadNumbers(*this, thickness)) return missing;
    // A negative thickness is not refused but raised to zero, so -0.5 is stored as 0 and the call
    // still returns 0.
    GetTYVDynClothImpl().SetThickness(std::max(thickness, 0.0));
    return 0;
}

int TYVDynCloth::GetNbVertices() const {
    return GetTYVDynClothImpl().GetNbVertices();
}

int TYVDynCloth::SetVertexPosition(int i, const double position[3]) {
    if (!GetTYVDynClothImpl().IsVertex(i)) return noSuchVertex;
    if (RefuseBadNumbers(*this, ReadVector(position))) return missing;
    GetTYVDynClothImpl().SetPosition(i, ReadVector(position));
    return 0;
}

int TYVDynCloth::GetVertex(int i, double position[3], bool* fixed, TYVDynCollidable** body) const {
    const VEQDynCloth& cloth = GetTYVDynClothImpl();
    if (!cloth.IsVertex(i)) return noSuchVertex;
    WriteVector(cloth.GetPosition(i), position);
    if (fixed) *fixed = cloth.IsVertexFixed(i);
    // For a vertex that is not fixed, *body is left untouched, so callers should read it only when
    // fixed comes back true. A fixed vertex without an attachment gives null.
    if (body && cloth.IsVertexFixed(i)) {
        const VEQDynCollidable* attachment = cloth.GetAttachment(i);
        *body = attachment ? static_cast<TYVDynCollidable*>(attachment->GetPublicObject()) : nullptr;
    }
    return 0;
}

int TYVDynCloth::FindNearestVertex(const double position[3]) const {
    return GetTYVDynClothImpl().FindNearestVertex(ReadVector(position));
}

// Springs

int TYVDynCloth::GetNbSprings() const {
    return GetTYVDynClothImpl().GetSprings().structural.size();
}

int TYVDynCloth::GetNbSecondarySprings() const {
    return GetTYVDynClothImpl().GetSprings().shear.size();
}

int TYVDynCloth::GetNbTertiarySprings() const {
    return GetTYVDynClothImpl().GetSprings().bending.size();
}

int TYVDynCloth::GetNbExtraSprings() const {
    return GetTYVDynClothImpl().GetSprings().selfCollision.size();
}

namespace {

int ReadSpring(const VEQDynCloth& cloth, const ModelArray<VEQDynClothSpring>& springs, int i, double* endA,
               double* endB, int* state) {
    // The index is tested before the pointers, and an absent spring shares the code noSuchVertex.
    // With 10 springs the valid indices are 0 to 9. Both ends are required, while state may be
    // null.
    if (i < 0 || i >= std::ssize(springs)) return TYVDynCloth::noSuchVertex;
    if (!endA || !endB) return TYVDynCloth::missing;
    const VEQDynClothSpring& spring = springs[i];
    WriteVector(cloth.GetPosition(spring.a), endA);
    WriteVector(cloth.GetPosition(spring.b), endB);
    if (state) *state = spring.state;
    return 0;
}

}  // namespace

int TYVDynCloth::GetSpring(int i, double endA[3], double endB[3], int* state) const {
    const VEQDynCloth& cloth = GetTYVDynClothImpl();
    return ReadSpring(cloth, cloth.GetSprings().structural, i, endA, endB, state);
}

int TYVDynCloth::GetSecondarySpring(int i, double endA[3], double endB[3], int* state) const {
    const VEQDynCloth& cloth = GetTYVDynClothImpl();
    return ReadSpring(cloth, cloth.GetSprings().shear, i, endA, endB, state);
}

int TYVDynCloth::GetTertiarySpring(int i, double endA[3], double endB[3], int* state) const {
    const VEQDynCloth& cloth = GetTYVDynClothImpl();
    return ReadSpring(cloth, cloth.GetSprings().bending, i, endA, endB, state);
}

int TYVDynCloth::GetExtraSpring(int i, double endA[3], double endB[3], int* state) const {
    const VEQDynCloth& cloth = GetTYVDynClothImpl();
    return ReadSpring(cloth, cloth.GetSprings().selfCollision, i, endA, endB, state);
}

int TYVDynCloth::ComputeVertexStretch(double* stretch) const {
    if (!stretch) return missing;
    GetTYVDynClothImpl().ComputeVertexStretch(stretch);
    return 0;
}

int TYVDynCloth::GetNbSolverIterations() const {
    return GetTYVDynClothImpl().GetNbSolverIterations();
}

// Properties

TYVDynClothProperties::TYVDynClothProperties(VEQDynClothProperties& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynClothProperties& TYVDynClothProperties::GetTYVDynClothPropertiesImpl() const {
    return static_cast<VEQDynClothProperties&>(*GetImplementation());
}

// These four setters accept their values and store nothing, so calling them does not change a
// simulation.
void TYVDynClothProperties::SetTimeStepControl(bool, double) {}
void TYVDynClothProperties::SetSolverValue(double) {}
void TYVDynClothProperties::SetSolverConvergence(int, double) {}
void TYVDynClothProperties::SetIntegerOption(int) {}

void TYVDynClothProperties::SetConjugateGradientControl(int limit, double tolerance, int) {
    // Only the tolerance is tested. The iteration limit is stored as given and the last argument
    // is ignored.
    if (RefuseBadNumbers(*this, NotNegative{tolerance})) return;
    GetTYVDynClothPropertiesImpl().values.maxSolverIterations = limit;
    GetTYVDynClothPropertiesImpl().values.solverTolerance = tolerance;
}

void TYVDynClothProperties::SetFriction(double friction) {
    if (RefuseBadNumbers(*this, NotNegative{friction})) return;
    GetTYVDynClothPropertiesImpl().values.friction = friction;
}

void TYVDynClothProperties::SetSelfCollision(bool enabled, double stiffness, double damping, double distance) {
    // The numbers are tested even when enabled is false, so a bad one also prevents switching
    // self-collision off. The distance may be negative, unlike the stiffness and damping.
    if (RefuseBadNumbers(*this, NotNegative{stiffness}, NotNegative{damping}, distance)) return;
    VEQDynClothProperties::Values& values = GetTYVDynClothPropertiesImpl().values;
    values.collidesWithItself = enabled;
    values.selfCollision = {stiffness, damping};
    values.selfCollisionDistance = distance;
}

void TYVDynClothProperties::SetBucklingBending(bool buckles) {
    GetTYVDynClothPropertiesImpl().values.springs.buckles = buckles;
}

void TYVDynClothProperties::SetUnilateralSprings(bool unilateral) {
    GetTYVDynClothPropertiesImpl().values.springs.isUnilateral = unilateral;
}

void TYVDynClothProperties::SetIntegrationScheme(int scheme) {
    GetTYVDynClothPropertiesImpl().values.integrationScheme = scheme;
}
