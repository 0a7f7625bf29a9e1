/*
 * Splits the bodies of a solver into mechanisms and keeps one tree with equations for each
 * mechanism that needs them. A preparation settles which joints are on, compares relations,
 * formula ties and trees with the present model, rebuilds if something differs, and then lets the
 * trees read the bodies. Bodies point back to their tree through `tree` and `link`; the check for
 * changes relies on these marks, so they are cleared before a rebuild and set again during it.
 * `modified_` asks for a rebuild and is reset once the new trees exist.
 */
#include "Solvers/JointCoordinates/MechanismTrees.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <algorithm>
#include <atomic>
#include <bitset>
#include <utility>

#include "Equations/FlexibleBody.h"
#include "Equations/InnerFormulas.h"
#include "Frame/HostMessages.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Controllers/VEQDynParamController.h"
#include "Solvers/JointCoordinates/FlexibleLinks.h"
#include "Solvers/JointCoordinates/IslandTreeBuilder.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynIslandPartition.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"

namespace {

constexpr char missingJointText[] =
    "Cannot find one of the joint associate to a relation joint (gear, rack ,cable, equation ";

/// Those that a joint has made, between the others that it is made of.
template <class Visit>
void ForEachInnerBody(const VEQDynJoint& joint, Visit visit) {
    // Goes down recursively, because a part may be made of parts itself. An inner body is known by
    // its missing public object. If two parts share such a body, `visit` is called for it twice
    // and has to bear that.
    for (const auto& part : joint.GetElementaryJoints()) {
        for (VEQDynPhysical* body : {&part->GetBodyA(), &part->GetBodyB()}) {
            if (!body->GetPublicObject()) visit(*body);
        }
        ForEachInnerBody(*part, visit);
    }
}

}  // namespace

// The bodies hold plain pointers to the trees and may live on, so the pointers go before `trees_`
// is destroyed.
MechanismTrees::~MechanismTrees() {
    ForgetTrees();
}

// The body must not keep a pointer to a tree that the next rebuild may destroy. Null is passed on
// to the base class and otherwise ignored here.
void MechanismTrees::RemovePhysical(VEQDynPhysical* physical, bool removeJoints) {
    VEQDynMotionSolverImp::RemovePhysical(physical, removeJoints);
    if (physical) physical->tree = nullptr;
}

bool MechanismTrees::IsMember(const VEQDynPhysical& body) const {
    return body.GetSolver() == &solver_;
}

// A joint or spring with a reference body is visited twice, the second time with its first body
// and the reference body, so that all three come into one mechanism.
template <class Visit>
void MechanismTrees::ForEachTie(Visit visit) const {
    for (const auto& joint : joints_) {
        if (joint->isOff) continue;
        visit(joint.Get(), joint->GetBodyA(), joint->GetBodyB());
        if (joint->GetReferenceBody()) visit(joint.Get(), joint->GetBodyA(), *joint->GetReferenceBody());
    }
    // Soft bodies move by themselves.
    const auto isSoft = [](const VEQDynPhysical& body) { return body.GetObjectType() == eSoft; };
    for (const auto& spring : springs_) {
        if (isSoft(spring->GetBodyA()) || isSoft(spring->GetBodyB())) continue;
        visit(spring.Get(), spring->GetBodyA(), spring->GetBodyB());
        if (spring->GetReferenceBody()) visit(spring.Get(), spring->GetBodyA(), *spring->GetReferenceBody());
    }
}

// Closing comes last, since it has to work on trees that are rebuilt where needed and have read
// their bodies.
void MechanismTrees::Prepare() {
    PrepareStep();
    for (const auto& tree : trees_)
        tree->CloseUp();
}

/// Whatever the host has done since the last step, its model holds.
void MechanismTrees::PrepareStep() {
    std::vector<const VEQDynJoint*> switched;
    // All joints are asked, without stopping at the first that has switched, because `CoupleAnew`
    // looks up gears and their bearings in the complete list.
    for (const auto& joint : joints_) {
        if (joint->UpdateEnabled()) switched.push_back(joint.Get());
    }
    // Must come before the trees are checked: it sets `modified_`, which makes the rebuild happen
    // in this same preparation.
    if (!switched.empty()) CoupleAnew(switched);
    PrepareAsSwitched();
}

