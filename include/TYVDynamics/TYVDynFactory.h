#pragma once

#include <cstdint>

#include <TYVDynamics/VEQMemAllocator.h>
#include <TYVDynamics/VEQTYVString.h>

class TYVDynExpression;
class TYVDynInputForExpression;
class TYVDynMessageReceiverInterface;
class TYVDynObject;
class TYVDynParameterForExpression;
class TYVDynRealMatrix;
class TYVDynSolver;
class VEQDynExpressionManager;
class VEQDynImplClass;
class VEQKJExpression;

/// Takes down what a host does with a model; implemented by the host or a plug-in.
class TYVDynRecorderInterface {
public:
    virtual ~TYVDynRecorderInterface() = default;
    virtual void SetRecordFile(const char* fileName) = 0;
    virtual void EndRecording() = 0;
};

/// The host's one handle on a model: it makes all objects, counts their references and knows the units.
///
/// Units. The library computes best with numbers around one. A factory has a distance scale, a mass scale and an
/// origin that turn the host's numbers into the library's. The host may set each of them once; what it leaves free is
/// chosen from the bodies of the model just before the first simulation, and fixed from then on.
///
/// Create operations return null when they fail. Where they have an error argument (which may be null) it tells why:
/// 0 success, or no memory when the result is null; 1 a dimension is too small; 2 a count or size is not positive;
/// 3 a mesh cannot be built from the given arrays; 4 a required argument is null; 5 a coefficient lies outside [0, 1].
///
/// One thread at a time.
class TYVDynFactory {
public:
    /// Receives the messages of all objects made from now on.
    virtual void SetTYVDynMessageReceiver(TYVDynMessageReceiverInterface* receiver);

    // Units: model value = scale · host value. Each is set once; later calls change nothing.

    virtual void GetTranslateOrigin(double* x, double* y, double* z) const;
    /// Shift in the host's units. Fixes the distance scale too.
    virtual void SetTranslateOrigin(double x, double y, double z);
    virtual double GetScaleDistance() const { return scaleDistance_.value; }
    virtual void SetScaleDistance(double scale);
    virtual double GetScaleMass() const { return scaleMass_.value; }
    virtual void SetScaleMass(double scale);
    /// Whether nothing is left to choose.
    virtual bool IsScalingFixed() const;

    // Objects begin with one reference, the host's; the last release destroys them. Null is ignored.

    virtual void AddRef(TYVDynObject* object);
    virtual void Release(TYVDynObject* object);

    virtual VEQMemAllocator* GetMemAllocator() const { return &allocator_; }
    virtual void ResetMaxTag();

    virtual ~TYVDynFactory();
    TYVDynFactory(const TYVDynFactory&) = delete;
    TYVDynFactory& operator=(const TYVDynFactory&) = delete;

    virtual void* GetUserData() const { return userData_; }
    virtual void SetUserData(void* data) { userData_ = data; }

    /// The recorder is told its file when a record mode is on and a file name has been set.
    virtual void SetRecorder(TYVDynRecorderInterface* recorder);
    virtual void StopRecording();
    virtual TYVDynRecorderInterface* GetRecorder() const { return recorder_; }

    virtual void SetUserValue(std::intptr_t value) { userValue_ = value; }
    virtual std::intptr_t GetUserValue() const { return userValue_; }

    /// Takes over the string, made with `new`.
    virtual void SetFileName(VEQTYVString* fileName);

    /// Called by objects when they are made and destroyed.
    virtual void RegisterObject(TYVDynObject* object, VEQDynImplClass* implementation);
    virtual void UnregisterObject(TYVDynObject* object);

    VEQDynExpressionManager* GetExpressionManager() const { return expressionManager_; }
    TYVDynMessageReceiverInterface* GetTYVDynMessageReceiver() const { return receiver_; }

protected:
    explicit TYVDynFactory(VEQMemAllocator& allocator);

private:
    friend class TYVDynFactoryEntry;

    struct Scale {
        double value = 1.0;
        bool isFixed = false;
        void Fix(double newValue);
    };

    bool IsRegistered(const TYVDynObject* object) const;

    VEQMemAllocator& allocator_;
    TYVDynMessageReceiverInterface* receiver_ = nullptr;
    void* userData_ = nullptr;
    TYVDynRecorderInterface* recorder_ = nullptr;
    std::intptr_t userValue_ = 0;
    VEQTYVString* fileName_ = nullptr;
    VEQDynExpressionManager* expressionManager_ = nullptr;
    bool isThreadSafe_ = false;  // keeps no registry
    TYVDynObject* firstObject_ = nullptr;
    TYVDynObject* lastObject_ = nullptr;
    bool isOriginFixed_ = false;
    double origin_[3] = {0.0, 0.0, 0.0};  // model units
    Scale scaleDistance_;
    Scale scaleMass_;
};
