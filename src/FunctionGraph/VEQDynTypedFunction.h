#pragma once

#include "FunctionGraph/VEQDynFunction.h"
#include "FunctionGraph/VEQDynValueRules.h"

/// A function with a value: base of every value type's class, which passes itself, its value class and its code.
/// The type's .cpp includes `VEQDynBasicOperations.h` and instantiates this template.
template <class Self, class Value, VEQDynFunctionTypeEnum type>
class VEQDynTypedFunction : public VEQDynFunction {
public:
    using TypedFunction = Self;  // also of a variable
    using ValueType = Value;
    static constexpr VEQDynFunctionTypeEnum FunctionType = type;

    /// The value as last computed.
    const Value& GetResult() const { return result_; }
    /// The value for the variables as they are now. The reference stays valid while the function lives.
    const Value& GetCurrentResult() const {
        UpdateResult();
        return result_;
    }

    // The operations of the base, with their type.
    VEQDynFunctionPtr<Self> CreateZero() const { return Typed(VEQDynFunction::CreateZero()); }
    VEQDynFunctionPtr<Self> CreateOne() const { return Typed(VEQDynFunction::CreateOne()); }
    VEQDynFunctionPtr<Self> CreateConstant() const { return Typed(VEQDynFunction::CreateConstant()); }
    VEQDynFunctionPtr<Self> Rewrite(VEQDynFunctionRewriter& rewriter) const {
        return Typed(VEQDynFunction::Rewrite(rewriter));
    }
    VEQDynFunctionPtr<Self> GetDerivative(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
        return Typed(VEQDynFunction::GetDerivative(x));
    }
    /// Gives the derivative no name.
    VEQDynFunctionPtr<Self> Differentiate(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const;

    void PrintResult(VEQTYVStream& stream) const override;
    VEQDynFunctionPtr<VEQDynFunction> CreateBasicNode(VEQDynOperationEnum operation, VEQDynFunction* other,
                                                      VEQDynFunction* condition) override;

protected:
    VEQDynTypedFunction(VEQDynFunctionFactory& factory, VEQDynOperationEnum operation, ComputeRule compute)
        : VEQDynFunction(factory, type, operation, compute) {}

    mutable Value result_{};

private:
    static VEQDynFunctionPtr<Self> Typed(const VEQDynFunctionPtr<VEQDynFunction>& function) {
        return VEQDynFunctionPtr<Self>::Cast(function);
    }

    bool ResultIsZero() const override;
    bool ResultIsOne() const override;
    VEQDynFunctionPtr<VEQDynFunction> DoCreateZero() const override;
    VEQDynFunctionPtr<VEQDynFunction> DoCreateOne() const override;
    VEQDynFunctionPtr<VEQDynFunction> DoCreateConstant() const override;
};

/// Variable of the value type T. Every variable is a function of its own, whatever its value.
template <class T>
class VEQDynVariableFunction : public T {
public:
    VEQDynVariableFunction(VEQDynFunctionFactory& factory, const typename T::ValueType& value)
        : T(factory, eVariable, nullptr) {
        this->result_ = value;
        this->SetLeaf(false);
    }

    /// Sets the value. When it is another one, everything that depends on the variable is out of date.
    void SetResult(const typename T::ValueType& value) {
        if (Compare(value, this->result_) == 0) return;
        this->result_ = value;
        this->IncrementFactoryState();
    }

    VEQTYVString GetOperationName() const override { return "RealVariable"; }

private:
    VEQDynFunctionPtr<VEQDynFunction> ApplyDerivativeRule(
        const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const override {
        return x.GetFunction() == this ? VEQDynFunctionPtr<VEQDynFunction>(this->CreateOne()) : nullptr;
    }
    VEQDynFunctionPtr<VEQDynFunction> RewriteImp(VEQDynFunctionRewriter&) const override {
        return VEQDynFunctionPtr<VEQDynFunction>::Cast(this);
    }
    int CompareOwnData(const VEQDynFunction& other) const override { return this->GetIdx() - other.GetIdx(); }
};
