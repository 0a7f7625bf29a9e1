#pragma once

#include <TYVDynamics/TYVDynSkinInterface.h>

#include "Frame/VEQDynAddRefClass.h"
#include "Support/VEQTYVTransformation.h"

class TYVDynFactory;

/// Surface of a joint: the host's skin, seen from the frame of the body that carries it, in the library's length unit.
/// Without a host skin it is a point in the origin.
class VEQDynSkin final : public VEQDynAddRefClass {
public:
    struct Point {
        VEQTYV3Point point;
        VEQTYV3Vector du, dv, duu, duv, dvv;  // derivatives by the parameters
    };

    VEQDynSkin(VEQMemAllocator& allocator, TYVDynFactory& factory) : VEQDynAddRefClass(allocator), factory_(factory) {}

    /// The host keeps its skin alive while it is set.
    void SetUserSkin(TYVDynSkinInterface* skin) { userSkin_ = skin; }
    TYVDynSkinInterface* GetUserSkin() const { return userSkin_; }
    /// Frame in the world in which the surface is told.
    void SetPlacement(const VEQTYVTransformation& placement);

    /// The point, with derivatives up to an order from 0 to 2.
    Point Evaluate(const TYVDynSkinParam& place, int order = 0) const;
    /// Place of the surface point nearest to a point of the world; null when there is none.
    std::unique_ptr<TYVDynSkinParam> ProjectPoint(const VEQTYV3Point& point) const;
    /// The same for a point in the skin's frame.
    std::unique_ptr<TYVDynSkinParam> ProjectPointInFrame(const VEQTYV3Point& point) const;
    /// The place reached from another one when its parameters change by du and dv; null when there is none.
    std::unique_ptr<TYVDynSkinParam> GetClosePoint(const TYVDynSkinParam& start, double du, double dv,
                                                   VEQCSStopCommand stopCommand) const;

private:
    TYVDynFactory& factory_;
    TYVDynSkinInterface* userSkin_ = nullptr;
    VEQTYVTransformation placement_;  // host unit
};
