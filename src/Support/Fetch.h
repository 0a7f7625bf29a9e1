#pragma once

#include <cstddef>

/// Lets the processor fetch memory that is needed soon. A large heap does not stay at hand from pass to pass.
inline void FetchRange(const void* begin, const void* end) {
    constexpr std::size_t line = 64;
    for (const char* at = static_cast<const char*>(begin); at < end; at += line)
        __builtin_prefetch(at);
}

template <class Object>
void Fetch(const Object& object) {
    FetchRange(&object, &object + 1);
}
