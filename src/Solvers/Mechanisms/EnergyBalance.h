#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Joint/JointLoads.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/Momentum.h"

class VEQDynMSSimuIsland;
class VEQDynForce;
class VEQDynSpringBase;

/// Sees to it that a step makes no energy out of nothing. The loads of a step are found for how the bodies stand when
/// it begins. Where these whirl about on springs, or joints that contradict each other are pulled together, they would
/// throw everything away: such a step is taken in parts and, where that is no help, ends more slowly.
class EnergyBalance {
public:
    /// What moves with an island without being listed there.
    struct Others {
        std::vector<VEQDynPhysical*> bodies;     // that have left the world, but not their mechanism
        std::vector<VEQDynSpringBase*> springs;  // whose loads are not solved with the joints
        bool hasFormulas = false;                // of the host, by which loads may begin within the step
        bool mayGoBack = false;                  // the step may be taken back once it is over (`GoBack`)
    };
    /// By how much of a step, or of a part of it, speeds lag behind places: where bodies go by their speeds at its end,
    /// these belong to its middle.
    explicit EnergyBalance(double lag) : lagOfSpeeds_(lag) {}
    /// Takes the island on by a time h. `advance(h)` does so for a step or a part of it, and tells by `AddWork` what
    /// has pushed the bodies; `takeBack()` is called once they are where they were.
    /// Returns whether the bodies have been slowed down at the end.
    template <class Advance, class TakeBack>
    bool Keep(const VEQDynMSSimuIsland& island, const Others& others, double h, Advance advance, TakeBack takeBack) {
        return Keep(island, others, h, std::function<void(double)>(std::ref(advance)),
                    std::function<void()>(std::ref(takeBack)));
    }
    /// Puts an island back to where that step has begun.
    void GoBack(double h) {
        nbParts_ = 1;
        BeginAgain(h);
    }
    /// Whether the bodies have got so much energy that it matters where it comes from.
    bool HaveGained() const;
    /// An impulse along a row of a joint has acted in the step, or in a part of it.
    void AddWork(const VEQDynConstraint& joint, const VEQDynConstraintRow& row, double impulse);
    /// The step has not gone as it was solved, but would in so many parts.
    void AskForParts(double nbParts) {
        nbPartsAsked_ = std::max(nbPartsAsked_, static_cast<int>(std::ceil(std::min<double>(mostParts, nbParts))));
    }

    /// Elastic end stops have thrown something back, which must not add to the energy each time. What has been thrown
    /// past other stops wants parts: where speeds lag behind because it is beyond them, otherwise where its energy
    /// matters.
    void NoteRebound(double energyPast) {
        if (energyPast > (lagOfSpeeds_ > 0.0 ? 0.0 : slight * ofBodies_)) AskForParts(2.0);
        hasRebounds_ = true;
        mostLeft_ = std::min(mostLeft_, swingsFreely_ ? slight : negligible);
    }
    /// Nothing but weight drives the bodies, and their speeds belong to the middle of each part, none of which should
    /// be longer than that: then errors come and go with the speeds, and are small.
    void NoteFreeSwing(double h, double longestPart, bool hasLoops);
    /// The step will be taken in parts, so there is no need to take it as a whole first.
    bool WillDivide() const { return mayDivide_ && nbParts_ == 1 && nbPartsAsked_ > 1; }

private:
    static constexpr int mostParts = 32;  // of a step
    // Shares of the energy that was there
    static constexpr double noticeable = 0.5;  // more than the errors that come and go while something swings
    static constexpr double slight = 0.01;     // would show where it happens again and again
    static constexpr double negligible = 1e-5;
    static constexpr double rounding = 1e-9;

