#include "Deformables/VEQDynCloth.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include <TYVDynamics/TYVDynObject.h>

#include "Deformables/VEQDynClothSolverFSM.h"
#include "Deformables/VEQDynClothSolverImplicit.h"
#include "Deformables/VEQDynSoftBodyServices.h"
#include "Frame/UnitScaling.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Meshes/VEQDynQuadMesh.h"
#include "Shapes/Queries/VEQDynSpatialHashTable.h"

VEQDynCloth::VEQDynCloth(VEQMemAllocator& allocator, VEQDynShape& mesh, VEQDynClothProperties& properties,
                         int nbVertices)
    : VEQDynPhysical(allocator, &mesh, nullptr),
      properties_(&properties),
      vertices_(static_cast<std::size_t>(nbVertices), allocator),
      areas_(vertices_.size(), 0.0, allocator),
      masses_(vertices_.size(), 0.0, allocator),
      forces_(vertices_.size(), allocator),
      atRest_(allocator),
      springs_(allocator),
      contacts_(vertices_.size(), allocator) {
    objectType_ = eCloth;
}

VEQDynCloth::VEQDynCloth(VEQMemAllocator& allocator, VEQDynMesh& mesh, VEQDynClothProperties& properties)
    : VEQDynCloth(allocator, mesh, properties, mesh.GetNbVertices()) {
    mesh.BuildAdjacencyMaps();
    mesh.SetDeforming(true);
    mesh.SetConvex(false);
    for (int i = 0; i < GetNbVertices(); ++i)
        mesh.GetVertexPosition(i, At(i).position);
    for (int t = 0; t < mesh.GetNbTriangles(); ++t) {
        int v[3];
        if (mesh.GetOrientedTriangle(t, v) == TYVDynSuccess) AddTriangleArea(v[0], v[1], v[2]);
    }
    springs_.Build(mesh);
    FinishSprings("Triangle");
}

VEQDynCloth::VEQDynCloth(VEQMemAllocator& allocator, VEQDynQuadMesh& mesh, VEQDynClothProperties& properties)
    : VEQDynCloth(allocator, mesh, properties, mesh.GetNbVertices()) {
    for (int i = 0; i < GetNbVertices(); ++i)
        At(i).position = mesh.GetPositions()[static_cast<std::size_t>(i)];
    for (const VEQDynQuadMesh::Quad& quad : mesh.GetQuads()) {
        AddTriangleArea(quad[0], quad[1], quad[2]);
        AddTriangleArea(quad[0], quad[2], quad[3]);
    }
    springs_.Build(mesh);
    FinishSprings("Quad");
}

VEQDynCloth::~VEQDynCloth() = default;

void VEQDynCloth::AddTriangleArea(int a, int b, int c) {
    const VEQTYV3Vector corners[] = {At(a).position, At(b).position, At(c).position};
    double parts[3];
    VEQDynSoftBodyServices::DivideArea(corners, parts);
    areas_[static_cast<std::size_t>(a)] += parts[0];
    areas_[static_cast<std::size_t>(b)] += parts[1];
    areas_[static_cast<std::size_t>(c)] += parts[2];
    area_ += parts[0] + parts[1] + parts[2];
}

void VEQDynCloth::FinishSprings(const char* kind) {
    atRest_ = CollectPositions();
    springs_.Measure(atRest_);
    const VEQDynClothProperties::Values& values = properties_->values;
    const VEQDynClothProperties::SpringLaw* laws[] = {&values.structural, &values.shear, &values.bending};
    springs_.ForEach([&](VEQDynClothSpring& spring) {
        spring.stiffness = laws[spring.kind]->stiffness;
        spring.damping = laws[spring.kind]->damping;
    });
    SetSurfaceDensity(values.surfaceDensity);
    const std::size_t nbSprings = springs_.structural.size() + springs_.shear.size() + springs_.bending.size();
    std::printf("%s Cloth generated : %d springs, %d vertices.\n", kind, static_cast<int>(nbSprings), GetNbVertices());
    std::fflush(stdout);
}

void VEQDynCloth::SetTotalMass(double mass) {
    for (std::size_t i = 0; i < masses_.size(); ++i)
        masses_[i] = area_ > 0.0 ? std::abs(mass * areas_[i] / area_) : 0.0;
}

void VEQDynCloth::SetGravity(const VEQTYV3Vector& acceleration) {
    for (std::size_t i = 0; i < forces_.size(); ++i)
        forces_[i] = masses_[i] * acceleration;
}

// Vertices

VEQTYV3Vector VEQDynCloth::GetPosition(int i) const {
    const Vertex& vertex = At(i);
    return vertex.body ? GetView().See(*vertex.body) * VEQTYV3Point(vertex.position) : vertex.position;
}

void VEQDynCloth::SetPosition(int i, const VEQTYV3Vector& position) {
    Vertex& vertex = At(i);
    vertex.position = vertex.body ? GetView().See(*vertex.body).Inverse() * VEQTYV3Point(position) : position;
}

