#include "Shapes/VEQDynHeightField.h"

#include <algorithm>

#include "Support/Numbers.h"

namespace {

constexpr double borderTolerance = 1e-5;

/// Cell of a position in units of cells, the nearest one for a position outside.
int GetCell(double position, int nbCells) {
    return ToIndex(position, 0, nbCells - 1);
}

/// Truncates a position that may lie anywhere; beyond the grid only the side matters.
int Truncate(double position, int nbNodes) {
    return ToIndex(position, -2, nbNodes + 1);
}

}  // namespace

VEQDynHeightField::VEQDynHeightField(VEQMemAllocator& allocator, int nx, int ny, double hx, double hy,
                                     const double* heights)
    : VEQDynShape(allocator, eHeightField),
      nx_(std::max(nx, 2)),
      ny_(std::max(ny, 2)),
      hx_(hx > 0.0 ? hx : 1.0),
      hy_(hy > 0.0 ? hy : 1.0),
      dx_(2.0 * hx_ / (nx_ - 1)),
      dy_(2.0 * hy_ / (ny_ - 1)),
      heights_(GetIndex(0, ny_), allocator) {
    if (heights && nx > 0 && ny > 0) {
        for (int j = 0; j < ny_; ++j) {
            const double* row = heights + static_cast<std::size_t>(std::min(j, ny - 1)) * nx;
            for (int i = 0; i < nx_; ++i)
                heights_[GetIndex(i, j)] = row[std::min(i, nx - 1)];
        }
    }
}

void VEQDynHeightField::SetHeight(int i, int j, double height) {
    if (std::exchange(heights_[GetIndex(i, j)], height) == height) return;
    extremes_.Reset();
    NotifyChange();
}

const VEQDynInterval& VEQDynHeightField::GetMinMax() const {
    return extremes_.Get([&] {
        auto extremes = std::make_unique<VEQDynInterval>(VEQDynInterval{0.0, 0.0});
        for (const double height : heights_)
            extremes->Add({height, height});
        return extremes;
    });
}

double VEQDynHeightField::GetMaxHeight(int i0, int i1, int j0, int j1) const {
    i0 = std::clamp(i0, 0, nx_ - 1), i1 = std::clamp(i1, 0, nx_ - 1);
    j0 = std::clamp(j0, 0, ny_ - 1), j1 = std::clamp(j1, 0, ny_ - 1);
    double largest = GetHeight(i0, j0);
    for (int j = j0; j <= j1; ++j) {
        for (int i = i0; i <= i1; ++i)
            largest = std::max(largest, GetHeight(i, j));
    }
    return largest;
}

bool VEQDynHeightField::RemoveCell(int i, int j) {
    if (!HasCell(i, j)) return false;
    if (removedCells_.IsEmpty()) removedCells_.Reset((nx_ - 1) * (ny_ - 1));
    removedCells_.Set(GetCellNumber(i, j));
    NotifyChange();
    return true;
}

bool VEQDynHeightField::IsCellDefined(int i, int j) const {
    return removedCells_.IsEmpty() || (HasCell(i, j) && !removedCells_[GetCellNumber(i, j)]);
}

bool VEQDynHeightField::IsPointOverField(double x, double y, double tolerance) const {
    if (!IsWithinSides(x, y, tolerance)) return false;
    const int i = GetCell((x + hx_) / dx_, nx_ - 1), j = GetCell((y + hy_) / dy_, ny_ - 1);
    if (IsCellDefined(i, j)) return true;

    // Over a hole: near enough to one of the cells around it?
    const double toLeft = x + hx_ - i * dx_, toFront = y + hy_ - j * dy_;
    const double alongX[3] = {toLeft, 0.0, dx_ - toLeft}, alongY[3] = {toFront, 0.0, dy_ - toFront};
    for (int di = -1; di <= 1; ++di) {
        for (int dj = -1; dj <= 1; ++dj) {
            if (std::hypot(alongX[di + 1], alongY[dj + 1]) < tolerance && IsCellDefined(i + di, j + dj)) return true;
        }
    }
    return false;
}

double VEQDynHeightField::InterpolateHeight(double x, double y, double tolerance) const {
    if (!IsPointOverField(x, y, tolerance)) return 0.0;
    const double fx = std::clamp((x + hx_) / dx_, 0.0, nx_ - 1.0), fy = std::clamp((y + hy_) / dy_, 0.0, ny_ - 1.0);
    const int i = GetCell(fx, nx_ - 1), j = GetCell(fy, ny_ - 1);
    const double w = fx - i, u = fy - j;
    const double h00 = GetHeight(i, j), h10 = GetHeight(i + 1, j), h01 = GetHeight(i, j + 1),
                 h11 = GetHeight(i + 1, j + 1);
    return u > w ? h00 + (h01 - h00) * u + (h11 - h01) * w : h00 + (h10 - h00) * w + (h11 - h10) * u;
}

VEQTYV3Vector VEQDynHeightField::InterpolateNormal(double x, double y) const {
    int i, j;
    bool upper;
    if (!GetCellIndex(x, y, i, j, upper, borderTolerance)) return {};
    const VEQTYV3Point corner = GetNode(i, j), opposite = GetNode(i + 1, j + 1);
    VEQTYV3Vector normal = upper ? Cross(opposite - corner, GetNode(i, j + 1) - corner)
                                 : Cross(GetNode(i + 1, j) - corner, opposite - corner);
    normal.Normalize();
    return normal;
}

