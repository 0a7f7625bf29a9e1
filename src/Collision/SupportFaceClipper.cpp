#include "Collision/SupportFaceClipper.h"

#include <algorithm>
#include <cmath>

#include "Shapes/VEQDynCapsule.h"

namespace {

/// Shapes are neither so small nor so large that the squares would matter.
double GetLength(double x, double y) {
    return std::sqrt(x * x + y * y);
}

/// Faces steeper than this against the contact normal show only an edge; the sine of three degrees.
constexpr double steep = 0.05;

void SetFeature(const VEQDynSupportFace& face, bool isCorner, bool isEdge, int i, unsigned& element,
                unsigned (&vertices)[3]) {
    const auto vertexAt = [&](std::size_t k) { return static_cast<unsigned>(face.corners[k].vertex); };
    const std::size_t corner = i;
    if (isCorner) {
        element = static_cast<unsigned>(face.corners[corner].id);
        vertices[0] = vertexAt(corner);
    } else if (isEdge) {
        element = static_cast<unsigned>(face.corners[corner].edgeId);
        vertices[0] = vertexAt(corner);
        vertices[1] = vertexAt((corner + 1) % face.corners.size());
    } else {
        element = static_cast<unsigned>(face.id);
        for (std::size_t k = 0; k < std::min<std::size_t>(face.corners.size(), 3); ++k)
            vertices[k] = vertexAt(k);
    }
}

}  // namespace

SupportFaceClipper::SupportFaceClipper() {
    constexpr std::size_t usual = 32;  // corners of a face
    for (FlatFace* flat : {&a_, &b_}) {
        flat->face.corners.reserve(usual);
        flat->corners.reserve(usual);
    }
    points_.reserve(2 * usual);
    clipped_.reserve(2 * usual);
    contacts_.reserve(2 * usual);
}

double SupportFaceClipper::FlatFace::GetHeight(double x, double y) const {
    const Corner& first = corners.front();
    if (IsPolygon()) return first.z + slopeX * (x - first.x) + slopeY * (y - first.y);
    const Corner& last = corners.back();
    const double dx = last.x - first.x, dy = last.y - first.y, square = dx * dx + dy * dy;
    const double t = square > 0.0 ? ((x - first.x) * dx + (y - first.y) * dy) / square : 0.0;
    const double height = first.z + std::clamp(t, 0.0, 1.0) * (last.z - first.z);
    if (rounding == 0.0 || !(square > 0.0)) return height;
    // Beside the line, a round side bends away.
    const double beside = ((x - first.x) * dy - (y - first.y) * dx) / std::sqrt(square), slope = last.z - first.z;
    const double left = std::sqrt(std::max(rounding * rounding - beside * beside, 0.0));
    return height + (rounding - std::copysign(left, rounding)) * std::sqrt(1.0 + slope * slope / square);
}

/// Leaves of a polygon seen from its side the edge that reaches farthest.
void SupportFaceClipper::FlatFace::KeepLineTowards(double up) {
    std::size_t best = 0;
    const auto getReach = [&](std::size_t i) { return up * (corners[i].z + corners[Next(i)].z); };
    for (std::size_t i = 1; i < corners.size(); ++i) {
        if (getReach(i) > getReach(best)) best = i;
    }
    KeepEdge(best);
}

void SupportFaceClipper::FlatFace::KeepEdge(std::size_t first) {
    const std::size_t next = Next(first);
    corners = {corners[first], corners[next]};
    face.corners = {face.corners[first], face.corners[next]};
    face.id = face.corners[0].edgeId;
}

/// A wheel at a kerb touches all along its edge, also where it stands a hair askew. Cut at the edge, its side would
/// touch at one end only.
void SupportFaceClipper::LeanOnEdge(FlatFace& polygon, const FlatFace& side) const {
    constexpr double askew = 0.05;  // sine
    if (!polygon.IsPolygon() || side.corners.size() != 2 || side.rounding == 0.0) return;
    if (GetLength(polygon.slopeX, polygon.slopeY) < steep) return;
    const double sideX = side.corners[1].x - side.corners[0].x, sideY = side.corners[1].y - side.corners[0].y;
    for (std::size_t i = 0; i < polygon.corners.size(); ++i) {
        const auto &from = polygon.corners[i], &to = polygon.corners[polygon.Next(i)];
        const double dx = to.x - from.x, dy = to.y - from.y, length = GetLength(dx, dy);
        // The contact is the origin of the plane.
        if (std::abs(from.x * dy - from.y * dx) > tolerance_ * length) continue;
        if (std::abs(sideX * dy - sideY * dx) > askew * length * GetLength(sideX, sideY)) continue;
        return polygon.KeepEdge(i);
    }
}

