#include "Equations/RigidLinks.h"

#include <algorithm>
#include <cmath>

#include "Equations/LinkSpring.h"
#include "Numerics/FourRows.h"

bool RigidLinks::CanDescribe(const TreeEquations& equations) {
    return !equations.GetLinks().empty() && equations.GetRows().empty() && !equations.HasOtherLoads() &&
           std::ranges::none_of(equations.GetLinks(), [](const TreeEquations::Link& link) {
               return link.flexible || link.kind.HasGuidedSteps();
           });
}

RigidLinks::RigidLinks(const TreeEquations& equations) : equations_(equations) {
    const std::size_t nbLinks = equations.GetLinks().size();
    state_ = {.frames = std::vector<Frame>(nbLinks),
              .placements = std::vector<VEQTYVTransformation>(nbLinks),
              .masses = std::vector<Mass>(nbLinks),
              .axes = std::vector<Twist>(equations.GetNbVelocities()),
              .motions = std::vector<Motion>(nbLinks),
              .gravity = {}};
    for (const TreeEquations::Link& link : equations.GetLinks()) {
        const TreeParts::Link& part = equations.GetParts().links[links_.size()];
        const int first = steps_.size();
        int position = link.firstPosition, velocity = link.firstVelocity;
        for (const JointStep kind : link.kind.steps) {
            const int end = velocity + GetNbVelocities(kind);
            steps_.push_back({kind, part.isReversed, position, velocity, end});
            position += GetNbPositions(kind);
            velocity = end;
        }
        if (part.isReversed) std::reverse(steps_.begin() + first, steps_.end());
        links_.push_back({part.parent,
                          first,
                          static_cast<int>(steps_.size()),
                          link.inertia.GetM(),
                          {WideVector(link.inertia.GetCoG()), WideMatrix(link.inertia.GetI())},
                          {WideMatrix(link.frameOnParent.GetMatrix()), WideVector(link.frameOnParent.GetVector())}});
    }
    for (const Link& link : links_)
        mass_ += link.mass;
    SetPositions(std::vector<double>(equations.positions.size()));  // where nothing moves nobody will
}

void RigidLinks::SetPositions(const std::vector<double>& positions) {
    DoFast([&] { Place(positions.data()); });
}

void RigidLinks::Place(const double* positions) {
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const Link& link = links_[i];
        Frame& frame = state_.frames[i] = link.onParent;
        if (link.parent != TreeParts::ground) {
            const Frame& parent = state_.frames[link.parent];
            frame = {parent.axes * link.onParent.axes, parent.origin + parent.axes * link.onParent.origin};
        }
        for (int k = link.firstStep; k < link.endStep; ++k)
            Go(steps_[k], positions + steps_[k].position, frame);
        state_.placements[i] = {frame.origin.Narrow(), frame.axes.Narrow()};
    }
    const WideVector reference = state_.frames.front().origin;
    for (const Step& step : steps_) {
        for (int dof = step.velocity; step.kind >= JointStep::eTurnX && dof < step.endVelocity; ++dof)
            state_.axes[dof].linear = Cross(state_.axes[dof].angular, reference - state_.axes[dof].linear);
    }
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const auto& [axes, origin] = state_.frames[i];
        const auto& [center, inertia] = links_[i].own;
        state_.masses[i] = {axes * center + (origin - reference), (axes * inertia).MultiplyTransposed(axes)};
    }
}

/// Notes the axes of the step. Those of a turn tell where they are for now.
void RigidLinks::Go(const Step& step, const double* q, Frame& frame) {
    const double sign = step.isReversed ? -1.0 : 1.0;
    if (step.kind == JointStep::eTurnFreely) {
        const WideMatrix turn(VEQTYVQuaternion(q[0], q[1], q[2], q[3]).GetMatrix());
        const WideMatrix turned = step.isReversed ? frame.axes.MultiplyTransposed(turn) : frame.axes * turn;
        const WideMatrix& ofB = step.isReversed ? frame.axes : turned;
        for (int k = 0; k < 3; ++k)
            state_.axes[step.velocity + k] = {frame.origin, sign * ofB.columns[k]};
        frame.axes = turned;
        return;
    }
    const int axis = static_cast<int>(step.kind) % 3;
    const WideVector direction = sign * frame.axes.columns[axis];
    if (step.kind < JointStep::eTurnX) {
        state_.axes[step.velocity] = {direction, {}};
        frame.origin += *q * direction;
        return;
    }
    state_.axes[step.velocity] = {frame.origin, direction};
    const double c = std::cos(*q), s = sign * std::sin(*q);
    WideVector &u = frame.axes.columns[(axis + 1) % 3], &w = frame.axes.columns[(axis + 2) % 3];
    const WideVector former = u;
    u = c * u + s * w;
    w = c * w - s * former;
}

void RigidLinks::FindBiasForces(const std::vector<double>& positions, const std::vector<double>& rates,
                                std::vector<double>& forces) {
    state_.gravity = equations_.GetGravity();
    state_.nbRefreshes = equations_.GetNbRefreshes();
    std::ranges::fill(forces, 0.0);
    DoFast([&] { Follow(positions.data(), rates.data(), forces.data()); });
}