/// A gear grips where its wheels stand when it comes back, or when one of their bearings does.
void MechanismTrees::CoupleAnew(const std::vector<const VEQDynJoint*>& switched) {
    // Set even if no gear is coupled anew, since a joint that has just gone off changes the trees
    // as well.
    modified_ = true;
    // A joint is back if it has switched and is on now. A gear that stayed on is thus coupled anew
    // when its bearing comes on, but not when the bearing goes off.
    const auto isBack = [&](const auto& joint) {
        return !joint->isOff && std::ranges::find(switched, &*joint) != switched.end();
    };
    for (const auto& joint : joints_) {
        if (isBack(joint) || std::ranges::any_of(joint->GetCoupledJoints(), isBack)) joint->CoupleAnew();
    }
}

// The order counts. `FindRelations` may set `modified_`, which the check then sees; the bodies are
// read by the trees that will really be used; and the degrees of freedom are counted after that.
// If the trees stay, so does the former count.
void MechanismTrees::PrepareAsSwitched() {
    FindRelations();
    const bool areUpToDate = AreTreesUpToDate();
    if (!areUpToDate) BuildTrees();
    ReadBodies();
    if (!areUpToDate) CountDofs();
}

/// Those that joints and formulas of the host make; others ask for other trees.
void MechanismTrees::FindRelations() {
    std::vector<DofRelation> relations;
    for (const auto& joint : joints_) {
        joint->RenewInternalJoints();
        // A joint that is off takes no part in the mechanisms built below, so the marks it has
        // from earlier trees are cleared here.
        if (joint->isOff) joint->isHeldByTree = joint->isTreeEdge = false;
        if (!joint->isOff) CollectRelations(*joint, relations);
    }
    // A relation needs all its joints: a gear that is on gives none while one of its bearings is
    // off. The state is asked of the original joint, because `tied` may be a part of one.
    std::erase_if(relations, [](const DofRelation& relation) {
        return std::ranges::any_of(relation.joints,
                                   [](VEQDynJoint* tied) { return tied->GetOriginalJoint(false).isOff; });
    });
    std::vector<FormulaTie> ties = FindFormulaTies();
    // `|=` keeps a request that was made earlier, for example by `CoupleAnew`. Lists are compared
    // entry by entry, so the same relations in another order count as a change too.
    modified_ |= relations != relations_ || ties != formulaTies_;
    relations_.swap(relations);
    formulaTies_.swap(ties);
}

std::vector<MechanismTrees::FormulaTie> MechanismTrees::FindFormulaTies() const {
    std::vector<FormulaTie> ties;
    for (const auto& controller : solver_.GetParamControllers()) {
        const auto& driver = static_cast<const VEQDynParamController&>(*controller);
        if (!driver.HasParameter()) continue;
        std::vector<VEQDynPhysical*> bodies = InnerFormulas::FindTiedBodies(*driver.GetParameter());
        std::erase_if(bodies, [&](const VEQDynPhysical* body) {
            return !IsMember(*body) || body->GetObjectType() != eRigidBody;  // soft ones move by themselves
        });
        // One body that is not fixed is enough to keep the tie, together with its fixed bodies. A
        // tie with fixed bodies alone, or with none left after the filter, is dropped.
        if (std::ranges::any_of(bodies, [](const VEQDynPhysical* body) { return !body->IsFixed(); }))
            ties.push_back({controller.Get(), std::move(bodies)});
    }
    return ties;
}

