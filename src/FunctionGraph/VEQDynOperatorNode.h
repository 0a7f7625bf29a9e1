#pragma once

#include <array>
#include <new>
#include <span>
#include <tuple>
#include <typeinfo>

#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"
#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/VEQDynTypedFunction.h"
#include "FunctionGraph/VEQDynValueRules.h"

// What an operation is. Only the .cpp files that define operations include this header.
//
// An operation is a structure derived from `Rule<code, Result, Arguments...>`, or from
// `StarRule<code, Result, Argument>` when it takes any number of arguments. Its members, static where they need no
// data:
//
//     Value(a, b, ...)            the value from the arguments' values
//     Derivative(self, a, b, ..., da, db, ...)
//                                 its derivative; at least one of da, db, ... is not zero. Only Booleans do without.
//     Differentiate(self, x)      in place of it: takes the arguments' derivatives by itself; null for zero
//     Rebuild(a, b, ...)          the simplifying function that makes it; without it, rewriting makes the same
//                                 operation over the new arguments
//     Key()                       own data that tells it apart, as a std::tuple of numbers and pointers
//     Name()                      for listings, when it is not that of the operation's code
//     readsOutside                a constant that is there when the value depends on more than the arguments
//
// A star rule's arguments come together: `const VEQDynValues<A>&` for their values, `std::span<const Ptr<A>>` for the
// functions and for their derivatives. Its `Value(values, result)` may write into the last result instead, whose memory
// it then uses again.

namespace Operation {

template <class T>
using Ptr = VEQDynFunctionPtr<T>;

template <VEQDynOperationEnum operation, class R, class... A>
struct Rule {
    static constexpr VEQDynOperationEnum code = operation;
    using Result = R;
    template <template <class, class...> class Node, class Op>
    using NodeOf = Node<Op, A...>;
};

template <VEQDynOperationEnum operation, class R, class A>
struct StarRule {
    static constexpr VEQDynOperationEnum code = operation;
    using Result = R;
    using Argument = A;
};

}  // namespace Operation

/// Values of a star operation's arguments.
template <class A>
class VEQDynValues {
public:
    explicit VEQDynValues(std::span<const VEQDynRef<VEQDynFunction>> functions) : functions_(functions) {}
    int Size() const { return functions_.size(); }
    const typename A::ValueType& operator[](int i) const { return static_cast<const A&>(*functions_[i]).GetResult(); }

private:
    std::span<const VEQDynRef<VEQDynFunction>> functions_;
};

template <class Op>
int CompareOperations(const Op& a, const Op& b) {
    if constexpr (requires { a.Key(); }) {
        return Compare(a.Key(), b.Key());
    } else {
        return 0;
    }
}

template <class Op>
std::uint64_t HashOperation(const Op& op) {
    std::uint64_t hash = CombineHashes(static_cast<std::uint64_t>(Op::code), Op::Result::FunctionType);
    if constexpr (requires { op.Key(); }) hash = CombineHashes(hash, HashValue(op.Key()));
    return hash;
}

template <class Op>
concept VEQDynDifferentiatesArguments = requires(const Op& op, const VEQDynFunctionPtr<typename Op::Result>& self,
                                                 const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) {
    op.Differentiate(self, x);
};

/// What functions of fixed and of any number of arguments share: the operation itself.
template <class Op>
class VEQDynTemplateFunctionBase : public Op::Result {
public:
    const Op& GetOperationData() const { return op_; }
    /// For operations that keep more in here than what tells them apart.
    Op& GetOperationData() { return op_; }

    VEQTYVString GetOperationName() const override {
        if constexpr (requires { op_.Name(); }) {
            return op_.Name();
        } else {
            return Op::Result::GetOperationName();
        }
    }

protected:
    VEQDynTemplateFunctionBase(VEQDynFunctionFactory& factory, const Op& op, VEQDynFunction::ComputeRule compute)
        : Op::Result(factory, Op::code, compute), op_(op) {}

    void Connect(std::span<const VEQDynRef<VEQDynFunction>> arguments) {
        this->SetArguments(arguments.data(), arguments.size());
        if constexpr (requires { Op::readsOutside; }) this->SetReadsOutside();
    }
    VEQDynFunctionPtr<typename Op::Result> Self() const { return VEQDynFunctionPtr<typename Op::Result>::Cast(this); }

