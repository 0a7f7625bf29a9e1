#pragma once

#include <vector>

#include "Solvers/JointCoordinates/Movers.h"

/// What changes speeds at once instead of pushing throughout a step.
class Blows : public Movers {
public:
    /// Lets bodies that have just met part again: velocities change at once. They rebound when they have met at more
    /// than the given speed. Contacts report the blow as a force that lasts for a time h.
    void Rebound(const VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double leastSpeed, double h);

protected:
    ~Blows() = default;

    /// Once mechanisms have begun a step, takes back what has pushed them too long in the last one. Who meets the
    /// ground within a step goes on for a while as if nothing were there, and what has carried him till then pushes on:
    /// so a table that rocks would get energy from each leg that comes down. Whoever still carries him gives it again.
    void TakeBackPushes(const VEQDynMSSimuIsland& island);
    /// Finds what comes at once, as in a blow, to those that go with their mean speed: what a row brings to the speed
    /// that it asks for has it from the beginning of the step, and goes as far as it should; springs to the share to
    /// which they are too stiff for the step. What pushes as hard as it can takes the whole step. So does the rest of
    /// each impulse, within the bounds that hold for all of it.
    void SolveBlows(double h);
    /// How that changes a mover; null: not at all.
    const double* GetBlow(const Mover& mover) const {
        return hasBlows_ ? blows_.GetChanges(mover.firstCoordinate) : nullptr;
    }
    /// The same for the speed along a row.
    double MeasureBlow(const Impulses::Run& run) const;
    /// How far a brake lets its joint go on that it stops within the step.
    double GetWayOn(const Acting& acting) const { return waysOn_[&acting - acting_.data()]; }

private:
    /// What a row may have at once of the impulse that has been found for it.
    struct AtOnce {
        double gain;  // of speed, that comes throughout the step
        double softness, least, most;
    };

    VEQTYV3Vector GetStartVelocity(const VEQDynCollision& contact, int side) const;
    void LetBrakesTakeTime(double h);
    void AskDrive(Acting& acting, const Impulses::Row& found);
    void AskContact(Touching& touching, const Impulses::Contact& found, const Four* rebound);
    void Ask(Impulses::Row& row, const AtOnce& wanted, double& blow);
    bool HasStopped(const Impulses::Contact& contact) const;
    void AddStops(VEQDynJoint& joint);
    void AddBlow(VEQDynCollision& contact, double leastSpeed);

    Impulses blows_;
    std::vector<std::size_t> asked_;    // of the rows of joints, those that take part
    std::vector<double> waysOn_;        // of brakes, by row of a joint
    std::vector<double*> blowsOfRows_;  // where the rows that take part keep it
    std::vector<char> haveMeanSpeed_;   // by block of coordinates
    bool hasBlows_ = false;
    std::vector<VEQDynCollision*> justMet_;  // in the last step
    std::vector<double> timesInTouch_;       // since then, by mover
};
