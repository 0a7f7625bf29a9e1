/*
 * Collects the loads that act on a mechanism during a step and turns them into accelerations on
 * request. Begin clears what the last step left and lets Gather read the bodies' resultants, less
 * what the equations already hold. LetTurn and the damping methods then sort out or add what
 * depends on the motion. Steady loads stay in onLinks, as wrenches about the centres of mass, and
 * their share along flexible modes in the dynamics' dofForces. ComputeAccelerations sets the state
 * before FindAll evaluates the changing loads, because these are taken at the state last set.
 * Pushes noted meanwhile are kept apart until AddPushes adds them.
 */
#include "Solvers/JointCoordinates/TreeLoads.h"

#include <algorithm>
#include <cmath>

#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/VEQDynPhysicHelper.h"
#include "Numerics/NumberLists.h"
#include "Solvers/BodyValues.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"

TreeLoads::TreeLoads(VEQDynRRTree& tree)
    : onLinks(tree.GetEquations().GetLinks().size()),
      lasting(tree.GetDynamics()),
      springs(tree.GetDynamics()),
      tree_(tree),
      equations_(tree.GetEquations()),
      dynamics_(tree.GetDynamics()) {
    ForgetPushes();
}

void TreeLoads::ForgetPushes() {
    // One wrench per link. The node pushes stay empty without modes, and NotePush asks HasModes
    // before it writes to them.
    pushes_.assign(onLinks.size(), VEQDynWrench());
    ofSprings_ = pushes_;
    nodePushes_.assign(tree_.HasModes() ? equations_.GetNbVelocities() : 0, 0.0);
}

void TreeLoads::Begin(double h, double timePassed) {
    ForgetPushes();
    lasting.Clear();
    springs.Clear();
    actions_.carriedLoads.clear();
    actions_.damping.clear();
    for (const TreeParts::Link& link : equations_.GetParts().links) {
        if (!link.isPart) link.body->BeginStep();
    }
    // BeginStep must precede this, and SetStepForce must follow it, since it stores the applied
    // force that Gather has just had computed.
    Gather(h, timePassed);
    for (const TreeParts::Link& link : equations_.GetParts().links) {
        if (!link.isPart) link.body->SetStepForce(link.body->GetAppliedForce(true));
    }
}

void TreeLoads::Gather(double h, double timePassed) {
    for (std::size_t i = 0; i < onLinks.size(); ++i) {
        onLinks[i] = VEQDynWrench();
        // The entry of such a link stays zero, so that indices still match those of the links.
        if (equations_.GetParts().links[i].isPart) continue;
        VEQDynPhysical& body = *equations_.GetParts().links[i].body;
        body.ComputeResultantForce(h);
        onLinks[i] = body.GetAppliedForce(false);
    }
    dynamics_.dofForces.clear();
    if (tree_.HasModes()) TakeNodeForces();
    equations_.RefreshParameters(timePassed);
    for (const VEQDynSpringBase* spring : equations_.GetSprings()) {
        // Drag is the part of a spring's load that stays in onLinks. A spring without drag gets
        // zero wrenches here and is taken out whole.
        const auto drag = spring->GetDrag().value_or(std::array<VEQDynWrench, 2>());
        TakeOut(spring->GetForceA(), drag[0]);
        TakeOut(spring->GetForceB(), drag[1]);
    }
    for (const TreeEquations::DrivenForce& driven : equations_.GetDrivenForces())
        TakeOut(*driven.force);
}

/// The body has gathered a load that stands in the equations, but for what is to stay.
void TreeLoads::TakeOut(const VEQDynForce& force, const VEQDynWrench& rest) {
    const VEQDynPhysical& body = *force.GetPhysical();
    if (body.tree != &tree_) return;  // the ground, or a body that takes no part
    const VEQDynWrench own = VEQDynPhysicHelper::MoveForce(force.GetApplicationPoint(),
                                                           VEQDynWrench{force.GetForce(), force.GetTorque()} - rest,
                                                           body.GetState().comPosition);
    // TakeNodeForces has given the modes this load as well, so its opposite is added. This comes
    // before the test for a fixed body, which ends only the correction of onLinks.
    if (tree_.HasModes())
        dynamics_.AddNodeLoad(body.link, force.GetApplicationNode(), VEQDynWrench() - own, dynamics_.dofForces);
    if (body.IsFixed()) return;
    VEQDynWrench& load = onLinks[body.link];
    load = load - own;
    // Subtracting equal loads leaves rounding, which would go on acting as a tiny force. If 1000
    // was taken out, a remainder of up to 1e-9 becomes exactly zero. If nothing was taken out, the
    // limit is zero and the load stays as it is.
    constexpr double nothing = 1e-12;
    if (load.force.Norm() <= nothing * own.force.Norm()) load.force = {};
    if (load.torque.Norm() <= nothing * own.torque.Norm()) load.torque = {};
}

