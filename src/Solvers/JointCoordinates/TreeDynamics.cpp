#include "Solvers/JointCoordinates/TreeDynamics.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Equations/RigidLinks.h"
#include "Numerics/NumberLists.h"
#include "Solvers/BodyValues.h"
#include "Solvers/Mechanisms/Tension.h"

namespace {

/// What is left of a row that follows from the others, as a share: far above rounding, far below what a mechanism shows
/// that passes a singular position in steps.
constexpr double leastNews = 1e-9;

}  // namespace

/// Of rigid links, whatever belongs to their positions.
struct TreeDynamics::KeptPlace {
    std::vector<double> positions, rates, forces;
    RigidLinks::State links;
    Fours tree;
    bool isHere = false;  // the links have not left it yet
};

TreeDynamics::TreeDynamics(const TreeEquations& equations) : equations_(equations) {
    if (RigidLinks::CanDescribe(equations)) rigidLinks_ = std::make_unique<RigidLinks>(equations);
    rigidForces_.resize(equations.biasForces.size());
    VEQDynFunctionFactory::Functions roots;
    const auto read = [&](const auto& function) {
        if (!rigidLinks_) roots.Append(function);
        return &function->GetResult();
    };
    for (std::size_t i = 0; i < rigidForces_.size(); ++i)
        biasForces_.push_back(rigidLinks_ ? &rigidForces_[i] : read(equations.biasForces[i]));
    for (const TreeEquations::Link& link : equations.GetLinks()) {
        placements_.push_back(rigidLinks_ ? &rigidLinks_->GetPlacement(placements_.size()) : read(link.inWorld));
        int dof = axes_.size();
        const bool isInner = equations.GetParts().links[placements_.size() - 1].isInner;
        for (const JointStep step : link.kind.steps) {
            if (step == JointStep::eOffSkin) placeDofs_.insert(placeDofs_.end(), {dof, dof + 1});
            if (isInner && IsTurn(step)) placeDofs_.push_back(dof);
            dof += GetNbVelocities(step);
        }
        for (const SpatialPtr& axis : link.motion.axes)
            axes_.push_back(read(axis));
        reaches_.resize(axes_.size(), 1.0);
        auto reach = reaches_.begin() + link.firstVelocity;
        for (const JointStep step : link.kind.steps)
            reach = std::fill_n(reach, GetNbVelocities(step), IsTurn(step) ? equations.GetReach() : 1.0);
    }
    inertias_.resize(placements_.size());
    pushes_.resize(placements_.size());
    for (const TreeEquations::Row& row : equations.GetRows()) {
        const int number = errors_.size();
        errors_.push_back(read(row.position));
        rowBiases_.push_back(read(row.bias));
        for (const auto& [dof, derivative] : row.jacobian)
            jacobian_.push_back({number, dof, read(derivative)});
    }
    for (std::size_t loop = 0; loop < equations.GetParts().loops.size(); ++loop) {
        for (const JointCondition& condition : equations.GetConditions(loop)) {
            isPoint_.push_back(condition.type == JointCondition::ePoint || condition.type == JointCondition::eGuided);
            if (condition.guide) guides_.push_back(condition.guide);
        }
    }
    multipliers_.resize(errors_.size());
    wanted_ = shares_ = multipliers_;
    aside_.resize(biasForces_.size());
    choice_.roles.assign(errors_.size(), eCounts);
    FindFlexibleLinks();
    AddLinks();
    list_ = VEQDynEvaluationList(roots);
}

TreeDynamics::~TreeDynamics() = default;

void TreeDynamics::AddLinks() {
    tree_.Clear();
    const auto& links = equations_.GetLinks();
    for (std::size_t i = 0; i < links.size(); ++i) {
        const int parent = equations_.GetParts().links[i].parent;
        const int nbSeen = carriers_[i] < 0 ? 0 : LinkTree::width + links[parent].nbModes;
        LinkTree::Link& link = tree_.Add(parent, LinkTree::width + links[i].nbModes, nbSeen, links[i].nbVelocities);
        link.firstMotion = links[i].firstVelocity;
        link.nbMotions = links[i].nbVelocities;
    }
    tree_.MakeRoom();
}

