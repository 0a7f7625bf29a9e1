/*
 * Keeps the functions of a graph in a hash table, for finding equal ones, and in a list sorted by
 * index, for lookups and walks. `Insert` numbers functions as they are made, arguments before
 * their users, so ascending index is the order of evaluation on which filters and evaluation lists
 * rely. Values are computed on demand: a new state makes them stale, and `Update` recomputes what
 * one function needs, using a stack instead of recursion. `VEQDynEvaluationList` does this for a
 * fixed set of roots, at first visiting every step and later only those that moving variables
 * reach.
 */
#include "FunctionGraph/VEQDynFunctionFactory.h"

#include <algorithm>
#include <regex>
#include <span>

#include <TYVDynamics/VEQKJExpression.h>

#include "Frame/VEQDynExpressionManager.h"
#include "FunctionGraph/VEQDynFunctions.h"
#include "FunctionGraph/Values/VEQDynBooleanFunction.h"
#include "FunctionGraph/Values/VEQDynRealFunction.h"

namespace {

bool IsBefore(const VEQDynFunction* a, const VEQDynFunction* b) {
    return a->GetIdx() < b->GetIdx();
}

// The pointers hold no references, so the handles they come from must outlive them.
std::vector<VEQDynFunction*> Pointers(const VEQDynFunctionFactory::Functions& functions) {
    std::vector<VEQDynFunction*> pointers;
    pointers.reserve(functions.Size());
    for (const auto& function : functions)
        pointers.push_back(function.Get());
    return pointers;
}

VEQDynFunctionFactory::Functions Handles(const std::vector<VEQDynFunction*>& pointers) {
    VEQDynFunctionFactory::Functions functions;
    functions.Reserve(pointers.size());
    for (VEQDynFunction* function : pointers)
        functions.Append(VEQDynFunctionPtr<VEQDynFunction>(function));
    return functions;
}

}  // namespace

// The value is computed before anything else because the zero and one flags are read from it. Only
// constants get these flags, as the value of other functions can change later.
void VEQDynFunctionFactory::Insert(VEQDynFunction& function, std::uint64_t hash) {
    function.ComputeResult();
    if (function.isConstant_) {
        function.isZero_ = function.ResultIsZero();
        function.isOne_ = function.ResultIsOne();
    }
    // Bits are handed out in turn and wrap around: the 65th variable shares the bit of the first,
    // so a common bit does not prove a common variable.
    if (function.operation_ == eVariable) function.variables_ = std::uint64_t{1} << (nbVariables_++ % 64);
    // Must come before the function is listed, since `GrowTable` links everything in the list and
    // would use a hash that is not set yet. The first insertion also grows the table (0 >= 0), so
    // the mask below never works on an empty one.
    if (nbFunctions_ >= std::ssize(table_)) GrowTable();
    entries_.push_back({nextIndex_, &function});
    function.index_ = nextIndex_++;
    function.hash_ = hash;
    // The mask keeps the low bits of the hash: with 64 chains, hash 200 goes to chain 200 & 63 =
    // 8. The new function becomes the head of its chain.
    VEQDynFunction*& chain = table_[hash & (table_.size() - 1)];
    function.next_ = std::exchange(chain, &function);
    ++nbFunctions_;
}

// Gives the first entry whose index is not smaller than the one asked for. That may be the end or
// a different index, so a caller that is not sure the index is listed has to compare.
std::vector<VEQDynFunctionFactory::Entry>::const_iterator VEQDynFunctionFactory::FindEntry(int index) const {
    return std::ranges::lower_bound(entries_, index, {}, &Entry::index);
}

std::vector<VEQDynFunction*> VEQDynFunctionFactory::GetLivingFunctions() const {
    std::vector<VEQDynFunction*> living;
    living.reserve(nbFunctions_);
    for (const Entry& entry : entries_) {
        if (entry.function) living.push_back(entry.function);
    }
    return living;
}

// Sizes go 0, 64, 128 and so on, which keeps them powers of two. The functions are taken from the
// entries and not from the old chains, so their links can be overwritten on the way.
void VEQDynFunctionFactory::GrowTable() {
    std::vector<VEQDynFunction*> table(std::max<std::size_t>(64, 2 * table_.size()));
    for (VEQDynFunction* function : GetLivingFunctions()) {
        VEQDynFunction*& chain = table[function->hash_ & (table.size() - 1)];
        function->next_ = std::exchange(chain, function);
    }
    table_ = std::move(table);
}

