#include "Solvers/VEQDynRRTree.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

#include "Joint/Curves/PointGuide.h"
#include "Joint/VEQDynElasticJoint.h"
#include "Model/Forces/VEQDynSpringBase.h"
#include "Model/VEQDynPhysicHelper.h"
#include "Solvers/TreeDumps.h"

VEQDynRRTree::VEQDynRRTree(VEQDynFunctionFactory& factory, const TreeParts& parts, const VEQTYV3Vector& gravity)
    : equations_(factory, parts, gravity), dynamics_(equations_), exactIntegration_(dynamics_, equations_) {
    for (const TreeEquations::Link& link : equations_.GetLinks()) {
        int position = link.firstPosition, velocity = link.firstVelocity;
        for (const JointStep step : link.kind.steps) {
            const bool isQuaternion = step == JointStep::eTurnFreely;
            const bool turns = step >= JointStep::eTurnX;
            layout_.push_back({position, velocity, GetNbVelocities(step), isQuaternion, turns,
                               IsTurn(step) ? 1.0 : equations_.GetReach()});
            position += GetNbPositions(step);
            velocity += GetNbVelocities(step);
        }
        if (link.nbModes > 0) layout_.push_back({position, velocity, link.nbModes, false, false});
        hasModes_ |= link.nbModes > 0;
    }
    for (const TreeParts::Link& link : parts.links) {
        for (int i = 0; link.joint && i < link.joint->GetNbDof(); ++i) {
            const int position = equations_.FindDof(*link.joint, i, true);
            if (position < 0 && (measuredJoints_.empty() || measuredJoints_.back() != link.joint))
                measuredJoints_.push_back(link.joint);
            if (position < 0) continue;
            jointDofs_.push_back({link.joint, i, static_cast<std::size_t>(position),
                                  static_cast<std::size_t>(equations_.FindDof(*link.joint, i, false))});
        }
    }
    for (const TreeParts::Loop& loop : parts.loops) {
        const bool isMeasured = loop.joint && loop.joint->GetNbDof() > 0 && loop.joint->GetDofKind(0) != DOF_UNKNOW;
        if (isMeasured) measuredJoints_.push_back(loop.joint);
    }
    state_.layout = &layout_;
    if (!equations_.GetRows().empty())
        integrator_.closeLoops = [this](VEQDynRRDataForIntegrator& state) { CloseLoops(state); };
    isFloating_ = IsFloating();
    loads_.resize(parts.links.size());
    ReadBodies();
    DumpFunctions(equations_);
}

namespace {

/// Motion that takes a frame from where it is to a placement given in its own axes, in the time of one.
VEQDynRRSpatialVector ComputeWay(const VEQTYVTransformation& placement) {
    VEQTYVQuaternion q;
    q.ImportMatrix(placement.GetMatrix());
    const VEQTYV3Vector v = q.GetVectorPart();
    const double sine = v.Norm();
    const VEQTYV3Vector turn = sine > 1e-12 ? 2.0 * std::atan2(sine, q.w) / sine * v : 2.0 * v;
    return {turn, placement.GetVector(), VEQDynRRSpatialVector::eMotion};
}

/// Adds the smallest rates along the axes that come nearest to a motion, and takes what they do from it.
void FitRates(const std::vector<VEQDynRRSpatialVector>& axes, VEQDynRRSpatialVector& motion, double* rates) {
    double matrix[6][7] = {};  // A Aᵀ + ε, and the motion
    double largest = 0.0;
    for (int i = 0; i < 6; ++i) {
        for (const VEQDynRRSpatialVector& axis : axes) {
            for (int j = 0; j < 6; ++j)
                matrix[i][j] += axis(i) * axis(j);
        }
        largest = std::max(largest, matrix[i][i]);
        matrix[i][6] = motion(i);
    }
    for (int i = 0; i < 6; ++i)
        matrix[i][i] += 1e-12 * largest + 1e-300;
    for (int k = 0; k < 6; ++k) {
        for (int i = 0; i < 6; ++i) {
            if (i == k) continue;
            const double factor = matrix[i][k] / matrix[k][k];
            for (int j = k; j < 7; ++j)
                matrix[i][j] -= factor * matrix[k][j];
        }
    }
    for (const VEQDynRRSpatialVector& axis : axes) {
        double rate = 0.0;
        for (int k = 0; k < 6; ++k)
            rate += axis(k) * matrix[k][6] / matrix[k][k];
        *rates++ += rate;
        motion -= axis * rate;
    }
}

}  // namespace

void VEQDynRRTree::ResetState() {
    state_.positions.assign(equations_.positions.size(), 0.0);
    for (const CoordinateRun& run : layout_) {
        if (run.isQuaternion) state_.positions[static_cast<std::size_t>(run.position)] = 1.0;
    }
    // Turns count on from what the joints know.
    for (const JointDof& dof : jointDofs_) {
        VEQDynDofValues values;
        dof.joint->GetDofValues(dof.number, values);
        if (std::isfinite(values.value)) state_.positions[dof.position] = values.value;
    }
    state_.velocities.assign(equations_.velocities.size(), 0.0);
    state_.accelerations = state_.velocities;
}

bool VEQDynRRTree::AreBodiesMoved() const {
    for (std::size_t i = 0; i < written_.size(); ++i) {
        if (equations_.GetParts().links[i].isPart) continue;
        const VEQDynPhysical& body = *equations_.GetParts().links[i].body;
        const Motion& motion = written_[i];
        if (!(body.GetTransformationRef() == motion.placement) ||
            !(body.GetState().linearVelocity == motion.velocity.linear) ||
            !(body.GetState().angularVelocity == motion.velocity.angular))
            return true;
    }
    return written_.empty();
}

