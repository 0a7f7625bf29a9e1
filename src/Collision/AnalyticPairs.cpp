#include "Collision/AnalyticPairs.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"

namespace {

/// Unit vector, or a fallback where there is no direction.
VEQTYV3Vector Unit(VEQTYV3Vector v, const VEQTYV3Vector& fallback) {
    return v.Normalize() > 0.0 ? v : fallback;
}

}  // namespace

// Spheres

void VEQDynCDOpSphereSphere::ComputeProximity() {
    const double rb = B<VEQDynSphere>().GetRadius(), reach = A<VEQDynSphere>().GetRadius() + rb;
    const VEQTYV3Vector d = placementA_.GetVector() - placementB_.GetVector();
    const double square = d.SquareNorm();
    if (square > reach * reach) return;
    const double distance = std::sqrt(square);
    const VEQTYV3Vector normal = square < 1e-6 * reach * reach ? VEQTYV3Vector(0, 0, 1) : d / distance;
    Touch(placementB_.GetVector() + rb * normal, normal, reach - distance, 0, 0);
}

void VEQDynCDOpSpherePlane::ComputeProximity() {
    const VEQTYV3Vector normal = placementB_.GetMatrix().GetColumn(2);
    const double radius = A<VEQDynSphere>().GetRadius();
    const double height = Dot(placementA_.GetVector() - placementB_.GetVector(), normal);
    if (height > radius) return;
    Touch(placementA_.GetVector() - height * normal, normal, radius - height, 0, 0);
}

void VEQDynCDOpSphereBox::ComputeProximity() {
    const double radius = A<VEQDynSphere>().GetRadius();
    const VEQTYV3Vector half = B<VEQDynBox>().GetHalfExtents();
    const VEQTYV3Point q = GetCenterInB();
    const double side[3] = {q.x < 0 ? -1.0 : 1.0, q.y < 0 ? -1.0 : 1.0, q.z < 0 ? -1.0 : 1.0};

    double beyond[3];  // how far the centre lies outside the faces of each axis
    double square = 0.0;
    int nbOutside = 0, firstOutside = 0;
    for (int i = 2; i >= 0; --i) {
        beyond[i] = std::abs(q[i]) - half[i];
        if (beyond[i] > radius) return;
        if (beyond[i] < 0.0) continue;
        square += beyond[i] * beyond[i];
        firstOutside = i;
        ++nbOutside;
    }
    if (square > radius * radius) return;

    // A centre inside leaves by the nearest face.
    const bool isFace = nbOutside <= 1;
    int axis = firstOutside;
    if (nbOutside == 0) axis = beyond[2] >= beyond[0] && beyond[2] >= beyond[1] ? 2 : beyond[0] >= beyond[1] ? 0 : 1;
    if (isFace) {
        VEQTYV3Point point = q;
        VEQTYV3Vector normal;
        point[axis] = side[axis] * half[axis];
        normal[axis] = side[axis];
        TouchInB(point, normal, radius - beyond[axis], 1, 65 + 2 * axis + (side[axis] > 0.0));
        return;
    }

    VEQTYV3Point point;
    VEQTYV3Vector away;  // some outward direction for a centre exactly on the edge or vertex
    for (int i = 0; i < 3; ++i) {
        const bool outside = beyond[i] >= 0.0;
        point[i] = outside ? side[i] * half[i] : q[i];
        away[i] = outside ? side[i] : 0.0;
    }
    const int positive[3] = {side[0] > 0.0, side[1] > 0.0, side[2] > 0.0};
    int element = 17 + 4 * positive[0] + 2 * positive[1] + positive[2];
    if (beyond[2] < 0.0) element = 33 + positive[0] + 2 * positive[1];
    if (beyond[1] < 0.0) element = 37 + positive[2] + 2 * positive[0];
    if (beyond[0] < 0.0) element = 41 + positive[1] + 2 * positive[2];
    away.Normalize();
    TouchInB(point, Unit(q - point, away), radius - std::sqrt(square), 1, element);
}

