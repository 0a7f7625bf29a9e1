/*
 * Finds the real roots of polynomials of degree two to four, with multiplicities, and answers
 * small questions about 2×2 systems, planes and triangles. Coefficients run from the highest power
 * down. An entry point scales them into a local array, a closed-form solver collects roots in a
 * Roots, cubic and quartic roots are polished, and Return copies the result out. A solver whose
 * leading coefficient is negligible hands over to the next lower degree; the quartic also needs
 * the cubic for its resolvent and the quadratic for its factors. Status 0 means solved, perhaps
 * without real roots, −1 that every coefficient is negligible, 1 failure.
 */
#include "Numerics/VEQDynMathUtil.h"

#include <algorithm>
#include <cstdint>
#include <numbers>

#include "Numerics/ExactOrientation.h"

namespace {

/// Distinct real roots in the order in which they are found.
template <int Degree>
struct Roots {
    double value[Degree] = {};
    int multiplicity[Degree] = {};
    int count = 0;

    // Does not check for room: a solver must not add more than Degree roots.
    void Add(double root, int times) {
        value[count] = root;
        multiplicity[count++] = times;
    }
};

// Copies all Degree slots, also after a failure. Unused slots hold multiplicity 0, which is how a
// caller tells them from a real root at 0.
template <int Degree>
int Return(const Roots<Degree>& found, int status, double* roots, int* multiplicities) {
    std::copy_n(found.value, Degree, roots);
    std::copy_n(found.multiplicity, Degree, multiplicities);
    return status;
}

/// Power of two by which coefficients are multiplied to bring the largest into [1, 2); 0 when it is negligible.
double NormalizingFactor(const double* coefficients, int count, double epsCoefficient) {
    double largest = 0.0;
    for (int i = 0; i < count; ++i)
        largest = std::max(largest, std::abs(coefficients[i]));
    if (largest < epsCoefficient || largest == 0.0 || !std::isfinite(largest)) return 0.0;
    // For a largest coefficient of 10, ilogb gives 3 and the factor is 1/8, so 10 becomes 1.25. A
    // power of two changes only exponents, so scaling adds no rounding error in the normal range.
    return std::ldexp(1.0, -std::ilogb(largest));
}

/// Fills `scaled`; false when there is nothing to solve.
template <int Count>
bool ScaleCoefficients(const double* coefficients, bool normalize, double epsCoefficient, double (&scaled)[Count]) {
    // Without normalization the factor is 1 and even all-zero coefficients go on to the solver,
    // which then reports −1; with it they end here as a failure.
    const double factor = normalize ? NormalizingFactor(coefficients, Count, epsCoefficient) : 1.0;
    for (int i = 0; i < Count; ++i)
        scaled[i] = coefficients[i] * factor;
    return factor != 0.0;
}

/// A cubic or quartic on which candidate roots are tried.
template <int Degree>
struct Polynomial {
    const double* coefficients;
    double epsValue;

