#include "Solvers/BodyTree.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <type_traits>
#include <utility>

#include "Solvers/BodyValues.h"

namespace {

/// What a row has to say besides the others, as a share of what it says alone; squares.
constexpr double leastNews = 1e-7, rounding = 1e-14;

}  // namespace

void BodyTree::SetJoints(const std::vector<Joint>& joints, int nbBodies) {
    joints_ = joints;
    nbBodies_ = nbBodies;
    isLoose_.clear();
    for (const Joint& joint : joints)
        isLoose_.push_back(joint.part != Joint::eWhole);
    Plan();
}

void BodyTree::Plan() {
    plan_.Plan(joints_, isLoose_, nbBodies_);
    treeRows_.clear();
    firstRows_.assign(1, 0);
    for (const TreeFromJoints::Link& link : plan_.GetLinks()) {
        for (int j = link.joint; j >= 0; j = plan_.GetNextBeside(j)) {
            for (int k = 0; k < joints_[j].nbRows; ++k)
                treeRows_.push_back({joints_[j].firstRow + k, joints_[j].b == link.body ? width : 0, j == link.joint});
        }
        firstRows_.push_back(treeRows_.size());
    }
    hasLoops_ = !plan_.GetLoops().empty() ||
                std::ranges::any_of(treeRows_, [](const TreeRow& r) { return !r.isFirst; }) ||
                std::ranges::any_of(joints_, [](const Joint& joint) { return joint.part != Joint::eWhole; });
}

void BodyTree::Factorize(const double* rows, const double* softness, double caution) {
    rows_ = rows;
    const std::size_t nbRows = joints_.empty() ? 0 : joints_.back().firstRow + joints_.back().nbRows;
    softness_.assign(softness, softness + nbRows);
    isCautious_ = caution > 0.0;
    if (isCautious_) {
        for (std::size_t k = 0; k < nbRows; ++k)
            softness_[k] += caution * (Dot6(rows + 12 * k, rows + 12 * k) + Dot6(rows + 12 * k + 6, rows + 12 * k + 6));
    }
    while (!FactorizeLinks())
        Plan();
    NumberMotions();
    FactorizeLoops();
}

// One link

/// Solves the rows between a link and its parent for some values of the link's velocity, by Gauss's and Jordan's
/// method. The others are its motions. A row that gives way has a value of its own, with an inertia of one: the row is
/// g w + √r s = 0, and s² is the energy that its spring takes.
///
/// Joints have few rows: loops of known length take a third of the time. So sizes may be numbers or types.
struct BodyTree::Elimination {
    /// First the values of the velocity, then the shares of the joints' rows that a row is made of.
    static constexpr int mostValues = width + mostRows;

    /// False: the row says nothing new.
    template <class NbRows, class NbValues>
    bool Add(NbRows size, NbValues nbValues, const double* own, double softness, double least) {
        const int k = nbRows++, nbColumns = nbValues + size;
        double* row = rows[k];
        std::fill_n(row, nbColumns, 0.0);
        std::copy_n(own, width, row);
        row[nbValues + k] = 1.0;
        if (softness > 0.0) row[width + nbSoftRows++] = std::sqrt(softness);
        const auto subtract = [&](double factor, const double* other, double* from) {
            for (int c = 0; c < nbColumns; ++c)
                from[c] -= factor * other[c];
        };
        for (int i = 0; i < k; ++i) {
            if (pivots[i] >= 0) subtract(row[pivots[i]], rows[i], row);
        }
        int pivot = 0;
        double rest = 0.0;
        for (int c = 0; c < nbValues; ++c) {
            rest += row[c] * row[c];
            if (std::abs(row[c]) > std::abs(row[pivot])) pivot = c;
        }
        const bool isNew = rest > least * (Dot6(own, own) + softness);
        pivots[k] = isNew ? pivot : -1;
        if (!isNew) return false;
        const double factor = 1.0 / row[pivot];
        for (int c = 0; c < nbColumns; ++c)
            row[c] *= factor;
        for (int i = 0; i < k; ++i) {
            if (pivots[i] >= 0) subtract(rows[i][pivot], row, rows[i]);
        }
        return true;
    }

    int nbRows = 0, nbSoftRows = 0;
    int pivots[mostRows];  // values; −1: left out
    double rows[mostRows][mostValues + mostRows];
};

/// The bodies alone.
void BodyTree::AddLinks() {
    tree_.Clear();
    const TreeRow* const rows = treeRows_.data();
    const auto isSoft = [&](const TreeRow& row) { return softness_[row.row] > 0.0; };
    for (std::size_t i = 0; i < plan_.GetLinks().size(); ++i) {
        const auto nbSoftRows = std::count_if(rows + firstRows_[i], rows + firstRows_[i + 1], isSoft);
        const int nbValues = width + static_cast<int>(nbSoftRows);
        const int parent = plan_.GetLinks()[i].parent;
        double* inertia = tree_.GetInertia(tree_.Add(parent, nbValues, parent == TreeFromJoints::ground ? 0 : width));
        for (int c = 0; c < nbValues; ++c)
            inertia[(nbValues + 1) * c] = 1.0;
    }
    holds_.assign(treeRows_.size() * Elimination::mostValues, 0.0);
}

