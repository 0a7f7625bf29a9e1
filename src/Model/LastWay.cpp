#include "Model/LastWay.h"

#include <cmath>

#include "Model/VEQDynPhysical.h"

VEQTYV3Vector GetLastWay(const VEQDynPhysical& body) {
    return body.GetState().comPosition - body.GetPreviousState().comPosition;
}

double MeasureLastWayOfEnds(const VEQDynPhysical& body) {
    return (body.GetRadius() - body.GetHalfThickness()) * (body.GetTurned() - body.GetPreviousState().turned).Norm();
}

double MeasureLastWay(const VEQDynPhysical& body) {
    const double way = GetLastWay(body).Norm() + MeasureLastWayOfEnds(body);
    return std::isfinite(way) ? way / body.GetHalfThickness() : 0.0;
}

bool HasGoneFar(const VEQDynPhysical& body) {
    return MeasureLastWay(body) > 1.0;
}

bool MayHavePassed(const VEQDynPhysical& body) {
    return MeasureLastWay(body) > farToMeet;
}