    bool Keep(const VEQDynMSSimuIsland& island, const Others& others, double h,
              const std::function<void(double)>& advance, const std::function<void()>& takeBack);
    void Begin(const VEQDynMSSimuIsland& island, const Others& others, double h);
    VEQDynWrench GetOuterLoad(const VEQDynPhysical& body) const;
    bool Divide(int nbParts);
    int PlanParts();
    void TakeParts(double h, const std::function<void(double)>& advance, const std::function<void()>& takeBack);
    bool SlowDown(double h);
    double MeasurePulls(double h, bool isOver) const;
    double MeasurePullsAtRest() const;
    bool KeepSumOfSteps(double h);
    bool CanLengthen(double part, double h) const;
    /// Whether what swings freely has a sum that its steps keep: its speeds belong to where it stands. Those of loops
    /// are put right in each step.
    bool KeepsSum() const { return swingsFreely_ && !areLoops_ && !starts_.empty() && starts_.front().lead.time > 0.0; }
    void MeasureGain(double h);
    bool HaveGivenTooMuch(double h);
    bool IsRest(double kinetic) const;
    double MeasureFall(double h) const;
    double MeasureGifts(double h) const;
    int CountParts(double h) const;
    void BeginParts(double h);
    void BeginAgain(double h);
    void EndPart(double share);
    template <class Visit>
    void ForEachTie(const Visit& visit) const;
    bool IsHeld() const;
    Momentum MeasureMomentum() const;
    void ScaleMotion() const;
    void End(double h);
    double MeasureBodies() const;
    double MeasureFormerMotion() const;
    void FindTumbling();
    double MeasureTumbling() const;
    double MeasureSprings(bool isOver = true) const;
    void AddWorkOfContacts(double h);

    const double lagOfSpeeds_;
    const VEQDynMSSimuIsland* island_ = nullptr;
    std::vector<VEQDynPhysical*> bodies_;
    std::vector<const VEQDynSpringBase*> springs_;
    std::unordered_map<const VEQDynForce*, VEQDynWrench> actuators_;  // what the host does at the ends of springs
    struct Turn {
        const VEQDynSpringBase* spring;
        double start;
    };
    std::vector<Turn> turns_;                        // in any direction, on which springs push along a part
    std::vector<const VEQDynSpringBase*> tumbling_;  // whose axis turns, too, when their bodies do
    std::vector<VEQDynPhysical::Motion> starts_;     // of the bodies; empty: the step cannot be taken back
    JointLoads loads_;                               // in its parts
    int nbParts_ = 1;                                // of the step
    int nbPartsForeseen_ = 1, nbPartsAsked_ = 1;     // at least, before it and in its last trial
    double gain_ = 0.0;                              // share of the energy by which it has grown in that
    double formerGain_ = HUGE_VAL;                   // in half as many parts
    bool isKnown_ = false, mayDivide_ = false;
    bool knowsAllSprings_ = false;          // those that push by plain forces, too
    bool isEnergyKnown_ = false;            // of all springs, so that any gain is one
    double mostGain_ = noticeable;          // that a whole step may make
    double mostLeft_ = noticeable;          // that may be left in the end
    bool hasRebounds_ = false;              // from elastic end stops
    bool mayGive_ = false;                  // by contacts, to others than joints tie to it
    bool swingsFreely_ = false;             // weight alone drives the bodies
    bool areLoops_ = false;                 // likewise: some joints close loops
    double formerPart_ = 0.0;               // likewise: length of the last step, or of its parts
    double lag_ = 0.0;                      // since when the bodies have been as fast as they are
    double ofSprings_ = 0.0;                // before the step
    double ofBodies_ = 0.0;                 // likewise
    std::vector<char> tumbles_;             // by body: it moves with what tumbles on springs
    double ofTumbling_ = 0.0;               // before the step
    bool areOthersFaster_ = false;          // so the sum of all tells little of what tumbles
    double length_ = 0.0;                   // of the step, or of its part
    double work_ = 0.0;                     // done by motors and the like
    double braked_ = 0.0;                   // energy that they have taken
    double kinetic_ = 0.0, allowed_ = 0.0;  // after the step
    double inPlay_ = 0.0;                   // in it, at most
    double growthOfLoads_ = 1.0;            // at most, in the step
    double ofLoads_ = 0.0;                  // work that they have done, less the most that they could have
};
