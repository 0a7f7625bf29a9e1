#include "Deformables/SoftBodyWholes.h"

#include <algorithm>

#include "Model/FreeRotation.h"

void SoftBodyWholes::FindMembers(const SoftBodySupports& supports) {
    const auto n = static_cast<int>(pieces_.size()), nbCarriers = static_cast<int>(supports.GetCarriers().size());
    sets_.Reset(n + nbCarriers);
    for (const SoftBodySupports::Support& support : supports.GetAll()) {
        if (support.carrier >= 0) sets_.Join(pieces_[support.vertex], n + support.carrier);
    }
    numbers_.assign(n + nbCarriers, -1);
    int nbWholes = 0;
    const auto find = [&](int member) {
        int& number = numbers_[sets_.Find(member)];
        return number >= 0 ? number : number = nbWholes++;
    };
    wholeOfVertex_.clear();
    for (const int piece : pieces_)
        wholeOfVertex_.push_back(find(piece));
    wholeOfCarrier_.clear();
    for (int c = 0; c < nbCarriers; ++c)
        wholeOfCarrier_.push_back(find(n + c));
    wholes_.assign(nbWholes, Whole());
}

template <class Visit>
void SoftBodyWholes::ForEachRun(Visit visit) {
    const std::size_t n = wholeOfVertex_.size();
    for (std::size_t first = 0, end; first < n; first = end) {
        const int whole = wholeOfVertex_[first];
        for (end = first + 1; end < n && wholeOfVertex_[end] == whole;)
            ++end;
        visit(At(whole), first, end);
    }
}

void SoftBodyWholes::Whole::ResistByInertia() {
    const double size = spread(0, 0) + spread(1, 1) + spread(2, 2);
    resistance.setZero();
    for (int i = 0; i < 3; ++i) {
        resistance(i, i) = mass;
        resistance(3 + i, 3 + i) = size;
        for (int j = 0; j < 3; ++j)
            resistance(3 + i, 3 + j) += carried(i, j) - spread(i, j);
    }
}

void SoftBodyWholes::Whole::Factorize() {
    // Nothing turns a line about itself.
    constexpr double little = 1e-9;
    const double most = resistance.diagonal().tail<3>().maxCoeff();
    resistance.diagonal().tail<3>().array() += most > 0.0 ? little * most : 1.0;
    factor.compute(resistance);
    turned = 0.0;
}

/// One step of Newton's method.
void SoftBodyWholes::Whole::FindMotion() {
    way = turn = {};
    if (factor.vectorD().minCoeff() > 0.0) {
        Eigen::Matrix<double, 6, 1> motion;
        motion << force.x, force.y, force.z, torque.x, torque.y, torque.z;
        factor.solveInPlace(motion);
        way = {motion[0], motion[1], motion[2]};
        turn = {motion[3], motion[4], motion[5]};
    }
    constexpr double straight = 0.5;  // turns that are larger are no longer nearly linear
    const double angle = turn.Norm();
    if (angle > straight) turn *= straight / angle;
    rotation = MakeTurn(turn).GetMatrix();
    spread = rotation * spread * rotation.Transpose();
    carried = rotation * carried * rotation.Transpose();
    turned += turn.Norm();
}

void SoftBodyWholes::FindCentres(const Inertia& inertia, const std::vector<SoftBodyCarrier>& carriers) {
    ForEachRun([&](Whole& whole, std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) {
            whole.mass += inertia.masses[i];
            whole.free += inertia.masses[i] * inertia.free[i];
            whole.start += inertia.masses[i] * inertia.start[i];
        }
    });
    for (Whole& whole : wholes_) {
        if (whole.mass > 0.0) whole.start = (whole.start - whole.free) / whole.mass;  // the way back
    }
    for (std::size_t c = 0; c < carriers.size(); ++c) {
        Whole& whole = At(wholeOfCarrier_[c]);
        whole.mass += carriers[c].mass;
        whole.free += carriers[c].mass * (carriers[c].centre + carriers[c].GetPulledWay());
    }
    for (Whole& whole : wholes_) {
        if (whole.mass > 0.0) whole.free /= whole.mass;
        whole.start += whole.free;
        whole.centre = whole.free;
    }
}

