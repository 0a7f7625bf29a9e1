#pragma once

#include <memory>
#include <vector>

#include "Deformables/ClothSprings.h"
#include "Deformables/DeformableView.h"
#include "Deformables/VEQDynClothProperties.h"
#include "Model/VEQDynPhysical.h"

class VEQDynClothSolver;
class VEQDynSpatialHashTable;

/// Cloth: the vertices of a mesh as small masses with springs between them. It touches others vertex by vertex.
///
/// Vertices are in the cloth's frame and the host's units, like its mesh, which shows where they are.
class VEQDynCloth final : public VEQDynPhysical {
public:
    VEQDynCloth(VEQMemAllocator& allocator, VEQDynMesh& mesh, VEQDynClothProperties& properties);
    VEQDynCloth(VEQMemAllocator& allocator, VEQDynQuadMesh& mesh, VEQDynClothProperties& properties);

    /// Moves the cloth by one step, once it has a solver.
    void Advance(double step) override;
    double GetVertexRadius() const override { return GetScaleDistance() * thickness_; }
    bool AcceptContact(const VEQDynCollision& contact) override;
    bool IsContactReductionAllowed() const override { return false; }
    double ComputeKineticEnergy() const override;
    void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) override;
    void UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) override;

    /// Of the kind that the environment asks for; it goes on from where the vertices are.
    void MakeSolver();
    void RemoveSolver();

    VEQDynClothProperties& GetProperties() const { return *properties_; }
    int GetNbVertices() const { return static_cast<int>(vertices_.size()); }
    bool IsVertex(int i) const { return i >= 0 && i < GetNbVertices(); }

    // Vertices

    /// Holds a vertex where it is, or on a body from then on.
    void FixVertex(int i, VEQDynCollidable* body);
    void ReleaseVertex(int i);
    bool IsVertexFixed(int i) const { return At(i).isFixed; }
    VEQDynCollidable* GetAttachment(int i) const { return At(i).body.Get(); }
    VEQTYV3Vector GetPosition(int i) const;
    void SetPosition(int i, const VEQTYV3Vector& position);
    using VEQDynPhysical::SetPosition;
    /// −1 without vertices.
    int FindNearestVertex(const VEQTYV3Vector& position) const;
    /// Moves all vertices.
    void TransformVertices(const VEQTYVTransformation& motion);

    /// Gravity replaces forces that were added before.
    void SetGravity(const VEQTYV3Vector& acceleration);
    void AddVertexForce(int i, const VEQTYV3Vector& force) { forces_[static_cast<std::size_t>(i)] += force; }
    void SetSurfaceDensity(double density) { SetTotalMass(density * area_); }
    void SetTotalMass(double mass);
    double GetThickness() const { return thickness_; }
    void SetThickness(double thickness) { thickness_ = thickness; }

    // Results

    const ClothSprings& GetSprings() const { return springs_; }
    /// Mean ratio of length at each vertex.
    void ComputeVertexStretch(double* stretch) const;
    int GetNbSolverIterations() const { return nbIterations_; }
    void UpdateMeshVertices();
    DeformableView GetView() const { return {GetTransformationRef(), GetScaleDistance()}; }

    // What its solver works with

    struct Contact {
        double depth = -1.0;  // none
        VEQTYV3Vector normal;
        VEQTYV3Vector velocity;  // of the other surface
        bool Exists() const { return depth > 0.0; }
    };
    const Contact& GetContact(int i) const { return contacts_[static_cast<std::size_t>(i)]; }
    double GetMass(int i) const { return masses_[static_cast<std::size_t>(i)]; }
    const VertexVectors& GetForces() const { return forces_; }
    ClothSprings& GetSprings() { return springs_; }
    /// Springs between vertices that come closer than the properties allow.
    void FindSelfCollisions(int stamp);

private:
    struct Vertex {
        VEQTYV3Vector position;  // in the frame of the body, if there is one
        VEQDynPublicRef<VEQDynCollidable> body;
        bool isFixed = false;
    };

    VEQDynCloth(VEQMemAllocator& allocator, VEQDynShape& mesh, VEQDynClothProperties& properties, int nbVertices);
    ~VEQDynCloth() override;
    Vertex& At(int i) { return vertices_[static_cast<std::size_t>(i)]; }
    const Vertex& At(int i) const { return vertices_[static_cast<std::size_t>(i)]; }
    VertexVectors CollectPositions() const;
    void AddTriangleArea(int a, int b, int c);
    void FinishSprings(const char* kind);
    void FindContacts();

    VEQDynPublicRef<VEQDynClothProperties> properties_;
    ModelArray<Vertex> vertices_;
    ModelArray<double> areas_, masses_;
    VertexVectors forces_;  // weight, and what the host adds
    VertexVectors atRest_;  // positions when the cloth was made
    ClothSprings springs_;
    double area_ = 0.0;
    double thickness_ = 0.01f;

    std::vector<VEQDynPublicRef<VEQDynCollidable>> neighbours_;  // that may touch the cloth in this step
    ModelArray<Contact> contacts_;
    std::unique_ptr<VEQDynSpatialHashTable> hash_;
    std::unique_ptr<VEQDynClothSolver> solver_;
    int nbIterations_ = 0;
};
