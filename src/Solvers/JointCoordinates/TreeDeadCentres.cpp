#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <ranges>

#include "Numerics/NumberLists.h"
#include "Solvers/JointCoordinates/TreeDynamics.h"

// Where loops come to their dead centres, and how they pass these.

namespace {

/// Radians, or share of the size, that a dead centre is away where it begins to matter.
constexpr double farthest = 0.2;
constexpr double weak = 0.2;  // lever of a row; longer ones are found far from it alone

}  // namespace

bool TreeDynamics::IsWeak(int row, double lever) const {
    return choice_.roles[row] == eCounts && rows_.GetNews(row) * weights_[row] * weights_[row] < lever * lever;
}

bool TreeDynamics::IsNearlyStraight() {
    constexpr double straight = 0.01;  // radians: any real rope stretches by more than this makes it longer, 5e-5
    if (errors_.empty() || !guides_.empty() || IsInertiaIgnored()) return false;
    WeighRows();
    return std::ranges::any_of(std::views::iota(0, static_cast<int>(choice_.roles.size())),
                               [this](int row) { return IsWeak(row, straight); });
}

bool TreeDynamics::FindDeadCentre(const VEQDynRRDataForIntegrator& state, std::vector<double>& way) {
    choice_.time = HUGE_VAL;
    misled_.clear();
    if (!guides_.empty() || IsInertiaIgnored()) return false;  // places on curves stand still where it goes on
    WeighRows();
    const auto isWeak = [this](int row) { return IsWeak(row, weak); };
    auto rows = std::views::iota(0, static_cast<int>(choice_.roles.size())) | std::views::filter(isWeak);
    if (rows.empty() || !LookAhead(state)) return false;
    way.assign(state.velocities.size(), 0.0);
    double longest = 0.0;
    for (const int j : rows) {
        bool isMisled = false;
        const double time = MeasureTimeToCentre(j, state, isMisled);
        if (!(time > 0.0)) continue;
        misled_.push_back(j);
        AddMultiple(1.0, aside_, way);
        if (isMisled) longest = std::max(longest, time);
    }
    AddMultiple(longest, state.velocities, way);
    SetVelocities(state.velocities);
    return longest > 0.0;
}

void TreeDynamics::ForgetMisfits(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations) {
    constexpr double much = 0.5;  // of what a row carries: no more than that may come from how it bends
    if (!guides_.empty() || IsInertiaIgnored()) return;
    WeighRows();
    bool hasLooked = false;
    for (int j = 0; j < std::ssize(choice_.roles); ++j) {
        if (!IsWeak(j, weak)) continue;
        if (!std::exchange(hasLooked, true) && !LookAhead(state)) return;
        const auto [bend, turn] = MeasureBend(j);
        if (!(state.FindFastest(state.velocities) * shares_[j] < farthest * std::abs(turn))) continue;
        const double part = bend / (much * multipliers_[j]), share = std::min(part * part, 1.0);
        if (!(share > 0.0)) continue;
        const double left = -share * multipliers_[j] / shares_[j];
        AddMultiple(left, shares_, multipliers_);
        AddMultiple(left, aside_, accelerations);
    }
}

/// Finds out how the rows change while the mechanism goes on as it moves. False: it stands.
bool TreeDynamics::LookAhead(const VEQDynRRDataForIntegrator& state) {
    constexpr double slight = 1e-6;  // radians, or share of the size
    const double fastest = state.FindFastest(state.velocities);
    if (!(fastest > 0.0)) return false;
    const double moment = slight / fastest;
    rowChanges_.clear();
    for (const Entry& entry : jacobian_)
        rowChanges_.push_back(-*entry.value / moment);
    bends_.clear();
    for (const double* bias : rowBiases_)
        bends_.push_back(*bias);
    ahead_ = state;
    ahead_.Move(moment, state.velocities);
    const auto goTo = [&](const std::vector<double>& positions) {
        for (std::size_t i = 0; i < positions.size(); ++i)
            equations_.positions[i]->SetResult(positions[i]);
        list_.Update();
    };
    goTo(ahead_.positions);
    for (std::size_t i = 0; i < jacobian_.size(); ++i)
        rowChanges_[i] += *jacobian_[i].value / moment;
    goTo(state.positions);
    return true;
}

void TreeDynamics::SetVelocities(const std::vector<double>& velocities) {
    for (std::size_t i = 0; i < velocities.size(); ++i)
        equations_.velocities[i]->SetResult(velocities[i]);
    list_.Update();
}

/// With those that it depends on, a weak row asks for f = 0. In the dead centre the slope of f is nothing. From how it
/// changes follows where that is, and how far aside the motion passes it: as far as the rods misfit.
double TreeDynamics::MeasureTimeToCentre(int row, const VEQDynRRDataForIntegrator& state, bool& isMisled) {
    constexpr double ahead = 0.03;    // angle between the motion and the dead centre from which on it counts
    constexpr double near = 0.01;     // radians, or share of the size, within which any error would mislead it
    constexpr double straight = 0.3;  // the same of a motion that may pass it, in place of going round it
    const Bend ofRow = MeasureBend(row);
    const double size = std::sqrt(shares_[row]), speed = std::sqrt(2.0 * MeasureEnergy(state.velocities));
    for (double& rate : aside_)
        rate *= speed / size;  // as fast as the mechanism moves
    // Of f: how the slopes aside and along the motion change, and the slope
    const double bend = ofRow.along, turn = ofRow.turn * speed / size, slope = speed * size,
                 angle = std::abs(bend / turn);
    if (!(turn < 0.0) || !(angle < straight)) return 0.0;
    SetVelocities(aside_);
    const double turnAside = std::inner_product(shares_.begin(), shares_.end(), rowBiases_.begin(), 0.0, std::plus(),
                                                [](double share, const double* bias) { return share * *bias; });
    double length = 0.0;
    for (std::size_t j = 0; j < errors_.size(); ++j)
        length += std::abs(shares_[j]) * GetUnit(j);
    const double time = slope * turn / (bend * turnAside - turn * turn), fastest = state.FindFastest(state.velocities);
    if (!(time > 0.0) || !(fastest * time < farthest) || !(0.5 * angle * slope * time < mostMisfit * length))
        return 0.0;
    for (double& rate : aside_)
        rate *= -time * bend / turn;
    isMisled = angle > ahead || fastest * time < near;
    return time;
}

