#include "Collision/VEQDynHashRecordCollisionDescription.h"

#include <cstdint>

#include "Shapes/VEQDynShape.h"

VEQDynHashRecordCollisionDescription::VEQDynHashRecordCollisionDescription(VEQDynShape* a, VEQDynShape* b,
                                                                           VEQDynHashKeyCallBack callback)
    : shapes_{a, b} {
    for (int i = 0; i < 2; ++i) {
        if (shapes_[i]) tags_[i] = shapes_[i]->GetTag();
    }
    if (callback) callback(shapes_, keys_);
}

int VEQDynHashRecordCollisionDescription::GetHashKey() const {
    // Unsigned, because the products are meant to wrap.
    const std::uint32_t k0 = static_cast<std::uint32_t>(keys_[0]), k1 = static_cast<std::uint32_t>(keys_[1]);
    const std::uint32_t scattered = ((k0 * k1 * 214013 + 2531011) >> 16) & 0x7fff;
    const std::uint32_t hash = (scattered + k0) ^ k1;
    return static_cast<int>(hash >> 31 ? 0 - hash : hash);
}

bool VEQDynHashRecordCollisionDescription::IsEqual(const VEQDynHashRecord& other) const {
    const auto& record = static_cast<const VEQDynHashRecordCollisionDescription&>(other);
    return std::ranges::equal(shapes_, record.shapes_) && std::ranges::equal(keys_, record.keys_);
}
