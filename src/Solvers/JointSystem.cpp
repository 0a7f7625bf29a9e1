#include "Solvers/JointSystem.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <type_traits>

#include "Support/DisjointSets.h"

namespace {

/// Share of a diagonal entry that is added to it, so that rows which say the same can share their load.
constexpr double leastSoftness = 1e-10;

/// What a row that closes a loop has to say besides the others, as a share of what it says alone. Joints that only
/// rounding keeps from fitting exactly would block each other otherwise.
constexpr double leastNews = 1e-7;

constexpr int bodyWidth = 6;  // values of a row for one body

/// Joints have few rows: loops of known length take half the time.
template <class Visit>
[[gnu::always_inline]] inline void WithSize(int size, Visit visit) {
    switch (size) {
        case 3:
            return visit(std::integral_constant<int, 3>());
        case 4:
            return visit(std::integral_constant<int, 4>());
        case 5:
            return visit(std::integral_constant<int, 5>());
        case 6:
            return visit(std::integral_constant<int, 6>());
        default:
            return visit(size);
    }
}

}  // namespace

void JointSystem::SetJoints(const std::vector<Joint>& joints, int nbBodies) {
    joints_ = joints;
    nbBodies_ = nbBodies;
    FindStructure(OrderJoints(nbBodies));
    ListProducts(columnOfJoint_, nbBodies);
}

/// Joints of a tree from its leaves to its root, then those that close loops; one mechanism after the other, as given.
std::vector<int> JointSystem::OrderJoints(int nbBodies) const {
    std::vector<std::vector<int>> jointsOfBody(static_cast<std::size_t>(nbBodies));
    for (int j = 0; j < static_cast<int>(joints_.size()); ++j) {
        for (const int body : {joints_[static_cast<std::size_t>(j)].a, joints_[static_cast<std::size_t>(j)].b}) {
            if (body != fixedBody) jointsOfBody[static_cast<std::size_t>(body)].push_back(j);
        }
    }
    std::vector<int> order;
    std::vector<char> isReached(static_cast<std::size_t>(nbBodies)), isTaken(joints_.size());
    std::vector<int> bodies, tree, loops;
    const auto grow = [&](int firstBody) {
        if (!isReached[static_cast<std::size_t>(firstBody)]) bodies.push_back(firstBody);
        isReached[static_cast<std::size_t>(firstBody)] = true;
        for (std::size_t i = 0; i < bodies.size(); ++i) {
            for (const int j : jointsOfBody[static_cast<std::size_t>(bodies[i])]) {
                if (isTaken[static_cast<std::size_t>(j)]) continue;
                isTaken[static_cast<std::size_t>(j)] = true;
                const Joint& joint = joints_[static_cast<std::size_t>(j)];
                const int next = joint.a == bodies[i] ? joint.b : joint.a;
                const bool isTree = next != fixedBody && !isReached[static_cast<std::size_t>(next)];
                (isTree ? tree : loops).push_back(j);
                if (!isTree) continue;
                isReached[static_cast<std::size_t>(next)] = true;
                bodies.push_back(next);
            }
        }
    };
    for (std::size_t first = 0; first < joints_.size(); ++first) {
        if (isTaken[first]) continue;
        // The root is a body that something fixed holds, if there is one: then the joint there comes last.
        bodies.clear();
        tree.clear();
        loops.clear();
        const Joint& joint = joints_[first];
        grow(joint.a != fixedBody ? joint.a : joint.b);
        order.insert(order.end(), tree.rbegin(), tree.rend());
        order.insert(order.end(), loops.rbegin(), loops.rend());
    }
    return order;
}

