#include "FunctionGraph/Rewriters/VEQDynExpandSimplifyFunctionRewriter.h"

#include <algorithm>

#include "FunctionGraph/FunctionDumps.h"
#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "Support/VEQTYVStream.h"

namespace {

using Function = VEQDynFunctionPtr<VEQDynFunction>;
using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;

Vector Argument(const Vector& f, int i) {
    return f->GetTypedArgument<VEQDynVector3Function>(i);
}

/// Rebuilds a vector from its parts: those that `isWhole` accepts are replaced by their image, the others are sums and
/// cross products of these.
template <class IsWhole, class ImageOf>
Vector MapParts(const Vector& v, IsWhole&& isWhole, ImageOf&& imageOf) {
    std::unordered_map<const VEQDynFunction*, Vector> images;
    for (const Function& part : v->GetFactory().ComputeDependencies({v}, isWhole)) {
        Vector& image = images[part.Get()];
        if (isWhole(*part)) {
            image = imageOf(Vector::Cast(part));
        } else {
            const Vector a = images.at(&part->Argument(0)), b = images.at(&part->Argument(1));
            image = part->GetOperation() == eSum ? a + b : a ^ b;
        }
    }
    return images.at(v.Get());
}

bool IsSum(const VEQDynFunction& f) {
    return f.GetOperation() == eSum;
}
/// f(b + c) = f(b) + f(c)
template <class F>
Vector Distribute(const Vector& sum, F&& f) {
    return MapParts(
        sum, [](const VEQDynFunction& part) { return !IsSum(part); }, f);
}

bool IsRotation(const VEQTYV3x3Matrix& m) {
    const VEQTYV3x3Matrix error = m * m.Transpose() - VEQTYV3x3Matrix();
    const bool isOrthogonal =
        std::all_of(error.GetBuffer(), error.GetBuffer() + 9, [](double e) { return std::abs(e) <= VEQTYVEpsilon; });
    return isOrthogonal && m.Determinant() > 0.0;
}

/// Tells when a vector has another value than what is to take its place.
void CompareValues(const Vector& before, const Vector& after, const VEQTYVString& warning = {}) {
    const VEQTYV3Vector u = before->GetCurrentResult(), w = after->GetCurrentResult(), e = u - w;
    if (!(e.Norm() > 0.01)) return;
    VEQTYVStream(stdout) << u << "!=" << w << "=> " << e << "\n" << warning << "Norm(" << e << ")=" << e.Norm() << "\n";
    DumpDot(before);
    DumpDot(after);
}

/// The sum without opposite terms; itself when it has none.
Vector CancelTerms(const Vector& sum) {
    struct Count {
        double added = 0.0;
        double subtracted = 0.0;
    };
    const auto isTerm = [](const VEQDynFunction& f) { return !IsSum(f) && f.GetOperation() != eMinus; };
    const VEQDynFunctionFactory::Functions parts = sum->GetFactory().ComputeDependencies({sum}, isTerm);
    std::unordered_map<const VEQDynFunction*, Count> counts{{sum.Get(), {1.0, 0.0}}};
    std::vector<Vector> terms;
    bool areOpposite = false;
    for (int i = parts.Size() - 1; i >= 0; --i) {  // a sum comes before its terms
        const VEQDynFunction& part = *parts[i];
        const auto [added, subtracted] = counts[&part];
        if (isTerm(part)) {
            areOpposite |= added > 0.0 && subtracted > 0.0;
            const double factor = added - subtracted;
            const Vector term = Vector::Cast(&part);
            if (factor != 0.0) terms.push_back(factor == -1.0 ? -term : factor * term);
            continue;
        }
        const bool isMinus = part.GetOperation() == eMinus;
        for (int k = 0; k < part.GetNbArguments(); ++k) {
            Count& count = counts[&part.Argument(k)];
            count.added += isMinus ? subtracted : added;
            count.subtracted += isMinus ? added : subtracted;
        }
    }
    if (!areOpposite) return sum;
    if (terms.empty()) return sum->CreateZero();
    std::ranges::sort(terms, std::greater(), [](const Vector& term) { return term->GetIdx(); });
    while (terms.size() > 1) {
        std::vector<Vector> pairs;
        for (std::size_t i = 0; i + 1 < terms.size(); i += 2)
            pairs.push_back(terms[i] + terms[i + 1]);
        if (terms.size() % 2) pairs.push_back(terms.back());
        terms = std::move(pairs);
    }
    return terms.front();
}

}  // namespace

