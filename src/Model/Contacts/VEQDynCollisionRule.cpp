#include "Model/Contacts/VEQDynCollisionRule.h"

#include <algorithm>
#include <utility>

#include "Frame/UnitScaling.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"

namespace {

bool IsBetween(const VEQDynCollision& contact, const VEQDynCollidable* a, const VEQDynCollidable* b) {
    return !a || !b || (contact.Involves(a) && contact.Involves(b));
}

}  // namespace

VEQDynCollisionRule::VEQDynCollisionRule(VEQMemAllocator& allocator, TYVDynCollisionRuleType type,
                                         VEQDynCollisionModel* model)
    : VEQDynImplClass(allocator, true),
      type_(type),
      model_(model),
      modelRevision_(model ? model->revision : Revision()) {}

VEQDynCollisionRule::~VEQDynCollisionRule() {
    End();
}

// Members

VEQDynCollidable* VEQDynCollisionRule::GetCollidable(int i) const {
    return i >= 0 && i < GetNbCollidables() ? collidables_[i] : nullptr;
}

void VEQDynCollisionRule::ForgetCollidable(const VEQDynCollidable& collidable) {
    std::erase(collidables_, &collidable);
    if (reference_ == &collidable) reference_ = nullptr;
    hasLostMember_ = true;
}

void VEQDynCollisionRule::SetCollisionModel(VEQDynCollisionModel* model) {
    model_ = VEQDynPublicRef<VEQDynCollisionModel>(model);
    modelRevision_ = model ? model->revision : Revision();
    ContactsChanged();
}

void VEQDynCollisionRule::ContactsChanged() {
    for (VEQDynCollidable* member : collidables_)
        member->ContactsChanged();
}

void VEQDynCollisionRule::TakeOverModelChanges() {
    if (model_ && std::exchange(modelRevision_, model_->revision) != model_->revision) ContactsChanged();
}

void VEQDynCollisionRule::End() {
    reference_ = nullptr;
    for (VEQDynCollidable* member : std::exchange(collidables_, {}))
        member->RemoveRuleEntries(*this);
    ClearResponses(eHandedOver);  // they hold the rule
    ClearResponses(eCurrent);
}

bool VEQDynCollisionRule::IsOver() const {
    const auto getGroup = [this](const VEQDynCollidable* member) { return member->GetCollisionRuleIndex(*this); };
    return hasLostMember_ && std::ranges::all_of(collidables_, [&](const VEQDynCollidable* member) {
               return getGroup(member) == getGroup(collidables_.front());
           });
}

// Responses

void VEQDynCollisionRule::AddResponse(VEQDynCollision& response, ResponseList list) {
    responses_[list].emplace_back(&response);
}

void VEQDynCollisionRule::RemoveResponse(const VEQDynCollision& response, ResponseList list) {
    std::erase_if(responses_[list], [&](const VEQDynRef<VEQDynCollision>& r) { return r == &response; });
}

void VEQDynCollisionRule::RemoveResponsesOfThoseWhoLeft() {
    for (auto& responses : responses_) {
        std::erase_if(responses, [](const VEQDynRef<VEQDynCollision>& response) {
            return response->GetCollidableA()->hasLeft || response->GetCollidableB()->hasLeft;
        });
    }
}

double VEQDynCollisionRule::MaxResponseDepth(const VEQDynPhysical* a, const VEQDynPhysical* b,
                                             ResponseList list) const {
    double deepest = 0.0;
    for (const VEQDynRef<VEQDynCollision>& response : responses_[list]) {
        if (IsBetween(*response, a, b)) deepest = std::max(deepest, response->GetContactInfo().depth);
    }
    return deepest;
}

double VEQDynCollisionRule::SumResponseValue(const VEQDynPhysical* a, const VEQDynPhysical* b,
                                             ResponseList list) const {
    double sum = 0.0;
    for (const VEQDynRef<VEQDynCollision>& response : responses_[list]) {
        if (IsBetween(*response, a, b)) sum += response->GetContactInfo().area;
    }
    return sum;
}

double VEQDynCollisionRule::ComputeAreaStiffness(double e1, double nu1, double t1, double e2, double nu2, double t2) {
    const double d1 = (1 - 2 * nu1) * (1 + nu1), d2 = (1 - 2 * nu2) * (1 + nu2);
    if (!(t1 > 0.0) || !(t2 > 0.0) || d1 == 0.0 || d2 == 0.0) return 0.0;
    const double k1 = (1 - nu1) / d1 * e1 / t1, k2 = (1 - nu2) / d2 * e2 / t2;
    return k1 + k2 == 0.0 ? 0.0 : k1 * k2 / (k1 + k2);
}

// Outputs

void VEQDynCollisionRule::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    const bool isOutput = id == O_NbCollision || id == O_CollisionArea || id == O_MaxDepth ||
                          (id >= O_Fx_FromB_InA && id <= O_Tz_FromB_InA);
    if (isOutput && GetExpressionManager()) {
        MapInputForExpression(id, variable);
    } else {
        VEQDynImplClass::MapOuputParamValue(id, variable);
    }
}

void VEQDynCollisionRule::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    TYVDynFactory& factory = GetExpressionManager()->GetFactory();
    const TYVDynOutputParamEnum id = entry->GetOutputParam();
    if (id == O_NbCollision) {
        SetOutputValue(entry, static_cast<double>(responses_[eHandedOver].size()));
    } else if (id == O_CollisionArea) {
        const double area = SumResponseValue(nullptr, nullptr, eHandedOver);
        SetOutputValue(entry, FromImplDistance(factory, FromImplDistance(factory, area)));
    } else if (id == O_MaxDepth) {
        SetOutputValue(entry, FromImplDistance(factory, MaxResponseDepth(nullptr, nullptr, eHandedOver)));
    } else if (id >= O_Fx_FromB_InA && id <= O_Tz_FromB_InA) {
        const VEQDynWrench wrench = ComputeForceOnFirstOfTwo();
        const bool isForce = id < O_Tx_FromB_InA;
        const VEQTYV3Vector value =
            isForce ? FromImplForce(factory, wrench.force) : FromImplTorque(factory, wrench.torque);
        SetOutputValue(entry, value[id - (isForce ? O_Fx_FromB_InA : O_Tx_FromB_InA)]);
    } else {
        VEQDynImplClass::UpdateOutputParamValue(tree, entry);
    }
}

VEQDynWrench VEQDynCollisionRule::ComputeForceOnFirstOfTwo() const {
    VEQDynWrench sum;
    if (GetNbCollidables() != 2) return sum;
    const VEQDynCollidable *a = collidables_[0], *b = collidables_[1];
    for (const VEQDynRef<VEQDynCollision>& response : responses_[eHandedOver]) {
        if (!IsBetween(*response, a, b)) continue;
        VEQDynWrench onFirst, onSecond;
        response->GetReactionWrenches(onFirst, onSecond);
        sum += response->GetCollidableA() == a ? onFirst : onSecond;
    }
    const VEQTYV3x3Matrix toA = a->GetTransformationRef().GetMatrix().Transpose();
    return {toA * sum.force, toA * sum.torque};
}