void TreeDynamics::KeepPlace() {
    if (!rigidLinks_) return;
    if (!kept_)
        kept_.reset(
            new KeptPlace{factorizedPositions_, rates_, rigidForces_, rigidLinks_->GetState(), tree_.GetValues()});
    kept_->isHere = true;
}

void TreeDynamics::ReturnToKeptPlace() {
    if (kept_ && !std::exchange(kept_->isHere, false)) ExchangePlaces();
}

/// Others keep pointers to the forces.
void TreeDynamics::ExchangePlaces() {
    factorizedPositions_.swap(kept_->positions);
    rates_.swap(kept_->rates);
    std::ranges::swap_ranges(rigidForces_, kept_->forces);
    rigidLinks_->Exchange(kept_->links);
    tree_.ExchangeValues(kept_->tree);
    reference_ = placements_[0]->GetVector();
}

/// Without inertia of their own, links do not feel what hangs on them.
void TreeDynamics::SetUnitInertia(const UnitInertia& unit) {
    unitInertia_ = unit;
    for (std::size_t i = 0; i < placements_.size(); ++i)
        tree_.GetLink(i).parent = IsInertiaIgnored() ? LinkTree::ground : equations_.GetParts().links[i].parent;
    factorizedPositions_.clear();
}

void TreeDynamics::TellEquations(const std::vector<double>& positions) {
    for (std::size_t i = 0; i < positions.size(); ++i)
        equations_.positions[i]->SetResult(positions[i]);
    for (std::size_t i = 0; i < rates_.size(); ++i)
        equations_.velocities[i]->SetResult(rates_[i]);
}

void TreeDynamics::SetState(const std::vector<double>& positions, const std::vector<double>& velocities) {
    const bool isElsewhere = positions != factorizedPositions_, isFaster = velocities != rates_;
    if (isElsewhere && kept_ && std::exchange(kept_->isHere, false)) ExchangePlaces();
    rates_ = velocities;
    if (IsInertiaIgnored()) std::ranges::fill(rates_, 0.0);
    TellEquations(positions);
    if (rigidLinks_) {
        if (isElsewhere) rigidLinks_->SetPositions(positions);
        if (isElsewhere || isFaster || rigidLinks_->AreLoadsNew())
            rigidLinks_->FindBiasForces(positions, rates_, rigidForces_);
    } else {
        equations_.FollowMotion();
        list_.Update();
    }
    if (!isElsewhere) return;
    factorizedPositions_ = positions;
    Weigh();
    if (errors_.empty()) return;
    if (HaveRowsChanged()) return ChooseRows();
    FactorizeRows();
}

void TreeDynamics::FindBodyMotions(const VEQDynRRDataForIntegrator& state,
                                   std::vector<TreeEquations::BodyMotion>& motions) {
    motions.resize(placements_.size());
    const bool areKnown = rigidLinks_ && state.positions == factorizedPositions_ && state.velocities == rates_;
    for (std::size_t i = 0; i < motions.size(); ++i) {
        if (areKnown) {
            motions[i] = {*placements_[i] * equations_.GetLinks()[i].frame.Inverse(), rigidLinks_->GetVelocity(i)};
        } else if (!equations_.GetParts().links[i].isPart) {
            motions[i] = equations_.GetBodyMotion(i);
        }
    }
}

VEQDynTwist TreeDynamics::GetVelocity(std::size_t link) const {
    return rigidLinks_ ? rigidLinks_->GetVelocity(link) : equations_.GetBodyMotion(link).velocity;
}

VEQDynTwist TreeDynamics::MeasureDrift(std::size_t number, const VEQTYV3Point& point) const {
    if (rigidLinks_) return rigidLinks_->MeasureDrift(number, point);
    const TreeEquations::Link& link = equations_.GetLinks()[number];
    const VEQTYVTransformation& frame = link.inWorld->GetCurrentResult();
    const VEQDynRRSpatialVector &v = link.velocity->GetCurrentResult(), &a = link.bias->GetCurrentResult();
    const VEQTYV3Vector arm = frame.Inverse() * point;
    const VEQTYV3Vector ofPoint = a.GetV() + Cross(a.GetW(), arm) + Cross(v.GetW(), v.GetV() + Cross(v.GetW(), arm));
    return {frame * ofPoint + equations_.GetGravity(), frame * a.GetW()};
}

