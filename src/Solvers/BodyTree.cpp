#include "Solvers/BodyTree.h"

#include <algorithm>
#include <cmath>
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
    links_.resize(plan_.GetLinks().size());
    treeRows_.clear();
    std::size_t nbValues = 0;
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const TreeFromJoints::Link& planned = plan_.GetLinks()[i];
        Link& link = links_[i];
        link.body = planned.body;
        link.parent = planned.parent;
        link.firstRow = static_cast<int>(treeRows_.size());
        for (int j = planned.joint; j >= 0; j = plan_.GetNextBeside(j)) {
            for (int k = 0; k < joints_[j].nbRows; ++k)
                treeRows_.push_back(
                    {joints_[j].firstRow + k, joints_[j].b == link.body ? width : 0, j == planned.joint});
        }
        link.nbRows = static_cast<int>(treeRows_.size()) - link.firstRow;
        link.values = nbValues;
        nbValues += static_cast<std::size_t>(link.nbRows * (2 * width + link.nbRows));
    }
    values_.resize(nbValues);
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

/// Solves the rows between a link and its parent for some of the link's coordinates, by Gauss's and Jordan's method.
/// The others are its motions. A row that gives way has a coordinate of its own, with an inertia of one: the row is g w
/// + √r s = 0, and s² is the energy that its spring takes.
///
/// Joints have few rows: loops of known length take a third of the time. So sizes may be numbers or types.
struct BodyTree::Elimination {
    /// First those of the body, then the shares of the joints' rows that a row is made of, then those of what gives
    /// way.
    static constexpr int mostColumns = width + 2 * mostRows;

