/*
 * Builds the box tree of a set of triangles and answers questions about its finished nodes. Build
 * moves the triangles into a unit-sized frame in single precision, picks the axes and lets Builder
 * reorder them while it adds nodes in depth-first order. Afterwards it fetches the triangles again
 * in that new order and stores them with full precision, so a node's range of items is also its
 * range of stored triangles. The boxes are thus approximate and widened by a margin, while the
 * corners handed out are the given ones.
 */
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
    // Place in the sequence that getTriangle is asked for, not the index in the mesh.
    int index;

    // The division by 3 is left out because these values are only compared with one another.
    Vec4 GetCentroidTimes3() const { return corners[0] + corners[1] + corners[2]; }
    /// Into a frame, whose axes are the columns.
    void Turn(const Eigen::Matrix3f& axes) {
        for (Vec4& corner : corners)
            corner.head<3>() = (axes.transpose() * corner.head<3>().matrix()).array();
    }
};

// One infinity or NaN spoils the sum. Coordinates whose squares overflow are refused as well.
bool IsFinite(const VEQDynBoxTree::Triangle& t) {
    return std::isfinite(t.corners[0].SquareNorm() + t.corners[1].SquareNorm() + t.corners[2].SquareNorm());
}

// Starts inside out, so that the first point sets both ends. The tree has a nested type of the
// same name, hence `::Bounds` in its methods.
struct Bounds {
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
        // Exact integral of x xᵀ over the triangle. For corners at x = 0, 3, 0 and area A, the
        // first moment is A / 3 · 3 = A and the second A / 12 · (9 + 9) = 1.5 A, which makes the
        // mean 1 and the variance 1.5 − 1 = 0.5.
        second += triangleArea / 12.0 *
                  (sum * sum.transpose() + p[0] * p[0].transpose() + p[1] * p[1].transpose() + p[2] * p[2].transpose());
    }
    /// Columns: the principal axes; the coordinate axes for a surface without area.
    Eigen::Matrix3d GetPrincipalAxes() const {
        // Also keeps the divisions below from dividing by zero.
        if (!(area > 0.0)) return Eigen::Matrix3d::Identity();
        const Eigen::Vector3d mean = first / area;
        Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
        solver.computeDirect(second / area - mean * mean.transpose());
        Eigen::Matrix3d axes = solver.eigenvectors();
        // Eigenvectors may form a left-handed set. The cross products make the axes right-handed,
        // so that they are a rotation.
        axes.col(0) = axes.col(1).cross(axes.col(2)).normalized();
        axes.col(1) = axes.col(2).cross(axes.col(0));
        return axes.allFinite() ? axes : Eigen::Matrix3d::Identity();
    }
};

Bounds Measure(std::span<const Item> items) {
    Bounds bounds;
    for (const Item& item : items) {
        for (const Vec4& corner : item.corners)
            bounds.Add(corner);
    }
    return bounds;
}

/// Those of the surface, unless the given axes do as well: where it is as long as it is wide, its own are arbitrary.
Eigen::Matrix3f FindAxes(const ModelArray<Item>& items) {
    Moments moments;
    for (const Item& item : items)
        moments.Add(item);
    const Eigen::Matrix3f axes = moments.GetPrincipalAxes().cast<float>();
    Bounds turned;
    // Turns a copy: the items must keep their coordinates until the axes are chosen.
    for (Item item : items) {
        item.Turn(axes);
        for (const Vec4& corner : item.corners)
            turned.Add(corner);
    }
    // On a tie the given axes win.
    return Measure(items).GetHalfArea() <= turned.GetHalfArea() ? Eigen::Matrix3f::Identity().eval() : axes;
}

}  // namespace

/// Puts the triangles in order, halving the space or their number again and again, and fits a box around each part.
class VEQDynBoxTree::Builder {
public:
    Builder(ModelArray<Item>& items, VEQDynBoxTree& tree) : items_(items), tree_(tree) {}

    void Build(int first, int count);

private:
    int Split(int first, int count);
    void Bound(std::size_t node, int first, int count);

    ModelArray<Item>& items_;
    VEQDynBoxTree& tree_;
};

void VEQDynBoxTree::Builder::Build(int first, int count) {
    // Kept as an index, since the nodes added by the recursion may move the array.
    const std::size_t node = tree_.nodes_.size();
    tree_.nodes_.push_back({{}, 0, first});
    if (count > leafSize) {
        const int nbBefore = Split(first, count);
        Build(first, nbBefore);
        Build(first + nbBefore, count - nbBefore);
    }
    // Must come before Bound, which tells leaves from inner nodes by it, and after both children,
    // whose nodes it skips.
    tree_.nodes_[node].next = tree_.nodes_.size();
    Bound(node, first, count);
}

