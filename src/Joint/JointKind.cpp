/*
 * Turns a joint's free motions into joint coordinates, and what it holds into conditions for
 * closing a loop. Each step owns as many consecutive entries of `dofs` as it has velocities, and
 * the lookups rely on that order. A joint may later give up its coordinates and keep the
 * conditions alone, with a guide's errors in place of those of its point.
 */
#include "Joint/JointKind.h"

#include <algorithm>

#include "Joint/Curves/CurveFollower.h"

using enum JointStep;

JointKind::Curve::Curve(const CurveFollower& ofCurve, const VEQTYVTransformation& ofJoint)
    : follower(&ofCurve), version(ofCurve.GetVersion()), frame(ofJoint) {}

JointKind::JointKind(const JointFreedom& freedom) {
    constexpr int most = 6;
    steps.reserve(most);
    dofs.reserve(most);
    conditions.reserve(most);
    const std::span<const int> turns = freedom.GetTurns();
    for (int i = 0; i < freedom.GetNbDof(); ++i) {
        if (!freedom.IsFree(i)) continue;
        dofs.push_back(i);
        // Three angles would meet a singular attitude.
        const bool isPart = turns.size() == 3 && IsTurn(freedom.GetStep(i));
        const JointStep step = isPart ? eTurnFreely : freedom.GetStep(i);
        // Parts of one free turn share a step, as do a surface's parameters, but each keeps its
        // own entry in `dofs`. A slide along x and three turns give two steps and four entries.
        const bool isKnown = !steps.empty() && steps.back() == step && (isPart || step == eOffSkin);
        if (!isKnown) steps.push_back(step);
    }
    for (const int axis : {0, 1, 2}) {
        if (!freedom.Slides(axis)) conditions.push_back({JointCondition::ePoint, axis});
    }
    for (const auto& [ofA, ofB] : freedom.GetSquares())
        conditions.push_back({JointCondition::eAcross, ofA, ofB});
}

void JointKind::OnlyClose() {
    onlyCloses = true;
    steps.clear();
    dofs.clear();
}

/// The point's place on a curve or surface is no coordinate: their parameters may stand still at some places while the
/// point moves on, as at the poles of a sphere.
void JointKind::HoldOnGuide(const PointGuide& guide) {
    OnlyClose();
    std::erase_if(conditions, [](const JointCondition& held) { return held.type == JointCondition::ePoint; });
    // Inserting at `i` puts the guide's errors first, in their order, ahead of the conditions on
    // axes. They keep a plain pointer, so the guide must outlive them.
    for (int i = 0; i < guide.GetNbConditions(); ++i)
        conditions.insert(conditions.begin() + i, {JointCondition::eGuided, i, guide.GetVersion(), &guide});
}

JointKind::DofIndices JointKind::FindDof(int dof) const {
    DofIndices indices{-1, 0, 0};
    // With the steps eSlideX and eTurnFreely, degree of freedom 2 yields step 1, position −1 and
    // velocity 2. A locked one is not in `dofs` and yields −1 throughout.
    for (const JointStep step : steps) {
        ++indices.step;
        for (int i = 0; i < GetNbVelocities(step); ++i) {
            if (dofs[indices.velocity + i] == dof)
                return {indices.step, step == eTurnFreely ? -1 : indices.position + i, indices.velocity + i};
        }
        indices.position += GetNbPositions(step);
        indices.velocity += GetNbVelocities(step);
    }
    return {};
}

bool JointKind::HasSteadyAxis(int dof) const {
    const int index = FindDof(dof).step;
    if (index < 0 || steps[index] >= eTurnFreely) return false;
    const auto getAxis = [](JointStep step) { return static_cast<int>(step) % 3; };
    // A slide along z after a turn about z passes; one along x after that turn does not.
    return std::all_of(steps.begin(), steps.begin() + index, [&](JointStep former) {
        return former < eTurnX || (former < eTurnFreely && getAxis(former) == getAxis(steps[index]));
    });
}

int JointKind::FindPlaceNumber(const JointFreedom& freedom, int dof) const {
    const auto held = std::ranges::find_if(conditions, [](const JointCondition& c) { return c.guide != nullptr; });
    if (held == conditions.end() || freedom.GetKind(dof) != DOF_UNKNOW) return -1;
    // The numbers held at 0 come first, then the parameters, locked ones included. With two
    // conditions the first parameter is number 2.
    int number = held->guide->GetNbConditions();
    for (int i = 0; i < dof; ++i)
        number += freedom.GetKind(i) == DOF_UNKNOW;
    return number < 3 ? number : -1;
}
