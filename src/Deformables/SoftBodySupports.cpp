#include "Deformables/SoftBodySupports.h"

#include <algorithm>

#include "Solvers/JointCoordinates/VEQDynRRTree.h"

namespace {

Eigen::Vector3d Export(const VEQTYV3Vector& v) {
    return {v.x, v.y, v.z};
}

VEQTYV3Vector Import(const Eigen::Vector3d& v) {
    return {v.x(), v.y(), v.z()};
}

Eigen::Matrix3d Export(const VEQTYV3x3Matrix& m) {
    return Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(m.GetBuffer());
}

}  // namespace

Eigen::Matrix<double, 3, 6> MakeLever(const VEQTYV3Vector& arm, double shareOfWay) {
    Eigen::Matrix<double, 3, 6> lever;
    lever.leftCols<3>() = shareOfWay * Eigen::Matrix3d::Identity();
    lever.rightCols<3>() = Export(VEQTYV3x3Matrix::CrossProduct(-arm));
    return lever;
}

void SoftBodySupports::Begin(const VEQDynBodyState& whole) {
    supports_.clear();
    carriers_.clear();
    known_.clear();
    mechanisms_.clear();
    whole_ = whole;
}

SoftBodyCarrier SoftBodySupports::FindCarrier(VEQDynPhysical* body, const DeformableView& view, double h) {
    const auto known = std::ranges::find(known_, body, &SoftBodyCarrier::body);
    if (known != known_.end()) return *known;
    const SoftBodyCarrier carrier = MakeCarrier(body, view, h);
    if (carrier.body) known_.push_back(carrier);
    return carrier;
}

const PushedMechanism& SoftBodySupports::FindMechanism(const VEQDynPhysical& body, double h) {
    const auto known = std::ranges::find_if(mechanisms_, [&](const auto& m) { return m->Find(body) >= 0; });
    if (known != mechanisms_.end()) return **known;
    return *mechanisms_.emplace_back(std::make_unique<PushedMechanism>(body, whole_, h));
}

SoftBodyCarrier SoftBodySupports::MakeCarrier(VEQDynPhysical* body, const DeformableView& view, double h) {
    const auto whole = body ? body->FindWhole() : std::nullopt;
    const bool isSoft = whole && whole->state.worldInverseInertia.Determinant() > 0.0;  // and more than a line
    if (!isSoft && !DeformableView::IsPushable(body)) return {};
    SoftBodyCarrier carrier{.body = body, .origin = view.FromWorld(body->GetState().comPosition)};
    if (!DeformableView::IsHeldByOthers(*body)) return carrier;
    const VEQDynTwist velocity = view.SeeMotion(*body);
    carrier.drift = {h * velocity.linear, h * velocity.angular};
    if (body->tree) body->tree->NotePush();
    if (!isSoft && !body->constraints.empty()) {
        const PushedMechanism& mechanism = FindMechanism(*body, h);
        const VEQDynTwist change = mechanism.IsSprung() ? mechanism.GetChange(mechanism.Find(*body)) : VEQDynTwist();
        carrier.detour = {h / view.scale * view.TurnFromWorld(change.linear), h * view.TurnFromWorld(change.angular)};
    }
    const auto outlook = std::ranges::find(outlooks_, body, &Outlook::body);
    if (outlook == outlooks_.end()) return carrier;
    // Joints may hardly let a carrier move. What follows their answer too fast then swings up.
    const double share = body->constraints.empty() && !isSoft ? 0.1 : 0.02;  // of what is new
    const VEQDynTwist change = velocity - outlook->velocity;
    carrier.unexplained = {(1.0 - share) * outlook->acceleration.linear + share / h * change.linear,
                           (1.0 - share) * outlook->acceleration.angular + share / h * change.angular};
    carrier.detour.linear += h * h * carrier.unexplained.linear;
    carrier.detour.angular += h * h * carrier.unexplained.angular;
    return carrier;
}

void SoftBodySupports::Add(Support support, const SoftBodyCarrier& carrier) {
    if (carrier.body) {
        const auto known = std::ranges::find(carriers_, carrier.body, &SoftBodyCarrier::body);
        support.carrier = known - carriers_.begin();
        if (known == carriers_.end()) carriers_.push_back(carrier);
    }
    supports_.push_back(support);
}

/// What lies on others or carries them moves only with them.
void SoftBodySupports::WeighCarriers(const DeformableView& view) {
    for (std::size_t c = 0; c < carriers_.size(); ++c) {
        SoftBodyCarrier& carrier = carriers_[c];
        VEQTYV3Vector push;
        for (const Support& support : supports_) {
            if (support.carrier == static_cast<int>(c)) push -= support.normal;
        }
        const DeformableView::Bulk bulk = view.FindBulk(*carrier.body, push);
        carrier.mass = bulk.mass;
        carrier.inertia = bulk.inertia;
        carrier.centre = bulk.centre + carrier.Drift(bulk.centre) + carrier.Detour(bulk.centre);
    }
}

