/*
 * Moves rigid bodies as trees of links, one tree for each group that joints and springs tie
 * together. A step first makes sure that the trees match the model, then lets springs compute
 * their forces, solves the bounded forces over all trees and contacts at once, and only then
 * advances tree by tree. Bodies carry the index of their tree and of their link in it, and these
 * indices also show when the trees are out of date. For a step that may be undone, the gathered
 * forces have to be kept before it, since taking it back reads them by position in the list of
 * bodies.
 */
#include "Solvers/VEQDynMotionSolverImpSC.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "Driver/VEQDynSolver.h"
#include "Joint/VEQDynElasticJoint.h"
#include "Model/Forces/VEQDynSpringBase.h"
#include "Solvers/IslandTreeBuilder.h"
#include "Solvers/VEQDynIslandPartition.h"

namespace {

/// Holds the settings; the trees do the work.
class TreeSettings final : public VEQDynConstraintSolverSimulator {
public:
    void SetIsland(VEQDynMSSimuIsland*) override {}
    void SetTolerance(double tolerance) override { tolerance_ = tolerance; }
    double GetTolerance() const override { return tolerance_; }
    void SetMaxIterations(int iterations) override { maxIterations_ = iterations; }
    int GetMaxIterations() const override { return maxIterations_; }
    // Nothing is moved through this interface: `StepBodies` advances the trees itself and reads
    // only the Newmark parameters from here.
    int Advance(double) override { return notSupported; }

private:
    double tolerance_ = 0.001;
    int maxIterations_ = 250;
};

constexpr char noSolutionText[] =
    "The LCP solver cannot find a valid numerical solution the reason can be:\n"
    "              \t- A motor try to break a mecanism (user limit, mechanical limit), you should try to reduce the "
    "max "
    "force on the motor.\n"
    "              \t- The mechanical system is in a singular or asymptotic configuration, this model may be is not "
    "valid physicaly.\n"
    "              \t- A motor is opposite to a collision, you should try to reduce the max force on the motor or "
    "reduce "
    "the timestep.\n"
    "              \t- The number of iteration allowed is to small, try to increase it "
    "SetConvergenceMaxNumberIteration";

}  // namespace

VEQDynMotionSolverImpSC::VEQDynMotionSolverImpSC(VEQDynSolver& solver)
    : VEQDynMotionSolverImp(solver, std::make_unique<TreeSettings>()),
      functions_(VEQDynRef<VEQDynFunctionFactory>::Adopt(new (solver.GetMemAllocator())
                                                             VEQDynFunctionFactory(solver.GetMemAllocator(), solver))) {
}

VEQDynMotionSolverImpSC::~VEQDynMotionSolverImpSC() {
    // The trees were built on the functions of this factory, so they go before its cache is
    // cleared.
    trees_.clear();
    functions_->ClearCache();
}

/// A body without mass can be moved by what hangs on it; at the end of a branch its motion is anybody's guess.
void VEQDynMotionSolverImpSC::CheckInertias() const {
    const auto hasInertia = [](const VEQDynPhysical& body) {
        const VEQDynInertia* inertia = body.GetInertia();
        // A body without inertia passes only if it has no public object either; one that the host
        // can see counts as lacking inertia.
        if (!inertia) return !body.GetPublicObject();  // made by a joint
        const VEQTYV3Vector& moments = inertia->GetPrincipalMoments();
        return inertia->GetMass() > 0.0 && moments.x > 0.0 && moments.y > 0.0 && moments.z > 0.0;
    };
    for (const auto& tree : trees_) {
        const auto& links = tree->GetEquations().GetParts().links;
        bool isPositive = true, isSafe = true;
        for (std::size_t i = 0; i < links.size(); ++i) {
            if (hasInertia(*links[i].body)) continue;
            isPositive = false;
            // A link without inertia is tolerable as long as another link names it as parent. In a
            // chain 0-1-2, a massless link 1 brings only the warning, because link 2 hangs on it;
            // a massless link 2 brings the error as well.
            isSafe &= std::any_of(links.begin(), links.end(),
                                  [&](const auto& link) { return link.parent == static_cast<int>(i); });
        }
        if (!isPositive)
            solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_INERTIA,
                                "Inertia null or less than 0");
        if (!isSafe) {
            solver_.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_INVALID_INERTIA,
                                "Invalid inertia, solve is not safe");
        }
    }
}

