#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynObject.h>

class VEQDynSolverConfig;

/// Tolerances of a solver, and the settings of its integrator for differential-algebraic equations (DAE).
///
/// The tolerances of a variable are an absolute value and a share of the variable. The environment variable
/// `VEQDynOldTol`, set to anything, gives new configurations the defaults of former versions.
class TYVDynSolverConfig final : public TYVDynObject {
public:
    using Implementation = VEQDynSolverConfig;
    TYVDynSolverConfig(VEQDynSolverConfig& implementation, TYVDynFactory& factory);

    void ScaleDistance(double factor) override;

    virtual VEQDynSolverConfig* GetTYVDynSolverConfigImpl() const;

    /// Of joints: how far they may gape (0.001) and turn out of line (1e-9 radians).
    virtual double GetAngularTolerance() const;
    virtual double GetLinearTolerance() const;
    virtual void SetAngularTolerance(double tolerance);
    virtual void SetLinearTolerance(double tolerance);

    // Of the variables of the DAE integrator. `TYVDyn_DASSL` goes by those of positions and velocities, which are the
    // degrees of freedom and their rates. An error of a millionth, of a value or of the mechanism's size, is the
    // largest that it makes in a step, however much it may: vibrations would grow otherwise. Those of constraints and
    // multipliers are kept for the host: loops close to the last digits, and forces follow from the motion.

    virtual void SetTranslationPositionTolerances(double absolute, double relative);
    virtual void GetTranslationPositionTolerances(double& absolute, double& relative) const;
    virtual void SetRotationPositionTolerances(double absolute, double relative);
    virtual void GetRotationPositionTolerances(double& absolute, double& relative) const;
    virtual void SetTranslationVelocityTolerances(double absolute, double relative);
    virtual void GetTranslationVelocityTolerances(double& absolute, double& relative) const;
    virtual void SetRotationVelocityTolerances(double absolute, double relative);
    virtual void GetRotationVelocityTolerances(double& absolute, double& relative) const;
    virtual void SetConstraintTolerances(double absolute, double relative);
    virtual void GetConstraintTolerances(double& absolute, double& relative) const;
    virtual void SetTranslationMultiplierTolerances(double absolute, double relative);
    virtual void GetTranslationMultiplierTolerances(double& absolute, double& relative) const;
    virtual void SetRotationMultiplierTolerances(double absolute, double relative);
    virtual void GetRotationMultiplierTolerances(double& absolute, double& relative) const;
    virtual void SetLinearMultiplierTolerances(double absolute, double relative);
    virtual void GetLinearMultiplierTolerances(double& absolute, double& relative) const;

    /// Kept for the host.
    virtual void SetDAEParameterA(double value);
    virtual double GetDAEParameterA() const;
    /// Highest order of the integrator, from 1 to 5; values outside are moved to the next one inside.
    virtual void SetDAEMaxOrder(int order);
    virtual int GetDAEMaxOrder() const;
    /// Kept for the host, too.
    virtual void SetSamplingMode(int mode);
    virtual int GetSamplingMode() const;
    /// Seconds. In joint coordinates one call of `Simulate` goes on for a sampling step, in as many steps as it takes,
    /// whether they vary or not. `TYVDyn_DASSL` ends the run at the duration: later steps fail. A sampling step of 0
    /// takes both back. Sets the sampling mode to 2.
    virtual void SetDurationAndSampling(double duration, double samplingStep);
    /// False, with the outputs left alone, when there is no sampling step.
    virtual bool GetDurationAndSampling(double& duration, double& samplingStep) const;
    /// Whether loops are closed by their speeds, their places or both, as at first; where the integrator gets stuck, it
    /// goes on with less. Mechanisms without loops know no difference.
    virtual void SetDAEFormulation(TYVDynDAEFormulationEnum formulation);
    virtual TYVDynDAEFormulationEnum GetDAEFormulation() const;
    /// Upper bound of the steps of `TYVDyn_DASSL` where no sampling step is set, in seconds (0.01); 0 or less: none.
    virtual void SetDAEParameterB(double value);
    virtual double GetDAEParameterB() const;
    /// Makes the solver check the joint tolerances after every step, and report joints that exceed them.
    virtual void SetDAEOptionFlag(bool checkJoints);
    virtual bool GetDAEOptionFlag() const;

    /// How deep bodies may sink into each other (0.01) where no rule says otherwise; joint coordinates report more.
    virtual void SetMaxPenetrationDepth(double depth);
    virtual double GetMaxPenetrationDepth() const;

    /// Has no effect but on `IsMKLForced`: the library solves all systems by itself. There is no way back.
    virtual void ForceMKL();
    virtual bool IsMKLForced() const;
};
