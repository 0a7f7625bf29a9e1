#pragma once

#include "Frame/Memory/ModelArray.h"
#include "Shapes/Queries/VEQDynBitArray.h"
#include "Shapes/VEQDynShape.h"
#include "Support/OnDemand.h"

/// Terrain or water: heights z over a regular grid of nx × ny nodes that covers −hx ≤ x ≤ hx, −hy ≤ y ≤ hy of its
/// frame.
///
/// Node (i, j) lies at x = i·dx − hx, y = j·dy − hy. Cell (i, j) spans the nodes i, i + 1 and j, j + 1; its diagonal
/// from (i, j) to (i + 1, j + 1) splits it into the upper triangle, with (i, j + 1), and the lower one, with (i + 1,
/// j).
///
/// Feature ids: first the nodes, row by row. Then the edges: for each node but those of the last row the one to
/// (i, j + 1), the diagonal and the one to (i + 1, j), and after these the edges of the last row. Then for each cell
/// the upper and the lower triangle.
class VEQDynHeightField final : public VEQDynShape {
public:
    struct Node {
        int i, j;
        friend constexpr bool operator==(const Node&, const Node&) = default;
    };

    /// The given heights run along x first; null makes a flat field. A single row or column of nodes is doubled, and a
    /// half-size that is not positive becomes 1.
    VEQDynHeightField(VEQMemAllocator& allocator, int nx, int ny, double hx, double hy, const double* heights);
    explicit VEQDynHeightField(VEQMemAllocator& allocator) : VEQDynHeightField(allocator, 2, 2, 1.0, 1.0, nullptr) {}

    int GetNbNodesX() const { return nx_; }
    int GetNbNodesY() const { return ny_; }
    double GetHalfSizeX() const { return hx_; }
    double GetHalfSizeY() const { return hy_; }
    double GetCellSizeX() const { return dx_; }
    double GetCellSizeY() const { return dy_; }
    bool HasNode(int i, int j) const { return i >= 0 && i < nx_ && j >= 0 && j < ny_; }
    bool HasCell(int i, int j) const { return i >= 0 && i < nx_ - 1 && j >= 0 && j < ny_ - 1; }

    /// For nodes that exist; not checked.
    double GetHeight(int i, int j) const { return heights_[GetIndex(i, j)]; }
    void SetHeight(int i, int j, double height);
    VEQTYV3Point GetNode(int i, int j) const { return {i * dx_ - hx_, j * dy_ - hy_, GetHeight(i, j)}; }
    /// Along x first.
    const ModelArray<double>& GetHeights() const { return heights_; }

    /// Extremes of all heights and 0.
    double GetMinHeight() const { return GetMinMax().lower; }
    double GetMaxHeight() const { return GetMinMax().upper; }
    /// Largest height of the nodes from i0 to i1 and j0 to j1, taken into the grid.
    double GetMaxHeight(int i0, int i1, int j0, int j1) const;

    /// Makes a hole. False for a cell that does not exist.
    bool RemoveCell(int i, int j);
    /// False for holes and, once there are any, for cells that do not exist.
    bool IsCellDefined(int i, int j) const;
    int GetNbRemovedCells() const { return removedCells_.CountSet(); }

    /// Whether the point lies within the tolerance of a cell that is no hole.
    bool IsPointOverField(double x, double y, double tolerance) const;
    /// Height of the surface there; 0 for a point that is not over the field.
    double InterpolateHeight(double x, double y, double tolerance) const;
    /// Upward unit normal there; zero outside the field.
    VEQTYV3Vector InterpolateNormal(double x, double y) const;

    /// Cell and triangle under a point; the nearest ones for a point outside by at most the tolerance, else false.
    bool GetCellIndex(double x, double y, int& i, int& j, bool& upper, double tolerance) const;
    /// Cell of a feature: first node of a vertex or edge; `upper` is set for triangles only.
    bool GetCellIndex(int featureId, int& i, int& j, bool& upper) const;
    /// Nodes whose cells cover a rectangle. The first lies behind the last for a rectangle far outside.
    void GetIndexRange(double x0, double x1, double y0, double y1, int& i0, int& i1, int& j0, int& j1) const;

    /// Feature of the edge between two nodes of a cell (either diagonal stands for the cell's own); 0 for others.
    int GetEdgeId(Node a, Node b) const;
    /// Feature of the triangle of a cell with these nodes in any order; 0 for others.
    int GetTriangleId(const Node (&nodes)[3]) const;
    /// Nodes of a feature; returns their number, 0 for an unknown feature.
    int GetVerticesById(int featureId, Node (&nodes)[3]) const;

    /// The surface; within a finite reach also a layer of the ground below, a twentieth of the field's width thick:
    /// fast bodies end up there. Holes lead under the surface, so a field with holes has no such layer.
    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;
    /// Whether the point lies below the surface by at least the tolerance.
    bool IsPointInside(double x, double y, double z, double tolerance) const override;
    /// From the triangle above or below the point; the field is no container.
    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;
    VEQTYV3Vector GetAnyPoint() const override { return GetNode(0, 0); }
    int GetNbFeatures() const override { return GetFirstTriangleId() - 1 + 2 * (nx_ - 1) * (ny_ - 1); }

private:
    std::size_t GetIndex(int i, int j) const { return static_cast<std::size_t>(j) * nx_ + i; }
    int GetCellNumber(int i, int j) const { return (nx_ - 1) * j + i; }
    int GetNbEdgesOfRow() const { return 3 * nx_ - 2; }
    int GetFirstEdgeId() const { return nx_ * ny_ + 1; }
    int GetFirstTriangleId() const { return GetFirstEdgeId() + GetNbEdgesOfRow() * (ny_ - 1) + nx_ - 1; }
    bool IsWithinSides(double x, double y, double tolerance) const {
        return std::abs(x) <= hx_ + tolerance && std::abs(y) <= hy_ + tolerance;
    }
    const VEQDynInterval& GetMinMax() const;

    int nx_;
    int ny_;
    double hx_;
    double hy_;
    double dx_;
    double dy_;
    ModelArray<double> heights_;
    VEQDynBitArray removedCells_;  // empty until there is a hole
    mutable OnDemand<VEQDynInterval> extremes_;
};