    /// The arguments' derivatives; empty when none of them counts.
    std::vector<VEQDynFunctionPtr<VEQDynFunction>> DifferentiateArguments(
        const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
        std::vector<VEQDynFunctionPtr<VEQDynFunction>> derivatives;
        bool depends = false;
        for (int i = 0; i < this->GetNbArguments(); ++i) {
            derivatives.push_back(this->Argument(i).DifferentiateImp(x));
            const bool isCondition = Op::code == eIfThenElse && i == 0;
            depends |= !isCondition && derivatives.back() && !derivatives.back()->IsZero();
        }
        if (!depends) derivatives.clear();
        return derivatives;
    }
    /// With a zero of the argument's shape in place of null.
    template <class A>
    VEQDynFunctionPtr<A> Typed(const VEQDynFunctionPtr<VEQDynFunction>& derivative, int i) const {
        return VEQDynFunctionPtr<A>::Cast(derivative ? derivative : this->Argument(i).CreateZero());
    }

    [[no_unique_address]] Op op_;

private:
    bool DifferentiatesArguments() const override { return VEQDynDifferentiatesArguments<Op>; }
    int CompareOwnData(const VEQDynFunction& other) const override {
        if (typeid(*this) != typeid(other)) return typeid(*this).before(typeid(other)) ? -1 : 1;
        return CompareOperations(op_, static_cast<const VEQDynTemplateFunctionBase&>(other).op_);
    }
};

/// Function with a fixed number of arguments.
template <class Op, class... A>
class VEQDynNAryOperator final : public VEQDynTemplateFunctionBase<Op> {
    using Function = VEQDynFunctionPtr<VEQDynFunction>;
    using Indices = std::index_sequence_for<A...>;

public:
    VEQDynNAryOperator(VEQDynFunctionFactory& factory, const Op& op, const VEQDynFunctionPtr<A>&... arguments)
        : VEQDynTemplateFunctionBase<Op>(factory, op, &Compute),
          arguments_{VEQDynRef<VEQDynFunction>(arguments.GetFunction())...} {
        this->Connect(arguments_);
    }

private:
    static void Compute(const VEQDynFunction& function) {
        const auto& self = static_cast<const VEQDynNAryOperator&>(function);
        [&self]<std::size_t... i>(std::index_sequence<i...>) {
            self.result_ = self.op_.Value(static_cast<const A&>(*self.arguments_[i]).GetResult()...);
        }
        (Indices());
    }

