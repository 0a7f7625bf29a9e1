#pragma once

#include <memory>
#include <numeric>
#include <optional>
#include <vector>

#include "Deformables/ClothSprings.h"
#include "Deformables/CollidableHold.h"
#include "Deformables/DeformableBody.h"
#include "Deformables/DeformableView.h"
#include "Deformables/VEQDynClothProperties.h"
#include "Support/VEQTYVArray.h"

class VEQDynClothSolver;
class VEQDynSpatialHashTable;

/// Cloth: the vertices of a mesh as small masses with springs between them. It touches others vertex by vertex.
///
/// Vertices are in the cloth's frame and the host's units, like its mesh, which shows where they are.
class VEQDynCloth final : public DeformableBody {
public:
    VEQDynCloth(VEQMemAllocator& allocator, VEQDynMesh& mesh, VEQDynClothProperties& properties);
    VEQDynCloth(VEQMemAllocator& allocator, VEQDynQuadMesh& mesh, VEQDynClothProperties& properties);

    /// Tells the host what a new cloth is made of.
    void TellSize(const char* kind) const;

    /// As far as a vertex may get in a step.
    double GetVertexRadius() const override;
    bool AcceptContact(const VEQDynCollision& contact) override;
    bool IsContactReductionAllowed() const override { return false; }
    void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) override;
    void UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) override;

    void SetSolver(Simulation* solver) override;
    void ConvertUnits(double factor, const VEQTYV3Vector& shift) override;
    /// Of the kind that the environment asks for; it goes on from where the vertices are.
    void MakeSolver();
    void RemoveSolver();

    VEQDynClothProperties& GetProperties() const { return *properties_; }
    int GetNbVertices() const { return positions_.size(); }
    bool IsVertex(int i) const { return i >= 0 && i < GetNbVertices(); }

    // Vertices

    /// Holds a vertex where it is, or on a body from then on.
    void FixVertex(int i, VEQDynCollidable* body);
    void ReleaseVertex(int i);
    bool IsVertexFixed(int i) const { return At(i).isFixed; }
    /// Null for a vertex that is free or fixed in its place.
    VEQDynCollidable* GetAttachment(int i) const { return At(i).body.Get(); }
    VEQTYV3Vector GetPosition(int i) const;
    void SetPosition(int i, const VEQTYV3Vector& position);
    using VEQDynPhysical::SetPosition;
    /// −1 without vertices.
    int FindNearestVertex(const VEQTYV3Vector& position) const;
    /// Moves all vertices.
    void TransformVertices(const VEQTYVTransformation& motion);

    /// World axes. It replaces forces that were added before.
    void SetGravity(const VEQTYV3Vector& acceleration);
    const VEQTYV3Vector& GetGravity() const { return gravity_; }
    void AddVertexForce(int i, const VEQTYV3Vector& force) { forces_[i] += force; }
    void SetSurfaceDensity(double density) { SetTotalMass(density * area_); }
    void SetTotalMass(double mass);
    double GetThickness() const { return thickness_; }
    void SetThickness(double thickness) { thickness_ = thickness; }

    // Results

    const ClothSprings& GetSprings() const { return springs_; }
    /// Mean ratio of length at each vertex.
    void ComputeVertexStretch(double* stretch) const;
    int GetNbSolverIterations() const { return nbIterations_; }
    /// Of the vertex nearest to a point, in its frame.
    VEQTYV3Vector FindVelocity(const VEQTYV3Vector& point) const;
    void ReadMeshVertices();
    void UpdateMeshVertices();
    DeformableView GetView() const { return DeformableView(*this); }
    const DeformableLife& GetLife() const { return life_; }

    // What its solver works with

    struct Contact {
        bool exists = false;
        double depth = 0.0;  // negative: a gap that closes in the step
        VEQTYV3Vector normal;
        VEQTYV3Vector velocity;                // of the other surface
        const VEQDynPhysical* body = nullptr;  // only for as long as the step takes
    };
    const Contact& GetContact(int i) const { return contacts_[i]; }
    /// Depth by which vertices lie in what they touch, so that they go on touching it.
    double GetContactSlack() const { return 0.1 * thickness_; }
    double GetMass(int i) const { return masses_[i]; }
    double ComputeTotalMass() const { return std::accumulate(masses_.begin(), masses_.end(), 0.0); }
    /// Where the vertices are; fixed ones as the solver has last seen them.
    VertexVectors& GetPositions() { return positions_; }
    /// Weight, and what the host adds.
    void ComputeForces(VertexVectors& forces) const;
    ClothSprings& GetSprings() { return springs_; }
    /// Springs between vertices that come closer than the properties allow.
    void FindSelfCollisions();

