#include "Solvers/JointCoordinates/TreeSimulator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "Equations/FlexibleBody.h"
#include "Frame/HostMessages.h"
#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/VEQDynWorld.h"
#include "Solvers/Dae/IntegrationTrace.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Solvers/VEQDynSolverConfig.h"
#include "Solvers/VEQDynVTSEngine.h"

namespace {

/// A soft body weighs on the joint's body A, like a contact that answers to how that moves.
bool IsSoftLoad(const VEQDynJoint* joint) {
    return joint->GetConstraintKind() == VEQDynConstraint::eContactKind;
}

/// The host takes a body of a mechanism to a place.
bool IsLeading(const VEQDynJoint* joint) {
    return joint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind && joint->GetBodyA().tree;
}

bool IsPlainJoint(const VEQDynJoint* joint) {
    return (!joint->isGrip || IsSoftLoad(joint) || IsLeading(joint)) && !joint->IsDecomposed() &&
           !joint->HasActiveForces() && !joint->GetFreedom().IsGuided();
}

}  // namespace

TreeSimulator::TreeSimulator(VEQMemAllocator& allocator, MotionOwner& solver)
    : VEQDynConstraintSolverSimulator(solver.GetMotionSettings()),
      solver_(solver),
      loose_(allocator, solver),
      boundedForces_(settings_) {}

bool TreeSimulator::FollowsMotion() const {
    return settings_.integratorType == TYVDyn_DASSL;
}

/// Those of the island. The others take their steps as by any other integrator.
bool TreeSimulator::FollowsTrees() const {
    return FollowsMotion() && std::ranges::all_of(trees_, &VEQDynRRTree::mayBeFollowed);
}

/// By Euler's methods whatever falls arrives too fast or too slow for its height. Force laws give back just the energy
/// that it brings, so it would climb with every bounce, or lose height.
TYVDynIntegratorType TreeSimulator::GetMethod(const MotionOwner& solver) {
    const TYVDynIntegratorType type = solver.GetMotionSettings().integratorType;
    const bool isFirstOrder = type == TYVDyn_Euler || type == TYVDyn_Symplectic_Euler;
    return isFirstOrder && solver.MeetsContacts() ? TYVDyn_MidPoint : type;
}

bool TreeSimulator::AsksHost(const VEQDynMSSimuIsland& island) const {
    const auto asks = [](const VEQDynPhysical* body) { return body->tree && body->tree->GetEquations().HasFormulas(); };
    const bool isWatched = FollowsMotion() && (solver_.ShowsInnerSteps() || IntegrationTrace::IsOn());
    return isWatched || VEQDynConstraintSolverSimulator::AsksHost(island) ||
           std::ranges::any_of(island.GetBodies(), asks);
}

void TreeSimulator::GatherTrees(const VEQDynMSSimuIsland& island) {
    trees_.clear();
    for (const VEQDynPhysical* body : island.GetBodies()) {
        if (body->tree && std::ranges::find(trees_, body->tree) == trees_.end()) trees_.push_back(body->tree);
    }
}

int TreeSimulator::Advance(VEQDynMSSimuIsland& island, double step) {
    GatherTrees(island);
    if (trees_.empty() && !BoundedForces::HasForceLaws(island)) return loose_.Advance(island, step);
    for (VEQDynRRTree* tree : trees_) {
        if (tree->IsActive()) tree->FollowBodies();
    }
    if (CanFollow(island)) {
        const int status = FollowTrees(island, step);
        if (island.isFollowed) return status;
        if (HasPlainMechanisms(island)) {
            TieSprings(island, step);
            return AdvanceInWorld(island, step);
        }
    }
    island.isFollowed = false;
    if (IsBetterInWorld(island) && HasPlainMechanisms(island)) return AdvanceInWorld(island, step);
    const auto isFlexible = [](const VEQDynPhysical* body) { return FlexibleBody::IsFlexible(*body); };
    if (std::ranges::any_of(island.GetBodies(), isFlexible))
        return AdvanceMechanisms(island, step, solver_.GetTimeLeftInSubstep());
    return AdvanceInBalance(island, step);
}

