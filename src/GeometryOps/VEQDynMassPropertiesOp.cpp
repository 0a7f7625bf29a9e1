#include "GeometryOps/VEQDynMassPropertiesOp.h"

#include <algorithm>
#include <numbers>
#include <optional>
#include <vector>

#include "GeometryOps/Bounds/VEQDynConvexHullOp.h"
#include "GeometryOps/Decomposition/SurfacePiece.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/VEQDynSubMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"

namespace {

/// A solid of density 1.
struct Solid {
    double volume = 0.0;
    VEQTYV3Point centre;
    VEQTYV3x3Matrix inertia{0.0};  // about the centre

    void Dilute(double share) {
        volume *= share;
        inertia *= share;
    }
};

/// ∫ (|x|²E − x xᵀ) from ∫ x xᵀ.
VEQTYV3x3Matrix ToInertia(const VEQTYV3x3Matrix& secondMoment) {
    const double trace = secondMoment(0, 0) + secondMoment(1, 1) + secondMoment(2, 2);
    return VEQTYV3x3Matrix::Diagonal(trace, trace, trace) - secondMoment;
}

/// Whether no direction has a negative ∫ x².
bool IsPossible(const Solid& solid) {
    const VEQTYV3x3Matrix& inertia = solid.inertia;
    const double half = 0.5 * (inertia(0, 0) + inertia(1, 1) + inertia(2, 2)), rounding = 1e-9 * half;
    const VEQTYV3x3Matrix moment =
        VEQTYV3x3Matrix::Diagonal(half + rounding, half + rounding, half + rounding) - inertia;
    return moment(0, 0) >= 0.0 && moment(0, 0) * moment(1, 1) >= moment(0, 1) * moment(0, 1) &&
           moment.Determinant() >= 0.0;
}

Solid Join(const std::vector<Solid>& solids) {
    Solid sum;
    VEQTYV3Vector firstMoment;
    for (const Solid& solid : solids) {
        sum.volume += solid.volume;
        firstMoment += solid.centre * solid.volume;
    }
    if (sum.volume != 0.0) sum.centre = firstMoment / sum.volume;
    for (const Solid& solid : solids) {
        const VEQTYV3Vector arm = solid.centre - sum.centre;
        sum.inertia += solid.inertia + solid.volume * ToInertia(VEQTYV3x3Matrix::OuterProduct(arm, arm));
    }
    return sum;
}

/// Solid of revolution around the z axis, made of sections.
class Revolution {
public:
    /// `squareRadius(z)` must be a polynomial of degree 2: three Gauss points then integrate everything exactly.
    template <class SquareRadius>
    void Add(double from, double to, SquareRadius squareRadius) {
        constexpr double node = 0.7745966692414834;  // √0.6
        constexpr double nodes[] = {-node, 0.0, node}, weights[] = {5.0 / 9.0, 8.0 / 9.0, 5.0 / 9.0};
        const double half = (to - from) / 2.0;
        for (int i = 0; i < 3; ++i) {
            const double z = (from + to) / 2.0 + nodes[i] * half, r2 = squareRadius(z);
            const double disk = weights[i] * half * std::numbers::pi * r2;
            volume_ += disk;
            firstMoment_ += disk * z;
            axial_ += disk * r2 / 2.0;
            transverse_ += disk * (r2 / 4.0 + z * z);
        }
    }

