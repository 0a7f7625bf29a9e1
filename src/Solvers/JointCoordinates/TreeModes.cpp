/*
 * Handles the modes of flexible bodies within the tree's dynamics. FindFlexibleLinks records once
 * which links are flexible, which links hang on their nodes and which velocities move mass.
 * UpdateModes then refreshes each body's mode values, inertia and placement for the current state,
 * along with the twists that the modes give to carried links. The projection of loads, the modal
 * inertia and the momenta read these cached values, so they hold only for the state of the last
 * update. Twists are taken at the common reference point, and loads are moved there before they
 * are multiplied with them.
 */
#include <algorithm>
#include <cmath>

#include "Solvers/BodyValues.h"
#include "Solvers/JointCoordinates/TreeDynamics.h"

// Modes of flexible bodies: how they resist, and what loads do along them. A mode moves its body's frame, which its
// other coordinates do as well, and besides each node with all that hangs on it.

void TreeDynamics::FindFlexibleLinks() {
    const auto& links = equations_.GetLinks();
    carriers_.assign(links.size(), -1);
    nodeTwists_.resize(links.size());
    std::vector<int> indexOfLink(links.size(), -1);
    for (std::size_t i = 0; i < links.size(); ++i) {
        const TreeEquations::Link& link = links[i];
        if (link.parentNode >= 0) {
            // The parent has been visited before, so its index is known. The carrier is an index
            // into flexibleLinks_, not a link number; -1 means that no flexible node carries the
            // link.
            carriers_[i] = indexOfLink[equations_.GetParts().links[i].parent];
            flexibleLinks_[carriers_[i]].carried.push_back(i);
        }
        if (!link.flexible) continue;
        indexOfLink[i] = flexibleLinks_.size();
        // Modes are the last velocities of their link: a first velocity of 6 with 9 velocities, 3
        // of them modes, puts the first mode at 12. The body is only borrowed from the link.
        flexibleLinks_.push_back({static_cast<int>(i),
                                  link.firstVelocity + link.nbVelocities - link.nbModes,
                                  link.flexible.get(),
                                  {},
                                  {},
                                  {},
                                  {}});
    }
    movesMass_.assign(biasForces_.size(), 0);
    std::vector<char> carriesMass(links.size());
    // Backwards, so that children have reported before their parent is settled. A massless link
    // still moves mass if anything beyond it has some.
    for (std::size_t i = links.size(); i-- > 0;) {
        carriesMass[i] |= links[i].flexible || links[i].inertia.GetM() > 0.0;
        const int parent = equations_.GetParts().links[i].parent;
        if (parent != TreeParts::ground) carriesMass[parent] |= carriesMass[i];
        std::fill_n(movesMass_.begin() + links[i].firstVelocity, links[i].nbVelocities, carriesMass[i]);
    }
}

const TreeDynamics::FlexibleLink* TreeDynamics::FindMode(int dof) const {
    for (const FlexibleLink& flexible : flexibleLinks_) {
        if (dof >= flexible.firstMode && dof < flexible.firstMode + flexible.body->GetNbModes()) return &flexible;
    }
    return nullptr;
}

void TreeDynamics::ComputeNodeTwists(const FlexibleLink& flexible, int node, std::vector<Twist>& twists) const {
    flexible.body->ComputeTwists(node, flexible.q.data(), twists);
    // The node's place in the bent body, in world axes. It needs the mode values and the placement
    // that UpdateModes has set.
    const VEQTYV3Vector at =
        flexible.placement * VEQTYV3Point(flexible.body->GetPlacement(node, flexible.q.data()).GetVector());
    for (Twist& twist : twists) {
        const VEQTYV3Vector angular = flexible.placement * twist.angular;
        // The linear part is moved from the node to the reference: a unit turn about z of a node
        // at (1, 0, 0) gives (0, -1, 0) at the origin.
        twist = {angular, flexible.placement * twist.linear + Cross(angular, reference_ - at)};
    }
}