/// What cannot be followed at a reasonable price, as a slack chain that whips about, is back where it was then, and
/// takes the step the ordinary way.
int TreeSimulator::FollowTrees(VEQDynMSSimuIsland& island, double step) {
    std::vector<VEQDynPhysical::Motion> starts;
    if (FollowsMotion())
        std::ranges::transform(island.GetBodies(), std::back_inserter(starts), &VEQDynPhysical::GetMotion);
    BeginSteps(TYVDyn_DASSL, step, solver_.GetTimeLeftInSubstep());
    BoundedForces::Follow(island);
    const int status = AdvanceTrees(!FollowsMotion());
    if (status != -1 || !FollowsMotion()) return status;
    // What knows no bounds has no other way.
    const auto isLost = [](const TreeStep* begun) {
        const TYVDynDAEFlagEnum flag = begun->GetTree().GetExactIntegration().GetFlag();
        return flag < 0 && flag != TYVDynDAEFlagTOO_MUCH_WORK && flag != TYVDynDAEFlagERR_FAIL &&
               flag != TYVDynDAEFlagCONV_FAIL;
    };
    if (std::ranges::any_of(steps_, isLost)) {
        for (const TreeStep* begun : steps_) {
            VEQDynRRTree& tree = begun->GetTree();
            if (tree.GetExactIntegration().GetFlag() < 0 && !std::exchange(tree.hasFailed, true)) ReportFailure(tree);
        }
        return status;
    }
    island.isFollowed = false;
    for (const TreeStep* begun : steps_) {
        begun->GetTree().TakeBack();
        begun->GetTree().GetStep().GetDrives().ForgetFollowed();
    }
    for (std::size_t i = 0; i < starts.size(); ++i)
        island.GetBodies()[i]->SetMotion(starts[i]);
    return status;
}

/// Whether the step can follow exactly all that acts. So it has to, whichever the method, where motors, stops or
/// friction act on what vibrates: forces that are constant in a step would swing flexible bodies up.
bool TreeSimulator::CanFollow(const VEQDynMSSimuIsland& island) const {
    if (!island.GetContacts().empty()) return false;
    const bool followsMotion = FollowsTrees();
    if (!followsMotion && std::ranges::none_of(trees_, &VEQDynRRTree::HasModes)) return false;
    bool hasDrives = false;
    const bool canFollow = BoundedForces::Follow(island);
    for (VEQDynRRTree* tree : trees_) {
        TreeDrives& drives = tree->GetStep().GetDrives();
        hasDrives |= !drives.GetFollowed().empty();
        drives.ForgetFollowed();
    }
    return canFollow && (hasDrives || followsMotion);
}

void TreeSimulator::BeginSteps(TYVDynIntegratorType method, double h, double timeLeft) {
    const double timePassed = solver_.GetTimeLeftInSubstep() - timeLeft;
    steps_.clear();
    for (VEQDynRRTree* tree : trees_) {
        if (!tree->IsActive()) continue;
        steps_.push_back(&tree->GetStep().Begin(method, h, timeLeft, timePassed));
        steps_.back()->mayGiveUp = IsPlain(*tree);
    }
}

/// Where joints or what touches them hold light links hard, beams are too stiff, or soft bodies push. Springs in the
/// equations are followed better there.
bool TreeSimulator::IsBetterInWorld(const VEQDynMSSimuIsland& island) const {
    if (FollowsTrees()) return false;
    const auto hasSprings = [](const VEQDynRRTree* tree) {
        return tree->followsSprings && !tree->GetEquations().GetParts().springs.empty();
    };
    if (std::ranges::any_of(trees_, hasSprings)) return false;
    constexpr double far = 0.2;  // radians in a step from which on no load acts throughout it as at its beginning
    const double h = solver_.GetWholeStep();
    const auto turnsFar = [&](const VEQDynRRTree* tree) {
        return tree->GetState().MeasureTurn(h, tree->GetState()) > far;
    };
    return std::ranges::any_of(island.GetJoints(), IsSoftLoad) || std::ranges::any_of(island.GetJoints(), IsLeading) ||
           std::ranges::any_of(trees_, &VEQDynRRTree::IsPushed) ||
           std::ranges::any_of(trees_, &VEQDynRRTree::IsStretched) ||
           !std::ranges::all_of(trees_, &VEQDynRRTree::followsSprings) || MayCutIn(island, h) || MayQuiver(island, h) ||
           (!island.GetContacts().empty() && std::ranges::any_of(trees_, turnsFar));
}

