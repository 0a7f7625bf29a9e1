#include <algorithm>

#include "Solvers/JointCoordinates/TreeStep.h"
#include "Solvers/Snapshots/ModelObjects.h"
#include "Solvers/Snapshots/SimulationSnapshot.h"

// What a mechanism remembers from step to step.

namespace {

using Tables = std::array<std::vector<int>, 6>;

Tables DescribeTree(const TreeParts& parts, const ModelObjects& objects) {
    Tables tables;
    for (const TreeParts::Link& link : parts.links) {
        tables[0].push_back(objects.Find(link.body));
        tables[1].push_back(link.parent);
        tables[2].push_back(objects.Find(link.joint));
    }
    for (const TreeParts::Loop& loop : parts.loops) {
        tables[3].push_back(objects.Find(loop.joint));
        tables[4].push_back(loop.a);
        tables[5].push_back(loop.b);
    }
    return tables;
}

/// A way through a dead centre: how far it has been followed, for how long it goes on about, what tells that, and what
/// each row holds that is misled there.
VEQTYVMatrix WriteCourse(const TreeDynamics::RowChoice& rows) {
    const TreeDynamics::Course& course = rows.course;
    if (course.along.empty()) return {};
    std::vector<double> values = {course.done, rows.time};
    values.insert(values.end(), course.along.begin(), course.along.end());
    values.insert(values.end(), course.slopes.begin(), course.slopes.end());
    return {1, static_cast<int>(values.size()), values.data()};
}

TreeDynamics::RowChoice ReadCourse(const VEQDynPrecomputedMatrixProblem& problem,
                                   const VEQDynRRDataForIntegrator& state) {
    TreeDynamics::RowChoice rows{problem.tables[0]};
    const auto nbMisled = std::ranges::count(rows.roles, TreeDynamics::eIsMisled),
               nbDofs = std::ssize(state.velocities);
    if (nbMisled > 0 && problem.matrix.GetNbRows() == 1 &&
        problem.matrix.GetNbColumns() == 2 + (1 + nbMisled) * nbDofs) {
        const double* values = problem.matrix.GetBuffer();
        rows.time = values[1];
        rows.course = {{values + 2, values + 2 + nbDofs},
                       {values + 2 + nbDofs, values + problem.matrix.GetNbColumns()},
                       state.positions,
                       values[0]};
    } else {
        std::ranges::replace(rows.roles, TreeDynamics::eIsMisled, TreeDynamics::eCounts);
    }
    return rows;
}

}  // namespace

void VEQDynRRTree::Store(const ModelObjects& objects, VEQDynIslandDataModel& island) const {
    island.indexTables = DescribeTree(equations_.GetParts(), objects);
    island.matrixProblem1.tables[0] = dynamics_.GetRowChoice().roles;
    island.matrixProblem1.matrix = WriteCourse(dynamics_.GetRowChoice());
    island.matrixProblem1.numbers[0] = equations_.GetNbVelocities();
    island.matrixProblem1.numbers[1] = equations_.GetRows().size();

    VEQDynIntegratorDataModel& integrator = island.integrator;
    integrator.state = state_;
    integrator.state.layout = nullptr;
    for (const TreeEquations::Link& link : equations_.GetLinks()) {
        integrator.positionOffsets.push_back(link.firstPosition);
        integrator.velocityOffsets.push_back(link.firstVelocity);
    }
    integrator.positionOffsets.push_back(equations_.GetNbPositions());
    integrator.velocityOffsets.push_back(equations_.GetNbVelocities());
    island.steps = integrator_.GetMemory();
    island.steps.former.layout = nullptr;
    island.exactSteps = exactIntegration_.GetMemory();
    island.exactSteps.left.layout = nullptr;
    exactIntegration_.Store(island.dae);
    island.lag = lag_;
    island.isOpen = isOpen_;
    island.holds = step_->GetDrives().GetHolds();
}