void VEQDynRRTree::IgnoreInertia(bool isIgnored) {
    if (dynamics_.IsInertiaIgnored() == isIgnored) return;
    dynamics_.IgnoreInertia(isIgnored);
    integrator_.SetMemory({});  // it vibrates at other rates
}

void VEQDynRRTree::ReadBodies() {
    if (!AreBodiesMoved() && !AreModesMoved()) return;
    hasGivenUp_ = false;
    integrator_.ForgetHistory();
    if (state_.positions.empty() || !state_.IsSound()) ResetState();
    ReadModes();
    const auto& parts = equations_.GetParts().links;
    for (std::size_t first = 0, last = 0; last < parts.size(); first = ++last) {
        while (parts[last].isInner)
            ++last;
        ReadJoint(first, last);
    }
    // Guides have seen the mechanism in states that it was never in.
    for (std::size_t i = 0; i < equations_.GetParts().loops.size(); ++i) {
        for (const JointCondition& condition : equations_.GetConditions(i)) {
            if (condition.guide) condition.guide->LookAround();
        }
    }
    for (std::size_t i = 0; i < state_.velocities.size(); ++i)
        equations_.velocities[i]->SetResult(state_.velocities[i]);
    dynamics_.SetState(state_.positions, state_.velocities);
    PutTogether();
    dynamics_.ChooseRows(true);
    WatchRank();
    velocities_.clear();
    for (const TreeParts::Link& link : parts)
        velocities_.push_back(link.body->GetVelocity());
    ShareMomentum();
    CloseLoops(state_);
}

/// Gives the bodies the velocities that are written down. Where the joints do not allow them, they pass on what a body
/// cannot keep, as after a blow.
void VEQDynRRTree::ShareMomentum() {
    work_.assign(state_.velocities.size(), 0.0);
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        const VEQDynRRInertia& inertia = equations_.GetLinks()[i].inertia;
        const Motion motion = GetMotion(i);
        const VEQTYV3x3Matrix& r = equations_.GetLinks()[i].inWorld->GetCurrentResult().GetMatrix();
        const VEQDynTwist& v = velocities_[i];
        const VEQTYV3Vector missingTurn = r.MultTranspose(v.angular - motion.velocity.angular);
        dynamics_.AddLoad(static_cast<int>(i),
                          {inertia.GetM() * (v.linear - motion.velocity.linear), r * (inertia.GetI() * missingTurn)},
                          work_);
    }
    dynamics_.GetMassFactor().SolveTransposed(work_.data());
    dynamics_.GetMassFactor().SolveFactor(work_.data());
    state_.AddVelocities(1.0, work_);
}

/// Finds the coordinates of a joint, or of several ones with massless bodies between them, for which its far end is
/// where the body is (Newton's method; a joint with one axis needs one round). Angles stay near their former values.
void VEQDynRRTree::ReadJoint(std::size_t first, std::size_t last) {
    const auto& parts = equations_.GetParts().links;
    const auto& links = equations_.GetLinks();
    const auto getNbOwnVelocities = [&](std::size_t i) { return links[i].nbVelocities - links[i].nbModes; };
    const int begin = links[first].firstVelocity, end = links[last].firstVelocity + getNbOwnVelocities(last);
    if (begin == end) return;
    const auto measure = [&](int link, VEQTYVTransformation& placement, VEQDynRRSpatialVector& velocity) {
        velocity = VEQDynRRSpatialVector(VEQDynRRSpatialVector::eMotion);
        if (link == TreeParts::ground) return;
        if (parts[static_cast<std::size_t>(link)].isInner) {  // read before
            placement = links[static_cast<std::size_t>(link)].inWorld->GetCurrentResult();
            velocity = links[static_cast<std::size_t>(link)].velocity->GetCurrentResult();
            return;
        }
        const VEQDynPhysical& body = *parts[static_cast<std::size_t>(link)].body;
        placement = body.GetTransformationRef() * links[static_cast<std::size_t>(link)].frame;
        const VEQDynTwist v = body.GetVelocity();
        const VEQTYV3Vector linear = v.linear + Cross(v.angular, placement.GetVector() - body.GetState().comPosition);
        velocity = {placement.GetMatrix().MultTranspose(v.angular), placement.GetMatrix().MultTranspose(linear),
                    VEQDynRRSpatialVector::eMotion};
    };
    VEQTYVTransformation parent, placement;
    VEQDynRRSpatialVector parentVelocity, velocity;
    measure(parts[first].parent, parent, parentVelocity);
    measure(static_cast<int>(last), placement, velocity);
    const VEQTYVTransformation relative = parent.Inverse() * placement;

    std::vector<VEQDynRRSpatialVector> axes(static_cast<std::size_t>(end - begin));
    std::vector<double> way(state_.velocities.size(), 0.0);
    VEQDynRRSpatialVector ofModes;  // what moves the far end besides the joint
    constexpr int maxRounds = 50;
    for (int round = 0; round < maxRounds; ++round) {
        for (int k = links[first].firstPosition; k < links[last].firstPosition + links[last].nbPositions; ++k)
            equations_.positions[static_cast<std::size_t>(k)]->SetResult(state_.positions[static_cast<std::size_t>(k)]);
        VEQTYVTransformation fromLink;  // of the far end, in the link
        ofModes = VEQDynRRSpatialVector(VEQDynRRSpatialVector::eMotion);
        for (std::size_t i = last + 1; i-- > first;) {
            ofModes += VEQDynRRSpatialVector::ApplyPlacement(fromLink.Inverse(), GetVelocityOfModes(i));
            for (int k = 0; k < getNbOwnVelocities(i); ++k) {
                axes[static_cast<std::size_t>(links[i].firstVelocity - begin + k)] =
                    VEQDynRRSpatialVector::ApplyPlacement(
                        fromLink.Inverse(), links[i].motion.axes[static_cast<std::size_t>(k)]->GetCurrentResult());
            }
            fromLink = links[i].inParent->GetCurrentResult() * fromLink;
        }
        std::fill(way.begin(), way.end(), 0.0);
        VEQDynRRSpatialVector missing = ComputeWay(fromLink.Inverse() * relative);
        FitRates(axes, missing, way.data() + begin);
        if (std::all_of(way.begin(), way.end(), [](double r) { return std::abs(r) < 1e-14; })) break;
        state_.Move(1.0, way);
    }
    velocity -= VEQDynRRSpatialVector::ApplyPlacement(relative.Inverse(), parentVelocity) + ofModes;
    std::fill_n(state_.velocities.data() + begin, end - begin, 0.0);
    for (int round = 0; round < 2; ++round)  // the second one for the last digits
        FitRates(axes, velocity, state_.velocities.data() + begin);
    for (int k = begin; k < end; ++k)
        equations_.velocities[static_cast<std::size_t>(k)]->SetResult(state_.velocities[static_cast<std::size_t>(k)]);
}

