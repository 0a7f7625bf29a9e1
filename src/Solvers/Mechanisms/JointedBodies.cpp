/*
 * Turns the bodies and joints of an island into numbered arrays and solves the rows that have no
 * bounds. Gathering bodies comes first, because it groups them into mechanisms and sets
 * `solverIndex`, by which links, rows and changes then find their bodies. `FindLinks` lists the
 * joints, `ListJoints` numbers their unbounded rows once `rows_` is filled, and `MeasureRows`
 * scales them to unit masses. The solvers add to the impulses and changes they are given, through
 * the tree or, where joints share loads, through `yielding_` first.
 */
#include "Solvers/Mechanisms/JointedBodies.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "Joint/Controllers/VEQDynKeyframeConstraint.h"
#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Joint/VEQDynJoint.h"
#include "Model/VEQDynWorld.h"
#include "Numerics/FourRows.h"
#include "Solvers/VEQDynMSSimuIsland.h"

namespace {

/// What `UnitMassBody::Respond` does, for one row after the other.
class RowWriter {
public:
    /// Null: nothing moves.
    [[gnu::always_inline]] inline explicit RowWriter(const UnitMassBody* body) {
        // The members stay zero then, so `Write` yields a zero half row without asking again
        // whether there is a body.
        if (!body) return;
        rootInverseMass_ = body->rootInverseMass;
        const VEQTYV3x3Matrix& m = body->toPrincipalAxes;
        for (int k = 0; k < 3; ++k)
            columns_[k] = Four{m(0, k), m(1, k), m(2, k), 0.0};
    }
    [[gnu::always_inline]] inline void Write(const double* load, double* row) const {
        // Four numbers are read although a force has three: the last is the first of the torque,
        // which the shuffle below drops. So `load` and `row` must both hold six doubles.
        const Four linear = rootInverseMass_ * Four(*reinterpret_cast<const AnyFour*>(load));
        // The matrix times the torque, summed by columns, which is why the constructor stores
        // columns and not rows.
        const Four angular = load[3] * columns_[0] + load[4] * columns_[1] + load[5] * columns_[2];
        *reinterpret_cast<AnyFour*>(row) = __builtin_shufflevector(linear, angular, 0, 1, 2, 4);
        *reinterpret_cast<Two*>(row + 4) = __builtin_shufflevector(angular, angular, 1, 2);
    }

private:
    Four columns_[3] = {};
    double rootInverseMass_ = 0.0;
};

}  // namespace

// `yields` is set only where this holds, so the casts to a keyframe further down may rely on
// `yields` alone.
bool JointedBodies::IsKeyframe(const Link& link) {
    return link.joint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
}

void JointedBodies::GatherBodies(VEQDynMSSimuIsland& island, double h) {
    const std::vector<VEQDynPhysical*>& bodies = island.GetBodies();
    // Must come first: it sets the `solverIndex` by which the bodies are placed below.
    FindMechanisms(island);
    bodies_.clear();
    bodies_.resize(bodies.size());
    for (VEQDynPhysical* body : bodies) {
        bodies_[body->solverIndex].Begin(*body, h);
        bodies_[body->solverIndex].ForeseeWay(h);
    }
    // Only the size is set here; numbers from before may remain, whereas `GatherMoved` fills in
    // zeros.
    changes_.resize(width * bodies_.size());
}

void JointedBodies::GatherMoved(const VEQDynMSSimuIsland& island) {
    FindMechanisms(island);
    bodies_.clear();
    bodies_.resize(island.GetBodies().size());
    for (VEQDynPhysical* body : island.GetBodies()) {
        Body& b = bodies_[body->solverIndex];
        b.body = body;
        b.velocity = body->GetVelocity();
        b.MeasureInertia();
    }
    changes_.assign(width * bodies_.size(), 0.0);
}

