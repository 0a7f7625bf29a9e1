/*
 * Offers hosts cross-sections of several shapes, from which a beam's stiffness can be worked out.
 * Each shape passes its dimensions unconverted to an implementation object, which judges them and
 * does the geometry. Setters turn away bad numbers first; shapes with more than one dimension then
 * send the outcome through HasTaken, which reports a refusal and yields false. The base class
 * answers for area and second moments whatever the shape, and TYVDynBeam::SetSection needs just
 * these two, so the dimensions should be set before a beam is given the section.
 */
#include <TYVDynamics/TYVDynBeamSection.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Joint/Springs/VEQDynBeamSection.h"

namespace {

/// Whether the section has taken its dimensions; the host hears of it when it has not.
bool HasTaken(TYVDynHRESULT result, const HostCall& call, bool isWiderThanHigh = false) {
    if (result == TYVDynSuccess) return true;
    // The caller's flag picks the message, not the result code. The advice for a wide section
    // works because swapping the sides exchanges the two bending moments, and a quarter turn of
    // both frames about x, the beam's long axis, brings each moment back to its direction. Callers
    // that leave the flag out get the general message.
    Report(call, isWiderThanHigh
                     ? "the section is wider than high: swap its sides, and turn both frames of the beam by "
                       "a right angle about x"
                     : "no section has these dimensions; nothing has been changed");
    return false;
}

}  // namespace

