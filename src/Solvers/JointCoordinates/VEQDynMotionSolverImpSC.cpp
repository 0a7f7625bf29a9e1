#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <algorithm>
#include <bitset>
#include <string>
#include <utility>

#include "Equations/FlexibleBody.h"
#include "Equations/InnerFormulas.h"
#include "Frame/HostMessages.h"
#include "Frame/LoadTimeSwitches.h"
#include "Joint/Controllers/VEQDynDofController.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Controllers/VEQDynParamController.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Solvers/JointCoordinates/IslandTreeBuilder.h"
#include "Solvers/JointCoordinates/StiffSteps.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynIslandPartition.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Solvers/VEQDynSolverConfig.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"
#include "Support/VEQTYVStream.h"

namespace {

constexpr char missingJointText[] =
    "Cannot find one of the joint associate to a relation joint (gear, rack ,cable, equation ";

/// Change of a spring's load in a step that equations can follow.
double GetMostChange(const TreeParts& parts, bool isOnlyWay) {
    return StiffSteps::CanFollow(parts, isOnlyWay) ? HUGE_VAL : StiffSteps::leastChange;
}

double GetMostChange(const VEQDynRRTree& tree) {
    return GetMostChange(tree.GetEquations().GetParts(), !TreeSimulator::IsPlain(tree));
}

/// The same for beams of mechanisms whose steps the default mode cannot take. Steps that solve beams with motors and
/// contacts would gain energy where they whirl far. The fewer bodies there are, the less a part of a step takes.
double GetMostChangeOfBeams(const TreeParts& parts) {
    return std::max(GetMostChange(parts, true), 20.0 * StiffSteps::leastChange / parts.links.size());
}

double GetMostChangeOfBeams(const VEQDynRRTree& tree) {
    return TreeSimulator::IsPlain(tree) ? GetMostChange(tree) : GetMostChangeOfBeams(tree.GetEquations().GetParts());
}

/// How far the joint is past the limit; 0 within its range.
double MeasureExcess(const VEQDynDofLimitController& limit) {
    return std::max(limit.IsLower() ? -limit.GetDeltaTarget() : limit.GetDeltaTarget(), 0.0);
}

/// Those that a joint has made, between the others that it is made of.
template <class Visit>
void ForEachInnerBody(const VEQDynJoint& joint, Visit visit) {
    for (const auto& part : joint.GetElementaryJoints()) {
        for (VEQDynPhysical* body : {&part->GetBodyA(), &part->GetBodyB()}) {
            if (!body->GetPublicObject()) visit(*body);
        }
        ForEachInnerBody(*part, visit);
    }
}

/// What all mechanisms may hang on. A fixed body that bends is a mechanism by itself.
bool IsGround(const VEQDynPhysical& body) {
    return StandsFast(body) && !FlexibleBody::IsFlexible(body);
}

/// A body with a structural model and a mesh gets its modes when it is known what holds it. Null: it moves freely.
void FindModes(VEQDynPhysical& body, const VEQDynPositionableNode* frame, int freeDofs) {
    VEQDynFlexibleDescriptor* descriptor = body.GetFlexibleDescriptor();
    if (!descriptor || !descriptor->GetStructuralData(VEQDynFlexibleDescriptor::eStructuralMass)) return;
    const auto* mesh = dynamic_cast<const VEQDynMesh*>(body.GetShape());
    const auto* interpolation = mesh ? dynamic_cast<const VEQDynRealMatrix*>(mesh->GetFirstLinkedObject()) : nullptr;
    if (!interpolation) return;
    VEQTYVMatrix coordinates(mesh->GetNbVertices(), 3);  // in the host's units, like the modal data
    mesh->GetVertexArray(coordinates.GetBuffer());
    if (descriptor->FillFromStructuralModel(frame, freeDofs, *interpolation, coordinates) || !body.GetSolver()) return;
    const std::string text = AddName(
        "A flexible body stays rigid: its joint holds on to none of its nodes, or its structural data do not "
        "fit each other",
        body);
    body.GetSolver()->SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE, text.c_str());
}