/// Finds out which bodies joints tie together, and how long a metre is for them. Those of a mechanism get neighbouring
/// places.
void JointedBodies::FindMechanisms(const VEQDynMSSimuIsland& island) {
    stepsOfLoads_ = 1.0;
    const std::vector<VEQDynPhysical*>& bodies = island.GetBodies();
    const VEQDynWorld* world = bodies.empty() ? nullptr : bodies[0]->GetWorld();
    metre_ = world ? world->GetMetre() : 1.0;
    // The cap keeps this usable as an angle: with 100 units to a metre it stays 1e-6, with 0.01 it
    // shrinks to 1e-8.
    slightWay_ = closed * std::min(metre_, 1.0);  // or radians
    // Provisional numbers, equal to the position in the island's list. The grouping below needs
    // them; the last loop replaces them by the final places.
    const int nbBodies = bodies.size();
    for (int i = 0; i < nbBodies; ++i)
        bodies[i]->solverIndex = i;
    // A spring may also hold on to a body that has left the solver.
    const auto isMoved = [&](const VEQDynPhysical& body) {
        // An index may be left over from elsewhere, so it counts only if the list has this very
        // body there. A negative one becomes huge by the conversion and fails the bound.
        const std::size_t i = body.solverIndex;
        return body.IsActive() && i < bodies.size() && bodies[i] == &body;
    };
    groups_.Reset(nbBodies);
    for (const VEQDynJoint* joint : island.GetJoints()) {
        int first = -1;
        // Joins each moved body to the one before it: 4, 7 and 9 become one group by the pairs 4-7
        // and 7-9. Bodies that do not move are passed over, so two pendulums on the same wall stay
        // separate mechanisms.
        joint->ForEachTiedBody([&](const VEQDynPhysical& body) {
            if (!isMoved(body)) return;
            if (first >= 0) groups_.Join(first, body.solverIndex);
            first = body.solverIndex;
        });
    }
    mechanisms_.clear();
    numbers_.assign(nbBodies, -1);
    for (int i = 0; i < nbBodies; ++i) {
        int& number = numbers_[groups_.Find(i)];
        if (number < 0) {
            number = mechanisms_.size();
            mechanisms_.push_back({});
        }
        // For now `endBody` is a count of bodies; the next two loops make a place of it.
        ++mechanisms_[number].endBody;
    }
    int first = 0;
    for (Mechanism& mechanism : mechanisms_) {
        // Turns counts into starts: 2, 3 and 1 become 0, 2 and 5.
        first += std::exchange(mechanism.endBody, first);
        mechanism.firstBody = mechanism.endBody;
    }
    mechanismOf_.resize(nbBodies);
    for (int i = 0; i < nbBodies; ++i) {
        // `endBody` is the next vacant place, and ends up one past the last body. If bodies 0 and
        // 2 belong together and 1 is alone, they get the places 0, 1 and 2 in the order 0, 2, 1.
        // `Find` still takes the old numbers.
        const int number = numbers_[groups_.Find(i)], place = mechanisms_[number].endBody++;
        mechanismOf_[place] = number;
        bodies[i]->solverIndex = place;
    }
}

/// Joints of a mechanism stand side by side.
void JointedBodies::FindLinks(VEQDynMSSimuIsland& island) {
    tree_ = &island.GetTree();
    yielding_ = &island.GetYieldingJoints();
    links_.clear();
    for (VEQDynJoint* joint : island.GetJoints()) {
        if (AddTie(*joint)) continue;
        const int a = GetIndex(&joint->GetBodyA()), b = GetIndex(&joint->GetBodyB());
        // Without a moving body `FindMechanism` would look up the index −1.
        if (a < 0 && b < 0) continue;  // a coupling, one of whose joints is off
        Link& link = links_.emplace_back();
        link.joint = joint;
        link.a = a;
        link.b = b;
    }
    if (mechanisms_.size() > 1) {
        // `GetLinks` and `ListJoints` need the links of a mechanism in one run. A stable sort also
        // keeps the order within it, so the two halves of a coupling stay neighbours.
        std::ranges::stable_sort(links_, {}, [&](const Link& link) { return FindMechanism(link); });
    }
    for (Link& link : links_) {
        // Compares with body A alone, the one a keyframe drives. Two keyframes on the same body
        // both yield, as each finds the other.
        const auto holds = [&](const Link& other) {
            return &other != &link && (other.a == link.a || other.b == link.a);
        };
        const auto touches = [&](const VEQDynCollision* contact) {
            return GetIndex(contact->GetCollidableA()) == link.a || GetIndex(contact->GetCollidableB()) == link.a;
        };
        link.yields = IsKeyframe(link) &&
                      (std::ranges::any_of(links_, holds) || std::ranges::any_of(island.GetContacts(), touches));
    }
}

bool JointedBodies::AreSwinging() const {
    // Also true if there are no links at all.
    return std::ranges::all_of(links_, [](const Link& link) {
        const VEQDynElasticJoint* spring = link.joint->AsElastic();
        return spring && spring->GoesOn();
    });
}