// Unlinks without freeing. The walk along the chain has no test for its end: it relies on the
// function still being in the chain that its stored hash selects.
void VEQDynFunctionFactory::Remove(VEQDynFunction& function) {
    if (function.index_ < 0) return;  // never taken in
    VEQDynFunction** link = &table_[function.hash_ & (table_.size() - 1)];
    while (*link != &function)
        link = &(*link)->next_;
    *link = function.next_;
    // The entry stays behind with a null pointer, so the list remains sorted and nothing has to be
    // shifted for each removal.
    entries_[FindEntry(function.index_) - entries_.begin()].function = nullptr;
    --nbFunctions_;
    // Sweeps the empty entries out only when they clearly outnumber the living: with 100 functions
    // left, at the 265th entry. This spreads the cost of a sweep over many removals.
    const bool areMostGone = std::ssize(entries_) > 2 * nbFunctions_ + 64;
    if (areMostGone) std::erase_if(entries_, [](const Entry& entry) { return !entry.function; });
}

void VEQDynFunctionFactory::Destroy(VEQDynFunction& function) {
    // Comes first so that `Find` can no longer hand out a function that is about to go.
    Remove(function);
    dying_.push_back(&function);
    // A release further down the stack led here. The loop of the outermost call takes the function
    // from `dying_`, so a long chain of arguments does not deepen the stack.
    if (isDestroying_) return;
    isDestroying_ = true;
    // The last function to go may hold the last reference to the factory, whose members the loop
    // still uses.
    const VEQDynRef<VEQDynFunctionFactory> keepAlive(this);
    while (!dying_.empty()) {
        VEQDynFunction* next = dying_.back();
        dying_.pop_back();
        next->VEQDynAddRefClass::Release();  // the arguments that nobody else uses come here in turn
    }
    isDestroying_ = false;
}

// Arguments are pushed from last to first, so the first one ends on top of the stack and is
// computed first. A choice gets one argument per call: the condition while it is stale, then
// branch 1 for true or 2 for false. Nothing is pushed when that branch is current.
void VEQDynFunctionFactory::PushStaleArguments(const VEQDynFunction& function, std::int64_t state) {
    const auto push = [&](int i) {
        if (function.Argument(i).IsStale(state)) pending_.push_back({&function.Argument(i), false});
    };
    if (!function.isChoice_) {
        for (int i = function.nbArguments_ - 1; i >= 0; --i)
            push(i);
    } else if (function.Argument(0).IsStale(state)) {
        push(0);
    } else {
        push(static_cast<const VEQDynBooleanFunction&>(function.Argument(0)).GetResult() ? 1 : 2);
    }
}

// Each function is looked at once to push its stale arguments and again, when these are done, to
// be computed. For a stale choice with a stale condition and branch that makes three visits: the
// first pushes the condition, the second the branch, and the third finds nothing to push and
// computes.
void VEQDynFunctionFactory::Update(VEQDynFunction& function) {
    // An operation may evaluate other functions while it computes, so there can be entries of outer calls below.
    struct Restore {
        std::vector<Pending>& pending;
        std::size_t size = pending.size();
        ~Restore() { pending.resize(size); }
    } outer{pending_};
    // Held fixed, so that all functions of this call are measured against the same state.
    const std::int64_t state = state_;
    pending_.push_back({&function, false});
    while (pending_.size() > outer.size) {
        // A copy and not a reference, because pushing arguments can move the stack in memory.
        const auto [next, areArgumentsDone] = pending_.back();
        if (!areArgumentsDone && next->IsStale(state)) {
            const std::size_t size = pending_.size();
            // A choice comes back for its branch after its condition.
            pending_.back().areArgumentsDone = !next->isChoice_;
            PushStaleArguments(*next, state);
            if (pending_.size() > size) continue;
        }
        // A function used by several others can be on the stack more than once. Whoever comes
        // second finds it current and merely pops it.
        if (next->IsStale(state)) next->Refresh(state);
        pending_.pop_back();
    }
}

