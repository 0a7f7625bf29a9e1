#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <ranges>
#include <span>
#include <vector>

#include "Numerics/Trees/BodyTree.h"
#include "Numerics/Trees/YieldingJoints.h"
#include "Solvers/BodyValues.h"
#include "Solvers/Mechanisms/MechanismBody.h"
#include "Support/DisjointSets.h"

class VEQDynJoint;
class VEQDynMSSimuIsland;

/// The bodies of an island with joints, and what holds them without bounds: rows that are solved directly (`BodyTree`).
///
/// Velocities are measured so that every body has unit mass and inertia: w = M^½ Δv is what impulses change, and the
/// rows are G = J M^-½.
class JointedBodies {
public:
    using Values = std::vector<double>;
    /// On bodies A and B.
    using Loads = std::array<VEQDynWrench, 2>;
    static constexpr int width = UnitMassBody::width;
    /// Metres or radians by which joints that should fit each other may not, because models have rounded numbers.
    static constexpr double mostMisfit = 1e-3;

    using Body = MechanismBody;
    struct Link {
        VEQDynJoint* joint;
        int a, b;              // indices of the bodies; −1: does not move
        std::size_t firstRow;  // all its rows, as the joint wrote them
        int nbRows;
        int firstHard, nbHard;  // those without bounds, in `hard...`
        /// Drives of a body that joints hold, or others touch: these are stronger.
        bool yields;
        Loads loads;  // about the joint's frames, in the parts of the step that have passed
        /// Of a coupling that ties two degrees of freedom: what it asks of one of them.
        struct Half {
            BodyTree::Joint::Part part = BodyTree::Joint::eWhole;
            const VEQDynJoint* tied = nullptr;  // has the degree of freedom, and the bodies a and b
            int dof = 0;
            double factor = 0.0;
            int mover = -1;  // index of some body that the coupling moves
        } half = {};
    };

    std::span<const VEQDynConstraintRow> GetRows(const Link& link) const {
        return std::span(rows_).subspan(link.firstRow, link.nbRows);
    }
    /// Visits its rows without bounds, with their numbers among all of these.
    template <class Visit>
    void ForEachTie(const Link& link, const Visit& visit) const {
        std::size_t k = link.firstHard;
        for (const VEQDynConstraintRow& row : GetRows(link)) {
            if (row.IsTie()) visit(row, k++);
        }
    }
    /// As unit masses feel it: for A, then for B.
    const double* GetHardRow(std::size_t k) const { return &hardRows_[2 * width * k]; }
    std::span<const Mechanism> GetMechanisms() const { return mechanisms_; }
    int GetNumber(const Mechanism& mechanism) const { return static_cast<int>(&mechanism - mechanisms_.data()); }
    const Body& GetBodyAt(int index) const { return bodies_[index]; }
    std::span<Body> GetBodies(const Mechanism& mechanism) {
        return std::span(bodies_).subspan(mechanism.firstBody, mechanism.endBody - mechanism.firstBody);
    }
    std::span<const Body> GetBodies(const Mechanism& mechanism) const {
        return std::span(bodies_).subspan(mechanism.firstBody, mechanism.endBody - mechanism.firstBody);
    }
    std::span<const Link> GetLinks(const Mechanism& mechanism) const {
        return std::span(links_).subspan(mechanism.firstJoint, mechanism.endJoint - mechanism.firstJoint);
    }
    /// Whether none of its joints holds on to what does not move.
    bool IsFree(const Mechanism& mechanism) const {
        return std::ranges::none_of(GetLinks(mechanism), [](const Link& link) { return link.a < 0 || link.b < 0; });
    }
    /// Numbers of its rows without bounds.
    std::ranges::iota_view<int, int> GetTies(const Mechanism& mechanism) const;
    /// All mechanisms together.
    Mechanism GetWhole() const { return {0, static_cast<int>(bodies_.size()), 0, static_cast<int>(joints_.size()), 0}; }
    bool HasSoftRows() const {
        return std::ranges::any_of(mechanisms_, [](const Mechanism& m) { return m.nbSoftRows > 0; });
    }
    int FindMechanism(int body) const { return mechanismOf_[body]; }
    int FindMechanism(const Link& link) const { return FindMechanism(std::max({link.a, link.b, link.half.mover})); }
    /// −1: it does not move.
    int GetIndex(const VEQDynCollidable* collidable) const {
        const VEQDynPhysical* body = collidable ? collidable->AsPhysical() : nullptr;
        const std::size_t i = body ? body->solverIndex : TreeFromJoints::ground;
        return i < bodies_.size() && bodies_[i].body == body ? body->solverIndex : TreeFromJoints::ground;
    }
    /// Visits the bodies of a joint or contact that move: `visit(side, index)`.
    template <class Visit>
    void ForEachMoved(const VEQDynConstraint& relation, const Visit& visit) const {
        for (const int side : {0, 1}) {
            const int index = GetIndex(side == 0 ? relation.GetCollidableA() : relation.GetCollidableB());
            if (index >= 0) visit(side, index);
        }
    }

