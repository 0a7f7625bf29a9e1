#include "Joint/Controllers/VEQDynKeyframeConstraint.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "Joint/Controllers/Pursuit.h"
#include "Model/Simulation.h"
#include "Model/VEQDynWorld.h"
#include "Numerics/Integrators/FreeRotation.h"

namespace {

constexpr double timeToCatchUp = 0.1;  // seconds
constexpr double gravityOnEarth = 9.81;

/// Turn from one orientation to another: its axis times its angle, which is at most half a turn.
VEQTYV3Vector MeasureTurn(const VEQTYV3x3Matrix& from, const VEQTYV3x3Matrix& to) {
    VEQTYVQuaternion turn;
    turn.ImportMatrix(to * from.Transpose());
    double angle;
    VEQTYV3Vector axis;
    turn.GetAngleAxis(angle, axis, 0.0);
    return angle * axis;
}

double MeasureAlong(const VEQDynWrench& load, const VEQDynTwist& motion) {
    return Dot(load.force, motion.linear) + Dot(load.torque, motion.angular);
}

/// Largest answer of a body to a torque of one, or nearly so. For one that cannot turn, a metre counts as a turn.
double MeasureTurning(const VEQDynBodyState& state) {
    const VEQTYV3x3Matrix& inverse = state.worldInverseInertia;
    const double turning = std::max({inverse(0, 0), inverse(1, 1), inverse(2, 2)});
    return turning > 0.0 ? turning : state.inverseMass;
}

}  // namespace

void VEQDynKeyframeConstraint::SetTarget(const Target& target) {
    const bool isFirst = !target_.position && !target_.rotation;
    const double missed = MeasureWay(MeasureLag());
    const unsigned run = GetSolver()->GetNbRuns();
    if (std::exchange(run_, run) != run) interval_ = GetSolver()->GetTimeLeftInCall();
    if (!isFirst) {
        memory_.led = {};
        if (target.position) memory_.led.linear = *target.position - *target_.position;
        if (target.rotation) memory_.led.angular = MeasureTurn(*target_.rotation, *target.rotation);
    }
    target_ = target;
    hit_ = -std::exchange(memory_.back, {});
    hit_.Normalize();
    if (isFirst) memory_.led = MeasureLag();
    const double added = MeasureWay(memory_.led);
    const double leap = std::min(MeasureWay(target.leap), added), lacking = missed + leap;
    memory_.missed = lacking > 0.0 ? lacking / (missed + added) : 0.0;
    BeginLeap(missed, leap);
    if (!isFirst) AveragePace();
    formerAlong_ = memory_.along;
    caution_ = memory_.caution;
}

/// Where the target is within reach over a few steps only, or the hand would seem to get nowhere for a while after it
/// has set out.
void VEQDynKeyframeConstraint::AveragePace() {
    constexpr double fewSteps = 10.0;
    const double time = GetSolver()->GetWholeStep(),
                 least = wayInMechanism && wayInMechanism->isBeyondReach ? 0.0 : 1.0 / fewSteps,
                 share = std::clamp(time / timeToCatchUp, least, 1.0);
    memory_.meanPace = (1.0 - share) * memory_.meanPace + share / time * memory_.led;
}

/// What is left of leaps, now that the target of a body that has missed so much leaps by a way.
void VEQDynKeyframeConstraint::BeginLeap(double missed, double way) {
    leap_ = memory_.leap;
    const bool isThere = IsForPointAlone() && way == 0.0 && missed <= GetSolver()->GetWholeStep() * GetSpeedOfFall();
    leap_.left = isThere ? 0.0 : std::min(leap_.left, missed) + way;
    leap_.share = leap_.left > 0.0 ? leap_.left / (missed + way) : 0.0;
    memory_.leap = leap_;
}

void VEQDynKeyframeConstraint::Stay() {
    memory_.led = target_.leap = {};
    formerAlong_ = memory_.along;
    caution_ = memory_.caution;
    BeginLeap(MeasureWay(MeasureLag()), 0.0);
}

VEQDynTwist VEQDynKeyframeConstraint::MeasureLag() const {
    const VEQTYVTransformation& body = GetBodyA().GetTransformationRef();
    VEQDynTwist lag;
    if (target_.position) lag.linear = *target_.position - body * target_.point;
    if (target_.rotation) lag.angular = MeasureTurn(body.GetMatrix(), *target_.rotation);
    return lag;
}

