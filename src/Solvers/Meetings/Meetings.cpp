#include "Solvers/Meetings/Meetings.h"

#include <utility>

#include "Solvers/VEQDynMotionSolverImp.h"

double Meetings::FindFirst(const FarGone& bodies, bool areSteady) {
    travellers_.Begin(false, areSteady);
    for (VEQDynPhysical* body : bodies.byLoads)
        travellers_.LookBack(*body, true, true);
    travellers_.LookBack(bodies.bySpeed);
    travellers_.FindNeighbours([](const VEQDynCollidable&) { return true; });
    double earliest = 1.0;
    for (const auto& [a, b] : travellers_.GetNeighbours())
        earliest = travellers_.Meet(a, b).FindTime(earliest);
    return earliest;
}

void Meetings::Settle(VEQDynMotionSolverImp& solver, bool mayMechanismsGoBack) {
    const std::span<VEQDynPhysical* const> moved = solver.GetAwake();
    contacts_.Forget();
    // Who will go back, but does not yet: loose bodies stop where they have met him.
    mechanisms_.Find(mayMechanismsGoBack ? moved : std::span<VEQDynPhysical* const>());
    thrown_.Stop(moved);
    if (!mayMechanismsGoBack) return;
    solver.GoBack(mechanisms_.GetWaysBack());
    mechanisms_.Arrive();
    contacts_.LookAgain();
    solver.GetApart(sunk_.Find(moved), [this](int pair, auto& places) { sunk_.MeasurePlaces(pair, places); });
    std::vector<char> haveGotOut = sunk_.FindWhoGotOut();
    if (haveGotOut.empty()) return;
    contacts_.LookAgain();
    thrown_.StopAgain(std::move(haveGotOut), moved);
}
