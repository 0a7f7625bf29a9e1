#pragma once

#include <cstddef>

/// Lets the processor fetch an object that is needed soon. A large heap does not stay at hand from pass to pass.
template <class Object>
void Fetch(const Object& object) {
    constexpr std::size_t line = 64;
    for (std::size_t i = 0; i < sizeof(Object); i += line)
        __builtin_prefetch(reinterpret_cast<const char*>(&object) + i);
}