/// A turn counts as far as it takes the point.
double VEQDynKeyframeConstraint::MeasureWay(const VEQDynTwist& way) const {
    VEQTYV3Vector shift = way.linear;
    if (target_.freeDirection) shift -= Dot(shift, *target_.freeDirection) * *target_.freeDirection;
    return shift.Norm() + GetReach() * way.angular.Norm();
}

/// Share of the body's way that one of its target takes it.
double VEQDynKeyframeConstraint::MeasureShare(const VEQDynTwist& ofTarget) const {
    Aim aims[mostAims] = {};
    double square = 0.0, along = 0.0;
    for (const Aim& aim : std::span(aims, ListAims(aims))) {
        const double way = wayInMechanism ? MeasureAlong(aim.load, wayInMechanism->motion) : aim.way,
                     led = Dot(aim.direction, aim.kind == DOF_ROTATE ? ofTarget.angular : ofTarget.linear);
        square += way * way / (aim.unit * aim.unit);
        along += way * led / (aim.unit * aim.unit);
    }
    return square > 0.0 ? along / square : 0.0;
}

int VEQDynKeyframeConstraint::ListAims(Aim (&aims)[mostAims]) const {
    int nbAims = 0;
    const VEQTYVTransformation& body = GetBodyA().GetTransformationRef();
    const VEQDynBodyState& state = GetBodyA().GetState();
    const VEQTYV3Point point = body * target_.point;
    const VEQTYV3Vector arm = point - VEQTYV3Point(state.comPosition),
                        turn = target_.rotation ? MeasureTurn(body.GetMatrix(), *target_.rotation) : VEQTYV3Vector();
    const auto add = [&](VEQDynDofKind kind, const VEQTYV3Vector& direction, double way) {
        const VEQDynWrench load =
            kind == DOF_ROTATE ? VEQDynWrench{{}, direction} : VEQDynWrench{direction, Cross(arm, direction)};
        aims[nbAims++] = {kind, direction, way, 1.0, load, arm};
    };
    if (target_.position) {
        VEQTYV3Vector way = *target_.position - point;
        if (target_.rotation) {
            // The centre of mass goes straight on while the point turns about it.
            way += arm + Cross(turn, arm) - *target_.rotation * body.GetMatrix().MultTranspose(arm);
        }
        if (target_.freeDirection) {
            VEQTYV3Vector u, w;
            ComputeOrthonormalBasis(*target_.freeDirection, u, w);
            add(DOF_TRANSLATE, u, Dot(way, u));
            add(DOF_TRANSLATE, w, Dot(way, w));
        } else {
            for (int i = 0; i < 3; ++i)
                add(DOF_TRANSLATE, VEQTYV3x3Matrix().GetColumn(i), way[i]);
        }
    }
    const double turning = MeasureTurning(state);
    for (int i = 0; i < nbAims && turning > 0.0; ++i)
        aims[i].unit = std::sqrt(state.inverseMass / turning + arm.SquareNorm());
    if (target_.rotation) {
        VEQTYV3Vector axis = turn, u, w;
        if (!(axis.Normalize() > 0.0)) axis = body.GetMatrix().GetColumn(0);
        ComputeOrthonormalBasis(axis, u, w);
        add(DOF_ROTATE, axis, Dot(turn, axis));
        add(DOF_ROTATE, u, 0.0);
        add(DOF_ROTATE, w, 0.0);
    }
    return nbAims;
}

double VEQDynKeyframeConstraint::GetReach() const {
    Aim aims[mostAims] = {};
    if (ListAims(aims) > 0 && aims[0].kind == DOF_TRANSLATE) return aims[0].unit;
    const VEQDynWorld* world = GetSolver()->GetWorld();
    return world ? world->GetMetre() : 1.0;
}

