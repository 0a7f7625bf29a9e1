#include "Solvers/JointCoordinates/IslandTreeBuilder.h"

#include <algorithm>
#include <queue>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "Equations/FlexibleBody.h"
#include "Equations/JointMotion.h"
#include "Joint/VEQDynJoint.h"
#include "Numerics/Trees/ShortLoops.h"
#include "Solvers/JointCoordinates/FlexibleLinks.h"

namespace {

class TreeGrowth {
public:
    using Joints = std::unordered_set<const VEQDynJoint*>;

    /// Along some of the joints first.
    TreeGrowth(const std::vector<VEQDynPhysical*>& bodies, const std::vector<VEQDynJoint*>& joints,
               Joints firstJoints = {})
        : firstJoints_(std::move(firstJoints)) {
        for (VEQDynJoint* joint : joints)
            CollectRelations(*joint, relations_);
        for (const DofRelation& relation : relations_)
            coupled_.insert(std::begin(relation.joints), std::end(relation.joints));
        std::vector<VEQDynPhysical*> roots;
        std::vector<VEQDynJoint*> closing;  // that cannot be branches
        for (VEQDynJoint* joint : joints) {
            const std::vector<VEQDynPhysical*> ends = GetEnds(*joint);
            std::ranges::copy_if(ends, std::back_inserter(roots), [](const auto* body) { return StandsFast(*body); });
            joint->isTreeEdge = false;
            joint->isHeldByTree = !FindPath(*joint, joint->GetBodyA(), joint->GetBodyB()).empty();
            if (!joint->isHeldByTree) continue;
            const std::optional<JointKind> kind = joint->Describe();
            if (kind && kind->onlyCloses) {
                closing.push_back(joint);
            } else {
                for (VEQDynPhysical* body : ends)
                    jointsOfBody_[body].push_back(joint);
                if (ends.size() == 2) between_.push_back(joint);
            }
        }
        std::ranges::copy_if(bodies, std::back_inserter(roots), [](const auto* body) { return StandsFast(*body); });
        for (VEQDynPhysical* body : roots)
            AddRoot(*body);
        Grow();
        for (VEQDynPhysical* body : bodies) {
            AddRoot(*body);
            Grow();
        }
        for (VEQDynJoint* joint : closing) {
            if (linkOf_[&joint->GetBodyA()] != linkOf_[&joint->GetBodyB()]) CloseLoop(*joint);
        }
        FindModesOfLinks(tree);  // who is flexible keeps his mass together
        ShareMasses();
        AddRelations();
    }

    /// Joints along which a tree should grow instead, if that leaves much shorter loops. What each of these holds
    /// stands in the equations of all joints on its way.
    Joints FindShorterLoops() const {
        constexpr std::size_t much = 2;
        if (tree.loops.empty()) return {};
        Network network;
        std::unordered_map<const VEQDynPhysical*, int> places;
        const auto getPlace = [&](const VEQDynPhysical& body) {
            return StandsFast(body) ? 0 : places.try_emplace(&body, static_cast<int>(places.size()) + 1).first->second;
        };
        std::vector<char> isBranch;
        for (const VEQDynJoint* joint : between_) {
            network.lines.push_back({getPlace(joint->GetBodyA()), getPlace(joint->GetBodyB())});
            isBranch.push_back(joint->isTreeEdge);
        }
        network.nbPlaces = static_cast<int>(places.size()) + 1;
        const std::vector<char> isShortBranch = FindTreeOfShortLoops(network);
        if (MeasureLoops(network, isBranch) < much * MeasureLoops(network, isShortBranch)) return {};
        Joints branches;
        for (std::size_t i = 0; i < between_.size(); ++i) {
            if (isShortBranch[i]) branches.insert(between_[i]);
        }
        return branches;
    }

    TreeParts tree;

private:
    struct Candidate {
        int priority;
        bool isLater;  // than others of that priority
        int nbDof;     // from the ground to the far end
        int number;
        VEQDynJoint* joint;

        bool operator<(const Candidate& other) const {  // the smallest comes first
            return std::tie(other.priority, other.isLater, other.nbDof, other.number) <
                   std::tie(priority, isLater, nbDof, number);
        }
    };
    /// From one body to the next.
    struct Step {
        VEQDynJoint* joint;
        VEQDynPhysical* to;
    };

    /// Of a branch, unless the tree knows the body. One that is fixed is the ground or, when it is flexible, bends
    /// there.
    void AddRoot(VEQDynPhysical& body) {
        if (linkOf_.contains(&body)) return;
        linkOf_[&body] = IsGround(body) ? TreeParts::ground : AddLink({&body, nullptr, TreeParts::ground, false});
        PushJoints(body, 0);
    }

    void PushJoints(VEQDynPhysical& body, int nbDof) {
        for (VEQDynJoint* joint : jointsOfBody_[&body]) {
            candidates_.push({joint->GetPriority(), !firstJoints_.contains(joint), nbDof + joint->GetNbDof(true),
                              nbCandidates_++, joint});
        }
    }

