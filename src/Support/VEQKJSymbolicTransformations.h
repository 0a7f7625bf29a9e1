#pragma once

#include <TYVDynamics/VEQKJFactory.h>

#include "Support/VEQTYVOperator.h"

/// Rewrites an equation's left side for a reader: numbers move out of products, and equal neighbours in sums and
/// products become one. The value may change by rounding.
class VEQKJSymbolicTransformations : public VEQTYVOperator {
public:
    explicit VEQKJSymbolicTransformations(VEQKJFactory& factory) : factory_(factory) {}

    void SetEquation(int id) { equation_ = id; }
    /// 1 when the factory has no such equation.
    int Run() override;

private:
    VEQKJFactory& factory_;
    int equation_ = 0;
};

VEQKJSymbolicTransformations* VEQCreateKJSymbolicTransformations(VEQKJFactory& factory);
