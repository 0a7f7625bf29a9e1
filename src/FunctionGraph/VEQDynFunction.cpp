/*
 * Holds what functions of all value types have in common: arguments, names, results, derivatives,
 * visits and comparison. A change raises the state counter of the factory; `UpdateResult` checks
 * against it and asks the factory for an update, and `Refresh` recomputes a function only if an
 * argument in use has changed or it reads from outside. Derivatives are stored in each function by
 * variable and used again. Each function holds a reference to its factory, which therefore
 * outlives it.
 */
#include "FunctionGraph/VEQDynFunction.h"

#include <algorithm>
#include <set>

#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/Values/VEQDynBooleanFunction.h"
#include "FunctionGraph/Values/VEQDynRealFunction.h"

VEQDynFunction::VEQDynFunction(VEQDynFunctionFactory& factory, VEQDynFunctionTypeEnum type,
                               VEQDynOperationEnum operation, ComputeRule compute)
    : VEQDynAddRefClass(factory.GetMemAllocator()),
      factory_(factory),
      type_(type),
      operation_(operation),
      compute_(compute),
      isChoice_(operation == eIfThenElse) {
    factory.AddRef();
}

VEQDynFunction::~VEQDynFunction() {
    factory_.Release();
}

void VEQDynFunction::Release() {
    if (GetNbRef() > 1) {
        VEQDynAddRefClass::Release();
    } else {
        // The last reference is not dropped here but left to the factory, which finds the count
        // still at one.
        factory_.Destroy(*this);
    }
}

void VEQDynFunction::SetArguments(const VEQDynRef<VEQDynFunction>* arguments, int count) {
    // The array is not copied, so it must live as long as the function uses it.
    arguments_ = arguments;
    nbArguments_ = count;
    isConstant_ = std::all_of(arguments, arguments + count, [](const auto& f) { return f->isConstant_; });
    // A function of constants counts as a leaf, so that differentiation does not descend into it.
    isLeaf_ = isConstant_;
    for (int i = 0; i < count; ++i)
        variables_ |= arguments[i]->variables_;
}

void VEQDynFunction::SetLeaf(bool isConstant) {
    isLeaf_ = true;
    isConstant_ = isConstant;
}

// Call this after `SetArguments`, which would set the constant and leaf flags anew.
void VEQDynFunction::SetReadsOutside() {
    readsOutside_ = true;
    variables_ = ~std::uint64_t{0};  // as good as a dependence on every variable
    isConstant_ = isLeaf_ = false;
}