    bool Vanishes(double x) const {
        return std::abs(VEQDynMathUtilInternal::EvalPolynomial(Degree, coefficients, x)) < epsValue;
    }
};

/// Newton steps that take the rounding of the closed form out of the simple roots.
template <int Degree>
void Polish(const double* coefficients, Roots<Degree>& found) {
    for (int i = 0; i < found.count; ++i) {
        // Multiple roots are left alone, because the slope vanishes there along with the value and
        // the quotient is unreliable.
        for (int step = 0; found.multiplicity[i] == 1 && step < 3; ++step) {
            double value = 0.0, slope = 0.0;
            for (int k = 0; k <= Degree; ++k) {
                // One Horner pass yields both value and derivative; the slope must be updated
                // first, as it needs the value of the previous round. For x³ − 8 at 3 this gives
                // value 19 and slope 27, so the next try is about 2.296.
                slope = slope * found.value[i] + value;
                value = value * found.value[i] + coefficients[k];
            }
            const double better = found.value[i] - value / slope;
            const double betterValue = VEQDynMathUtilInternal::EvalPolynomial(Degree, coefficients, better);
            // Written as a negation so that a NaN or infinite result, as from a zero slope, also
            // stops the loop and keeps the old root.
            if (!(std::abs(betterValue) < std::abs(value))) break;
            found.value[i] = better;
        }
    }
}

int SolveQuadratic(const double* s, double epsCoefficient, double epsValue, Roots<2>& found) {
    if (std::abs(s[0]) < epsCoefficient) {
        // Only a constant is left: negligible, it is solved by any x (−1); otherwise there is no
        // root, which is still status 0.
        if (std::abs(s[1]) < epsCoefficient) return std::abs(s[2]) < epsValue ? -1 : 0;
        found.Add(-s[2] / s[1], 1);
        return 0;
    }
    const double discriminant = s[1] * s[1] - 4.0 * s[0] * s[2];
    // Tested before the sign of the discriminant, so a parabola that just misses the axis by less
    // than epsValue still gets a double root at its vertex.
    if (std::abs(discriminant / (4.0 * s[0])) < epsValue) {  // the value at the vertex
        found.Add(-s[1] / (2.0 * s[0]), 2);
    } else if (discriminant > 0.0) {
        // The root without cancellation first, the other from the product of the two; (√D − b) / 2a goes to slot 0.
        const bool isFarLast = s[1] >= 0.0;
        // Both terms of the sum have the same sign, so nothing cancels and the sum is not zero.
        // For x² − 3x + 2 the sum is 3 + 1 = 4, far is 2 and near is 4 / 4 = 1.
        const double root = std::sqrt(discriminant), sum = -s[1] - (isFarLast ? root : -root);
        const double far = sum / (2.0 * s[0]), near = 2.0 * s[2] / sum;
        found.Add(isFarLast ? near : far, 1);
        found.Add(isFarLast ? far : near, 1);
    }
    return 0;
}

// Works on the monic form of `s`, but tries candidate roots on `coefficients`; the two must be the
// same cubic up to a factor, and epsValue is measured on the second.
int SolveCubic(const double* s, const double* coefficients, double epsCoefficient, double epsValue, Roots<3>& found) {
    if (std::abs(s[0]) < epsCoefficient) {
        Roots<2> lower;
        const int status = SolveQuadratic(s + 1, epsCoefficient, epsValue, lower);
        for (int i = 0; i < lower.count; ++i)
            found.Add(lower.value[i], lower.multiplicity[i]);
        return status;
    }
    // Around its inflection point the monic cubic reads t³ − 3 Q t + f.
    const double a = s[1] / s[0], b = s[2] / s[0], c = s[3] / s[0];
    const double centre = -a / 3.0;
    const double f = ((centre + a) * centre + b) * centre + c;
    const double q = (a * a - 3.0 * b) / 9.0;
    const double rootQ = std::sqrt(std::max(q, 0.0));
    const double h = 2.0 * rootQ * std::max(q, 0.0);
    // This is h² when Q is positive, but unlike h it keeps its sign when Q is negative; the
    // branches below depend on that.
    const double g = 4.0 * q * q * q;
    const Polynomial<3> cubic{coefficients, epsValue};

    // Three distinct real roots, by the cosine formula. It implies Q > 0. Roots 1, 2 and 3 give
    // centre 2, f = 0, Q = 1/3 and angle π/6; thirds 0, 1 and 2 then yield 3, 1 and 2.
    if (f * f < g) {
        const double angle = std::acos(std::clamp(-f / h, -1.0, 1.0)) / 3.0;
        const auto root = [&](int third) {
            return 2.0 * rootQ * std::cos(angle + third * 2.0 * std::numbers::pi / 3.0) + centre;
        };
        // The two roots that can coincide go to slots 1 and 2.
        const bool upperTwoAreClose = angle > std::numbers::pi / 6.0;
        const double single = root(upperTwoAreClose ? 1 : 0), second = root(upperTwoAreClose ? 0 : 1), third = root(2);
        found.Add(single, 1);
        // If the cubic vanishes halfway between the close pair, they are one double root split by
        // rounding.
        if (cubic.Vanishes((second + third) / 2.0)) {
            found.Add((second + third) / 2.0, 2);
        } else {
            found.Add(second, 1);
            found.Add(third, 1);
        }
    } else {
        // The factored form loses less to cancellation when f² is close to g. It does not work for
        // negative Q, where h is 0 and the term g would be lost.
        const double discriminant = q >= 0.0 ? (f - h) * (f + h) : f * f - g;
        const double w = std::sqrt(std::max(discriminant, 0.0));
        found.Add(std::cbrt((w - f) / 2.0) + centre + std::cbrt((-f - w) / 2.0), 1);
        // Where f² equals g, the cubic touches zero at t = ∛(f/2). For x³ − 3x + 2, f = 2 and Q =
        // 1: the single root is −2 and the twin is 1.
        const double twin = std::cbrt(f / 2.0) + centre;
        if (cubic.Vanishes(twin)) {
            // A clearly positive g means the twin is apart from the single root. With g near zero
            // all three coincide, so the root already stored becomes triple instead.
            if (g > epsValue * epsValue)
                found.Add(twin, 2);
            else if (g > -epsValue * epsValue)
                found.multiplicity[0] = 3;
        }
    }
    // Two entries mean a single and a double root. If the cubic also vanishes between them, they
    // are merged into a triple root at the inflection point.
    if (found.count == 2 && cubic.Vanishes((found.value[0] + found.value[1]) / 2.0)) {
        found = {};
        found.Add(centre, 3);
    }
    return 0;
}

/// Root 0 of a quartic without constant term joins the roots of the cubic that is left.
void AddZeroRoot(double epsCoefficient, Roots<4>& found) {
    for (int i = 0; i < found.count; ++i) {
        // A root this close to zero absorbs the new one: for x⁴ − x³ the cubic leaves 1 and a
        // double 0, which becomes triple.
        if (std::abs(found.value[i]) < epsCoefficient) {
            ++found.multiplicity[i];
            return;
        }
    }
    found.Add(0.0, 1);
}

/// Depressed quartic y⁴ + p y² + q y + r, whose roots lie at x = y − shift.
struct DepressedQuartic {
    double p, q, r, shift;

