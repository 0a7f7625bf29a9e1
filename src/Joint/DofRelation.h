#pragma once

class VEQDynJoint;

/// Ties two degrees of freedom together: q2 = ratio · q1 + offset. They may belong to one joint.
struct DofRelation {
    VEQDynJoint* joints[2] = {};
    int dofs[2] = {};
    double ratio = 1.0;
    double offset = 0.0;
    VEQDynJoint* coupling = nullptr;  // the joint that asks for it

    friend bool operator==(const DofRelation&, const DofRelation&) = default;
};