// Resetting a derivative can drop the last reference to another function in the list. The handles
// put off all such destruction until the end, so no pointer in the loop dangles and the containers
// are not emptied while functions are being destroyed.
void VEQDynFunctionFactory::ClearCache() {
    const std::vector<VEQDynFunction*> living = GetLivingFunctions();
    const Functions keepAlive = Handles(living);
    for (VEQDynFunction* function : living)
        function->ResetDerivative();
    formulaVariables_.clear();
    sharedVariables_ = {};
}

VEQDynFunctionPtr<VEQDynRealVariableFunction> VEQDynFunctionFactory::GetSharedVariable(SharedVariable which) {
    // Indexed by `SharedVariable`, so both must keep the same order.
    static constexpr const char* names[] = {"time", "dt", "distance_scaling", "mass_scaling"};
    VEQDynRef<VEQDynFunction>& variable = sharedVariables_[which];
    if (!variable) {
        // Time and time step start at 0 with the dimension of time; the two scalings start at 1,
        // which scales nothing, and have no dimension.
        const bool isTime = which == eTime || which == eTimeStep;
        const auto made = CreateVariable(*this, isTime ? 0.0 : 1.0, isTime ? TYVDynDim_Time : TYVDynDim_None);
        made->SetName(names[which]);
        variable = VEQDynRef<VEQDynFunction>(made.GetFunction());
    }
    return VEQDynFunctionPtr<VEQDynRealVariableFunction>::Cast(variable.Get());
}

// Host variables are told apart by address. Mapping one again replaces its function in place, so
// it keeps its position in the order of mapping.
void VEQDynFunctionFactory::MapVariable(VEQKJVariable& variable,
                                        const VEQDynFunctionPtr<VEQDynRealFunction>& function) {
    const auto known = std::ranges::find(formulaVariables_, &variable, &FormulaVariable::first);
    const VEQDynRef<VEQDynFunction> reference(function.GetFunction());
    if (known == formulaVariables_.end()) {
        formulaVariables_.emplace_back(&variable, reference);
    } else {
        known->second = reference;
    }
}

VEQDynFunctionPtr<VEQDynRealFunction> VEQDynFunctionFactory::GetOutputExprVariable(VEQKJVariable& variable) {
    const auto known = std::ranges::find(formulaVariables_, &variable, &FormulaVariable::first);
    if (known != formulaVariables_.end()) return VEQDynFunctionPtr<VEQDynRealFunction>::Cast(known->second.Get());
    const auto function = CreateVariable(*this, 0.0, TYVDynDim_None);
    function->SetName(variable.GetName());
    MapVariable(variable, function);
    return function;
}

// When a function stands for several host variables, the one mapped first is returned.
VEQKJVariable* VEQDynFunctionFactory::FindFormulaVariable(const VEQDynFunction& function) const {
    const auto found = std::ranges::find_if(formulaVariables_, [&](const auto& v) { return v.second == &function; });
    return found == formulaVariables_.end() ? nullptr : found->first;
}

std::vector<std::pair<VEQDynFunctionPtr<VEQDynRealVariableFunction>, VEQDynInputForExpression*>>
VEQDynFunctionFactory::GetOutputExpressionVariables() const {
    std::vector<std::pair<VEQDynFunctionPtr<VEQDynRealVariableFunction>, VEQDynInputForExpression*>> found;
    const VEQDynExpressionManager* manager = solver_ ? solver_->GetExpressionManager() : nullptr;
    for (const auto& [variable, function] : formulaVariables_) {
        VEQDynInputForExpression* input = manager ? manager->FindInputByVariable(variable) : nullptr;
        // A host variable may be mapped to a computed expression. Such a function is skipped, as
        // the cast below holds for variables only.
        if (!input || function->GetOperation() != eVariable) continue;
        found.emplace_back(VEQDynFunctionPtr<VEQDynRealVariableFunction>::Cast(function.Get()), input);
    }
    return found;
}

void VEQDynFunctionFactory::ComputeDerivatives(const Functions& functions,
                                               const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) {
    for (const auto& function : functions) {
        const bool hasNone = function->type_ == eBoolean || function->type_ == eDAEFormulationEnum ||
                             function->operation_ == eCollisionSum;
        if (!hasNone) function->Differentiate(x);
    }
}

