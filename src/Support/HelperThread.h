#pragma once

/// Whether the calling thread belongs to a `ThreadTeam` and works for another one.
bool IsHelperThread();
