#pragma once

struct ModelObjects;
struct SimulationSnapshot;
class VEQDynKeyframedController;

// What vehicles and moves to keyframes add to a snapshot. The moves may have no controller yet.

void StoreParts(const ModelObjects& objects, VEQDynKeyframedController* moves, SimulationSnapshot& model);
bool DoPartsFit(const ModelObjects& objects, const SimulationSnapshot& model);
/// The bodies have been put in their places before. Without a controller there must be no moves.
void RestoreParts(const ModelObjects& objects, VEQDynKeyframedController* moves, const SimulationSnapshot& model);
