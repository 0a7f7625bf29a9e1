#include "Support/PlugInLibrary.h"

#include <dlfcn.h>

#include <string>

PlugInLibrary::PlugInLibrary(const char* name) {
    const std::string fileName = "lib" + std::string(name) + ".so";
    if (fileName.find('/') == std::string::npos) handle_ = dlopen(fileName.c_str(), RTLD_NOW | RTLD_LOCAL);
}

void* PlugInLibrary::FindAddress(const char* functionName) const {
    return handle_ ? dlsym(handle_, functionName) : nullptr;
}