void FindModes(const TreeParts::Link& link) {
    if (link.isPart || link.isInner || link.body->IsFixed()) return;
    if (!link.joint) return FindModes(*link.body, nullptr, eDofType_All);
    FindModes(*link.body, link.isReversed ? link.joint->GetFrameA() : link.joint->GetFrameB(),
              link.joint->GetFreedom().GetDofTypes());
}

/// A fixed body is held at its origin.
void FindModesOfFixedBody(VEQDynPhysical& body) {
    const VEQDynFlexibleDescriptor* descriptor = body.GetFlexibleDescriptor();
    for (int i = 0; descriptor && i < descriptor->GetNbNodes(); ++i) {
        if (descriptor->GetNode(i)->GetRestPlacement().GetVector() == VEQTYV3Vector())
            return FindModes(body, descriptor->GetNode(i), 0);
    }
}

}  // namespace

VEQDynMotionSolverImpSC::VEQDynMotionSolverImpSC(MotionOwner& solver)
    : VEQDynMotionSolverImp(solver, [&solver](VEQMemAllocator& allocator) {
          return std::make_unique<TreeSimulator>(allocator, solver);
      }) {
    if (Switches.integratorLog.empty()) return;
    // Those who ask for it expect the file, though the integrator writes nothing there.
    VEQTYVStream(VEQTYVString(Switches.integratorLog.c_str())).Flush();
    PrintOut("DASSL debug info will be found in %s\n", Switches.integratorLog.c_str());
}

VEQDynMotionSolverImpSC::~VEQDynMotionSolverImpSC() {
    ForgetTrees();
}

/// Also by bodies outside the world's box, which joints may hold, and by those between the parts of a joint.
void VEQDynMotionSolverImpSC::ForgetTrees() {
    const auto forget = [](VEQDynPhysical& body) {
        body.tree = nullptr;
        body.link = -1;
    };
    for (const auto& collidable : solver_.GetCollidables()) {
        if (VEQDynPhysical* body = collidable->AsPhysical()) forget(*body);
    }
    for (const auto& joint : joints_)
        ForEachInnerBody(*joint, forget);
}

void VEQDynMotionSolverImpSC::RemovePhysical(VEQDynPhysical* physical, bool removeJoints) {
    VEQDynMotionSolverImp::RemovePhysical(physical, removeJoints);
    if (physical) physical->tree = nullptr;
}

/// A body without mass can be moved by what hangs on it; at the end of a branch its motion is anybody's guess.
void VEQDynMotionSolverImpSC::CheckInertias() const {
    const auto hasInertia = [](const VEQDynPhysical& body) {
        if (FlexibleBody::IsFlexible(body)) return FlexibleBody::HasInertia(body);
        const VEQDynInertia* inertia = body.GetInertia();
        if (!inertia) return !body.GetPublicObject();  // made by a joint
        const VEQTYV3Vector& moments = inertia->GetPrincipalMoments();
        return inertia->GetMass() > 0.0 && moments.x > 0.0 && moments.y > 0.0 && moments.z > 0.0;
    };
    for (const auto& tree : trees_) {
        const auto& links = tree->GetEquations().GetParts().links;
        const VEQDynPhysical* wrong = nullptr;
        bool isSafe = true;
        for (std::size_t i = 0; i < links.size(); ++i) {
            if (links[i].isPart || hasInertia(*links[i].body)) continue;
            if (!wrong) wrong = links[i].body;
            isSafe &= std::any_of(links.begin(), links.end(),
                                  [&](const auto& link) { return link.parent == static_cast<int>(i); });
        }
        if (wrong) {
            solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_INERTIA,
                                AddName("Inertia null or less than 0", *wrong).c_str(), nullptr);
        }
        if (!isSafe) {
            solver_.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_INVALID_INERTIA,
                                AddName("Invalid inertia, solve is not safe", *wrong).c_str(), nullptr);
        }
    }
}

