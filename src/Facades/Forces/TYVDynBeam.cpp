/*
 * Joins two bodies by a spring that is described by a frame on each body, a length and 6x6
 * stiffness and damping matrices. The implementation object keeps length and matrices in internal
 * units: setters convert with the factory's scales and getters convert back. A host gives the
 * matrices itself or has them worked out from a cross-section, where SetSection feeds
 * SetSectionProperties, which ends in SetStiffnessMatrix and a matching damping. Those formulas
 * use the length, so it has to be set before the section.
 */
#include <TYVDynamics/TYVDynBeam.h>
#include <TYVDynamics/TYVDynBeamSection.h>

#include <algorithm>
#include <cmath>

#include "Facades/ForceFrame.h"
#include "Joint/Springs/VEQDynBeam.h"

// Both bodies are dereferenced for their implementations, so a missing one must end the call
// first; the host then gets null.
TYVDynBeam* TYVDynFactory::CreateBeam(TYVDynPhysical* a, TYVDynPhysical* b) {
    if (IsBodyMissing(*this, a, b)) return nullptr;
    return Create<TYVDynBeam>(allocator_, a->GetTYVDynPhysicalImpl(), b->GetTYVDynPhysicalImpl());
}

TYVDynBeam::TYVDynBeam(VEQDynBeam& implementation, TYVDynFactory& factory)
    : TYVDynSpringBase(implementation, factory) {}

// The downcast is unchecked and rests on the constructor, which accepts only a VEQDynBeam and
// hands that object to the base.
VEQDynBeam& TYVDynBeam::GetTYVDynBeamImpl() const {
    return static_cast<VEQDynBeam&>(*GetImplementation());
}

// Units

namespace {

/// The unit of a matrix entry has the mass once, and the distance once for a turn that it takes and for a torque that
/// it gives.
void ConvertMatrix(const double* from, double* to, double distance, double mass) {
    // Entries are row-major: i / 6 is the row of the load, i % 6 the column of the motion, and 3
    // to 5 are the angular ones. With distance 100 and mass 1, entry 0 is unchanged, entry 5 grows
    // by 100 and entry 35 by 10000. Each entry reads only itself, so from and to may be the same
    // array.
    for (int i = 0; i < 36; ++i)
        to[i] = from[i] * mass * (i / 6 < 3 ? 1.0 : distance) * (i % 6 < 3 ? 1.0 : distance);
}

void ToImplMatrix(const TYVDynFactory& factory, const double* from, double* to) {
    ConvertMatrix(from, to, factory.GetScaleDistance(), factory.GetScaleMass());
}

void FromImplMatrix(const TYVDynFactory& factory, const double* from, double* to) {
    ConvertMatrix(from, to, 1.0 / factory.GetScaleDistance(), 1.0 / factory.GetScaleMass());
}

}  // namespace

void TYVDynBeam::ScaleMass(double factor) {
    for (double* matrix : {GetTYVDynBeamImpl().stiffness, GetTYVDynBeamImpl().damping})
        ConvertMatrix(matrix, matrix, 1.0, factor);
}

void TYVDynBeam::ScaleDistance(double factor) {
    TYVDynSpringBase::ScaleDistance(factor);
    for (double* matrix : {GetTYVDynBeamImpl().stiffness, GetTYVDynBeamImpl().damping})
        ConvertMatrix(matrix, matrix, factor, 1.0);
    GetTYVDynBeamImpl().length *= factor;
}

// Frames

