#include <Eigen/Cholesky>
#include <algorithm>
#include <cmath>
#include <utility>

#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Numerics/NumberLists.h"
#include "Solvers/JointCoordinates/BoundedForces.h"
#include "Solvers/JointCoordinates/EquilibriumSearch.h"
#include "Solvers/JointCoordinates/TreeStep.h"

namespace {

using Values = std::vector<double>;
using Drive = FollowedDrives::Drive;

/// Finds out where a mechanism rests.
///
/// It creeps from where it is, as through something viscous, q' = a, which ends in an equilibrium that holds. The steps
/// are implicit and grow while the accelerations fall, until they are Newton's (pseudo-transient continuation; Kelley
/// and Keyes, Convergence Analysis of Pseudo-Transient Continuation, 1998).
class StaticEquilibrium {
public:
    StaticEquilibrium(VEQDynRRTree& tree, const std::vector<VEQDynPublicRef<VEQDynJoint>>& joints,
                      const EquilibriumSearch& search, double linearTolerance, double angularTolerance)
        : tree_(tree), states_(tree.GetState().velocities.size(), sSEPosition) {
        tree.GetStep().GetDrives().ForgetFollowed();
        std::vector<VEQDynJoint*> unfollowed;
        for (const auto& joint : joints) {
            if (joint->isOff || joint->GetTree() != &tree) continue;
            ReadStates(*joint, search);
            if (!BoundedForces::Follow(*joint)) unfollowed.push_back(joint.Get());
        }
        for (VEQDynJoint* joint : unfollowed)
            KeepTurningStops(*joint);
        const bool hasLoops = !tree.GetEquations().GetRows().empty();
        for (const Drive& drive : tree.GetStep().GetDrives().GetFollowed()) {
            if (!drive.IsStop()) continue;
            // A coordinate that is set to its stop would open the loops again.
            const bool isSoft = drive.IsSoft() || hasLoops;
            (isSoft ? softStops_ : stops_).push_back(drive);
            if (isSoft) stiffnesses_.push_back(drive.IsSoft() ? drive.stiffness : HUGE_VAL);
        }
        tolerances_.assign(states_.size(), linearTolerance);
        for (const TreeEquations::Link& link : tree.GetEquations().GetLinks()) {
            auto tolerance = tolerances_.begin() + link.firstVelocity;
            for (const JointStep step : link.kind.steps) {
                if (step >= JointStep::eTurnX) std::fill_n(tolerance, GetNbVelocities(step), angularTolerance);
                tolerance += GetNbVelocities(step);
            }
        }
        units_.assign(states_.size(), 1.0);
        for (const CoordinateRun& run : *tree.GetState().layout)
            std::fill_n(units_.begin() + run.velocity, run.count, run.unit);
    }

    bool MayChangeSpeeds() const {
        return std::ranges::any_of(states_, [](auto s) { return s == sSEPositionVelocity || s == sSEVelocity; });
    }

    /// Who falls against a stiff spring is thrown about by it. So stops begin soft, and grow as stiff as they are, or
    /// until nobody sees how far they give way.
    bool Find() {
        if (softStops_.empty() && unfollowed_.empty()) return Search();
        const TreeEquations& equations = tree_.GetEquations();
        const double square =
            std::max(equations.GetGravity().Norm() / equations.GetReach(), 1.0);  // of a usual frequency
        bool isFound = false, areStiff = false;
        for (const double times : {1e2, 1e4, 1e6}) {
            if (areStiff) break;
            square_ = times * square;
            areStiff = unfollowed_.empty();
            for (std::size_t i = 0; i < softStops_.size(); ++i)
                areStiff &= Soften(softStops_[i], stiffnesses_[i]);
            isFound = Search();
        }
        return isFound;
    }

private:
    struct Unknown {
        std::size_t velocity;  // number of the degree of freedom
        bool isPosition;
    };

    /// A degree of freedom that may not move at all. Loops that close would take it along a little.
    struct Hold {
        const VEQDynJoint* joint;  // that owns it
        int dof;
        bool isCoordinate;  // or several
        double place, unit;
        int drive = -1;  // that holds it, of `drives_`; −1: it is held anyway
    };

