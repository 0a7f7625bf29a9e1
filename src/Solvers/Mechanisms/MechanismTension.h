#pragma once

#include <array>
#include <functional>
#include <span>
#include <vector>

#include "Solvers/Mechanisms/MechanismBody.h"
#include "Solvers/Mechanisms/Tension.h"

class VEQDynJoint;

/// Joints push the bodies of a step where these stand. Where the loads of the joints let a mechanism swing at a
/// frequency ω with (h ω)² > 4, that explodes: there the bodies turn as if they were heavier (`Tension.h`).
class MechanismTension {
public:
    /// What a joint or a contact does to bodies A and B in the step, given by their numbers; −1: it does not move.
    struct Pull {
        const VEQDynJoint* joint;  // null: a contact
        int a, b;
        std::array<VEQTYV3Vector, 2> impulses;
        std::array<VEQTYV3Vector, 2> arms = {};  // of a contact, from the centres of mass
    };
    /// Takes from the ways of the bodies what their joints do not allow: six numbers a body, as impulses change them.
    using Hold = std::function<void(const Mechanism&, std::vector<double>& ways)>;

    /// Once the impulses of a step have been found. The pulls stand side by side as the joints of the mechanisms, and
    /// those of contacts behind them. True:
    /// the bodies have become heavier or lighter to turn, and the impulses have to be found anew. Steady steps keep
    /// their length.
    bool Follow(std::span<MechanismBody> bodies, std::span<const Mechanism> mechanisms, std::span<const Pull> pulls,
                const Hold& hold, double h, bool isSteady);
    /// What closes the joints of a loop holds its bodies against turns, too. Otherwise the light links of a rope would
    /// fold, again and again, where a heavy load has to be lifted.
    static void Tighten(std::span<MechanismBody> bodies, std::span<const Pull> pulls);
    /// Lets the bodies know for their next step.
    void Store() const;

private:
    struct Body {
        MechanismBody& moved;
        VEQDynPhysical::Tautness tautness;
        VEQTYV3Vector turn = {}, ofRope = {};  // angular velocity where it stands; how much of it all beside it have
        VEQTYV3Vector freeTurn = {};           // angular velocity before that was known
        VEQTYV3x3Matrix tension{0.0};  // that joints add to its moments: in its principal axes, as a share of them
        BodiesBeside beside = {};
        double squareOfForces = 0.0;  // sum, likewise of the arms along the principal axes
        VEQTYV3Vector squaresOfArms = {};

        void AddPull(const VEQTYV3Vector& force, const VEQTYV3Vector& arm);
        double BoundTension() const;
        VEQTYV3Vector Measure(const VEQTYV3Vector& angular) const;
        void FitTension(double h);
        void FindTurn(double fastest);
        void Stiffen();
        void Soften();
    };

    static bool MayBeTooFast(const Body& body);
    bool HaveGrown(std::span<const Mechanism> mechanisms, std::span<const Pull> pulls) const;
    static double SumPulls(const Mechanism& mechanism, std::span<const Pull> pulls);
    bool MayBeTaut(std::span<const Pull> pulls, double h);
    static void SumTensions(std::vector<Body>& bodies, std::span<const Pull> pulls, double h);
    template <class GetTurn>
    void LookBeside(std::span<const Pull> pulls, GetTurn getTurn);
    double MeasureStiffness(const Mechanism& mechanism, const Hold& hold);

    std::vector<Body> bodies_;
    std::vector<double> pulls_;  // of taut mechanisms, when they were found to be; infinite: the others
    std::vector<double> ways_;   // work space
};
