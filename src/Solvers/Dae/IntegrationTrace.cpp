#include "Solvers/Dae/IntegrationTrace.h"

#include <cstdlib>
#include <memory>

#include "Support/EnvironmentVariables.h"
#include "Support/VEQTYVStream.h"

namespace {

/// Null: nobody wants it. It stays open until the process ends.
VEQTYVStream* GetStream() {
    static const std::unique_ptr<VEQTYVStream> stream = [] {
        const char* name = std::getenv(Listed("TYVDynEvaluationStream"));
        return name && *name ? std::make_unique<VEQTYVStream>(VEQTYVString(name)) : nullptr;
    }();
    return stream && stream->IsOpen() ? stream.get() : nullptr;
}

VEQTYVStream& Begin(const char* what, int number, const VEQDynDAEStateVectors& state) {
    VEQTYVStream& stream = *GetStream();
    stream << what << " " << number << "\n";
    for (std::size_t i = 0; i < state.y.size(); ++i)
        stream << static_cast<int>(i) << " " << state.y[i] << " " << state.yp[i] << "\n";
    return stream << "res\n";
}

void WriteArray(VEQTYVStream& stream, const std::vector<double>& values) {
    stream << "[";
    for (std::size_t i = 0; i < values.size(); ++i)
        stream << (i > 0 ? ", " : "") << values[i];
    stream << "]";
}

}  // namespace

bool IntegrationTrace::IsOn() {
    return GetStream() != nullptr;
}

void IntegrationTrace::WriteResidual(int number, const VEQDynDAEStateVectors& state, const Values& residual) {
    VEQTYVStream& stream = Begin("computeRes", number, state);
    for (std::size_t i = 0; i < residual.size(); ++i)
        stream << static_cast<int>(i) << " " << residual[i] << "\n";
    stream.Flush();
}

void IntegrationTrace::WriteJacobian(const VEQDynDAEStateVectors& state, const Values& jacobian) {
    static int number = 0;
    VEQTYVStream& stream = Begin("computeJac", ++number, state);
    const int n = state.y.size();
    for (int i = 0; i < n; ++i) {
        for (int j = 0; j < n; ++j) {
            const double value = jacobian[i + static_cast<std::size_t>(j) * n];
            if (value != 0.0) stream << i << " " << j << " " << value << "\n";
        }
    }
    stream.Flush();
}

/// As readers of such files expect it, the lone comma in the second line included.
void IntegrationProblem::WriteToFile() const {
    const char* name = std::getenv(Listed("TYVDynDAEToFile"));
    if (!name || !*name) return;
    VEQTYVStream stream{VEQTYVString(name)};
    if (!stream.IsOpen()) return;
    stream << "{\n,\n\"tolabs\":";
    WriteArray(stream, absolute);
    stream << ",\n\"tolrel\":";
    WriteArray(stream, relative);
    stream << ",\n\"minmaxdt\":[" << minStep << "," << maxStep << "],\n";
    stream << "\"duration\":" << duration << ",\n\"sampling\":" << samplingStep << "\n}\n";
}