TYVDynBeamSection::TYVDynBeamSection(VEQDynBeamSection& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

// This unchecked downcast rests on the constructor taking only a VEQDynBeamSection. Each shape
// below narrows the same pointer further, resting on its own constructor in the same way.
VEQDynBeamSection& TYVDynBeamSection::GetTYVDynBeamSectionImpl() const {
    return static_cast<VEQDynBeamSection&>(*GetImplementation());
}

// The result code becomes a plain bool. TYVDynBeam::SetSection gives up on false before it changes
// the beam.
bool TYVDynBeamSection::ComputeSectionArea(double* area) const {
    return GetTYVDynBeamSectionImpl().ComputeSectionArea(*area) == TYVDynSuccess;
}

// The order matters: TYVDynBeam::SetSectionProperties reads moments[0] as torsion, moments[1] as
// bending about y and moments[2] as bending about z. A different order would make the beam stiff
// in the wrong direction.
bool TYVDynBeamSection::ComputeSecondMoments(double moments[3]) const {
    return GetTYVDynBeamSectionImpl().ComputeSecondMoments(moments[0], moments[1], moments[2]) == TYVDynSuccess;
}

// TYVDynBeam::SetSection does not ask for these, as its formulas leave out shear deflection. A
// host that wants shear included can build its own matrix and pass it to SetStiffnessMatrix.
bool TYVDynBeamSection::ComputeShearCoefficients(double poissonRatio, double coefficients[2]) const {
    return GetTYVDynBeamSectionImpl().ComputeShearCoefficients(poissonRatio, coefficients[0], coefficients[1]) ==
           TYVDynSuccess;
}

// Circular

TYVDynBeamSectionCircular* TYVDynFactory::CreateBeamSectionCircular() {
    // No dimensions are passed at creation, here or for the other shapes; they arrive through the
    // setter.
    return Create<TYVDynBeamSectionCircular>(allocator_);
}

TYVDynBeamSectionCircular::TYVDynBeamSectionCircular(VEQDynBeamSectionCircular& implementation, TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionCircular& TYVDynBeamSectionCircular::GetTYVDynBeamSectionCircularImpl() const {
    return static_cast<VEQDynBeamSectionCircular&>(*GetImplementation());
}

// Returns nothing and does not go through HasTaken, unlike the setters of the other shapes;
// GetRadius tells which radius is in force. Beams that were given this section earlier keep their
// stiffness, because SetSection stores the computed numbers and not the section.
void TYVDynBeamSectionCircular::SetRadius(double radius) {
    if (RefuseBadNumbers(*this, radius)) return;
    GetTYVDynBeamSectionCircularImpl().SetRadius(radius);
}

double TYVDynBeamSectionCircular::GetRadius() const {
    return GetTYVDynBeamSectionCircularImpl().GetRadius();
}

// Elliptical

TYVDynBeamSectionElliptical* TYVDynFactory::CreateBeamSectionElliptical() {
    return Create<TYVDynBeamSectionElliptical>(allocator_);
}

TYVDynBeamSectionElliptical::TYVDynBeamSectionElliptical(VEQDynBeamSectionElliptical& implementation,
                                                         TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionElliptical& TYVDynBeamSectionElliptical::GetTYVDynBeamSectionEllipticalImpl() const {
    return static_cast<VEQDynBeamSectionElliptical&>(*GetImplementation());
}

// The major axis counts as the height. If major 1 and minor 2 are refused, the host is told to
// swap the sides; if major 2 and minor 1 are refused, it gets the general message. The comparison
// has no effect on dimensions that are accepted.
bool TYVDynBeamSectionElliptical::SetSemiAxes(double major, double minor) {
    if (RefuseBadNumbers(*this, major, minor)) return false;
    return HasTaken(GetTYVDynBeamSectionEllipticalImpl().SetSemiAxes(major, minor), *this, minor > major);
}

double TYVDynBeamSectionElliptical::GetSemiMinorAxis() const {
    return GetTYVDynBeamSectionEllipticalImpl().GetSemiMinorAxis();
}

double TYVDynBeamSectionElliptical::GetSemiMajorAxis() const {
    return GetTYVDynBeamSectionEllipticalImpl().GetSemiMajorAxis();
}

// Rectangular

TYVDynBeamSectionRectangular* TYVDynFactory::CreateBeamSectionRectangular() {
    return Create<TYVDynBeamSectionRectangular>(allocator_);
}

TYVDynBeamSectionRectangular::TYVDynBeamSectionRectangular(VEQDynBeamSectionRectangular& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionRectangular& TYVDynBeamSectionRectangular::GetTYVDynBeamSectionRectangularImpl() const {
    return static_cast<VEQDynBeamSectionRectangular&>(*GetImplementation());
}

// Equal sides do not count as wider than high, so a refused square gets the general message, while
// a refused width of 3 with height 2 gets the advice to swap. Bad numbers end the call earlier,
// without reaching HasTaken.
bool TYVDynBeamSectionRectangular::SetDimensions(double width, double height) {
    if (RefuseBadNumbers(*this, width, height)) return false;
    return HasTaken(GetTYVDynBeamSectionRectangularImpl().SetDimensions(width, height), *this, width > height);
}

// The number is the implementation's own count. Nothing in this layer ties it to the argument
// order of SetDimensions, so check there before taking dimension 1 for the width. The same goes
// for the other shapes with numbered dimensions.
double TYVDynBeamSectionRectangular::GetDimension1() const {
    return GetTYVDynBeamSectionRectangularImpl().GetDimension1();
}

double TYVDynBeamSectionRectangular::GetDimension2() const {
    return GetTYVDynBeamSectionRectangularImpl().GetDimension2();
}

// HollowRectangular

TYVDynBeamSectionHollowRectangular* TYVDynFactory::CreateBeamSectionHollowRectangular() {
    return Create<TYVDynBeamSectionHollowRectangular>(allocator_);
}

TYVDynBeamSectionHollowRectangular::TYVDynBeamSectionHollowRectangular(
    VEQDynBeamSectionHollowRectangular& implementation, TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionHollowRectangular& TYVDynBeamSectionHollowRectangular::GetTYVDynBeamSectionHollowRectangularImpl()
    const {
    return static_cast<VEQDynBeamSectionHollowRectangular&>(*GetImplementation());
}

// Each side is followed by its wall, so the height comes third here but second for the solid
// rectangle. All four are doubles, and a mix-up still compiles. Only width and height choose the
// message; the walls play no part in it.
bool TYVDynBeamSectionHollowRectangular::SetDimensions(double width, double sideWall, double height, double topWall) {
    if (RefuseBadNumbers(*this, width, sideWall, height, topWall)) return false;
    return HasTaken(GetTYVDynBeamSectionHollowRectangularImpl().SetDimensions(width, sideWall, height, topWall), *this,
                    width > height);
}

double TYVDynBeamSectionHollowRectangular::GetDimension1() const {
    return GetTYVDynBeamSectionHollowRectangularImpl().GetDimension1();
}

double TYVDynBeamSectionHollowRectangular::GetDimension2() const {
    return GetTYVDynBeamSectionHollowRectangularImpl().GetDimension2();
}

double TYVDynBeamSectionHollowRectangular::GetDimension3() const {
    return GetTYVDynBeamSectionHollowRectangularImpl().GetDimension3();
}

double TYVDynBeamSectionHollowRectangular::GetDimension4() const {
    return GetTYVDynBeamSectionHollowRectangularImpl().GetDimension4();
}

// IBeam

TYVDynBeamSectionIBeam* TYVDynFactory::CreateBeamSectionIBeam() {
    return Create<TYVDynBeamSectionIBeam>(allocator_);
}

TYVDynBeamSectionIBeam::TYVDynBeamSectionIBeam(VEQDynBeamSectionIBeam& implementation, TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionIBeam& TYVDynBeamSectionIBeam::GetTYVDynBeamSectionIBeamImpl() const {
    return static_cast<VEQDynBeamSectionIBeam&>(*GetImplementation());
}

// The height comes first here, before the flange width, the reverse of the rectangles. No flag
// goes to HasTaken, so a refused section with flange width 2 and height 1 gets the general message
// and no advice to swap.
bool TYVDynBeamSectionIBeam::SetDimensions(double height, double flangeWidth, double flangeThickness,
                                           double webThickness, double filletRadius) {
    if (RefuseBadNumbers(*this, height, flangeWidth, flangeThickness, webThickness, filletRadius)) return false;
    return HasTaken(
        GetTYVDynBeamSectionIBeamImpl().SetDimensions(height, flangeWidth, flangeThickness, webThickness, filletRadius),
        *this);
}

double TYVDynBeamSectionIBeam::GetDimension1() const {
    return GetTYVDynBeamSectionIBeamImpl().GetDimension1();
}

double TYVDynBeamSectionIBeam::GetDimension2() const {
    return GetTYVDynBeamSectionIBeamImpl().GetDimension2();
}

double TYVDynBeamSectionIBeam::GetDimension3() const {
    return GetTYVDynBeamSectionIBeamImpl().GetDimension3();
}

double TYVDynBeamSectionIBeam::GetDimension4() const {
    return GetTYVDynBeamSectionIBeamImpl().GetDimension4();
}

double TYVDynBeamSectionIBeam::GetDimension5() const {
    return GetTYVDynBeamSectionIBeamImpl().GetDimension5();
}

// TBeam

TYVDynBeamSectionTBeam* TYVDynFactory::CreateBeamSectionTBeam() {
    return Create<TYVDynBeamSectionTBeam>(allocator_);
}

TYVDynBeamSectionTBeam::TYVDynBeamSectionTBeam(VEQDynBeamSectionTBeam& implementation, TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionTBeam& TYVDynBeamSectionTBeam::GetTYVDynBeamSectionTBeamImpl() const {
    return static_cast<VEQDynBeamSectionTBeam&>(*GetImplementation());
}

// Takes the same five arguments in the same order as the I-beam, but the two classes share only
// TYVDynBeamSection, so a change to the checks or the report in one has to be repeated in the
// other.
bool TYVDynBeamSectionTBeam::SetDimensions(double height, double flangeWidth, double flangeThickness,
                                           double webThickness, double filletRadius) {
    if (RefuseBadNumbers(*this, height, flangeWidth, flangeThickness, webThickness, filletRadius)) return false;
    return HasTaken(
        GetTYVDynBeamSectionTBeamImpl().SetDimensions(height, flangeWidth, flangeThickness, webThickness, filletRadius),
        *this);
}

double TYVDynBeamSectionTBeam::GetDimension1() const {
    return GetTYVDynBeamSectionTBeamImpl().GetDimension1();
}

double TYVDynBeamSectionTBeam::GetDimension2() const {
    return GetTYVDynBeamSectionTBeamImpl().GetDimension2();
}

double TYVDynBeamSectionTBeam::GetDimension3() const {
    return GetTYVDynBeamSectionTBeamImpl().GetDimension3();
}

double TYVDynBeamSectionTBeam::GetDimension4() const {
    return GetTYVDynBeamSectionTBeamImpl().GetDimension4();
}

double TYVDynBeamSectionTBeam::GetDimension5() const {
    return GetTYVDynBeamSectionTBeamImpl().GetDimension5();
}

// ThickWallTube

TYVDynBeamSectionThickWallTube* TYVDynFactory::CreateBeamSectionThickWallTube() {
    return Create<TYVDynBeamSectionThickWallTube>(allocator_);
}

TYVDynBeamSectionThickWallTube::TYVDynBeamSectionThickWallTube(VEQDynBeamSectionThickWallTube& implementation,
                                                               TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionThickWallTube& TYVDynBeamSectionThickWallTube::GetTYVDynBeamSectionThickWallTubeImpl() const {
    return static_cast<VEQDynBeamSectionThickWallTube&>(*GetImplementation());
}

// The outer radius comes first. Swapped radii still compile and pass the number check if both are
// good numbers, which leaves the verdict to the implementation. A round section has no wider side,
// so the general message serves for a refusal.
bool TYVDynBeamSectionThickWallTube::SetRadii(double outer, double inner) {
    if (RefuseBadNumbers(*this, outer, inner)) return false;
    return HasTaken(GetTYVDynBeamSectionThickWallTubeImpl().SetRadii(outer, inner), *this);
}

double TYVDynBeamSectionThickWallTube::GetOuterRadius() const {
    return GetTYVDynBeamSectionThickWallTubeImpl().GetOuterRadius();
}

double TYVDynBeamSectionThickWallTube::GetInnerRadius() const {
    return GetTYVDynBeamSectionThickWallTubeImpl().GetInnerRadius();
}

// ThinWallTube

TYVDynBeamSectionThinWallTube* TYVDynFactory::CreateBeamSectionThinWallTube() {
    return Create<TYVDynBeamSectionThinWallTube>(allocator_);
}

TYVDynBeamSectionThinWallTube::TYVDynBeamSectionThinWallTube(VEQDynBeamSectionThinWallTube& implementation,
                                                             TYVDynFactory& factory)
    : TYVDynBeamSection(implementation, factory) {}

VEQDynBeamSectionThinWallTube& TYVDynBeamSectionThinWallTube::GetTYVDynBeamSectionThinWallTubeImpl() const {
    return static_cast<VEQDynBeamSectionThinWallTube&>(*GetImplementation());
}

// The second number is the wall itself, not a second radius as in SetRadii: a wall of 1 is passed
// as 1 here, but as radii such as 5 and 4 there.
bool TYVDynBeamSectionThinWallTube::SetRadiusAndThickness(double radius, double thickness) {
    if (RefuseBadNumbers(*this, radius, thickness)) return false;
    return HasTaken(GetTYVDynBeamSectionThinWallTubeImpl().SetRadiusAndThickness(radius, thickness), *this);
}

// Like the other getters of dimensions, this returns the implementation's number without
// conversion, just as the setter passed its numbers in.
double TYVDynBeamSectionThinWallTube::GetRadius() const {
    return GetTYVDynBeamSectionThinWallTubeImpl().GetRadius();
}

double TYVDynBeamSectionThinWallTube::GetThickness() const {
    return GetTYVDynBeamSectionThinWallTubeImpl().GetThickness();
}