    void ReadStates(VEQDynJoint& joint, const EquilibriumSearch& search) {
        const TreeEquations& equations = tree_.GetEquations();
        for (int i = 0; i < joint.GetNbDof(); ++i) {
            int dof = i;
            const VEQDynJoint& owner = joint.GetElementaryJointOfDof(dof);
            const int index = equations.FindDof(owner, dof, false);
            const bool turnsFreely = equations.FindDof(owner, dof, true) < 0 && owner.GetFreedom().IsPartOfTurn(dof);
            const auto state = search.getJointState(joint, turnsFreely ? 0 : i);
            if (index >= 0) states_[index] = state;
            if (state != sSENone || equations.GetRows().empty() || tree_.FindRateFactors(owner, dof).empty()) continue;
            const double unit = owner.GetDofKind(dof) == DOF_ROTATE ? 1.0 : equations.GetReach();
            holds_.push_back({&owner, dof, index >= 0, owner.MeasureDofValues(dof).value, unit});
        }
    }

    /// As the mechanism stands.
    std::vector<Drive::Term> FindTerms(const Hold& hold) const {
        const Values factors = tree_.FindRateFactors(*hold.joint, hold.dof);
        std::vector<Drive::Term> terms;
        for (std::size_t i = 0; i < factors.size(); ++i) {
            if (factors[i] != 0.0) terms.push_back({0, i, factors[i]});
        }
        return terms;
    }

    /// Others have taken them along on the way.
    void GoBackToHolds() {
        constexpr int mostRounds = 8;
        constexpr double exact = 1e-12;  // radians, or share of the size
        for (int round = 0; round < mostRounds; ++round) {
            TreeDynamics::WantedRates wanted;
            double farthest = 0.0;
            for (const Hold& hold : holds_) {
                const double missing = hold.place - hold.joint->MeasureDofValues(hold.dof).value;
                Values factors = tree_.FindRateFactors(*hold.joint, hold.dof);
                if (std::ranges::all_of(factors, [](double factor) { return factor == 0.0; })) continue;
                farthest = std::max(farthest, std::abs(missing) / hold.unit);
                wanted.emplace_back(std::move(factors), missing);
            }
            if (!(farthest > exact)) return;
            Values way(states_.size(), 0.0);
            tree_.GetDynamics().ImposeRates(wanted, way);
            VEQDynRRDataForIntegrator state = tree_.GetState();
            state.Move(1.0, way);
            tree_.Place(state);
        }
    }

    /// Of a joint that the tree cannot follow, and of those that it is made of.
    void KeepTurningStops(VEQDynJoint& joint) {
        std::vector<Drive> stops;
        AddTurningStops(joint, stops);
        if (!stops.empty()) unfollowed_.push_back(&joint);
        for (const auto& part : joint.GetElementaryJoints())
            KeepTurningStops(*part);
    }

    /// As they push where the mechanism stands now.
    void AddTurningStops(VEQDynJoint& joint, std::vector<Drive>& drives) {
        VEQDynConstraintRow rows[2 * VEQDynJoint::maxRows] = {};
        const int nbRows = joint.BuildRows(0.0, rows);
        for (int i = 0; i < nbRows; ++i) {
            const bool isFollowed =
                std::ranges::any_of(tree_.GetStep().GetDrives().GetFollowed(),
                                    [&](const Drive& drive) { return drive.joint == &joint && drive.row == i; });
            if (!rows[i].IsStop() || isFollowed) continue;
            drives.push_back(tree_.GetStep().GetDrives().Linearize(joint, i, rows[i]));
            Soften(drives.back(), drives.back().IsSoft() ? drives.back().stiffness : HUGE_VAL);
        }
    }

    /// Lets what presses against a stop swing on it, not too fast. True: the stop is as stiff as it is to be.
    bool Soften(Drive& stop, double stiffness) {
        Values column(states_.size(), 0.0);
        stop.Push(1.0, column);
        tree_.GetDynamics().ComputeResponse(column);
        const double response = SquareNorm(column);
        const double most = response > 0.0 ? square_ / response : 0.0;
        stop.stiffness = std::min(stiffness, most);
        return stiffness <= most;
    }

    /// Whether there is something that may hold the mechanism once it has fallen there: a stop, a slack rope, a buffer.
    bool MayLand() const {
        const auto isOneSided = [](const VEQDynSpringBase* spring) {
            return spring->GetSpringState() == eExtension || spring->GetSpringState() == eCompression;
        };
        return !stops_.empty() || !softStops_.empty() || !unfollowed_.empty() ||
               std::ranges::any_of(tree_.GetEquations().GetParts().springs, isOneSided);
    }

