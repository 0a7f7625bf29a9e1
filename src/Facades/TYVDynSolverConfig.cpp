/*
 * Holds the solver tolerances and DAE integrator settings that a host can tune, stored in a
 * VEQDynSolverConfig. The host speaks in its own length units while the stored values are in the
 * solver's, so setters of length-based values scale on the way in and their getters undo it on the
 * way out. Angular and relative values pass unscaled. The tolerance setters test their numbers
 * first and leave the stored value alone when one is refused. ScaleDistance moves values already
 * stored to another scale.
 */
#include <TYVDynamics/TYVDynSolverConfig.h>

#include <algorithm>
#include <cstdlib>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Solvers/VEQDynSolverConfig.h"
#include "Support/EnvironmentVariables.h"

using Tolerance = VEQDynSolverConfig::Tolerance;

TYVDynSolverConfig* TYVDynFactory::CreateSolverConfig(int* error) {
    Refuse(error, TYVDynCreateError_None);
    return Create<TYVDynSolverConfig>(allocator_);
}

// The defaults are written in host units and scaled once at the end, so a new length default
// belongs before the ScaleDistance call. Settings not assigned here, such as the DAE parameters
// and the sampling mode, keep what VEQDynSolverConfig gives them.
TYVDynSolverConfig::TYVDynSolverConfig(VEQDynSolverConfig& config, TYVDynFactory& factory)
    : TYVDynObject(factory, config) {
    // Only the presence of the variable counts, so a value of 0 also selects the old tolerances.
    // It is read for each new config and does not affect configs that already exist.
    const bool isOld = std::getenv(Listed("VEQDynOldTol")) != nullptr;
    config.linearTolerance = 0.001;
    config.angularTolerance = 1e-9;
    config.maxPenetrationDepth = 0.01;
    // The choice covers the position, velocity and acceleration tolerances only. For translation
    // positions the old pair is 0.001 absolute with no relative part, the other 0.01 absolute with
    // 1e-7 relative.
    config.translationPosition = isOld ? Tolerance{0.001, 0.0} : Tolerance{0.01, 1e-7};
    config.translationVelocity = isOld ? Tolerance{0.01, 0.01} : Tolerance{0.1, 0.01};
    config.translationAcceleration = isOld ? Tolerance{0.1, 0.01} : Tolerance{1.0, 0.01};
    config.constraint = {1e5, 0.0};
    config.rotationPosition = isOld ? Tolerance{0.001, 0.0} : Tolerance{1e-5, 1e-7};
    config.rotationVelocity = isOld ? Tolerance{0.01, 0.01} : Tolerance{1e-4, 0.01};
    config.rotationAcceleration = isOld ? Tolerance{0.1, 0.01} : Tolerance{0.001, 0.01};
    config.translationMultiplier = {1e5, 0.0};
    config.rotationMultiplier = {1e-5, 1e-7};
    config.linearMultiplier = {1e-4, 1e-5};
    // So far in the host's units.
    TYVDynSolverConfig::ScaleDistance(factory.GetScaleDistance());
}

// Const methods get a mutable config too, which lets getters and setters share this accessor. The
// cast is unchecked and relies on the constructor having handed a VEQDynSolverConfig to the base
// class.
VEQDynSolverConfig* TYVDynSolverConfig::GetTYVDynSolverConfigImpl() const {
    return static_cast<VEQDynSolverConfig*>(GetImplementation());
}

// The factor multiplies what is stored, so it is the ratio of the new scale to the old one, not
// the scale itself. The constructor can pass the whole scale because its values are still
// unscaled. With a factor of 10, the default linearTolerance of 0.001 becomes 0.01.
void TYVDynSolverConfig::ScaleDistance(double factor) {
    VEQDynSolverConfig& config = *GetTYVDynSolverConfigImpl();
    config.linearTolerance *= factor;
    config.maxPenetrationDepth *= factor;
    // Only the absolute part carries a length. The rotation tolerances, angularTolerance and
    // rotationMultiplier are left out because they hold no distance; a new length-based tolerance
    // has to join this list.
    for (Tolerance* tolerance : {&config.translationPosition, &config.translationVelocity,
                                 &config.translationAcceleration, &config.constraint, &config.linearMultiplier}) {
        tolerance->absolute *= factor;
    }
    // This one grows with the square of the length scale, matching GetSquareScale in its setter
    // and getter: a factor of 10 turns the default 1e5 into 1e7.
    config.translationMultiplier.absolute *= factor * factor;
}