void VEQDynCloth::FixVertex(int i, VEQDynCollidable* body) {
    const VEQTYV3Vector position = GetPosition(i);
    At(i).isFixed = true;
    At(i).body = VEQDynPublicRef<VEQDynCollidable>(body);
    SetPosition(i, position);
    if (solver_) solver_->FixVertex(i);
}

void VEQDynCloth::ReleaseVertex(int i) {
    const VEQTYV3Vector position = GetPosition(i);
    At(i) = {position, {}, false};
    if (solver_) solver_->ReleaseVertex(i);
}

int VEQDynCloth::FindNearestVertex(const VEQTYV3Vector& position) const {
    int nearest = -1;
    double least = HUGE_VAL;
    for (int i = 0; i < GetNbVertices(); ++i) {
        const double square = (GetPosition(i) - position).SquareNorm();
        if (square < least) {
            least = square;
            nearest = i;
        }
    }
    return nearest;
}

void VEQDynCloth::TransformVertices(const VEQTYVTransformation& motion) {
    for (int i = 0; i < GetNbVertices(); ++i)
        SetPosition(i, motion * VEQTYV3Point(GetPosition(i)));
    UpdateMeshVertices();
}

VertexVectors VEQDynCloth::CollectPositions() const {
    VertexVectors positions(vertices_.size(), forces_.get_allocator());
    for (int i = 0; i < GetNbVertices(); ++i)
        positions[static_cast<std::size_t>(i)] = GetPosition(i);
    return positions;
}

// Steps

void VEQDynCloth::MakeSolver() {
    if (std::getenv("VEQDynClothFSM")) {
        solver_ = std::make_unique<VEQDynClothSolverFSM>(*this);
    } else {
        solver_ = std::make_unique<VEQDynClothSolverImplicit>(*this);
    }
}

void VEQDynCloth::RemoveSolver() {
    solver_.reset();
    neighbours_.clear();
}

void VEQDynCloth::Advance(double step) {
    if (!solver_ || !(step > 0.0)) return;
    FindContacts();
    nbIterations_ = solver_->Step(step);
    UpdateMeshVertices();
}

/// The detector only says who is near.
bool VEQDynCloth::AcceptContact(const VEQDynCollision& contact) {
    VEQDynCollidable* other = contact.GetCollidableA() == this ? contact.GetCollidableB() : contact.GetCollidableA();
    if (solver_ && other->GetVertexRadius() == 0.0) neighbours_.emplace_back(other);
    return false;
}

namespace {

/// A mesh without a distance field looks for its nearest triangle.
bool FindContact(const VEQDynCollidable& other, const VEQTYV3Point& at, double radius, VEQTYV3Vector& normal,
                 double& depth) {
    const VEQDynShape* shape = other.GetShape();
    if (!shape || shape->GetKind() != eMesh || shape->GetDistanceField()) {
        return other.ComputeSphereContact(at, radius, normal, depth, /*outside*/ true);
    }
    const double scale = other.GetScaleDistance();
    const VEQTYV3Vector local = other.GetTransformationRef().Inverse() * at / scale;
    VEQTYV3Vector closest;
    const double distance = scale * static_cast<const VEQDynMesh*>(shape)->ComputeClosestPoint(local, &closest);
    constexpr double deepest = 10.0;  // radii; what lies deeper is behind an open surface
    if (!(distance < radius && distance > -deepest * radius)) return false;
    normal = distance > 0.0 ? local - closest : closest - local;
    if (!(normal.Normalize() > 0.0)) return false;
    normal = other.GetTransformationRef() * normal;
    depth = radius - distance;
    return true;
}

bool IsNear(const VEQDynAABB& box, const VEQTYV3Vector& p, double distance) {
    return p.x > box.min.x - distance && p.x < box.max.x + distance && p.y > box.min.y - distance &&
           p.y < box.max.y + distance && p.z > box.min.z - distance && p.z < box.max.z + distance;
}

}  // namespace

/// Of several contacts of one vertex the deepest counts.
void VEQDynCloth::FindContacts() {
    std::fill(contacts_.begin(), contacts_.end(), Contact());
    const DeformableView view = GetView();
    const VEQTYV3x3Matrix& axes = view.placement.GetMatrix();
    for (const auto& other : neighbours_) {
        const VEQDynPhysical* body = other->AsPhysical();
        other->ComputeBoundingVolume();
        const bool hasBox = !other->GetBounds().IsEmpty();
        for (int i = 0; i < GetNbVertices(); ++i) {
            const VEQTYV3Point at = view.ToWorld(GetPosition(i));
            VEQTYV3Vector normal;
            double depth;
            if (hasBox && !IsNear(other->GetBounds(), at, GetVertexRadius())) continue;
            if (!FindContact(*other, at, GetVertexRadius(), normal, depth)) continue;
            Contact& contact = contacts_[static_cast<std::size_t>(i)];
            if (depth <= contact.depth * view.scale) continue;
            const VEQTYV3Vector velocity = body && !body->IsFixed() ? body->GetPointVelocity(at) : VEQTYV3Vector();
            contact = {depth / view.scale, axes.MultTranspose(normal), axes.MultTranspose(velocity) / view.scale};
        }
    }
    neighbours_.clear();
}

