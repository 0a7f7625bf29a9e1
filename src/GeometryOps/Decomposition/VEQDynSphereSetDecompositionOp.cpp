/*
 * Fills the inside of a triangle mesh with balls and packs them into a tree of shapes. `Compute`
 * frames the mesh with a box, closes its holes where that works, maps the surface into a cubic
 * grid of cells, lets `SphereCover` choose balls in units of cells, and brings these back into the
 * frame of the mesh. `TreeBuilder` then divides the balls recursively into compounds and small
 * sets, each with a bounding shape. Settings count from the next run on, and a run drops the old
 * result before anything can fail.
 */
#include "GeometryOps/Decomposition/VEQDynSphereSetDecompositionOp.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "GeometryOps/Bounds/VEQDynBoundingShapeOp.h"
#include "GeometryOps/Decomposition/SphereCover.h"
#include "GeometryOps/Decomposition/SurfacePiece.h"
#include "GeometryOps/VEQDynMeshOcTreeMapper.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"
#include "Support/PrintOut.h"

namespace {

using Spheres = std::vector<VEQDynSphereSet::Sphere>;

constexpr std::size_t mostSpheres = 10;  // in a leaf of the result

/// Takes the half of the spheres that lies lowest along the axis on which their centres are spread out most.
Spheres SplitOff(Spheres& spheres) {
    // With 11 spheres this is index 5, so five are split off and six stay. The sorting only moves
    // elements about, so the iterator stays valid and afterwards points at the median sphere.
    const auto middle = spheres.begin() + static_cast<std::ptrdiff_t>(spheres.size() / 2);
    const auto sortAlong = [&](int axis) {
        std::nth_element(spheres.begin(), middle, spheres.end(),
                         [&](const auto& a, const auto& b) { return a.centre[axis] < b.centre[axis]; });
    };
    int widest = 0;
    double largestSpread = -1.0;
    for (int axis = 0; axis < 3; ++axis) {
        sortAlong(axis);
        double spread = 0.0;
        for (const VEQDynSphereSet::Sphere& sphere : spheres)
            spread += std::pow(sphere.centre[axis] - middle->centre[axis], 2);
        // A tie keeps the earlier axis. Starting from −1 lets the first axis win even where all
        // centres coincide and the spread is 0.
        if (spread <= largestSpread) continue;
        widest = axis;
        largestSpread = spread;
    }
    // The loop leaves the spheres partitioned along the last axis, so this has to be done again
    // for the chosen one before the lower half is cut off.
    sortAlong(widest);
    Spheres lower(spheres.begin(), middle);
    spheres.erase(spheres.begin(), middle);
    return lower;
}

/// Takes the spheres that are large beside the whole, as many as go into a leaf.
Spheres TakeLargest(Spheres& spheres, double diameter) {
    Spheres large;
    std::erase_if(spheres, [&](const VEQDynSphereSet::Sphere& sphere) {
        // For a diameter of 9, a radius above 3 counts as large. Once the leaf is full, further
        // large spheres stay with the rest. A large sphere left among small ones would blow up the
        // bounds of the half that it falls into.
        if (large.size() == mostSpheres || 3.0 * sphere.radius <= diameter) return false;
        large.push_back(sphere);
        return true;
    });
    return large;
}

/// Arranges spheres in a tree of compounds with small sets as leaves. Every part, and the root, has a bounding shape.
class TreeBuilder {
public:
    TreeBuilder(VEQMemAllocator& allocator, VEQDynSphereSetDecompositionOp::BoundingKind boundingKind)
        : allocator_(allocator), boundingKind_(boundingKind) {}

    /// Null without memory.
    VEQDynRef<VEQDynCompound> Build(Spheres spheres) const;

private:
    VEQDynRef<VEQDynSphereSet> MakeSet(const Spheres& spheres) const;
    bool SetBoundingShape(VEQDynShape& shape, const VEQDynSphereSet& spheres) const;
    bool AddPart(VEQDynCompound& compound, Spheres spheres) const;