/// Which blocks of the factor are not zero: a joint leaves its own neighbours as neighbours of each other.
void JointSystem::FindStructure(const std::vector<int>& order) {
    const std::size_t n = order.size();
    columnOfJoint_.assign(n, 0);
    for (std::size_t k = 0; k < n; ++k)
        columnOfJoint_[static_cast<std::size_t>(order[k])] = static_cast<int>(k);
    std::vector<std::vector<int>> below(n);
    std::vector<std::vector<int>> jointsOfBody(static_cast<std::size_t>(nbBodies_));
    for (std::size_t k = 0; k < n; ++k) {
        const Joint& joint = joints_[static_cast<std::size_t>(order[k])];
        for (const int body : {joint.a, joint.b}) {
            if (body == fixedBody) continue;
            std::vector<int>& columns = jointsOfBody[static_cast<std::size_t>(body)];
            for (const int earlier : columns) {
                if (earlier != static_cast<int>(k))
                    below[static_cast<std::size_t>(earlier)].push_back(static_cast<int>(k));
            }
            columns.push_back(static_cast<int>(k));
        }
    }
    columns_.clear();
    blocks_.clear();
    updates_.clear();
    std::size_t nbValues = 0;
    DisjointSets held;  // by the joints so far; what is fixed counts as one body
    held.Reset(nbBodies_ + 1);
    for (std::size_t k = 0; k < n; ++k) {
        std::vector<int>& rows = below[k];
        std::ranges::sort(rows);
        rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
        if (!rows.empty()) {
            std::vector<int>& heir = below[static_cast<std::size_t>(rows.front())];
            heir.insert(heir.end(), rows.begin() + 1, rows.end());
        }
        const Joint& joint = joints_[static_cast<std::size_t>(order[k])];
        const int a = joint.a == fixedBody ? nbBodies_ : joint.a, b = joint.b == fixedBody ? nbBodies_ : joint.b;
        const bool closesLoop = held.Find(a) == held.Find(b);
        held.Join(a, b);
        Column column{order[k], joint.nbRows, joint.firstRow, nbValues, static_cast<int>(blocks_.size()), 0,
                      0,        closesLoop};
        nbValues += static_cast<std::size_t>(joint.nbRows * joint.nbRows);
        for (const int row : rows) {
            const int size = joints_[static_cast<std::size_t>(order[static_cast<std::size_t>(row)])].nbRows;
            blocks_.push_back({row, size, nbValues});
            nbValues += static_cast<std::size_t>(size * joint.nbRows);
        }
        column.endBlock = static_cast<int>(blocks_.size());
        columns_.push_back(column);
    }
    values_.resize(nbValues);
    least_.resize(joints_.empty() ? 0 : static_cast<std::size_t>(joints_.back().firstRow + joints_.back().nbRows));
    for (Column& column : columns_) {
        column.firstUpdate = updates_.size();
        for (int i = column.firstBlock; i < column.endBlock; ++i) {
            for (int j = column.firstBlock; j <= i; ++j)
                updates_.push_back(FindBlock(blocks_[static_cast<std::size_t>(i)].column,
                                             blocks_[static_cast<std::size_t>(j)].column));
        }
    }
}

std::size_t JointSystem::FindBlock(int row, int column) const {
    const Column& c = columns_[static_cast<std::size_t>(column)];
    if (row == column) return c.diagonal;
    const auto first = blocks_.begin() + c.firstBlock, end = blocks_.begin() + c.endBlock;
    return std::ranges::lower_bound(first, end, row, {}, &Block::column)->values;
}

void JointSystem::ListProducts(const std::vector<int>& columnOfJoint, int nbBodies) {
    struct End {
        int column, side;
    };
    std::vector<std::vector<End>> ends(static_cast<std::size_t>(nbBodies));
    products_.clear();
    for (std::size_t j = 0; j < joints_.size(); ++j) {
        const int bodies[] = {joints_[j].a, joints_[j].b};
        for (int side = 0; side < 2; ++side) {
            if (bodies[side] != fixedBody) {
                ends[static_cast<std::size_t>(bodies[side])].push_back({columnOfJoint[j], side});
            }
        }
    }
    for (const std::vector<End>& ofBody : ends) {
        for (const End& i : ofBody) {
            for (const End& j : ofBody) {
                if (i.column < j.column) continue;
                const Column &ci = columns_[static_cast<std::size_t>(i.column)],
                             &cj = columns_[static_cast<std::size_t>(j.column)];
                products_.push_back({ci.place, ci.size, cj.place, cj.size, i.side * bodyWidth, j.side * bodyWidth,
                                     FindBlock(i.column, j.column), i.column == j.column});
            }
        }
    }
}

// Values

void JointSystem::Factorize(const double* rows, const double* softness, double caution) {
    std::ranges::fill(values_, 0.0);
    for (const Product& p : products_) {
        double* target = values_.data() + p.values;
        for (int i = 0; i < p.sizeI; ++i) {
            const double* gi = rows + 12 * (p.rowI + i) + p.sideI;
            for (int j = 0; j < (p.isDiagonal ? i + 1 : p.sizeJ); ++j) {
                const double* gj = rows + 12 * (p.rowJ + j) + p.sideJ;
                double sum = 0.0;
                for (int k = 0; k < bodyWidth; ++k)
                    sum += gi[k] * gj[k];
                target[i * p.sizeJ + j] += sum;
            }
        }
    }
    std::ranges::fill(least_, 0.0);
    leavesRowsOut_ = false;
    for (const Column& column : columns_) {
        for (int i = 0; i < column.size; ++i) {
            double& diagonal = values_[column.diagonal + static_cast<std::size_t>(i * column.size + i)];
            if (column.closesLoop && softness[column.place + i] == 0.0) {
                least_[static_cast<std::size_t>(column.place + i)] = leastNews * diagonal;
            }
            diagonal += (leastSoftness + caution) * diagonal + softness[column.place + i];
        }
    }
    for (const Column& column : columns_)
        WithSize(column.size, [&](auto n) { FactorizeColumn(column, n); });
}

