/*
 * Grows random function graphs and, next to each function, computes the value it must have with
 * plain arithmetic. The constructor registers typed operations once. Each round Start fills a pool
 * per kind with variables and constants, and Grow runs randomly drawn operations whose operands
 * and results live in those pools. Every kept result also leaves an update that recomputes its
 * plain value, so Move can change the variables and replay the updates in order of creation. One
 * test compares functions and their rewritten forms with the plain values, the other compares
 * derivatives with central differences.
 */
#include <deque>
#include <functional>

#include "FunctionGraph/Rewriters/VEQDynExpandSimplifyFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynFunctionExpander.h"
#include "FunctionGraph/Rewriters/VEQDynHighLevelFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynSubstituteFunctionRewriter.h"
#include "FunctionGraph/Rewriters/VEQDynTryFactoriseFunctionRewriter.h"
#include "FunctionGraph/Values/VEQDynArticulatedInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynDAEFormulationEnumFunction.h"
#include "FunctionGraph/Values/VEQDynInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynQuaternionFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"
#include "tests/Support/FunctionGraphFixture.h"

namespace {

// What functions are made from. Some types have values that cannot stand in for each other.

template <class T>
struct Kind {
    using Function = T;
    using Value = typename T::ValueType;
};
// The kinds are distinct structs rather than aliases, because Pool finds its deque by type: Motion
// and Wrench share one function type, yet need a pool each.
struct Number : Kind<VEQDynRealFunction> {};
struct Truth : Kind<VEQDynBooleanFunction> {};
struct Vec3 : Kind<VEQDynVector3Function> {};
struct Mat3 : Kind<VEQDynMatrix3x3Function> {};
// Kept apart from Mat3 because the plain inverse of a Turn is its transpose, which holds for
// rotations only. No sum may therefore ever enter this pool.
struct Turn : Kind<VEQDynMatrix3x3Function> {};  // a rotation
struct Quat : Kind<VEQDynQuaternionFunction> {};
struct Frame : Kind<VEQDynPlacementFunction> {};
struct Motion : Kind<VEQDynSpatialVectorFunction> {};
struct Wrench : Kind<VEQDynSpatialVectorFunction> {};
struct Body : Kind<VEQDynInertiaFunction> {};
struct Tree : Kind<VEQDynArticulatedInertiaFunction> {};
struct Load : Kind<VEQDynForceFunction> {};
// Always of length six, as Mat6 is always six by six, so that any two operands drawn from these
// pools fit each other.
struct Vec6 : Kind<VEQDynVectorFunction> {};
struct Mat6 : Kind<VEQDynMatrixFunction> {};
struct DenseVec : Kind<VEQDynMathDenseVectorFunction> {};  // of two
struct DenseMat : Kind<VEQDynMathDenseMatrixFunction> {};  // two by two
struct Pair : Kind<VEQDynPairFunction<VEQDynRealFunction, VEQDynRealFunction>> {};
struct Array : Kind<VEQDynArrayFunction<VEQDynRealFunction>> {};
struct Points : Kind<VEQDynTupleFunction<VEQDynVector3Function, VEQDynVector3Function, VEQDynVector3Function,
                                         VEQDynVector3Function>> {};

/// A function, and the value that it must have: computed without the graph, from those of its operands.
template <class K>
struct Sample {
    Ptr<typename K::Function> function;
    // Valid for the current results of the variables only; Move brings it up to date through the
    // updates.
    typename K::Value plain;
};

// Operators that read alike for functions and for plain values.

constexpr auto Plus = [](const auto& a, const auto& b) { return a + b; };
// Falls back to adding the negative for plain types that have a sum and a negative but no
// difference.
constexpr auto Less = [](const auto& a, const auto& b) {
    if constexpr (requires { a - b; }) {
        return a - b;
    } else {
        return a + -b;
    }
};
constexpr auto Negative = [](const auto& a) { return -a; };
// The presence of GetFunction tells a handle on a function from a plain value, so one lambda can
// serve both sides. Plain products go through ProductValue.
constexpr auto Times = [](const auto& a, const auto& b) {
    if constexpr (requires { a.GetFunction(); }) {
        return a * b;
    } else {
        return ProductValue(a, b);
    }
};
// The test looks at a, not at the condition: in the plain case the condition is a bool and the
// choice is made at once, while for functions it becomes part of the graph.
constexpr auto Choose = [](const auto& condition, const auto& a, const auto& b) {
    if constexpr (requires { a.GetFunction(); }) {
        return IfThenElse(condition, a, b);
    } else {
        return condition ? a : b;
    }
};

// Plain spatial vectors carry this tag at run time. Motion and Wrench keep the two apart at
// compile time, so that no operation here adds one to the other.
constexpr auto eMotion = VEQDynRRSpatialVector::eMotion, eForceKind = VEQDynRRSpatialVector::eForce;

class RandomFunctionsTest : public FunctionGraph {
protected:
    // The order of registration decides the index of each operation, so adding or moving one
    // changes the graphs that a given random sequence produces.
    RandomFunctionsTest() {
        AddNumbers();
        AddVectors();
        AddSpatialTypes();
        AddMatricesOfAnySize();
        AddStructures();
    }

