#include "Joint/Couplings/SwingTwist.h"

#include <algorithm>
#include <cmath>

namespace {

/// 1 / (1 + cos), kept finite where a joint is folded back on itself.
double GetShare(const VEQTYV3Vector& from, const VEQTYV3Vector& to) {
    return 1.0 / std::max(1.0 + Dot(from, to), 1e-6);
}

}  // namespace

VEQTYV3Vector CarryAlong(const VEQTYV3Vector& from, const VEQTYV3Vector& to, const VEQTYV3Vector& v) {
    const VEQTYV3Vector turn = Cross(from, to), change = Cross(turn, v);
    return v + change + GetShare(from, to) * Cross(turn, change);
}

SwingTwist::SwingTwist(const JointPose& pose) {
    const VEQTYV3Vector a = pose.GetAxisA(0), b = pose.GetAxisB(0), turn = Cross(a, b), y = pose.GetAxisB(1);
    sine = turn.Norm();
    cosine = Dot(a, b);
    axis = sine > 1e-12 ? 1.0 / sine * turn : pose.GetAxisA(1);
    twist = std::atan2(Dot(CarryAlong(a, b, pose.GetAxisA(2)), y), Dot(CarryAlong(a, b, pose.GetAxisA(1)), y));
    twisting = GetShare(a, b) * (a + b);
}