void VEQDynFunction::KeepName(VEQDynFunction& successor) const {
    if (!successor.GetNameSetByUser()) successor.SetName(name_);
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::TryOwnRule(VEQDynOperationEnum, VEQDynFunction*) {
    return nullptr;
}

void VEQDynFunction::IncrementFactoryState() {
    // The counter goes up first: from state 7 it becomes 8 and so does `changed_`, and a user last
    // refreshed at 7 sees 8 > 7 and recomputes.
    factory_.IncrementState();
    changed_ = factory_.GetState();
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::GetArgument(int i) const {
    if (nbArguments_ == 0) return nullptr;
    // An index out of range is moved to the nearest argument: of two arguments, 5 gives the second
    // and −1 the first.
    return VEQDynFunctionPtr<VEQDynFunction>(&Argument(std::clamp(i, 0, nbArguments_ - 1)));
}

VEQTYVString VEQDynFunction::GetName() const {
    return name_.IsEmpty() ? GetOperationName() : name_;
}

void VEQDynFunction::SetName(const VEQTYVString& name) {
    if (!name.IsEmpty() && !isZero_ && !isOne_) name_ = name;
}

VEQTYVString VEQDynFunction::GetOperationName() const {
    return TYVDynGetStringVEQDynOperationEnum(operation_) + 1;  // without the e
}

void VEQDynFunction::UpdateResult() const {
    if (IsStale(factory_.GetState())) factory_.Update(const_cast<VEQDynFunction&>(*this));
}

void VEQDynFunction::Refresh(std::int64_t state) const {
    // Needs arguments that are up to date themselves. For a function last refreshed at state 5, an
    // argument that changed at 7 forces a new result, one that changed at 4 does not.
    const auto hasChanged = [this](int i) { return Argument(i).changed_ > state_; };
    bool mustCompute = readsOutside_;
    if (isChoice_) {
        const bool condition = static_cast<const VEQDynBooleanFunction&>(Argument(0)).GetResult();
        // Only the branch in force counts. A change in the other one can be passed over, since
        // switching to it later means that the condition has changed, which forces a new result.
        mustCompute |= hasChanged(0) || hasChanged(condition ? 1 : 2);
    } else {
        for (int i = 0; i < nbArguments_ && !mustCompute; ++i)
            mustCompute = hasChanged(i);
    }
    if (mustCompute) {
        ComputeResult();
        changed_ = state;
    }
    // Set also when nothing was computed; `changed_` then stays as it was, so the users of this
    // function need not recompute because of it.
    state_ = state;
}

const VEQDynFunction::Derivative* VEQDynFunction::FindDerivative(const VEQDynFunction& x) const {
    // Derivatives are mostly taken for one variable after the other.
    if (!derivatives_.empty() && derivatives_.back().variable == x.index_) return &derivatives_.back();
    // Relies on `derivatives_` being sorted by variable index. The pointer returned holds only
    // until the next insertion.
    const auto found = std::lower_bound(derivatives_.begin(), derivatives_.end(), x.index_,
                                        [](const Derivative& d, int variable) { return d.variable < variable; });
    return found != derivatives_.end() && found->variable == x.index_ ? &*found : nullptr;
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::GetDerivative(
    const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
    const Derivative* known = FindDerivative(*x);
    return VEQDynFunctionPtr<VEQDynFunction>(known ? known->derivative.Get() : nullptr);
}

// False can also mean that the derivative has not been taken yet; a stored null counts as zero.
bool VEQDynFunction::IsZeroDerivative(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
    const Derivative* known = FindDerivative(*x);
    return known && (!known->derivative || known->derivative->isZero_);
}

void VEQDynFunction::SetDerivative(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x,
                                   const VEQDynFunctionPtr<VEQDynFunction>& derivative) const {
    const VEQDynRef<VEQDynFunction> reference(derivative.GetFunction());
    if (const Derivative* known = FindDerivative(*x)) {
        const_cast<Derivative*>(known)->derivative = reference;
        return;
    }
    const int variable = x->GetIdx();
    // Keeps the order by variable that the search needs: with entries for 3 and 9, variable 5 goes
    // between them.
    const auto found = std::upper_bound(derivatives_.begin(), derivatives_.end(), variable,
                                        [](int index, const Derivative& d) { return index < d.variable; });
    derivatives_.insert(found, Derivative{variable, reference});
}

void VEQDynFunction::ResetDerivative() const {
    derivatives_.clear();
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::DifferentiateImp(
    const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
    if (const Derivative* known = FindDerivative(*x)) {
        return VEQDynFunctionPtr<VEQDynFunction>(known->derivative.Get());
    }
    // Null stands for zero here, and the callers turn it into a zero node.
    if (!MayDependOn(*x)) return nullptr;
    if (isLeaf_) {
        SetDerivative(x, ApplyDerivativeRule(x));
        return GetDerivative(x);
    }
    // Collects the functions below this one that still lack the derivative. Leaves, functions that
    // do not depend on x and those already done are passed over, and a function that
    // differentiates its arguments itself is not searched further.
    const std::vector<VEQDynFunction*> open = factory_.Collect(
        {const_cast<VEQDynFunction*>(this)}, [&x](const VEQDynFunction& function, const VEQDynFunction& argument) {
            return !function.DifferentiatesArguments() && !argument.isLeaf_ && argument.MayDependOn(*x) &&
                   !argument.FindDerivative(*x);
        });
    for (VEQDynFunction* function : open) {
        // Asked again because a rule applied earlier in the loop may have stored this derivative
        // meanwhile.
        if (!function->FindDerivative(*x)) function->SetDerivative(x, function->ApplyDerivativeRule(x));
    }
    return GetDerivative(x);
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::Differentiate(
    const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
    VEQDynFunctionPtr<VEQDynFunction> derivative = DifferentiateImp(x);
    if (!derivative) {
        derivative = CreateZero();
        SetDerivative(x, derivative);
    } else if (GetNameSetByUser() && !derivative->GetNameSetByUser() && !derivative->IsConstant()) {
        derivative->SetName("d(" + GetName() + ")/d(" + x->GetName() + ")");
    }
    return derivative;
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::Rewrite(VEQDynFunctionRewriter& rewriter) const {
    return RewriteImp(rewriter);
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::CreateZero() const {
    return DoCreateZero();
}
VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::CreateOne() const {
    return DoCreateOne();
}
VEQDynFunctionPtr<VEQDynFunction> VEQDynFunction::CreateConstant() const {
    return DoCreateConstant();
}

// Goes depth first with a path of its own instead of recursion, so that a deep graph does not use
// up the call stack. The visit of the root ends last and gives the result. A shared function is
// entered once for each use, unless `PreVisit` returns true and so skips it.
bool VEQDynFunction::Accept(VEQDynFunctionVisitor& visitor) {
    struct Visit {
        VEQDynFunction* function;
        int nextArgument;
    };
    std::vector<Visit> path;
    bool result = false;  // of the visit that ended last
    const auto enter = [&](VEQDynFunction& function) {
        if (visitor.PreVisit(function)) {
            result = true;
        } else if (function.nbArguments_ == 0) {
            result = visitor.VisitLeaf(function);
        } else {
            visitor.Visit(function);
            // If the visitor declines the arguments, the counter starts at the end and `EndVisit`
            // follows at once.
            path.push_back({&function, visitor.VisitArguments(function) ? 0 : function.nbArguments_});
        }
    };
    enter(*this);
    while (!path.empty()) {
        Visit& visit = path.back();
        if (visit.nextArgument < visit.function->nbArguments_) {
            // The counter is raised before `enter` runs, because `enter` may grow `path` and leave
            // `visit` dangling.
            enter(visit.function->Argument(visit.nextArgument++));
        } else {
            result = visitor.EndVisit(*visit.function);
            path.pop_back();
        }
    }
    return result;
}

bool operator==(const VEQDynFunction& a, const VEQDynFunction& b) {
    // Within one factory identity decides; functions of two factories are compared by structure.
    if (&a.factory_ == &b.factory_) return &a == &b;
    using Pair = std::pair<const VEQDynFunction*, const VEQDynFunction*>;
    std::vector<Pair> open{{&a, &b}};
    std::set<Pair> seen(open.begin(), open.end());
    while (!open.empty()) {
        const auto [f, g] = open.back();
        open.pop_back();
        if (f->type_ != g->type_ || f->operation_ != g->operation_ || f->nbArguments_ != g->nbArguments_ ||
            f->CompareOwnData(*g) != 0) {
            return false;
        }
        for (int i = 0; i < f->nbArguments_; ++i) {
            const Pair arguments(&f->Argument(i), &g->Argument(i));
            // Each pair is compared once, which keeps a graph with many shared arguments from
            // being walked again for every path.
            if (seen.insert(arguments).second) open.push_back(arguments);
        }
    }
    return true;
}

bool operator<(const VEQDynFunction& a, const VEQDynFunction& b) {
    if (a.type_ != b.type_) return a.type_ < b.type_;
    if (a.operation_ != b.operation_) return a.operation_ < b.operation_;
    if (a.nbArguments_ != b.nbArguments_) return a.nbArguments_ < b.nbArguments_;
    for (int i = 0; i < a.nbArguments_; ++i) {
        // Arguments are compared by index and not looked into: of two sums of the same type, the
        // one of F3 and F8 comes before the one of F3 and F9.
        if (a.Argument(i).index_ != b.Argument(i).index_) return a.Argument(i).index_ < b.Argument(i).index_;
    }
    return a.CompareOwnData(b) < 0;
}
