#pragma once

#include <vector>

#include "GeometryOps/Bounds/BoundingBall.h"

class VEQDynMatrix3D;

/// Covers a solid made of cells with few balls. All lengths are in cells; cell (i, j, k) has its centre at that point.
class SphereCover {
public:
    /// The solid is a surface, given by the cells that it touches, and all that it encloses. An open surface encloses
    /// nothing.
    explicit SphereCover(const VEQDynMatrix3D& surface);

    /// Balls that together hold the solid and stick out of it by about the slack, which is at least 1.
    std::vector<BoundingBall> Cover(double slack) const;
    /// Balls of the smallest slack for which no more than these are needed.
    std::vector<BoundingBall> CoverWith(int count) const;

private:
    /// Numbers of cells: the grid has a margin of empty ones, so every cell of the solid has all its neighbours.
    int GetIndex(int i, int j, int k) const { return ((i + 1) * size_ + j + 1) * size_ + k + 1; }
    VEQTYV3Point GetCentre(int cell) const {
        return {1.0 * (cell / size_ / size_ - 1), 1.0 * (cell / size_ % size_ - 1), 1.0 * (cell % size_ - 1)};
    }
    void FindSolid();
    void MeasureDepths();

    struct Placement {
        std::vector<BoundingBall> balls;
        std::vector<int> owners;  // by cell: number of the first ball that holds it, from 1
    };
    Placement Place(double slack, std::size_t mostBalls) const;
    std::vector<BoundingBall> Tighten(const Placement& placement) const;

    int size_;                   // along an edge of the grid, with the margins
    std::vector<float> depths_;  // from the centre of a cell to that of the nearest one outside the solid; 0 there
    std::vector<int> solid_;     // the cells of the solid, the deepest first
};
