#pragma once

#include <array>
#include <vector>

#include "Support/VEQTYVMatrix.h"

/// Structural model of a body: what finite elements tell of a set of nodes, each with six degrees of freedom (displaced
/// along x, y, z, turned about x, y, z), and where the mass lies, as points with a mass and moments of inertia of their
/// own.
struct VEQDynKAVStruct {
    int nbNodes = 0;
    std::vector<int> dofMasks;           // of each node, 63 for all
    VEQTYVMatrix massMatrix, stiffness;  // over all degrees of freedom
    VEQTYVMatrix damping;                // may be empty
    VEQTYVMatrix nodePositions;          // a row each
    std::vector<int> nodeNumbers;
    double mass = 1.0;
    VEQTYVMatrix lumpedPositions;  // a row for each point
    VEQTYVMatrix lumpedData;  // a column for each: mass, two numbers that do not count, Ixx, Ixy, Iyy, Ixz, Iyz, Izz
    /// Integrals over the mass: st by the points' masses, rt by their own moments of inertia. With the displacements u
    /// and w of two deformations, number a (0 to 2) is ∫ u · (e_a × w), and numbers 3 to 8 are ∫ u · (e_a × (e_b × w))
    /// for the axes xx, yy, zz, xy, yz and zx.
    std::array<VEQTYVMatrix, 9> st, rt;
    VEQTYVMatrix inertia;       // 3 × 3, about the origin
    VEQTYVMatrix centerOfMass;  // 3 × 1

    /// Mass, centre of mass and inertia from lumped points. Without any mass the centre is the sum of nothing.
    void ComputeMassInertia(const VEQTYVMatrix& positions, const VEQTYVMatrix& lumped);
    /// The integrals. The interpolation has three rows for each point, which tell how it follows the nodes.
    bool ComputeSIDBaseFromLumped(const VEQTYVMatrix& interpolation, const VEQTYVMatrix& lumped);
};

/// Assigns a matrix. When it has had another value of the same size, both are written to standard output.
void AssignWithChangeReport(VEQTYVMatrix& target, const VEQTYVMatrix& value, const char* name);
