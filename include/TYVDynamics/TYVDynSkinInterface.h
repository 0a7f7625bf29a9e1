#pragma once

#include <memory>

/// A place on a skin, in whatever form the host keeps it.
class TYVDynSkinParam {
public:
    virtual ~TYVDynSkinParam() = default;
    virtual std::unique_ptr<TYVDynSkinParam> Clone() const = 0;
};

/// How a skin is to stop when a move over it leaves its domain. The library hands the value on and uses 1.
enum VEQCSStopCommand : int { eStopAtBoundary = 1 };

/// Surface of the host, for joints that hold a point, a plane or a line on it. It answers in the host's world and
/// length unit.
class TYVDynSkinInterface {
public:
    virtual ~TYVDynSkinInterface() = default;

    /// Place of the surface point nearest to a point; null when there is none.
    virtual std::unique_ptr<TYVDynSkinParam> ProjectPoint(const double point[3]) = 0;
    /// Point, first and second derivatives by the parameters u and v; a null output is not wanted.
    virtual void Evaluate(const TYVDynSkinParam& place, double point[3], double du[3], double dv[3], double duu[3],
                          double duv[3], double dvv[3]) = 0;
    /// The place reached from another one when its parameters change by du and dv; null when there is none.
    virtual std::unique_ptr<TYVDynSkinParam> GetClosePoint(const TYVDynSkinParam& start, double du, double dv,
                                                           VEQCSStopCommand stopCommand) = 0;
};

using TYVDynUserSkin = TYVDynSkinInterface;