bool ComputeCapsuleSphereContact(const VEQDynCapsule& capsule, const VEQTYV3Point& p, double radius,
                                 VEQDynCapsuleContact& contact) {
    const double h = capsule.GetHalfLength(), c = capsule.GetCosine(), s = capsule.GetSine();
    const double rho = std::sqrt(p.x * p.x + p.y * p.y);
    const double fromSide = c * rho + s * p.z - 0.5 * (capsule.GetRadius1() + capsule.GetRadius2());
    if (fromSide > radius) return false;

    const bool isAbove = c * (p.z - h) > s * rho, isBelow = c * (p.z + h) < s * rho;
    if (!isAbove && !isBelow) {
        const VEQTYV3Vector radial = Unit({p.x, p.y, 0}, {1, 0, 0});
        const VEQTYV3Vector normal(c * radial.x, c * radial.y, s);
        contact = {p - fromSide * normal, normal, radius - fromSide, 0};
        return true;
    }
    const VEQTYV3Point center(0, 0, isAbove ? h : -h);
    const double endRadius = isAbove ? capsule.GetRadius2() : capsule.GetRadius1();
    const VEQTYV3Vector d = p - center;
    const double depth = endRadius + radius - d.Norm();
    if (depth < 0.0) return false;
    const VEQTYV3Vector normal = Unit(d, {0, 0, isAbove ? 1.0 : -1.0});
    contact = {center + endRadius * normal, normal, depth, isAbove ? 2 : 1};
    return true;
}

void VEQDynCDOpSphereCapsule::ComputeProximity() {
    VEQDynCapsuleContact contact;
    if (ComputeCapsuleSphereContact(B<VEQDynCapsule>(), GetCenterInB(), A<VEQDynSphere>().GetRadius(), contact)) {
        TouchInB(contact.point, contact.normal, contact.depth, 0, contact.region);
    }
}

/// A capsule is a ball that rolls along the axis while its radius changes. The gap between two such balls is a convex
/// function of their places; where it is least between the ends both balls touch a side, else one of them is an end.
void VEQDynCDOpCapsuleCapsule::ComputeProximity() {
    const auto &a = A<VEQDynCapsule>(), &b = B<VEQDynCapsule>();
    const VEQTYVTransformation toB = placementB_.Inverse() * placementA_, toA = toB.Inverse();
    const auto getEnd = [](const VEQDynCapsule& capsule, int end) {
        return VEQTYV3Point(0, 0, end == 1 ? -capsule.GetHalfLength() : capsule.GetHalfLength());
    };
    const auto getRadius = [](const VEQDynCapsule& capsule, int end) {
        return end == 1 ? capsule.GetRadius1() : capsule.GetRadius2();
    };

    // A gap below the tolerance counts as touching; the depths include it.
    const double grown = GetTolerance();

    // In the frame of B: `apart` leads from the first end of B to that of A.
    const VEQTYV3Vector apart = toB * getEnd(a, 1) - getEnd(b, 1);
    const VEQTYV3Vector alongA = toB * VEQTYV3Vector(0, 0, 2 * a.GetHalfLength());
    const VEQTYV3Vector alongB(0, 0, 2 * b.GetHalfLength());
    const double growthA = a.GetRadius2() - a.GetRadius1(), growthB = b.GetRadius2() - b.GetRadius1();

    struct Found {
        VEQTYV3Point point;
        VEQTYV3Vector normal;
        double depth;
        int elementA, elementB;
    } found[5];
    int nbFound = 0;

    // The gap is stationary where the normal n has n·alongA = growthA and n·alongB = −growthB.
    constexpr double parallel = 1e-12;  // square of the sine
    const VEQTYV3Vector across = Cross(alongA, alongB);
    const double aa = alongA.SquareNorm(), ab = Dot(alongA, alongB), bb = alongB.SquareNorm();
    const double square = across.SquareNorm();
    if (square > parallel * aa * bb) {
        const VEQTYV3Vector leaning =
            ((growthA * bb + growthB * ab) * alongA - (growthB * aa + growthA * ab) * alongB) / square;
        const double rest = 1.0 - leaning.SquareNorm();
        if (rest > 0.0) {
            const double height = Dot(apart, across) / std::sqrt(square);
            const VEQTYV3Vector normal = leaning + std::copysign(std::sqrt(rest / square), height) * across;
            const double distance = std::abs(height) / std::sqrt(rest);
            const VEQTYV3Vector shift = distance * normal - apart;  // t·alongA − u·alongB
            const double t = (Dot(shift, alongA) * bb - Dot(shift, alongB) * ab) / square;
            const double u = (Dot(shift, alongA) * ab - Dot(shift, alongB) * aa) / square;
            if (t >= 0.0 && t <= 1.0 && u >= 0.0 && u <= 1.0) {
                const double radiusB = b.GetRadius1() + u * growthB;
                const double depth = a.GetRadius1() + t * growthA + radiusB + grown - distance;
                if (depth < 0.0) return;
                found[nbFound++] = {getEnd(b, 1) + u * alongB + radiusB * normal, normal, depth, 0, 0};
            }
        }
    }
    for (int end = 1; end <= 2; ++end) {
        VEQDynCapsuleContact contact;
        if (ComputeCapsuleSphereContact(b, toB * getEnd(a, end), getRadius(a, end) + grown, contact))
            found[nbFound++] = {contact.point, contact.normal, contact.depth, end, contact.region};
        // Ends that touch each other have just been found.
        if (ComputeCapsuleSphereContact(a, toA * getEnd(b, end), getRadius(b, end) + grown, contact) &&
            contact.region == 0) {
            found[nbFound++] = {toB * (contact.point - (contact.depth - grown) * contact.normal),
                                -(toB * contact.normal), contact.depth, 0, end};
        }
    }
    if (nbFound == 0) return;

    // Capsules that lie along each other touch at both ends of the stretch, also where they lean and cross a little:
    // else they would seesaw. Ends deep inside the other capsule, which look elsewhere, say nothing new.
    constexpr double sameWay = 0.7;
    const Found deepest =
        *std::max_element(found, found + nbFound, [](const Found& p, const Found& q) { return p.depth < q.depth; });
    // An end that looks towards the other one lies within the side: by how much, if the side reaches far enough.
    const auto measureCover = [&](const VEQDynCapsule& capsule, int end, const VEQTYV3Vector& outward) {
        const double c = capsule.GetCosine(), s = capsule.GetSine(), beyond = outward.z - s;
        if (end == 0 || (end == 2 ? beyond >= 0.0 : beyond <= 0.0)) return 0.0;
        const double radius = getRadius(capsule, end),
                     toSide = radius / (c * std::hypot(outward.x, outward.y) + s * outward.z);
        const bool isSide = toSide > 0.0 && std::abs(toSide * outward.z - radius * s) < c * c * capsule.GetHalfLength();
        return isSide ? toSide - radius : HUGE_VAL;
    };
    for (int i = 0; i < nbFound; ++i) {
        auto [point, normal, depth, elementA, elementB] = found[i];
        if (!(Dot(normal, deepest.normal) > sameWay)) continue;
        if (depth < deepest.depth) {
            const double coverOfB = measureCover(b, elementB, normal);
            depth += measureCover(a, elementA, -(toA * normal)) + coverOfB;
            if (depth > deepest.depth) continue;
            point += coverOfB * normal;
        }
        if (!TouchInB(point, normal, depth, elementA, elementB)) return;
    }
}