    /// From end to end of each spring that pushes alone.
    std::vector<VEQTYV3Vector> MeasureBuffers() const {
        std::vector<VEQTYV3Vector> ways;
        for (const VEQDynSpringBase* spring : tree_.GetEquations().GetParts().springs) {
            if (spring->GetSpringState() == eCompression)
                ways.push_back(spring->GetForceB().GetApplicationPoint() - spring->GetForceA().GetApplicationPoint());
        }
        return ways;
    }

    bool Search() {
        constexpr int maxRounds = 700;  // for as long as stops grow stiffer
        constexpr double exact = 1e-9;  // share of the tolerances, unless rounding errors are larger
        isHeld_.assign(states_.size(), false);
        Move(0.0);  // back to the stops that it has passed
        Measure();
        creep_ = {MeasureError(tolerances_), MeasureError(units_)};
        rest_ = std::max(1.0, rounding * creep_.error);
        for (; round_ < maxRounds && creep_.error > exact && creep_.goesOn; ++round_) {
            ChooseUnknowns();
            if (unknowns_.empty()) break;
            Differentiate();
            if (creep_.resistance == 0.0 && !ChooseResistance()) return false;
            if (!TakeStep()) break;
        }
        return creep_.error <= rest_ || creep_.isThere;
    }

    /// By how strongly the mechanism answers. False: nothing holds it anywhere.
    bool ChooseResistance() {
        constexpr double weak = 1e-3;
        creep_.resistance = 2.0 * derivatives_.cwiseAbs().rowwise().sum().maxCoeff();
        if (!MayLand() && !(creep_.resistance > 0.0)) return false;
        creep_.isFalling = MayLand() && creep_.resistance < weak;
        if (creep_.isFalling) creep_.resistance = 1.0;
        return true;
    }

    /// With as much resistance as it takes. False: it gets no nearer.
    bool TakeStep() {
        constexpr int maxAttempts = 40;
        const VEQDynRRDataForIntegrator here = tree_.GetState();
        const Values before = accelerations_;
        const std::vector<bool> wasHeld = isHeld_;
        const std::vector<VEQTYV3Vector> buffers = MeasureBuffers();
        for (int attempt = 0; attempt < maxAttempts; ++attempt) {
            // Farther than that the equations cannot tell, but where a mechanism falls until something stops it.
            constexpr double farthest = 1.0;  // radians, or share of the size
            if (ComputeWay(creep_.resistance) && (MayLand() || MeasureLength(way_) <= farthest)) {
                Move(1.0);
                Measure();
                const double push = MeasureError(units_);
                const bool isNearest = creep_.error <= rest_ && push >= creep_.push;  // that rounding lets it
                // Whoever falls on a buffer must not fall through it at once.
                const bool hasPassed = !std::ranges::equal(
                    buffers, MeasureBuffers(), [](const auto& a, const auto& b) { return Dot(a, b) > 0.0; });
                if (!isNearest && !hasPassed && Accept(push, attempt == 0 ? 0.8 : 1.0, isHeld_ != wasHeld)) return true;
                tree_.Place(here);
                if (isNearest) return false;
                accelerations_ = before;
            }
            creep_.resistance = 4.0 * creep_.resistance + 1e-12;
        }
        return false;
    }

    /// Whether the way was a good one. What a stiff spring makes of a way across it says nothing: the next way shows
    /// how far it still is.
    bool Accept(double push, double mostResistance, bool isHeldAnew) {
        constexpr double mostGrowth = 2.0;
        constexpr double weakest = 1e-12;  // resistance, by which it falls as far as any stop may be
        const bool hasLanded = creep_.isFalling && isHeldAnew;  // now other things accelerate
        const double length = MeasureLength(way_), growth = length > 0.0 ? MeasureNextLength() / length : 1.0;
        creep_.isThere = creep_.isNearing && growth > 0.5 && length < rounding;
        if (!(growth <= mostGrowth || hasLanded || creep_.isThere)) return false;
        const bool isSame = push == creep_.push;
        creep_.isNearing = growth < 0.5;
        creep_.isFalling = MayLand() && isSame;
        creep_.resistance *= hasLanded ? 0.0 : creep_.isFalling ? 0.01 : std::min(growth, mostResistance);
        const bool isCreeping = !isSame || hasLanded || (creep_.isFalling && creep_.resistance > weakest);
        creep_.goesOn = isCreeping && !creep_.isThere;
        creep_.push = push;
        creep_.error = MeasureError(tolerances_);
        return true;
    }

