#include "GeometryOps/VEQDynTriangulationOp.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <unordered_map>
#include <vector>

#include "Frame/VEQDynRef.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynSphere.h"

namespace {

constexpr double pi = std::numbers::pi;

// Three indices for each of twice as many triangles must fit an int.
constexpr double maxNbVertices = 1 << 28;

// A circle has no more vertices, whatever the tolerance.
constexpr double mostSteps = 720.0;

double CountSteps(double length, double edgeLength) {
    return std::max(std::floor(length / edgeLength + 0.5), 1.0);
}

/// Length of edges where the host sets no limit: they are as long as the shape is wide, so that triangles are about as
/// high as wide. But wires and sheets would get millions of them, so no way round the shape takes more steps than a
/// circle.
double ChooseEdgeLength(double width, double wayRound) {
    return std::max(width, wayRound / mostSteps);
}

/// Vertices on a horizontal circle.
struct Ring {
    double size;  // whole, but too large for an int in a plan that is given up
    double radius;
    double height;
    bool isStaggered;  // begins half a step further round than the ring below
};

/// Rings of a round shape from its lower pole to its upper one. The circles of a ball have 1, 4, 8, ... vertices from
/// the pole on, so that the triangles are about as high as wide.
class RingPlan {
public:
    /// Empty for a shape that is not round. Raises the tolerance to what the circles reach.
    RingPlan(const VEQDynShape& shape, double& tolerance, double maxEdgeLength)
        : tolerance_(tolerance), maxEdgeLength_(maxEdgeLength) {
        switch (shape.GetKind()) {
            case eSphere:
                Add(static_cast<const VEQDynSphere&>(shape));
                break;
            case eCylinder:
                Add(static_cast<const VEQDynCylinder&>(shape));
                break;
            case eCapsule:
                Add(static_cast<const VEQDynCapsule&>(shape));
                break;
            default:
                break;
        }
    }

    double GetNbVertices() const { return nbVertices_; }
    const std::vector<Ring>& GetRings() const { return rings_; }

private:
    void Add(const VEQDynSphere& sphere) { AddZone(sphere.GetRadius(), 0.0, -pi / 2, pi / 2); }

    void Add(const VEQDynCylinder& cylinder) {
        const double r = cylinder.GetRadius(), h = cylinder.GetHalfHeight();
        const double circle = CountOnCircle(r), edgeLength = GetEdgeLength(r, 4.0 * (h + r));
        AddRing({1, 0, -h, true});
        AddDisk({circle, r, -h, true}, CountSteps(r, edgeLength));
        AddSide({circle, r, h, false}, CountSteps(2.0 * h, edgeLength));
        AddDisk({1, 0, h, true}, CountSteps(r, edgeLength));
    }

    void Add(const VEQDynCapsule& capsule) {
        const double r1 = capsule.GetRadius1(), r2 = capsule.GetRadius2(), h = capsule.GetHalfLength();
        const double seam = std::asin(capsule.GetSine());  // latitude where the side meets the ends
        const double side = 2.0 * h * capsule.GetCosine();
        AddZone(r1, -h, -pi / 2, seam);
        AddZone(r2, h, seam, pi / 2, CountSteps(side, GetEdgeLength(std::max(r1, r2), 2.0 * side)));
    }

    bool IsTooLarge() const { return !(nbVertices_ <= maxNbVertices); }
    double GetEdgeLength(double width, double wayRound) const {
        return maxEdgeLength_ > 0.0 ? maxEdgeLength_ : ChooseEdgeLength(width, wayRound);
    }

    double CountOnCircle(double radius) {
        double step = 2.0 * std::acos(std::clamp(1.0 - tolerance_ / radius, 0.0, 1.0));
        step = std::max(step, std::sin(2.0 * pi / mostSteps));
        if (maxEdgeLength_ > 0.0 && 2.0 * radius * std::sin(step / 2.0) > maxEdgeLength_)
            step = 2.0 * std::asin(maxEdgeLength_ / (2.0 * radius));
        tolerance_ = std::max(tolerance_, radius - radius * std::cos(step / 2.0));
        return std::max(std::floor(2.0 * pi / step), 3.0);
    }

    void AddRing(const Ring& ring) {
        rings_.push_back(ring);
        if (ring.size == 2) rings_.back().size = 3;
        nbVertices_ += rings_.back().size;
    }

    /// From the last ring to another one of the same height.
    void AddDisk(const Ring& to, double nbSteps) {
        const Ring from = rings_.back();
        for (double i = 1; i < nbSteps && !IsTooLarge(); ++i) {
            const double t = i / nbSteps;
            AddRing({from.size + std::ceil(t * (to.size - from.size)), std::lerp(from.radius, to.radius, t), to.height,
                     true});
        }
        AddRing(to);
    }

