#include "Frame/VEQDynInputForExpression.h"

void VEQDynInputForExpression::SetValue(double value) {
    value_ = value;
}

void VEQDynParameterForExpression::UpdateOwner(VEQDynExpression* expression) {
    if (GetOwner()) GetOwner()->UpdateInnerParameter(this, expression);
}
