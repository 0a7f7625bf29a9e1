#pragma once

/// Writes to the standard output. All that the library says there goes this way: what the environment asks for, results
/// of tools that print them, and complaints about wrong use that reach no message receiver.
[[gnu::format(printf, 1, 2)]] void PrintOut(const char* format, ...);
