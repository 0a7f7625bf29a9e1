#pragma once

#include <TYVDynamics/TYVDynObject.h>

class VEQDynRealMatrix;

/// Dense matrix of doubles. Indices begin at 0; outside the matrix, values read as 0 and are not stored.
class TYVDynRealMatrix final : public TYVDynObject {
public:
    using Implementation = VEQDynRealMatrix;
    TYVDynRealMatrix(VEQDynRealMatrix& implementation, TYVDynFactory& factory);

    virtual void SetValue(int i, int j, double value);
    virtual double GetValue(int i, int j) const;
    virtual int GetNbRows() const;
    virtual int GetNbColumns() const;
    virtual VEQDynRealMatrix* GetTYVDynRealMatrixImpl() const;
};
