#include "Deformables/VEQDynARAP.h"

#include <cmath>

#include "Frame/HostMessages.h"
#include "Frame/LoadTimeSwitches.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"

namespace {

/// How triangles are weighted, and where fixed vertices stand.
int GetVariant() {
    const int variant = VEQTYVGetEnvI(Listed("TYVDynVennomarVersion"));
    return variant != 0 ? variant : VEQTYVGetEnvI(Listed("VEQ_Test_Unfold_VennoMar")) != 0 ? 3 : 0;
}

bool IsDebugging() {
    return Switches.debug;
}

}  // namespace

VEQDynARAP::VEQDynARAP(VEQMemAllocator& allocator, VEQDynMesh& surface, VEQDynMesh& plan, VEQDynMesh& result,
                       double flatnessTolerance)
    : VEQDynImplClass(allocator, /*named*/ true),
      surface_(&surface),
      plan_(&plan),
      result_(&result),
      body_(VEQDynRef<VEQDynSoftBody>::Adopt(new (allocator) VEQDynSoftBody(allocator, result))),
      flatnessTolerance_(flatnessTolerance) {
    if (!body_) return;
    body_->SetDynamic(false);
    body_->SetSolverParameters(1, 0.001);
}

VEQDynARAP::~VEQDynARAP() = default;

void VEQDynARAP::TellError(const char* text) const {
    Complain(*this, TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE, std::string("TYVDyn ERROR : ") + text);
}

void VEQDynARAP::CheckPlan() const {
    if (!IsDebugging() || plan_->CheckFlatness(flatnessTolerance_)) return;
    TellError("2D input mesh is not flat, change the flatness tolerance or 2D coordinates.");
}

VEQDynMesh* VEQDynARAP::GetResultMesh() const {
    if (hasResult_ || !IsDebugging()) return result_.Get();
    TellError("No ARAP result.");
    return nullptr;
}

// What has to hold

void VEQDynARAP::BuildConstraints(double weight) {
    switch (GetVariant()) {
        case 2:
            body_->AddOrientedTriangleConstraints(weight);
            break;
        case 3:
            body_->AddDefaultTriangleConstraints();
            break;
        default:
            body_->AddTriangleConstraints(weight);
    }
    hasConstraints_ = true;
}

void VEQDynARAP::AddTriangleConstraint(int triangle, double weight) {
    int v[3];
    if (surface_->GetOrientedTriangle(triangle, v) != TYVDynSuccess) return;
    body_->AddTriangleConstraint(weight, v[0], v[1], v[2]);
    hasConstraints_ = true;
}

void VEQDynARAP::AddFixedVertices(int count, const int* vertices) {
    if (vertices && count > 0) fixedVertices_.insert(fixedVertices_.end(), vertices, vertices + count);
}

void VEQDynARAP::FixBorderVertices() {
    surface_->ComputeBorderLoops();
    for (int i = 0; i < surface_->GetNbVertices(); ++i) {
        if (surface_->IsBorderVertex(i)) fixedVertices_.push_back(i);
    }
}

void VEQDynARAP::FixFirstBorderLoop() {
    surface_->ComputeBorderLoops();
    for (int i = 0; i < surface_->GetNbVertices(); ++i) {
        if (surface_->IsOnFirstBorderLoop(i)) fixedVertices_.push_back(i);
    }
}

void VEQDynARAP::AddLineConstraint(int count, const int* vertices, double weight, double largestMove) {
    body_->AddReducedDimensionConstraint2D(weight, count, vertices, largestMove);
    hasLines_ = true;
}

// Solution

VEQTYV3Vector VEQDynARAP::GetPlace(const VEQDynMesh& mesh, int vertex) const {
    VEQTYV3Vector p;
    mesh.GetVertexPosition(vertex, p);
    p.z = 0.0;
    return p;
}

void VEQDynARAP::PinVertex(int vertex) {
    const VEQTYV3Vector p = GetPlace(usesSurfacePositions_ || GetVariant() > 0 ? *surface_ : *plan_, vertex);
    body_->SetVertexState(vertex, &p.x, nullptr);
    body_->AddFixConstraint(1.0, 1.0, vertex, nullptr);
}

int VEQDynARAP::Compute(int iterations) {
    if (iterations <= 0 && IsDebugging()) {
        TellError("Number of iterations has to be positive.");
        return 1;
    }
    if (!hasConstraints_) BuildConstraints(1.0);
    body_->ReleaseVertices();  // those of the last time
    if (fixedVertices_.empty() && !hasLines_) {
        PinVertex(0);
    } else {
        for (const int vertex : fixedVertices_)
            PinVertex(vertex);
    }
    for (int i = 0; i < body_->GetNbVertices(); ++i) {
        const VEQTYV3Vector p = GetPlace(*plan_, i);
        body_->SetVertexState(i, &p.x, nullptr);
    }
    constexpr double anyStep = 0.01;  // there is no inertia
    for (int i = 0; i < iterations; ++i)
        body_->Advance(anyStep);
    hasResult_ = true;
    for (int i = 0; i < body_->GetNbVertices(); ++i) {
        const VEQTYV3Vector p = GetPlace(*result_, i);
        if (!std::isfinite(p.x + p.y)) return 1;
    }
    if (!IsDebugging() || IsResultFlat()) return 0;
    TellError("ARAP output is not flat, change the flatness tolerance, ARAP parameters or input meshes.");
    return 1;
}

bool VEQDynARAP::IsResultFlat() const {
    return result_->CheckFlatness(flatnessTolerance_);
}

void VEQDynARAP::GetResult(double* values) const {
    const VEQDynMesh* mesh = GetResultMesh();
    for (int i = 0; mesh && i < mesh->GetNbVertices(); ++i) {
        const VEQTYV3Vector p = GetPlace(*mesh, i);
        values[2 * i] = p.x;
        values[2 * i + 1] = p.y;
    }
}