void RigidLinks::Follow(const double* positions, const double* rates, double* forces) {
    Motion ground;
    ground.acceleration.linear = WideVector(-state_.gravity);
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const Link& link = links_[i];
        const Motion& parent = link.parent == TreeParts::ground ? ground : state_.motions[link.parent];
        Twist velocity = parent.velocity, acceleration = parent.acceleration;
        for (int k = link.firstStep; k < link.endStep; ++k) {
            Twist own;
            for (int dof = steps_[k].velocity; dof < steps_[k].endVelocity; ++dof) {
                own.linear += rates[dof] * state_.axes[dof].linear;
                own.angular += rates[dof] * state_.axes[dof].angular;
            }
            acceleration.linear += Cross(velocity.angular, own.linear) + Cross(velocity.linear, own.angular);
            acceleration.angular += Cross(velocity.angular, own.angular);
            velocity.linear += own.linear;
            velocity.angular += own.angular;
        }
        const auto& [center, inertia] = state_.masses[i];
        const WideVector &turn = velocity.angular, &bend = acceleration.angular;
        const WideVector slower = acceleration.linear + Cross(bend, center) + Cross(turn, velocity.linear);
        // What the centrifugal force does about the axis is exactly nothing, however fast the link turns.
        const double along = Dot(turn, center);
        const WideVector force = link.mass * (slower + along * turn - Dot(turn, turn) * center);
        const WideVector torque =
            inertia * bend + Cross(turn, inertia * turn) + link.mass * Cross(center, slower + along * turn);
        state_.motions[i] = {velocity, acceleration, force, torque};
    }
    AddSprings(positions, rates, forces);
    for (std::size_t i = links_.size(); i-- > 0;) {
        const Link& link = links_[i];
        const Motion& motion = state_.motions[i];
        for (int k = link.firstStep; k < link.endStep; ++k) {
            for (int dof = steps_[k].velocity; dof < steps_[k].endVelocity; ++dof)
                forces[dof] +=
                    Dot(state_.axes[dof].linear, motion.force) + Dot(state_.axes[dof].angular, motion.torque);
        }
        if (link.parent == TreeParts::ground) continue;
        state_.motions[link.parent].force += motion.force;
        state_.motions[link.parent].torque += motion.torque;
    }
}

/// What they push is not needed.
void RigidLinks::AddSprings(const double* positions, const double* rates, double* forces) {
    const WideVector reference = state_.frames.front().origin;
    for (const LinkSpring& spring : equations_.GetLinkSprings()) {
        if (spring.position >= 0) {
            forces[spring.velocity] += spring.GetPull(positions[spring.position], rates[spring.velocity]);
            continue;
        }
        WideVector points[2], velocities[2];
        for (const int side : {0, 1}) {
            points[side] = WideVector(spring.points[side]);
            const int link = spring.links[side];
            if (link == TreeParts::ground) continue;
            const Frame& frame = state_.frames[link];
            const Twist& velocity = state_.motions[link].velocity;
            points[side] = frame.origin + frame.axes * points[side];
            velocities[side] = velocity.linear + Cross(velocity.angular, points[side] - reference);
        }
        const WideVector way = points[1] - points[0];
        const double length = std::sqrt(Dot(way, way));
        if (!(length > 0.0)) continue;
        const WideVector direction = 1.0 / length * way;
        const WideVector onB = spring.GetPull(length, Dot(direction, velocities[1] - velocities[0])) * direction;
        for (const int side : {0, 1}) {
            if (spring.links[side] == TreeParts::ground) continue;
            Motion& motion = state_.motions[spring.links[side]];
            const WideVector needed = (side == 0 ? -1.0 : 1.0) * onB;
            motion.force += needed;
            motion.torque += Cross(points[side] - reference, needed);
        }
    }
}

VEQDynTwist RigidLinks::GetVelocity(std::size_t link) const {
    const Twist& velocity = state_.motions[link].velocity;
    return {(velocity.linear + Cross(velocity.angular, state_.masses[link].center)).Narrow(),
            velocity.angular.Narrow()};
}

VEQDynTwist RigidLinks::MeasureDrift(std::size_t link, const VEQTYV3Point& point) const {
    const auto& [velocity, acceleration, force, torque] = state_.motions[link];
    const WideVector arm = WideVector(VEQTYV3Vector(point)) - state_.frames.front().origin, &turn = velocity.angular;
    const WideVector linear =
        acceleration.linear + Cross(acceleration.angular, arm) + Cross(turn, velocity.linear + Cross(turn, arm));
    return {linear.Narrow() + state_.gravity, acceleration.angular.Narrow()};
}

/// Others keep pointers to the placements.
void RigidLinks::Exchange(State& state) {
    std::swap(state_, state);
    state_.placements.swap(state.placements);
    std::ranges::swap_ranges(state_.placements, state.placements);
}

void RigidLinks::WriteTo(LinkTree& tree) const {
    DoFast([&] {
        for (std::size_t i = 0; i < links_.size(); ++i) {
            const LinkTree::Link& link = tree.GetLink(i);
            for (int k = 0; k < link.nbMotions; ++k) {
                const auto& [linear, angular] = state_.axes[link.firstMotion + k];
                Four* motion = tree.GetMotionFours(link, k);
                motion[0] = Four{linear[0], linear[1], linear[2], angular[0]};
                motion[1] = Four{angular[1], angular[2]};
            }
            const double m = links_[i].mass;
            const auto& [center, aboutCenter] = state_.masses[i];
            const WideVector moment = m * center;
            const double square = Dot(moment, center);
            WideVector inertia[3];  // about the point of reference; it is symmetric
            for (int k = 0; k < 3; ++k)
                inertia[k] = aboutCenter.columns[k] - center[k] * moment;
            tree.SetInertia(link, {m, moment[0], moment[1], moment[2], inertia[0][0] + square, inertia[1][1] + square,
                                   inertia[2][2] + square, inertia[1][0], inertia[2][0], inertia[2][1]});
        }
    });
}
