/*
 * Forwards the host's calls on a simulation to an internal solver object, unwrapping public
 * handles on the way in and wrapping implementations on the way out. Bodies, cloths and soft
 * bodies are also recorded in lists of public pointers kept here, while springs, joints,
 * controllers and rules are read back from the implementation. Numbers from the host are checked
 * before use, and lengths, positions and forces are converted between host and model units through
 * the factory. Running validates the model first, then fixes the unit scale from the bodies
 * present, then steps. Bodies should therefore be in place before the first call that fixes the
 * scale.
 */
#include <TYVDynamics/TYVDynSolver.h>

#include <TYVDynamics/ExternalCollisionDetector.h>
#include <TYVDynamics/TYVDynCloth.h>
#include <TYVDynamics/TYVDynCollidable.h>
#include <TYVDynamics/TYVDynCollisionLayer.h>
#include <TYVDynamics/TYVDynCollisionModel.h>
#include <TYVDynamics/TYVDynCollisionRule.h>
#include <TYVDynamics/TYVDynDofController.h>
#include <TYVDynamics/TYVDynEventManager.h>
#include <TYVDynamics/TYVDynForce.h>
#include <TYVDynamics/TYVDynInertia.h>
#include <TYVDynamics/TYVDynInitialConditions.h>
#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynKeyframedController.h>
#include <TYVDynamics/TYVDynMaterial.h>
#include <TYVDynamics/TYVDynParamController.h>
#include <TYVDynamics/TYVDynPhysical.h>
#include <TYVDynamics/TYVDynPhysicalController.h>
#include <TYVDynamics/TYVDynSoftBody.h>
#include <TYVDynamics/TYVDynSolverConfig.h>
#include <TYVDynamics/TYVDynSpring.h>
#include <TYVDynamics/TYVDynStateController.h>
#include <TYVDynamics/TYVDynVehicle.h>
#include <TYVDynamics/TYVDynWorld.h>

#include <algorithm>
#include <cmath>
#include <new>
#include <string>

#include "Deformables/VEQDynCloth.h"
#include "Deformables/VEQDynSoftBody.h"
#include "Driver/VEQDynSolver.h"
#include "Facades/HostValues.h"
#include "Facades/MemoryGuard.h"
#include "Frame/PublishObject.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Contacts/ContactMaterials.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/Snapshots/SimulationSnapshot.h"

// Run returns the implementation's result as a plain unsigned and compares it with the public
// constants, with no translation between the two enums. These checks stop the build if the values
// drift apart.
static_assert(TYVDynSolver::done == VEQDynSolver::eDone && TYVDynSolver::motionFailed == VEQDynSolver::eMotionFailed &&
              TYVDynSolver::noWorld == VEQDynSolver::eNoWorld &&
              TYVDynSolver::nothingToSimulate == VEQDynSolver::eNothingToSimulate &&
              TYVDynSolver::stepTooSmall == VEQDynSolver::eStepTooSmall);

// A missing configuration ends creation before anything is allocated, with the reason passed to
// Refuse. The configuration is set only once the solver exists, because Create may give null,
// which is then returned as it is.
TYVDynSolver* TYVDynFactory::CreateSolver(TYVDynSolverConfig* configuration, int* error) {
    if (Refuse(error, configuration ? TYVDynCreateError_None : TYVDynCreateError_Missing)) return nullptr;
    auto* solver = Create<TYVDynSolver>(allocator_, *this);
    if (solver) solver->SetConfiguration(configuration);
    return solver;
}

