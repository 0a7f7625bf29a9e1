#pragma once

#include <vector>

#include "Collision/CollisionOperators.h"
#include "Frame/VEQDynRef.h"
#include "Shapes/VEQDynSphere.h"

/// Finds the contacts of two placed shapes of any kinds: takes compounds and sphere sets apart, and runs the operator
/// that knows the pair.
class VEQDynNarrowPhase {
public:
    explicit VEQDynNarrowPhase(VEQMemAllocator& allocator);

    struct Operand {
        const VEQDynShape* shape;
        VEQTYVTransformation placement;
        int elementOffset = 0;  // added to the contacts' elements: a part's place in its compound
    };
    /// Appends the contacts, with A and B as given; null: only tells whether the shapes touch. Pairs that no operator
    /// knows never do.
    bool ComputePair(const Operand& a, const Operand& b, std::vector<VEQDynCDContact>* contacts);
    /// Coarser shapes around the two may tell that they are apart; a pair of them that no operator knows tells nothing.
    bool PassesBoundingShapes(const Operand& a, const Operand& b);

private:
    bool DispatchParts(const Operand& compound, const Operand& other, bool swapped,
                       std::vector<VEQDynCDContact>* contacts);
    bool DispatchSpheres(const Operand& set, const Operand& other, bool swapped,
                         std::vector<VEQDynCDContact>* contacts);
    static bool CastRays(const Operand& carrier, const Operand& ground, bool swapped,
                         std::vector<VEQDynCDContact>* contacts);
    bool RunOperator(const Operand& a, const Operand& b, bool swapped, std::vector<VEQDynCDContact>* contacts);

    CollisionOperators operators_;
    VEQDynRef<VEQDynSphere> spheres_[2];  // stand for each sphere of a set in turn: of A, of B
};