    /// An operation by its function, its plain value and the kinds of its result and operands.
    template <class R, class... A, class Function, class Plain>
    void Add(Function function, Plain plain) {
        // Operands are drawn when the operation runs, not when it is registered, so an operation
        // survives Start. C++ leaves the order in which the Pick calls are evaluated open, so
        // another compiler may draw other operands from the same random sequence.
        operations.push_back([this, function, plain] { Apply<R>(function, plain, Pick<A>()...); });
    }
    /// Both at once.
    template <class R, class... A, class Both>
    void Add(Both both) {
        Add<R, A...>(both, both);
    }

    /// Mostly a function that can change.
    template <class K>
    const Sample<K>& Pick() {
        // Draws again up to five times while the sample is constant. Right after Start the numbers
        // are four variables and five constants, so with even draws a constant remains in (5/9)^6,
        // or about 3 percent, of the cases.
        auto& pool = Pool<K>();
        // Kinds without constants in Start, such as Body, Vec6 or Pair, are empty until an
        // operation has made a first sample. Grow catches this and goes on.
        if (pool.empty()) throw Missing();
        const Sample<K>* sample = &pool[random() % pool.size()];
        for (int i = 0; i < 5 && sample->function->IsConstant(); ++i)
            sample = &pool[random() % pool.size()];
        return *sample;
    }

    // Computes the plain result first, builds the function, and keeps both only when the result is
    // tame and no comparison was too close. A dropped result leaves no update behind.
    template <class R, class Function, class Plain, class... A>
    void Apply(const Function& function, const Plain& plain, const Sample<A>&... operands) {
        // Reset here because the plain computation reports a close comparison only through this
        // flag, and an earlier operation may have left it set.
        isUndecided = false;
        const typename R::Value value = plain(operands.plain...);
        const Ptr<typename R::Function> f = function(operands.function...);
        if (isUndecided || !IsTame(value)) return;
        auto& pool = Pool<R>();
        pool.push_back({f, value});
        // Holds references to the new sample and to its operands. They stay valid because a deque
        // does not move its elements on push_back. Operands always precede their result, so
        // replaying in order finds them already updated.
        updates.push_back([this, &sample = pool.back(), plain, &operands...] {
            sample.plain = plain(operands.plain...);
            // Accumulates over all updates, so one large number anywhere spoils the whole
            // position.
            isWild |= !IsTame(sample.plain);
        });
    }

    // A double prefers the template below, as it matches exactly, whereas this overload would need
    // a conversion; only truth values come here.
    static bool IsTame(bool) { return true; }
    template <class V>
    static bool IsTame(const V& value) {
        // The bound keeps an absolute tolerance of 1e-8 meaningful and the arguments of tan, asin
        // and acos in range. NaN fails the comparison too, so a result with NaN is never kept.
        return std::ranges::all_of(Numbers(value), [](double v) { return std::abs(v) < 100.0; });
    }
    /// Rounding would decide between equal numbers.
    bool IsLower(double a, double b) {
        // Written as a negated "greater" so that NaN also counts as undecided. The flag is only
        // ever raised here; callers reset it.
        isUndecided |= !(std::abs(a - b) > 1e-6);
        return a < b;
    }