private:
    struct Hold {
        bool isFixed = false;
        CollidableHold body;
        VEQTYV3Vector place;  // of a fixed vertex; in the frame of the body, if there is one
    };

    VEQDynCloth(VEQMemAllocator& allocator, VEQDynShape& mesh, VEQDynClothProperties& properties, int nbVertices);
    ~VEQDynCloth() override;
    void SetOut(double step, DeformableTeam& team) override;
    Vertices GetVertices() const override;
    Hold& At(int i) { return holds_[i]; }
    const Hold& At(int i) const { return holds_[i]; }
    void AddTriangleArea(int a, int b, int c);
    void FinishSprings();
    void FindInnerVertices();
    void ForgetInnerVertices() {
        inner_.clear();
        areInnerKnown_ = false;
    }
    bool IsWithin(const VEQDynCollidable* body, const VEQTYV3Vector& position) const;
    void BendIfFlat();
    /// Whether the host's rules allow it.
    bool MayTouch(const VEQDynCollidable& other) const;
    struct Neighbour;
    class LongPart;
    void PushOthers(double step);
    DeformableTeam::Company FindCompany();
    void FindSoftNeighbours();
    void ChooseNeighbours();
    void KeepNeighbours();
    void FindContacts(double step);
    void FindContacts(const Neighbour& neighbour, double step);
    std::optional<DeformableView::Touch> FindTouch(const Neighbour& neighbour, std::size_t i,
                                                   const VEQTYV3Vector& place, double step) const;
    VEQTYV3Vector FindRide(const VEQDynPhysical* other, std::size_t i, double step) const;
    bool CountsMore(const Contact& contact, const Contact& other, std::size_t i) const;
    void ReportSlowMesh(const VEQDynCollidable& other);

    VEQDynPublicRef<VEQDynClothProperties> properties_;
    VertexVectors positions_;
    ModelArray<Hold> holds_;
    ModelArray<double> areas_, masses_;
    VEQTYV3Vector gravity_;  // world axes
    VertexVectors forces_;   // added by the host
    VertexVectors atRest_;   // positions when the cloth was made
    ClothSprings springs_;
    double area_ = 0.0;
    double thickness_ = 0.01f;

    /// Who may touch the cloth in this step, and has done so, or stood near, in the last one.
    struct Neighbour {
        VEQDynPublicRef<VEQDynCollidable> body;
        VEQTYVTransformation former;  // placement when the step began, before the host has put it elsewhere
        bool isNear;                  // now
        bool HasMoved() const { return !(body->GetTransformationRef() == former); }
    };
    std::vector<Neighbour> neighbours_;
    /// Vertices that were within a body when the cloth was fixed to it, or when the host has put them there.
    struct Inner {
        int holder;  // one that is fixed to the body
        std::vector<char> isWithin;
    };
    const Inner* FindInner(const VEQDynCollidable& body) const;
    std::vector<Inner> inner_;
    bool areInnerKnown_ = false;
    bool mayBeFlat_ = true;                       // the host has put vertices somewhere
    std::vector<const VEQDynShape*> slowMeshes_;  // that the host has been told of; not held
    ModelArray<Contact> contacts_;
    VertexVectors places_;                    // of the vertices in the world when the step begins
    VertexVectors starts_;                    // from where they have come freely in the last step
    ModelArray<const VEQDynPhysical*> held_;  // by whom they have been held meanwhile; not to be read
    double reach_ = 0.0;                      // of the fastest vertex in a step
    std::unique_ptr<VEQDynSpatialHashTable> hash_;
    int hashStamp_ = 0;
    VEQTYVArray<int> near_;  // work space of the search for self-collisions
    std::unique_ptr<VEQDynClothSolver> solver_;
    int nbIterations_ = 0;
    DeformableLife life_{*this};
};
