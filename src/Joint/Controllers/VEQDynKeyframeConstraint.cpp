#include "Joint/Controllers/VEQDynKeyframeConstraint.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "Driver/VEQDynSolver.h"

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
VEQDynConstraintRow& VEQDynKeyframeConstraint::AddRow(JointRows& rows, VEQDynDofKind kind,
                                                      const VEQTYV3Vector& direction, double way) {
    VEQDynConstraintRow& row = rows.Add(kind, direction);
    row.role = VEQDynConstraintRow::Role::eDrives;
    row.isForStep = true;
    row.strength = kind == DOF_ROTATE ? maximumTorque : maximumForce;

    const VEQTYV3Vector linear(row.jacobian[0], row.jacobian[1], row.jacobian[2]);
    const VEQTYV3Vector angular(row.jacobian[3], row.jacobian[4], row.jacobian[5]);
    const VEQDynTwist& velocity = rows.GetPose().velocityA;
    const VEQDynBodyState& state = GetBodyA().GetState();
    rows_[nbRows_++] = {kind, way, -Dot(linear, velocity.linear) - Dot(angular, velocity.angular),
                        state.inverseMass * linear.SquareNorm() + Dot(angular, state.worldInverseInertia * angular)};
    return row;
}

void VEQDynKeyframeConstraint::AddRows(JointRows& rows) {
    if (rows.IsForPositions()) return;
    nbRows_ = 0;
    const VEQTYVTransformation& body = GetBodyA().GetTransformationRef();
    const VEQTYV3Point point = body * target_.point;
    const VEQTYV3Vector turn = target_.rotation ? MeasureTurn(body.GetMatrix(), *target_.rotation) : VEQTYV3Vector();
    if (target_.position) {
        rows.HoldAt(point);
        VEQTYV3Vector way = *target_.position - point;
        if (target_.rotation && !GetSolver()->IsInJointCoordinates()) {
            // The centre of mass goes straight on while the point turns about it.
            const VEQTYV3Vector arm = point - rows.GetPose().centerA;
            way += arm + Cross(turn, arm) - *target_.rotation * body.GetMatrix().MultTranspose(arm);
        }
        if (target_.freeDirection) {
            VEQTYV3Vector u, w;
            ComputeOrthonormalBasis(*target_.freeDirection, u, w);
            AddRow(rows, DOF_TRANSLATE, u, Dot(way, u));
            AddRow(rows, DOF_TRANSLATE, w, Dot(way, w));
        } else {
            for (int i = 0; i < 3; ++i)
                AddRow(rows, DOF_TRANSLATE, VEQTYV3x3Matrix().GetColumn(i), way[i]);
        }
    }
    if (target_.rotation) {
        VEQTYV3Vector axis = turn, u, w;
        if (!(axis.Normalize() > 0.0)) axis = body.GetMatrix().GetColumn(0);
        ComputeOrthonormalBasis(axis, u, w);
        AddRow(rows, DOF_ROTATE, axis, Dot(turn, axis));
        AddRow(rows, DOF_ROTATE, u, 0.0);
        AddRow(rows, DOF_ROTATE, w, 0.0);
    }
    nbDriven_ = nbRows_;
    for (int i = 0; i < 3 && target_.position && !target_.rotation; ++i)
        AddRow(rows, DOF_ROTATE, VEQTYV3x3Matrix().GetColumn(i), 0.0).strength = 0.0;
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
    const VEQDynSolver& solver = *GetSolver();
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
