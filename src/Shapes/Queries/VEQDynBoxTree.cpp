#include "Shapes/Queries/VEQDynBoxTree.h"

#include <algorithm>
#include <cmath>

#include <Eigen/Eigenvalues>

#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

using Vec4 = Eigen::Array4f;  // x, y, z and a lane that is not used

constexpr float relativeMargin = 1e-5F;  // of the mesh's size; far above the rounding of single precision

/// Triangle in single precision. The mesh is scaled to fit [−1, 1], so the margin covers the rounding.
struct Item {
    Vec4 corners[3];
    int index;

    Vec4 GetCentroidTimes3() const { return corners[0] + corners[1] + corners[2]; }
};

struct Box {
    Vec4 min = Vec4::Constant(INFINITY), max = Vec4::Constant(-INFINITY);

    void Add(const Vec4& p) {
        min = min.min(p);
        max = max.max(p);
    }
    /// Half the surface, a measure of how often a box is hit.
    float GetHalfArea() const {
        const Vec4 size = max - min;
        return size[0] * size[1] + size[1] * size[2] + size[2] * size[0];
    }
};

/// Area of a surface, its first moment and its second moments.
struct Moments {
    double area = 0.0;
    Eigen::Vector3d first = Eigen::Vector3d::Zero();
    Eigen::Matrix3d second = Eigen::Matrix3d::Zero();

    void Add(const Moments& other) {
        area += other.area;
        first += other.first;
        second += other.second;
    }
    void Add(const Item& item) {
        Eigen::Vector3d p[3];
        for (int k = 0; k < 3; ++k)
            p[k] = item.corners[k].head<3>().matrix().cast<double>();
        const Eigen::Vector3d sum = p[0] + p[1] + p[2];
        const double triangleArea = 0.5 * (p[1] - p[0]).cross(p[2] - p[0]).norm();
        area += triangleArea;
        first += triangleArea / 3.0 * sum;
        second += triangleArea / 12.0 *
                  (sum * sum.transpose() + p[0] * p[0].transpose() + p[1] * p[1].transpose() + p[2] * p[2].transpose());
    }
    /// Columns: the principal axes; the coordinate axes for a surface without area.
    Eigen::Matrix3d GetPrincipalAxes() const {
        if (!(area > 0.0)) return Eigen::Matrix3d::Identity();
        const Eigen::Vector3d mean = first / area;
        Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
        solver.computeDirect(second / area - mean * mean.transpose());
        Eigen::Matrix3d axes = solver.eigenvectors();
        axes.col(0) = axes.col(1).cross(axes.col(2)).normalized();
        axes.col(1) = axes.col(2).cross(axes.col(0));
        return axes.allFinite() ? axes : Eigen::Matrix3d::Identity();
    }
};

/// After S. Gottschalk, M. Lin and D. Manocha, OBBTree: a hierarchical structure for rapid interference detection
/// (1996), but halved along the coordinate axes: so the triangles are put in order first and every box is fitted once.
class Builder {
public:
    Builder(std::vector<Item>& items, ModelArray<VEQDynBoxTree::Node>& nodes) : items_(items), nodes_(nodes) {}

    void Arrange(int first, int count);
    void FitBoxes(const Eigen::Matrix3d* alignment);

private:
    int Split(int first, int count);
    Box Measure(const VEQDynBoxTree::Node& node, const Eigen::Matrix3d& axes) const;

    std::vector<Item>& items_;
    ModelArray<VEQDynBoxTree::Node>& nodes_;
};

/// Puts the items in order and makes the nodes of the subtree over them, still without boxes.
void Builder::Arrange(int first, int count) {
    const std::size_t index = nodes_.size();
    nodes_.emplace_back();
    nodes_[index].firstTriangle = first;
    nodes_[index].nbTriangles = count;
    if (count > VEQDynBoxTree::leafSize) {
        nodes_[index].isLeaf = false;
        const int nbBefore = Split(first, count);
        Arrange(first, nbBefore);
        Arrange(first + nbBefore, count - nbBefore);
    }
    nodes_[index].next = static_cast<int>(nodes_.size());
}

/// Halves the space that the centroids take up. Where that would leave a side with few triangles, and near the leaves,
/// it halves their number instead, in such a way that leaves get full.
int Builder::Split(int first, int count) {
    constexpr int nearLeaves = 8 * VEQDynBoxTree::leafSize;
    constexpr int mostLopsided = 8;
    const auto begin = items_.begin() + first, end = begin + count;
    Box box;
    std::for_each(begin, end, [&](const Item& item) { box.Add(item.GetCentroidTimes3()); });
    int axis;
    (box.max - box.min).head<3>().maxCoeff(&axis);

    if (count > nearLeaves) {
        const float middle = 0.5F * (box.min[axis] + box.max[axis]);
        const auto split =
            std::partition(begin, end, [&](const Item& item) { return item.GetCentroidTimes3()[axis] < middle; });
        const int nbBefore = static_cast<int>(split - begin);
        if (std::min(nbBefore, count - nbBefore) >= count / mostLopsided) return nbBefore;
    }
    const int nbLeaves = (count + VEQDynBoxTree::leafSize - 1) / VEQDynBoxTree::leafSize;
    const int nbBefore = nbLeaves / 2 * VEQDynBoxTree::leafSize;
    std::nth_element(begin, begin + nbBefore, end, [&](const Item& a, const Item& b) {
        return a.GetCentroidTimes3()[axis] < b.GetCentroidTimes3()[axis];
    });
    return nbBefore;
}