    /// False: the row says nothing new.
    template <class Size>
    bool Add(Size size, bool isSoft, const double* own, double softness, double least) {
        const int k = nbRows++, nbColumns = width + (isSoft ? 2 : 1) * size;
        double* row = rows[k];
        std::fill_n(row, nbColumns, 0.0);
        std::copy_n(own, width, row);
        row[width + k] = 1.0;
        if (isSoft) row[width + size + k] = std::sqrt(softness);
        const auto subtract = [&](double factor, const double* other, double* from) {
            for (int c = 0; c < nbColumns; ++c)
                from[c] -= factor * other[c];
        };
        for (int i = 0; i < k; ++i) {
            if (pivots[i] >= 0) subtract(row[pivots[i]], rows[i], row);
        }
        int pivot = 0;
        double rest = 0.0;
        const auto look = [&](int column) {
            rest += row[column] * row[column];
            if (std::abs(row[column]) > std::abs(row[pivot])) pivot = column;
        };
        for (int c = 0; c < width; ++c)
            look(c);
        for (int c = width + size; c < nbColumns; ++c)
            look(c);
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

    int nbRows = 0;
    int pivots[mostRows];  // columns; −1: left out
    double rows[mostRows][mostColumns];
};

/// From the leaves to the roots. False: a joint says something of the parent alone, because nothing can move the body
/// as it should; it has become loose.
bool BodyTree::FactorizeLinks() {
    leavesRowsOut_ &= isCautious_;
    inertias_.assign(width * width * links_.size(), 0.0);
    for (std::size_t i = 0; i < links_.size(); ++i) {
        for (int c = 0; c < width; ++c)
            inertias_[width * width * i + (width + 1) * c] = 1.0;
    }
    for (std::size_t i = links_.size(); i-- > 0;) {
        if (!FactorizeLink(links_[i], &inertias_[width * width * i])) return false;
    }
    return true;
}

/// The sizes of most joints are known to the compiler.
bool BodyTree::FactorizeLink(Link& link, const double* inertia) {
    bool isSoft = false;
    for (int k = 0; k < link.nbRows; ++k)
        isSoft |= softness_[treeRows_[link.firstRow + k].row] > 0.0;
    if (isSoft) return FactorizeLink(link, inertia, link.nbRows, true);
    switch (link.nbRows) {
        case 0:
            return FactorizeLink(link, inertia, std::integral_constant<int, 0>(), false);
        case 3:
            return FactorizeLink(link, inertia, std::integral_constant<int, 3>(), false);
        case 5:
            return FactorizeLink(link, inertia, std::integral_constant<int, 5>(), false);
        default:
            return FactorizeLink(link, inertia, link.nbRows, false);
    }
}

template <class Size>
bool BodyTree::FactorizeLink(Link& link, const double* inertia, Size nbRows, bool isSoft) {
    Elimination elimination;
    double* parentRows = GetParentRows(link);
    bool isWhole = !isSoft;
    for (int k = 0; k < nbRows; ++k) {
        const TreeRow& treeRow = treeRows_[link.firstRow + k];
        const double *row = rows_ + 2 * width * treeRow.row, softness = softness_[treeRow.row];
        const double *own = row + treeRow.childSide, *parents = row + width - treeRow.childSide;
        std::copy_n(parents, width, parentRows + width * k);
        const bool mayMisfit = !treeRow.isFirst && softness == 0.0;
        if (elimination.Add(nbRows, isSoft, own, softness, mayMisfit ? leastNews : rounding)) continue;
        isWhole = false;
        leavesRowsOut_ |= mayMisfit;
        if (link.parent == TreeFromJoints::ground) continue;
        double left[width] = {};
        for (int i = 0; i <= k; ++i)
            Add6(elimination.rows[k][width + i], parentRows + width * i, left);
        if (Dot6(left, left) <= leastNews * (Dot6(own, own) + Dot6(parents, parents))) continue;
        const auto isOwner = [&](const Joint& joint) {
            return treeRow.row >= joint.firstRow && treeRow.row < joint.firstRow + joint.nbRows;
        };
        isLoose_[std::ranges::find_if(joints_, isOwner) - joints_.begin()] = true;
        return false;
    }
    if constexpr (!std::is_same_v<Size, int>) {
        if (isWhole) {
            FindMotions(link, elimination, inertia, nbRows, std::integral_constant<int, width - Size::value>(), nbRows);
            return true;
        }
    }
    int nbKept = 0, nbSoft = 0;
    for (int k = 0; k < nbRows; ++k) {
        if (elimination.pivots[k] < 0) continue;
        ++nbKept;
        if (softness_[treeRows_[link.firstRow + k].row] > 0.0) ++nbSoft;
    }
    FindMotions(link, elimination, inertia, link.nbRows, width + nbSoft - nbKept, nbKept);
    return true;
}

/// With S the n motions that m rows leave, and I the inertia: what an impulse does to them is L⁻¹ Sᵀ, where
/// L Lᵀ = Sᵀ I S. The rest of the impulse presses on the rows.
template <class NbRows, class NbMotions, class NbKept>
void BodyTree::FindMotions(Link& link, const Elimination& elimination, const double* inertia, NbRows nbRows,
                           NbMotions n, NbKept m) {
    // The free coordinates come first, then those for which the rows have been solved.
    int order[width + mostRows], kept[mostRows];
    bool isPivot[Elimination::mostColumns] = {};
    int nbFree = 0, nbSolved = 0;
    for (int k = 0; k < nbRows; ++k) {
        if (elimination.pivots[k] < 0) continue;
        kept[nbSolved] = k;
        isPivot[order[n + nbSolved++] = elimination.pivots[k]] = true;
    }
    for (int c = 0; c < width; ++c) {
        if (!isPivot[c]) order[nbFree++] = c;
    }
    for (int k = 0; nbFree < n; ++k) {
        const int c = width + nbRows + k;
        if (elimination.pivots[k] >= 0 && softness_[treeRows_[link.firstRow + k].row] > 0.0 && !isPivot[c])
            order[nbFree++] = c;
    }

    double inertias[width + mostRows][width + mostRows];  // in this order
    for (int i = 0; i < n + m; ++i) {
        for (int k = 0; k < n + m; ++k) {
            const bool areOwn = order[i] < width && order[k] < width;
            inertias[i][k] = areOwn ? inertia[width * order[i] + order[k]] : i == k ? 1.0 : 0.0;
        }
    }
    double motions[width][width + mostRows];  // Sᵀ
    double momenta[width][width + mostRows];  // Sᵀ I
    for (int q = 0; q < n; ++q) {
        for (int c = 0; c < n; ++c)
            motions[q][c] = c == q ? 1.0 : 0.0;
        for (int i = 0; i < m; ++i)
            motions[q][n + i] = -elimination.rows[kept[i]][order[q]];
        for (int c = 0; c < n + m; ++c) {
            double sum = inertias[q][c];
            for (int i = 0; i < m; ++i)
                sum += motions[q][n + i] * inertias[n + i][c];
            momenta[q][c] = sum;
        }
    }
    double factor[width][width];  // L, with inverted diagonal entries
    for (int q = 0; q < n; ++q) {
        for (int r = 0; r <= q; ++r) {
            double sum = momenta[q][r];
            for (int i = 0; i < m; ++i)
                sum += motions[r][n + i] * momenta[q][n + i];
            for (int i = 0; i < r; ++i)
                sum -= factor[q][i] * factor[r][i];
            factor[q][r] = q == r ? 1.0 / std::sqrt(sum) : sum * factor[r][r];
        }
    }
    for (int q = 0; q < n; ++q) {
        for (int c = 0; c < n + m; ++c) {
            for (int i = 0; i < q; ++i) {
                motions[q][c] -= factor[q][i] * motions[i][c];
                momenta[q][c] -= factor[q][i] * momenta[i][c];
            }
            motions[q][c] *= factor[q][q];
            momenta[q][c] *= factor[q][q];
        }
    }

    double holds[mostRows][width + mostRows], masses[mostRows][mostRows];  // of the rows as they have been solved
    for (int i = 0; i < m; ++i) {
        for (int c = 0; c < n + m; ++c) {
            double sum = c == n + i ? 1.0 : 0.0;
            for (int q = 0; q < n; ++q)
                sum -= momenta[q][n + i] * motions[q][c];
            holds[i][c] = sum;
        }
        for (int k = 0; k < m; ++k) {
            double sum = inertias[n + i][n + k];
            for (int q = 0; q < n; ++q)
                sum -= momenta[q][n + i] * momenta[q][n + k];
            masses[i][k] = sum;
        }
    }

    link.nbMotions = n;
    for (int c = 0; c < n + m; ++c) {
        for (int q = 0; order[c] < width && q < n; ++q)
            link.motions[q][order[c]] = motions[q][c];
    }
    // Each row of the joints is made of those that have been solved.
    double *ownHolds = GetHolds(link), *ownMasses = GetMasses(link);
    std::fill_n(ownHolds, (width + nbRows) * nbRows, 0.0);
    for (int k = 0; k < nbRows; ++k) {
        double shared[mostRows] = {}, sums[width + mostRows] = {};
        for (int i = 0; i < m; ++i) {
            const double share = elimination.rows[kept[i]][width + k];
            for (int c = 0; c < n + m; ++c)
                sums[c] += share * holds[i][c];
            for (int c = 0; c < m; ++c)
                shared[c] += share * masses[i][c];
        }
        for (int c = 0; c < n + m; ++c) {
            if (order[c] < width) ownHolds[width * k + order[c]] = sums[c];
        }
        for (int c = 0; c < m; ++c) {
            for (int l = 0; l < nbRows; ++l)
                ownMasses[nbRows * k + l] += shared[c] * elimination.rows[kept[c]][width + l];
        }
    }
    PassOn(link, nbRows);
}

/// The parent feels the masses of the rows, and what presses on them.
template <class Size>
void BodyTree::PassOn(Link& link, Size nbRows) {
    if (link.parent == TreeFromJoints::ground) return;
    const double *rows = GetParentRows(link), *holds = GetHolds(link), *masses = GetMasses(link);
    double* inertia = &inertias_[width * width * link.parent];
    for (int c = 0; c < width; ++c)
        std::fill_n(link.toParent[c], width, 0.0);
    for (int k = 0; k < nbRows; ++k) {
        double momentum[width] = {};
        for (int l = 0; l < nbRows; ++l)
            Add6(masses[nbRows * k + l], rows + width * l, momentum);
        for (int c = 0; c < width; ++c) {
            Add6(-rows[width * k + c], holds + width * k, link.toParent[c]);
            Add6(rows[width * k + c], momentum, inertia + width * c);
        }
    }
}

// The whole tree

/// A link shares a block with its parent where that comes just before it.
void BodyTree::NumberMotions() {
    int next = 0;
    for (int i = 0; i < static_cast<int>(links_.size()); ++i) {
        if (links_[i].parent != i - 1) next = (next + 3) / 4 * 4;
        links_[i].firstMotion = next;
        next += links_[i].nbMotions;
    }
    nbBlocks_ = (next + 3) / 4;
}

void BodyTree::FactorizeLoops() {
    loopRows_.clear();
    loops_.Clear(nbBlocks_);
    for (const int j : plan_.GetLoops())
        AddLoop(j, 1);
    for (int j = 0; j < static_cast<int>(joints_.size()); ++j) {
        if (joints_[j].part == Joint::eFirstHalf) AddLoop(j, 2);
    }
    if (loopRows_.empty()) return;
    loops_.Factorize();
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
            AddPath(joint.a, joint.b, row, 1, path_);
            if (joint.a >= 0) alone += Dot6(*row, *row);
            if (joint.b >= 0) alone += Dot6(*row + width, *row + width);
            softness += softness_[k];
            loopRows_.push_back({k, joint.a, joint.b, {}, j + 1 < first + nbParts});
            std::copy_n(*row, 2 * width, loopRows_.back().values);
        }
        loops_.Add(path_, softness, alone);
    }
}

