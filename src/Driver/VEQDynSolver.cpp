#include "Driver/VEQDynSolver.h"

#include <TYVDynamics/ExternalCollisionDetector.h>
#include <TYVDynamics/TYVDynCollidable.h>
#include <TYVDynamics/TYVDynCollisionLayer.h>
#include <TYVDynamics/TYVDynCollisionModel.h>
#include <TYVDynamics/TYVDynCollisionRule.h>
#include <TYVDynamics/TYVDynEventManager.h>
#include <TYVDynamics/TYVDynForce.h>
#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynKeyframedController.h>
#include <TYVDynamics/TYVDynSolver.h>
#include <TYVDynamics/TYVDynSolverWriter.h>
#include <TYVDynamics/TYVDynWorld.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <numbers>
#include <sstream>
#include <string_view>
#include <utility>

#include "Driver/SnapshotParts.h"
#include "Frame/PublishObject.h"
#include "Frame/UnitScaling.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Joint/Controllers/VEQDynPhysicalController.h"
#include "Model/Controllers/VEQDynStateController.h"
#include "Model/Forces/VEQDynForce.h"
#include "Shapes/VEQDynShape.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/Meetings/Meetings.h"
#include "Solvers/Snapshots/GraphDataStream.h"
#include "Solvers/Snapshots/ModelObjects.h"
#include "Solvers/Snapshots/SimulationSnapshot.h"
#include "Solvers/VEQDynOptimizedMotionSolverImp.h"
#include "Support/DisjointSets.h"
#include "Support/EnvironmentVariables.h"
#include "Support/ReplaceFile.h"

VEQDynSolver::VEQDynSolver(VEQMemAllocator& allocator, TYVDynFactory& factory)
    : MotionOwner(allocator, true),
      factory_(factory),
      motionSolver_(std::make_unique<VEQDynOptimizedMotionSolverImp>(*this)),
      detector_(allocator, *this, GetBroadPhaseMethod(std::getenv(Listed("VEQDYN_BROADPHASEMETHOD")))),
      meetings_(std::make_unique<Meetings>(detector_)),
      stepping_{0.01, 0.01, 0.0, {1e-4f, 0.01f}} {
    stepping_.variableStep.successThreshold = 2;
    auto* events = factory.Publish<TYVDynEventManager>(new (allocator) VEQDynEventManager(allocator));
    if (events) events_ = VEQDynPublicRef<VEQDynEventManager>(&events->GetTYVDynEventManagerImpl());
    factory.Release(events);
    TYVDynCollisionModel* model = factory.CreateConstraintCollisionModel();
    if (model) defaultModel_ = VEQDynPublicRef<VEQDynCollisionModel>(&model->GetTYVDynCollisionModelImpl());
    factory.Release(model);
}

VEQDynSolver::~VEQDynSolver() {
    if (keyframedController_) keyframedController_->LeaveSolver();
    for (const Controllers& group : controllers_) {
        for (const auto& controller : group)
            controller->SetSolver(nullptr);
    }
    for (const auto& collidable : collidables_) {
        const VEQDynObjectTypeEnum type = collidable->GetObjectType();
        if (type == eSoft || type == eCloth) collidable->SetSolver(nullptr);  // it holds on to others
    }
    motionSolver_.reset();
    for (const auto& rule : rules_)
        rule->End();
    for (const auto& collidable : collidables_) {
        if (VEQDynPhysical* body = collidable->AsPhysical()) body->ClearCollisionMap();
        collidable->SetSolver(nullptr);
        collidable->memberIndex = collidable->detectorIndex = -1;
        collidable->isQueued = false;
        if (events_) events_->KeepAlive(*collidable);  // the host may hold it for longer
    }
}

// Members

bool VEQDynSolver::Register(VEQDynCollidable* collidable) {
    if (!collidable || collidable->memberIndex >= 0) return false;
    collidable->memberIndex = collidables_.size();
    collidables_.emplace_back(collidable);
    collidable->SetSolver(this);
    // A soft body looks for its contacts by itself.
    if (collidable->GetObjectType() != eSoft) detector_.AddCollidable(*collidable);
    modelChanged_ = true;
    collidable->TakeOverChanges();
    AddModifiedCollidable(*collidable);
    hostDetectors_.AddCollidable(*collidable);
    return true;
}

