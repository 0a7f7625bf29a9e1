#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "FunctionGraph/VEQDynFunction.h"
#include "Support/VEQTYVArray.h"

class VEQDynInputForExpression;
class VEQDynRealFunction;
class VEQDynImplClass;
class VEQKJVariable;
template <class T>
class VEQDynVariableFunction;

/// Holds the functions of one graph and sees to it that equal expressions are one function. Its functions keep it
/// alive. Call `ClearCache` before letting it go: derivatives that refer to their own function are freed by nothing
/// else. One thread at a time.
class VEQDynFunctionFactory final : public VEQDynAddRefClass {
public:
    using Functions = VEQTYVArray<VEQDynFunctionPtr<VEQDynFunction>>;
    using FunctionSet = std::unordered_set<const VEQDynFunction*>;
    /// From an argument to each function that uses it.
    using ReverseMapping = std::unordered_multimap<const VEQDynFunction*, VEQDynFunction*>;

    explicit VEQDynFunctionFactory(VEQMemAllocator& allocator) : VEQDynAddRefClass(allocator) {}
    VEQDynFunctionFactory(VEQMemAllocator& allocator, VEQDynImplClass& solver)
        : VEQDynAddRefClass(allocator), solver_(&solver) {}

    VEQDynImplClass& GetSolver() const { return *solver_; }
    /// Index that the next function gets.
    int GetUniqueID() const { return nextIndex_; }
    int GetNbFunctions() const { return nbFunctions_; }

    /// Grows with every change of a variable; what was computed for an earlier state is checked when it is next read.
    std::int64_t GetState() const { return state_; }
    void IncrementState() { ++state_; }

    /// Whether sums take out a common factor: x y + x z = x (y + z).
    bool GetAutoFactoriseSum() const { return autoFactoriseSum_; }
    void SetAutoFactoriseSum(bool factorise) { autoFactoriseSum_ = factorise; }

    /// Forgets all derivatives, what stands for the variables of the host's formulas, and the variables below.
    void ClearCache();

    // Variables that a solver's equations share, made when they are first asked for. The solver keeps their values.

    VEQDynFunctionPtr<VEQDynRealVariableFunction> GetTimeVariable() { return GetSharedVariable(eTime); }
    VEQDynFunctionPtr<VEQDynRealVariableFunction> GetTimeStepVariable() { return GetSharedVariable(eTimeStep); }
    /// Implementation units per host unit.
    VEQDynFunctionPtr<VEQDynRealVariableFunction> GetDistanceScalingVariable() { return GetSharedVariable(eDistance); }
    VEQDynFunctionPtr<VEQDynRealVariableFunction> GetMassScalingVariable() { return GetSharedVariable(eMass); }

    /// From now on the function stands for a variable of the host's formulas.
    void MapVariable(VEQKJVariable& variable, const VEQDynFunctionPtr<VEQDynRealFunction>& function);
    /// What stands for the variable; when nothing does, a new variable of the same name.
    VEQDynFunctionPtr<VEQDynRealFunction> GetOutputExprVariable(VEQKJVariable& variable);
    /// The other way round: the variable of the host's formulas that the function stands for, or null.
    VEQKJVariable* FindFormulaVariable(const VEQDynFunction& function) const;
    /// The variables of the graph that stand for a quantity of the solver's objects, with the quantity, in the order in
    /// which they were mapped.
    std::vector<std::pair<VEQDynFunctionPtr<VEQDynRealVariableFunction>, VEQDynInputForExpression*>>
    GetOutputExpressionVariables() const;

    /// Takes and keeps the derivative of every listed function that has one.
    void ComputeDerivatives(const Functions& functions, const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x);

    /// The roots and all that they depend on, in the order of evaluation. Nothing below a function for which `stop`
    /// answers true is looked at.
    Functions ComputeDependencies(const Functions& roots,
                                  const std::function<bool(const VEQDynFunction&)>& stop = nullptr);
    ReverseMapping CreateReverseMapping(const Functions& functions) const;
    /// The listed functions (in the order of evaluation) that depend on a seed, seeds included.
    Functions FilterDependencies(const Functions& functions, const ReverseMapping& reverse,
                                 const Functions& seeds) const;
    /// The start and all allowed functions that depend on it through allowed ones, in the order of evaluation.
    Functions FilterDependencies(const FunctionSet& allowed, const ReverseMapping& reverse,
                                 const VEQDynFunctionPtr<VEQDynFunction>& start) const;

    /// Null when no living function has this index.
    VEQDynFunctionPtr<VEQDynFunction> GetFunctionByIdx(int index) const;
    /// Functions whose name contains a match of an ECMAScript regular expression; none for an invalid one.
    Functions GetFunctionByName(const VEQTYVString& pattern) const;
    VEQTYVArray<VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynRealFunction>>> GetRealVariableFunctions() const;
    VEQTYVArray<VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynBooleanFunction>>> GetBooleanVariableFunctions() const;

    /// Draws the functions in the language of Graphviz; the last one is the root.
    void StreamGraph(const Functions& functions, VEQTYVStream& stream) const;
    /// Lists the variables with their values.
    void PrintFunctions(VEQTYVStream& stream) const;