bool JointedBodies::IsDriven() const {
    return std::ranges::any_of(links_, [&](const Link& link) {
        return !link.joint->isGrip && std::ranges::any_of(GetRows(link), [](const VEQDynConstraintRow& row) {
            return row.role == VEQDynConstraintRow::Role::eDrives && row.strength > 0.0;
        });
    });
}

bool JointedBodies::IsLedExactly() const {
    return std::ranges::any_of(links_, [](const Link& link) {
        return link.yields &&
               (static_cast<const VEQDynKeyframeConstraint*>(link.joint)->IsForPointAlone() || TakesAlong(link));
    });
}

bool JointedBodies::TakesAlong(const Link& link) {
    if (!link.yields) return false;
    const auto& keyframe = static_cast<const VEQDynKeyframeConstraint&>(*link.joint);
    return !keyframe.IsForPointAlone() && keyframe.wayInMechanism && keyframe.wayInMechanism->isUnhindered;
}

/// A coupling stands for two links, each with the bodies of one of the joints that it ties.
bool JointedBodies::AddTie(VEQDynJoint& coupling) {
    DofRelation relation;
    // False leaves the joint to `FindLinks` as an ordinary link. True means that it is dealt with,
    // even where none of its bodies moves and no link remains.
    if (!coupling.TiesSpeeds(relation)) return false;
    const std::size_t first = links_.size();
    // Both halves get the same mover, so that a half whose own bodies stand still is still
    // assigned to the mechanism of the other.
    int mover = -1;
    for (const int end : {0, 1}) {
        const VEQDynJoint& tied = *relation.joints[end];
        const int a = GetIndex(&tied.GetBodyA()), b = GetIndex(&tied.GetBodyB());
        mover = std::max({mover, a, b});
        links_.push_back({&coupling, a, b, 0, 0, 0, 0, false, {}});
        // Together the halves measure v2 − ratio · v1. At a ratio of 2 this vanishes for v1 = 3
        // and v2 = 6.
        links_.back().half = {end == 0 ? BodyTree::Joint::eFirstHalf : BodyTree::Joint::eSecondHalf, &tied,
                              relation.dofs[end], end == 0 ? -relation.ratio : 1.0};
    }
    if (mover < 0) links_.resize(first);
    for (std::size_t i = first; i < links_.size(); ++i)
        links_[i].half.mover = mover;
    return true;
}

int JointedBodies::BuildTies(const Link& link, bool withMotions, VEQDynConstraintRow* rows) {
    if (!link.half.tied) return link.joint->BuildTies(withMotions, rows);
    const VEQDynDofMotion motion = link.half.tied->GetDofMotion(link.half.dof);
    rows[0] = {};
    rows[0].strength = std::numeric_limits<double>::infinity();
    // Without a positive unit the row stays zero, which avoids a division by zero. It is still
    // returned, so the number of rows remains the same.
    for (int i = 0; i < 12 && motion.unit > 0.0; ++i)
        rows[0].jacobian[i] = link.half.factor / motion.unit * motion.jacobian[i];
    return 1;
}

std::size_t JointedBodies::ListJoints() {
    // An `endJoint` of 0 marks a mechanism that has no joint yet; after its first one it is at
    // least 1.
    for (Mechanism& mechanism : mechanisms_)
        mechanism.firstJoint = mechanism.endJoint = mechanism.nbSoftRows = 0;
    joints_.clear();
    int nbHardRows = 0;
    for (Link& link : links_) {
        int nbSoftRows = 0;
        link.firstHard = nbHardRows;
        for (const VEQDynConstraintRow& row : GetRows(link)) {
            // Rows with bounds get no number. If a link with 3 ties is followed by one with 5
            // rows, 2 of them bounded, `firstHard` is 0 and 3, and there are 6 hard rows.
            if (!row.IsTie()) continue;
            ++nbHardRows;
            if (row.softness > 0.0) ++nbSoftRows;
        }
        link.nbHard = nbHardRows - link.firstHard;
        Mechanism& mechanism = mechanisms_[FindMechanism(link)];
        if (mechanism.endJoint == 0) mechanism.firstJoint = joints_.size();
        joints_.push_back({link.a, link.b, link.firstHard, link.nbHard, nbSoftRows, link.half.part});
        mechanism.nbSoftRows += nbSoftRows;
        mechanism.endJoint = joints_.size();
    }
    // The tree keeps its structure as long as the joints and the number of bodies fit it.
    if (!tree_->IsFor(joints_, bodies_.size())) tree_->SetJoints(joints_, bodies_.size());
    return nbHardRows;
}

