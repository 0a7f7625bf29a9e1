#pragma once

#include <array>
#include <functional>
#include <span>
#include <vector>

#include "Solvers/Mechanisms/MechanismBody.h"

class VEQDynElasticJoint;

/// The load of a beam turns with the bodies that it bends or pulls. A step in which it keeps its direction does not see
/// that, and throws light bodies about on a bent rod or a taut wire. So what that changes within the step pushes the
/// bodies, too, by how their speeds change: for a quarter of how much farther they get than in the step before, which
/// is stable at any stiffness and takes no energy (N. Newmark, 1959), or so that what is too fast for the step comes to
/// rest (`stiffSharesOfChange`).
///
/// With S how the joints let bodies answer to impulses, and T what their ways change of the loads, the motion w that
/// has been found without that grows by x = −S T (w + x). Both are symmetric, so that takes few rounds of the method of
/// conjugate gradients (M. Hestenes, E. Stiefel, 1952).
class TurningBeams {
public:
    using Values = std::vector<double>;  // six for each body, as impulses change them
    /// Lets the joints answer to impulses, in place.
    using Answer = std::function<void(Values&)>;

    void Clear() { beams_.clear(); }
    /// Between two bodies, given by their numbers; −1: it does not move.
    void Add(VEQDynElasticJoint& beam, int a, int b);
    /// Takes what the impulses of the step have changed, and finds what the beams push besides. False: nobody would
    /// notice.
    bool FindPushes(std::span<const MechanismBody> bodies, double h, const Answer& answer, const Values& changes);
    const Values& GetPushes() const { return pushes_; }
    /// Once the bodies have gone their ways.
    void TellEnergies(std::span<const MechanismBody> bodies, double h) const;

private:
    struct Turning {
        VEQDynElasticJoint* joint;
        std::array<int, 2> ends;
        std::array<double, 144> stiffness;
    };
    /// Of its ends: six numbers each, as in all that follows.
    template <class GetMotion>
    static std::array<double, 12> ReadMotions(const Turning& beam, const GetMotion& getMotion);
    static std::array<double, 12> ComputeLoads(const Turning& beam, const std::array<double, 12>& motions);
    /// Twice what the turning of its load stores.
    template <class GetMotion>
    static double MeasureEnergy(const Turning& beam, const GetMotion& getMotion);
    /// For what swings by this (h ω)².
    void ChooseShares(double square);
    template <class GetMotion>
    void AddPushes(std::span<const MechanismBody> bodies, double factor, const GetMotion& getMotion,
                   Values& pushes) const;

    std::vector<Turning> beams_;
    double share_ = 0.25, formerShare_ = 0.0;                  // of the changes of speed, now and in the last step
    Values pushes_, growth_;                                   // x
    Values rest_, answer_, direction_, ofDirection_, pushed_;  // work space
};