void VEQDynSolver::AddPhysical(VEQDynPhysical* physical) {
    if (Register(physical)) motionSolver_->AddPhysical(physical, true);
}

void VEQDynSolver::AddCollidable(VEQDynCollidable* collidable) {
    Register(collidable);
}

void VEQDynSolver::RemovePhysical(VEQDynCollidable* collidable) {
    if (!collidable || collidable->memberIndex < 0 || collidable->GetSolver() != this) return;
    const VEQDynPublicRef<VEQDynCollidable> held(collidable);
    if (collidable->GetForceField()) WakeWhereItWas(*collidable);

    // The last one takes its place.
    const std::size_t index = collidable->memberIndex;
    collidables_.back()->memberIndex = collidable->memberIndex;
    std::swap(collidables_[index], collidables_.back());
    collidables_.pop_back();
    collidable->memberIndex = -1;

    detector_.RemoveCollidable(*collidable);
    deepPairs_.Forget(*collidable);
    if (std::exchange(collidable->isQueued, false)) std::erase(modified_, collidable);
    modelChanged_ = true;
    if (VEQDynPhysical* body = collidable->AsPhysical()) motionSolver_->RemovePhysical(body, true);
    collidable->SetSolver(nullptr);
    if (events_) events_->KeepAlive(*collidable);
    left_.push_back(held);
}

void VEQDynSolver::ForgetContactsOfThoseWhoLeft() {
    std::erase_if(rules_, [](const VEQDynPublicRef<VEQDynCollisionRule>& rule) {
        const bool isOver = rule->IsOver();
        if (isOver) rule->End();
        return isOver;
    });
    if (left_.empty()) return;
    for (const auto& collidable : left_)
        collidable->hasLeft = true;
    for (const auto& collidable : collidables_) {
        if (VEQDynPhysical* body = collidable->AsPhysical()) body->RemoveCollisionMapEntriesOfThoseWhoLeft();
    }
    for (const auto& rule : rules_)
        rule->RemoveResponsesOfThoseWhoLeft();
    for (const auto& collidable : left_)
        collidable->hasLeft = false;
    left_.clear();
}

void VEQDynSolver::AddModifiedCollidable(VEQDynCollidable& collidable) {
    hasLayers_ |= collidable.HasCollisionLayer();
    if (collidable.memberIndex < 0 || std::exchange(collidable.isQueued, true)) return;
    modified_.push_back(&collidable);
}

/// Whether it makes one body of two.
static bool IsRigid(const VEQDynJoint& joint) {
    const TYVDynJointTypeEnum type = joint.GetJointType();
    return (type == eRigid || type == e6DoF || type == e1DoF) && joint.GetNbDof(/*freeOnly*/ true) == 0;
}

std::vector<VEQDynMeasuredBody> VEQDynSolver::MeasureBodies() const {
    DisjointSets groups(static_cast<int>(collidables_.size()));
    for (const auto& joint : motionSolver_->GetJoints()) {
        const int a = joint->GetBodyA().memberIndex, b = joint->GetBodyB().memberIndex;
        if (a >= 0 && b >= 0 && IsRigid(*joint)) groups.Join(a, b);
    }
    std::vector<char> standsFast(collidables_.size());
    for (const auto& collidable : collidables_)
        standsFast[groups.Find(collidable->memberIndex)] |= collidable->IsFixed() ? 1 : 0;

    std::vector<VEQDynMeasuredBody> bodies;
    for (const auto& collidable : collidables_) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body || body->GetObjectType() != eRigidBody || !body->GetInertia()) continue;
        const VEQDynInertia& inertia = *body->GetInertia();
        bodies.push_back({inertia.GetMass(), inertia.GetPrincipalMoments(),
                          body->GetTransformationRef() * VEQTYV3Point(inertia.GetCenterOfGravity()),
                          standsFast[groups.Find(body->memberIndex)] != 0});
    }
    return bodies;
}

