#pragma once

#include <vector>

#include "Joint/Curves/SkinFollower.h"
#include "Joint/JointFreedom.h"

class CurveFollower;
class PointGuide;

/// Numbers that an elementary motion takes in joint coordinates: positions and velocities.
inline int GetNbPositions(JointStep step) {
    return step == JointStep::eTurnFreely ? 4 : step == JointStep::eOffSkin ? 2 : 1;  // a quaternion has 4
}
inline int GetNbVelocities(JointStep step) {
    return step == JointStep::eTurnFreely ? 3 : step == JointStep::eOffSkin ? 2 : 1;
}

/// Something that a joint holds, as a function of frame B's placement in frame A that is 0.
struct JointCondition {
    enum Type : char {
        ePoint,   // coordinate `a` of frame B's origin
        eAcross,  // cosine between axis `a` of frame A and axis `b` of frame B
        eTwist,   // entry (`a`, `b`) of frame B's rotation less the opposite one: no turn about the third axis besides
                  // the shortest one that bends it
        eGuided,  // error `a` of frame A's origin on a guide that body B carries, of version `b`
    };
    Type type;
    int a;
    int b = 0;
    const PointGuide* guide = nullptr;
};

/// What a joint allows and holds in joint coordinates.
struct JointKind {
    explicit JointKind(const JointFreedom& freedom);

    std::vector<JointStep> steps;            // that lead from frame A to frame B
    std::vector<int> dofs;                   // of the joint, one for each velocity of the steps
    std::vector<JointCondition> conditions;  // for a joint that closes a loop
    bool onlyCloses = false;                 // has no coordinates of its own: the conditions alone hold its bodies
    struct Curve {
        Curve(const CurveFollower& ofCurve, const VEQTYVTransformation& ofJoint);

        const CurveFollower* follower;
        int version;
        VEQTYVTransformation frame;  // of the joint on the body that carries the curve
    };
    std::vector<Curve> curves;  // of the steps that have one
    struct Skin {
        const SkinFollower* follower = nullptr;
        int version = 0;
        VEQTYVTransformation frame;
        TangentPlane plane;
    };
    Skin skin;

    /// Leaves it to the conditions to hold the bodies.
    void OnlyClose();
    /// A guide of body B holds frame A's origin, in place of frame B's.
    void HoldOnGuide(const PointGuide& guide);

    bool HasGuidedSteps() const { return !curves.empty() || skin.follower; }
    /// Where a degree of freedom stands in the lists: the step that it belongs to, and its numbers among the positions
    /// and velocities of all steps. Those of free turns have no position. −1: there is none.
    struct DofIndices {
        int step = -1, position = -1, velocity = -1;
    };
    DofIndices FindDof(int dof) const;
    /// Whether a degree of freedom moves along or about an axis that stands still in frame A. Turns take along all axes
    /// but their own, and so do curves and surfaces.
    bool HasSteadyAxis(int dof) const;
    /// If its conditions hold frame A's origin on a guide, and this degree of freedom is a parameter of that: which of
    /// the guide's numbers it is. −1: it is none.
    int FindPlaceNumber(const JointFreedom& freedom, int dof) const;
};
