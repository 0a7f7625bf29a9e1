/*
 * Flattens values of many types into lists of numbers and offers a fixture that compares functions
 * by them. Numbers has an overload for each type; composite values go through Join, which calls
 * Numbers for their members and strings the results together. FunctionGraph holds an allocator and
 * a factory, and checks derivatives against differences and rewritten functions against plain
 * evaluation. Both checks set variables and put them back, so they can follow one another on the
 * same graph.
 */
#pragma once

#include <cmath>
#include <random>
#include <vector>

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"
#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/VEQDynFunctions.h"
#include "FunctionGraph/Values/VEQDynArrayFunction.h"
#include "FunctionGraph/Values/VEQDynForceFunction.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "FunctionGraph/Values/VEQDynTupleFunction.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"
#include "Numerics/VEQDynMathDenseMatrix.h"
#include "Numerics/VEQDynRRInertia.h"
#include "Numerics/VEQDynRRMatrixmxn.h"
#include "Numerics/VEQDynRRSpatialVector.h"
#include "tests/CountingAllocator.h"

template <class T>
using Ptr = VEQDynFunctionPtr<T>;
using Real = Ptr<VEQDynRealFunction>;
using RealVariable = Ptr<VEQDynRealVariableFunction>;
using Boolean = Ptr<VEQDynBooleanFunction>;
using Matrix3x3 = Ptr<VEQDynMatrix3x3Function>;

// The numbers of a value, for comparisons. A new value type adds its own.
inline std::vector<double> Numbers(double v) {
    return {v};
}
inline std::vector<double> Numbers(const VEQTYV3Vector& v) {
    return {v.x, v.y, v.z};
}
inline std::vector<double> Numbers(const VEQTYV3x3Matrix& m) {
    return {m.GetBuffer(), m.GetBuffer() + 9};
}
inline std::vector<double> Numbers(const VEQTYVQuaternion& q) {
    return {q.w, q.x, q.y, q.z};
}
inline std::vector<double> Numbers(const VEQDynRRVectorn& v) {
    return {v.GetVector(), v.GetVector() + v.GetN()};
}
inline std::vector<double> Numbers(const VEQDynRRMatrixmxn& m) {
    return {m.GetBuffer(), m.GetBuffer() + m.GetM() * m.GetN()};
}
inline std::vector<double> Numbers(const VEQDynMathDenseVector& v) {
    return {v.GetBuffer(), v.GetBuffer() + v.GetSize()};
}
inline std::vector<double> Numbers(const VEQDynMathDenseMatrix& m) {
    return {m.GetBuffer(), m.GetBuffer() + m.GetNbRows() * m.GetNbColumns()};
}
// Declared ahead because Numbers and Join call each other.
template <class... Values>
std::vector<double> Join(const Values&... values);
inline std::vector<double> Numbers(const VEQTYVTransformation& t) {
    return Join(t.GetMatrix(), t.GetVector());
}
inline std::vector<double> Numbers(const VEQDynRRSpatialVector& x) {
    return Join(x.GetW(), x.GetV());
}
inline std::vector<double> Numbers(const VEQDynRRInertia& j) {
    return Join(j.GetM(), j.GetCoG(), j.GetI());
}
inline std::vector<double> Numbers(const VEQDynRRArticulatedInertia& a) {
    return Join(a.GetH(), a.GetI(), a.GetM());
}
inline std::vector<double> Numbers(const VEQDynForceData& f) {
    return Join(f.frame, f.force, f.torque);
}
// Pairs may be nested, since Join comes back to Numbers for each half; a number with a vector
// gives four numbers.
template <class A, class B>
std::vector<double> Numbers(const VEQDynPair<A, B>& p) {
    return Join(p.first, p.second);
}
template <class... V>
std::vector<double> Numbers(const std::tuple<V...>& t) {
    return std::apply([](const V&... v) { return Join(v...); }, t);
}
// The length of the array is not recorded, so an empty one gives an empty list. Compare the sizes
// of two lists before their numbers.
template <class V>
std::vector<double> Numbers(const VEQTYVArray<V>& a) {
    std::vector<double> numbers;
    for (const V& v : a)
        for (const double d : Numbers(v))
            numbers.push_back(d);
    return numbers;
}

