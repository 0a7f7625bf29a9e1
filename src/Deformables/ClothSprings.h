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
    double inverse = 1.0;      // of the length

    struct Behaviour {
        bool buckles = false;       // bending springs give way under pressure as thin sheets do
        bool isUnilateral = false;  // springs pull only, but bending ones push only, unless an end touches something
    };
    /// A spring without length has no direction, and does not act.
    void Update(const VertexVectors& x, const VertexVectors& v, bool isFree, bool touches, const Behaviour& behaviour);
    /// On A; B feels the opposite.
    VEQTYV3Vector ComputeForce() const;
    /// How the force on A changes with the position and the velocity of B: along · way wayᵀ + across · I.
    struct Jacobian {
        double along, across;
    };
    Jacobian ComputePositionJacobian() const;
    Jacobian ComputeVelocityJacobian() const;

private:
    double GetRatio() const { return now / length; }
    /// How a thin sheet answers when its ends come together (Choi and Ko, Stable but Responsive Cloth, 2002): force
    /// over stiffness by the ratio of the lengths. Near the length at rest the curve goes on as a line.
    static double ComputeBuckling(double ratio);
    static constexpr double slopeAtRest = 62.184017181396484;
};

inline VEQTYV3Vector VEQDynClothSpring::ComputeForce() const {
    if (state == eInactive) return {};
    const double pull = inverse * stiffness * (state == eLinear ? now - length : ComputeBuckling(GetRatio()));
    if (state == eBucklingIsotropicDamping) return pull * way + damping * speed;
    return (pull + damping * Dot(speed, way) * inverse * inverse) * way;
}

inline VEQDynClothSpring::Jacobian VEQDynClothSpring::ComputePositionJacobian() const {
    if (state == eInactive) return {0.0, 0.0};
    if (state == eLinear) {
        const double shrunk = inverse * stiffness * length;
        // Under pressure the ends would be driven aside.
        return {shrunk * inverse * inverse, now >= length ? stiffness - shrunk : 0.0};
    }
    // A fold gives way all at once: by the slope of its force there it would not stop at its length at rest, but leap.
    const double strain = GetRatio() - 1.0, slope = strain != 0.0 ? ComputeBuckling(GetRatio()) / strain : slopeAtRest;
    return {slope * stiffness / length * inverse * inverse, 0.0};
}

inline VEQDynClothSpring::Jacobian VEQDynClothSpring::ComputeVelocityJacobian() const {
    if (state == eInactive) return {0.0, 0.0};
    if (state == eBucklingIsotropicDamping) return {0.0, damping};
    return {damping * inverse * inverse, 0.0};
}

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
