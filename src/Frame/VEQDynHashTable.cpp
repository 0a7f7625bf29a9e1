/*
 * Keeps records in a fixed number of buckets, chosen by hash key, and searches a bucket in order
 * of insertion. The cursor of Next is part of the table, so only one iteration can run at a time.
 * The destructor gives the records back to the pool, so the pool must outlive the table.
 */
#include "Frame/VEQDynHashTable.h"

#include <algorithm>

// At least one bucket is made, since the index is a remainder by their number.
VEQDynHashTable::VEQDynHashTable(VEQDynElementPool& recordPool, int bucketCount)
    : recordPool_(recordPool), buckets_(std::max(bucketCount, 1)) {}

VEQDynHashTable::~VEQDynHashTable() {
    for (const Bucket& bucket : buckets_) {
        for (VEQDynHashRecord* record : bucket)
            recordPool_.Delete(record);
    }
}

std::size_t VEQDynHashTable::GetBucketIndex(const VEQDynHashRecord& record) const {
    // The cast keeps negative keys in range: −1 becomes 4294967295, which with 10 buckets gives
    // index 5.
    return static_cast<unsigned>(record.GetHashKey()) % buckets_.size();
}

TYVDynHRESULT VEQDynHashTable::Insert(VEQDynHashRecord* record) {
    if (!record) return TYVDynFailure;
    buckets_[GetBucketIndex(*record)].push_back(record);
    ++count_;
    return TYVDynSuccess;
}

VEQDynHashRecord* VEQDynHashTable::Find(const VEQDynHashRecord& probe) const {
    const Bucket& bucket = buckets_[GetBucketIndex(probe)];
    const auto found = std::find_if(bucket.begin(), bucket.end(),
                                    [&](const VEQDynHashRecord* record) { return record->IsEqual(probe); });
    return found == bucket.end() ? nullptr : *found;
}

VEQDynHashRecord* VEQDynHashTable::Next() {
    const int nbBuckets = buckets_.size();
    if (bucket_ < 0) {
        bucket_ = 0;
        position_ = 0;
    } else {
        ++position_;
    }
    for (; bucket_ < nbBuckets; ++bucket_, position_ = 0) {
        const Bucket& bucket = buckets_[bucket_];
        if (position_ < std::ssize(bucket)) return bucket[position_];
    }
    ResetIterator();
    return nullptr;
}
