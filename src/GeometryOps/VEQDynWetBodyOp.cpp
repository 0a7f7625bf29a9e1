/*
 * Measures the volume, centroid and wetted surface of a closed mesh below a plane, or below a
 * height field where one is set. For a plane, Prepare sums up the nodes of the mesh's box tree
 * once. Compute then walks that tree: nodes under water add their stored sums, dry ones are
 * skipped, and triangles are clipped one by one just in leaves that the plane may cut. The sums do
 * not depend on the plane, so they serve until ReleaseBuffers drops them. Waves bypass them and go
 * to VEQDynWetBodyCvxHflOp.
 */
#include "GeometryOps/VEQDynWetBodyOp.h"

#include <cmath>

#include "GeometryOps/CutPolygon.h"
#include "GeometryOps/Decomposition/SurfacePiece.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "GeometryOps/VEQDynWetBodyCvxHflOp.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"
#include "Shapes/VEQDynHeightField.h"

// The volume of a closed surface is the sum of the signed tetrahedra between its triangles and any point r. With r on
// the water's plane, the plane's share of the submerged body's surface adds nothing, so it is never built.

namespace {

/// Volumes below this share of the mesh's cube are rounding errors.
constexpr double volumeRounding = 1e-15;

}  // namespace

// Sums are taken about the origin but can move to any r later: the volume is then volume − slope ·
// r. Corners (1, 0, 0), (0, 1, 0), (0, 0, 1) give the volume 1/6 and the slope (1/6, 1/6, 1/6), so
// for r = (0, 0, 0.5) it is 1/6 − 1/12 = 1/12.
void VEQDynWetBodyOp::Node::AddSums(const Triangle& triangle) {
    const auto& [a, b, c] = triangle.corners;
    const VEQTYV3Vector normal = Cross(b - a, c - a), sixth = normal / 6.0, sum = a + b + c;
    const double own = Dot(sixth, a);
    area += 0.5 * normal.Norm();
    volume += own;
    slope += sixth;
    moment += own * sum;
    // An outer product: momentSlope * r is then sum times sixth · r, which the moment loses when
    // the apex moves to r.
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j)
            momentSlope(i, j) += sum[i] * sixth[j];
    }
}

void VEQDynWetBodyOp::Node::AddSums(const Node& child) {
    area += child.area;
    volume += child.volume;
    slope += child.slope;
    moment += child.moment;
    momentSlope += child.momentSlope;
}

void VEQDynWetBodyOp::Wet::Add(const Node& node) {
    area += node.area;
    volume += node.volume - Dot(node.slope, r);
    moment += node.moment - node.momentSlope * r;
}

void VEQDynWetBodyOp::Wet::Add(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c) {
    const VEQTYV3Vector normal = Cross(b - a, c - a);
    const double own = Dot(normal, a - r) / 6.0;
    area += 0.5 * normal.Norm();
    volume += own;
    moment += own * (a + b + c);
}

void VEQDynWetBodyOp::Wet::AddPartBelow(const Triangle& triangle, const VEQTYV3Vector& normal, double level) {
    CutPolygon part, above;
    for (const VEQTYV3Vector& corner : triangle.corners)
        part.Add(corner);
    SplitPolygon(
        part, [&](const VEQTYV3Vector& p) { return Dot(p, normal) - level; }, part, above);
    // A fan from the first corner: four corners give the triangles 0 1 2 and 0 2 3, fewer than
    // three give none.
    for (int i = 2; i < part.size; ++i)
        Add(part.corners[0], part.corners[i - 1], part.corners[i]);
}

VEQDynWetBodyOp::VEQDynWetBodyOp(VEQMemAllocator& allocator, VEQDynMesh& mesh)
    : VEQDynPolyMeshOp(allocator), mesh_(&mesh) {}

VEQDynWetBodyOp::~VEQDynWetBodyOp() = default;

void VEQDynWetBodyOp::SetPlaneParameters(const VEQTYV3Vector& point, const VEQTYV3Vector& normal) {
    planePoint_ = point;
    planeNormal_ = normal;
    planeNormal_.NormalizeRobustly();
}

void VEQDynWetBodyOp::ReleaseBuffers() {
    outward_.reset();
    // Prepare builds again when nodes_ is empty, and it appends to triangles_, so both must be
    // emptied together.
    nodes_ = {};
    triangles_ = {};
    SetWaterField(nullptr);
}

VEQDynMesh& VEQDynWetBodyOp::GetOutwardMesh() {
    // The outer level tells whether TurnOutward has run, the inner one whether it gave a mesh;
    // otherwise mesh_ itself serves.
    if (!outward_) outward_ = TurnOutward(*mesh_);
    return *outward_ ? **outward_ : *mesh_;
}

