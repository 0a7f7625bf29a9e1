#pragma once

#include "Support/VEQTYVTransformation.h"

/// Ray that is carried by a shape or cast at one. Its direction has any length.
struct VEQDynRay {
    VEQTYV3Point origin;
    VEQTYV3Vector direction;
    double length = 0.0;
    double reach = 0.0;  // beyond its end, where it still sees what it does not touch

    double GetLength() const { return length; }
    void SetLength(double newLength) { length = newLength; }

    /// The ray of the placement's own frame, seen from the frame that the placement is given in.
    VEQDynRay Transform(const VEQTYVTransformation& placement) const {
        return {placement * origin, placement * direction, length, reach};
    }
    /// The way back.
    VEQDynRay InverseTransform(const VEQTYVTransformation& placement) const { return Transform(placement.Inverse()); }
    /// Converts the ray to another unit of length.
    void Scale(double factor) {
        origin = origin * factor;
        direction *= factor;
        length *= factor;
        reach *= factor;
    }
};