/// On its way along a curve a point is held across other axes from time to time. Then other rows are redundant.
bool TreeDynamics::HaveRowsChanged() {
    if (guides_.empty()) return false;
    newComponents_.clear();
    for (const PointGuide* guide : guides_)
        newComponents_.push_back(guide->GetComponents());
    guidedComponents_.swap(newComponents_);
    return !newComponents_.empty() && guidedComponents_ != newComponents_;
}

void TreeDynamics::ChooseRows(bool isChanged) {
    if (errors_.empty()) return;
    const double leastOfModes = flexibleLinks_.empty() ? 0.0 : FindIdleRows();
    std::ranges::fill(choice_.roles, eCounts);
    choice_.course.Clear();
    WeighRows();
    // An open loop makes redundant rows independent by about as much as it is open.
    const double least = std::max({std::min(10.0 * GetLargestError(), 1e-4), leastOfModes, leastNews});
    ReadRows(least);
    const double leftOut = rows_.Choose(least * least, isChanged ? 0 : usualRank_,
                                        isChanged || isRounded_ ? mostMisfit * mostMisfit : 0.0);
    if (isChanged) isRounded_ = leftOut > leastNews * leastNews;
    usualRank_ = rows_.GetRank();
    for (std::size_t j = 0; j < choice_.roles.size(); ++j)
        choice_.roles[j] = rows_.Counts(j) ? eCounts : eIsRedundant;
    FactorizeRows();
}

void TreeDynamics::FactorizeRows() {
    ReadRows();
    rows_.Factorize(leastNews * leastNews);
}

/// How far the degree of freedom moves things in the unit of the row.
double TreeDynamics::GetReach(const Entry& entry) const {
    const bool isLength = entry.row < std::ssize(isPoint_) && isPoint_[entry.row];
    return isLength ? reaches_[entry.dof] : 1.0;
}

/// Whatever the unit of length is.
double TreeDynamics::MeasureEntry(const Entry& entry) const {
    return std::abs(*entry.value) / GetReach(entry);
}

/// A row that hardly anything could break is a short one, although its derivatives are all that it has.
void TreeDynamics::WeighRows() {
    weights_.assign(errors_.size(), 1.0);
    if (!flexibleLinks_.empty()) return;  // what a rate of a mode does has no size to compare with
    std::fill_n(weights_.begin(), isPoint_.size(), 0.0);
    for (const Entry& entry : jacobian_) {
        if (entry.row >= std::ssize(isPoint_)) continue;  // nor has that of a geared joint
        const double size = MeasureEntry(entry);
        weights_[entry.row] = std::min(std::max(weights_[entry.row], size), 1.0);
    }
}

TreeDynamics::Inertia TreeDynamics::Inertia::Make(double mass, const VEQTYV3Vector& center,
                                                  const VEQTYV3x3Matrix& aboutCenter) {
    const double square = mass * center.SquareNorm();
    return {mass, mass * center,
            aboutCenter + VEQTYV3x3Matrix::Diagonal(square, square, square) -
                VEQTYV3x3Matrix::OuterProduct(mass * center, center)};
}

/// Everything is written in world axes about one point: then a link simply goes along with its parent.
void TreeDynamics::Weigh() {
    if (placements_.empty()) return;
    reference_ = placements_[0]->GetVector();
    if (rigidLinks_) {
        rigidLinks_->WriteTo(tree_);
    } else {
        WriteMotions();
    }
    FindResistances(rigidLinks_ && !IsInertiaIgnored() ? rigidLinks_->GetMass() : WriteInertias());
    for (std::size_t i = inertias_.size(); i-- > 0;)
        tree_.Factorize(i, resistances_.data() + tree_.GetLink(i).firstMotion);
}

