#pragma once

#include "Model/Contacts/MaterialPairTable.h"

class VEQDynCollidable;

/// Part of a compound that a feature belongs to; −1 for other shapes.
int GetContactPart(const VEQDynCollidable& collidable, unsigned feature);

/// Material of a part of a compound when it has one, else the body's. Null for an obstacle that is no body.
VEQDynMaterial* GetPartMaterial(const VEQDynCollidable& collidable, int part);
/// The same for the part that a contact touches.
VEQDynMaterial* GetContactPartMaterial(const VEQDynCollidable& collidable, unsigned feature);

/// What two materials do in contact: the pair's entry in the table, else the two combined by their operators, of which
/// the one with the larger code wins. A missing material counts as restitution 0.5, friction 0.5.
VEQDynContactProperties CombineMaterials(const MaterialPairTable* table, const VEQDynMaterial* a,
                                         const VEQDynMaterial* b);
/// The same for a contact of two collidables.
VEQDynContactProperties CombineContactMaterials(const MaterialPairTable* table, const VEQDynCollidable& a,
                                                unsigned featureA, const VEQDynCollidable& b, unsigned featureB);