void BodyTree::Solve(double* x, int firstBody, int endBody) {
    velocities_.assign(width * links_.size(), 0.0);
    pushes_.assign(width * links_.size(), 0.0);
    impulses_.assign(softness_.size(), 0.0);
    SolveTrees(x, firstBody, endBody);
    if (!loopRows_.empty()) {
        loopImpulses_.clear();
        double speed = 0.0;
        for (const LoopRow& row : loopRows_) {
            speed += x[row.row];
            if (row.a >= 0) speed -= Dot6(row.values, &velocities_[width * plan_.GetLinkOf(row.a)]);
            if (row.b >= 0) speed -= Dot6(row.values + width, &velocities_[width * plan_.GetLinkOf(row.b)]);
            if (!row.goesOn) loopImpulses_.push_back(std::exchange(speed, 0.0));
        }
        loops_.Solve(loopImpulses_.data());
        pushes_.assign(width * links_.size(), 0.0);
        const double* impulse = loopImpulses_.data();
        for (const LoopRow& row : loopRows_) {
            impulses_[row.row] = *impulse;
            if (row.a >= 0) Add6(*impulse, row.values, &pushes_[width * plan_.GetLinkOf(row.a)]);
            if (row.b >= 0) Add6(*impulse, row.values + width, &pushes_[width * plan_.GetLinkOf(row.b)]);
            if (!row.goesOn) ++impulse;
        }
        SolveTrees(x, firstBody, endBody);
    }
    std::ranges::copy(impulses_, x);
}

