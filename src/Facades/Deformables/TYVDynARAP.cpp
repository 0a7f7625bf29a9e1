/*
 * Unfolds a surface mesh towards a flat one and reports how far its area and border length
 * changed. Creation takes the input surface, a flat mesh with the same number of vertices, and
 * makes a copy of the input to receive the result. The host then adds fixed vertices and weighted
 * constraints, calls Compute, and reads the result mesh or the comparisons. Weights are tested
 * before they are forwarded, except on the fixing methods, which ignore theirs.
 */
#include <TYVDynamics/TYVDynARAP.h>

#include <TYVDynamics/TYVDynMesh.h>

#include <vector>

#include "Deformables/VEQDynARAP.h"
#include "Facades/HostValues.h"
#include "Facades/MemoryGuard.h"
#include "Frame/PublishObject.h"
#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

TYVDynMesh* CopyMesh(TYVDynFactory& factory, const TYVDynMesh& mesh) {
    // Three coordinates per vertex and three indices per triangle. The count is widened before the
    // multiplication, because 3 * 800000000 is 2400000000 and would overflow a 32-bit int.
    std::vector<double> vertices(3 * static_cast<std::size_t>(mesh.GetNbVertices()));
    std::vector<int> triangles(3 * static_cast<std::size_t>(mesh.GetNbTriangles()));
    mesh.GetVertices(vertices.data());
    mesh.GetTriangles(triangles.data());
    return factory.CreateMesh(mesh.GetNbVertices(), mesh.GetNbTriangles(), vertices.data(), triangles.data());
}

TYVDynMesh* GetPublicMesh(const VEQDynMesh* mesh) {
    return mesh ? static_cast<TYVDynMesh*>(mesh->GetPublicObject()) : nullptr;
}

}  // namespace

TYVDynARAP* TYVDynFactory::CreateARAP(TYVDynMesh* mesh, TYVDynMesh* flatMesh, double /*lengthUnit*/,
                                      double flatnessTolerance, int* error) {
    TYVDynCreateError reason = mesh && flatMesh ? TYVDynCreateError_None : TYVDynCreateError_Missing;
    // The reason is tested first so that neither mesh is dereferenced when one is null. Equal
    // vertex counts are required between the two meshes, but triangle counts are not compared.
    if (reason == TYVDynCreateError_None && mesh->GetNbVertices() != flatMesh->GetNbVertices()) {
        reason = TYVDynCreateError_NotBuilt;
    }
    // This test runs last and overwrites an earlier reason. Meshes with 100 and 98 vertices plus
    // an unsound tolerance are therefore reported as BadCoefficient, not NotBuilt.
    if (!AreSound(flatnessTolerance)) reason = TYVDynCreateError_BadCoefficient;
    if (Refuse(error, reason)) return nullptr;
    TYVDynMesh* result = NullWithoutMemory([&] { return CopyMesh(*this, *mesh); });
    if (!result) return nullptr;
    TYVDynARAP* unfolding = Create<TYVDynARAP>(allocator_, mesh->GetTYVDynMeshImpl(), flatMesh->GetTYVDynMeshImpl(),
                                               result->GetTYVDynMeshImpl(), flatnessTolerance);
    // Released whether or not Create succeeded, so this method keeps no hold of its own on the
    // copy. The null test must come afterwards, or a failed creation would leave the copy behind.
    Release(result);
    if (!unfolding) return nullptr;
    unfolding->GetTYVDynARAPImpl()->CheckPlan();
    SetTranslateOrigin(0.0, 0.0, 0.0);
    SetScaleDistance(1.0);
    SetScaleMass(1.0);
    return unfolding;
}

TYVDynARAP::TYVDynARAP(VEQDynARAP& implementation, TYVDynFactory& factory) : TYVDynObject(factory, implementation) {}

VEQDynARAP* TYVDynARAP::GetTYVDynARAPImpl() const {
    return static_cast<VEQDynARAP*>(GetImplementation());
}

void TYVDynARAP::SetFlatnessTolerance(double tolerance) {
    if (RefuseBadNumbers(*this, tolerance)) return;
    GetTYVDynARAPImpl()->SetFlatnessTolerance(tolerance);
}