/// Returns how much all weigh.
double TreeDynamics::WriteInertias() {
    double mass = 0.0;
    for (std::size_t i = 0; i < inertias_.size(); ++i) {
        const VEQDynRRInertia& inertia = equations_.GetLinks()[i].inertia;
        const VEQTYV3x3Matrix& r = placements_[i]->GetMatrix();
        inertias_[i] = Inertia::Make(inertia.GetM(), r * inertia.GetCoG() + placements_[i]->GetVector() - reference_,
                                     r * inertia.GetI() * r.Transpose());
    }
    if (!flexibleLinks_.empty()) UpdateModes();
    if (IsInertiaIgnored()) IgnoreInertias();
    for (std::size_t i = 0; i < inertias_.size(); ++i) {
        const auto& [m, moment, inertia] = inertias_[i];
        const LinkTree::Link& link = tree_.GetLink(i);
        tree_.ResetInertia(link);
        tree_.SetInertia(link, {m, moment.x, moment.y, moment.z, inertia(0, 0), inertia(1, 1), inertia(2, 2),
                                inertia(0, 1), inertia(0, 2), inertia(1, 2)});
        mass += m;
    }
    for (const FlexibleLink& flexible : flexibleLinks_)
        WriteModalInertia(flexible);
    return mass;
}

/// What moves no mass gets little enough to follow what holds it without a force that one would notice. Where a plane
/// touches a surface along a whole line, such as that of a roller, no body moves with the place that stands for it. It
/// resists a little, or it would run away while the bodies turn. So does what stands at the tip of a cone, where a
/// force may turn it about at once.
void TreeDynamics::FindResistances(double mass) {
    if (mass == std::exchange(weighedMass_, mass)) return;
    constexpr double leastShare = 1e-9, shareOfPlaces = 1e-10;
    const double reach = equations_.GetReach();
    resistances_.resize(reaches_.size());
    for (std::size_t i = 0; i < reaches_.size(); ++i)
        resistances_[i].least = (mass > 0.0 ? leastShare * mass : 1.0) * reaches_[i] * reaches_[i];
    for (const int dof : placeDofs_)
        resistances_[dof].own = shareOfPlaces * mass * reach * reach;
}

void TreeDynamics::WriteMotions() {
    for (std::size_t i = 0; i < placements_.size(); ++i) {
        const LinkTree::Link& link = tree_.GetLink(i);
        const VEQTYVTransformation& placement = *placements_[i];
        for (int k = 0; k < link.nbMotions; ++k) {
            const VEQDynRRSpatialVector& axis = *axes_[link.firstMotion + k];
            const VEQTYV3Vector angular = placement * axis.GetW();
            double* motion = tree_.GetMotion(link, k);
            Write(placement * axis.GetV() + Cross(angular, reference_ - placement.GetVector()), motion);
            Write(angular, motion + 3);
            const int mode = k - (link.nbMotions - (link.nbValues - LinkTree::width));
            if (mode >= 0) motion[LinkTree::width + mode] = 1.0;
        }
    }
}

/// Each joint moves a ball of its own. A mechanism that nothing holds falls as fast as any body.
void TreeDynamics::IgnoreInertias() {
    const double moment = unitInertia_.mass * unitInertia_.metre * unitInertia_.metre;
    for (std::size_t i = inertias_.size(); i-- > 0;) {
        const TreeParts::Link& part = equations_.GetParts().links[i];
        if (part.parent != TreeParts::ground) {
            Inertia& sum = inertias_[part.parent];
            sum.mass += inertias_[i].mass;
            sum.moment += inertias_[i].moment;
            sum.inertia += inertias_[i].inertia;
        }
        if (part.joint)
            inertias_[i] = Inertia::Make(unitInertia_.mass, placements_[i]->GetVector() - reference_,
                                         VEQTYV3x3Matrix::Diagonal(moment, moment, moment));
    }
}

/// Redundant rows are only read when they are weighed, to choose those of which such a share is new.
void TreeDynamics::ReadRows(double leastShare) {
    const bool areWeighed = leastShare > 0.0;
    rows_.Clear(GetNbDofs());
    double farthest = 0.0;
    for (const VEQTYVTransformation* placement : placements_)
        farthest = std::max(farthest, placement->GetVector().Norm());
    rounding_ = 1e-12 + 4e-15 * farthest / equations_.GetReach();
    auto entry = jacobian_.begin();
    const double* slopes = choice_.course.slopes.data();
    for (int j = 0; j < std::ssize(errors_); ++j) {
        column_.assign(biasForces_.size(), 0.0);
        const bool isMisled = choice_.roles[j] == eIsMisled;
        const bool isRead = (areWeighed || choice_.roles[j] != eIsRedundant) && (isIdle_.empty() || !isIdle_[j]);
        for (; entry != jacobian_.end() && entry->row == j; ++entry) {
            // A row that holds what is held anyway has nothing but rounding errors, and must not be taken for one that
            // counts.
            if (isRead && !isMisled && MeasureEntry(*entry) > rounding_) column_[entry->dof] = *entry->value;
        }
        if (isMisled) {
            column_.assign(slopes, slopes + GetNbDofs());
            slopes += GetNbDofs();
        }
        if (isRead) tree_.FindChanges(column_.data());
        rows_.Add(isRead ? std::span<const double>(column_) : std::span<const double>(),
                  areWeighed ? weights_[j] * WeighAgainstMass(leastShare) : 1.0);
    }
}

