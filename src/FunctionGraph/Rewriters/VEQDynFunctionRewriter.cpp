/*
 * Gathers what is not yet rewritten below a root, sorts it by index and hands it to `Do` piece by
 * piece. The memo outlives each call and is shared with the calls that a rule makes from inside
 * `Do`. The sort relies on arguments having lower indexes than the functions that use them.
 */
#include "FunctionGraph/Rewriters/VEQDynFunctionRewriter.h"

#include <algorithm>

VEQDynFunctionRewriter::Entry& VEQDynFunctionRewriter::EntryOf(const VEQDynFunction& function) {
    const std::size_t index = function.GetIdx();
    // Growth moves the entries, so a reference from here must not be held across a call of `Do`.
    if (index >= memo_.size()) memo_.resize(std::max(index + 1, 2 * memo_.size()));
    return memo_[index];
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynFunctionRewriter::LinearDo(const VEQDynFunctionPtr<VEQDynFunction>& root) {
    if (const Entry& known = EntryOf(*root); known.rewritten) return known.rewritten;

    std::vector<VEQDynFunctionPtr<VEQDynFunction>> open;
    const auto collect = [&](VEQDynFunction& function) {
        Entry& entry = EntryOf(function);
        if (entry.rewritten || entry.isCollected) return;
        entry.isCollected = true;
        open.emplace_back(&function);
    };
    collect(*root);
    for (std::size_t i = 0; i < open.size(); ++i) {
        VEQDynFunction& function = *open[i];
        for (int k = 0; k < function.GetNbArguments(); ++k)
            collect(function.Argument(k));
    }
    std::sort(open.begin(), open.end(), [](const auto& a, const auto& b) { return a->GetIdx() < b->GetIdx(); });
    // The marks go before the first `Do`, since a nested pass must be able to collect the same
    // functions.
    for (const auto& function : open)
        EntryOf(*function).isCollected = false;

    for (const auto& function : open) {
        if (EntryOf(*function).rewritten) continue;  // by a pass that a rule began
        VEQDynFunctionPtr<VEQDynFunction> rewritten = Do(function);
        if (function.Is(root) && root->GetNameSetByUser() && rewritten->GetOperation() != eVariable &&
            !rewritten->GetNameSetByUser()) {
            rewritten->SetName(root->GetName());
        }
        EntryOf(*function).rewritten = rewritten;
    }
    return EntryOf(*root).rewritten;
}
