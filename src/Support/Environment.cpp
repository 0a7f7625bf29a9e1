#include "Support/Environment.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

namespace {

/// The number that a variable begins with, whatever the host's locale says about decimal points.
template <class Number>
Number ReadNumber(const char* name) {
    const std::string text = VEQTYVGetEnv(name).GetText();
    const std::size_t start = std::min(text.find_first_not_of(" \t+"), text.size());
    Number number = 0;
    std::from_chars(text.data() + start, text.data() + text.size(), number);
    return number;
}

}  // namespace

VEQTYVString VEQTYVGetEnv(const char* name) {
    return std::getenv(name);
}

int VEQTYVGetEnvI(const char* name) {
    return ReadNumber<int>(name);
}

double VEQTYVGetEnvF(const char* name) {
    return ReadNumber<double>(name);
}

VEQTYVString VEQTYVChangeFileExt(const VEQTYVString& fileName, const VEQTYVString& extension) {
    const std::string& name = fileName.GetText();
    const std::size_t slash = name.find_last_of('/');
    const std::size_t start = slash == std::string::npos ? 0 : slash + 1;
    const std::size_t dot = name.find_last_of('.');
    // A dot that begins the name (".config") is no extension.
    const std::string stem = dot == std::string::npos || dot <= start ? name : name.substr(0, dot);
    return extension.IsEmpty() ? VEQTYVString(stem) : VEQTYVString(stem + "." + extension.GetText());
}
