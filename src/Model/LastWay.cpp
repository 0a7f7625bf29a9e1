/*
 * Compares a body's present state with the one kept from before the step, to tell how it has moved
 * and whether it may have skipped past something. The measures build on each other: way and turn
 * give the way of the farthest point, which the two tests hold against their limits in half
 * thicknesses. The last two functions look at the contacts of a pair in that step.
 */
#include "Model/LastWay.h"

#include <cmath>

#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynShape.h"

VEQTYV3Vector GetLastWay(const VEQDynPhysical& body) {
    return body.GetState().comPosition - body.GetPreviousState().comPosition;
}

VEQTYV3Vector GetLastTurn(const VEQDynPhysical& body) {
    return body.GetTurned() - body.GetPreviousState().turned;
}

VEQTYV3Point GetFormerPlace(const VEQDynPhysical& body, const VEQTYV3Point& now) {
    const VEQDynPhysical::PreviousState& former = body.GetPreviousState();
    // The arm in principal axes stays the same while a rigid body moves, so the former pose can
    // carry it back.
    const VEQTYV3Vector arm =
        body.GetState().principalAxes.MultTranspose(now - VEQTYV3Point(body.GetState().comPosition));
    return VEQTYV3Point(former.comPosition + former.comOrientation.GetMatrix() * arm);
}

VEQTYVTransformation GetLastMotion(const VEQDynPhysical& body) {
    const VEQDynPhysical::PreviousState& former = body.GetPreviousState();
    const VEQTYV3x3Matrix turn = body.GetState().principalAxes * former.comOrientation.GetMatrix().Transpose();
    // Chosen so that the former centre of mass lands on the present one: without a turn, from x =
    // 1 to x = 3 is a shift by 2.
    return {body.GetState().comPosition - turn * former.comPosition, turn};
}

double MeasureLastWayOfEnds(const VEQDynPhysical& body) {
    const bool isBall = body.GetShape() && body.GetShape()->GetKind() == eSphere;
    const double reach = isBall ? (body.GetTransformationRef().GetVector() - body.GetState().comPosition).Norm()
                                : body.GetRadius() - body.GetHalfThickness();
    return reach * GetLastTurn(body).Norm();
}

double MeasureLastWay(const VEQDynPhysical& body) {
    // Way and turn are added as if they pointed the same way, so this is rather too much than too
    // little.
    const double way = GetLastWay(body).Norm() + MeasureLastWayOfEnds(body);
    // A way that is not finite counts as none, so neither test below reports such a body. With a
    // half thickness of 0.1, a way of 0.06 gives 0.6: enough for MayHavePassed, not for
    // HasGoneFar.
    return std::isfinite(way) ? way / body.GetHalfThickness() : 0.0;
}

bool HasGoneFar(const VEQDynPhysical& body) {
    return MeasureLastWay(body) > 1.0;
}

bool MayHavePassed(const VEQDynPhysical& body) {
    return MeasureLastWay(body) > farToMeet;
}

std::span<const VEQDynRef<VEQDynCollision>> GetLastContacts(const VEQDynPhysical& a, const VEQDynPhysical& b) {
    const auto* known = a.FindCollisionMapItem(b);
    if (!known || known->GetCollisions().empty()) known = b.FindCollisionMapItem(a);  // one knows them for both
    if (!known || known->GetAge() != -1) return {};
    return known->GetCollisions();
}

double MeasureGapAfterBlow(const VEQDynPhysical& a, const VEQDynPhysical& b, double h) {
    constexpr double slight = 0.01;  // share of the speed that the blow has taken, with which they may part
    if (a.IsFixed() || b.IsFixed()) return 0.0;
    double force = 0.0;
    for (const VEQDynRef<VEQDynCollision>& contact : GetLastContacts(a, b)) {
        const bool mayRebound = contact->GetRestitution() > 0.0;
        // Contacts that may rebound, or are only ahead, add nothing.
        force += mayRebound || contact->GetContactInfo().isAhead ? 0.0 : contact->GetRowMultipliers()[0];
    }
    // Force times h times the inverse masses is the speed taken, and h once more makes it a way:
    // 1000, h = 0.01 and inverse masses of 1 each give 20, then 0.2, of which 0.002 is allowed.
    return slight * h * h * force * (a.GetState().inverseMass + b.GetState().inverseMass);
}
