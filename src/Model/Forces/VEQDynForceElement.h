#pragma once

#include <optional>
#include <span>

#include "Frame/VEQDynImplClass.h"
#include "FunctionGraph/VEQDynParameterHolder.h"

/// Quantity of a force element that the host sets or drives by a formula.
struct VEQDynElementParameter {
    TYVDynOutputParamEnum id;
    int distancePower;  // of length and of mass in its unit
    int massPower;
    VEQDynExpressionParameterHolder<double> holder{};
};

/// Something that pushes bodies by a law of its own: a load, or a spring between two bodies.
class VEQDynForceElement : public VEQDynImplClass {
public:
    void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) override;
    void UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) override;
    void UpdateInnerParameter(VEQDynParameterForExpression* parameter, VEQDynExpression* expression) override;

    virtual std::span<VEQDynElementParameter> GetParameters() = 0;
    /// Null for a quantity that the element does not have.
    VEQDynElementParameter* FindParameter(TYVDynOutputParamEnum id);

    /// One that the element has, in the host's units.
    void SetHostValue(TYVDynOutputParamEnum id, double value);
    double GetHostValue(TYVDynOutputParamEnum id);

    /// Wakes those whose motion the element changes.
    virtual void WakeBodies() {}

    /// The units of the whole model change.
    void ConvertParameters(double distanceFactor, double massFactor);

protected:
    using VEQDynImplClass::VEQDynImplClass;
    ~VEQDynForceElement() override = default;

    /// Something that formulas can read of the element, in implementation units.
    struct Output {
        double value;
        int distancePower = 0;
        int massPower = 0;
    };
    /// Nothing when the element does not offer the quantity.
    virtual std::optional<Output> ComputeOutput(TYVDynOutputParamEnum /*id*/) const { return std::nullopt; }
};