    Solid Get() const {
        const double centre = firstMoment_ / volume_;
        const double transverse = transverse_ - centre * firstMoment_;
        return {volume_, {0, 0, centre}, VEQTYV3x3Matrix::Diagonal(transverse, transverse, axial_)};
    }

private:
    double volume_ = 0.0, firstMoment_ = 0.0, axial_ = 0.0, transverse_ = 0.0;  // the last about the origin
};

Solid Measure(const VEQDynSphere& sphere) {
    const double r = sphere.GetRadius(), volume = 4.0 / 3.0 * std::numbers::pi * r * r * r;
    const double moment = 0.4 * volume * r * r;
    return {volume, {}, VEQTYV3x3Matrix::Diagonal(moment, moment, moment)};
}

Solid Measure(const VEQDynBox& box) {
    const VEQTYV3Vector& h = box.GetHalfExtents();
    const double volume = 8.0 * h.x * h.y * h.z;
    return {volume, {}, volume / 3.0 * ToInertia(VEQTYV3x3Matrix::Diagonal(h.x * h.x, h.y * h.y, h.z * h.z))};
}

Solid Measure(const VEQDynCylinder& cylinder) {
    const double h = cylinder.GetHalfHeight(), r = cylinder.GetRadius();
    Revolution solid;
    solid.Add(-h, h, [&](double) { return r * r; });
    return solid.Get();
}

Solid Measure(const VEQDynCapsule& capsule) {
    const double h = capsule.GetHalfLength(), r1 = capsule.GetRadius1(), r2 = capsule.GetRadius2();
    const double s = capsule.GetSine(), c = capsule.GetCosine();
    const double lowerSeam = -h + s * r1, upperSeam = h + s * r2;
    Revolution solid;
    solid.Add(-h - r1, lowerSeam, [&](double z) { return r1 * r1 - (z + h) * (z + h); });
    solid.Add(lowerSeam, upperSeam, [&](double z) {
        const double radius = c * std::lerp(r1, r2, (z - lowerSeam) / (upperSeam - lowerSeam));
        return radius * radius;
    });
    solid.Add(upperSeam, h + r2, [&](double z) { return r2 * r2 - (z - h) * (z - h); });
    return solid.Get();
}

Solid Measure(const VEQDynSphereSet& set) {
    std::vector<Solid> solids;
    for (const VEQDynSphereSet::Sphere& sphere : set.GetSpheres()) {
        const double r = sphere.radius, volume = 4.0 / 3.0 * std::numbers::pi * r * r * r;
        const double moment = 0.4 * volume * r * r;
        solids.push_back({volume, sphere.centre, VEQTYV3x3Matrix::Diagonal(moment, moment, moment)});
    }
    return Join(solids);
}

/// Sum of the tetrahedra between the triangles of a surface and a point, which need not lie inside (covariance method).
class Tetrahedra {
public:
    explicit Tetrahedra(const VEQTYV3Point& apex) : apex_(apex) {}

    void Add(const VEQTYV3Point& a, const VEQTYV3Point& b, const VEQTYV3Point& c) {
        const VEQTYV3Vector p = a - apex_, q = b - apex_, r = c - apex_, sum = p + q + r;
        const double sixVolumes = Dot(p, Cross(q, r));
        volume_ += sixVolumes / 6.0;
        sumOfVolumes_ += std::abs(sixVolumes) / 6.0;
        firstMoment_ += sum * (sixVolumes / 24.0);
        secondMoment_ += (VEQTYV3x3Matrix::OuterProduct(sum, sum) + VEQTYV3x3Matrix::OuterProduct(p, p) +
                          VEQTYV3x3Matrix::OuterProduct(q, q) + VEQTYV3x3Matrix::OuterProduct(r, r)) *
                         (sixVolumes / 120.0);
    }