TYVDynSolver::TYVDynSolver(VEQDynSolver& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

// The material pairs store their two friction speeds in model units, converted by
// SetMaterialPairProperties with the factor of that moment. A change of the factor has to reach
// these stored values too, or they would keep the old scale.
void TYVDynSolver::ScaleDistance(double factor) {
    GetTYVDynSolverImpl().GetMaterialPairs().ScaleDistance(factor);
}

// The unchecked cast holds because the constructor accepts nothing but a VEQDynSolver as
// implementation. The method is const yet returns a mutable reference, so const methods here can
// still change the simulation.
VEQDynSolver& TYVDynSolver::GetTYVDynSolverImpl() const {
    return static_cast<VEQDynSolver&>(*GetImplementation());
}

namespace {

/// Answer of operations that the default mode does not offer.
constexpr int inJointCoordinatesOnly = -2;

/// The public object over an implementation, or null.
template <class Public>
Public* ToPublic(const VEQDynImplClass* implementation) {
    return implementation ? static_cast<Public*>(implementation->GetPublicObject()) : nullptr;
}

}  // namespace

// World, configuration, layers and default model

void TYVDynSolver::SetWorld(TYVDynWorld* world) {
    if (world) GetTYVDynSolverImpl().SetWorld(&world->GetTYVDynWorldImpl());
}

TYVDynWorld* TYVDynSolver::GetWorld() const {
    return ToPublic<TYVDynWorld>(GetTYVDynSolverImpl().GetWorld());
}

void TYVDynSolver::SetConfiguration(TYVDynSolverConfig* configuration) {
    if (configuration) GetTYVDynSolverImpl().SetConfiguration(configuration->GetTYVDynSolverConfigImpl());
}

TYVDynSolverConfig* TYVDynSolver::GetConfiguration() const {
    return ToPublic<TYVDynSolverConfig>(GetTYVDynSolverImpl().GetConfiguration());
}

void TYVDynSolver::AddCollisionLayer(TYVDynCollisionLayer* layer) {
    if (layer) GetTYVDynSolverImpl().AddCollisionLayer(&layer->GetTYVDynCollisionLayerImpl());
}

void TYVDynSolver::RemoveCollisionLayer(TYVDynCollisionLayer* layer) {
    if (layer) GetTYVDynSolverImpl().RemoveCollisionLayer(&layer->GetTYVDynCollisionLayerImpl());
}

void TYVDynSolver::SetDefaultCollisionModel(TYVDynCollisionModel* model) {
    if (model) GetTYVDynSolverImpl().SetDefaultCollisionModel(&model->GetTYVDynCollisionModelImpl());
}

TYVDynCollisionModel* TYVDynSolver::GetDefaultCollisionModel() const {
    return ToPublic<TYVDynCollisionModel>(GetTYVDynSolverImpl().GetDefaultCollisionModel());
}

// Who takes part

void TYVDynSolver::AddPhysical(TYVDynPhysical* physical, bool keepState) {
    if (!physical) return;
    VEQDynPhysical& body = physical->GetTYVDynPhysicalImpl();
    // Read before anything is added, because the last line compares it with the solver the body
    // has afterwards.
    const Simulation* owner = body.GetSolver();
    if (owner && owner != &GetTYVDynSolverImpl()) return;
    if (body.GetObjectType() == eCloth) {
        AddCloth(static_cast<TYVDynCloth*>(physical));
    } else if (body.GetObjectType() == eSoft) {
        AddSoftBody(static_cast<TYVDynSoftBody*>(physical));
    } else {
        // An ordinary body gets an inertia before it joins the simulation. The reference from
        // CreateInertia is released right after the body has been given the object, so this
        // function keeps no claim on it.
        if (!physical->GetInertia()) {
            TYVDynInertia* inertia = GetTYVDynFactory()->CreateInertia();
            physical->SetInertia(inertia);
            GetTYVDynFactory()->Release(inertia);
        }
        // Without keepState a free body starts at rest. A fixed body is left as it is.
        if (!keepState && !body.IsFixed()) body.StandStill();
        GetTYVDynSolverImpl().AddPhysical(&body);
    }
    // The body is listed only if it had no solver before and has one now. Adding the same body
    // twice thus lists it once: the second time owner is already this solver. A cloth that got no
    // memory in AddCloth still has no solver and stays out of the list.
    if (!owner && body.GetSolver()) physicals_.push_back(physical);
}

// Cloths and soft bodies go to their own removal, which clears both their special list and
// physicals_. Other bodies are erased here, and erasing one that is not listed changes nothing in
// the list.
void TYVDynSolver::RemovePhysical(TYVDynPhysical* physical) {
    if (!physical) return;
    VEQDynPhysical& body = physical->GetTYVDynPhysicalImpl();
    if (body.GetObjectType() == eCloth) return RemoveCloth(static_cast<TYVDynCloth*>(physical));
    if (body.GetObjectType() == eSoft) return RemoveSoftBody(static_cast<TYVDynSoftBody*>(physical));
    std::erase(physicals_, physical);
    GetTYVDynSolverImpl().RemovePhysical(&body);
}

int TYVDynSolver::GetNbPhysicals() const {
    return physicals_.size();
}

// Indices outside the list give null. Removal closes the gap, so indices do not stay with a body:
// after removing index 1 of three, the former index 2 answers to 1. A host that removes while
// looping should count down.
TYVDynPhysical* TYVDynSolver::GetPhysical(int i) const {
    return i >= 0 && i < GetNbPhysicals() ? physicals_[i] : nullptr;
}

// A collidable that is also a body takes the path of AddPhysical and keeps its motion. Anything
// else takes part in collisions only and is not entered in physicals_, so GetNbPhysicals does not
// count it.
void TYVDynSolver::AddCollidable(TYVDynCollidable* collidable) {
    if (!collidable) return;
    if (TYVDynPhysical* body = collidable->AsPhysical()) return AddPhysical(body, /*keepState*/ true);
    GetTYVDynSolverImpl().AddCollidable(&collidable->GetTYVDynCollidableImpl());
}

// The same split as in AddCollidable. A plain collidable has no entry in physicals_ to clear and
// goes straight to the implementation.
void TYVDynSolver::RemoveCollidable(TYVDynCollidable* collidable) {
    if (!collidable) return;
    if (TYVDynPhysical* body = collidable->AsPhysical()) return RemovePhysical(body);
    GetTYVDynSolverImpl().RemovePhysical(&collidable->GetTYVDynCollidableImpl());
}

// A vehicle that already has a solver, this one or another, is ignored. The vehicle goes directly
// to the implementation, so it gets no default inertia, is not brought to rest and is not entered
// in physicals_.
void TYVDynSolver::AddVehicle(TYVDynVehicle* vehicle) {
    if (!vehicle) return;
    VEQDynPhysical& body = vehicle->GetTYVDynPhysicalImpl();
    if (!body.GetSolver()) GetTYVDynSolverImpl().AddPhysical(&body);
}

void TYVDynSolver::RemoveVehicle(TYVDynVehicle* vehicle) {
    RemovePhysical(vehicle);
}

// A cloth already in cloths_ or owned by another solver is ignored. The memory-hungry part runs
// first, and the cloth joins the simulation and the list only after it succeeded, so a failure
// leaves both as they were. physicals_ is filled by AddPhysical, not here.
void TYVDynSolver::AddCloth(TYVDynCloth* cloth) {
    if (!cloth || std::ranges::find(cloths_, cloth) != cloths_.end()) return;
    VEQDynCloth& implementation = cloth->GetTYVDynClothImpl();
    if (implementation.GetSolver() && implementation.GetSolver() != &GetTYVDynSolverImpl()) return;
    const bool isReady = WithinMemory(*this, false, [&] {
        implementation.MakeSolver();  // takes much memory; without it the cloth does not take part
        return true;
    });
    if (!isReady) return;
    GetTYVDynSolverImpl().AddPhysical(&implementation);
    cloths_.push_back(cloth);
}

// Acts only on cloths in cloths_, so a second removal, or one meant for another solver, does
// nothing. The order mirrors AddCloth: the cloth's own solver goes first, then its place in the
// simulation.
void TYVDynSolver::RemoveCloth(TYVDynCloth* cloth) {
    if (!cloth || std::erase(cloths_, cloth) == 0) return;
    std::erase(physicals_, cloth);
    cloth->GetTYVDynClothImpl().RemoveSolver();
    GetTYVDynSolverImpl().RemovePhysical(&cloth->GetTYVDynClothImpl());
}

// Adds up the solver iterations of the cloths in cloths_. Without cloths the sum is 0.
int TYVDynSolver::SumClothCounters() const {
    int sum = 0;
    for (const TYVDynCloth* cloth : cloths_)
        sum += cloth->GetNbSolverIterations();
    return sum;
}

// Follows the rules of AddCloth for duplicates and foreign owners, but has no solver to build
// first, so there is no memory step that could keep the body out.
void TYVDynSolver::AddSoftBody(TYVDynSoftBody* body) {
    if (!body || std::ranges::find(softBodies_, body) != softBodies_.end()) return;
    const Simulation* owner = body->GetTYVDynSoftBodyImpl()->GetSolver();
    if (owner && owner != &GetTYVDynSolverImpl()) return;
    GetTYVDynSolverImpl().AddPhysical(body->GetTYVDynSoftBodyImpl());
    softBodies_.push_back(body);
}

// Leaves early for a body that is not in softBodies_; otherwise clears both lists before the
// implementation lets go of it.
void TYVDynSolver::RemoveSoftBody(TYVDynSoftBody* body) {
    if (!body || std::erase(softBodies_, body) == 0) return;
    std::erase(physicals_, body);
    GetTYVDynSolverImpl().RemovePhysical(body->GetTYVDynSoftBodyImpl());
}

int TYVDynSolver::GetNbSoftBodies() const {
    return softBodies_.size();
}

TYVDynSoftBody* TYVDynSolver::GetSoftBody(int i) const {
    return i >= 0 && i < GetNbSoftBodies() ? softBodies_[i] : nullptr;
}

// Springs and joints live in the motion solver and not in lists here. Counts and indices therefore
// follow its containers directly.
void TYVDynSolver::AddSpring(TYVDynSpringBase* spring) {
    if (spring) GetTYVDynSolverImpl().GetMotionSolver().AddSpring(spring->GetTYVDynSpringBaseImpl());
}

void TYVDynSolver::RemoveSpring(TYVDynSpringBase* spring) {
    if (spring) GetTYVDynSolverImpl().GetMotionSolver().RemoveSpring(spring->GetTYVDynSpringBaseImpl());
}

int TYVDynSolver::GetNbSprings() const {
    return GetTYVDynSolverImpl().GetMotionSolver().GetSprings().size();
}

// The range is checked against the current count on each call, so an index kept from before a
// removal gives null once it lies past the end.
TYVDynSpringBase* TYVDynSolver::GetSpring(int i) const {
    if (i < 0 || i >= GetNbSprings()) return nullptr;
    const auto& spring = GetTYVDynSolverImpl().GetMotionSolver().GetSprings()[i];
    return static_cast<TYVDynSpringBase*>(spring->GetPublicObject());
}

void TYVDynSolver::AddJoint(TYVDynJoint* joint) {
    if (joint) GetTYVDynSolverImpl().GetMotionSolver().AddJoint(joint->GetTYVDynJointImpl());
}

void TYVDynSolver::RemoveJoint(TYVDynJoint* joint) {
    if (joint) GetTYVDynSolverImpl().GetMotionSolver().RemoveJoint(joint->GetTYVDynJointImpl());
}

int TYVDynSolver::GetNbJoints() const {
    return GetTYVDynSolverImpl().GetMotionSolver().GetJoints().size();
}

TYVDynJoint* TYVDynSolver::GetJoint(int i) const {
    if (i < 0 || i >= GetNbJoints()) return nullptr;
    const auto& joint = GetTYVDynSolverImpl().GetMotionSolver().GetJoints()[i];
    return static_cast<TYVDynJoint*>(joint->GetPublicObject());
}

// Controllers

namespace {

// The four kinds of controller share these helpers. Adding and removing pass no group, so the
// implementation sorts the controller by itself; only counting and reading name a group. A null
// controller is ignored.
void Add(VEQDynSolver& solver, const TYVDynController* controller) {
    if (controller) solver.AddController(controller->GetTYVDynControllerImpl());
}

void Remove(VEQDynSolver& solver, const TYVDynController* controller) {
    if (controller) solver.RemoveController(controller->GetTYVDynControllerImpl());
}

int Count(const VEQDynSolver& solver, VEQDynSolver::ControllerGroup group) {
    return solver.GetControllers(group).size();
}

template <class Public>
Public* Get(const VEQDynSolver& solver, VEQDynSolver::ControllerGroup group, int i) {
    const bool isInList = i >= 0 && i < Count(solver, group);
    return isInList ? ToPublic<Public>(solver.GetControllers(group)[i].Get()) : nullptr;
}

}  // namespace

void TYVDynSolver::AddDofController(TYVDynDofController* controller) {
    Add(GetTYVDynSolverImpl(), controller);
}

void TYVDynSolver::RemoveDofController(TYVDynDofController* controller) {
    Remove(GetTYVDynSolverImpl(), controller);
}

int TYVDynSolver::GetNbDofControllers() const {
    return Count(GetTYVDynSolverImpl(), VEQDynSolver::eDofControllers);
}

TYVDynDofController* TYVDynSolver::GetDofController(int i) const {
    return Get<TYVDynDofController>(GetTYVDynSolverImpl(), VEQDynSolver::eDofControllers, i);
}

void TYVDynSolver::AddStateController(TYVDynStateController* controller) {
    Add(GetTYVDynSolverImpl(), controller);
}

void TYVDynSolver::RemoveStateController(TYVDynStateController* controller) {
    Remove(GetTYVDynSolverImpl(), controller);
}

int TYVDynSolver::GetNbStateControllers() const {
    return Count(GetTYVDynSolverImpl(), VEQDynSolver::eStateControllers);
}

TYVDynStateController* TYVDynSolver::GetStateController(int i) const {
    return Get<TYVDynStateController>(GetTYVDynSolverImpl(), VEQDynSolver::eStateControllers, i);
}

void TYVDynSolver::AddParamController(TYVDynParamController* controller) {
    Add(GetTYVDynSolverImpl(), controller);
}

void TYVDynSolver::RemoveParamController(TYVDynParamController* controller) {
    Remove(GetTYVDynSolverImpl(), controller);
}

int TYVDynSolver::GetNbParamControllers() const {
    return Count(GetTYVDynSolverImpl(), VEQDynSolver::eParamControllers);
}

TYVDynParamController* TYVDynSolver::GetParamController(int i) const {
    return Get<TYVDynParamController>(GetTYVDynSolverImpl(), VEQDynSolver::eParamControllers, i);
}

void TYVDynSolver::AddPhysicalController(TYVDynPhysicalController* controller) {
    Add(GetTYVDynSolverImpl(), controller);
}

void TYVDynSolver::RemovePhysicalController(TYVDynPhysicalController* controller) {
    Remove(GetTYVDynSolverImpl(), controller);
}

int TYVDynSolver::GetNbPhysicalControllers() const {
    return Count(GetTYVDynSolverImpl(), VEQDynSolver::ePhysicalControllers);
}

TYVDynPhysicalController* TYVDynSolver::GetPhysicalController(int i) const {
    return Get<TYVDynPhysicalController>(GetTYVDynSolverImpl(), VEQDynSolver::ePhysicalControllers, i);
}

// The force goes to the body it already names, and this solver is not consulted. Its body must be
// set before this call, since a force without one is ignored.
void TYVDynSolver::AddForce(TYVDynForce* force) {
    VEQDynPhysical* body = force ? force->GetTYVDynForceImpl().GetPhysical() : nullptr;
    if (body) body->AddForceElement(force->GetTYVDynForceImpl());
}

// Looks up the body again through the force. A force moved to another body in between is therefore
// removed from the new one, not from the body it was added to.
void TYVDynSolver::RemoveForce(TYVDynForce* force) {
    VEQDynPhysical* body = force ? force->GetTYVDynForceImpl().GetPhysical() : nullptr;
    if (body) body->RemoveForceElement(force->GetTYVDynForceImpl());
}

// The numbers are checked before the body, so bad ones are refused even if body is null. Point and
// impulse are given in host units and converted separately, because positions and forces scale
// differently.
void TYVDynSolver::AddForceAtPoint(TYVDynPhysical* body, const double point[3], const double impulse[3], bool wake) {
    if (RefuseBadNumbers(*this, ReadVector(point), ReadVector(impulse))) return;
    if (!body) return;
    TYVDynFactory& factory = *GetTYVDynFactory();
    body->GetTYVDynPhysicalImpl().PushAtPoint(ToImplPosition(factory, ReadVector(point)),
                                              ToImplForce(factory, ReadVector(impulse)), wake);
}

// Rules

namespace {

/// Indices that a host gives as a count and an array.
std::vector<int> ReadIndices(int count, const int* indices) {
    return count > 0 && indices ? std::vector<int>(indices, indices + count) : std::vector<int>();
}

// Splits the rule types in two: these two mean something only together with a list of faces, the
// others do without. The creation functions below use it to choose their path.
bool NeedsFaces(TYVDynCollisionRuleType type) {
    return type == CollisionReactionOnlyOnSpecifiedFaces || type == CollisionReactionExceptOnSpecifiedFaces;
}

/// The host gets a reference of its own.
TYVDynCollisionRule* HandOver(TYVDynFactory& factory, const VEQDynCollisionRule* rule) {
    auto* object = ToPublic<TYVDynCollisionRule>(rule);
    factory.AddRef(object);
    return object;
}

}  // namespace

// Refuses the types that need faces, as there is no list to give them. Other types are created
// through the variant for parts, with empty lists on both sides.
TYVDynCollisionRule* TYVDynSolver::CreateCollisionRule(TYVDynCollisionRuleType type, TYVDynCollidable* a,
                                                       TYVDynCollidable* b) {
    return NeedsFaces(type) ? nullptr : CreateCollisionRuleOnParts(type, a, b, 0, nullptr, 0, nullptr);
}

TYVDynCollisionRule* TYVDynSolver::CreateCollisionRuleOnFaces(TYVDynCollisionRuleType type, TYVDynCollidable* a,
                                                              TYVDynCollidable* b, int nbFacesOfA, const int* facesOfA,
                                                              int nbFacesOfB, const int* facesOfB) {
    // Types that do not use faces drop the face lists and become a plain rule. This cannot run in
    // a circle, since CreateCollisionRule passes such types on to the variant for parts.
    if (!NeedsFaces(type)) return CreateCollisionRule(type, a, b);
    if (!a || !b) return nullptr;
    return HandOver(*GetTYVDynFactory(), GetTYVDynSolverImpl().CreateCollisionRule(
                                             type, a->GetTYVDynCollidableImpl(), b->GetTYVDynCollidableImpl(),
                                             ReadIndices(nbFacesOfA, facesOfA), ReadIndices(nbFacesOfB, facesOfB)));
}

// Differs from the variant for faces by the eParts mark, which tells the implementation how to
// read the same kind of index lists. The type is not tested here.
TYVDynCollisionRule* TYVDynSolver::CreateCollisionRuleOnParts(TYVDynCollisionRuleType type, TYVDynCollidable* a,
                                                              TYVDynCollidable* b, int nbPartsOfA, const int* partsOfA,
                                                              int nbPartsOfB, const int* partsOfB) {
    if (!a || !b) return nullptr;
    return HandOver(*GetTYVDynFactory(),
                    GetTYVDynSolverImpl().CreateCollisionRule(
                        type, a->GetTYVDynCollidableImpl(), b->GetTYVDynCollidableImpl(),
                        ReadIndices(nbPartsOfA, partsOfA), ReadIndices(nbPartsOfB, partsOfB), eParts));
}

// Cuts one flat array into groups by their sizes. Sizes {2, 0, 1} with collidables {p, q, r} give
// the groups {p, q}, {} and {r}. The array must hold as many entries as the positive sizes add up
// to, and at least two groups are required.
TYVDynCollisionRule* TYVDynSolver::CreateCollisionRuleForSet(TYVDynCollisionRuleType type,
                                                             TYVDynCollidable* const* collidables,
                                                             const int* groupSizes, int nbGroups) {
    if (nbGroups < 2 || !collidables || !groupSizes) return nullptr;
    std::vector<std::vector<VEQDynCollidable*>> groups(nbGroups);
    for (auto& group : groups) {
        for (int size = *groupSizes++; size > 0; --size) {
            // The pointer moves on for null members too. They use up a place in their group's size
            // but are not stored, so the groups after them stay aligned.
            TYVDynCollidable* member = *collidables++;
            if (member) group.push_back(&member->GetTYVDynCollidableImpl());
        }
    }
    return HandOver(*GetTYVDynFactory(), GetTYVDynSolverImpl().CreateCollisionRuleForSet(type, groups));
}

void TYVDynSolver::RemoveCollisionRule(TYVDynCollisionRule* rule) {
    if (rule) GetTYVDynSolverImpl().RemoveCollisionRule(&rule->GetTYVDynCollisionRuleImpl());
}

int TYVDynSolver::GetNbCollisionRules() const {
    return GetTYVDynSolverImpl().GetCollisionRules().size();
}

// Unlike the creation functions, this adds no reference, so the host must not release what it gets
// here.
TYVDynCollisionRule* TYVDynSolver::GetCollisionRule(int i) const {
    if (i < 0 || i >= GetNbCollisionRules()) return nullptr;
    return ToPublic<TYVDynCollisionRule>(GetTYVDynSolverImpl().GetCollisionRules()[i].Get());
}

// All seven numbers are checked before any is stored, so a bad one leaves the pair as it was. The
// two speeds are converted like distances, since a speed grows with the unit of length in the same
// proportion. The braces fill the properties by position, so their order must match the fields of
// the struct.
void TYVDynSolver::SetMaterialPairProperties(TYVDynMaterial* a, TYVDynMaterial* b, double restitution, double friction,
                                             double dynamicFriction, double secondFriction, double frictionSpeed,
                                             double dynamicFrictionSpeed, double hostValue) {
    if (RefuseBadNumbers(*this, restitution, friction, dynamicFriction, secondFriction, frictionSpeed,
                         dynamicFrictionSpeed, hostValue))
        return;
    if (!a || !b) return;
    TYVDynFactory& factory = *GetTYVDynFactory();
    GetTYVDynSolverImpl().GetMaterialPairs().SetPairProperties(
        &a->GetTYVDynMaterialImpl(), &b->GetTYVDynMaterialImpl(),
        {restitution, friction, dynamicFriction, secondFriction, ToImplDistance(factory, frictionSpeed),
         ToImplDistance(factory, dynamicFrictionSpeed), hostValue});
    // Sleeping bodies would otherwise go on resting under the old friction.
    GetTYVDynSolverImpl().WakeAll();
}

// Reports what a contact between the two parts would use: the materials of both parts combined,
// with the pair table taken into account. It need not equal the numbers given to
// SetMaterialPairProperties. If a body is missing, the output arguments stay unwritten.
int TYVDynSolver::GetMaterialPairProperties(TYVDynPhysical* a, int partOfA, TYVDynPhysical* b, int partOfB,
                                            double& restitution, double& friction, double& dynamicFriction,
                                            double& secondFriction, double& frictionSpeed, double& dynamicFrictionSpeed,
                                            double& hostValue) const {
    if (!a || !b) return TYVDynCreateError_Missing;
    const VEQDynContactProperties combined = CombineMaterials(&GetTYVDynSolverImpl().GetMaterialPairs(),
                                                              GetPartMaterial(a->GetTYVDynPhysicalImpl(), partOfA),
                                                              GetPartMaterial(b->GetTYVDynPhysicalImpl(), partOfB));
    restitution = combined.restitution;
    friction = combined.friction;
    dynamicFriction = combined.dynamicFriction;
    secondFriction = combined.secondFriction;
    frictionSpeed = FromImplDistance(*GetTYVDynFactory(), combined.frictionSpeed);
    dynamicFrictionSpeed = FromImplDistance(*GetTYVDynFactory(), combined.dynamicFrictionSpeed);
    hostValue = combined.seventhValue;
    return TYVDynSuccess;
}

int TYVDynSolver::SetCollisionDetectionEnabled(bool enabled) {
    GetTYVDynSolverImpl().SetCollisionDetectionEnabled(enabled);
    return TYVDynSuccess;
}

bool TYVDynSolver::IsCollisionDetectionEnabled() const {
    return GetTYVDynSolverImpl().IsCollisionDetectionEnabled();
}

void TYVDynSolver::AddCollisionDetector(ExternalCollisionDetector* detector) {
    GetTYVDynSolverImpl().AddCollisionDetector(detector);
}

// Method

void TYVDynSolver::SetIntegratorType(TYVDynIntegratorType type) {
    // The test covers the enum as one unbroken range from first to last. A new type has to lie
    // between the two, or the bounds must move with it. A bad type is reported as an error and the
    // current integrator stays.
    if (type < TYVDyn_Euler || type > TYVDyn_DASSL) {
        const std::string text = "There is no integrator " + std::to_string(static_cast<int>(type));
        return GetTYVDynSolverImpl().SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_INTEGRATOR, text.c_str());
    }
    GetTYVDynSolverImpl().GetMotionSolver().SetIntegratorType(type);
}

