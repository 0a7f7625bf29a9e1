#pragma once

#include <vector>

#include "FunctionGraph/VEQDynFunction.h"

/// Turns a graph into another one: `Do` says what takes the place of a function. Every function is rewritten once for
/// the life of the rewriter, arguments before those who use them, also when it is met again below another root.
///
/// A rule that wants the arguments replaced first calls `function->Rewrite(*this)` and looks at what comes back.
class VEQDynFunctionRewriter {
public:
    virtual ~VEQDynFunctionRewriter() = default;

    /// The function, of the same value type, that takes this one's place.
    virtual VEQDynFunctionPtr<VEQDynFunction> Do(VEQDynFunctionPtr<VEQDynFunction> function) = 0;

    /// The rewritten root. It takes over a given name.
    VEQDynFunctionPtr<VEQDynFunction> LinearDo(const VEQDynFunctionPtr<VEQDynFunction>& root);
    template <class T>
    VEQDynFunctionPtr<T> RewriteArgument(const VEQDynFunctionPtr<T>& argument) {
        return VEQDynFunctionPtr<T>::Cast(LinearDo(argument));
    }

    /// What takes the place of a function that simplified itself when it was rebuilt over rewritten arguments. The rule
    /// sees it as well.
    virtual VEQDynFunctionPtr<VEQDynFunction> RewriteRebuilt(const VEQDynFunctionPtr<VEQDynFunction>& rebuilt) {
        return LinearDo(rebuilt);
    }

protected:
    /// Nothing takes the place of this function.
    void Keep(const VEQDynFunctionPtr<VEQDynFunction>& function) { EntryOf(*function).rewritten = function; }

private:
    struct Entry {
        VEQDynFunctionPtr<VEQDynFunction> rewritten;
        bool isCollected = false;
    };

    Entry& EntryOf(const VEQDynFunction& function);

    std::vector<Entry> memo_;  // by index of the original
};
