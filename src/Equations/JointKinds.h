#pragma once

#include <vector>

#include "FunctionGraph/VEQDynFunctionFactory.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "Joint/Curves/SkinFollower.h"

class CurveFollower;
class PointGuide;
class VEQDynJoint;

// The table of joints: what each kind allows, and what it holds. A new kind is a line in `DescribeJoint`.

/// Elementary motion of a joint: a slide along or a turn about an axis of the frame that has been reached, or a turn
/// about its origin in any direction, or the way onto a curve or a surface or off it, whose frame turns with them.
enum class JointStep : char {
    eSlideX,
    eSlideY,
    eSlideZ,
    eTurnX,
    eTurnY,
    eTurnZ,
    eTurnFreely,
    eOntoCurve,  // that body A carries
    eOffCurve,   // that body B carries
    eOffSkin     // likewise; the frame's x axis is the normal
};

inline bool IsTurn(JointStep step) {
    return step >= JointStep::eTurnX && step <= JointStep::eTurnFreely;
}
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

struct JointKind {
    std::vector<JointStep> steps;            // that lead from frame A to frame B, in the order of the joint's dofs
    std::vector<JointCondition> conditions;  // for a joint that closes a loop
    std::vector<int> dofs{};                 // numbers of the steps' dofs; empty: in their order from 0
    bool onlyCloses = false;                 // has no coordinates of its own: the conditions alone hold its bodies
    struct Curve {
        const CurveFollower* follower;
        int version;
        VEQTYVTransformation frame;  // of the joint on the body that carries the curve
    };
    std::vector<Curve> curves{};  // of the steps that have one
    struct Skin {
        const SkinFollower* follower = nullptr;
        int version = 0;
        VEQTYVTransformation frame;
        TangentPlane plane;
    };
    Skin skin{};

    bool HasGuidedSteps() const { return !curves.empty() || skin.follower; }
};

/// What a joint allows and holds at the moment; false when it has no place in joint coordinates.
bool DescribeJoint(const VEQDynJoint& joint, JointKind& kind);
/// Whether a degree of freedom is a coordinate by itself; those of free turns are not.
bool HasCoordinate(const VEQDynJoint& joint, int dof);
/// And whether it moves along or about an axis that stands still in frame A.
bool HasSteadyAxis(const VEQDynJoint& joint, int dof);
/// That of a body without joint: its place in the world, then its orientation.
JointKind DescribeFreeMotion();
/// No freedom at all.
JointKind DescribeWeld();

using PlacementPtr = VEQDynFunctionPtr<VEQDynPlacementFunction>;
using SpatialPtr = VEQDynFunctionPtr<VEQDynSpatialVectorFunction>;
using RealPtr = VEQDynFunctionPtr<VEQDynRealFunction>;
using VariablePtr = VEQDynFunctionPtr<VEQDynRealVariableFunction>;

/// How a frame moves relative to another one, as functions of the joint's coordinates and their rates. Velocities are
/// those of the moving frame, in its own axes and at its origin.
struct JointMotion {
    PlacementPtr placement;        // in the other frame
    std::vector<SpatialPtr> axes;  // velocity for a rate of one, of each dof
    SpatialPtr velocity;           // the axes times the rates
    SpatialPtr bias;               // rate of the velocity while the rates stay
};

/// One motion after the other.
JointMotion Then(const JointMotion& first, const JointMotion& second);
/// The same motion as the moving frame sees it.
JointMotion Reverse(const JointMotion& motion);

/// Motion of frame B relative to frame A or, reversed, of A relative to B. The coordinates mean the same in both.
JointMotion BuildJointMotion(VEQDynFunctionFactory& factory, const JointKind& kind, bool isReversed,
                             const VariablePtr* positions, const VariablePtr* rates);
