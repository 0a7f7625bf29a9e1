#pragma once

#include <cstddef>
#include <vector>

/// Lines between numbered places.
struct Network {
    struct Line {
        int a, b;
    };
    int nbPlaces = 0;
    std::vector<Line> lines;
};

/// Marks the lines of a tree, so that the others close short loops: in a ladder each of them closes a few stages,
/// where trees that grow on both rails to their ends would leave loops through all of it.
///
/// Places that are near each other are joined to pieces, and these to larger ones, until all hang together (Alon, Karp,
/// Peleg and West, 1995). It takes time in proportion to the lines, but for a logarithm.
std::vector<char> FindTreeOfShortLoops(const Network& network);

/// Through how many lines of a tree all others close their loops.
std::size_t MeasureLoops(const Network& network, const std::vector<char>& isInTree);
