#include "Joint/JointLoads.h"

#include <algorithm>

void JointLoads::Clear() {
    drives_.Clear();
    joints_.clear();
}

void JointLoads::AddJoint(double duration, VEQDynJoint& joint) {
    const auto isSame = [&](const Carried& carried) { return carried.joint.Get() == &joint; };
    auto carried = std::find_if(joints_.begin() + static_cast<std::ptrdiff_t>(next_), joints_.end(), isSame);
    // One that has broken since the part before has left its place to the last of them.
    if (carried == joints_.end() && GetDuration() > duration) carried = std::ranges::find_if(joints_, isSame);
    if (carried == joints_.end()) carried = joints_.insert(joints_.end(), {VEQDynPublicRef(&joint), {}, {}});
    next_ = carried - joints_.begin() + 1;
    VEQDynWrench onA, onB;
    joint.GetReactionWrenches(onA, onB);
    carried->onA += duration * onA;
    carried->onB += duration * onB;
    for (const auto& part : joint.GetElementaryJoints())
        AddJoint(duration, *part);
}

void JointLoads::TellReactions() const {
    const double share = 1.0 / GetDuration();
    for (const Carried& carried : joints_) {
        if (carried.joint->IsBroken()) continue;  // it tells what has broken it
        carried.joint->SetReactionWrenches(share * carried.onA, share * carried.onB);
    }
}