bool SupportFaceClipper::LieOnBothEnds(const VEQDynShape& shape, const VEQTYV3Vector& direction, double depth,
                                       VEQDynSupportFace& face) {
    constexpr double upright = 0.9;  // cosine; the ends then lie nearly above each other
    if (shape.GetKind() != eCapsule || face.corners.size() > 1 || std::abs(direction.z) > upright) return false;
    const auto& capsule = static_cast<const VEQDynCapsule&>(shape);
    const VEQTYV3Vector end(0, 0, capsule.GetHalfLength());
    // The far end of the side, and the lowest point of the ball that has sunk in deeper.
    const double c = capsule.GetCosine() / GetLength(direction.x, direction.y);
    const VEQTYV3Vector side(c * direction.x, c * direction.y, capsule.GetSine());
    const bool isTopDeeper = capsule.GetRadius2() + Dot(end, direction) > capsule.GetRadius1() - Dot(end, direction);
    const VEQTYV3Vector bottom = capsule.GetRadius1() * (isTopDeeper ? side : direction) - end;
    const VEQTYV3Vector top = capsule.GetRadius2() * (isTopDeeper ? direction : side) + end;
    if (std::abs(Dot(direction, top - bottom)) > depth) return false;  // the other end is out
    face.corners.clear();
    face.corners.push_back({bottom, -1, VEQDynCapsule::bottomEnd, VEQDynCapsule::side});
    face.corners.push_back({top, -1, VEQDynCapsule::topEnd, VEQDynCapsule::side});
    face.id = VEQDynCapsule::side;
    return true;
}

void SupportFaceClipper::NameDeepest(const FlatFace& flat, unsigned& element, unsigned (&vertices)[3]) const {
    // The contact is the origin of the plane.
    const double square = tolerance_ * tolerance_;
    int edge = -1;
    for (std::size_t i = 0; i < flat.corners.size(); ++i) {
        const auto &from = flat.corners[i], &to = flat.corners[flat.Next(i)];
        if (flat.corners.size() == 1 || from.x * from.x + from.y * from.y <= square) {
            return SetFeature(flat.face, true, false, i, element, vertices);
        }
        const double dx = to.x - from.x, dy = to.y - from.y, area = from.x * dy - from.y * dx;
        if (edge < 0 && area * area <= square * (dx * dx + dy * dy)) edge = i;
    }
    const bool isOnEdge = flat.IsPolygon() && edge >= 0;
    SetFeature(flat.face, false, isOnEdge, isOnEdge ? edge : 0, element, vertices);
}

void SupportFaceClipper::Flatten(FlatFace& flat, const VEQTYVTransformation* placement, double up) {
    flat.corners.clear();
    for (const VEQDynSupportFace::Corner& corner : flat.face.corners) {
        const VEQTYV3Vector p = (placement ? *placement * VEQTYV3Point(corner.point) : corner.point) - origin_;
        flat.corners.push_back({Dot(p, ex_), Dot(p, ey_), Dot(p, normal_)});
    }
    if (!flat.IsPolygon()) return;
    const VEQTYV3Vector n = placement ? *placement * flat.face.normal : flat.face.normal;
    const double along = Dot(n, normal_);
    if (up * along < steep) {
        flat.KeepLineTowards(up);
        return;
    }
    flat.slopeX = -Dot(n, ex_) / along;
    flat.slopeY = -Dot(n, ey_) / along;
}

/// Of the side of a cylinder, along which it is the same.
void SupportFaceClipper::MeasureRounding(const VEQDynShape& shape, const VEQTYV3Vector& outward, double up,
                                         FlatFace& flat) const {
    flat.rounding = 0.0;
    if (flat.face.corners.size() != 2) return;
    const VEQTYV3Vector &from = flat.face.corners[0].point, &to = flat.face.corners[1].point;
    VEQTYV3Vector beside = Cross(to - from, outward);
    if (!(beside.Normalize() > tolerance_)) return;
    const auto measure = [&](const VEQTYV3Vector& point) {
        return Dot(shape.FollowSupportPoint(point, outward, beside) - point, beside);
    };
    const double rounding = measure(from);
    if (std::abs(measure(to) - rounding) <= tolerance_) flat.rounding = -up * rounding;
}

