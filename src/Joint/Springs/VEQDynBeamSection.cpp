/*
 * Computes area, torsion constant, second moments of area and shear coefficients of beam cross
 * sections in closed form from their dimensions. Setters that check their input store nothing when
 * they refuse it, so the former dimensions stay in force. Each kind of section supplies formulas
 * through ComputeMoments and ComputeShear; the base class calls these and hands on their results
 * only if they are finite. A division by zero in a formula thus ends as a failure to the caller
 * instead of a bad number. The area does not pass through that check.
 */
#include "Joint/Springs/VEQDynBeamSection.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

using std::numbers::pi;

// Being not a number, it spoils any sum that it enters, so the checks for finite results need no
// case of their own for it.
constexpr double none = NAN;  // of a section without the dimensions that it takes

TYVDynHRESULT SetArea(double& area, double value) {
    area = value;
    return TYVDynSuccess;
}

double Cube(double x) {
    return x * x * x;
}
double Fourth(double x) {
    return x * x * x * x;
}

/// Torsion constant of a thin plate that ends freely on both sides; the second form ends freely on one.
double ComputePlateTorsion(double width, double thickness) {
    // The term with 0.21 is what the free ends cost, and it holds for a thickness up to the width.
    // Width 10 and thickness 1 give about 3.12 instead of 3.33.
    return (1.0 / 3.0 - 0.21 * (thickness / width) * (1.0 - Fourth(thickness / width) / 12.0)) * width *
           Cube(thickness);
}
double ComputeWebTorsion(double width, double thickness) {
    // Half of a plate twice as wide: cut in the middle, each half has one free end. Hence 0.21 / 2
    // = 0.105 and 12 * 16 = 192.
    return (1.0 / 3.0 - 0.105 * (thickness / width) * (1.0 - Fourth(thickness / width) / 192.0)) * width *
           Cube(thickness);
}

}  // namespace

VEQDynBeamSection::Moments VEQDynBeamSection::ComputeMoments() const {
    return {none, none, none};
}

VEQDynBeamSection::Shear VEQDynBeamSection::ComputeShear(double /*poissonRatio*/) const {
    return {none, none};
}

