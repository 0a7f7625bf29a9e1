#pragma once

#include <cstdint>
#include <vector>

#include <TYVDynamics/VEQTYVString.h>

#include "Frame/VEQDynAddRefClass.h"
#include "Frame/VEQDynRef.h"
#include "FunctionGraph/VEQDynFunctionEnumerations.h"

// The function graph
// ==================
// The equations of motion are written as expressions: typed functions of real variables that evaluate, differentiate
// and simplify themselves. `VEQDynFunctions.h` declares every operator; with it an equation reads as on paper:
//
//     auto q = CreateVariable(factory, 0.3, TYVDynDim_Angle);
//     auto energy = 0.5 * inertia * w * w + mass * g * (1.0 - cos(q));
//     auto moment = energy->Differentiate(q);
//     q->SetResult(0.4);
//     double now = moment->GetCurrentResult();
//
// How a function lives. An operator looks in the factory for an equal function (same operation, same arguments, same
// own data) and makes a new one only when there is none: equal expressions are one object, so identity is equality.
// A function knows its arguments, never its users, and its index is larger than theirs: ascending index is always a
// valid order of evaluation. It lives as long as handles or other functions refer to it. Derivatives are kept in the
// function they belong to, and some of them refer back to it (√, tan, norm): `VEQDynFunctionFactory::ClearCache` must
// be called before the factory is let go, or such circles stay.
//
// How it gets its value. A function computes its value when it is made. `SetResult` of a variable moves the factory's
// evaluation state on; `GetCurrentResult` then recomputes what depends on changed variables, and nothing else. Nothing
// recurses, so sums of any length are safe. To read many functions again and again, put them in a
// `VEQDynEvaluationList`.
//
// How to rewrite it. A `VEQDynFunctionRewriter` puts functions in the place of others and rebuilds what lies above:
// `VEQDynSubstituteFunctionRewriter` those that it is told, `VEQDynHighLevelFunctionRewriter` writes placements and
// inertias with matrices and vectors, and `VEQDynFunctionExpander` writes these with numbers.
//
// How to look at it. `Write` and `<<` write an expression, `StreamGraph` draws the graph; `FunctionDumps.h` has more.
//
// How to add an operation. Write one structure beside the value type it belongs to (`VEQDynRealFunction.cpp` has
// short ones), and a function that makes it:
//
//     struct Sin : Rule<eSin, Real, Real> {                       // code, result, arguments
//         static double Value(double x) { return std::sin(x); }
//         static Ptr<Real> Derivative(const Ptr<Real>& self, const Ptr<Real>& x, const Ptr<Real>& dx) {
//             return dx * cos(x);
//         }
//     };
//     Ptr<Real> sin(const Ptr<Real>& x) { return CreateOperatorNode(Operation::Sin(), x); }
//
// `VEQDynOperatorNode.h` tells what else a structure may say: own data, simplifying rebuild, any number of arguments.
//
// How to add a value type. `VEQDynValueRules.h` lists the few free functions that its value class needs (zero, one,
// order, hash). Derive the type's class from `VEQDynTypedFunction` and instantiate that template in the class's .cpp,
// which includes `VEQDynBasicOperations.h`; `VEQDynPlacementFunction` shows all of it. The tables at the top of
// `VEQDynFunctions.h` say what can be added, negated and multiplied with what.

class VEQDynBooleanFunction;
class VEQDynFunction;
class VEQDynFunctionFactory;
class VEQDynFunctionRewriter;
class VEQDynFunctionVisitor;
class VEQDynRealVariableFunction;
class VEQTYVStream;
template <class T>
class VEQDynFunctionPtr;

/// A function of the graph, whatever its value type. See above; `VEQDynTypedFunction` adds the value.
class VEQDynFunction : public VEQDynAddRefClass {
public:
    void AddRef() final { VEQDynAddRefClass::AddRef(); }
    void Release() final;

    VEQDynFunctionFactory& GetFactory() const { return factory_; }
    /// Larger than the index of every argument.
    int GetIdx() const { return index_; }
    VEQDynFunctionTypeEnum GetType() const { return type_; }
    VEQDynOperationEnum GetOperation() const { return operation_; }
    int GetNbArguments() const { return nbArguments_; }
    /// Null for a constant or variable; the last argument when i is too large.
    VEQDynFunctionPtr<VEQDynFunction> GetArgument(int i) const;
    template <class T>
    VEQDynFunctionPtr<T> GetTypedArgument(int i) const;
    /// The argument without a reference, for walks through the graph.
    VEQDynFunction& Argument(int i) const { return *arguments_[i]; }