    // Needs a leading coefficient that is not zero. For the roots 1, 2, 3 and 4 the shift is −2.5,
    // p = −2.5, q = 0 and r = 0.5625, with y = ±0.5 and ±1.5.
    explicit DepressedQuartic(const double (&s)[5]) {
        const double a = s[1] / s[0], b = s[2] / s[0], c = s[3] / s[0], d = s[4] / s[0];
        shift = a / 4.0;
        const double square = shift * shift;
        p = b - 6.0 * square;
        q = (4.0 * square - b) * 2.0 * shift + c;
        r = (b - 3.0 * square) * square - c * shift + d;
    }

    /// The m of Ferrari's method, with which the quartic is (y² + p/2 + m)² − 2 m (y − q / (4 m))²; 0 when there is
    /// none.
    double FindResolventRoot(double epsCoefficient, double epsValue) const {
        // At m = 0 the resolvent is −q²/8, not above zero, so a root m ≥ 0 exists. With p = −2.5,
        // q = 0 and r = 0.5625 its roots are 0, 0.5 and 2.
        const double resolvent[4] = {1.0, p, p * p / 4.0 - r, -q * q / 8.0};
        Roots<3> found;
        SolveCubic(resolvent, resolvent, epsCoefficient, epsValue * epsValue, found);
        const auto residual = [&](double m) {
            return std::abs(VEQDynMathUtilInternal::EvalPolynomial(3, resolvent, m));
        };
        double best = found.value[0];
        for (int i = 1; i < found.count; ++i) {
            const double m = found.value[i];
            // A larger root replaces the current one only if that is negligible or fits the
            // resolvent worse, because the caller divides by √(2m) and needs an m clearly above
            // zero.
            if (m > best && (best < epsCoefficient || residual(m) < residual(best))) best = m;
        }
        return best;
    }
};

// Handles a negligible m by dropping the term in q and solving for the squares w = y².
int SolveBiquadratic(const DepressedQuartic& depressed, const Polynomial<4>& quartic, double epsCoefficient,
                     Roots<4>& found) {
    Roots<2> squares;
    const double square[3] = {1.0, depressed.p, depressed.r};
    if (const int status = SolveQuadratic(square, epsCoefficient, quartic.epsValue, squares)) return status;
    if (squares.count == 0 && quartic.Vanishes(-depressed.p / 2.0 - depressed.shift))
        squares.Add(-depressed.p / 2.0, 2);

    int centre = -1;  // the square w ≤ 0 nearest to 0 can stand for a root at the centre
    for (int i = 0; i < squares.count; ++i) {
        const double w = squares.value[i];
        if (w > 0.0) {
            found.Add(std::sqrt(w) - depressed.shift, squares.multiplicity[i]);
            found.Add(-std::sqrt(w) - depressed.shift, squares.multiplicity[i]);
        } else if (centre < 0 || w > squares.value[centre]) {
            centre = i;
        }
    }
    // For (x − 1)⁴ the shift is −1 and w = 0 is a double square, so the root 1 gets multiplicity
    // 4. A simple square near zero stands for two roots.
    if (centre >= 0 && quartic.Vanishes(-depressed.shift))
        found.Add(-depressed.shift, squares.multiplicity[centre] == 2 ? 4 : 2);
    return 0;
}

/// Roots of y² − sigma y + constant, one of the two factors of a depressed quartic; the other is y² + sigma y + other.
int SolveFactor(double sigma, double constant, double other, const DepressedQuartic& depressed,
                const Polynomial<4>& quartic, double epsCoefficient, Roots<2>& found) {
    const double factor[3] = {1.0, -sigma, constant};
    if (const int status = SolveQuadratic(factor, epsCoefficient, quartic.epsValue, found)) return status;
    const double centre = sigma / 2.0;
    // Two separate roots are accepted as they are. Otherwise the quartic itself decides at the
    // centre, and may add a double root that the factor alone just missed.
    if (found.count == 2 || quartic.Vanishes(centre - depressed.shift)) {
        if (found.count == 0) found.Add(centre, 2);
        return 0;
    }
    // The quartic is the product of both factors, so the more the other one amplifies, the closer this one must be.
    const double otherValue = std::abs((centre + sigma) * centre + other);
    if (found.count == 0 || otherValue <= 1.0) return 0;
    // A double root was found but the quartic does not confirm it. The tighter tolerance can split
    // it into two simple roots or drop it: if the other factor is 100 here, this one must vanish
    // 100 times more closely.
    found = {};
    return SolveQuadratic(factor, epsCoefficient, quartic.epsValue / otherValue, found);
}

// Changes `s` in place, which is the scaled copy; `coefficients` stays whole for trying roots.
int SolveQuartic(double (&s)[5], const double* coefficients, double epsCoefficient, double epsValue, Roots<4>& found) {
    // Coefficients that are mere cancellation noise beside a later one.
    for (int j = 3; j >= 0; --j) {
        double factor = 1.0;
        for (int k = j + 1; k <= 4; ++k) {
            factor *= 1e-8;
            // The limit falls by 1e-8 for each place between the two: beside s[2] = 1, s[1] is
            // dropped below 1e-8 and s[0] below 1e-16. Going from j = 3 down keeps dropped
            // coefficients from counting against earlier ones.
            if (std::abs(s[k]) > epsCoefficient && std::abs(s[j]) < std::abs(s[k]) * factor) s[j] = 0.0;
        }
    }
    const bool zeroIsRoot = std::abs(s[4]) < epsCoefficient;
    if (zeroIsRoot || std::abs(s[0]) < epsCoefficient) {
        // Without a constant term x divides out and the first four coefficients remain; without a
        // leading term the last four do. The reduced cubic is also the one on which its roots are
        // tried.
        const double* cubic = zeroIsRoot ? s : s + 1;
        Roots<3> lower;
        if (const int status = SolveCubic(cubic, cubic, epsCoefficient, epsValue, lower)) return status;
        for (int i = 0; i < lower.count; ++i)
            found.Add(lower.value[i], lower.multiplicity[i]);
        if (zeroIsRoot) AddZeroRoot(epsCoefficient, found);
        return 0;
    }

    const DepressedQuartic depressed(s);
    const Polynomial<4> quartic{coefficients, epsValue};
    const double m = depressed.FindResolventRoot(epsCoefficient, epsValue);
    if (m < epsCoefficient) return SolveBiquadratic(depressed, quartic, epsCoefficient, found);

    // Splits the difference of squares into two quadratics. For the roots 1 to 4, m = 2 gives
    // sigma 2, middle 0.75 and offset 0: y² − 2y + 0.75 yields 4 and 3 after the shift, y² + 2y +
    // 0.75 yields 2 and 1.
    const double sigma = std::sqrt(2.0 * m);
    const double middle = depressed.p / 2.0 + m, offset = depressed.q / (2.0 * sigma);
    Roots<2> first, second;
    if (SolveFactor(sigma, middle + offset, middle - offset, depressed, quartic, epsCoefficient, first) ||
        SolveFactor(-sigma, middle - offset, middle + offset, depressed, quartic, epsCoefficient, second))
        return 1;
    for (int i = 0; i < first.count; ++i)
        found.Add(first.value[i] - depressed.shift, first.multiplicity[i]);
    for (int i = 0; i < second.count; ++i) {
        const double root = second.value[i] - depressed.shift;
        int slot = 0;
        // A root shared by both factors must not be listed twice; its multiplicities are added
        // instead.
        while (slot < found.count && std::abs(found.value[slot] - root) >= epsCoefficient)
            ++slot;
        if (slot < found.count)
            found.multiplicity[slot] += second.multiplicity[i];
        else
            found.Add(root, second.multiplicity[i]);
    }
    return 0;
}

/// Leaves out what is finer than 2⁻³².
double CutFraction(double x) {
    const double scaled = x * 0x1p32;
    // The cast truncates toward zero. From 2⁵³ on, a scaled double has no fraction left to cut, so
    // x is returned unchanged; NaN takes the same way and never reaches the cast.
    return std::abs(scaled) < 0x1p53 ? static_cast<double>(static_cast<std::int64_t>(scaled)) * 0x1p-32 : x;
}

}  // namespace