// Joints and penetration

void TYVDynSolverConfig::SetAngularTolerance(double tolerance) {
    if (RefuseBadNumbers(*this, OrInfinite{tolerance})) return;
    GetTYVDynSolverConfigImpl()->angularTolerance = tolerance;
}
double TYVDynSolverConfig::GetAngularTolerance() const {
    return GetTYVDynSolverConfigImpl()->angularTolerance;
}

void TYVDynSolverConfig::SetLinearTolerance(double tolerance) {
    if (RefuseBadNumbers(*this, OrInfinite{tolerance})) return;
    GetTYVDynSolverConfigImpl()->linearTolerance = ToImplDistance(*GetTYVDynFactory(), tolerance);
}
double TYVDynSolverConfig::GetLinearTolerance() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynSolverConfigImpl()->linearTolerance);
}

void TYVDynSolverConfig::SetMaxPenetrationDepth(double depth) {
    if (RefuseBadNumbers(*this, OrInfinite{depth})) return;
    GetTYVDynSolverConfigImpl()->maxPenetrationDepth = ToImplDistance(*GetTYVDynFactory(), depth);
}
double TYVDynSolverConfig::GetMaxPenetrationDepth() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynSolverConfigImpl()->maxPenetrationDepth);
}

// Variables of the DAE integrator. Absolute values have the unit of the variable: `unit` is its scale.

namespace {

// Turns a stored tolerance back into host units. Only the absolute part is divided: callers pass
// 1.0 for rotations, the distance scale for lengths and its square for translation multipliers.
// The unit must not be zero.
void Read(const Tolerance& tolerance, double unit, double& absolute, double& relative) {
    absolute = tolerance.absolute / unit;
    relative = tolerance.relative;
}

double GetSquareScale(TYVDynFactory& factory) {
    return factory.GetScaleDistance() * factory.GetScaleDistance();
}

}  // namespace

void TYVDynSolverConfig::SetTranslationPositionTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    GetTYVDynSolverConfigImpl()->translationPosition = {ToImplDistance(*GetTYVDynFactory(), absolute), relative};
}
void TYVDynSolverConfig::GetTranslationPositionTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->translationPosition, GetTYVDynFactory()->GetScaleDistance(), absolute, relative);
}

void TYVDynSolverConfig::SetRotationPositionTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    GetTYVDynSolverConfigImpl()->rotationPosition = {absolute, relative};
}
void TYVDynSolverConfig::GetRotationPositionTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->rotationPosition, 1.0, absolute, relative);
}

void TYVDynSolverConfig::SetTranslationVelocityTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    GetTYVDynSolverConfigImpl()->translationVelocity = {ToImplDistance(*GetTYVDynFactory(), absolute), relative};
}
void TYVDynSolverConfig::GetTranslationVelocityTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->translationVelocity, GetTYVDynFactory()->GetScaleDistance(), absolute, relative);
}

void TYVDynSolverConfig::SetRotationVelocityTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    GetTYVDynSolverConfigImpl()->rotationVelocity = {absolute, relative};
}
void TYVDynSolverConfig::GetRotationVelocityTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->rotationVelocity, 1.0, absolute, relative);
}

void TYVDynSolverConfig::SetConstraintTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    GetTYVDynSolverConfigImpl()->constraint = {ToImplDistance(*GetTYVDynFactory(), absolute), relative};
}
void TYVDynSolverConfig::GetConstraintTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->constraint, GetTYVDynFactory()->GetScaleDistance(), absolute, relative);
}

void TYVDynSolverConfig::SetTranslationMultiplierTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    // Needs the squared scale, which ToImplDistance does not give: at a distance scale of 10, an
    // absolute value of 2 is stored as 200 and read back as 200 / 100 = 2.
    GetTYVDynSolverConfigImpl()->translationMultiplier = {absolute * GetSquareScale(*GetTYVDynFactory()), relative};
}
void TYVDynSolverConfig::GetTranslationMultiplierTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->translationMultiplier, GetSquareScale(*GetTYVDynFactory()), absolute, relative);
}

