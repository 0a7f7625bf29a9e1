#pragma once

#include "Support/VEQTYV3Vector.h"

/// Closed-form roots of polynomials, 2x2 systems and side-of-plane tests for geometry and collision detection.
///
/// Coefficients begin with that of the highest power. Each distinct real root fills one slot, from slot 0 on, with its
/// multiplicity beside it; slots left over hold root 0 with multiplicity 0. Two tolerances decide the close cases:
/// coefficients below `epsCoefficient` count as zero, and a value of the polynomial below `epsValue` as a root there.
/// With `normalize` the coefficients are first scaled by a power of two that brings the largest into [1, 2).
class VEQDynMathUtilInternal {
public:
    /// 0 when solved, also without any real root; 1 for missing arrays or, when normalizing, negligible coefficients;
    /// −1 when every number is a root.
    static int FindRealRootsPol2(const double* coefficients, double* roots, int* multiplicities, bool normalize,
                                 double epsCoefficient, double epsValue);
    static int FindRealRootsPol3(const double* coefficients, double* roots, int* multiplicities, bool normalize,
                                 double epsCoefficient, double epsValue);
    static int FindRealRootsPol4(const double* coefficients, double* roots, int* multiplicities, bool normalize,
                                 double epsCoefficient, double epsValue);

    /// Value at x of a polynomial with degree + 1 coefficients; 0 for a negative degree.
    static double EvalPolynomial(int degree, const double* coefficients, double x);

    /// Solves a x + b y = e and c x + d y = f, each row given as three numbers. 2 when solved; 0 when the determinant
    /// and the numerator of x vanish; 1 when there is no solution.
    static int SolveLinearSystem2x2(const double* row0, const double* row1, double* solution, double eps);

    /// Side of the plane through three points on which a point lies: 1 towards (b − a) × (c − a), −1 opposite, 0 in the
    /// plane or when the three lie on one line. Exact for coordinates cut to multiples of 2⁻³².
    /// The unit normal is used only when the tolerance is positive, to answer at once for points farther away than a
    /// hundredth of it.
    static int GetPrecisePositionToPlane(const VEQTYV3Vector& point, const VEQTYV3Vector* planePoints,
                                         const VEQTYV3Vector& normal, double tolerance);
};

class VEQDynMathUtil : public VEQDynMathUtilInternal {
public:
    /// (b − a) × (c − a); unit length when asked, zero for a triangle without area.
    static void GetTriangleNormal(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c,
                                  VEQTYV3Vector& normal, bool normalize);
};
