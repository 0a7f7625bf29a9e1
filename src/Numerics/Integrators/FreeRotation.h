#pragma once

#include "Support/VEQTYV3Vector.h"
#include "Support/VEQTYVQuaternion.h"

/// Turn by the length of a vector about its direction.
VEQTYVQuaternion MakeTurn(const VEQTYV3Vector& turn);
/// Such a vector from one orientation to another: at most half a turn.
VEQTYV3Vector MeasureTurn(const VEQTYVQuaternion& from, const VEQTYVQuaternion& to);

/// Orientation of the principal axes after a free rotation that begins with an angular velocity in world axes. However
/// slender the body, its energy and its angular momentum stay.
VEQTYVQuaternion TurnFreely(VEQTYVQuaternion orientation, const VEQTYV3Vector& inversePrincipalMoments,
                            const VEQTYV3Vector& angularVelocity, double time);
