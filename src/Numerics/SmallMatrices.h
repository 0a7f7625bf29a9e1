#pragma once

// Decompositions of symmetric matrices with up to six rows, which stand column by column in plain arrays. Their file
// alone knows the templates that do the work, since these take long to compile.

/// K = W diag(values) Wᵀ, where Wᵀ R W = 1: a stiffness, taken apart by what bodies respond to loads. Values ascend.
/// False where there is a load to which nothing responds.
bool FindModes(int size, const double* k, const double* r, double* values, double* w);

/// Replaces right-hand sides, the columns, by their solutions.
void SolveSymmetric(int size, const double* matrix, int nbColumns, double* columns);
