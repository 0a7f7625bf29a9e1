#pragma once

#include <string>

class TreeEquations;
class VEQDynImplClass;
class VEQDynRRTree;

// What is printed of a mechanism to find faults in it; the environment asks for it:
//
// - VEQDynRRSolverDumpTree: number of the call of `Simulate` in which each mechanism is drawn.
// - VEQDynRRSolverDump: the same for its equations of motion; below −1: in every call.
// - TYVDynFunctionGraphStream: name of two files, .dot and .txt, with a drawing and a list of the functions of the
//   equations that have been made last.
// - TYVDynFunctionNameStream: regular expression of names of functions, which are told in full when equations are made.
//   `TreeEquations::NameFunctions` and `AppliedLoads` give the names. Motors, stops and friction have bounds and no
//   functions.

/// Not all objects have names.
std::string GetName(const VEQDynImplClass& object);

/// Bodies, joints with their degrees of freedom, controllers and variables of the host, as a cluster in the language of
/// Graphviz.
std::string DrawTree(const VEQDynRRTree& tree);

/// Prints the equations of motion as numbers, with their solution at the end of a step: first what each line of the
/// matrix stands for, then the whole matrix J with the right-hand side, the solution and its bounds, the part of it
/// without redundant lines with its singular values, and what the controllers do to each other. Multipliers are the
/// opposites of forces, so that J times the solution is the right-hand side.
void DumpProblem(VEQDynRRTree& tree, double step);

/// After a step of a mechanism.
void DumpTree(VEQDynRRTree& tree, double step);
/// When equations have been made.
void DumpFunctions(const TreeEquations& equations);