/// Mechanisms that have not changed keep their equations.
void VEQDynMotionSolverImpSC::BuildTrees() {
    const VEQTYV3Vector gravity = world_ ? world_->GetGravity() : VEQTYV3Vector();
    // `exchange` returns the former gravity while storing the new one, so this compares old with
    // new. Trees are built with gravity, so another one means that none of them can be kept.
    const bool isSameWorld = std::exchange(gravity_, gravity) == gravity;
    auto formerTrees = std::exchange(trees_, {});
    // Points at the entries of `formerTrees`, which must therefore neither grow nor be cleared
    // until the last group has been looked up.
    std::unordered_map<const VEQDynPhysical*, std::unique_ptr<VEQDynRRTree>*> treeOfBody;  // by its first one
    for (auto& tree : formerTrees)
        treeOfBody[tree->GetEquations().GetParts().links.front().body] = &tree;
    VEQDynIslandPartition partition;
    for (VEQDynPhysical* body : physicals_) {
        // Whoever ends up in no tree keeps -1, which `Prepare` expects of fixed rigid bodies and
        // of no others.
        body->islandIndex = -1;
        if (body->GetObjectType() != eRigidBody) continue;
        body->IsFixed() ? partition.AddStaticObject(body) : partition.AddMovableObject(body);
    }
    for (const auto& joint : joints_) {
        partition.LinkObjects(joint.Get(), &joint->GetBodyA());
        partition.LinkObjects(joint.Get(), &joint->GetBodyB());
    }
    for (const auto& spring : springs_) {
        partition.LinkObjects(spring.Get(), &spring->GetBodyA());
        partition.LinkObjects(spring.Get(), &spring->GetBodyB());
    }
    for (const std::vector<VEQDynImplClass*>& group : partition.ComputeGroups()) {
        std::vector<VEQDynPhysical*> bodies;
        std::vector<VEQDynJoint*> joints;
        std::vector<VEQDynSpringBase*> springs;
        for (VEQDynImplClass* object : group) {
            if (object->IsJoint()) {
                joints.push_back(static_cast<VEQDynJoint*>(object));
            } else if (object->IsSpring()) {
                springs.push_back(static_cast<VEQDynSpringBase*>(object));
            } else {
                bodies.push_back(static_cast<VEQDynPhysical*>(object));
            }
        }
        TreeParts parts = BuildIslandTree(bodies, joints);
        parts.springs = std::move(springs);
        for (std::size_t i = 0; i < parts.links.size(); ++i) {
            // Links that are parts do not write indices to their body.
            if (parts.links[i].isPart) continue;
            // The tree is not in the list yet, so the present size is the index it is about to
            // get.
            parts.links[i].body->islandIndex = static_cast<int>(trees_.size());
            parts.links[i].body->solverIndex = static_cast<int>(i);
        }
        // Without links there is no first body to look up below, and such a group gets no tree.
        if (parts.links.empty()) continue;
        const auto former = treeOfBody.find(parts.links.front().body);
        // A former tree is kept only if gravity, parts and equations all still hold. Being found
        // by the same first body is not enough, since a joint may have been added further out.
        const bool isSame = isSameWorld && former != treeOfBody.end() &&
                            (*former->second)->GetEquations().GetParts() == parts &&
                            (*former->second)->GetEquations().IsUpToDate();
        trees_.push_back(isSame ? std::move(*former->second)
                                : std::make_unique<VEQDynRRTree>(*functions_, parts, gravity_));
    }
    // Trees that were not taken over go first, then the cache, in the same order as in the
    // destructor.
    formerTrees.clear();
    functions_->ClearCache();
    nbDof_ = 0;
    for (const auto& tree : trees_)
        nbDof_ += tree->GetEquations().GetNbVelocities();
    modified_ = false;
    if (!inertiaIgnored_) CheckInertias();
}

