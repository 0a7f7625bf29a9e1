#include "Solvers/VEQDynMotionSolverImp.h"

#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <algorithm>
#include <utility>

#include "Frame/HostMessages.h"
#include "Joint/PairJoints.h"
#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynShape.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMSSingleBodySimulator.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"

namespace {

/// Whether the host has just begun to push the body throughout each step, or has ended that. Its step has begun, so
/// what pushes in this one is one step old.
bool IsPushedOtherwise(const VEQDynPhysical& body) {
    const VEQDynPhysical::PushAges ages = body.GetPushAges();
    return ages.latest == 1 ? ages.first == 2 : ages.latest == 2 && ages.first > 2;
}

/// Whether anything may become of it in a step. Vehicles look for the ground also while they are fixed.
bool IsLively(const VEQDynPhysical& body) {
    return !body.IsFixed() || body.GetObjectType() != eRigidBody ||
           (body.GetShape() && body.GetShape()->GetMetaData().GetNbRays() > 0);
}

}  // namespace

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
    other.SetModified();
    other.ResetIslands();
    physicals_ = std::exchange(other.physicals_, {});
    isLivelyOld_ = other.isLivelyOld_ = true;
    springs_ = std::exchange(other.springs_, {});
    joints_ = std::exchange(other.joints_, {});
    grips_ = std::exchange(other.grips_, {});
    world_ = other.world_;
    time_ = other.time_;
    step_ = other.step_;
    formerStep_ = other.formerStep_;
    lastPart_ = other.lastPart_;
    timeGone_ = other.timeGone_;
    squaresGone_ = other.squaresGone_;
    SetModified();
}

void VEQDynMotionSolverImp::AddPhysical(VEQDynPhysical* physical, bool markModified) {
    if (!physical || physical->motionIndex >= 0) return;
    const VEQDynObjectTypeEnum type = physical->GetObjectType();
    if (type != eRigidBody && type != eSoft && type != eCloth) return;
    physical->motionIndex = physicals_.size();
    physicals_.push_back(physical);
    isLivelyOld_ = true;
    physical->ComputeDampingFactors(step_);
    if (markModified) SetModified();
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
    if (!physical) return;
    std::erase_if(pressed_, [&](const PressedSleeper& sleeper) { return sleeper.body == physical; });
    std::erase_if(pairs_, [&](const TouchingPair& pair) { return pair.a == physical || pair.b == physical; });
    if (physical->proximityIsland) {
        physical->proximityIsland->RemoveBody(*physical);
    } else if (physical->nbSleepingOn > 0) {
        for (auto& island : asleep_)
            island->RemoveBody(*physical);
    }
    if (physical->motionIndex < 0) return;
    physical->ClearCollisionMap();
    physical->constraints.clear();
    isLivelyOld_ = true;
    physicals_.back()->motionIndex = physical->motionIndex;
    physicals_[physical->motionIndex] = physicals_.back();
    physicals_.pop_back();
    physical->motionIndex = -1;
    SetModified();
}

void VEQDynMotionSolverImp::AddSpring(VEQDynSpringBase& spring) {
    if (std::any_of(springs_.begin(), springs_.end(), [&](const auto& s) { return s == &spring; })) return;
    springs_.emplace_back(&spring);
    spring.CountFromHere();
    spring.SetActing(true);
    spring.GetBodyA().AddForceElement(spring.GetForceA());
    spring.GetBodyB().AddForceElement(spring.GetForceB());
    SetModified();
}

void VEQDynMotionSolverImp::RemoveSpring(VEQDynSpringBase& spring) {
    const auto found = std::find_if(springs_.begin(), springs_.end(), [&](const auto& s) { return s == &spring; });
    if (found == springs_.end()) return;
    spring.GetBodyA().RemoveForceElement(spring.GetForceA());
    spring.GetBodyB().RemoveForceElement(spring.GetForceB());
    if (VEQDynElasticJoint* joint = spring.GetElasticJoint()) Forget(*joint);
    spring.SetActing(false);
    springs_.erase(found);
    SetModified();
}

