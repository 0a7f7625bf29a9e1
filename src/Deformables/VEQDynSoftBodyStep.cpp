#include <TYVDynamics/TYVDynObject.h>
#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <algorithm>
#include <cmath>

#include "Deformables/VEQDynSoftBody.h"

#include "Frame/UnitScaling.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/Environment.h"

namespace {

/// Adds the time until its end to a sum.
class Timer {
public:
    explicit Timer(double& sum) : sum_(sum) { sum_ -= VEQDynGetProcessTime(); }
    ~Timer() { sum_ += VEQDynGetProcessTime(); }
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

private:
    double& sum_;
};

}  // namespace

void VEQDynSoftBody::Advance(double step) {
    if (!(step > 0.0)) return;
    ProjectiveStep(step);
    UpdateMesh();
}

void VEQDynSoftBody::ProjectiveStep(double h) {
    {
        const Timer timer(timings_.matrix);
        if (needsMatrix_ || (isDynamic_ && h != step_)) BuildGlobalMatrix(h);
    }
    start_ = x_;
    if (isDynamic_) PredictPositions(h);
    FindPositions(h);
    {
        const Timer timer(timings_.contacts);
        ResolveContacts(h);
    }
    {
        const Timer timer(timings_.selfCollisions);
        selfCollisions_.Resolve(x_, isHeld_, hashStamp_, [this] { UpdateMesh(); });
    }
    if (isDynamic_) UpdateVelocities(h);
}

void VEQDynSoftBody::BuildGlobalMatrix(double h) {
    if (!hasStepped_) {
        hasStepped_ = true;
        const VEQTYVString forced = VEQTYVGetEnv("ForceIterativeSolver");
        if (!forced.IsEmpty()) {
            system_.SolveIteratively(VEQTYVGetEnvF("ForceIterativeSolver"));
        } else if (isIterative_) {
            system_.SolveIteratively(iterativeTolerance_);
        }
    }
    system_.Begin(GetNbVertices());
    if (isDynamic_) {
        const double k = (scheme_ == eSecondOrder ? 2.25 : 1.0) / (h * h);
        for (int i = 0; i < GetNbVertices(); ++i)
            system_.AddPull(i, k * masses_[static_cast<std::size_t>(i)]);
    }
    edges_.AddTo(system_);
    distances_.AddTo(system_);
    coincidences_.AddTo(system_);
    fixes_.AddTo(system_);
    cylinders_.AddTo(system_);
    triangles_.AddTo(system_);
    tetrahedra_.AddTo(system_);
    bends_.AddTo(system_);
    pressures_.AddTo(system_, GetNbVertices());
    forms_.AddTo(system_);
    reductions_.AddTo(system_);
    alignments_.AddTo(system_);
    system_.Prepare();
    rightHandSide_.resize(x_.size());
    if (isDynamic_) carriers_.Prepare(fixes_, system_, rightHandSide_);
    needsMatrix_ = false;
    step_ = h;
}

/// Where the vertices would go without constraints, which is also where inertia pulls them to.
void VEQDynSoftBody::PredictPositions(double h) {
    const VEQTYV3Vector acceleration = GetView().TurnFromWorld(acceleration_);
    const bool isSecondOrder = scheme_ == eSecondOrder;
    if (isSecondOrder && !hasFormerState_) {  // as if it had been in free motion
        formerVelocities_ = velocities_;
        former_ = x_;
        for (std::size_t i = 0; i < x_.size(); ++i) {
            former_[i] -= h * velocities_[i];
            formerVelocities_[i] -= h * acceleration;
        }
        hasFormerState_ = true;
    }
    if (isSecondOrder) work_ = velocities_;
    for (std::size_t i = 0; i < x_.size(); ++i) {
        // What holds a fixed vertex carries its weight, too, unless a body does that feels it.
        if (isFixed_[i] && !DeformableView::IsPushable(fixes_.GetBody(fixOfVertex_[i]))) continue;
        VEQTYV3Vector& v = velocities_[i];
        v = isSecondOrder ? 4.0 / 3.0 * v - 1.0 / 3.0 * formerVelocities_[i] + 2.0 / 3.0 * h * acceleration
                          : v + h * acceleration;
    }
    if (isSecondOrder) formerVelocities_ = work_;
    if (damping_ > 0.0) ApplyDamping();
    inertia_.resize(x_.size());
    const double k = (isSecondOrder ? 2.25 : 1.0) / (h * h);
    for (std::size_t i = 0; i < x_.size(); ++i) {
        x_[i] = isSecondOrder ? 4.0 / 3.0 * x_[i] - 1.0 / 3.0 * former_[i] + 2.0 / 3.0 * h * velocities_[i]
                              : x_[i] + h * velocities_[i];
        inertia_[i] = k * masses_[i] * x_[i];
    }
}

