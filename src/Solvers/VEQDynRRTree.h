#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include "Solvers/TreeDynamics.h"
#include "Solvers/VEQDynTimeIntegrator.h"

/// A mechanism that moves in joint coordinates: bodies that joints tie to each other, as a tree with closed loops, with
/// its equations and its state. It lives until the model changes.
class VEQDynRRTree {
public:
    VEQDynRRTree(VEQDynFunctionFactory& factory, const TreeParts& parts, const VEQTYV3Vector& gravity);
    VEQDynRRTree(const VEQDynRRTree&) = delete;
    VEQDynRRTree& operator=(const VEQDynRRTree&) = delete;

    const TreeEquations& GetEquations() const { return equations_; }
    TreeDynamics& GetDynamics() { return dynamics_; }
    const VEQDynRRDataForIntegrator& GetState() const { return state_; }

    /// Takes the state from where the bodies are and how they move, when they are not as the last step left them.
    void ReadBodies();
    /// One step under the forces that the bodies have gathered for it. 0: success; −1: the state has got lost, and the
    /// one before the step holds.
    int Advance(TYVDynIntegratorType type, double h);

private:
    void ReadJoint(const TreeEquations::Link& link, const VEQTYVTransformation& relative,
                   const VEQDynRRSpatialVector& relativeVelocity);
    bool AreBodiesMoved() const;
    void CloseLoops();
    void WriteBodies(double h);

    TreeEquations equations_;
    TreeDynamics dynamics_;
    CoordinateLayout layout_;
    VEQDynRRDataForIntegrator state_, previous_;
    VEQDynTimeIntegrator integrator_;
    std::vector<VEQDynWrench> loads_;  // on the bodies, besides their weight
    std::vector<double> displacement_;
    struct Motion {
        VEQTYVTransformation placement;
        VEQDynTwist velocity;
    };
    std::vector<Motion> written_;  // to the bodies
};