void TreeDynamics::UpdateModes() {
    for (FlexibleLink& flexible : flexibleLinks_) {
        const TreeEquations::Link& link = equations_.GetLinks()[flexible.link];
        flexible.q.clear();
        for (const VariablePtr& mode : link.modes)
            flexible.q.push_back(mode->GetResult());
        flexible.body->ComputeInertia(flexible.q.data(), flexible.inertia);
        // The placement is that of the body's own frame, in which the modal data are given, not
        // that of the link's frame. It has to be set before GetInertia and ComputeNodeTwists use
        // it.
        flexible.placement = *placements_[flexible.link] * link.frame.Inverse();
        inertias_[flexible.link] = GetInertia(flexible);
        for (const int carried : flexible.carried) {
            std::vector<Twist>& twists = nodeTwists_[carried];
            ComputeNodeTwists(flexible, equations_.GetLinks()[carried].parentNode, twists);
            const LinkTree::Link& own = tree_.GetLink(carried);
            for (int c = 0; c < LinkTree::width; ++c) {
                // Each row says how one component of the carried link's motion follows from its
                // parent: the frame's motion passes unchanged through the ones, and each mode adds
                // its twist at the node, linear components first.
                double* row = tree_.GetCarrier(own) + own.GetCarrierStride() * c;
                row[c] = 1.0;
                for (std::size_t k = 0; k < twists.size(); ++k)
                    row[LinkTree::width + k] = c < 3 ? twists[k].linear[c] : twists[k].angular[c - 3];
            }
        }
    }
}

TreeDynamics::Inertia TreeDynamics::GetInertia(const FlexibleLink& flexible) const {
    const double m = flexible.body->GetMass();
    const VEQTYV3x3Matrix& r = flexible.placement.GetMatrix();
    const VEQTYV3Vector moment = r * flexible.inertia.moment, arm = flexible.placement.GetVector() - reference_;
    // Parallel axes for a body whose frame need not lie at its centre of mass, hence the terms
    // with the first moment. For mass 2, moment 0 and an arm of (3, 0, 0), 18 is added about y and
    // z, and 18 - 18 = 0 about x.
    const double trace = Dot(2.0 * moment + m * arm, arm);
    return {m, moment + m * arm,
            r * flexible.inertia.inertia * r.Transpose() + VEQTYV3x3Matrix::Diagonal(trace, trace, trace) -
                VEQTYV3x3Matrix::OuterProduct(moment + m * arm, arm) - VEQTYV3x3Matrix::OuterProduct(arm, moment)};
}

double TreeDynamics::FindLongestStepOfModes() const {
    constexpr double turn = 1.0;
    double fastest = 0.0;
    for (const FlexibleLink& flexible : flexibleLinks_)
        fastest = std::max(fastest, flexible.body->GetFastestRate());
    // A fastest rate of 500 allows a step of 0.002. Without flexible bodies the division by zero
    // gives infinity, which is no limit.
    return turn / fastest;
}

/// Of the modes, and what they and the body's frame feel of each other. Where inertia is ignored, they move alone.
void TreeDynamics::WriteModalInertia(const FlexibleLink& flexible) {
    const LinkTree::Link& link = tree_.GetLink(flexible.link);
    double* inertia = tree_.GetInertia(link);
    const int first = LinkTree::width, nbModes = link.nbValues - first, n = link.GetStride();
    const VEQTYV3Vector arm = flexible.placement.GetVector() - reference_;
    for (int k = 0; k < nbModes; ++k) {
        const double* motion = tree_.GetMotion(link, link.nbMotions - nbModes + k);
        double momentum[LinkTree::width] = {};
        if (IsInertiaIgnored()) {
            // The inertia of the frame must already be written, as it is read here. The coupling
            // is the opposite of the momentum that the mode gives the frame, so the two cancel
            // when only modes move.
            for (int c = 0; c < LinkTree::width; ++c)
                momentum[c] = -Dot6(inertia + n * c, motion);
        } else if (flexible.body->AreModesCoupled()) {
            const VEQTYV3Vector linear = flexible.placement * flexible.inertia.momenta[k];
            Write(linear, momentum);
            // The second half is the angular momentum, moved from the body's origin to the
            // reference.
            Write(flexible.placement * flexible.inertia.spins[k] + Cross(arm, linear), momentum + 3);
        }
        for (int c = 0; c < LinkTree::width; ++c)
            inertia[n * c + first + k] = inertia[n * (first + k) + c] = momentum[c];
        for (int l = 0; l <= k; ++l) {
            const double* other = tree_.GetMotion(link, link.nbMotions - nbModes + l);
            // Through the frame, the modes k and l get S·I·S, and twice the coupling takes away 2
            // S·I·S. Adding S·I·S once here leaves just the modal mass.
            const double ofFrame = IsInertiaIgnored() ? -Dot6(momentum, other) : 0.0;
            inertia[n * (first + k) + first + l] = inertia[n * (first + l) + first + k] =
                flexible.body->GetModalMass(k, l) + ofFrame;
        }
    }
}