/// The diagonal block becomes its Cholesky factor L, with inverted diagonal entries; the blocks below B L⁻ᵀ.
template <class Size>
void JointSystem::FactorizeColumn(const Column& column, Size n) {
    double* diagonal = values_.data() + column.diagonal;
    for (int i = 0; i < n; ++i) {
        double* row = diagonal + i * n;
        for (int j = 0; j < i; ++j) {
            const double* other = diagonal + j * n;
            double sum = row[j];
            for (int k = 0; k < j; ++k)
                sum -= row[k] * other[k];
            row[j] = sum * other[j];
        }
        double rest = row[i];
        const double whole = rest;
        for (int k = 0; k < i; ++k)
            rest -= row[k] * row[k];
        // A row that says nothing new, or nothing at all, transmits nothing.
        const double least = least_[static_cast<std::size_t>(column.place + i)];
        row[i] = rest > std::max(1e-14 * whole, least) && rest > 0.0 ? 1.0 / std::sqrt(rest) : 0.0;
        leavesRowsOut_ |= rest < least;
    }
    std::size_t update = column.firstUpdate;
    for (int b = column.firstBlock; b < column.endBlock; ++b) {
        const Block& block = blocks_[static_cast<std::size_t>(b)];
        double* values = values_.data() + block.values;
        for (int i = 0; i < block.size; ++i) {
            double* row = values + i * n;
            for (int j = 0; j < n; ++j) {
                const double* other = diagonal + j * n;
                double sum = row[j];
                for (int k = 0; k < j; ++k)
                    sum -= row[k] * other[k];
                row[j] = sum * other[j];
            }
        }
        for (int c = column.firstBlock; c <= b; ++c) {
            const Block& partner = blocks_[static_cast<std::size_t>(c)];
            const double* others = values_.data() + partner.values;
            double* target = values_.data() + updates_[update++];
            for (int i = 0; i < block.size; ++i) {
                for (int j = 0; j < (b == c ? i + 1 : partner.size); ++j) {
                    double sum = 0.0;
                    for (int k = 0; k < n; ++k)
                        sum += values[i * n + k] * others[j * n + k];
                    target[i * partner.size + j] -= sum;
                }
            }
        }
    }
}

void JointSystem::Solve(double* x, int firstJoint, int endJoint) {
    if (firstJoint >= endJoint) return;
    // The columns of a mechanism are those of its joints in another order, in the same places.
    const std::size_t first = static_cast<std::size_t>(firstJoint), end = static_cast<std::size_t>(endJoint);
    for (std::size_t c = first; c < end; ++c)
        WithSize(columns_[c].size, [&](auto n) { Eliminate(columns_[c], n, x); });
    for (std::size_t c = end; c-- > first;)
        WithSize(columns_[c].size, [&](auto n) { Substitute(columns_[c], n, x); });
}

/// Solves for the column's own unknowns in L y = x, and takes them out of the rows below.
template <class Size>
void JointSystem::Eliminate(const Column& column, Size n, double* x) const {
    const double* diagonal = values_.data() + column.diagonal;
    double* own = x + column.place;
    for (int i = 0; i < n; ++i) {
        double sum = own[i];
        for (int k = 0; k < i; ++k)
            sum -= diagonal[i * n + k] * own[k];
        own[i] = sum * diagonal[i * n + i];
    }
    for (int b = column.firstBlock; b < column.endBlock; ++b) {
        const Block& block = blocks_[static_cast<std::size_t>(b)];
        const double* values = values_.data() + block.values;
        double* other = x + columns_[static_cast<std::size_t>(block.column)].place;
        for (int i = 0; i < block.size; ++i) {
            double sum = other[i];
            for (int k = 0; k < n; ++k)
                sum -= values[i * n + k] * own[k];
            other[i] = sum;
        }
    }
}

/// The same for Lᵀ x = y, when those below are known.
template <class Size>
void JointSystem::Substitute(const Column& column, Size n, double* x) const {
    const double* diagonal = values_.data() + column.diagonal;
    double* own = x + column.place;
    for (int b = column.firstBlock; b < column.endBlock; ++b) {
        const Block& block = blocks_[static_cast<std::size_t>(b)];
        const double* values = values_.data() + block.values;
        const double* other = x + columns_[static_cast<std::size_t>(block.column)].place;
        for (int i = 0; i < block.size; ++i) {
            for (int k = 0; k < n; ++k)
                own[k] -= values[i * n + k] * other[i];
        }
    }
    for (int i = n; i-- > 0;) {
        double sum = own[i];
        for (int k = i + 1; k < n; ++k)
            sum -= diagonal[k * n + i] * own[k];
        own[i] = sum * diagonal[i * n + i];
    }
}
