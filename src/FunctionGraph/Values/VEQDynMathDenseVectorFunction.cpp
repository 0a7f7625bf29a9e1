/*
 * Provides graph nodes for vectors of any length, assembled from scalar functions or held as
 * constants, and for reading their components. A component can be chosen by a fixed index, which
 * is settled when the graph is built, or by a selector function, whose value is looked up at
 * evaluation. Derivatives are built by the same operations applied to the derivative vector, since
 * both assembly and reading are linear.
 */
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynDAEFormulationEnumFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseMatrixFunction.h"

template class VEQDynTypedFunction<VEQDynMathDenseVectorFunction, VEQDynMathDenseVector, eMathDenseVector>;

namespace Operation {

struct MathDenseVectornCoefficient : Rule<eMathDenseVectornCoefficient, Real, MathDenseVector> {
    int index;

    explicit MathDenseVectornCoefficient(int i) : index(i) {}
    auto Key() const { return std::tuple(index); }
    VEQTYVString Name() const { return VEQTYVString("MathDenseVectornCoefficient ") + index; }
    double Value(const VEQDynMathDenseVector& v) const { return v[index]; }
    Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<MathDenseVector>&, const Ptr<MathDenseVector>& dv) const {
        return dv[index];
    }
    // Asks the new vector for its component, so that a vector assembled from components yields the
    // component itself and no reading node is added.
    Ptr<Real> Rebuild(const Ptr<MathDenseVector>& v) const { return v[index]; }
};

struct MathDenseVectornVariableCoefficient
    : Rule<eMathDenseVectornVariableCoefficient, Real, MathDenseVector, DAEFormulation> {
    // The enumerator's number serves directly as the index: a selector with the number 1 reads the
    // second component. The vector therefore needs a component for every number that the selector
    // can take.
    static double Value(const VEQDynMathDenseVector& v, TYVDynDAEFormulationEnum selector) { return v[selector]; }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<MathDenseVector>&, const Ptr<DAEFormulation>& selector,
                                const Ptr<MathDenseVector>& dv, const Ptr<DAEFormulation>&) {
        // The selector takes discrete values, so its own derivative is ignored. The derivative
        // vector is read with the same selector and so follows it when it switches.
        return dv[selector];
    }
};

struct MathDenseVectorFromCoefficients : StarRule<eMathDenseVectorFromCoefficients, MathDenseVector, Real> {
    static VEQDynMathDenseVector Value(const VEQDynValues<Real>& components) {
        VEQDynMathDenseVector v(components.Size());
        for (int i = 0; i < v.GetSize(); ++i)
            v[i] = components[i];
        return v;
    }
    static Ptr<MathDenseVector> Derivative(const Ptr<MathDenseVector>& self, std::span<const Ptr<Real>>,
                                           std::span<const Ptr<Real>> components) {
        return CreateStarOperatorNode(self->GetFactory(), MathDenseVectorFromCoefficients(), components);
    }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using DenseVector = VEQDynFunctionPtr<VEQDynMathDenseVectorFunction>;

DenseVector Constant(VEQDynFunctionFactory& factory, const VEQDynMathDenseVector& value) {
    return CreateConstantNode<VEQDynMathDenseVectorFunction>(factory, value);
}
DenseVector MathDenseVector(const VEQTYVArray<Real>& components) {
    // The factory is taken from the first component, which is why an empty list is not allowed
    // here.
    return CreateStarOperatorNode(components[0]->GetFactory(), Operation::MathDenseVectorFromCoefficients(),
                                  std::span<const Real>(components));
}

Real VEQDynMathDenseVectorFunction::operator[](int i) const {
    // Component i was passed as argument i, so it can be returned as it is, and the result then
    // depends on that component alone.
    if (GetOperation() == eMathDenseVectorFromCoefficients) return GetTypedArgument<VEQDynRealFunction>(i);
    return CreateOperatorNode(Operation::MathDenseVectornCoefficient(i), DenseVector::Cast(this));
}
Real VEQDynMathDenseVectorFunction::operator[](
    const VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>& selector) const {
    // There is no shortcut for an assembled vector here: which component counts is known only from
    // the selector's value, so the node has to keep the whole vector as an argument.
    return CreateOperatorNode(Operation::MathDenseVectornVariableCoefficient(), DenseVector::Cast(this), selector);
}
void VEQDynMathDenseVectorFunction::PrintResult(VEQTYVStream& stream) const {
    stream << "DenseVector";
}
