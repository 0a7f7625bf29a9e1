#include "Deformables/CommonResistance.h"

#include <vector>

void CommonResistance::Add(Eigen::Index row, Eigen::Index column, const Block& block) {
    const auto [known, isNew] = blocks_.try_emplace({row, column}, block);
    if (!isNew) known->second += block;
}

void CommonResistance::Prepare(Eigen::Index size, double farthest) {
    std::vector<Eigen::Triplet<double>> entries;
    for (const auto& [place, block] : blocks_) {
        const auto [row, column] = place;
        for (int i = 0; i < 6; ++i) {
            for (int j = row == column ? i : 0; j < 6; ++j)
                entries.emplace_back(row + i, column + j, block(i, j));
        }
    }
    blocks_.clear();
    matrix_.resize(size, size);
    matrix_.setFromTriplets(entries.begin(), entries.end());
    // Nothing turns a line about itself, nor a point, which has arms by rounding alone. And nothing moves what weighs
    // nothing.
    constexpr double little = 1e-9, rounding = 1e-13;
    const double longestOfPoint = rounding * farthest;
    const Eigen::VectorXd diagonal = matrix_.diagonal();
    for (Eigen::Index row = 0; row < size; row += 6) {
        const double toWays = diagonal.segment<3>(row).maxCoeff(), toTurns = diagonal.segment<3>(row + 3).maxCoeff();
        const bool isPoint = toTurns <= longestOfPoint * longestOfPoint * toWays;
        for (int i = 0; i < 3; ++i) {
            matrix_.coeffRef(row + i, row + i) += toWays > 0.0 ? little * toWays : 1.0;
            matrix_.coeffRef(row + 3 + i, row + 3 + i) += !isPoint ? little * toTurns : toWays > 0.0 ? toWays : 1.0;
        }
    }
    factor_.Factorize(SparseDirectSolver::Kind::PositiveDefinite, GetView());
}

bool CommonResistance::Solve(Eigen::VectorXd& loads) {
    int noRefinement = 0;
    return factor_.Solve(GetView(), loads.data(), loads.data(), noRefinement) != SparseDirectSolver::Result::Failed;
}
