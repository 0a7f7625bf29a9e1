#include "FunctionGraph/Rewriters/VEQDynSubstituteFunctionRewriter.h"

using Function = VEQDynFunctionPtr<VEQDynFunction>;

bool VEQDynSubstituteFunctionRewriter::AddSubstitution(const Function& function, const Function& substitute) {
    if (!substitutes_.emplace(function->GetIdx(), substitute).second) return false;
    Keep(substitute);
    return true;
}

Function VEQDynSubstituteFunctionRewriter::Do(Function function) {
    const auto found = substitutes_.find(function->GetIdx());
    return found == substitutes_.end() ? function->Rewrite(*this) : found->second;
}

Function VEQDynSubstituteFunctionRewriter::RewriteRebuilt(const Function& rebuilt) {
    return rebuilt;  // with x in the place of −x, −(−x) has become x, which must stay
}
