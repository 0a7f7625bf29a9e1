#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "Numerics/NumberLists.h"
#include "Support/VEQTYV3x3Matrix.h"

// Joints under load hold their bodies against turns, as a taut rope holds a bead. A step in which these loads keep
// their directions does not see that, and explodes where the mechanism swings too fast for it. There the bodies move as
// if they were heavier to turn (Tournier, Nesme, Gilles, Faure, 2015; Andrews, Teichmann, Kry, 2017).

/// How forces f that pull a body at the arms r from its centre of mass hold it against turns.
class BodyTension {
public:
    void Add(const VEQTYV3Vector& force, const VEQTYV3Vector& arm);
    /// K = Σ (f·r) 1 − ½ (f rᵀ + r fᵀ), of forces that balance. What turns the body is no tension: by K, a link that
    /// snaps taut would spin about its own axis, about which nothing can turn it. So this leaves out the smallest
    /// forces that turn the body likewise, α × r.
    VEQTYV3x3Matrix ComputeStiffnessInBalance() const;
    /// Its size as a share of the moments of inertia, given by the principal axes times the roots of their inverses.
    double MeasureStiffness(const VEQTYV3x3Matrix& toPrincipalAxes) const;

private:
    VEQTYV3x3Matrix stiffness_{0.0}, arms_{0.0};  // by all of the forces; Σ r rᵀ
    VEQTYV3Vector torque_;
};

/// Only the part of a symmetric matrix that pulls back. What is pressed together gives way by itself, and a step that
/// looked ahead would help it.
VEQTYV3x3Matrix KeepPullingBack(const VEQTYV3x3Matrix& stiffness);

/// What has to be added to moments of inertia so that nothing swings faster than (h ω)² = 2, of a tension as a share of
/// them by which the fastest swing has this (h ω)². Bodies that swing slowly enough stay as they are.
VEQTYV3x3Matrix ComputeStiffening(const VEQTYV3x3Matrix& tension, double fastest);

/// (1 + M)^-½ of a symmetric matrix that pulls back.
VEQTYV3x3Matrix ComputeSoftening(const VEQTYV3x3Matrix& stiffening);

/// The bodies that joints tie to another one.
struct BodiesBeside {
    VEQTYV3Vector turns;  // sum of their angular velocities
    int count = 0;

    void Add(const VEQTYV3Vector& turn) {
        turns += turn;
        ++count;
    }
    VEQTYV3Vector GetMeanTurn() const { return 1.0 / std::max(count, 1) * turns; }
};

/// How fast a body turns along with those beside it, as on a rope that goes round. What it does besides is quivering.
/// Only turns count against which the tension holds it: each may spin about the rope as it likes.
VEQTYV3Vector FindSharedTurn(const VEQTYV3Vector& own, const VEQTYV3Vector& beside, const VEQTYV3x3Matrix& tension);

/// Largest eigenvalue of a symmetric matrix without negative ones, or a little less: by the power method. `multiply`
/// replaces a vector by its product with the matrix.
template <class Multiply>
double FindLargestEigenvalue(std::size_t size, Multiply multiply) {
    constexpr int nbRounds = 10;
    std::vector<double> y(size), product;
    double value = 0.0;
    for (std::size_t i = 0; i < size; ++i)
        y[i] = std::sin(1.0 + static_cast<double>(i * i));  // as good as any, and at right angles to nothing
    for (int round = 0; round < nbRounds; ++round) {
        const double length = std::sqrt(SquareNorm(y));
        if (!(length > 0.0)) break;
        for (double& entry : y)
            entry /= length;
        product = y;
        multiply(product);
        value = Dot(y, product);
        y.swap(product);
    }
    return value;
}