    /// How much of what lies on one side is not taken away on the other one.
    double GetShareOfOneSide() const { return sumOfVolumes_ > 0.0 ? std::abs(volume_) / sumOfVolumes_ : 0.0; }
    /// A surface that is stored inside out gives the same solid.
    Solid Get() const {
        if (std::abs(volume_) <= 1e-30) return {0.0, apex_};
        const VEQTYV3Vector arm = firstMoment_ / volume_;
        const double sign = volume_ < 0.0 ? -1.0 : 1.0;
        const VEQTYV3x3Matrix aboutCentre = secondMoment_ - VEQTYV3x3Matrix::OuterProduct(arm, firstMoment_);
        return {sign * volume_, apex_ + arm, sign * ToInertia(aboutCentre)};
    }

private:
    VEQTYV3Point apex_;
    double volume_ = 0.0, sumOfVolumes_ = 0.0;
    VEQTYV3Vector firstMoment_;          // these two from the apex
    VEQTYV3x3Matrix secondMoment_{0.0};  // ∫ x xᵀ
};

/// Calls visit(a, b, c, t) with the corners of the triangles, counter-clockwise seen from outside.
template <class Visit>
void ForEachTriangle(const VEQDynMesh& mesh, const VEQDynSubMesh* restriction, Visit visit) {
    const VEQDynIPolyMesh& polyMesh = mesh.GetPolyMesh();
    const int n = restriction ? restriction->GetNbTriangles() : polyMesh.GetNbTriangleSlots();
    for (int i = 0; i < n; ++i) {
        const int t = restriction ? restriction->GetTriangleIndex(i) : i;
        int v[3];
        if (mesh.GetOrientedTriangle(t, v) != TYVDynSuccess) continue;
        if (!std::all_of(v, v + 3, [&](int vertex) { return polyMesh.IsUsedVertex(vertex); })) continue;
        visit(polyMesh.GetPosition(v[0]), polyMesh.GetPosition(v[1]), polyMesh.GetPosition(v[2]), t);
    }
}

/// The triangles alone, without what they may enclose.
class Sheet {
public:
    explicit Sheet(const VEQTYV3Point& origin) : origin_(origin) {}

