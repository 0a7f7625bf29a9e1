#include "Solvers/Mechanisms/Flight.h"

#include <algorithm>
#include <cmath>

Flight::Flight(std::span<const MechanismBody> bodies, double lag) {
    for (const MechanismBody& b : bodies) {
        if (!b.body->GetInertia()) continue;
        whole_ += MeasureMomentum(*b.body);
        load_ += b.body->GetAppliedForce(true).force;
        inner_ += b.body->ComputeKineticEnergy();
    }
    if (!(whole_.mass > 0.0)) return;
    velocity_ = 1.0 / whole_.mass * whole_.linear;
    const double ofCenter = 0.5 * Dot(whole_.linear, velocity_);
    inner_ -= ofCenter;
    ofFall_ = ofCenter - Dot(load_, whole_.center - lag * velocity_);
}

void Flight::GoOnLike(const Flight& former, std::span<const MechanismBody> bodies) const {
    Momentum wanted = whole_;
    wanted.angular = former.whole_.angular;
    const VEQTYV3Vector turn = whole_.GetTurn(), wantedTurn = wanted.GetTurn();
    if (!std::isfinite(turn.SquareNorm()) || !std::isfinite(wantedTurn.SquareNorm())) return;
    const double besides = inner_ - 0.5 * Dot(whole_.angular, turn),
                 most = std::max(former.inner_ - 0.5 * Dot(wanted.angular, wantedTurn), 0.0),
                 share = besides > most ? std::sqrt(most / besides) : 1.0;
    const VEQTYV3Vector velocity = velocity_ - FindTimeOfFall(former) / whole_.mass * load_;
    for (const MechanismBody& b : bodies) {
        const VEQTYV3Vector arm = b.body->GetState().comPosition - whole_.center;
        const VEQDynTwist v = b.body->GetVelocity(), asWhole{velocity_ + Cross(turn, arm), turn},
                          wantedAsWhole{velocity + Cross(wantedTurn, arm), wantedTurn},
                          now = wantedAsWhole + share * (v - asWhole);
        b.body->SetVelocity(now.linear, now.angular);
    }
}

/// So long have loads taken to give it what it has too much.
double Flight::FindTimeOfFall(const Flight& former) const {
    const double gain = ofFall_ - former.ofFall_, power = Dot(load_, velocity_),
                 square = load_.SquareNorm() / whole_.mass;
    if (!(gain > 0.0) || !(power > 0.0)) return 0.0;
    return (power - std::sqrt(std::max(power * power - 2.0 * square * gain, 0.0))) / square;
}