Box Builder::Measure(const VEQDynBoxTree::Node& node, const Eigen::Matrix3d& axes) const {
    Vec4 rows[3];  // of the matrix that leads into the box frame, transposed
    for (int k = 0; k < 3; ++k)
        rows[k] << axes.row(k).cast<float>().transpose().array(), 0.0F;
    Box box;
    const auto begin = items_.begin() + node.firstTriangle;
    std::for_each(begin, begin + node.nbTriangles, [&](const Item& item) {
        for (const Vec4& p : item.corners)
            box.Add(p[0] * rows[0] + p[1] * rows[1] + p[2] * rows[2]);
    });
    return box;
}

void Builder::FitBoxes(const Eigen::Matrix3d* alignment) {
    std::vector<Moments> moments(alignment ? 0 : nodes_.size());
    for (std::size_t i = moments.size(); i-- > 0;) {  // children before parents
        const VEQDynBoxTree::Node& node = nodes_[i];
        if (node.isLeaf) {
            const auto begin = items_.begin() + node.firstTriangle;
            std::for_each(begin, begin + node.nbTriangles, [&](const Item& item) { moments[i].Add(item); });
        } else {
            moments[i].Add(moments[i + 1]);
            moments[i].Add(moments[static_cast<std::size_t>(nodes_[i + 1].next)]);
        }
    }
    for (std::size_t i = 0; i < nodes_.size(); ++i) {
        VEQDynBoxTree::Node& node = nodes_[i];
        Eigen::Matrix3d axes = alignment ? *alignment : moments[i].GetPrincipalAxes();
        Box box = Measure(node, axes);
        if (!alignment) {  // principal axes are arbitrary where a surface is as long as it is wide
            const Box aligned = Measure(node, Eigen::Matrix3d::Identity());
            if (aligned.GetHalfArea() <= box.GetHalfArea()) {
                box = aligned;
                axes.setIdentity();
            }
        }
        const Eigen::Vector3d size = (box.max - box.min).head<3>().matrix().cast<double>();
        const Eigen::Vector3d centre = axes * (0.5F * (box.max + box.min)).head<3>().matrix().cast<double>();
        node.halfExtents = {0.5 * size[0], 0.5 * size[1], 0.5 * size[2]};
        const auto column = [&](int k) { return VEQTYV3Vector(axes(0, k), axes(1, k), axes(2, k)); };
        node.placement = {{centre[0], centre[1], centre[2]},
                          VEQTYV3x3Matrix::FromColumns(column(0), column(1), column(2))};
    }
}

std::vector<VEQDynBoxTree::Triangle> CollectTriangles(const VEQDynMesh& mesh, std::span<const int> indices) {
    std::vector<VEQDynBoxTree::Triangle> triangles;
    triangles.reserve(indices.size());
    for (const int t : indices) {
        VEQDynBoxTree::Triangle triangle;
        triangle.index = t;
        if (mesh.GetTriangleCorners(t, triangle.corners) == TYVDynSuccess) triangles.push_back(triangle);
    }
    return triangles;
}

}  // namespace

VEQDynBoxTree::VEQDynBoxTree(const VEQDynMesh& mesh, std::span<const int> triangles, const VEQTYV3x3Matrix* alignment)
    : VEQDynBoxTree(CollectTriangles(mesh, triangles), alignment, mesh.GetMemAllocator()) {}

VEQDynBoxTree::VEQDynBoxTree(std::vector<Triangle> triangles, const VEQTYV3x3Matrix* alignment,
                             ModelMemory<Triangle> memory)
    : nodes_(memory), triangles_(memory) {
    std::erase_if(triangles, [](const Triangle& t) {
        return !std::isfinite(t.corners[0].SquareNorm() + t.corners[1].SquareNorm() + t.corners[2].SquareNorm());
    });
    if (triangles.empty()) return;
    VEQDynAABB bounds;
    for (const Triangle& triangle : triangles) {
        for (const VEQTYV3Vector& corner : triangle.corners)
            bounds.Add(corner);
    }

    const VEQTYV3Vector centre = (bounds.min + bounds.max) * 0.5, halfSize = (bounds.max - bounds.min) * 0.5;
    const double scale = std::max({halfSize.x, halfSize.y, halfSize.z, 1e-150});
    std::vector<Item> items(triangles.size());
    for (std::size_t i = 0; i < items.size(); ++i) {
        items[i].index = static_cast<int>(i);
        for (int k = 0; k < 3; ++k) {
            const VEQTYV3Vector p = (triangles[i].corners[k] - centre) / scale;
            items[i].corners[k] = Vec4(static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z), 0.0F);
        }
    }

    Eigen::Matrix3d axes;
    if (alignment) axes = Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(alignment->GetBuffer());
    nodes_.reserve(2 * items.size() / static_cast<std::size_t>(leafSize) * 5 / 4 + 1);
    Builder builder(items, nodes_);
    builder.Arrange(0, static_cast<int>(items.size()));
    builder.FitBoxes(alignment ? &axes : nullptr);
    nodes_.shrink_to_fit();

    const double margin = relativeMargin * 2.0 * halfSize.Norm();
    for (Node& node : nodes_) {
        node.placement.SetVector(centre + scale * node.placement.GetVector());
        node.halfExtents = scale * node.halfExtents + VEQTYV3Vector(margin, margin, margin);
    }
    triangles_.reserve(items.size());
    for (const Item& item : items)
        triangles_.push_back(triangles[static_cast<std::size_t>(item.index)]);
}

int VEQDynBoxTree::FindDepth() const {
    int deepest = 0;
    std::vector<int> ends;  // of the subtrees around the present node
    for (std::size_t i = 0; i < nodes_.size(); ++i) {
        while (!ends.empty() && ends.back() <= static_cast<int>(i))
            ends.pop_back();
        ends.push_back(nodes_[i].next);
        deepest = std::max(deepest, static_cast<int>(ends.size()));
    }
    return deepest;
}
