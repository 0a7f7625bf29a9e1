#pragma once

#include <cstddef>
#include <vector>

#include "Joint/VEQDynJoint.h"
#include "Numerics/LemkePivoting.h"
#include "Solvers/JointSystem.h"

class VEQDynMSSimuIsland;

/// Moves the bodies of an island with joints by one step.
///
/// The rows of joints that hold without bounds are solved directly (`JointSystem`). What has bounds, such as a motor,
/// an end stop or a contact, sees the mechanism through them: its response is what its impulse makes of all bodies that
/// joints tie to it, so that a motor turns a whole arm as if it were one body.
///
/// The joints still hold at the end of the step. The impulses for that act where the bodies stood at its beginning, and
/// so they belong to the velocities as well (the SHAKE method: Ryckaert, Ciccotti, Berendsen, 1977): however fast a
/// chain swings, it neither gains energy nor loses any. Gaps from elsewhere, such as those that a host leaves, close
/// without speed.
///
/// Velocities are measured so that every body has unit mass and inertia: w = M^½ Δv is what impulses change, and the
/// rows are G = J M^-½.
class MechanismSimulator {
public:
    void Advance(VEQDynMSSimuIsland& island, double h);

private:
    using Values = std::vector<double>;
    static constexpr int width = 6;  // values of a body

    struct Body {
        VEQDynPhysical* body;
        VEQDynTwist velocity;  // with the forces of the step, before any impulse
        double rootInverseMass = 0.0;
        VEQTYV3x3Matrix toPrincipalAxes{0.0};  // and times the root of the inverse moments

        /// Reads the masses, as the body stands now.
        void MeasureInertia();
    };
    /// Bodies that joints tie together, and these joints; both stand side by side.
    struct Mechanism {
        int firstBody, endBody;
        int firstJoint, endJoint;
    };
    struct Link {
        VEQDynJoint* joint;
        int a, b;              // places of the bodies; −1: does not move
        std::size_t firstRow;  // all its rows, as the joint wrote them
        int nbRows;
        int firstHard, nbHard;  // those without bounds, in `hard...`
    };
    /// Row with bounds.
    struct Bounded {
        double row[12];  // G
        int a, b;
        double bias, softness;
        double lower, upper;  // of the impulse
        double error;         // way by which it is beyond an end stop, or a body in another
        double impulse = 0.0;
        double mass = 0.0;  // 1 / (response along the row itself + softness)
        struct Range {
            int firstBody, endBody;
            std::size_t values;  // in `responses_`
        } ranges[2];             // the second one is empty when both bodies are in one mechanism
    };
    /// Contact with its normal and two tangents, which stand side by side among the bounded rows.
    struct Contact {
        VEQDynCollision* collision;
        std::size_t normal;
        int nbRows;
        double friction;
    };

    void GatherBodies(VEQDynMSSimuIsland& island, double h);
    void AddJoints(VEQDynMSSimuIsland& island, double h);
    void AddContacts(VEQDynMSSimuIsland& island, double h);
    void MeasureRow(const double* jacobian, int a, int b, double* row) const;
    /// Bias of a row plus what the free velocities make of it.
    double MeasureBias(const VEQDynConstraintRow& row, int a, int b) const;
    int GetPlace(const VEQDynCollidable* collidable) const;
    const Mechanism& GetMechanism(int body) const {
        return mechanisms_[static_cast<std::size_t>(mechanismOf_[static_cast<std::size_t>(body)])];
    }

    void BuildResponse(Bounded& row);
    void SolveHardRows(int firstJoint, int endJoint, double* impulses, Values& changes);
    void SolveDrives();
    void SolveContacts();
    bool SolveContact(const Contact& contact);
    double MeasureSpeed(const Bounded& row) const;
    void Push(Bounded& row, double change);

    void MoveBodies(double h);
    void HoldJoints(double h);
    void LeaveStops(double h);
    void Displace(double h);
    double MeasureErrors(bool renewRows);
    void TakeBackErrors(double speedShare, double h);
    VEQDynTwist ToTwist(std::size_t body, const Values& changes) const;
    void StoreReactions(double h);

    std::vector<Body> bodies_;
    std::vector<int> mechanismOf_;  // by body
    std::vector<Mechanism> mechanisms_;
    std::vector<Link> links_;
    std::vector<VEQDynConstraintRow> rows_;
    std::vector<JointSystem::Joint> joints_;
    JointSystem system_;
    Values changes_, displacements_;  // w, and likewise for the places
    Values hardRows_, hardBias_, hardSoftness_, hardImpulses_;
    Values formerErrors_, errors_, wayImpulses_, unknowns_;
    std::vector<Bounded> bounded_;  // those of the joints, then those of the contacts
    std::size_t nbDrives_ = 0;
    std::vector<Contact> contacts_;
    Values responses_, response_;
    Values matrix_, speeds_, lower_, upper_, drives_;
    LemkePivoting pivoting_;
};
