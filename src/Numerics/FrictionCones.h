#pragma once

#include <span>
#include <vector>

#include "Numerics/FourRows.h"

/// Finds impulses within bounds, those of contacts with friction among them, however strongly they depend on each
/// other.
///
/// Impulses x give the speeds y = A x + b. Each is to bring its speed to 0, or to reach a bound. Those of a contact,
/// the first along its normal, follow Coulomb's law: none pulls, and where the surfaces slide, friction is as strong as
/// it can be and points against that.
///
/// With the speed at which they slide, times the coefficient of friction, added to that of the normal, impulses and
/// speeds lie in cones that face each other (G. de Saxcé, Z.-Q. Feng, The bipotential method, 1998). From within these
/// a path leads to the solution (interior point method: Yu. Nesterov and M. Todd, Primal-dual interior-point methods
/// for self-scaled cones, 1998; S. Mehrotra, On the implementation of a primal-dual interior point method, 1992). Where
/// many contacts share a load, it ends in the middle of what they might carry.
class FrictionCones {
public:
    struct Contact {
        int first;        // of three unknowns
        double friction;  // more than 0
    };
    /// An unknown whose speed may stay below 0: by softness · x + start, but by no less than 0 nor more than `most`.
    struct Yielding {
        int index;
        double softness, start, most;  // more than 0, but for the start
    };
    struct Problem {
        int n;
        const double* matrix;  // row by row; xᵀ A x is never negative
        const double* linear;
        const double *lower, *upper;  // bounds that differ; those of contacts do not count
        std::span<const Contact> contacts;
        double speed;  // that matters: what is left is far smaller
        std::span<const Yielding> yielding = {};
    };

    /// At first x tells about how large the impulses are. False: the path did not get there.
    bool Solve(const Problem& problem, double* x);
    /// Multiplications that the last solution has taken, about.
    double GetWork() const { return work_; }

private:
    using Values = std::vector<double>;
    /// Bound of an unknown: how far away it is, and with which speed it holds against it. Their product goes down to 0.
    struct Bound {
        int index;
        double side;  // 1: a lower one
        double bound;
        double room, push;
        double roomChange, pushChange, product;
    };
    /// Contact whose friction has been scaled, so that the cone is round and as wide as it is high. Impulse and speed
    /// look the same when seen through W: W⁻¹ x = W s.
    struct Cone {
        int first;
        double speed[3], speedChange[3];  // s
        double axis[3], scale;            // of W
        double seen[3];
        double product[3];  // of the changes, as seen
        double sliding[2];  // direction
    };

    void Begin(const Problem& problem, const double* x, double inside);
    void AddBounds(int i, double lower, double upper, double inside, double largest);
    bool Follow();
    void MeasureResiduals();
    double MeasureRest() const;
    void Factorize();
    void Eliminate();
    void SolveLinear(double* values) const;
    void FindDirection(double target, bool isExact);
    double FindRoom() const;
    void NoteProducts();
    void Go(double share);

    Four* GetRow(Fours& matrix, int i) const { return &matrix[static_cast<std::size_t>(i) * nbFours_]; }
    const Four* GetRow(const Fours& matrix, int i) const { return &matrix[static_cast<std::size_t>(i) * nbFours_]; }

    int n_ = 0, nbFours_ = 0;  // impulses, and fours in a row of them
    int nbValues_ = 0;         // with how far some yield; these stand behind the fours
    double work_ = 0.0;
    bool hasTeeth_ = false;  // surfaces part as fast as they slide, times the coefficient of friction
    double speed_ = 0.0;     // that matters
    double size_ = 0.0;      // of all impulses together, about
    double mean_ = 0.0;      // product of impulse and speed, of all bounds and cones
    Fours matrix_, factor_;
    Values x_, change_;  // filled up with zeros
    Values linear_, speeds_, residuals_;
    std::vector<int> pivots_;
    std::vector<Bound> bounds_;
    std::vector<Cone> cones_;
    std::vector<Yielding> yielding_;
    Values resistances_;  // of what yields: the speed that a change of one takes
};