/// Each link passes on to its parent what pushes it.
void TreeDynamics::AddLoads(const std::vector<VEQDynWrench>& loads, std::vector<double>& forces) {
    const auto isNone = [](const VEQDynWrench& load) {
        return load.force == VEQTYV3Vector() && load.torque == VEQTYV3Vector();
    };
    if (std::ranges::all_of(loads, isNone)) return;
    for (std::size_t i = 0; i < pushes_.size(); ++i)
        pushes_[i] = MoveToReference(i, loads[i]);
    for (std::size_t i = pushes_.size(); i-- > 0;) {
        const int parent = equations_.GetParts().links[i].parent;
        if (parent != TreeParts::ground) pushes_[parent] += pushes_[i];
    }
    for (std::size_t i = 0; i < pushes_.size(); ++i) {
        const LinkTree::Link& link = tree_.GetLinks()[i];
        for (int k = 0; k < link.nbMotions; ++k) {
            const double* motion = tree_.GetMotion(link, k);
            forces[link.firstMotion + k] +=
                Dot(ToVector(motion), pushes_[i].force) + Dot(ToVector(motion + 3), pushes_[i].torque);
        }
        AddToCarrier(i, pushes_[i], forces);
    }
}

void TreeDynamics::ComputeAccelerations(const std::vector<VEQDynWrench>& loads, std::vector<double>& accelerations) {
    accelerations.resize(biasForces_.size());
    for (std::size_t i = 0; i < biasForces_.size(); ++i)
        accelerations[i] = -*biasForces_[i];
    AddLoads(loads, accelerations);
    AddMultiple(1.0, dofForces, accelerations);
    if (!errors_.empty()) forces_ = accelerations;
    AnswerForces(accelerations, multipliers_);
}

/// From forces to accelerations, in place.
void TreeDynamics::AnswerForces(std::vector<double>& forces, std::vector<double>& multipliers) const {
    tree_.FindChanges(forces.data());
    if (!errors_.empty()) {
        for (std::size_t j = 0; j < errors_.size(); ++j)
            multipliers[j] = choice_.roles[j] == eIsMisled ? 0.0 : -*rowBiases_[j];
        rows_.Solve(multipliers.data(), forces.data());
    }
    tree_.FindRates(forces.data());
}

void TreeDynamics::MakeUpForOthers(std::vector<double>& multipliers) {
    change_.assign(biasForces_.size(), 0.0);
    for (const Entry& entry : jacobian_) {
        if (choice_.roles[entry.row] != eCounts) change_[entry.dof] += multipliers[entry.row] * *entry.value;
    }
    tree_.FindChanges(change_.data());
    std::ranges::fill(wanted_, 0.0);
    rows_.Solve(wanted_.data(), change_.data());
    for (std::size_t j = 0; j < wanted_.size(); ++j) {
        if (choice_.roles[j] == eCounts) multipliers[j] = wanted_[j];
    }
}

void TreeDynamics::FindSlopesOfOthers(std::vector<double>& slopes) {
    for (std::size_t j = 0; j < wanted_.size(); ++j)
        wanted_[j] = choice_.roles[j] == eCounts ? slopes[j] : 0.0;
    change_.assign(biasForces_.size(), 0.0);
    rows_.Solve(wanted_.data(), change_.data());
    tree_.FindRates(change_.data());
    for (const Entry& entry : jacobian_)
        slopes[entry.row] -= *entry.value * change_[entry.dof];
    for (std::size_t j = 0; j < slopes.size(); ++j) {
        if (choice_.roles[j] == eCounts) slopes[j] = 0.0;
    }
}