/// The carriers of a mechanism feel what pushes the others.
void SoftBodySupports::TieCarriers(const DeformableView& view) {
    const auto size = static_cast<Eigen::Index>(6 * carriers_.size());
    ties_.setZero(size, size);
    for (const auto& mechanism : mechanisms_) {
        if (!mechanism->IsSprung()) continue;
        std::vector<int> members;
        std::vector<Eigen::Index> places;
        std::vector<Eigen::Matrix<double, 6, 6>> toWorld;  // of the way and turn of a carrier
        for (std::size_t c = 0; c < carriers_.size(); ++c) {
            const SoftBodyCarrier& carrier = carriers_[c];
            const int member = mechanism->Find(*carrier.body);
            if (member < 0 || !DeformableView::IsHeldByOthers(*carrier.body)) continue;
            members.push_back(member);
            places.push_back(static_cast<Eigen::Index>(6 * c));
            const VEQTYV3Vector origin = carrier.origin + carrier.drift.linear + carrier.detour.linear;
            const Eigen::Matrix3d axes = Export(view.placement.GetMatrix());
            Eigen::Matrix<double, 6, 6>& m = toWorld.emplace_back(Eigen::Matrix<double, 6, 6>::Zero());
            m.topRows<3>() = view.scale * axes * MakeLever(origin - carrier.centre);
            m.bottomRightCorner<3, 3>() = axes;
        }
        if (members.empty()) continue;
        const Eigen::MatrixXd resistance = mechanism->ComputeResistance(members);
        const double unit = 1.0 / (view.massScale * view.scale * view.scale);
        for (std::size_t a = 0; a < members.size(); ++a) {
            for (std::size_t b = 0; b < members.size(); ++b) {
                ties_.block<6, 6>(places[a], places[b]) =
                    unit * toWorld[a].transpose() *
                    resistance.block<6, 6>(6 * static_cast<Eigen::Index>(a), 6 * static_cast<Eigen::Index>(b)) *
                    toWorld[b];
            }
        }
    }
}

Eigen::VectorXd SoftBodySupports::ResistByTies() const {
    Eigen::VectorXd motion(ties_.rows());
    for (std::size_t c = 0; c < carriers_.size(); ++c)
        motion.segment<6>(static_cast<Eigen::Index>(6 * c)) << Export(carriers_[c].way), Export(carriers_[c].turn);
    return ties_ * motion;
}

void SoftBodySupports::Prepare(const DeformableView& view, ProjectiveSystem& system, int nbVertices, double inertia) {
    WeighCarriers(view);
    TieCarriers(view);
    inertia_ = inertia;
    const std::size_t n = nbVertices;
    const std::size_t nbCarriers = carriers_.size();
    follows_.resize(nbCarriers);
    for (std::size_t c = 0; c < nbCarriers; ++c) {
        Follow& follow = follows_[c];
        follow.shares.assign(n, 0.0);
        follow.arms.assign(n, {});
        for (const Support& support : supports_) {
            if (support.carrier != static_cast<int>(c)) continue;
            const std::size_t v = support.vertex;
            follow.shares[v] += support.stiffness;
            follow.arms[v] += support.stiffness * (support.place - carriers_[c].centre);
        }
        system.Solve(follow.arms, follow.arms, &follow.shares);
    }

    const auto size = static_cast<Eigen::Index>(6 * nbCarriers);
    matrix_ = inertia * ties_;
    for (std::size_t c = 0; c < nbCarriers; ++c) {
        const auto row = static_cast<Eigen::Index>(6 * c);
        matrix_.block<3, 3>(row, row).diagonal().array() += inertia * carriers_[c].mass;
        matrix_.block<3, 3>(row + 3, row + 3) += inertia * Export(carriers_[c].inertia);
    }
    for (const Support& support : supports_) {
        if (support.carrier < 0) continue;
        const std::size_t v = support.vertex;
        const auto row = static_cast<Eigen::Index>(6 * support.carrier);
        const VEQTYV3Vector arm = support.place - carriers_[support.carrier].centre;
        const Eigen::Matrix<double, 6, 3> pull = support.stiffness * MakeLever(arm).transpose();
        matrix_.block<6, 6>(row, row) += pull * MakeLever(arm);
        for (std::size_t c = 0; c < nbCarriers; ++c) {
            matrix_.block<6, 6>(row, static_cast<Eigen::Index>(6 * c)) -=
                pull * MakeLever(follows_[c].arms[v], follows_[c].shares[v]);
        }
    }
    if (size > 0) factor_.compute(matrix_);
}

VEQTYV3Vector SoftBodySupports::GetWayBack(const Support& support, const VEQTYV3Vector& x) const {
    const VEQTYV3Vector way = support.place - x;
    return support.carrier < 0 ? way : way + carriers_[support.carrier].Move(support.place);
}

