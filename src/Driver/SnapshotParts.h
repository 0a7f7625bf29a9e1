#pragma once

struct ModelObjects;
struct VEQDynGraphDataModel;
class VEQDynKeyframedController;

// What vehicles and moves to keyframes add to a snapshot. The moves may have no controller yet.

void StoreParts(const ModelObjects& objects, VEQDynKeyframedController* moves, VEQDynGraphDataModel& model);
bool DoPartsFit(const ModelObjects& objects, const VEQDynGraphDataModel& model);
/// The bodies have been put in their places before. Without a controller there must be no moves.
void RestoreParts(const ModelObjects& objects, VEQDynKeyframedController* moves, const VEQDynGraphDataModel& model);
