#pragma once

#include <algorithm>

#include "Collision/VEQDynCDContact.h"
#include "Frame/VEQDynHashTable.h"
#include "Support/VEQTYVArray.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynShape;

/// Gives a pair of shapes two numbers that its record is found by.
using VEQDynHashKeyCallBack = void (*)(VEQDynShape* const shapes[2], int keys[2]);

/// What the last collision test of a pair of shapes found, kept for the next one. The shapes are not referenced.
class VEQDynHashRecordCollisionDescription final : public VEQDynHashRecord {
public:
    struct CollisionDescription {
        int collisionMode = 2;
        int proximityMode = 0;
        double tolerance = -1.0;  // below which lengths count as nothing; negative when there is no result
        double manifoldDepthRange = -1.0;
        double proximityTolerance = -1.0;
        VEQTYVTransformation placementA;
        VEQTYVTransformation placementB;
        bool intersecting = false;  // if so, the first contact's normal separates the shapes, else the one below
        bool inProximity = false;
        double distance = 0.0;
        VEQTYV3Vector separationNormal;  // from B towards A, world
        VEQTYVArray<VEQDynCDContact> contacts;
    };

    /// The keys are 0 without a callback.
    VEQDynHashRecordCollisionDescription(VEQDynShape* a, VEQDynShape* b, VEQDynHashKeyCallBack callback);

    int GetHashKey() const override;
    /// Whether the other record is about shapes at the same two addresses, in this order, with the same keys.
    bool IsEqual(const VEQDynHashRecord& other) const override;
    /// Whether they are also the same shapes: tags tell a shape that has gone from a new one at its address.
    bool HasSameTags(const VEQDynHashRecordCollisionDescription& other) const {
        return std::ranges::equal(tags_, other.tags_);
    }

    VEQDynShape* GetShapeA() const { return shapes_[0]; }
    VEQDynShape* GetShapeB() const { return shapes_[1]; }
    int GetHashKeyPart(int i) const { return keys_[i]; }

    CollisionDescription description;

private:
    VEQDynShape* shapes_[2];
    int tags_[2] = {0, 0};
    int keys_[2] = {0, 0};
};
