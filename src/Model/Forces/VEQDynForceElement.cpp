#include "Model/Forces/VEQDynForceElement.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <algorithm>
#include <cmath>

#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"

namespace {

/// Implementation units for one of the host's.
double GetUnit(const TYVDynFactory& factory, int distancePower, int massPower) {
    return std::pow(factory.GetScaleDistance(), distancePower) * std::pow(factory.GetScaleMass(), massPower);
}

}  // namespace

VEQDynElementParameter* VEQDynForceElement::FindParameter(TYVDynOutputParamEnum id) {
    const std::span<VEQDynElementParameter> parameters = GetParameters();
    const auto found = std::ranges::find(parameters, id, &VEQDynElementParameter::id);
    return found == parameters.end() ? nullptr : &*found;
}

void VEQDynForceElement::SetHostValue(TYVDynOutputParamEnum id, double value) {
    VEQDynElementParameter& parameter = *FindParameter(id);
    const TYVDynFactory& factory = GetExpressionManager()->GetFactory();
    VEQDynParameterHolder<double>& stored = parameter.holder;  // also while a formula stands for it
    const double former = stored.GetValue();
    stored.SetValue(value * GetUnit(factory, parameter.distancePower, parameter.massPower));
    if (stored.GetValue() != former) WakeBodies();
}

double VEQDynForceElement::GetHostValue(TYVDynOutputParamEnum id) {
    const VEQDynElementParameter& parameter = *FindParameter(id);
    const TYVDynFactory& factory = GetExpressionManager()->GetFactory();
    return parameter.holder.GetValue() / GetUnit(factory, parameter.distancePower, parameter.massPower);
}

void VEQDynForceElement::ConvertParameters(double distanceFactor, double massFactor) {
    for (VEQDynElementParameter& parameter : GetParameters()) {
        // What the host has set, also while a formula stands for it.
        VEQDynParameterHolder<double>& stored = parameter.holder;
        stored.SetValue(stored.GetValue() * std::pow(distanceFactor, parameter.distancePower) *
                        std::pow(massFactor, parameter.massPower));
    }
}

void VEQDynForceElement::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (!GetExpressionManager()) return;
    if (FindParameter(id)) {
        MapParameterForExpression(id, variable);
    } else if (ComputeOutput(id)) {
        MapInputForExpression(id, variable);
    } else {
        VEQDynImplClass::MapOuputParamValue(id, variable);
    }
}

void VEQDynForceElement::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    const TYVDynOutputParamEnum id = entry->GetOutputParam();
    if (FindParameter(id)) return SetOutputValue(entry, GetHostValue(id));
    const std::optional<Output> output = ComputeOutput(id);
    if (!output) return VEQDynImplClass::UpdateOutputParamValue(tree, entry);
    const TYVDynFactory& factory = GetExpressionManager()->GetFactory();
    SetOutputValue(entry, output->value / GetUnit(factory, output->distancePower, output->massPower));
}

void VEQDynForceElement::UpdateInnerParameter(VEQDynParameterForExpression* parameter, VEQDynExpression* expression) {
    VEQDynElementParameter* own = parameter->GetOwner() == this ? FindParameter(parameter->GetOutputParam()) : nullptr;
    if (!own) return VEQDynImplClass::UpdateInnerParameter(parameter, expression);
    own->holder.SetDistanceUnitPower(own->distancePower);
    own->holder.SetMassUnitPower(own->massPower);
    if (own->holder.SetExpressionParameter(parameter, expression)) WakeBodies();
}
