#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "Numerics/Four.h"

/// What an impulse of one along each of up to three rows changes of four coordinates of a mechanism. The coordinates
/// are chosen such that the same numbers also tell how fast the row moves: its speed is their product with the changes.
struct ImpulseBlock {
    int index = 0;  // of the four coordinates among those of the island
    alignas(32) Four rows[3] = {};
};

/// Takes down what row k of a group does to neighbouring coordinates. Row 0 comes first, and adds the blocks.
inline void WriteRow(int k, std::span<const double> values, int firstIndex, std::vector<ImpulseBlock>& blocks) {
    const std::size_t nbBlocks = (values.size() + 3) / 4;
    for (std::size_t i = 0; k == 0 && i < nbBlocks; ++i)
        blocks.push_back({firstIndex + 4 * static_cast<int>(i)});
    ImpulseBlock* own = blocks.data() + blocks.size() - nbBlocks;
    for (std::size_t i = 0; i < values.size(); ++i)
        own[i / 4].rows[k][i % 4] = values[i];
}