void VEQDynMotionSolverImp::AddJoint(VEQDynJoint& joint) {
    if (joint.motionIndex >= 0) return;
    const auto isOutside = [&](const VEQDynPhysical* body) { return body && body->GetSolver() != &solver_; };
    if (isOutside(&joint.GetBodyA()) || isOutside(&joint.GetBodyB()) || isOutside(joint.GetReferenceBody())) {
        return Complain(joint, TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE,
                        "ERROR: TYVDynamics: Joint  " + GetNameOr(joint.GetClassName(), joint) + " [" +
                            GetNameOr("body", joint.GetBodyA()) + "<->" + GetNameOr("body", joint.GetBodyB()) +
                            "] references an object outside the solver.");
    }
    joint.motionIndex = joints_.size();
    joint.drawnReach.fill(-1.0);
    joints_.emplace_back(&joint);
    unseen_.push_back(&joint);
    NoteChange(joint);
    if (joint.GetJointType() != eEquationParameter)
        joint.CoupleAnew();  // that one has values of the host to count from
    SetModified();
    joint.WakeBodies();
}

void VEQDynMotionSolverImp::RemoveJoint(VEQDynJoint& joint) {
    if (joint.motionIndex < 0 || joint.GetBodyA().GetSolver() != &solver_) return;
    NoteChange(joint);
    std::erase(unseen_, &joint);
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
    SetModified();
}

void VEQDynMotionSolverImp::ListJointsAsBefore(const std::vector<VEQDynPublicRef<VEQDynJoint>>& former) {
    int place = 0;
    for (const auto& joint : former) {
        const int from = joint->motionIndex;
        if (from < 0) continue;
        if (from != place) {
            std::swap(joints_[place], joints_[from]);
            joints_[place]->motionIndex = place;
            joints_[from]->motionIndex = from;
            SetModified();
        }
        ++place;
    }
}

std::vector<VEQDynPublicRef<VEQDynJoint>> VEQDynMotionSolverImp::ListJointsAndGrips() const {
    auto all = joints_;
    all.insert(all.end(), grips_.begin(), grips_.end());
    return all;
}

void VEQDynMotionSolverImp::AddGrip(VEQDynJoint& joint) {
    if (std::exchange(joint.isGrip, true)) return;
    grips_.emplace_back(&joint);
    joint.GetBodyA().constraints.push_back(&joint);  // the detector asks who is led before the next islands are built
    joint.WakeBodies();
}

void VEQDynMotionSolverImp::RemoveGrip(VEQDynJoint& joint) {
    if (!std::exchange(joint.isGrip, false)) return;
    const auto found = std::find_if(grips_.begin(), grips_.end(), [&](const auto& grip) { return grip == &joint; });
    Forget(joint);
    grips_.erase(found);
}

void VEQDynMotionSolverImp::NoteChange(const VEQDynJoint& joint) {
    joint.ForEachTiedBody([this](const VEQDynPhysical& body) { heldOtherwise_.push_back(&body); });
}

/// What the last step has left of it.
void VEQDynMotionSolverImp::Forget(VEQDynJoint& joint) {
    joint.WakeBodies();
    for (auto& island : islands_)
        island->RemoveJoint(joint);
    std::erase(joint.GetBodyA().constraints, &joint);
    std::erase(joint.GetBodyB().constraints, &joint);
}

void VEQDynMotionSolverImp::SetModified() {
    isLivelyOld_ = true;
    if (!std::exchange(modified_, true)) ResetIslands();
}

void VEQDynMotionSolverImp::SetIntegratorType(TYVDynIntegratorType type) {
    if (std::exchange(settings_.integratorType, type) != type) SetModified();
}

