#pragma once

#include <algorithm>
#include <cassert>
#include <utility>
#include <vector>

/// Growable array with int indices; the capacity doubles. Elements are destroyed first to last.
/// Use it for flags as `VEQTYVArray<unsigned char>`, not bool.
template <class T, class Allocator = std::allocator<T>>
class VEQTYVArray {
public:
    VEQTYVArray() = default;
    explicit VEQTYVArray(const Allocator& allocator) : elements_(allocator) {}
    VEQTYVArray(int n, const T& value) { Resize(n, value); }
    VEQTYVArray(std::initializer_list<T> elements) : elements_(elements) {}

    int GetNbElements() const { return elements_.size(); }
    int Size() const { return GetNbElements(); }
    bool IsEmpty() const { return elements_.empty(); }
    int GetCapacity() const { return static_cast<int>(elements_.capacity()); }

    T& operator[](int i) {
        assert(i >= 0 && i < Size());
        return elements_[i];
    }
    const T& operator[](int i) const {
        assert(i >= 0 && i < Size());
        return elements_[i];
    }
    T* GetBuffer() { return elements_.data(); }
    const T* GetBuffer() const { return elements_.data(); }

    auto begin() { return elements_.begin(); }
    auto begin() const { return elements_.begin(); }
    auto end() { return elements_.end(); }
    auto end() const { return elements_.end(); }
    T& Last() { return elements_.back(); }
    const T& Last() const { return elements_.back(); }

    void Append(T element) { elements_.push_back(std::move(element)); }
    void Reserve(int capacity) {
        if (capacity > 0) elements_.reserve(capacity);
    }
    /// Cuts the array to n elements or fills it up with copies of the value.
    void Resize(int n, const T& value = T()) { elements_.resize(std::max(n, 0), value); }
    /// Keeps the buffer.
    void RemoveAll() { elements_.clear(); }
    /// The last element moves into the gap.
    void QuickRemoveAt(int i) {
        if (i != Size() - 1) (*this)[i] = std::move(Last());
        elements_.pop_back();
    }
    /// Keeps the order.
    void RemovePosition(int i) { elements_.erase(begin() + i); }
    /// Removes the first element equal to the value; false when there is none.
    bool RemoveValue(const T& value) {
        const int i = Locate(value);
        if (i >= 0) RemovePosition(i);
        return i >= 0;
    }
    /// Keeps the first of equal elements, and the order.
    void RemoveDuplicates() {
        int kept = 0;
        for (int i = 0; i < Size(); ++i) {
            if (std::find(begin(), begin() + kept, (*this)[i]) != begin() + kept) continue;
            if (kept != i) (*this)[kept] = std::move((*this)[i]);
            ++kept;
        }
        elements_.erase(begin() + kept, end());
    }
    /// Index of the first element equal to the value, from `start` on; −1 when there is none.
    int Locate(const T& value, int start = 0) const {
        for (int i = std::max(start, 0); i < Size(); ++i) {
            if (elements_[i] == value) return i;
        }
        return -1;
    }
    bool Contains(const T& value) const { return Locate(value) >= 0; }
    /// The elements that the other array holds too, in this array's order.
    void Intersection(const VEQTYVArray& other, VEQTYVArray& out) const {
        VEQTYVArray common;
        for (const T& element : *this) {
            if (other.Contains(element)) common.Append(element);
        }
        out = std::move(common);
    }

private:
    std::vector<T, Allocator> elements_;
};
