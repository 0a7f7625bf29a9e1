#include "Collision/VEQDynCDSPOverlapMgr.h"

#include <algorithm>

void VEQDynCDSPOverlapMgr::Reset(int n) {
    partners_.resize(n);
    for (auto& list : partners_)
        list.clear();
    nbPairs_ = 0;
    nbNumbers_ = 0;
    freeNumbers_.clear();
}

void VEQDynCDSPOverlapMgr::Renumber(std::span<const int> newNumbers, int n) {
    std::size_t nbStaying = 0;
    for (std::size_t i = 0; i < newNumbers.size(); ++i) {
        auto& list = partners_[i];
        std::erase_if(list, [&](Partner& partner) {
            partner.index = newNumbers[i] < 0 ? -1 : newNumbers[partner.index];
            if (partner.index < 0) FreeNumber(partner);
            return partner.index < 0;
        });
        if (newNumbers[i] < 0) continue;
        if (i != nbStaying) partners_[nbStaying].swap(list);
        ++nbStaying;
    }
    for (std::size_t i = nbStaying; i < partners_.size(); ++i)
        partners_[i].clear();
    partners_.resize(n);
}

void VEQDynCDSPOverlapMgr::AddCandidate(int i, int j) {
    if (i == j) return;
    auto& list = partners_[std::min(i, j)];
    const int higher = std::max(i, j);
    const auto found = std::ranges::lower_bound(list, higher, {}, &Partner::index);
    if (found == list.end() || found->index != higher) list.insert(found, {higher, -1});
}

void VEQDynCDSPOverlapMgr::RemoveCandidate(int i, int j) {
    if (i == j) return;
    auto& list = partners_[std::min(i, j)];
    const int higher = std::max(i, j);
    const auto found = std::ranges::lower_bound(list, higher, {}, &Partner::index);
    if (found == list.end() || found->index != higher) return;
    FreeNumber(*found);
    list.erase(found);
}

int VEQDynCDSPOverlapMgr::GetNumber(int i, int j) const {
    if (std::max(i, j) >= std::ssize(partners_)) return -1;
    const auto& list = partners_[std::min(i, j)];
    const auto found = std::ranges::lower_bound(list, std::max(i, j), {}, &Partner::index);
    return found != list.end() && found->index == std::max(i, j) ? found->number : -1;
}

void VEQDynCDSPOverlapMgr::TakeNumber(Partner& partner) {
    partner.number = nbNumbers_;
    if (freeNumbers_.empty()) {
        ++nbNumbers_;
    } else {
        partner.number = freeNumbers_.back();
        freeNumbers_.pop_back();
    }
    newNumbers_.push_back(partner.number);
}