double TreeDynamics::MeasureBend() const {
    double turn = 0.0;
    for (const FlexibleLink& flexible : flexibleLinks_)
        turn = std::max(turn, flexible.body->GetLargestTurn(flexible.q.data()));
    return turn;
}

/// They have grown with the turn at slopes below the least one.
double TreeDynamics::GetLargestIdleError() const {
    // Until FindIdleRows has run, isIdle_ is empty and the turn counts as zero, and so does the
    // error.
    const double turn = isIdle_.empty() ? 0.0 : MeasureBend();
    return GetLeastSlope(turn) * turn;
}

double TreeDynamics::FindIdleRows() {
    const double turn = MeasureBend(), least = GetLeastSlope(turn);
    // Every row starts as idle, and a single entry that is large enough for its kind of coordinate
    // clears the mark.
    isIdle_.assign(errors_.size(), 1);
    for (const Entry& entry : jacobian_) {
        const FlexibleLink* flexible = FindMode(entry.dof);
        const bool isOfJoint = entry.row < std::ssize(isPoint_);
        // A mode is measured by its own size and other coordinates of joint rows by their reach.
        // For the remaining rows the size is zero, so just the floor of 1e-12 applies.
        const double size = flexible    ? flexible->body->GetModeSize(entry.dof - flexible->firstMode)
                            : isOfJoint ? GetReach(entry)
                                        : 0.0;
        if (std::abs(*entry.value) > std::max(least * size, 1e-12)) isIdle_[entry.row] = 0;
    }
    // Strong bending counts as no more than 0.01.
    return std::min(turn, 0.01);
}

/// What only loops lead, with no mass of its own, answers a row so easily that all else in it would look like nothing.
double TreeDynamics::WeighAgainstMass(double leastShare) const {
    if (flexibleLinks_.empty()) return 1.0;
    constexpr double rounding = 1e-9;
    double all = 0.0, ofMasses = 0.0;
    for (std::size_t i = 0; i < column_.size(); ++i) {
        all += column_[i] * column_[i];
        if (movesMass_[i]) ofMasses += column_[i] * column_[i];
    }
    const double least = rounding / leastShare;
    // The factor by which the whole column outweighs its share that moves mass: for (3, 4) with
    // mass behind the 3 alone it is 5/3. The lower bound on that share caps it at leastShare /
    // 1e-9, so 1e-6 allows 1000 at most, even if no mass moves at all. A zero column gives 1.
    return all > 0.0 ? std::sqrt(all / std::max(ofMasses, least * least * all)) : 1.0;
}

void TreeDynamics::AddToCarrier(int link, const VEQDynWrench& load, std::vector<double>& forces) const {
    if (carriers_[link] < 0) return;
    const int first = flexibleLinks_[carriers_[link]].firstMode;
    const std::vector<Twist>& twists = nodeTwists_[link];
    // The generalized force is the power of the load at a unit rate of the mode. The load must be
    // given about the reference, like the twists.
    for (std::size_t k = 0; k < twists.size(); ++k)
        forces[first + static_cast<int>(k)] += Dot(twists[k].linear, load.force) + Dot(twists[k].angular, load.torque);
}

void TreeDynamics::AddNodeLoad(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load,
                               std::vector<double>& forces) const {
    for (const FlexibleLink& flexible : flexibleLinks_) {
        // A rigid link, or a node that the flexible body does not know, adds nothing.
        const int number = flexible.link == link ? flexible.body->FindNode(node) : -1;
        if (number < 0) continue;
        const VEQDynWrench push = MoveToReference(link, load);
        std::vector<Twist> twists;
        // Computed anew, because nodeTwists_ holds twists just for nodes that carry links.
        ComputeNodeTwists(flexible, number, twists);
        for (std::size_t k = 0; k < twists.size(); ++k)
            forces[flexible.firstMode + static_cast<int>(k)] +=
                Dot(twists[k].linear, push.force) + Dot(twists[k].angular, push.torque);
    }
}

void TreeDynamics::AddLoadOnWhole(int link, const VEQTYV3Vector& force, std::vector<double>& forces) const {
    for (const FlexibleLink& flexible : flexibleLinks_) {
        if (flexible.link != link) continue;
        // The force is spread in proportion to mass, as if it gave every point the same
        // acceleration. A force of 8 on a mass of 4 gives 2, and a mode with momentum 0.5 along it
        // then gets 1.
        const VEQTYV3Vector acceleration = 1.0 / flexible.body->GetMass() * force;
        for (int k = 0; k < flexible.body->GetNbModes(); ++k)
            forces[flexible.firstMode + k] += Dot(flexible.placement * flexible.inertia.momenta[k], acceleration);
    }
}

