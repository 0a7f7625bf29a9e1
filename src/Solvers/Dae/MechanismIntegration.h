#pragma once

#include <cmath>
#include <functional>
#include <string>

#include "Model/VEQDynWrench.h"
#include "Solvers/Dae/VEQDynDAEIntegrator.h"
#include "Solvers/Dae/FollowedDrives.h"
#include "Solvers/Dae/IntegrationTrace.h"
#include "Solvers/JointCoordinates/VEQDynRRDataForIntegrator.h"
#include "Support/WaitingMessages.h"

class TreeDynamics;
class TreeEquations;
class VEQDynSolverConfig;
struct VEQDynDAEDataModel;

/// Moves a mechanism as exactly as the host has asked. The variables are its velocities and then its positions. The
/// solution goes on from step to step as long as nobody else changes the state or what acts.
///
/// End stops, motors and friction act exactly, too: where one of them begins to do something else the integration ends,
/// and another one starts from there.
///
/// A mechanism that is not stiff needs no matrix: its accelerations already hold the masses and the loops.
class MechanismIntegration final : private VEQDynDAEFunctionInterface,
                                   private VEQDynDAERootFunctionInterface,
                                   private VEQDynDAESolverInterface {
public:
    /// Somebody who wants to follow the steps of the integration; times are those of the solver.
    class Observer {
    public:
        virtual ~Observer() = default;
        virtual void BeginStep(double time) = 0;
        virtual void EndStep(double time, const VEQDynRRDataForIntegrator& state) = 0;
    };
    /// Null: nobody.
    void SetObserver(Observer* observer) {
        observer_ = observer;
        integrator_.SetSolverInterface(observer ? this : nullptr);
    }

    MechanismIntegration(TreeDynamics& dynamics, const TreeEquations& equations);

    /// Takes away what errors loops have gathered; null: there are no loops.
    std::function<void(VEQDynRRDataForIntegrator& state)> closeLoops;

    /// Hears why the integrator cannot go on; null: nobody does.
    std::function<void(const std::string& text)> report;

    /// Null: the settings of a new configuration. A step may be as long as `maxStep`.
    void Configure(const VEQDynSolverConfig* configuration, double maxStep);
    /// How messages name the host's step, and the time at which it begins.
    void SetFrame(unsigned frame, double time) {
        frame_ = frame;
        frameTime_ = time;
    }

    /// What it is asked for, to the file that the host may want.
    void WriteProblem(double minStep, double maxStep) {
        problem_.minStep = minStep;
        problem_.maxStep = maxStep;
        WaitingMessages::TellInTurn([problem = problem_] { problem.WriteToFile(); });
    }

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

        friend bool operator==(const CarriedLoad& a, const CarriedLoad& b) {
            return a.link == b.link && a.arm == b.arm && a.load.force == b.load.force &&
                   a.load.torque == b.load.torque && a.isInLink == b.isInLink;
        }
    };
    /// What acts on the mechanism besides what its equations hold.
    struct Actions {
        std::vector<VEQDynWrench> loads;  // constant ones on the bodies
        std::vector<CarriedLoad> carriedLoads;
        std::vector<Damping> damping;  // of the links; empty: none
        std::vector<FollowedDrives::Drive> drives;
    };
    /// Moves the state by a time h. On failure it is where the solution has got to. `timeLeft`: until the host's step
    /// is over, of which this one may be a part.
    TYVDynDAEFlagEnum Advance(double h, double timeLeft, const Actions& actions, VEQDynRRDataForIntegrator& state);
    /// The state has been tidied up since, but is still the one that was reached.
    void Accept(const VEQDynRRDataForIntegrator& state);

    /// The solution cannot go on smoothly: something in the equations has changed.
    void ForgetHistory() { isStarted_ = false; }
    /// The mechanism has taken a step without it.
    void Skip() {
        ForgetHistory();
        nbResiduals_ = nbJacobians_ = 0;
    }

    /// What the last step has ended with.
    TYVDynDAEFlagEnum GetFlag() const { return flag_; }

    /// Remembers how the integration stands, for a step that may be taken back.
    void Keep();
    void TakeBack();

    /// With what they do at the end of the last step.
    const std::vector<FollowedDrives::Drive>& GetDrives() const { return drives_.Get(); }
    /// Adds what damping and carried loads do at the state that the equations were asked for last: about the centres of
    /// mass, in world axes.
    void AddChangingLoads(std::vector<VEQDynWrench>& loads) const;
    static void AddCarriedLoads(const TreeEquations& equations, const std::vector<CarriedLoad>& carriedLoads,
                                std::vector<VEQDynWrench>& loads);

    const VEQDynDAEIntegratorData& GetData() const { return integrator_.GetData(); }
    /// Work of the last step.
    unsigned GetNbResiduals() const { return nbResiduals_; }
    unsigned GetNbJacobians() const { return nbJacobians_; }

    /// What a step leaves for the next one, besides the integrator's data.
    struct Memory {
        Actions actions;  // whose drives do not count
        std::vector<FollowedDrives::Drive> drives;
        VEQDynRRDataForIntegrator left;
        bool isStarted = false;
        bool isStiff = false;
        std::vector<double> byVelocity, byPosition, matrix;
    };
    Memory GetMemory() const {
        return {actions_, drives_.Get(), left_, isStarted_, isStiff_, byVelocity_, byPosition_, matrix_};
    }
    void Store(VEQDynDAEDataModel& model) const;
    /// Once it has been configured.
    void SetMemory(const Memory& memory, const VEQDynDAEDataModel& model);

