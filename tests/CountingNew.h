#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

// Counts every allocation by `new` of the whole program, the library's included. For one source file of a test program.

inline std::atomic<int> nbNews = 0;
/// How many more allocations succeed; any number when negative.
inline std::atomic<int> nbNewsLeft = -1;

[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    ++nbNews;
    if (nbNewsLeft == 0) return nullptr;
    if (nbNewsLeft > 0) --nbNewsLeft;
    return std::malloc(size ? size : 1);
}
[[gnu::noinline]] void* operator new(std::size_t size) {
    if (void* block = operator new(size, std::nothrow)) return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
    std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}
