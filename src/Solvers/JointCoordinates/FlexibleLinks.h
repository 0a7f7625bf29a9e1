#pragma once

class VEQDynPhysical;
struct TreeParts;

// A flexible body with a structural model and a mesh gets its modes when it is known what holds it.

void FindModesOfLinks(const TreeParts& parts);
void FindModesOfLooseBody(VEQDynPhysical& body);
/// It is held at its origin.
void FindModesOfFixedBody(VEQDynPhysical& body);
