#include "Support/VEQTYV3x3Matrix.h"

#include "Support/VEQTYVQuaternion.h"

void VEQTYV3x3Matrix::SetRotation(VEQTYV3Vector axis, double angle) {
    axis.NormalizeRobustly();
    const double s = std::sin(0.5 * angle);
    VEQTYVQuaternion(std::cos(0.5 * angle), s * axis.x, s * axis.y, s * axis.z).ExportMatrix(*this);
    if (axis == VEQTYV3Vector()) *this = VEQTYV3x3Matrix();
}

void VEQTYV3x3Matrix::SetRotation(double a, double b, double c) {
    const double ca = std::cos(a), sa = std::sin(a), cb = std::cos(b), sb = std::sin(b), cc = std::cos(c),
                 sc = std::sin(c);
    *this = {cc * cb,
             cc * sb * sa - sc * ca,
             cc * sb * ca + sc * sa,  //
             sc * cb,
             sc * sb * sa + cc * ca,
             sc * sb * ca - cc * sa,  //
             -sb,
             cb * sa,
             cb * ca};
}

void VEQTYV3x3Matrix::SetRotation(VEQTYV3Vector from, VEQTYV3Vector to) {
    VEQTYVQuaternion turn;
    turn.SetFromVectors(from, to);
    turn.ExportMatrix(*this);
}

void VEQTYV3x3Matrix::GetEulerAngles(double& a, double& b, double& c) const {
    const VEQTYV3x3Matrix& r = *this;
    const double cosB = std::hypot(r(2, 1), r(2, 2));
    b = std::atan2(-r(2, 0), cosB);
    // With b at ±π/2 only the difference (or sum) of the other two is defined; c then takes 0.
    a = cosB > 1e-12 ? std::atan2(r(2, 1), r(2, 2)) : std::atan2(-r(1, 2), r(1, 1));
    // Taken from what is left after a, c makes up for the digits that a loses near there.
    const double sinA = std::sin(a), cosA = std::cos(a);
    c = std::atan2(sinA * r(0, 2) - cosA * r(0, 1), cosA * r(1, 1) - sinA * r(1, 2));
}
