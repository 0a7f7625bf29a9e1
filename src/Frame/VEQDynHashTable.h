#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>

#include <vector>

#include "Frame/Memory/VEQDynElementPool.h"

/// Record that a hash table finds again by its contents.
class VEQDynHashRecord {
public:
    virtual ~VEQDynHashRecord() = default;
    virtual int GetHashKey() const = 0;
    /// Only asked for records of one class.
    virtual bool IsEqual(const VEQDynHashRecord& other) const = 0;
};

/// Owns records that were made in one element pool. Equal records are not merged: look up first.
class VEQDynHashTable {
public:
    VEQDynHashTable(VEQDynElementPool& recordPool, int bucketCount);
    ~VEQDynHashTable();
    VEQDynHashTable(const VEQDynHashTable&) = delete;
    VEQDynHashTable& operator=(const VEQDynHashTable&) = delete;

    int GetCount() const { return count_; }
    /// Takes the record over; fails for null.
    TYVDynHRESULT Insert(VEQDynHashRecord* record);
    /// First record equal to the probe, in the order of insertion; null when there is none.
    VEQDynHashRecord* Find(const VEQDynHashRecord& probe) const;

    /// The next call of `Next` begins from the start.
    void ResetIterator() { bucket_ = -1; }
    /// Records bucket by bucket; null after the last one, and then from the start again.
    VEQDynHashRecord* Next();

private:
    using Bucket = std::vector<VEQDynHashRecord*>;

    std::size_t GetBucketIndex(const VEQDynHashRecord& record) const;

    VEQDynElementPool& recordPool_;
    std::vector<Bucket> buckets_;
    int count_ = 0;
    int bucket_ = -1;  // of the iteration; −1 before its start
    int position_ = 0;
};