void TreeDynamics::AddLoad(int link, const VEQDynWrench& load, std::vector<double>& forces) const {
    AddLoads({link, TreeParts::ground}, {load, VEQDynWrench()}, forces);
}

/// What carries both links feels nothing of loads that balance each other.
void TreeDynamics::AddLoads(const std::array<int, 2>& links, const std::array<VEQDynWrench, 2>& loads,
                            std::vector<double>& forces) const {
    const std::vector<TreeParts::Link>& parts = equations_.GetParts().links;
    std::array<VEQDynWrench, 2> pushes;
    VEQDynWrench both;
    double squareForce = 0.0, squareTorque = 0.0;
    for (const int side : {0, 1}) {
        if (links[side] == TreeParts::ground) continue;
        pushes[side] = MoveToReference(links[side], loads[side]);
        both += pushes[side];
        squareForce += pushes[side].force.SquareNorm();
        squareTorque += pushes[side].torque.SquareNorm();
    }
    std::array<int, 2> at = links;
    while (at[0] != at[1]) {
        const int side = at[0] > at[1] ? 0 : 1;
        AddPush(at[side], pushes[side], forces);
        at[side] = parts[at[side]].parent;
    }
    const double reach = equations_.GetReach();
    if (both.force.SquareNorm() <= 1e-26 * squareForce &&
        both.torque.SquareNorm() <= 1e-26 * (squareTorque + reach * reach * squareForce))
        return;
    for (int i = at[0]; i != TreeParts::ground; i = parts[i].parent)
        AddPush(i, both, forces);
}

/// Along the motions of one link.
void TreeDynamics::AddPush(int number, const VEQDynWrench& push, std::vector<double>& forces) const {
    const LinkTree::Link& link = tree_.GetLinks()[number];
    for (int k = 0; k < link.nbMotions; ++k) {
        const double* motion = tree_.GetMotion(link, k);
        const VEQTYV3Vector linear = ToVector(motion), angular = ToVector(motion + 3);
        const double force = Dot(angular, push.torque) + Dot(linear, push.force);
        // What a joint holds anyway, rounding errors must not set free.
        const double squareSize =
            angular.SquareNorm() * push.torque.SquareNorm() + linear.SquareNorm() * push.force.SquareNorm();
        if (force * force > 1e-28 * squareSize) forces[link.firstMotion + k] += force;
    }
    AddToCarrier(number, push, forces);
}

void TreeDynamics::ComputeResponse(std::vector<double>& forces) const {
    tree_.FindChanges(forces.data());
    if (errors_.empty()) return;
    constexpr double rounding = 1e-20;
    const double size = SquareNorm(forces);
    rows_.Hold(forces.data());
    if (SquareNorm(forces) < rounding * size) std::ranges::fill(forces, 0.0);  // held by the loops
}

int TreeDynamics::GetNbFreeDofs() const {
    if (flexibleLinks_.empty()) return GetNbDofs() - rows_.GetRank();
    LoopRows ofJoints;
    ofJoints.Clear(GetNbDofs());
    std::vector<double> column;
    auto entry = jacobian_.begin();
    for (int j = 0; j < std::ssize(errors_); ++j) {
        column.assign(biasForces_.size(), 0.0);
        for (; entry != jacobian_.end() && entry->row == j; ++entry) {
            if (!FindMode(entry->dof)) column[entry->dof] = *entry->value;
        }
        ofJoints.Add(column);
    }
    ofJoints.Choose(1e-12);
    int nbDofs = GetNbDofs() - ofJoints.GetRank();
    for (const FlexibleLink& flexible : flexibleLinks_)
        nbDofs -= flexible.body->GetNbModes();
    return nbDofs;
}

double TreeDynamics::GetLargestError(bool ofIndependentRows) const {
    const double largestIdle = ofIndependentRows ? 0.0 : GetLargestIdleError();
    double largest = 0.0;
    for (std::size_t j = 0; j < errors_.size(); ++j) {
        if (ofIndependentRows && choice_.roles[j] != eCounts) continue;
        largest = std::max(largest, std::abs(GetError(j, largestIdle)));
        if (std::isnan(*errors_[j])) return HUGE_VAL;  // no state at all closes no loop
    }
    return largest;
}