    int AddLink(const TreeParts::Link& link) {
        tree.links.push_back(link);
        return static_cast<int>(tree.links.size()) - 1;
    }

    void Grow() {
        while (!candidates_.empty()) {
            const Candidate next = candidates_.top();
            candidates_.pop();
            VEQDynJoint& joint = *next.joint;
            if (!used_.insert(&joint).second) continue;
            std::vector<VEQDynPhysical*> ends = GetEnds(joint);
            // From the ground, if the joint reaches it, else from the first body that is known.
            std::ranges::stable_partition(ends, [&](VEQDynPhysical* body) { return linkOf_.contains(body); });
            std::ranges::stable_partition(ends, [](const VEQDynPhysical* body) { return StandsFast(*body); });
            joint.isTreeEdge = false;
            for (std::size_t i = 1; i < ends.size(); ++i) {
                VEQDynPhysical& far = *ends[i];
                if (!linkOf_.contains(&far)) {
                    const int link = AddPath(joint, *ends[0], far, false);
                    if (link == linkOf_[ends[0]]) continue;  // the joint has no way between them
                    linkOf_[&far] = link;
                    PushJoints(far, next.nbDof);
                    joint.isTreeEdge = true;
                } else if (ends.size() > 2) {
                    if (!StandsFast(*ends.back())) CloseLoop(joint, *ends[0], far);
                } else if (linkOf_[&far] != linkOf_[ends[0]]) {
                    CloseLoop(joint);
                }
            }
        }
    }

    /// The bodies that a joint holds on to; of three the one between the others comes first.
    static std::vector<VEQDynPhysical*> GetEnds(VEQDynJoint& joint) {
        VEQDynPhysical &a = joint.GetBodyA(), &b = joint.GetBodyB(), *third = joint.GetReferenceBody();
        if (!third) return {&a, &b};
        const std::vector<Step> path = FindPath(joint, a, *third);
        const bool isBBetween = std::ranges::any_of(path, [&](const Step& step) { return step.to == &b; });
        return isBBetween ? std::vector{&b, &a, third} : std::vector{third, &a, &b};
    }

    void CloseLoop(VEQDynJoint& joint) {
        const std::optional<JointKind> kind = joint.Describe();
        if (kind && (kind->onlyCloses || (!kind->HasGuidedSteps() && !coupled_.contains(&joint)))) {
            tree.loops.push_back({&joint, linkOf_[&joint.GetBodyA()], linkOf_[&joint.GetBodyB()]});
            return;
        }
        VEQDynPhysical &a = joint.GetBodyA(), &b = joint.GetBodyB();
        StandsFast(b) ? CloseLoop(joint, b, a) : CloseLoop(joint, a, b);
    }
    /// The path ends in a part of the far body.
    void CloseLoop(VEQDynJoint& joint, VEQDynPhysical& near, VEQDynPhysical& far) {
        const int part = AddPath(joint, near, far, true);
        if (part == linkOf_[&near]) return;  // as in `Grow`, or both are the same
        tree.loops.push_back({nullptr, linkOf_[&far], part});
    }

    /// Adds the joint with its far end or, for a joint that is made of others, these with the massless bodies between
    /// them. Where several ends hang on these, the paths share their beginning.
    int AddPath(VEQDynJoint& joint, VEQDynPhysical& near, VEQDynPhysical& far, bool isPart) {
        int link = linkOf_[&near];
        for (const Step& step : FindPath(joint, near, far)) {
            const bool isEnd = step.to == &far;
            if (!isEnd && linkOf_.contains(step.to)) {
                link = linkOf_[step.to];
                continue;
            }
            link = AddLink({step.to, step.joint, link, &step.joint->GetBodyA() == step.to, isEnd && isPart});
            step.joint->isTreeEdge = step.joint->isHeldByTree = true;
            if (isEnd) continue;
            tree.links.back().isInner = true;
            linkOf_[step.to] = link;
        }
        return link;
    }

    /// Empty when the joint has no place in joint coordinates.
    static std::vector<Step> FindPath(VEQDynJoint& joint, VEQDynPhysical& from, VEQDynPhysical& to) {
        if (!joint.IsDecomposed()) return joint.Describe() ? std::vector<Step>{{&joint, &to}} : std::vector<Step>();
        std::vector<VEQDynJoint*> joints;
        CollectElementaryJoints(joint, joints);
        std::vector<Step> path;
        std::unordered_set<const VEQDynPhysical*> passed = {&from};
        return Search(joints, from, to, passed, path) ? path : std::vector<Step>();
    }
    static void CollectElementaryJoints(VEQDynJoint& joint, std::vector<VEQDynJoint*>& joints) {
        for (const auto& part : joint.GetElementaryJoints()) {
            if (part->IsDecomposed()) {
                CollectElementaryJoints(*part, joints);
            } else if (part->Describe()) {
                joints.push_back(part.Get());
            }
        }
    }
    static bool Search(const std::vector<VEQDynJoint*>& joints, VEQDynPhysical& from, VEQDynPhysical& to,
                       std::unordered_set<const VEQDynPhysical*>& passed, std::vector<Step>& path) {
        for (VEQDynJoint* joint : joints) {
            if (!joint->Involves(&from)) continue;
            VEQDynPhysical& next = &joint->GetBodyA() == &from ? joint->GetBodyB() : joint->GetBodyA();
            if (!passed.insert(&next).second) continue;
            path.push_back({joint, &next});
            if (&next == &to || Search(joints, next, to, passed, path)) return true;
            path.pop_back();
        }
        return false;
    }

