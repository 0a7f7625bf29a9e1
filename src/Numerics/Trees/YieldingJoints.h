#pragma once

#include <cstddef>
#include <vector>

#include "Numerics/FourRows.h"
#include "Numerics/Trees/TreeFromJoints.h"

/// Joints all of whose rows give way a little, so that those which hold the same share the load: a plate that is welded
/// together of many parts. `BodyTree` tells the same, but pays for each pair of joints that are left over.
///
/// With G the rows and R their softness, bodies of unit mass answer by the matrix 1 + Gᵀ R⁻¹ G, which has a block only
/// for those that a joint ties. It is factorised into Uᵀ U, in an order that adds few blocks.
class YieldingJoints {
public:
    /// Takes the rows of the joints, twelve values each, and how they give way.
    void Factorize(const std::vector<TreeFromJoints::Joint>& joints, int nbBodies, const double* rows,
                   const double* softness);
    /// As `BodyTree::Solve`, for all bodies.
    void Solve(double* x, double* velocities);

private:
    static constexpr int width = 6, nbFours = 2;  // of a row of a block
    static constexpr int sizeOfBlock = width * nbFours;

    /// What a body sees of a row.
    struct End {
        int place;  // in the order
        Four values[nbFours];
    };
    struct Row {
        int firstEnd = 0, endEnd = 0;  // in `ends_`
        double firmness = 0.0;         // 1 / softness; 0: it asks nothing of anybody
        int row = 0, otherHalf = 0;    // of a coupling, or the same
    };

    void Plan();
    void ListRows(const double* rows, const double* softness);
    void AddRows();
    void TakeOut(int place);
    /// Of one body with another one; these come in their order, itself first.
    Four* GetBlock(int number) { return &blocks_[static_cast<std::size_t>(number) * sizeOfBlock]; }

    std::vector<TreeFromJoints::Joint> joints_;
    int nbBodies_ = 0;
    std::vector<int> placeOf_;                 // of the bodies in the order
    std::vector<int> firstBlocks_, partners_;  // blocks of each place, and the place of the other body
    Fours blocks_, values_;
    std::vector<Row> rows_;
    std::vector<End> ends_;
};
