#include <algorithm>
#include <cmath>

#include "Solvers/Dae/VEQDynDAEIntegrator.h"

// Event functions: where one of them passes 0 within a step.

bool VEQDynDAEIntegrator::EvaluateRoots(double t, std::vector<double>& values) {
    ++data_.nbRootEvaluations;
    Interpolate(t, rootState_);
    return rootFunctions_->EvaluateRootFunctions(t, rootState_, values);
}

/// Functions that start at 0 take part as soon as they leave it.
bool VEQDynDAEIntegrator::StartRoots() {
    data_.rootTime = data_.t;
    const int n = rootFunctions_ ? std::max(0, rootFunctions_->GetNbRootFunctions()) : 0;
    for (std::vector<double>* values : {&data_.rootValues, &rightValues_, &middleValues_})
        values->assign(n, 0.0);
    roots_.assign(n, 0);
    return n == 0 || EvaluateRoots(data_.t, data_.rootValues);
}

/// A function that was 0 on the left has had its event.
bool VEQDynDAEIntegrator::IsCrossing(std::size_t i, double left, double right) const {
    if (left == 0.0 || (right != 0.0 && (left > 0.0) == (right > 0.0))) return false;
    return rootDirections.empty() || rootDirections[i] * left <= 0.0;
}

/// The function that passes 0 between two looks, the one whose root is farthest from the right end if there are
/// several; −1: none.
int VEQDynDAEIntegrator::FindSignChange(const std::vector<double>& left, const std::vector<double>& right) const {
    int found = -1;
    double largest = -1.0;
    for (std::size_t i = 0; i < left.size(); ++i) {
        if (!IsCrossing(i, left[i], right[i])) continue;
        const double weight = std::abs(right[i] / (right[i] - left[i]));
        if (weight > largest) {
            largest = weight;
            found = i;
        }
    }
    return found;
}

/// Looks for the earliest root up to the given time: the secant method, with the value of an end that stays halved so
/// that it moves, too (Illinois).
VEQDynDAEIntegrator::Search VEQDynDAEIntegrator::FindRoot(double end) {
    std::vector<double>& left = data_.rootValues;
    double right = end;
    const auto moveTo = [&](double t, const std::vector<double>& values) {
        data_.rootTime = t;
        left = values;
    };
    if (left.empty()) {
        data_.rootTime = end;
        return Search::eNone;
    }
    if (!EvaluateRoots(end, rightValues_)) return Search::eFailed;
    int i = FindSignChange(left, rightValues_);
    if (i < 0) {
        moveTo(end, rightValues_);
        return Search::eNone;
    }
    const double exact = 1e-12 * (std::abs(data_.t) + data_.hUsed);
    double weight = 1.0;
    int formerSide = 0;
    while (right - data_.rootTime > exact) {
        const std::size_t at = i;
        const double way = right - data_.rootTime;
        double share = rightValues_[at] / (rightValues_[at] - weight * left[at]);  // from the right
        const double least = std::min(0.5, 0.5 * exact / way);
        share = std::clamp(share, least, 1.0 - least);
        const double middle = right - share * way;
        if (!(middle > data_.rootTime) || !(middle < right)) break;
        if (!EvaluateRoots(middle, middleValues_)) return Search::eFailed;
        const int inLeft = FindSignChange(left, middleValues_);
        const int side = inLeft >= 0 ? 1 : 2;
        if (inLeft >= 0) {
            right = middle;
            std::swap(rightValues_, middleValues_);
            i = inLeft;
        } else {
            moveTo(middle, middleValues_);
            i = FindSignChange(left, rightValues_);
        }
        weight = side != formerSide ? 1.0 : side == 1 ? 0.5 * weight : 2.0 * weight;
        formerSide = side;
    }
    for (std::size_t k = 0; k < left.size(); ++k) {
        roots_[k] = !IsCrossing(k, left[k], rightValues_[k]) ? 0 : left[k] > 0.0 ? -1 : 1;
    }
    moveTo(right, rightValues_);
    data_.wantsMatrix = true;
    return Search::eFound;
}