/// A spring may hold on to other bodies, too, which this solver does not move.
bool VEQDynMotionSolverImpSC::IsMember(const VEQDynPhysical& body) const {
    return body.GetSolver() == &solver_;
}

template <class Visit>
void VEQDynMotionSolverImpSC::ForEachTie(Visit visit) const {
    for (const auto& joint : joints_) {
        if (joint->isOff) continue;
        visit(joint.Get(), joint->GetBodyA(), joint->GetBodyB());
        if (joint->GetReferenceBody()) visit(joint.Get(), joint->GetBodyA(), *joint->GetReferenceBody());
    }
    // Soft bodies move by themselves.
    const auto isSoft = [](const VEQDynPhysical& body) { return body.GetObjectType() == eSoft; };
    for (const auto& spring : springs_) {
        if (!isSoft(spring->GetBodyA()) && !isSoft(spring->GetBodyB()))
            visit(spring.Get(), spring->GetBodyA(), spring->GetBodyB());
    }
}

std::unique_ptr<VEQDynRRTree> VEQDynMotionSolverImpSC::MakeTree(const TreeParts& parts) const {
    if (const int leftOut = VEQTYVGetEnvI(Listed("VEQDynDisableFlexMatrix")))
        PrintOut("[info] VEQDynDisableFlexMatrix value %s\n",
                 std::bitset<8>(static_cast<unsigned>(leftOut)).to_string().c_str());
    TYVDynTimeMeasure watch;
    watch.Start();
    VEQMemAllocator& allocator = solver_.GetMemAllocator();
    auto functions = VEQDynRef<VEQDynFunctionFactory>::Adopt(new (allocator) VEQDynFunctionFactory(allocator, solver_));
    if (!functions) throw std::bad_alloc();
    auto tree = std::make_unique<VEQDynRRTree>(std::move(functions), parts);
    watch.Stop();
    PrintOut("Formal mapping take %g s \n", watch.GetWallTime());
    return tree;
}

std::vector<VEQDynMotionSolverImpSC::FormulaTie> VEQDynMotionSolverImpSC::FindFormulaTies() const {
    std::vector<FormulaTie> ties;
    for (const auto& controller : solver_.GetParamControllers()) {
        const auto& driver = static_cast<const VEQDynParamController&>(*controller);
        if (!driver.HasParameter()) continue;
        std::vector<VEQDynPhysical*> bodies = InnerFormulas::FindTiedBodies(*driver.GetParameter());
        std::erase_if(bodies, [&](const VEQDynPhysical* body) {
            return !IsMember(*body) || body->GetObjectType() != eRigidBody;  // soft ones move by themselves
        });
        if (std::ranges::any_of(bodies, [](const VEQDynPhysical* body) { return !body->IsFixed(); }))
            ties.push_back({controller.Get(), std::move(bodies)});
    }
    return ties;
}

/// What acts on each other: bodies, joints, springs and formulas.
std::vector<std::vector<VEQDynImplClass*>> VEQDynMotionSolverImpSC::FindMechanisms() const {
    VEQDynIslandPartition partition;
    for (VEQDynPhysical* body : physicals_)
        IsGround(*body) ? partition.AddStaticObject(body) : partition.AddMovableObject(body);
    ForEachTie([&](VEQDynImplClass* relation, VEQDynPhysical& a, VEQDynPhysical& b) {
        for (VEQDynPhysical* body : {&a, &b}) {
            if (IsMember(*body)) partition.LinkObjects(relation, body);
        }
    });
    for (const DofRelation& relation : relations_) {
        for (VEQDynJoint* tied : relation.joints) {
            VEQDynJoint& joint = tied->GetOriginalJoint(false);
            if (joint.motionIndex >= 0) {
                partition.LinkObjects(&relation.coupling->GetOriginalJoint(false), &joint);
            } else {
                solver_.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_DEV_NULL_POINTER, missingJointText,
                                    nullptr);
                PrintOut("One of the joint in relation cannot be found\n");
            }
        }
    }
    for (const FormulaTie& tie : formulaTies_) {
        for (VEQDynPhysical* body : tie.bodies)
            partition.LinkObjects(tie.driver, body);
    }
    return partition.ComputeGroups();
}

