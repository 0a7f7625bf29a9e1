#pragma once

#include <span>
#include <vector>

#include "Model/VEQDynWrench.h"
#include "Support/VEQTYV3x3Matrix.h"

class TreeDynamics;
class TreeEquations;
class VEQDynRRDataForIntegrator;
struct BodiesBeside;

/// Whoever pushes a taut mechanism in a step has to feel how stiff it is (`Tension.h`): where it would swing too fast
/// for the step, he would find that it hardly answers. There its bodies turn as if they were heavier, with the momentum
/// that they have.
class TreeTension {
public:
    TreeTension(const TreeEquations& equations, TreeDynamics& dynamics) : equations_(equations), dynamics_(dynamics) {}

    /// Whether whoever pushes it might feel that, by how the joints held each link against turns in the step before.
    /// The dynamics then stand at this state.
    bool MayBeFelt(const std::vector<VEQTYV3x3Matrix>& ofLinks, const VEQDynRRDataForIntegrator& state, double h);
    /// Then the pushes tell. They stand one after the other, as forces along the degrees of freedom.
    void Follow(const std::vector<double>& pushes, const VEQDynRRDataForIntegrator& state, double h);
    /// Whether the bodies are heavier to turn now.
    bool Counts() const { return !torques_.empty(); }
    void Forget();
    /// Adds the torques by which they keep their momentum.
    void AddTorques(std::vector<VEQDynWrench>& loads) const;

private:
    double MeasureAnswer(std::span<const double> push);
    void KeepMomentum(double h);
    std::vector<BodiesBeside> FindBodiesBeside() const;

    const TreeEquations& equations_;
    TreeDynamics& dynamics_;
    std::vector<VEQTYV3x3Matrix> stiffening_;  // (h ω)² times the moments of inertia, in the axes of the links
    std::vector<double> answers_, answer_;     // to the pushes; work space
    std::vector<VEQTYV3Vector> torques_;       // in the axes of the links; empty: it does not count
};
