#include "Shapes/Curves/VEQDynSkin.h"

#include "Frame/UnitScaling.h"

void VEQDynSkin::SetPlacement(const VEQTYVTransformation& placement) {
    placement_ = FromImplPlacement(factory_, placement);
}

VEQDynSkin::Point VEQDynSkin::Evaluate(const TYVDynSkinParam& place, int order) const {
    if (!userSkin_) return {};
    Point p;
    const auto wanted = [&](VEQTYV3Vector& v, int itsOrder) { return itsOrder <= order ? &v.x : nullptr; };
    userSkin_->Evaluate(place, &p.point.x, wanted(p.du, 1), wanted(p.dv, 1), wanted(p.duu, 2), wanted(p.duv, 2),
                        wanted(p.dvv, 2));
    p.point -= placement_.GetVector();
    for (VEQTYV3Vector* v : {static_cast<VEQTYV3Vector*>(&p.point), &p.du, &p.dv, &p.duu, &p.duv, &p.dvv})
        *v = ToImplDistanceVector(factory_, placement_.GetMatrix().MultTranspose(*v));
    return p;
}

std::unique_ptr<TYVDynSkinParam> VEQDynSkin::ProjectPoint(const VEQTYV3Point& point) const {
    if (!userSkin_) return nullptr;
    const VEQTYV3Vector hostPoint = FromImplPosition(factory_, point);
    return userSkin_->ProjectPoint(&hostPoint.x);
}

std::unique_ptr<TYVDynSkinParam> VEQDynSkin::ProjectPointInFrame(const VEQTYV3Point& point) const {
    if (!userSkin_) return nullptr;
    const VEQTYV3Point hostPoint = placement_ * VEQTYV3Point(FromImplDistanceVector(factory_, point));
    return userSkin_->ProjectPoint(&hostPoint.x);
}

std::unique_ptr<TYVDynSkinParam> VEQDynSkin::GetClosePoint(const TYVDynSkinParam& start, double du, double dv,
                                                           VEQCSStopCommand stopCommand) const {
    return userSkin_ ? userSkin_->GetClosePoint(start, du, dv, stopCommand) : nullptr;
}