void VEQDynRRTree::Keep() {
    previous_ = state_;
    exactIntegration_.Keep();
}

void VEQDynRRTree::BeginBlow() {
    dynamics_.SetState(state_.positions, state_.velocities);
    expected_ = state_;
    hasExpectedVelocities_ = true;
}

void VEQDynRRTree::EndBlow(const double* change) {
    Strike(change);
    dynamics_.SetState(state_.positions, state_.velocities);
    WriteBodies(0.0);
    WriteJoints();
}

void VEQDynRRTree::TakeBack() {
    state_ = previous_;
    exactIntegration_.TakeBack();
    integrator_.ForgetHistory();
    dynamics_.SetState(state_.positions, state_.velocities);
    WriteBodies(0.0);
}

double VEQDynRRTree::MeasureSize() const {
    VEQTYV3Vector low(HUGE_VAL, HUGE_VAL, HUGE_VAL), high = -low;
    for (const TreeEquations::Link& link : equations_.GetLinks()) {
        for (const VEQTYV3Vector& inFrame : {VEQTYV3Vector(), link.inertia.GetCoG()}) {
            const VEQTYV3Point point = link.inWorld->GetCurrentResult() * VEQTYV3Point(inFrame);
            for (int i = 0; i < 3; ++i) {
                low[i] = std::min(low[i], point[i]);
                high[i] = std::max(high[i], point[i]);
            }
        }
    }
    return (high - low).Norm();
}

void VEQDynRRTree::MoveAside() {
    constexpr double angle = 0.1, share = 0.05;  // radians, and of the mechanism's size
    constexpr double closed = 1e-9;
    previous_ = state_;
    std::vector<double> way(state_.velocities.size(), share * MeasureSize());
    for (const CoordinateRun& run : layout_) {
        if (run.turns) std::fill_n(way.begin() + run.velocity, run.count, angle);
    }
    for (std::size_t i = 0; i < way.size(); ++i)
        way[i] *= std::sin(1.0 + 2.0 * static_cast<double>(i));
    dynamics_.SetState(state_.positions, state_.velocities);
    dynamics_.ProjectVelocities(way);
    for (double length = 1.0; length > 0.01; length *= 0.5) {
        state_ = previous_;
        state_.Move(length, way);
        CloseLoops(state_);
        if (dynamics_.GetLargestError() < closed) break;
    }
    WriteBodies(0.0);
}

/// Values, rates and accelerations of the degrees of freedom, for the host. Where these are no coordinates, the bodies
/// tell them after a step of length h.
void VEQDynRRTree::WriteJoints(double h) {
    for (VEQDynJoint* joint : measuredJoints_) {
        std::array<VEQDynDofValues, 6> former{};
        const int nbDofs = std::min(joint->GetNbDof(), 6);
        for (int i = 0; i < nbDofs; ++i)
            joint->GetDofValues(i, former[static_cast<std::size_t>(i)]);
        joint->UpdateDofValues(true);
        for (int i = 0; h > 0.0 && i < nbDofs; ++i) {
            VEQDynDofValues values;
            joint->GetDofValues(i, values);
            values.acceleration = (values.rate - former[static_cast<std::size_t>(i)].rate) / h;
            joint->SetDofValues(i, values);
        }
    }
    for (const JointDof& dof : jointDofs_) {
        dof.joint->SetDofValues(dof.number, {state_.positions[dof.position], state_.velocities[dof.velocity],
                                             state_.accelerations[dof.velocity]});
    }
}