/// Forces of the host that act on nodes push the modes, too, and so do fields.
void TreeLoads::TakeNodeForces() {
    // The twists of nodes depend on the state, so it is set before loads are projected onto modes.
    dynamics_.SetState(tree_.GetState());
    dynamics_.dofForces.assign(tree_.GetState().velocities.size(), 0.0);
    for (std::size_t i = 0; i < onLinks.size(); ++i) {
        if (!equations_.GetLinks()[i].flexible) continue;
        const VEQDynPhysical& body = *equations_.GetParts().links[i].body;
        // Starts as the whole resultant and loses each single force in the loop, so that what acts
        // on no particular node remains: a total of -90 with one force of 10 leaves -100.
        VEQTYV3Vector ofFields = onLinks[i].force;
        for (const auto& element : body.GetForceElements()) {
            const VEQTYV3Vector force = element->GetForce();
            ofFields -= force;
            // Shifts the torque to the centre of mass, the point about which AddNodeLoad gets its
            // loads from TakeOut, too.
            const VEQTYV3Vector arm = element->GetApplicationPoint() - body.GetState().comPosition;
            dynamics_.AddNodeLoad(i, element->GetApplicationNode(), {force, element->GetTorque() + Cross(arm, force)},
                                  dynamics_.dofForces);
        }
        dynamics_.AddLoadOnWhole(i, ofFields, dynamics_.dofForces);
    }
}

void TreeLoads::LetTurn() {
    const auto& parts = equations_.GetParts().links;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const TreeEquations::Link& link = equations_.GetLinks()[i];
        if (parts[i].isPart || link.flexible) continue;
        const VEQDynPhysical& body = *parts[i].body;
        for (const auto& force : body.GetForceElements()) {
            const VEQDynPositionableNode* node = force->GetApplicationNode();
            if (force->IsOfSpring() || node->GetParent() != &body || equations_.Drives(*force)) continue;
            const VEQTYVTransformation toLink = link.frame.Inverse();
            const VEQTYV3Point point = toLink * VEQTYV3Point(node->GetRelativeTransformation().GetVector());
            const auto read = [&](int first) {  // as it is stored, free of rounding
                const VEQTYV3Vector stored = force->GetStoredLoad(first);
                // A load fixed to the body is constant in link axes, so it is rotated into them.
                // Any other keeps its stored components, but its point of application still
                // travels with the link.
                return force->isBodyFixed ? toLink * stored : stored;
            };
            const VEQDynWrench load{read(0), read(3)};
            actions_.carriedLoads.push_back({i, point - VEQTYV3Point(link.inertia.GetCoG()), load, force->isBodyFixed});
            // The load now counts among carriedLoads. If it stayed in onLinks, FindAll would count
            // it twice. Each call appends, and Begin empties the list.
            TakeOut(*force);
        }
    }
}

void TreeLoads::TakeMeanDamping(double h) {
    for (std::size_t i = 0; i < onLinks.size(); ++i) {
        const TreeParts::Link& link = equations_.GetParts().links[i];
        if (!link.isPart) onLinks[i] += link.body->ComputeDampingForce(h);
    }
}

void TreeLoads::FollowDamping() {
    constexpr double whole = 1.0 - 1e-15;  // a body that is to stop at once stops soon
    // The rate r satisfies exp(-r) = 1 - damping, so damping of 0.5 gives about 0.693. Damping of
    // 1 would give infinity; the cap keeps the rate near 34.5.
    const auto getRate = [&](double factor, double damping) {
        return factor == 1.0 ? 0.0 : -std::log1p(-std::min(damping, whole));
    };
    bool isDamped = false;
    for (const TreeParts::Link& part : equations_.GetParts().links) {
        const VEQDynPhysical& body = *part.body;
        // Parts get an entry, too, so that positions agree with link numbers.
        actions_.damping.push_back({getRate(body.GetLinearDampingFactor(), body.GetLinearDamping()),
                                    getRate(body.GetAngularDampingFactor(), body.GetAngularDamping())});
        isDamped |= !(actions_.damping.back() == MechanismIntegration::Damping());
    }
    // An empty list lets FindAll return onLinks without a copy and keeps AreChanging from
    // reporting damping.
    if (!isDamped) actions_.damping.clear();
}

