#pragma once

#include <TYVDynamics/TYVDynCurveInterface.h>

#include <cmath>

#include "tests/Host/Scene.h"

/// A curve as a host may have it: start + t · along + cos(t) · cosine + sin(t) · sine. Lines, circles, ellipses,
/// helices and cycloids are made so.
class HostCurve : public TYVDynUserCurve {
public:
    Vector along, start, cosine, sine;
    double begin = 0.0, end = 1.0;
    bool closed = false;
    bool projects = true;  // the library has to find points by itself where the host does not
    double metre = 1.0;

    Vector At(double t, int derivative = 0) const {
        const double turned = t + derivative * std::numbers::pi / 2.0;
        const Vector waves = std::cos(turned) * cosine + std::sin(turned) * sine;
        return derivative == 0 ? waves + start + t * along : derivative == 1 ? waves + along : waves;
    }
    void Evaluate(double t, double point[3], double d1[3], double d2[3], double d3[3]) override {
        int derivative = 0;
        for (double* out : {point, d1, d2, d3}) {
            const Vector v = metre * At(t, derivative++);
            if (!out) continue;
            out[0] = v.x;
            out[1] = v.y;
            out[2] = v.z;
        }
    }
    void GetParameterRange(double& tMin, double& tMax) override {
        tMin = begin;
        tMax = end;
    }
    bool IsClosed() override { return closed; }
    bool ProjectPoint(const double point[3], double& t) override {
        if (!projects) return false;
        const Vector p = 1.0 / metre * Vector{point[0], point[1], point[2]};
        constexpr int nbSamples = 200;
        double nearest = HUGE_VAL;
        for (int i = 0; i <= nbSamples; ++i) {
            const double at = begin + (end - begin) * i / nbSamples, distance = (At(at) - p).Norm();
            if (distance >= nearest) continue;
            nearest = distance;
            t = at;
        }
        return true;
    }
};
