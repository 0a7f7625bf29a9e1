/*
 * Keeps one flag per bit in 64-bit words, so flag 70 is bit 6 of word 1. Indices are not checked
 * and must lie from 0 to below the size.
 */
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

/// Flags packed into words.
class VEQDynBitArray {
public:
    /// Makes room for n flags and clears them all.
    void Reset(int n) {
        size_ = n;
        // Rounds up: 130 flags take (130 + 63) / 64 = 3 words.
        words_.assign((static_cast<std::size_t>(n) + 63) / 64, 0);
    }
    int GetSize() const { return size_; }
    bool IsEmpty() const { return size_ == 0; }

    bool operator[](int i) const { return words_[static_cast<std::size_t>(i) / 64] >> (i % 64) & 1; }
    void Set(int i) { words_[static_cast<std::size_t>(i) / 64] |= std::uint64_t{1} << (i % 64); }
    void Clear(int i) { words_[static_cast<std::size_t>(i) / 64] &= ~(std::uint64_t{1} << (i % 64)); }
    // Counts whole words, so the spare bits of the last one must stay clear.
    int CountSet() const {
        int count = 0;
        for (const std::uint64_t word : words_)
            count += std::popcount(word);
        return count;
    }

private:
    std::vector<std::uint64_t> words_;
    int size_ = 0;
};
