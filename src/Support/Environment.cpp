#include "Support/Environment.h"

#include <cstdlib>

VEQTYVString VEQTYVGetEnv(const char* name) {
    return std::getenv(name);
}

int VEQTYVGetEnvI(const char* name) {
    return std::atoi(VEQTYVGetEnv(name).str());
}

double VEQTYVGetEnvF(const char* name) {
    return std::atof(VEQTYVGetEnv(name).str());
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