void VEQDynMotionSolverImpSC::BuildTrees() {
    auto formerTrees = std::exchange(trees_, {});
    TreesByBody treeOfBody;
    for (auto& tree : formerTrees)
        treeOfBody[tree->GetEquations().GetParts().links.front().body] = &tree;
    ForgetTrees();
    for (VEQDynPhysical* body : physicals_) {
        if (body->IsFixed()) FindModesOfFixedBody(*body);
    }
    for (const std::vector<VEQDynImplClass*>& mechanism : FindMechanisms())
        BuildTree(mechanism, treeOfBody);
    ReportIdleCouplings();
    modified_ = false;
    if (!settings_.isInertiaIgnored) CheckInertias();
}

/// A mechanism that has not changed keeps its equations. Loose bodies make none.
void VEQDynMotionSolverImpSC::BuildTree(const std::vector<VEQDynImplClass*>& group, const TreesByBody& formerTrees) {
    std::vector<VEQDynPhysical*> bodies;
    std::vector<VEQDynJoint*> joints;
    std::vector<VEQDynSpringBase*> springs;
    bool hasFormulas = false;
    for (VEQDynImplClass* object : group) {
        if (object->IsJoint()) {
            joints.push_back(static_cast<VEQDynJoint*>(object));
        } else if (object->IsSpring()) {
            springs.push_back(static_cast<VEQDynSpringBase*>(object));
        } else if (object->IsController()) {
            hasFormulas = true;
        } else {
            bodies.push_back(static_cast<VEQDynPhysical*>(object));
        }
    }
    if (bodies.size() == 1 && joints.empty() && !bodies[0]->IsFixed()) FindModes(*bodies[0], nullptr, eJoint);
    if (joints.empty() && springs.empty() && !hasFormulas &&
        std::ranges::none_of(bodies, [](const auto* body) { return FlexibleBody::IsFlexible(*body); }))
        return;
    TreeParts parts = BuildIslandTree(bodies, joints);
    parts.springs = std::move(springs);
    if (parts.links.empty()) return;
    parts.holdsBeams = FollowsMotion() || CanFollowBeams(parts);
    for (const TreeParts::Link& link : parts.links)
        FindModes(link);
    for (std::size_t i = 0; i < parts.links.size(); ++i) {
        if (!parts.links[i].isPart) parts.links[i].body->link = i;
    }
    const auto former = formerTrees.find(parts.links.front().body);
    const bool isSame = former != formerTrees.end() && (*former->second)->GetEquations().GetParts() == parts &&
                        (*former->second)->GetEquations().IsUpToDate();
    trees_.push_back(isSame ? std::move(*former->second) : MakeTree(parts));
    for (const TreeParts::Link& link : parts.links) {
        if (!link.isPart) link.body->tree = trees_.back().get();
    }
}

/// A gear grips where its wheels stand when it comes back, or when one of their bearings does.
void VEQDynMotionSolverImpSC::CoupleAnew(const std::vector<const VEQDynJoint*>& switched) {
    modified_ = true;
    const auto isBack = [&](const auto& joint) {
        return !joint->isOff && std::ranges::find(switched, &*joint) != switched.end();
    };
    for (const auto& joint : joints_) {
        if (isBack(joint) || std::ranges::any_of(joint->GetCoupledJoints(), isBack)) joint->CoupleAnew();
    }
}

