/*
 * Numbers what can answer an impulse, a whole mechanism or a loose body, and measures what the
 * rows of a constraint do to it. The movers have to be gathered first: each gets its own block of
 * coordinates, in which `Respond` later writes the answers to the rows. `column_` and `forces_`
 * are overwritten with each row measured in a mechanism, so `KeepForces` has to be called before
 * the next one.
 */
#include "Solvers/JointCoordinates/Movers.h"

#include <algorithm>
#include <cmath>

#include "Model/Contacts/VEQDynCollision.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/JointCoordinates/TreeStep.h"
#include "Solvers/VEQDynMSSimuIsland.h"

bool Movers::HasForceLaws(const VEQDynMSSimuIsland& island) {
    return std::ranges::any_of(
        island.GetContacts(), [](const VEQDynCollision* contact) { return FindContactForceLaw(*contact).has_value(); });
}

/// Force laws give back what they have taken only to those who go by their mean speed, and so do the springs of a
/// mechanism. What lies on these has to go the same way, or they would stir each other: so everybody does. What
/// friction holds on the ground would creep.
void Movers::GatherMovers(const VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double h) {
    movers_.clear();
    for (TreeStep* tree : trees) {
        // Taken before `AddMover` appends, so the number is the position that the new mover will
        // have.
        tree->moverIndex = movers_.size();
        AddMover({tree, {}}, tree->GetEquations().GetNbVelocities());
    }
    for (VEQDynPhysical* body : island.GetBodies()) {
        // A body of a mechanism answers through its tree; a mover of its own would count it twice.
        if (body->tree) continue;
        body->solverIndex = movers_.size();
        AddMover({}, UnitMassBody::width);
        movers_.back().body.Begin(*body, h);
    }
    // Asked after the gathering, because `IsAnyHeldOnGround` looks up movers. Force laws decide
    // alone; without them and without mechanisms the answer is no.
    const bool goByMeanSpeed = HasForceLaws(island) || (!trees.empty() && !IsAnyHeldOnGround(island, h));
    for (Mover& mover : movers_)
        mover.body.goesByMeanSpeed = goByMeanSpeed;
}

void Movers::GatherTrees(const std::vector<VEQDynRRTree*>& trees) {
    movers_.clear();
    for (VEQDynRRTree* tree : trees) {
        // The dynamics are set to the present state first, as responses are computed from them
        // afterwards.
        tree->GetDynamics().SetState(tree->GetState());
        AddMover({&tree->GetStep(), {}}, tree->GetEquations().GetNbVelocities());
    }
}

/// Whether friction could stop a loose body within the step, by what has pressed it to the ground in the last one.
bool Movers::IsAnyHeldOnGround(const VEQDynMSSimuIsland& island, double h) {
    frictions_.assign(movers_.size(), 0.0);
    for (const VEQDynCollision* contact : island.GetContacts()) {
        // Something that does not move has the number −1, so the smaller number tells whether
        // ground is involved and the larger one is the mover. A contact between movers 2 and 5 is
        // passed over.
        const int a = GetMover(GetBody(*contact, 0)), b = GetMover(GetBody(*contact, 1)), mover = std::max(a, b);
        if (std::min(a, b) < 0 && mover >= 0 && !movers_[mover].tree)
            frictions_[mover] += h * contact->ComputeFrictionCoefficient() * contact->GetRowMultipliers()[0];
    }
    for (std::size_t i = 0; i < movers_.size(); ++i) {
        const UnitMassBody& moved = movers_[i].body;
        // Compares the impulse of friction with the momentum: 0.01 s × 0.5 × 200 N = 1 holds a
        // body of mass 2 at speed 0.4, which has 0.8. The first condition keeps out a resting body
        // that nothing presses down, for which 0 >= 0 would hold.
        if (frictions_[i] > 0.0 && frictions_[i] >= moved.body->GetMass() * moved.startVelocity.linear.Norm())
            return true;
    }
    return false;
}

void Movers::AddMover(const Mover& mover, int nbCoordinates) {
    // Must be read before the new mover is appended, since it is the end of the last one.
    const int first = GetNbCoordinates();
    movers_.push_back(mover);
    movers_.back().firstCoordinate = first;
    // Rounds up to whole blocks of four: 6 coordinates take 8 places, 8 take 8, and 0 take none.
    movers_.back().endCoordinate = first + (nbCoordinates + 3) / 4 * 4;
}