bool VEQDynRRTree::Fits(const ModelObjects& objects, const VEQDynIslandDataModel& island) const {
    const std::size_t nbPositions = state_.positions.size(), nbVelocities = state_.velocities.size();
    const std::size_t nbLinks = equations_.GetLinks().size();
    const auto isState = [&](const VEQDynRRDataForIntegrator& state) {
        return state.positions.size() == nbPositions && state.velocities.size() == nbVelocities && state.IsSound();
    };
    const auto isEmptyOr = [](std::size_t size) {
        return [size](const std::vector<double>& values) { return values.empty() || values.size() == size; };
    };
    const MechanismIntegration::Memory& exact = island.exactSteps;
    const auto isMatrix = isEmptyOr(nbVelocities * nbVelocities);
    const bool hasMatrix = !exact.isStiff || exact.matrix.size() == nbVelocities * nbVelocities;
    const VEQDynDAEIntegratorData* solution = island.dae.data.get();
    const auto isSolution = [&](const std::vector<double>& values) {
        return values.size() == nbPositions + nbVelocities;
    };
    const auto isDrive = [&](const FollowedDrives::Drive& drive) {
        return !drive.terms.empty() && std::ranges::all_of(drive.terms, [&](const auto& term) {
            return term.position < nbPositions && term.velocity < nbVelocities;
        });
    };
    return island.indexTables == DescribeTree(equations_.GetParts(), objects) && isState(island.integrator.state) &&
           island.integrator.state.accelerations.size() == nbVelocities &&
           island.matrixProblem1.tables[0].size() == equations_.GetRows().size() &&
           (!island.steps.hasFormer || isState(island.steps.former)) &&
           std::ranges::all_of(island.steps.probes, isEmptyOr(nbVelocities)) &&
           std::ranges::all_of(std::array{exact.byVelocity, exact.byPosition, exact.matrix}, isMatrix) && hasMatrix &&
           std::ranges::all_of(exact.actions.carriedLoads,
                               [&](const auto& carried) { return carried.link < nbLinks; }) &&
           (exact.actions.damping.empty() || exact.actions.damping.size() == nbLinks) &&
           std::ranges::all_of(exact.drives, isDrive) &&
           (island.holds.empty() || (nbVelocities > 0 && island.holds.size() % nbVelocities == 0)) &&
           (!exact.isStarted || (exact.actions.loads.size() == nbLinks && isState(exact.left) && solution &&
                                 solution->rootValues.size() == 2 * exact.drives.size() && solution->order >= 1 &&
                                 solution->order <= VEQDynDAEIntegratorData::maxOrder && solution->orderUsed >= 0 &&
                                 solution->orderUsed <= VEQDynDAEIntegratorData::maxOrder &&
                                 std::ranges::all_of(solution->phi, isSolution)));
}

void VEQDynRRTree::Restore(const VEQDynIslandDataModel& island) {
    state_ = island.integrator.state;
    state_.layout = &layout_;
    VEQDynTimeIntegrator::Memory steps = island.steps;
    steps.former.layout = &layout_;
    integrator_.SetMemory(steps);
    dynamics_.SetRowChoice(ReadCourse(island.matrixProblem1, state_));
    dynamics_.SetState(state_);
    MechanismIntegration::Memory exactSteps = island.exactSteps;
    exactSteps.left.layout = &layout_;
    exactIntegration_.Restore(exactSteps, island.dae);
    lag_ = island.lag;
    isOpen_ = island.isOpen;
    step_->GetDrives().SetHolds(island.holds);
    Keep();

    // The bodies are where the last step has left them, to the last digit.
    for (std::size_t i = 0; i < equations_.GetLinks().size(); ++i) {
        const TreeParts::Link& link = equations_.GetParts().links[i];
        if (link.isPart) continue;
        if (link.isInner) {
            const TreeEquations::BodyMotion motion = equations_.GetBodyMotion(i);
            link.body->TakeOverMotion(motion.placement, motion.velocity, 0.0);
        }
        if (equations_.GetLinks()[i].flexible) WriteModes(i);
    }
    NoteBodies();
}