void TYVDynARAP::SetUseInputPositions(bool use) {
    GetTYVDynARAPImpl()->SetUseInputPositions(use);
}

void TYVDynARAP::AddFixedVertex(int vertex, double /*weight*/) {
    // The single index is passed as an array of one. The address is that of a parameter, so it is
    // valid only during this call.
    GetTYVDynARAPImpl()->AddFixedVertices(1, &vertex);
}

void TYVDynARAP::AddFixedVertices(int count, const int* vertices, double /*weight*/) {
    GetTYVDynARAPImpl()->AddFixedVertices(count, vertices);
}

void TYVDynARAP::FixBorderVertices(double /*weight*/) {
    GetTYVDynARAPImpl()->FixBorderVertices();
}

void TYVDynARAP::FixFirstBorderLoop(double /*weight*/) {
    GetTYVDynARAPImpl()->FixFirstBorderLoop();
}

void TYVDynARAP::AddBorderEdgeConstraints(double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynARAPImpl()->AddBorderEdgeConstraints(weight);
}

void TYVDynARAP::BuildConstraints(double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynARAPImpl()->BuildConstraints(weight);
}

void TYVDynARAP::AddTriangleConstraint(int triangle, double weight) {
    if (RefuseBadNumbers(*this, NotNegative{weight})) return;
    GetTYVDynARAPImpl()->AddTriangleConstraint(triangle, weight);
}

void TYVDynARAP::AddLineConstraint(int count, const int* vertices, double weight, double largestMove) {
    if (RefuseBadNumbers(*this, NotNegative{weight}, OrInfinite{largestMove})) return;
    GetTYVDynARAPImpl()->AddLineConstraint(count, vertices, weight, largestMove);
}

namespace {

// Until there is a result, the flat mesh is measured in its place, so a comparison made before
// Compute describes the plan. The relative value is signed: an input of 10 and a result of 9 give
// (9 - 10) / 10 = -0.1, a loss of a tenth.
template <class Measure>
void Compare(const VEQDynARAP& unfolding, Measure measure, double* input, double* result, double* relative) {
    *input = measure(unfolding.GetSurface());
    *result = measure(unfolding.HasResult() ? *unfolding.GetResultMesh() : unfolding.GetPlan());
    *relative = (*result - *input) / *input;
}

}  // namespace

void TYVDynARAP::CompareArea(double* input, double* result, double* relative) const {
    const auto measure = [](const VEQDynMesh& mesh) { return mesh.ComputeArea(); };
    Compare(*GetTYVDynARAPImpl(), measure, input, result, relative);
}

void TYVDynARAP::CompareBorderLength(double* input, double* result, double* relative) const {
    const auto measure = [](const VEQDynMesh& mesh) { return mesh.ComputeBorderLength(); };
    Compare(*GetTYVDynARAPImpl(), measure, input, result, relative);
}

int TYVDynARAP::Compute(int iterations) {
    // WithinMemory is given 1 as an alternative result; otherwise the caller gets what the
    // implementation's Compute returns.
    return WithinMemory(*this, 1, [&] { return GetTYVDynARAPImpl()->Compute(iterations); });
}

bool TYVDynARAP::IsResultFlat() const {
    return GetTYVDynARAPImpl()->IsResultFlat();
}

TYVDynMesh* TYVDynARAP::GetInputMesh() const {
    return GetPublicMesh(&GetTYVDynARAPImpl()->GetSurface());
}

TYVDynMesh* TYVDynARAP::GetFlatMesh() const {
    return GetPublicMesh(&GetTYVDynARAPImpl()->GetPlan());
}

void TYVDynARAP::GetResult(double** out) const {
    // The extra indirection allocates nothing: *out must already point to the caller's buffer. A
    // null at either level makes the call do nothing.
    if (out && *out) GetTYVDynARAPImpl()->GetResult(*out);
}

TYVDynMesh* TYVDynARAP::GetResultMesh() const {
    return GetPublicMesh(GetTYVDynARAPImpl()->GetResultMesh());
}