TYVDynIntegratorType TYVDynSolver::GetIntegratorType() const {
    return GetTYVDynSolverImpl().GetMotionSolver().GetIntegratorType();
}

void TYVDynSolver::SetNewmarkParameters(double beta, double gamma) {
    // Both values are tested together before either is stored, so a bad gamma cannot leave a new
    // beta paired with the old gamma.
    if (RefuseBadNumbers(*this, beta, gamma)) return;
    MotionSettings& settings = GetTYVDynSolverImpl().GetMotionSettings();
    settings.newmarkBeta = beta;
    settings.newmarkGamma = gamma;
}

void TYVDynSolver::SetTolerance(double tolerance) {
    if (RefuseBadNumbers(*this, tolerance)) return;
    GetTYVDynSolverImpl().GetMotionSettings().tolerance = tolerance;
}

// Asks for the tolerance that applies in the current mode, so the answer can differ from the
// number last given to SetTolerance. GetMaxIterations works the same way.
double TYVDynSolver::GetTolerance() const {
    const MotionSettings& settings = GetTYVDynSolverImpl().GetMotionSettings();
    return settings.GetExactness(settings.isInJointCoordinates).tolerance;
}

void TYVDynSolver::SetMaxIterations(int iterations) {
    GetTYVDynSolverImpl().GetMotionSettings().maxIterations = iterations;
}