/// Whatever the host has done since the last step, its model holds.
void VEQDynMotionSolverImpSC::Prepare() {
    std::vector<const VEQDynJoint*> switched;
    for (const auto& joint : joints_) {
        if (joint->UpdateEnabled()) switched.push_back(joint.Get());
    }
    if (!switched.empty()) CoupleAnew(switched);
    PrepareAsSwitched();
}

void VEQDynMotionSolverImpSC::PrepareAsSwitched() {
    FindRelations();
    const bool areUpToDate = AreTreesUpToDate();
    if (!areUpToDate) BuildTrees();
    ReadBodies();
    if (!areUpToDate) CountDofs();
}

/// Those that joints and formulas of the host make; others ask for other trees.
void VEQDynMotionSolverImpSC::FindRelations() {
    std::vector<DofRelation> relations;
    for (const auto& joint : joints_) {
        joint->RenewInternalJoints();
        if (joint->isOff) joint->isHeldByTree = joint->isTreeEdge = false;
        if (!joint->isOff) CollectRelations(*joint, relations);
    }
    std::erase_if(relations, [](const DofRelation& relation) {
        return std::ranges::any_of(relation.joints,
                                   [](VEQDynJoint* tied) { return tied->GetOriginalJoint(false).isOff; });
    });
    std::vector<FormulaTie> ties = FindFormulaTies();
    modified_ |= relations != relations_ || ties != formulaTies_;
    relations_.swap(relations);
    formulaTies_.swap(ties);
}

bool VEQDynMotionSolverImpSC::AreTreesUpToDate() const {
    if (modified_) return false;
    const auto hasItsPlace = [&](const VEQDynPhysical* body) {
        return !IsMember(*body) || IsGround(*body) == !body->tree;
    };
    bool haveTheirPlaces = true;
    ForEachTie([&](const VEQDynImplClass*, const VEQDynPhysical& a, const VEQDynPhysical& b) {
        haveTheirPlaces = haveTheirPlaces && hasItsPlace(&a) && hasItsPlace(&b);
    });
    const auto isTied = [&](const FormulaTie& tie) { return std::ranges::all_of(tie.bodies, hasItsPlace); };
    const auto mayBeLoose = [](const VEQDynPhysical* body) {
        return body->tree || body->GetObjectType() != eRigidBody || !FlexibleBody::IsFlexible(*body);
    };
    const auto isUpToDate = [&](const auto& tree) {
        const TreeParts& parts = tree->GetEquations().GetParts();
        // The host may have chosen shorter steps since the equations were built.
        return tree->GetEquations().IsUpToDate() && (parts.holdsBeams || !CanFollowBeams(parts));
    };
    return haveTheirPlaces && std::ranges::all_of(formulaTies_, isTied) &&
           std::ranges::all_of(physicals_, mayBeLoose) && std::ranges::all_of(trees_, isUpToDate);
}

/// The mechanisms follow what the host has done to them. One that has come apart gives up.
void VEQDynMotionSolverImpSC::ReadBodies() {
    TreeDynamics::UnitInertia unit;
    if (settings_.isInertiaIgnored) unit = {solver_.GetFactory().GetScaleMass(), world_ ? world_->GetMetre() : 1.0};
    for (const auto& tree : trees_) {
        tree->SetUnitInertia(unit);
        tree->SetGravity(world_ ? world_->GetGravity() : VEQTYV3Vector());
        tree->ReadBodies();
        if (!tree->TakeFailureToClose()) continue;
        bool isBroken = false;
        for (const auto& joint : joints_) {
            if (joint->GetBodyA().tree != tree.get() && joint->GetBodyB().tree != tree.get()) continue;
            solver_.ReportTolerances(*joint);
            isBroken |= solver_.IsBroken(*joint, tree->MeasureSize());
        }
        if (isBroken) tree->GiveUp();
    }
}

void VEQDynMotionSolverImpSC::CountDofs() {
    nbDof_ = 0;
    for (const auto& tree : trees_)
        nbDof_ += tree->GetDynamics().GetNbFreeDofs();
    for (const VEQDynPhysical* body : physicals_)
        nbDof_ += body->GetObjectType() == eRigidBody && !body->IsFixed() && !body->tree ? 6 : 0;
}

