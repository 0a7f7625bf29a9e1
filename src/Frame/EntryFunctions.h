#pragma once

#include "Support/PlugInLibrary.h"
#include "Support/PrintOut.h"

class VEQMemAllocator;

/// Plug-in that the environment asks to stand between the host and the library.
enum class RecordMode {
    None,
    Record,    // VEQDynRecord is "1"
    DumpFile,  // VEQDynRecord is "2", or "4", which goes before the viewer
    Viewer     // VEQDynActivateQV is set
};

/// Read anew from the environment at every call.
RecordMode ReadRecordMode();
/// VEQDynAttachRemoteDebugger is set and not empty.
bool RemoteDebuggerRequested();

/// What the record plug-in keeps for the whole process, made at the first call; null when the plug-in cannot make it.
void* LoadDebugDictionary(const PlugInLibrary& recordPlugIn, VEQMemAllocator* allocator);

/// Function of the record plug-in. Null, and a line on the standard output, when there is none.
template <class Function>
Function* FindOrReport(const PlugInLibrary& library, const char* function) {
    const char* name = library.GetName().c_str();
    if (!library.IsLoaded()) {
        PrintOut("Could not find record dll '%s'.\n", name);
        return nullptr;
    }
    Function* address = library.Find<Function>(function);
    if (!address) PrintOut("Could not find function %s() in record dll '%s'.\n", function, name);
    return address;
}
