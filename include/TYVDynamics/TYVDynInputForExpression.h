#pragma once

#include <TYVDynamics/TYVDynObject.h>

class TYVDynParamController;
class VEQDynInputForExpression;
class VEQDynParameterForExpression;

/// Output of an object that is bound to a variable of the host.
class TYVDynInputForExpression : public TYVDynObject {
public:
    TYVDynInputForExpression(VEQDynInputForExpression& implementation, TYVDynFactory& factory);

    /// The last value computed.
    virtual double GetValue() const;
    virtual VEQKJVariable* GetKJVariable() const;
    virtual VEQDynInputForExpression* GetTYVDynInputForExpressionImpl() const;
};

/// Parameter of an object that is bound to a variable of the host.
class TYVDynParameterForExpression final : public TYVDynInputForExpression {
public:
    TYVDynParameterForExpression(VEQDynParameterForExpression& implementation, TYVDynFactory& factory);

    /// The parameter controller that drives it; null when there is none.
    virtual TYVDynParamController* GetParamController() const;
    virtual VEQDynParameterForExpression* GetTYVDynParameterForExpressionImpl() const;
};
