#pragma once

#include "Frame/Memory/ModelArray.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/Impulses/Impulses.h"
#include "Solvers/VEQDynMSSimuIsland.h"

/// Whoever has met somebody in the last step has been taken back to that place, so the blow comes late. Once it has
/// been solved, all whom it has thrown go on as if they had had their new speeds since they have met. Whom it has not
/// reached has lost no time, and makes up for none.
class LateBlows {
public:
    explicit LateBlows(VEQMemAllocator& allocator)
        : delays_(allocator), ways_(allocator), arePushed_(allocator), touching_(allocator), touches_(allocator) {}

    /// Before the bodies of an island take a step of length h.
    void Begin(const VEQDynMSSimuIsland& island, double h);
    /// Once they have.
    void MakeUp(const VEQDynMSSimuIsland& island, double h, const MotionSettings::Exactness& wanted);

private:
    void FindPushed(const VEQDynMSSimuIsland& island);
    void GiveBackSpeeds(const VEQDynMSSimuIsland& island, double h);
    bool HasFlownOff(const VEQDynMSSimuIsland& island, double h) const;
    void Spread(const VEQDynMSSimuIsland& island, double h);
    void StayApart(const VEQDynMSSimuIsland& island, const MotionSettings::Exactness& wanted);

    // Of the bodies, by their numbers in the island.
    ModelArray<VEQDynPhysical::Delay> delays_;  // empty if there are none
    ModelArray<VEQDynTwist> ways_;              // that they still have to go
    ModelArray<char> arePushed_;                // by contacts, in the last step that these know of
    ModelArray<std::pair<int, int>> touching_;  // that both move, and have not handed on the delay of one of them yet
    bool rolls_ = false;                        // a single one, or slides
    Impulses touches_;                          // hold them apart on these ways; two blocks for each body
};