void VEQDynSolver::WakeAll() {
    for (const auto& collidable : collidables_) {
        if (collidable->IsOutsideWorld())  // the world's box may hold it by now
            collidable->SetMotionMode(collidable->GetMotionMode(), collidable->IsAwake(), false);
        collidable->WakeUp();
    }
}

/// Who rests in a field, as under a ceiling to which water lifts him, has to learn when the field has gone. The
/// detector has not looked yet where that is now.
void VEQDynSolver::WakeWhereItWas(const VEQDynCollidable& field) {
    for (const auto& collidable : collidables_) {
        if (!collidable->IsAwake() && collidable->GetKDOP().Overlaps(field.GetKDOP())) collidable->WakeUp();
    }
}

void VEQDynSolver::SetWorld(VEQDynWorld* world) {
    if (world_ == world) return;
    world_ = VEQDynPublicRef<VEQDynWorld>(world);
    worldRevision_.reset();
    seen_ = Revision();
    motionSolver_->SetWorld(world);
    motionSolver_->SetModified();
    for (const auto& collidable : collidables_)
        collidable->SetSolver(this);
}

void VEQDynSolver::SetConfiguration(VEQDynSolverConfig* configuration) {
    if (configuration) configuration_ = VEQDynPublicRef<VEQDynSolverConfig>(configuration);
}

// Rules and layers

VEQDynCollisionRule* VEQDynSolver::NewRule(TYVDynCollisionRuleType type) {
    VEQMemAllocator& allocator = GetMemAllocator();
    const auto model = defaultModel_ ? defaultModel_->Clone(factory_) : VEQDynPublicRef<VEQDynCollisionModel>();
    auto* object =
        factory_.Publish<TYVDynCollisionRule>(new (allocator) VEQDynCollisionRule(allocator, type, model.Get()));
    if (!object) return nullptr;
    VEQDynCollisionRule& rule = object->GetTYVDynCollisionRuleImpl();
    if (configuration_) rule.SetTolerance(configuration_->maxPenetrationDepth);
    rules_.emplace_back(&rule);
    factory_.Release(object);
    return &rule;
}

VEQDynCollisionRule* VEQDynSolver::CreateCollisionRule(TYVDynCollisionRuleType type, VEQDynCollidable& a,
                                                       VEQDynCollidable& b, const std::vector<int>& indicesA,
                                                       const std::vector<int>& indicesB, CollisionFilterType kind) {
    VEQDynCollisionRule* rule = NewRule(type);
    if (!rule) return nullptr;
    if (a.GetSolver() == this) rule->SetReferenceCollidable(a);
    const auto enter = [&](VEQDynCollidable& member, int group, const std::vector<int>& indices) {
        if (member.GetSolver() != this) return;
        member.AddCollisionRule(*rule, group, indices.size(), indices.data(), kind);
    };
    enter(a, 1, indicesA);
    enter(b, 2, indicesB);
    motionSolver_->SetModified();
    modelChanged_ = true;
    return rule;
}

VEQDynCollisionRule* VEQDynSolver::CreateCollisionRuleForSet(
    TYVDynCollisionRuleType type, const std::vector<std::vector<VEQDynCollidable*>>& groups) {
    VEQDynCollisionRule* rule = NewRule(type);
    for (std::size_t group = 0; rule && group < groups.size(); ++group) {
        for (VEQDynCollidable* member : groups[group]) {
            if (!member || member->GetSolver() != this) continue;
            member->AddCollisionRule(*rule, static_cast<int>(group) + 1, 0, nullptr, eFaces);
        }
    }
    return rule;
}

void VEQDynSolver::RemoveCollisionRule(VEQDynCollisionRule* rule) {
    const auto found = std::find_if(rules_.begin(), rules_.end(), [&](const auto& r) { return r == rule; });
    if (found == rules_.end()) return;
    rule->End();
    rules_.erase(found);
}

void VEQDynSolver::SetCollisionDetectionEnabled(bool enabled) {
    if (std::exchange(detectionEnabled_, enabled) != enabled) WakeAll();
    hostDetectors_.SetEnabled(enabled);
}