    /// The value can never change.
    bool IsConstant() const { return isConstant_; }
    /// Constant, and exactly the zero or the one of its type.
    bool IsZero() const { return isZero_; }
    bool IsOne() const { return isOne_; }
    /// May answer true for an independent function, never false for a dependent one.
    bool MayDependOn(const VEQDynFunction& variable) const { return (variables_ & variable.variables_) != 0; }

    /// Given name, or the operation's when there is none.
    VEQTYVString GetName() const;
    bool GetNameSetByUser() const { return !name_.IsEmpty(); }
    /// Ignored for an empty name and for the constants zero and one, which are shared by everybody.
    void SetName(const VEQTYVString& name);
    virtual VEQTYVString GetOperationName() const;

    /// Value from the arguments' values as they stand.
    void ComputeResult() const {
        if (compute_) compute_(*this);
    }
    /// Brings the value up to date with the variables.
    void UpdateResult() const;
    virtual void PrintResult(VEQTYVStream& stream) const = 0;

    // Texts for diagnostics, with the values as they stand.

    /// The expression as one would type it. Operations that have no such form are left out.
    void Write(VEQTYVStream& stream, bool parenthesise) const;
    /// The expression by the names of its operations: "Sum(a(1), b(2) Opposite(c(3)))". Sums of sums and products of
    /// products are written as one list of terms.
    friend VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynFunction& f);
    /// The value; "ZERO" and "ONE" stand for those of vectors and matrices.
    VEQTYVStream& StreamResultOnly(VEQTYVStream& stream) const;
    /// Draws the graph below in the language of Graphviz.
    void StreamGraph(VEQTYVStream& stream) const;

    /// Derivative with respect to a variable; the zero constant when it does not depend on it. The derivative of a
    /// named function is named "d(f)/d(x)".
    VEQDynFunctionPtr<VEQDynFunction> Differentiate(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const;
    /// The same without names, and null for a zero derivative.
    VEQDynFunctionPtr<VEQDynFunction> DifferentiateImp(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const;
    /// Derivative that has been taken before; null when it has not, or when it is zero. Derivatives for all variables
    /// are kept until `ClearCache`.
    VEQDynFunctionPtr<VEQDynFunction> GetDerivative(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const;
    bool IsZeroDerivative(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const;
    /// Null for zero.
    void SetDerivative(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x,
                       const VEQDynFunctionPtr<VEQDynFunction>& derivative) const;
    void ResetDerivative() const;

    /// The function rebuilt over its rewritten arguments.
    VEQDynFunctionPtr<VEQDynFunction> Rewrite(VEQDynFunctionRewriter& rewriter) const;

    /// Constants of this type and shape, and one of the value as it stands.
    VEQDynFunctionPtr<VEQDynFunction> CreateZero() const;
    VEQDynFunctionPtr<VEQDynFunction> CreateOne() const;
    VEQDynFunctionPtr<VEQDynFunction> CreateConstant() const;

    /// The plain function of a basic operation between this and another one; null when their types have none. This one
    /// is the right factor of a product and the first operand of everything else. The simplifying operators end here.
    virtual VEQDynFunctionPtr<VEQDynFunction> CreateBasicNode(VEQDynOperationEnum operation, VEQDynFunction* other,
                                                              VEQDynFunction* condition) = 0;
    /// Simplifications of this value type for products, sums and transposes that come before the common ones; null when
    /// none applies. This one is the first operand.
    virtual VEQDynFunctionPtr<VEQDynFunction> TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction* second);

    /// Walks the graph below, an argument once for each of its users. Returns the visitor's last answer for this one.
    bool Accept(VEQDynFunctionVisitor& visitor);

    /// Same expression, also when the functions belong to two factories.
    friend bool operator==(const VEQDynFunction& a, const VEQDynFunction& b);
    /// Order by type, operation, arguments and own data, for listings.
    friend bool operator<(const VEQDynFunction& a, const VEQDynFunction& b);

protected:
    /// Computes the value of a function; null for constants and variables. A pointer, not a virtual function, because
    /// it then lies beside what it works on.
    using ComputeRule = void (*)(const VEQDynFunction& function);

    VEQDynFunction(VEQDynFunctionFactory& factory, VEQDynFunctionTypeEnum type, VEQDynOperationEnum operation,
                   ComputeRule compute);
    ~VEQDynFunction() override;

    /// Called once by a node's constructor; the handles stay where they are.
    void SetArguments(const VEQDynRef<VEQDynFunction>* arguments, int count);
    /// Marks a constant or a variable.
    void SetLeaf(bool isConstant);
    /// The value depends on more than the arguments, so it is recomputed in every evaluation state.
    void SetReadsOutside();
    /// A variable has another value: what depends on it is out of date.
    void IncrementFactoryState();
    /// Hands the given name on to the function that takes this one's place.
    void KeepName(VEQDynFunction& successor) const;

private:
    friend class VEQDynEvaluationList;
    friend class VEQDynFunctionFactory;

    struct Derivative {
        int variable;                          // index
        VEQDynRef<VEQDynFunction> derivative;  // null for zero
    };

    virtual bool ResultIsZero() const = 0;
    virtual bool ResultIsOne() const = 0;
    virtual VEQDynFunctionPtr<VEQDynFunction> DoCreateZero() const = 0;
    virtual VEQDynFunctionPtr<VEQDynFunction> DoCreateOne() const = 0;
    virtual VEQDynFunctionPtr<VEQDynFunction> DoCreateConstant() const = 0;
    /// Derivative by the operation's rule, when those of the arguments are known; null for zero.
    virtual VEQDynFunctionPtr<VEQDynFunction> ApplyDerivativeRule(
        const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const = 0;
    /// The rule takes the derivatives of arguments that it needs by itself.
    virtual bool DifferentiatesArguments() const { return false; }
    virtual VEQDynFunctionPtr<VEQDynFunction> RewriteImp(VEQDynFunctionRewriter& rewriter) const = 0;
    /// Order of the data that are no arguments, between two functions of one operation.
    virtual int CompareOwnData(const VEQDynFunction& other) const = 0;

    /// The value, with another name for that of a number.
    VEQTYVStream& StreamResult(VEQTYVStream& stream, const VEQTYVString& name) const;
    const Derivative* FindDerivative(const VEQDynFunction& x) const;
    bool IsStale(std::int64_t state) const { return state_ != state && !isLeaf_; }
    /// Computes the value when an argument, all of which are up to date, has changed since the last time.
    void Refresh(std::int64_t state) const;

    VEQDynFunctionFactory& factory_;  // holds a reference
    VEQDynFunctionTypeEnum type_;
    VEQDynOperationEnum operation_;
    int index_ = -1;  // until the factory has taken it in
    int mark_ = 0;    // last walk that came past
    std::uint64_t hash_ = 0;
    std::uint64_t variables_ = 0;     // a bit for each variable below; variables share bits when there are more than 64
    VEQDynFunction* next_ = nullptr;  // in the factory's hash table
    mutable std::vector<Derivative> derivatives_;
    VEQTYVString name_;
    bool isConstant_ = false;
    bool isZero_ = false;
    bool isOne_ = false;

    // What evaluation reads stands last, beside the value and the arguments of the derived classes.
    const ComputeRule compute_;
    const VEQDynRef<VEQDynFunction>* arguments_ = nullptr;
    int nbArguments_ = 0;
    bool isLeaf_ = false;  // constant or variable: always up to date
    bool isChoice_ = false;
    bool readsOutside_ = false;
    mutable std::int64_t state_ = 0;    // evaluation state for which the value holds
    mutable std::int64_t changed_ = 0;  // state in which it changed last
};

/// Follows `Accept` through the graph. Every operation gets the function itself, which tells its type and operation.
class VEQDynFunctionVisitor {
public:
    virtual ~VEQDynFunctionVisitor() = default;
    /// Asked first; true ends the visit of this function.
    virtual bool PreVisit(VEQDynFunction& function) = 0;
    virtual void Visit(VEQDynFunction& function) = 0;
    /// Whether to go on to the arguments.
    virtual bool VisitArguments(VEQDynFunction& function) = 0;
    virtual bool EndVisit(VEQDynFunction& function) = 0;
    /// Constants and variables.
    virtual bool VisitLeaf(VEQDynFunction& function) = 0;
};

#include "FunctionGraph/VEQDynFunctionPtr.h"

template <class T>
VEQDynFunctionPtr<T> VEQDynFunction::GetTypedArgument(int i) const {
    return VEQDynFunctionPtr<T>::Cast(GetArgument(i).GetFunction());
}
