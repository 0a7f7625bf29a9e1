#pragma once

#include <cmath>
#include <functional>

#include "Model/VEQDynWrench.h"
#include "Numerics/Integrators/VEQDynDAEIntegrator.h"
#include "Solvers/Dae/FollowedDrives.h"

class MotionOwner;
class TreeDynamics;
class TreeEquations;
struct VEQDynDAEDataModel;

inline bool operator==(const VEQDynWrench& a, const VEQDynWrench& b) {
    return a.force == b.force && a.torque == b.torque;
}

/// Who has the bodies and joints of an integrated mechanism.
class VEQDynDAESolverInterface {
public:
    virtual ~VEQDynDAESolverInterface() = default;
    /// Shows them as they are within the host's step, for whoever watches every step of the integrator.
    virtual void UpdateAfterStep(const VEQDynRRDataForIntegrator& state) = 0;
};

/// Moves a mechanism as exactly as the host has asked. The variables are its velocities and then its positions. The
/// solution goes on from step to step as long as nobody else changes the state or what acts.
///
/// End stops, motors and friction act exactly, too: where one of them begins to do something else the integration ends,
/// and another one starts from there.
///
/// A mechanism that is not stiff needs no matrix: its accelerations already hold the masses and the loops.
class MechanismIntegration final : private VEQDynDAEFunctionInterface, private VEQDynDAERootFunctionInterface {
public:
    using MechanismState = VEQDynRRDataForIntegrator;

    MechanismIntegration(TreeDynamics& dynamics, const TreeEquations& equations);

    /// Takes away what errors loops have gathered; null: there are no loops.
    std::function<void(MechanismState& state)> closeLoops;
    void SetSolverInterface(VEQDynDAESolverInterface& owner) { owner_ = &owner; }

    /// Takes the settings of who moves the mechanism, and tells him about failures.
    void Configure(MotionOwner& solver, double maxStep);

    /// Rates at which a body loses its speeds.
    struct Damping {
        double linear = 0.0, angular = 0.0;

        friend bool operator==(const Damping&, const Damping&) = default;
    };
    /// Force of the host that a link carries along; its torque about the centre of mass changes with the link.
    struct CarriedLoad {
        std::size_t link;
        VEQTYV3Vector arm;  // from the centre of mass, in the link's frame
        VEQDynWrench load;  // at the end of the arm
        bool isInLink;      // the load stands in the link's axes and turns with them, too

        friend bool operator==(const CarriedLoad&, const CarriedLoad&) = default;
    };
    struct Loads {
        std::vector<VEQDynWrench> loads;  // constant ones on the bodies
        std::vector<CarriedLoad> carriedLoads;
        std::vector<Damping> damping;  // of the links; empty: none

        friend bool operator==(const Loads&, const Loads&) = default;
    };
    /// What acts on the mechanism besides what its equations hold.
    struct Actions : Loads {
        std::vector<FollowedDrives::Drive> drives;
    };
    /// Moves the state by a time h. On failure it is where the solution has got to. `timeLeft`: until the host's step
    /// is over, of which this one may be a part.
    TYVDynDAEFlagEnum Advance(double h, double timeLeft, const Actions& actions, MechanismState& state);
    /// The state has been tidied up since, but is still the one that was reached.
    void Accept(const MechanismState& state) { memory_.left = state; }
    /// The solution cannot go on smoothly: something in the equations has changed.
    void ForgetHistory() { memory_.isStarted = false; }
    /// The mechanism has taken a step without it.
    void Skip() {
        ForgetHistory();
        nbResiduals_ = nbJacobians_ = 0;
    }

    /// Remembers how the integration stands, for a step that may be taken back.
    void Keep();
    void TakeBack();

    /// What the last step has ended with, and its work.
    TYVDynDAEFlagEnum GetFlag() const { return flag_; }
    unsigned GetNbResiduals() const { return nbResiduals_; }
    unsigned GetNbJacobians() const { return nbJacobians_; }
    /// With what they do at the end of the last step.
    const std::vector<FollowedDrives::Drive>& GetDrives() const { return memory_.drives; }
    /// Adds what damping and carried loads do at the state that the dynamics were asked for last: about the centres of
    /// mass, in world axes.
    static void AddChangingLoads(const TreeDynamics& dynamics, const Loads& changing, std::vector<VEQDynWrench>& loads);