void JointedBodies::MeasureRows(double h) {
    DoFast([this, h] {
        for (const Link& link : links_) {
            const RowWriter onA(link.a < 0 ? nullptr : &bodies_[link.a]), onB(link.b < 0 ? nullptr : &bodies_[link.b]);
            ForEachTie(link, [&](const VEQDynConstraintRow& row, std::size_t k) {
                onA.Write(row.jacobian, &hardRows_[2 * width * k]);
                onB.Write(row.jacobian + width, &hardRows_[2 * width * k + width]);
                // The speed that the impulses must cancel, free velocities included. The arrays
                // must already have room for as many rows as `ListJoints` returned.
                hardBias_[k] = row.bias + MeasureSpeed(row, link.a, link.b) + row.swerve / h;
                // For example, a softness of 0.002 with h = 0.01 and loads for 2 steps gives 0.1.
                hardSoftness_[k] = row.softness / (stepsOfLoads_ * h);
                errorUnits_[k] = GetErrorUnit(row);
            });
        }
    });
}

void JointedBodies::RenewTies(const Link& link, std::span<const VEQDynConstraintRow> rows) {
    DoFast([this, &link, rows] {
        const RowWriter onA(link.a < 0 ? nullptr : &bodies_[link.a]), onB(link.b < 0 ? nullptr : &bodies_[link.b]);
        double *next = hardRows_.data() + 2 * width * link.firstHard, *const end = next + 2 * width * link.nbHard;
        for (const VEQDynConstraintRow& row : rows) {
            // Keeps extra ties from running into the rows of the next link. If there are fewer
            // than before, the remaining rows stay as they were. Bias, softness and units are not
            // touched.
            if (next == end) return;
            if (!row.IsTie()) continue;
            onA.Write(row.jacobian, next);
            onB.Write(row.jacobian + width, next + width);
            next += 2 * width;
        }
    });
}

double JointedBodies::GetErrorUnit(const VEQDynConstraintRow& row) const {
    // A row counts as a turn only if it pushes neither body along; a mixed one is measured in
    // metres.
    const bool isTurn = ToVector(row.jacobian) == VEQTYV3Vector() && ToVector(row.jacobian + width) == VEQTYV3Vector();
    return isTurn ? 1.0 : metre_;
}

std::ranges::iota_view<int, int> JointedBodies::GetTies(const Mechanism& mechanism) const {
    if (mechanism.firstJoint == mechanism.endJoint) return {0, 0};
    const BodyTree::Joint& last = joints_[mechanism.endJoint - 1];
    return {joints_[mechanism.firstJoint].firstRow, last.firstRow + last.nbRows};
}

void JointedBodies::MeasureRow(const double* jacobian, int a, int b, double* row) const {
    for (const int side : {0, 1}) {
        const int index = side == 0 ? a : b;
        if (index < 0) {
            std::fill_n(row + width * side, width, 0.0);
            continue;
        }
        bodies_[index].Respond(jacobian + width * side, row + width * side);
    }
}

double JointedBodies::MeasureMostSpeed(const VEQDynConstraintRow& row, int a, int b) const {
    double speed = 0.0;
    for (const int side : {0, 1}) {
        const int index = side == 0 ? a : b;
        if (index < 0) continue;
        const VEQDynWrench load = GetLoad(row, side);
        const VEQDynTwist& velocity = bodies_[index].velocity;
        // An upper bound, whatever the directions: a unit force on a body with velocity (3, 4, 0)
        // counts 5, even if it acts across the motion.
        speed += load.force.Norm() * velocity.linear.Norm() + load.torque.Norm() * velocity.angular.Norm();
    }
    return speed;
}

double JointedBodies::MeasureChange(const double* row, int a, int b, const Values& changes) {
    // The masses cancel, since J M^-½ times M^½ Δv is J Δv, so a plain product gives the speed.
    return (a < 0 ? 0.0 : Dot6(row, &changes[width * a])) + (b < 0 ? 0.0 : Dot6(row + width, &changes[width * b]));
}

void JointedBodies::Push(double impulse, const double* row, int a, int b, Values& changes) {
    if (a >= 0) Add6(impulse, row, &changes[width * a]);
    if (b >= 0) Add6(impulse, row + width, &changes[width * b]);
}