void SoftBodyWholes::Join(const SoftBodySupports& supports, const Inertia& inertia) {
    const std::vector<SoftBodyCarrier>& carriers = supports.GetCarriers();
    FindMembers(supports);
    FindCentres(inertia, carriers);
    ForEachRun([&](Whole& whole, std::size_t first, std::size_t end) {
        VEQTYV3x3Matrix spread(0.0);
        for (std::size_t i = first; i < end; ++i) {
            const VEQTYV3Vector arm = inertia.free[i] - whole.free;
            spread += VEQTYV3x3Matrix::OuterProduct(inertia.masses[i] * arm, arm);
        }
        whole.spread += inertia.ofMass * spread;
    });
    for (std::size_t c = 0; c < carriers.size(); ++c) {
        Whole& whole = At(wholeOfCarrier_[c]);
        const VEQTYV3Vector arm = carriers[c].centre - whole.free;
        whole.spread += inertia.ofMass * VEQTYV3x3Matrix::OuterProduct(carriers[c].mass * arm, arm);
        whole.carried += inertia.ofMass * carriers[c].inertia;
    }
    for (Whole& whole : wholes_)
        whole.mass *= inertia.ofMass;
}

int SoftBodyWholes::CountVertices(int whole) const {
    return static_cast<int>(std::ranges::count(wholeOfVertex_, whole));
}

void SoftBodyWholes::Prepare(const std::vector<PushFromOutside>& pushes) {
    for (Whole& whole : wholes_)
        whole.ResistByInertia();
    for (const PushFromOutside& push : pushes) {
        const VEQTYV3Vector arm = push.isOnCentre ? VEQTYV3Vector() : push.place - At(push.whole).centre;
        const Eigen::Matrix<double, 3, 6> lever = MakeLever(arm);
        At(push.whole).resistance += lever.transpose() * push.stiffness * lever;
    }
    for (Whole& whole : wholes_)
        whole.Factorize();
}

double SoftBodyWholes::Balance(const Inertia& inertia, const std::vector<PushFromOutside>& pushes, VertexVectors& x,
                               std::vector<SoftBodyCarrier>& carriers) {
    for (Whole& whole : wholes_)
        whole.force = whole.torque = {};
    const VertexVectors& places = inertia.actsAtStart ? inertia.start : x;
    ForEachRun([&](Whole& whole, std::size_t first, std::size_t end) {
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
    for (std::size_t c = 0; c < carriers.size(); ++c) {
        const SoftBodyCarrier& carrier = carriers[c];
        Whole& whole = At(wholeOfCarrier_[c]);
        const VEQTYV3Vector force = -inertia.ofMass * carrier.mass * carrier.way;
        whole.force += force;
        whole.torque += Cross(carrier.centre + carrier.Move(carrier.centre) - whole.free, force) -
                        inertia.ofMass * (carrier.inertia * carrier.turn);
    }
    for (Whole& whole : wholes_) {
        whole.centre = whole.mass > 0.0 ? whole.free - whole.force / whole.mass : whole.free;
        if (!inertia.actsAtStart) whole.torque -= Cross(whole.centre - whole.free, whole.force);
    }
    for (const PushFromOutside& push : pushes) {
        Whole& whole = At(push.whole);
        whole.force += push.force;
        if (!push.isOnCentre) whole.torque += Cross(push.place - whole.centre, push.force);
    }
    constexpr double noticeable = 0.1;  // what pushes a whole that has turned so far does so by other levers
    if (std::ranges::any_of(wholes_, [](const Whole& whole) { return whole.turned > noticeable; })) Prepare(pushes);
    double largest = 0.0;
    for (Whole& whole : wholes_) {
        whole.FindMotion();
        largest = std::max(largest, whole.turn.Norm());
    }
    ForEachRun([&](const Whole& whole, std::size_t first, std::size_t end) {
        const VEQTYV3x3Matrix rotation = whole.rotation;
        const VEQTYV3Vector way = whole.Move({});
        for (std::size_t i = first; i < end; ++i)
            x[i] = way + rotation * x[i];
    });
    for (std::size_t c = 0; c < carriers.size(); ++c) {
        const Whole& whole = At(wholeOfCarrier_[c]);
        const VEQTYV3Vector now = carriers[c].centre + carriers[c].Move(carriers[c].centre);
        carriers[c].way += whole.Move(now) - now;
        carriers[c].turn += whole.turn;
    }
    return largest;
}
