#include "Numerics/LemkePivoting.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <TYVDynamics/VEQMathMLCPSolver.h>

#include "Numerics/FourRows.h"
#include "Support/DenseAlgebra.h"

namespace {

// The tableau is scaled, so these are relative to its largest entries.
constexpr double negligibleRate = 1e-10;
constexpr double sameInstant = 1e-12;

constexpr double negligibleResistance = 1e-10;
constexpr double negligibleDiagonal = 1e-14;

/// Power of two near 1 / x, so that scaling rounds nothing; 1 for zero.
double InverseOf(double x) {
    return x > 0.0 ? std::ldexp(1.0, -std::ilogb(x)) : 1.0;
}

}  // namespace

const LemkePivoting::Event LemkePivoting::noEvent = {-1, std::numeric_limits<double>::infinity(), 1.0, 0.0, 0.0};

int LemkePivoting::Solve(const Problem& problem, int maxPivots, double* x) {
    n_ = problem.n;
    nbPivots_ = 0;
    if (!Scale(problem)) return MLCPSolverInfo::eInvalidInput;
    if (!FillTableau(problem, x)) return MLCPSolverInfo::eSolved;
    const int status = Pivot(maxPivots);
    ReadSolution(problem, x);
    if (status == MLCPSolverInfo::eSolved) Refine(problem, x);
    return status;
}

/// Makes the unknowns comparable, whatever their masses: by the roots of the diagonal, and by the largest entry where
/// the diagonal is zero, as for the slacks of a friction pyramid. False when an entry is not finite.
bool LemkePivoting::Scale(const Problem& problem) {
    const auto entry = [&](int i, int j) { return std::abs(problem.matrix[static_cast<std::size_t>(i) * n_ + j]); };
    double largestDiagonal = 0.0;
    for (int i = 0; i < n_; ++i)
        largestDiagonal = std::max(largestDiagonal, entry(i, i));

    columnScale_.assign(n_, 0.0);  // zero while unknown
    for (int j = 0; j < n_; ++j) {
        if (entry(j, j) > negligibleDiagonal * largestDiagonal) columnScale_[j] = InverseOf(std::sqrt(entry(j, j)));
    }
    rowScale_.resize(n_);
    value_.assign(n_, 0.0);  // largest entry of each column
    bool isFinite = true;
    for (int i = 0; i < n_; ++i) {
        double largest = 0.0, largestUnscaled = 0.0;
        for (int j = 0; j < n_; ++j) {
            largest = std::max(largest, entry(i, j) * columnScale_[j]);
            largestUnscaled = std::max(largestUnscaled, entry(i, j));
            isFinite &= std::isfinite(entry(i, j));
        }
        rowScale_[i] = InverseOf(largest > 0.0 ? largest : largestUnscaled);
        for (int j = 0; j < n_; ++j)
            value_[j] = std::max(value_[j], entry(i, j) * rowScale_[i]);
    }
    for (int j = 0; j < n_; ++j) {
        if (columnScale_[j] == 0.0) columnScale_[j] = InverseOf(value_[j]);
    }
    return isFinite && std::all_of(problem.q, problem.q + n_, [](double q) { return std::isfinite(q); });
}

/// Puts every unknown at its start. False when that is the solution already.
bool LemkePivoting::FillTableau(const Problem& problem, double* x) {
    unknowns_.resize(n_);
    for (int i = 0; i < n_; ++i) {
        const double lo = problem.lo ? problem.lo[i] : 0.0;
        const double hi = problem.hi ? problem.hi[i] : std::numeric_limits<double>::infinity();
        x[i] = std::min(std::max(lo, 0.0), hi);
        unknowns_[i] = {x[i], {hi - x[i], x[i] - lo}, 1.0, false};
    }

    value_.resize(n_);
    double largest = 0.0, resistance = 0.0;
    for (int i = 0; i < n_; ++i) {
        const double* row = problem.matrix + static_cast<std::size_t>(i) * n_;
        const double w = rowScale_[i] * (problem.q[i] + Dense::Dot(n_, row, x));
        Unknown& unknown = unknowns_[i];
        if (!(unknown.room[0] > 0.0) || (w > 0.0 && unknown.room[1] > 0.0)) unknown.side = -1.0;
        value_[i] = unknown.side * w;
        largest = std::max(largest, std::abs(w));
        if (unknown.GetRoom() > 0.0) resistance = std::max(resistance, -value_[i]);
    }
    if (resistance == 0.0) return false;

    unit_ = std::ldexp(1.0, std::ilogb(largest));
    tableau_.resize(static_cast<std::size_t>(n_) * (n_ + 1));
    rowVariable_.resize(n_);
    columnVariable_.resize(n_ + 1);
    indexOf_.resize(2 * n_ + 1);
    pivotRow_.resize(n_ + 1);
    for (int i = 0; i < n_; ++i) {
        value_[i] /= unit_;
        for (double& room : unknowns_[i].room)
            room /= columnScale_[i] * unit_;
        const double* matrixRow = problem.matrix + static_cast<std::size_t>(i) * n_;
        double* row = Row(i);
        for (int j = 0; j < n_; ++j)
            row[j] = unknowns_[i].side * rowScale_[i] * matrixRow[j] * columnScale_[j] * unknowns_[j].side;
        row[n_] = 1.0;
        rowVariable_[i] = Force(i);
        indexOf_[Force(i)] = i;
        columnVariable_[i] = Displacement(i);
        indexOf_[Displacement(i)] = ~i;
    }
    columnVariable_[n_] = Resistance();
    indexOf_[Resistance()] = ~n_;
    return true;
}