int TYVDynSolver::GetMaxIterations() const {
    const MotionSettings& settings = GetTYVDynSolverImpl().GetMotionSettings();
    return settings.GetExactness(settings.isInJointCoordinates).maxIterations;
}

void TYVDynSolver::SetSpecialMode(bool enabled) {
    GetTYVDynSolverImpl().GetMotionSettings().isSpecialMode = enabled;
}

// Asks the solver whether the mode is in effect, not the stored flag, so the answer may differ
// from what SetSpecialMode was given. IsInertiaIgnored does likewise.
bool TYVDynSolver::IsSpecialModeActive() const {
    return GetTYVDynSolverImpl().IsSpecialModeActive();
}

int TYVDynSolver::EnableRRMode() {
    GetTYVDynSolverImpl().SwitchSteppingMode();
    return TYVDynSuccess;
}

// This mode decides which operations are on offer: where the solver has no mechanisms,
// RunInitialConditions and UpdateMatrices answer -2.
bool TYVDynSolver::IsRRModeEnabled() const {
    return GetTYVDynSolverImpl().IsInJointCoordinates();
}

void TYVDynSolver::SetInertiaIgnored(bool ignored) {
    GetTYVDynSolverImpl().GetMotionSettings().isInertiaIgnored = ignored;
}