int VEQDynMathUtilInternal::FindRealRootsPol2(const double* coefficients, double* roots, int* multiplicities,
                                              bool normalize, double epsCoefficient, double epsValue) {
    // With a null pointer the outputs are not touched; any other failure fills them with zeros.
    if (!coefficients || !roots || !multiplicities) return 1;
    Roots<2> found;
    double scaled[3];
    const int status = ScaleCoefficients(coefficients, normalize, epsCoefficient, scaled)
                           ? SolveQuadratic(scaled, epsCoefficient, epsValue, found)
                           : 1;
    return Return(found, status, roots, multiplicities);
}

int VEQDynMathUtilInternal::FindRealRootsPol3(const double* coefficients, double* roots, int* multiplicities,
                                              bool normalize, double epsCoefficient, double epsValue) {
    if (!coefficients || !roots || !multiplicities) return 1;
    Roots<3> found;
    double scaled[4];
    const int status = ScaleCoefficients(coefficients, normalize, epsCoefficient, scaled)
                           ? SolveCubic(scaled, coefficients, epsCoefficient, epsValue, found)
                           : 1;
    // Polishing uses the caller's own coefficients, so it also corrects for small terms the solver
    // neglected.
    if (status == 0) Polish(coefficients, found);
    return Return(found, status, roots, multiplicities);
}