void VEQDynBoxTree::Builder::Bound(std::size_t node, int first, int count) {
    ::Bounds box;
    if (tree_.IsLeaf(node)) {
        box = Measure(std::span(items_).subspan(first, count));
        box.min -= 2.0F * relativeMargin;  // the tree's unit is half of the size
        box.max += 2.0F * relativeMargin;
    } else {
        // The children's boxes already contain the margin, so it is not added again.
        for (const std::size_t child : {node + 1, tree_.GetNext(node + 1)}) {
            const VEQDynBoxTree::Bounds& part = tree_.nodes_[child].bounds;
            box.Add({part.min[0], part.min[1], part.min[2], 0.0F});
            box.Add({part.max[0], part.max[1], part.max[2], 0.0F});
        }
    }
    std::copy_n(box.min.data(), 3, tree_.nodes_[node].bounds.min);
    std::copy_n(box.max.data(), 3, tree_.nodes_[node].bounds.max);
}

/// Halves the space that the centroids take up. Where that would leave a side with few triangles, and near the leaves,
/// it halves their number instead, in such a way that leaves get full.
int VEQDynBoxTree::Builder::Split(int first, int count) {
    constexpr int nearLeaves = 8 * VEQDynBoxTree::leafSize;
    constexpr int mostLopsided = 8;
    const auto begin = items_.begin() + first, end = begin + count;
    ::Bounds box;
    // Measures centroids rather than corners, because the centroids decide on which side a
    // triangle goes.
    std::for_each(begin, end, [&](const Item& item) { box.Add(item.GetCentroidTimes3()); });
    int axis;
    (box.max - box.min).head<3>().maxCoeff(&axis);

    if (count > nearLeaves) {
        const float middle = 0.5F * (box.min[axis] + box.max[axis]);
        const auto split =
            std::partition(begin, end, [&](const Item& item) { return item.GetCentroidTimes3()[axis] < middle; });
        const int nbBefore = split - begin;
        // Of 800 triangles, a split into 90 and 710 is refused, as 90 is less than 800 / 8 = 100.
        // Coinciding centroids end up on one side and are refused, too. This keeps the tree
        // shallow enough for the fixed stack in VisitWithin.
        if (std::min(nbBefore, count - nbBefore) >= count / mostLopsided) return nbBefore;
    }
    // 25 triangles need 3 leaves, so 1 · 10 go first and 15 remain, which later become 10 and 5.
    // More than one leaf's worth makes at least 2 leaves, so neither side is empty.
    const int nbLeaves = (count + VEQDynBoxTree::leafSize - 1) / VEQDynBoxTree::leafSize;
    const int nbBefore = nbLeaves / 2 * VEQDynBoxTree::leafSize;
    std::nth_element(begin, begin + nbBefore, end, [&](const Item& a, const Item& b) {
        return a.GetCentroidTimes3()[axis] < b.GetCentroidTimes3()[axis];
    });
    return nbBefore;
}

// The mesh and the list are read only during construction; the tree keeps its own corners.
VEQDynBoxTree::VEQDynBoxTree(const VEQDynMesh& mesh, std::span<const int> triangles, const VEQTYV3x3Matrix* alignment)
    : nodes_(mesh.GetMemAllocator()), triangles_(mesh.GetMemAllocator()), vertices_(mesh.GetMemAllocator()) {
    const auto getTriangle = [&](int i, Triangle& triangle) {
        triangle.index = triangles[i];
        return mesh.GetTriangleCorners(triangle.index, triangle.corners) == TYVDynSuccess && IsFinite(triangle);
    };
    Build(triangles.size(), getTriangle, alignment);
}

// Each triangle keeps the index that it came with.
VEQDynBoxTree::VEQDynBoxTree(std::vector<Triangle> triangles, const VEQTYV3x3Matrix* alignment,
                             ModelMemory<Triangle> memory)
    : nodes_(memory), triangles_(memory), vertices_(memory) {
    const auto getTriangle = [&](int i, Triangle& triangle) {
        triangle = triangles[i];
        return IsFinite(triangle);
    };
    Build(triangles.size(), getTriangle, alignment);
}

