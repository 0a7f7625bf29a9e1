#pragma once

#include "Deformables/ProjectiveSystem.h"

class VEQDynMesh;
class VEQDynQuadMesh;

enum VEQDynClothSpringKind : int { eStructural, eShear, eBending, eSelfCollision };
/// The last one resists every motion of its ends, not only that along the spring.
enum VEQDynClothSpringState : int { eInactive, eLinear, eBuckling, eBucklingIsotropicDamping };

/// Spring between two vertices of a cloth.
struct VEQDynClothSpring {
    int a = 0, b = 0;
    double stiffness = 0.0;
    double damping = 0.0;
    double length = 0.0;  // at rest
    VEQDynClothSpringKind kind = eStructural;
    VEQDynClothSpringState state = eInactive;

    // As last measured
    VEQTYV3Vector way = {};    // from A to B
    VEQTYV3Vector speed = {};  // of B relative to A
    double now = 1.0;          // length of the way

    struct Behaviour {
        bool buckles = false;       // bending springs give way under pressure as thin sheets do
        bool isUnilateral = false;  // springs pull only, but bending ones push only, unless an end touches something
    };
    /// A spring without length has no direction, and does not act.
    void Update(const VertexVectors& x, const VertexVectors& v, bool isFree, bool touches, const Behaviour& behaviour);
    /// On A; B feels the opposite.
    VEQTYV3Vector ComputeForce() const;
    /// Derivatives of the force on A by the position and the velocity of B: along · way wayᵀ + across · I.
    struct Jacobian {
        double along, across;
    };
    Jacobian ComputePositionJacobian() const;
    Jacobian ComputeVelocityJacobian() const;

private:
    double GetRatio() const { return now / length; }
};

/// Springs of a cloth: along the edges of its mesh, across its quads, and from one triangle or quad to the next.
struct ClothSprings {
    explicit ClothSprings(VEQMemAllocator& allocator)
        : structural(allocator), shear(allocator), bending(allocator), selfCollision(allocator) {}

    ModelArray<VEQDynClothSpring> structural, shear, bending, selfCollision;

    void Build(const VEQDynMesh& mesh);
    void Build(const VEQDynQuadMesh& mesh);
    /// Gives the springs their length at rest.
    void Measure(const VertexVectors& x);
    template <class Visit>
    void ForEach(Visit visit) {
        for (auto* list : {&structural, &shear, &bending, &selfCollision}) {
            for (VEQDynClothSpring& spring : *list)
                visit(spring);
        }
    }
};
