#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <functional>
#include <vector>

#include "Frame/VEQDynPublicRef.h"

class MotionOwner;
class VEQDynJoint;
class VEQDynMSSimuIsland;
class VEQDynRRTree;
class VEQDynSpringBase;
struct MotionSettings;
struct TreeParts;

/// Who takes mechanisms in joint coordinates through a step.
enum class StepTaker {
    /// Their equations, by an integrator. What has bounds, such as contacts, is found once a step and pushes throughout
    /// it (`BoundedForces`).
    eFreeMotion,
    /// The default mode: contacts push while the joints close (`MechanismSimulator`).
    eImpulses,
    /// Their equations, to a tolerance, with all that acts where it happens (`MechanismIntegration`).
    eFollowed,
    eNobody
};

/// Decides who takes mechanisms in joint coordinates through a step, and by which method. That is asked twice: at first
/// for each mechanism, because its springs are solved by whoever takes it (`IsElastic`), and then for each island.
class StepChoice {
public:
    using Trees = std::vector<VEQDynRRTree*>;

    explicit StepChoice(const MotionOwner& solver);

    // Islands

    StepTaker Choose(const VEQDynMSSimuIsland& island, const Trees& trees) const;
    /// Who tries it from the same beginning once that one has got nowhere.
    StepTaker ChooseAfter(StepTaker failed, const VEQDynMSSimuIsland& island, const Trees& trees) const;

    // Mechanisms

    /// What acts between bodies in a step of length h.
    struct Surroundings {
        double h;
        const std::vector<VEQDynJoint*>& joints;
        const std::vector<VEQDynPublicRef<VEQDynSpringBase>>& springs;
        std::function<bool(const VEQDynRRTree& tree)> hasContacts;
    };
    /// Before anything else is asked of a mechanism in a step.
    void BeginStep(VEQDynRRTree& tree, double h) const;
    /// Whether a spring of a mechanism is solved with its joints in the step. If not, the equations hold it, or it
    /// pushes as a plain force. The change is what `MeasureLiveliness` tells; 0: too little to matter.
    bool IsElastic(const VEQDynSpringBase& spring, double change, VEQDynRRTree& tree,
                   const Surroundings& surroundings) const;
    /// Once all springs have been asked: those of one mechanism that the equations do not follow belong together.
    static void TieSprings(const VEQDynRRTree& tree);
    /// For an island whose springs the equations have been to follow, until its bodies were left to the default mode.
    static void TieSprings(VEQDynMSSimuIsland& island, const Trees& trees, double h);
    /// Whether equations can hold the beams of a mechanism.
    bool CanFollowBeams(const TreeParts& parts, double h) const;
    /// Whether the default mode knows all joints and loads of a mechanism, and so could take its steps.
    static bool IsPlain(const VEQDynRRTree& tree);
    /// How long a step may be at most that shows how the beams of a mechanism bend slowly.
    static double GetLongestStepOfBeams();

    // Methods

    /// By which bodies and mechanisms move on their own.
    TYVDynIntegratorType GetMethod() const;
    /// By which the equations go on where forces may act that are constant in a step.
    TYVDynIntegratorType GetMethodOfSteps(bool areAlone) const;
    /// That stands for it where mechanisms move. Euler's methods, of which the symplectic one is the default for
    /// everything that moves, would feed energy to them.
    static TYVDynIntegratorType GetMethodOfMechanisms(TYVDynIntegratorType type);
    /// Whether loads may change within the step in a way that only a method notices which divides it by itself.
    static bool ChangesAtOnce(const TreeParts& parts, TYVDynIntegratorType type);
    /// Whether such a method would have to divide the step for the springs in the equations (`StiffSteps`).
    static bool IsStiff(const TreeParts& parts, double h, bool isOnlyWay);

private:
    /// To a tolerance.
    bool FollowsMotion() const;
    bool Follows(const VEQDynRRTree& tree) const;
    bool Follows(const Trees& trees) const;

    bool CanFollow(const VEQDynMSSimuIsland& island, const Trees& trees) const;
    bool IsBetterByImpulses(const VEQDynMSSimuIsland& island, const Trees& trees) const;
    bool IsAlone(VEQDynRRTree& tree, const Surroundings& surroundings) const;

    const MotionOwner& solver_;
    const MotionSettings& settings_;
};