/// From the leaves to the roots. False: a joint says something of the parent alone, because nothing can move the body
/// as it should; it has become loose.
bool BodyTree::FactorizeLinks() {
    leavesRowsOut_ &= isCautious_;
    AddLinks();
    for (std::size_t i = plan_.GetLinks().size(); i-- > 0;) {
        const int nbRows = firstRows_[i + 1] - firstRows_[i], nbValues = tree_.GetLink(i).nbValues;
        constexpr std::integral_constant<int, width> rigid;
        // The sizes of most joints are known to the compiler.
        const bool isTree = nbValues > width ? FindMotions(i, nbRows, nbValues)
                            : nbRows == 0    ? FindMotions(i, std::integral_constant<int, 0>(), rigid)
                            : nbRows == 3    ? FindMotions(i, std::integral_constant<int, 3>(), rigid)
                            : nbRows == 5    ? FindMotions(i, std::integral_constant<int, 5>(), rigid)
                                             : FindMotions(i, nbRows, rigid);
        if (!isTree) return false;
        tree_.Factorize(i);
    }
    return true;
}

/// What the rows leave to a link, and what they make of its parent's velocity and of their own speeds.
template <class NbRows, class NbValues>
bool BodyTree::FindMotions(std::size_t i, NbRows nbRows, NbValues nbValues) {
    LinkTree::Link& link = tree_.GetLink(i);
    const TreeRow* treeRows = treeRows_.data() + firstRows_[i];
    Elimination elimination;
    for (int k = 0; k < nbRows; ++k) {
        const double softness = softness_[treeRows[k].row];
        const bool mayMisfit = !treeRows[k].isFirst && softness == 0.0;
        const double* own = rows_ + 2 * width * treeRows[k].row + treeRows[k].childSide;
        if (elimination.Add(nbRows, nbValues, own, softness, mayMisfit ? leastNews : rounding)) continue;
        leavesRowsOut_ |= mayMisfit;
        if (link.parent != TreeFromJoints::ground && IsOnParentAlone(elimination, nbValues, treeRows)) return false;
    }
    bool isHeld[Elimination::mostValues] = {};
    for (int k = 0; k < nbRows; ++k) {
        const int held = elimination.pivots[k];
        if (held < 0) continue;
        isHeld[held] = true;
        for (int l = 0; l < nbRows; ++l) {
            const double share = elimination.rows[k][nbValues + l];
            holds_[Elimination::mostValues * (firstRows_[i] + l) + held] = share;
            const double* parents = rows_ + 2 * width * treeRows[l].row + width - treeRows[l].childSide;
            if (link.parent != TreeFromJoints::ground) Add6(-share, parents, tree_.GetCarrier(link) + width * held);
        }
    }
    for (int c = 0; c < nbValues; ++c) {
        if (isHeld[c]) continue;
        double* motion = tree_.GetMotion(link, link.nbMotions++);
        motion[c] = 1.0;
        for (int k = 0; k < nbRows; ++k) {
            if (elimination.pivots[k] >= 0) motion[elimination.pivots[k]] = -elimination.rows[k][c];
        }
    }
    return true;
}

/// Whether the last row, of which the others have left nothing, does so of the link alone. Then its joint is loose.
bool BodyTree::IsOnParentAlone(const Elimination& elimination, int nbValues, const TreeRow* treeRows) {
    const int last = elimination.nbRows - 1, row = treeRows[last].row;
    double left[width] = {};
    for (int k = 0; k <= last; ++k)
        Add6(elimination.rows[last][nbValues + k], rows_ + 2 * width * treeRows[k].row + width - treeRows[k].childSide,
             left);
    const double* whole = rows_ + 2 * width * row;
    if (Dot6(left, left) <= leastNews * (Dot6(whole, whole) + Dot6(whole + width, whole + width))) return false;
    const auto isOwner = [&](const Joint& joint) {
        return row >= joint.firstRow && row < joint.firstRow + joint.nbRows;
    };
    isLoose_[std::ranges::find_if(joints_, isOwner) - joints_.begin()] = true;
    return true;
}

// The whole tree

/// A link shares a block with its parent where that comes just before it.
void BodyTree::NumberMotions() {
    int next = 0;
    for (int i = 0; i < static_cast<int>(plan_.GetLinks().size()); ++i) {
        LinkTree::Link& link = tree_.GetLink(i);
        if (link.parent != i - 1) next = (next + 3) / 4 * 4;
        link.firstMotion = next;
        next += link.nbMotions;
    }
    nbBlocks_ = (next + 3) / 4;
}

void BodyTree::FactorizeLoops() {
    loopRows_.clear();
    loops_.Clear(4 * nbBlocks_);
    for (const int j : plan_.GetLoops())
        AddLoop(j, 1);
    for (int j = 0; j < std::ssize(joints_); ++j) {
        if (joints_[j].part == Joint::eFirstHalf) AddLoop(j, 2);
    }
    if (loopRows_.empty()) return;
    loops_.Factorize(leastNews);
    leavesRowsOut_ |= loops_.LeavesRowsOut();
    nbBlocks_ = loops_.GetNbBlocks();
}

