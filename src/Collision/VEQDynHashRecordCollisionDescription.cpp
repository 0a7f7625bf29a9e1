#include "Collision/VEQDynHashRecordCollisionDescription.h"

#include <cstdint>

#include "Shapes/VEQDynShape.h"

VEQDynHashRecordCollisionDescription::VEQDynHashRecordCollisionDescription(VEQDynShape* a, VEQDynShape* b,
                                                                           VEQDynHashKeyCallBack callback)
    : pair_{{a, b}} {
    for (int i = 0; i < 2; ++i) {
        if (pair_.shapes[i]) pair_.tags[i] = pair_.shapes[i]->GetTag();
    }
    if (callback) callback(pair_.shapes, pair_.keys);
}

int VEQDynHashRecordCollisionDescription::GetHashKey() const {
    // Unsigned, because the products are meant to wrap.
    const std::uint32_t k0 = static_cast<std::uint32_t>(pair_.keys[0]), k1 = static_cast<std::uint32_t>(pair_.keys[1]);
    const std::uint32_t scattered = ((k0 * k1 * 214013 + 2531011) >> 16) & 0x7fff;
    const std::uint32_t hash = (scattered + k0) ^ k1;
    return static_cast<int>(hash >> 31 ? 0 - hash : hash);
}

bool VEQDynHashRecordCollisionDescription::IsEqual(const VEQDynHashRecord& other) const {
    return pair_ == static_cast<const VEQDynHashRecordCollisionDescription&>(other).pair_;
}
