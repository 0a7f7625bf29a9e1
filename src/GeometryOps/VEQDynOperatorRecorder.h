#pragma once

#include <span>

class VEQDynShape;

/// Recorder of the debug plug-in for one run of an operator.
class VEQDynOperatorRecorder {
public:
    virtual ~VEQDynOperatorRecorder() = default;
    virtual void Start() = 0;
    virtual void BeforeCompute() = 0;
    virtual void AfterCompute() = 0;
    virtual void Finish() = 0;
};

/// Takes down what goes into an operator and what comes out, one item a call.
class VEQDynOperatorRecordWriter {
public:
    virtual ~VEQDynOperatorRecordWriter() = default;
    virtual void Write(int value) = 0;
    virtual void Write(std::span<const double> values) = 0;
    virtual void Write(const VEQDynShape* shape) = 0;

    void Write(double value) { Write(std::span<const double>(&value, 1)); }
};