const std::vector<VEQDynCDContact>& SupportFaceClipper::Run(const Pair& pair, const VEQDynCDContact& deepest,
                                                            double tolerance, double reach) {
    tolerance_ = tolerance;
    reach_ = reach;
    origin_ = deepest.point;
    normal_ = deepest.normal;
    ex_ = AnyPerpendicular(normal_);
    ey_ = Cross(normal_, ex_);
    contacts_.clear();
    points_.clear();

    const VEQTYV3Vector normalInB = pair.placementOfB.GetMatrix().MultTranspose(normal_);
    pair.a.GetSupportFace(-normal_, a_.face);
    pair.b.GetSupportFace(normalInB, b_.face);
    const auto isFlatOn = [](const VEQDynSupportFace& face, const VEQTYV3Vector& direction) {
        return face.corners.size() > 2 && Dot(face.normal, direction) > 1.0 - 1e-9;
    };
    const double lowest = deepest.depth + tolerance + reach;
    isLeaning_ = (isFlatOn(b_.face, normalInB) && LieOnBothEnds(pair.a, -normal_, lowest, a_.face)) ||
                 (isFlatOn(a_.face, -normal_) && LieOnBothEnds(pair.b, normalInB, lowest, b_.face));
    const bool isOnPoint = a_.face.corners.size() < 2 || b_.face.corners.size() < 2;
    if (!isOnPoint) {
        MeasureRounding(pair.a, -normal_, -1.0, a_);
        MeasureRounding(pair.b, normalInB, 1.0, b_);
    }
    Flatten(a_, nullptr, -1.0);
    Flatten(b_, &pair.placementOfB, 1.0);
    if (!isOnPoint) LayOver(deepest);

    const bool isDeepestMissing = std::none_of(contacts_.begin(), contacts_.end(), [&](const VEQDynCDContact& c) {
        return c.depth >= deepest.depth - tolerance;
    });
    if (isDeepestMissing) {
        VEQDynCDContact contact = deepest;
        NameDeepest(a_, contact.elementA, contact.featureA);
        NameDeepest(b_, contact.elementB, contact.featureB);
        contacts_.insert(contacts_.begin(), contact);
    }
    return contacts_;
}

/// Finds the contacts of faces and lines.
void SupportFaceClipper::LayOver(const VEQDynCDContact& deepest) {
    LeanOnEdge(a_, b_);
    LeanOnEdge(b_, a_);
    const std::size_t nbA = a_.corners.size(), nbB = b_.corners.size();
    // A is seen from behind, where its corners run clockwise.
    const bool isSubjectA = b_.IsPolygon();
    if (isSubjectA && nbA > 1) {
        OverlapPolygon(a_, b_, 1.0);
    } else if (a_.IsPolygon() && nbB > 1) {
        OverlapPolygon(b_, a_, -1.0);
    } else if (nbA == 2 && nbB == 2) {
        OverlapLines(std::max(deepest.depth, 0.0));
        if (reach_ > 0.0) OverlapLines(std::max(deepest.depth, 0.0) + reach_);
    }
    for (const Point& point : points_)
        AddContact(deepest, point, isSubjectA || !a_.IsPolygon());
}

/// Cuts from the subject what lies outside each edge of the other face in turn. `turn` is 1 when the corners of that
/// face run counter-clockwise, else −1.
void SupportFaceClipper::OverlapPolygon(const FlatFace& subject, const FlatFace& clip, double turn) {
    for (std::size_t i = 0; i < subject.corners.size(); ++i) {
        const int corner = i;
        points_.push_back({subject.corners[i].x, subject.corners[i].y, Point::eCornerOfSubject, corner, 0, corner});
    }
    const int nbEdges = clip.corners.size();
    for (int edge = 0; edge < nbEdges && !points_.empty(); ++edge) {
        const auto& from = clip.corners[edge];
        const auto& to = clip.corners[clip.Next(edge)];
        const double length = GetLength(to.x - from.x, to.y - from.y);
        if (!(length > 0.0)) continue;
        const double x = turn * (from.y - to.y) / length, y = turn * (to.x - from.x) / length;
        double least = HUGE_VAL;
        for (Point& p : points_) {
            // Points on the edge are in, lest rounding cuts edges that lie on each other.
            p.inside = x * (p.x - from.x) + y * (p.y - from.y) + 1e-4 * tolerance_;
            least = std::min(least, p.inside);
        }
        if (least >= 0.0) continue;
        clipped_.clear();
        for (std::size_t i = 0; i < points_.size(); ++i) {
            const Point &p = points_[i], &q = points_[i + 1 < points_.size() ? i + 1 : 0];
            if (p.inside >= 0.0) clipped_.push_back(p);
            if ((p.inside >= 0.0) == (q.inside >= 0.0)) continue;
            const double t = p.inside / (p.inside - q.inside);
            Point cut{p.x + t * (q.x - p.x), p.y + t * (q.y - p.y), Point::eCrossing, p.edge, edge, p.edge};
            if (p.edge < 0) {  // two edges of the clip face meet in its corner
                const int other = -1 - p.edge;
                cut.kind = Point::eCornerOfClip;
                cut.onClip = (other + 1) % nbEdges == edge ? edge : other;
            }
            if (p.inside >= 0.0) cut.edge = -1 - edge;
            clipped_.push_back(cut);
        }
        points_.swap(clipped_);
    }
}

