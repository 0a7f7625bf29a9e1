#pragma once

#include <span>

#include "Frame/Memory/ModelArray.h"
#include "Support/VEQTYV3Vector.h"
#include "Support/VEQTYVArray.h"

/// Uniform grid of cubic cells over unbounded space, hashed into a fixed number of buckets. It tells which items lie
/// near a point; an item is a number that only the owner of the table understands, such as the index of a triangle.
///
/// An item stands in every cell that the box of its points, grown by a margin, overlaps, and a query looks into the one
/// cell of its point: insert with a margin as large as the distances you look for.
class VEQDynSpatialHashTable {
public:
    explicit VEQDynSpatialHashTable(int nbBuckets, ModelMemory<int> memory = {});

    /// 1 at first. Items that are already in the table do not move.
    void SetInverseCellSize(double inverseCellSize) { inverseCellSize_ = inverseCellSize; }

    /// The first insertion into a bucket under another stamp than before forgets what it held, so the table need not be
    /// emptied between steps: count the stamp up instead.
    void Insert(int item, std::span<const VEQTYV3Vector> points, double margin, int stamp);
    void Insert(int item, const VEQTYV3Vector& point, double margin, int stamp) {
        Insert(item, std::span(&point, 1), margin, stamp);
    }
    void RemoveAll();

    /// Appends the items of the point's cell in the order of insertion, and all items that are very large compared with
    /// the cells. Several threads may query at once.
    void Query(const VEQTYV3Vector& point, VEQTYVArray<int>& items) const;

    /// The largest number of entries in one bucket; −1 without buckets.
    int GetMaxCellCount() const;

private:
    static constexpr int none = -1;

    struct Cell {
        int x, y, z;
        bool operator==(const Cell&) const = default;
    };
    /// Link of a bucket's chain. It knows its cell, because cells share buckets.
    struct Entry {
        int item;
        Cell cell;
        int next;
    };
    struct Bucket {
        int first = none;
        int last = none;
        int stamp = 0;
    };

    Cell GetCell(const VEQTYV3Vector& point) const;
    std::size_t GetBucketIndex(const Cell& cell) const;
    void Insert(Bucket& bucket, int item, const Cell& cell, int stamp);

    double inverseCellSize_ = 1.0;
    ModelArray<Bucket> buckets_;
    Bucket largeItems_;  // forgotten with the first insertion of any item under another stamp
    int lastStamp_ = 0;
    ModelArray<Entry> entries_;
    int firstFree_ = none;  // chain of entries that are not in use
};