void JointedBodies::PushBodies(const VEQDynConstraint& relation, const Loads& loads, double impulse,
                               Values& changes) const {
    if (impulse == 0.0) return;
    ForEachMoved(relation, [&](int side, int index) {
        double change[width];
        bodies_[index].Respond(loads[side], change);
        Add6(impulse, change, &changes[width * index]);
    });
}

std::array<VEQTYV3Vector, 2> JointedBodies::SumForces(const Link& link, const Values& impulses) const {
    std::array<VEQTYV3Vector, 2> sums;
    ForEachTie(link, [&](const VEQDynConstraintRow& row, std::size_t k) {
        for (const int side : {0, 1})
            sums[side] += impulses[k] * ToVector(row.jacobian + width * side);
    });
    return sums;
}

void JointedBodies::SolveHardRows(const Mechanism& part, const Values& bias, Values& impulses, Values& changes) {
    solution_.assign(hardBias_.size(), 0.0);
    const int first = part.firstJoint < part.endJoint ? joints_[part.firstJoint].firstRow : 0;
    const int end =
        part.firstJoint < part.endJoint ? joints_[part.endJoint - 1].firstRow + joints_[part.endJoint - 1].nbRows : 0;
    // Asks for what is still to be added, so soft rows count what they carry already: bias 2,
    // softness 0.1 and impulse 5 give −2.5. `Solve` then replaces these numbers by impulses.
    for (int k = first; k < end; ++k)
        solution_[k] = -bias[k] - hardSoftness_[k] * impulses[k];
    tree_->Solve(solution_.data(), changes.data(), part.firstBody, part.endBody);
    for (int k = first; k < end; ++k)
        impulses[k] += solution_[k];
}

/// By a share of how far their bodies would go alone, or turn on average about the axes that a joint holds: so neither
/// its place nor how its frames stand decides what it carries.
void JointedBodies::LetJointsYield() {
    constexpr double caution = 1e-6;
    // A copy, as `SolveYielding` must go on measuring with the real softness to find out what the
    // added one has let slip.
    Values softness = hardSoftness_;
    for (const BodyTree::Joint& joint : joints_) {
        const auto forEachRow = [&](const auto& visit) {
            for (int k = joint.firstRow; k < joint.firstRow + joint.nbRows; ++k) {
                double way = 0.0, turn = 0.0;  // squares
                for (const int side : {0, 1}) {
                    if ((side == 0 ? joint.a : joint.b) < 0) continue;
                    const double* row = &hardRows_[width * (2 * k + side)];
                    way += row[0] * row[0] + row[1] * row[1] + row[2] * row[2];
                    turn += row[3] * row[3] + row[4] * row[4] + row[5] * row[5];
                }
                // A row that moves bodies along counts by that alone; its lever arm would
                // otherwise make the place of the joint matter.
                visit(softness[k], way, way > 0.0 ? 0.0 : turn);
            }
        };
        double turns = 0.0, nbTurns = 0.0;
        forEachRow([&](double, double, double turn) {
            turns += turn;
            nbTurns += turn > 0.0;
        });
        forEachRow(
            [&](double& ofRow, double way, double turn) { ofRow += caution * (turn > 0.0 ? turns / nbTurns : way); });
    }
    yielding_->Factorize(joints_, static_cast<int>(bodies_.size()), hardRows_.data(), softness.data());
}

/// The second round takes back by how much joints have given way that do not. Where light parts hold a heavy one, as a
/// rope between posts does, that is most of its load, and more than one round finds: one of each carries the rest.
void JointedBodies::SolveYielding(const Values& bias, Values& impulses, Values& changes) {
    constexpr int nbRounds = 2;
    for (int round = 0; round < nbRounds; ++round) {
        solution_.resize(hardBias_.size());
        // `bias` stays the same in both rounds, so the second learns of the first only by
        // `changes` and, at soft rows, by `impulses`.
        for (std::size_t k = 0; k < solution_.size(); ++k)
            solution_[k] = -bias[k] - hardSoftness_[k] * impulses[k];
        yielding_->Solve(solution_.data(), changes.data());
        for (std::size_t k = 0; k < solution_.size(); ++k)
            impulses[k] += solution_[k];
    }
    // Ends with the tree, which knows nothing of the added softness, to take back what is left in
    // all mechanisms at once.
    SolveHardRows(GetWhole(), bias, impulses, changes);
}