Function VEQDynExpandSimplifyFunctionRewriter::Do(Function function) {
    struct Restore {
        VEQDynFunctionFactory& factory;
        bool factorise = factory.GetAutoFactoriseSum();
        ~Restore() { factory.SetAutoFactoriseSum(factorise); }
    } outer{function->GetFactory()};
    outer.factory.SetAutoFactoriseSum(false);  // or the products would be taken out again
    return VEQDynTracingFunctionRewriter::Do(function);
}

Function VEQDynExpandSimplifyFunctionRewriter::Replace(const Function& rebuilt) {
    if (rebuilt->GetType() != eVector3) return rebuilt;
    const Vector v = Vector::Cast(rebuilt);
    const Vector expanded = Expand(v);
    CompareValues(v, expanded);
    return expanded;
}

Vector VEQDynExpandSimplifyFunctionRewriter::Expand(const Vector& v) {
    if (IsSum(*v)) return CancelTerms(v);
    if (v->GetOperation() == eProduct && v->Argument(0).GetType() == eMatrix3x3) return ExpandProduct(v);
    if (v->GetOperation() == eOuterProduct) {
        const Vector a = Argument(v, 0), b = Argument(v, 1);
        if (IsSum(*b)) return Distribute(b, [&a](const Vector& term) { return a ^ term; });
        if (IsSum(*a)) return Distribute(a, [&b](const Vector& term) { return term ^ b; });
    }
    return v;
}

Vector VEQDynExpandSimplifyFunctionRewriter::ExpandProduct(const Vector& product) {
    const Matrix3x3 m = product->GetTypedArgument<VEQDynMatrix3x3Function>(0);
    const Vector v = Argument(product, 1);
    // M (a × b) = M a × M b. That M is a rotation is seen from its present value.
    const bool isRotation = !IsInertia(*m) && IsRotation(m->GetCurrentResult());
    if (v->GetOperation() == eOuterProduct && !isRotation && !IsInertia(*m)) {
        CompareValues(product, (m * Argument(v, 0)) ^ (m * Argument(v, 1)),
                      product->GetName() + "warning left matrix  is " + m->GetName() + "\n");
    }
    const auto isWhole = [isRotation](const VEQDynFunction& f) {
        return !IsSum(f) && !(isRotation && f.GetOperation() == eOuterProduct);
    };
    return MapParts(v, isWhole, [&m](const Vector& part) {
        const bool isTurned = part->GetOperation() == eProduct && part->Argument(0).GetType() == eMatrix3x3;
        if (!isTurned) return m * part;
        return (m * part->GetTypedArgument<VEQDynMatrix3x3Function>(0)) * Argument(part, 1);
    });
}

bool VEQDynExpandSimplifyFunctionRewriter::IsInertia(const VEQDynFunction& f) {
    const auto isKnown = [this](const VEQDynFunction& part) { return isInertia_.contains(part.GetIdx()); };
    const VEQDynFunctionFactory::Functions root{Function::Cast(&f)};
    for (const Function& part : f.GetFactory().ComputeDependencies(root, isKnown)) {
        bool isInertia = part->GetName().find("Inertia") >= 0;
        for (int i = 0; i < part->GetNbArguments() && !isInertia; ++i)
            isInertia = isInertia_.at(part->Argument(i).GetIdx());
        isInertia_.emplace(part->GetIdx(), isInertia);
    }
    return isInertia_.at(f.GetIdx());
}
