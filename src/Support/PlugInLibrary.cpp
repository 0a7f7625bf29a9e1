#include "Support/PlugInLibrary.h"

#include <dlfcn.h>

PlugInLibrary::PlugInLibrary(const char* name) : name_(name) {
    const std::string fileName = "lib" + name_ + ".so";
    if (fileName.find('/') == std::string::npos) handle_ = dlopen(fileName.c_str(), RTLD_NOW | RTLD_LOCAL);
}

void* PlugInLibrary::FindAddress(const char* functionName) const {
    return handle_ ? dlsym(handle_, functionName) : nullptr;
}