    void MeasureRow(const double* jacobian, int a, int b, double* row) const;
    /// How fast a row is where each body, by its index, has a motion.
    template <class GetMotion>
    static double MeasureSpeed(const VEQDynConstraintRow& row, int a, int b, const GetMotion& getMotion) {
        return (a < 0 ? 0.0 : ComputePower(GetLoad(row, 0), getMotion(a))) +
               (b < 0 ? 0.0 : ComputePower(GetLoad(row, 1), getMotion(b)));
    }
    /// The same by the free velocities.
    double MeasureSpeed(const VEQDynConstraintRow& row, int a, int b) const {
        return MeasureSpeed(row, a, b, [this](int i) -> const VEQDynTwist& { return bodies_[i].velocity; });
    }
    /// How fast it would be if its bodies moved along it.
    double MeasureMostSpeed(const VEQDynConstraintRow& row, int a, int b) const;
    /// Speed of a row by what has changed, and what an impulse along it changes.
    static double MeasureChange(const double* row, int a, int b, const Values& changes);
    static void Push(double impulse, const double* row, int a, int b, Values& changes);
    /// Adds what an impulse does to the bodies of a joint or contact, given as loads for one of 1, if no joint ties
    /// them.
    void PushBodies(const VEQDynConstraint& relation, const Loads& loads, double impulse, Values& changes) const;
    VEQDynTwist ToTwist(std::size_t body, const Values& changes) const {
        return bodies_[body].ToTwist(&changes[width * body]);
    }
    /// What these impulses of the rows without bounds do to A, then to B.
    std::array<VEQTYV3Vector, 2> SumForces(const Link& link, const Values& impulses) const;

protected:
    ~JointedBodies() = default;

    static bool IsKeyframe(const Link& link);

    /// They begin their step.
    void GatherBodies(VEQDynMSSimuIsland& island, double h);
    /// The same once it is over.
    void GatherMoved(const VEQDynMSSimuIsland& island);
    void FindLinks(VEQDynMSSimuIsland& island);
    /// Whether only springs hold the bodies, and go on as they have swung.
    bool AreSwinging() const;
    /// By motors of its joints. What takes bodies to a place from outside lets go where it would be in the way.
    bool IsDriven() const;
    /// By a hand that holds one of them by a point, or takes it along unhindered, while something else holds or touches
    /// that body.
    bool IsLedExactly() const;
    /// Whether a hand takes a body along by more than a point, and nothing keeps that from its place.
    static bool TakesAlong(const Link& link);
    /// What a joint asks of its bodies without bounds where these stand now.
    static int BuildTies(const Link& link, bool withMotions, VEQDynConstraintRow* rows);
    /// Tells the tree which rows without bounds there are. Returns how many.
    std::size_t ListJoints();
    /// Reads them.
    void MeasureRows(double h);
    /// The same for those that `BuildTies` has listed since.
    void RenewTies(const Link& link, std::span<const VEQDynConstraintRow> rows);

    /// Adds the impulses that bring the rows of these joints to rest.
    void SolveHardRows(const Mechanism& part, const Values& bias, Values& impulses, Values& changes);
    /// Lets joints that hold the same share their load, from now on until the next step begins.
    void LetJointsYield();
    /// As `SolveHardRows`, for all of them, when they do so.
    void SolveYielding(const Values& bias, Values& impulses, Values& changes);

    /// What an error of a row is measured by: a metre, or 1 for a turn.
    double GetErrorUnit(const VEQDynConstraintRow& row) const;
    /// Of an error of a row without bounds: metres or radians, whatever the unit of length is.
    double MeasureError(std::size_t hardRow, double error) const { return std::abs(error) / errorUnits_[hardRow]; }

    static constexpr double closed = 1e-6;  // largest error of a joint that counts as closed
    double metre_ = 1.0;
    double slightWay_ = closed;  // past an end stop, or into something
    std::vector<Body> bodies_;
    std::vector<Mechanism> mechanisms_;
    std::vector<int> mechanismOf_;  // by body
    std::vector<Link> links_;
    std::vector<VEQDynConstraintRow> rows_;  // of the links, and room for more
    std::vector<BodyTree::Joint> joints_;
    BodyTree* tree_ = nullptr;            // of the rows without bounds
    YieldingJoints* yielding_ = nullptr;  // likewise
    Values hardRows_, hardBias_, hardSoftness_, hardImpulses_;
    double stepsOfLoads_ = 1.0;  // for so many steps of this length loads and springs act in it
    Values errorUnits_;          // of the rows
    Values changes_;             // w

private:
    void FindMechanisms(const VEQDynMSSimuIsland& island);
    bool AddTie(VEQDynJoint& coupling);

    DisjointSets groups_;
    std::vector<int> numbers_;  // of the mechanism, by its first body
    Values solution_;           // of the rows
};
