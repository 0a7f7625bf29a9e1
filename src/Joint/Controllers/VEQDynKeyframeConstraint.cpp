#include "Joint/Controllers/VEQDynKeyframeConstraint.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "Model/Simulation.h"
#include "Model/VEQDynWorld.h"

namespace {

/// Turn from one orientation to another: its axis times its angle, which is at most half a turn.
VEQTYV3Vector MeasureTurn(const VEQTYV3x3Matrix& from, const VEQTYV3x3Matrix& to) {
    VEQTYVQuaternion turn;
    turn.ImportMatrix(to * from.Transpose());
    double angle;
    VEQTYV3Vector axis;
    turn.GetAngleAxis(angle, axis, 0.0);
    return angle * axis;
}

}  // namespace

/// The rows stand for motions of B relative to A, and B is at rest: what they ask for is the speed of A.
int VEQDynKeyframeConstraint::ListRows(const JointPose& pose, Row (&rows)[6]) const {
    int nbRows = 0;
    const VEQTYVTransformation& body = GetBodyA().GetTransformationRef();
    const VEQTYV3Point point = body * target_.point;
    const VEQTYV3Vector turn = target_.rotation ? MeasureTurn(body.GetMatrix(), *target_.rotation) : VEQTYV3Vector();
    const auto add = [&](VEQDynDofKind kind, const VEQTYV3Vector& direction, double way, bool isDriven = true) {
        const VEQDynBodyState& state = GetBodyA().GetState();
        const bool turns = kind == DOF_ROTATE;
        const VEQTYV3Vector angular = turns ? direction : Cross(point - pose.centerA, direction);
        double rate = Dot(angular, pose.velocityA.angular),
               response = Dot(angular, state.worldInverseInertia * angular);
        if (!turns) {
            rate += Dot(direction, pose.velocityA.linear);
            response += state.inverseMass * direction.SquareNorm();
        }
        rows[nbRows++] = {kind, direction, way, rate, response, isDriven};
    };
    if (target_.position) {
        VEQTYV3Vector way = *target_.position - point;
        if (target_.rotation && !GetSolver()->IsInJointCoordinates()) {
            // The centre of mass goes straight on while the point turns about it.
            const VEQTYV3Vector arm = point - pose.centerA;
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
    if (target_.rotation) {
        VEQTYV3Vector axis = turn, u, w;
        if (!(axis.Normalize() > 0.0)) axis = body.GetMatrix().GetColumn(0);
        ComputeOrthonormalBasis(axis, u, w);
        add(DOF_ROTATE, axis, Dot(turn, axis));
        add(DOF_ROTATE, u, 0.0);
        add(DOF_ROTATE, w, 0.0);
    } else if (target_.position) {
        for (int i = 0; i < 3; ++i)
            add(DOF_ROTATE, VEQTYV3x3Matrix().GetColumn(i), 0.0, false);
    }
    return nbRows;
}

void VEQDynKeyframeConstraint::Remember(const JointPose& pose, double /*h*/) {
    nbRows_ = ListRows(pose, rows_);
    nbDriven_ = static_cast<int>(std::count_if(rows_, rows_ + nbRows_, [](const Row& row) { return row.isDriven; }));
}

void VEQDynKeyframeConstraint::AddActions(JointRows& rows) const {
    Row own[6];
    const int nbRows = ListRows(rows.GetPose(), own);
    rows.HoldAt(GetBodyA().GetTransformationRef() * target_.point);
    for (int i = 0; i < nbRows; ++i) {
        VEQDynConstraintRow& row = rows.Add(own[i].kind, own[i].direction);
        row.role = VEQDynConstraintRow::Role::eDrives;
        row.isForStep = true;
        row.strength = !own[i].isDriven ? 0.0 : own[i].kind == DOF_ROTATE ? maximumTorque : maximumForce;
    }
}

namespace {

/// What forces along some rows can reach, measured by the masses that they move; joints may forbid the rest.
class Reach {
public:
    using Vector = Eigen::Matrix<double, Eigen::Dynamic, 1, Eigen::ColMajor, 6, 1>;

    /// The responses stand in lines of so many; the units are those of the bodies alone.
    Reach(const double* responses, int stride, const Vector& units) : units_(units) {
        const auto n = units.size();
        Matrix matrix(n, n);
        for (int i = 0; i < n; ++i) {
            for (int k = 0; k < n; ++k)
                matrix(i, k) = responses[i * stride + k] / (units(i) * units(k));
        }
        modes_.compute(0.5 * (matrix + matrix.transpose()));
    }

    /// Takes away from a motion what is out of reach. Returns how much that is, as a share of the rest.
    double Project(Vector& motion) const {
        const Vector wanted = motion.cwiseQuotient(units_);
        const Vector reached = modes_.eigenvectors() * GetShares(wanted);
        motion = reached.cwiseProduct(units_);
        const double size = reached.norm();
        return size > 0.0 ? (wanted - reached).norm() / size : 0.0;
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

void VEQDynKeyframeConstraint::ChooseSpeeds(const double* responses, double h, double* speeds) const {
    std::fill_n(speeds, nbRows_, 0.0);
    const int n = nbDriven_;
    if (n == 0) return;
    Reach::Vector ways(n), units(n);
    for (int i = 0; i < n; ++i) {
        ways(i) = rows_[i].way;
        units(i) = rows_[i].response > 0.0 ? std::sqrt(rows_[i].response) : 1.0;
    }
    const bool isSlow = GetSolver()->IsInJointCoordinates();
    Reach::Vector changes(n);
    const auto follow = [&] {
        for (int i = 0; i < n; ++i)
            changes(i) = h * FollowSlowly(rows_[i].kind, ways(i), rows_[i].rate, h);
    };
    if (!responses) {
        if (isSlow) follow();
        for (int i = 0; i < n; ++i)
            speeds[i] = isSlow ? rows_[i].rate + changes(i) : ways(i) / h;
        return;
    }
    const Reach reach(responses, nbRows_, units);
    const double forbidden = reach.Project(ways);
    // A body that turns leaves its way, the sooner the farther off the target is.
    const double turn = ComputeTurn(responses, reach.ComputeImpulses(ways).data());
    ways /= 1.0 + turn * forbidden;
    if (!isSlow) {
        constexpr double widestTurn = 1.0;
        ways /= std::max(turn / (1.0 + turn * forbidden) / widestTurn, 1.0);
        for (int i = 0; i < n; ++i)
            speeds[i] = ways(i) / h;
        return;
    }
    follow();
    reach.Project(changes);
    for (int i = 0; i < n; ++i)
        speeds[i] = rows_[i].rate + changes(i);
}

void VEQDynKeyframeConstraint::Calm(const double* responses, const Whirl& whirl, double* missing) const {
    constexpr double leastDamping = 1e-4, growth = 3.0;
    const double calm = GetSolver()->IsSpecialModeActive() ? 2000.0 : 200.0;  // rad/s²
    const int n = nbDriven_;
    if (n == 0) return;
    Reach::Vector motion(n), units(n), impulses(nbRows_);
    for (int i = 0; i < n; ++i) {
        motion(i) = missing[i];
        units(i) = rows_[i].response > 0.0 ? std::sqrt(rows_[i].response) : 1.0;
    }
    const Reach reach(responses, nbRows_, units);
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

/// Angle by which impulses along the driven rows turn the body.
double VEQDynKeyframeConstraint::ComputeTurn(const double* responses, const double* impulses) const {
    double turn = 0.0;
    for (int i = 0; i < nbRows_; ++i) {
        if (rows_[i].kind != DOF_ROTATE) continue;
        double angle = 0.0;
        for (int k = 0; k < nbDriven_; ++k)
            angle += responses[i * nbRows_ + k] * impulses[k];
        turn = std::hypot(turn, angle);
    }
    return turn;
}

/// Acceleration of a critically damped drive that takes some steps, with bounds for acceleration and speed; it brakes
/// in time.
double VEQDynKeyframeConstraint::FollowSlowly(VEQDynDofKind kind, double way, double rate, double h) const {
    constexpr double stepsToFollow = 5.0;
    const double frequency = 1.0 / (stepsToFollow * h);
    const Simulation& solver = *GetSolver();
    double strongest = 100.0, fastest = 15.0;
    if (kind == DOF_TRANSLATE) {
        strongest = solver.GetWorld()->GetMetre();
        fastest = 150.0 * strongest;
    }
    if (solver.IsSpecialModeActive()) {
        strongest *= 10.0;
        fastest *= 10.0;
    }
    const double wanted = frequency * frequency * way - 2.0 * frequency * rate;
    double acceleration = std::clamp(wanted, -strongest, strongest);
    if (rate * rate > 2.0 * strongest * std::abs(way)) {
        const double braking = rate > 0.0 ? -strongest : strongest;
        acceleration = wanted * braking > 0.0 ? acceleration : braking;
    } else if (std::abs(rate) > fastest && rate * acceleration > 0.0) {
        acceleration = 0.0;
    }
    return acceleration;
}
