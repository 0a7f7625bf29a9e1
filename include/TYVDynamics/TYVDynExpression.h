#pragma once

#include <TYVDynamics/TYVDynObject.h>

class VEQDynExpression;
class VEQKJExpression;

/// Formula over quantities of model objects, which can drive parameters.
class TYVDynExpression final : public TYVDynObject {
public:
    using Implementation = VEQDynExpression;
    TYVDynExpression(VEQDynExpression& implementation, TYVDynFactory& factory);

    virtual VEQKJExpression* GetKJExpression() const;
    virtual VEQDynExpression* GetTYVDynExpressionImpl() const;
};
