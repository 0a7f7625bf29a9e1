#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynInertiaComputer.h>

// Stands in for the recorder: marks the factories that it gets to see and counts its dictionaries.

extern "C" {
int nbDictionaries = 0;

void* TYVDynCreateDebugDic(VEQMemAllocator*) {
    ++nbDictionaries;
    return &nbDictionaries;
}

TYVDynFactory* TYVDynCreateDebugFactory(void* dictionary, TYVDynFactory* factory) {
    factory->SetUserData(dictionary);
    return factory;
}

TYVDynInertiaComputer* TYVDynCreateDebugInertiaComputer(void*, VEQMemAllocator&, TYVDynInertiaComputer* computer,
                                                        TYVDynShape*, double) {
    return computer;
}
}