/// Finds the impulses in the trees and the velocities, from the speeds of the rows and the pushes on the bodies.
/// Upwards it takes along what each link pushes its parent with while that stands still; downwards how the parents
/// move.
void BodyTree::SolveTrees(const double* x, int firstBody, int endBody) {
    const auto isWanted = [&](const Link& link) { return link.body >= firstBody && link.body < endBody; };
    for (std::size_t i = links_.size(); i-- > 0;) {
        const Link& link = links_[i];
        if (!isWanted(link)) continue;
        const double *rows = GetParentRows(link), *holds = GetHolds(link), *masses = GetMasses(link);
        const double* push = &pushes_[width * i];
        for (int k = 0; k < link.nbRows; ++k) {
            double impulse = -Dot6(holds + width * k, push);
            for (int l = 0; l < link.nbRows; ++l)
                impulse += masses[link.nbRows * k + l] * x[treeRows_[link.firstRow + l].row];
            impulses_[treeRows_[link.firstRow + k].row] = impulse;
            if (link.parent >= 0) Add6(impulse, rows + width * k, &pushes_[width * link.parent]);
        }
    }
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const Link& link = links_[i];
        if (!isWanted(link)) continue;
        const double *rows = GetParentRows(link), *holds = GetHolds(link), *masses = GetMasses(link);
        const double* push = &pushes_[width * i];
        double* velocity = &velocities_[width * i];
        std::fill_n(velocity, width, 0.0);
        for (int q = 0; q < link.nbMotions; ++q)
            Add6(Dot6(link.motions[q], push), link.motions[q], velocity);
        double speeds[mostRows];
        for (int k = 0; k < link.nbRows; ++k) {
            speeds[k] = link.parent >= 0 ? Dot6(rows + width * k, &velocities_[width * link.parent]) : 0.0;
            Add6(x[treeRows_[link.firstRow + k].row] - speeds[k], holds + width * k, velocity);
        }
        for (int k = 0; k < link.nbRows; ++k) {
            for (int l = 0; l < link.nbRows; ++l)
                impulses_[treeRows_[link.firstRow + k].row] -= masses[link.nbRows * k + l] * speeds[l];
        }
    }
}

