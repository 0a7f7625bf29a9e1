#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "Solvers/Mechanisms/ActingRows.h"
#include "Solvers/Mechanisms/ContactsOnWay.h"
#include "Solvers/Mechanisms/DeadCentres.h"
#include "Solvers/Mechanisms/MechanismTension.h"

/// Closes the joints of an island where its bodies stand, by Newton's method.
///
/// Those that are open before the step close without speed (`CloseGaps`). While the bodies go their ways, joints hold
/// them there (`Glide`): what that takes (`correctionImpulses_`, and `correction` of the bodies) belongs to the speeds,
/// too. Contacts push meanwhile as well.
class JointClosing : public ActingRows, protected DeadCentres {
protected:
    using Loads = ActingRows::Loads;

    ~JointClosing() = default;

    /// Finds out what the joints ask, for bodies as heavy as they are.
    void MeasureJoints(double h);
    void FactorizeJoints(double h);
    /// Largest error of the joints before the step.
    double MeasureGap() const;
    double MeasureGap(const Link& link) const;

    /// Closes joints that are open before the step, such as one whose body the host has moved. They do so first, or the
    /// bodies would have to swing about each other while they are apart. Where the host has just left them so, they may
    /// lie the wrong way round. Returns the largest error left.
    double CloseGaps(double h, bool areNews = false);
    /// The bodies go a way besides (`way`), without speed, and their joints close there. What that has taken apart
    /// comes no nearer than it was. Where joints would stay open, nobody goes.
    void GoBesides(double h);
    /// The bodies go their ways, on which the joints hold them. False: they did not close. Where that is because bodies
    /// whip round, it may end early.
    bool Glide(double h, bool mayEndEarly);
    /// Whether the joints had nothing to correct.
    bool HaveKeptWay() const {
        return std::ranges::all_of(correctionImpulses_, [](double impulse) { return impulse == 0.0; });
    }
    /// The next part of the way begins, and springs push where they stand now.
    void ForeseeNothing();

    /// Finds the errors of the rows where the bodies stand now, less those that were there before the step. Returns the
    /// largest one. The rows themselves are renewed as well, if wanted.
    double MeasureErrors(bool renewRows = false);
    double SumErrors(const Values& errors) const;
    /// Adds to the ways of the bodies what takes back `errors_`: six numbers a body, as impulses change them. Returns
    /// what the rows carry for it.
    const Values& SolveWays(const Mechanism& part, Values& ways);
    /// Takes from them what the joints do not allow, likewise.
    const Values& HoldWays(const Mechanism& part, Values& ways);
    /// Sets the ways of the bodies. Where they would turn too far, as when a long chain whips round, they only go the
    /// share that is returned.
    double PlanWays(const Values& ways);
    /// This share of what has held the joints on the way belongs to the impulses of the step.
    void KeepImpulses(double share);
    /// Lists what joints do to their bodies by these impulses.
    void ListPulls(const Values& impulses);

    bool swingsFreely_ = false;                  // weight alone drives the bodies, or they get to elastic stops
    bool swingsOnSprings_ = false;               // on those along its joints, which close no loops
    bool areTouched_ = false;                    // some of the bodies, by others or by each other
    bool areMomentaKept_ = false;                // joints have pushed only where the bodies stood before their way
    bool hasStraightened_ = false;               // a rope between posts has become straight on the way, which stops it
    Values errors_;                              // of the rows: where the bodies stand, or of their speeds
    ContactsOnWay contactsOnWay_;                // those of `touching_`, in that order
    std::vector<MechanismTension::Pull> pulls_;  // of the links: in the whole step, or what has closed them so far

private:
    static constexpr double mostLeftOpen = 0.1 * mostMisfit;  // by a step

    void FindMisfits();
    void TakeAlongErrors(const Link& link, double h);
    void HoldRopes();
    /// Whether an error of a row is only that with which joints fit each other. Others hold what the row would.
    bool Misfits(std::size_t hardRow, double error) const { return std::abs(error) < misfits_[hardRow]; }

    double CloseFromBeside(double h, double left);
    void StandAsAnchored();
    void ForeseeWays(double h);
    static constexpr double firstCaution = 1e-6;
    /// The rows have been factorised with this caution.
    double CloseJoints(double h, double tolerance, bool mayEndEarly, double caution = 0.0);
    void BeginClosing();
    double MeasureErrorsAnew();
    void TakeBackErrors(double h);
    void GoWays(double sign, double h);
    bool HaveRopesStraightened(double h);
    void StopRopes();

    void GiveRoom(double h);

    bool isHolding_ = false;     // closing joints counts for the velocities
    bool isBeside_ = false;      // they close from beside where they could not
    Values formerErrors_;        // before the step
    Values formerPassErrors_;    // before the last pass
    Values foreseenWays_;        // of rows that give way
    Values misfits_;             // errors of rows below that say nothing; 0: the row counts
    Values formerMisfits_;       // such errors before the step
    Values overlooked_;          // and how they have grown since
    Values wayBends_;            // errors that come from how ways bend
    Values ways_, wayImpulses_;  // of the bodies in a pass, and what the rows carry for it
    Values correctionImpulses_;  // that they carry in all passes
};