    /// Accelerations as the mechanism stands, while what is held holds.
    void Measure() {
        tree_.GetStep().MeasureAccelerations(accelerations_);
        const VEQDynRRDataForIntegrator& state = tree_.GetState();
        drives_ = softStops_;
        drives_.insert(drives_.end(), stops_.begin(), stops_.end());
        for (VEQDynJoint* joint : unfollowed_)
            AddTurningStops(*joint, drives_);
        const auto holdAlong = [&](std::vector<Drive::Term> terms) {
            Drive& drive = drives_.emplace_back();
            drive.terms = std::move(terms);
            drive.target = drive.GetRate(state.velocities);
            drive.lower = -HUGE_VAL;
            drive.upper = HUGE_VAL;
        };
        for (std::size_t i = 0; i < states_.size(); ++i) {
            if (states_[i] == sSENone) holdAlong({{0, i, 1.0}});
        }
        for (Hold& hold : holds_) {
            std::vector<Drive::Term> terms = hold.isCoordinate ? std::vector<Drive::Term>() : FindTerms(hold);
            hold.drive = terms.empty() ? -1 : static_cast<int>(drives_.size());
            if (!terms.empty()) holdAlong(std::move(terms));
        }
        holders_.Choose(accelerations_, state);
        isHeld_.assign(states_.size(), false);
        for (Drive& drive : drives_) {
            if (drive.manner != Drive::eHolds) continue;
            if (drive.terms.size() == 1) isHeld_[drive.terms[0].velocity] = true;
            drive.role = VEQDynConstraintRow::Role::eHolds;  // which would pull it back by the last digits
            drive.target = drive.GetRate(state.velocities);
        }
        holders_.Act(state, accelerations_);
    }

    /// Sum of the accelerations in these units.
    double MeasureError(const Values& units) const {
        double sum = 0.0;
        for (std::size_t i = 0; i < accelerations_.size(); ++i)
            sum += isHeld_[i] ? 0.0 : std::abs(accelerations_[i]) / units[i];
        return std::isfinite(sum) ? sum : HUGE_VAL;
    }

    void ChooseUnknowns() {
        unknowns_.clear();
        for (std::size_t i = 0; i < states_.size(); ++i) {
            if (isHeld_[i]) continue;
            if (states_[i] != sSEVelocity) unknowns_.push_back({i, true});
            if (states_[i] != sSEPosition) unknowns_.push_back({i, false});
        }
    }

    /// Of the accelerations that belong to the unknowns.
    Values GetAccelerations() const {
        Values values;
        for (const Unknown& unknown : unknowns_)
            values.push_back(accelerations_[unknown.velocity]);
        return values;
    }

    /// Each column is what an unknown changes of them.
    void Differentiate() {
        constexpr double small = 1e-6;
        const int n = unknowns_.size();
        derivatives_.resize(n, n);
        const VEQDynRRDataForIntegrator here = tree_.GetState();
        const Values start = accelerations_, before = GetAccelerations();
        for (int k = 0; k < n; ++k) {
            way_.assign(n, 0.0);
            way_[k] = small;
            Move(1.0);
            tree_.GetStep().MeasureAccelerations(accelerations_);
            for (const Hold& hold : holds_) {
                if (hold.drive >= 0) drives_[hold.drive].terms = FindTerms(hold);
            }
            holders_.Act(tree_.GetState(), accelerations_);
            const Values after = GetAccelerations();
            for (int i = 0; i < n; ++i)
                derivatives_(i, k) = (after[i] - before[i]) / small;
            tree_.Place(here);
        }
        accelerations_ = start;
    }

    /// (resistance − ∂a/∂x) way = a. False: there are ways that would lead back up.
    bool ComputeWay(double resistance) {
        const int n = unknowns_.size();
        Eigen::MatrixXd matrix = -derivatives_;
        matrix.diagonal().array() += resistance;
        if (!DoAllWaysLeadDown(matrix)) return false;
        if (factors_.Factorize(Dense::Factorisation::Kind::General, n, n, matrix.data()) != n) return false;
        way_ = GetAccelerations();
        factors_.Solve(1, way_.data(), n);
        return true;
    }