void VEQDynCDOpSphereCylinder::ComputeProximity() {
    const double r = A<VEQDynSphere>().GetRadius();
    const double hc = B<VEQDynCylinder>().GetHalfHeight(), rc = B<VEQDynCylinder>().GetRadius();
    const VEQTYV3Point p = GetCenterInB();
    const double rho = std::sqrt(p.x * p.x + p.y * p.y);
    const double axial = hc + r - std::abs(p.z), radial = rc + r - rho;  // overlaps
    if (axial < 0.0 || radial < 0.0) return;

    const bool below = p.z < 0.0;
    const double up = below ? -1.0 : 1.0;
    if (radial >= axial && radial > r) {
        TouchInB({p.x, p.y, up * hc}, {0, 0, up}, axial, 0, below ? 1 : 3);
        return;
    }
    const VEQTYV3Vector outward = Unit({p.x, p.y, 0}, {1, 0, 0});
    if (axial > radial && axial > r) {
        TouchInB(VEQTYV3Point(rc * outward) + VEQTYV3Vector(0, 0, p.z), outward, radial, 0, 0);
        return;
    }
    const VEQTYV3Point rim = VEQTYV3Point(rc * outward) + VEQTYV3Vector(0, 0, up * hc);
    const VEQTYV3Vector fromRim = p - rim;
    const double depth = r - fromRim.Norm();
    if (depth >= 0.0) TouchInB(rim, Unit(fromRim, outward), depth, 0, below ? 2 : 4);
}

// Planes

void VEQDynCDOpBoxPlane::ComputeProximity() {
    const VEQTYVTransformation toPlane = placementB_.Inverse() * placementA_;
    for (int v = 0; v < VEQDynBox::nbVertices; ++v) {
        const VEQTYV3Point p = toPlane * VEQTYV3Point(A<VEQDynBox>().GetVertex(v));
        if (p.z <= GetTolerance() && !TouchInB({p.x, p.y, 0}, {0, 0, 1}, -p.z, v, 0)) return;
    }
}