/// A mechanism moves as a whole.
void VEQDynMotionSolverImpSC::TieBodies() {
    for (const auto& tree : trees_) {
        const VEQDynPhysical* former = nullptr;
        for (const TreeParts::Link& link : tree->GetEquations().GetParts().links) {
            if (!IsMoved(*link.body)) continue;
            if (former) groups_.Join(former->motionIndex, link.body->motionIndex);
            former = link.body;
        }
    }
}

/// The equations follow every spring exactly, but only alone: a motor or a contact that is found for a whole step does
/// not see how a stiff one answers within it. And what is far too fast for the step would take thousands of parts of
/// it. Who follows the motion follows motors, too, and is only disturbed by contacts.
bool VEQDynMotionSolverImpSC::IsElastic(const VEQDynSpringBase& spring, double change) {
    const VEQDynPhysical &a = spring.GetBodyA(), &b = spring.GetBodyB();
    VEQDynRRTree* tree = b.tree && IsMember(b) ? b.tree : IsMember(a) ? a.tree : nullptr;
    if (!tree) return spring.IsAlwaysElastic();
    const bool isBeam = spring.GetSpringType() == eBeam, isLively = change >= noticeableChange;
    const bool isAlone = (isBeam || isLively) && IsAlone(*tree);
    if (spring.IsAlwaysElastic() && !tree->StandsInEquations(spring)) return true;
    if (!isLively || (FollowsMotion() && isAlone)) return false;
    const bool isElastic = !isAlone && change > VEQDynSpringBase::mostChange && !isBeam;
    tree->answersInStep |= !isElastic;
    return isElastic;
}

/// Where the equations do not follow beams, the mechanism takes the step as in the default mode. Plain forces, which
/// are the same throughout it, would drive what whips about.
void VEQDynMotionSolverImpSC::TieSpringsTogether() {
    for (const auto& tree : trees_) {
        for (VEQDynSpringBase* spring : tree->GetEquations().GetParts().springs) {
            if (!tree->followsBeams && !FollowsMotion()) spring->SetElastic(true);
        }
    }
}

/// Whether nothing acts on a mechanism in this step but springs that its equations can follow. Otherwise they leave it
/// stiff beams, too.
bool VEQDynMotionSolverImpSC::IsAlone(VEQDynRRTree& tree) {
    const auto known = std::ranges::find(livelyTrees_, &tree, &LivelyTree::tree);
    if (known != livelyTrees_.end()) return known->isAlone;
    const TreeParts& parts = tree.GetEquations().GetParts();
    const auto isTooFast = [&](const VEQDynSpringBase* spring) {
        return spring->MeasureLiveliness(GetStep()).change >
               (spring->GetSpringType() == eBeam ? GetMostChangeOfBeams(tree) : GetMostChange(tree));
    };
    const bool isAlone = FollowsMotion() ? CanFollow(tree)
                                         : !HasBoundedForces(tree) && std::ranges::none_of(parts.springs, isTooFast) &&
                                               !HasStrainedSprings(parts);
    livelyTrees_.push_back({&tree, isAlone});
    if (!FollowsMotion() && !isAlone) tree.followsBeams &= !HasBeams(parts.springs, VEQDynSpringBase::mostChange);
    return isAlone;
}

/// Steps that solve stiff springs with the joints leave them bent by what is open, which the equations would give back
/// as energy. So where they hold a noticeable share of what moves has, such steps go on.
bool VEQDynMotionSolverImpSC::HasStrainedSprings(const TreeParts& parts) const {
    constexpr double noticeable = 0.01;
    double stored = 0.0, moving = 0.0;
    for (const VEQDynSpringBase* spring : parts.springs) {
        if (spring->GetElasticMemory().hasFormerRates) stored += spring->MeasureElasticEnergy();
    }
    for (const TreeParts::Link& link : parts.links) {
        if (stored > 0.0 && !link.isPart && IsMoved(*link.body)) moving += link.body->ComputeKineticEnergy();
    }
    return stored > noticeable * moving;
}

