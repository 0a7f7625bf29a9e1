#pragma once

#include <span>
#include <vector>

/// Where the coordinates of a mechanism stand: runs of plain ones, each with the velocity of the same index in its run,
/// and quaternions (four positions) with three angular velocities in the axes of the body that turns.
struct CoordinateRun {
    int position, velocity;
    int count;  // of velocities
    bool isQuaternion;
    bool turns;         // its velocities are angular
    double unit = 1.0;  // in which its errors count: the size of the mechanism for lengths
};
using CoordinateLayout = std::vector<CoordinateRun>;

/// State of a mechanism in joint coordinates, a plain value.
class VEQDynRRDataForIntegrator {
public:
    double time = 0.0;
    std::vector<double> positions;
    std::vector<double> velocities;
    std::vector<double> accelerations;  // that led here
    const CoordinateLayout* layout = nullptr;

    /// Moves on for a time h with constant velocities. Those of a single joint are told with the number of the first.
    void Move(double h, std::span<const double> rates, int first = 0);
    /// Derivatives of the positions at some velocities, for schemes that take means of them.
    void ComputePositionRates(const std::vector<double>& motion, std::vector<double>& rates) const;
    /// The velocities that belong to such derivatives.
    void ComputeMotion(std::span<const double> rates, std::vector<double>& motion) const;
    void AddPositions(double h, const std::vector<double>& rates);
    /// Brings quaternions to unit length.
    void Normalize();
    void AddVelocities(double h, const std::vector<double>& accelerations);
    /// The fastest of these velocities, or accelerations, each in its unit.
    double FindFastest(const std::vector<double>& rates) const;
    /// The fastest of them that are angular.
    double FindFastestTurn(std::span<const double> rates, int first = 0) const;
    /// Largest angle that a coordinate turns by in a time h with the velocities here or there, whatever is faster.
    double MeasureTurn(double h, const VEQDynRRDataForIntegrator& there) const;
    bool IsAt(const VEQDynRRDataForIntegrator& other) const {
        return positions == other.positions && velocities == other.velocities;
    }
    /// All values are finite and not absurd.
    bool IsSound() const;

private:
    template <class Visit>
    void ForEachRun(int first, std::size_t nb, const Visit& visit) const;
};
