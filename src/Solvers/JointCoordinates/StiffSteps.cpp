#include "Solvers/JointCoordinates/StiffSteps.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>

#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/BodyValues.h"
#include "Solvers/JointCoordinates/TreeDynamics.h"

namespace {

constexpr double tolerance = 1e-5;  // of a position in its unit, in a part of a step

using Complex = std::complex<double>;

/// Its stages, and what takes the matrix of their weights apart.
struct Method {
    Method() {
        const double r = std::sqrt(6.0);
        Eigen::Matrix3d weights;
        weights << (88 - 7 * r) / 360, (296 - 169 * r) / 1800, (-2 + 3 * r) / 225,  //
            (296 + 169 * r) / 1800, (88 + 7 * r) / 360, (-2 - 3 * r) / 225,         //
            (16 - r) / 36, (16 + r) / 36, 1.0 / 9;
        times << (4 - r) / 10, (4 + r) / 10, 1.0;
        errors << -(13 + 7 * r) / 3, (-13 + 7 * r) / 3, -1.0 / 3;
        inverse = weights.inverse();
        const Eigen::EigenSolver<Eigen::Matrix3d> modes(inverse);
        const Eigen::Matrix3cd toModes = modes.eigenvectors().inverse();
        for (int i = 0; i < 3; ++i) {
            const Complex value = modes.eigenvalues()[i];
            if (value.imag() < 0.0) continue;  // it follows from the other one
            const int k = value.imag() > 0.0;
            values[k] = value;
            to[k] = toModes.row(i);
            from[k] = (k + 1.0) * modes.eigenvectors().col(i);
        }
    }
    Eigen::Vector3d times, errors;
    Eigen::Matrix3d inverse;
    // Real mode and complex one
    std::array<Complex, 2> values;
    std::array<Eigen::RowVector3cd, 2> to;
    std::array<Eigen::Vector3cd, 2> from;
};
const Method method;

const std::vector<double>& Assign(std::vector<double>& values, const Eigen::VectorXd& vector) {
    values.assign(vector.begin(), vector.end());
    return values;
}

/// From velocities to the rates of a displacement that has begun elsewhere: turns count in the axes that there were.
void TurnRates(const CoordinateLayout& layout, const Eigen::VectorXd& way, Eigen::VectorXd& rates) {
    for (const CoordinateRun& run : layout) {
        if (!run.isQuaternion) continue;
        const VEQTYV3Vector turn = ToVector(way.data() + run.velocity), spin = ToVector(rates.data() + run.velocity),
                            across = Cross(turn, spin);
        const double angle = turn.Norm(), half = 0.5 * angle;
        const double factor = angle < 1e-3 ? 1.0 / 12.0 : (1.0 - half / std::tan(half)) / (angle * angle);
        const VEQTYV3Vector rate = spin + 0.5 * across + factor * Cross(turn, across);
        for (int i = 0; i < 3; ++i)
            rates[run.velocity + i] = rate[i];
    }
}

Eigen::Map<const Eigen::VectorXd> Map(const std::vector<double>& values) {
    return {values.data(), static_cast<Eigen::Index>(values.size())};
}

/// By which a law pushes one of the bodies, along or about one of its axes.
VEQDynWrench GetUnitLoad(const VEQDynElasticLaw& law, int direction, int side, const VEQDynPhysical& body) {
    if (law.nbMotions > 0) {
        const double* jacobian = law.GetMotion(direction).jacobian + 6 * side;
        return direction % 3 < law.nbMotions ? VEQDynWrench{ToVector(jacobian), ToVector(jacobian + 3)}
                                             : VEQDynWrench();
    }
    const VEQTYV3Vector axis = (side == 0 ? -1.0 : 1.0) * law.axes.GetColumn(direction % 3);
    if (direction >= 3) return {{}, axis};
    return {axis, Cross(law.point - body.GetState().comPosition, axis)};
}

}  // namespace

bool StiffSteps::CanFollow(const TreeParts& parts, bool isOnlyWay) {
    if (isOnlyWay || !parts.loops.empty()) return parts.loops.empty();
    constexpr int mostDofs = 36;
    int nbDofs = 0;
    for (const TreeParts::Link& link : parts.links)
        nbDofs += link.joint ? link.joint->GetNbDof() : 6;
    return nbDofs <= mostDofs;
}