/// Whatever the host has done since the last step, its model holds. Only a change of gravity waits until something else
/// changes the model.
void VEQDynMotionSolverImpSC::Prepare() {
    const auto isUpToDate = [](const auto& tree) { return tree->GetEquations().IsUpToDate(); };
    const auto isKnown = [](const VEQDynPhysical* body) {
        // A movable rigid body must have a tree and a fixed one must not. If the host lets a fixed
        // body go, it is not fixed but its index is still -1, so the two sides differ and the
        // trees are rebuilt.
        return body->GetObjectType() != eRigidBody || body->IsFixed() == (body->islandIndex < 0);
    };
    if (modified_ || !std::ranges::all_of(physicals_, isKnown) || !std::ranges::all_of(trees_, isUpToDate))
        BuildTrees();
    // Kept trees need this as much as new ones: the host may have moved bodies without changing
    // the equations.
    for (const auto& tree : trees_)
        tree->ReadBodies();
}

int VEQDynMotionSolverImpSC::StepBodies() {
    Prepare();
    const bool usesMeanSpeed = GetIntegratorType() != TYVDyn_Symplectic_Euler &&
                               GetIntegratorType() != TYVDyn_ImplicitEuler && GetIntegratorType() != TYVDyn_BDF2Gear;
    for (const auto& spring : springs_) {
        // Comes before the trees begin their step and before the bounded forces are solved, both
        // of which follow in this order.
        spring->ComputeForces();
        if (VEQDynElasticJoint* joint = spring->GetElasticJoint()) joint->usesMeanSpeed = usesMeanSpeed;
    }
    for (const auto& tree : trees_)
        tree->BeginStep(GetIntegratorType(), GetStep());
    // Without a solution the host gets a message, but the trees are advanced all the same and the
    // status does not tell of it.
    if (!boundedForces_.Solve(trees_, joints_, springs_, currentContacts_, GetStep())) {
        solver_.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_LCP_CANNOT_FIND_A_SOLUTION,
                            noSolutionText);
    }
    int status = 0;
    for (const auto& tree : trees_) {
        if (!tree->IsActive()) continue;
        tree->GetIntegrator().newmarkBeta = simulator_->newmarkBeta;
        tree->GetIntegrator().newmarkGamma = simulator_->newmarkGamma;
        const int result = tree->Advance();
        if (result == -1) {
            solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_FAILED,
                                "ForwardDynamicsLagrangian errro in resolution ");
        }
        // One failure sticks, otherwise the highest result counts. Results 0, 2, -1, 1 give a
        // status of 0, 2, -1 and again -1; the trees after a failed one are still advanced.
        status = result == -1 || status == -1 ? -1 : std::max(status, result);
    }
    return status;
}

void VEQDynMotionSolverImpSC::FinishStep() {
    for (const auto& spring : springs_)
        spring->AddElasticForces();
    // Runs from the end, so that taking a joint out of the list does not shift those still to be
    // looked at.
    for (std::size_t i = joints_.size(); i-- > 0;) {
        if (joints_[i]->IsBroken()) RemoveJoint(*joints_[i], true);
    }
    for (VEQDynPhysical* body : physicals_)
        body->ResetForces();
    UpdateCollisionRules();
}

void VEQDynMotionSolverImpSC::KeepForces() {
    keptForces_.clear();
    for (const VEQDynPhysical* body : physicals_)
        keptForces_.push_back(body->GetGatheredForces());
}

void VEQDynMotionSolverImpSC::TakeBackStep() {
    for (const auto& tree : trees_)
        tree->TakeBack();
    // Matches forces to bodies by position: `KeepForces` must have run before the step, and no
    // body may have come or gone since.
    for (std::size_t i = 0; i < physicals_.size(); ++i)
        physicals_[i]->SetGatheredForces(keptForces_[i]);
    // Another trial starts without contacts, so they have to be handed over again.
    currentContacts_.clear();
}
