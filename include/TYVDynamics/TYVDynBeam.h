#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynSpring.h>

class TYVDynBeamSection;
class TYVDynPhysical;
class VEQDynBeam;

/// Elastic beam between two bodies. It holds on to them in two frames; at rest frame B lies at the beam's length along
/// the x axis of frame A and has the same orientation. It holds at any stiffness and step.
///
///     beam->SetPointA(0, 0, 0, wall);
///     beam->SetPointB(0, 0, 0, weight);
///     beam->SetLength(2.0);
///     beam->SetSection(section, 2.1e11, 0.3, 0.02);
///
/// A long beam that bends far is made of several, with bodies between them. What a piece bends by is less the more
/// there are, and so is what its damping takes: a cantilever of n pieces, four or more, swings with 4.5 / n² of the
/// ratio that each of them has, and faster vibration with as much more as it is faster. So eight pieces that are to be
/// damped by a tenth need a ratio of 1.4.
class TYVDynBeam final : public TYVDynSpringBase {
public:
    using Implementation = VEQDynBeam;
    TYVDynBeam(VEQDynBeam& implementation, TYVDynFactory& factory);
    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    // Frames; points and quaternions are relative to a body, or in the world for null

    virtual void SetPointA(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetPointB(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetFrameAOrientation(const double quaternion[4], TYVDynPhysical* relativeTo = nullptr);
    virtual void SetFrameBOrientation(const double quaternion[4], TYVDynPhysical* relativeTo = nullptr);
    virtual void GetPointA(double* x, double* y, double* z) const;
    virtual void GetPointB(double* x, double* y, double* z) const;
    virtual void GetFrameAOrientation(double quaternion[4]) const;
    virtual void GetFrameBOrientation(double quaternion[4]) const;
    virtual void GetPointAInBody(double* x, double* y, double* z) const;
    virtual void GetPointBInBody(double* x, double* y, double* z) const;
    virtual void GetFrameAOrientationInBody(double quaternion[4]) const;
    virtual void GetFrameBOrientationInBody(double quaternion[4]) const;

    /// At rest; 0 at first.
    virtual void SetLength(double length);
    virtual double GetLength() const;

    /// Six rows of six values: along x, y and z of frame A, then about them. The matrix times the way of frame B from
    /// its place at rest is the load that pulls A. The stretch of a beam with a length is that of the line between its
    /// frames, whichever way this has turned, so that a pull lays it straight.
    virtual void SetStiffnessMatrix(const double stiffness[36]);
    virtual void GetStiffnessMatrix(double stiffness[36]) const;
    virtual void SetDampingMatrix(const double damping[36]);
    virtual void GetDampingMatrix(double damping[36]) const;

    /// Make both matrices from what the beam consists of. The damping ratio counts against the heavier body that moves:
    /// at 1 it does not swing, and those of beams side by side add up. Moments: torsion constant, then the second
    /// moments that resist bending along z and along y. `TYVDynFailure`, with nothing changed, when the beam has no
    /// length or the section no dimensions.
    virtual TYVDynHRESULT SetSection(TYVDynBeamSection* section, double youngModulus, double poissonRatio,
                                     double dampingRatio);
    virtual TYVDynHRESULT SetSectionProperties(double area, double youngModulus, double poissonRatio,
                                               const double moments[3], double dampingRatio);
    virtual VEQDynBeam& GetTYVDynBeamImpl() const;
};
