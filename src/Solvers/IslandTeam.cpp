#include "Solvers/IslandTeam.h"

#include <algorithm>
#include <functional>

#include "Joint/VEQDynJoint.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/VEQDynMSSimuIsland.h"

namespace {

/// Contacts that take longer than it takes to call a thread. A joint takes as long as several.
constexpr std::size_t leastWork = 200, workOfJoint = 5;

std::size_t EstimateWork(const VEQDynMSSimuIsland& island) {
    return island.GetContacts().size() + workOfJoint * island.GetJoints().size();
}

}  // namespace

bool LooksAtOthers(const VEQDynPhysical& body) {
    return std::ranges::any_of(body.GetForceElements(), [&](const auto& force) {
        const VEQDynPhysical* carrier = force->GetCarrier();
        return carrier && carrier != &body && carrier->IsActive();
    });
}

bool VEQDynConstraintSolverSimulator::AsksHost(const VEQDynMSSimuIsland& island) const {
    return std::ranges::any_of(island.GetJoints(), [](const VEQDynJoint* joint) { return joint->AsksHost(); });
}

void IslandTeam::Advance(std::vector<VEQDynMSSimuIsland*>& islands, double step, ThreadTeam& threads,
                         VEQDynConstraintSolverSimulator& ofCaller) {
    const auto looksAtOthers = [](const VEQDynMSSimuIsland* island) {
        return std::ranges::any_of(island->GetBodies(), [](const auto* body) { return LooksAtOthers(*body); });
    };
    if (threads.GetNbThreads() < 2 || islands.size() < 2 || std::ranges::any_of(islands, looksAtOthers)) return;
    const std::size_t nbThreads = threads.GetNbThreads();
    std::size_t ofAll = 0;
    for (const VEQDynMSSimuIsland* island : islands)
        ofAll += EstimateWork(*island);
    // All threads share a heap that would keep one of them busy until long after the others are done.
    const auto isLeftToCaller = [&](const VEQDynMSSimuIsland* island) {
        return ofCaller.AsksHost(*island) || (ofCaller.Divides(*island) && nbThreads * EstimateWork(*island) > ofAll);
    };
    shared_.clear();
    std::size_t work = 0;
    for (VEQDynMSSimuIsland* island : islands) {
        if (isLeftToCaller(island)) continue;
        shared_.push_back({EstimateWork(*island), island});
        work += shared_.back().work;
    }
    // The longest ones first: nobody should begin one when all others are done. Small ones fill the gaps.
    const auto isLong = [](const Shared& one) { return one.work >= leastWork; };
    const auto small = std::stable_partition(shared_.begin(), shared_.end(), isLong);
    std::stable_sort(shared_.begin(), small, [](const Shared& a, const Shared& b) { return a.work > b.work; });
    if (shared_.empty() || work - shared_.front().work < leastWork) return;

    while (helpers_.size() + 1 < nbThreads) {
        Helper& helper = helpers_.emplace_back();
        helper.memory.reset(VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr));
        helper.simulator = makeSimulator_(*helper.memory);
    }
    std::erase_if(islands, std::not_fn(isLeftToCaller));
    // They are dealt out, since each thread begins with a part of the list.
    const std::span<const Shared> longOnes(shared_.begin(), small), smallOnes(small, shared_.end());
    const auto getBegin = [&](std::size_t thread) { return thread * smallOnes.size() / nbThreads; };
    dealt_.clear();
    for (std::size_t thread = 0; thread < nbThreads; ++thread) {
        for (std::size_t i = thread; i < longOnes.size(); i += nbThreads)
            dealt_.push_back(longOnes[i].island);
        for (std::size_t i = getBegin(thread); i < getBegin(thread + 1); ++i)
            dealt_.push_back(smallOnes[i].island);
    }
    const int nbDealt = std::ssize(dealt_);
    const auto advance = [&](int i, int thread) {
        if (i + 1 < nbDealt) dealt_[i + 1]->FetchFirst();
        dealt_[i]->Advance(thread == 0 ? ofCaller : *helpers_[thread - 1].simulator, step);
    };
    threads.Run(nbDealt, 1, advance, (work - shared_.front().work) / leastWork);
}