/// Whether any of these beams swings by more in a step.
bool VEQDynMotionSolverImpSC::HasBeams(const std::vector<VEQDynSpringBase*>& springs, double most) const {
    return std::ranges::any_of(springs, [&](const VEQDynSpringBase* spring) {
        return spring->GetSpringType() == eBeam && spring->MeasureLiveliness(GetStep(), most).change > most;
    });
}

/// Whether equations can hold the beams of a mechanism. What vibrates too fast would take an integrator thousands of
/// steps.
bool VEQDynMotionSolverImpSC::CanFollowBeams(const TreeParts& parts) const {
    constexpr double fastest = 2000.0;  // radians a second
    return !HasBeams(parts.springs, FollowsMotion() ? fastest * GetStep() : GetMostChangeOfBeams(parts));
}

/// Whether all that acts on a mechanism can be followed exactly.
bool VEQDynMotionSolverImpSC::CanFollow(VEQDynRRTree& tree) const {
    const auto isUnfollowed = [&](VEQDynJoint* joint) {
        return (joint->GetBodyA().tree == &tree || joint->GetBodyB().tree == &tree) && !BoundedForces::Follow(*joint);
    };
    const bool canFollow = !IsTouched(tree) && std::ranges::none_of(actingJoints_, isUnfollowed);
    tree.GetStep().GetDrives().ForgetFollowed();
    return canFollow;
}

bool VEQDynMotionSolverImpSC::IsTouched(const VEQDynRRTree& tree) const {
    return tree.IsPushed() || std::ranges::any_of(pairs_, [&](const TouchingPair& pair) {
               return pair.a->tree == &tree || pair.b->tree == &tree;
           });
}

bool VEQDynMotionSolverImpSC::HasBoundedForces(const VEQDynRRTree& tree) const {
    const auto belongs = [&](const VEQDynPhysical& a, const VEQDynPhysical& b) {
        return a.tree == &tree || b.tree == &tree;
    };
    return IsTouched(tree) ||
           std::ranges::any_of(actingJoints_,
                               [&](VEQDynJoint* joint) {
                                   return belongs(joint->GetBodyA(), joint->GetBodyB()) &&
                                          BoundedForces::HasRows(*joint, GetStep());
                               }) ||
           std::ranges::any_of(springs_, [&](const auto& spring) {
               const bool isRow = spring->IsAlwaysElastic() && !tree.StandsInEquations(*spring);
               return isRow && belongs(spring->GetBodyA(), spring->GetBodyB());
           });
}

int VEQDynMotionSolverImpSC::StepBodies() {
    Prepare();
    livelyTrees_.clear();
    const bool isAnother = std::exchange(isAnotherStep_, false) || !IsPartOfStep();
    for (const auto& tree : trees_) {
        tree->answersInStep = tree->HasModes() || tree->GetEquations().HasFormulas();
        tree->GetIntegrator().BeginStep(tree->GetDynamics().GetNbFunctions(), isAnother);
        const TreeParts& parts = tree->GetEquations().GetParts();
        tree->followsBeams = parts.holdsBeams && CanFollowBeams(parts) &&
                             (FollowsMotion() || !HasBeams(parts.springs, GetMostChangeOfBeams(*tree)));
    }
    int status = VEQDynMotionSolverImp::StepBodies();
    hasFollowedAll_ = std::ranges::all_of(islands_, [](const auto& island) { return island->isFollowed; });
    // Islands are made of bodies that can move: those that only bend go on by themselves.
    const auto isHeld = [](const TreeParts::Link& link) { return link.body->IsFixed(); };
    for (const auto& tree : trees_) {
        if (tree->HasGivenUp()) {
            tree->Rest(GetStep());
            GetSimulator().ReportFailure(*tree);
            status = -1;
        } else if (std::ranges::all_of(tree->GetEquations().GetParts().links, isHeld)) {
            status = TreeSimulator::GetGraver(status, GetSimulator().Advance(*tree, GetStep()));
        }
    }
    for (const auto& joint : joints_) {
        if (!joint->isOff) joint->ReportActiveForces();
    }
    if (!FollowsMotion()) return status;
    unsigned nbJacobians = 0, nbResiduals = 0;
    for (const auto& tree : trees_) {
        nbJacobians += tree->GetExactIntegration().GetNbJacobians();
        nbResiduals += tree->GetExactIntegration().GetNbResiduals();
    }
    solver_.CountSolverCalls(nbJacobians, nbResiduals);
    return status;
}

