#include "Collision/VEQDynHashRecordCollisionDescription.h"

#include <gtest/gtest.h>

#include "tests/CountingAllocator.h"

namespace {

using Record = VEQDynHashRecordCollisionDescription;

TEST(CollisionRecord, IsFoundByItsPairAndKeys) {
    CountingAllocator allocator;
    VEQDynElementPool pool(allocator, sizeof(Record), 32);
    VEQDynHashTable table(pool, 256);
    const auto key = [](VEQDynShape* const*, int keys[2]) {
        keys[0] = 7;
        keys[1] = -3;
    };
    auto* record = pool.New<Record>(nullptr, nullptr, key);
    record->description.contacts.Resize(1);
    record->description.contacts[0].depth = 0.5;
    table.Insert(record);

    const auto* found = static_cast<const Record*>(table.Find(Record(nullptr, nullptr, key)));
    ASSERT_NE(found, nullptr);
    EXPECT_EQ(found->description.contacts[0].depth, 0.5);
    EXPECT_EQ(table.Find(Record(nullptr, nullptr, nullptr)), nullptr) << "has other keys";
}

TEST(CollisionRecord, HashKeysWrapAndAreNotNegative) {
    EXPECT_EQ(Record(nullptr, nullptr, nullptr).GetHashKey(), 38);
    const auto extreme = [](VEQDynShape* const*, int keys[2]) {
        keys[0] = 0x7fffffff;
        keys[1] = -1;
    };
    EXPECT_GE(Record(nullptr, nullptr, extreme).GetHashKey(), 0);
}

}  // namespace