    void AddRelations() {
        const auto hasNumber = [&](const VEQDynJoint* joint, int dof) {
            const std::optional<JointKind> kind = joint->Describe();
            if (!kind) return false;
            if (std::ranges::find(tree.links, joint, &TreeParts::Link::joint) != tree.links.end())
                return kind->FindDof(dof).velocity >= 0;
            const bool closes = std::ranges::find(tree.loops, joint, &TreeParts::Loop::joint) != tree.loops.end();
            const JointFreedom& freedom = joint->GetFreedom();
            return closes && (freedom.IsOfGimbal(dof) || kind->FindPlaceNumber(freedom, dof) >= 0);
        };
        for (const DofRelation& relation : relations_) {
            if (!hasNumber(relation.joints[0], relation.dofs[0])) continue;
            if (!hasNumber(relation.joints[1], relation.dofs[1])) continue;
            relation.coupling->isHeldByTree = true;
            tree.relations.push_back(relation);
        }
    }

    void ShareMasses() {
        std::unordered_map<const VEQDynPhysical*, int> nbParts;
        for (const TreeParts::Link& link : tree.links)
            ++nbParts[link.body];
        // The modes of a flexible body belong to one part, and all the mass with them.
        for (TreeParts::Link& link : tree.links)
            link.share = FlexibleBody::IsFlexible(*link.body) ? (link.isPart ? 0.0 : 1.0) : 1.0 / nbParts[link.body];
    }

    const Joints firstJoints_;
    std::vector<const VEQDynJoint*> between_;  // two bodies
    std::unordered_map<VEQDynPhysical*, std::vector<VEQDynJoint*>> jointsOfBody_;
    std::unordered_map<VEQDynPhysical*, int> linkOf_;
    std::unordered_set<const VEQDynJoint*> used_;
    std::vector<DofRelation> relations_;
    std::unordered_set<const VEQDynJoint*> coupled_;  // need coordinates
    std::priority_queue<Candidate> candidates_;
    int nbCandidates_ = 0;
};

/// A degree of freedom between bodies that stand fast is a number, to which the other one is held.
DofRelation HoldToWhatStands(const DofRelation& relation) {
    const auto stands = [](const VEQDynJoint& joint) {
        const VEQDynJoint& whole = joint.GetOriginalJoint(false);
        return whole.motionIndex >= 0 && !whole.isOff && IsGround(whole.GetBodyA()) && IsGround(whole.GetBodyB());
    };
    const auto hold = [&](int end, double value) -> DofRelation {
        VEQDynJoint* joint = relation.joints[end];
        return {{joint, joint}, {relation.dofs[end], relation.dofs[end]}, 0.0, value, relation.coupling};
    };
    const VEQDynJoint &first = *relation.joints[0], &second = *relation.joints[1];
    if (stands(first) == stands(second)) return relation;
    if (stands(first))
        return hold(1, relation.ratio * first.MeasureDofValues(relation.dofs[0]).value + relation.offset);
    if (relation.ratio == 0.0) return relation;
    return hold(0, (second.MeasureDofValues(relation.dofs[1]).value - relation.offset) / relation.ratio);
}

}  // namespace

TreeParts BuildIslandTree(const std::vector<VEQDynPhysical*>& bodies, const std::vector<VEQDynJoint*>& joints) {
    TreeGrowth growth(bodies, joints);
    TreeGrowth::Joints branches = growth.FindShorterLoops();
    return std::move(branches.empty() ? growth.tree : TreeGrowth(bodies, joints, std::move(branches)).tree);
}

bool StandsFast(const VEQDynPhysical& body) {
    return body.IsFixed() || body.GetObjectType() != eRigidBody;
}

bool IsGround(const VEQDynPhysical& body) {
    return StandsFast(body) && !FlexibleBody::IsFlexible(body);
}

void CollectRelations(VEQDynJoint& joint, std::vector<DofRelation>& relations) {
    for (const auto& part : joint.GetElementaryJoints())
        CollectRelations(*part, relations);
    DofRelation relation;
    if (!joint.GetRelation(relation)) return;
    for (const int i : {0, 1})
        relation.joints[i] = &relation.joints[i]->GetElementaryJointOfDof(relation.dofs[i]);
    relation.coupling = &joint;
    relations.push_back(HoldToWhatStands(relation));
}