void TYVDynSolverConfig::SetRotationMultiplierTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    GetTYVDynSolverConfigImpl()->rotationMultiplier = {absolute, relative};
}
void TYVDynSolverConfig::GetRotationMultiplierTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->rotationMultiplier, 1.0, absolute, relative);
}

void TYVDynSolverConfig::SetLinearMultiplierTolerances(double absolute, double relative) {
    if (RefuseBadNumbers(*this, OrInfinite{absolute}, OrInfinite{relative})) return;
    GetTYVDynSolverConfigImpl()->linearMultiplier = {ToImplDistance(*GetTYVDynFactory(), absolute), relative};
}
void TYVDynSolverConfig::GetLinearMultiplierTolerances(double& absolute, double& relative) const {
    Read(GetTYVDynSolverConfigImpl()->linearMultiplier, GetTYVDynFactory()->GetScaleDistance(), absolute, relative);
}

// Settings of the DAE integrator

void TYVDynSolverConfig::SetDAEParameterA(double value) {
    if (RefuseBadNumbers(*this, value)) return;
    GetTYVDynSolverConfigImpl()->daeParameterA = value;
}
double TYVDynSolverConfig::GetDAEParameterA() const {
    return GetTYVDynSolverConfigImpl()->daeParameterA;
}

void TYVDynSolverConfig::SetDAEParameterB(double value) {
    if (RefuseBadNumbers(*this, value)) return;
    GetTYVDynSolverConfigImpl()->daeParameterB = value;
}
double TYVDynSolverConfig::GetDAEParameterB() const {
    return GetTYVDynSolverConfigImpl()->daeParameterB;
}

void TYVDynSolverConfig::SetDAEMaxOrder(int order) {
    // Orders outside 1 to 5 are pulled to the nearer end rather than refused, so 0 is stored as 1
    // and 9 as 5, and the getter may return something other than what was set.
    GetTYVDynSolverConfigImpl()->daeMaxOrder = std::clamp(order, 1, 5);
}
int TYVDynSolverConfig::GetDAEMaxOrder() const {
    return GetTYVDynSolverConfigImpl()->daeMaxOrder;
}

void TYVDynSolverConfig::SetSamplingMode(int mode) {
    GetTYVDynSolverConfigImpl()->samplingMode = mode;
}
int TYVDynSolverConfig::GetSamplingMode() const {
    return GetTYVDynSolverConfigImpl()->samplingMode;
}

void TYVDynSolverConfig::SetDurationAndSampling(double duration, double samplingStep) {
    if (RefuseBadNumbers(*this, OrInfinite{duration}, samplingStep)) return;
    VEQDynSolverConfig& config = *GetTYVDynSolverConfigImpl();
    config.duration = duration;
    config.samplingStep = samplingStep;
    // Replaces whatever SetSamplingMode stored, so a host that wants another mode must set it
    // after this call.
    config.samplingMode = 2;
}
bool TYVDynSolverConfig::GetDurationAndSampling(double& duration, double& samplingStep) const {
    const VEQDynSolverConfig& config = *GetTYVDynSolverConfigImpl();
    // A zero step counts as no sampling being set. Both outputs are then left untouched, so the
    // caller must look at the result before reading them.
    if (config.samplingStep == 0.0) return false;
    duration = config.duration;
    samplingStep = config.samplingStep;
    return true;
}

void TYVDynSolverConfig::SetDAEFormulation(TYVDynDAEFormulationEnum formulation) {
    GetTYVDynSolverConfigImpl()->daeFormulation = formulation;
}
TYVDynDAEFormulationEnum TYVDynSolverConfig::GetDAEFormulation() const {
    return GetTYVDynSolverConfigImpl()->daeFormulation;
}

void TYVDynSolverConfig::SetDAEOptionFlag(bool checkJoints) {
    GetTYVDynSolverConfigImpl()->daeOptionFlag = checkJoints;
}
bool TYVDynSolverConfig::GetDAEOptionFlag() const {
    return GetTYVDynSolverConfigImpl()->daeOptionFlag;
}

void TYVDynSolverConfig::ForceMKL() {
    GetTYVDynSolverConfigImpl()->forceMKL = true;
}
bool TYVDynSolverConfig::IsMKLForced() const {
    return GetTYVDynSolverConfigImpl()->forceMKL;
}