void VEQDynMotionSolverImp::ResetIslands() {
    ReturnIslands();
    isAwakeOld_ = true;
    for (VEQDynPhysical* body : GetLively())
        body->constraints.clear();
}

/// To the pool. Each gets its own memory back next time.
void VEQDynMotionSolverImp::ReturnIslands() {
    while (!islands_.empty()) {
        islands_.back()->Reset();
        islandPool_.push_back(std::move(islands_.back()));
        islands_.pop_back();
    }
}

const std::vector<VEQDynPhysical*>& VEQDynMotionSolverImp::GetLively() {
    if (!std::exchange(isLivelyOld_, false)) return lively_;
    isAwakeOld_ = haveSleepersWays_ = true;
    lively_.clear();
    areLively_.clear();
    for (VEQDynPhysical* body : physicals_) {
        areLively_.push_back(IsLively(*body));
        if (areLively_.back()) {
            lively_.push_back(body);
            continue;
        }
        body->constraints.clear();
        Note(*body) = {};
        body->reach = 0.0;
        body->drift = {};
        body->lead = {};
    }
    return lively_;
}

void VEQDynMotionSolverImp::NoteFixed(const std::vector<VEQDynCollidable*>& changed) {
    isLivelyOld_ = isLivelyOld_ || std::ranges::any_of(changed, [this](const VEQDynCollidable* collidable) {
                       const VEQDynPhysical* body = collidable->AsPhysical();
                       return body && body->motionIndex >= 0 && body->motionIndex < std::ssize(areLively_) &&
                              IsLively(*body) != static_cast<bool>(areLively_[body->motionIndex]);
                   });
}

/// Joints share loads out otherwise where a body has become heavier or lighter.
void VEQDynMotionSolverImp::NoteInertias(const std::vector<VEQDynCollidable*>& changed) {
    for (const VEQDynCollidable* collidable : changed) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (body && body->GetInertia() && body->GetInertia()->GetRevision() > seenInertias_)
            heldOtherwise_.push_back(body);
    }
    seenInertias_ = Revision::GetLatest();
}

// The step

void VEQDynMotionSolverImp::BeginWholeStep() {
    isAnotherStep_ = true;
    jamWorkLeft_ = mostJamWork;
    if (timeGone_ > 0.0) formerStep_ = squaresGone_ / timeGone_;
    timeGone_ = squaresGone_ = 0.0;
}

void VEQDynMotionSolverImp::SetTimeStep(double step) {
    recomputeDamping_ |= step != step_;
    step_ = step;
}

/// Whether a body of the spring goes on as it did: no contact may stop it, and on a beam it does not turn far in the
/// step. In joint coordinates equations hold springs; what they cannot follow begins anew in each step.
bool VEQDynMotionSolverImp::IsCalm(const VEQDynPhysical& body, const VEQDynSpringBase& spring) const {
    constexpr double widestTurn = 0.1;
    const VEQDynMSSimuIsland* island = IsMoved(body) ? FindIsland(body) : nullptr;
    if (island && !island->GetContacts().empty()) return false;
    if (spring.GetSpringType() == eBeam) return step_ * body.GetVelocity().angular.Norm() < widestTurn;
    return spring.GetSpringType() == eSpring || !solver_.IsInJointCoordinates();
}

/// Mechanisms go on from the middle of their last step. Where other joints or pushes hold one than in that, it sets out
/// anew from where it stands, and so does whoever belongs to none any more.
void VEQDynMotionSolverImp::SetOutAnew() {
    const auto isHeldOtherwise = [&](const VEQDynPhysical* body) {
        return IsPushedOtherwise(*body) || std::ranges::find(heldOtherwise_, body) != heldOtherwise_.end();
    };
    for (const auto& island : islands_) {
        if (!island->HasJoints() || std::ranges::none_of(island->GetBodies(), isHeldOtherwise)) continue;
        for (VEQDynPhysical* body : island->GetBodies()) {
            body->lead = {};
            body->tautness.step = 0.0;
        }
    }
    VisitInTurn(GetLively(), [this](VEQDynPhysical& body) {
        if (body.proximityIsland) body.ForgetPushes();  // who sleeps on never feels them
        if (!body.mayHaveLead) return;
        const VEQDynMSSimuIsland* island = body.proximityIsland || !body.IsActive() ? nullptr : FindIsland(body);
        body.mayHaveLead = island && island->HasJoints() && !body.tree;
        if (!body.mayHaveLead) body.lead = {};
    });
}