int LemkePivoting::Pivot(int maxPivots) {
    // At first the resistance just holds the unknown with the strongest force.
    double resistance = 0.0;
    for (int i = 0; i < n_; ++i) {
        if (unknowns_[i].GetRoom() > 0.0) resistance = std::max(resistance, -value_[i]);
    }
    for (double& value : value_)
        value += resistance;
    Event first = noEvent;
    for (int i = 0; i < n_; ++i) {
        if (unknowns_[i].GetRoom() > 0.0) Consider({i, value_[i], 1.0, 1.0, 0.0}, first);
    }
    if (first.row < 0) return MLCPSolverInfo::eNoSolution;  // they are beyond all numbers
    int left = rowVariable_[first.row];
    Exchange(first.row, n_);
    value_[first.row] = resistance;

    while (nbPivots_ < maxPivots) {
        const int i = IsForce(left) ? left : left - n_;
        const int entering = IsForce(left) ? Displacement(i) : Force(i);
        const int column = ~indexOf_[entering];
        const double direction = unknowns_[i].atEnd ? -1.0 : 1.0;
        Event event;
        if (!FindEvent(column, direction, event)) {
            // Redundant rows can leave z at the rounding error of zero.
            return value_[indexOf_[Resistance()]] < negligibleResistance ? MLCPSolverInfo::eSolved
                                                                         : MLCPSolverInfo::eNoSolution;
        }

        const double way = direction * event.GetDistance();
        for (int row = 0; row < n_; ++row)
            value_[row] += Row(row)[column] * way;
        double enteringValue = way;
        if (!IsForce(entering) && unknowns_[i].atEnd) enteringValue += unknowns_[i].GetRoom();

        if (event.row >= 0) {
            left = rowVariable_[event.row];
            if (event.zFactor != 0.0) TurnToOtherSide(left);
            if (!IsForce(left) && left != Resistance()) unknowns_[left - n_].atEnd = event.rowFactor < 0.0;
            Exchange(event.row, column);
            value_[event.row] = enteringValue;
        } else {
            left = entering;
            if (IsForce(left))
                TurnToOtherSide(left);
            else
                unknowns_[i].atEnd = !unknowns_[i].atEnd;
        }
        if (left == Resistance()) return MLCPSolverInfo::eSolved;
        ++nbPivots_;
    }
    return MLCPSolverInfo::eIterationLimit;
}

/// The first thing to happen when the variable of a column moves; false when it can move for ever.
bool LemkePivoting::FindEvent(int column, double direction, Event& first) const {
    first = noEvent;
    const int zRow = indexOf_[Resistance()];
    const double zRate = direction * Row(zRow)[column];

    const int entering = columnVariable_[column];
    const Unknown& own = unknowns_[IsForce(entering) ? entering : entering - n_];
    if (!IsForce(entering))
        Consider({-1, own.GetRoom(), 1.0, 0.0, 0.0}, first);
    else if (!own.atEnd && own.GetOtherRoom() > 0.0)
        Consider({-1, 2.0 * value_[zRow], 1.0 - 2.0 * zRate, 0.0, 2.0}, first);

    for (int row = 0; row < n_; ++row) {
        const int variable = rowVariable_[row];
        const double value = value_[row], rate = direction * Row(row)[column];
        if (variable == Resistance()) {
            Consider({row, value, -rate, 1.0, 0.0}, first);
        } else if (!IsForce(variable)) {
            Consider({row, value, -rate, 1.0, 0.0}, first);
            Consider({row, unknowns_[variable - n_].GetRoom() - value, rate, -1.0, 0.0}, first);
        } else if (const Unknown& unknown = unknowns_[variable]; unknown.atEnd) {
            Consider({row, -value, rate, -1.0, 0.0}, first);
        } else {
            if (unknown.GetRoom() > 0.0) Consider({row, value, -rate, 1.0, 0.0}, first);
            if (unknown.GetOtherRoom() > 0.0)
                Consider({row, 2.0 * value_[zRow] - value, rate - 2.0 * zRate, -1.0, 2.0}, first);
        }
    }
    return first.gap < noEvent.gap;
}

void LemkePivoting::Consider(const Event& event, Event& first) const {
    if (event.speed > negligibleRate && ComesBefore(event, first)) first = event;
}

