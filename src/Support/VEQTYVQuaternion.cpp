/*
 * Converts rotations between quaternions, matrices, Euler angles and angle-axis form, and builds
 * or blends them. Euler angles are read from the matrix, whose formula holds for unit quaternions,
 * so callers normalise before exporting. Since q and -q are the same rotation, importing, reading
 * the angle and interpolating each pick a sign first.
 */
#include "Support/VEQTYVQuaternion.h"

bool VEQTYVQuaternion::Normalize(double tolerance) {
    const double norm = Norm();
    // Negated so that a NaN norm is refused too; an infinite one would scale finite components to
    // 0.
    if (!(norm > tolerance) || std::isinf(norm)) return false;
    *this = *this * (1.0 / norm);
    return true;
}

void VEQTYVQuaternion::ImportMatrix(const VEQTYV3x3Matrix& r) {
    // Each entry is 4 q[i]²; the largest one is at least 1, so its root is safe to divide by.
    const double square[4] = {1 + r(0, 0) + r(1, 1) + r(2, 2), 1 + r(0, 0) - r(1, 1) - r(2, 2),
                              1 - r(0, 0) + r(1, 1) - r(2, 2), 1 - r(0, 0) - r(1, 1) + r(2, 2)};
    // For a half turn about z the entries are 0, 0, 0 and 4: the default case gives z = 0.5 * 2 =
    // 1, where dividing by w would fail.
    const int largest = static_cast<int>(std::max_element(square, square + 4) - square);
    const double twice = std::sqrt(square[largest]);
    const double s = 0.5 / twice;
    switch (largest) {
        case 0:
            *this = {0.5 * twice, s * (r(2, 1) - r(1, 2)), s * (r(0, 2) - r(2, 0)), s * (r(1, 0) - r(0, 1))};
            break;
        case 1:
            *this = {s * (r(2, 1) - r(1, 2)), 0.5 * twice, s * (r(1, 0) + r(0, 1)), s * (r(0, 2) + r(2, 0))};
            break;
        case 2:
            *this = {s * (r(0, 2) - r(2, 0)), s * (r(1, 0) + r(0, 1)), 0.5 * twice, s * (r(2, 1) + r(1, 2))};
            break;
        default:
            *this = {s * (r(1, 0) - r(0, 1)), s * (r(0, 2) + r(2, 0)), s * (r(2, 1) + r(1, 2)), 0.5 * twice};
    }
    if (w < 0.0) *this = -*this;
}

void VEQTYVQuaternion::ExportMatrix(VEQTYV3x3Matrix& rotation) const {
    rotation = GetMatrix();
}

void VEQTYVQuaternion::ExportAngles(double (&angles)[3]) const {
    GetMatrix().GetEulerAngles(angles[0], angles[1], angles[2]);
}

void VEQTYVQuaternion::GetAngleAxis(double& angle, VEQTYV3Vector& axis, double tolerance) const {
    axis = w < 0.0 ? -GetVectorPart() : GetVectorPart();
    const double sine = axis.Normalize();
    if (sine > tolerance) {
        // Only the ratio counts here, so a length slightly off 1 does not change the angle.
        angle = 2 * std::atan2(sine, std::abs(w));
    } else {
        angle = 0.0;
        axis = {1, 0, 0};
    }
}

void VEQTYVQuaternion::SetFromVectors(VEQTYV3Vector from, VEQTYV3Vector to) {
    *this = VEQTYVQuaternion();
    if (!(from.NormalizeRobustly() > 0.0) || !(to.NormalizeRobustly() > 0.0)) return;
    // The sum of the directions has the length 2 cos(angle / 2) and stays exact up to opposite ones.
    VEQTYV3Vector middle = from + to;
    const double length = middle.NormalizeRobustly();
    // For perpendicular directions the length is 1.414 and this product 0.707 long, so the check
    // below sums to 0.5 + 0.5 = 1.
    VEQTYV3Vector axis = Cross(from, middle);  // sin(angle / 2) long
    // Of opposite directions the sum is a rounding error, which may point anywhere.
    if (axis.SquareNorm() + 0.25 * length * length < 0.5) axis = AnyPerpendicular(from);
    *this = {0.5 * length, axis.x, axis.y, axis.z};
    Normalize();
}

VEQTYVQuaternion VEQTYVQuaternion::Slerp(const VEQTYVQuaternion& a, const VEQTYVQuaternion& b, double f) {
    // With the nearer sign the angle below is at most π/2, so its sine vanishes only near 0, which
    // the linear branch takes.
    const VEQTYVQuaternion near = Dot(a, b) < 0.0 ? -b : b;
    const double angle = std::atan2((near - a).Norm(), (near + a).Norm()) * 2;
    VEQTYVQuaternion between;
    if (angle < 1e-8) {  // sin(x)/sin(y) is x/y to rounding
        between = a * (1 - f) + near * f;
    } else {
        between = a * (std::sin((1 - f) * angle) / std::sin(angle)) + near * (std::sin(f * angle) / std::sin(angle));
    }
    between.Normalize();
    return between;
}
