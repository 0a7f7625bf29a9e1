#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>
#include <vector>

#include "Model/Contacts/VEQDynCollision.h"
#include "Numerics/FrictionCones.h"
#include "Solvers/Impulses/Impulses.h"

/// Speed along the normal for an impulse of one there, and for the friction that comes with it so that nothing slides,
/// as far as its coefficient allows.
double ComputeAnswer(const ContactResponse& response, double friction);

/// Impulses on bodies that joints may hold: those of motors, friction, end stops and contacts.
///
/// Where joints leave little freedom, sweeps do not always do: friction may jam, and end stops hold a mechanism against
/// each other. Such impulses are found here, too, and the ways that the bodies go besides their speeds.
class BoundedImpulses : public Impulses {
public:
    /// How good the impulses are.
    enum Outcome {
        eSettled,
        eContradicting,  ///< motors, stops and friction have no solution; the stops hold
        eApproximate,    ///< contacts have one that would take too long to find
        eUnsolved,       ///< contacts have no solution with friction; these come as near as they can
    };

    /// How a contact moves along its normal and two tangents: without any impulse, and for impulses of one; these have
    /// to move it by so much at least.
    struct Touch {
        Four speed{}, leastAnswer{};
        ContactResponse response{};
        VEQTYV3Vector drift{};  // speed that comes besides because the bodies turn together
        Four bend{};            // of the speed: what joints add because they lead the bodies on along a bend
        bool isSpring = false;  // pushes by a force law, also where no push can part the bodies
        double kept = 1.0;      // share of a blow's speed that springs leave until the step ends
    };
    /// Forgets all, as `Impulses::Begin`.
    void Begin(std::size_t nbBlocks) {
        Impulses::Begin(nbBlocks);
        motion_ = fastest_ = fall_ = 0.0;
        blows_.ofContacts.clear();
        joined_.clear();
        bends_.clear();
    }
    /// The same bodies have a row that moves so fast, but takes no part.
    void NoteSpeed(double speed) { fastest_ = std::max(fastest_, std::abs(speed)); }
    /// Adds a contact with friction; what it does has been written.
    void AddContact(const VEQDynCollision& contact, const Touch& touch, double h,
                    const VEQDynCollision::Pressure& pressure);
    /// The same with another law for the normal, and without what it has done before.
    void AddContact(const Touch& touch, double friction, const ContactNormalLaw& normal);
    /// Of a single row that is added next: what it does to the first coordinates.
    void AddBlocksOf(std::span<const double> values);

    /// Speed that an impulse of one along a drive gives another one.
    double ComputeResponse(const Row& row, const Row& from) const { return ComputeResponse(row.run, from.run); }
    /// Whether impulses along two drives do the same, but for their size.
    bool AreAlong(const Row& a, const Row& b) const;
    /// Speed that an impulse of one gives a drive that is to go a way with a force, both of them given. Springs take
    /// along what they can carry in that time; they are drives that pull to both sides.
    double ComputeResponseOnWay(const Row& row, double way, double force, double h);
    /// Finds the springs among the drives.
    void GatherSprings();
    /// Adds what an impulse along the row does to the coordinates from this one on.
    void AddChange(const Row& row, double impulse, int first, std::span<double> y) const;

    /// Contacts that have jammed cost multiplications, of which so many are left.
    Outcome Solve(const MotionSettings::Exactness& wanted, double& jamWorkLeft);
    Outcome Solve(const MotionSettings::Exactness& wanted = {0.01, 100}) {
        double any = HUGE_VAL;
        return Solve(wanted, any);
    }
    /// The same, and rebounds add no energy. Nor do contacts add more than that by holding bodies apart which joints
    /// lead together, or than a small share of what they could take.
    Outcome SolveWithoutGain(const MotionSettings::Exactness& wanted, double& jamWorkLeft, double mostOnBends);
    /// Finds what all others do while some contacts do nothing, until that changes speeds by less than the given one.
    /// Only the changes tell it, until the next solution.
    void LookAtOthers(std::span<const std::size_t> contacts, double still);
    /// What has come at once, before brakes have done anything.
    struct Blows {
        std::vector<Four> ofContacts;  // empty: there are no blows, or no brakes
        std::vector<double> ofDrives;
    };
    const Blows& GetBlows() const { return blows_; }
    /// False: there are no brakes, or too heavy ones to feel the blows that there are.
    bool AreBlowsKnown() const { return areBlowsKnown_; }
    /// Of a contact that has thrown its bodies back so; else null.
    const Four* GetRebound(std::size_t contact) const {
        return !blows_.ofContacts.empty() && haveRebounded_[contact] ? &blows_.ofContacts[contact] : nullptr;
    }
    /// A motor or the friction of a joint, which takes its time. No force is strong enough for a blow.
    static bool TakesTime(const Row& drive) {
        const bool mayBrake = drive.role == Row::Role::eDrives || drive.role == Row::Role::eRubs;
        return mayBrake && drive.softness == 0.0 && drive.lower < drive.upper &&
               std::isfinite(drive.upper - drive.lower);
    }
    /// Speed that weight makes in the step of the contacts.
    double GetFall() const { return fall_; }
    /// Whether sweeps were not enough for the last solution.
    bool HasJammed() const { return hasJammed_; }
    /// By how much another sweep would change the speeds of a contact, at most.
    double MeasureUnrest() const;
    /// How far a row is from the speed that it asks for.
    double MeasureRest(const Row& row) const { return MeasureSpeed(row) + row.softness * row.impulse; }