void SoftBodySupports::ComputeForces(const VertexVectors& x) {
    for (Support& support : supports_) {
        support.force = support.load + support.stiffness * GetWayBack(support, x[support.vertex]);
        if (!support.isContact) continue;
        const double along = Dot(support.force, support.normal), pressure = std::max(along, 0.0);
        const VEQTYV3Vector rubbing = support.force - along * support.normal;
        const double rub = rubbing.Norm(), most = support.friction * pressure;
        support.force = pressure * support.normal + (rub > most ? most / rub : 1.0) * rubbing;
    }
}

void SoftBodySupports::AddForces(VertexVectors& forces) const {
    for (const Support& support : supports_)
        forces[support.vertex] += support.force;
}

Eigen::Matrix3d SoftBodySupports::GetStiffness(const Support& support) {
    if (!support.isContact || support.friction > 0.0) return support.stiffness * Eigen::Matrix3d::Identity();
    const Eigen::Vector3d normal = Export(support.normal);
    return support.stiffness * normal * normal.transpose();
}

VEQTYV3Vector SoftBodySupports::GetWayAhead(const Support& support, const VEQTYV3Vector& place) const {
    if (support.carrier < 0) return {};
    const SoftBodyCarrier& carrier = carriers_[support.carrier];
    if (!DeformableView::IsHeldByOthers(*carrier.body)) return {};  // it has yielded at once
    return carrier.Drift(place) + carrier.Detour(place) + carrier.Move(place);
}

void SoftBodySupports::Settle() {
    for (Support& support : supports_) {
        if (support.isContact) support.load = support.force;
    }
}

void SoftBodySupports::Respond(ProjectiveSystem& system, const VertexVectors& forces, bool withCarriers,
                               Motion& motion) {
    system.Solve(forces, motion.vertices);
    motion.carriers.setZero(matrix_.rows());
    if (carriers_.empty()) return;
    if (withCarriers) {
        motion.carriers = -inertia_ * ResistByTies();
        for (std::size_t c = 0; c < carriers_.size(); ++c) {
            const auto row = static_cast<Eigen::Index>(6 * c);
            motion.carriers.segment<3>(row) -= inertia_ * carriers_[c].mass * Export(carriers_[c].way);
            motion.carriers.segment<3>(row + 3) -= inertia_ * Export(carriers_[c].inertia * carriers_[c].turn);
        }
    }
    for (const Support& support : supports_) {
        if (support.carrier < 0) continue;
        const auto row = static_cast<Eigen::Index>(6 * support.carrier);
        VEQTYV3Vector pull = support.stiffness * motion.vertices[support.vertex];
        if (withCarriers) pull -= support.force;
        const VEQTYV3Vector arm = support.place - carriers_[support.carrier].centre;
        motion.carriers.segment<3>(row) += Export(pull);
        motion.carriers.segment<3>(row + 3) += Export(Cross(arm, pull));
    }
    factor_.solveInPlace(motion.carriers);
    for (std::size_t c = 0; c < carriers_.size(); ++c) {
        const auto row = static_cast<Eigen::Index>(6 * c);
        const VEQTYV3Vector way = Import(motion.carriers.segment<3>(row));
        const VEQTYV3Vector turn = Import(motion.carriers.segment<3>(row + 3));
        for (std::size_t v = 0; v < motion.vertices.size(); ++v)
            motion.vertices[v] += follows_[c].shares[v] * way + Cross(turn, follows_[c].arms[v]);
    }
}

void SoftBodySupports::Yield(const Motion& motion, double share) {
    Eigen::Index row = 0;
    for (SoftBodyCarrier& carrier : carriers_) {
        carrier.way += share * Import(motion.carriers.segment<3>(row));
        carrier.turn += share * Import(motion.carriers.segment<3>(row + 3));
        row += 6;
    }
}

void SoftBodySupports::MoveCarriers(const DeformableView& view, double h) {
    outlooks_.clear();
    const Eigen::VectorXd byTies = ResistByTies();
    for (std::size_t c = 0; c < carriers_.size(); ++c) {
        const SoftBodyCarrier& carrier = carriers_[c];
        if (!DeformableView::IsHeldByOthers(*carrier.body)) {
            view.LetYield(*carrier.body, {carrier.way, carrier.turn}, h);
            continue;
        }
        const VEQTYV3Vector origin = carrier.origin + carrier.drift.linear + carrier.detour.linear;
        const VEQTYV3Vector way = carrier.drift.linear + carrier.detour.linear + carrier.Move(origin),
                            turn = carrier.drift.angular + carrier.detour.angular + carrier.turn;
        outlooks_.push_back({carrier.body,
                             {way / h - h * carrier.unexplained.linear, turn / h - h * carrier.unexplained.angular},
                             carrier.unexplained});
        const auto row = static_cast<Eigen::Index>(6 * c);
        const VEQTYV3Vector impulse = (carrier.mass * carrier.way + Import(byTies.segment<3>(row))) / h,
                            spin = (carrier.inertia * carrier.turn + Import(byTies.segment<3>(row + 3))) / h;
        view.Push(*carrier.body, {impulse, spin + Cross(carrier.centre - origin, impulse)});
    }
}
