#pragma once

#include <unordered_map>

#include <TYVDynamics/VEQKJFactory.h>

#include "FunctionGraph/VEQDynFunctions.h"

// From the host's formulas to functions of the graph, and back.

/// The formula as a function of the functions that the graph's factory maps to its variables. Computing it gives the
/// variables their values. The formula's factory must outlive the function.
VEQDynFunctionPtr<VEQDynRealFunction> CreateKJxEvaluator(VEQDynFunctionFactory& factory, VEQKJExpression* expression);

/// Formulas made so far, by function; null where a function has none.
using VEQDynFormulaMemo = std::unordered_map<const VEQDynFunction*, VEQKJExpression*>;

/// The function as a formula over variables that are named like the graph's; null when it has parts that formulas do
/// not know. Vectors and matrices stand in it as if they were numbers: the formula is to be read.
VEQKJExpression* CreateKJExpression(const VEQDynFunction& function, VEQKJFactory& formulas, VEQDynFormulaMemo& memo);