int Movers::GetMover(const VEQDynPhysical* body) const {
    if (!body || (!body->tree && (body->IsFixed() || !body->IsActive()))) return -1;
    const TreeStep* tree = body->tree ? &body->tree->GetStep() : nullptr;
    const std::size_t index = tree ? tree->moverIndex : body->solverIndex;
    // A step that ran out of memory has left its numbers behind.
    if (index >= movers_.size()) return -1;
    const Mover& mover = movers_[index];
    // The number may also lie in range and belong to something else by now, so the entry has to
    // name the same tree or body.
    return (tree ? mover.tree == tree : mover.body.body == body) ? static_cast<int>(index) : -1;
}

TreeStep* Movers::GetTree(const VEQDynConstraint& relation) const {
    TreeStep* tree = GetTree(GetBody(relation, 1));
    return tree ? tree : GetTree(GetBody(relation, 0));
}

TreeStep* Movers::GetTree(const VEQDynPhysical* body) const {
    const int index = GetMover(body);
    return index < 0 ? nullptr : movers_[index].tree;
}

void Movers::Respond(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) {
    const int movers[] = {GetMover(GetBody(relation, 0)), GetMover(GetBody(relation, 1))};
    response_.clear();
    forces_.clear();
    for (const int side : {0, 1}) {
        if (movers[side] < 0) continue;
        // Asks the body by itself, even one in a mechanism. This stands before the skip below, so
        // that both sides add their share.
        for (std::size_t k = 0; k < rows.size(); ++k)
            motions[k].AnswerAlone(
                ComputePower(rows[k][side], GetBody(relation, side)->ComputeResponse(rows[k][side])));
        // `MeasureTree` has loaded the tree with the whole relation already; a second pass would
        // count it twice.
        if (side == 1 && movers[0] == movers[1]) continue;
        const Mover& mover = movers_[movers[side]];
        for (std::size_t k = 0; k < rows.size(); ++k) {
            const auto [start, end] =
                mover.tree ? MeasureTree(relation, rows[k], *mover.tree) : mover.body.Measure(rows[k][side], column_);
            motions[k].start += start;
            motions[k].end += end;
            if (mover.HasMeanSpeed()) motions[k].gain += end - start;
            WriteRow(k, column_, mover.firstCoordinate, response_);
        }
    }
    // With two different movers `forces_` would tell just a part of what the row does, so nothing
    // is offered to `KeepForces`.
    if (movers[0] >= 0 && movers[1] >= 0 && movers[0] != movers[1]) forces_.clear();
}

int Movers::KeepForces() {
    if (forces_.empty()) return -1;
    const int first = static_cast<int>(keptForces_.size());
    keptForces_.insert(keptForces_.end(), forces_.begin(), forces_.end());
    return first;
}

// Needs a `firstForce` other than −1. The span becomes invalid when `KeepForces` adds more.
std::span<const double> Movers::GetForces(const Acting& acting, const TreeStep& tree) const {
    return std::span(keptForces_).subspan(acting.firstForce, tree.GetEquations().GetNbVelocities());
}

/// What a row does to one of the trees that its bodies belong to, and how fast it moves there.
UnitMassBody::Speeds Movers::MeasureTree(const VEQDynConstraint& relation, const Loads& row, TreeStep& tree) {
    column_.assign(tree.GetEquations().GetNbVelocities(), 0.0);
    tree.GetTree().AddLoads(relation, row, column_);
    // Forces are copied and speeds measured while `column_` still holds the loads;
    // `ComputeResponse` then replaces them in place.
    forces_ = column_;
    const UnitMassBody::Speeds speeds{tree.MeasureStartSpeed(column_), relation.IsJoint()
                                                                           ? tree.MeasureSpeed(column_)
                                                                           : tree.MeasureSpeedInTouch(column_)};
    tree.GetDynamics().ComputeResponse(column_);
    return speeds;
}

// Leaves out the half of kinetic energy: mass 2 at speed 3 without turning gives 18. A body whose
// inertia is ignored counts as infinitely heavy.
double Movers::MeasureEnergy(const VEQDynPhysical& body, const VEQDynTwist& motion) const {
    if (body.IsInertiaIgnored()) return HUGE_VAL;
    const VEQTYV3Vector& turn = motion.angular;
    return body.GetMass() * motion.linear.SquareNorm() +
           Dot(turn, body.ComputeSpin(turn, body.GetState().principalAxes));
}