double TreeDynamics::MeasureErrors() const {
    const double largestIdle = GetLargestIdleError();
    double sum = 0.0;
    for (std::size_t j = 0; j < errors_.size(); ++j)
        sum += GetError(j, largestIdle) * GetError(j, largestIdle);
    return std::isnan(sum) ? HUGE_VAL : std::sqrt(sum);
}

/// With C the rows in the changes of the tree: Cᵀ (C Cᵀ + ε)⁻¹ times what is missing (K. Levenberg, 1944).
void TreeDynamics::ComputeApproach(double caution, std::vector<double>& displacement) {
    displacement.assign(biasForces_.size(), 0.0);
    std::vector<std::vector<double>> rows(errors_.size(), displacement);
    for (const Entry& entry : jacobian_)
        rows[entry.row][entry.dof] = *entry.value / GetUnit(entry.row);
    double largest = 0.0;
    for (std::vector<double>& row : rows) {
        tree_.FindChanges(row.data());
        largest = std::max(largest, SquareNorm(row));
    }
    if (largest == 0.0) return;
    const double largestIdle = GetLargestIdleError();
    LoopRows approach;
    approach.Clear(GetNbDofs());
    for (std::size_t j = 0; j < rows.size(); ++j) {
        approach.Add(rows[j], 1.0, caution * largest);
        wanted_[j] = -GetError(j, largestIdle);
    }
    approach.Factorize(leastNews * leastNews);
    approach.Solve(wanted_.data(), displacement.data());
    tree_.FindRates(displacement.data());
}

void TreeDynamics::ComputeClosing(std::vector<double>& displacement) {
    displacement.assign(biasForces_.size(), 0.0);
    CompleteClosing(displacement);
}

void TreeDynamics::CompleteClosing(std::vector<double>& displacement) {
    if (errors_.empty()) return;
    for (std::size_t j = 0; j < errors_.size(); ++j)
        wanted_[j] = -*errors_[j];
    AddSmallestChange(displacement);
}

void TreeDynamics::ProjectVelocities(std::vector<double>& velocities) {
    if (errors_.empty()) return;
    std::ranges::fill(wanted_, 0.0);
    AddSmallestChange(velocities);
}

double TreeDynamics::MeasureEnergy(const std::vector<double>& velocities) {
    change_ = velocities;
    tree_.FindMomenta(change_.data());
    return 0.5 * Dot(change_, velocities);
}

void TreeDynamics::ImposeRates(const WantedRates& wanted, std::vector<double>& velocities) {
    ProjectVelocities(velocities);
    LoopRows rows;
    rows.Clear(GetNbDofs());
    std::vector<double> missing, change(velocities.size());
    for (const auto& [factors, rate] : wanted) {
        missing.push_back(rate - Dot(factors, velocities));
        column_ = factors;
        tree_.FindChanges(column_.data());
        const double size = SquareNorm(column_);
        if (!errors_.empty()) rows_.Hold(column_.data());
        if (SquareNorm(column_) < 1e-18 * size) std::ranges::fill(column_, 0.0);  // held by the joints
        rows.Add(column_);
    }
    rows.Choose(leastNews * leastNews);
    rows.Solve(missing.data(), change.data());
    tree_.FindRates(change.data());
    AddMultiple(1.0, change, velocities);
}

/// That gives the rows the rates in `wanted_`. The change alone goes through the factor, so that rates that are
/// right stay as they are to the last digit.
void TreeDynamics::AddSmallestChange(std::vector<double>& rates) {
    for (const Entry& entry : jacobian_)
        wanted_[entry.row] -= *entry.value * rates[entry.dof];
    const double* slopes = choice_.course.slopes.data();
    for (std::size_t j = 0; j < wanted_.size(); ++j) {
        if (choice_.roles[j] != eIsMisled) continue;
        wanted_[j] = -std::inner_product(rates.begin(), rates.end(), slopes, 0.0);
        slopes += GetNbDofs();
    }
    change_.assign(rates.size(), 0.0);
    rows_.Solve(wanted_.data(), change_.data());
    tree_.FindRates(change_.data());
    AddMultiple(1.0, change_, rates);
}
