#include "Frame/VEQDynDbgStackTrace.h"

#include <backtrace.h>
#include <cxxabi.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>

namespace {

struct SourcePlace {
    std::string function;
    std::string file;
    int line = 0;
    std::uintptr_t functionStart = 0;
};

void IgnoreError(void*, const char*, int) {}

backtrace_state* GetState() {
    // Created once and kept, since libbacktrace has no call to free a state; the threaded flag
    // allows lookups from several threads.
    static backtrace_state* const state = backtrace_create_state(nullptr, /*threaded*/ 1, IgnoreError, nullptr);
    return state;
}

// The demangler allocates with malloc, hence free as the deleter. It gives null for names that are
// not mangled, such as those of C functions, and the name is then used as it is.
std::string Demangle(const char* name) {
    const std::unique_ptr<char, void (*)(void*)> plain(abi::__cxa_demangle(name, nullptr, nullptr, nullptr), std::free);
    return plain ? plain.get() : name;
}

SourcePlace FindSourcePlace(std::uintptr_t address) {
    SourcePlace place;
    const auto takeLine = [](void* data, std::uintptr_t, const char* file, int line, const char* function) {
        auto& found = *static_cast<SourcePlace*>(data);
        if (file) found.file = file;
        if (function) found.function = Demangle(function);
        found.line = line;
        return 1;  // the innermost of inlined calls is enough
    };
    const auto takeSymbol = [](void* data, std::uintptr_t, const char*, std::uintptr_t start, std::uintptr_t) {
        static_cast<SourcePlace*>(data)->functionStart = start;
    };
    backtrace_pcinfo(GetState(), address, takeLine, IgnoreError, &place);
    backtrace_syminfo(GetState(), address, takeSymbol, IgnoreError, &place);
    return place;
}

class VEQDynDbgStackTraceImpl final : public VEQDynDbgStackTrace {
public:
    [[gnu::noinline]] int Capture(int skip, int count) override {
        nbFrames_ = 0;
        // The clamp protects the fixed array: 250 becomes 100 and −1 becomes 0.
        mostWanted_ = std::clamp(count, 0, mostFrames);
        const auto take = [](void* data, std::uintptr_t address) {
            auto& trace = *static_cast<VEQDynDbgStackTraceImpl*>(data);
            if (trace.nbFrames_ == trace.mostWanted_) return 1;
            trace.calls_[trace.nbFrames_++] = address;
            return 0;
        };
        backtrace_simple(GetState(), std::max(skip, 0) + 1, take, IgnoreError, this);  // without this function
        return nbFrames_;
    }

    void Print(std::FILE* stream) const override {
        std::fprintf(stream, "### Current Stack :\n");
        for (int k = 0; k < nbFrames_; ++k) {
            const SourcePlace place = FindSourcePlace(calls_[k]);
            if (place.line == 0) continue;
            std::fprintf(stream, "### %3i: %s - 0x%0X : %s:%i\n", nbFrames_ - k - 1, place.function.c_str(),
                         static_cast<unsigned>(place.functionStart), place.file.c_str(), place.line);
        }
    }

private:
    static constexpr int mostFrames = 100;
    std::uintptr_t calls_[mostFrames];
    int nbFrames_ = 0;
    int mostWanted_ = 0;
};

}  // namespace

std::unique_ptr<VEQDynDbgStackTrace> createStackTracer() {
    return std::make_unique<VEQDynDbgStackTraceImpl>();
}