int VEQDynMathUtilInternal::FindRealRootsPol4(const double* coefficients, double* roots, int* multiplicities,
                                              bool normalize, double epsCoefficient, double epsValue) {
    if (!coefficients || !roots || !multiplicities) return 1;
    Roots<4> found;
    double scaled[5];
    const int status = ScaleCoefficients(coefficients, normalize, epsCoefficient, scaled)
                           ? SolveQuartic(scaled, coefficients, epsCoefficient, epsValue, found)
                           : 1;
    if (status == 0) Polish(coefficients, found);
    return Return(found, status, roots, multiplicities);
}

// Horner's scheme over degree + 1 coefficients: {2, 3, 4} at 10 gives 2, 23, 234.
double VEQDynMathUtilInternal::EvalPolynomial(int degree, const double* coefficients, double x) {
    double value = 0.0;
    for (int i = 0; i <= degree; ++i)
        value = value * x + coefficients[i];
    return value;
}

// Each row holds a, b, e for a x + b y = e. `solution` is written only when 2 is returned. For x +
// y = 3 and x − y = 1 the determinant is −2 and the numerator −4, so x = 2 and y = 1.
int VEQDynMathUtilInternal::SolveLinearSystem2x2(const double* row0, const double* row1, double* solution, double eps) {
    const double a = row0[0], b = row0[1], e = row0[2];
    const double c = row1[0], d = row1[1], f = row1[2];
    const double determinant = a * d - b * c;
    const double numerator = d * e - b * f;
    // Comparing squares makes the sign of the determinant, the numerator and eps irrelevant.
    if (determinant * determinant < eps * eps) return numerator * numerator < eps * eps ? 0 : 1;

    const double x = numerator / determinant;
    const bool row0HasY = b * b >= eps * eps, row1HasY = d * d >= eps * eps;
    // y is found by dividing by a row's y coefficient, so at least one of them must not be
    // negligible.
    if (!row0HasY && !row1HasY) return 1;
    double y = row0HasY ? (e - a * x) / b : (f - c * x) / d;
    if (row0HasY && row1HasY) {
        // Of the two rows, take the one whose y suits the other row better.
        const double other = (f - c * x) / d;
        if (std::abs(b * other + a * x - e) <= std::abs(d * y + c * x - f)) y = other;
    }
    solution[0] = x;
    solution[1] = y;
    return 2;
}