TYVDynHRESULT VEQDynBeamSection::ComputeSecondMoments(double& torsion, double& iy, double& iz) const {
    const Moments moments = ComputeMoments();
    // One value that is not finite makes the sum so too, which saves testing each. The outputs are
    // written only after this, so on failure the caller's values stay as they were.
    if (!std::isfinite(moments.torsion + moments.y + moments.z)) return TYVDynFailure;
    torsion = moments.torsion;
    iy = moments.y;
    iz = moments.z;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBeamSection::ComputeShearCoefficients(double poissonRatio, double& k1, double& k2) const {
    const Shear shear = ComputeShear(poissonRatio);
    if (!std::isfinite(shear.k1 + shear.k2)) return TYVDynFailure;
    k1 = shear.k1;
    k2 = shear.k2;
    return TYVDynSuccess;
}

// Circle

TYVDynHRESULT VEQDynBeamSectionCircular::SetRadius(double radius) {
    radius_ = radius;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBeamSectionCircular::ComputeSectionArea(double& area) const {
    return SetArea(area, pi * radius_ * radius_);
}

VEQDynBeamSection::Moments VEQDynBeamSectionCircular::ComputeMoments() const {
    // About any axis through the centre; the torsion constant is the polar moment, which is the
    // sum of two such. Radius 2 gives 12.57 and 25.13.
    const double across = pi * Fourth(radius_) / 4.0;
    return {2.0 * across, across, across};
}

VEQDynBeamSection::Shear VEQDynBeamSectionCircular::ComputeShear(double nu) const {
    const double k = 6.0 * (1.0 + nu) / (7.0 + 6.0 * nu);
    return {k, k};
}

// Ellipse

TYVDynHRESULT VEQDynBeamSectionElliptical::SetSemiAxes(double major, double minor) {
    // Two zeros would make the torsion constant zero over zero. The negated comparison also
    // refuses values that are not numbers, which a plain minor > major would let pass.
    if ((major == 0.0 && minor == 0.0) || !(minor <= major)) return TYVDynFailure;
    major_ = major;
    minor_ = minor;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBeamSectionElliptical::ComputeSectionArea(double& area) const {
    return SetArea(area, pi * major_ * minor_);
}

VEQDynBeamSection::Moments VEQDynBeamSectionElliptical::ComputeMoments() const {
    const double a = major_, b = minor_;
    // The y moment has the cube of the major semi axis, so y is the stiff axis. With a = b = r the
    // torsion constant becomes pi / 2 * r^4, that of the circle.
    return {pi * Cube(a) * Cube(b) / (a * a + b * b), pi / 4.0 * Cube(a) * b, pi / 4.0 * a * Cube(b)};
}

VEQDynBeamSection::Shear VEQDynBeamSectionElliptical::ComputeShear(double nu) const {
    const auto compute = [&](double a, double b) {
        const double a2 = a * a, b2 = b * b;
        return 12.0 * (1.0 + nu) * a2 * (3.0 * a2 + b2) /
               ((40.0 + 37.0 * nu) * a2 * a2 + (16.0 + 10.0 * nu) * a2 * b2 + nu * b2 * b2);
    };
    // The same formula serves both directions with the semi axes swapped. For equal ones it comes
    // down to 6 (1 + nu) / (7 + 6 nu), as for the circle.
    return {compute(major_, minor_), compute(minor_, major_)};
}

// Rectangle

TYVDynHRESULT VEQDynBeamSectionRectangular::SetDimensions(double width, double height) {
    // The torsion formula takes the width as the thin side, and divides by the height.
    if (height == 0.0 || !(width <= height)) return TYVDynFailure;
    width_ = width;
    height_ = height;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBeamSectionRectangular::ComputeSectionArea(double& area) const {
    return SetArea(area, width_ * height_);
}

VEQDynBeamSection::Moments VEQDynBeamSectionRectangular::ComputeMoments() const {
    const double w = width_, h = height_;
    // The torsion constant is that of ComputePlateTorsion with the height as its width, since 3.36
    // / 16 = 0.21. Width 1 and height 2 give 0.458 for torsion, 0.667 about y and 0.167 about z.
    return {h * Cube(w) / 16.0 * (16.0 / 3.0 - 3.36 * (w / h) * (1.0 - Fourth(w / h) / 12.0)), w * Cube(h) / 12.0,
            h * Cube(w) / 12.0};
}

VEQDynBeamSection::Shear VEQDynBeamSectionRectangular::ComputeShear(double nu) const {
    const double k = 10.0 * (1.0 + nu) / (12.0 + 11.0 * nu);
    return {k, k};
}

// Hollow rectangle

TYVDynHRESULT VEQDynBeamSectionHollowRectangular::SetDimensions(double width, double sideWall, double height,
                                                                double topWall) {
    // Opposite walls may meet but not overlap, or the hollow would have a negative size.
    if (!(width <= height && 2.0 * sideWall <= width && 2.0 * topWall <= height)) return TYVDynFailure;
    width_ = width;
    sideWall_ = sideWall;
    height_ = height;
    topWall_ = topWall;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBeamSectionHollowRectangular::ComputeSectionArea(double& area) const {
    // Top and side walls both count the four corners, so these are taken off once. Width 4, height
    // 6 and walls of 1 give 2 * (4 + 6 - 2) = 16, the same as 24 less the hollow of 8.
    return SetArea(area, 2.0 * (width_ * topWall_ + height_ * sideWall_ - 2.0 * sideWall_ * topWall_));
}

VEQDynBeamSection::Moments VEQDynBeamSectionHollowRectangular::ComputeMoments() const {
    const double w = width_, s = sideWall_, h = height_, u = topWall_;
    const double innerWidth = w - 2.0 * s, innerHeight = h - 2.0 * u;
    // For torsion a closed wall counts by the area within its middle line, squared, over the sum
    // of each wall's length by its thickness. The section of 4 by 6 with walls of 1 encloses 3 * 5
    // = 15 and gives 56.25. Both second moments are the full rectangle less the hollow.
    return {2.0 * u * s * (h - u) * (h - u) * (w - s) * (w - s) / (w * s + h * u - u * u - s * s),
            (Cube(h) * w - innerWidth * Cube(innerHeight)) / 12.0,
            (Cube(w) * h - innerHeight * Cube(innerWidth)) / 12.0};
}

VEQDynBeamSection::Shear VEQDynBeamSectionHollowRectangular::ComputeShear(double nu) const {
    const double innerHeight = height_ - 2.0 * topWall_;
    // The side walls between top and bottom are weighed against the top and bottom walls. Without
    // a top wall m is not finite, and ComputeShearCoefficients fails.
    const double m = innerHeight * sideWall_ / (width_ * topWall_), n = innerHeight / width_;
    const double m2 = m * m, m3 = m2 * m;
    const double k = 10.0 * (1.0 + nu) * (1.0 + 3.0 * m) * (1.0 + 3.0 * m) /
                     ((12.0 + 72.0 * m + 150.0 * m2 + 90.0 * m3) + nu * (11.0 + 66.0 * m + 135.0 * m2 + 90.0 * m3) +
                      10.0 * n * n * ((3.0 + nu) * m + 3.0 * m2));
    return {k, k};
}

// Sections with flanges

TYVDynHRESULT VEQDynBeamSectionFlanged::SetDimensions(double height, double flangeWidth, double flangeThickness,
                                                      double webThickness, double filletRadius) {
    const double values[] = {height, flangeWidth, flangeThickness, webThickness, filletRadius};
    // Zero passes, but a value that is not a number does not, as it compares false.
    const bool isValid = std::ranges::all_of(values, [](double value) { return value >= 0.0; });
    if (!isValid || flangeThickness > height || webThickness > flangeWidth) return TYVDynFailure;
    height_ = height;
    flangeWidth_ = flangeWidth;
    flangeThickness_ = flangeThickness;
    webThickness_ = webThickness;
    filletRadius_ = filletRadius;
    return TYVDynSuccess;
}

double VEQDynBeamSectionFlanged::ComputeFlangeTorsion() const {
    return ComputePlateTorsion(flangeWidth_, flangeThickness_);
}

double VEQDynBeamSectionFlanged::ComputeFilletTorsion() const {
    const double f = flangeThickness_, t = webThickness_, r = filletRadius_;
    // The joint of web and flange adds this share of the fourth power of the diameter of the
    // circle that fits into it. With both thicknesses 1 and no fillet the diameter is 1.25 and the
    // addition 0.15 * 2.44 = 0.37. A flange without thickness gives no finite value, so
    // ComputeSecondMoments fails.
    const double share = (0.15 + 0.1 * r / f) * std::min(f, t) / std::max(f, t);
    const double diameter = ((f + r) * (f + r) + t * (r + t / 4.0)) / (2.0 * r + f);
    return share * Fourth(diameter);
}

TYVDynHRESULT VEQDynBeamSectionIBeam::ComputeSectionArea(double& area) const {
    // The height runs between the middles of the flanges, so the web between them is shorter by
    // one thickness. Fillets count in the torsion constant alone.
    return SetArea(area, (height_ - flangeThickness_) * webThickness_ + 2.0 * flangeWidth_ * flangeThickness_);
}

VEQDynBeamSection::Moments VEQDynBeamSectionIBeam::ComputeMoments() const {
    const double h = height_, b = flangeWidth_, f = flangeThickness_, t = webThickness_;
    // Both ends of the web run into flanges, so it has no loss for free ends; flanges and joints
    // count twice. About z the gaps beside the web are taken from a box of height h + f. Here the
    // height raises the z moment, while in a rectangle it raises the y moment.
    return {(h - f) * Cube(t) / 3.0 + 2.0 * ComputeFlangeTorsion() + 2.0 * ComputeFilletTorsion(),
            ((h - f) * Cube(t) + 2.0 * f * Cube(b)) / 12.0, (Cube(h + f) * b - Cube(h - f) * (b - t)) / 12.0};
}

VEQDynBeamSection::Shear VEQDynBeamSectionIBeam::ComputeShear(double nu) const {
    // Area of both flanges over that of the web, which here has the full height: flanges of 6 by 1
    // on a web of 10 by 1 give m = 1.2 and n = 0.6.
    const double m = 2.0 * flangeWidth_ * flangeThickness_ / (height_ * webThickness_), n = flangeWidth_ / height_;
    const double m2 = m * m, m3 = m2 * m;
    const double k = 10.0 * (1.0 + nu) * (1.0 + 3.0 * m) * (1.0 + 3.0 * m) /
                     ((12.0 + 72.0 * m + 150.0 * m2 + 90.0 * m3) + nu * (11.0 + 66.0 * m + 135.0 * m2 + 90.0 * m3) +
                      30.0 * n * n * (m + m2) + 5.0 * nu * n * n * (8.0 * m + 9.0 * m2));
    return {k, k};
}

TYVDynHRESULT VEQDynBeamSectionTBeam::ComputeSectionArea(double& area) const {
    // Here the height runs from the middle of the flange to the free end of the web, so only half
    // a thickness comes off.
    return SetArea(area, flangeWidth_ * flangeThickness_ + webThickness_ * (height_ - flangeThickness_ / 2.0));
}

VEQDynBeamSection::Moments VEQDynBeamSectionTBeam::ComputeMoments() const {
    const double h = height_, b = flangeWidth_, f = flangeThickness_, t = webThickness_;
    const double web = h - f / 2.0;
    // From the middle of the flange to the centroid of all, and to that of the web.
    const double webCenter = (h + f / 2.0) / 2.0;
    // The flange lies at zero and so adds nothing to the numerator. With h = 10, b = 6, f = 2 and
    // t = 1 the web is 9 long with its middle at 5.5, and the centroid is 49.5 / 21 = 2.36 from
    // the flange's middle.
    const double centroid = webCenter * t * web / (b * f + t * web);
    // One end of the web is free and there is a single joint. About z, flange and web each add
    // their area times the square of their distance from the common centroid.
    return {ComputeFlangeTorsion() + ComputeWebTorsion(web, t) + ComputeFilletTorsion(),
            (Cube(b) * f + Cube(t) * web) / 12.0,
            (Cube(f) * b + t * Cube(web)) / 12.0 + b * f * centroid * centroid +
                t * web * (webCenter - centroid) * (webCenter - centroid)};
}

VEQDynBeamSection::Shear VEQDynBeamSectionTBeam::ComputeShear(double nu) const {
    // Unlike in the I-beam, a single flange is weighed against the web.
    const double m = flangeWidth_ * flangeThickness_ / (height_ * webThickness_), n = flangeWidth_ / height_;
    const double m2 = m * m, m3 = m2 * m;
    const double k = 10.0 * (1.0 + nu) * (1.0 + 4.0 * m) * (1.0 + 4.0 * m) /
                     ((12.0 + 96.0 * m + 276.0 * m2 + 192.0 * m3) + nu * (11.0 + 88.0 * m + 248.0 * m2 + 216.0 * m3) +
                      30.0 * n * n * (m + m2) + 10.0 * nu * n * n * (4.0 * m + 5.0 * m2 + m3));
    return {k, k};
}

// Tubes

TYVDynHRESULT VEQDynBeamSectionThickWallTube::SetRadii(double outer, double inner) {
    if (!(inner <= outer)) return TYVDynFailure;
    outer_ = outer;
    inner_ = inner;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBeamSectionThickWallTube::ComputeSectionArea(double& area) const {
    return SetArea(area, pi * (outer_ * outer_ - inner_ * inner_));
}

VEQDynBeamSection::Moments VEQDynBeamSectionThickWallTube::ComputeMoments() const {
    // The full disc less the bore; by symmetry each axis across gets half. Radii 2 and 1 give
    // 23.56 and 11.78.
    const double polar = pi / 2.0 * (Fourth(outer_) - Fourth(inner_));
    return {polar, polar / 2.0, polar / 2.0};
}

VEQDynBeamSection::Shear VEQDynBeamSectionThickWallTube::ComputeShear(double nu) const {
    // The formula joins two others: without a bore it is that of the circle, and with m = 1 that
    // of the thin tube, 2 (1 + nu) / (4 + 3 nu).
    const double m = inner_ / outer_, sum = (1.0 + m * m) * (1.0 + m * m);
    const double k = 6.0 * (1.0 + nu) * sum / ((7.0 + 6.0 * nu) * sum + (20.0 + 12.0 * nu) * m * m);
    return {k, k};
}

TYVDynHRESULT VEQDynBeamSectionThinWallTube::SetRadiusAndThickness(double radius, double thickness) {
    if (!(thickness <= radius)) return TYVDynFailure;
    radius_ = radius;
    thickness_ = thickness;
    return TYVDynSuccess;
}

TYVDynHRESULT VEQDynBeamSectionThinWallTube::ComputeSectionArea(double& area) const {
    // With the radius taken to the middle of the wall this is exact, not only for thin walls.
    return SetArea(area, 2.0 * pi * radius_ * thickness_);
}

VEQDynBeamSection::Moments VEQDynBeamSectionThinWallTube::ComputeMoments() const {
    // Powers of the thickness beyond the first are left out: radius 10 and thickness 1 give 6283,
    // where the thick tube of radii 10.5 and 9.5 has 6299.
    const double polar = 2.0 * pi * Cube(radius_) * thickness_;
    return {polar, polar / 2.0, polar / 2.0};
}

VEQDynBeamSection::Shear VEQDynBeamSectionThinWallTube::ComputeShear(double nu) const {
    // Neither radius nor thickness enters, so this is finite whatever they are.
    const double k = 2.0 * (1.0 + nu) / (4.0 + 3.0 * nu);
    return {k, k};
}
