#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>
#include <vector>

#include "Model/Contacts/ContactForceLaw.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Numerics/LemkePivoting.h"
#include "Solvers/Impulses.h"
#include "Solvers/MotionSettings.h"

/// Impulses within bounds that bring rows to rest: those of motors, friction, end stops and contacts.
///
/// A row tells how fast something happens: g · y + speed, where y is what impulses have changed so far. The coordinates
/// of y are chosen such that an impulse p along a row changes them by p g. Rows of drives are solved together, exactly;
/// contacts are swept over, their friction within a cone.
class BoundedImpulses {
public:
    struct Row {
        double speed = 0.0;     // without any impulse
        double softness = 0.0;  // speed with which the row gives way to an impulse of one
        double lower = 0.0;     // of the impulse
        double upper = 0.0;
        double impulse = 0.0;  // start and result
        double jump = 0.0;     // what of it comes at once, by `SolveJumps`
        double way = 0.0;      // to go in the step besides, without speed
        double gain = 0.0;     // of speed without any impulse, of those parts that go on with their mean speed

        // Set by `AddPart`
        int firstPart = 0, nbParts = 0;
        double mass = 0.0;  // 1 / (response along the row itself + softness); 0: nothing can move it

        bool IsSpring() const { return softness > 0.0 && upper == HUGE_VAL && lower == -HUGE_VAL; }
    };

    /// How a contact answers.
    struct Manner {
        double friction;
        ContactNormalLaw normal;     // for the first row
        bool isSpring = false;       // the first row pushes throughout the step, not at once
        GrowingFriction creeping{};  // takes the place of the friction where that grows with the speed
    };

    /// Forgets all rows; y has this many coordinates.
    void Init(int nbCoordinates);
    /// Rows of drives come first, then those of the contacts. The reference holds until the next one is added.
    Row& AddDrive() { return rows_.emplace_back(); }
    /// Normal and tangents.
    void AddContact(const Row (&rows)[3], const Manner& manner);
    /// Of a contact whose rows have bounds of their own.
    void AddContactRows(const Row* rows, int nbRows);
    /// Gives the row its values from some coordinate on, part by part. What moves there goes the way of a step with the
    /// speed at its end, or with the mean speed.
    void AddPart(Row& row, int first, int size, const double* g, bool hasMeanSpeed = false);
    /// Adds values that follow those of the last part.
    void ExtendPart(int size, const double* g);

    /// How good the impulses are. What is left out acts no more.
    enum Outcome {
        eSettled,
        eContradicting,        ///< motors, stops and friction have no solution; the stops hold
        eApproximate,          ///< too many contacts to solve for them at once
        eWithoutFriction,      ///< contacts have no solution with friction
        eInvalidWithFriction,  ///< nor is the one that was found any good
        eWithoutDrives,        ///< contacts have no solution with what drives the bodies
        eNothing,              ///< nor without: the impulses are those that came nearest
    };
    Outcome Solve(const MotionSettings::Exactness& wanted = {0.01, 100});
    std::vector<Row>& GetRows() { return rows_; }
    const std::vector<Row>& GetRows() const { return rows_; }
    /// Speed that an impulse of one along the row gives the row itself.
    double ComputeResponse(const Row& row) const { return Multiply(row, row); }
    /// The same for another row.
    double ComputeResponse(const Row& row, const Row& from) const { return Multiply(row, from); }
    /// Speed that all impulses together give a row.
    double MeasureChange(const Row& row) const { return MeasureSpeed(row) - row.speed - row.softness * row.impulse; }
    /// Adds what an impulse along the row does to the coordinates from this one on.
    void AddChange(const Row& row, double impulse, int first, std::vector<double>& y) const;
    /// Speed that an impulse of one gives a row that is to go a way with a force, both of them given. Springs
    /// take along what they can carry in that time; they are rows that give way without bounds.
    double ComputeResponseOnWay(const Row& row, double way, double force, double h);
    /// Finds the springs among the rows: those that give way and know no bounds.
    void GatherSprings();
    /// Finds what of y comes at once, as in a blow, for those that go with their mean speed: what a row brings to the
    /// speed that it asks for has it from the beginning of the step, and goes as far as it should. What pushes as hard
    /// as it can, or gives way like a spring, takes the whole step. False: there is nothing.
    bool SolveJumps();
    /// Finds the displacement in the step, in the coordinates of y, that takes the rows their ways. False: there is
    /// none.
    bool SolveWays(double h);
    const double* GetJump(int first) const { return jump_.data() + first; }
    const double* GetDisplacement(int first) const { return changes_.data() + first; }
    /// y, until `SolveWays`.
    const std::vector<double>& GetChanges() const { return changes_; }
    bool IsEmpty() const { return rows_.empty(); }

private:
    struct Part {
        int first = 0;
        int size = 0;
        std::size_t values = 0;
        bool hasMeanSpeed = false;
    };
    std::span<const Part> GetParts(const Row& row) const {
        return std::span(parts_).subspan(static_cast<std::size_t>(row.firstPart),
                                         static_cast<std::size_t>(row.nbParts));
    }

    struct Contact {
        std::size_t normal;
        int nbRows;
        bool hasCone;  // else each row has bounds of its own
        Manner manner{};
        ContactImpulseLaw law{};
    };

    double Multiply(const Row& a, const Row& b) const;
    double ComputeResponseWithSprings(const Row& row, double yielding);
    double MeasureSpeed(const Row& row) const;
    /// A row that comes to its speed at once, as far as its parts go with their mean speed.
    struct JumpingRow {
        Row* row;
        double gain;  // of speed in the step
        double response;
    };
    void AddJumpingRow(Row& row);
    double MeasureJump(const Row& row, const std::vector<double>& y) const;
    void Push(Row& row, double impulse);
    void Silence(Row& row);
    static bool IsJammed(const ContactResponse& response, double friction);
    ContactResponse MeasureResponse(const Row* rows) const;
    void FindLaw(Contact& contact);
    void Relax(Row& row);
    void AddBlocks(const Row* rows, int nbRows);
    bool Sweep(const MotionSettings::Exactness& wanted);
    // ContactPivoting.cpp
    Outcome SolveAtOnce();
    bool Pivot(std::size_t nbDrives, bool withFriction);
    bool IsValid() const;
    bool DoContactsAddEnergy() const;
    double MeasureScale() const;

    bool Contradict() const;

    std::vector<Row> rows_;
    std::vector<Part> parts_;
    std::vector<Contact> contacts_;
    std::size_t nbDrives_ = 0;
    std::vector<double> values_;
    std::vector<double> changes_;  // y
    std::vector<double> jump_;     // what of it comes at once
    std::vector<JumpingRow> jumpingRows_;
    std::vector<double> matrix_, speeds_, lower_, upper_, impulses_;
    Impulses sweeps_;
    LemkePivoting pivoting_;
    std::vector<std::size_t> springs_;  // rows
    std::vector<double> springMatrix_, springFactor_, springResponses_;
};
