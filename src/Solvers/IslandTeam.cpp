#include "Solvers/IslandTeam.h"

#include <algorithm>

#include "Joint/VEQDynJoint.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/VEQDynMSSimuIsland.h"

namespace {

/// Contacts that take about as long as it takes to wake a thread. A joint takes as long as several.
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
    shared_.clear();
    std::size_t work = 0, longest = 0;
    for (VEQDynMSSimuIsland* island : islands) {
        if (ofCaller.AsksHost(*island)) continue;
        shared_.push_back(island);
        work += EstimateWork(*island);
        longest = std::max(longest, EstimateWork(*island));
    }
    if (work - longest < leastWork) return;

    while (static_cast<int>(helpers_.size()) + 1 < threads.GetNbThreads()) {
        Helper& helper = helpers_.emplace_back();
        helper.memory.reset(VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr));
        helper.simulator = makeSimulator_(*helper.memory);
    }
    std::erase_if(islands, [&](const VEQDynMSSimuIsland* island) { return !ofCaller.AsksHost(*island); });
    // The longest ones first: nobody should begin one when all others are done. They are dealt out, since each thread
    // begins with a part of the list.
    std::ranges::stable_sort(shared_, std::ranges::greater(),
                             [](const VEQDynMSSimuIsland* island) { return EstimateWork(*island); });
    const int nbShared = shared_.size(), nbThreads = threads.GetNbThreads();
    dealt_.clear();
    for (int thread = 0; thread < nbThreads; ++thread) {
        for (int i = thread; i < nbShared; i += nbThreads)
            dealt_.push_back(shared_[i]);
    }
    const auto advance = [&](int i, int thread) {
        dealt_[i]->Advance(thread == 0 ? ofCaller : *helpers_[thread - 1].simulator, step);
    };
    threads.Run(nbShared, 1, advance, (work - longest) / leastWork);
}
