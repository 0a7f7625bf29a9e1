#include "Model/VEQDynWorld.h"

#include "FunctionGraph/Values/VEQDynVector3Function.h"

void VEQDynWorld::SetGravity(const VEQTYV3Vector& gravity) {
    if (gravity == GetGravity()) return;
    for (int i = 0; i < 3; ++i)
        gravity_[i].SetValue(gravity[i]);
    revision_.Count();
}

void VEQDynWorld::CreateGravityFunctions(VEQDynFunctionFactory& factory) {
    gravity_[0].BuildFunction(factory, "Gx");
    gravity_[1].BuildFunction(factory, "Gy");
    gravity_[2].BuildFunction(factory, "Gz");
}
void VEQDynWorld::ReleaseGravityFunctions() {
    for (auto& component : gravity_)
        component.ResetFunction();
}
VEQDynFunctionPtr<VEQDynVector3Function> VEQDynWorld::GetGravityFunction() const {
    return Vector3(gravity_[0].GetFunction(), gravity_[1].GetFunction(), gravity_[2].GetFunction());
}
