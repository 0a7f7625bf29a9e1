/*
 * Keeps items in chains of entries that all live in one array and are linked by index. An
 * insertion turns the points into a block of cells and appends one entry per cell, or a single
 * entry to a separate chain when the block is too big. A query walks the bucket of one cell, then
 * that separate chain. Both derive cells from the current cell size, so it has to stay the same
 * between inserting and querying.
 */
#include "Shapes/Queries/VEQDynSpatialHashTable.h"

#include <cstdint>
#include <limits>

namespace {

/// An item that overlaps more cells than this is not worth so many entries.
constexpr double mostCellsOfAnItem = 4096;

/// The cells at the ends of the range take everything beyond.
int ToCellCoordinate(double x) {
    // One below the largest int, so that the loops in Insert can step past the last cell without
    // overflow. Clamping comes before the cast, which is undefined for values out of range.
    constexpr int end = std::numeric_limits<int>::max() - 1;
    return static_cast<int>(std::clamp<double>(std::floor(x), -end, end));
}

bool IsFinite(const VEQTYV3Vector& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

}  // namespace

VEQDynSpatialHashTable::VEQDynSpatialHashTable(int nbBuckets, ModelMemory<int> memory)
    : buckets_(std::max(nbBuckets, 0), memory), entries_(memory) {}

VEQDynSpatialHashTable::Cell VEQDynSpatialHashTable::GetCell(const VEQTYV3Vector& point) const {
    return {ToCellCoordinate(point.x * inverseCellSize_), ToCellCoordinate(point.y * inverseCellSize_),
            ToCellCoordinate(point.z * inverseCellSize_)};
}

std::size_t VEQDynSpatialHashTable::GetBucketIndex(const Cell& cell) const {
    // Unsigned products wrap around, so negative and huge coordinates hash too. The modulo needs
    // at least one bucket, which Insert and Query check beforehand.
    const std::uint32_t hash = static_cast<std::uint32_t>(cell.x) * 73856093u ^
                               static_cast<std::uint32_t>(cell.y) * 19349663u ^
                               static_cast<std::uint32_t>(cell.z) * 83492791u;
    return hash % buckets_.size();
}

void VEQDynSpatialHashTable::Insert(int item, std::span<const VEQTYV3Vector> points, double margin, int stamp) {
    if (buckets_.empty() || points.empty()) return;
    lastStamp_ = stamp;
    VEQTYV3Vector min = points[0], max = points[0];
    for (const VEQTYV3Vector& point : points) {
        if (!IsFinite(point)) return;
        min = {std::min(min.x, point.x), std::min(min.y, point.y), std::min(min.z, point.z)};
        max = {std::max(max.x, point.x), std::max(max.y, point.y), std::max(max.z, point.z)};
    }
    const VEQTYV3Vector rim(margin, margin, margin);
    const Cell from = GetCell(min - rim), to = GetCell(max + rim);
    // Counted in double, because the range can exceed an int. A block of 16 × 16 × 16 = 4096 cells
    // is still entered cell by cell, one of 17 × 16 × 16 = 4352 is not.
    const auto count = [](int first, int last) { return static_cast<double>(last) - first + 1; };
    if (count(from.x, to.x) * count(from.y, to.y) * count(from.z, to.z) > mostCellsOfAnItem) {
        return Insert(largeItems_, item, {}, stamp);
    }
    for (int x = from.x; x <= to.x; ++x) {
        for (int y = from.y; y <= to.y; ++y) {
            for (int z = from.z; z <= to.z; ++z) {
                const Cell cell{x, y, z};
                Insert(buckets_[GetBucketIndex(cell)], item, cell, stamp);
            }
        }
    }
}

void VEQDynSpatialHashTable::Insert(Bucket& bucket, int item, const Cell& cell, int stamp) {
    // An outdated chain is released whole without walking it: its last entry is linked to the free
    // chain, which then starts at its first entry.
    if (bucket.first != none && bucket.stamp != stamp) {
        entries_[bucket.last].next = firstFree_;
        firstFree_ = bucket.first;
        bucket.first = bucket.last = none;
    }
    bucket.stamp = stamp;

    int index = firstFree_;
    if (index == none) {
        index = entries_.size();
        entries_.push_back({item, cell, none});
    } else {
        Entry& entry = entries_[index];
        // Read the link before the entry is overwritten, or the rest of the free chain is lost.
        firstFree_ = entry.next;
        entry = {item, cell, none};
    }
    (bucket.first == none ? bucket.first : entries_[bucket.last].next) = index;
    bucket.last = index;
}

void VEQDynSpatialHashTable::RemoveAll() {
    // Buckets and free chain hold indices into the entries, so they are reset together with them.
    std::fill(buckets_.begin(), buckets_.end(), Bucket());
    largeItems_ = {};
    entries_.clear();
    firstFree_ = none;
}

void VEQDynSpatialHashTable::Query(const VEQTYV3Vector& point, VEQTYVArray<int>& items) const {
    if (buckets_.empty() || !IsFinite(point)) return;
    const auto append = [&](const Bucket& bucket, const Cell& cell) {
        for (int i = bucket.first; i != none;) {
            const Entry& entry = entries_[i];
            if (entry.cell == cell) items.Append(entry.item);
            i = entry.next;
        }
    };
    const Cell cell = GetCell(point);
    append(buckets_[GetBucketIndex(cell)], cell);
    // Inserting small items leaves this chain untouched, so its stamp is compared with that of the
    // latest insertion.
    if (largeItems_.stamp == lastStamp_) append(largeItems_, {});
}

int VEQDynSpatialHashTable::GetMaxCellCount() const {
    int most = none;
    for (const Bucket& bucket : buckets_) {
        int count = 0;
        for (int i = bucket.first; i != none; i = entries_[i].next)
            ++count;
        most = std::max(most, count);
    }
    return most;
}
