#include "Model/Contacts/MaterialPairTable.h"

void MaterialPairTable::SetPairProperties(VEQDynMaterial* a, VEQDynMaterial* b,
                                          const VEQDynContactProperties& properties) {
    if (!a || !b || a == b) return;
    entries_[MakeKey(a, b)] = {VEQDynPublicRef<VEQDynMaterial>(a), VEQDynPublicRef<VEQDynMaterial>(b), properties};
}

const VEQDynContactProperties* MaterialPairTable::FindPairProperties(const VEQDynMaterial* a,
                                                                     const VEQDynMaterial* b) const {
    if (entries_.empty() || !a || !b) return nullptr;
    const auto found = entries_.find(MakeKey(a, b));
    return found == entries_.end() ? nullptr : &found->second.properties;
}

void MaterialPairTable::ScaleDistance(double factor) {
    for (auto& [key, entry] : entries_) {
        entry.properties.frictionSpeed *= factor;
        entry.properties.dynamicFrictionSpeed *= factor;
    }
}
