#pragma once

#include <span>
#include <vector>

#include "Solvers/Mechanisms/ActingRows.h"
#include "Solvers/Mechanisms/UnitMassBody.h"

class VEQDynMSSimuIsland;
class TreeStep;
class VEQDynRRTree;

/// What answers to impulses in an island with mechanisms in joint coordinates: each of these as a whole, and the bodies
/// that belong to none.
class Movers : public ActingRows {
public:
    /// Whether bodies push each other by a law of the host instead of keeping apart.
    static bool HasForceLaws(const VEQDynMSSimuIsland& island);

protected:
    struct Mover {
        TreeStep* tree = nullptr;
        UnitMassBody body;
        int firstCoordinate = 0, endCoordinate = 0;  // in those of the impulses, in blocks of four

        bool HasMeanSpeed() const { return tree || body.goesByMeanSpeed; }
    };

    ~Movers() = default;

    void GatherMovers(const VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double h);
    /// For ways after a step: mechanisms as they stand, and nobody else.
    void GatherTrees(const std::vector<VEQDynRRTree*>& trees);
    int GetNbCoordinates() const { return movers_.empty() ? 0 : movers_.back().endCoordinate; }
    /// −1: nothing moves the body in this step. A spring may hold on to one that takes no part.
    int GetMover(const VEQDynPhysical* body) const;
    /// That a joint or spring belongs to. A spring may hold on to a mechanism of another solver as well.
    TreeStep* GetTree(const VEQDynConstraint& relation) const;
    TreeStep* GetTree(const VEQDynPhysical* body) const;
    /// In directions of the world, as the load of a soft body does. Joints push along their degrees of freedom.
    static bool PushesAsContact(const VEQDynConstraint& relation) {
        return relation.GetConstraintKind() == VEQDynConstraint::eContactKind;
    }

    /// Keeps the forces along the coordinates of a mechanism for an impulse of one along the row measured last. Returns
    /// the number of the first of them; −1: it moves no mechanism, or something else as well.
    int KeepForces();
    std::span<const double> GetForces(const Acting& acting, const TreeStep& tree) const;

    std::vector<Mover> movers_;
    std::vector<double> column_;      // of a row in the coordinates of one mover
    std::vector<double> keptForces_;  // of the rows in `acting_`, one after the other

private:
    bool IsAnyHeldOnGround(const VEQDynMSSimuIsland& island, double h);
    void AddMover(const Mover& mover, int nbCoordinates);
    void Respond(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) override;
    UnitMassBody::Speeds MeasureTree(const VEQDynConstraint& relation, const Loads& row, TreeStep& tree);
    double MeasureEnergy(const VEQDynPhysical& body, const VEQDynTwist& motion) const override;

    std::vector<double> forces_;     // see `KeepForces`; empty: none
    std::vector<double> frictions_;  // by mover, work space
};
