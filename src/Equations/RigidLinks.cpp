#include "Equations/RigidLinks.h"

#include <algorithm>
#include <cmath>

#include "Numerics/FourRows.h"

bool RigidLinks::CanDescribe(const TreeEquations& equations) {
    return !equations.GetLinks().empty() && equations.GetRows().empty() && !equations.HasLoads() &&
           std::ranges::none_of(equations.GetLinks(), [](const TreeEquations::Link& link) {
               return link.flexible || link.kind.HasGuidedSteps();
           });
}

RigidLinks::RigidLinks(const TreeEquations& equations)
    : equations_(equations),
      frames_(equations.GetLinks().size()),
      placements_(frames_.size()),
      masses_(frames_.size()),
      axes_(equations.GetNbVelocities()),
      motions_(frames_.size()) {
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
    SetPositions(std::vector<double>(equations.positions.size()));  // where nothing moves nobody will
}

void RigidLinks::SetPositions(const std::vector<double>& positions) {
    DoFast([&] { Place(positions.data()); });
}

void RigidLinks::Place(const double* positions) {
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const Link& link = links_[i];
        Frame& frame = frames_[i] = link.onParent;
        if (link.parent != TreeParts::ground) {
            const Frame& parent = frames_[link.parent];
            frame = {parent.axes * link.onParent.axes, parent.origin + parent.axes * link.onParent.origin};
        }
        for (int k = link.firstStep; k < link.endStep; ++k)
            Go(steps_[k], positions + steps_[k].position, frame);
        placements_[i] = {frame.origin.Narrow(), frame.axes.Narrow()};
    }
    const WideVector reference = frames_.front().origin;
    for (const Step& step : steps_) {
        for (int dof = step.velocity; step.kind >= JointStep::eTurnX && dof < step.endVelocity; ++dof)
            axes_[dof].linear = Cross(axes_[dof].angular, reference - axes_[dof].linear);
    }
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const auto& [axes, origin] = frames_[i];
        const auto& [center, inertia] = links_[i].own;
        masses_[i] = {axes * center + (origin - reference), (axes * inertia).MultiplyTransposed(axes)};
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
            axes_[step.velocity + k] = {frame.origin, sign * ofB.columns[k]};
        frame.axes = turned;
        return;
    }
    const int axis = static_cast<int>(step.kind) % 3;
    const WideVector direction = sign * frame.axes.columns[axis];
    if (step.kind < JointStep::eTurnX) {
        axes_[step.velocity] = {direction, {}};
        frame.origin += *q * direction;
        return;
    }
    axes_[step.velocity] = {frame.origin, direction};
    const double c = std::cos(*q), s = sign * std::sin(*q);
    WideVector &u = frame.axes.columns[(axis + 1) % 3], &w = frame.axes.columns[(axis + 2) % 3];
    const WideVector former = u;
    u = c * u + s * w;
    w = c * w - s * former;
}

void RigidLinks::FindBiasForces(const std::vector<double>& rates, std::vector<double>& forces) {
    DoFast([&] { Follow(rates.data(), forces.data()); });
}

void RigidLinks::Follow(const double* rates, double* forces) {
    gravity_ = equations_.GetGravity();
    Motion ground;
    ground.acceleration.linear = WideVector(-gravity_);
    for (std::size_t i = 0; i < links_.size(); ++i) {
        const Link& link = links_[i];
        const Motion& parent = link.parent == TreeParts::ground ? ground : motions_[link.parent];
        Twist velocity = parent.velocity, acceleration = parent.acceleration;
        for (int k = link.firstStep; k < link.endStep; ++k) {
            Twist own;
            for (int dof = steps_[k].velocity; dof < steps_[k].endVelocity; ++dof) {
                own.linear += rates[dof] * axes_[dof].linear;
                own.angular += rates[dof] * axes_[dof].angular;
            }
            acceleration.linear += Cross(velocity.angular, own.linear) + Cross(velocity.linear, own.angular);
            acceleration.angular += Cross(velocity.angular, own.angular);
            velocity.linear += own.linear;
            velocity.angular += own.angular;
        }
        const auto& [center, inertia] = masses_[i];
        const WideVector &turn = velocity.angular, &bend = acceleration.angular;
        const WideVector force = link.mass * (acceleration.linear + Cross(bend, center) +
                                              Cross(turn, velocity.linear + Cross(turn, center)));
        const WideVector torque = inertia * bend + Cross(turn, inertia * turn) + Cross(center, force);
        motions_[i] = {velocity, acceleration, force, torque};
    }
    for (std::size_t i = links_.size(); i-- > 0;) {
        const Link& link = links_[i];
        const Motion& motion = motions_[i];
        for (int k = link.firstStep; k < link.endStep; ++k) {
            for (int dof = steps_[k].velocity; dof < steps_[k].endVelocity; ++dof)
                forces[dof] = Dot(axes_[dof].linear, motion.force) + Dot(axes_[dof].angular, motion.torque);
        }
        if (link.parent == TreeParts::ground) continue;
        motions_[link.parent].force += motion.force;
        motions_[link.parent].torque += motion.torque;
    }
}

VEQDynTwist RigidLinks::GetVelocity(std::size_t link) const {
    const Twist& velocity = motions_[link].velocity;
    return {(velocity.linear + Cross(velocity.angular, masses_[link].center)).Narrow(), velocity.angular.Narrow()};
}
