#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <array>
#include <bit>
#include <initializer_list>
#include <span>

/// Elementary motion of a joint: a slide along or a turn about an axis of the frame that has been reached, or a turn
/// about its origin in any direction, or the way onto a curve or a surface or off it, whose frame turns with them.
enum class JointStep : char {
    eSlideX,
    eSlideY,
    eSlideZ,
    eTurnX,
    eTurnY,
    eTurnZ,
    eTurnFreely,
    eOntoCurve,  // that body A carries
    eOffCurve,   // that body B carries
    eOffSkin     // likewise; the frame's x axis is the normal
};

inline bool IsTurn(JointStep step) {
    return step >= JointStep::eTurnX && step <= JointStep::eTurnFreely;
}

/// Which axes three free turns are about, one after the other; see `Gimbal`.
struct GimbalOrder {
    int first = 2, second = 1, third = 0;

    bool IsRightHanded() const { return (first + 1) % 3 == second; }
    friend bool operator==(const GimbalOrder&, const GimbalOrder&) = default;
};

/// How a joint lets frame B move in frame A: its degrees of freedom in their order, as single motions. Each may be
/// locked.
///
/// Most kinds of joint say nothing else about themselves. What they hold, their coordinates, and where a degree of
/// freedom stands and points follow from this.
///
/// Slides go along the axes of frame A. Of two turns that are free, the second one is about an axis of frame B, which
/// the first one takes along. Three are one turn in any direction, and told as a gimbal has them.
class JointFreedom {
public:
    /// Of a joint that is made of others, or only ties their motions.
    JointFreedom() = default;
    JointFreedom(std::initializer_list<JointStep> dofs) : isKnown_(true) {
        for (const JointStep dof : dofs)
            dofs_[nbDof_++] = dof;
        for (int i = 0; i < nbDof_; ++i)
            isGuided_ |= GetKind(i) == DOF_UNKNOW;
        FindTurns();
    }

    /// Slides and turns along and about all axes, in their order.
    static JointFreedom Whole() {
        using enum JointStep;
        return {eSlideX, eSlideY, eSlideZ, eTurnX, eTurnY, eTurnZ};
    }
    static JointFreedom None() { return JointFreedom(std::initializer_list<JointStep>()); }

    bool IsKnown() const { return isKnown_; }
    int GetNbDof() const { return nbDof_; }
    /// Whether the joint only holds a point.
    bool IsBall() const { return isKnown_ && !isGuided_ && nbTurns_ == 3 && !Slides(); }
    bool IsWeld() const { return isKnown_ && GetNbFree() == 0; }
    /// As bits of `TYVDynDofTypeEnum`; of a kind that is not made of slides and turns, all.
    int GetDofTypes() const;
    int GetNbFree() const { return nbDof_ - std::popcount(static_cast<unsigned>(locks_)); }
    JointStep GetStep(int dof) const { return dofs_[dof]; }
    /// Unknown for the parameters of curves and surfaces.
    VEQDynDofKind GetKind(int dof) const {
        return dofs_[dof] < JointStep::eTurnX ? DOF_TRANSLATE : IsTurn(dofs_[dof]) ? DOF_ROTATE : DOF_UNKNOW;
    }
    bool IsGuided() const { return isGuided_; }
    /// Of a slide or a turn: x, y or z.
    int GetAxis(int dof) const { return static_cast<int>(dofs_[dof]) % 3; }

    bool IsFree(int dof) const { return (locks_ & 1 << dof) == 0; }
    /// Another number for every choice of what is locked.
    int GetLocks() const { return locks_; }
    void Lock(int dof, bool isLocked) {
        locks_ = isLocked ? locks_ | 1 << dof : locks_ & ~(1 << dof);
        FindTurns();
    }

    /// Whether a slide along an axis is free, or along any.
    bool Slides(int axis) const { return slides_[axis]; }
    bool Slides() const { return slides_[0] || slides_[1] || slides_[2]; }
    /// An axis of A that stays across an axis of B.
    struct Square {
        char ofA, ofB;

        friend bool operator==(const Square&, const Square&) = default;
    };
    /// All that the joint holds of B's turns.
    std::span<const Square> GetSquares() const { return {squares_.data(), 3u - nbTurns_}; }
    /// Axes of the turns that are free, in their order.
    std::span<const int> GetTurns() const { return {turns_.data(), nbTurns_}; }
    /// Whether it is a part of a turn in any direction.
    bool IsPartOfTurn(int dof) const { return nbTurns_ == 3 && GetKind(dof) == DOF_ROTATE; }
    /// Whether a gimbal tells how far it has gone: also a single turn does, unless that is about its middle hinge.
    bool IsOfGimbal(int dof) const {
        return IsPartOfTurn(dof) || (nbTurns_ == 1 && GetKind(dof) == DOF_ROTATE && GetAxis(dof) != gimbalOrder.second);
    }
    /// Whether a turn is the second one of two.
    bool IsCarried(int dof) const { return nbTurns_ == 2 && GetKind(dof) == DOF_ROTATE && GetAxis(dof) == turns_[1]; }

    GimbalOrder gimbalOrder;

    friend bool operator==(const JointFreedom&, const JointFreedom&) = default;

private:
    void FindTurns() {
        nbTurns_ = 0;
        turns_ = {};
        squares_ = {};
        slides_ = {};
        for (int i = 0; i < nbDof_; ++i) {
            if (!IsFree(i)) continue;
            if (GetKind(i) == DOF_TRANSLATE) slides_[GetAxis(i)] = true;
            if (GetKind(i) == DOF_ROTATE) turns_[nbTurns_++] = GetAxis(i);
        }
        const auto getAxis = [](int i) { return static_cast<char>(i % 3); };
        const int first = turns_[0];
        if (nbTurns_ == 0) squares_ = {{{2, 1}, {0, 2}, {1, 0}}};
        if (nbTurns_ == 1) squares_ = {{{getAxis(first + 1), getAxis(first)}, {getAxis(first + 2), getAxis(first)}}};
        if (nbTurns_ == 2) squares_ = {{{getAxis(first), getAxis(turns_[1])}}};
    }

    bool isKnown_ = false, isGuided_ = false;
    int nbDof_ = 0, locks_ = 0;
    unsigned nbTurns_ = 0;
    std::array<JointStep, 6> dofs_{};
    std::array<int, 3> turns_{};
    std::array<bool, 3> slides_{};
    std::array<Square, 3> squares_{};
};

inline int JointFreedom::GetDofTypes() const {
    if (!isKnown_ || isGuided_) return eDofType_All;
    int types = 0;
    for (int i = 0; i < nbDof_; ++i) {
        if (IsFree(i)) types |= 1 << static_cast<int>(dofs_[i]);
    }
    return types;
}
