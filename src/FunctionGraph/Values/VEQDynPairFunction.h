#pragma once

#include "FunctionGraph/Values/VEQDynRealFunction.h"
#include "Support/VEQTYVStream.h"

template <class A, class B>
struct VEQDynPair {
    A first{};
    B second{};
};

template <class A, class B>
VEQDynPair<A, B> ZeroLike(const VEQDynPair<A, B>& p) {
    return {ZeroLike(p.first), ZeroLike(p.second)};
}
template <class A, class B>
bool IsZero(const VEQDynPair<A, B>& p) {
    return IsZero(p.first) && IsZero(p.second);
}
template <class A, class B>
int Compare(const VEQDynPair<A, B>& p, const VEQDynPair<A, B>& q) {
    const int order = Compare(p.first, q.first);
    return order ? order : Compare(p.second, q.second);
}
template <class A, class B>
std::uint64_t HashValue(const VEQDynPair<A, B>& p) {
    return CombineHashes(HashValue(p.first), HashValue(p.second));
}
template <class A, class B>
VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynPair<A, B>& p) {
    return stream << "{" << p.first << ", " << p.second << "}";
}

/// Function whose value is a pair of values: two reals, spatial vectors, forces or n-vectors. The .cpp makes these
/// instances.
template <class A, class B>
class VEQDynPairFunction : public VEQDynTypedFunction<VEQDynPairFunction<A, B>,
                                                      VEQDynPair<typename A::ValueType, typename B::ValueType>, ePair> {
public:
    static VEQDynFunctionPtr<VEQDynPairFunction> Make(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b);
    // Those of a pair made from functions are the ones it was made from.
    VEQDynFunctionPtr<A> GetFirst() const;
    VEQDynFunctionPtr<B> GetSecond() const;

protected:
    using Base =
        VEQDynTypedFunction<VEQDynPairFunction, VEQDynPair<typename A::ValueType, typename B::ValueType>, ePair>;
    using Base::Base;
};

template <class A, class B>
auto MakePair(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    return VEQDynPairFunction<typename A::TypedFunction, typename B::TypedFunction>::Make(a, b);
}
template <class A, class B>
VEQDynFunctionPtr<A> First(const VEQDynFunctionPtr<VEQDynPairFunction<A, B>>& pair) {
    return pair->GetFirst();
}
template <class A, class B>
VEQDynFunctionPtr<B> Second(const VEQDynFunctionPtr<VEQDynPairFunction<A, B>>& pair) {
    return pair->GetSecond();
}
template <class A, class B>
auto Constant(VEQDynFunctionFactory& factory, const VEQDynPair<A, B>& value) {
    return MakePair(Constant(factory, value.first), Constant(factory, value.second))->CreateConstant();
}
