#include "Solvers/VEQDynMotionSolverImp.h"

#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <algorithm>
#include <utility>

#include "Frame/HostMessages.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/MotionOwner.h"

VEQDynMotionSolverImp::VEQDynMotionSolverImp(MotionOwner& solver,
                                             const VEQDynConstraintSolverSimulator::Maker& makeSimulator)
    : solver_(solver),
      settings_(solver.GetMotionSettings()),
      simulator_(makeSimulator(solver.GetMemAllocator())),
      team_(makeSimulator) {}

VEQDynMotionSolverImp::~VEQDynMotionSolverImp() {
    for (VEQDynPhysical* body : physicals_)
        body->motionIndex = -1;
    while (!springs_.empty())
        RemoveSpring(*springs_.back());
    for (const auto& joint : joints_)
        joint->motionIndex = -1;
}

void VEQDynMotionSolverImp::TakeOver(VEQDynMotionSolverImp& other) {
    other.SetModified(true);
    other.ResetIslands();
    physicals_ = std::exchange(other.physicals_, {});
    springs_ = std::exchange(other.springs_, {});
    joints_ = std::exchange(other.joints_, {});
    grips_ = std::exchange(other.grips_, {});
    world_ = other.world_;
    time_ = other.time_;
    step_ = other.step_;
    SetModified(true);
}

void VEQDynMotionSolverImp::AddPhysical(VEQDynPhysical* physical, bool markModified) {
    if (!physical || physical->motionIndex >= 0) return;
    const VEQDynObjectTypeEnum type = physical->GetObjectType();
    if (type != eRigidBody && type != eSoft && type != eCloth) return;
    physical->motionIndex = physicals_.size();
    physicals_.push_back(physical);
    physical->ComputeDampingFactors(step_);
    if (markModified) SetModified(true);
}

void VEQDynMotionSolverImp::RemovePhysical(VEQDynPhysical* physical, bool removeJoints) {
    for (std::size_t i = removeJoints && physical ? joints_.size() : 0; i-- > 0;) {
        if (i >= joints_.size()) continue;
        VEQDynJoint& joint = *joints_[i];
        if (joint.Involves(physical) || joint.GetReferenceBody() == physical) RemoveJoint(joint);
    }
    for (std::size_t i = grips_.size(); i-- > 0;) {
        if (grips_[i]->Involves(physical)) RemoveGrip(*grips_[i]);
    }
    if (!physical || physical->motionIndex < 0) return;
    physical->ClearCollisionMap();
    physical->constraints.clear();
    physicals_.back()->motionIndex = physical->motionIndex;
    physicals_[physical->motionIndex] = physicals_.back();
    physicals_.pop_back();
    physical->motionIndex = -1;
    SetModified(true);
}

void VEQDynMotionSolverImp::AddSpring(VEQDynSpringBase& spring) {
    if (std::any_of(springs_.begin(), springs_.end(), [&](const auto& s) { return s == &spring; })) return;
    springs_.emplace_back(&spring);
    spring.CountFromHere();
    spring.GetBodyA().AddForceElement(spring.GetForceA());
    spring.GetBodyB().AddForceElement(spring.GetForceB());
    SetModified(true);
}

void VEQDynMotionSolverImp::RemoveSpring(VEQDynSpringBase& spring) {
    const auto found = std::find_if(springs_.begin(), springs_.end(), [&](const auto& s) { return s == &spring; });
    if (found == springs_.end()) return;
    spring.GetBodyA().RemoveForceElement(spring.GetForceA());
    spring.GetBodyB().RemoveForceElement(spring.GetForceB());
    springs_.erase(found);
    SetModified(true);
}

void VEQDynMotionSolverImp::AddJoint(VEQDynJoint& joint) {
    if (joint.motionIndex >= 0) return;
    const auto isOutside = [&](const VEQDynPhysical* body) { return body && body->GetSolver() != &solver_; };
    if (isOutside(&joint.GetBodyA()) || isOutside(&joint.GetBodyB()) || isOutside(joint.GetReferenceBody())) {
        const auto name = [](const VEQDynImplClass& object) { return object.GetUniqueStringId().GetText(); };
        return Complain(joint, TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE,
                        "ERROR: TYVDynamics: Joint  " + name(joint) + " [" + name(joint.GetBodyA()) + "<->" +
                            name(joint.GetBodyB()) + "] references an object outside the solver.");
    }
    joint.motionIndex = joints_.size();
    joints_.emplace_back(&joint);
    if (joint.GetJointType() != eEquationParameter)
        joint.CoupleAnew();  // that one has values of the host to count from
    SetModified(true);
    joint.WakeBodies();
}

void VEQDynMotionSolverImp::RemoveJoint(VEQDynJoint& joint) {
    if (joint.motionIndex < 0 || joint.GetBodyA().GetSolver() != &solver_) return;
    Forget(joint);
    if (joint.ActsThroughParts()) {
        for (const auto& part : joint.GetElementaryJoints())
            Forget(*part);
    }
    const VEQDynPublicRef<VEQDynJoint> keptAlive(&joint);
    joints_.back()->motionIndex = joint.motionIndex;
    joints_[joint.motionIndex] = joints_.back();
    joint.motionIndex = -1;
    joints_.pop_back();
    SetModified(true);
}

void VEQDynMotionSolverImp::AddGrip(VEQDynJoint& joint) {
    if (std::exchange(joint.isGrip, true)) return;
    grips_.emplace_back(&joint);
    joint.WakeBodies();
}