    void Add(const VEQTYV3Point& a, const VEQTYV3Point& b, const VEQTYV3Point& c) {
        const VEQTYV3Vector p = a - origin_, q = b - origin_, r = c - origin_, sum = p + q + r;
        const VEQTYV3Vector areaVector = 0.5 * Cross(q - p, r - p);
        const double area = areaVector.Norm();
        area_ += area;
        areaVector_ += areaVector;
        firstMoment_ += sum * (area / 3.0);
        secondMoment_ += (VEQTYV3x3Matrix::OuterProduct(sum, sum) + VEQTYV3x3Matrix::OuterProduct(p, p) +
                          VEQTYV3x3Matrix::OuterProduct(q, q) + VEQTYV3x3Matrix::OuterProduct(r, r)) *
                         (area / 12.0);
    }
    VEQTYV3Point GetCentre() const { return area_ > 0.0 ? origin_ + firstMoment_ / area_ : origin_; }
    /// What the rim spans; nothing for a closed surface.
    double GetOpening() const { return areaVector_.Norm(); }
    Solid GetPlate(double thickness) const {
        if (area_ == 0.0) return {0.0, origin_};
        const VEQTYV3x3Matrix aboutCentre =
            secondMoment_ - VEQTYV3x3Matrix::OuterProduct(firstMoment_, firstMoment_) * (1.0 / area_);
        return {thickness * area_, GetCentre(), thickness * ToInertia(aboutCentre)};
    }

private:
    VEQTYV3Point origin_;
    double area_ = 0.0;
    VEQTYV3Vector areaVector_, firstMoment_;  // these two from the origin
    VEQTYV3x3Matrix secondMoment_{0.0};       // ∫ x xᵀ
};

/// How much of the room within an open surface counts as solid. A bowl is full, and a plate stays one when it is bent a
/// little. In between lies a factor of a thousand in mass: a high power lets that come about without a leap.
double GetShareOfRoom(double hollow, double opening) {
    constexpr double bowl = 1.0 / 8.0;
    const double share = hollow / (bowl * opening);
    return share < 1.0 ? std::pow(share, 7) : 1.0;
}

Solid MeasureAsStored(const VEQDynMesh& mesh, const VEQDynSubMesh* restriction) {
    VEQDynAABB box;
    mesh.ComputeAABB({}, box);
    if (box.IsEmpty()) return {};
    const VEQTYV3Point middle = (box.min + box.max) / 2.0;
    Sheet sheet(middle);
    ForEachTriangle(mesh, restriction, [&](const VEQTYV3Point& a, const VEQTYV3Point& b, const VEQTYV3Point& c, int) {
        sheet.Add(a, b, c);
    });
    // From its own centre an open surface looks the same however it is turned. The solid over a part of a mesh ends in
    // the middle of the whole.
    const VEQTYV3Point apex = restriction ? middle : sheet.GetCentre();
    Tetrahedra tetrahedra(apex);
    double radius = 0.0;
    ForEachTriangle(mesh, restriction, [&](const VEQTYV3Point& a, const VEQTYV3Point& b, const VEQTYV3Point& c, int) {
        tetrahedra.Add(a, b, c);
        for (const VEQTYV3Point* corner : {&a, &b, &c})
            radius = std::max(radius, (*corner - apex).Norm());
    });
    Solid solid = tetrahedra.Get();
    Solid plate = sheet.GetPlate(2e-4 * radius);
    const double rounding = 1e-14 * radius * radius * (radius + apex.Norm());
    VEQDynAABB grown = box;
    grown.Add(solid.centre);
    if (!(solid.volume > rounding) || grown.min != box.min || grown.max != box.max) return plate;
    const double share =
        restriction ? 1.0 : GetShareOfRoom(tetrahedra.GetShareOfOneSide() * solid.volume / radius, sheet.GetOpening());
    if (share < 1.0) {
        Solid rest = plate;
        rest.Dilute(1.0 - share);
        solid.Dilute(share);
        solid = Join({rest, solid});
    }
    if (restriction || IsPossible(solid)) return solid;
    // Where the surface folds to both sides, one takes away from the other: what is left turns as the surface does.
    plate.Dilute(solid.volume / plate.volume);
    return plate;
}

Solid Measure(const VEQDynMesh& mesh, const VEQDynSubMesh* restriction) {
    const auto outward = restriction ? VEQDynRef<VEQDynMesh>() : TurnOutward(mesh);
    return MeasureAsStored(outward ? *outward : mesh, restriction);
}

std::optional<Solid> Measure(const VEQDynShape& shape, const VEQDynSubMesh* restriction);

std::optional<Solid> Measure(const VEQDynCompound& compound) {
    std::vector<Solid> solids;
    for (const VEQDynCompound::Part& part : compound.GetParts()) {
        if (!part.shape) continue;
        std::optional<Solid> solid = Measure(*part.shape, nullptr);
        if (!solid) return {};
        const VEQTYV3x3Matrix& rotation = part.placement.GetMatrix();
        solid->centre = part.placement * solid->centre;
        solid->inertia = rotation * solid->inertia * rotation.Transpose();
        solids.push_back(*solid);
    }
    return Join(solids);
}

/// Of a solid of any other kind, by its support points.
std::optional<Solid> MeasureConvex(const VEQDynShape& shape) {
    const std::optional<double> radius = shape.GetWidestRadius();
    if (!radius) return {};
    VEQMemAllocator& allocator = shape.GetMemAllocator();
    const auto mesh = SolidHull::Within(shape, 5e-4 * *radius).MakeMesh(allocator, {&allocator});
    if (!mesh) return {};
    return Measure(*mesh, nullptr);
}

/// Nothing for kinds that enclose no solid.
std::optional<Solid> Measure(const VEQDynShape& shape, const VEQDynSubMesh* restriction) {
    switch (shape.GetKind()) {
        case eSphere:
            return Measure(static_cast<const VEQDynSphere&>(shape));
        case eBox:
            return Measure(static_cast<const VEQDynBox&>(shape));
        case eCylinder:
            return Measure(static_cast<const VEQDynCylinder&>(shape));
        case eCapsule:
            return Measure(static_cast<const VEQDynCapsule&>(shape));
        case eSphereSet:
            return Measure(static_cast<const VEQDynSphereSet&>(shape));
        case eMesh:
            return Measure(static_cast<const VEQDynMesh&>(shape), restriction);
        case eCompound:
            return Measure(static_cast<const VEQDynCompound&>(shape));
        default:
            return MeasureConvex(shape);
    }
}

/// Turns a symmetric matrix into its principal axes by Jacobi rotations of at most 45°, so the axes stay near those
/// that they come from. The columns of the result are the axes; the matrix becomes diagonal.
VEQTYV3x3Matrix Diagonalize(VEQTYV3x3Matrix& a) {
    VEQTYV3x3Matrix axes;
    for (int sweep = 0; sweep < 30; ++sweep) {
        for (const auto& [p, q] : {std::pair{0, 1}, {0, 2}, {1, 2}}) {
            if (std::abs(a(p, q)) <= 1e-17 * (std::abs(a(p, p)) + std::abs(a(q, q)))) continue;
            const double cotangent = (a(q, q) - a(p, p)) / (2.0 * a(p, q));  // of the double angle
            const double tangent = std::copysign(1.0, cotangent) / (std::abs(cotangent) + std::hypot(cotangent, 1.0));
            const double cosine = 1.0 / std::hypot(tangent, 1.0), sine = tangent * cosine;
            VEQTYV3x3Matrix rotation;
            rotation(p, p) = rotation(q, q) = cosine;
            rotation(p, q) = sine;
            rotation(q, p) = -sine;
            a = rotation.MultTranspose(a * rotation);
            axes = axes * rotation;
        }
    }
    return axes;
}

}  // namespace