template <class Ask>
void VEQDynBoxTree::Build(int nbTriangles, const Ask& getTriangle, const VEQTYV3x3Matrix* alignment) {
    VEQDynAABB bounds;
    Triangle triangle;
    for (int i = 0; i < nbTriangles; ++i) {
        if (!getTriangle(i, triangle)) continue;
        for (const VEQTYV3Vector& corner : triangle.corners)
            bounds.Add(corner);
    }
    // Without a usable triangle the tree stays without nodes, and its revision is not counted.
    if (bounds.IsEmpty()) return;
    revision_.Count();
    centre_ = (bounds.min + bounds.max) * 0.5;
    // Half the diagonal: a box of 6 x 8 x 0 gives 5, and its corner (3, 4, 0) becomes (0.6, 0.8,
    // 0), at distance 1 from the centre. The lower limit avoids a division by zero when all
    // corners coincide.
    scale_ = std::max(0.5 * (bounds.max - bounds.min).Norm(), 1e-150);  // turned in any way, the mesh fits
    ModelArray<Item> items(nodes_.get_allocator());
    items.reserve(nbTriangles);
    for (int i = 0; i < nbTriangles; ++i) {
        if (!getTriangle(i, triangle)) continue;
        Item& item = items.emplace_back();
        item.index = i;
        for (int k = 0; k < 3; ++k) {
            // Centred in double precision first, so that a small mesh far from the origin keeps
            // its detail in single precision.
            const VEQTYV3Vector p = (triangle.corners[k] - centre_) / scale_;
            item.corners[k] = Vec4(static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z), 0.0F);
        }
    }
    Eigen::Matrix3f axes;
    if (alignment) {
        axes = Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(alignment->GetBuffer()).cast<float>();
        axes_ = *alignment;
    } else {
        axes = FindAxes(items);
        // The axes found are orthonormal only to single precision. They are made so again in
        // double precision, because queries use the transpose as the inverse.
        VEQTYV3Vector x(axes(0, 0), axes(1, 0), axes(2, 0)), y(axes(0, 1), axes(1, 1), axes(2, 1));
        x.Normalize();
        y -= Dot(x, y) * x;
        y.Normalize();
        axes_ = VEQTYV3x3Matrix::FromColumns(x, y, Cross(x, y));
    }
    for (Item& item : items)
        item.Turn(axes);

    // Full leaves would need about 2 n / 10 nodes; a quarter is added for leaves that are not
    // full. 1000 triangles reserve 251. It is only an estimate, as the array can grow.
    const std::size_t nbNodes = 2 * items.size() / leafSize * 5 / 4 + 1;
    nodes_.reserve(nbNodes);
    Builder(items, *this).Build(0, items.size());
    nodes_.shrink_to_fit();
    triangles_.reserve(items.size());
    vertices_.reserve(items.size());
    std::size_t formerLeaf = 0;
    for (std::size_t node = 0; node < nodes_.size(); ++node) {
        if (!IsLeaf(node)) continue;
        // Sharing starts at the first vertex added by the leaf before; the exchange also notes
        // where this leaf's own begin, for the next one.
        const std::size_t firstShared = std::exchange(formerLeaf, vertices_.size());
        // GetFirstTriangle cannot serve the last leaf: past the nodes it returns the number of
        // stored triangles, which is still growing here.
        const std::size_t end = node + 1 < nodes_.size() ? GetFirstTriangle(node + 1) : items.size();
        while (triangles_.size() < end) {
            getTriangle(items[triangles_.size()].index, triangle);
            AddTriangle(triangle, firstShared);
        }
    }
    vertices_.shrink_to_fit();
}

// Looks for each corner among the vertices from firstShared on, newest first, and adds it if it is
// not there. Only equal coordinates are shared. Two leaves of at most 10 triangles have at most 60
// vertices, so the offsets between a triangle's corners fit into 16 bits.
void VEQDynBoxTree::AddTriangle(const Triangle& triangle, std::size_t firstShared) {
    int indices[3];
    for (int k = 0; k < 3; ++k) {
        const VEQTYV3Vector& corner = triangle.corners[k];
        std::size_t i = vertices_.size();
        while (i > firstShared && !(vertices_[i - 1] == corner))
            --i;
        // The search stops one past the match; at firstShared there was none, and the corner gets
        // the next free place.
        indices[k] = static_cast<int>(i == firstShared ? vertices_.size() : i - 1);
        if (i == firstShared) vertices_.push_back(corner);
    }
    // Offsets may be negative, as a later corner can have been stored before the first one.
    triangles_.push_back({triangle.index, indices[0], static_cast<std::int16_t>(indices[1] - indices[0]),
                          static_cast<std::int16_t>(indices[2] - indices[0])});
}

VEQDynBoxTree::Box VEQDynBoxTree::GetBox(std::size_t node) const {
    const auto toVector = [](const float(&p)[3]) { return VEQTYV3Vector(p[0], p[1], p[2]); };
    // The inverse of ToTree. With a scale of 10, bounds from −0.5 to 0.1 along an axis become −5
    // to 1: middle −2, half extent 3.
    const VEQTYV3Vector min = scale_ * toVector(nodes_[node].bounds.min),
                        max = scale_ * toVector(nodes_[node].bounds.max);
    return {{centre_ + axes_ * (0.5 * (min + max)), axes_}, 0.5 * (max - min)};
}

int VEQDynBoxTree::FindDepth() const {
    std::size_t deepest = 0;
    std::vector<std::size_t> ends;  // of the subtrees around the present node
    for (std::size_t i = 0; i < GetNbNodes(); ++i) {
        // Subtrees that end at or before this node do not contain it. What remains are its
        // ancestors, so with the node itself the stack's size is its level; the root is level 1,
        // and an empty tree gives 0.
        while (!ends.empty() && ends.back() <= i)
            ends.pop_back();
        ends.push_back(GetNext(i));
        deepest = std::max(deepest, ends.size());
    }
    return static_cast<int>(deepest);
}