bool TYVDynSolver::IsInertiaIgnored() const {
    return GetTYVDynSolverImpl().IsInertiaIgnored();
}

void TYVDynSolver::SetNbThreads(int nbThreads) {
    GetTYVDynSolverImpl().GetCollisionDetection().SetNbThreads(nbThreads);
}

// Steps

void TYVDynSolver::SetOutputTimeStep(double step) {
    if (RefuseBadNumbers(*this, step)) return;
    GetTYVDynSolverImpl().SetOutputTimeStep(step);
}

double TYVDynSolver::GetOutputTimeStep() const {
    return GetTYVDynSolverImpl().GetOutputTimeStep();
}

void TYVDynSolver::SetMaxTimeStep(double step) {
    if (RefuseBadNumbers(*this, step)) return;
    GetTYVDynSolverImpl().SetMaxTimeStep(step);
}

double TYVDynSolver::GetMaxTimeStep() const {
    return GetTYVDynSolverImpl().GetMaxTimeStep();
}

void TYVDynSolver::SetTimeStep(double step) {
    if (RefuseBadNumbers(*this, step)) return;
    GetTYVDynSolverImpl().SetTimeStep(step);
}

int TYVDynSolver::EnableVariableTimeStep(bool enabled) {
    GetTYVDynSolverImpl().EnableVariableTimeStep(enabled);
    return TYVDynSuccess;
}