bool VEQDynMotionSolverImp::StepBodies(const std::function<void()>& pushByFields) {
    GatherIslands();
    TellWhatIsIdle();
    SetOutAnew();
    BeginForces();
    pushByFields();
    MoveFreeBodies();
    const bool haveArrived = StepIslands();
    TellWhatIsOpen();
    return haveArrived;
}

/// What waits for joint coordinates: each object once.
void VEQDynMotionSolverImp::TellWhatIsIdle() {
    const auto tell = [](const VEQDynImplClass& object, const char* text) {
        Complain(object, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE, AddName(text, object));
    };
    for (const VEQDynJoint* joint : unseen_) {
        if (!joint->ActsInMode())
            tell(*joint, "This joint acts in joint coordinates only, and does nothing before `EnableRRMode`");
    }
    unseen_.clear();
    if (solver_.IsInJointCoordinates()) return;
    for (const auto& joint : joints_) {
        if (joint->IsPushedAlong() && toldIdle_.insert(joint->GetTag()).second)
            tell(*joint, "Forces along this joint act in joint coordinates only, and do nothing before `EnableRRMode`");
    }
    for (const VEQDynPhysical* body : awake_) {
        if (body->GetFlexibleDescriptor() && toldIdle_.insert(body->GetTag()).second)
            tell(*body, "This body bends in joint coordinates only, and is rigid before `EnableRRMode`");
    }
}

void VEQDynMotionSolverImp::TellWhatIsOpen() {
    if (solver_.IsInJointCoordinates()) return;  // there it is found out before the step
    std::vector<const VEQDynJoint*> joints;
    for (const auto& island : islands_)
        joints.insert(joints.end(), island->openJoints.begin(), island->openJoints.end());
    solver_.NoteOpenJoints(joints, isNewModel_);
}

/// Bodies with inner forces and springs find out what they do in the step.
void VEQDynMotionSolverImp::BeginForces() {
    if (std::exchange(recomputeDamping_, false)) {
        for (VEQDynPhysical* body : physicals_)
            body->ComputeDampingFactors(step_);
    }
    VisitInTurn(awake_, [this](VEQDynPhysical& body) {
        if (body.HasOwnMotion()) body.UpdateForces(step_);
    });
    for (const auto& spring : springs_) {
        VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (!a.IsActive() && !b.IsActive()) continue;
        spring->FollowGround(placedGround_.FindVelocities(a, b));
        spring->BeginStep(step_);
        if (VEQDynElasticJoint* joint = spring->GetElasticJoint())
            joint->LookBack(IsCalm(a, *spring) && IsCalm(b, *spring), step_);
        Note(a).isForceVariable = Note(b).isForceVariable = true;
    }
}

double VEQDynMotionSolverImp::GetLeadOfForces(const VEQDynPhysical& body) const {
    return body.tree ? 0.5 : 1.0 - GetShareOfNewVelocity(GetMethodOf(body));
}

/// Other methods would feed energy to what swings on a spring: they take its force as constant over the step.
TYVDynIntegratorType VEQDynMotionSolverImp::GetMethodOf(const VEQDynPhysical& body) const {
    const MotionNotes& notes = body.GetMotionNotes();
    return notes.islandIndex >= 0 || notes.isForceVariable ? TYVDyn_Symplectic_Euler : GetMethod();
}

