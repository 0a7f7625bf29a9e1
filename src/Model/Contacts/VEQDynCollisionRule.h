#pragma once

#include <vector>

#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Contacts/VEQDynCollisionModel.h"
#include "Model/VEQDynPhysical.h"

/// How a set of collidables behaves on contact: whether they touch and react (type), with which response (model), and
/// how deep they may sink in (tolerance). Collects the responses of its contacts.
class VEQDynCollisionRule final : public VEQDynImplClass {
public:
    VEQDynCollisionRule(VEQMemAllocator& allocator, TYVDynCollisionRuleType type, VEQDynCollisionModel* model);

    bool IsCollisionRule() const override { return true; }
    void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) override;
    void UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) override;

    TYVDynCollisionRuleType GetType() const { return type_; }

    // Members. A collidable adds and removes itself, together with its own record of the rule.

    const std::vector<VEQDynCollidable*>& GetCollidables() const { return collidables_; }
    int GetNbCollidables() const { return collidables_.size(); }
    VEQDynCollidable* GetCollidable(int i) const;
    void AppendCollidable(VEQDynCollidable& collidable) { collidables_.push_back(&collidable); }
    /// The collidable is no more.
    void ForgetCollidable(const VEQDynCollidable& collidable);
    /// Takes the rule away from all who follow it.
    void End();
    /// Whether members are no more and those who are left never meet by this rule.
    bool IsOver() const;

    VEQDynCollisionModel* GetCollisionModel() const { return model_.Get(); }
    void SetCollisionModel(VEQDynCollisionModel* model);
    /// After a change of the model: wakes what rests on it.
    void ContactsChanged();
    /// The same if the host has changed the model since the last call.
    void TakeOverModelChanges();
    /// The collidable to which lists of faces and parts refer.
    VEQDynCollidable* GetReferenceCollidable() const { return reference_; }
    /// One of the members.
    void SetReferenceCollidable(VEQDynCollidable& member) { reference_ = &member; }

    /// Permitted penetration; negative: the solver configuration's. See `GetEffectiveTolerance`.
    double GetTolerance() const { return tolerance_; }
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }
    double GetEffectiveTolerance(double configured) const { return tolerance_ < 0.0 ? configured : tolerance_; }

    /// Responses handed to the motion solver after the last accepted substep, and those of the substep under way.
    enum ResponseList { eHandedOver, eCurrent };
    void AddResponse(VEQDynCollision& response, ResponseList list);
    void RemoveResponse(const VEQDynCollision& response, ResponseList list);
    void ClearResponses(ResponseList list) { responses_[list].clear(); }
    /// See `VEQDynCollidable::hasLeft`.
    void RemoveResponsesOfThoseWhoLeft();
    const std::vector<VEQDynRef<VEQDynCollision>>& GetResponses(ResponseList list) const { return responses_[list]; }

    /// Largest depth and sum of areas, over the contacts between two bodies or (null) over all.
    double MaxResponseDepth(const VEQDynPhysical* a, const VEQDynPhysical* b, ResponseList list) const;
    double SumResponseValue(const VEQDynPhysical* a, const VEQDynPhysical* b, ResponseList list) const;

    /// Stiffness per area of two layers in series, from modulus, Poisson's ratio and thickness of each.
    static double ComputeAreaStiffness(double e1, double nu1, double t1, double e2, double nu2, double t2);

    /// Values that a host stores with the rule; the simulation reads none of them.
    struct Override {
        bool set = false;
        bool flag = false;
        double value = 0.0;
    };
    Override restitutionOverride;
    Override frictionOverride;
    Override dynamicFrictionOverride;
    Override secondFrictionOverride;

    bool useModelParameters = false;

private:
    ~VEQDynCollisionRule() override;

    /// Force and torque about its centre of mass that the second member exerts on the first one, in the axes of the
    /// first one; zero unless the rule has two members.
    VEQDynWrench ComputeForceOnFirstOfTwo() const;

    TYVDynCollisionRuleType type_;
    std::vector<VEQDynCollidable*> collidables_;  // not owned
    VEQDynCollidable* reference_ = nullptr;       // likewise
    bool hasLostMember_ = false;
    VEQDynPublicRef<VEQDynCollisionModel> model_;
    Revision modelRevision_;
    double tolerance_ = -1.0;
    std::vector<VEQDynRef<VEQDynCollision>> responses_[2];
};