/// The rows stand for motions of B relative to A, and B is at rest: what they ask for is the speed of A.
int VEQDynKeyframeConstraint::ListRows(Row (&rows)[6]) const {
    Aim aims[mostAims] = {};
    int nbRows = 0;
    const VEQDynBodyState& state = GetBodyA().GetState();
    const double turning = std::sqrt(MeasureTurning(state));
    const int nbAims = ListAims(aims);
    const double reach = aims[0].unit, softness = wayInMechanism ? wayInMechanism->softness : 0.0;
    const auto getSoftness = [&](const Aim& aim) {
        if (aim.kind == DOF_TRANSLATE || softness == 0.0) return softness;
        return 1.0 / Dot(aim.direction, wayInMechanism->holdOfTurns * aim.direction);
    };
    const auto add = [&](const Aim& aim, double strength) {
        const auto measure = [&](const VEQDynTwist& motion) { return MeasureAlong(aim.load, motion); };
        rows[nbRows++] = {.kind = aim.kind,
                          .direction = aim.direction,
                          .way = wayInMechanism ? measure(wayInMechanism->motion) : aim.way,
                          .response = measure(GetBodyA().ComputeResponse(aim.load)),
                          .unit = turning * aim.unit,
                          .strength = strength,
                          .softness = getSoftness(aim)};
    };
    for (const Aim& aim : std::span(aims, nbAims))
        add(aim, aim.kind == DOF_ROTATE ? maximumTorque : maximumForce);
    if (!target_.position || target_.rotation) return nbRows;
    // Who holds a body by a point turns it no harder than he pulls.
    const bool isForced = wayInMechanism && wayInMechanism->isForced;
    const double strength = isForced ? std::min(maximumTorque, maximumForce * reach) : 0.0;
    for (int i = 0; i < 3; ++i) {
        const VEQTYV3Vector axis = VEQTYV3x3Matrix().GetColumn(i);
        add({DOF_ROTATE, axis, 0.0, 1.0, {{}, axis}, {}}, strength);
    }
    return nbRows;
}

void VEQDynKeyframeConstraint::Remember(const JointPose&, double) {
    swerve_.reset();
    memory_.isLedByJoints = wayInMechanism && !wayInMechanism->isLoose;
    nbRows_ = ListRows(rows_);
    nbDriven_ = nbRows_;
    while (nbDriven_ > 0 && rows_[nbDriven_ - 1].strength == 0.0)
        --nbDriven_;
}

void VEQDynKeyframeConstraint::AddActions(JointRows& rows) const {
    Row own[6];
    const int nbRows = ListRows(own);
    rows.HoldAt(GetBodyA().GetTransformationRef() * target_.point);
    for (int i = 0; i < nbRows; ++i) {
        VEQDynConstraintRow& row = rows.Add(own[i].kind, own[i].direction);
        row.role = VEQDynConstraintRow::Role::eDrives;
        row.isForStep = true;
        row.strength = own[i].strength;
        row.softness = own[i].softness * rows.GetStep();
    }
}

namespace {

/// What forces along some rows can reach, measured by the masses that they move; joints may forbid the rest.
class Reach {
public:
    using Vector = Eigen::Matrix<double, Eigen::Dynamic, 1, Eigen::ColMajor, 6, 1>;

    /// The rows come first among those whose responses stand in lines of so many.
    template <class Row>
    Reach(std::span<const Row> rows, const double* responses, int stride) : units_(rows.size()) {
        const auto n = units_.size();
        Matrix matrix(n, n);
        for (int i = 0; i < n; ++i)
            units_(i) = rows[i].unit;
        for (int i = 0; i < n; ++i) {
            for (int k = 0; k < n; ++k)
                matrix(i, k) = responses[i * stride + k] / (units_(i) * units_(k));
        }
        modes_.compute(0.5 * (matrix + matrix.transpose()));
    }

    /// Takes away from a motion what is out of reach.
    void Project(Vector& motion) const {
        motion = (modes_.eigenvectors() * GetShares(motion.cwiseQuotient(units_))).cwiseProduct(units_);
    }
    /// Impulses that make a motion within reach. With some damping they leave out what would take large ones.
    Vector ComputeImpulses(const Vector& motion, double damping = 0.0) const {
        Vector shares = GetShares(motion.cwiseQuotient(units_));
        for (int i = 0; i < shares.size(); ++i) {
            const double response = modes_.eigenvalues()(i);
            if (shares(i) != 0.0) shares(i) /= response + damping * damping / response;
        }
        return (modes_.eigenvectors() * shares).cwiseQuotient(units_);
    }

private:
    using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor, 6, 6>;

