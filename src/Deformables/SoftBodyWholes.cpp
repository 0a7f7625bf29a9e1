#include "Deformables/SoftBodyWholes.h"

#include <Eigen/Cholesky>

#include "Model/FreeRotation.h"

void SoftBodyWholes::Join(const SoftBodySupports& supports) {
    const auto n = static_cast<int>(pieces_.size()), nbCarriers = static_cast<int>(supports.GetCarriers().size());
    sets_.Reset(n + nbCarriers);
    for (const SoftBodySupports::Support& support : supports.GetAll()) {
        if (support.carrier >= 0) sets_.Join(pieces_[static_cast<std::size_t>(support.vertex)], n + support.carrier);
    }
    numbers_.assign(static_cast<std::size_t>(n + nbCarriers), -1);
    int nbWholes = 0;
    const auto find = [&](int member) {
        int& number = numbers_[static_cast<std::size_t>(sets_.Find(member))];
        return number >= 0 ? number : number = nbWholes++;
    };
    wholes_.clear();
    for (const int piece : pieces_)
        wholes_.push_back(find(piece));
    wholesOfCarriers_.clear();
    for (int c = 0; c < nbCarriers; ++c)
        wholesOfCarriers_.push_back(find(n + c));
    sums_.resize(static_cast<std::size_t>(nbWholes));
}

void SoftBodyWholes::Whole::Add(double m, const VEQTYV3Vector& x, const VEQTYV3Vector& arm, const VEQTYV3Vector& f) {
    if (isEmpty) {
        origin = x;
        isEmpty = false;
    }
    const VEQTYV3Vector r = x - origin;
    mass += m;
    place += m * r;
    spread += VEQTYV3x3Matrix::OuterProduct(m * r, r);
    force += f;
    torque += Cross(arm - origin, f);
}

/// One step of Newton's method.
void SoftBodyWholes::Whole::FindMotion() {
    const double size = spread(0, 0) + spread(1, 1) + spread(2, 2);
    const VEQTYV3x3Matrix inertia = VEQTYV3x3Matrix::Diagonal(size, size, size) - spread;
    const VEQTYV3x3Matrix lever = VEQTYV3x3Matrix::CrossProduct(place);
    Eigen::Matrix<double, 6, 6> matrix = resistance;
    for (int i = 0; i < 3; ++i) {
        matrix(i, i) += mass;
        for (int j = 0; j < 3; ++j) {
            matrix(3 + i, 3 + j) += inertia(i, j);
            matrix(3 + i, j) += lever(i, j);
            matrix(j, 3 + i) += lever(i, j);
        }
    }
    // Nothing turns a line about itself.
    constexpr double little = 1e-9;
    const double most = matrix.diagonal().tail<3>().maxCoeff();
    matrix.diagonal().tail<3>().array() += most > 0.0 ? little * most : 1.0;
    Eigen::Matrix<double, 6, 1> motion;
    motion << force.x, force.y, force.z, torque.x, torque.y, torque.z;
    const Eigen::LDLT<Eigen::Matrix<double, 6, 6>> factor(matrix);
    if (!(factor.vectorD().minCoeff() > 0.0)) {
        way = turn = {};
    } else {
        factor.solveInPlace(motion);
        way = {motion[0], motion[1], motion[2]};
        turn = {motion[3], motion[4], motion[5]};
    }
    constexpr double straight = 0.5;  // turns that are larger are no longer nearly linear
    const double angle = turn.Norm();
    if (angle > straight) turn *= straight / angle;
    rotation = MakeTurn(turn).GetMatrix();
}

void SoftBodyWholes::Balance(const Inertia& inertia, const std::vector<PushFromOutside>& pushes, VertexVectors& x,
                             std::vector<SoftBodyCarrier>& carriers) {
    std::fill(sums_.begin(), sums_.end(), Whole());
    for (std::size_t i = 0; i < x.size(); ++i) {
        const double mass = inertia.ofMass * inertia.masses[i];
        sums_[static_cast<std::size_t>(wholes_[i])].Add(mass, x[i], inertia.arms[i], mass * (inertia.free[i] - x[i]));
    }
    for (std::size_t c = 0; c < carriers.size(); ++c) {
        const SoftBodyCarrier& carrier = carriers[c];
        Whole& whole = sums_[static_cast<std::size_t>(wholesOfCarriers_[c])];
        const double mass = inertia.ofMass * carrier.mass;
        whole.Add(mass, carrier.centre + carrier.way, carrier.centre, -mass * carrier.way);
        whole.torque -= inertia.ofMass * (carrier.inertia * carrier.turn);
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j)
                whole.resistance(3 + i, 3 + j) += inertia.ofMass * carrier.inertia(i, j);
        }
    }
    for (const PushFromOutside& push : pushes) {
        Whole& whole = sums_[static_cast<std::size_t>(push.whole)];
        whole.force += push.force;
        whole.torque += Cross(push.arm - whole.origin, push.force);
        whole.resistance +=
            MakeLever(push.place - whole.origin).transpose() * push.stiffness * MakeLever(push.place - whole.origin);
    }
    for (Whole& whole : sums_)
        whole.FindMotion();
    for (std::size_t i = 0; i < x.size(); ++i)
        x[i] = sums_[static_cast<std::size_t>(wholes_[i])].Move(x[i]);
    for (std::size_t c = 0; c < carriers.size(); ++c) {
        const Whole& whole = sums_[static_cast<std::size_t>(wholesOfCarriers_[c])];
        carriers[c].way = whole.Move(carriers[c].centre + carriers[c].way) - carriers[c].centre;
        carriers[c].turn += whole.turn;
    }
}