void VEQDynSolver::AddCollisionLayer(VEQDynCollisionLayer* layer) {
    if (!layer || std::any_of(layers_.begin(), layers_.end(), [&](const auto& l) { return l == layer; })) return;
    layers_.emplace_back(layer);
}

void VEQDynSolver::RemoveCollisionLayer(VEQDynCollisionLayer* layer) {
    std::erase_if(layers_, [&](const auto& l) { return l == layer; });
}

// Time

void VEQDynSolver::SwitchSteppingMode() {
    if (mechanisms_) return;
    auto trees = std::make_unique<VEQDynMotionSolverImpSC>(*this);  // without memory nothing changes
    WakeAll();
    GetMotionSettings().isInJointCoordinates = true;
    trees->TakeOver(*motionSolver_);
    mechanisms_ = trees.get();
    motionSolver_ = std::move(trees);
    EnableVariableTimeStep(true);
}

void VEQDynSolver::SetOutputTimeStep(double step) {
    stepping_.substep = stepping_.outputStep = step;
    stepping_.variableStep.SetMinimum(step);
    stepping_.variableStep.SetMaximum(step);
    stepping_.variableStep.SetTimeStep(step);
}

void VEQDynSolver::SetTimeStep(double step) {
    VEQDynVTSEngine& variable = stepping_.variableStep;
    if (mechanisms_ && variable.GetMinimum() == variable.GetMaximum()) SetOutputTimeStep(step);
    variable.SetTimeStep(step);
    stepping_.outputStep = stepping_.maximumStep = step;
}

void VEQDynSolver::EnableVariableTimeStep(bool enabled) {
    const double step = stepping_.outputStep;
    stepping_.variableStep.enabled = enabled;
    stepping_.variableStep.SetMinimum(step);
    stepping_.variableStep.SetMaximum(step);
    stepping_.variableStep.SetTimeStep(step);
}

bool VEQDynSolver::IsVariableTimeStepEnabled() const {
    static const bool disabled = std::getenv(Listed("VEQDynDisableVTS")) != nullptr;
    return stepping_.variableStep.enabled && !disabled;
}

// Controllers

VEQDynSolver::ControllerGroup VEQDynSolver::GetGroup(const VEQDynController& controller) {
    switch (controller.GetControllerType()) {
        case eTYVDynDofController:
        case eTYVDynDofMotorController:
        case eTYVDynDofLimitController:
            return eDofControllers;
        case eTYVDynPhysicalController:
        case eTYVDynPhysicalMotorController:
        case eTYVDynPhysicalLimitController:
            return ePhysicalControllers;
        case eTYVDynStateController:
            return eStateControllers;
        default:
            return eParamControllers;
    }
}

void VEQDynSolver::AddController(VEQDynController& controller) {
    // It has to leave another solver first.
    if (controller.GetSolver() || !controller.CheckMembers(*this)) return;
    controllers_[GetGroup(controller)].emplace_back(&controller);
    controller.SetSolver(this);
}

void VEQDynSolver::RemoveController(VEQDynController& controller) {
    Controllers& all = controllers_[GetGroup(controller)];
    const auto found = std::ranges::find_if(all, [&](const auto& c) { return c == &controller; });
    if (found == all.end()) return;
    controller.SetSolver(nullptr);
    all.erase(found);
}

VEQDynKeyframedController* VEQDynSolver::GetKeyframedController() {
    if (keyframedController_) return keyframedController_.Get();
    auto* object = factory_.Publish<TYVDynKeyframedController>(
        MakeObject<VEQDynKeyframedController>(GetMemAllocator(), GetMemAllocator(), *this));
    if (!object) return nullptr;
    keyframedController_ = VEQDynPublicRef<VEQDynKeyframedController>(&object->GetTYVDynKeyframedControllerImpl());
    factory_.Release(object);
    return keyframedController_.Get();
}

void VEQDynSolver::FinishKeyframedActions() {
    if (keyframedController_) keyframedController_->RemoveFinishedActions();
}

// Results