/// Closes loops that the host has left open, as far as they can be closed: Newton's method with steps that are
/// shortened until they help.
void VEQDynRRTree::PutTogether() {
    constexpr int maxRounds = 200;
    const double closed = dynamics_.GetRounding(), open = 1e3 * closed;
    double error = dynamics_.GetLargestError();
    hasFailedToClose_ = false;
    if (!(error > open)) return;
    found_.clear();
    for (const TreeParts::Link& link : equations_.GetParts().links)
        found_.push_back(link.body->GetMotion());
    for (int round = 0; round < maxRounds && error > closed; ++round) {
        dynamics_.ChooseRows();
        dynamics_.ComputeClosing(work_);
        const VEQDynRRDataForIntegrator start = state_;
        double share = 1.0, next;
        for (;; share *= 0.5) {
            state_ = start;
            state_.Move(share, work_);
            dynamics_.SetState(state_.positions, state_.velocities);
            next = dynamics_.GetLargestError();
            if (next < (1.0 - 0.1 * share) * error || share < 1e-3) break;
        }
        if (!(next < error)) break;
        error = next;
    }
    WriteBodies(0.0);
    hasFailedToClose_ = error > open;
}

void VEQDynRRTree::GiveUp() {
    hasGivenUp_ = true;
    written_.resize(found_.size());
    for (std::size_t i = 0; i < found_.size(); ++i) {
        VEQDynPhysical& body = *equations_.GetParts().links[i].body;
        if (!body.IsFixed()) body.SetMotion(found_[i]);
        written_[i] = {body.GetTransformationRef(), body.GetVelocity()};
    }
}

void VEQDynRRTree::Rest(double h) {
    state_.time += h;
    for (const TreeParts::Link& link : equations_.GetParts().links)
        link.body->ResetForces();
}

/// Newton's method, along the smallest displacement, measured by the masses that it moves. It must not make things
/// worse where the rows do not say how to go on.
void VEQDynRRTree::CloseLoops(VEQDynRRDataForIntegrator& state) {
    dynamics_.SetState(state.positions, state.velocities);
    if (equations_.GetRows().empty()) return;
    constexpr int maxRounds = 8;
    const double open = dynamics_.GetLargestError(true);
    double error = open;
    if (open > dynamics_.GetRounding()) open_ = state.positions;
    for (int round = 0; round < maxRounds && error > dynamics_.GetRounding(); ++round) {
        dynamics_.ComputeClosing(work_);
        state.Move(1.0, work_);
        dynamics_.SetState(state.positions, state.velocities);
        error = dynamics_.GetLargestError(true);
    }
    if (!(error <= open)) {
        state.positions = open_;
        dynamics_.SetState(state.positions, state.velocities);
    }
    dynamics_.ChooseRows();
    dynamics_.ProjectVelocities(state.velocities);
}

/// Rows that count elsewhere follow from the others in a singular position. Who begins in one knows it afterwards.
void VEQDynRRTree::WatchRank() {
    const double open = 1e3 * dynamics_.GetRounding();
    if (equations_.GetRows().empty() || dynamics_.GetLargestError() > open) return;
    const int rank = dynamics_.GetNbIndependentRows(), nbDof = equations_.GetNbVelocities();
    const int former = std::exchange(usualRank_, std::max(usualRank_, rank));
    const bool wasSingular = former >= 0 && former < rank, isSingular = rank < usualRank_;
    if (wasSingular || (isSingular && !isSingular_))
        singularRanks_ = {nbDof + std::min(former, rank), nbDof + usualRank_};
    isSingular_ = isSingular;
}

void VEQDynRRTree::ImposeRates(const TreeDynamics::WantedRates& wanted) {
    dynamics_.SetState(state_.positions, state_.velocities);
    dynamics_.ImposeRates(wanted, state_.velocities);
    dynamics_.ProjectVelocities(state_.velocities);
    integrator_.ForgetHistory();
    dynamics_.SetState(state_.positions, state_.velocities);
    WriteBodies(0.0);
    WriteJoints();
}

void VEQDynRRTree::FindHoldingForces() {
    std::vector<JointDof> locked;
    for (const JointDof& dof : jointDofs_) {
        dof.joint->SetDofLockValue(dof.number, 0.0);
        if (dof.joint->IsDofLocked(dof.number)) locked.push_back(dof);
    }
    std::vector<double> accelerations, forces(locked.size()), missing(locked.size());
    dynamics_.SetState(state_.positions, state_.velocities);
    dynamics_.ComputeAccelerations(loads_, accelerations);
    ConstraintProjection holds;
    holds.Init(static_cast<int>(accelerations.size()), static_cast<int>(locked.size()));
    for (std::size_t k = 0; k < locked.size(); ++k) {
        work_.assign(accelerations.size(), 0.0);
        work_[locked[k].velocity] = 1.0;
        dynamics_.ComputeResponse(work_);
        std::ranges::copy(work_, holds.GetColumn(static_cast<int>(k)));
        missing[k] = -accelerations[locked[k].velocity];
    }
    holds.Choose(1e-9);
    work_.assign(accelerations.size(), 0.0);
    holds.Project(missing.data(), work_.data(), forces.data());
    for (std::size_t k = 0; k < locked.size(); ++k)
        locked[k].joint->SetDofLockValue(locked[k].number, forces[k]);
}

bool VEQDynRRTree::IsActive() const {
    const auto& links = equations_.GetParts().links;
    return !hasGivenUp_ && state_.IsSound() &&
           std::any_of(links.begin(), links.end(), [](const auto& link) { return link.body->IsActive(); });
}

