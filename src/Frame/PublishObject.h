#pragma once

#include <TYVDynamics/TYVDynFactory.h>

#include <utility>

#include "Frame/MakeObject.h"
#include "Frame/VEQDynImplClass.h"

// How the factory's create operations are written. Each checks its arguments and leaves the rest to one of these:
//
//     TYVDynSphere* TYVDynFactory::CreateSphere(double radius, int* error) {
//         if (Refuse(error, CheckDimensions({radius}))) return nullptr;
//         return Create<TYVDynSphere>(allocator_, radius);
//     }
//
// A public class names its implementation class (`using Implementation = VEQDynSphere;`) and is constructed from
// (implementation, factory, further arguments). When memory runs out the result is null and nothing is left behind. An
// operation that takes memory by itself, such as for an array, does so within `NullWithoutMemory`.

/// Makes an implementation from the arguments and a public object over it.
template <class Public, class... Arguments>
Public* TYVDynFactory::Create(Arguments&&... arguments) {
    using Implementation = typename Public::Implementation;
    return Publish<Public>(MakeObject<Implementation>(allocator_, std::forward<Arguments>(arguments)...));
}

/// Puts a public object over a new implementation, whose reference it takes over; null gives null.
template <class Public, class... Arguments>
Public* TYVDynFactory::Publish(typename Public::Implementation* implementation, Arguments&&... arguments) {
    if (!implementation) return nullptr;
    implementation->SetTYVDynMessageReceiver(receiver_);
    implementation->SetExpressionManager(expressionManager_);
    return NullWithoutMemory([&] {
        Public* object = VEQMemAllocator::NewObject<Public>(allocator_, *implementation, *this,
                                                            std::forward<Arguments>(arguments)...);
        if (!object) implementation->Release();  // a constructor that fails has let go of it
        return object;
    });
}
