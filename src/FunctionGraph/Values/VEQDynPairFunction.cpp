#include "FunctionGraph/Values/VEQDynPairFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynForceFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"

namespace Operation {

template <class A, class B>
using Pair = VEQDynPairFunction<A, B>;

template <class A, class B>
struct MakePair : Rule<eMakePair, Pair<A, B>, A, B> {
    static typename Pair<A, B>::ValueType Value(const typename A::ValueType& a, const typename B::ValueType& b) {
        return {a, b};
    }
    static Ptr<Pair<A, B>> Derivative(const Ptr<Pair<A, B>>&, const Ptr<A>&, const Ptr<B>&, const Ptr<A>& da,
                                      const Ptr<B>& db) {
        return ::MakePair(da, db);
    }
};

template <class A, class B>
struct First : Rule<eFirst, A, Pair<A, B>> {
    static const typename A::ValueType& Value(const typename Pair<A, B>::ValueType& p) { return p.first; }
    static Ptr<A> Derivative(const Ptr<A>&, const Ptr<Pair<A, B>>&, const Ptr<Pair<A, B>>& dp) { return ::First(dp); }
    static Ptr<A> Rebuild(const Ptr<Pair<A, B>>& p) { return ::First(p); }
};

template <class A, class B>
struct Second : Rule<eSecond, B, Pair<A, B>> {
    static const typename B::ValueType& Value(const typename Pair<A, B>::ValueType& p) { return p.second; }
    static Ptr<B> Derivative(const Ptr<B>&, const Ptr<Pair<A, B>>&, const Ptr<Pair<A, B>>& dp) { return ::Second(dp); }
    static Ptr<B> Rebuild(const Ptr<Pair<A, B>>& p) { return ::Second(p); }
};

}  // namespace Operation

template <class A, class B>
VEQDynFunctionPtr<VEQDynPairFunction<A, B>> VEQDynPairFunction<A, B>::Make(const VEQDynFunctionPtr<A>& a,
                                                                           const VEQDynFunctionPtr<B>& b) {
    return CreateOperatorNode(Operation::MakePair<A, B>(), a, b);
}
template <class A, class B>
VEQDynFunctionPtr<A> VEQDynPairFunction<A, B>::GetFirst() const {
    if (this->GetOperation() == eMakePair) return this->template GetTypedArgument<A>(0);
    return CreateOperatorNode(Operation::First<A, B>(), VEQDynFunctionPtr<VEQDynPairFunction>::Cast(this));
}
template <class A, class B>
VEQDynFunctionPtr<B> VEQDynPairFunction<A, B>::GetSecond() const {
    if (this->GetOperation() == eMakePair) return this->template GetTypedArgument<B>(1);
    return CreateOperatorNode(Operation::Second<A, B>(), VEQDynFunctionPtr<VEQDynPairFunction>::Cast(this));
}

using Reals = VEQDynPairFunction<VEQDynRealFunction, VEQDynRealFunction>;
using Vectors = VEQDynPairFunction<VEQDynVectorFunction, VEQDynVectorFunction>;
using SpatialVectors = VEQDynPairFunction<VEQDynSpatialVectorFunction, VEQDynSpatialVectorFunction>;
using Forces = VEQDynPairFunction<VEQDynForceFunction, VEQDynForceFunction>;

template class VEQDynTypedFunction<Reals, Reals::ValueType, ePair>;
template class VEQDynTypedFunction<Vectors, Vectors::ValueType, ePair>;
template class VEQDynTypedFunction<SpatialVectors, SpatialVectors::ValueType, ePair>;
template class VEQDynTypedFunction<Forces, Forces::ValueType, ePair>;
template class VEQDynPairFunction<VEQDynRealFunction, VEQDynRealFunction>;
template class VEQDynPairFunction<VEQDynVectorFunction, VEQDynVectorFunction>;
template class VEQDynPairFunction<VEQDynSpatialVectorFunction, VEQDynSpatialVectorFunction>;
template class VEQDynPairFunction<VEQDynForceFunction, VEQDynForceFunction>;