double VEQDynSolver::GetMaxPenetrationDepth() const {
    const double tolerance = configuration_ ? configuration_->maxPenetrationDepth : 0.0;
    return tolerance * detector_.FindWorstPenetration(tolerance).ratio;
}

void VEQDynSolver::CountSolverCalls(unsigned jacobianCalls, unsigned residualCalls) {
    counters_.jacobianCalls += counters_.lastJacobianCalls = jacobianCalls;
    counters_.residualCalls += counters_.lastResidualCalls = residualCalls;
}

void VEQDynSolver::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    const bool isOutput =
        (id >= O_NbRun && id <= O_SolverCollisionResponseTime) || id == O_MaxErrorAng || id == O_MaxErrorLin;
    if (isOutput && GetExpressionManager()) {
        MapInputForExpression(id, variable);
    } else {
        VEQDynImplClass::MapOuputParamValue(id, variable);
    }
}

void VEQDynSolver::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    switch (entry->GetOutputParam()) {
        case O_NbRun:
            return SetOutputValue(entry, counters_.runs);
        case O_NbRunRejected:
            return SetOutputValue(entry, counters_.rejectedRuns);
        case O_NbCallJac:
            return SetOutputValue(entry, counters_.jacobianCalls);
        case O_NbCallRes:
            return SetOutputValue(entry, counters_.residualCalls);
        case O_NbCallJacFrame:
            return SetOutputValue(entry, counters_.lastJacobianCalls);
        case O_NbCallResFrame:
            return SetOutputValue(entry, counters_.lastResidualCalls);
        case O_Time:
            return SetOutputValue(entry, GetTime());
        case O_DeltaTime:
            return SetOutputValue(entry, stepping_.substep);
        case O_EnergyKinematic:
            return SetOutputValue(entry, FromImplTorque(factory_, GetEnergies().kinetic));
        case O_EnergyGravity:
            return SetOutputValue(entry, FromImplTorque(factory_, GetEnergies().gravity));
        case O_EnergySpring:
            return SetOutputValue(entry, FromImplTorque(factory_, GetEnergies().springs));
        case O_Energy:
            return SetOutputValue(entry, FromImplTorque(factory_, GetEnergies().GetSum()));
        case O_MaxDepth:
            return SetOutputValue(entry, ComputeMaxDepth());
        case O_MaxErrorAng:
            return SetOutputValue(entry, jointErrors_.GetLargestTurn());
        case O_MaxErrorLin:
            return SetOutputValue(entry, FromImplDistance(factory_, jointErrors_.GetLargestOffset()));
        case O_NbDof:
            return SetOutputValue(entry, motionSolver_->GetNbDof());
        case O_SolverCollisionComputationTime:
            return SetOutputValue(entry, times_.collision - timesBeforeRun_.collision);
        case O_SolverMotionComputationTime:
            return SetOutputValue(entry, times_.motion - timesBeforeRun_.motion);
        case O_SolverCollisionResponseTime:
            return SetOutputValue(entry, times_.response - timesBeforeRun_.response);
        default:
            return VEQDynImplClass::UpdateOutputParamValue(tree, entry);
    }
}

double VEQDynSolver::ComputeMaxDepth() const {
    return std::max(FromImplDistance(factory_, detector_.GetMaxPenetration()), hostDetectors_.GetMaxPenetration());
}

// Files