/// Whether a link between a load and what it touches, as of a rope over an edge or of a bridge, would cut into that by
/// a quarter of its thickness in the step if the two did not balance.
bool TreeSimulator::MayCutIn(const VEQDynMSSimuIsland& island, double h) {
    double load = 0.0;
    for (const VEQDynPhysical* body : island.GetBodies()) {
        if (body->GetWorld()) load += body->GetMass() * body->GetWorld()->GetGravity().Norm();
    }
    return std::ranges::any_of(island.GetContacts(), [&](const VEQDynCollision* contact) {
        const double force = std::max(load, contact->GetRowMultipliers()[0]);  // of the last step
        return std::ranges::any_of(std::array{0, 1}, [&](int side) {
            const VEQDynPhysical* body = GetBody(*contact, side);
            return body && body->tree && !body->constraints.empty() &&
                   h * h * force * body->GetState().inverseMass > 0.5 * body->GetHalfThickness();
        });
    });
}

/// Whether joints hold links so taut that these swing to and fro within a step, as the short rods of a rope bridge.
/// Whether it could be followed would depend on rounding.
bool TreeSimulator::MayQuiver(const VEQDynMSSimuIsland& island, double h) {
    constexpr double wholeSwing = 2.0 * std::numbers::pi;
    return std::ranges::any_of(island.GetBodies(), [=](const VEQDynPhysical* body) {
        return body->tree && h * h * body->tautness.stiffness > wholeSwing * wholeSwing;
    });
}

bool TreeSimulator::IsPlain(const VEQDynRRTree& tree) {
    const TreeParts& parts = tree.GetEquations().GetParts();
    const auto isPlain = [](const auto& part) { return !part.joint || IsPlainJoint(part.joint); };
    return !tree.HasModes() && !tree.GetEquations().HasFormulas() && parts.relations.empty() &&
           std::ranges::all_of(parts.links, isPlain) && std::ranges::all_of(parts.loops, isPlain) &&
           std::ranges::none_of(parts.links, &TreeParts::Link::isInner);
}

/// Of rigid bodies and joints alone, and springs that are solved with these, which the default mode knows as well.
bool TreeSimulator::HasPlainMechanisms(const VEQDynMSSimuIsland& island) const {
    const auto isPlainTree = [](const VEQDynRRTree* tree) {
        const TreeParts& parts = tree->GetEquations().GetParts();
        return tree->IsActive() && IsPlain(*tree) &&
               std::ranges::none_of(parts.links, [](const auto& link) { return link.body->IsOutsideWorld(); });
    };
    return std::ranges::all_of(island.GetJoints(), IsPlainJoint) && std::ranges::all_of(trees_, isPlainTree) &&
           !BoundedForces::HasForceLaws(island);
}

/// Forces that act throughout a step as they do at its beginning would take light links through what they touch, and
/// drive what whips about on stiff beams. In the default mode contacts push while the joints close, and beams go on as
/// they have swung, so the mechanism takes this step there.
int TreeSimulator::AdvanceInWorld(VEQDynMSSimuIsland& island, double h) {
    const int status = loose_.Advance(island, h);
    for (VEQDynRRTree* tree : trees_)
        tree->TakeOverStep(h);
    if (!island.HasJoints()) return status;
    loose_.GetMechanisms().ForEachPush([](const VEQDynConstraint& relation, const std::array<VEQDynWrench, 2>& loads) {
        const auto* spring = dynamic_cast<const VEQDynElasticJoint*>(&relation);
        for (const int side : {0, 1}) {
            const VEQDynPhysical* body = GetBody(relation, side);
            if (!body || !body->tree) continue;
            // The mechanism asks its own springs again.
            const auto& springs = body->tree->GetEquations().GetParts().springs;
            if (spring && std::ranges::find(springs, &spring->GetElement()) != springs.end()) continue;
            body->tree->GetStep().GetLoads().NotePush(body->link, nullptr, loads[side]);
        }
    });
    return status;
}