    void AddNumbers() {
        Add<Number, Number, Number>(Plus);
        Add<Number, Number, Number>(Less);
        Add<Number, Number, Number>(Times);
        Add<Number, Number>(Negative);
        // The divisor is at least 1, so no operand can cause a division by zero.
        Add<Number, Number, Number>([](const auto& a, const auto& b) { return a / (1.0 + b * b); });
        Add<Number, Number>([](const auto& a) { return sin(a); });
        Add<Number, Number>([](const auto& a) { return cos(a); });
        // Tame operands are below 100 in size, so the argument stays within -1 and 1: far from the
        // poles of tan, and inside the domain of asin and acos in the next operation.
        Add<Number, Number>([](const auto& a) { return tan(0.01 * a); });
        Add<Number, Number>([](const auto& a) { return asin(0.01 * a) - acos(0.01 * a); });
        Add<Number, Number>([](const auto& a) { return abs(a); });
        Add<Number, Number>([](const auto& a) { return sqrt(1.0 + a * a); });
        Add<Number, Number>([](const Real& a) { return ln(2.0 + a * a); },
                            [](double a) { return std::log(2 + a * a); });
        // The base is at least 1, so the power is real for any exponent.
        Add<Number, Number, Number>([](const auto& a, const auto& b) { return pow(1.0 + a * a, sin(b)); });
        // The second argument is at least 1, which keeps away from the origin and from the jump of
        // atan2 at the negative axis.
        Add<Number, Number, Number>([](const auto& a, const auto& b) { return atan2(a, 1.0 + b * b); });
        // Maximum minus minimum is the distance of the two. With a = 1 and b = 4 the function
        // gives 2 - 1, and the plain side finds 1 lower than 2 and also returns 2 - 1 = 1.
        Add<Number, Number, Number>(
            [](const Real& a, const Real& b) { return max(a, 0.5 * b) - min(a, 0.5 * b); },
            [this](double a, double b) { return IsLower(a, 0.5 * b) ? 0.5 * b - a : a - 0.5 * b; });
        Add<Number, Number>([](const Real& a) { return mod(a, 3.0); },
                            [this](double a) {
                                // Called only for its side effect. The remainder to the nearest
                                // multiple lies between -1.5 and 1.5, so 2 gives -1; near 1.5
                                // rounding would pick the sign, and the result is marked
                                // undecided.
                                IsLower(std::abs(std::remainder(a, 3.0)), 1.5);  // where it jumps
                                return std::remainder(a, 3.0);
                            });
        Add<Number, Truth, Number, Number>(Choose);
        Add<Truth, Number, Number>([](const Real& a, const Real& b) { return a < b; },
                                   [this](double a, double b) { return IsLower(a, b); });
        // The negation of "lower" equals "greater or equal" for all numbers but NaN, and IsLower
        // already marks NaN as undecided.
        Add<Truth, Number, Number>([](const Real& a, const Real& b) { return a >= b; },
                                   [this](double a, double b) { return !IsLower(a, b); });
        Add<Truth, Truth>([](const auto& a) { return !a; });
        Add<Truth, Truth, Truth>([](const auto& a, const auto& b) { return a && b; });
        Add<Truth, Truth, Truth>([](const auto& a, const auto& b) { return a || b; });
        Add<Truth, Truth, Truth, Truth>(Choose);
    }

    // Registers sum, difference and negative, and one product for each factor on the left. Without
    // factors there are no products: Motion and Wrench use this, as their plain products need
    // helpers of their own.
    template <class V, class... Factors>
    void AddLinear() {
        Add<V, V, V>(Plus);
        Add<V, V, V>(Less);
        Add<V, V>(Negative);
        (Add<V, Factors, V>(Times), ...);
    }

    void AddVectors() {
        using V = VEQTYV3Vector;
        using M = VEQTYV3x3Matrix;
        AddLinear<Vec3, Number, Mat3, Turn>();
        AddLinear<Mat3, Number, Mat3, Turn>();
        AddLinear<Quat, Quat>();
        Add<Number, Vec3, Vec3>(Times);
        Add<Vec3, Number, Number, Number>([](const Real& a, const Real& b, const Real& c) { return Vector3(a, b, c); },
                                          [](double a, double b, double c) { return V(a, b, c); });
        Add<Vec3, Vec3, Vec3>([](const Vector& a, const Vector& b) { return a ^ b; },
                              [](const V& a, const V& b) { return Cross(a, b); });
        // The plain side multiplies by the reciprocal, so the last digits may differ, which the
        // tolerance of the comparison absorbs.
        Add<Vec3, Vec3, Number>([](const Vector& a, const Real& s) { return a / (s * s + 1.0); },
                                [](const V& a, double s) { return a * (1.0 / (s * s + 1.0)); });
        Add<Vec3, Truth, Vec3, Vec3>(Choose);
        Add<Number, Vec3>([](const Vector& a) { return a[1] + a->GetNorm(); },
                          [](const V& a) { return a.y + a.Norm(); });
        Add<Mat3, Vec3>([](const Vector& a) { return S(a); }, [](const V& a) { return M::CrossProduct(a); });
        Add<Mat3, Mat3>([](const Matrix3x3& m) { return Transpose(m); }, [](const M& m) { return m.Transpose(); });
        // The vectors become columns, while the plain constructor takes its numbers row by row: a
        // = (1, 2, 3) fills the first number of each row.
        Add<Mat3, Vec3, Vec3, Vec3>(
            [](const Vector& a, const Vector& b, const Vector& c) { return Matrix(a, b, c); },
            [](const V& a, const V& b, const V& c) { return M(a.x, b.x, c.x, a.y, b.y, c.y, a.z, b.z, c.z); });
        Add<Vec3, Mat3>([](const Matrix3x3& m) { return m->GetLine(2); }, [](const M& m) { return m.GetRow(2); });
        Add<Number, Mat3>([](const Matrix3x3& m) { return m(1, 2); }, [](const M& m) { return m(1, 2); });

        // Products, inverses and choices of rotations are rotations again, so the pool stays
        // closed under these operations.
        Add<Turn, Turn, Turn>(Times);
        Add<Turn, Turn>([](const Matrix3x3& r) { return Inverse(r); }, [](const M& r) { return r.Transpose(); });
        Add<Turn, Truth, Turn, Turn>(Choose);
        // Lets rotations take part in general matrix operations. There is no way back, since a
        // general matrix need not be a rotation.
        Add<Mat3, Turn>([](const auto& r) { return r; });
        // A rotation about the y axis, and so a varying member of the pool besides the constants.
        Add<Turn, Number>(
            [](const Real& a) {
                const Real zero = Constant(a->GetFactory(), 0), one = Constant(a->GetFactory(), 1);
                return Matrix({{cos(a), zero, sin(a)}, {zero, one, zero}, {-sin(a), zero, cos(a)}});
            },
            [](double a) { return M(std::cos(a), 0, std::sin(a), 0, 1, 0, -std::sin(a), 0, std::cos(a)); });

        using Q = VEQTYVQuaternion;
        // Both factors have unit length, as cos² + sin² = 1, and so has their product.
        Add<Quat, Number, Number>(
            [](const Real& a, const Real& b) {
                const Real zero = Constant(a->GetFactory(), 0);
                return Quaternion(cos(a), zero, sin(a), zero) * Quaternion(cos(b), sin(b), zero, zero);
            },
            [](double a, double b) { return Q(std::cos(a), 0, std::sin(a), 0) * Q(std::cos(b), std::sin(b), 0, 0); });
        // Matched with the conjugate and not with an inverse, because the pool also holds sums and
        // the zero quaternion, for which the two differ.
        Add<Quat, Quat>([](const auto& q) { return Transpose(q); }, [](const Q& q) { return q.Conjugate(); });
        Add<Number, Quat>([](const auto& q) { return q[2]; }, [](const Q& q) { return q.y; });
    }

