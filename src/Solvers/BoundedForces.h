#pragma once

#include <memory>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Solvers/BoundedImpulses.h"

class VEQDynCollision;
class VEQDynJoint;
class VEQDynRRTree;
class VEQDynSpringBase;
class VEQDynConstraint;
struct VEQDynConstraintRow;

/// Finds the forces that act on mechanisms in a step and depend on each other: contacts, end stops, motors and
/// friction, all within bounds, and those of stiff springs and beams.
///
/// They come as the rows that the default mode knows, asked where the bodies stand at the beginning of the step for
/// speeds at its end. A row sees the mechanism that it pushes, with all its joints, as if it were one body. The forces
/// then act throughout the step.
class BoundedForces {
public:
    using Trees = std::vector<std::unique_ptr<VEQDynRRTree>>;

    /// The trees have begun their step. False when no forces fulfil everything.
    bool Solve(const Trees& trees, const std::vector<VEQDynPublicRef<VEQDynJoint>>& joints,
               const std::vector<VEQDynPublicRef<VEQDynSpringBase>>& springs,
               const std::vector<VEQDynRef<VEQDynCollision>>& contacts, double h);

private:
    void AddJoint(VEQDynJoint& joint, double h);
    void AddContact(VEQDynCollision& contact, double h);
    /// What the row makes of the trees that its bodies belong to.
    void Measure(const VEQDynConstraintRow& row, VEQDynConstraint& relation, double h, BoundedImpulses::Row& measured);
    void Apply(double h);

    const Trees* trees_ = nullptr;
    std::vector<int> firstCoordinates_;  // of each tree, in the impulses' coordinates
    BoundedImpulses impulses_;
    struct Acting {
        VEQDynConstraint* relation;
        double jacobian[12];
    };
    std::vector<Acting> acting_;  // as the rows of `impulses_`
    std::vector<double> column_;
};