void VEQDynMotionSolverImp::MoveFreeBodies() {
    const auto move = [this](VEQDynPhysical& body) {
        if (!body.IsActive() || FindIsland(body)) return;
        VEQDynMSSingleBodySimulator(body, GetMethodOf(body)).Advance(step_);
    };
    if (std::ranges::any_of(free_, [](const VEQDynPhysical* body) { return LooksAtOthers(*body); })) {
        VisitInTurn(free_, move);
    } else {
        VisitSideBySide(free_, move);
    }
}

bool VEQDynMotionSolverImp::StepIslands() {
    const double start = currentContacts_.empty() ? 0.0 : VEQDynGetProcessTime();
    islandsLeft_.clear();
    for (const auto& island : islands_) {
        island->jamWorkLeft = jamWorkLeft_;
        island->formerPart = lastPart_;
        islandsLeft_.push_back(island.get());
    }
    team_.Advance(islandsLeft_, step_, solver_.GetThreads(), *simulator_);
    // Those of one size one after the other: of mechanisms that are built alike, the simulator knows the tree already.
    const auto loose = std::ranges::partition(islandsLeft_, &VEQDynMSSimuIsland::HasJoints);
    std::ranges::sort(islandsLeft_.begin(), loose.begin(), {}, [](const auto* island) {
        return std::pair(island->GetBodies().size(), island->GetBodies().front()->motionIndex);
    });
    for (std::size_t i = 0; i < islandsLeft_.size(); ++i) {
        if (i + 1 < islandsLeft_.size()) islandsLeft_[i + 1]->FetchFirst();
        islandsLeft_[i]->Advance(*simulator_, step_);
    }
    bool haveArrived = true, areTooMany = false;
    for (const auto& island : islands_) {
        haveArrived &= island->TellOutcome();
        jamWorkLeft_ = std::min(jamWorkLeft_, island->jamWorkLeft);
        areTooMany |= island->hasTooManyDrives;
    }
    hasToldOfDrives_ &= !isNewModel_;
    if (areTooMany && !std::exchange(hasToldOfDrives_, true)) {
        solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
                            "A mechanism has too many motors, brakes and end stops to solve them together: they hold "
                            "less than they should",
                            nullptr);
    }
    collisionResponseTime_ = currentContacts_.empty() ? 0.0 : VEQDynGetProcessTime() - start;
    return haveArrived;
}

void VEQDynMotionSolverImp::TellLoads() {
    for (const auto& spring : springs_) {
        if (IsMoved(spring->GetBodyA()) || IsMoved(spring->GetBodyB()))
            spring->TellForces(solver_.IsInJointCoordinates());
    }
    UpdateCollisionRules();
}

void VEQDynMotionSolverImp::FinishStep() {
    constexpr double steadyGrowth = 1.2;
    heldOtherwise_.clear();
    lastPart_ = step_;
    timeGone_ += step_;
    squaresGone_ += step_ * step_;
    longestPart_ = std::min(steadyGrowth * longestPart_, wantedPart_);
    for (const auto& spring : springs_) {
        if (IsMoved(spring->GetBodyA()) || IsMoved(spring->GetBodyB())) spring->EndStep();
    }
    WakePressedIslands();
    RememberContacts();
    // Bodies remember for five steps of a hundredth of a second, and at least for two, whom they have touched.
    constexpr int longest = 1'000'000;
    static const int configured = std::clamp(VEQTYVGetEnvI(Listed("VEQDynFreezeLife")), -longest, longest);
    const int memory =
        configured != 0 ? configured
                        : static_cast<int>(std::clamp(solver_.GetOutputTimeStep() * 5.0 / 0.01f, 2.0, 1.0 * longest));
    VisitInTurn(awake_, [memory](VEQDynPhysical& body) {
        if (body.IsActive()) body.AgeCollisionMap(-memory);
    });
    if (MaySleep()) PutRestingGroupsToSleep();
    VisitInTurn(awake_, [this](VEQDynPhysical& body) {
        if (body.HasLoads() || body.HasOwnMotion()) EndForces(body);
    });
    VisitInTurn(physicals_, [](VEQDynPhysical& body) {
        if (body.IsFixed() && body.HasLoads()) body.ResetForces();
    });
    ForgetContacts();
}

