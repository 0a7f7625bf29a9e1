#include "Model/LastWay.h"

#include <cmath>

#include "Model/VEQDynPhysical.h"

VEQTYV3Vector GetLastWay(const VEQDynPhysical& body) {
    return body.GetState().comPosition - body.GetPreviousState().comPosition;
}

double MeasureLastWayOfEnds(const VEQDynPhysical& body) {
    return (body.GetRadius() - body.GetHalfThickness()) * (body.GetTurned() - body.GetPreviousState().turned).Norm();
}

bool HasGoneFar(const VEQDynPhysical& body) {
    const double way = GetLastWay(body).Norm() + MeasureLastWayOfEnds(body);
    return way > body.GetHalfThickness() && std::isfinite(way);
}
