#pragma once

#include "Frame/VEQDynRef.h"

/// Counts the references of a model object together with those of its public object.
struct VEQDynPublicCounting {
    static void AddRef(auto& object) { object.AddRefWithPublicObject(); }
    static void Release(auto& object) { object.ReleaseWithPublicObject(); }
};

/// Owning handle to a model object that keeps its public object alive as well, so that what the host sees of a shape or
/// a material lives as long as somebody uses it.
template <class T>
using VEQDynPublicRef = VEQDynRef<T, VEQDynPublicCounting>;
