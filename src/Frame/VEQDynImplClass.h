#pragma once

#include <memory>
#include <vector>

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/VEQTYVString.h>

#include "Frame/VEQDynAddRefClass.h"
#include "Frame/VEQDynRef.h"

class TYVDynObject;
class VEQDynExpression;
class VEQDynExpressionManager;
class VEQDynFunction;
template <class T>
class VEQDynFunctionPtr;
class VEQDynInputForExpression;
class VEQDynParameterForExpression;
class VEQDynRRTree;
class VEQKJVariable;

/// Object of the model that has a façade: the façade (`TYVDynObject`) is what the host holds, this class does the work.
///
/// Formulas of the host can read its quantities and drive its parameters. The host binds a symbolic variable to one of
/// them with `MapOuputParamValue`; a derived class maps what it offers there and leaves the rest to its base.
class VEQDynImplClass : public VEQDynAddRefClass {
public:
    VEQDynImplClass(const VEQDynImplClass&) = delete;
    VEQDynImplClass& operator=(const VEQDynImplClass&) = delete;

    /// Reference or release the object together with its façade, if it has one.
    virtual void AddRefWithPublicObject();
    virtual void ReleaseWithPublicObject();

    virtual void SetUniqueStringId(const VEQTYVString& id);
    const VEQTYVString& GetUniqueStringId() const;

    /// Binds a variable to an output or parameter of the object. A quantity that it does not offer gives an error
    /// message.
    virtual void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable);
    /// Refreshes the value of one output after the tree has been solved.
    virtual void UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry);
    /// Takes over a changed formula for one of the object's parameters.
    virtual void UpdateInnerParameter(VEQDynParameterForExpression* parameter, VEQDynExpression* expression);
    /// The output as a function of the tree's variables; leaves the handle alone when there is none.
    virtual void GetOutputParamFunction(VEQDynInputForExpression* entry, VEQDynRRTree* tree,
                                        VEQDynFunctionPtr<VEQDynFunction>& function);

    virtual bool IsCollidable() const { return false; }
    virtual bool IsConstraint() const { return false; }
    virtual bool IsJoint() const { return false; }
    virtual bool IsCollision() const { return false; }
    virtual bool IsSpring() const { return false; }
    virtual bool IsController() const { return false; }
    virtual bool IsCollisionRule() const { return false; }

    /// The façade; null when the object has none.
    TYVDynObject* GetPublicObject() const { return publicObject_; }
    void SetPublicObject(TYVDynObject* object) { publicObject_ = object; }
    /// The factory's; null before the factory has set it.
    VEQDynExpressionManager* GetExpressionManager() const { return expressionManager_; }
    void SetExpressionManager(VEQDynExpressionManager* manager) { expressionManager_ = manager; }

    // Outputs and parameters that are bound to variables. An index outside the list gives null, as does an unbound
    // quantity.
    VEQDynInputForExpression* FindInputForExpression(TYVDynOutputParamEnum id) const;
    VEQDynParameterForExpression* FindParameterForExpression(TYVDynOutputParamEnum id) const;
    int GetNbInputsForExpression() const;
    int GetNbParametersForExpression() const;
    VEQDynInputForExpression* GetInputForExpression(int i) const;
    VEQDynParameterForExpression* GetParameterForExpression(int i) const;

protected:
    /// A named object gets an identifier that is unique among the living ones; any other's is empty.
    VEQDynImplClass(VEQMemAllocator& allocator, bool named);
    ~VEQDynImplClass() override;

    /// Bind the variable; a second call for the same quantity replaces it. Need an expression manager.
    void MapInputForExpression(TYVDynOutputParamEnum id, VEQKJVariable* variable);
    void MapParameterForExpression(TYVDynOutputParamEnum id, VEQKJVariable* variable);
    static void SetOutputValue(VEQDynInputForExpression* entry, double value);

private:
    /// Its name, and what formulas read and drive. Contacts, of which there are many, have neither.
    struct Formulas;
    Formulas& GetFormulas();

    VEQDynExpressionManager* expressionManager_ = nullptr;
    std::unique_ptr<Formulas> formulas_;    // null: none
    TYVDynObject* publicObject_ = nullptr;  // references this object
};