/// The equations have been to follow them.
void TreeSimulator::TieSprings(VEQDynMSSimuIsland& island, double h) {
    for (const VEQDynRRTree* tree : trees_) {
        for (VEQDynSpringBase* spring : tree->GetEquations().GetParts().springs) {
            if (spring->IsElastic()) continue;
            spring->SetElastic(true);
            VEQDynElasticJoint* joint = spring->GetElasticJoint();
            if (!joint) continue;
            island.AddConstraint(joint);
            spring->BeginStep(h);
            joint->LookBack(false, h);
            for (const VEQDynForce* end : {&spring->GetForceA(), &spring->GetForceB()}) {
                VEQDynPhysical& body = *end->GetPhysical();
                if (body.tree != tree) continue;
                body.constraints.push_back(joint);
                ++body.nbContacts;
                body.ComputeResultantForce(h);
            }
        }
    }
}

int TreeSimulator::AdvanceInBalance(VEQDynMSSimuIsland& island, double step) {
    EnergyBalance::Others others;
    for (const VEQDynRRTree* tree : trees_) {
        const TreeParts& parts = tree->GetEquations().GetParts();
        others.hasFormulas |= tree->GetEquations().FollowFormulas();
        others.springs.insert(others.springs.end(), parts.springs.begin(), parts.springs.end());
        for (const TreeParts::Link& link : parts.links) {
            if (!link.isPart && link.body->IsOutsideWorld()) others.bodies.push_back(link.body);
        }
    }
    // What stays where it is has no beginning to go back to.
    std::erase_if(trees_, [](const VEQDynRRTree* tree) { return !tree->IsActive(); });
    const bool mayGoInWorld = !FollowsTrees() && HasPlainMechanisms(island), isTouched = !island.GetContacts().empty();
    others.mayGoBack = mayGoInWorld;
    for (VEQDynRRTree* tree : trees_) {
        if (mayGoInWorld && (isTouched || tree->GetDynamics().IsNearlyStraight())) tree->GetIntegrator().GiveUpEarly();
    }
    int status = 0;
    double timeLeft = solver_.GetTimeLeftInSubstep();
    const auto advance = [&](double h) {
        status = GetGraver(status, AdvanceMechanisms(island, h, timeLeft));
        timeLeft -= h;
    };
    std::vector<VEQDynRRTree::Beginning> beginnings;
    const auto takeBack = [&] {
        for (std::size_t i = 0; i < trees_.size(); ++i) {
            if (i == beginnings.size()) beginnings.push_back(trees_[i]->GetBeginning());
            trees_[i]->SetBeginning(beginnings[i]);
            trees_[i]->TakeBack();
        }
        timeLeft = solver_.GetTimeLeftInSubstep();
        status = 0;
        island.hasSolution = true;
    };
    const bool areSlowed = balance_.Keep(island, others, step, advance, takeBack);
    for (std::size_t i = 0; i < beginnings.size(); ++i)
        trees_[i]->EndParts(beginnings[i], step);
    for (VEQDynRRTree* tree : trees_) {
        if (areSlowed && tree->IsActive()) tree->FollowSpeeds();
    }
    if (!mayGoInWorld || status != -1) return status;
    // Links that whip about too fast to be followed, as of a taut rope under a heavy load, would stand still for good.
    const auto goBack = [&] {
        takeBack();
        balance_.GoBack(step);  // the bodies stand exactly where they have begun
    };
    goBack();
    TieSprings(island, step);
    status = AdvanceInWorld(island, step);
    if (std::ranges::all_of(trees_, [](const auto* tree) { return tree->GetState().IsSound(); })) return status;
    goBack();  // it is thrown beyond all bounds, and so is what contacts have found
    for (VEQDynCollision* contact : island.GetContacts())
        std::fill_n(contact->GetRowMultipliers(), 3, 0.0);
    if (isTouched) return AdvanceMechanisms(island, step, timeLeft);  // whoever touches it goes on
    for (VEQDynRRTree* tree : trees_) {
        tree->GetStep().GetLoads().ForgetPushes();
        tree->Rest(step);
    }
    return -1;
}