    Function ApplyDerivativeRule(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const override {
        if constexpr (VEQDynDifferentiatesArguments<Op>) {
            return this->op_.Differentiate(this->Self(), x);
        } else {
            const auto derivatives = this->DifferentiateArguments(x);
            return derivatives.empty() ? nullptr : Derive(derivatives, Indices());
        }
    }
    template <std::size_t... i>
    Function Derive(const std::vector<Function>& derivatives, std::index_sequence<i...>) const {
        if constexpr (requires(VEQDynFunctionPtr<A>... f) { this->op_.Derivative(this->Self(), f..., f...); }) {
            return this->op_.Derivative(this->Self(), VEQDynFunctionPtr<A>::Cast(arguments_[i].Get())...,
                                        this->template Typed<A>(derivatives[i], i)...);
        } else {
            static_assert(Op::Result::FunctionType == eBoolean, "the operation has no fitting derivative rule");
            return this->Self();
        }
    }

    Function RewriteImp(VEQDynFunctionRewriter& rewriter) const override { return Rebuild(rewriter, Indices()); }
    template <std::size_t... i>
    Function Rebuild(VEQDynFunctionRewriter& rewriter, std::index_sequence<i...>) const;

    std::array<VEQDynRef<VEQDynFunction>, sizeof...(A)> arguments_;
};

/// Function with any number of arguments of one type.
template <class Op>
class VEQDynStarOperator final : public VEQDynTemplateFunctionBase<Op> {
    using A = typename Op::Argument;
    using Function = VEQDynFunctionPtr<VEQDynFunction>;

public:
    VEQDynStarOperator(VEQDynFunctionFactory& factory, const Op& op, std::span<const VEQDynFunctionPtr<A>> arguments)
        : VEQDynTemplateFunctionBase<Op>(factory, op, &Compute) {
        for (const auto& argument : arguments)
            arguments_.emplace_back(argument.GetFunction());
        this->Connect(arguments_);
    }

private:
    static void Compute(const VEQDynFunction& function) {
        const auto& self = static_cast<const VEQDynStarOperator&>(function);
        const VEQDynValues<A> values(self.arguments_);
        if constexpr (requires { self.op_.Value(values, self.result_); }) {
            self.op_.Value(values, self.result_);
        } else {
            self.result_ = self.op_.Value(values);
        }
    }
    Function ApplyDerivativeRule(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const override {
        if constexpr (VEQDynDifferentiatesArguments<Op>) {
            return this->op_.Differentiate(this->Self(), x);
        } else {
            const auto derivatives = this->DifferentiateArguments(x);
            if (derivatives.empty()) return nullptr;
            std::vector<VEQDynFunctionPtr<A>> arguments, typed;
            for (std::size_t i = 0; i < arguments_.size(); ++i) {
                arguments.push_back(VEQDynFunctionPtr<A>::Cast(arguments_[i].Get()));
                typed.push_back(this->template Typed<A>(derivatives[i], i));
            }
            return this->op_.Derivative(this->Self(), std::span<const VEQDynFunctionPtr<A>>(arguments),
                                        std::span<const VEQDynFunctionPtr<A>>(typed));
        }
    }
    Function RewriteImp(VEQDynFunctionRewriter& rewriter) const override;

    std::vector<VEQDynRef<VEQDynFunction>> arguments_;
};

/// Constant of the value type T.
template <class T>
class VEQDynConstantFunction final : public T {
public:
    VEQDynConstantFunction(VEQDynFunctionFactory& factory, const typename T::ValueType& value)
        : T(factory, eConstant, nullptr) {
        this->result_ = value;
        this->SetLeaf(true);
    }

private:
    VEQDynFunctionPtr<VEQDynFunction> ApplyDerivativeRule(
        const VEQDynFunctionPtr<VEQDynRealVariableFunction>&) const override {
        return nullptr;
    }
    VEQDynFunctionPtr<VEQDynFunction> RewriteImp(VEQDynFunctionRewriter&) const override {
        return VEQDynFunctionPtr<VEQDynFunction>::Cast(this);
    }
    int CompareOwnData(const VEQDynFunction& other) const override {
        if (typeid(*this) != typeid(other)) return typeid(*this).before(typeid(other)) ? -1 : 1;
        return Compare(this->result_, static_cast<const VEQDynConstantFunction&>(other).result_);
    }
};

/// Makes a function of the given class and lets the factory take it in.
template <class Node, class... Arguments>
VEQDynFunctionPtr<Node> InsertNode(VEQDynFunctionFactory& factory, std::uint64_t hash, const Arguments&... arguments) {
    auto node = VEQDynRef<Node>::Adopt(new (factory.GetMemAllocator()) Node(factory, arguments...));
    if (!node) throw std::bad_alloc();
    factory.Insert(*node, hash);
    return VEQDynFunctionPtr<Node>(node.Get());
}

/// A variable of the given class; each call makes another one.
template <class Node, class... Arguments>
VEQDynFunctionPtr<Node> CreateVariableNode(VEQDynFunctionFactory& factory, const Arguments&... arguments) {
    return InsertNode<Node>(factory, HashValue(factory.GetUniqueID()), arguments...);
}

/// The constant of this value: an equal one that exists, or a new one.
template <class T>
VEQDynFunctionPtr<T> CreateConstantNode(VEQDynFunctionFactory& factory, const typename T::ValueType& value) {
    using Node = VEQDynConstantFunction<T>;
    const std::uint64_t hash = CombineHashes(CombineHashes(eConstant, T::FunctionType), HashValue(value));
    VEQDynFunction* known = factory.Find(hash, [&](const VEQDynFunction& f) {
        return typeid(f) == typeid(Node) && Compare(static_cast<const Node&>(f).GetResult(), value) == 0;
    });
    return known ? VEQDynFunctionPtr<T>::Cast(known) : InsertNode<Node>(factory, hash, value);
}

/// The function of this operation over these arguments, which `getArgument` gives by place: an equal one that exists,
/// or a new one, made from the last parameters.
template <class Node, class Op, class GetArgument, class... Parameters>
VEQDynFunctionPtr<typename Op::Result> FindOrInsertNode(VEQDynFunctionFactory& factory, const Op& op,
                                                        std::size_t nbArguments, GetArgument getArgument,
                                                        const Parameters&... parameters) {
    std::uint64_t hash = HashOperation(op);
    for (std::size_t i = 0; i < nbArguments; ++i)
        hash = CombineHashes(hash, static_cast<std::uint64_t>(getArgument(i)->GetIdx()));
    VEQDynFunction* known = factory.Find(hash, [&](const VEQDynFunction& f) {
        if (typeid(f) != typeid(Node) || f.GetNbArguments() != static_cast<int>(nbArguments)) return false;
        for (std::size_t i = 0; i < nbArguments; ++i) {
            if (&f.Argument(i) != getArgument(i)) return false;
        }
        return CompareOperations(static_cast<const Node&>(f).GetOperationData(), op) == 0;
    });
    if (known) return VEQDynFunctionPtr<typename Op::Result>::Cast(known);
    return InsertNode<Node>(factory, hash, op, parameters...);
}

template <class Op, class... Handles>
VEQDynFunctionPtr<typename Op::Result> CreateOperatorNode(const Op& op, const Handles&... arguments) {
    using Node = typename Op::template NodeOf<VEQDynNAryOperator, Op>;
    VEQDynFunction* const functions[] = {arguments.GetFunction()...};
    return FindOrInsertNode<Node>(
        functions[0]->GetFactory(), op, sizeof...(Handles), [&](std::size_t i) { return functions[i]; }, arguments...);
}

/// The same for any number of arguments.
template <class Op>
VEQDynFunctionPtr<typename Op::Result> CreateStarOperatorNode(
    VEQDynFunctionFactory& factory, const Op& op, std::span<const VEQDynFunctionPtr<typename Op::Argument>> arguments) {
    return FindOrInsertNode<VEQDynStarOperator<Op>>(
        factory, op, arguments.size(), [&](std::size_t i) { return arguments[i].GetFunction(); }, arguments);
}

template <class Op, class... A>
template <std::size_t... i>
VEQDynFunctionPtr<VEQDynFunction> VEQDynNAryOperator<Op, A...>::Rebuild(VEQDynFunctionRewriter& rewriter,
                                                                        std::index_sequence<i...>) const {
    std::array<Function, sizeof...(A)> arguments;
    for (int k = static_cast<int>(sizeof...(A)) - 1; k >= 0; --k)
        arguments[k] = rewriter.RewriteArgument(this->GetArgument(k));
    Function rebuilt;
    if constexpr (requires(VEQDynFunctionPtr<A>... f) { this->op_.Rebuild(f...); }) {
        rebuilt = this->op_.Rebuild(VEQDynFunctionPtr<A>::Cast(arguments[i])...);
        if (rebuilt.GetFunction() != this) rebuilt = rewriter.RewriteRebuilt(rebuilt);
    } else {
        rebuilt = CreateOperatorNode(this->op_, VEQDynFunctionPtr<A>::Cast(arguments[i])...);
    }
    this->KeepName(*rebuilt);
    return rebuilt;
}

template <class Op>
VEQDynFunctionPtr<VEQDynFunction> VEQDynStarOperator<Op>::RewriteImp(VEQDynFunctionRewriter& rewriter) const {
    std::vector<VEQDynFunctionPtr<A>> arguments;
    for (int i = 0; i < this->GetNbArguments(); ++i)
        arguments.push_back(VEQDynFunctionPtr<A>::Cast(rewriter.RewriteArgument(this->GetArgument(i))));
    const auto rebuilt =
        CreateStarOperatorNode(this->GetFactory(), this->op_, std::span<const VEQDynFunctionPtr<A>>(arguments));
    rebuilt->SetName(this->GetName());  // that of the operation when none was given
    return rebuilt;
}
