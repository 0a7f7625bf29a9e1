#pragma once

#include "Joint/DofLaws.h"
#include "Model/VEQDynWrench.h"

/// Friction that goes by what a joint carries: a coefficient over the speed, times the load on its sliding surfaces.
/// Below the low speed it grows in proportion to the speed, so that a joint creeps under any load.
///
/// The loads are those that B puts on A, at frame A and in its axes, of the step before.
struct ReactionFriction {
    /// Load on the surfaces: a force on a slide, a torque on a turn.
    using Load = double (*)(const VEQDynWrench& reaction, const double (&sizes)[3]);

    VEQDynDofKind kind;  // of the motion along or about frame A's x axis
    FrictionLaw law;
    Load load;
    double sizes[3];             // lengths; what they mean is up to the load
    bool isForAllTurns = false;  // that of a ball

    void ConvertUnits(const UnitChange& units);

    // A bearing of two rings at the ends of a length {length, radius, arm of the axial load}.
    static double ComputeBearingForce(const VEQDynWrench& reaction, const double (&sizes)[3]);
    static double ComputeBearingTorque(const VEQDynWrench& reaction, const double (&sizes)[3]);
    /// Guide {length, width}.
    static double ComputeGuideForce(const VEQDynWrench& reaction, const double (&sizes)[3]);
    /// Ball {radius}.
    static double ComputeBallTorque(const VEQDynWrench& reaction, const double (&sizes)[3]);
    /// Thread in such a bearing {length, radius, way for one radian}.
    static double ComputeThreadTorque(const VEQDynWrench& reaction, const double (&sizes)[3]);
};