namespace {

void SetOrientation(const VEQDynForce& force, const double* quaternion, const TYVDynPhysical* relativeTo) {
    VEQTYVQuaternion orientation;
    if (!ReadQuaternion(quaternion, orientation)) return;
    VEQTYV3x3Matrix axes = orientation.GetMatrix();
    // The node is set in world terms below, so axes given relative to a body are first turned by
    // that body's rotation.
    if (relativeTo) axes = relativeTo->GetTYVDynPhysicalImpl().GetTransformationRef().GetMatrix() * axes;
    VEQDynPositionableNode& node = *force.GetApplicationNode();
    // The node's own world position goes back in, so turning a frame does not move its point.
    node.SetWorldTransformation({node.GetTransformation().GetVector(), axes});
}

// Takes the body's rotation out of the node's world axes. The force must act on a body, since
// GetPhysical() is dereferenced at once.
VEQTYV3x3Matrix GetAxesInBody(const VEQDynForce& force) {
    return force.GetPhysical()->GetTransformationRef().GetMatrix().MultTranspose(
        force.GetApplicationNode()->GetTransformation().GetMatrix());
}

void WritePointInBody(TYVDynFactory& factory, const VEQDynForce& force, double* x, double* y, double* z) {
    WriteVector(FromImplDistanceVector(factory, force.GetApplicationPointInBody()), *x, *y, *z);
}

}  // namespace

// With relativeTo the numbers are an offset in that body's frame, without it a position in the
// world. GetPointA answers in the world in both cases.
void TYVDynBeam::SetPointA(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    SetApplicationPoint(GetTYVDynBeamImpl().GetForceA(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
}

void TYVDynBeam::SetPointB(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    SetApplicationPoint(GetTYVDynBeamImpl().GetForceB(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
}

void TYVDynBeam::SetFrameAOrientation(const double quaternion[4], TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, HostTurn{quaternion})) return;
    SetOrientation(GetTYVDynBeamImpl().GetForceA(), quaternion, relativeTo);
}

void TYVDynBeam::SetFrameBOrientation(const double quaternion[4], TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, HostTurn{quaternion})) return;
    SetOrientation(GetTYVDynBeamImpl().GetForceB(), quaternion, relativeTo);
}

void TYVDynBeam::GetPointA(double* x, double* y, double* z) const {
    GetApplicationPoint(GetTYVDynBeamImpl().GetForceA(), *GetTYVDynFactory(), x, y, z);
}

void TYVDynBeam::GetPointB(double* x, double* y, double* z) const {
    GetApplicationPoint(GetTYVDynBeamImpl().GetForceB(), *GetTYVDynFactory(), x, y, z);
}

void TYVDynBeam::GetFrameAOrientation(double quaternion[4]) const {
    WriteOrientation(GetTYVDynBeamImpl().GetForceA().GetApplicationNode()->GetTransformation().GetMatrix(), quaternion);
}

void TYVDynBeam::GetFrameBOrientation(double quaternion[4]) const {
    WriteOrientation(GetTYVDynBeamImpl().GetForceB().GetApplicationNode()->GetTransformation().GetMatrix(), quaternion);
}

void TYVDynBeam::GetPointAInBody(double* x, double* y, double* z) const {
    WritePointInBody(*GetTYVDynFactory(), GetTYVDynBeamImpl().GetForceA(), x, y, z);
}

void TYVDynBeam::GetPointBInBody(double* x, double* y, double* z) const {
    WritePointInBody(*GetTYVDynFactory(), GetTYVDynBeamImpl().GetForceB(), x, y, z);
}

void TYVDynBeam::GetFrameAOrientationInBody(double quaternion[4]) const {
    WriteOrientation(GetAxesInBody(GetTYVDynBeamImpl().GetForceA()), quaternion);
}

void TYVDynBeam::GetFrameBOrientationInBody(double quaternion[4]) const {
    WriteOrientation(GetAxesInBody(GetTYVDynBeamImpl().GetForceB()), quaternion);
}

// Elasticity

namespace {

// Compares after conversion, in internal units, and returns without waking the bodies if all 36
// entries match exactly. A host may so repeat the same matrix every step without keeping the
// bodies awake.
void SetMatrix(VEQDynBeam& beam, TYVDynFactory& factory, const double* host, double (&stored)[36]) {
    double matrix[36];
    ToImplMatrix(factory, host, matrix);
    if (std::ranges::equal(matrix, stored)) return;
    std::ranges::copy(matrix, stored);
    beam.WakeBodies();
}

}  // namespace

// Does not recompute matrices that came from a section. SetSectionProperties reads the length
// once, so the section has to be applied again after a change.
void TYVDynBeam::SetLength(double length) {
    if (RefuseBadNumbers(*this, length)) return;
    Change(GetTYVDynBeamImpl(), GetTYVDynBeamImpl().length, ToImplDistance(*GetTYVDynFactory(), length));
}