/// What flies apart by itself is left out: it would only keep its bodies from being followed.
void VEQDynMotionSolverImpSC::AddCollisionResponses(const VEQDynCollisionList& responses) {
    VEQDynMotionSolverImp::AddCollisionResponses(responses);
    if (!FollowsMotion()) return;
    std::erase_if(currentContacts_,
                  [](const auto& contact) { return contact->IsParting() && !FindContactForceLaw(*contact); });
}

void VEQDynMotionSolverImpSC::Rebound(const VEQDynCollisionList& contacts, double leastSpeed) {
    AddCollisionResponses(contacts);
    GatherIslands();
    for (const auto& island : islands_)
        GetSimulator().Rebound(*island, leastSpeed);
    UpdateCollisionRules();
    ForgetContacts();
}

int VEQDynMotionSolverImpSC::UpdateMatrices() {
    Prepare();
    for (const auto& tree : trees_) {
        if (!tree->HasGivenUp()) tree->FindHoldingForces();
    }
    return HasGivenUpAny() ? -1 : 0;
}

bool VEQDynMotionSolverImpSC::HasGivenUpAny() const {
    return std::ranges::any_of(trees_, [](const auto& tree) { return tree->HasGivenUp(); });
}

void VEQDynMotionSolverImpSC::KeepMotion() {
    VEQDynMotionSolverImp::KeepMotion();
    for (const auto& tree : trees_)
        tree->Keep();
    keptExcesses_.clear();
    for (const auto& controller : solver_.GetDofControllers()) {
        if (controller->GetControllerType() != eTYVDynDofLimitController) continue;
        const auto& limit = static_cast<const VEQDynDofLimitController&>(*controller);
        if (limit.IsEnabled()) keptExcesses_.emplace_back(&limit, MeasureExcess(limit));
    }
}

bool VEQDynMotionSolverImpSC::IsLimitViolated() const {
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    constexpr double mostGrowth = 1.2;
    return configuration && std::ranges::any_of(keptExcesses_, [&](const auto& kept) {
               const auto& [limit, before] = kept;
               const bool turns = limit->GetDofKind() == DOF_ROTATE;
               const double tolerance =
                   2.0 * (turns ? configuration->angularTolerance : configuration->linearTolerance);
               const double excess = MeasureExcess(*limit);
               return excess >= tolerance && excess > 0.0 && !(excess <= mostGrowth * before);
           });
}

bool VEQDynMotionSolverImpSC::TakesTooLong() const {
    return std::ranges::any_of(trees_, [](const auto& tree) { return tree->GetIntegrator().HasNothingLeft(); });
}

void VEQDynMotionSolverImpSC::MoveAside() {
    Prepare();
    KeepMotion();
    for (const auto& tree : trees_)
        tree->MoveAside();
}

void VEQDynMotionSolverImpSC::TakeBackStep() {
    for (const auto& tree : trees_)
        tree->TakeBack();
    VEQDynMotionSolverImp::TakeBackStep();
    for (const auto& tree : trees_) {
        if (tree->IsActive()) tree->FollowBodies();
    }
}