void VEQDynSolver::WriteInput(TYVDynSolverWriter& writer) const {
    const auto publicObjects = [](const auto& list, auto* type) {
        std::vector<decltype(type)> objects;
        for (const auto& entry : list) {
            if (entry->GetPublicObject()) objects.push_back(static_cast<decltype(type)>(entry->GetPublicObject()));
        }
        return objects;
    };
    writer.WriteCollidables(publicObjects(collidables_, static_cast<TYVDynCollidable*>(nullptr)));
    if (world_ && world_->GetPublicObject()) writer.WriteWorld(static_cast<TYVDynWorld&>(*world_->GetPublicObject()));
    if (GetPublicObject()) writer.WriteSolver(static_cast<TYVDynSolver&>(*GetPublicObject()));
    std::vector<TYVDynForce*> forces;
    for (const auto& collidable : collidables_) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body) continue;
        for (TYVDynForce* force : publicObjects(body->GetForceElements(), static_cast<TYVDynForce*>(nullptr)))
            forces.push_back(force);
    }
    if (!forces.empty()) writer.WriteForceElements(forces);
    const std::vector<TYVDynJoint*> joints =
        publicObjects(motionSolver_->GetJoints(), static_cast<TYVDynJoint*>(nullptr));
    if (!joints.empty()) writer.WriteJoints(joints);
    if (!rules_.empty()) {
        writer.WriteCollisionRules(publicObjects(rules_, static_cast<TYVDynCollisionRule*>(nullptr)));
    }
    if (!layers_.empty()) {
        writer.WriteCollisionLayers(publicObjects(layers_, static_cast<TYVDynCollisionLayer*>(nullptr)));
    }
}

namespace {

/// Others go by what their joints have counted.
bool CountsTurns(const VEQDynSpringBase& spring) {
    return spring.GetSpringType() == eTorsionSpring;
}

}  // namespace

std::shared_ptr<SimulationSnapshot> VEQDynSolver::BuildGraphDataModel(bool inHostUnits) {
    if (!mechanisms_) return nullptr;
    if (!inHostUnits) detector_.ForgetPairs();  // so that whoever goes on from it does so to the last digit as this one
    std::shared_ptr<SimulationSnapshot> model = mechanisms_->BuildGraphDataModel(inHostUnits);
    model->stepping = stepping_;
    model->stepSetting1 = stepping_.variableStep.GetNbSuccesses();
    model->stepSetting2 = stepping_.variableStep.successThreshold;
    model->stepFactor = stepping_.variableStep.growthFactor;
    for (const auto& controller : controllers_[eStateControllers])
        model->states.push_back(static_cast<const VEQDynStateController&>(*controller).GetState());
    for (const auto& controller : controllers_[ePhysicalControllers])
        model->turns.push_back(static_cast<const VEQDynPhysicalController&>(*controller).GetTurn());
    for (const auto& spring : motionSolver_->GetSprings()) {
        const bool isWoundUp = CountsTurns(*spring) && std::abs(spring->GetCountedTurn()) > std::numbers::pi;
        model->turns.push_back(isWoundUp ? spring->GetCountedTurn() : 0.0);
    }
    VisitAims([&](double& value) { model->aims.push_back(value); });
    std::ranges::transform(controllers_, model->controllerMarks, GetMarks<Controllers>);
    StoreParts(ModelObjects(*this, motionSolver_->GetJoints()), keyframedController_.Get(), *model);
    return model;
}

void VEQDynSolver::VisitAims(const std::function<void(double&)>& visit) {
    for (const ControllerGroup group : {eDofControllers, ePhysicalControllers}) {
        for (const auto& controller : controllers_[group])
            controller->VisitAim(visit);
    }
}

