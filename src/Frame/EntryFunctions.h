#pragma once

#include "Support/PlugInLibrary.h"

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
