/*
 * Defines the program-wide pointer to the debug settings, null at first.
 */
#include "Frame/VEQDynDebugGlobals.h"

VEQDynDebugGlobals* gpDebugGlobals = nullptr;