    VEQMemAllocator& allocator_;
    VEQDynSphereSetDecompositionOp::BoundingKind boundingKind_;
};

VEQDynRef<VEQDynSphereSet> TreeBuilder::MakeSet(const Spheres& spheres) const {
    auto set = VEQDynRef<VEQDynSphereSet>::Adopt(new (allocator_) VEQDynSphereSet(allocator_));
    for (std::size_t i = 0; set && i < spheres.size(); ++i)
        set->AddSphere(spheres[i].centre, spheres[i].radius);
    return set;
}

// The spheres may be the shape itself or, for a compound, a flat set of all that lies below it.
// Bounds thus fit the balls directly and not the looser bounds of the parts.
bool TreeBuilder::SetBoundingShape(VEQDynShape& shape, const VEQDynSphereSet& spheres) const {
    const auto runAndSet = [&](VEQDynBoundingShapeOp&& op) {
        if (op.Run() != TYVDynSuccess) return false;
        shape.GetMetaData().SetBoundingShape(op.GetResultShape());
        shape.GetMetaData().SetBoundingShapePlacement(op.GetResultPlacement());
        return true;
    };
    return boundingKind_ == VEQDynSphereSetDecompositionOp::sphere
               ? runAndSet(VEQDynBoundingSphereOp(allocator_, spheres))
               : runAndSet(VEQDynBoundingBoxOp(allocator_, spheres));
}

bool TreeBuilder::AddPart(VEQDynCompound& compound, Spheres spheres) const {
    if (spheres.empty()) return true;
    // Too many for a leaf, so they become a compound of their own, which `Build` has already given
    // its bounds. A leaf gets them below.
    if (spheres.size() > mostSpheres) {
        const VEQDynRef<VEQDynCompound> part = Build(std::move(spheres));
        return part && compound.AddPart(part.Get(), {}, nullptr) == TYVDynSuccess;
    }
    const VEQDynRef<VEQDynSphereSet> set = MakeSet(spheres);
    return set && SetBoundingShape(*set, *set) && compound.AddPart(set.Get(), {}, nullptr) == TYVDynSuccess;
}

VEQDynRef<VEQDynCompound> TreeBuilder::Build(Spheres spheres) const {
    const auto compound = VEQDynRef<VEQDynCompound>::Adopt(new (allocator_) VEQDynCompound(allocator_));
    // Has to be made before spheres are taken out, because the bounds and the diameter are those
    // of the whole.
    const VEQDynRef<VEQDynSphereSet> all = MakeSet(spheres);
    if (!compound || !all || !SetBoundingShape(*compound, *all)) return {};
    // Each size check looks at what the step before has left. Of 25 spheres with 3 large ones, the
    // 3 become a set and the other 22 are split into 11 and 11, which both return to `Build`
    // through `AddPart`. Each part is smaller than the whole, so the recursion ends.
    if (spheres.size() > mostSpheres && !AddPart(*compound, TakeLargest(spheres, all->GetDiameter()))) return {};
    if (spheres.size() > mostSpheres && !AddPart(*compound, SplitOff(spheres))) return {};
    if (!AddPart(*compound, std::move(spheres))) return {};
    return compound;
}

}  // namespace

void VEQDynSphereSetDecompositionOp::SetDepth(int depth) {
    if (depth < 2) return;
    // A depth of 12 becomes 9. Clearing the count makes the later of the two setters win, as
    // `SetNbSpheres` replaces the depth in turn.
    depth_ = std::min(depth, finestDepth);
    wantedSpheres_ = 0;
}

void VEQDynSphereSetDecompositionOp::SetNbSpheres(int count) {
    if (count < 1) return;
    depth_ = 8;
    wantedSpheres_ = count;
}

/// Through a missing triangle all of the solid would leak out. Null for a mesh that is closed, or has to stay open.
VEQDynRef<VEQDynMesh> VEQDynSphereSetDecompositionOp::CloseMesh() const {
    constexpr double roughness = 1e-5;
    if (mesh_.GetTopology().IsClosed()) return {};
    SurfacePiece surface(mesh_, roughness);
    surface.CloseHoles();
    // If holes remain, the caller falls back to the mesh as it is.
    if (surface.IsEmpty() || !surface.IsClosed()) return {};
    return surface.MakeMesh(allocator_, VEQIPolyMeshCreator{&allocator_});
}

