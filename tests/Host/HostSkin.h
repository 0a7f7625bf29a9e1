#pragma once

#include <TYVDynamics/TYVDynSkinInterface.h>

#include <algorithm>
#include <cmath>

#include "tests/Host/Scene.h"

/// Surfaces that turn about z, as a host may have them: at the angle u and the parameter v the point is
/// (r(v) cos u, r(v) sin u, h(v)).
class HostSkin : public TYVDynUserSkin {
public:
    struct Place final : TYVDynSkinParam {
        Place(double newU, double newV) : u(newU), v(newV) {}
        std::unique_ptr<TYVDynSkinParam> Clone() const override { return std::make_unique<Place>(*this); }
        double u, v;
    };
    /// r and h with their first and second derivatives.
    struct Profile {
        double r[3], h[3];
    };
    virtual Profile GetProfile(double v) const = 0;
    /// Of the point at a distance from the axis and a height.
    virtual double Project(double distance, double height) const = 0;

    double vMin = -HUGE_VAL, vMax = HUGE_VAL;
    double metre = 1.0;

    std::unique_ptr<TYVDynSkinParam> ProjectPoint(const double point[3]) override {
        const double v = Project(std::hypot(point[0], point[1]) / metre, point[2] / metre);
        return std::make_unique<Place>(std::atan2(point[1], point[0]), std::clamp(v, vMin, vMax));
    }
    std::unique_ptr<TYVDynSkinParam> GetClosePoint(const TYVDynSkinParam& start, double du, double dv,
                                                   VEQCSStopCommand) override {
        const auto& from = static_cast<const Place&>(start);
        return std::make_unique<Place>(from.u + du, std::clamp(from.v + dv, vMin, vMax));
    }
    void Evaluate(const TYVDynSkinParam& place, double point[3], double du[3], double dv[3], double duu[3],
                  double duv[3], double dvv[3]) override {
        const auto& [u, v] = GetUV(place);
        const auto [r, h] = GetProfile(v);
        const double c = std::cos(u), s = std::sin(u);
        const auto write = [&](double* out, double x, double y, double z) {
            if (!out) return;
            out[0] = metre * x;
            out[1] = metre * y;
            out[2] = metre * z;
        };
        write(point, r[0] * c, r[0] * s, h[0]);
        write(du, -r[0] * s, r[0] * c, 0.0);
        write(dv, r[1] * c, r[1] * s, h[1]);
        write(duu, -r[0] * c, -r[0] * s, 0.0);
        write(duv, -r[1] * s, r[1] * c, 0.0);
        write(dvv, r[2] * c, r[2] * s, h[2]);
    }

private:
    static std::pair<double, double> GetUV(const TYVDynSkinParam& place) {
        const auto& at = static_cast<const Place&>(place);
        return {at.u, at.v};
    }
};

/// v is the latitude; the poles are on the z axis.
class HostSphere final : public HostSkin {
public:
    explicit HostSphere(double r) : radius(r) {
        vMin = -std::numbers::pi / 2.0;
        vMax = std::numbers::pi / 2.0;
    }
    Profile GetProfile(double v) const override {
        const double c = radius * std::cos(v), s = radius * std::sin(v);
        return {{c, -s, -c}, {s, c, -s}};
    }
    double Project(double distance, double height) const override { return std::atan2(height, distance); }
    double radius;
};

/// v is the height.
class HostCylinder final : public HostSkin {
public:
    explicit HostCylinder(double r) : radius(r) {}
    Profile GetProfile(double v) const override { return {{radius, 0.0, 0.0}, {v, 1.0, 0.0}}; }
    double Project(double, double height) const override { return height; }
    double radius;
};
