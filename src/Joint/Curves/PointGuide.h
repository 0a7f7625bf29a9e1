#pragma once

#include "Support/VEQTYV3x3Matrix.h"

class VEQDynJoint;

/// A curve or a surface that a body carries and that holds a point, as equations for where the point is. Everything is
/// written in the body's frame.
///
/// A guide remembers the place that it has found last and looks for the next one from there.
class PointGuide {
public:
    static constexpr int maxConditions = 2;

    /// How many numbers have to be 0 for the point to be on it.
    virtual int GetNbConditions() const = 0;
    /// These numbers, and after them the parameters of the place.
    virtual VEQTYV3Vector ComputeErrors(const VEQTYV3Point& point) const = 0;
    /// Their derivatives by the point's coordinates, one row each.
    virtual VEQTYV3x3Matrix ComputeSlopes(const VEQTYV3Point& point) const = 0;
    /// The rate of the slopes while the point moves with a velocity.
    virtual VEQTYV3x3Matrix ComputeSlopeRates(const VEQTYV3Point& point, const VEQTYV3Vector& velocity) const = 0;
    /// Another number where these conditions stand for other components than before.
    virtual int GetComponents() const { return 0; }
    /// The next point may be far from the last one, or that one meant nothing: looks at all places for the nearest.
    void LookAround() const { looksAround_ = true; }
    /// Where parameters only tell how they change, they count on from where the bodies are.
    virtual void CountFromBodies() const {}
    /// Another number after each change of the guide.
    int GetVersion() const { return version_; }
    void IncrementVersion() { ++version_; }

protected:
    ~PointGuide() = default;

    mutable bool looksAround_ = false;

private:
    int version_ = 0;
};

/// Lets a joint's solver know that the joint may hold its bodies from now on, or no longer.
void ReportNewGuide(const VEQDynJoint& joint);