// Stands below the overloads because a template finds functions declared after it only through the
// namespaces of its arguments' types, which a double does not have.
template <class... Values>
std::vector<double> Join(const Values&... values) {
    std::vector<double> all;
    // The fold below calls this from left to right, so the numbers keep the order of the
    // arguments.
    const auto append = [&all](const std::vector<double>& numbers) {
        all.insert(all.end(), numbers.begin(), numbers.end());
    };
    (append(Numbers(values)), ...);
    return all;
}

/// Puts one function in the place of another.
struct ReplaceFunction final : VEQDynFunctionRewriter {
    ReplaceFunction(Ptr<VEQDynFunction> f, Ptr<VEQDynFunction> g) : from(std::move(f)), to(std::move(g)) {}
    // A match is replaced without a look inside it, while other functions rewrite themselves with
    // this rewriter. Both kinds of visit are counted.
    Ptr<VEQDynFunction> Do(Ptr<VEQDynFunction> function) override {
        ++nbCalls;
        return function.Is(from) ? to : function->Rewrite(*this);
    }
    Ptr<VEQDynFunction> from, to;
    int nbCalls = 0;
};

/// A graph whose memory is counted. Declare it before the handles into it.
class FunctionGraph : public testing::Test {
protected:
    // In here, because there is a function of this name: a test calls it as `::Vector`.
    using Vector = Ptr<VEQDynVector3Function>;

    // The cache goes first, since functions it holds would still be counted. Handles that are
    // members of a derived test are gone by now, as a derived class is destroyed before its base.
    // Release comes last because the calls before it need the factory.
    ~FunctionGraph() override {
        factory.ClearCache();
        EXPECT_EQ(factory.GetNbFunctions(), 0) << "functions that live on without a handle";
        factory.Release();
    }

    RealVariable Variable(double value) { return CreateVariable(factory, value, TYVDynDim_None); }
    double Random(double low = -2.0, double high = 2.0) {
        return std::uniform_real_distribution<double>(low, high)(random);
    }

    /// The derivative against the central difference, at the variables' present values.
    template <class T>
    void ExpectDerivative(const Ptr<T>& f, const RealVariable& x, double tolerance = 1e-6) {
        // Read before x moves, since the derivative may itself depend on x.
        const std::vector<double> derivative = Numbers(f->Differentiate(x)->GetCurrentResult());
        const double at = x->GetResult();
        const double step = 1e-5;
        x->SetResult(at + step);
        const std::vector<double> after = Numbers(f->GetCurrentResult());
        x->SetResult(at - step);
        const std::vector<double> before = Numbers(f->GetCurrentResult());
        // Put back before ASSERT_EQ, which leaves the function if the sizes differ.
        x->SetResult(at);
        ASSERT_EQ(derivative.size(), after.size());
        for (std::size_t i = 0; i < derivative.size(); ++i) {
            const double difference = (after[i] - before[i]) / (2.0 * step);
            // The tolerance is absolute near zero and relative for large values: at a difference
            // of 100 it allows 1.01e-4.
            EXPECT_NEAR(derivative[i], difference, tolerance * (1.0 + std::abs(difference))) << "number " << i;
        }
    }

    /// Rewriting y to x gives what f is where y = x.
    template <class T>
    void ExpectRewriting(const Ptr<T>& f, const RealVariable& y, const RealVariable& x) {
        // Evaluated while y still has its own value, so a y that was left in place shows, provided
        // that x and y hold different numbers.
        const std::vector<double> rewritten = Numbers(ReplaceFunction(y, x).RewriteArgument(f)->GetCurrentResult());
        const double before = y->GetResult();
        y->SetResult(x->GetResult());
        const std::vector<double> expected = Numbers(f->GetCurrentResult());
        y->SetResult(before);
        ASSERT_EQ(rewritten.size(), expected.size());
        for (std::size_t i = 0; i < expected.size(); ++i)
            EXPECT_NEAR(rewritten[i], expected[i], 1e-10 * (1.0 + std::abs(expected[i]))) << "number " << i;
    }

    CountingAllocator allocator;
    // Follows the allocator, because members are built in the order of their declaration. It is
    // held by reference, so the end of the fixture does not destroy it by itself; the destructor
    // calls Release for that.
    VEQDynFunctionFactory& factory = *new (static_cast<VEQMemAllocator&>(allocator)) VEQDynFunctionFactory(allocator);
    // The fixed seed lets a test draw the same numbers in each run, and since each test gets a new
    // fixture, none shifts the sequence of another.
    std::mt19937 random{7};
};