    Vector GetShares(const Vector& motion) const {
        constexpr double rounding = 1e-7;
        Vector shares = modes_.eigenvectors().transpose() * motion;
        for (int i = 0; i < shares.size(); ++i) {
            if (!(modes_.eigenvalues()(i) > rounding)) shares(i) = 0.0;
        }
        return shares;
    }

    Vector units_;
    Eigen::SelfAdjointEigenSolver<Matrix> modes_;
};

}  // namespace

void VEQDynKeyframeConstraint::ChooseSpeeds(const double* responses, double timeLeft, double straight, double* speeds) {
    std::fill_n(speeds, nbRows_, 0.0);
    const int n = nbDriven_;
    if (n == 0) return;
    Reach::Vector ways(n);
    for (int i = 0; i < n; ++i)
        ways(i) = rows_[i].way;
    if (responses && !wayInMechanism) Reach(std::span<const Row>(rows_, n), responses, nbRows_).Project(ways);
    const bool mayTurn = straight > 0.0 && IsForPointAlone();
    const double least = mayTurn && !(leap_.share > 0.0) ? GetLeastRate(timeLeft) : 0.0,
                 chosen = std::max(ChooseRate(timeLeft), least),
                 rate = GoCautiously(std::min(chosen, Pursue(timeLeft)));
    Eigen::Map<Reach::Vector>(speeds, n) = rate * ways;
    if (mayTurn) FollowBend(rate, responses, straight, speeds);
    HitAsItCame(speeds);
}

/// The point goes round on an arc wherever the body turns otherwise than on the way to its target. Until it is known
/// how far that takes it in this step, the present turn tells.
void VEQDynKeyframeConstraint::FollowBend(double rate, const double* responses, double h, double* speeds) {
    const VEQTYV3Vector planned =
        ComputeSwerve(wayInMechanism ? h * rate * wayInMechanism->motion.angular : VEQTYV3Vector());
    const bool isTurned = wayInMechanism && wayInMechanism->isForced;
    if (!swerve_) swerve_ = isTurned ? planned : ComputeSwerve(h * GetBodyA().GetState().angularVelocity);
    const VEQTYV3Vector missing = 1.0 / h * (planned - *swerve_);
    double faster[mostAims];
    for (int i = 0; i < nbDriven_; ++i)
        faster[i] = rows_[i].kind == DOF_TRANSLATE ? Dot(rows_[i].direction, missing) : 0.0;
    if (responses) LeaveToJoints(responses, faster);
    for (int i = 0; i < nbDriven_; ++i)
        speeds[i] += faster[i];
}

/// How far the point leaves its tangent by a turn about the centre of mass.
VEQTYV3Vector VEQDynKeyframeConstraint::ComputeSwerve(const VEQTYV3Vector& turn) const {
    const VEQTYV3Vector arm =
        GetBodyA().GetTransformationRef() * target_.point - VEQTYV3Point(GetBodyA().GetState().comPosition);
    return MakeTurn(turn).GetMatrix() * arm - arm - Cross(turn, arm);
}

double VEQDynKeyframeConstraint::NoteSwerve(const VEQTYV3Vector& swerve, double h) {
    constexpr double slight = 0.1;  // of what bodies fall in a step: who is that near is there in the next one
    if (!swerve_) return 0.0;
    const double news = (swerve - *std::exchange(swerve_, swerve)).Norm();
    return news / (slight * h * GetSpeedOfFall());
}

/// Share of its way that the body is to go in a unit of time. What it has missed it makes up for calmly, and for leaps
/// of its target gently.
double VEQDynKeyframeConstraint::ChooseRate(double timeLeft) {
    const double ofTarget = std::clamp(MeasureShare(memory_.led - target_.leap), 0.0, 1.0);
    memory_.leap = {};
    const double gentle = leap_.share > 0.0 ? GetGentleRate() : 0.0;
    const auto getRate = [&](double missed, double most) {
        const double late = GetShareOfCatchingUp(missed), leap = late * leap_.share;
        return std::min(GetRate(late, timeLeft) - leap * GetRate(1.0, timeLeft), most) + leap * gentle;
    };
    return std::max(getRate(FindMissed(), GetCalmRate(timeLeft)), getRate(1.0 - ofTarget, GetSteadyRate()));
}

