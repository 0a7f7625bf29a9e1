#include "Solvers/JointCoordinates/TreeSimulator.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Equations/FlexibleBody.h"
#include "Frame/HostMessages.h"
#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Solvers/Dae/IntegrationTrace.h"
#include "Solvers/Meetings/SunkBodies.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Solvers/VEQDynSolverConfig.h"
#include "Solvers/VEQDynVTSEngine.h"

TreeSimulator::TreeSimulator(VEQMemAllocator& allocator, MotionOwner& solver)
    : VEQDynConstraintSolverSimulator(solver.GetMotionSettings()),
      solver_(solver),
      choice_(solver),
      loose_(allocator, solver),
      boundedForces_(settings_) {}

bool TreeSimulator::FollowsMotion() const {
    return settings_.integratorType == TYVDyn_DASSL;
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

bool TreeSimulator::Advance(VEQDynMSSimuIsland& island, double step) {
    GatherTrees(island);
    if (trees_.empty() && !BoundedForces::HasForceLaws(island)) return loose_.Advance(island, step);
    const bool haveArrived = AdvanceAsChosen(island, step);
    ReportTroubles(&island);
    return haveArrived;
}

bool TreeSimulator::AdvanceAsChosen(VEQDynMSSimuIsland& island, double step) {
    for (VEQDynRRTree* tree : trees_) {
        if (tree->IsActive()) tree->FollowBodies();
    }
    StepTaker taker = choice_.Choose(island, trees_);
    for (VEQDynRRTree* tree : trees_) {
        if (taker != StepTaker::eImpulses) tree->CloseUp();
    }
    island.isFollowed = taker == StepTaker::eFollowed;
    if (island.isFollowed) {
        const bool haveArrived = FollowTrees(island, step);
        if (island.isFollowed) return haveArrived;
        taker = choice_.ChooseAfter(taker, island, trees_);
    }
    if (taker == StepTaker::eImpulses) return AdvanceInWorld(island, step);
    const auto isFlexible = [](const VEQDynPhysical* body) { return FlexibleBody::IsFlexible(*body); };
    if (std::ranges::any_of(island.GetBodies(), isFlexible))
        return AdvanceMechanisms(island, step, solver_.GetTimeLeftInSubstep());
    return AdvanceInBalance(island, step);
}

/// By the default mode. False: it does not know what holds them.
template <class Move>
bool TreeSimulator::MoveInWorld(VEQDynMSSimuIsland& island, const Move& move) {
    GatherTrees(island);
    if (!trees_.empty() && choice_.ChooseAfter(StepTaker::eFreeMotion, island, trees_) != StepTaker::eImpulses)
        return false;
    move();
    for (VEQDynRRTree* tree : trees_)
        tree->TakeOverPlaces();
    return true;
}

/// Where others push by a law of the host, they are meant to get into each other. Who follows the motion meets them
/// just in time. What bends would do so to get out, and spring back.
bool TreeSimulator::MayGetApart(const VEQDynMSSimuIsland& island) {
    std::erase_if(trees_, [](const VEQDynRRTree* tree) { return !tree->IsActive() || tree->HasModes(); });
    return !FollowsMotion() && !BoundedForces::HasForceLaws(island);
}

void TreeSimulator::GoBack(VEQDynMSSimuIsland& island, std::span<const WayBack> ways, double step) {
    if (MoveInWorld(island, [&] { loose_.GoBack(island, ways, step); }) || !MayGetApart(island)) return;
    for (VEQDynRRTree* tree : trees_) {
        const auto way = std::ranges::find(ways, tree, [](const WayBack& one) { return one.body->tree; });
        if (way != ways.end()) tree->GetStep().GoBackTo(way->time, !island.GetContacts().empty());
    }
}

void TreeSimulator::GetApart(VEQDynMSSimuIsland& island, std::span<const SunkPlace> places, const LookAgain& lookAgain,
                             double step) {
    const auto moveInWorld = [&] { loose_.GetApart(island, places, lookAgain, step); };
    if (MoveInWorld(island, moveInWorld) || !MayGetApart(island)) return;
    const bool isLed = std::ranges::any_of(island.GetJoints(), &VEQDynJoint::IsDriven);
    const FirstMeeting first = island.GetContacts().empty() && !isLed ? FindFirstMeeting(places) : FirstMeeting();
    for (VEQDynRRTree* tree : trees_) {
        if (first.place >= 0) tree->GetStep().GoBackTo(1.0 - first.share, false);
    }
    boundedForces_.GetApart(island, trees_, places, lookAgain);
}

/// What cannot be followed at a reasonable price, as a slack chain that whips about, is back where it was then, and
/// takes the step the ordinary way.
bool TreeSimulator::FollowTrees(VEQDynMSSimuIsland& island, double step) {
    std::vector<VEQDynPhysical::Motion> starts;
    if (FollowsMotion())
        std::ranges::transform(island.GetBodies(), std::back_inserter(starts), &VEQDynPhysical::GetMotion);
    BeginSteps(TYVDyn_DASSL, step, solver_.GetTimeLeftInSubstep());
    BoundedForces::Follow(island);
    const bool haveArrived = AdvanceTrees();
    if (haveArrived || !FollowsMotion()) return haveArrived;
    // What knows no bounds has no other way.
    const auto isLost = [](const TreeStep* begun) {
        const TYVDynDAEFlagEnum flag = begun->GetTree().GetExactIntegration().GetFlag();
        return flag < 0 && flag != TYVDynDAEFlagTOO_MUCH_WORK && flag != TYVDynDAEFlagERR_FAIL &&
               flag != TYVDynDAEFlagCONV_FAIL;
    };
    if (std::ranges::any_of(steps_, isLost)) return haveArrived;
    island.isFollowed = false;
    troubles_ = {};
    for (const TreeStep* begun : steps_) {
        begun->GetTree().TakeBack();
        begun->GetTree().GetStep().GetDrives().ForgetFollowed();
    }
    for (std::size_t i = 0; i < starts.size(); ++i)
        island.GetBodies()[i]->SetMotion(starts[i]);
    return haveArrived;
}

void TreeSimulator::BeginSteps(TYVDynIntegratorType method, double h, double timeLeft) {
    const double timePassed = solver_.GetTimeLeftInSubstep() - timeLeft;
    steps_.clear();
    for (VEQDynRRTree* tree : trees_) {
        if (!tree->IsActive()) continue;
        steps_.push_back(&tree->GetStep().Begin(method, h, timeLeft, timePassed));
        steps_.back()->mayGiveUp = StepChoice::IsPlain(*tree);
    }
}

/// Mechanisms go by the speeds of half a step before. What contacts bear has not fallen until now: it would lift off,
/// and its weight would be missing.
void TreeSimulator::LetGo(const VEQDynMSSimuIsland& island, double lag) {
    const std::span<VEQDynCollision* const> contacts = island.GetContacts();
    const auto measureParting = [](const VEQDynCollision& contact) {
        return Dot(contact.GetBodyPointVelocity(0) - contact.GetBodyPointVelocity(1), contact.GetContactInfo().normal);
    };
    std::vector<double> before;
    for (const VEQDynCollision* contact : contacts)
        before.push_back(measureParting(*contact));
    std::vector<VEQDynRRTree*> falling;
    std::ranges::copy_if(trees_, std::back_inserter(falling), [lag](VEQDynRRTree* tree) { return tree->LetGo(lag); });
    std::vector<VEQDynCollision*> bearing;
    std::vector<char> doBear(contacts.size());
    const auto isLifted = [&](std::size_t i) {
        return !doBear[i] && std::abs(before[i]) < measureParting(*contacts[i]) - before[i];
    };
    while (!falling.empty()) {
        const std::size_t nbBefore = bearing.size();
        for (std::size_t i = 0; i < contacts.size(); ++i) {
            if (!isLifted(i)) continue;
            doBear[i] = true;
            bearing.push_back(contacts[i]);
        }
        if (bearing.size() == nbBefore) return;
        for (VEQDynRRTree* tree : falling)
            tree->StayBorne(lag, bearing, nbBefore);
    }
}

bool TreeSimulator::AdvanceInWorld(VEQDynMSSimuIsland& island, double h) {
    StepChoice::TieSprings(island, trees_, h);
    const double lag = island.GetContacts().empty() ? 0.0 : 0.5 * h;
    LetGo(island, lag);
    for (VEQDynCollision* contact : island.GetContacts())
        contact->MeasureSliding();
    const bool haveArrived = loose_.Advance(island, h);
    for (VEQDynRRTree* tree : trees_)
        tree->TakeOverStep(h, lag);
    if (!island.HasJoints()) return haveArrived;
    loose_.GetMechanisms().ForEachPush([](const VEQDynConstraint& relation, const std::array<VEQDynWrench, 2>& loads) {
        const VEQDynElasticJoint* spring =
            relation.IsJoint() ? static_cast<const VEQDynJoint&>(relation).AsElastic() : nullptr;
        for (const int side : {0, 1}) {
            const VEQDynPhysical* body = GetBody(relation, side);
            if (!body || !body->tree) continue;
            // The mechanism asks its own springs again.
            const auto& springs = body->tree->GetEquations().GetParts().springs;
            if (spring && std::ranges::find(springs, &spring->GetElement()) != springs.end()) continue;
            body->tree->GetStep().GetLoads().NotePush(body->link, nullptr, loads[side]);
        }
    });
    loose_.GetMechanisms().ForEachHold(
        [this](const VEQDynConstraint& relation, const std::array<VEQDynWrench, 2>& loads) {
            const VEQDynPhysical *a = GetBody(relation, 0), *b = GetBody(relation, 1);
            VEQDynRRTree *ofA = a ? a->tree : nullptr, *ofB = b ? b->tree : nullptr, *tree = ofA ? ofA : ofB;
            if (!tree || (ofA && ofB && ofA != ofB)) return;
            tree->GetDynamics().SetState(tree->GetState());
            forces_.assign(tree->GetEquations().GetNbVelocities(), 0.0);
            tree->AddLoads(relation, loads, forces_);
            tree->GetStep().GetDrives().NoteHold(forces_);
        });
    return haveArrived;
}

bool TreeSimulator::AdvanceInBalance(VEQDynMSSimuIsland& island, double step) {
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
    const bool mayGoInWorld = choice_.ChooseAfter(StepTaker::eFreeMotion, island, trees_) == StepTaker::eImpulses,
               isTouched = !island.GetContacts().empty();
    others.mayGoBack = mayGoInWorld;
    for (VEQDynRRTree* tree : trees_) {
        if (mayGoInWorld && (isTouched || tree->GetDynamics().IsNearlyStraight())) tree->GetIntegrator().GiveUpEarly();
    }
    bool haveArrived = true;
    double timeLeft = solver_.GetTimeLeftInSubstep();
    const auto advance = [&](double h) {
        haveArrived &= AdvanceMechanisms(island, h, timeLeft);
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
        troubles_ = {};
        haveArrived = true;
        island.hasSolution = true;
        island.endAtStop = HUGE_VAL;
    };
    const bool areSlowed = balance_.Keep(island, others, step, advance, takeBack);
    for (std::size_t i = 0; i < beginnings.size(); ++i)
        trees_[i]->EndParts(beginnings[i], step);
    for (VEQDynRRTree* tree : trees_) {
        if (areSlowed && tree->IsActive()) tree->FollowSpeeds();
    }
    if (!mayGoInWorld || haveArrived) return haveArrived;
    const Troubles troubles = troubles_;
    const auto goBack = [&] {
        takeBack();
        balance_.GoBack(step);  // the bodies stand exactly where they have begun
    };
    goBack();
    haveArrived = AdvanceInWorld(island, step);
    if (!haveArrived) troubles_ = troubles;
    if (std::ranges::all_of(trees_, [](const auto* tree) { return tree->GetState().IsSound(); })) return haveArrived;
    goBack();  // it is thrown beyond all bounds, and so is what contacts have found
    for (VEQDynCollision* contact : island.GetContacts())
        contact->ForgetForces();
    if (isTouched) return AdvanceMechanisms(island, step, timeLeft);  // whoever touches it goes on
    for (VEQDynRRTree* tree : trees_) {
        tree->GetStep().GetLoads().ForgetPushes();
        tree->Rest(step);
    }
    troubles_ = troubles;
    return false;
}

bool TreeSimulator::AdvanceMechanisms(VEQDynMSSimuIsland& island, double h, double timeLeft) {
    const bool areAlone = island.GetContacts().empty() && island.GetJoints().empty();
    BeginSteps(choice_.GetMethodOfSteps(areAlone), h, timeLeft);
    const BoundedImpulses::Outcome outcome = boundedForces_.Solve(island, steps_, h);
    island.hasSolution &= outcome <= BoundedImpulses::eApproximate;
    island.NoteEndAtStop(solver_.GetTimeLeftInSubstep() - timeLeft + boundedForces_.FindEndOfThrow(h));
    troubles_.outcomes[IsHarmless(outcome, h) ? BoundedImpulses::eSettled : outcome] = true;
    const bool haveArrived = AdvanceTrees();
    island.hasSolution &=
        std::ranges::none_of(trees_, [](VEQDynRRTree* tree) { return tree->GetIntegrator().IsExhausted(); });
    boundedForces_.TellRebounds(balance_);
    boundedForces_.TellWork(balance_);
    for (const TreeStep* step : steps_)
        balance_.AskForParts(step->CountWantedParts());
    boundedForces_.ReturnToStops(steps_);
    return haveArrived;
}

bool TreeSimulator::Advance(VEQDynRRTree& tree, double step) {
    trees_ = {&tree};
    steps_ = {&tree.GetStep().Begin(choice_.GetMethod(), step, solver_.GetTimeLeftInSubstep())};
    const bool hasArrived = AdvanceTrees();
    ReportTroubles(nullptr);
    return hasArrived;
}

bool TreeSimulator::AdvanceTrees() {
    bool haveArrived = true;
    for (TreeStep* step : steps_) {
        VEQDynRRTree& tree = step->GetTree();
        tree.GetIntegrator().newmarkBeta = settings_.newmarkBeta;
        tree.GetIntegrator().newmarkGamma = settings_.newmarkGamma;
        tree.GetIntegrator().tolerance = GetTolerance(tree);
        if (step->GetMethod() == TYVDyn_DASSL) tree.GetExactIntegration().Configure(solver_, GetLongestStep());
        const bool hasFailed = !step->Advance();
        if (hasFailed) troubles_.failed.push_back(&tree);
        ReportSingularity(tree);
        haveArrived &= !hasFailed;
    }
    return haveArrived;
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
