#include "Collision/VEQDynCDSPOverlapMgr.h"

#include <algorithm>

void VEQDynCDSPOverlapMgr::Reset(int n) {
    partners_.resize(static_cast<std::size_t>(n));
    for (std::vector<int>& list : partners_)
        list.clear();
}

void VEQDynCDSPOverlapMgr::AddPair(int i, int j) {
    if (i == j) return;
    std::vector<int>& list = partners_[static_cast<std::size_t>(std::min(i, j))];
    const int higher = std::max(i, j);
    const auto place = std::lower_bound(list.begin(), list.end(), higher);
    if (place == list.end() || *place != higher) list.insert(place, higher);
}

void VEQDynCDSPOverlapMgr::RemovePair(int i, int j) {
    if (i == j) return;
    std::vector<int>& list = partners_[static_cast<std::size_t>(std::min(i, j))];
    const int higher = std::max(i, j);
    const auto place = std::lower_bound(list.begin(), list.end(), higher);
    if (place != list.end() && *place == higher) list.erase(place);
}
