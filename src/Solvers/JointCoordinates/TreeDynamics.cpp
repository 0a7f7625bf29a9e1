#include "Solvers/JointCoordinates/TreeDynamics.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "Numerics/NumberLists.h"
#include "Solvers/BodyValues.h"
#include "Solvers/Tension.h"

namespace {

/// What is left of a row that follows from the others, as a share: far above rounding, far below what a mechanism shows
/// that passes a singular position in steps.
constexpr double leastNews = 1e-9;

}  // namespace

TreeDynamics::TreeDynamics(const TreeEquations& equations) : equations_(equations) {
    VEQDynFunctionFactory::Functions roots;
    const auto read = [&](const auto& function) {
        roots.Append(function);
        return &function->GetResult();
    };
    for (const RealPtr& force : equations.biasForces)
        biasForces_.push_back(read(force));
    for (const TreeEquations::Link& link : equations.GetLinks()) {
        placements_.push_back(read(link.inWorld));
        int dof = axes_.size();
        for (const JointStep step : link.kind.steps) {
            if (step == JointStep::eOffSkin) placeDofs_.insert(placeDofs_.end(), {dof, dof + 1});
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
        const auto& [joint, a, b] = equations.GetParts().loops[loop];
        const auto hangsOn = [&](int link, int other) {
            return link != TreeParts::ground && equations.GetParts().links[link].parent == other;
        };
        for (const JointCondition& condition : equations.GetConditions(loop)) {
            isBesideAnother_.push_back(hangsOn(a, b) || hangsOn(b, a));
            isPoint_.push_back(condition.type == JointCondition::ePoint || condition.type == JointCondition::eGuided);
            if (condition.guide) guides_.push_back(condition.guide);
        }
    }
    multipliers_.resize(errors_.size());
    wanted_ = shares_ = multipliers_;
    velocities_.resize(biasForces_.size());
    aside_ = velocities_;
    choice_.roles.assign(errors_.size(), eCounts);
    FindFlexibleLinks();
    AddLinks();
    list_ = VEQDynEvaluationList(roots);
}

void TreeDynamics::AddLinks() {
    tree_.Clear();
    const auto& links = equations_.GetLinks();
    for (std::size_t i = 0; i < links.size(); ++i) {
        const int parent = equations_.GetParts().links[i].parent;
        const int nbSeen = carriers_[i] < 0 ? 0 : LinkTree::width + links[parent].nbModes;
        LinkTree::Link& link = tree_.Add(parent, LinkTree::width + links[i].nbModes, nbSeen);
        link.firstMotion = links[i].firstVelocity;
        link.nbMotions = links[i].nbVelocities;
    }
}

/// Without inertia of their own, links do not feel what hangs on them.
void TreeDynamics::SetUnitInertia(const UnitInertia& unit) {
    unitInertia_ = unit;
    for (std::size_t i = 0; i < placements_.size(); ++i)
        tree_.GetLink(i).parent = IsInertiaIgnored() ? LinkTree::ground : equations_.GetParts().links[i].parent;
    factorizedPositions_.clear();
}

void TreeDynamics::SetTension(const std::vector<VEQTYV3x3Matrix>& tension) {
    if (tension.empty() && tension_.empty()) return;
    tension_ = tension;
    factorizedPositions_.clear();
}

void TreeDynamics::SetState(const std::vector<double>& positions, const std::vector<double>& velocities) {
    for (std::size_t i = 0; i < positions.size(); ++i)
        equations_.positions[i]->SetResult(positions[i]);
    for (std::size_t i = 0; i < velocities.size(); ++i)
        equations_.velocities[i]->SetResult(IsInertiaIgnored() ? 0.0 : velocities[i]);
    equations_.FollowMotion();
    list_.Update();
    if (positions == factorizedPositions_) return;
    factorizedPositions_ = positions;
    Weigh();
    if (errors_.empty()) return;
    if (HaveRowsChanged()) return ChooseRows();
    FactorizeRows();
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
    constexpr double misfit = 3e-4;        // of a model, as a share of its size
    constexpr double besideAnother = 0.3;  // of two pins of a door, each misfits in its place and its direction
    const double leastOfModes = flexibleLinks_.empty() ? 0.0 : FindIdleRows();
    WeighRows();
    for (std::size_t j = 0; j < isBesideAnother_.size(); ++j) {
        if (isBesideAnother_[j]) weights_[j] *= besideAnother;
    }
    ReadRows(true);
    // An open loop makes redundant rows independent by about as much as it is open.
    const double least = std::max({std::min(10.0 * GetLargestError(), 1e-4), leastOfModes, leastNews});
    rows_.Choose(least * least, isChanged ? 0 : usualRank_, misfit * misfit);
    usualRank_ = rows_.GetRank();
    for (std::size_t j = 0; j < choice_.roles.size(); ++j)
        choice_.roles[j] = rows_.Counts(j) ? eCounts : eIsRedundant;
    FactorizeRows();
}

void TreeDynamics::FactorizeRows() {
    ReadRows(false);
    rows_.Factorize(leastNews * leastNews);
}

void TreeDynamics::WatchDeadCentres() {
    constexpr double weak = 0.2;   // lever; longer ones are found far from it alone
    if (!guides_.empty()) return;  // places on curves stand still where the mechanism goes on
    WeighRows();
    const bool isInDeadCentre = IsInDeadCentre();
    choice_.time = HUGE_VAL;
    if (isInDeadCentre) {
        std::ranges::replace(choice_.roles, eIsMisled, eCounts);
        FactorizeRows();
    }
    for (std::size_t j = 0; j < choice_.roles.size(); ++j) {
        if (choice_.roles[j] == eCounts && rows_.GetNews(j) * weights_[j] * weights_[j] < weak * weak &&
            IsMisled(j, isInDeadCentre))
            choice_.roles[j] = eIsMisled;
    }
    if (IsInDeadCentre()) FactorizeRows();
}

/// With those that it depends on, a weak row asks for f = 0. In the dead centre the slope of f is nothing. From how it
/// changes follows where that is, and how far aside the motion passes it: as far as the rods misfit.
bool TreeDynamics::IsMisled(std::size_t row, bool isInDeadCentre) {
    constexpr double ahead = 0.03;       // angle between the motion and the dead centre from which on it counts
    constexpr double near = 0.1;         // share of the way from there that closes the loop
    constexpr double straight = 0.3;     // the same of a motion that may pass it, in place of going round it
    constexpr double mostMisfit = 3e-4;  // of a model, as a share of its size
    constexpr double farthest = 0.2;     // radians, or share of the size, that it still is away
    constexpr double slight = 0.1;       // share of the speed that loads change until then
    for (std::size_t i = 0; i < velocities_.size(); ++i)
        velocities_[i] = equations_.velocities[i]->GetResult();
    aside_.assign(velocities_.size(), 0.0);
    shares_.assign(errors_.size(), 0.0);
    shares_[row] = 1.0;  // in f, and the motion that changes f alone
    rows_.Solve(shares_.data(), aside_.data());
    tree_.FindRates(aside_.data());
    const double speed = std::sqrt(2.0 * MeasureEnergy(velocities_)), size = std::sqrt(shares_[row]);
    for (double& rate : aside_)
        rate *= speed / size;  // as fast as the mechanism moves
    const auto measureBend = [&](double factor) {
        for (std::size_t i = 0; i < velocities_.size(); ++i)
            equations_.velocities[i]->SetResult(velocities_[i] + factor * aside_[i]);
        list_.Update();
        return std::inner_product(shares_.begin(), shares_.end(), rowBiases_.begin(), 0.0, std::plus(),
                                  [](double share, const double* bias) { return share * *bias; });
    };
    // Of f: how the slopes aside and along the motion change, the slopes, and what loads press on it
    const double there = measureBend(1.0), back = measureBend(-1.0), bend = measureBend(0.0), slope = speed * size;
    const double turn = 0.25 * (there - back), turnAside = 0.5 * (there + back) - bend;
    double slopeAlong = 0.0, load = 0.0, length = 0.0, fastest = 0.0;
    for (const Entry& entry : jacobian_) {
        slopeAlong += shares_[entry.row] * *entry.value * velocities_[entry.dof];
        load += multipliers_[entry.row] * *entry.value * aside_[entry.dof];
        fastest = std::max(fastest, std::abs(velocities_[entry.dof]) * reaches_[entry.dof] / equations_.GetReach());
    }
    double error = 0.0;
    for (std::size_t j = 0; j < errors_.size(); ++j) {
        length += std::abs(shares_[j]) * GetUnit(j);
        error += shares_[j] * *errors_[j];
    }
    const double time = -slope / turn;
    const double angle = std::abs(slope * bend - slopeAlong * turn) / (slope * std::hypot(turn, bend));
    const bool isStraight = std::abs(bend) < straight * std::abs(turn);  // a rope that is taut between posts would open
    if (!(speed > 0.0) || !(std::abs(error) < mostMisfit * length) || !(fastest * std::abs(time) < farthest))
        return false;
    const bool isMisled =
        isInDeadCentre ? time > 0.0 || std::abs(slopeAlong) > straight * slope ||
                             std::abs(error) * std::hypot(turn, turnAside) > near * slope * slope
                       : isStraight && std::abs(bend * turnAside) < near * turn * turn &&
                             angle * std::hypot(turn, turnAside) > (time > 0.0 ? ahead : straight) * std::abs(turn) &&
                             0.5 * angle * slope * std::abs(time) < mostMisfit * length &&
                             std::abs(load * time) < slight * speed * speed;
    if (isMisled) choice_.time = std::min(choice_.time, time > 0.0 ? 2.0 * time : -time);  // as far beyond as before it
    return isMisled;
}

/// Whatever the unit of length is.
double TreeDynamics::MeasureEntry(const Entry& entry) const {
    const bool isLength = entry.row < std::ssize(isPoint_) && isPoint_[entry.row];
    return std::abs(*entry.value) / (isLength ? reaches_[entry.dof] : 1.0);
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
    WriteMotions();
    double mass = 0.0;
    for (std::size_t i = 0; i < inertias_.size(); ++i) {
        const VEQDynRRInertia& inertia = equations_.GetLinks()[i].inertia;
        const VEQTYV3x3Matrix& r = placements_[i]->GetMatrix();
        inertias_[i] = Inertia::Make(inertia.GetM(), r * inertia.GetCoG() + placements_[i]->GetVector() - reference_,
                                     r * inertia.GetI() * r.Transpose());
        if (!tension_.empty()) inertias_[i].inertia += r * tension_[i] * r.Transpose();
    }
    if (!flexibleLinks_.empty()) UpdateModes();
    if (IsInertiaIgnored()) IgnoreInertias();
    for (std::size_t i = 0; i < inertias_.size(); ++i) {
        const auto& [m, moment, inertia] = inertias_[i];
        const VEQTYV3x3Matrix cross = VEQTYV3x3Matrix::CrossProduct(moment);
        const LinkTree::Link& link = tree_.GetLink(i);
        double* values = tree_.ResetInertia(link);
        const int stride = link.GetStride();
        for (int c = 0; c < 3; ++c) {
            for (int k = 0; k < 3; ++k) {
                values[stride * c + k] = c == k ? m : 0.0;
                values[stride * c + k + 3] = -cross(c, k);
                values[stride * (c + 3) + k] = cross(c, k);
                values[stride * (c + 3) + k + 3] = inertia(c, k);
            }
        }
        mass += m;
    }
    for (const FlexibleLink& flexible : flexibleLinks_)
        WriteModalInertia(flexible);
    // What moves no mass gets little enough to follow what holds it without a force that one would notice. Where a
    // plane touches a surface along a whole line, such as that of a roller, no body moves with the place that stands
    // for it. It resists a little, or it would run away while the bodies turn.
    constexpr double leastShare = 1e-9, shareOfPlaces = 1e-10;
    const double reach = equations_.GetReach();
    resistances_.resize(reaches_.size());
    for (std::size_t i = 0; i < reaches_.size(); ++i)
        resistances_[i].least = (mass > 0.0 ? leastShare * mass : 1.0) * reaches_[i] * reaches_[i];
    for (const int dof : placeDofs_)
        resistances_[dof].own = shareOfPlaces * mass * reach * reach;
    for (std::size_t i = inertias_.size(); i-- > 0;)
        tree_.Factorize(i, resistances_.data() + tree_.GetLink(i).firstMotion);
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

/// Redundant rows are only read when they are weighed.
void TreeDynamics::ReadRows(bool areWeighed) {
    rows_.Clear(GetNbDofs());
    double farthest = 0.0;
    for (const VEQTYVTransformation* placement : placements_)
        farthest = std::max(farthest, placement->GetVector().Norm());
    rounding_ = 1e-12 + 4e-15 * farthest / equations_.GetReach();
    auto entry = jacobian_.begin();
    for (int j = 0; j < std::ssize(errors_); ++j) {
        column_.assign(biasForces_.size(), 0.0);
        const bool isRead = (areWeighed || choice_.roles[j] == eCounts) && (isIdle_.empty() || !isIdle_[j]);
        for (; entry != jacobian_.end() && entry->row == j; ++entry) {
            // A row that holds what is held anyway has nothing but rounding errors, and must not be taken for one that
            // counts.
            if (isRead && MeasureEntry(*entry) > rounding_) column_[entry->dof] = *entry->value;
        }
        if (isRead) tree_.FindChanges(column_.data());
        rows_.Add(isRead ? std::span<const double>(column_) : std::span<const double>(),
                  areWeighed ? weights_[j] : 1.0);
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
    tree_.FindChanges(accelerations.data());
    if (!errors_.empty()) {
        for (std::size_t j = 0; j < errors_.size(); ++j)
            multipliers_[j] = -*rowBiases_[j];
        rows_.Solve(multipliers_.data(), accelerations.data());
    }
    tree_.FindRates(accelerations.data());
}

void TreeDynamics::AddLoad(int number, const VEQDynWrench& load, std::vector<double>& forces) const {
    const VEQDynWrench push = MoveToReference(number, load);
    for (int i = number; i != TreeParts::ground; i = equations_.GetParts().links[i].parent) {
        const LinkTree::Link& link = tree_.GetLinks()[i];
        for (int k = 0; k < link.nbMotions; ++k) {
            const double* motion = tree_.GetMotion(link, k);
            const VEQTYV3Vector linear = ToVector(motion), angular = ToVector(motion + 3);
            const double force = Dot(angular, push.torque) + Dot(linear, push.force);
            // What a joint holds anyway, rounding errors must not set free.
            const double squareSize =
                angular.SquareNorm() * push.torque.SquareNorm() + linear.SquareNorm() * push.force.SquareNorm();
            if (force * force > 1e-28 * squareSize) forces[link.firstMotion + k] += force;
        }
        AddToCarrier(i, push, forces);
    }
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
    double largest = 0.0;
    for (std::size_t j = 0; j < errors_.size(); ++j) {
        if (ofIndependentRows && choice_.roles[j] != eCounts) continue;
        if (isIdle_.empty() || !isIdle_[j]) largest = std::max(largest, std::abs(*errors_[j]) / GetUnit(j));
        if (std::isnan(*errors_[j])) return HUGE_VAL;  // no state at all closes no loop
    }
    return largest;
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
    change_.assign(rates.size(), 0.0);
    rows_.Solve(wanted_.data(), change_.data());
    tree_.FindRates(change_.data());
    AddMultiple(1.0, change_, rates);
}
