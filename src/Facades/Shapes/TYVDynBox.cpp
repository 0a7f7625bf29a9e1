/*
 * Offers boxes to the host, checking sizes at creation and at every change before the engine's box
 * sees them.
 */
#include <TYVDynamics/TYVDynBox.h>

#include "Frame/PublishObject.h"
#include "Shapes/VEQDynBox.h"

TYVDynBox* TYVDynFactory::CreateBox(double hx, double hy, double hz, int* error) {
    if (Refuse(error, CheckDimensions({hx, hy, hz}))) return nullptr;
    return Create<TYVDynBox>(allocator_, hx, hy, hz);
}

TYVDynBox::TYVDynBox(VEQDynBox& implementation, TYVDynFactory& factory) : TYVDynShape(implementation, factory) {}

// Null is answered with an error code; otherwise the three entries go through the checks of the
// other overload.
TYVDynHRESULT TYVDynBox::SetHalfExtents(const double halfExtents[3]) {
    return halfExtents ? SetHalfExtents(halfExtents[0], halfExtents[1], halfExtents[2]) : missing;
}

TYVDynHRESULT TYVDynBox::SetHalfExtents(double hx, double hy, double hz) {
    // All three are tested before anything is set, so one bad extent leaves the box as it was.
    if (!IsLargeEnough(hx) || !IsLargeEnough(hy) || !IsLargeEnough(hz)) return tooSmall;
    GetTYVDynBoxImpl()->SetHalfExtents({hx, hy, hz});
    return TYVDynSuccess;
}

// Unlike the setter, this does not test for null: the caller must supply room for three numbers.
void TYVDynBox::GetHalfExtents(double halfExtents[3]) const {
    GetHalfExtents(halfExtents[0], halfExtents[1], halfExtents[2]);
}

void TYVDynBox::GetHalfExtents(double& hx, double& hy, double& hz) const {
    const VEQTYV3Vector& halfExtents = GetTYVDynBoxImpl()->GetHalfExtents();
    hx = halfExtents.x;
    hy = halfExtents.y;
    hz = halfExtents.z;
}

VEQDynBox* TYVDynBox::GetTYVDynBoxImpl() const {
    return static_cast<VEQDynBox*>(GetImplementation());
}