    void AddSpatialTypes() {
        using T = VEQTYVTransformation;
        using V = VEQTYV3Vector;
        using M = VEQTYV3x3Matrix;
        using X = VEQDynRRSpatialVector;
        // The function takes the rotation first, the plain type the translation first.
        Add<Frame, Turn, Vec3>([](const auto& r, const auto& t) { return Placement(r, t); },
                               [](const M& r, const V& t) { return T(t, r); });
        Add<Frame, Frame, Frame>(Times);
        Add<Frame, Frame>([](const auto& p) { return Inverse(p); }, [](const T& p) { return p.Inverse(); });
        Add<Frame, Truth, Frame, Frame>(Choose);
        // May feed the rotations, because frames are made only from members of Turn, the default
        // placement, and products, inverses and choices of those.
        Add<Turn, Frame>([](const auto& p) { return p.GetRotation(); }, [](const T& p) { return p.GetMatrix(); });
        Add<Vec3, Frame>([](const auto& p) { return p.GetTranslation(); }, [](const T& p) { return p.GetVector(); });

        const auto cross = [](const auto& a, const auto& b) { return a.Cross(b); };
        // These plain helpers serve both kinds, since a spatial vector knows whether it is a
        // motion or a force. The lambdas also put the operands into the order that the plain
        // functions expect.
        const auto turn = [](const M& r, const X& x) { return X::ApplyRotation(r, x); };
        const auto move = [](const T& p, const X& x) { return X::ApplyPlacement(p, x); };
        const auto scale = [](double s, const X& x) { return x * s; };
        AddLinear<Motion>();
        AddLinear<Wrench>();
        Add<Motion, Number, Motion>(Times, scale);
        Add<Wrench, Number, Wrench>(Times, scale);
        Add<Motion, Turn, Motion>(Times, turn);
        Add<Wrench, Turn, Wrench>(Times, turn);
        Add<Motion, Frame, Motion>(Times, move);
        Add<Wrench, Frame, Wrench>(Times, move);
        // The cross product takes the kind of its second operand: a motion with a motion gives a
        // motion, a motion with a wrench gives a wrench.
        Add<Motion, Motion, Motion>(cross);
        Add<Wrench, Motion, Wrench>(cross);
        Add<Wrench, Body, Motion>(Times);
        Add<Motion, Truth, Motion, Motion>(Choose);
        Add<Motion, Vec3, Vec3>([](const Vector& w, const Vector& v) { return SpatialVector(w, v, eMotion); },
                                [](const V& w, const V& v) { return X(w, v, eMotion); });
        Add<Wrench, Vec3, Vec3>([](const Vector& w, const Vector& v) { return SpatialVector(w, v, eForceKind); },
                                [](const V& w, const V& v) { return X(w, v, eForceKind); });
        Add<Vec3, Motion>([](const auto& x) { return x->GetW(); }, [](const X& x) { return x.GetW(); });
        Add<Vec3, Wrench>([](const auto& x) { return x->GetV(); }, [](const X& x) { return x.GetV(); });

        using J = VEQDynRRInertia;
        using A = VEQDynRRArticulatedInertia;
        // Mass and inertia are any numbers from the pools, even negative ones. Only the algebra is
        // compared, so nothing added here may rely on a physically possible body.
        Add<Body, Number, Vec3, Mat3>([](const auto& m, const auto& c, const auto& i) { return Inertia(m, c, i); },
                                      [](double m, const V& c, const M& i) { return J(m, c, i); });
        Add<Tree, Body>([](const auto& j) { return ArticulatedInertia(j); },
                        [](const J& j) { return j.GetAsArticulatedInertia(); });
        Add<Tree, Mat3, Mat3, Mat3>(
            [](const auto& h, const auto& i, const auto& m) { return ArticulatedInertia(h, i, m); },
            [](const M& h, const M& i, const M& m) { return A(h, i, m); });
        AddLinear<Tree>();
        Add<Tree, Frame, Tree>(Times, [](const T& p, const A& a) { return A::ApplyPlacement(p, a); });
        Add<Mat3, Tree>([](const auto& a) { return a->GetI(); }, [](const A& a) { return a.GetI(); });

        Add<Load, Frame, Vec3, Vec3>(
            [](const auto& p, const auto& f, const auto& t) { return CreateForce(p, f, t, nullptr); },
            [](const T& p, const V& f, const V& t) {
                return VEQDynForceData{p, f, t};
            });
        Add<Load, Truth, Load, Load>(Choose);
        // The application point must equal the translation of the frame given to CreateForce, so
        // this covers both getters with one vector.
        Add<Vec3, Load>([](const auto& f) { return f->GetApplicationPoint() ^ f->GetForceComponent(); },
                        [](const VEQDynForceData& f) { return Cross(f.frame.GetVector(), f.force); });
    }