double VEQDynKeyframeConstraint::GetSpeedOfFall() const {
    const VEQDynWorld* world = GetSolver()->GetWorld();
    return GetSolver()->GetWholeStep() * gravityOnEarth * (world ? world->GetMetre() : 1.0);
}

/// Nobody makes up for what he lacks more slowly than a body falls that begins to: so what is no farther than that
/// takes it in a step is made up for at once, and the errors of steps do not add up. Leaps of the target are another
/// matter: they are followed gently.
double VEQDynKeyframeConstraint::GetLeastRate(double timeLeft) const {
    const double way =
        wayInMechanism ? std::max(GetWayOfPoint().linear.Norm(), wayInMechanism->widest) : MeasureWay(MeasureLag());
    return 1.0 / std::max(timeLeft, way / GetSpeedOfFall());
}

/// Who has waited for a blow makes up for that when it is over, or he would throw the other one too far.
void VEQDynKeyframeConstraint::HitAsItCame(double* speeds) const {
    if (hit_ == VEQTYV3Vector()) return;
    const VEQDynBodyState& state = GetBodyA().GetState();
    const VEQTYV3Vector arm = GetBodyA().GetTransformationRef() * target_.point - VEQTYV3Point(state.comPosition),
                        pace = state.linearVelocity + Cross(state.angularVelocity, arm);
    double faster = -std::max(Dot(pace, hit_), 0.0);
    const auto visit = [&](const auto& change) {
        for (int i = 0; i < nbDriven_; ++i) {
            if (rows_[i].kind == DOF_TRANSLATE) change(speeds[i], Dot(rows_[i].direction, hit_));
        }
    };
    visit([&](double speed, double along) { faster += speed * along; });
    if (faster > 0.0) visit([&](double& speed, double along) { speed -= faster * along; });
}

/// What joints do not allow is not missed. But what has been held back near a dead centre sets out for there by a way
/// on which others go far, and the farther they do, the more of it counts as missed.
double VEQDynKeyframeConstraint::FindMissed() const {
    if (!memory_.isLedByJoints) return memory_.missed;
    const auto [linear, angular] = GetWayOfPoint();
    const double turn = target_.rotation ? GetReach() * angular.Norm() : 0.0, way = std::max(linear.Norm(), turn),
                 widest = wayInMechanism->widest, ofWidest = way < widest ? way / widest : 1.0;
    return std::clamp(1.0 - ofWidest * ofWidest * MeasureShare(memory_.led - target_.leap), 0.0, memory_.missed);
}

/// As the joints let it go.
VEQDynTwist VEQDynKeyframeConstraint::GetWayOfPoint() const {
    const auto& [linear, angular] = wayInMechanism->motion;
    const VEQTYV3Vector arm =
        GetBodyA().GetTransformationRef() * target_.point - VEQTYV3Point(GetBodyA().GetState().comPosition);
    return {linear + Cross(angular, arm), angular};
}

/// Share of the way that is gone calmly, if the body lacked a share of it before it got this target. With missedⁿ it
/// goes up to n times as fast as its target to make up for that. In joint coordinates loose bodies go a third faster at
/// most: they would fling the doors that they are dragged into.
double VEQDynKeyframeConstraint::GetShareOfCatchingUp(double missed) const {
    const bool isGentle = GetSolver()->IsInJointCoordinates() && !memory_.isLedByJoints;
    return std::pow(missed, isGentle ? 4.0 / 3.0 : 2.0);
}

/// Where something has kept the body from following, the way there may lead round a corner, and others far round.
double VEQDynKeyframeConstraint::GetRate(double calm, double timeLeft) {
    return (1.0 - calm) / timeLeft + calm / std::max(timeLeft, timeToCatchUp);
}