bool TYVDynSolver::IsVariableTimeStepEnabled() const {
    return GetTYVDynSolverImpl().IsVariableTimeStepEnabled();
}

// The minimum has to stay above zero, because SimulateToInitialConditions loops while the
// remaining time is at least about this long. With a minimum of 0 that condition would still hold
// at a remaining time of 0.
void TYVDynSolver::SetMinVariableTimeStep(double step) {
    if (RefuseBadNumbers(*this, Positive{step})) return;
    GetTYVDynSolverImpl().GetVariableStep().SetMinimum(step);
}

double TYVDynSolver::GetMinVariableTimeStep() const {
    return GetTYVDynSolverImpl().GetVariableStep().GetMinimum();
}

void TYVDynSolver::SetMaxVariableTimeStep(double step) {
    // HUGE_VAL stands for "no bound of its own" and skips the number check. The maximum then
    // becomes whatever GetMaxTimeStep returns at this moment. With a general maximum of 0.02,
    // passing HUGE_VAL sets 0.02.
    const bool isBound = step != HUGE_VAL;
    if (isBound && RefuseBadNumbers(*this, Positive{step})) return;
    GetTYVDynSolverImpl().GetVariableStep().SetMaximum(isBound ? step : GetMaxTimeStep());
}

double TYVDynSolver::GetMaxVariableTimeStep() const {
    return GetTYVDynSolverImpl().GetVariableStep().GetMaximum();
}