// `stop` is asked about the function whose arguments are next, not about the arguments. A function
// that stops the search is therefore still in the result, and what lies below it can still get in
// by another path.
VEQDynFunctionFactory::Functions VEQDynFunctionFactory::ComputeDependencies(
    const Functions& roots, const std::function<bool(const VEQDynFunction&)>& stop) {
    return Handles(Collect(Pointers(roots), [&](const VEQDynFunction& function, const VEQDynFunction&) {
        return !stop || !stop(function);
    }));
}

VEQDynFunctionFactory::ReverseMapping VEQDynFunctionFactory::CreateReverseMapping(const Functions& functions) const {
    // The size is only a first guess at the number of buckets. A function that uses an argument
    // twice, as in x x, is entered twice.
    ReverseMapping users(3 * functions.Size());
    for (const auto& function : functions) {
        for (int i = 0; i < function->nbArguments_; ++i)
            users.emplace(&function->Argument(i), function.Get());
    }
    return users;
}

// One pass is enough because users come after their arguments in the list: a function is marked
// before its turn comes. For x, y, x x, y + 1 and the seed x this gives x and x x. A seed that is
// not listed marks nothing else.
VEQDynFunctionFactory::Functions VEQDynFunctionFactory::FilterDependencies(const Functions& functions,
                                                                           const ReverseMapping& reverse,
                                                                           const Functions& seeds) const {
    FunctionSet dependent;
    for (const auto& seed : seeds)
        dependent.insert(seed.Get());
    Functions found;
    for (const auto& function : functions) {
        if (!dependent.contains(function.Get())) continue;
        found.Append(function);
        for (auto [user, end] = reverse.equal_range(function.Get()); user != end; ++user)
            dependent.insert(user->second);
    }
    return found;
}