/// What stiff springs do, which is nearly all that changes accelerations fast.
void StiffSteps::TakeSprings(const TreeParts& parts, const State& state) {
    using Stiffness = Eigen::Map<const Eigen::Matrix<double, 6, 6, Eigen::RowMajor>>;
    const Eigen::Index n = state.velocities.size();
    byPosition_.setZero(n, n);
    byVelocity_.setZero(n, n);
    dynamics_.SetState(state);
    Eigen::Matrix<double, Eigen::Dynamic, 6> pushes(n, 6), answers(n, 6);
    for (const VEQDynSpringBase* spring : parts.springs) {
        const VEQDynElasticLaw law = spring->ComputeLaw();
        for (int i = 0; i < 6; ++i) {
            values_.assign(n, 0.0);
            for (const int side : {0, 1}) {
                const VEQDynPhysical& body = side == 0 ? spring->GetBodyA() : spring->GetBodyB();
                const auto isCarrier = [&](const TreeParts::Link& link) { return link.body == &body && !link.isPart; };
                if (!body.IsFixed() && std::ranges::any_of(parts.links, isCarrier))
                    dynamics_.AddLoad(body.link, GetUnitLoad(law, i, side, body), values_);
            }
            pushes.col(i) = Map(values_);
            dynamics_.ComputeResponse(values_);
            dynamics_.GetTree().FindRates(values_.data());
            answers.col(i) = (law.side * law.displacement[i] < 0.0 ? 0.0 : 1.0) * Map(values_);
        }
        byPosition_ -= answers * Stiffness(law.stiffness) * pushes.transpose();
        byVelocity_ -= answers * Stiffness(law.damping) * pushes.transpose();
    }
}

/// All that changes them, which takes far longer.
void StiffSteps::Differentiate(const Accelerations& accelerationsOf, const State& state) {
    constexpr double small = 1e-6;
    const Eigen::Index n = state.velocities.size();
    const Vector none = Vector::Zero(n), accelerations = FindAccelerations(accelerationsOf, state, none, none, 0.0);
    byPosition_.resize(n, n);
    byVelocity_.resize(n, n);
    for (Eigen::Index i = 0; i < n; ++i) {
        const Vector change = small * Vector::Unit(n, i);
        const auto differentiate = [&](const Vector& way, const Vector& ofVelocity) -> Vector {
            return (FindAccelerations(accelerationsOf, state, way, ofVelocity, 0.0) - accelerations) / small;
        };
        byPosition_.col(i) = differentiate(change, none);
        byVelocity_.col(i) = differentiate(none, change);
    }
}

void StiffSteps::Factorize(double h) {
    const double real = method.values[0].real() / h;
    const Complex complex = method.values[1] / h;
    Matrix matrix = -byPosition_ - real * byVelocity_;
    matrix.diagonal().array() += real * real;
    real_.compute(matrix);
    Eigen::MatrixXcd other = -byPosition_ - complex * byVelocity_;
    other.diagonal().array() += complex * complex;
    complex_.compute(other);
}

StiffSteps::Vector StiffSteps::FindAccelerations(const Accelerations& accelerationsOf, const State& start,
                                                 const Vector& way, const Vector& change, double time) {
    stage_ = start;
    stage_.time += time;
    stage_.Move(1.0, Assign(values_, way));
    stage_.AddVelocities(1.0, Assign(values_, change));
    accelerationsOf(stage_, values_);
    return Map(values_);
}

/// The motion goes on as in the part before, or first as fast as it is.
void StiffSteps::Guess(double h, double former, const State& start) {
    if (former == 0.0) {
        const Vector velocities = Map(start.velocities);
        for (int i = 0; i < nbStages; ++i) {
            ways_[i] = method.times[i] * h * velocities;
            changes_[i].setZero(velocities.size());
        }
        return;
    }
    for (auto* stages : {&ways_, &changes_}) {
        const std::array<Vector, nbStages> before = *stages;
        for (int i = 0; i < nbStages; ++i) {
            const double time = 1.0 + h / former * method.times[i];
            (*stages)[i] = -before.back();
            for (int k = 0; k < nbStages; ++k) {
                double weight = time / method.times[k];
                for (int other = 0; other < nbStages; ++other) {
                    if (other != k) weight *= (time - method.times[other]) / (method.times[k] - method.times[other]);
                }
                (*stages)[i] += weight * before[k];
            }
        }
    }
}

