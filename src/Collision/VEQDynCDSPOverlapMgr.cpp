#include "Collision/VEQDynCDSPOverlapMgr.h"

#include <algorithm>

void VEQDynCDSPOverlapMgr::Reset(int n) {
    partners_.resize(n);
    for (std::vector<int>& list : partners_)
        list.clear();
}

void VEQDynCDSPOverlapMgr::Renumber(std::span<const int> newNumbers, int n) {
    std::size_t nbStaying = 0;
    for (std::size_t i = 0; i < newNumbers.size(); ++i) {
        if (newNumbers[i] < 0) continue;
        std::vector<int>& list = partners_[i];
        for (int& partner : list)
            partner = newNumbers[partner];
        std::erase(list, -1);
        if (i != nbStaying) partners_[nbStaying].swap(list);
        ++nbStaying;
    }
    for (std::size_t i = nbStaying; i < partners_.size(); ++i)
        partners_[i].clear();
    partners_.resize(n);
}

void VEQDynCDSPOverlapMgr::AddPair(int i, int j) {
    if (i == j) return;
    std::vector<int>& list = partners_[std::min(i, j)];
    const int higher = std::max(i, j);
    const auto found = std::lower_bound(list.begin(), list.end(), higher);
    if (found == list.end() || *found != higher) list.insert(found, higher);
}

void VEQDynCDSPOverlapMgr::RemovePair(int i, int j) {
    if (i == j) return;
    std::vector<int>& list = partners_[std::min(i, j)];
    const int higher = std::max(i, j);
    const auto found = std::lower_bound(list.begin(), list.end(), higher);
    if (found != list.end() && *found == higher) list.erase(found);
}
