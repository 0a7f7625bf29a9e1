#include "Deformables/LoadPaths.h"

#include <algorithm>
#include <cmath>

void LoadPaths::Add(std::span<const Corner> corners, std::span<const Corner> others, const VEQTYV3Vector& normal,
                    double resistance) {
    for (const bool isSecond : {false, true}) {
        for (const auto& [vertex, share] : isSecond ? others : corners)
            linksOfVertex_[vertex].push_back({links_.size(), isSecond, share});
    }
    links_.push_back({normal, {{corners.begin(), corners.end()}, {others.begin(), others.end()}}, {0.0, resistance}});
}

/// That of what else pushes the vertices, to the other side, as far as they bear it: who is part of a contact by
/// rounding alone bears nothing. Contacts side by side may pass on the same thing, which gets no heavier by that.
double LoadPaths::FindResistance(const Link& link, bool ofSecond) const {
    constexpr double across = 0.5;  // cosine; contacts that look farther apart do not bear each other
    double resistance = 0.0;
    for (const auto& [vertex, share] : link.corners[ofSecond]) {
        double sum = 0.0, most = 0.0;
        for (const auto& [number, isSecond, part] : linksOfVertex_[vertex]) {
            const Link& other = links_[number];
            const double along = Dot(link.normal, other.normal) * (ofSecond == isSecond ? 1.0 : -1.0);
            if (along > -across) continue;
            sum += part * other.resistances[!isSecond];
            most = std::max(most, other.resistances[!isSecond]);
        }
        resistance += share * std::min(sum, most);
    }
    return resistance;
}

/// Each round takes the resistances one contact farther, from where the one before it has brought something new.
void LoadPaths::Find() {
    constexpr int mostLayers = 20;
    double heaviest = 0.0;  // of what moves: nothing presses harder on what is immovable
    for (const Link& link : links_) {
        if (link.resistances[1] != immovable) heaviest = std::max(heaviest, link.resistances[1]);
    }
    for (Link& link : links_)
        link.resistances[1] = std::min(link.resistances[1], heaviest);
    std::vector<int> lastNews(linksOfVertex_.size(), -1);  // rounds, by vertex
    const auto tell = [&](const Link& link, int round) {
        for (const std::vector<Corner>& corners : link.corners) {
            for (const auto& [vertex, share] : corners)
                lastNews[vertex] = round;
        }
    };
    for (const Link& link : links_) {
        if (link.resistances[0] + link.resistances[1] > 0.0) tell(link, 0);
    }
    bool isNew = true;
    for (int round = 1; isNew && round <= mostLayers; ++round) {
        isNew = false;
        for (Link& link : links_) {
            for (const bool ofSecond : {false, true}) {
                const auto hasNews = [&](const Corner& corner) { return lastNews[corner.vertex] >= round - 1; };
                if (std::ranges::none_of(link.corners[ofSecond], hasNews)) continue;
                const double resistance = FindResistance(link, ofSecond);
                if (!(resistance > link.resistances[ofSecond])) continue;
                link.resistances[ofSecond] = resistance;
                tell(link, round);
                isNew = true;
            }
        }
    }
}

double LoadPaths::GetAddition(std::size_t link) const {
    const double least = std::min(links_[link].resistances[0], links_[link].resistances[1]);
    if (!(least > 0.0)) return 0.0;
    return std::exp2(std::ceil(std::log2(least)));  // so it seldom changes, and the matrix with it
}