    /// From the last ring to another one, along a cylinder or a cone. All rings get the same number of vertices, one
    /// above the other: other edges could cut into the solid.
    void AddSide(Ring to, double nbSteps) {
        Ring& from = rings_.back();
        to.size = std::max(from.size, to.size);
        nbVertices_ += to.size - from.size;
        from.size = to.size;
        const Ring start = from;
        for (double i = 1; i < nbSteps && !IsTooLarge(); ++i) {
            const double t = i / nbSteps;
            AddRing({to.size, std::lerp(start.radius, to.radius, t), std::lerp(start.height, to.height, t), false});
        }
        AddRing(to);
    }

    /// Part of a ball between two latitudes, at least one of them at a pole. The first ring is joined to what is there
    /// by a side in some steps. Where there is a side, its circles need as many vertices as a cylinder's.
    void AddZone(double radius, double centre, double from, double to, double nbSideSteps = 1) {
        const double equator = CountOnCircle(radius);
        const double nbSteps = 2.0 * CountSteps(equator, 4.0);  // from pole to pole
        const auto isPole = [](double latitude) { return std::abs(latitude) == pi / 2; };
        const auto getStep = [&](double latitude) {
            const double step = std::floor((latitude / pi + 0.5) * nbSteps + 0.5);
            return isPole(latitude) ? step : std::clamp(step, 1.0, nbSteps - 1);
        };
        const double first = getStep(from), last = getStep(to);
        for (double i = first; i <= last && !IsTooLarge(); ++i) {
            const double latitude = i == last ? to : std::lerp(from, to, (i - first) / (last - first));
            Ring ring{1 + std::floor(std::min(i, nbSteps - i) * (equator - 1) / (nbSteps / 2)),
                      isPole(latitude) ? 0.0 : radius * std::cos(latitude), centre + radius * std::sin(latitude),
                      i > first};
            if ((i == first || i == last) && !isPole(latitude))
                ring.size = std::max(ring.size, CountOnCircle(ring.radius));
            if (i == first && !rings_.empty()) {
                AddSide(ring, nbSideSteps);
            } else {
                AddRing(ring);
            }
        }
    }

    double& tolerance_;
    double maxEdgeLength_;
    std::vector<Ring> rings_;
    double nbVertices_ = 0.0;
};

/// Closes the strip between two rings. The next triangle always takes the edge whose outward normal comes first: this
/// makes the strip the convex hull of the rings.
void JoinRings(VEQDynIPolyMesh& mesh, int lower, int nbLower, double lowerStart, int upper, int nbUpper,
               double upperStart) {
    const int nbLowerEdges = nbLower > 1 ? nbLower : 0, nbUpperEdges = nbUpper > 1 ? nbUpper : 0;
    for (int a = 0, b = 0; a < nbLowerEdges || b < nbUpperEdges;) {
        const double lowerNormal = lowerStart + (2 * a + 1) * pi / nbLower;
        const double upperNormal = upperStart + (2 * b + 1) * pi / nbUpper;
        const int p = lower + a % nbLower, q = upper + b % nbUpper;
        if (b == nbUpperEdges || (a < nbLowerEdges && lowerNormal <= upperNormal)) {
            mesh.AddTriangle(p, q, lower + ++a % nbLower);
        } else {
            mesh.AddTriangle(p, q, upper + ++b % nbUpper);
        }
    }
}

void BuildRound(VEQDynIPolyMesh& mesh, const std::vector<Ring>& rings) {
    double start = 0.0, startBelow = 0.0;  // angles of the first vertices
    int firstBelow = 0, nbBelow = 0;
    for (const Ring& ring : rings) {
        const int first = mesh.GetNbVertexSlots(), size = static_cast<int>(ring.size);
        if (ring.isStaggered) start += pi / size;
        for (int i = 0; i < size; ++i) {
            const double angle = start + i * 2.0 * pi / size;
            mesh.AddVertex({ring.radius * std::sin(angle), ring.radius * std::cos(angle), ring.height});
        }
        if (nbBelow > 0) JoinRings(mesh, firstBelow, nbBelow, startBelow, first, size, start);
        firstBelow = first, nbBelow = size, startBelow = start;
    }
}

/// Regular grids on the faces of a box that meet at its edges.
class BoxGrid {
public:
    BoxGrid(const VEQDynBox& box, double maxEdgeLength) : half_(box.GetHalfExtents()) {
        const double width = std::min({half_.x, half_.y, half_.z}), sum = half_.x + half_.y + half_.z;
        const double edgeLength =
            maxEdgeLength > 0.0 ? maxEdgeLength : ChooseEdgeLength(2.0 * width, 4.0 * (sum - width));
        for (int axis = 0; axis < 3; ++axis)
            nbCells_[axis] = std::max(std::ceil(2.0 * half_[axis] / edgeLength), 1.0);
    }