void VEQDynMotionSolverImp::RemoveGrip(VEQDynJoint& joint) {
    if (!std::exchange(joint.isGrip, false)) return;
    const auto found = std::find_if(grips_.begin(), grips_.end(), [&](const auto& grip) { return grip == &joint; });
    Forget(joint);
    grips_.erase(found);
}

/// What the last step has left of it.
void VEQDynMotionSolverImp::Forget(VEQDynJoint& joint) {
    joint.WakeBodies();
    for (auto& island : islands_)
        island->RemoveJoint(joint);
    std::erase(joint.GetBodyA().constraints, &joint);
    std::erase(joint.GetBodyB().constraints, &joint);
}

void VEQDynMotionSolverImp::SetModified(bool modified) {
    if (modified && !modified_) ResetIslands();
    modified_ = modified;
}

void VEQDynMotionSolverImp::SetIntegratorType(TYVDynIntegratorType type) {
    if (std::exchange(settings_.integratorType, type) != type) SetModified(true);
}

void VEQDynMotionSolverImp::ResetIslands() {
    // Each island gets its own memory back next time.
    while (!islands_.empty()) {
        islands_.back()->Reset();
        islandPool_.push_back(std::move(islands_.back()));
        islands_.pop_back();
    }
    for (VEQDynPhysical* body : physicals_)
        body->constraints.clear();
}

VEQDynMSSimuIsland& VEQDynMotionSolverImp::NewIsland() {
    if (islandPool_.empty()) {
        islands_.push_back(std::make_unique<VEQDynMSSimuIsland>());
    } else {
        islands_.push_back(std::move(islandPool_.back()));
        islandPool_.pop_back();
    }
    return *islands_.back();
}

namespace {

bool PushesBodies(const VEQDynCollision& contact) {
    return contact.GetCollidableA()->GetObjectType() == eRigidBody &&
           contact.GetCollidableB()->GetObjectType() == eRigidBody && contact.IsReaction();
}

}  // namespace

void VEQDynMotionSolverImp::AddCollisionResponses(const VEQDynCollisionList& responses) {
    ForgetContacts();  // of a step that ended with an exception
    const auto sleeps = [&](const VEQDynCollision& contact) {
        return !solver_.HasLookedAt(*contact.GetCollidableA(), *contact.GetCollidableB());
    };
    const bool hasRules = !solver_.GetCollisionRules().empty();
    using Pair = std::pair<const VEQDynCollidable*, const VEQDynCollidable*>;
    std::vector<Pair> foundAsleep;  // by detectors of the host, who look at everybody
    for (const VEQDynRef<VEQDynCollision>& response : responses) {
        if (hasRules && sleeps(*response))
            foundAsleep.emplace_back(response->GetCollidableA(), response->GetCollidableB());
        if (PushesBodies(*response)) {
            currentContacts_.push_back(response);
        } else if (response->GetCollisionRule() && !response->StandsForPair()) {
            silentContacts_.push_back(response);
        }
    }
    for (const auto& rule : solver_.GetCollisionRules()) {
        std::ranges::copy_if(rule->GetResponses(VEQDynCollisionRule::eHandedOver), std::back_inserter(silentContacts_),
                             [&](const auto& former) {
                                 const Pair pair(former->GetCollidableA(), former->GetCollidableB());
                                 return sleeps(*former) && std::ranges::find(foundAsleep, pair) == foundAsleep.end();
                             });
    }
}

void VEQDynMotionSolverImp::ForgetContacts() {
    currentContacts_.clear();
    contactsAhead_.clear();
    silentContacts_.clear();
}

VEQDynCollisionList VEQDynMotionSolverImp::GetContactsAcrossGaps() const {
    VEQDynCollisionList pushing;
    std::ranges::copy_if(contactsAcrossGaps_, std::back_inserter(pushing),
                         [](const auto& contact) { return contact->GetRowMultipliers()[0] != 0.0; });
    return pushing;
}

int VEQDynMotionSolverImp::StepIslands() {
    const double start = currentContacts_.empty() ? 0.0 : VEQDynGetProcessTime();
    islandsLeft_.clear();
    for (const auto& island : islands_)
        islandsLeft_.push_back(island.get());
    team_.Advance(islandsLeft_, step_, solver_.GetThreads(), *simulator_);
    for (VEQDynMSSimuIsland* island : islandsLeft_)
        island->Advance(*simulator_, step_);
    int worst = 0;
    for (const auto& island : islands_)
        worst = VEQDynConstraintSolverSimulator::GetGraver(worst, island->TellOutcome());
    collisionResponseTime_ = currentContacts_.empty() ? 0.0 : VEQDynGetProcessTime() - start;
    return worst;
}

void VEQDynMotionSolverImp::UpdateCollisionRules() {
    for (const auto& rule : solver_.GetCollisionRules())
        rule->ClearResponses(VEQDynCollisionRule::eHandedOver);
    const auto tell = [](VEQDynCollision& contact) {
        VEQDynCollisionRule* rule = contact.GetCollisionRule();
        if (rule) rule->AddResponse(contact, VEQDynCollisionRule::eHandedOver);
    };
    for (const VEQDynRef<VEQDynCollision>& contact : currentContacts_)
        tell(*contact);
    for (const VEQDynRef<VEQDynCollision>& contact : silentContacts_) {
        const bool hasWoken = contact->GetCollidableA()->IsActive() || contact->GetCollidableB()->IsActive();
        if (!hasWoken || !PushesBodies(*contact)) tell(*contact);  // else it is among the others
    }
}
