#pragma once

#include <vector>

/// Lemke's complementary pivoting for linear complementarity problems with bounds (see `VEQMathMLCPSolver`).
///
/// Every unknown starts at the point of its box nearest to 0, where a resistance z, at first large enough, holds it
/// against w. As z goes down to 0, unknowns break loose one at a time, and each pivot follows the path of solutions to
/// the next such event. With lower bounds 0 and no upper ones this is Lemke's method with a covering vector of ones.
class LemkePivoting {
public:
    struct Problem {
        int n;
        const double* matrix;  // row by row
        const double* q;
        const double* lo;  // null: zero
        const double* hi;  // null: none
    };

    /// Fills x with the solution, or with the end of the path when there is none. Returns an `MLCPSolverInfo::Status`.
    int Solve(const Problem& problem, int maxPivots, double* x);
    int GetNbPivots() const { return nbPivots_; }

private:
    /// Unknown i as a displacement y ≥ 0 from its start, to the side that `side` tells, and the force
    /// side·w + z that keeps y from growing: zero while y is on its way, not positive at the end of the way.
    struct Unknown {
        double start;
        double room[2];  // how far it can go up and down
        double side;     // 1 or −1
        bool atEnd;

        double GetRoom() const { return room[side < 0.0]; }
        double GetOtherRoom() const { return room[side > 0.0]; }
    };
    /// What stops the variable that enters: a gap that closes at some speed. The gap is a combination of the value of a
    /// row and that of z, kept to tell apart events that happen at once.
    struct Event {
        int row;  // −1: the entering variable itself
        double gap;
        double speed;
        double rowFactor;
        double zFactor;  // 2 when a force reaches the resistance of the other side

        double GetDistance() const { return gap > 0.0 ? gap / speed : 0.0; }
    };
    static const Event noEvent;

    // Variables are numbered: force of i, displacement of i, z.
    int Force(int i) const { return i; }
    int Displacement(int i) const { return n_ + i; }
    int Resistance() const { return 2 * n_; }
    bool IsForce(int variable) const { return variable < n_; }

    double* Row(int i) { return &tableau_[static_cast<std::size_t>(i) * (n_ + 1)]; }
    const double* Row(int i) const { return &tableau_[static_cast<std::size_t>(i) * (n_ + 1)]; }

    bool Scale(const Problem& problem);
    bool FillTableau(const Problem& problem, double* x);
    int Pivot(int maxPivots);
    bool FindEvent(int column, double direction, Event& first) const;
    void Consider(const Event& event, Event& first) const;
    bool ComesBefore(const Event& a, const Event& b) const;
    double GetPerturbation(const Event& event, int k) const;
    void TurnToOtherSide(int i);
    void Exchange(int row, int column);
    void Substitute(const double* newRow, int column, int exceptRow);
    void ReadSolution(const Problem& problem, double* x) const;
    void Refine(const Problem& problem, double* x);

    int n_ = 0;
    int nbPivots_ = 0;
    double unit_ = 1.0;  // of the scaled right-hand side
    std::vector<double> rowScale_, columnScale_;
    std::vector<Unknown> unknowns_;
    std::vector<double> tableau_;  // rates of the n basic variables along the n + 1 others
    std::vector<double> value_;    // of the basic variables
    std::vector<int> rowVariable_, columnVariable_;
    std::vector<int> indexOf_;  // of each variable: its row, or ~column
    std::vector<double> pivotRow_;
};