    double GetNbVertices() const {
        const VEQTYV3Vector& n = nbCells_;
        return (n.x + 1) * (n.y + 1) * (n.z + 1) - (n.x - 1) * (n.y - 1) * (n.z - 1);
    }

    void Build(VEQDynIPolyMesh& mesh) {
        for (int face = 0; face < VEQDynBox::nbFaces; ++face) {
            const int w = face / 2, u = (w + 1) % 3, v = (w + 2) % 3;
            const bool isUpper = face % 2;
            VEQTYV3Vector node;
            node[w] = isUpper ? nbCells_[w] : 0.0;
            for (node[u] = 0; node[u] < nbCells_[u]; ++node[u]) {
                for (node[v] = 0; node[v] < nbCells_[v]; ++node[v]) {
                    VEQTYV3Vector alongU = node, alongV = node, opposite = node;
                    ++alongU[u], ++alongV[v], ++opposite[u], ++opposite[v];
                    if (!isUpper) std::swap(alongU, alongV);
                    const int a = GetVertex(mesh, node), b = GetVertex(mesh, alongU), c = GetVertex(mesh, opposite),
                              d = GetVertex(mesh, alongV);
                    mesh.AddTriangle(a, b, d);
                    mesh.AddTriangle(b, c, d);
                }
            }
        }
    }

private:
    /// Vertex of a grid node, counted in cells from the lower corner.
    int GetVertex(VEQDynIPolyMesh& mesh, const VEQTYV3Vector& node) {
        const double number = (node.x * (nbCells_.y + 1) + node.y) * (nbCells_.z + 1) + node.z;
        const auto [entry, isNew] = vertices_.try_emplace(static_cast<std::int64_t>(number), mesh.GetNbVertexSlots());
        if (isNew) {
            mesh.AddVertex({std::lerp(-half_.x, half_.x, node.x / nbCells_.x),
                            std::lerp(-half_.y, half_.y, node.y / nbCells_.y),
                            std::lerp(-half_.z, half_.z, node.z / nbCells_.z)});
        }
        return entry->second;
    }

    VEQTYV3Vector half_;
    VEQTYV3Vector nbCells_;
    std::unordered_map<std::int64_t, int> vertices_;
};

bool IsRoundOrBox(const VEQDynShape& shape) {
    const TYVDynShapeEnum kind = shape.GetKind();
    return kind == eBox || kind == eSphere || kind == eCylinder || kind == eCapsule;
}

}  // namespace

VEQDynTriangulationOp::VEQDynTriangulationOp(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator,
                                             VEQDynShape& shape)
    : VEQDynPolyMeshOp(allocator), creator_(creator), shape_(shape) {}

VEQDynTriangulationOp::~VEQDynTriangulationOp() = default;

int VEQDynTriangulationOp::EstimateNumberOfVertices() {
    if (shape_.GetKind() == eMesh) return static_cast<const VEQDynMesh&>(shape_).GetNbVertices();
    if (!IsRoundOrBox(shape_)) return FillOtherSolid().vertices.size();
    const double n = shape_.GetKind() == eBox
                         ? BoxGrid(static_cast<const VEQDynBox&>(shape_), maxEdgeLength_).GetNbVertices()
                         : RingPlan(shape_, tolerance_, maxEdgeLength_).GetNbVertices();
    return n <= maxNbVertices ? static_cast<int>(n) : 0;
}

/// Empty for what is no convex solid.
SolidHull VEQDynTriangulationOp::FillOtherSolid() const {
    return shape_.GetWidestRadius() ? SolidHull::Within(shape_, tolerance_) : SolidHull();
}

TYVDynHRESULT VEQDynTriangulationOp::Compute() {
    resultMesh_.Reset();
    if (shape_.GetKind() == eMesh) {
        resultMesh_ = VEQDynPublicRef<VEQDynMesh>(static_cast<VEQDynMesh*>(&shape_));
        return TYVDynSuccess;
    }
    if (!IsRoundOrBox(shape_)) {
        resultMesh_ = VEQDynPublicRef<VEQDynMesh>(FillOtherSolid().MakeMesh(allocator_, creator_).Get());
        return resultMesh_ ? TYVDynSuccess : TYVDynFailure;
    }
    return isStrict_ && shape_.GetKind() != eBox ? BuildStrictly() : BuildMesh();
}

