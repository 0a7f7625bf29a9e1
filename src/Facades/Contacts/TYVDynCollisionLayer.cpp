/*
 * Host-facing side of collision layers: the factory creates the public object, and its setters
 * forward to the wrapped VEQDynCollisionLayer, handing over implementation objects in place of
 * public ones.
 */
#include <TYVDynamics/TYVDynCollisionLayer.h>

#include "Frame/PublishObject.h"
#include "Model/Contacts/VEQDynCollisionLayer.h"

TYVDynCollisionLayer* TYVDynFactory::CreateCollisionLayer(int* error) {
    Refuse(error, TYVDynCreateError_None);
    return Create<TYVDynCollisionLayer>(allocator_);
}

TYVDynCollisionLayer::TYVDynCollisionLayer(VEQDynCollisionLayer& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynCollisionLayer& TYVDynCollisionLayer::GetTYVDynCollisionLayerImpl() const {
    // The constructor takes a VEQDynCollisionLayer, which is what makes this unchecked downcast
    // valid.
    return static_cast<VEQDynCollisionLayer&>(*GetImplementation());
}

void TYVDynCollisionLayer::SetRuleValue(TYVDynCollisionRuleType value) {
    GetTYVDynCollisionLayerImpl().SetRuleValue(value);
}

void TYVDynCollisionLayer::SetLayerRelation(TYVDynCollisionLayer* other, TYVDynCollisionRuleType value) {
    // A null layer is ignored.
    if (other) GetTYVDynCollisionLayerImpl().SetLayerRelation(other->GetTYVDynCollisionLayerImpl(), value);
}
