#pragma once

#include <TYVDynamics/TYVDynObject.h>

class VEQDynBeamSection;
class VEQDynBeamSectionCircular;
class VEQDynBeamSectionElliptical;
class VEQDynBeamSectionHollowRectangular;
class VEQDynBeamSectionIBeam;
class VEQDynBeamSectionRectangular;
class VEQDynBeamSectionTBeam;
class VEQDynBeamSectionThickWallTube;
class VEQDynBeamSectionThinWallTube;

/// Cross-section of a beam, for `TYVDynBeam::SetSection`. The beam runs along x. All values are the host's; the
/// dimensions are 0 at first. A setter that refuses dimensions returns false and keeps the old ones, and a computation
/// that they do not allow returns false and writes nothing.
class TYVDynBeamSection : public TYVDynObject {
public:
    virtual bool ComputeSectionArea(double* area) const;
    /// Torsion constant, then the second moments that resist bending along z and along y.
    virtual bool ComputeSecondMoments(double moments[3]) const;
    virtual bool ComputeShearCoefficients(double poissonRatio, double coefficients[2]) const;
    virtual VEQDynBeamSection& GetTYVDynBeamSectionImpl() const;

protected:
    TYVDynBeamSection(VEQDynBeamSection& implementation, TYVDynFactory& factory);
};

/// A full circle.
class TYVDynBeamSectionCircular final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionCircular;
    TYVDynBeamSectionCircular(VEQDynBeamSectionCircular& implementation, TYVDynFactory& factory);

    virtual void SetRadius(double radius);
    virtual double GetRadius() const;
    virtual VEQDynBeamSectionCircular& GetTYVDynBeamSectionCircularImpl() const;
};

/// A full ellipse. The minor axis lies along y and must not be longer than the major one.
class TYVDynBeamSectionElliptical final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionElliptical;
    TYVDynBeamSectionElliptical(VEQDynBeamSectionElliptical& implementation, TYVDynFactory& factory);

    virtual bool SetSemiAxes(double major, double minor);
    virtual double GetSemiMinorAxis() const;
    virtual double GetSemiMajorAxis() const;
    virtual VEQDynBeamSectionElliptical& GetTYVDynBeamSectionEllipticalImpl() const;
};

/// A full rectangle: its width along y, and its height along z, which must not be smaller.
class TYVDynBeamSectionRectangular final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionRectangular;
    TYVDynBeamSectionRectangular(VEQDynBeamSectionRectangular& implementation, TYVDynFactory& factory);

    virtual bool SetDimensions(double width, double height);
    virtual double GetDimension1() const;
    virtual double GetDimension2() const;
    virtual VEQDynBeamSectionRectangular& GetTYVDynBeamSectionRectangularImpl() const;
};

/// A box: its width along y and the thickness of the two side walls, its height along z, which must not be smaller, and
/// the thickness of top and bottom. Opposite walls must not overlap.
class TYVDynBeamSectionHollowRectangular final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionHollowRectangular;
    TYVDynBeamSectionHollowRectangular(VEQDynBeamSectionHollowRectangular& implementation, TYVDynFactory& factory);

    virtual bool SetDimensions(double width, double sideWall, double height, double topWall);
    virtual double GetDimension1() const;
    virtual double GetDimension2() const;
    virtual double GetDimension3() const;
    virtual double GetDimension4() const;
    virtual VEQDynBeamSectionHollowRectangular& GetTYVDynBeamSectionHollowRectangularImpl() const;
};

/// A web along y between two flanges: distance of the flanges' middles, width and thickness of the flanges, thickness
/// of the web, radius of the fillets.
class TYVDynBeamSectionIBeam final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionIBeam;
    TYVDynBeamSectionIBeam(VEQDynBeamSectionIBeam& implementation, TYVDynFactory& factory);

    virtual bool SetDimensions(double height, double flangeWidth, double flangeThickness, double webThickness,
                               double filletRadius);
    virtual double GetDimension1() const;
    virtual double GetDimension2() const;
    virtual double GetDimension3() const;
    virtual double GetDimension4() const;
    virtual double GetDimension5() const;
    virtual VEQDynBeamSectionIBeam& GetTYVDynBeamSectionIBeamImpl() const;
};

/// A web along y and one flange: distance from the flange's middle to the end of the web, then as for the I section.
class TYVDynBeamSectionTBeam final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionTBeam;
    TYVDynBeamSectionTBeam(VEQDynBeamSectionTBeam& implementation, TYVDynFactory& factory);

    virtual bool SetDimensions(double height, double flangeWidth, double flangeThickness, double webThickness,
                               double filletRadius);
    virtual double GetDimension1() const;
    virtual double GetDimension2() const;
    virtual double GetDimension3() const;
    virtual double GetDimension4() const;
    virtual double GetDimension5() const;
    virtual VEQDynBeamSectionTBeam& GetTYVDynBeamSectionTBeamImpl() const;
};

/// A tube given by its outer and its inner radius.
class TYVDynBeamSectionThickWallTube final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionThickWallTube;
    TYVDynBeamSectionThickWallTube(VEQDynBeamSectionThickWallTube& implementation, TYVDynFactory& factory);

    virtual bool SetRadii(double outer, double inner);
    virtual double GetOuterRadius() const;
    virtual double GetInnerRadius() const;
    virtual VEQDynBeamSectionThickWallTube& GetTYVDynBeamSectionThickWallTubeImpl() const;
};

/// A tube whose wall is thin against its mean radius.
class TYVDynBeamSectionThinWallTube final : public TYVDynBeamSection {
public:
    using Implementation = VEQDynBeamSectionThinWallTube;
    TYVDynBeamSectionThinWallTube(VEQDynBeamSectionThinWallTube& implementation, TYVDynFactory& factory);

    virtual bool SetRadiusAndThickness(double radius, double thickness);
    virtual double GetRadius() const;
    virtual double GetThickness() const;
    virtual VEQDynBeamSectionThinWallTube& GetTYVDynBeamSectionThinWallTubeImpl() const;
};