void VEQDynMotionSolverImp::EndForces(VEQDynPhysical& body) {
    const VEQDynWrench kick = body.GetKick();
    if (kick.force != VEQTYV3Vector() && body.GetObjectType() == eRigidBody) {  // that has not taken any time
        body.SetStepForce(body.GetStepForce() - VEQDynWrench{1.0 / step_ * kick.force, 1.0 / step_ * kick.torque});
        if (IsJointed(body)) Note(body).wayByLoads -= step_ * body.ComputeResponse(kick).linear;
    }
    body.ResetForces();
    if (!body.GetForceElements().empty()) body.ComputeResultantForce(step_);
}

bool VEQDynMotionSolverImp::HasBreakableJoints() const {
    return std::ranges::any_of(joints_, [](const auto& joint) { return joint->IsBreakable() && !joint->isOff; });
}

bool VEQDynMotionSolverImp::BreakJoints() {
    bool areAnyBroken = false;
    for (const auto& joint : joints_) {
        if (!joint->IsBreakable() || joint->isOff) continue;
        VEQDynWrench onA, onB;
        joint->ComputeReactionForces(onA, onB);
        areAnyBroken |= joint->CheckBreak(onA, onB);
    }
    return areAnyBroken;
}

void VEQDynMotionSolverImp::RemoveBrokenJoints() {
    for (std::size_t i = joints_.size(); i-- > 0;) {
        VEQDynJoint& joint = *joints_[i];
        if (!joint.IsBroken()) continue;
        std::erase_if(actingJoints_, [&](VEQDynJoint* acting) { return &acting->GetOriginalJoint(false) == &joint; });
        RemoveJoint(joint);
    }
}

// Islands

void VEQDynMotionSolverImp::GatherIslands() {
    FindAwake();
    AddContactsAcrossGaps();
    pairs_.clear();
    mayPairsComeTwice_ = false;
    FindPairs();
    WakeHitIslands();
    if (std::exchange(hasWoken_, false)) {
        std::erase_if(asleep_, [](const auto& island) { return !island->IsAsleep(); });
        isAwakeOld_ = mayPairsComeTwice_ = true;
        FindAwake();
        FindPairs();
    }
    StartFromLastStep();
    BuildIslands();
}

void VEQDynMotionSolverImp::FindAwake() {
    const std::vector<VEQDynPhysical*>& lively = GetLively();
    if (!std::exchange(isAwakeOld_, false) && !hasWoken_) return;
    awake_.clear();
    VisitInTurn(lively, [this](VEQDynPhysical& body) {
        if (!body.proximityIsland) awake_.push_back(&body);
    });
}

VEQDynMSSimuIsland* VEQDynMotionSolverImp::FindIsland(const VEQDynPhysical& body) const {
    const int index = body.GetMotionNotes().islandIndex;
    return index < 0 ? nullptr : islands_[index].get();
}

bool VEQDynMotionSolverImp::IsMoved(const VEQDynPhysical& body) const {
    // Massless ones have no place, and that of others is in another solver.
    const std::size_t index = body.motionIndex;
    return body.IsActive() && index < physicals_.size() && physicals_[index] == &body;
}