// The quick tests on flags and marks come first; the equations of the trees are looked at last, on
// several threads, and just if nothing else has asked for a rebuild.
bool MechanismTrees::AreTreesUpToDate() const {
    if (modified_) return false;
    // Ground must have no tree and any other body must have one, which the comparison of the two
    // conditions says in one go. Bodies of other solvers pass.
    const auto hasItsPlace = [&](const VEQDynPhysical* body) {
        return !IsMember(*body) || IsGround(*body) == !body->tree;
    };
    // `ForEachTie` cannot be stopped halfway, so the flag in front merely saves the tests after
    // the first failure.
    bool haveTheirPlaces = true;
    ForEachTie([&](const VEQDynImplClass*, const VEQDynPhysical& a, const VEQDynPhysical& b) {
        haveTheirPlaces = haveTheirPlaces && hasItsPlace(&a) && hasItsPlace(&b);
    });
    const auto isTied = [&](const FormulaTie& tie) { return std::ranges::all_of(tie.bodies, hasItsPlace); };
    // `BuildTree` does not pass over a flexible body even if nothing is tied to it. One of rigid
    // type without a tree therefore asks for a rebuild.
    const auto mayBeLoose = [](const VEQDynPhysical* body) {
        return body->tree || body->GetObjectType() != eRigidBody || !FlexibleBody::IsFlexible(*body);
    };
    // Works in one direction: a tree built without its beams is outdated once they can be
    // followed, but one that holds them is not rebuilt when they no longer can.
    const auto isUpToDate = [&](const auto& tree) {
        const TreeParts& parts = tree->GetEquations().GetParts();
        // The host may have chosen shorter steps since the equations were built.
        return tree->GetEquations().IsUpToDate() && (parts.holdsBeams || !CanFollowBeams(parts));
    };
    if (!haveTheirPlaces || !std::ranges::all_of(formulaTies_, isTied) || !std::ranges::all_of(physicals_, mayBeLoose))
        return false;
    // The last argument of `Run` below is a whole quotient: 31 trees give 0, 70 trees give 2.
    constexpr int treesPerTurn = 8, treesPerHelper = 32;  // take longer than it takes to wake one
    const int nbTrees = trees_.size();
    std::atomic<bool> areUpToDate = true;
    solver_.GetThreads().Run(
        nbTrees, treesPerTurn,
        [&](int i, int) {
            // Several threads may write the flag, but always the same value, so their order does
            // not matter. Once it is false, the remaining trees are passed over without a look at
            // their equations.
            if (areUpToDate && !isUpToDate(trees_[i])) areUpToDate = false;
        },
        nbTrees / treesPerHelper);
    return areUpToDate;
}

void MechanismTrees::BuildTrees() {
    // The former trees live in this local until the method ends, so that `BuildTree` can take over
    // those that fit and let new ones go on from the others.
    auto formerTrees = std::exchange(trees_, {});
    FormerLinks formerLinks;
    for (auto& tree : formerTrees) {
        const std::vector<TreeParts::Link>& links = tree->GetEquations().GetParts().links;
        for (std::size_t i = 0; i < links.size(); ++i) {
            // Keeps the address of the owning pointer, so that the tree can be moved out of it;
            // `formerTrees` must not change its size while the map is used. The number counts
            // parts as well: in the order body, part, body, the second body gets 2.
            if (!links[i].isPart) formerLinks[links[i].body] = {&tree, static_cast<int>(i)};
        }
    }
    // Comes before the mechanisms are built, since these set the marks anew. A body that no longer
    // belongs to one stays without.
    ForgetTrees();
    for (VEQDynPhysical* body : physicals_) {
        if (body->IsFixed()) FindModesOfFixedBody(*body);
    }
    for (const std::vector<VEQDynImplClass*>& mechanism : FindMechanisms())
        BuildTree(mechanism, formerLinks);
    ReportIdleCouplings();
    modified_ = false;
    if (!settings_.isInertiaIgnored) CheckInertias();
}

