#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>
#include <vector>

#include "Model/Contacts/ContactForceLaw.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/MotionSettings.h"
#include "Numerics/LemkePivoting.h"
#include "Solvers/ImpulseBlock.h"
#include "Solvers/Impulses.h"

/// Impulses within bounds that bring rows to rest: those of motors, friction, end stops and contacts.
///
/// A row tells how fast something happens: g · y + speed, where y is what impulses have changed so far, and an impulse
/// p along the row changes y by p g (`ImpulseBlock`). Rows of drives are solved together, exactly; contacts are swept
/// over, their friction within a cone (`Impulses`).
class BoundedImpulses {
public:
    struct Row {
        Row() = default;
        /// What a relation asks in a step, of bodies that do not move yet.
        Row(const VEQDynConstraintRow& row, double h)
            : speed(row.bias),
              softness(row.softness / h),
              lower(h * row.GetLeastForce()),
              upper(h * row.GetMostForce()),
              way(-row.error) {}

        double speed = 0.0;     // without any impulse
        double softness = 0.0;  // speed with which the row gives way to an impulse of one
        double lower = 0.0;     // of the impulse
        double upper = 0.0;
        double impulse = 0.0;  // start and result
        double jump = 0.0;     // what of it comes at once, by `SolveJumps`
        double way = 0.0;      // to go in the step besides, without speed
        double gain = 0.0;     // of speed without any impulse, of those movers that go on with their mean speed

        // Set by `SetResponse`
        int firstBlock = 0, nbBlocks = 0;
        int place = 0;      // among the rows of the blocks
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

    /// Forgets all rows; y has at least this many coordinates.
    void Init(std::size_t nbCoordinates);
    /// Rows of drives come first, then those of the contacts. The reference holds until the next one is added.
    Row& AddDrive() { return rows_.emplace_back(); }
    /// Normal and tangents.
    void AddContact(const Row (&rows)[3], const Manner& manner);
    /// Of a contact whose rows have bounds of their own.
    void AddContactRows(const Row* rows, int nbRows);
    /// Tells what impulses of one along up to three rows do.
    void SetResponse(std::span<Row> rows, const std::vector<ImpulseBlock>& blocks);
    /// Of a single row: what it changes of the first coordinates.
    void SetResponse(Row& row, std::span<const double> values);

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
    /// Whether end stops had to give way to each other.
    bool HaveStopsJammed() const { return haveStopsJammed_; }
    std::vector<Row>& GetRows() { return rows_; }
    const std::vector<Row>& GetRows() const { return rows_; }
    /// Speed that an impulse of one along the row gives the row itself.
    double ComputeResponse(const Row& row) const { return Multiply(row, row); }
    /// The same for another row.
    double ComputeResponse(const Row& row, const Row& from) const { return Multiply(row, from); }
    /// Speed that all impulses together give a row.
    double MeasureChange(const Row& row) const { return MeasureSpeed(row) - row.speed - row.softness * row.impulse; }
    /// Adds what an impulse along the row does to the coordinates from this one on.
    void AddChange(const Row& row, double impulse, int first, std::span<double> y) const;
    /// Speed that an impulse of one gives a row that is to go a way with a force, both of them given. Springs
    /// take along what they can carry in that time; they are rows that give way without bounds.
    double ComputeResponseOnWay(const Row& row, double way, double force, double h);
    /// Finds the springs among the rows: those that give way and know no bounds.
    void GatherSprings();
    /// Finds what of y comes at once, as in a blow, for those that go with their mean speed: what a row brings to the
    /// speed that it asks for has it from the beginning of the step, and goes as far as it should. What pushes as hard
    /// as it can, or gives way like a spring, takes the whole step. False: there is nothing. Four coordinates stand in
    /// a block.
    bool SolveJumps(const std::vector<char>& blocksWithMeanSpeed);
    /// Finds the displacement in the step, in the coordinates of y, that takes the rows their ways. False: there is
    /// none.
    bool SolveWays(double h);
    const double* GetJump(int first) const { return jump_.data() + first; }
    const double* GetDisplacement(int first) const { return changes_.data() + first; }
    /// y, until `SolveWays`.
    const std::vector<double>& GetChanges() const { return changes_; }
    bool IsEmpty() const { return rows_.empty(); }

private:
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
    std::span<const ImpulseBlock> GetBlocks(const Row& row) const {
        return std::span(blocks_).subspan(row.firstBlock, row.nbBlocks);
    }
    void AddUpChanges();
    void Silence(Row& row);
    static bool IsJammed(const ContactResponse& response, double friction);
    ContactResponse MeasureResponse(const Row* rows) const;
    void FindLaw(Contact& contact);
    void HandOver(const Row& row, Impulses::Row& (Impulses::*add)());
    void HandOver(const Contact& contact);
    /// A row that is swept over without most of the others.
    struct LoneRow {
        Row* row;
        double speed, lower, upper;
        double impulse = 0.0;  // result
    };
    /// Null: all blocks count.
    void SweepAlone(const std::vector<char>* blocks, const MotionSettings::Exactness& wanted, std::vector<double>& y);
    void AddJumpingRow(Row& row, const std::vector<char>& blocksWithMeanSpeed);
    bool Sweep(const MotionSettings::Exactness& wanted);
    // ContactPivoting.cpp
    Outcome SolveAtOnce();
    bool Pivot(std::size_t nbDrives, bool withFriction);
    bool IsValid() const;
    bool DoContactsAddEnergy() const;
    double MeasureScale() const;

    bool RelieveStops();
    bool Contradict() const;

    std::vector<Row> rows_;
    std::vector<ImpulseBlock> blocks_;
    std::vector<Contact> contacts_;
    bool haveStopsJammed_ = false;
    std::size_t nbDrives_ = 0;
    std::vector<double> changes_;  // y
    std::vector<double> jump_;     // what of it comes at once
    std::vector<LoneRow> loneRows_;
    std::vector<Row*> stops_;             // that push
    std::vector<ImpulseBlock> response_;  // of a single row
    std::vector<double> matrix_, speeds_, lower_, upper_, impulses_;
    Impulses sweeps_;
    LemkePivoting pivoting_;
    std::vector<std::size_t> springs_;  // rows
    std::vector<double> springMatrix_, springFactor_, springResponses_;
};