double TYVDynSolver::GetCurrentTimeStep() const {
    return GetTYVDynSolverImpl().GetVariableStep().GetCurrent();
}

void TYVDynSolver::SetTime(double time) {
    if (RefuseBadNumbers(*this, time)) return;
    GetTYVDynSolverImpl().SetTime(time);
}

double TYVDynSolver::GetTime() const {
    return GetTYVDynSolverImpl().GetTime();
}

namespace {

/// From now on the units hold.
void FixUnits(TYVDynFactory& factory, const VEQDynSolver& solver) {
    if (!factory.IsScalingFixed()) factory.DetectAutomaticScale(solver.MeasureBodies());
}

}  // namespace

// Fixes the units before handing out the controller. The host receives a reference of its own and
// has to release it.
TYVDynKeyframedController* TYVDynSolver::GetKeyframedController() {
    FixUnits(*GetTYVDynFactory(), GetTYVDynSolverImpl());
    auto* controller = ToPublic<TYVDynKeyframedController>(GetTYVDynSolverImpl().GetKeyframedController());
    GetTYVDynFactory()->AddRef(controller);
    return controller;
}

namespace {

// Common path of both ways to simulate, which differ only in the member function passed in. An
// unfit model returns its reason without a step and without fixing the units, so bodies can still
// be added and measured later. TellWhyIdle receives the reason in either case, success included.
unsigned Run(TYVDynFactory& factory, VEQDynSolver& solver, unsigned (VEQDynSolver::*simulate)()) {
    return SpeakAfterwards([&] {
        return DoToTheEnd(unsigned{TYVDynSolver::motionFailed}, [&]() -> unsigned {
            const unsigned reason = solver.Validate();
            solver.TellWhyIdle(reason);
            if (reason != TYVDynSolver::done) return reason;
            FixUnits(factory, solver);
            return (solver.*simulate)();
        });
    });
}

}  // namespace

unsigned TYVDynSolver::Simulate() {
    return Run(*GetTYVDynFactory(), GetTYVDynSolverImpl(), &VEQDynSolver::Simulate);
}

// Advances by duration in output steps, shortening the last one to fit, and puts the step settings
// back at the end. A duration shorter than the minimum variable step makes no pass, but the
// closing work after the loop is still done.
void TYVDynSolver::SimulateToInitialConditions(double duration) {
    if (RefuseBadNumbers(*this, duration)) return;
    if (GetTYVDynSolverImpl().IsTooLong(duration)) return ReportBadNumber(*this);
    SpeakAfterwards([&] {
        // Subtracting steps leaves tiny errors. With duration 0.3 and both output and minimum step
        // 0.1, the rest after two passes is 0.09999999999999998; compared with exactly 0.1 the
        // third pass would be lost.
        constexpr double almost = 1.0 - 1e-9;  // the rest has rounding errors
        // Saved because the loop overwrites step settings through SetTimeStep and SetMaximum.
        const double outputStep = GetOutputTimeStep(), maxStep = GetMaxTimeStep();
        const double maxVariable = GetMaxVariableTimeStep();
        for (double remaining = duration; remaining >= almost * GetMinVariableTimeStep();
             remaining -= GetOutputTimeStep()) {
            // With a duration of 0.25 and a step of 0.1, the third pass finds about 0.05 left and
            // takes that as its step.
            if (GetOutputTimeStep() > remaining) SetTimeStep(remaining);
            // Keeps a variable step from running past the end. The bound is taken from the saved
            // maximum, not from the one set in the previous pass.
            GetTYVDynSolverImpl().GetVariableStep().SetMaximum(std::min(remaining, maxVariable));
            const unsigned result = Run(*GetTYVDynFactory(), GetTYVDynSolverImpl(), &VEQDynSolver::SimulateOn);
            // A failed motion does not end the run, and the next pass tries again. Reasons such as
            // a missing world would come back each time, so they leave the loop.
            if (result != done && result != motionFailed) break;
        }
        // Reached after a break as well, so the actions are finished and the settings restored
        // however the loop ended.
        GetTYVDynSolverImpl().FinishKeyframedActions();
        GetTYVDynSolverImpl().GetVariableStep().SetMaximum(maxVariable);
        SetTimeStep(outputStep);
        // Set after SetTimeStep, so that the saved maximum is the last value written.
        SetMaxTimeStep(maxStep);
        return true;
    });
}

