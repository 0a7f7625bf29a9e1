#include "Numerics/Trees/ShortLoops.h"

#include <algorithm>

namespace {

constexpr int none = -1;

/// The lines at each place.
class Neighbours {
public:
    struct Way {
        int to, line;
    };

    /// Of lines that lead somewhere, and are wanted.
    template <class IsWanted>
    Neighbours(int nbPlaces, const std::vector<Network::Line>& lines, const IsWanted& isWanted) : first_(nbPlaces + 1) {
        const auto forEachEnd = [&](const auto& visit) {
            for (int i = 0; i < std::ssize(lines); ++i) {
                const auto [a, b] = lines[i];
                if (a == b || !isWanted(i)) continue;
                visit(a, Way{b, i});
                visit(b, Way{a, i});
            }
        };
        forEachEnd([&](int place, const Way&) { ++first_[place + 1]; });
        for (int i = 0; i < nbPlaces; ++i)
            first_[i + 1] += first_[i];
        ways_.resize(first_.back());
        std::vector<int> next = first_;
        forEachEnd([&](int place, const Way& way) { ways_[next[place]++] = way; });
    }

    template <class Visit>
    void ForEach(int place, const Visit& visit) const {
        std::for_each(ways_.begin() + first_[place], ways_.begin() + first_[place + 1], visit);
    }
    bool AreNone() const { return ways_.empty(); }

private:
    std::vector<int> first_;
    std::vector<Way> ways_;
};

/// Joins places to pieces: each grows ring by ring, as long as more lines lead out of it than it has inside. Returns
/// the piece of each place, and adds the lines by which they have grown to the tree.
std::vector<int> JoinNeighbours(const Neighbours& neighbours, int nbPlaces, std::vector<char>& isInTree) {
    std::vector<int> pieceOf(nbPlaces, none), ring, nextRing;
    int nbPieces = 0;
    for (int start = 0; start < nbPlaces; ++start) {
        if (pieceOf[start] != none) continue;
        const int piece = pieceOf[start] = nbPieces++;
        ring.assign(1, start);
        for (int nbInside = 0;;) {
            int nbLeadingOut = 0;
            for (const int place : ring)
                neighbours.ForEach(place, [&](const auto& way) { nbLeadingOut += pieceOf[way.to] == none; });
            if (nbLeadingOut <= nbInside) break;
            nextRing.clear();
            const auto reach = [&](const auto& way) {
                if (pieceOf[way.to] != none) return;
                pieceOf[way.to] = piece;
                isInTree[way.line] = 1;
                nextRing.push_back(way.to);
                neighbours.ForEach(way.to, [&](const auto& back) { nbInside += pieceOf[back.to] == piece; });
            };
            for (const int place : ring)
                neighbours.ForEach(place, reach);
            ring.swap(nextRing);
        }
    }
    return pieceOf;
}

}  // namespace

std::vector<char> FindTreeOfShortLoops(const Network& network) {
    std::vector<char> isInTree(network.lines.size());
    std::vector<Network::Line> lines = network.lines;  // between pieces
    int nbPieces = network.nbPlaces;
    for (;;) {
        const Neighbours neighbours(nbPieces, lines, [](int) { return true; });
        if (neighbours.AreNone()) return isInTree;
        const std::vector<int> pieceOf = JoinNeighbours(neighbours, nbPieces, isInTree);
        for (Network::Line& line : lines)
            line = {pieceOf[line.a], pieceOf[line.b]};
        nbPieces = *std::ranges::max_element(pieceOf) + 1;
    }
}

std::size_t MeasureLoops(const Network& network, const std::vector<char>& isInTree) {
    const Neighbours neighbours(network.nbPlaces, network.lines, [&](int line) { return isInTree[line] != 0; });
    std::vector<int> parents(network.nbPlaces, none), depths(network.nbPlaces), reached;
    for (int root = 0; root < network.nbPlaces; ++root) {
        if (parents[root] != none) continue;
        parents[root] = root;
        reached.assign(1, root);
        while (!reached.empty()) {
            const int place = reached.back();
            reached.pop_back();
            neighbours.ForEach(place, [&](const auto& way) {
                if (parents[way.to] != none) return;
                parents[way.to] = place;
                depths[way.to] = depths[place] + 1;
                reached.push_back(way.to);
            });
        }
    }
    std::size_t sum = 0;
    for (std::size_t i = 0; i < network.lines.size(); ++i) {
        auto [a, b] = network.lines[i];
        while (!isInTree[i] && a != b) {
            int& deeper = depths[a] > depths[b] ? a : b;
            if (parents[deeper] == deeper) break;  // they do not hang together
            deeper = parents[deeper];
            ++sum;
        }
    }
    return sum;
}
