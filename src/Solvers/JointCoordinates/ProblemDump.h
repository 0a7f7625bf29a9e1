#pragma once

class VEQDynRRTree;

/// Prints the equations of motion of a mechanism as numbers, with their solution at the end of a step: first what each
/// row of the matrix stands for, then the whole matrix J with the right-hand side, the solution and its bounds, the
/// part of it without redundant rows with its singular values, and what the controllers do to each other. Multipliers
/// are the opposites of forces, so that J times the solution is the right-hand side.
void DumpProblem(VEQDynRRTree& tree, double step);