// Rows of others

void BodyTree::Respond(int a, int b, const double (*rows)[2 * width], int nbRows,
                       std::vector<ImpulseBlock>& blocks) const {
    const std::size_t first = blocks.size();
    AddPath(a, b, rows, nbRows, blocks);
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

/// From both bodies up to their roots, with the loops open. The one that is farther down goes first, until they meet.
void BodyTree::AddPath(int a, int b, const double (*rows)[2 * width], int nbRows,
                       std::vector<ImpulseBlock>& blocks) const {
    const std::size_t first = blocks.size();
    int links[2] = {plan_.GetLinkOf(a), plan_.GetLinkOf(b)};
    Four pushes[2][width];  // one for each row
    for (const int side : {0, 1}) {
        for (int c = 0; c < width; ++c) {
            pushes[side][c] = Four{};
            for (int r = 0; r < nbRows; ++r)
                pushes[side][c][r] = rows[r][width * side + c];
        }
    }
    while (links[0] >= 0 || links[1] >= 0) {
        const int side = links[0] >= links[1] ? 0 : 1;
        Four* push = pushes[side];
        const Link& link = links_[links[side]];
        if (links[0] == links[1]) {
            for (int c = 0; c < width; ++c)
                push[c] += pushes[1][c];
            links[1] = TreeFromJoints::ground;
        }
        for (int q = link.nbMotions; q-- > 0;) {
            Four change{};
            for (int c = 0; c < width; ++c)
                change += link.motions[q][c] * push[c];
            const int place = link.firstMotion + q, lane = place % 4;
            if (blocks.size() == first || blocks.back().place != place - lane) blocks.push_back({place - lane, {}});
            for (int r = 0; r < nbRows; ++r)
                blocks.back().rows[r][lane] = change[r];
        }
        links[side] = link.parent;
        if (link.parent < 0) continue;
        Four passed[width];
        for (int c = 0; c < width; ++c) {
            passed[c] = Four{};
            for (int k = 0; k < width; ++k)
                passed[c] += link.toParent[c][k] * push[k];
        }
        std::copy_n(passed, width, push);
    }
}

void BodyTree::Read(const Four* changes, double* velocities) const {
    for (const Link& link : links_) {
        double* velocity = velocities + width * link.body;
        std::fill_n(velocity, width, 0.0);
        for (int q = 0; q < link.nbMotions; ++q) {
            const int place = link.firstMotion + q;
            Add6(changes[place / 4][place % 4], link.motions[q], velocity);
        }
        if (link.parent < 0) continue;
        const double* parents = velocities + width * links_[link.parent].body;
        for (int c = 0; c < width; ++c)
            Add6(parents[c], link.toParent[c], velocity);
    }
}
