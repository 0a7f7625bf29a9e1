#pragma once

#include <TYVDynamics/TYVDynPhysical.h>
#include <TYVDynamics/TYVDynPositionable.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/VEQDynPhysical.h"

// Where forces and springs hold on to bodies, as hosts see it.

/// Public frame at which a load applies, made when the host first asks for it.
inline TYVDynPositionableNode* GetPublicFrame(const VEQDynForce& force, TYVDynFactory& factory,
                                              const VEQTYVString& name) {
    VEQDynPositionableNode& node = *force.GetApplicationNode();
    if (TYVDynObject* object = node.GetPublicObject()) return static_cast<TYVDynPositionableNode*>(object);
    node.AddRef();
    auto* frame = factory.Publish<TYVDynPositionableNode>(&node);
    if (!frame) return nullptr;
    // It belongs to those who hold the node so far: the force, and the body while that lives.
    if (node.GetParent()) factory.AddRef(frame);
    frame->SetUniqueStringId(name);
    return frame;
}

inline void SetApplicationPoint(VEQDynForce& force, TYVDynFactory& factory, const VEQTYV3Vector& point,
                                const TYVDynPhysical* relativeTo) {
    if (relativeTo) {
        force.SetApplicationPoint(ToImplDistanceVector(factory, point), &relativeTo->GetTYVDynPhysicalImpl());
    } else {
        force.SetApplicationPoint(ToImplPosition(factory, point), nullptr);
    }
}

inline void GetApplicationPoint(const VEQDynForce& force, TYVDynFactory& factory, double* x, double* y, double* z) {
    WriteVector(FromImplPosition(factory, force.GetApplicationPoint()), *x, *y, *z);
}

/// The units of length change. A public frame converts itself.
inline void ConvertFrame(const VEQDynForce& force, double factor) {
    VEQDynPositionableNode& node = *force.GetApplicationNode();
    if (node.GetPublicObject()) return;
    const VEQTYV3Vector position = node.GetRelativeTransformation().GetVector() * factor;
    node.SetPosition(position.x, position.y, position.z);
}