/// After a leap of its target the body speeds up gently, and brakes in time. In the special mode, where every step
/// begins at rest, it is as fast at once as it would get.
double VEQDynKeyframeConstraint::GetGentleRate() {
    constexpr double stepsToFollow = 5.0;
    const bool isSpecial = GetSolver()->IsSpecialModeActive();
    const double step = GetSolver()->GetWholeStep(), metre = GetSolver()->GetWorld()->GetMetre(),
                 factor = isSpecial ? 10.0 : 1.0;
    const auto [linear, angular] = wayInMechanism ? GetWayOfPoint() : MeasureLag();
    const double way = target_.position ? std::max(linear.Norm(), wayInMechanism ? wayInMechanism->widest : 0.0) : 0.0,
                 turn = target_.rotation ? angular.Norm() : 0.0;
    double rate = 0.5 / (stepsToFollow * step);
    const auto limit = [&](double length, double present, double strongest, double fastest) {
        if (length == 0.0) return;
        rate = std::min({rate, std::sqrt(2.0 * factor * strongest / length), factor * fastest / length});
        if (!isSpecial) rate = std::min(rate, (present + step * strongest) / length);
    };
    limit(way, leap_.speed, metre, 150.0 * metre);
    limit(turn, leap_.spin, 100.0, 15.0);
    memory_.leap = {(1.0 - step * rate) * leap_.left, leap_.share, rate * way, rate * turn};
    return rate;
}

/// Near a dead centre others go far while the hand hardly moves, and so does a loose body that it tips over. Only a
/// part of such a way suits its speed, and the rest is gone calmly: no faster than a fall would take them that far. Nor
/// do mechanisms speed up faster than they would fall, or a far way out of a dead centre would tear their joints open.
/// What is no farther than that takes it in a step is made up for at once, or the errors of short steps would add up.
double VEQDynKeyframeConstraint::GetCalmRate(double timeLeft) const {
    if (!wayInMechanism || !(wayInMechanism->widest > 0.0)) return HUGE_VAL;
    const bool isLoose = wayInMechanism->isLoose;
    const double widest = wayInMechanism->widest;
    const double mostSpeed = wayInMechanism->isFree ? 1.0 : 3.0;  // as a multiple of that of the hand
    const Simulation& solver = *GetSolver();
    const double gravity = gravityOnEarth * (solver.GetWorld() ? solver.GetWorld()->GetMetre() : 1.0);
    double rest = std::min(1.0 / std::max(timeLeft, timeToCatchUp), std::sqrt(2.0 * gravity / widest));
    rest = std::max(rest, GetSpeedOfFall() / widest);
    if (!isLoose && !solver.IsSpecialModeActive())  // there every step begins at rest
        rest = std::min(rest, std::max(wayInMechanism->rate, 0.0) + solver.GetWholeStep() * gravity / widest);
    return mostSpeed * GetPaceOfHand() / widest + rest;
}

/// As fast as the mechanism already goes, or soon may: gears and the far end of a door are faster than the hand
/// wherever they stand, and keep up with it. Near a dead centre they would have to speed up ever more.
double VEQDynKeyframeConstraint::GetSteadyRate() const {
    if (!wayInMechanism || wayInMechanism->isLoose) return 0.0;
    return (1.0 + GetSolver()->GetWholeStep() / timeToCatchUp) * std::max(wayInMechanism->rate, 0.0);
}

/// The nearest place to a target out of reach may look as if it were ahead from either side of it, and whoever went on
/// at the usual rate would swing about it for ever. So each time that the hand turns the point round there, farther
/// than its target goes back, it leads it half as far, until nobody sees it, and else soon farther again.
double VEQDynKeyframeConstraint::GoCautiously(double rate) {
    constexpr double visible = 1e-4;  // metres
    memory_.caution = {};
    if (!wayInMechanism || !wayInMechanism->isBeyondReach) return rate;
    const VEQDynWorld* world = GetSolver()->GetWorld();
    const double step = GetSolver()->GetWholeStep(), metre = world ? world->GetMetre() : 1.0;
    const VEQTYV3Vector way = GetWayOfPoint().linear;
    const double back = -step * Dot(caution_.pace, way), ledBack = std::max(Dot(memory_.led.linear, way), 0.0);
    const bool turnsRound = back > ledBack + visible * metre * way.Norm();
    const double share =
        turnsRound ? 0.5 * caution_.share : std::min((1.0 + step / timeToCatchUp) * caution_.share, 1.0);
    memory_.caution = {share, share * rate * way};
    return share * rate;
}

