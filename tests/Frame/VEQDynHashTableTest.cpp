/*
 * Checks a table that spreads records over buckets by their key and finds them by equality within
 * one bucket. The records come from an element pool, and walking the table visits the buckets in
 * turn.
 */
#include "Frame/VEQDynHashTable.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include "tests/CountingAllocator.h"

namespace {

// Equality looks at the name alone, so key and name can disagree on purpose.
struct Named : VEQDynHashRecord {
    Named(int key, int name) : key(key), name(name) {}
    int GetHashKey() const override { return key; }
    bool IsEqual(const VEQDynHashRecord& other) const override { return name == static_cast<const Named&>(other).name; }
    int key, name;
};

TEST(HashTable, FindsRecordsAndWalksThemBucketByBucket) {
    CountingAllocator allocator;
    VEQDynElementPool pool(allocator, sizeof(Named), 32);
    VEQDynHashTable table(pool, 10);
    EXPECT_EQ(table.Next(), nullptr);
    EXPECT_EQ(table.Insert(nullptr), TYVDynFailure);
    for (const int key : {7, 3, 13})
        EXPECT_EQ(table.Insert(pool.New<Named>(key, 100 + key)), TYVDynSuccess);
    EXPECT_EQ(table.GetCount(), 3);

    EXPECT_EQ(static_cast<Named*>(table.Find(Named(13, 113)))->key, 13);
    // Name 107 belongs to key 7 in bucket 7, but key 13 leads to 13 % 10 = 3, where it is not
    // found.
    EXPECT_EQ(table.Find(Named(13, 107)), nullptr) << "lies in another bucket";
    // The smallest int has no positive counterpart, yet it must still lead to a valid bucket.
    EXPECT_EQ(table.Find(Named(std::numeric_limits<int>::min(), 0)), nullptr);

    for (int round = 0; round < 2; ++round) {
        std::vector<int> keys;
        while (const VEQDynHashRecord* record = table.Next())
            keys.push_back(record->GetHashKey());
        // Keys 3 and 13 share bucket 3 in the order of insertion, and 7 follows. The second round
        // works because the walk starts over after returning null.
        EXPECT_EQ(keys, (std::vector<int>{3, 13, 7}));
    }
}

}  // namespace