/// The modal data of a flexible body tell how heavy it is, whatever the host has said besides.
void TreeDynamics::AddMomentum(int number, const VEQDynTwist& motion, std::vector<double>& forces) const {
    const TreeEquations::Link& link = equations_.GetLinks()[number];
    const VEQTYV3Vector& spin = motion.angular;
    if (!link.flexible) {
        const VEQTYV3x3Matrix& r = placements_[number]->GetMatrix();
        return AddLoad(number, {link.inertia.GetM() * motion.linear, r * (link.inertia.GetI() * r.MultTranspose(spin))},
                       forces);
    }
    // The search cannot fail once FindFlexibleLinks has run, as it lists each flexible link.
    const FlexibleLink& flexible = *std::ranges::find(flexibleLinks_, number, &FlexibleLink::link);
    const VEQTYV3x3Matrix& r = flexible.placement.GetMatrix();
    const VEQTYV3Vector arm = flexible.placement.GetVector() - VEQTYV3Vector(GetCenter(number)),
                        moment = r * flexible.inertia.moment;
    // The modal data refer to the body's origin, so the velocity is moved there from the centre.
    // Both momenta are found at that point, and the cross product with the arm brings the angular
    // one back to the centre for AddLoad.
    const VEQTYV3Vector velocity = motion.linear + Cross(spin, arm);
    const VEQTYV3Vector linear = flexible.body->GetMass() * velocity + Cross(spin, moment);
    const VEQTYV3Vector angular = Cross(moment, velocity) + r * (flexible.inertia.inertia * r.MultTranspose(spin));
    AddLoad(number, {linear, angular + Cross(arm, linear)}, forces);
    for (std::size_t k = 0; k < flexible.q.size(); ++k)
        forces[flexible.firstMode + k] +=
            Dot(r * flexible.inertia.momenta[k], velocity) + Dot(r * flexible.inertia.spins[k], spin);
}

Momentum TreeDynamics::ComputeBodyMomentum(std::size_t number) const {
    const TreeEquations::Link& link = equations_.GetLinks()[number];
    const VEQTYVTransformation& frame = *placements_[number];
    const VEQTYV3x3Matrix& axes = frame.GetMatrix();
    if (!link.flexible) {
        const auto [linear, angular] = GetVelocity(number);
        const double m = link.inertia.GetM();
        const VEQTYV3x3Matrix inertia = axes * link.inertia.GetI() * axes.Transpose();
        return {m, GetCenter(number), m * linear, inertia * angular, inertia};
    }
    const VEQDynRRSpatialVector& v = link.velocity->GetCurrentResult();
    const VEQTYV3Vector spin = axes * v.GetW();
    const FlexibleLink& flexible = *std::ranges::find(flexibleLinks_, number, &FlexibleLink::link);
    const VEQTYV3x3Matrix& r = flexible.placement.GetMatrix();
    const VEQTYV3Vector& origin = flexible.placement.GetVector();
    // The mass must not be zero, since the centre of mass is found by dividing by it.
    const double m = flexible.body->GetMass(), inverse = 1.0 / m;
    const VEQTYV3Vector moment = r * flexible.inertia.moment, arm = inverse * moment;
    const VEQTYV3Vector velocity = axes * v.GetV() + Cross(spin, origin - frame.GetVector());
    VEQTYV3x3Matrix inertia = r * flexible.inertia.inertia * r.Transpose();
    // At first the angular momentum is about the body's origin and leaves out the modes, whose
    // rates are added below.
    Momentum sum{m, origin + arm, m * velocity + Cross(spin, moment), Cross(moment, velocity) + inertia * spin, {}};
    for (std::size_t k = 0; k < flexible.q.size(); ++k) {
        const double rate = link.modeRates[k]->GetResult();
        sum.linear += rate * (r * flexible.inertia.momenta[k]);
        sum.angular += rate * (r * flexible.inertia.spins[k]);
    }
    // Moves the angular momentum to the centre of mass. This has to wait for the loop, because it
    // needs the linear momentum with all modes in it.
    sum.angular -= Cross(arm, sum.linear);
    const double square = Dot(moment, arm);
    // Parallel axes in reverse, from the origin to the centre: mass 2 and an arm of 3 along x take
    // 18 off about y and z and nothing about x.
    sum.inertia =
        inertia - VEQTYV3x3Matrix::Diagonal(square, square, square) + VEQTYV3x3Matrix::OuterProduct(moment, arm);
    return sum;
}
