#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/VEQTYVString.h>

class TYVDynFactory;
class TYVDynInputForExpression;
class TYVDynMessageReceiverInterface;
class TYVDynParameterForExpression;
class VEQDynImplClass;
class VEQKJVariable;
class VEQMemAllocator;

/// What every object of a model has in common for the host.
///
/// A factory's create operations make objects; the host gives them back with `TYVDynFactory::Release` before it removes
/// the factory.
class TYVDynObject {
public:
    virtual TYVDynFactory* GetTYVDynFactory() const { return &factory_; }

    /// A receiver of the host's own for this object; the library sends its messages to the factory's.
    virtual TYVDynMessageReceiverInterface* GetTYVDynMessageReceiver() const { return receiver_; }
    virtual void SetTYVDynMessageReceiver(TYVDynMessageReceiverInterface* receiver) { receiver_ = receiver; }
    virtual void SetUserData(void* data) { userData_ = data; }
    virtual void* GetUserData() const { return userData_; }

    /// Binds a variable to an output or parameter of the object, for use in expressions. Another variable for the same
    /// one takes its place: the former variable keeps the value that it has then.
    virtual void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable);
    /// Handles on what has been bound; null for anything else. They belong to the object: a host that wants one to
    /// outlive it adds a reference.
    virtual TYVDynInputForExpression* GetOutputVarForExpression(TYVDynOutputParamEnum id);
    virtual TYVDynParameterForExpression* GetParamVarForExpression(TYVDynOutputParamEnum id);

    /// A number of the host's; −1 at first.
    virtual void SetTag(int tag) { tag_ = tag; }
    virtual int GetTag() const { return tag_; }
    virtual void SetUniqueStringId(VEQTYVString id);
    virtual VEQTYVString GetUniqueStringId() const;

    /// Called when the factory chooses its units after objects have been made: the object converts the data that it
    /// holds.
    virtual void ScaleMass(double factor);
    virtual void ScaleDistance(double factor);
    virtual void TranslateOrigin(double x, double y, double z);

    virtual ~TYVDynObject();
    TYVDynObject(const TYVDynObject&) = delete;
    TYVDynObject& operator=(const TYVDynObject&) = delete;

protected:
    /// Takes over the caller's reference on the implementation.
    TYVDynObject(TYVDynFactory& factory, VEQDynImplClass& implementation);
    VEQDynImplClass* GetImplementation() const { return &implementation_; }

private:
    friend class TYVDynFactory;
    static void RemoveInstance(VEQMemAllocator& allocator, TYVDynObject* object);

    TYVDynFactory& factory_;
    VEQDynImplClass& implementation_;
    TYVDynMessageReceiverInterface* receiver_ = nullptr;
    void* userData_ = nullptr;
    int refCount_ = 1;
    int tag_ = -1;
    // The factory's registry of its living objects.
    TYVDynObject* previous_ = nullptr;
    TYVDynObject* next_ = nullptr;
};
