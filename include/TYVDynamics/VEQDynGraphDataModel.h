#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/VEQTYVString.h>

#include <array>
#include <vector>

/// A joint of a `VEQDynGraphDataModel`.
struct VEQDynJointDataModel {
    /// Translation x, y, z and quaternion w, x, y, z, relative to a body.
    using Frame = std::array<double, 7>;

    VEQTYVString name;
    int jointType = 0;         // a `TYVDynJointTypeEnum`
    int bodyA = 0, bodyB = 0;  // nodes; A is nearer to the root of the tree
    bool reversed = false;     // that is body B of the joint
    bool jointFlag = false;    // the tree passes through the joint
    Frame frameA{}, frameB{};
    int nbDof = 0;
    std::vector<double> dofValues0, dofValues1, dofValues2;  // values, rates and accelerations
};

/// What `TYVDynSolver::BuildGraphDataModel` tells of a simulation in joint coordinates: its bodies and joints as they
/// stand between two steps. Bodies and joints are told by their index in these lists. The object itself, though not a
/// copy of it, also holds all that the simulation goes on from when it gets the object back.
struct VEQDynGraphDataModel {
    virtual ~VEQDynGraphDataModel() = default;

    struct Node {
        VEQTYVString name;
        bool fixed = false;
        std::array<double, 9> rotation{};  // row by row
        std::array<double, 3> position{};
    };
    /// Joint that ties degrees of freedom of two others together.
    struct Parameter {
        VEQTYVString name;
        double coefficient = 1.0;
        int jointA = 0, dofA = 0, jointB = 0, dofB = 0;
    };

    std::vector<Node> nodes;
    /// Of each mechanism: the fixed body that it hangs on, or its first body where nothing holds it.
    std::vector<int> islandRoots;
    std::vector<VEQDynJointDataModel> joints;
    std::vector<Parameter> parameters;
    double timeStep = 0.0;
    TYVDynIntegratorType integratorType = TYVDyn_Symplectic_Euler;
    int stepSetting1 = 0;     // steps since the variable one has changed
    int stepSetting2 = 0;     // after which it may grow
    double stepFactor = 0.0;  // by this
};