    void AddMatricesOfAnySize() {
        using V = VEQDynRRVectorn;
        AddLinear<Vec6, Number, Mat6>();
        AddLinear<Mat6, Number, Mat6>();
        Add<Number, Vec6, Vec6>(Times);
        Add<Vec6, Truth, Vec6, Vec6>(Choose);
        Add<Vec6, Vec3, Vec3>([](const Vector& a, const Vector& b) { return ::Vector(a, b); },
                              [](const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
                                  const double v[] = {a.x, a.y, a.z, b.x, b.y, b.z};
                                  return V(6, v);
                              });
        Add<Number, Vec6>([](const auto& v) { return v[4]; }, [](const V& v) { return v[4]; });
        // The index is itself a function, of an enumeration type, so the element is selected
        // through the graph; the plain side uses the same enumerator directly.
        Add<Number, Vec6>(
            [](const auto& v) {
                return v[CreateDAEFormulationVariable(v->GetFactory(), TYVDynDAEFormulation_PositionCst)];
            },
            [](const V& v) { return v[TYVDynDAEFormulation_PositionCst]; });
        Add<Vec6, Motion>([](const auto& x) { return ::Vector(x, true); }, [](const auto& x) { return V(x); });
        // Takes a detour from vector to matrix and back to vector before splitting. The plain side
        // reads numbers 0 to 2 as the first part and 3 to 5 as the second.
        Add<Motion, Vec6>([](const auto& v) { return SpatialVector(::Vector(Matrix(v)), eMotion, false); },
                          [](const V& v) { return VEQDynRRSpatialVector(v.GetVector(), v.GetVector() + 3, eMotion); });
        Add<Vec6, Number, Number>([](const Real& a, const Real& b) { return ::Vector(a, b, a, a, b, b); },
                                  [](double a, double b) {
                                      const double v[] = {a, b, a, a, b, b};
                                      return V(6, v);
                                  });
        Add<Mat6, Frame>([](const auto& p) { return Matrix(p); },
                         [](const VEQTYVTransformation& p) { return VEQDynRRMatrixmxn(p); });
        // The six vectors become columns in the order a, b, a, b, b, a.
        Add<Mat6, Vec6, Vec6>(
            [](const auto& a, const auto& b) {
                return Matrix(a->GetFactory(), VEQTYVArray{a, b, a, b, b, a});
            },
            [](const V& a, const V& b) {
                VEQDynRRMatrixmxn m(6, 6);
                // Here i / 6 is the row and i % 6 the column, and columns 0, 2 and 5 come from a.
                // For i = 13 this is row 2, column 1, which takes b[2].
                for (int i = 0; i < 36; ++i)
                    m(i / 6, i % 6) = (i % 6 == 0 || i % 6 == 2 || i % 6 == 5 ? a : b)[i / 6];
                return m;
            });
        Add<Mat6, Number, Number>(
            [](const Real& a, const Real& b) {
                VEQTYVArray<Real> entries;
                // Every fifth entry from 0 to 35 is b, which makes eight of them: the two corners
                // (0, 0) and (5, 5) and the diagonal from (0, 5) to (5, 0). The plain side below
                // must keep the same pattern.
                for (int i = 0; i < 36; ++i)
                    entries.Append(i % 5 ? a : b);
                return Matrix(a->GetFactory(), 6, 6, entries);
            },
            [](double a, double b) {
                VEQDynRRMatrixmxn m(6, 6);
                for (int i = 0; i < 36; ++i)
                    m.GetBuffer()[i] = i % 5 ? a : b;
                return m;
            });
        Add<Mat6, Tree>([](const auto& a) { return a->AsMatrix(); },
                        [](const VEQDynRRArticulatedInertia& a) {
                            VEQDynRRMatrixmxn m;
                            a.AsMatrix(m);
                            return m;
                        });
        Add<Mat6, Mat6>([](const auto& m) { return Transpose(m); },
                        [](const VEQDynRRMatrixmxn& m) { return m.GetTranspose(); });
        // Rows lie one after the other in the buffer, six numbers each, so row 1 starts at number
        // 6.
        Add<Vec6, Mat6>([](const auto& m) { return m->GetRow(1); },
                        [](const VEQDynRRMatrixmxn& m) { return V(6, m.GetBuffer() + 6); });
        Add<Number, Mat6>([](const auto& m) { return m(2, 4); }, [](const VEQDynRRMatrixmxn& m) { return m(2, 4); });

        AddLinear<DenseVec, DenseMat>();
        AddLinear<DenseMat, Number, DenseMat>();
        Add<DenseVec, Number, Number>([](const Real& a, const Real& b) { return MathDenseVector(a, b); },
                                      [](double a, double b) {
                                          VEQDynMathDenseVector v(2);
                                          v[0] = a;
                                          v[1] = b;
                                          return v;
                                      });
        // The four entries are given row by row: v[0] and a, then v[1] and a * a. The entries
        // differ, so a mix-up of rows and columns would change the result.
        Add<DenseMat, DenseVec, Number>(
            [](const auto& v, const Real& a) {
                return MathDenseMatrix(a->GetFactory(), 2, 2, {v[0], a, v[1], a * a});
            },
            [](const VEQDynMathDenseVector& v, double a) {
                VEQDynMathDenseMatrix m(2, 2);
                m(0, 0) = v[0];
                m(0, 1) = a;
                m(1, 0) = v[1];
                m(1, 1) = a * a;
                return m;
            });
        Add<DenseMat, DenseMat>([](const auto& m) { return Transpose(m); },
                                [](const VEQDynMathDenseMatrix& m) { return m.GetTranspose(); });
        Add<Number, DenseMat>([](const auto& m) { return m(1, 0); },
                              [](const VEQDynMathDenseMatrix& m) { return m(1, 0); });
        Add<Number, DenseVec>([](const auto& v) { return v[1]; }, [](const VEQDynMathDenseVector& v) { return v[1]; });
    }

