#include "Deformables/SoftBodyWholes.h"

#include <algorithm>

#include "Numerics/Integrators/FreeRotation.h"

void SoftBodyWholes::SetPieces(const std::vector<int>& pieces) {
    std::vector<int> numbers(pieces.size(), -1);
    int nbWholes = 0;
    wholeOfVertex_.clear();
    for (const int piece : pieces) {
        int& number = numbers[piece];
        if (number < 0) number = nbWholes++;
        wholeOfVertex_.push_back(number);
    }
    wholes_.resize(nbWholes);
}

template <class Visit>
void SoftBodyWholes::ForEachRun(Visit visit) const {
    const std::size_t n = wholeOfVertex_.size();
    for (std::size_t first = 0, end; first < n; first = end) {
        const int whole = wholeOfVertex_[first];
        for (end = first + 1; end < n && wholeOfVertex_[end] == whole;)
            ++end;
        visit(whole, first, end);
    }
}

void SoftBodyWholes::Begin(const Inertia& inertia) {
    std::ranges::fill(wholes_, Whole());
    ForEachRun([&](int number, std::size_t first, std::size_t end) {
        Whole& whole = wholes_[number];
        for (std::size_t i = first; i < end; ++i) {
            whole.mass += inertia.masses[i];
            whole.free += inertia.masses[i] * inertia.free[i];
            whole.start += inertia.masses[i] * inertia.start[i];
        }
    });
    for (Whole& whole : wholes_) {
        if (whole.mass > 0.0) whole.free /= whole.mass;
        if (whole.mass > 0.0) whole.start /= whole.mass;
        whole.centre = whole.free;
    }
    ForEachRun([&](int number, std::size_t first, std::size_t end) {
        Whole& whole = wholes_[number];
        VEQTYV3x3Matrix spread(0.0);
        for (std::size_t i = first; i < end; ++i) {
            const VEQTYV3Vector arm = inertia.free[i] - whole.free;
            spread += VEQTYV3x3Matrix::OuterProduct(inertia.masses[i] * arm, arm);
        }
        whole.spread += inertia.ofMass * spread;
    });
    for (Whole& whole : wholes_)
        whole.mass *= inertia.ofMass;
}

int SoftBodyWholes::CountVertices(int whole) const {
    return static_cast<int>(std::ranges::count(wholeOfVertex_, whole));
}

void SoftBodyWholes::Whole::ResistByInertia() {
    const double size = spread(0, 0) + spread(1, 1) + spread(2, 2);
    resistance.setZero();
    for (int i = 0; i < 3; ++i) {
        resistance(i, i) = mass;
        resistance(3 + i, 3 + i) = size;
        for (int j = 0; j < 3; ++j)
            resistance(3 + i, 3 + j) -= spread(i, j);
    }
}

void SoftBodyWholes::Prepare(const std::vector<PushFromOutside>& pushes) {
    for (Whole& whole : wholes_)
        whole.ResistByInertia();
    for (const PushFromOutside& push : pushes) {
        const VEQTYV3Vector arm = push.isOnCentre ? VEQTYV3Vector() : push.place - wholes_[push.whole].centre;
        const Eigen::Matrix<double, 3, 6> lever = MakeLever(arm);
        wholes_[push.whole].resistance += lever.transpose() * push.stiffness * lever;
    }
    for (Whole& whole : wholes_)
        whole.turned = 0.0;
}

void SoftBodyWholes::FindLoads(const Inertia& inertia, const std::vector<PushFromOutside>& pushes,
                               const VertexVectors& x) {
    for (Whole& whole : wholes_)
        whole.force = whole.torque = {};
    const VertexVectors& places = inertia.actsAtStart ? inertia.start : x;
    ForEachRun([&](int number, std::size_t first, std::size_t end) {
        Whole& whole = wholes_[number];
        const VEQTYV3Vector centre = inertia.actsAtStart ? whole.start : whole.free;
        VEQTYV3Vector force, torque;
        for (std::size_t i = first; i < end; ++i) {
            const VEQTYV3Vector f = inertia.masses[i] * (inertia.free[i] - x[i]);
            force += f;
            torque += Cross(places[i] - centre, f);
        }
        whole.force += inertia.ofMass * force;
        whole.torque += inertia.ofMass * torque;
    });
    for (Whole& whole : wholes_) {
        whole.centre = whole.mass > 0.0 ? whole.free - whole.force / whole.mass : whole.free;
        if (!inertia.actsAtStart) whole.torque -= Cross(whole.centre - whole.free, whole.force);
    }
    for (const PushFromOutside& push : pushes) {
        Whole& whole = wholes_[push.whole];
        whole.force += push.force;
        if (!push.isOnCentre) whole.torque += Cross(push.place - whole.centre, push.force);
    }
}

SoftBodyWholes::Vector SoftBodyWholes::GetLoad(int whole) const {
    const VEQTYV3Vector &force = wholes_[whole].force, &torque = wholes_[whole].torque;
    return Vector(force.x, force.y, force.z, torque.x, torque.y, torque.z);
}

bool SoftBodyWholes::HaveTurned() const {
    constexpr double noticeable = 0.1;
    return std::ranges::any_of(wholes_, [](const Whole& whole) { return whole.turned > noticeable; });
}

void SoftBodyWholes::Move(int number, const Vector& motion) {
    Whole& whole = wholes_[number];
    const VEQTYV3Vector turn(motion[3], motion[4], motion[5]);
    whole.way = {motion[0], motion[1], motion[2]};
    whole.rotation = MakeTurn(turn).GetMatrix();
    whole.spread = whole.rotation * whole.spread * whole.rotation.Transpose();
    whole.turned += turn.Norm();
}

void SoftBodyWholes::MoveVertices(VertexVectors& x) const {
    ForEachRun([&](int number, std::size_t first, std::size_t end) {
        const VEQTYV3x3Matrix rotation = wholes_[number].rotation;
        const VEQTYV3Vector way = wholes_[number].Move({});
        for (std::size_t i = first; i < end; ++i)
            x[i] = way + rotation * x[i];
    });
}