void VEQDynRRTree::BeginStep(TYVDynIntegratorType type, double h) {
    step_ = h;
    Keep();
    correction_.clear();
    jointLoads_.assign(loads_.size(), VEQDynWrench());
    blows_.assign(loads_.size(), VEQDynWrench());
    innerLoads_.assign(loads_.size(), VEQDynWrench());
    innerForces_.assign(state_.velocities.size(), 0.0);
    nodeBlows_.assign(hasModes_ ? state_.velocities.size() : 0, 0.0);
    loopDrives_.assign(equations_.GetParts().loops.size(), VEQDynWrench());
    for (const TreeParts::Link& link : equations_.GetParts().links) {
        if (!link.isPart) link.body->BeginStep();
    }
    GatherLoads(h);
    followed_.carriedLoads.clear();
    followed_.damping.clear();
    followed_.drives.clear();
    ReadCarriedLoads();
    if (type == TYVDyn_DASSL) {
        ReadDamping();
    } else {
        TakeMeanForces();
    }

    hasExpectedVelocities_ = turnsFar_ = isJolted_ = false;
    method_ = integrator_.ChooseMethod(type, h, GetAccelerations(), state_);
    const auto isStruck = [](const TreeParts::Link& link) {
        const VEQDynWrench impulse = link.body->GetMotion().appliedImpulse;
        return impulse.force.SquareNorm() + impulse.torque.SquareNorm() > 0.0;
    };
    if (HasMemory() && std::ranges::any_of(equations_.GetParts().links, isStruck)) ExpectJolt();
}

/// What pushes the bodies, besides what stands in the equations.
void VEQDynRRTree::GatherLoads(double h) {
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        loads_[i] = VEQDynWrench();
        if (equations_.GetParts().links[i].isPart) continue;
        VEQDynPhysical& body = *equations_.GetParts().links[i].body;
        body.ComputeResultantForce(h);
        body.SetStepForce(body.GetAppliedForce(true));
        loads_[i] = body.GetAppliedForce(false);
    }
    if (hasModes_) TakeNodeForces();
    equations_.RefreshParameters();
    for (const VEQDynSpringBase* spring : equations_.GetSprings()) {
        for (const VEQDynForce* force : {&spring->GetForceA(), &spring->GetForceB()})
            TakeOut(*force);
    }
}

void VEQDynRRTree::Show(const VEQDynRRDataForIntegrator& state) {
    const VEQDynRRDataForIntegrator own = std::exchange(state_, state);
    dynamics_.SetState(state_.positions, state_.velocities);
    WriteBodies(0.0);
    WriteJoints();
    state_ = own;
}

void VEQDynRRTree::Place(const VEQDynRRDataForIntegrator& state) {
    state_ = state;
    CloseLoops(state_);
    WriteBodies(0.0);
    WriteJoints();
}

void VEQDynRRTree::SolveAgain(std::vector<double>& accelerations) {
    dynamics_.SetState(state_.positions, state_.velocities);
    dynamics_.ComputeAccelerations(loads_, accelerations);
}

void VEQDynRRTree::MeasureAccelerations(std::vector<double>& accelerations) {
    for (VEQDynSpringBase* spring : equations_.GetParts().springs)
        spring->ComputeForces();
    GatherLoads(0.0);
    for (VEQDynSpringBase* spring : equations_.GetParts().springs) {
        VEQDynElasticJoint* joint = spring->GetElasticJoint();
        if (!joint) continue;
        VEQDynConstraintRow rows[VEQDynJoint::maxRows] = {};
        const int nbRows = joint->BuildRows(1.0, JointRows::eVelocities, rows);
        for (int i = 0; i < nbRows; ++i) {
            if (!(rows[i].softness > 0.0)) continue;
            for (const int side : {0, 1}) {
                const VEQDynPhysical& body = side == 0 ? joint->GetBodyA() : joint->GetBodyB();
                if (body.tree != this) continue;
                const double *j = rows[i].jacobian + 6 * side, force = -rows[i].bias / rows[i].softness;
                loads_[static_cast<std::size_t>(body.link)] +=
                    VEQDynWrench{force * VEQTYV3Vector(j[0], j[1], j[2]), force * VEQTYV3Vector(j[3], j[4], j[5])};
            }
        }
    }
    dynamics_.SetState(state_.positions, state_.velocities);
    dynamics_.ComputeAccelerations(loads_, accelerations);
}

void VEQDynRRTree::TakeMeanForces() {
    followed_.damping.clear();
    followed_.drives.clear();
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        const TreeParts::Link& link = equations_.GetParts().links[i];
        if (!link.isPart) loads_[i] += link.body->ComputeDampingForce(step_);
    }
}

void VEQDynRRTree::ReadDamping() {
    constexpr double whole = 1.0 - 1e-15;  // a body that is to stop at once stops soon
    const auto getRate = [&](double factor, double damping) {
        return factor == 1.0 ? 0.0 : -std::log1p(-std::min(damping, whole));
    };
    bool isDamped = false;
    for (const TreeParts::Link& part : equations_.GetParts().links) {
        const VEQDynPhysical& body = *part.body;
        followed_.damping.push_back({getRate(body.GetLinearDampingFactor(), body.GetLinearDamping()),
                                     getRate(body.GetAngularDampingFactor(), body.GetAngularDamping())});
        isDamped |= !(followed_.damping.back() == MechanismIntegration::Damping());
    }
    if (!isDamped) followed_.damping.clear();
}

