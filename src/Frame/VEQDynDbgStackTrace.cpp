#include "Frame/VEQDynDbgStackTrace.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <execinfo.h>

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

std::string Demangle(const char* name) {
    const std::unique_ptr<char, void (*)(void*)> plain(abi::__cxa_demangle(name, nullptr, nullptr, nullptr), std::free);
    return plain ? plain.get() : name;
}

SourcePlace FindSourcePlace(std::uintptr_t address) {
    static backtrace_state* const state = backtrace_create_state(nullptr, /*threaded*/ 1, IgnoreError, nullptr);
    SourcePlace place;
    if (!state) return place;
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
    backtrace_pcinfo(state, address, takeLine, IgnoreError, &place);
    backtrace_syminfo(state, address, takeSymbol, IgnoreError, &place);
    return place;
}

class VEQDynDbgStackTraceImpl final : public VEQDynDbgStackTrace {
public:
    [[gnu::noinline]] int Capture(int skip, int count) override {
        void* all[mostFrames + 64];
        const int nbAll = backtrace(all, static_cast<int>(std::size(all)));
        const int first = std::min(std::max(skip, 0) + 1, nbAll);  // without this function
        nbFrames_ = std::clamp(count, 0, std::min(mostFrames, nbAll - first));
        std::copy_n(all + first, nbFrames_, returnAddresses_);
        return nbFrames_;
    }

    void Print(std::FILE* stream) const override {
        std::fprintf(stream, "### Current Stack :\n");
        for (int k = 0; k < nbFrames_; ++k) {
            // The call stands just before the address that it returns to.
            const SourcePlace place = FindSourcePlace(reinterpret_cast<std::uintptr_t>(returnAddresses_[k]) - 1);
            if (place.line == 0) continue;
            std::fprintf(stream, "### %3i: %s - 0x%0X : %s:%i\n", nbFrames_ - k - 1, place.function.c_str(),
                         static_cast<unsigned>(place.functionStart), place.file.c_str(), place.line);
        }
    }

private:
    static constexpr int mostFrames = 100;
    void* returnAddresses_[mostFrames];
    int nbFrames_ = 0;
};

}  // namespace

std::unique_ptr<VEQDynDbgStackTrace> createStackTracer() {
    return std::make_unique<VEQDynDbgStackTraceImpl>();
}