bool TreeLoads::AreChanging() const {
    return !actions_.damping.empty() || !actions_.carriedLoads.empty() || !equations_.GetDrivenForces().empty();
}

void TreeLoads::ComputeAccelerations(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations) {
    equations_.SetElapsedTime(state.time - tree_.GetBeginning().state.time);
    dynamics_.SetState(state);
    if (lasting.IsEmpty()) return dynamics_.ComputeAccelerations(FindAll(), accelerations);
    // The lasting forces join dofForces for this one evaluation only. Without the restoring at the
    // end they would pile up with every call. If there are no modes, dofForces is empty and the
    // resize fills it with zeros.
    steadyForces_ = dynamics_.dofForces;
    dynamics_.dofForces.resize(state.velocities.size());
    lasting.AddForces(dynamics_.dofForces);
    dynamics_.ComputeAccelerations(FindAll(), accelerations);
    dynamics_.dofForces = steadyForces_;
}

void TreeLoads::ComputeFreeAccelerations(std::vector<double>& accelerations) {
    dynamics_.ComputeAccelerations(FindAll(), accelerations);
}

const MechanismIntegration::Actions& TreeLoads::GetActions(const std::vector<FollowedDrives::Drive>& drives) {
    // A copy, so later changes of onLinks show only after another call.
    actions_.loads = onLinks;
    actions_.drives = drives;
    return actions_;
}

/// At the state that the dynamics have been asked for last.
const std::vector<VEQDynWrench>& TreeLoads::FindAll() {
    // The result refers either to onLinks itself or to the work space, which the next call
    // overwrites.
    if (actions_.carriedLoads.empty() && actions_.damping.empty() && springs.IsEmpty()) return onLinks;
    all_ = onLinks;
    MechanismIntegration::AddChangingLoads(dynamics_, actions_, all_);
    springs.AddLoads(all_);
    return all_;
}

void TreeLoads::LetLast(const VEQDynConstraint& relation, bool isContact, const std::array<VEQDynWrench, 2>& loads) {
    if (!isContact) {
        // A joint is stored as forces along all velocities of the tree, a contact as a wrench on
        // each link it touches.
        ofJoint_.assign(equations_.GetNbVelocities(), 0.0);
        tree_.AddLoads(relation, loads, ofJoint_);
        return lasting.AddOfJoint(ofJoint_);
    }
    for (const int side : {0, 1}) {
        const VEQDynPhysical* body = GetBody(relation, side);
        if (body && body->tree == &tree_) lasting.AddOfContact(body->link, loads[side]);
    }
}

void TreeLoads::BeginToLast(bool isStoppedLinkage) {
    if (!isStoppedLinkage) return lasting.Begin();
    // All three calls work in place on the same array, so their order matters: forces become the
    // motion they cause, and this becomes the forces that go with it. What balances through loops
    // causes no motion and drops out.
    std::vector<double>& forces = lasting.HoldAll();
    dynamics_.ComputeResponse(forces);
    dynamics_.GetTree().FindRates(forces.data());
    dynamics_.GetTree().FindMomenta(forces.data());
}

void TreeLoads::NotePush(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load) {
    pushes_[link] += load;
    if (tree_.HasModes()) dynamics_.AddNodeLoad(link, node, load, nodePushes_);
}

void TreeLoads::NoteSpring(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load) {
    NotePush(link, node, load);
    // Springs are counted in both lists, so that AddPushes can subtract them: with 5 in all and 2
    // of springs, leaving springs out adds 3 to the link.
    ofSprings_[link] += load;
}

void TreeLoads::AddPushes(bool withSprings) {
    for (std::size_t i = 0; i < onLinks.size(); ++i)
        onLinks[i] += withSprings ? pushes_[i] : pushes_[i] - ofSprings_[i];
    AddMultiple(1.0, nodePushes_, dynamics_.dofForces);
}

void TreeLoads::AddChanged() {
    // Writes into onLinks for good, unlike FindAll, which adds the same loads to a copy.
    MechanismIntegration::AddChangingLoads(dynamics_, actions_, onLinks);
}