bool VEQDynSolver::RebuildFromGraphDataModel(const SimulationSnapshot& model) {
    const Controllers& stateControllers = controllers_[eStateControllers];
    const Controllers& motors = controllers_[ePhysicalControllers];
    if (!mechanisms_ || !world_) return false;
    if (model.bodyMemories.empty() && !model.nodes.empty()) return GoOnFromPlaces(model);
    if (model.states.size() != stateControllers.size()) return false;
    const auto& springs = motionSolver_->GetSprings();
    const std::size_t nbTurns = model.turns.size();  // older files know none of springs, or none at all
    if (nbTurns != 0 && nbTurns != motors.size() && nbTurns != motors.size() + springs.size()) return false;
    ModelObjects objects(*this, motionSolver_->GetJoints());
    if (!objects.ArrangeAs(model) || !DoPartsFit(objects, model)) return false;
    // Those that the library would choose depend on masses and places, which may be others now.
    if (!factory_.IsScalingFixed() &&
        !(mechanisms_->Knows(model) && factory_.TakeOverUnits(model.units[0], model.units[1], &model.units[2])))
        return false;
    TakeOverChanges();
    VEQDynKeyframedController* moves = model.moves.empty() ? keyframedController_.Get() : GetKeyframedController();
    if (!moves && !model.moves.empty()) return false;
    if (!mechanisms_->RebuildFromGraphDataModel(model)) return false;
    if (moves && moves->GetNbActions() > 0) {  // letting go of bodies wakes them
        moves->ForgetActions();
        mechanisms_->RebuildFromGraphDataModel(model);
    }
    RestoreParts(objects, moves, model);
    for (std::size_t i = 0; i < std::size(controllers_); ++i) {
        ArrangeAs(model.controllerMarks[i], controllers_[i],
                  [](const auto& controller) { return GetMark(controller.Get()); });
    }
    for (std::size_t i = 0; i < stateControllers.size(); ++i)
        static_cast<VEQDynStateController&>(*stateControllers[i]).SetState(model.states[i]);
    for (std::size_t i = 0; i < motors.size(); ++i)
        static_cast<VEQDynPhysicalController&>(*motors[i]).SetTurn(nbTurns == 0 ? 0.0 : model.turns[i]);
    std::size_t nbAims = 0;  // older files know none
    VisitAims([&](double& value) { value = nbAims < model.aims.size() ? model.aims[nbAims++] : NAN; });
    for (std::size_t i = 0; i < springs.size(); ++i) {
        const double turn = nbTurns > motors.size() ? model.turns[motors.size() + i] : 0.0;
        if (CountsTurns(*springs[i])) springs[i]->SetCountedTurn(turn);
    }
    stepping_ = model.stepping;
    stepping_.variableStep.SetNbSuccesses(model.stepSetting1);
    stepping_.variableStep.successThreshold = model.stepSetting2;
    stepping_.variableStep.growthFactor = model.stepFactor;
    for (VEQDynCollidable* collidable : modified_)
        collidable->isQueued = false;
    modified_.clear();
    for (const auto& collidable : collidables_)
        collidable->hasOldBounds = true;
    modelChanged_ = true;
    detector_.ForgetPairs();
    areEnergiesOld_ = true;
    RefreshOutputs();
    return true;
}

/// As another program has written it, who knows no more: as if the host had put everything there.
bool VEQDynSolver::GoOnFromPlaces(const SimulationSnapshot& model) {
    factory_.DetectAutomaticScale(MeasureBodies());
    TakeOverChanges();
    if (!mechanisms_->PlaceBodies(model)) return false;
    SetTimeStep(model.timeStep);
    mechanisms_->SetIntegratorType(model.integratorType);
    stepping_.variableStep.SetNbSuccesses(model.stepSetting1);
    stepping_.variableStep.successThreshold = model.stepSetting2;
    stepping_.variableStep.growthFactor = model.stepFactor;
    return true;
}

void VEQDynSolver::SaveState(const VEQTYVString& fileName) {
    std::stringstream content;
    const auto model = BuildGraphDataModel(false);
    SimulationSnapshot again;
    if (model) WriteGraphDataModel(content, *model);
    // What nobody could load, as numbers that are none, takes no older state away.
    const bool isSound = !model || ReadGraphDataModel(content, again);
    if (!isSound || !ReplaceFile(fileName.GetText(), content.str())) {
        SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE,
                    ("The state cannot be written to " + fileName.GetText()).c_str());
    }
}

void VEQDynSolver::LoadState(const VEQTYVString& fileName) {
    std::ifstream file(fileName.str(), std::ios::binary);
    SimulationSnapshot model;
    const auto isEmpty = [&] { return file.is_open() && file.peek() == EOF && !file.bad(); };
    const bool isLoaded = mechanisms_ ? ReadGraphDataModel(file, model) && RebuildFromGraphDataModel(model) : isEmpty();
    if (isLoaded) return;
    std::string text = "No state can be read from " + fileName.GetText();
    if (!mechanisms_) {
        text += ": there are states in joint coordinates only";
    } else if (factory_.IsScalingFixed() && mechanisms_->KnowsInOtherUnits(model)) {
        text += ": its units are others. The library chooses them by masses and places, unless the host sets the scales "
                "and the origin of its factory";
    }
    SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE, text.c_str());
}