TYVDynHRESULT VEQDynTriangulationOp::BuildStrictly() {
    constexpr double enough = 1.0 + 1e-9, alittle = 0.98;
    const double tolerance = tolerance_, maxEdgeLength = maxEdgeLength_;
    TYVDynHRESULT status = TYVDynFailure;
    double asked = tolerance_;
    while ((status = BuildMesh()) == TYVDynSuccess) {
        const Fit fit = MeasureFit();
        const bool isFinest = tolerance_ > 1.0001 * asked;  // the circles can't keep it
        const double tooDeep = isFinest ? 1.0 : fit.deviation / tolerance;
        const double tooLong = maxEdgeLength > 0.0 ? fit.longestEdge / maxEdgeLength : 1.0;
        if (tooDeep <= enough && tooLong <= enough) {
            tolerance_ = std::max(tolerance, fit.deviation);
            break;
        }
        if (tooDeep > enough) tolerance_ *= alittle / tooDeep;
        if (tooLong > enough) maxEdgeLength_ *= alittle / tooLong;
        asked = tolerance_;
    }
    maxEdgeLength_ = maxEdgeLength;
    if (status != TYVDynSuccess) resultMesh_.Reset();
    return status;
}

/// Of the triangles: the deepest place below the round surface is the middle of the circle through the corners, or of
/// the longest edge where that lies outside.
VEQDynTriangulationOp::Fit VEQDynTriangulationOp::MeasureFit() const {
    Fit fit;
    for (int t = 0; t < resultMesh_->GetNbTriangles(); ++t) {
        VEQTYV3Vector p[3];
        if (resultMesh_->GetTriangleCorners(t, p) != TYVDynSuccess) continue;
        double squares[3];  // of the edges opposite to the corners
        for (int i = 0; i < 3; ++i)
            squares[i] = (p[(i + 1) % 3] - p[(i + 2) % 3]).SquareNorm();
        const auto longest = static_cast<int>(std::max_element(squares, squares + 3) - squares);
        fit.longestEdge = std::max(fit.longestEdge, std::sqrt(squares[longest]));
        VEQTYV3Vector deepest = 0.5 * (p[(longest + 1) % 3] + p[(longest + 2) % 3]);
        const double sum = squares[0] + squares[1] + squares[2];
        if (2.0 * squares[longest] < sum) {  // no obtuse angle
            VEQTYV3Vector weighted;
            double weights = 0.0;
            for (int i = 0; i < 3; ++i) {
                const double weight = squares[i] * (sum - 2.0 * squares[i]);
                weighted += weight * p[i];
                weights += weight;
            }
            deepest = weighted / weights;
        }
        if (const auto clearance = shape_.GetClearance(deepest, true))
            fit.deviation = std::max(fit.deviation, -clearance->distance);
    }
    return fit;
}

TYVDynHRESULT VEQDynTriangulationOp::BuildMesh() {
    const int nbVertices = EstimateNumberOfVertices();
    if (nbVertices == 0) return TYVDynFailure;
    const auto polyMesh = VEQDynRef<VEQDynIPolyMesh>::Adopt(creator_.CreatePolyMesh(nbVertices, 2 * nbVertices));
    if (!polyMesh) return TYVDynFailure;
    if (shape_.GetKind() == eBox) {
        BoxGrid(static_cast<const VEQDynBox&>(shape_), maxEdgeLength_).Build(*polyMesh);
    } else {
        BuildRound(*polyMesh, RingPlan(shape_, tolerance_, maxEdgeLength_).GetRings());
    }

    const auto mesh = VEQDynRef<VEQDynMesh>::Adopt(new (allocator_) VEQDynMesh(allocator_, *polyMesh, true));
    if (!mesh) return TYVDynFailure;
    mesh->SetConvex(true);
    resultMesh_ = VEQDynPublicRef<VEQDynMesh>(mesh.Get());
    return TYVDynSuccess;
}

void VEQDynTriangulationOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(tolerance_);
    writer.Write(maxEdgeLength_);
    writer.Write(&shape_);
}

void VEQDynTriangulationOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(resultMesh_.Get());
}

// Shapes themselves stand below this floor.
VEQDynMesh* VEQDynShape::ComputeTriangulation(double tolerance, const VEQIPolyMeshCreator* creator) {
    const std::optional<double> radius = GetWidestRadius();
    if (!radius) return nullptr;
    const VEQIPolyMeshCreator ownCreator{&GetMemAllocator()};
    VEQDynTriangulationOp triangulation(GetMemAllocator(), creator ? *creator : ownCreator, *this);
    triangulation.SetTolerance(tolerance > 0.0 ? tolerance : 0.005 * *radius);
    triangulation.SetMaxEdgeLength(2.0 * GetDiameter());  // no edge needs to be cut
    triangulation.Run();
    metaData_.SetMesh(triangulation.GetResultMesh());
    return metaData_.GetMesh();
}