/// Also by bodies outside the world's box, which joints may hold, and by those between the parts of a joint.
void MechanismTrees::ForgetTrees() {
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

/// What acts on each other: bodies, joints, springs and formulas.
std::vector<std::vector<VEQDynImplClass*>> MechanismTrees::FindMechanisms() const {
    VEQDynIslandPartition partition;
    // Which bodies go in as static has to agree with `AreTreesUpToDate`, which expects ground
    // without a tree. Otherwise each step would rebuild.
    for (VEQDynPhysical* body : physicals_)
        IsGround(*body) ? partition.AddStaticObject(body) : partition.AddMovableObject(body);
    ForEachTie([&](VEQDynImplClass* relation, VEQDynPhysical& a, VEQDynPhysical& b) {
        for (VEQDynPhysical* body : {&a, &b}) {
            // A body of another solver was never entered above, so the relation is linked to its
            // other body alone.
            if (IsMember(*body)) partition.LinkObjects(relation, body);
        }
    });
    for (const DofRelation& relation : relations_) {
        for (VEQDynJoint* tied : relation.joints) {
            VEQDynJoint& joint = tied->GetOriginalJoint(false);
            // Links go between original joints, as parts are not entered on their own. A joint
            // with a negative index is reported and left out, while the others of the relation are
            // still linked.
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

/// A mechanism that has not changed keeps its equations. Loose bodies make none.
void MechanismTrees::BuildTree(const std::vector<VEQDynImplClass*>& group, const FormerLinks& formerLinks) {
    std::vector<VEQDynPhysical*> bodies;
    std::vector<VEQDynJoint*> joints;
    std::vector<VEQDynSpringBase*> springs;
    bool hasFormulas = false;
    for (VEQDynImplClass* object : group) {
        // Whatever is none of these three is taken for a body. The casts hold as long as
        // `FindMechanisms` enters no other kind of object.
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
    if (bodies.size() == 1 && joints.empty() && !bodies[0]->IsFixed()) FindModesOfLooseBody(*bodies[0]);
    // Nothing ties or bends these bodies, so they keep the null tree from `ForgetTrees`, and
    // `CountDofs` counts the free rigid ones as loose.
    if (joints.empty() && springs.empty() && !hasFormulas &&
        std::ranges::none_of(bodies, [](const auto* body) { return FlexibleBody::IsFlexible(*body); }))
        return;
    TreeParts parts = BuildIslandTree(bodies, joints);
    parts.springs = std::move(springs);
    if (parts.links.empty()) return;
    // Has to be set before the comparison with the former tree and before `MakeTree`, as both take
    // `parts` as it stands.
    parts.holdsBeams = FollowsMotion() || CanFollowBeams(parts);
    for (std::size_t i = 0; i < parts.links.size(); ++i) {
        if (!parts.links[i].isPart) parts.links[i].body->link = i;
    }
    // The first body is enough to find a candidate, because an unchanged mechanism has the same
    // links in the same order. Whether it really is the same is decided by comparing all parts.
    const auto first = formerLinks.find(parts.links.front().body);
    VEQDynRRTree* former = first == formerLinks.end() ? nullptr : first->second.tree->get();
    const bool isSame = former && former->GetEquations().GetParts() == parts && former->GetEquations().IsUpToDate();
    // Taking over leaves a null pointer in `formerTrees`. What remains there is destroyed when
    // `BuildTrees` returns.
    trees_.push_back(isSame ? std::move(*first->second.tree) : MakeTree(parts));
    VEQDynRRTree& tree = *trees_.back();
    for (const TreeParts::Link& link : parts.links) {
        if (link.isPart) continue;
        link.body->tree = &tree;
        const auto before = formerLinks.find(link.body);
        // Asked body by body, because the former trees may differ: if a new joint connects two
        // mechanisms, some bodies go on from the one and some from the other.
        if (!isSame && before != formerLinks.end()) tree.GoOnAfter(**before->second.tree, before->second.link);
    }
}

std::unique_ptr<VEQDynRRTree> MechanismTrees::MakeTree(const TreeParts& parts) const {
    // Printed as eight binary digits, so 5 appears as 00000101 and higher bits are cut off. Zero
    // prints nothing.
    if (const int leftOut = VEQTYVGetEnvI(Listed("VEQDynDisableFlexMatrix")))
        PrintOut("[info] VEQDynDisableFlexMatrix value %s\n",
                 std::bitset<8>(static_cast<unsigned>(leftOut)).to_string().c_str());
    TYVDynTimeMeasure watch;
    watch.Start();
    VEQMemAllocator& allocator = solver_.GetMemAllocator();
    // The factory is placed in the solver's allocator. A null result becomes an exception here,
    // before the tree is built on it.
    auto functions = VEQDynRef<VEQDynFunctionFactory>::Adopt(new (allocator) VEQDynFunctionFactory(allocator, solver_));
    if (!functions) throw std::bad_alloc();
    auto tree = std::make_unique<VEQDynRRTree>(std::move(functions), parts);
    watch.Stop();
    PrintOut("Formal mapping take %g s \n", watch.GetWallTime());
    return tree;
}

/// A body without mass can be moved by what hangs on it; at the end of a branch its motion is anybody's guess.
void MechanismTrees::CheckInertias() const {
    // Flexible bodies have a test of their own. For others the mass and all three moments must be
    // positive: mass 2 with moments 1, 1 and 0 fails.
    const auto hasInertia = [](const VEQDynPhysical& body) {
        if (FlexibleBody::IsFlexible(body)) return FlexibleBody::HasInertia(body);
        const VEQDynInertia* inertia = body.GetInertia();
        if (!inertia) return !body.GetPublicObject();  // made by a joint
        const VEQTYV3Vector& moments = inertia->GetPrincipalMoments();
        return inertia->GetMass() > 0.0 && moments.x > 0.0 && moments.y > 0.0 && moments.z > 0.0;
    };
    for (const auto& tree : trees_) {
        const auto& links = tree->GetEquations().GetParts().links;
        // An end is a link that no other names as its parent. In a chain 0, 1, 2 this is link 2,
        // so a body without mass at 1 is accepted.
        const auto isEnd = [&](std::size_t i) {
            return std::ranges::none_of(links, [&](const auto& link) { return link.parent == static_cast<int>(i); });
        };
        for (std::size_t i = 0; i < links.size(); ++i) {
            if (links[i].isPart || hasInertia(*links[i].body) || !isEnd(i)) continue;
            solver_.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_INVALID_INERTIA,
                                AddName("Invalid inertia, solve is not safe", *links[i].body).c_str(), nullptr);
            // One message for each tree is enough, even if several of its ends lack inertia.
            break;
        }
    }
}

/// The mechanisms follow what the host has done to them. One that has come apart gives up.
void MechanismTrees::ReadBodies() {
    TreeDynamics::UnitInertia unit;
    // Without a world the unit length is 1. If inertia counts, `unit` keeps its default values.
    if (settings_.isInertiaIgnored) unit = {solver_.GetFactory().GetScaleMass(), world_ ? world_->GetMetre() : 1.0};
    for (const auto& tree : trees_) {
        tree->SetUnitInertia(unit);
        tree->SetGravity(world_ ? world_->GetGravity() : VEQTYV3Vector());
        tree->ReadBodies();
        // The search through all joints is worth its time just for a tree that could not be
        // closed.
        if (!tree->TakeFailureToClose()) continue;
        bool isBroken = false;
        for (const auto& joint : joints_) {
            if (joint->GetTree() != tree.get()) continue;
            solver_.ReportTolerances(*joint);
            // The loop does not stop at the first broken joint, so that the tolerances of the
            // others in this tree are reported too.
            isBroken |= solver_.IsBroken(*joint, tree->MeasureSize());
        }
        if (isBroken) tree->GiveUp();
    }
}

void MechanismTrees::CountDofs() {
    // Trees count for themselves, and a loose rigid body that is not fixed adds six: a tree with 3
    // free degrees and two such bodies make 3 + 12 = 15. Fixed and soft bodies without a tree add
    // nothing.
    nbDof_ = 0;
    for (const auto& tree : trees_)
        nbDof_ += tree->GetDynamics().GetNbFreeDofs();
    for (const VEQDynPhysical* body : physicals_)
        nbDof_ += body->GetObjectType() == eRigidBody && !body->IsFixed() && !body->tree ? 6 : 0;
}
