#include "Frame/VEQDynInputForExpression.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/VEQKJExpression.h>

#include "Frame/VEQDynExpressionManager.h"

namespace {

template <class Handle, class Entry>
Handle* GetOrMakeHandle(Entry& entry) {
    if (TYVDynObject* handle = entry.GetPublicObject()) return static_cast<Handle*>(handle);
    TYVDynFactory& factory = entry.GetExpressionManager()->GetFactory();
    Handle* handle = VEQMemAllocator::NewObject<Handle>(*factory.GetMemAllocator(), entry, factory);
    if (handle) entry.AddRef();  // the handle's
    return handle;
}

}  // namespace

void VEQDynInputForExpression::SetValue(double value) {
    value_ = value;
    if (variable_) variable_->SetValue(value);
}

TYVDynInputForExpression* VEQDynInputForExpression::GetHandle() {
    return GetOrMakeHandle<TYVDynInputForExpression>(*this);
}

TYVDynParameterForExpression* VEQDynParameterForExpression::GetHandle() {
    return GetOrMakeHandle<TYVDynParameterForExpression>(*this);
}

void VEQDynParameterForExpression::UpdateOwner(VEQDynExpression* expression) {
    if (GetOwner()) GetOwner()->UpdateInnerParameter(this, expression);
}