/// Bodies that touch or are tied, directly or through others, make an island. Free bodies stay alone.
void VEQDynMotionSolverImp::BuildIslands() {
    ReturnIslands();
    groups_.Reset(physicals_.size());
    VisitInTurn(HasTies() ? GetLively() : awake_, [](VEQDynPhysical& body) {
        body.constraints.clear();
        if (body.proximityIsland) return;
        MotionNotes& notes = Note(body);
        notes.islandIndex = -1;
        notes.nbContacts = notes.nbTouched = 0;
        notes.isForceVariable = false;
        notes.springForces = 0.0;
    });
    JoinTouching();
    TieJoints();
    TieBodies();
    FillIslands();
    isNewModel_ = std::exchange(modified_, false);
}

bool VEQDynMotionSolverImp::PushesByForce(const VEQDynCollision& contact) const {
    return solver_.IsInJointCoordinates() && FindContactForceLaw(contact);
}

void VEQDynMotionSolverImp::JoinTouching() {
    for (const TouchingPair& pair : pairs_) {
        for (VEQDynPhysical* body : {pair.a, pair.b}) {
            if (!body->IsActive()) continue;
            MotionNotes& notes = Note(*body);
            notes.nbContacts += static_cast<int>(pair.end - pair.first);
            ++notes.nbTouched;
        }
        if (pair.a->IsActive() && pair.b->IsActive()) groups_.Join(pair.a->motionIndex, pair.b->motionIndex);
    }
}

/// With the bodies of each group, and what acts between them.
void VEQDynMotionSolverImp::FillIslands() {
    free_.clear();
    VisitInTurn(awake_, [this](VEQDynPhysical& body) {
        if (!body.IsActive() || (body.GetMotionNotes().nbContacts == 0 && !body.tree)) return free_.push_back(&body);
        // The first body of a group has its smallest index, so it comes first.
        int& index = Note(*physicals_[groups_.Find(body.motionIndex)]).islandIndex;
        if (index < 0) {
            index = islands_.size();
            if (islandPool_.empty()) islandPool_.push_back(std::make_unique<VEQDynMSSimuIsland>());
            islands_.push_back(std::move(islandPool_.back()));
            islandPool_.pop_back();
        }
        Note(body).islandIndex = index;
        islands_[index]->AddBody(body);
        islands_[index]->isChanged |= modified_ || std::ranges::binary_search(placed_, &body);
    });
    RigidGroups rigid;
    NoteWhatIsDrawnSo(rigid);
    for (const TouchingPair& pair : pairs_) {
        const VEQDynPhysical& body = pair.a->IsActive() ? *pair.a : *pair.b;
        if (!body.IsActive()) continue;
        const PairJoints joints(*pair.a, *pair.b, rigid);
        FindWhatIsPlacedSo(pair, joints);
        VEQDynMSSimuIsland& island = *FindIsland(body);
        bool mayPush = false;
        for (const VEQDynRef<VEQDynCollision>& contact : GetContacts(pair)) {
            contact->isAtJoint = joints.MeetAtJoint();
            const bool areLetBe = contact->isPlacedSo || joints.LetBe(contact->GetContactInfo());
            if ((areLetBe || joints.Prevent(*contact)) && !PushesByForce(*contact)) {
                contact->ForgetForces();
            } else {
                island.AddContact(*contact);
                mayPush = true;
            }
        }
        for (VEQDynPhysical* one : {pair.a, pair.b}) {
            if (!mayPush && one->IsActive()) --Note(*one).nbTouched;  // only their joints hold them
        }
    }
    for (VEQDynJoint* joint : actingJoints_) {
        FindIsland(*FindMovedBody(*joint))->AddJoint(*joint);
    }
}

/// Others have to know what sleepers hang on, too.
void VEQDynMotionSolverImp::NoteJoint(VEQDynJoint& joint) {
    for (VEQDynPhysical* body : {&joint.GetBodyA(), &joint.GetBodyB()}) {
        if (IsMoved(*body) || body->proximityIsland) body->constraints.push_back(&joint);
    }
}