/// What has bounds and cannot be followed to a tolerance, as contacts, takes ordinary steps.
int TreeSimulator::AdvanceMechanisms(VEQDynMSSimuIsland& island, double h, double timeLeft) {
    // What is found for a whole step is made for who goes by his mean speed.
    const TYVDynIntegratorType method = FollowsMotion() ? TYVDyn_DOPRI45 : GetMethod(solver_);
    const bool isAlone = island.GetContacts().empty() && island.GetJoints().empty();
    BeginSteps(!isAlone && VEQDynTimeIntegrator::UsesEndSpeed(method) ? TYVDyn_DOPRI45 : method, h, timeLeft);
    const BoundedImpulses::Outcome outcome = boundedForces_.Solve(island, steps_, h);
    island.hasSolution &= outcome <= BoundedImpulses::eApproximate;
    Report(outcome, island);
    const int status = AdvanceTrees();
    island.hasSolution &=
        std::ranges::none_of(trees_, [](VEQDynRRTree* tree) { return tree->GetIntegrator().IsExhausted(); });
    boundedForces_.TellRebounds(balance_);
    boundedForces_.TellWork(balance_);
    for (const TreeStep* step : steps_)
        balance_.AskForParts(step->CountWantedParts());
    boundedForces_.ReturnToStops(steps_);
    return status;
}

int TreeSimulator::Advance(VEQDynRRTree& tree, double step) {
    steps_ = {&tree.GetStep().Begin(GetMethod(solver_), step, solver_.GetTimeLeftInSubstep())};
    return AdvanceTrees();
}

int TreeSimulator::AdvanceTrees(bool isLastWay) {
    int status = 0;
    for (TreeStep* step : steps_) {
        VEQDynRRTree& tree = step->GetTree();
        tree.GetIntegrator().newmarkBeta = settings_.newmarkBeta;
        tree.GetIntegrator().newmarkGamma = settings_.newmarkGamma;
        tree.GetIntegrator().tolerance = GetTolerance(tree);
        if (step->GetMethod() == TYVDyn_DASSL) tree.GetExactIntegration().Configure(solver_, GetLongestStep());
        const int result = step->Advance();
        const bool hasFailed = result == -1;
        if ((isLastWay || !hasFailed) && !std::exchange(tree.hasFailed, hasFailed) && hasFailed) ReportFailure(tree);
        ReportSingularity(tree);
        status = GetGraver(status, result);
    }
    return status;
}

/// Of a position in a step. Only who chooses the method that keeps to it may ask for less, never for more.
double TreeSimulator::GetTolerance(const VEQDynRRTree& tree) const {
    static const double usual = VEQDynTimeIntegrator().tolerance;
    constexpr double finest = 1e-14;
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    if (settings_.integratorType != TYVDyn_DOPRI45 || !configuration || configuration->linearTolerance == 0.0)
        return usual;
    return std::clamp(configuration->linearTolerance / tree.GetEquations().GetReach(), finest, usual);
}

/// As the host has set it for one or the other.
double TreeSimulator::GetLongestStep() const {
    const VEQDynVTSEngine& engine = solver_.GetVariableStep();
    const VEQDynSolverConfig* configuration = solver_.GetConfiguration();
    return std::min(engine.GetMinimum() < engine.GetMaximum() ? engine.GetMaximum() : HUGE_VAL,
                    configuration ? configuration->GetLongestStep() : VEQDynSolverConfig::usualLongestStep);
}

void TreeSimulator::Rebound(const VEQDynMSSimuIsland& island, double leastSpeed) {
    GatherTrees(island);
    steps_.clear();
    for (VEQDynRRTree* tree : trees_) {
        if (tree->IsActive()) steps_.push_back(&tree->GetStep().Begin());
    }
    boundedForces_.Rebound(island, steps_, leastSpeed, solver_.GetOutputTimeStep());
}
