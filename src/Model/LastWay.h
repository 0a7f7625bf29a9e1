#pragma once

#include <functional>
#include <span>
#include <vector>

#include "Frame/VEQDynRef.h"
#include "Model/VEQDynWrench.h"
#include "Support/VEQTYV3Vector.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynCollision;
class VEQDynPhysical;

// The way that a body has gone in the last step, in implementation units.

/// Of its centre of mass.
VEQTYV3Vector GetLastWay(const VEQDynPhysical& body);
/// Likewise its turn, also beyond half a one.
VEQTYV3Vector GetLastTurn(const VEQDynPhysical& body);
/// Where the point of it has been that is there now.
VEQTYV3Point GetFormerPlace(const VEQDynPhysical& body, const VEQTYV3Point& now);
/// From there to here, as a transformation of the world.
VEQTYVTransformation GetLastMotion(const VEQDynPhysical& body);
/// How far its turn has taken its ends. That of a ball takes only its middle anywhere, if its mass lies elsewhere.
double MeasureLastWayOfEnds(const VEQDynPhysical& body);
/// Of its farthest point, in half thicknesses of the body.
double MeasureLastWay(const VEQDynPhysical& body);
/// Whether it has gone so far that it may have passed something which it has not touched before.
bool HasGoneFar(const VEQDynPhysical& body);
/// The same where others may have come as far to meet it.
bool MayHavePassed(const VEQDynPhysical& body);
/// Half thicknesses that two have to come at least, each, to pass each other.
inline constexpr double farToMeet = 0.5;

/// Those that two bodies had in the last step.
std::span<const VEQDynRef<VEQDynCollision>> GetLastContacts(const VEQDynPhysical& a, const VEQDynPhysical& b);

/// Two bodies that have hit each other in the last step, and have not rebounded, go on together: a brake may hold one
/// of them back, and the other one would run into it again. So far they may be apart after a step of length h; 0: there
/// was no blow.
double MeasureGapAfterBlow(const VEQDynPhysical& a, const VEQDynPhysical& b, double h);

/// Bodies that may have passed others.
struct FarGone {
    std::vector<VEQDynPhysical*> byLoads;  // farther than their speed explains
    std::vector<VEQDynPhysical*> bySpeed;

    bool IsEmpty() const { return byLoads.empty() && bySpeed.empty(); }
};

/// A mechanism has met another one on its way through the step: where one of its bodies was then.
struct WayBack {
    VEQDynPhysical* body;
    VEQDynTwist way;
    double time;  // as a share of the step
};

/// Where a body that joints hold has got into somebody in the step.
struct SunkPlace {
    int pair;  // the two, among all that have got into each other
    VEQDynPhysical* body;
    VEQDynPhysical* other;  // of the same island; null where that does not move
    VEQTYV3Point point;
    VEQTYV3Vector out;  // unit direction
    double way;         // to where they touch; negative: they have got farther out
    double kept;        // as deep they are there, or the next step would not find the contact
};
/// Finds the places of a pair again, where its bodies stand now.
using LookAgain = std::function<void(int pair, std::vector<SunkPlace>& places)>;
