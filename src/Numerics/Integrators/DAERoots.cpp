#include <algorithm>
#include <cmath>
#include <utility>

#include "Numerics/Integrators/VEQDynDAEIntegrator.h"

// Event functions: where one of them passes 0 within a step.

bool VEQDynDAEIntegrator::EvaluateRoots(double t, Values& values) {
    Interpolate(t, rootState_);
    return rootFunctions_->EvaluateRootFunctions(t, rootState_, values);
}

bool VEQDynDAEIntegrator::StartRoots() {
    data_.rootTime = data_.t;
    const int n = rootFunctions_ ? std::max(0, rootFunctions_->GetNbRootFunctions()) : 0;
    for (Values* values : {&data_.rootValues, &rightValues_, &middleValues_})
        values->assign(n, 0.0);
    roots_.assign(n, 0);
    return n == 0 || EvaluateRoots(data_.t, data_.rootValues);
}

/// A function that is 0 on the left has had its event, or starts there, and takes part once it has left it.
bool VEQDynDAEIntegrator::IsCrossing(std::size_t i, double left, double right) const {
    if (left == 0.0 || (right != 0.0 && (left > 0.0) == (right > 0.0))) return false;
    return rootDirections.empty() || rootDirections[i] * left <= 0.0;
}

/// The function that passes 0 between two looks, the one whose root is farthest from the right end if there are
/// several; −1: none.
int VEQDynDAEIntegrator::FindCrossing(const Values& left, const Values& right) const {
    int found = -1;
    double largest = -1.0;
    for (std::size_t i = 0; i < left.size(); ++i) {
        const double share = std::abs(right[i] / (right[i] - left[i]));
        if (!IsCrossing(i, left[i], right[i]) || share <= largest) continue;
        largest = share;
        found = i;
    }
    return found;
}

/// Looks for the earliest root since the last look: the secant method, with the values of an end that stays twice
/// halved so that it moves, too (Illinois).
VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::FindRoot(double end) {
    double& left = data_.rootTime;
    Values& leftValues = data_.rootValues;
    if (end <= left) return TYVDynDAEFlagSUCCESS;
    if (!leftValues.empty() && !EvaluateRoots(end, rightValues_)) return TYVDynDAEFlagRTFUNC_FAIL;
    int found = FindCrossing(leftValues, rightValues_);
    const bool isFound = found >= 0;
    const double exact = 1e-12 * (std::abs(data_.t) + data_.hUsed);
    double right = end;
    Values* formerlyMoved = nullptr;
    while (isFound && right - left > exact) {
        const double way = right - left, least = std::min(0.5, 0.5 * exact / way);
        const double share = rightValues_[found] / (rightValues_[found] - leftValues[found]);
        const double middle = right - std::clamp(share, least, 1.0 - least) * way;
        if (!(middle > left) || !(middle < right)) break;
        if (!EvaluateRoots(middle, middleValues_)) return TYVDynDAEFlagRTFUNC_FAIL;
        const int inLeft = FindCrossing(leftValues, middleValues_);
        const bool isInLeft = inLeft >= 0;
        (isInLeft ? right : left) = middle;
        Values &moved = isInLeft ? rightValues_ : leftValues, &other = isInLeft ? leftValues : rightValues_;
        moved.swap(middleValues_);
        found = isInLeft ? inLeft : FindCrossing(leftValues, rightValues_);
        if (std::exchange(formerlyMoved, &moved) != &moved) continue;
        for (double& value : other)
            value *= 0.5;
    }
    for (std::size_t i = 0; isFound && i < leftValues.size(); ++i)
        roots_[i] = !IsCrossing(i, leftValues[i], rightValues_[i]) ? 0 : leftValues[i] > 0.0 ? -1 : 1;
    left = right;
    leftValues.swap(rightValues_);
    data_.wantsMatrix |= isFound;
    return isFound ? TYVDynDAEFlagRootFound : TYVDynDAEFlagSUCCESS;
}