/// Forces of the host that its bodies carry along throughout the step.
void VEQDynRRTree::ReadCarriedLoads() {
    const auto& parts = equations_.GetParts().links;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const TreeEquations::Link& link = equations_.GetLinks()[i];
        if (parts[i].isPart || link.flexible) continue;
        const VEQDynPhysical& body = *parts[i].body;
        for (const auto& force : body.GetForceElements()) {
            const VEQDynPositionableNode* node = force->GetApplicationNode();
            if (force->IsOfSpring() || node->GetParent() != &body) continue;
            const VEQTYVTransformation toLink = link.frame.Inverse();
            const VEQTYV3Point point = toLink * VEQTYV3Point(node->GetRelativeTransformation().GetVector());
            const auto read = [&](std::size_t first) {  // as it is stored, free of rounding
                const auto get = [&](std::size_t k) { return force->GetParameters()[first + k].holder.GetValue(); };
                const VEQTYV3Vector stored(get(0), get(1), get(2));
                return force->isBodyFixed ? toLink * stored : stored;
            };
            const VEQDynWrench load{read(0), read(3)};
            followed_.carriedLoads.push_back(
                {i, point - VEQTYV3Point(link.inertia.GetCoG()), load, force->isBodyFixed});
            TakeOut(*force);
        }
    }
}

bool VEQDynRRTree::Follow(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row) {
    if (row.manner == VEQDynConstraintRow::eForStep) return false;
    // Along a curve the row soon points elsewhere.
    if (joint.GetNbDof() > 0 && joint.GetDofKind(0) == DOF_UNKNOW) return false;
    work_.assign(state_.velocities.size(), 0.0);
    for (const int side : {0, 1}) {
        const VEQDynPhysical& body = side == 0 ? joint.GetBodyA() : joint.GetBodyB();
        if (body.IsFixed()) continue;
        if (body.tree != this) return false;
        const double* j = row.jacobian + 6 * side;
        dynamics_.AddLoad(body.link, {{j[0], j[1], j[2]}, {j[3], j[4], j[5]}}, work_);
    }
    if (!joint.GetOriginalJoint(false).dofControllers.empty()) {
        response_ = work_;
        dynamics_.ComputeResponse(response_);
        joint.NoteRowResponse(number, std::inner_product(response_.begin(), response_.end(), response_.begin(), 0.0));
    }
    constexpr double rounding = 1e-9;
    FollowedDrives::Drive drive{};
    for (const CoordinateRun& run : layout_) {
        for (int i = 0; i < run.count; ++i) {
            const double factor = work_[static_cast<std::size_t>(run.velocity + i)];
            if (std::abs(factor) <= rounding) continue;
            if (run.isQuaternion || std::abs(std::abs(factor) - 1.0) > rounding) return false;
            drive.terms.push_back({static_cast<std::size_t>(run.position + i),
                                   static_cast<std::size_t>(run.velocity + i), std::copysign(1.0, factor)});
        }
    }
    // Along a coordinate the row stays as it is wherever the mechanism goes; along several only in a plane.
    const double* onB = row.jacobian + 6;
    const bool isTurn = onB[0] == 0.0 && onB[1] == 0.0 && onB[2] == 0.0;
    const bool isSteady = drive.terms.size() == 1 || (isTurn && TurnsAbout({onB[3], onB[4], onB[5]}));
    if (drive.terms.empty() || !isSteady) return false;
    drive.joint = &joint;
    drive.row = number;
    drive.isStop = row.manner == VEQDynConstraintRow::eStop;
    drive.isSpring = row.manner == VEQDynConstraintRow::eSpring;
    drive.target = drive.isStop || drive.isSpring ? drive.GetPlace(state_) + row.room : -row.bias;
    drive.restitution = row.restitution;
    drive.stiffness = row.stiffness;
    drive.damping = row.damping;
    drive.lower = row.lowerForce;
    drive.upper = row.upperForce;
    followed_.drives.push_back(drive);
    return true;
}

/// Whether everything in the mechanism that turns does so about one direction.
bool VEQDynRRTree::TurnsAbout(const VEQTYV3Vector& direction) {
    constexpr double rounding = 1e-9;
    if (std::abs(direction.SquareNorm() - 1.0) > rounding) return false;
    return std::ranges::all_of(equations_.GetLinks(), [&](const TreeEquations::Link& link) {
        return std::ranges::all_of(link.motion.axes, [&](const SpatialPtr& axis) {
            const VEQTYV3Vector turn = link.inWorld->GetCurrentResult() * axis->GetCurrentResult().GetW();
            return Cross(turn, direction).SquareNorm() <= rounding * rounding;
        });
    });
}

VEQDynTimeIntegrator::Accelerations VEQDynRRTree::GetAccelerations() {
    return [this](const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations) {
        ComputeAccelerations(state, accelerations);
    };
}

void VEQDynRRTree::ComputeAccelerations(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations) {
    equations_.SetElapsedTime(state.time - previous_.time);
    dynamics_.SetState(state.positions, state.velocities);
    dynamics_.ComputeAccelerations(GetLoads(), accelerations);
}

/// At the state that has been set.
const std::vector<VEQDynWrench>& VEQDynRRTree::GetLoads() {
    if (followed_.carriedLoads.empty()) return loads_;
    allLoads_ = loads_;
    MechanismIntegration::AddCarriedLoads(equations_, followed_.carriedLoads, allLoads_);
    return allLoads_;
}

