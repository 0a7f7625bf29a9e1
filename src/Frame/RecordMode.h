#pragma once

/// Plug-in that the environment asks to stand between the host and the library.
enum class RecordMode {
    None,
    Record,    // VEQDynRecord is "1"
    DumpFile,  // VEQDynRecord is "2", or "4", which goes before the viewer
    Viewer     // VEQDynActivateQV is set
};

/// Read anew from the environment at every call.
RecordMode ReadRecordMode();
