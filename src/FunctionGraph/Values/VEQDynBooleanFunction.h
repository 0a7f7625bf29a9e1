#pragma once

#include "FunctionGraph/VEQDynTypedFunction.h"

/// Function that is true or false. Its derivative is itself when it depends on the variable, and false when not.
class VEQDynBooleanFunction : public VEQDynTypedFunction<VEQDynBooleanFunction, bool, eBoolean> {
protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynBooleanFunction, bool, eBoolean>;
