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
        : delays_(allocator),
          ways_(allocator),
          pushes_(allocator),
          arePushed_(allocator),
          touching_(allocator),
          roots_(allocator),
          touches_(allocator) {}

    /// Before the bodies of an island take a step of length h.
    void Begin(const VEQDynMSSimuIsland& island, double h);
    /// Once they have.
    void MakeUp(const VEQDynMSSimuIsland& island, double h, const MotionSettings::Exactness& wanted);

private:
    /// A contact that has pushed, and its bodies; −1 for one that does not move.
    struct Push {
        const VEQDynCollision* contact;
        int bodies[2];
    };
    /// By which the energy of a body is half the square of M^½ v, in principal axes.
    struct RootOfInverseMass {
        explicit RootOfInverseMass(const VEQDynPhysical& body);
        VEQTYV3Vector Scale(const VEQTYV3Vector& v) const {
            return {angular.x * v.x, angular.y * v.y, angular.z * v.z};
        }
        double linear;
        VEQTYV3Vector angular;
    };

    void FindPushed(const VEQDynMSSimuIsland& island);
    void GiveBackSpeeds(const VEQDynMSSimuIsland& island, double h);
    bool HasFlownOff(const VEQDynMSSimuIsland& island, double h) const;
    void Spread(const VEQDynMSSimuIsland& island, double h);
    void StayApart(const VEQDynMSSimuIsland& island, const MotionSettings::Exactness& wanted);

    // Of the bodies, by their numbers in the island.
    ModelArray<VEQDynPhysical::Delay> delays_;  // empty if there are none
    ModelArray<VEQDynTwist> ways_;              // that they still have to go
    ModelArray<Push> pushes_;                   // in the last step that the contacts know of
    ModelArray<char> arePushed_;                // by them
    ModelArray<std::pair<int, int>> touching_;  // of which one may still take over the other's delay
    ModelArray<RootOfInverseMass> roots_;
    bool rolls_ = false;  // a single one, or slides
    Impulses touches_;    // hold them apart on these ways; two blocks for each body
};
