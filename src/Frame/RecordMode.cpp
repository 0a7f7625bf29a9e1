/*
 * Chooses one mode from two environment variables, where the first test that holds decides: a
 * viewer goes before "2" and "1". VEQDynActivateQV counts with any value, even "0".
 */
#include "Frame/RecordMode.h"

#include <cstdlib>

#include "Support/Environment.h"

RecordMode ReadRecordMode() {
    const VEQTYVString record = VEQTYVGetEnv("VEQDynRecord");
    if (record == "4") return RecordMode::DumpFile;
    if (std::getenv("VEQDynActivateQV")) return RecordMode::Viewer;
    if (record == "2") return RecordMode::DumpFile;
    if (record == "1") return RecordMode::Record;
    return RecordMode::None;
}
