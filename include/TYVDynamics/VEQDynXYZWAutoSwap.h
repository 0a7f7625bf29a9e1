#pragma once

/// Order of the four doubles by which hosts and the library exchange quaternions: x, y, z, w when active, as it is at
/// first; otherwise w, x, y, z.
bool VEQDynXYZWAutoSwapActive();
/// Changes to w, x, y, z for the rest of the process.
void DisableVEQDynXYZWAutoSwap();
