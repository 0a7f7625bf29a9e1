/*
 * Lets a host create and remove factories and start debugging. Environment variables decide
 * whether a new factory is wrapped by a plug-in that records, dumps or views, or by the remote
 * debugger; if none can be had, the host gets the plain factory. The debug dictionary is shared
 * across the process.
 */
#include "Frame/EntryFunctions.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <cstdlib>
#include <functional>

#include "Frame/MakeObject.h"
#include "Frame/VEQDynDebugGlobals.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"

namespace {

constexpr int interfaceLevel = 659;
constexpr int oldestInterfaceLevel = 145;

void* debugDictionary = nullptr;

/// Puts a plug-in's factory round the real one.
using Wrapper = std::function<TYVDynFactory*(TYVDynFactory*)>;

Wrapper FindRecorder(VEQMemAllocator* allocator) {
    PrintOut("Loading ... TYVDynamicsRecord\n");
    const PlugInLibrary library("TYVDynamicsRecord");
    const auto create = FindOrReport<TYVDynFactory*(void*, TYVDynFactory*)>(library, "TYVDynCreateDebugFactory");
    // The dictionary must exist before the wrapper is used, since the lambda reads the global
    // debugDictionary when it is called.
    if (!create || !LoadDebugDictionary(library, allocator)) return {};
    return [create](TYVDynFactory* factory) { return create(debugDictionary, factory); };
}

/// The writer of dump files and the viewer have the same entry point.
Wrapper FindViewer(const char* name) {
    PrintOut("Loading ... %s\n", name);
    const auto create =
        FindOrReport<TYVDynFactory*(void*, TYVDynFactory*)>(PlugInLibrary(name), "TYVDynCreateQVFactory");
    if (!create) return {};
    return [create](TYVDynFactory* factory) { return create(nullptr, factory); };
}

Wrapper FindRemoteDebugger() {
    // A null function pointer converts to an empty Wrapper, so an entry point that was not found
    // needs no test here.
    return FindOrReport<TYVDynFactory*(TYVDynFactory*)>(PlugInLibrary("TYVDynamicsRemoteDebuggerQUIRA"),
                                                        "TYVDynCreateRemoteDebuggerFactory");
}

/// Empty when no plug-in is asked for or none can be had.
Wrapper FindWrapper(VEQMemAllocator* allocator) {
    Wrapper wrapper;
    switch (ReadRecordMode()) {
        case RecordMode::None:
            break;
        case RecordMode::Record:
            wrapper = FindRecorder(allocator);
            break;
        case RecordMode::DumpFile:
            wrapper = FindViewer("TYVDynamicsDumpFile");
            break;
        case RecordMode::Viewer:
            wrapper = FindViewer("TYVDynamicsQV");
            break;
    }
    // Also reached when a requested recorder, dump writer or viewer could not be found.
    if (!wrapper && RemoteDebuggerRequested()) wrapper = FindRemoteDebugger();
    return wrapper;
}

}  // namespace

RecordMode ReadRecordMode() {
    const VEQTYVString record = VEQTYVGetEnv(Listed("VEQDynRecord"));
    // The order of these tests is the precedence: 4 wins over the viewer's variable, which wins
    // over 2 and 1. With VEQDynRecord at 1 and VEQDynActivateQV set, the viewer is chosen.
    if (record == "4") return RecordMode::DumpFile;
    if (std::getenv(Listed("VEQDynActivateQV"))) return RecordMode::Viewer;
    if (record == "2") return RecordMode::DumpFile;
    if (record == "1") return RecordMode::Record;
    return RecordMode::None;
}

bool RemoteDebuggerRequested() {
    return !VEQTYVGetEnv(Listed("VEQDynAttachRemoteDebugger")).IsEmpty();
}

void* LoadDebugDictionary(const PlugInLibrary& recordPlugIn, VEQMemAllocator* allocator) {
    // Once created, the dictionary is returned to later callers whatever plug-in and allocator
    // they pass. A failed attempt leaves it null, so the next call tries again.
    if (debugDictionary) return debugDictionary;
    const auto create = FindOrReport<void*(VEQMemAllocator*)>(recordPlugIn, "TYVDynCreateDebugDic");
    if (create) debugDictionary = create(allocator);
    return debugDictionary;
}

TYVDynFactory* TYVDynCreateFactory(VEQMemAllocator* allocator, int hostInterfaceLevel, int* error) {
    const bool isTooOld = hostInterfaceLevel < oldestInterfaceLevel;
    // The level is tested first: with a null allocator, level 144 gives 1 and level 145 gives 4.
    // If memory runs out later, the result is null although the error is already 0, so hosts must
    // test the pointer too.
    const int reason = isTooOld ? 1 : allocator ? 0 : 4;
    if (error) *error = reason;
    if (reason != 0) return nullptr;
    return NullWithoutMemory([&] {
        const Wrapper wrap = FindWrapper(allocator);
        TYVDynFactory* factory = TYVDynFactory::MakeFactory(*allocator);
        return factory && wrap ? wrap(factory) : factory;
    });
}

TYVDynFactory* TYVDynCreateThreadSafeFactory(VEQMemAllocator* allocator, int hostInterfaceLevel, int* error) {
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, hostInterfaceLevel, error);
    if (!factory) return nullptr;
    factory->SetScaleMass(1.0);
    factory->SetScaleDistance(1.0);
    factory->SetTranslateOrigin(0.0, 0.0, 0.0);
    factory->isThreadSafe_ = true;
    return factory;
}

void TYVDynRemoveFactory(TYVDynFactory* factory) {
    if (factory) VEQMemAllocator::DeleteObject(*factory->GetMemAllocator(), factory);
}

int GetTYVDynInterfaceLevel() {
    return interfaceLevel;
}

int VEQDynInitDebug() {
    static bool wasCalled = false;
    if (wasCalled) return 5;
    // Set before loading, so a failed attempt is not repeated: the first call returns 1, 4 or 2 on
    // failure, and later ones return 5. VEQDynInitInertiaReplay shares this flag.
    wasCalled = true;
    const PlugInLibrary library("TYVDynamicsDebug");
    if (!library.IsLoaded()) return 1;
    const auto getDebugGlobals = library.Find<VEQDynDebugGlobals*()>("GetDebugGlobals");
    if (!getDebugGlobals) return 4;
    gpDebugGlobals = getDebugGlobals();
    return gpDebugGlobals ? 0 : 2;
}

int VEQDynInitInertiaReplay() {
    return VEQDynInitDebug();
}
