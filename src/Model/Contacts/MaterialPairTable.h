#pragma once

#include <functional>
#include <map>
#include <utility>

#include "Frame/VEQDynPublicRef.h"
#include "Shapes/VEQDynMaterial.h"

/// What two materials do in contact.
struct VEQDynContactProperties {
    double restitution = 0.5;
    double friction = 0.5;
    double dynamicFriction = 0.55;
    double secondFriction = 0.55;
    double frictionSpeed = 0.0;  // only an explicit entry of the table gives these three
    double dynamicFrictionSpeed = 0.0;
    double seventhValue = 0.0;
};

/// Contact properties that the host gives explicitly for pairs of materials. Holds its materials, so that a new one can
/// never take over the values of a former one at the same address.
class MaterialPairTable {
public:
    /// The order of the two does not matter. Ignored when one is missing or both are the same.
    void SetPairProperties(VEQDynMaterial* a, VEQDynMaterial* b, const VEQDynContactProperties& properties);
    /// Null when the pair has no entry.
    const VEQDynContactProperties* FindPairProperties(const VEQDynMaterial* a, const VEQDynMaterial* b) const;
    /// The speeds are in implementation units.
    void ScaleDistance(double factor);

private:
    struct Entry {
        VEQDynPublicRef<VEQDynMaterial> first;
        VEQDynPublicRef<VEQDynMaterial> second;
        VEQDynContactProperties properties;
    };
    using Key = std::pair<const VEQDynMaterial*, const VEQDynMaterial*>;  // the lower address first
    static Key MakeKey(const VEQDynMaterial* a, const VEQDynMaterial* b) {
        return std::less<>()(a, b) ? Key(a, b) : Key(b, a);
    }
    std::map<Key, Entry> entries_;
};