bool VEQDynMassPropertiesOp::SetVirtualShape(const VEQDynShape* subMesh) {
    restriction_ = nullptr;
    if (subMesh && subMesh->GetKind() == eSubMesh) {
        const auto* candidate = static_cast<const VEQDynSubMesh*>(subMesh);
        if (&candidate->GetMesh() == shape_) restriction_ = candidate;
    }
    return restriction_;
}

TYVDynHRESULT VEQDynMassPropertiesOp::Compute() {
    std::optional<Solid> solid;
    if (shape_) solid = Measure(*shape_, restriction_);
    // Coordinates that are no numbers end up here.
    if (solid && !std::isfinite(solid->volume + solid->centre.SquareNorm() + solid->inertia(0, 0))) solid.reset();
    volume_ = solid ? solid->volume : 0.0;
    centre_ = solid ? solid->centre : VEQTYV3Point();
    moments_ = {};
    axes_ = {};
    if (!solid) return TYVDynFailure;

    VEQTYV3x3Matrix inertia = solid->inertia;
    moments_ = {inertia(0, 0), inertia(1, 1), inertia(2, 2)};
    const double largest = std::max({moments_.x, moments_.y, moments_.z});
    const double mixed = std::max({std::abs(inertia(0, 1)), std::abs(inertia(0, 2)), std::abs(inertia(1, 2))});
    if (!(mixed >= 1e-6 * largest)) return TYVDynSuccess;  // the shape's own axes will do

    const VEQTYV3x3Matrix axes = Diagonalize(inertia);
    const VEQTYV3Vector moments(inertia(0, 0), inertia(1, 1), inertia(2, 2));
    // An open surface may give a tensor that no solid has.
    if (std::min({moments.x, moments.y, moments.z}) < -1e-12 * largest) return TYVDynSuccess;
    moments_ = moments;
    axes_.ImportMatrix(axes);
    return TYVDynSuccess;
}

void VEQDynMassPropertiesOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(shape_);
    writer.Write(density_);
}

void VEQDynMassPropertiesOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    const double results[] = {GetMass(),
                              volume_,
                              centre_.x,
                              centre_.y,
                              centre_.z,
                              moments_.x * density_,
                              moments_.y * density_,
                              moments_.z * density_,
                              axes_.w,
                              axes_.x,
                              axes_.y,
                              axes_.z};
    writer.Write(results);
}
