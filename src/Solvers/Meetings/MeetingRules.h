#pragma once

#include <span>
#include <vector>

#include "Model/Controllers/LedBody.h"
#include "Model/VEQDynPhysical.h"

// Who may meet whom on the ways that they have gone in a step, and how far they may have got into each other, or past,
// before anybody sees it. The first one of two can move.

/// Rays, those of wheels, reach beyond their shape.
bool MayMeetOthers(const VEQDynCollidable& collidable);
/// Lists the bodies that joints hold; none if nobody would see how far they have gone.
void FindJointed(std::span<VEQDynPhysical* const> moved, std::vector<VEQDynPhysical*>& jointed);

/// Half thickness of a body that may pass another one. Nobody knows how thick the walls of a mesh are that is not
/// convex: the other one may not pass them, either. What is fixed does not tell how thick it is.
double GetHalfWall(const VEQDynCollidable& body, const VEQDynCollidable& other);
/// Of the thinner one of two that can move.
double GetThinner(const VEQDynCollidable& a, const VEQDynCollidable& b);
/// So far two thrown ones may go beside each other, and neither has passed the other one: rain falls together.
double GetFarToPass(const VEQDynPhysical& a, const VEQDynPhysical& b);
/// Half the shortest side of all of a body: one sees less of how deep it is in others than of the thickness of its
/// parts. Nobody passes them meanwhile.
double GetHalfSide(const VEQDynCollidable& body);
/// Of the one with the shorter side of two that can move.
double GetShorterSide(const VEQDynCollidable& a, const VEQDynCollidable& b);
/// The same as for those that pass, where nobody sees that they have got into each other.
double GetFarToSee(const VEQDynPhysical& a, const VEQDynPhysical& b, double share);
bool HaveStayedBeside(const VEQDynPhysical& a, const VEQDynPhysical& b, double far);
/// Whether it has gone half as far as that: two who have not have stayed beside each other.
bool HasStrayed(const VEQDynPhysical& body, double share);
/// Whoever is deep in a surface may leave it on the wrong side.
bool IsSolid(const VEQDynShape& shape);
/// Likewise of all that a compound is made of.
bool HasSolidParts(const VEQDynShape& shape);

/// Who takes a body to a keyframe has to know why it has not got there, but has been taken such a way back.
void TellHand(VEQDynPhysical& body, const VEQTYV3Vector& back);

/// Half thicknesses that one may sink into another one before anybody sees it.
inline constexpr double farToSee = 0.02;
/// The same for what joints hold: it costs more to get it out.
inline constexpr double farToSeeOfJointed = 0.05;
/// The same for whoever lies on one of his sides.
inline constexpr double shallowOnSide = 0.01;
/// Of a heap of more bodies that touch each other hosts see less, and pay for every step. There only those look back
/// who have gone so many half thicknesses, and only those get out of each other who are so many half sides deep: others
/// are left to their contacts.
inline constexpr int mostInHeap = 20;
inline constexpr double farInLargeHeap = 0.1, shallowInLargeHeap = 0.05;
/// Times as deep as before: too little to do anything about it.
inline constexpr double slightlyDeeper = 1.5;