/// For the motion aside as `FindMotionAside` leaves it.
TreeDynamics::Bend TreeDynamics::MeasureBend(int row) {
    FindMotionAside(row);
    Bend bend{std::inner_product(shares_.begin(), shares_.end(), bends_.begin(), 0.0), 0.0};
    for (std::size_t i = 0; i < jacobian_.size(); ++i)
        bend.turn += shares_[jacobian_[i].row] * rowChanges_[i] * aside_[jacobian_[i].dof];
    return bend;
}

/// That changes f alone, by a rate of one, and the shares of the rows in f.
void TreeDynamics::FindMotionAside(int row) {
    aside_.assign(GetNbDofs(), 0.0);
    shares_.assign(errors_.size(), 0.0);
    shares_[row] = 1.0;
    rows_.Solve(shares_.data(), aside_.data());
    tree_.FindRates(aside_.data());
}

/// The motion between two states, in the time of one.
void TreeDynamics::FindWay(const std::vector<double>& from, const VEQDynRRDataForIntegrator& to) {
    difference_ = to.positions;
    AddMultiple(-1.0, from, difference_);
    to.ComputeMotion(difference_, way_);
}

/// What the rows that are misled ask for changes its sign in the dead centre. Beyond it, where the mechanism has been
/// set to before, it has to be about the same.
bool TreeDynamics::BeginCourse(const VEQDynRRDataForIntegrator& from, const VEQDynRRDataForIntegrator& to) {
    const auto visitRows = [&](const auto& visit) {
        for (std::size_t i = 0; i < misled_.size(); ++i) {
            FindMotionAside(misled_[i]);
            slope_ = aside_;
            tree_.FindMomenta(slope_.data());
            visit(choice_.course.slopes.data() + i * GetNbDofs());
        }
    };
    Course& course = choice_.course;
    course.slopes.resize(misled_.size() * GetNbDofs());
    visitRows([&](double* beyond) { std::ranges::copy(slope_, beyond); });
    SetState(from);
    FindWay(from.positions, to);
    course.last = from.positions;
    course.done = 0.0;
    course.along = way_;
    tree_.FindMomenta(course.along.data());
    const double square = Dot(course.along, way_);
    for (double& factor : course.along)
        factor /= square;
    choice_.time = 1.0 / Dot(course.along, from.velocities);
    bool isSame = true;
    visitRows([&](double* slope) {
        isSame &= std::inner_product(aside_.begin(), aside_.end(), slope, 0.0) < 0.0;
        for (std::size_t i = 0; i < slope_.size(); ++i)
            slope[i] = slope_[i] - slope[i];
        const double alongWay = std::inner_product(way_.begin(), way_.end(), slope, 0.0);
        for (std::size_t i = 0; i < slope_.size(); ++i)
            slope[i] -= alongWay * course.along[i];
    });
    if (!isSame) {
        course.Clear();
        choice_.time = HUGE_VAL;
        return false;
    }
    if (!forces_.empty()) FindAnswerToLoads(from, slope_);
    for (const int row : misled_)
        choice_.roles[row] = eIsMisled;
    FactorizeRows();
    // Who has only one way to go passes. But a rope that bears something is taut there, and would let go of its load.
    const bool hasOneWay = GetNbDofs() - GetNbIndependentRows() <= 1;
    if (hasOneWay || forces_.empty()) return true;
    constexpr double negligible = 1e-6;  // share of the energy
    FindAnswerToLoads(from, way_);
    AddMultiple(-1.0, slope_, way_);
    const double fallen = choice_.time * choice_.time * MeasureEnergy(way_);
    if (fallen <= negligible * MeasureEnergy(from.velocities)) return true;
    EndCourse();
    choice_.time = HUGE_VAL;
    return false;
}

/// How the mechanism answers what acts on it where it stands, without what its motion asks for.
void TreeDynamics::FindAnswerToLoads(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations) {
    accelerations = forces_;
    const auto addBias = [&](double sign) {
        for (std::size_t i = 0; i < accelerations.size(); ++i)
            accelerations[i] += sign * *biasForces_[i];
    };
    addBias(1.0);
    difference_.assign(accelerations.size(), 0.0);
    SetVelocities(difference_);
    addBias(-1.0);
    AnswerForces(accelerations, wanted_);
    SetVelocities(state.velocities);
}

void TreeDynamics::EndCourse() {
    std::ranges::replace(choice_.roles, eIsMisled, eCounts);
    choice_.course.Clear();
    FactorizeRows();
}

bool TreeDynamics::FollowCourse(const VEQDynRRDataForIntegrator& state) {
    constexpr double close = 1e-3;
    Course& course = choice_.course;
    FindWay(course.last, state);
    course.last = state.positions;
    course.done += Dot(course.along, way_);
    const double rate = Dot(course.along, state.velocities), left = rate > 0.0 ? 1.0 - course.done : course.done;
    choice_.time = left / std::abs(rate);
    if (left > close) return true;
    EndCourse();
    return false;
}
