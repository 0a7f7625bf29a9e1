/*
 * Writes a spatial vector as text: angular part, linear part, then the name of the type.
 */
#include "Numerics/VEQDynRRSpatialVector.h"

#include "Support/VEQTYVStream.h"

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRSpatialVector& x) {
    return stream << "W = " << x.GetW() << ", V = " << x.GetV()
                  << ", Type = " << (x.GetType() == VEQDynRRSpatialVector::eForce ? "eForce" : "eMotion");
}
