#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>

#include "Frame/VEQDynImplClass.h"

/// Cross-section of a beam, in the host's units. Its dimensions are 0 at first. A setter that refuses them keeps the
/// old ones, and a computation that fails writes nothing.
class VEQDynBeamSection : public VEQDynImplClass {
public:
    explicit VEQDynBeamSection(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    virtual TYVDynHRESULT ComputeSectionArea(double& /*area*/) const { return TYVDynFailure; }
    /// Torsion constant, and the second moments that resist bending along z and along y.
    TYVDynHRESULT ComputeSecondMoments(double& torsion, double& iy, double& iz) const;
    /// Of Timoshenko's theory, along both directions (G. R. Cowper, 1966).
    TYVDynHRESULT ComputeShearCoefficients(double poissonRatio, double& k1, double& k2) const;

protected:
    struct Moments {
        double torsion, y, z;
    };
    struct Shear {
        double k1, k2;
    };
    // Values that are not finite count as failures.
    virtual Moments ComputeMoments() const;
    virtual Shear ComputeShear(double poissonRatio) const;

    ~VEQDynBeamSection() override = default;
};

class VEQDynBeamSectionCircular final : public VEQDynBeamSection {
public:
    using VEQDynBeamSection::VEQDynBeamSection;
    TYVDynHRESULT SetRadius(double radius);
    double GetRadius() const { return radius_; }
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;

    double radius_ = 0.0;
};

class VEQDynBeamSectionElliptical final : public VEQDynBeamSection {
public:
    using VEQDynBeamSection::VEQDynBeamSection;
    /// The minor one must not be larger.
    TYVDynHRESULT SetSemiAxes(double major, double minor);
    double GetSemiMajorAxis() const { return major_; }
    double GetSemiMinorAxis() const { return minor_; }
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;

    double major_ = 0.0, minor_ = 0.0;
};

class VEQDynBeamSectionRectangular final : public VEQDynBeamSection {
public:
    using VEQDynBeamSection::VEQDynBeamSection;
    /// The width must not be larger than the height.
    TYVDynHRESULT SetDimensions(double width, double height);
    double GetDimension1() const { return width_; }
    double GetDimension2() const { return height_; }
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;

    double width_ = 0.0, height_ = 0.0;
};

class VEQDynBeamSectionHollowRectangular final : public VEQDynBeamSection {
public:
    using VEQDynBeamSection::VEQDynBeamSection;
    /// Outer width, which must not be larger than the height, and thickness of the two side walls; outer height, and
    /// thickness of the top and the bottom. Opposite walls must not overlap.
    TYVDynHRESULT SetDimensions(double width, double sideWall, double height, double topWall);
    double GetDimension1() const { return width_; }
    double GetDimension2() const { return sideWall_; }
    double GetDimension3() const { return height_; }
    double GetDimension4() const { return topWall_; }
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;

    double width_ = 0.0, sideWall_ = 0.0, height_ = 0.0, topWall_ = 0.0;
};

/// What sections with flanges have in common. Their y axis runs along the web.
class VEQDynBeamSectionFlanged : public VEQDynBeamSection {
public:
    using VEQDynBeamSection::VEQDynBeamSection;
    /// Height from the middle of the flange, width and thickness of the flange, thickness of the web, and radius of the
    /// fillet between them. No value may be negative, and neither the flange thicker than the height nor the web
    /// thicker than the flange is wide.
    TYVDynHRESULT SetDimensions(double height, double flangeWidth, double flangeThickness, double webThickness,
                                double filletRadius);
    double GetDimension1() const { return height_; }
    double GetDimension2() const { return flangeWidth_; }
    double GetDimension3() const { return flangeThickness_; }
    double GetDimension4() const { return webThickness_; }
    double GetDimension5() const { return filletRadius_; }

protected:
    /// Torsion constant of one flange.
    double ComputeFlangeTorsion() const;
    /// What the fillet where a flange meets the web adds.
    double ComputeFilletTorsion() const;

    double height_ = 0.0, flangeWidth_ = 0.0, flangeThickness_ = 0.0, webThickness_ = 0.0, filletRadius_ = 0.0;
};

/// The height runs to the middle of the other flange.
class VEQDynBeamSectionIBeam final : public VEQDynBeamSectionFlanged {
public:
    using VEQDynBeamSectionFlanged::VEQDynBeamSectionFlanged;
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;
};

/// The height runs to the end of the web.
class VEQDynBeamSectionTBeam final : public VEQDynBeamSectionFlanged {
public:
    using VEQDynBeamSectionFlanged::VEQDynBeamSectionFlanged;
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;
};

class VEQDynBeamSectionThickWallTube final : public VEQDynBeamSection {
public:
    using VEQDynBeamSection::VEQDynBeamSection;
    TYVDynHRESULT SetRadii(double outer, double inner);
    double GetOuterRadius() const { return outer_; }
    double GetInnerRadius() const { return inner_; }
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;

    double outer_ = 0.0, inner_ = 0.0;
};

class VEQDynBeamSectionThinWallTube final : public VEQDynBeamSection {
public:
    using VEQDynBeamSection::VEQDynBeamSection;
    /// Mean radius, and a thickness that must not be larger.
    TYVDynHRESULT SetRadiusAndThickness(double radius, double thickness);
    double GetRadius() const { return radius_; }
    double GetThickness() const { return thickness_; }
    TYVDynHRESULT ComputeSectionArea(double& area) const override;

private:
    Moments ComputeMoments() const override;
    Shear ComputeShear(double poissonRatio) const override;

    double radius_ = 0.0, thickness_ = 0.0;
};
