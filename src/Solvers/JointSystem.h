#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

/// Direct solver for the rows of joints: A x = b with A = G Gᵀ + diag(softness), where G holds the rows of all joints,
/// measured so that every body has unit mass and inertia.
///
/// Two joints meet in A where they share a body. The joints are eliminated from the ends of each tree towards its root,
/// and those that close loops come last, so trees take time in proportion to their number and small loops little more
/// (block Cholesky factorisation without fill-in for trees). What one joint holds twice does no harm: its rows get a
/// small softness. Nor does what a loop holds twice, or nearly so: the last rows that say it are left out.
///
/// Joints of one mechanism stand side by side, and so do their unknowns.
class JointSystem {
public:
    static constexpr int fixedBody = -1;

    /// A joint with its rows; the bodies are numbers or `fixedBody`.
    struct Joint {
        int a, b;
        int firstRow, nbRows;

        friend bool operator==(const Joint&, const Joint&) = default;
    };

    void SetJoints(const std::vector<Joint>& joints, int nbBodies);
    /// Whether these joints have been set.
    bool IsFor(const std::vector<Joint>& joints, int nbBodies) const {
        return nbBodies == nbBodies_ && joints == joints_;
    }
    /// Computes A for these rows, twelve values each, six for either body, and factorises it. Caution adds this share
    /// to the diagonal of A: what can hardly be moved is left alone then.
    void Factorize(const double* rows, const double* softness, double caution = 0.0);
    bool HasLoops() const {
        return std::ranges::any_of(columns_, [](const Column& column) { return column.closesLoop; });
    }
    /// Whether some row of a joint that closes a loop says nothing new, so that the others carry its load.
    bool LeavesRowsOut() const { return leavesRowsOut_; }
    /// Solves for the joints with these numbers, which must be all of one or of several mechanisms. In place.
    void Solve(double* x, int firstJoint, int endJoint);

private:
    struct Column {
        int joint;
        int size;
        int place;                 // of its unknowns in the caller's order
        std::size_t diagonal;      // of its block in `values_`
        int firstBlock, endBlock;  // below the diagonal
        std::size_t firstUpdate;   // targets of its updates, pair by pair of its blocks
        bool closesLoop;           // with those before it
    };
    struct Block {
        int column;  // whose unknowns the rows belong to
        int size;
        std::size_t values;
    };
    /// Product of two joints' rows over a body that they share.
    struct Product {
        int rowI, sizeI, rowJ, sizeJ;
        int sideI, sideJ;
        std::size_t values;
        bool isDiagonal;
    };

    std::vector<int> OrderJoints(int nbBodies) const;
    void FindStructure(const std::vector<int>& order);
    void ListProducts(const std::vector<int>& columnOfJoint, int nbBodies);
    std::size_t FindBlock(int row, int column) const;
    template <class Size>
    void FactorizeColumn(const Column& column, Size n);
    template <class Size>
    void Eliminate(const Column& column, Size n, double* x) const;
    template <class Size>
    void Substitute(const Column& column, Size n, double* x) const;

    std::vector<Joint> joints_;
    int nbBodies_ = -1;
    std::vector<Column> columns_;  // in the order of elimination
    std::vector<int> columnOfJoint_;
    std::vector<Block> blocks_;
    std::vector<std::size_t> updates_;
    std::vector<Product> products_;
    std::vector<double> values_;
    std::vector<double> least_;  // pivots that count, by row
    bool leavesRowsOut_ = false;
};
