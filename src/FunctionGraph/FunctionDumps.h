#pragma once

#include "FunctionGraph/Values/VEQDynBooleanFunction.h"
#include "FunctionGraph/Values/VEQDynDAEFormulationEnumFunction.h"
#include "Support/VEQTYVArray.h"

// What is printed of functions to find faults in equations.

/// Writes a drawing of the graph below into a new file of the current folder that is named after the function, and the
/// command that renders it to standard output.
void DumpDot(const VEQDynFunctionPtr<VEQDynFunction>& f);

/// For the traces of rewriters: a line to standard output, and the function's drawing.
void TraceFunction(const char* what, const VEQDynFunctionPtr<VEQDynFunction>& f);

/// Variables by which the equations of a model choose between their forms.
struct VEQDynEquationSwitches {
    VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynDAEFormulationEnumFunction>> formulation;
    /// The accelerations of the coordinates stand in the equations.
    VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynBooleanFunction>> useAccelerations;
    /// Controllers of coordinates that are switched on.
    VEQTYVArray<VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynBooleanFunction>>> controllers;
};

/// Writes to standard output, in HTML, the function's value and the values and formulas of all its numbers, and its
/// drawing into a file. The label goes before the formulas.
void DumpAndGraph(const VEQDynEquationSwitches& switches, TYVDynDAEFormulationEnum formulation,
                  const VEQDynFunctionPtr<VEQDynFunction>& f, const VEQTYVString& label);

/// The formula of a number in one formulation, with the switches as they are, simplified for reading;
/// "NotRealFunction" for any other function.
VEQTYVString SimplifiedFunctionText(const VEQDynEquationSwitches& switches, TYVDynDAEFormulationEnum formulation,
                                    const VEQDynFunctionPtr<VEQDynFunction>& f);