void VEQDynCloth::FindSelfCollisions(int stamp) {
    const VEQDynClothProperties::Values& values = properties_->values;
    springs_.selfCollision.clear();
    const double distance = values.selfCollisionDistance;
    if (!values.collidesWithItself || !(distance > 0.0)) return;
    if (!hash_) {
        hash_ = std::make_unique<VEQDynSpatialHashTable>(std::max(GetNbVertices(), 1), vertices_.get_allocator());
    }
    hash_->SetInverseCellSize(1.0 / distance);
    const VertexVectors x = CollectPositions();
    for (int i = 0; i < GetNbVertices(); ++i)
        hash_->Insert(i, x[static_cast<std::size_t>(i)], distance, stamp);
    VEQTYVArray<int> near;
    for (int i = 0; i < GetNbVertices(); ++i) {
        near.RemoveAll();
        hash_->Query(x[static_cast<std::size_t>(i)], near);
        for (const int j : near) {
            if (j <= i || !((x[static_cast<std::size_t>(j)] - x[static_cast<std::size_t>(i)]).Norm() < distance))
                continue;
            // Neighbours in a fine cloth are closer to each other than that from the beginning.
            const double atRest = (atRest_[static_cast<std::size_t>(j)] - atRest_[static_cast<std::size_t>(i)]).Norm();
            springs_.selfCollision.push_back({.a = i,
                                              .b = j,
                                              .stiffness = values.selfCollision.stiffness,
                                              .damping = values.selfCollision.damping,
                                              .length = std::min(distance, atRest),
                                              .kind = eSelfCollision});
        }
    }
}

void VEQDynCloth::UpdateMeshVertices() {
    if (GetShape()->GetKind() == eQuadMesh) {
        auto& mesh = static_cast<VEQDynQuadMesh&>(*GetShape());
        for (int i = 0; i < GetNbVertices(); ++i)
            mesh.GetPositions()[static_cast<std::size_t>(i)] = GetPosition(i);
        mesh.ComputeNormals();
    } else {
        auto& mesh = static_cast<VEQDynMesh&>(*GetShape());
        for (int i = 0; i < GetNbVertices(); ++i)
            mesh.SetVertexPosition(i, GetPosition(i));
    }
    ComputeBoundingVolume();
}

// Results

void VEQDynCloth::ComputeVertexStretch(double* stretch) const {
    std::fill_n(stretch, GetNbVertices(), 0.0);
    std::vector<int> counts(vertices_.size(), 0);
    for (const VEQDynClothSpring& spring : springs_.structural) {
        if (!(spring.length > 0.0)) continue;
        const double ratio = (GetPosition(spring.b) - GetPosition(spring.a)).Norm() / spring.length;
        for (const int end : {spring.a, spring.b}) {
            stretch[end] += ratio;
            ++counts[static_cast<std::size_t>(end)];
        }
    }
    for (int i = 0; i < GetNbVertices(); ++i)
        stretch[i] /= std::max(counts[static_cast<std::size_t>(i)], 1);
}

double VEQDynCloth::ComputeKineticEnergy() const {
    double energy = 0.0;
    for (int i = 0; solver_ && i < GetNbVertices(); ++i)
        energy += 0.5 * GetMass(i) * solver_->GetVelocity(i).SquareNorm();
    const TYVDynObject* object = GetPublicObject();
    return object ? ToImplTorque(*object->GetTYVDynFactory(), energy) : energy;
}

void VEQDynCloth::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (!GetExpressionManager()) return;
    if (id == O_ClothIterations || id == O_ClothActiveSprings || id == O_ClothSelfCollisions) {
        MapInputForExpression(id, variable);
    } else {
        VEQDynPhysical::MapOuputParamValue(id, variable);
    }
}

void VEQDynCloth::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    const auto isActive = [](const VEQDynClothSpring& spring) { return spring.state != eInactive; };
    switch (entry->GetOutputParam()) {
        case O_ClothIterations:
            return SetOutputValue(entry, nbIterations_);
        case O_ClothActiveSprings: {
            const auto count = std::ranges::count_if(springs_.structural, isActive) +
                               std::ranges::count_if(springs_.shear, isActive) +
                               std::ranges::count_if(springs_.bending, isActive);
            return SetOutputValue(entry, static_cast<double>(count));
        }
        case O_ClothSelfCollisions:
            return SetOutputValue(entry, static_cast<double>(springs_.selfCollision.size()));
        default:
            VEQDynImplClass::UpdateOutputParamValue(tree, entry);
    }
}