// Two different negatives tell the host what happened: -1 for missing conditions or too little
// memory, -2 if the solver has no mechanisms. Other values come from the mechanisms themselves.
int TYVDynSolver::RunInitialConditions(TYVDynInitialConditions* conditions) {
    if (!conditions) return -1;
    return WithinMemory(*this, -1, [&] {
        FixUnits(*GetTYVDynFactory(), GetTYVDynSolverImpl());
        VEQDynMotionSolverImpSC* mechanisms = GetTYVDynSolverImpl().GetMechanisms();
        return mechanisms ? mechanisms->RunInitialConditions(conditions->GetTYVDynInitialConditionsImpl())
                          : inJointCoordinatesOnly;
    });
}

// Fixes the units first, as a run would, so bodies added later no longer influence the scale.
// False is also the answer when memory runs out.
bool TYVDynSolver::PreSolve(bool settle, bool velocities) {
    return WithinMemory(*this, false, [&] {
        FixUnits(*GetTYVDynFactory(), GetTYVDynSolverImpl());
        return GetTYVDynSolverImpl().PreSolve(settle, velocities);
    });
}

// Answers with -1 and -2 in the same sense as RunInitialConditions.
int TYVDynSolver::UpdateMatrices() {
    return WithinMemory(*this, -1, [&] {
        FixUnits(*GetTYVDynFactory(), GetTYVDynSolverImpl());
        VEQDynMotionSolverImpSC* mechanisms = GetTYVDynSolverImpl().GetMechanisms();
        return mechanisms ? mechanisms->UpdateMatrices() : inJointCoordinatesOnly;
    });
}

// Results

TYVDynEventManager* TYVDynSolver::GetEventManager() const {
    auto* events = ToPublic<TYVDynEventManager>(&GetTYVDynSolverImpl().GetEventManager());
    GetTYVDynFactory()->AddRef(events);
    return events;
}

void TYVDynSolver::GetCounters(unsigned& jacobianCalls, unsigned& residualCalls, unsigned& collisionPasses,
                               unsigned& passesWithContacts) const {
    const VEQDynSolver::Counters& counters = GetTYVDynSolverImpl().GetCounters();
    jacobianCalls = counters.jacobianCalls;
    residualCalls = counters.residualCalls;
    collisionPasses = counters.collisionPasses;
    passesWithContacts = counters.passesWithContacts;
}

namespace {

/// Snapshots are in the model's units, which have to hold from then on.
VEQDynSolver& GetForSnapshot(const TYVDynSolver& solver) {
    VEQDynSolver& implementation = solver.GetTYVDynSolverImpl();
    if (implementation.IsInJointCoordinates()) FixUnits(*solver.GetTYVDynFactory(), implementation);
    return implementation;
}

}  // namespace

// Although const, saving can fix the factory's unit scale through GetForSnapshot.
void TYVDynSolver::SaveState(const VEQTYVString& fileName) const {
    WithinMemory(*this, [&] { GetForSnapshot(*this).SaveState(fileName); });
}

void TYVDynSolver::LoadState(const VEQTYVString& fileName) {
    SpeakAfterwards([&] {
        GetTYVDynSolverImpl().LoadState(fileName);
        // Only gives the wrapper a result to pass on; it is not read here and does not tell
        // whether loading worked.
        return true;
    });
}

std::shared_ptr<VEQDynGraphDataModel> TYVDynSolver::BuildGraphDataModel(bool inHostUnits) {
    // The fallback is an empty pointer of the snapshot type, so the host gets null when memory
    // runs out and must test for it.
    return WithinMemory(*this, std::shared_ptr<SimulationSnapshot>(),
                        [&] { return GetForSnapshot(*this).BuildGraphDataModel(inHostUnits); });
}

bool TYVDynSolver::RebuildFromGraphDataModel(const std::shared_ptr<VEQDynGraphDataModel>& model) {
    // The cast gives null both for a missing model and for one that is not a SimulationSnapshot.
    // Either way the answer is false and the running simulation is not touched.
    const auto* snapshot = dynamic_cast<const SimulationSnapshot*>(model.get());
    return snapshot && SpeakAfterwards([&] { return GetTYVDynSolverImpl().RebuildFromGraphDataModel(*snapshot); });
}

void TYVDynSolver::WriteInput(TYVDynSolverWriter& writer) const {
    GetTYVDynSolverImpl().WriteInput(writer);
}

void TYVDynSolver::GetComputationTimes(double& preparation, double& collision, double& motion, double& advance) const {
    const VEQDynSolver::Times& times = GetTYVDynSolverImpl().GetComputationTimes();
    preparation = times.preparation;
    collision = times.collision;
    motion = times.motion;
    advance = times.advance;
}

// The depth is kept in model units and converted back here, so the host can compare it with its
// own lengths.
double TYVDynSolver::GetMaxPenetrationDepth() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynSolverImpl().GetMaxPenetrationDepth());
}