/// The rows of a joint, or of several ones that stand for its parts.
void BodyTree::AddLoop(int first, int nbParts) {
    for (int i = 0; i < joints_[first].nbRows; ++i) {
        path_.clear();
        double alone = 0.0, softness = 0.0;
        for (int j = first; j < first + nbParts; ++j) {
            const Joint& joint = joints_[j];
            const int k = joint.firstRow + i;
            const auto* row = reinterpret_cast<const double(*)[2 * width]>(rows_ + 2 * width * k);
            tree_.Respond(plan_.GetLinkOf(joint.a), plan_.GetLinkOf(joint.b), row, 1, path_);
            if (joint.a >= 0) alone += Dot6(*row, *row);
            if (joint.b >= 0) alone += Dot6(*row + width, *row + width);
            softness += softness_[k];
            loopRows_.push_back({k, joint.a, joint.b, {}, j + 1 < first + nbParts});
            std::copy_n(*row, 2 * width, loopRows_.back().values);
        }
        loops_.Add(path_, alone, softness);
    }
}

void BodyTree::Solve(double* x, int firstBody, int endBody) {
    solved_.clear();
    for (int i = 0; i < static_cast<int>(plan_.GetLinks().size()); ++i) {
        const int body = plan_.GetLinks()[i].body;
        if (body >= firstBody && body < endBody) solved_.push_back(i);
    }
    pushes_.assign(tree_.GetNbValues(), 0.0);
    impulses_.assign(softness_.size(), 0.0);
    SolveTrees(x);
    if (!loopRows_.empty()) {
        const auto at = [&](std::vector<double>& values, int body) {
            return &values[tree_.GetLink(plan_.GetLinkOf(body)).firstValue];
        };
        loopImpulses_.clear();
        double speed = 0.0;
        for (const LoopRow& row : loopRows_) {
            speed += x[row.row];
            if (row.a >= 0) speed -= Dot6(row.values, at(velocities_, row.a));
            if (row.b >= 0) speed -= Dot6(row.values + width, at(velocities_, row.b));
            if (!row.goesOn) loopImpulses_.push_back(std::exchange(speed, 0.0));
        }
        loops_.Solve(loopImpulses_.data());
        pushes_.assign(tree_.GetNbValues(), 0.0);
        const double* impulse = loopImpulses_.data();
        for (const LoopRow& row : loopRows_) {
            impulses_[row.row] = *impulse;
            if (row.a >= 0) Add6(*impulse, row.values, at(pushes_, row.a));
            if (row.b >= 0) Add6(*impulse, row.values + width, at(pushes_, row.b));
            if (!row.goesOn) ++impulse;
        }
        SolveTrees(x);
    }
    std::ranges::copy(impulses_, x);
}

/// Finds the impulses in the trees and the velocities, from the speeds of the rows and the pushes on the bodies.
void BodyTree::SolveTrees(const double* x) {
    velocities_.assign(tree_.GetNbValues(), 0.0);
    const auto forEachRow = [&](auto visit) {
        for (const int i : solved_) {
            const LinkTree::Link& link = tree_.GetLinks()[i];
            for (int k = firstRows_[i]; k < firstRows_[i + 1]; ++k)
                visit(treeRows_[k].row, link.nbValues, &holds_[Elimination::mostValues * k], link.firstValue);
        }
    };
    forEachRow([&](int row, int nbValues, const double* hold, int firstValue) {
        const double speed = x[row];
        for (int c = 0; c < nbValues; ++c)
            velocities_[firstValue + c] += speed * hold[c];
    });
    tree_.Hold(solved_, pushes_, velocities_);
    forEachRow([&](int row, int nbValues, const double* hold, int firstValue) {
        impulses_[row] = -std::inner_product(hold, hold + nbValues, &pushes_[firstValue], 0.0);
    });
}

void BodyTree::Respond(int a, int b, const double (*rows)[2 * width], int nbRows, std::vector<ImpulseBlock>& blocks) {
    const std::size_t first = blocks.size();
    tree_.Respond(plan_.GetLinkOf(a), plan_.GetLinkOf(b), rows, nbRows, blocks);
    if (!loopRows_.empty()) loops_.Hold(blocks, first, nbRows);
    // Joints may leave a row no freedom at all; rounding errors are no freedom.
    constexpr double leastFreedom = 1e-9;
    for (int r = 0; r < nbRows; ++r) {
        double alone = 0.0;
        if (a >= 0) alone += Dot6(rows[r], rows[r]);
        if (b >= 0) alone += Dot6(rows[r] + width, rows[r] + width);
        Four squares{};
        for (std::size_t i = first; i < blocks.size(); ++i)
            squares += blocks[i].rows[r] * blocks[i].rows[r];
        if (squares[0] + squares[1] + squares[2] + squares[3] > leastFreedom * alone) continue;
        for (std::size_t i = first; i < blocks.size(); ++i)
            blocks[i].rows[r] = Four{};
    }
}