    void AddStructures() {
        Add<Pair, Number, Number>([](const Real& a, const Real& b) { return MakePair(a, b); },
                                  [](double a, double b) {
                                      return VEQDynPair<double, double>{a, b};
                                  });
        Add<Number, Pair>([](const auto& p) { return First(p) * Second(p); },
                          [](const VEQDynPair<double, double>& p) { return p.first * p.second; });
        Add<Array, Number, Number>(
            [](const Real& a, const Real& b) {
                return CreateArray<VEQDynRealFunction>(a->GetFactory(), {a, b, a});
            },
            [](double a, double b) {
                return VEQTYVArray{a, b, a};
            });
        Add<Number, Array>([](const auto& a) { return ArrayGet(a, 1); },
                           [](const VEQTYVArray<double>& a) { return a[1]; });
        // The order a, b, b, a gives position 2 the value of b, which the next operation reads
        // back.
        Add<Points, Vec3, Vec3>([](const Vector& a, const Vector& b) { return MakeTuple(a, b, b, a); },
                                [](const auto& a, const auto& b) { return std::tuple(a, b, b, a); });
        Add<Vec3, Points>([](const auto& t) { return TupleGet<2>(t); },
                          [](const Points::Value& t) { return std::get<2>(t); });
    }

    /// Variables, and the constants that simplifications look for.
    void Start() {
        // Destroys every sample, so the updates, which refer to samples, must go with them.
        // Operations and variables remain, and the variables keep their latest results.
        pools = {};
        updates.clear();
        for (const RealVariable& v : variables) {
            Pool<Number>().push_back({v, v->GetResult()});
            // These updates are the first in the list, so all later ones compute from the moved
            // variables.
            updates.push_back([&sample = Pool<Number>().back(), v] { sample.plain = v->GetResult(); });
        }
        // The first parameter only names the kind. Constants get no update, as their value never
        // changes.
        const auto add = [this]<class K>(K, const std::vector<typename K::Value>& values) {
            for (const auto& value : values)
                Pool<K>().push_back({Constant(factory, value), value});
        };
        // Operations whose result is NaN are dropped, but NaN can still enter a graph as the
        // branch of a choice that is not taken.
        add(Number(), {0.0, 1.0, -1.0, 2.5, std::nan("")});
        add(Truth(), {false, true});
        add(Vec3(), {VEQTYV3Vector(), VEQTYV3Vector(1, 0, -2)});
        add(Mat3(), {VEQTYV3x3Matrix(), VEQTYV3x3Matrix(0.0), VEQTYV3x3Matrix::Diagonal(1, 2, 3)});
        // The second one is a quarter turn about z, which takes (1, 0, 0) to (0, 1, 0). Only
        // rotations may be listed here.
        add(Turn(), {VEQTYV3x3Matrix(), VEQTYV3x3Matrix(0, -1, 0, 1, 0, 0, 0, 0, 1)});
        add(Quat(), {VEQTYVQuaternion(), VEQTYVQuaternion(0, 0, 0, 0), VEQTYVQuaternion(0.5, 0.5, -0.5, 0.5)});
        add(Frame(), {VEQTYVTransformation()});
        add(Motion(), {VEQDynRRSpatialVector(eMotion), VEQDynRRSpatialVector({1, 0, 2}, {0, -1, 3}, eMotion)});
        add(Wrench(), {VEQDynRRSpatialVector(eForceKind), VEQDynRRSpatialVector({1, 0, 2}, {0, -1, 3}, eForceKind)});
        add(Tree(), {VEQDynRRArticulatedInertia()});
        add(Mat6(), {VEQDynRRMatrixmxn(6, 6), OneLike(VEQDynRRMatrixmxn(6, 6))});
    }