    /// For the makers of functions: the living function with this hash that the predicate recognises, or null.
    template <class Predicate>
    VEQDynFunction* Find(std::uint64_t hash, Predicate&& isEqual) const {
        if (table_.empty()) return nullptr;
        VEQDynFunction* function = table_[hash & (table_.size() - 1)];
        while (function && !(function->hash_ == hash && isEqual(*function)))
            function = function->next_;
        return function;
    }
    /// Takes in a new function: gives it an index and its first value.
    void Insert(VEQDynFunction& function, std::uint64_t hash);

private:
    friend class VEQDynEvaluationList;
    friend class VEQDynFunction;

    using FormulaVariable = std::pair<VEQKJVariable*, VEQDynRef<VEQDynFunction>>;
    enum SharedVariable { eTime, eTimeStep, eDistance, eMass };
    struct Entry {
        int index;
        VEQDynFunction* function;  // null when gone
    };
    /// Function to compute when its arguments are up to date.
    struct Pending {
        VEQDynFunction* function;
        bool areArgumentsDone;
    };

    ~VEQDynFunctionFactory() override = default;

    VEQDynFunctionPtr<VEQDynRealVariableFunction> GetSharedVariable(SharedVariable which);
    /// Brings a function and what it needs up to date.
    void Update(VEQDynFunction& function);
    /// Only the chosen branch of a choice, once the condition is up to date.
    void PushStaleArguments(const VEQDynFunction& function, std::int64_t state);
    /// Destroys a function that nobody refers to any more, and what goes with it, without recursion.
    void Destroy(VEQDynFunction& function);
    void Remove(VEQDynFunction& function);
    std::vector<Entry>::const_iterator FindEntry(int index) const;
    std::vector<VEQDynFunction*> GetLivingFunctions() const;
    void GrowTable();
    /// Functions below the roots, roots included, in the order of evaluation. `descend(function, argument)` decides.
    template <class Descend>
    std::vector<VEQDynFunction*> Collect(const std::vector<VEQDynFunction*>& roots, Descend&& descend);

    VEQDynImplClass* solver_ = nullptr;
    std::vector<FormulaVariable> formulaVariables_;
    std::array<VEQDynRef<VEQDynFunction>, 4> sharedVariables_;
    std::vector<Entry> entries_;  // in the order of their indices, which never come again
    int nextIndex_ = 0;
    int nbFunctions_ = 0;
    std::vector<VEQDynFunction*> table_;  // chains of equal low hash bits; the size is a power of two
    std::int64_t state_ = 0;
    int lastMark_ = 0;
    bool autoFactoriseSum_ = true;
    int nbVariables_ = 0;  // made so far
    std::vector<Pending> pending_;
    std::vector<VEQDynFunction*> dying_;
    bool isDestroying_ = false;
};

template <class Descend>
std::vector<VEQDynFunction*> VEQDynFunctionFactory::Collect(const std::vector<VEQDynFunction*>& roots,
                                                            Descend&& descend) {
    const int mark = ++lastMark_;
    std::vector<VEQDynFunction*> found;
    const auto add = [&](VEQDynFunction& function) {
        if (std::exchange(function.mark_, mark) != mark) found.push_back(&function);
    };
    for (VEQDynFunction* root : roots)
        add(*root);
    for (std::size_t i = 0; i < found.size(); ++i) {
        const VEQDynFunction& function = *found[i];
        for (int k = 0; k < function.nbArguments_; ++k) {
            if (descend(function, function.Argument(k))) add(function.Argument(k));
        }
    }
    std::sort(found.begin(), found.end(), [](const auto* a, const auto* b) { return a->index_ < b->index_; });
    return found;
}

/// Functions that are read together again and again, such as residuals: all that they need, laid out in the order of
/// evaluation. Branches of a choice are left to the choice, which computes the chosen one alone.
///
/// Most variables rest while others move, such as the parameters of springs beside coordinates. Nobody looks at what
/// follows from the former alone until one of them changes, nor at what they multiply by zero.
class VEQDynEvaluationList {
public:
    VEQDynEvaluationList() = default;
    explicit VEQDynEvaluationList(const VEQDynFunctionFactory::Functions& roots);

    /// Brings all of them up to date.
    void Update();
    int GetNbFunctions() const { return nodes_.size(); }

private:
    struct Node {
        VEQDynFunction* function;
        int firstArgument;            // in `arguments_`
        bool isStep = false;          // not only in a branch of a choice
        bool isNeeded = false;        // by the roots, while nothing but the moving variables changes
        std::uint64_t variables = 0;  // those of the moving ones that it depends on
    };
    struct Variable {
        int node;
        std::uint64_t bit = 0;  // shared with others when many move; 0: it rests
        bool hasMoved = false;  // since the last review
    };
    struct Step {
        VEQDynFunction* function;
        std::uint64_t variables;  // as in the node
    };
    static constexpr int nbBits = 63;
    static constexpr std::uint64_t outside = std::uint64_t{1} << nbBits;  // always moves

    void Refresh();
    void Plan(bool isReview);
    void FindDependencies();

    VEQDynFunctionFactory::Functions roots_;  // keep everything alive
    std::vector<Node> nodes_;                 // in the order of evaluation
    std::vector<int> arguments_;              // nodes
    std::vector<Variable> variables_;
    std::vector<Step> steps_;
    std::int64_t state_ = -1;  // of the last update
    /// From time to time, and ever more seldom, what has come to rest is left out.
    std::int64_t nbUpdates_ = 0, nextReview_ = 16;
};