    /// What a step leaves for the next one, besides the integrator's data.
    struct Memory {
        Loads actions;
        std::vector<FollowedDrives::Drive> drives;  // with what they do
        MechanismState left;
        bool isStarted = false;
        // How a stiff mechanism answers: derivatives of the accelerations, and the matrix made of them, column by
        // column
        bool isStiff = false;
        std::vector<double> byVelocity, byPosition, matrix;
    };
    const Memory& GetMemory() const { return memory_; }
    void Store(VEQDynDAEDataModel& model) const;
    /// Once it has been configured.
    void Restore(const Memory& memory, const VEQDynDAEDataModel& model);

private:
    using Values = std::vector<double>;

    int GetSize() const override;
    DAEOutcome ComputeResidual(double t, const State& state, Values& residual) override;
    DAEOutcome Factorize(double t, const State& state, double c, const Values& errors, bool hasFailed) override;
    bool IsBestFactorization() const override { return hasNewDerivatives_; }
    void Solve(double c, Values& residual) override;
    int GetNbRootFunctions() const override { return drives_.GetNbConditions(); }
    bool EvaluateRootFunctions(double t, const State& state, Values& values) override;

    void FindTolerances(double coarsest, Values& relative, Values& absolute) const;
    bool HasLeftItsWay(const MechanismState& state);
    void GoOnFrom(const Memory& memory, const VEQDynDAEIntegratorData& data);
    void Restart(const MechanismState& state);
    void WatchDrives();
    TYVDynDAEFlagEnum FollowTo(double end);
    void TakeDownDrives(double from);
    bool HasEndInSight(double end) const;
    bool Recover(TYVDynDAEFlagEnum flag);
    void Report(TYVDynDAEFlagEnum flag) const;
    void Warn(const char* text) const;
    void Tell(const char* what, TYVDynDAEFlagEnum flag) const;
    double GetSolverTime(double t) const;
    void ShowStep();
    void Load(double t, const State& state);
    void ComputeFreeAccelerations(const MechanismState& state, Values& accelerations);
    void ComputeAccelerations(const MechanismState& state, Values& accelerations);
    void ComputeDerivatives();

    TreeDynamics& dynamics_;
    const TreeEquations& equations_;
    MotionOwner* solver_ = nullptr;
    VEQDynDAESolverInterface* owner_ = nullptr;
    const bool hasLoops_;
    VEQDynDAEIntegrator integrator_;
    Values relative_, absolute_;  // tolerances
    Memory memory_, kept_;
    VEQDynDAEIntegratorData keptData_;
    FollowedDrives drives_;

    // This step
    double begin_ = 0.0, end_ = 0.0;  // own time
    double timeLeft_ = 0.0;           // of the step of the host, which may be longer
    TYVDynDAEFlagEnum flag_ = TYVDynDAEFlagSUCCESS;
    unsigned nbResiduals_ = 0, nbJacobians_ = 0;
    double shown_ = 0.0;  // when the last step has ended that somebody has seen
    // A step that has been given up got there; nobody tries it again before the host's step is over.
    struct {
        double time = 0.0, until = -HUGE_VAL;
        TYVDynDAEFlagEnum flag = TYVDynDAEFlagSUCCESS;
    } deadEnd_;

    // How the loops are closed (TYVDynDAEFormulationEnum): after failures in a simpler way, for a while.
    int chosenFormulation_ = TYVDynDAEFormulation_PositionVelocityCst;
    int formulation_ = TYVDynDAEFormulation_PositionVelocityCst;
    int nbFailures_ = 0;  // in this step
    int nbSolves_ = 0;    // since the integration started anew
    int nbSolvesToReturn_ = 1;

    bool hasNewDerivatives_ = false;
    bool areDerivativesOutdated_ = false;  // something has changed at once
    Dense::Factorisation factors_;         // of the matrix

    // Work space
    MechanismState at_, probe_;  // where the equations were evaluated
    State solution_, middle_;
    Values excess_;  // of the positions, before quaternions were made unit ones
    Values accelerations_, rates_, velocities_, way_, moved_;
    std::vector<VEQDynWrench> allLoads_;
};