private:
    using Values = std::vector<double>;

    int GetSize() const override;
    DAEOutcome ComputeResidual(double t, const State& state, Values& residual) override;
    DAEOutcome Factorize(double t, const State& state, double c, const Values& errors, bool hasFailed) override;
    bool IsBestFactorization() const override { return hasNewDerivatives_; }
    void Solve(double c, Values& residual) override;
    int GetNbRootFunctions() const override { return drives_.GetNbConditions(); }
    bool EvaluateRootFunctions(double t, const State& state, Values& values) override;
    void BeginStep(double t) override { observer_->BeginStep(GetSolverTime(t)); }
    void UpdateAfterStep(double t, double h, const State& state) override;
    double GetSolverTime(double t) const { return frameTime_ + t - begin_; }

    bool HasLeftItsWay(const VEQDynRRDataForIntegrator& state);
    void Restart(const VEQDynRRDataForIntegrator& state);
    bool RestartFromSolution();
    void MeasureDrives(double time);
    void MeetDrives();
    void WatchDrives();
    TYVDynDAEFlagEnum FollowTo(double end);
    bool HasEndInSight(double time, double end) const;
    bool Recover(TYVDynDAEFlagEnum flag);
    void Report(TYVDynDAEFlagEnum flag) const;
    void Tell(const char* what, TYVDynDAEFlagEnum flag) const;
    void ChooseFormulation(int formulation);
    void Load(const State& state);
    void ComputeFreeAccelerations(const VEQDynRRDataForIntegrator& state, Values& accelerations);
    void ComputeAccelerations(const VEQDynRRDataForIntegrator& state, Values& accelerations);
    void ComputeDerivatives();

    TreeDynamics& dynamics_;
    const TreeEquations& equations_;
    VEQDynDAEIntegrator integrator_;
    bool hasLoops_;
    IntegrationProblem problem_;
    Values relative_, absolute_;  // tolerances that are kept
    Values resolution_;           // of the positions
    Observer* observer_ = nullptr;
    unsigned frame_ = 0;
    double frameTime_ = 0.0;

    Actions actions_;
    FollowedDrives drives_;
    std::vector<VEQDynWrench> allLoads_;
    double begin_ = 0.0;              // own time of the step's beginning
    VEQDynRRDataForIntegrator left_;  // as the last step left it
    bool isStarted_ = false;
    TYVDynDAEFlagEnum flag_ = TYVDynDAEFlagSUCCESS;

    // How the loops are closed (TYVDynDAEFormulationEnum): after failures in a simpler way, for a while.
    int chosenFormulation_ = TYVDynDAEFormulation_PositionVelocityCst;
    int formulation_ = TYVDynDAEFormulation_PositionVelocityCst;
    bool closesPositions_ = true, closesVelocities_ = true;
    int nbFailures_ = 0;  // in this step
    int nbSolves_ = 0;    // since the integration started anew
    int nbSolvesToReturn_ = 1;

    // So many steps are always tried; in this step of the host, and of the integration before it
    static constexpr int nbFirstSteps = 2000;
    int nbSteps_ = 0, nbFormerSteps_ = 0;
    // A step that has been given up got there; nobody tries it again before the host's step is over.
    double stuckAt_ = 0.0, stuckUntil_ = -HUGE_VAL;
    TYVDynDAEFlagEnum stuckFlag_ = TYVDynDAEFlagSUCCESS;

    struct Course {
        VEQDynDAEIntegratorData data;
        Actions actions;
        std::vector<FollowedDrives::Drive> drives;
        VEQDynRRDataForIntegrator left;
        bool isStarted = false;
    };
    Course kept_;

    VEQDynRRDataForIntegrator at_;  // where the equations were evaluated
    State start_;
    Values lengths_;  // of its quaternions, before they were made unit ones
    Values accelerations_, rates_, velocities_, way_, turn_;
    unsigned nbResiduals_ = 0, nbJacobians_ = 0;

    // For stiff mechanisms: derivatives of the accelerations, column by column
    bool isStiff_ = false;
    bool hasNewDerivatives_ = false;
    bool areDerivativesOutdated_ = false;  // something has changed at once
    Values byVelocity_, byPosition_, matrix_, moved_;
    VEQDynRRDataForIntegrator probe_;
    Dense::Factorisation factors_;
};