VEQDynFunctionFactory::Functions VEQDynFunctionFactory::FilterDependencies(
    const FunctionSet& allowed, const ReverseMapping& reverse, const VEQDynFunctionPtr<VEQDynFunction>& start) const {
    if (!allowed.contains(start.Get())) return {};
    std::vector<VEQDynFunction*> found{start.Get()};
    FunctionSet seen{start.Get()};
    // The list is also the queue of the search and grows during the loop, hence the index in place
    // of iterators. `seen` keeps a function that is reached by two paths from being added twice.
    for (std::size_t i = 0; i < found.size(); ++i) {
        for (auto [user, end] = reverse.equal_range(found[i]); user != end; ++user) {
            if (allowed.contains(user->second) && seen.insert(user->second).second) found.push_back(user->second);
        }
    }
    std::sort(found.begin(), found.end(), IsBefore);
    return Handles(found);
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunctionFactory::GetFunctionByIdx(int index) const {
    const auto entry = FindEntry(index);
    // The search may stop at a neighbour when the index has been swept out, so it is compared. An
    // entry not yet swept gives null by its pointer.
    const bool isKnown = entry != entries_.end() && entry->index == index;
    return VEQDynFunctionPtr<VEQDynFunction>(isKnown ? entry->function : nullptr);
}

// The handler covers the whole body, so an expression that fails while it is being matched also
// gives an empty result. So does a pattern of more than 1000 characters.
VEQDynFunctionFactory::Functions VEQDynFunctionFactory::GetFunctionByName(const VEQTYVString& pattern) const try {
    constexpr std::size_t longest = 1000;  // reading it takes room on the stack for each character
    if (pattern.GetText().size() > longest) return {};
    const std::regex expression(pattern.str());
    std::vector<VEQDynFunction*> found;
    for (VEQDynFunction* function : GetLivingFunctions()) {
        if (std::regex_search(function->GetName().GetText(), expression)) found.push_back(function);
    }
    std::sort(found.begin(), found.end(), [](const auto* a, const auto* b) { return *a < *b; });
    return Handles(found);
} catch (const std::regex_error&) {
    return {};
}

namespace {

template <class T>
VEQTYVArray<VEQDynFunctionPtr<VEQDynVariableFunction<T>>> FindVariables(const std::vector<VEQDynFunction*>& functions) {
    VEQTYVArray<VEQDynFunctionPtr<VEQDynVariableFunction<T>>> variables;
    for (VEQDynFunction* function : functions) {
        // Both tests are needed before the cast: the operation tells that it is a variable, the
        // type which kind.
        if (function->GetOperation() == eVariable && function->GetType() == T::FunctionType) {
            variables.Append(VEQDynFunctionPtr<VEQDynVariableFunction<T>>::Cast(function));
        }
    }
    return variables;
}

}  // namespace

VEQTYVArray<VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynRealFunction>>>
VEQDynFunctionFactory::GetRealVariableFunctions() const {
    return FindVariables<VEQDynRealFunction>(GetLivingFunctions());
}

VEQTYVArray<VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynBooleanFunction>>>
VEQDynFunctionFactory::GetBooleanVariableFunctions() const {
    return FindVariables<VEQDynBooleanFunction>(GetLivingFunctions());
}

// Flattens the graph below the roots into arrays, in which arguments are positions in `nodes_` and
// not pointers. Without roots the list stays empty and `Update` does nothing.
VEQDynEvaluationList::VEQDynEvaluationList(const VEQDynFunctionFactory::Functions& roots) : roots_(roots) {
    if (roots.IsEmpty()) return;
    VEQDynFunctionFactory& factory = roots[0]->GetFactory();
    const std::vector<VEQDynFunction*> all =
        factory.Collect(Pointers(roots), [](const auto&, const auto&) { return true; });
    const int firstIndex = all.front()->index_;
    // Translates indices to positions, with room for gaps: for the indices 5, 9 and 12 it has 8
    // places, of which 0, 4 and 7 hold the positions 0, 1 and 2.
    std::vector<int> places(all.back()->index_ - firstIndex + 1);
    for (int i = 0; i < std::ssize(all); ++i)
        places[all[i]->index_ - firstIndex] = i;
    const auto find = [&](const VEQDynFunction& function) { return places[function.index_ - firstIndex]; };
    nodes_.reserve(all.size());
    for (VEQDynFunction* function : all) {
        if (function->operation_ == eVariable) variables_.push_back({static_cast<int>(nodes_.size())});
        nodes_.push_back({function, static_cast<int>(arguments_.size())});
        for (int i = 0; i < function->nbArguments_; ++i)
            arguments_.push_back(find(function->Argument(i)));
    }
    steps_.reserve(nodes_.size());
    if (std::ranges::none_of(all, &VEQDynFunction::isChoice_)) {
        for (Node& node : nodes_)
            node.isStep = !node.function->isLeaf_;
        return;
    }
    // Follows only the condition of a choice. A function that a branch shares with something
    // outside is still reached by the other path, and so becomes a step.
    const auto isNoBranch = [](const VEQDynFunction& function, const VEQDynFunction& argument) {
        return !function.isChoice_ || &argument == &function.Argument(0);
    };
    for (const VEQDynFunction* function : factory.Collect(Pointers(roots), isNoBranch))
        nodes_[find(*function)].isStep = !function->isLeaf_;
}

// The first seven updates refresh every step, the eighth makes the first plan, and the 16th, 64th,
// 256th and so on review it. Other updates run the planned steps, unless a variable without a bit
// has changed, which calls for a new plan at once.
void VEQDynEvaluationList::Update() {
    if (nodes_.empty()) return;
    VEQDynFunctionFactory& factory = roots_[0]->GetFactory();
    const std::int64_t state = factory.GetState();
    std::uint64_t changed = outside, unchanged = 0;
    constexpr std::int64_t firstPlan = 8;  // by then it has shown what moves
    const bool isFirst = ++nbUpdates_ == 1, isDue = nbUpdates_ == nextReview_;
    if (isDue) nextReview_ *= 4;
    bool isPlanned = nbUpdates_ > firstPlan && !isDue;
    for (Variable& variable : variables_) {
        // `state_` is still that of the previous update here and must not be set before the loop
        // ends. As it starts at -1, every variable can look changed the first time, so that update
        // does not count as movement.
        const bool hasChanged = nodes_[variable.node].function->changed_ > state_;
        (hasChanged ? changed : unchanged) |= variable.bit;
        variable.hasMoved |= hasChanged && !isFirst;
        isPlanned &= !hasChanged || variable.bit != 0;
    }
    state_ = state;
    if (nbUpdates_ < firstPlan) return Refresh();
    if (!isPlanned) return Plan(isDue);
    // A bit shared by a changed and an unchanged variable is in both sets and drops out here.
    // Steps with a bit that remains are computed without a check; those that only have doubtful
    // bits go through `Refresh`. `outside` is never in `unchanged`, so what reads from outside is
    // computed every time.
    const std::uint64_t surelyChanged = changed & ~unchanged;  // no variable of these bits is as it was
    for (const auto& [function, variables] : steps_) {
        if (function->isChoice_) {
            factory.Update(*function);
        } else if (variables & surelyChanged) {
            function->ComputeResult();
            function->changed_ = function->state_ = state;
        } else if (variables & changed) {
            function->Refresh(state);
        }
    }
}

// Arguments come before their users, so each step finds its arguments done and needs no stack. A
// choice goes through the factory because its branches may not be steps.
void VEQDynEvaluationList::Refresh() {
    for (const Node& node : nodes_) {
        if (!node.isStep) continue;
        if (node.function->isChoice_) {
            node.function->factory_.Update(*node.function);
        } else {
            node.function->Refresh(state_);
        }
    }
}

/// Brings everything up to date, and finds out what to look at from now on. Between reviews nothing is left out again:
/// what changes now and then only, such as what is free of all but rounding, would ask for a plan each time.
void VEQDynEvaluationList::Plan(bool isReview) {
    // Must come first, since `FindDependencies` reads results to find the products that are zero.
    Refresh();
    for (Variable& variable : variables_)
        variable.hasMoved |= !isReview && variable.bit != 0;
    const int nbMoving = static_cast<int>(std::ranges::count_if(variables_, &Variable::hasMoved));
    int number = 0;
    for (Variable& variable : variables_) {
        // Up to 63 moving variables get a bit each. With 126 the shift is number / 2, so
        // neighbours share one, and the last gets 62; bit 63 stays free for `outside`.
        variable.bit = variable.hasMoved ? std::uint64_t{1} << (nbBits * number++ / std::max(nbMoving, nbBits)) : 0;
        // A review starts a new period of observation, at whose end variables that have not moved
        // lose their bit.
        variable.hasMoved &= !isReview;
        nodes_[variable.node].variables = variable.bit;
    }
    FindDependencies();
    steps_.clear();
    for (const Node& node : nodes_) {
        if (node.isStep && node.isNeeded && node.variables != 0) steps_.push_back({node.function, node.variables});
    }
}

// Works in two passes: forwards, to gather from the arguments which moving variables each node
// depends on, and backwards, to mark what the roots need.
void VEQDynEvaluationList::FindDependencies() {
    const auto getArguments = [this](const Node& node) {
        return std::span(arguments_).subspan(node.firstArgument, node.function->nbArguments_);
    };
    for (Node& node : nodes_) {
        node.isNeeded = false;
        if (node.function->isLeaf_) continue;
        node.variables = node.function->readsOutside_ ? outside : 0;
        const std::span<const int> arguments = getArguments(node);
        for (const int i : arguments)
            node.variables |= nodes_[i].variables;
        const bool isProduct = node.function->operation_ == eProduct || node.function->operation_ == eOuterProduct;
        if (!node.isStep || !isProduct || node.variables == 0) continue;
        // A zero counts only if its node was refreshed or is a leaf; the value of a node found
        // only in branches may be old. It must also depend on nothing that moves.
        const auto staysZero = [this](int i) {
            const bool isKnown = nodes_[i].isStep || nodes_[i].function->isLeaf_;
            return isKnown && nodes_[i].variables == 0 && nodes_[i].function->ResultIsZero();
        };
        // The product itself is tested too, as zero times infinity is not zero. With k resting at
        // 0, k x counts as resting although x moves, and x is then not needed on its account. A
        // change of k brings a new plan.
        if (std::ranges::any_of(arguments, staysZero) && node.function->ResultIsZero()) node.variables = 0;
    }
    for (const auto& root : roots_)
        nodes_[std::ranges::lower_bound(nodes_, root->index_, {}, [](const Node& n) { return n.function->index_; }) -
               nodes_.begin()]
            .isNeeded = true;
    // Backwards, so that all users of a node have been settled before its turn. The search ends at
    // nodes that depend on nothing moving, as their values stand, and at the branches of a choice,
    // which the choice updates itself.
    for (std::size_t i = nodes_.size(); i-- > 0;) {
        const Node& node = nodes_[i];
        if (!node.isNeeded || node.variables == 0) continue;
        const std::span<const int> arguments = getArguments(node);
        for (const int k : arguments.first(node.function->isChoice_ ? 1 : arguments.size()))
            nodes_[k].isNeeded = true;
    }
}