/// Brings the velocities nearer to those of the whole body as if it were rigid.
void VEQDynSoftBody::ApplyDamping() {
    double mass = 0.0;
    VEQTYV3Vector centre, velocity;
    for (std::size_t i = 0; i < x_.size(); ++i) {
        mass += masses_[i];
        centre += masses_[i] * x_[i];
        velocity += masses_[i] * velocities_[i];
    }
    if (!(mass > 0.0)) return;
    centre /= mass;
    velocity /= mass;
    VEQTYV3Vector spin;
    VEQTYV3x3Matrix inertia(0.0);
    for (std::size_t i = 0; i < x_.size(); ++i) {
        const VEQTYV3Vector arm = x_[i] - centre;
        const double square = arm.SquareNorm();
        spin += masses_[i] * Cross(arm, velocities_[i]);
        inertia += VEQTYV3x3Matrix::Diagonal(masses_[i] * square, masses_[i] * square, masses_[i] * square);
        inertia -= VEQTYV3x3Matrix::OuterProduct(masses_[i] * arm, arm);
    }
    const double size = inertia(0, 0) + inertia(1, 1) + inertia(2, 2);
    const bool turns = inertia.Determinant() > 1e-12 * size * size * size;  // not when all lie on one line
    const VEQTYV3Vector turn = turns ? inertia.Inverse() * spin : VEQTYV3Vector();
    for (std::size_t i = 0; i < x_.size(); ++i)
        velocities_[i] += damping_ * (velocity + Cross(turn, x_[i] - centre) - velocities_[i]);
}

void VEQDynSoftBody::FindPositions(double h) {
    const DeformableView view = GetView();
    if (isDynamic_) carriers_.BeginStep(view, h);
    for (int iteration = 1; iteration <= maxIterations_; ++iteration) {
        ++nbIterations_;
        {
            const Timer timer(timings_.local);
            if (isDynamic_) {
                rightHandSide_ = inertia_;
            } else {
                rightHandSide_.assign(x_.size(), {});
            }
            edges_.Project(x_, rightHandSide_);
            distances_.Project(x_, rightHandSide_);
            fixes_.Project(view, x_, rightHandSide_);
            cylinders_.Project(view, x_, rightHandSide_);
            triangles_.Project(x_, rightHandSide_);
            tetrahedra_.Project(x_, rightHandSide_);
            bends_.Project(x_, rightHandSide_);
            pressures_.Project(x_, rightHandSide_);
            forms_.Project(view, x_, rightHandSide_);
            reductions_.Project(x_, rightHandSide_);
            alignments_.Project(x_, rightHandSide_);
        }
        const Timer timer(timings_.global);
        work_ = x_;
        system_.Solve(rightHandSide_, x_);
        if (isDynamic_) carriers_.Yield(fixes_, x_);
        double largest = 0.0;
        for (std::size_t i = 0; i < x_.size(); ++i)
            largest = std::max(largest, (x_[i] - work_[i]).SquareNorm());
        if (largest < squareTolerance_) break;
    }
    if (isDynamic_ && maxIterations_ > 0) carriers_.EndStep(view, h);
}

/// Pushes each vertex out of the first obstacle that it has sunk into, and the obstacle back.
void VEQDynSoftBody::ResolveContacts(double h) {
    if (obstacles_.empty()) return;
    const DeformableView view = GetView();
    std::fill(contacts_.begin(), contacts_.end(), Contact());
    for (std::size_t i = 0; i < x_.size(); ++i) {
        if (isFixed_[i]) continue;
        // What lies deeper has not come through the surface in this step.
        const double deepest = 10.0 * thickness_ + 2.0 * (x_[i] - start_[i]).Norm();
        for (const Obstacle& obstacle : obstacles_) {
            const auto touch = view.FindTouch(*obstacle.collidable, x_[i], thickness_, deepest, obstacle.outside);
            if (!touch) continue;
            Contact& contact = contacts_[i];
            contact = {true, touch->normal, {}, touch->depth};
            const VEQTYV3Vector push = contact.depth * contact.normal;
            VEQDynPhysical* body = obstacle.collidable->AsPhysical();
            if (isDynamic_) {
                const VEQTYV3Vector way = x_[i] - start_[i] - h * view.SeeVelocity(body, x_[i]);
                const VEQTYV3Vector along = way - Dot(way, contact.normal) * contact.normal;
                const double length = along.Norm();
                if (length > 0.0) contact.slide = -std::min(1.0, contact.depth * friction_ / length) * along;
                if (DeformableView::IsPushable(body)) view.Push(*body, x_[i], -masses_[i] / h * (push + contact.slide));
            }
            x_[i] += push + contact.slide;
            break;
        }
    }
}

void VEQDynSoftBody::UpdateVelocities(double h) {
    for (std::size_t i = 0; i < x_.size(); ++i) {
        velocities_[i] =
            scheme_ == eSecondOrder ? (1.5 * x_[i] - 2.0 * start_[i] + 0.5 * former_[i]) / h : (x_[i] - start_[i]) / h;
    }
    if (scheme_ == eSecondOrder) former_ = start_;
}

/// Shows the vertices in the mesh; fixed ones exactly where they are held.
void VEQDynSoftBody::UpdateMesh() {
    const DeformableView view = GetView();
    for (std::size_t i = 0; i < x_.size(); ++i)
        mesh_.SetVertexPosition(static_cast<int>(i), isFixed_[i] ? fixes_.GetPoint(view, fixOfVertex_[i]) : x_[i]);
}

double VEQDynSoftBody::ComputeKineticEnergy() const {
    double energy = 0.0;
    for (std::size_t i = 0; i < x_.size(); ++i)
        energy += 0.5 * masses_[i] * velocities_[i].SquareNorm();
    const TYVDynObject* object = GetPublicObject();
    return object ? ToImplTorque(*object->GetTYVDynFactory(), energy) : energy;
}
