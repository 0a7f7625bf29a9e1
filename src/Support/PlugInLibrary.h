#pragma once

#include <string>

/// Optional companion library. It is looked for where the system's loader looks and stays loaded for good.
class PlugInLibrary {
public:
    /// The library "Name" has the file libName.so. A name with a path in it is not accepted.
    explicit PlugInLibrary(const char* name);

    const std::string& GetName() const { return name_; }
    bool IsLoaded() const { return handle_ != nullptr; }
    /// Null when the library has no function of this name.
    template <class Function>
    Function* Find(const char* functionName) const {
        return reinterpret_cast<Function*>(FindAddress(functionName));
    }

private:
    void* FindAddress(const char* functionName) const;

    std::string name_;
    void* handle_ = nullptr;
};