/// False for a mesh without triangles.
bool VEQDynWetBodyOp::Prepare() {
    if (!nodes_.empty()) return true;
    const VEQDynBoxTree* tree = GetOutwardMesh().GetBoxTree();
    if (!tree || tree->IsEmpty()) return false;

    // Corners relative to the root box keep the products small for a body far from the origin of
    // its frame.
    origin_ = tree->GetBox(0).placement.GetVector();
    triangles_.reserve(tree->GetTriangles().size());
    for (const auto& [corners, index] : tree->GetTriangles())
        triangles_.push_back({{corners[0] - origin_, corners[1] - origin_, corners[2] - origin_}});
    nodes_.resize(tree->GetNbNodes());
    for (std::size_t i = nodes_.size(); i-- > 0;) {  // children before parents
        const VEQDynBoxTree::Box box = tree->GetBox(i);
        const auto triangles = tree->GetTriangles(i);
        Node& node = nodes_[i];
        node.centre = box.placement.GetVector() - origin_;
        node.radius = box.halfExtents.Norm();
        node.next = tree->GetNext(i);
        node.firstTriangle = tree->GetFirstTriangle(i);
        node.nbTriangles = triangles.size();
        node.isLeaf = tree->IsLeaf(i);
        if (node.isLeaf) {
            for (std::size_t t = 0; t < node.nbTriangles; ++t)
                node.AddSums(triangles_[node.firstTriangle + t]);
        } else {
            // The first child follows its parent, and the second stands where the first one's next
            // points. Both are complete, as the loop runs backwards.
            node.AddSums(nodes_[i + 1]);
            node.AddSums(nodes_[nodes_[i + 1].next]);
        }
    }
    totalArea_ = nodes_[0].area;
    totalVolume_ = nodes_[0].volume;
    return true;
}

TYVDynHRESULT VEQDynWetBodyOp::ComputeUnderWaves() {
    VEQDynWetBodyCvxHflOp op(allocator_, GetOutwardMesh(), *waterField_);
    op.SetFieldPlacement(waterPlacement_);
    op.SetIncludeBorderWalls(includesBorderWalls_);
    const TYVDynHRESULT status = op.Run();
    // Copied whatever the status: a failed run leaves zeros.
    wettedArea_ = op.GetWettedArea();
    submergedVolume_ = op.GetSubmergedVolume();
    centerOfBuoyancy_ = op.GetCenterOfBuoyancy();
    return status;
}

TYVDynHRESULT VEQDynWetBodyOp::Compute() {
    if (waterField_) return ComputeUnderWaves();
    // Written as a negation so that a NaN normal fails as well as a zero one.
    if (!(planeNormal_.SquareNorm() > 0.0) || !Prepare()) return TYVDynFailure;

    const double level = Dot(planePoint_ - origin_, planeNormal_);
    Wet wet;
    // A body that is wholly under water has no waterline to close, so any r will do.
    if (std::abs(level) < nodes_[0].radius) wet.r = level * planeNormal_;
    for (std::size_t i = 0; i < nodes_.size();) {
        const Node& node = nodes_[i];
        const double height = Dot(node.centre, planeNormal_) - level;
        // The sphere around the box decides, so a node may count as cut without being so. That
        // costs time but changes no result.
        const bool isCut = std::abs(height) < node.radius;
        if (isCut && !node.isLeaf) {
            ++i;
            continue;
        }
        if (isCut) {
            for (std::size_t t = 0; t < node.nbTriangles; ++t)
                wet.AddPartBelow(triangles_[node.firstTriangle + t], planeNormal_, level);
        } else if (height < 0.0) {
            wet.Add(node);
        }
        // Passes over the whole subtree, whereas ++i above descends into it.
        i = node.next;
    }

    wettedArea_ = wet.area;
    submergedVolume_ = wet.volume;
    centerOfBuoyancy_ = VEQTYV3Vector();
    if (std::abs(submergedVolume_) <= volumeRounding * std::pow(nodes_[0].radius, 3)) {
        submergedVolume_ = 0.0;
    } else {
        // A tetrahedron's centroid is a quarter of r + a + b + c. The moment leaves out r, so it
        // is added here, and origin_ leads back to the mesh's frame.
        centerOfBuoyancy_ = origin_ + 0.25 * (wet.r + wet.moment / submergedVolume_);
    }
    return TYVDynSuccess;
}

void VEQDynWetBodyOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(static_cast<int>(includesBorderWalls_));
    writer.Write(mesh_.Get());
    // Field or plane, whichever Compute uses.
    if (waterField_) {
        writer.Write(waterField_);
        writer.Write({&waterPlacement_.GetVector().x, 3});
        writer.Write({waterPlacement_.GetMatrix().GetBuffer(), 9});
    } else {
        writer.Write({&planePoint_.x, 3});
        writer.Write({&planeNormal_.x, 3});
    }
}

void VEQDynWetBodyOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(wettedArea_);
    writer.Write(submergedVolume_);
    writer.Write({&centerOfBuoyancy_.x, 3});
}
