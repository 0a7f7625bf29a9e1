/*
 * Edits the law of a force field and adds buoyancy as a field with a fluid density and a factor. A
 * law is changed as a whole: it is copied from the model, edited and set again, so terms that an
 * edit does not touch keep their values. Setters convert host units by the dimension of each term,
 * and the scaling methods apply the same dimensions to values already stored. Buoyancy first lets
 * the base class scale the law and then scales its own density.
 */
#include <TYVDynamics/TYVDynForceField.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/Forces/VEQDynForceField.h"

namespace {

// GetLaw is read into a local copy, so an edit has no effect on the field until SetLaw hands the
// copy back.
template <class Edit>
void ChangeLaw(VEQDynForceField& field, Edit edit) {
    VEQDynFieldLaw law = field.GetLaw();
    edit(law);
    field.SetLaw(law);
}

}  // namespace

TYVDynForceField* TYVDynFactory::CreateForceField() {
    return Create<TYVDynForceField>(allocator_);
}

TYVDynForceField::TYVDynForceField(VEQDynForceField& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynForceField& TYVDynForceField::GetTYVDynForceFieldImpl() const {
    return static_cast<VEQDynForceField&>(*GetImplementation());
}

// Force, torque, their rates and both coefficients are all proportional to mass, so each term
// takes the factor once.
void TYVDynForceField::ScaleMass(double factor) {
    ChangeLaw(GetTYVDynForceFieldImpl(), [&](VEQDynFieldLaw& law) {
        law.positionCoefficient1 *= factor;
        law.positionCoefficient2 *= factor;
        for (VEQTYV3Vector* v : {&law.force, &law.forceRate, &law.torque, &law.torqueRate})
            *v *= factor;
    });
}

// Each term takes the factor once for every power of length in its unit. With a factor of 100, a
// force of 5 becomes 500 and a torque of 5 becomes 50000. A torque per length takes one power,
// while a force per length has none, so forceRate and positionCoefficient2 stay as they are.
void TYVDynForceField::ScaleDistance(double factor) {
    ChangeLaw(GetTYVDynForceFieldImpl(), [&](VEQDynFieldLaw& law) {
        law.positionCoefficient1 *= factor;
        law.force *= factor;
        law.torque *= factor * factor;
        law.torqueRate *= factor;
    });
}

void TYVDynForceField::SetForce(double fx, double fy, double fz) {
    if (RefuseBadNumbers(*this, fx, fy, fz)) return;
    ChangeLaw(GetTYVDynForceFieldImpl(),
              [&](VEQDynFieldLaw& law) { law.force = ToImplForce(*GetTYVDynFactory(), VEQTYV3Vector(fx, fy, fz)); });
}

void TYVDynForceField::SetPositionCoefficients(double k1, double k2) {
    if (RefuseBadNumbers(*this, k1, k2)) return;
    ChangeLaw(GetTYVDynForceFieldImpl(), [&](VEQDynFieldLaw& law) {
        // The first coefficient converts as a force and the second as a mass, matching
        // ScaleDistance, which scales the first and leaves the second.
        law.positionCoefficient1 = ToImplForce(*GetTYVDynFactory(), k1);
        law.positionCoefficient2 = ToImplMass(*GetTYVDynFactory(), k2);
    });
}

void TYVDynForceField::SetForceRate(double gx, double gy, double gz) {
    if (RefuseBadNumbers(*this, gx, gy, gz)) return;
    ChangeLaw(GetTYVDynForceFieldImpl(), [&](VEQDynFieldLaw& law) {
        // A force per length has the dimension of mass over time squared, so the mass conversion
        // fits.
        law.forceRate = ToImplMassVector(*GetTYVDynFactory(), {gx, gy, gz});
    });
}

void TYVDynForceField::SetTorque(double tx, double ty, double tz) {
    if (RefuseBadNumbers(*this, tx, ty, tz)) return;
    ChangeLaw(GetTYVDynForceFieldImpl(),
              [&](VEQDynFieldLaw& law) { law.torque = ToImplTorque(*GetTYVDynFactory(), VEQTYV3Vector(tx, ty, tz)); });
}

void TYVDynForceField::SetTorqueRate(double tx, double ty, double tz) {
    if (RefuseBadNumbers(*this, tx, ty, tz)) return;
    ChangeLaw(GetTYVDynForceFieldImpl(), [&](VEQDynFieldLaw& law) {
        // A torque per length has the dimension of a force, hence the force conversion.
        law.torqueRate = ToImplForce(*GetTYVDynFactory(), VEQTYV3Vector(tx, ty, tz));
    });
}

// Buoyancy

namespace {

/// Model units of density per unit of the host.
double GetDensityScale(const TYVDynFactory& factory) {
    // With a mass scale of 1 and a distance scale of 1000 the result is 1e-9, so a host density of
    // 1000 is stored as 1e-6.
    const double d = factory.GetScaleDistance();
    return factory.GetScaleMass() / (d * d * d);
}

}  // namespace

TYVDynBuoyancy* TYVDynFactory::CreateBuoyancy(double fluidDensity, double factor) {
    if (RefuseBadNumbers(*this, fluidDensity, factor)) return nullptr;
    return Publish<TYVDynBuoyancy>(MakeObject<VEQDynBuoyancy>(allocator_, allocator_), fluidDensity, factor);
}

TYVDynBuoyancy::TYVDynBuoyancy(VEQDynBuoyancy& implementation, TYVDynFactory& factory, double fluidDensity,
                               double factor)
    : TYVDynForceField(implementation, factory) {
    // The base constructor has to run first, as these setters need the implementation and the
    // factory. The class name in the call fixes which version runs.
    TYVDynBuoyancy::SetFluidDensity(fluidDensity);
    TYVDynBuoyancy::SetFactor(factor);
}

VEQDynBuoyancy& TYVDynBuoyancy::GetTYVDynBuoyancyImpl() const {
    return static_cast<VEQDynBuoyancy&>(*GetImplementation());
}

void TYVDynBuoyancy::ScaleMass(double factor) {
    TYVDynForceField::ScaleMass(factor);
    VEQDynBuoyancy& buoyancy = GetTYVDynBuoyancyImpl();
    // Works on the stored density directly; the public setter would apply the host's scale on top.
    buoyancy.SetFluidDensity(buoyancy.GetFluidDensity() * factor);
}

void TYVDynBuoyancy::ScaleDistance(double factor) {
    TYVDynForceField::ScaleDistance(factor);
    VEQDynBuoyancy& buoyancy = GetTYVDynBuoyancyImpl();
    // Density falls with the cube of length: a factor of 10 turns 1000 into 1.
    buoyancy.SetFluidDensity(buoyancy.GetFluidDensity() / (factor * factor * factor));
}

void TYVDynBuoyancy::SetFluidDensity(double density) {
    if (RefuseBadNumbers(*this, density)) return;
    GetTYVDynBuoyancyImpl().SetFluidDensity(density * GetDensityScale(*GetTYVDynFactory()));
}

double TYVDynBuoyancy::GetFluidDensity() const {
    return GetTYVDynBuoyancyImpl().GetFluidDensity() / GetDensityScale(*GetTYVDynFactory());
}

// The factor is stored and returned without conversion, and neither ScaleMass nor ScaleDistance
// touches it.
void TYVDynBuoyancy::SetFactor(double factor) {
    if (RefuseBadNumbers(*this, factor)) return;
    GetTYVDynBuoyancyImpl().SetFactor(factor);
}

double TYVDynBuoyancy::GetFactor() const {
    return GetTYVDynBuoyancyImpl().GetFactor();
}