TYVDynHRESULT VEQDynSphereSetDecompositionOp::Compute() {
    result_.Reset();
    VEQDynBoundingBoxOp bounding(allocator_, mesh_);
    if (mesh_.GetNbTriangles() == 0 || bounding.Run() != TYVDynSuccess) return TYVDynFailure;
    const VEQTYV3Vector& h = static_cast<const VEQDynBox*>(bounding.GetResultShape())->GetHalfExtents();
    const double halfSize = std::max({h.x, h.y, h.z});
    // Negated so that a NaN fails as well as a mesh shrunk to a point, whose cells would have no
    // size.
    if (!(halfSize > 0.0)) return TYVDynFailure;
    const VEQDynRef<VEQDynMesh> closed = CloseMesh();
    const VEQDynRef<VEQDynMatrix3D> surface =
        VEQDynMeshOcTreeMapper(closed ? *closed : mesh_, halfSize, bounding.GetResultPlacement(), depth_)
            .Build(allocator_);
    if (!surface) return TYVDynFailure;

    const SphereCover cover(*surface);
    const std::vector<BoundingBall> balls = wantedSpheres_ > 0 ? cover.CoverWith(wantedSpheres_) : cover.Cover(3.0);
    // The grid is a cube around the centre of the box, as wide as its longest side. With a half
    // size of 32 and 64 cells, a cell measures 1 and the centre of the first lies at −31.5 on each
    // axis, that of the last at 31.5.
    const double cellSize = 2.0 * halfSize / surface->GetSize(0);
    const VEQTYV3Vector firstCentre = VEQTYV3Vector(1, 1, 1) * (cellSize / 2.0 - halfSize);
    Spheres spheres;
    for (const BoundingBall& ball : balls)
        spheres.push_back(
            {bounding.GetResultPlacement() * (ball.centre * cellSize + firstCentre), ball.radius * cellSize});
    nbSpheres_ = spheres.size();
    // Without balls the result stays null, which makes the run fail.
    if (!spheres.empty()) result_ = TreeBuilder(allocator_, boundingKind_).Build(std::move(spheres));
    return result_ ? TYVDynSuccess : TYVDynFailure;
}

void VEQDynSphereSetDecompositionOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(static_cast<int>(boundingKind_));
    writer.Write(depth_);
    writer.Write(wantedSpheres_);
    writer.Write(&mesh_);
}

void VEQDynSphereSetDecompositionOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    if (result_) writer.Write(result_.Get());
}

namespace {

/// Of all bounding shapes in a tree together; −1 where one is missing.
double MeasureBounds(const VEQDynShape& node) {
    const VEQDynShape* bounds = node.GetBoundingShape();
    if (!bounds) return -1.0;
    double volume = 0.0;
    if (bounds->GetKind() == eBox) {
        const VEQTYV3Vector& h = static_cast<const VEQDynBox*>(bounds)->GetHalfExtents();
        volume = 8.0 * h.x * h.y * h.z;
    } else {
        volume = 4.0 / 3.0 * std::numbers::pi * std::pow(static_cast<const VEQDynSphere*>(bounds)->GetRadius(), 3);
    }
    // Volumes of nested levels add up, so space inside several bounds counts several times. A leaf
    // box with half extents 1, 2 and 3 adds 48.
    if (node.GetKind() != eCompound) return volume;
    for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound&>(node).GetParts()) {
        const double ofPart = MeasureBounds(*part.shape);
        if (ofPart < 0.0) return -1.0;
        volume += ofPart;
    }
    return volume;
}

}  // namespace

void VEQDynSphereSetDecompositionOp::PrintInfo() const {
    if (!result_) return;
    PrintOut("Info:\tDepth\t%d\tNbSpheres\t%d\tTotalVolume\t%g\n", depth_, nbSpheres_, MeasureBounds(*result_));
}