void VEQDynCDOpCapsulePlane::ComputeProximity() {
    const VEQTYVTransformation toPlane = placementB_.Inverse() * placementA_;
    const auto& capsule = A<VEQDynCapsule>();
    for (int end = 1; end <= 2; ++end) {
        const VEQTYV3Point p =
            toPlane * VEQTYV3Point(0, 0, end == 1 ? -capsule.GetHalfLength() : capsule.GetHalfLength());
        const double depth = (end == 1 ? capsule.GetRadius1() : capsule.GetRadius2()) - p.z;
        if (depth >= -GetTolerance() && !TouchInB({p.x, p.y, 0}, {0, 0, 1}, depth, end, 0)) return;
    }
}

void VEQDynCDOpConvexPlane::ComputeProximity() {
    const VEQTYVTransformation toPlane = placementB_.Inverse() * placementA_;
    a_->GetSupportFace(toPlane.GetMatrix().MultTranspose({0, 0, -1}), lowest_);
    for (const VEQDynSupportFace::Corner& corner : lowest_.corners) {
        const VEQTYV3Point p = toPlane * VEQTYV3Point(corner.point);
        if (p.z <= GetTolerance() && !TouchInB({p.x, p.y, 0}, {0, 0, 1}, -p.z, corner.id, 0)) return;
    }
}

void VEQDynCDOpSpheresetPlane::ComputeProximity() {
    const VEQTYVTransformation toPlane = placementB_.Inverse() * placementA_;
    const auto& set = A<VEQDynSphereSet>();
    for (int i = 0; i < set.GetNbSpheres(); ++i) {
        const auto& [center, radius] = set.GetSpheres()[i];
        const VEQTYV3Point p = toPlane * VEQTYV3Point(center);
        if (radius - p.z >= -GetTolerance() && !TouchInB({p.x, p.y, 0}, {0, 0, 1}, radius - p.z, i, 0)) return;
    }
}

void VEQDynCDOpCylinderPlane::ComputeProximity() {
    // So little leaning counts as none: the direction in which the cylinder leans then says nothing.
    constexpr double parallel = 1e-3;
    const double hc = A<VEQDynCylinder>().GetHalfHeight(), rc = A<VEQDynCylinder>().GetRadius();
    const VEQTYV3Point center = placementA_.GetVector();
    const VEQTYV3Vector n = placementB_.GetMatrix().GetColumn(2);
    // Contact of a point of the cylinder, if it lies below the plane; false when no more are wanted.
    const auto touch = [&](const VEQTYV3Point& point, int code) {
        const double depth = -Dot(point - placementB_.GetVector(), n);
        return depth < -GetTolerance() || Touch(point + depth * n, n, depth, code, 0);
    };

    // The lower disk lies against the axis a.
    VEQTYV3Vector a = placementA_.GetMatrix().GetColumn(2);
    double k = Dot(n, a);
    const bool flipped = k < 0.0;
    if (flipped) {
        a = -a;
        k = -k;
    }
    const int lowerCode = flipped ? 3 : 0, upperCode = 3 - lowerCode;
    const VEQTYV3Point lowerCenter = center - hc * a;

    if (Cross(a, n).SquareNorm() < parallel * parallel) {                  // standing
        const VEQTYV3Vector along = placementB_.GetMatrix().GetColumn(0);  // the same from step to step
        const VEQTYV3Vector u = Unit(along - Dot(along, a) * a, {}), w = Cross(a, u);
        const int code = flipped ? 9 : 6;
        for (int i = 0; i < 3; ++i) {
            const double angle = 2.0 * std::numbers::pi / 3.0 * i;
            if (!touch(lowerCenter + rc * (std::cos(angle) * u + std::sin(angle) * w), code + i)) return;
        }
        return;
    }

    const VEQTYV3Vector up = Unit(n - k * a, {});  // the slope of the disks
    const VEQTYV3Point lowest = lowerCenter - rc * up;
    if (!touch(lowest, lowerCode) || !touch(lowest + 2 * hc * a, upperCode)) return;

    // A lower disk that is sunk beyond its centre also touches at both ends of a chord: where it dips in, but at most
    // so far up that the three contacts are evenly spread.
    const double centerDepth = -Dot(lowerCenter - placementB_.GetVector(), n);
    if (!(centerDepth > 0.0)) return;
    const double offset = std::min(centerDepth / Dot(up, n), 0.5 * rc);
    const VEQTYV3Vector halfChord = std::sqrt(rc * rc - offset * offset) * Cross(up, a);
    const VEQTYV3Point middle = lowerCenter + offset * up;
    int code = flipped ? 4 : 1;
    for (const VEQTYV3Point& end : {VEQTYV3Point(middle - halfChord), VEQTYV3Point(middle + halfChord)}) {
        const double depth = -Dot(end - placementB_.GetVector(), n);  // zero but for rounding where the disk dips in
        if (!Touch(end + depth * n, n, depth, code++, 0)) return;
    }
}