bool VEQDynHeightField::GetCellIndex(double x, double y, int& i, int& j, bool& upper, double tolerance) const {
    if (!IsWithinSides(x, y, tolerance)) return false;
    i = GetCell((x + hx_) / dx_, nx_ - 1);
    j = GetCell((y + hy_) / dy_, ny_ - 1);
    upper = (x + hx_ - i * dx_) * dy_ <= (y + hy_ - j * dy_) * dx_;
    return true;
}

bool VEQDynHeightField::GetCellIndex(int featureId, int& i, int& j, bool& upper) const {
    Node nodes[3];
    const int n = GetVerticesById(featureId, nodes);
    if (n == 0) return false;
    i = nodes[0].i, j = nodes[0].j;
    if (n == 3) upper = (featureId - GetFirstTriangleId()) % 2 == 0;
    return true;
}

void VEQDynHeightField::GetIndexRange(double x0, double x1, double y0, double y1, int& i0, int& i1, int& j0,
                                      int& j1) const {
    i0 = x0 > -hx_ ? std::max(Truncate((hx_ + x0) / dx_, nx_), 0) : 0;
    i1 = x1 < hx_ ? std::min(Truncate((hx_ + x1) / dx_, nx_) + 1, nx_ - 1) : nx_ - 1;
    j0 = y0 > -hy_ ? std::max(Truncate((hy_ + y0) / dy_, ny_), 0) : 0;
    j1 = y1 < hy_ ? std::min(Truncate((hy_ + y1) / dy_, ny_) + 1, ny_ - 1) : ny_ - 1;
}

int VEQDynHeightField::GetEdgeId(Node a, Node b) const {
    const int di = std::abs(a.i - b.i), dj = std::abs(a.j - b.j);
    if (!HasNode(a.i, a.j) || !HasNode(b.i, b.j) || a == b || di > 1 || dj > 1) return 0;
    const int i = std::min(a.i, b.i), j = std::min(a.j, b.j);
    const int firstOfRow = GetFirstEdgeId() + GetNbEdgesOfRow() * j;
    if (j == ny_ - 1) return firstOfRow + i;
    return firstOfRow + 3 * i + (di == 0 ? 0 : dj == 1 ? 1 : 2);
}

int VEQDynHeightField::GetTriangleId(const Node (&nodes)[3]) const {
    for (const Node& node : nodes) {
        if (!HasNode(node.i, node.j)) return 0;
    }
    const int i = std::min({nodes[0].i, nodes[1].i, nodes[2].i}), j = std::min({nodes[0].j, nodes[1].j, nodes[2].j});
    const auto has = [&](Node node) { return std::find(nodes, nodes + 3, node) != nodes + 3; };
    if (!has({i, j}) || !has({i + 1, j + 1})) return 0;
    const int firstOfCell = GetFirstTriangleId() + 2 * GetCellNumber(i, j);
    return has({i, j + 1}) ? firstOfCell : has({i + 1, j}) ? firstOfCell + 1 : 0;
}

int VEQDynHeightField::GetVerticesById(int featureId, Node (&nodes)[3]) const {
    if (featureId < 1 || featureId > GetNbFeatures()) return 0;
    if (featureId < GetFirstEdgeId()) {
        nodes[0] = {(featureId - 1) % nx_, (featureId - 1) / nx_};
        return 1;
    }
    if (featureId < GetFirstTriangleId()) {
        const int edge = featureId - GetFirstEdgeId();
        const int j = std::min(edge / GetNbEdgesOfRow(), ny_ - 1), inRow = edge - j * GetNbEdgesOfRow();
        const bool isLastRow = j == ny_ - 1;
        const int i = isLastRow ? inRow : inRow / 3, kind = isLastRow ? 2 : inRow % 3;
        nodes[0] = {i, j};
        nodes[1] = {kind == 0 ? i : i + 1, kind == 2 ? j : j + 1};
        return 2;
    }
    const int triangle = featureId - GetFirstTriangleId();
    const int i = triangle / 2 % (nx_ - 1), j = triangle / 2 / (nx_ - 1);
    nodes[0] = {i, j};
    nodes[1] = {i + 1, j + 1};
    nodes[2] = triangle % 2 == 0 ? Node{i, j + 1} : Node{i + 1, j};
    return 3;
}

VEQDynInterval VEQDynHeightField::GetExtent(const VEQTYV3Vector& axis, double reach) const {
    const VEQDynInterval& heights = GetMinMax();
    const double flat = std::abs(axis.x) * hx_ + std::abs(axis.y) * hy_;
    const double depth =
        std::isfinite(reach) && removedCells_.IsEmpty() ? std::min(reach, 0.1 * std::min(hx_, hy_)) : 0.0;
    const double lowest = axis.z * (heights.lower - depth), highest = axis.z * heights.upper;
    return {std::min(lowest, highest) - flat, std::max(lowest, highest) + flat};
}

bool VEQDynHeightField::IsPointInside(double x, double y, double z, double tolerance) const {
    return IsPointOverField(x, y, tolerance) && z + tolerance <= InterpolateHeight(x, y, borderTolerance);
}

std::optional<VEQDynClearance> VEQDynHeightField::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    if (!outside || !IsPointOverField(point.x, point.y, borderTolerance)) return std::nullopt;
    const VEQTYV3Vector normal = InterpolateNormal(point.x, point.y);
    return VEQDynClearance{(point.z - InterpolateHeight(point.x, point.y, borderTolerance)) * normal.z, normal};
}