/// By Newton's method, with a matrix that serves for many parts. False: it does not settle.
bool StiffSteps::Solve(double h, const Accelerations& accelerationsOf, const State& start) {
    constexpr int maxRounds = 10;
    constexpr double exact = 1e-3 * tolerance;
    const Vector velocities = Map(start.velocities);
    std::array<Vector, nbStages> ofWays, ofChanges;
    double former = HUGE_VAL;
    for (int round = 0; round < maxRounds; ++round) {
        for (int i = 0; i < nbStages; ++i) {
            ofWays[i] = velocities + changes_[i];
            TurnRates(*start.layout, ways_[i], ofWays[i]);
            ofChanges[i] = FindAccelerations(accelerationsOf, start, ways_[i], changes_[i], method.times[i] * h);
            for (int k = 0; k < nbStages; ++k) {
                ofWays[i] -= method.inverse(i, k) / h * ways_[k];
                ofChanges[i] -= method.inverse(i, k) / h * changes_[k];
            }
        }
        std::array<Eigen::VectorXcd, 2> ways, changes;
        for (const int k : {0, 1}) {
            const Complex value = method.values[k] / h;
            const Eigen::VectorXcd x = method.to[k][0] * ofWays[0] + method.to[k][1] * ofWays[1] +
                                       method.to[k][2] * ofWays[2],
                                   v = method.to[k][0] * ofChanges[0] + method.to[k][1] * ofChanges[1] +
                                       method.to[k][2] * ofChanges[2],
                                   sum = v + value * x - byVelocity_ * x;
            ways[k] = k == 0 ? Eigen::VectorXcd(real_.solve(sum.real())) : complex_.solve(sum);
            changes[k] = value * ways[k] - x;
        }
        double largest = 0.0;
        for (int i = 0; i < nbStages; ++i) {
            const Vector way = (method.from[0][i] * ways[0] + method.from[1][i] * ways[1]).real();
            ways_[i] += way;
            changes_[i] += (method.from[0][i] * changes[0] + method.from[1][i] * changes[1]).real();
            largest = std::max(largest, start.FindFastest(Assign(values_, way)));
        }
        const double rate = round > 0 ? largest / former : 0.5, left = largest * rate / (1.0 - rate);
        if (!(rate < 1.0) || !std::isfinite(largest)) return false;
        if (left <= exact) return true;
        if (round > 0 && left * std::pow(rate, maxRounds - 1 - round) > exact) return false;
        former = largest;
    }
    return false;
}

/// Vibration that is too fast for the step hardly counts.
double StiffSteps::MeasureError(double h, const Accelerations& accelerationsOf, const State& start) {
    const Vector velocities = Map(start.velocities);
    const double value = method.values[0].real() / h;
    Vector way = Vector::Zero(velocities.size()), change = way;
    for (int round = 0; round < 2; ++round) {
        Vector ofWays = velocities + change, ofChanges = FindAccelerations(accelerationsOf, start, way, change, 0.0);
        for (int i = 0; i < nbStages; ++i) {
            ofWays += method.errors[i] / h * ways_[i];
            ofChanges += method.errors[i] / h * changes_[i];
        }
        way = real_.solve(ofChanges + value * ofWays - byVelocity_ * ofWays);
        change = value * way - ofWays;
    }
    return std::max(start.FindFastest(Assign(values_, way)),
                    h * start.FindFastest(Assign(values_, change)) / (1.0 + h * start.FindFastest(start.velocities)));
}

bool StiffSteps::Advance(double h, const TreeParts& parts, const Accelerations& accelerationsOf, State& state) {
    constexpr int mostParts = 16;    // for the sake of what vibrates
    constexpr int finestPart = 256;  // where the solution does not settle before
    const State start = state;
    double part = h, former = 0.0, longest = h, done = 0.0;
    double differentiated = -1.0;  // how much was done then
    TakeSprings(parts, state);
    while (done < h) {
        part = std::min({part, longest, h - done});
        Factorize(part);
        Guess(part, former, state);
        former = 0.0;
        if (!Solve(part, accelerationsOf, state)) {
            if (differentiated < done) {
                Differentiate(accelerationsOf, state);
                differentiated = done;
                continue;
            }
            longest = 0.25 * part;
            if (longest * finestPart > h) continue;
            state = start;
            return false;
        }
        const double error = MeasureError(part, accelerationsOf, state);
        const double growth = std::isfinite(error)
                                  ? std::clamp(0.9 * std::pow(tolerance / std::max(error, 1e-300), 0.25), 0.2, 5.0)
                                  : 0.2;
        if (error <= tolerance || part * mostParts <= h) {
            state.Move(1.0, Assign(values_, ways_.back()));
            state.AddVelocities(1.0, Assign(values_, changes_.back()));
            done = done + part >= h * (1.0 - 1e-12) ? h : done + part;
            state.time = start.time + done;
            former = part;
            longest *= 2.0;
        }
        part = std::max(growth * part, h / mostParts);
    }
    accelerationsOf(state, state.accelerations);
    return true;
}
