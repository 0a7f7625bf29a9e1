#pragma once

#include <utility>
#include <vector>

#include "Joint/DofLaws.h"
#include "Support/VEQTYV3Vector.h"

/// Plan of the elementary joints that a geometric joint is made of, with the massless bodies between them: where each
/// of them stands in the world at the moment, and along which axis. It is written as one goes from body to body:
///
///     JointChain(JointChain::eBodyB).Slide(p, u).Slide(p, w).Swivel(p).End(JointChain::eBodyA)
class JointChain {
public:
    /// The bodies that the chain joins; massless ones count from 0.
    enum Node : int { eBodyA = -1, eBodyB = -2, eReferenceBody = -3 };

    struct Step {
        TYVDynJointTypeEnum type;
        int from, to;
        VEQTYV3Point anchor;
        VEQTYV3Vector axis;  // none for a ball joint
        VEQDynDofLimit upperLimit{};
        double mostBend = 0.0;  // of a turn, from where it is planned until it has to be planned anew; 0: any

        bool IsLike(const Step& other) const { return type == other.type && from == other.from && to == other.to; }
    };

    explicit JointChain(int start) : last_(start) {}

    JointChain& Turn(const VEQTYV3Point& anchor, const VEQTYV3Vector& axis) { return Add(eHinge, anchor, axis); }
    /// A turn between two others that would line up after a right angle, and then leave one freedom less. It is planned
    /// anew far from there, also after a long step.
    JointChain& Bend(const VEQTYV3Point& anchor, const VEQTYV3Vector& axis, double most = 0.4) {
        Turn(anchor, axis).steps.back().mostBend = most;
        return *this;
    }
    JointChain& Slide(const VEQTYV3Point& anchor, const VEQTYV3Vector& axis) { return Add(eSlider, anchor, axis); }
    JointChain& TurnAndSlide(const VEQTYV3Point& anchor, const VEQTYV3Vector& axis) {
        return Add(eCylindrical, anchor, axis);
    }
    /// In all directions.
    JointChain& Swivel(const VEQTYV3Point& anchor) { return Add(ePointToPoint, anchor, {}); }
    /// How far the last joint goes, from where it stands.
    JointChain& UpTo(double value) {
        steps.back().upperLimit.Set(value, 0.0);
        return *this;
    }
    /// The last joint comes before the one before it, as the degrees of freedom count.
    JointChain& CountLastFirst() {
        std::swap(steps.back(), steps[steps.size() - 2]);
        return *this;
    }
    /// Goes on from a body that has been reached before.
    JointChain& From(int body) {
        last_ = body;
        return *this;
    }
    /// The body that has been reached.
    int GetLast() const { return last_; }
    /// The first degree of freedom of one joint changes as that of another one; they count from 0.
    JointChain& Tie(int first, int second) {
        ties.emplace_back(first, second);
        return *this;
    }
    /// The last joint ends on this body.
    JointChain& End(int body) {
        steps.back().to = last_ = body;
        --nbMasslessBodies;
        return *this;
    }

    std::vector<Step> steps;
    std::vector<std::pair<int, int>> ties;
    int nbMasslessBodies = 0;

private:
    JointChain& Add(TYVDynJointTypeEnum type, const VEQTYV3Point& anchor, const VEQTYV3Vector& axis) {
        steps.push_back({type, last_, nbMasslessBodies, anchor, axis});
        last_ = nbMasslessBodies++;
        return *this;
    }

    int last_;
};