/// Of events at the same instant, z = 0 comes first; the others in the order that they would have after a small change
/// of q, the later components changed less and less. So the path never runs in a circle.
bool LemkePivoting::ComesBefore(const Event& a, const Event& b) const {
    const double distanceA = a.GetDistance(), distanceB = b.GetDistance();
    const double difference = distanceA - distanceB;
    if (!(std::abs(difference) <= sameInstant * std::max(1.0, std::min(distanceA, distanceB)))) return difference < 0.0;
    const int zRow = indexOf_[Resistance()];
    if (zRow >= 0 && (a.row == zRow || b.row == zRow)) return a.row == zRow;
    for (int k = 0; k < n_; ++k) {
        const double order = GetPerturbation(a, k) / a.speed - GetPerturbation(b, k) / b.speed;
        if (std::abs(order) > sameInstant) return order < 0.0;
    }
    return false;
}

/// Change of an event's gap with component k of w.
double LemkePivoting::GetPerturbation(const Event& event, int k) const {
    const int index = indexOf_[Force(k)];
    const auto ofRow = [&](int row) {
        if (index >= 0) return index == row ? unknowns_[k].side : 0.0;
        return -unknowns_[k].side * Row(row)[~index];
    };
    double sum = 0.0;
    if (event.rowFactor != 0.0) sum += event.rowFactor * ofRow(event.row);
    if (event.zFactor != 0.0) sum += event.zFactor * ofRow(indexOf_[Resistance()]);
    return sum;
}

/// Looks at an unknown that rests at its start from its other side: the force becomes 2 z minus the force.
void LemkePivoting::TurnToOtherSide(int i) {
    unknowns_[i].side = -unknowns_[i].side;
    const int displacementColumn = ~indexOf_[Displacement(i)];
    const int index = indexOf_[Force(i)];
    const double* zRow = Row(indexOf_[Resistance()]);
    if (index >= 0) {
        double* row = Row(index);
        for (int j = 0; j <= n_; ++j)
            row[j] = 2.0 * zRow[j] - row[j];
        value_[index] = 2.0 * value_[indexOf_[Resistance()]] - value_[index];
    } else {
        // The old force, not in the basis, as a function of the new one.
        const int column = ~index;
        const double factor = 1.0 / (1.0 - 2.0 * zRow[column]);
        for (int j = 0; j <= n_; ++j)
            pivotRow_[j] = 2.0 * factor * zRow[j];
        pivotRow_[column] = -factor;
        Substitute(pivotRow_.data(), column, -1);
    }
    for (int row = 0; row < n_; ++row)
        Row(row)[displacementColumn] = -Row(row)[displacementColumn];
}

/// The variable of the column becomes that of the row and the other way round.
void LemkePivoting::Exchange(int row, int column) {
    double* pivotRow = Row(row);
    const double factor = 1.0 / pivotRow[column];
    pivotRow[column] = -1.0;
    for (int j = 0; j <= n_; ++j)
        pivotRow[j] *= -factor;
    Substitute(pivotRow, column, row);
    std::swap(rowVariable_[row], columnVariable_[column]);
    indexOf_[rowVariable_[row]] = row;
    indexOf_[columnVariable_[column]] = ~column;
}

void LemkePivoting::Substitute(const double* newRow, int column, int exceptRow) {
    DoFast([this, newRow, column, exceptRow] {
        for (int i = 0; i < n_; ++i) {
            if (i == exceptRow) continue;
            double* row = Row(i);
            const double factor = row[column];
            row[column] = 0.0;
            if (!(std::abs(factor) > 1e-14)) continue;
            for (int j = 0; j <= n_; ++j)
                row[j] += factor * newRow[j];
        }
    });
}

void LemkePivoting::ReadSolution(const Problem& problem, double* x) const {
    for (int i = 0; i < n_; ++i) {
        const Unknown& unknown = unknowns_[i];
        const int index = indexOf_[Displacement(i)];
        const double way = std::clamp(index >= 0      ? value_[index]
                                      : unknown.atEnd ? unknown.GetRoom()
                                                      : 0.0,
                                      0.0, std::max(unknown.GetRoom(), 0.0));
        x[i] = unknown.start + unknown.side * way * columnScale_[i] * unit_;
        if (unknown.atEnd && index < 0) x[i] = unknown.side > 0.0 ? problem.hi[i] : problem.lo ? problem.lo[i] : 0.0;
    }
}

/// Forces that should be zero are not quite after many pivots; the tableau holds the inverse that corrects them.
void LemkePivoting::Refine(const Problem& problem, double* x) {
    for (int k = 0; k < n_; ++k) {
        const int index = indexOf_[Force(k)];
        if (index >= 0 || indexOf_[Displacement(k)] < 0) continue;
        const double* matrixRow = problem.matrix + static_cast<std::size_t>(k) * n_;
        const double w = problem.q[k] + Dense::Dot(n_, matrixRow, x);
        const double factor = unknowns_[k].side * w * rowScale_[k] / unit_;
        for (int i = 0; i < n_; ++i)
            value_[i] -= factor * Row(i)[~index];
    }
    ReadSolution(problem, x);
}