/// The body has gathered a load that stands in the equations.
void VEQDynRRTree::TakeOut(const VEQDynForce& force) {
    const VEQDynPhysical& body = *force.GetPhysical();
    const VEQDynWrench own = VEQDynPhysicHelper::MoveForce(
        force.GetApplicationPoint(), {force.GetForce(), force.GetTorque()}, body.GetState().comPosition);
    if (hasModes_)
        dynamics_.AddNodeLoad(body.link, force.GetApplicationNode(), VEQDynWrench() - own, dynamics_.dofForces);
    if (body.IsFixed()) return;
    VEQDynWrench& load = loads_[static_cast<std::size_t>(body.link)];
    load = load - own;
    constexpr double rounding = 1e-12;
    if (load.force.Norm() <= rounding * own.force.Norm()) load.force = {};
    if (load.torque.Norm() <= rounding * own.torque.Norm()) load.torque = {};
}

double VEQDynRRTree::MeasureSpeed(const std::vector<double>& factors) {
    if (!std::exchange(hasExpectedVelocities_, true)) {
        LookAhead(GetAccelerations());
        constexpr double far = 0.2;  // radians
        turnsFar_ = isTouched && method_ != TYVDyn_DASSL && state_.MeasureTurn(step_, expected_) > far;
        if (turnsFar_) ExpectBlows();
    }
    return std::inner_product(factors.begin(), factors.end(), expected_.velocities.begin(), 0.0);
}

/// Rows are measured where the mechanism stands, so it comes back there.
void VEQDynRRTree::LookAhead(const VEQDynTimeIntegrator::Accelerations& accelerationsOf) {
    expected_ = state_;
    integrator_.Predict(method_, step_, accelerationsOf, expected_);
    dynamics_.SetState(state_.positions, state_.velocities);
    if (integrator_.closeLoops) dynamics_.ChooseRows();
}

/// A blow meets the mechanism as it moves now. What presses on it counts as well, so that it can come to rest.
void VEQDynRRTree::ExpectBlows() {
    work_.assign(state_.velocities.size(), 0.0);
    dynamics_.SetState(state_.positions, work_);
    dynamics_.ComputeAccelerations(GetLoads(), work_);
    expected_ = state_;
    expected_.AddVelocities(step_, work_);
    dynamics_.SetState(state_.positions, state_.velocities);
}

void VEQDynRRTree::ExpectAnswer(const double* change) {
    if (turnsFar_ || method_ == TYVDyn_DASSL) return;
    response_.assign(change, change + state_.velocities.size());
    dynamics_.GetMassFactor().SolveFactor(response_.data());
    LookAhead([this](const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations) {
        ComputeAccelerations(state, accelerations);
        for (std::size_t i = 0; i < response_.size(); ++i)
            accelerations[i] += response_[i] / step_;
    });
    expected_.AddVelocities(-1.0, response_);
    hasExpectedVelocities_ = true;
}

void VEQDynRRTree::ExpectJolt() {
    integrator_.ForgetHistory();
    hasExpectedVelocities_ = false;
    isJolted_ = true;
}

double VEQDynRRTree::MeasureStartSpeed(const std::vector<double>& factors) const {
    return std::inner_product(factors.begin(), factors.end(), state_.velocities.begin(), 0.0);
}

VEQDynTwist VEQDynRRTree::MeasureDrift(int number, const VEQTYV3Point& point) const {
    const TreeEquations::Link& link = equations_.GetLinks()[static_cast<std::size_t>(number)];
    const VEQTYVTransformation& frame = link.inWorld->GetCurrentResult();
    const VEQDynRRSpatialVector &v = link.velocity->GetCurrentResult(), &a = link.bias->GetCurrentResult();
    const VEQTYV3Vector arm = frame.Inverse() * point;
    const VEQTYV3Vector ofPoint = a.GetV() + Cross(a.GetW(), arm) + Cross(v.GetW(), v.GetV() + Cross(v.GetW(), arm));
    return {frame * ofPoint + equations_.GetGravity(), frame * a.GetW()};
}

double VEQDynRRTree::MeasureAngularAcceleration(std::vector<double>& change) const {
    dynamics_.GetMassFactor().SolveFactor(change.data());
    double largest = 0.0;
    for (const CoordinateRun& run : layout_) {
        for (int k = run.velocity; run.turns && k < run.velocity + run.count; ++k) {
            const auto i = static_cast<std::size_t>(k);
            largest = std::max(largest, std::abs(expected_.velocities[i] + change[i] - state_.velocities[i]));
        }
    }
    return largest / step_;
}

void VEQDynRRTree::AddStepLoad(int link, const VEQDynWrench& load, const VEQDynWrench& blow, const VEQDynJoint* joint) {
    const auto i = static_cast<std::size_t>(link);
    const VEQDynWrench& atOnce = turnsFar_ ? load : blow;
    loads_[i] += load - atOnce;
    blows_[i] += atOnce;
    if (joint) jointLoads_[i] += load;
}

void VEQDynRRTree::AddNodeLoad(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load,
                               const VEQDynWrench& blow) {
    if (!hasModes_) return;
    const VEQDynWrench& atOnce = turnsFar_ ? load : blow;
    dynamics_.AddNodeLoad(link, node, load - atOnce, dynamics_.dofForces);
    dynamics_.AddNodeLoad(link, node, atOnce, nodeBlows_);
}

void VEQDynRRTree::AddInnerLoad(int link, const VEQDynWrench& load, const VEQDynWrench& blow,
                                const VEQDynJoint* joint) {
    if (turnsFar_ || method_ == TYVDyn_DASSL) return AddStepLoad(link, load, blow, joint);
    const auto i = static_cast<std::size_t>(link);
    dynamics_.AddLoad(link, load - blow, innerForces_);
    innerLoads_[i] += load - blow;
    blows_[i] += blow;
    if (joint) jointLoads_[i] += load;
}

