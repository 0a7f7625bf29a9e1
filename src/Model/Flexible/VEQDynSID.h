#pragma once

#include <array>
#include <iosfwd>
#include <vector>

#include "Support/VEQTYVMatrix.h"

/// Modal data of a flexible body as modal analysis gives them, with n modes ("standard input data", Wallrapp, 1994).
/// Matrices with the suffix 1 hold derivatives by the modal coordinates: a column for each mode or, where there are
/// several, one matrix for each column of the block.
struct VEQDynSID {
    struct Node {
        VEQTYVMatrix origin;  // 3 × 1: where the node is in the frame of the data
        VEQTYVMatrix phi;     // 3 × n: displacement for each mode
        VEQTYVMatrix psi;     // 3 × n: turn for each mode
        int number = 0;       // in the structural model, from 1
    };

    std::vector<int> nodeFlags;       // 1: the turns of the node count
    std::vector<int> modeNumbers;     // number of each mode among the eigenvalues, from 1
    std::vector<double> frequencies;  // in Hz
    double mass = 0.0;
    std::vector<Node> nodes;
    VEQTYVMatrix rigidModes;   // displacement of every degree of freedom for three slides and three turns of 1
    VEQTYVMatrix mdCM, mdCM1;  // 3 × 1, 3 × n: mass times centre of mass
    VEQTYVMatrix j, j1;        // 6 × 1, 6 × n: moments of inertia xx, yy, zz, xy, xz, yz
    VEQTYVMatrix ct;           // n × 3
    VEQTYVMatrix cr;           // n × 3
    std::array<VEQTYVMatrix, 3> cr1;
    VEQTYVMatrix me;  // n × n
    VEQTYVMatrix gr;  // 3 × 3n: for ωx all modes, then for ωy, then for ωz
    VEQTYVMatrix ge;  // n × 3n, likewise
    VEQTYVMatrix oe;  // n × 6: for ωx², ωy², ωz², ωx ωy, ωy ωz, ωz ωx
    std::array<VEQTYVMatrix, 6> oe1;
    VEQTYVMatrix ke, de;  // n × n

    /// Multiplies lengths by `a` and modal masses by `b`.
    void Scale(double a, double b);
};

/// Writes the data as text. What is smaller than the threshold counts as zero.
void VEQDynSIDWrite(const VEQDynSID& sid, std::ostream& out, double threshold);
