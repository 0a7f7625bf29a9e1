#pragma once

#include <vector>

#include "Support/VEQTYV3Vector.h"

class VEQDynPhysical;

// The way that a body has gone in the last step, in implementation units.

/// Of its centre of mass.
VEQTYV3Vector GetLastWay(const VEQDynPhysical& body);
/// How far its turn has taken its ends. That of a ball takes nothing anywhere.
double MeasureLastWayOfEnds(const VEQDynPhysical& body);
/// Of its farthest point, in half thicknesses of the body.
double MeasureLastWay(const VEQDynPhysical& body);
/// Whether it has gone so far that it may have passed something which it has not touched before.
bool HasGoneFar(const VEQDynPhysical& body);
/// The same where others may have come as far to meet it.
bool MayHavePassed(const VEQDynPhysical& body);
/// Half thicknesses that two have to come at least, each, to pass each other.
inline constexpr double farToMeet = 0.5;

/// Bodies that may have passed others.
struct FarGone {
    std::vector<VEQDynPhysical*> byLoads;  // farther than their speed explains
    std::vector<VEQDynPhysical*> bySpeed;

    bool IsEmpty() const { return byLoads.empty() && bySpeed.empty(); }
};