void VEQDynRRTree::AddLoopDrive(const VEQDynJoint& joint, const VEQDynWrench& load) {
    const auto& loops = equations_.GetParts().loops;
    for (std::size_t i = 0; i < loops.size(); ++i) {
        if (loops[i].joint == &joint) loopDrives_[i] += load;
    }
}

void VEQDynRRTree::Strike(const double* change) {
    work_.assign(change, change + state_.velocities.size());
    dynamics_.SetState(state_.positions, state_.velocities);
    dynamics_.GetMassFactor().SolveFactor(work_.data());
    state_.AddVelocities(1.0, work_);
    integrator_.ForgetHistory();
}

void VEQDynRRTree::AddDisplacement(const double* way) {
    correction_.assign(way, way + state_.velocities.size());
    dynamics_.GetMassFactor().SolveFactor(correction_.data());
    const double root = std::sqrt(GetShareInStep());
    for (double& value : correction_)
        value *= root;
}

/// Coordinates mean other velocities in another place; those of the bodies stay. A wide turn would lead astray.
void VEQDynRRTree::Displace() {
    constexpr double widest = 0.1;  // radians
    dynamics_.SetState(state_.positions, state_.velocities);
    velocities_.clear();
    for (std::size_t i = 0; i < loads_.size(); ++i)
        velocities_.push_back(GetMotion(i).velocity);
    double turn = 0.0;
    for (const CoordinateRun& run : layout_) {
        for (int i = run.velocity; run.turns && i < run.velocity + run.count; ++i)
            turn = std::max(turn, std::abs(correction_[static_cast<std::size_t>(i)]));
    }
    state_.Move(std::min(widest / turn, 1.0), correction_);
    integrator_.ForgetHistory();
    dynamics_.SetState(state_.positions, state_.velocities);
    ShareMomentum();
}

void VEQDynRRTree::ComputeResponse(const VEQDynJoint& joint, const VEQDynConstraintRow& row,
                                   std::vector<double>& change) const {
    change.assign(state_.velocities.size(), 0.0);
    for (const int side : {0, 1}) {
        const VEQDynPhysical& body = side == 0 ? joint.GetBodyA() : joint.GetBodyB();
        if (body.tree != this) continue;
        const double* j = row.jacobian + 6 * side;
        const VEQDynWrench load{{j[0], j[1], j[2]}, {j[3], j[4], j[5]}};
        dynamics_.AddLoad(body.link, load, change);
        dynamics_.AddNodeLoad(body.link, side == 0 ? joint.GetFrameA() : joint.GetFrameB(), load, change);
    }
    dynamics_.ComputeResponse(change);
}

int VEQDynRRTree::Advance() {
    bool hasArrived = true;
    if (method_ == TYVDyn_DASSL) {
        followed_.loads = loads_;
        hasArrived = exactIntegration_.Advance(step_, followed_, state_) >= 0;
    } else {
        const auto pushAlong = [&](double sign) {
            dynamics_.dofForces.resize(innerForces_.size());
            for (std::size_t i = 0; i < innerForces_.size(); ++i)
                dynamics_.dofForces[i] += sign * innerForces_[i];
        };
        pushAlong(1.0);
        integrator_.Integrate(method_, step_, GetAccelerations(), state_);
        pushAlong(-1.0);
        if (isJolted_) integrator_.ForgetHistory();
    }
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        loads_[i] += blows_[i];
        loads_[i] += innerLoads_[i];
    }
    for (std::size_t i = 0; i < nodeBlows_.size(); ++i)
        dynamics_.dofForces[i] += nodeBlows_[i];
    if (!correction_.empty() && state_.IsSound()) Displace();
    if (state_.IsSound()) {
        CloseLoops(state_);
        WatchRank();
    }
    if (isFloating_ && state_.IsSound() && !HasChangingLoads() && !dynamics_.IsInertiaIgnored()) KeepMomentum();
    exactIntegration_.Accept(state_);
    if (!hasArrived || !state_.IsSound()) {
        const double end = previous_.time + step_;
        TakeBack();
        state_.time = end;
        return -1;
    }
    WriteBodies(step_);
    WriteJoints(step_);
    StoreDriveForces();
    StoreControllerLoads();
    StoreReactions();
    DumpTree(*this, step_);
    return 0;
}

VEQDynRRTree::Motion VEQDynRRTree::GetMotion(std::size_t i) const {
    const TreeEquations::Link& link = equations_.GetLinks()[i];
    const VEQTYVTransformation& frame = link.inWorld->GetCurrentResult();
    const VEQDynRRSpatialVector& v = link.velocity->GetCurrentResult();
    const VEQTYV3Vector center = Cross(v.GetW(), link.inertia.GetCoG());
    return {frame * link.frame.Inverse(), {frame * (v.GetV() + center), frame * v.GetW()}};
}

void VEQDynRRTree::WriteBodies(double h) {
    for (std::size_t i = 0; i < state_.velocities.size(); ++i)
        equations_.velocities[i]->SetResult(state_.velocities[i]);
    written_.resize(loads_.size());
    for (std::size_t i = 0; i < loads_.size(); ++i) {
        if (equations_.GetParts().links[i].isPart) continue;
        written_[i] = GetMotion(i);
        VEQDynPhysical& body = *equations_.GetParts().links[i].body;
        if (!body.IsFixed()) body.TakeOverMotion(written_[i].placement, written_[i].velocity, h);
        if (equations_.GetLinks()[i].flexible) WriteModes(i);
    }
}
