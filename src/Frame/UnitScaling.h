#pragma once

#include <TYVDynamics/TYVDynFactory.h>

#include "Support/VEQTYVTransformation.h"

// The host works in units and coordinates of its own ("user"), the model in others ("implementation"). A user length L
// is L·s there, a user mass M is M·m and a user position p is p·s + o, with the factory's distance scale s, mass scale
// m and translate origin o. Velocities and other vectors scale like lengths; a force takes both scales, a torque or a
// moment of inertia the distance scale twice.

inline VEQTYV3Vector GetTranslateOriginVector(TYVDynFactory& factory) {
    VEQTYV3Vector origin;
    factory.GetTranslateOrigin(&origin.x, &origin.y, &origin.z);
    return origin;
}

inline double ToImplDistance(TYVDynFactory& factory, double length) {
    return length * factory.GetScaleDistance();
}
inline double FromImplDistance(TYVDynFactory& factory, double length) {
    return length / factory.GetScaleDistance();
}
inline double ToImplMass(TYVDynFactory& factory, double mass) {
    return mass * factory.GetScaleMass();
}
inline double FromImplMass(TYVDynFactory& factory, double mass) {
    return mass / factory.GetScaleMass();
}

inline VEQTYV3Vector ToImplDistanceVector(TYVDynFactory& factory, const VEQTYV3Vector& v) {
    return v * factory.GetScaleDistance();
}
inline VEQTYV3Vector FromImplDistanceVector(TYVDynFactory& factory, const VEQTYV3Vector& v) {
    return v / factory.GetScaleDistance();
}
inline VEQTYV3Vector ToImplMassVector(TYVDynFactory& factory, const VEQTYV3Vector& v) {
    return v * factory.GetScaleMass();
}

/// A force or a linear impulse, as a number or a vector.
template <class Force>
Force ToImplForce(TYVDynFactory& factory, const Force& force) {
    return force * (factory.GetScaleMass() * factory.GetScaleDistance());
}
template <class Force>
Force FromImplForce(TYVDynFactory& factory, const Force& force) {
    return force / (factory.GetScaleMass() * factory.GetScaleDistance());
}
/// A torque, an energy or a moment of inertia, as a number or a vector.
template <class Torque>
Torque ToImplTorque(TYVDynFactory& factory, const Torque& torque) {
    return ToImplForce(factory, torque) * factory.GetScaleDistance();
}
template <class Torque>
Torque FromImplTorque(TYVDynFactory& factory, const Torque& torque) {
    return FromImplForce(factory, torque) / factory.GetScaleDistance();
}

inline VEQTYV3Point ToImplPosition(TYVDynFactory& factory, const VEQTYV3Vector& p) {
    return p * factory.GetScaleDistance() + GetTranslateOriginVector(factory);
}
inline VEQTYV3Point FromImplPosition(TYVDynFactory& factory, const VEQTYV3Vector& p) {
    return (p - GetTranslateOriginVector(factory)) / factory.GetScaleDistance();
}

/// Placement relative to something: the origin does not count.
inline VEQTYVTransformation ToImplTransformation(TYVDynFactory& factory, const VEQTYVTransformation& t) {
    return {ToImplDistanceVector(factory, t.GetVector()), t.GetMatrix()};
}
inline VEQTYVTransformation FromImplTransformation(TYVDynFactory& factory, const VEQTYVTransformation& t) {
    return {FromImplDistanceVector(factory, t.GetVector()), t.GetMatrix()};
}
/// Placement in the world.
inline VEQTYVTransformation ToImplPlacement(TYVDynFactory& factory, const VEQTYVTransformation& t) {
    return {ToImplPosition(factory, t.GetVector()), t.GetMatrix()};
}
inline VEQTYVTransformation FromImplPlacement(TYVDynFactory& factory, const VEQTYVTransformation& t) {
    return {FromImplPosition(factory, t.GetVector()), t.GetMatrix()};
}
