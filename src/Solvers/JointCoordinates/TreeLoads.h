#pragma once

#include <vector>

#include "Solvers/Dae/MechanismIntegration.h"
#include "Solvers/JointCoordinates/LastingLoads.h"
#include "Solvers/JointCoordinates/TurningSprings.h"

class VEQDynPositionableNode;
class VEQDynForce;
class VEQDynRRTree;

/// What acts on a mechanism throughout a step, wherever it is on its way, besides its weight and what stands in its
/// equations.
class TreeLoads {
public:
    explicit TreeLoads(VEQDynRRTree& tree);

    /// What stays as it is, on the links' bodies: in world axes, about their centres of mass.
    std::vector<VEQDynWrench> onLinks;
    // What does not. Their owner clears them when they no longer count.
    LastingLoads lasting;    // from what has bounds
    TurningSprings springs;  // that are too stiff for the step

    /// A step of length h begins, or a part of one of which some time has passed.
    void Begin(double h, double timePassed);
    /// Takes what the bodies have gathered.
    void Gather(double h, double timePassed = 0.0);
    /// Takes what the host has fixed to bodies out of that, because it turns with these.
    void LetTurn();
    /// What bodies lose of their speeds: by a mean force, or followed exactly. The former would push on what springs or
    /// an integrator let vibrate within the step.
    void TakeMeanDamping(double h);
    void FollowDamping();
    /// Whether anything of all that depends on the way.
    bool AreChanging() const;

    void ComputeAccelerations(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations);
    /// At the state that the dynamics have been asked for last, and without what lasts within bounds.
    void ComputeFreeAccelerations(std::vector<double>& accelerations);
    /// For who follows the mechanism to a tolerance, with what drives it.
    const MechanismIntegration::Actions& GetActions(const std::vector<FollowedDrives::Drive>& drives);

    /// Something pushes throughout the step within bounds: a contact, or a joint.
    void LetLast(const VEQDynConstraint& relation, bool isContact, const std::array<VEQDynWrench, 2>& loads);
    /// What lasts within bounds begins to push where the mechanism stands, whose joints have held it like that
    /// (`LastingLoads::Begin`). Where stops hold a linkage, large forces balance each other through its loops as it
    /// stands. Once it has moved by a hair they no longer would, and it would quiver between them: only what moves it
    /// goes on to act.
    void BeginToLast(bool isStoppedLinkage);

    /// Counts a load within bounds, as if it acted throughout: on a link's body, or one of its flexible nodes.
    void NotePush(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load);
    /// The same of a spring of the mechanism's own.
    void NoteSpring(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load);
    const std::vector<VEQDynWrench>& GetPushes() const { return pushes_; }
    void ForgetPushes();
    /// At the end of the step these are loads like all others. Who asks the springs again leaves them out.
    void AddPushes(bool withSprings = true);
    /// And so is what has changed with the way.
    void AddChanged();

private:
    const std::vector<VEQDynWrench>& FindAll();
    void TakeNodeForces();
    void TakeOut(const VEQDynForce& force, const VEQDynWrench& rest = {});

    VEQDynRRTree& tree_;
    const TreeEquations& equations_;
    TreeDynamics& dynamics_;
    MechanismIntegration::Actions actions_;  // `onLinks` is copied to it
    std::vector<VEQDynWrench> all_;          // work space
    std::vector<VEQDynWrench> pushes_, ofSprings_;
    std::vector<double> nodePushes_;              // along the modes
    std::vector<double> steadyForces_, ofJoint_;  // work space
};