void VEQDynMotionSolverImp::NoteJoints() {
    for (VEQDynPhysical* body : GetLively())
        body->constraints.clear();
    for (const auto& joint : ListJointsAndGrips()) {
        if (!joint->isOff) NoteJoint(*joint);
    }
    for (const auto& spring : springs_) {
        if (spring->GetElasticJoint()) NoteJoint(*spring->GetElasticJoint());
    }
}

/// Finds the joints of the step, and those springs that are solved with them.
void VEQDynMotionSolverImp::TieJoints() {
    actingJoints_.clear();
    const auto add = [&](VEQDynJoint* joint) {
        if (!joint) return;
        NoteJoint(*joint);
        if (!FindMovedBody(*joint)) return;
        actingJoints_.push_back(joint);
        joint->ForEachBody([this](VEQDynPhysical& body) { ++Note(body).nbContacts; });
        JoinTied(*joint, groups_);
    };
    for (const auto& joint : joints_) {
        if (joint->isOff) continue;
        add(joint.Get());
        if (!joint->ActsThroughParts() || solver_.IsInJointCoordinates()) continue;  // there it asks them itself
        for (const auto& part : joint->GetElementaryJoints())
            add(part.Get());
    }
    for (const auto& grip : grips_)
        add(grip.Get());
    ChooseElasticSprings();
    for (const auto& spring : springs_)
        add(spring->GetElasticJoint());
}

/// Those that are solved with the joints.
void VEQDynMotionSolverImp::ChooseElasticSprings() {
    for (const auto& spring : springs_) {
        VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (!a.IsActive() && !b.IsActive()) continue;
        const auto [change, force] = spring->MeasureLiveliness(step_, noticeableChange);
        Note(a).springForces += force.Norm();
        Note(b).springForces += force.Norm();
        spring->SetElastic(IsElastic(*spring, change));
    }
    TieSpringsTogether();
}

/// One of those that the joint ties together; null: all stand fast.
VEQDynPhysical* VEQDynMotionSolverImp::FindMovedBody(const VEQDynJoint& joint) const {
    VEQDynPhysical* found = nullptr;
    joint.ForEachTiedBody([&](VEQDynPhysical& body) {
        if (!found && IsMoved(body)) found = &body;
    });
    return found;
}

void VEQDynMotionSolverImp::JoinTied(const VEQDynJoint& joint, DisjointSets& groups) const {
    const VEQDynPhysical* first = nullptr;
    joint.ForEachTiedBody([&](const VEQDynPhysical& body) {
        if (!IsMoved(body)) return;
        if (first) groups.Join(first->motionIndex, body.motionIndex);
        first = &body;
    });
}

/// What tumbles on a torsion spring takes its steps in parts (`EnergyBalance`). A load that was the same in all of them
/// would drive whatever swings on it, so all springs that belong to it are solved with the joints, too.
void VEQDynMotionSolverImp::TieSpringsTogether() {
    const auto isTorsion = [](const auto& spring) { return spring->GetSpringType() == eTorsionSpring; };
    if (std::ranges::none_of(springs_, isTorsion)) return;
    DisjointSets groups = groups_;
    std::vector<char> tumble(physicals_.size());  // by group
    for (const auto& spring : springs_) {
        const VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (IsMoved(a) && IsMoved(b)) groups.Join(a.motionIndex, b.motionIndex);
    }
    const auto findGroup = [&](const VEQDynSpringBase& spring) {
        const VEQDynPhysical& body = IsMoved(spring.GetBodyA()) ? spring.GetBodyA() : spring.GetBodyB();
        return IsMoved(body) ? groups.Find(body.motionIndex) : -1;
    };
    for (const auto& spring : springs_) {
        const int group = isTorsion(spring) ? findGroup(*spring) : -1;
        if (group >= 0) tumble[group] = 1;
    }
    for (const auto& spring : springs_) {
        const int group = findGroup(*spring);
        if (group >= 0 && tumble[group]) spring->SetElastic(true);
    }
}