    /// Whether the energy grows along every way, by that matrix: the masses times it are positive. Otherwise the way
    /// might lead to where the mechanism stands on its head.
    bool DoAllWaysLeadDown(const Eigen::MatrixXd& matrix) const {
        const int n = unknowns_.size();
        Eigen::MatrixXd energy = Eigen::MatrixXd::Zero(n, n);
        for (int k = 0; k < n; ++k) {
            if (!unknowns_[k].isPosition) continue;
            Values column(states_.size(), 0.0);
            for (int i = 0; i < n; ++i)
                column[unknowns_[i].velocity] += unknowns_[i].isPosition ? matrix(i, k) : 0.0;
            tree_.GetDynamics().GetTree().FindMomenta(column.data());
            for (int i = 0; i < n; ++i) {
                if (!unknowns_[i].isPosition) continue;
                energy(i, k) += 0.5 * column[unknowns_[i].velocity];
                energy(k, i) += 0.5 * column[unknowns_[i].velocity];
            }
        }
        if (!(energy.diagonal().minCoeff() >= 0.0)) return false;
        const Eigen::VectorXd units =
            energy.diagonal().unaryExpr([](double whole) { return whole > 0.0 ? 1.0 / std::sqrt(whole) : 0.0; });
        energy = units.asDiagonal() * energy * units.asDiagonal();
        return energy.ldlt().vectorD().minCoeff() >= -rounding;
    }

    /// The largest turn, or share of the size.
    double MeasureLength(const Values& way) const {
        double longest = 0.0;
        for (std::size_t i = 0; i < unknowns_.size(); ++i)
            longest = std::max(longest, std::abs(way[i]) / units_[unknowns_[i].velocity]);
        return longest;
    }

    /// Of the way that the last equations would give from here on.
    double MeasureNextLength() {
        Values next = GetAccelerations();
        factors_.Solve(1, next.data(), next.size());
        const double length = MeasureLength(next);
        return std::isfinite(length) ? length : HUGE_VAL;
    }

    void Move(double share) {
        VEQDynRRDataForIntegrator state = tree_.GetState();
        Values rates(state.velocities.size(), 0.0);
        for (std::size_t i = 0; i < unknowns_.size(); ++i)
            (unknowns_[i].isPosition ? rates : state.velocities)[unknowns_[i].velocity] += share * way_[i];
        state.Move(1.0, rates);
        for (const Drive& stop : stops_) {
            const Drive::Term& term = stop.terms[0];
            const auto allowed = states_[term.velocity];
            const bool mayMove = allowed == sSEPosition || allowed == sSEPositionVelocity;
            if (mayMove && stop.GetDepth(state) > 0.0) state.positions[term.position] = term.factor * stop.target;
        }
        tree_.Place(state);
        GoBackToHolds();
    }

    VEQDynRRTree& tree_;
    std::vector<TYVDynStaticEquilibriumJointStateEnum> states_;  // what may be changed of each degree of freedom
    Values tolerances_;                                          // accelerations that still count as rest
    Values units_;                                               // a radian, or the size of the mechanism
    std::vector<Drive> stops_, softStops_;
    Values stiffnesses_;                    // that the soft ones are to have in the end; infinite: hard
    double square_ = 0.0;                   // of the highest frequency that they may have for now
    std::vector<VEQDynJoint*> unfollowed_;  // with stops that push along other coordinates wherever the mechanism goes

    std::vector<Hold> holds_;
    std::vector<Drive> drives_;  // that hold what may not move, and what lies at a stop
    FollowedDrives holders_{tree_.GetDynamics(), drives_};
    std::vector<bool> isHeld_;
    static constexpr double rounding = 1e-9;  // of a way, and of what pushes at the start
    /// How the search goes.
    struct Creep {
        double error = 0.0;  // sum of the accelerations, by their tolerances
        double push = 0.0;   // likewise, but for these, which may differ by orders of magnitude: tells a good step
        double resistance = 0.0;
        bool isFalling = false;                   // until it meets a stop
        bool isNearing = false, isThere = false;  // as far as rounding lets it
        bool goesOn = true;
    } creep_;
    double rest_ = 1.0;  // error with which it counts as resting
    int round_ = 0;
    std::vector<Unknown> unknowns_;
    Values accelerations_, way_;
    Eigen::MatrixXd derivatives_;
    Dense::Factorisation factors_;  // of the last way
};

}  // namespace

bool FindEquilibrium(VEQDynRRTree& tree, const std::vector<VEQDynPublicRef<VEQDynJoint>>& joints,
                     const EquilibriumSearch& search, double linearTolerance, double angularTolerance) {
    StaticEquilibrium equilibrium(tree, joints, search, linearTolerance, angularTolerance);
    if (search.method == eSESymplecticEuler && equilibrium.MayChangeSpeeds()) return false;
    return equilibrium.Find();
}
