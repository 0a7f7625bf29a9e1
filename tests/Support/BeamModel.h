/*
 * Builds a finite element model of a beam: mass points, the interpolation that moves them with the
 * nodes, and the matrices of mass and stiffness. Set the dimensions first and then call Build,
 * which sizes the matrices, goes through the elements for stiffness and points, and at last sums
 * the mass matrix from points and interpolation. Each node has three displacements and then three
 * rotations, so node n owns the columns 6n to 6n + 5. A dimension changed later reaches the
 * matrices only through another Build.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

/// Finite elements of a straight beam (Euler and Bernoulli) along x, from the origin on, of square section. Its mass
/// lies in points around the axis, which follow the nodes.
struct BeamModel {
    /// Row by row.
    struct Matrix {
        int nbRows, nbColumns;
        std::vector<double> values;

        // The vector starts with zeros, on which Build relies where it adds up stiffness and mass
        // and where it leaves entries out.
        Matrix(int rows, int columns)
            : nbRows(rows),
              nbColumns(columns),
              values(static_cast<std::size_t>(rows) * static_cast<std::size_t>(columns)) {}
        double& operator()(int i, int j) { return values[static_cast<std::size_t>(i * nbColumns + j)]; }
        double operator()(int i, int j) const { return values[static_cast<std::size_t>(i * nbColumns + j)]; }
    };

    double length = 1.0;
    double side = 0.02;  // of the section
    double density = 7800.0;
    double modulus = 2.1e11;
    int nbElements = 8;

    double GetArea() const { return side * side; }
    double GetSecondMoment() const { return std::pow(side, 4) / 12.0; }
    double GetMass() const { return density * GetArea() * length; }
    /// Rate in rad/s of a bending mode whose constant β L the textbooks give.
    double GetBendingRate(double betaL) const {
        // With the default sizes and a cantilever's first constant of 1.875 this gives about 3.516
        // * 29.96 = 105 rad/s.
        return betaL * betaL * std::sqrt(modulus * GetSecondMoment() / (density * GetArea())) / (length * length);
    }

    int GetNbNodes() const { return nbElements + 1; }
    // 8 elements with 4 stations of 4 corners make 128 points with mass, and 9 nodes bring them to
    // 137.
    int GetNbPoints() const { return nbElements * stations * 4 + GetNbNodes(); }

    Matrix positions{0, 0};      // of the points, a row each; the nodes stand at the end and have no mass
    Matrix lumped{0, 0};         // nine numbers for each point, a column each
    Matrix interpolation{0, 0};  // from the nodes' degrees of freedom to the points' displacements
    Matrix mass{0, 0}, stiffness{0, 0};

    void Build() {
        const double h = length / nbElements;
        const int nbDofs = 6 * GetNbNodes(), nbPoints = GetNbPoints();
        positions = Matrix(nbPoints, 3);
        // Only row 0, the mass, is filled; the other eight stay zero.
        lumped = Matrix(9, nbPoints);
        interpolation = Matrix(3 * nbPoints, nbDofs);
        stiffness = Matrix(nbDofs, nbDofs);
        mass = Matrix(nbDofs, nbDofs);
        int point = 0;
        for (int e = 0; e < nbElements; ++e) {
            AddStiffness(e, h);
            for (int s = 0; s < stations; ++s) {
                for (const int corner : {0, 1, 2, 3}) {
                    // Four equal masses this far from both middle lines have the same second
                    // moment as the full square, since (side / √12)² = side² / 12.
                    const double arm = side / std::sqrt(12.0);
                    AddPoint(point, e, 0.5 * (1.0 + gauss[s]), h, corner % 2 ? arm : -arm, corner / 2 ? arm : -arm);
                    // The four weights sum to 2, hence the 0.5, and four corners share a station.
                    // The 16 points of an element thus weigh GetMass() / nbElements together.
                    lumped(0, point++) = GetMass() / nbElements * 0.5 * weights[s] / 4.0;
                }
            }
        }
        // The last node begins no element, so it is taken as the far end of the last one: node 8
        // of 8 elements is element 7 at t = 1.
        for (int i = 0; i < GetNbNodes(); ++i)
            AddPoint(point++, std::min(i, nbElements - 1), i < nbElements ? 0.0 : 1.0, h, 0.0, 0.0);
        for (int p = 0; p < nbPoints; ++p) {
            for (int i = 0; i < nbDofs; ++i) {
                for (int j = 0; j < nbDofs; ++j) {
                    for (int d = 0; d < 3; ++d)
                        mass(i, j) += lumped(0, p) * interpolation(3 * p + d, i) * interpolation(3 * p + d, j);
                }
            }
        }
    }

private:
    // Gauss's points, which integrate products of the shapes exactly.
    static constexpr int stations = 4;
    // Four stations are exact up to degree 7, and the product of two cubic shapes has degree 6.
    static constexpr double gauss[] = {-0.8611363115940526, -0.3399810435848563, 0.3399810435848563,
                                       0.8611363115940526};
    static constexpr double weights[] = {0.3478548451374538, 0.6521451548625461, 0.6521451548625461,
                                         0.3478548451374538};

    /// Displacement (slope) of a beam's axis for a displacement and a slope at each end.
    static std::array<double, 4> GetShapes(double t, double h) {
        // The order is displacement and slope at the start, then at the end. At t = 0 the values
        // are 1, 0, 0, 0 and at t = 1 they are 0, 0, 1, 0.
        return {1 - 3 * t * t + 2 * t * t * t, h * (t - 2 * t * t + t * t * t), 3 * t * t - 2 * t * t * t,
                h * (t * t * t - t * t)};
    }
    static std::array<double, 4> GetSlopes(double t, double h) {
        // Derivatives by x and not by t, hence the division by h, which cancels the factor h in
        // the shapes for slopes.
        return {(6 * t * t - 6 * t) / h, 1 - 4 * t + 3 * t * t, (6 * t - 6 * t * t) / h, 3 * t * t - 2 * t};
    }

    // Fills the three rows of one point for the twelve degrees of freedom of its element. Sections
    // stay flat and at right angles to the axis, so a point off the axis moves along x by minus
    // its arm times the slope.
    void AddPoint(int p, int element, double t, double h, double y, double z) {
        positions(p, 0) = (element + t) * h;
        positions(p, 1) = y;
        positions(p, 2) = z;
        const std::array<double, 4> shapes = GetShapes(t, h), slopes = GetSlopes(t, h);
        for (const int end : {0, 1}) {
            const int first = 6 * (element + end);
            const double share = end == 0 ? 1.0 - t : t;
            const std::size_t k = end == 0 ? 0 : 2;
            auto at = [&](int direction, int dof) -> double& { return interpolation(3 * p + direction, first + dof); };
            at(0, 0) = share;
            // A small turn φ about x moves a point at (y, z) by (-z φ, y φ).
            at(1, 3) = -z * share;
            at(2, 3) = y * share;
            at(1, 1) = at(2, 2) = shapes[k];
            at(1, 5) = shapes[k + 1];
            // A positive turn about y tips the beam towards -z, so the slope of z is minus that
            // turn, whereas a turn about z equals the slope of y. The signs of the x terms below
            // follow from this.
            at(2, 4) = -shapes[k + 1];
            at(0, 1) = -y * slopes[k];
            at(0, 5) = -y * slopes[k + 1];
            at(0, 2) = -z * slopes[k];
            at(0, 4) = z * slopes[k + 1];
        }
    }

    void AddStiffness(int element, double h) {
        // Neighbouring elements share a node, so their terms must be added and not assigned.
        const int first = 6 * element;
        const double stretch = modulus * GetArea() / h, bend = modulus * GetSecondMoment() / (h * h * h);
        const double twist = modulus / 2.6 * 0.1406 * std::pow(side, 4) / h;
        for (const int i : {0, 1}) {
            for (const int j : {0, 1}) {
                // Only the difference between the two ends is resisted; moving or twisting both
                // alike costs no force.
                const double sign = i == j ? 1.0 : -1.0;
                stiffness(first + 6 * i, first + 6 * j) += sign * stretch;
                stiffness(first + 6 * i + 3, first + 6 * j + 3) += sign * twist;
            }
        }
        const double k[4][4] = {{12, 6 * h, -12, 6 * h},
                                {6 * h, 4 * h * h, -6 * h, 2 * h * h},
                                {-12, -6 * h, 12, -6 * h},
                                {6 * h, 2 * h * h, -6 * h, 4 * h * h}};
        // Displacement and rotation at each end, in the order of the rows of k.
        const int alongY[] = {1, 5, 7, 11}, alongZ[] = {2, 4, 8, 10};
        for (int i = 0; i < 4; ++i) {
            for (int j = 0; j < 4; ++j) {
                stiffness(first + alongY[i], first + alongY[j]) += bend * k[i][j];
                // i + j is odd where a displacement meets a rotation. A turn about y is minus the
                // slope of z, so just these terms change their sign; between two rotations it
                // changes twice.
                stiffness(first + alongZ[i], first + alongZ[j]) += (i + j) % 2 ? -bend * k[i][j] : bend * k[i][j];
            }
        }
    }
};