    // Counts attempts, not samples: an operation without operands or with a rejected result uses
    // up its turn, so the pools grow by fewer than nbOperations.
    void Grow(int nbOperations) {
        for (int i = 0; i < nbOperations; ++i) {
            try {
                operations[random() % operations.size()]();
            } catch (const Missing&) {
            }
        }
    }

    /// Moves the variables; the last one is always the same function of the first. False when numbers became large.
    bool Move() {
        for (const RealVariable& v : variables)
            v->SetResult(Random());
        // Must come after the loop, which gives the last variable a random number too. The
        // substitution in the first test is correct only while this relation holds.
        variables.back()->SetResult(0.5 * variables[0]->GetResult() + 0.123);
        isWild = isUndecided = false;
        for (const auto& update : updates)
            update();
        // On false the plain values may be large or depend on rounding, so the caller must not
        // compare at this position.
        return !isWild && !isUndecided;
    }

    template <class Visit>
    void ForEachSample(Visit&& visit) {
        // Goes pool by pool and not in the order of evaluation, so a visitor must not expect to
        // see operands before their results.
        std::apply([&visit](const auto&... pool) { (std::ranges::for_each(pool, visit), ...); }, pools);
    }

    // The function is passed apart from the sample, so that a rewritten form can be held against
    // the value of the original.
    template <class K>
    static void ExpectPlainValue(const Ptr<typename K::Function>& f, const Sample<K>& sample, const char* how) {
        const std::vector<double> numbers = Numbers(f->GetCurrentResult()), plain = Numbers(sample.plain);
        ASSERT_EQ(numbers.size(), plain.size());
        for (std::size_t i = 0; i < plain.size(); ++i) {
            // NaN on both sides agrees, which the NaN constant itself needs. NaN on one side only
            // fails the comparison below.
            if (std::isnan(plain[i]) && std::isnan(numbers[i])) continue;
            ASSERT_NEAR(numbers[i], plain[i], 1e-8)
                << how << " " << sample.function->GetOperationName().str() << ", number " << i;
        }
    }