    /// Finds the displacement in the step, in the coordinates of y, that takes the rows their ways, and bodies out of
    /// each other. It comes from a row for each drive, then one for each contact. Null: nobody is farther from his
    /// place than that.
    const Impulses* SolveWays(double h, double closed = 0.0);
    /// Speed with which a contact's normal gives way to an impulse of one, where it has no lever.
    double GetSoftness(const Contact& contact) const;

private:
    /// Share of the speeds by which a solution may be wrong.
    static constexpr double negligible = 1e-3;

    ContactResponse Secure(const Touch& touch);
    /// Contacts of two bodies that meet at a joint, from one to another.
    struct JoinedPair {
        const VEQDynCollidable *a, *b;
        std::size_t first, end;
    };
    void AskWhatJointsAllow(const JoinedPair& pair);
    Outcome FindImpulses(const MotionSettings::Exactness& wanted, double& jamWorkLeft);
    double ComputeResponse(const Run& run, const Run& from) const;
    double ComputeResponseWithSprings(const Row& row, double yielding);
    bool Contradict() const;
    void FindBlows(const MotionSettings::Exactness& wanted, double& jamWorkLeft);
    bool IsBlow(const Contact& contact) const;
    double MeasureMostOfBlows() const;
    void LeaveOutRebounds(double side);
    /// Such a contact keeps its impulses.
    static void Fix(ContactImpulseLaw& law) {
        law.driveMass = law.normalMass = law.tangentMass = law.tangentMasses[0] = law.tangentMasses[1] = 0.0;
    }
    double MeasureWorkOnBends() const;
    double MeasureEnergyAlongContacts() const;
    double MeasureScale() const;

    // SharedLoads.cpp
    struct Share {
        Contact* contact;
        double scale;   // of its impulses, so that their squares tell the energy that they store
        double wanted;  // by the contact alone, at the speed that it has
        double impulse = 0.0, seen = 0.0, course = 0.0;
    };
    static constexpr double slightShare = 0.01;  // of the largest impulse
    static bool Slides(const Contact& contact);
    bool ShareLoads();
    bool ShareJam(const MotionSettings::Exactness& wanted);
    bool GatherShares();
    bool FindShares();
    void AddUpCourses(std::vector<Four>& y) const;
    double LookAt(const std::vector<Four>& y);
    bool TakeShares();

    // JammedContacts.cpp
    struct Unknown {
        Run run;
        int direction;
        Row* drive;  // or
        Contact* contact = nullptr;
    };
    double GetCalm() const;
    Outcome SolveAtOnce(const MotionSettings::Exactness& wanted, double& workLeft);
    void LetGo();
    void SolveWithBoundedFriction(const MotionSettings::Exactness& wanted);
    double MeasureUnrest(const Contact& contact) const;
    bool FindJam();
    void SweepOn(MotionSettings::Exactness wanted, double& workLeft);
    void SweepBesideJam(const MotionSettings::Exactness& wanted);
    bool SolveJam(double& workLeft);
    void GatherUnknowns();
    void FillProblem();
    bool IsValid() const;
    bool DoContactsAddEnergy() const;

    double motion_ = 0.0;  // at which bodies that touch have passed each other, and what they gain by falling in a step
    double fastest_ = 0.0;  // of the rows that take no part
    double fall_ = 0.0;     // speed that weight makes in the step
    bool hasJammed_ = false;
    Blows blows_;
    bool areBlowsKnown_ = false;
    std::vector<char> haveRebounded_;  // by contact
    std::vector<Four> bends_;          // by contact: the part of its speed that comes of them
    Impulses ways_;
    std::vector<JoinedPair> joined_;
    std::vector<Contact*> pushing_;
    std::vector<Share> sharing_;
    std::vector<Four> left_, change_;  // of y, while shares are sought
    std::vector<double> joinedMatrix_, joinedSpeeds_, joinedSoftnesses_;
    std::vector<ImpulseBlock> response_;  // of a single row
    std::vector<std::size_t> springs_;    // drives
    std::vector<double> springMatrix_, springFactor_, springResponses_;
    std::vector<char> jammed_, jammedDrives_;  // by contact, by drive
    std::vector<Unknown> unknowns_;
    std::vector<FrictionCones::Contact> withFriction_;
    std::vector<FrictionCones::Yielding> yielding_;
    std::vector<double> matrix_, speeds_, lower_, upper_, solution_;
    FrictionCones cones_;
};
