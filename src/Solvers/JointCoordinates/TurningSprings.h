#pragma once

#include <vector>

#include "Model/VEQDynWrench.h"

class TreeDynamics;
class VEQDynElasticJoint;

/// Stiff springs within a mechanism whose loads are found for a whole step, row by row. They turn with the bodies that
/// they stand between: a load that kept its direction would drive whatever whirls on a spring.
class TurningSprings {
public:
    explicit TurningSprings(const TreeDynamics& dynamics) : dynamics_(dynamics) {}

    void Clear() { rows_.clear(); }
    bool IsEmpty() const { return rows_.empty(); }
    /// A row as it stands at the beginning of the step. Gives its number.
    int Add(const VEQDynElasticJoint& joint, const double* jacobian);
    /// The load along the row, throughout the step.
    void SetPull(int row, double pull) { rows_[row].pull = pull; }
    /// Adds the loads on the links as the dynamics have them now: about their centres of mass, in world axes.
    void AddLoads(std::vector<VEQDynWrench>& loads) const;
    /// Notes how fast the rows move there, at the end of the step.
    void MeasureEndSpeeds();
    double GetEndSpeed(int row) const { return rows_[row].endSpeed; }

private:
    struct Row {
        int a, b;             // links
        VEQTYV3Point pointA;  // where the spring holds on, in the frame of that link
        VEQTYV3Point pointB;  // likewise
        VEQDynWrench onB;     // there, for a pull of one; in the axes of link A
        VEQTYV3Vector line;   // between the points, likewise; zero: the spring keeps to body A
        double pull = 0.0;
        double endSpeed = 0.0;
    };
    struct PlacedRow {
        VEQTYV3Point point;
        VEQDynWrench onB;
        double speed;
    };
    struct Carrier;
    Carrier GetCarrier(int link) const;
    PlacedRow Place(const Row& row) const;

    const TreeDynamics& dynamics_;
    std::vector<Row> rows_;
};