    /// The derivative against central differences of two widths, which tell how far they can be trusted.
    template <class T>
    void ExpectCentralDifference(const Ptr<T>& f, const RealVariable& x) {
        const double at = x->GetResult();
        const auto valueAt = [&](double value) {
            x->SetResult(value);
            return Numbers(f->GetCurrentResult());
        };
        // Evaluated before valueAt moves the variable, so the derivative belongs to the original
        // position.
        const std::vector<double> derivative = Numbers(f->Differentiate(x)->GetCurrentResult());
        const double h = 1e-5;
        const auto a = valueAt(at - 2 * h), b = valueAt(at - h), c = valueAt(at + h), d = valueAt(at + 2 * h);
        // Restored before the first assertion, because a failed one returns at once and would
        // leave the variable displaced for the next samples.
        x->SetResult(at);
        ASSERT_EQ(derivative.size(), a.size());
        for (std::size_t i = 0; i < a.size(); ++i) {
            if (std::isnan(a[i])) continue;
            // For a smooth function the error grows with the square of the width, so the two
            // differ by about three times the error of the narrow one. With a jump of 3 within h,
            // narrow is off by 150000 and wide by 75000, and twice their difference still covers
            // the error.
            const double narrow = (c[i] - b[i]) / (2 * h), wide = (d[i] - a[i]) / (4 * h);
            ASSERT_NEAR(derivative[i], narrow, 1e-5 * (1 + std::abs(narrow)) + 2 * std::abs(narrow - wide))
                << f->GetOperationName().str() << ", number " << i;
        }
    }

    struct Missing {};
    template <class... K>
    using PoolsOf = std::tuple<std::deque<Sample<K>>...>;

    PoolsOf<Number, Truth, Vec3, Mat3, Turn, Quat, Frame, Motion, Wrench, Body, Tree, Load, Vec6, Mat6, DenseVec,
            DenseMat, Pair, Array, Points>
        pools;
    template <class K>
    std::deque<Sample<K>>& Pool() {
        // Lookup by type compiles only if each deque type occurs once in the tuple, so a new kind
        // needs its own struct and one entry in the list.
        return std::get<std::deque<Sample<K>>>(pools);
    }
    // The last one starts at 0.5 * 0.3 + 0.123 = 0.273, so the relation that Move maintains holds
    // from the beginning.
    std::vector<RealVariable> variables{Variable(0.3), Variable(-1.1), Variable(0.7), Variable(0.273)};
    std::vector<std::function<void()>> operations;
    std::vector<std::function<void()>> updates;  // of the plain values, in the order of evaluation
    bool isUndecided = false;
    bool isWild = false;
};

TEST_F(RandomFunctionsTest, KeepTheirPlainValueHoweverTheyAreSimplified) {
    for (int round = 0; round < 100; ++round) {
        // Every other round lets the factory factorise sums while the graph is built, so both ways
        // of building are covered.
        factory.SetAutoFactoriseSum(round % 2);
        Start();
        Grow(400);

        VEQDynSubstituteFunctionRewriter substitute;
        // Replaces the last variable by the expression that Move gives it, so the rewritten
        // function must keep its value.
        substitute.AddSubstitution(variables.back(), 0.5 * variables[0] + 0.123);
        VEQDynHighLevelFunctionRewriter highLevel;
        VEQDynFunctionExpander expander;
        VEQDynTryFactoriseFunctionRewriter factorise;
        VEQDynExpandSimplifyFunctionRewriter expand;
        const std::vector<std::pair<const char*, VEQDynFunctionRewriter*>> rewriters{
            {"substituted", &substitute}, {"high-level", &highLevel}, {"expanded", &expander},
            {"factorised", &factorise},   {"simplified", &expand},
        };
        // Collected once per round and run at several positions, so a rewritten form that is right
        // only for the numbers at hand is found out. The checks refer to samples and must not
        // outlive the round.
        std::vector<std::function<void()>> checks;
        // Collects what is printed during rewriting; it is thrown away after the loop.
        testing::internal::CaptureStdout();
        ForEachSample([&](const auto& sample) {
            checks.push_back([&] { ExpectPlainValue(sample.function, sample, "plain"); });
            for (const auto& [how, rewriter] : rewriters) {
                // The rewriting happens here, while the check is created; only the comparison
                // waits. The name is copied, as the loop variable is gone when the check runs.
                checks.push_back([&sample, how = how, rewritten = rewriter->RewriteArgument(sample.function)] {
                    ExpectPlainValue(rewritten, sample, how);
                });
            }
        });
        testing::internal::GetCapturedStdout();
        for (int i = 0; i < 5; ++i) {
            if (!Move()) continue;
            for (const auto& check : checks) {
                check();
                // A failed assertion leaves only the function it stands in, so the test has to ask
                // for failures and stop by itself.
                if (HasFailure()) FAIL() << "round " << round;
            }
        }
    }
}

TEST_F(RandomFunctionsTest, HaveDerivativesThatAgreeWithDifferences) {
    for (int round = 0; round < 100; ++round) {
        Start();
        Grow(400);
        // Only the first three take turns. Move is not called, so every round differentiates at
        // the initial values and x varies alone, without the last variable following.
        const RealVariable& x = variables[static_cast<std::size_t>(round % 3)];
        ForEachSample([&]<class K>(const Sample<K>& sample) {
            // Truth values have no derivative to compare.
            if constexpr (!std::same_as<K, Truth>) ExpectCentralDifference(sample.function, x);
        });
        if (HasFailure()) FAIL() << "round " << round;
    }
}

}  // namespace
