#include "Model/LastWay.h"

#include <cmath>

#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynShape.h"

VEQTYV3Vector GetLastWay(const VEQDynPhysical& body) {
    return body.GetState().comPosition - body.GetPreviousState().comPosition;
}

double MeasureLastWayOfEnds(const VEQDynPhysical& body) {
    const bool isBall = body.GetShape() && body.GetShape()->GetKind() == eSphere;
    const double reach = isBall ? (body.GetTransformationRef().GetVector() - body.GetState().comPosition).Norm()
                                : body.GetRadius() - body.GetHalfThickness();
    return reach * (body.GetTurned() - body.GetPreviousState().turned).Norm();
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
