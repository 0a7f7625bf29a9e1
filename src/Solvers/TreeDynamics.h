#pragma once

#include <utility>
#include <vector>

#include "Equations/TreeEquations.h"
#include "Model/VEQDynWrench.h"
#include "Solvers/ConstraintProjection.h"
#include "Solvers/TreeMatrix.h"

/// Solves the equations of a mechanism for one state after the other:
///
///     M a + h = f + Gᵀ λ,   G a + γ = 0
///
/// The equations give the forces h, the rows' derivatives G and what their acceleration is at a = 0, γ. The mass matrix
/// M is that of the composite-rigid-body method, summed up in plain numbers about a point of the mechanism.
class TreeDynamics {
public:
    explicit TreeDynamics(const TreeEquations& equations);

    /// Computes everything for this state.
    void SetState(const std::vector<double>& positions, const std::vector<double>& velocities);
    /// Finds out which rows are redundant, for the states to come as well. Where loops are open, redundant rows seem to
    /// contradict each other, so this has to be done where they are closed.
    void ChooseRows();
    /// What was found: 1 for each row that counts, 0 for the redundant ones. Takes effect with the next state.
    std::vector<int> GetIndependentRows() const { return rows_.GetChoice(); }
    void SetIndependentRows(const std::vector<int>& rows) {
        rows_.SetChoice(rows);
        factorizedPositions_.clear();
    }
    /// For the state that was set, under loads on the bodies (world axes, about the centres of mass).
    void ComputeAccelerations(const std::vector<VEQDynWrench>& loads, std::vector<double>& accelerations);
    const std::vector<double>& GetMultipliers() const { return multipliers_; }

    /// Adds what a load on a link's body (world axes, about the centre of mass) does along each degree of freedom.
    void AddLoad(int link, const VEQDynWrench& load, std::vector<double>& forces) const;
    /// Turns forces along the degrees of freedom into the change of velocity that an impulse of this size makes, in
    /// coordinates in which the mass matrix is one: the product of two responses is what either does along the other.
    void ComputeResponse(std::vector<double>& forces) const;

    /// Degrees of freedom that the rows leave, as the mechanism stands.
    int GetNbFreeDofs() const { return mass_.GetSize() - (errors_.empty() ? 0 : rows_.GetRank()); }

    /// Largest error of the rows at the positions that were set.
    double GetLargestError() const;
    /// What errors and derivatives of rows may be by rounding alone: the more, the longer lengths are in their units.
    double GetRounding() const { return rounding_; }
    /// Smallest displacement, measured by the masses that it moves, that takes the errors away to first order.
    void ComputeClosing(std::vector<double>& displacement);
    /// The same on top of a displacement that is made anyway, from where the errors were measured.
    void CompleteClosing(std::vector<double>& displacement);
    /// Changes the velocities as little as possible so that the rows hold.
    void ProjectVelocities(std::vector<double>& velocities);
    /// Sums of the velocities, each times its factor, that are to have a value.
    using WantedRates = std::vector<std::pair<std::vector<double>, double>>;
    /// The same with other wishes, as far as they can be fulfilled together.
    void ImposeRates(const WantedRates& wanted, std::vector<double>& velocities);

    const TreeMatrix& GetMassFactor() const { return mass_; }
    /// Bodies without inertia at the end of a branch, at the last state.
    int GetNbSingularDofs() const { return nbSingularDofs_; }

private:
    struct Twist {
        VEQTYV3Vector angular, linear;  // linear: of the point of reference
    };
    /// Mass, first moment and moments of inertia about the point of reference.
    struct Composite {
        double mass;
        VEQTYV3Vector moment;
        VEQTYV3x3Matrix inertia;
        VEQTYV3Vector force, torque;  // loads
    };

    VEQTYV3Point GetCenter(std::size_t link) const {
        return *placements_[link] * VEQTYV3Point(equations_.GetLinks()[link].inertia.GetCoG());
    }
    void ComputeMassMatrix();
    void ReadRows();
    void AddSmallestChange(std::vector<double>& rates);

    const TreeEquations& equations_;
    VEQDynEvaluationList list_;

    // Where the functions keep their values
    std::vector<const double*> biasForces_;
    std::vector<const VEQTYVTransformation*> placements_;
    std::vector<const VEQDynRRSpatialVector*> axes_;
    std::vector<int> linkOfDof_;
    std::vector<int> lastDofOfLink_;  // that moves the link; −1: none
    std::vector<const double*> errors_, rowBiases_;
    struct Entry {
        int row, dof;
        const double* value;
    };
    std::vector<Entry> jacobian_;

    std::vector<double> factorizedPositions_;  // for which the matrices hold
    std::vector<Twist> twists_;
    std::vector<Composite> composites_;
    VEQTYV3Vector reference_;  // point that everything is written about
    TreeMatrix mass_;
    int nbSingularDofs_ = 0;
    double rounding_ = 1e-12;
    ConstraintProjection rows_;  // in coordinates x = L a, where M = Lᵀ L
    std::vector<double> rightHandSides_;
    std::vector<double> change_;
    std::vector<double> multipliers_;
};