// `planePoints` must hold three points. The quick test and the exact one must agree in sign, so
// `normal` has to point to the side that ExactOrientation counts as positive for these points in
// this order.
int VEQDynMathUtilInternal::GetPrecisePositionToPlane(const VEQTYV3Vector& point, const VEQTYV3Vector* planePoints,
                                                      const VEQTYV3Vector& normal, double tolerance) {
    if (tolerance > 0.0) {
        // The tolerance applies to a hundredfold distance: with a unit normal and tolerance 1, a
        // point 0.02 away is decided here, one 0.005 away goes to the exact test. A tolerance of
        // zero or less skips this shortcut.
        const double distance = 100.0 * Dot(point - planePoints[0], normal);
        if (distance > tolerance) return 1;
        if (distance < -tolerance) return -1;
    }
    const auto cut = [](const VEQTYV3Vector& v) {
        return VEQTYV3Vector(CutFraction(v.x), CutFraction(v.y), CutFraction(v.z));
    };
    // The answer holds for the cut points, so all four have to go through the same cut.
    return ExactOrientation(cut(planePoints[0]), cut(planePoints[1]), cut(planePoints[2]), cut(point));
}

void VEQDynMathUtil::GetTriangleNormal(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c,
                                       VEQTYV3Vector& normal, bool normalize) {
    // Both edges are computed before `normal` is written, so it may be the same object as one of
    // the corners.
    VEQTYV3Vector ab = b - a, ac = c - a;
    // Unit edges keep the cross product from growing or shrinking with the size of the triangle.
    // Its length is then the sine of the angle at a, hence the second normalization; without
    // `normalize` the length is twice the area.
    if (normalize) {
        ab.Normalize();
        ac.Normalize();
    }
    normal = Cross(ab, ac);
    if (normalize) normal.Normalize();
}
