#pragma once

/// Four numbers that the processor handles together.
using Four = double __attribute__((vector_size(4 * sizeof(double))));
