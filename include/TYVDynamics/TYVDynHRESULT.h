#pragma once

#include <cstdint>

/// Status of an operation. Some operations add positive codes of their own for special outcomes.
using TYVDynHRESULT = std::int32_t;

inline constexpr TYVDynHRESULT TYVDynSuccess = 0;
/// A number is NaN, or infinite where that means nothing. Nothing has been changed.
inline constexpr TYVDynHRESULT TYVDynBadValue = 5;
inline constexpr TYVDynHRESULT TYVDynFailure = static_cast<TYVDynHRESULT>(0x80004005);