double TYVDynBeam::GetLength() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynBeamImpl().length);
}

void TYVDynBeam::SetStiffnessMatrix(const double stiffness[36]) {
    if (RefuseBadNumbers(*this, HostArray{stiffness, 36})) return;
    SetMatrix(GetTYVDynBeamImpl(), *GetTYVDynFactory(), stiffness, GetTYVDynBeamImpl().stiffness);
}

void TYVDynBeam::GetStiffnessMatrix(double stiffness[36]) const {
    FromImplMatrix(*GetTYVDynFactory(), GetTYVDynBeamImpl().stiffness, stiffness);
}

void TYVDynBeam::SetDampingMatrix(const double damping[36]) {
    if (RefuseBadNumbers(*this, HostArray{damping, 36})) return;
    SetMatrix(GetTYVDynBeamImpl(), *GetTYVDynFactory(), damping, GetTYVDynBeamImpl().damping);
}

void TYVDynBeam::GetDampingMatrix(double damping[36]) const {
    FromImplMatrix(*GetTYVDynFactory(), GetTYVDynBeamImpl().damping, damping);
}

TYVDynHRESULT TYVDynBeam::SetSection(TYVDynBeamSection* section, double youngModulus, double poissonRatio,
                                     double dampingRatio) {
    double area = 0.0, moments[3] = {};
    if (!section || !section->ComputeSectionArea(&area) || !section->ComputeSecondMoments(moments))
        return TYVDynFailure;
    return SetSectionProperties(area, youngModulus, poissonRatio, moments, dampingRatio);
}

/// Euler–Bernoulli beam, clamped at frame A and loaded at frame B.
TYVDynHRESULT TYVDynBeam::SetSectionProperties(double area, double youngModulus, double poissonRatio,
                                               const double moments[3], double dampingRatio) {
    if (RefuseBadNumbers(*this, area, youngModulus, poissonRatio, ReadVector(moments), dampingRatio))
        return TYVDynBadValue;
    const double l = GetLength(), e = youngModulus, shearModulus = e / (2.0 * (1.0 + poissonRatio));
    // The entries divide by up to the third power of the length, so zero must stop here, before
    // the beam has changed.
    if (l == 0.0) return TYVDynFailure;
    const double torsion = moments[0], iy = moments[1], iz = moments[2];
    double stiffness[6][6] = {};
    stiffness[0][0] = e * area / l;
    // Deflection along y is coupled with the turn about z, and along z with the turn about y, with
    // opposite signs. For e * iz = 8 and l = 2 the entries are 12 * 8 / 8 = 12, -6 * 8 / 4 = -12
    // and 4 * 8 / 2 = 16.
    stiffness[1][1] = 12.0 * e * iz / (l * l * l);
    stiffness[1][5] = stiffness[5][1] = -6.0 * e * iz / (l * l);
    stiffness[2][2] = 12.0 * e * iy / (l * l * l);
    stiffness[2][4] = stiffness[4][2] = 6.0 * e * iy / (l * l);
    stiffness[3][3] = shearModulus * torsion / l;
    stiffness[4][4] = 4.0 * e * iy / l;
    stiffness[5][5] = 4.0 * e * iz / l;
    SetStiffnessMatrix(&stiffness[0][0]);

    VEQDynBeam& beam = GetTYVDynBeamImpl();
    double inertia[6];
    beam.GetReferenceBodyInertia(inertia);
    // Only the diagonal is written below, so entries left by an earlier SetDampingMatrix have to
    // be cleared.
    std::fill_n(beam.damping, 36, 0.0);
    // The index 7 * i walks the diagonal: 0, 7, up to 35. A ratio of 0.1 with inertia 4 and
    // stiffness 100 gives 2 * 0.1 * 20 = 4. This reads the stored stiffness, so it must follow
    // SetStiffnessMatrix.
    for (int i = 0; i < 6; ++i)
        beam.damping[7 * i] = 2.0 * dampingRatio * std::sqrt(inertia[i] * beam.stiffness[7 * i]);
    return TYVDynSuccess;
}
