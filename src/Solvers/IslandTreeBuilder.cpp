/*
 * Turns an island's joints into a spanning forest of its bodies and a list of the joints that
 * close loops, much as Prim's algorithm does. Fixed bodies count as the ground and are grown from
 * first; what cannot be reached from there gets a free link as its root. Reaching a body queues
 * its joints, and the best joint in the queue decides what is reached next. Links are appended as
 * they are reached, so a parent stands before its children.
 */
#include "Solvers/IslandTreeBuilder.h"

#include <queue>
#include <tuple>
#include <unordered_map>

#include "Equations/JointKinds.h"
#include "Joint/VEQDynJoint.h"

namespace {

class TreeGrowth {
public:
    TreeGrowth(const std::vector<VEQDynPhysical*>& bodies, const std::vector<VEQDynJoint*>& joints) {
        for (VEQDynJoint* joint : joints) {
            JointKind kind;
            joint->isTreeEdge = false;
            joint->isHeldByTree = DescribeJoint(*joint, kind);
            if (!joint->isHeldByTree) continue;
            jointsOfBody_[&joint->GetBodyA()].push_back(joint);
            jointsOfBody_[&joint->GetBodyB()].push_back(joint);
        }
        // This pass needs jointsOfBody_ complete, since PushJoints reads it. A fixed body at
        // several joints is queued for once: emplace succeeds only the first time.
        for (VEQDynJoint* joint : joints) {
            for (VEQDynPhysical* body : {&joint->GetBodyA(), &joint->GetBodyB()}) {
                if (body->IsFixed() && places_.emplace(body, TreeParts::ground).second) PushJoints(*body, 0);
            }
        }
        Grow();
        for (VEQDynPhysical* body : bodies) {
            if (body->IsFixed() || places_.contains(body)) continue;
            AddLink({body, nullptr, TreeParts::ground, false}, 0);
            Grow();
        }
    }

    TreeParts tree;

private:
    struct Candidate {
        int priority;
        int nbDof;  // from the ground to the far end
        int number;
        VEQDynJoint* joint;

        bool operator<(const Candidate& other) const {  // the smallest comes first
            // The sides are swapped because std::priority_queue gives the largest. Priority 0 with
            // 3 dof precedes priority 1 with none; the order of queueing settles ties, so
            // addresses never matter.
            return std::tie(other.priority, other.nbDof, other.number) < std::tie(priority, nbDof, number);
        }
    };

    void PushJoints(VEQDynPhysical& body, int nbDof) {
        for (VEQDynJoint* joint : jointsOfBody_[&body])
            candidates_.push({joint->GetPriority(), nbDof + joint->GetNbDof(true), nbCandidates_++, joint});
    }

    void AddLink(const TreeParts::Link& link, int nbDof) {
        places_[link.body] = static_cast<int>(tree.links.size());
        tree.links.push_back(link);
        PushJoints(*link.body, nbDof);
    }

    void Grow() {
        while (!candidates_.empty()) {
            const Candidate next = candidates_.top();
            candidates_.pop();
            VEQDynJoint& joint = *next.joint;
            // A joint is queued from either end that is reached, so it can come up twice.
            if (!used_.emplace(&joint, true).second) continue;
            const auto a = places_.find(&joint.GetBodyA()), b = places_.find(&joint.GetBodyB());
            joint.isTreeEdge = a == places_.end() || b == places_.end();
            if (b == places_.end()) {
                // One end has a place, since only reached bodies queue joints. a->second is read
                // before AddLink inserts into places_, which may invalidate both iterators.
                AddLink({&joint.GetBodyB(), &joint, a->second, false}, next.nbDof);
            } else if (a == places_.end()) {
                AddLink({&joint.GetBodyA(), &joint, b->second, true}, next.nbDof);
            } else if (a->second != b->second) {
                // Two bodies share a place only if both are ground; a joint between them is
                // neither edge nor loop.
                tree.loops.push_back({&joint, a->second, b->second});
            }
        }
    }

    std::unordered_map<VEQDynPhysical*, std::vector<VEQDynJoint*>> jointsOfBody_;
    std::unordered_map<VEQDynPhysical*, int> places_;
    std::unordered_map<VEQDynJoint*, bool> used_;
    std::priority_queue<Candidate> candidates_;
    int nbCandidates_ = 0;
};

}  // namespace

TreeParts BuildIslandTree(const std::vector<VEQDynPhysical*>& bodies, const std::vector<VEQDynJoint*>& joints) {
    return std::move(TreeGrowth(bodies, joints).tree);
}
