#pragma once

#include "Model/MaterialPairTable.h"

class VEQDynCollidable;

/// Part of a compound that a feature belongs to; −1 for other shapes.
int GetContactPart(const VEQDynCollidable& collidable, unsigned feature);

/// Material that counts at a contact: that of the touched part of a compound when it has one, else the body's. Null for
/// an obstacle that is no body.
VEQDynMaterial* GetContactPartMaterial(const VEQDynCollidable& collidable, unsigned feature);

/// Properties of a contact between two collidables: the pair's entry in the table, else the two materials combined by
/// their operators, of which the one with the larger code wins. A missing material counts as restitution 0.5, friction
/// 0.5.
VEQDynContactProperties CombineContactMaterials(const MaterialPairTable* table, const VEQDynCollidable& a,
                                                unsigned featureA, const VEQDynCollidable& b, unsigned featureB);
/// The same for two materials, of which any may be missing.
VEQDynContactProperties CombineMaterials(const MaterialPairTable* table, const VEQDynMaterial* a,
                                         const VEQDynMaterial* b);
