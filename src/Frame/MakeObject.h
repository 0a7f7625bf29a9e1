#pragma once

#include <utility>

#include "Frame/Memory/Shortage.h"
#include "Frame/VEQDynRef.h"

class VEQMemAllocator;

/// What a function makes; null when memory runs out while it does. Hosts get no exception from what makes objects.
template <class Function>
auto NullWithoutMemory(const Function& make) -> decltype(make()) {
    return DoOrGiveUp(decltype(make()){}, make);
}

/// Makes a counted object from constructor arguments. Null when memory runs out, also for parts of the object that it
/// tells about by `IsComplete`.
template <class Object, class... Arguments>
Object* MakeObject(VEQMemAllocator& allocator, Arguments&&... arguments) {
    return NullWithoutMemory([&]() -> Object* {
        auto object = VEQDynRef<Object>::Adopt(new (allocator) Object(std::forward<Arguments>(arguments)...));
        if constexpr (requires { object->IsComplete(); }) {
            if (object && !object->IsComplete()) return nullptr;
        }
        return object.Detach();
    });
}