/// Lines touch along a stretch when they are parallel; others cross in the deepest contact. Round sides that cross at a
/// small angle touch as far as they have not drawn apart.
void SupportFaceClipper::OverlapLines(double deepest) {
    const auto &a0 = a_.corners[0], &a1 = a_.corners[1], &b0 = b_.corners[0], &b1 = b_.corners[1];
    const double dx = b1.x - b0.x, dy = b1.y - b0.y, length = GetLength(dx, dy);
    if (!(length > tolerance_)) return;
    const auto getAlong = [&](double x, double y) { return ((x - b0.x) * dx + (y - b0.y) * dy) / length; };
    const auto getBeside = [&](const FlatFace::Corner& p) { return (dx * (p.y - b0.y) - dy * (p.x - b0.x)) / length; };
    const double s0 = getAlong(a0.x, a0.y), s1 = getAlong(a1.x, a1.y);
    const double from = std::max(std::min(s0, s1), 0.0), to = std::min(std::max(s0, s1), length);
    if (!(to - from > tolerance_)) return;

    const double ofA = std::abs(a_.rounding), ofB = std::abs(b_.rounding), ofBoth = ofA + ofB;
    const double slope = (getBeside(a1) - getBeside(a0)) / (s1 - s0);
    const auto measureBeside = [&](double s) { return getBeside(a0) + slope * (s - s0); };
    // Where round sides are nearest, between their lines.
    const auto place = [&](double s) {
        const double t = s / length, beside = ofBoth > 0.0 ? measureBeside(s) / length * ofB / ofBoth : 0.0;
        return Point{b0.x + t * dx - beside * dy, b0.y + t * dy + beside * dx, Point::eCrossing, 0, 0, 0};
    };
    const double middle = std::clamp(getAlong(0.0, 0.0), from, to);  // the deepest contact
    for (double s : {from, to}) {
        const double beside = std::abs(measureBeside(s));
        // Edges that far beside each other count as parallel.
        if (beside > 0.5 * std::sqrt(tolerance_ * length)) {
            if (ofBoth == 0.0) {
                points_.clear();
                return;
            }
            constexpr double sameWay = 0.7;  // sine
            s = middle + std::min(sameWay * ofBoth / beside, 1.0) * (s - middle);
            const Point end = place(s);
            const double gap = a_.GetHeight(end.x, end.y) - b_.GetHeight(end.x, end.y);
            if (gap > 0.0) s = middle + std::sqrt(deepest / (deepest + gap)) * (s - middle);
        }
        points_.push_back(place(s));
    }
}

void SupportFaceClipper::AddContact(const VEQDynCDContact& deepest, const Point& point, bool isSubjectA) {
    if (isLeaning_ && point.kind != Point::eCornerOfSubject) return;
    const double height = b_.GetHeight(point.x, point.y), depth = height - a_.GetHeight(point.x, point.y);
    if (depth < -tolerance_ - reach_) return;
    VEQDynCDContact contact;
    contact.isAhead = depth < -tolerance_;
    contact.normal = normal_;
    contact.depth = contact.isAhead ? depth : std::clamp(depth, 0.0, std::max(deepest.depth, 0.0));
    contact.point = origin_ + point.x * ex_ + point.y * ey_ + height * normal_;
    for (const VEQDynCDContact& other : contacts_) {
        if ((other.point - contact.point).SquareNorm() <= 4 * tolerance_ * tolerance_) return;
    }
    const bool isCrossing = point.kind == Point::eCrossing;
    const bool isCornerOfA = point.kind == (isSubjectA ? Point::eCornerOfSubject : Point::eCornerOfClip);
    const bool isCornerOfB = !isCrossing && !isCornerOfA;
    const int onA = isSubjectA ? point.onSubject : point.onClip, onB = isSubjectA ? point.onClip : point.onSubject;
    SetFeature(a_.face, isCornerOfA, isCrossing, onA, contact.elementA, contact.featureA);
    SetFeature(b_.face, isCornerOfB, isCrossing, onB, contact.elementB, contact.featureB);
    contacts_.push_back(contact);
}