/// A turn counts as far as it takes the point. A hand that trembles, or whose target depends on where the body is,
/// hardly gets on: who lags behind, or cannot get there, would follow it to and fro.
double VEQDynKeyframeConstraint::GetPaceOfHand() const {
    const double present = MeasureWay(memory_.led) / GetSolver()->GetWholeStep(),
                 lagging = wayInMechanism->isBeyondReach ? 1.0 : memory_.missed * memory_.missed;
    return (1.0 - lagging) * present + lagging * std::min(present, MeasureWay(memory_.meanPace));
}

VEQDynTwist VEQDynKeyframeConstraint::ForeseeWay(double h, double timeLeft) const {
    const double share = h * GetRate(GetShareOfCatchingUp(memory_.missed), timeLeft);
    // What joints lead goes along with its target at once, whatever else it has missed (`FindMissed`).
    const double along = memory_.isLedByJoints ? std::max(h / GetSolver()->GetWholeStep() - share, 0.0) : 0.0;
    VEQDynTwist way = share * MeasureLag() + along * memory_.led;
    if (target_.freeDirection) way.linear -= Dot(way.linear, *target_.freeDirection) * *target_.freeDirection;
    if (!target_.rotation) way.angular = h * GetBodyA().GetVelocity().angular;  // it swings on about its point
    return way;
}

/// Acceleration that the hand can give the body, as a share of its way.
double VEQDynKeyframeConstraint::GetStrongest() const {
    double work = 0.0, inertia = 0.0;
    for (const Row& row : std::span(rows_, nbDriven_)) {
        if (row.way == 0.0) continue;
        work += row.strength * std::abs(row.way);
        inertia += row.way * row.way / row.response;
    }
    if (wayInMechanism) inertia = wayInMechanism->inertia;
    return inertia > 0.0 ? work / inertia : HUGE_VAL;
}

/// Share of its way that the body may go in a unit of time, given the strength of the hand.
double VEQDynKeyframeConstraint::Pursue(double timeLeft) {
    const VEQDynTwist pace = 1.0 / GetSolver()->GetWholeStep() * memory_.led;
    const double share = MeasureShare(pace);
    Pursuit pursuit{.room = 1.0,
                    .pace = share,
                    .formerPace = MeasureShare(formerAlong_),
                    .strongest = GetStrongest(),
                    .mostGain = HUGE_VAL,
                    .interval = interval_};
    const double rate = pursuit.ChooseSpeed(GetSolver()->GetWholeStep(), timeLeft);
    memory_.along = share == 0.0 ? VEQDynTwist() : pursuit.pace / share * pace;
    return rate;
}

void VEQDynKeyframeConstraint::LeaveToJoints(const double* responses, double* missing) const {
    if (nbDriven_ == 0) return;
    Reach::Vector motion = Eigen::Map<const Reach::Vector>(missing, nbDriven_);
    Reach(std::span<const Row>(rows_, nbDriven_), responses, nbRows_).Project(motion);
    Eigen::Map<Reach::Vector>(missing, nbDriven_) = motion;
}

void VEQDynKeyframeConstraint::Calm(const double* responses, const Whirl& whirl, double* missing) const {
    constexpr double leastDamping = 1e-4, growth = 3.0;
    const double calm = GetSolver()->IsSpecialModeActive() ? 2000.0 : 200.0;  // rad/s²
    const int n = nbDriven_;
    if (n == 0) return;
    Reach::Vector impulses(nbRows_);
    const Reach::Vector motion = Eigen::Map<const Reach::Vector>(missing, n);
    const Reach reach(std::span<const Row>(rows_, n), responses, nbRows_);
    impulses.setZero();
    for (double damping = 0.0; damping < 1.0; damping = std::max(growth * damping, leastDamping)) {
        impulses.head(n) = reach.ComputeImpulses(motion, damping);
        if (whirl(impulses.data()) <= calm) break;
    }
    for (int i = 0; i < nbRows_; ++i) {
        missing[i] = 0.0;
        for (int k = 0; k < n; ++k)
            missing[i] += responses[i * nbRows_ + k] * impulses(k);
    }
}
