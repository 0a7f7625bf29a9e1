#pragma once

#include <algorithm>
#include <cmath>

#include "Frame/VEQDynImplClass.h"
#include "Model/VEQDynWrench.h"

class VEQDynCollidable;
class VEQDynCollision;
class Simulation;

/// Something that ties two collidables together. It holds no reference on them.
class VEQDynCollidableRelation : public VEQDynImplClass {
public:
    VEQDynCollidable* GetCollidableA() const { return a_; }
    VEQDynCollidable* GetCollidableB() const { return b_; }
    /// Solver of the first collidable; null when that is missing or in none.
    Simulation* GetSolver() const;
    bool Involves(const VEQDynCollidable* c) const { return c && (c == a_ || c == b_); }

protected:
    VEQDynCollidableRelation(VEQMemAllocator& allocator, VEQDynCollidable* a, VEQDynCollidable* b)
        : VEQDynImplClass(allocator, false), a_(a), b_(b) {}

    VEQDynCollidable* a_;
    VEQDynCollidable* b_;
};

/// Who has asked for a row besides the joint itself, such as a controller of the host.
class VEQDynRowOwner {
public:
    /// Told in each step: the speed that an impulse of one makes of the row; 0: nothing can move it.
    virtual void NoteResponse(double /*response*/) {}
    /// What the row has done in the step: a force or a torque.
    virtual void StoreForce(double force) = 0;
    virtual double GetForce() const = 0;

protected:
    ~VEQDynRowOwner() = default;
};

/// One row of a constraint at velocity level: J · (vA, ωA, vB, ωB) + bias is driven to zero (or to one side of it) by
/// an impulse within bounds.
struct VEQDynConstraintRow {
    /// What the row is there for.
    enum class Role : char {
        eHolds,    ///< what the joint does not let its bodies do, whatever it takes
        eStops,    ///< the motion along the row ends when it has gone the way `room`
        eDrives,   ///< towards a speed, such as a motor or a belt, or to a place
        eRubs,     ///< friction
        eSprings,  ///< the motion is drawn to where the way `room` ends
        eTouches,  ///< keeps two surfaces apart
    };
    Role role;
    signed char side;       // +1 or −1: it pushes to that side only; 0: to both
    bool isForStep;         // what it asks holds for a single step, so that nobody can follow it through the motion
    bool isReached;         // of a stop: the motion is there, or gets there in the step
    bool isToPlace;         // of a drive: it goes as far as `room`
    bool isOfFormula;       // friction that a formula of the host tells; it counts among the forces on its bodies
    VEQDynRowOwner* owner;  // null: the joint

    double jacobian[12];  // A linear, A angular, B linear, B angular; zero for a body that cannot move
    double bias;
    double strength;  // the largest force; infinity where there is no bound
    double error;     // of the position, whose rate is J · v; put right after the bodies have moved
    double swerve;    // how far the error grows in the step besides, as far as known: the bodies move along curves
    /// Speed with which the row gives way to a force of one, as a spring or damper does; 0: not at all.
    double softness;
    /// Of a spring: what the bias gains by a speed of one at the beginning of the step.
    double ofStart;
    double room;
    double restitution;
    double stiffness, damping;  // of a spring, or of a stop that gives way; 0: a hard one

    double GetLeastForce() const { return side > 0 ? 0.0 : -strength; }
    double GetMostForce() const { return side < 0 ? 0.0 : strength; }

    /// Whether the row belongs to what ties the bodies together, so that everything else feels it.
    bool IsTie() const { return role == Role::eHolds || (role == Role::eSprings && side == 0); }
    bool IsStop() const { return role == Role::eStops; }
    bool IsHardStop() const { return IsStop() && stiffness == 0.0 && damping == 0.0; }
    /// How far a joint that is beyond its end stop still is when it has gone back as far as the row asks.
    double GetWayLeft() const { return std::max(side * room, 0.0) - std::abs(error); }
    /// Whether another row of the joint is there for the same, after the bodies have moved.
    bool IsSame(const VEQDynConstraintRow& moved) const;
};

inline bool VEQDynConstraintRow::IsSame(const VEQDynConstraintRow& moved) const {
    constexpr double similar = 0.5;
    if (role != moved.role || side != moved.side || owner != moved.owner) return false;
    const auto getPart = [](const VEQDynConstraintRow& row, int first) {  // one of the bodies may not move
        const double *onA = row.jacobian + first, *onB = onA + 6;
        return VEQTYV3Vector(onB[0] - onA[0], onB[1] - onA[1], onB[2] - onA[2]);
    };
    const bool slides = getPart(*this, 0) != VEQTYV3Vector();
    if (slides != (getPart(moved, 0) != VEQTYV3Vector())) return false;
    const VEQTYV3Vector former = getPart(*this, slides ? 0 : 3), now = getPart(moved, slides ? 0 : 3);
    return Dot(former, now) > similar * former.Norm() * now.Norm();
}

/// What holds bodies or pushes them, for the motion solvers: joints, drives to keyframes and contacts.
class VEQDynConstraint : public VEQDynCollidableRelation {
public:
    enum Kind { eJointKind = 0, eContactKind = 1, eKeyframeKind = 2 };

    bool IsConstraint() const override { return true; }

    /// Whether the relation transmits reactions that must be solved row by row. Plain contacts answer false.
    virtual bool HasReaction() const = 0;
    virtual Kind GetConstraintKind() const = 0;
    virtual VEQDynCollision* AsCollision() { return nullptr; }

    virtual bool IsBreakable() const { return false; }
    virtual bool IsBroken() const { return false; }
    /// Compares the reactions with the breaking thresholds; true when the constraint breaks now.
    virtual bool CheckBreak(const VEQDynWrench& /*onA*/, const VEQDynWrench& /*onB*/) { return false; }

    /// Makes every solve store the reaction wrenches.
    void SetReactionForceComputed(bool computed) { reactionRequested_ = computed; }
    bool IsReactionForceComputed() const { return reactionRequested_; }
    void GetReactionWrenches(VEQDynWrench& onA, VEQDynWrench& onB) const {
        onA = reactionOnA_;
        onB = reactionOnB_;
    }
    void SetReactionWrenches(const VEQDynWrench& onA, const VEQDynWrench& onB) {
        reactionOnA_ = onA;
        reactionOnB_ = onB;
    }

protected:
    VEQDynConstraint(VEQMemAllocator& allocator, VEQDynCollidable* a, VEQDynCollidable* b)
        : VEQDynCollidableRelation(allocator, a, b) {}

    /// Forgets the steps in which the constraint took part.
    void ForgetSteps() {
        reactionRequested_ = false;
        reactionOnA_ = reactionOnB_ = {};
    }

private:
    bool reactionRequested_ = false;
    VEQDynWrench reactionOnA_;
    VEQDynWrench reactionOnB_;
};
