#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Joint/VEQDynJoint.h"

class TYVDynFactory;
class VEQDynSolver;

/// Exchanges joints of a model for fewer or cheaper ones, and leaves it its degrees of freedom and its motion. It needs
/// joint coordinates: in the default mode it finds nothing to do.
///
/// A run changes the solver at once and writes down what it has done; later runs add to that.
class VEQDynOptimizer : public VEQDynImplClass {
public:
    using JointRef = VEQDynPublicRef<VEQDynJoint>;
    using Joints = std::vector<JointRef>;

    virtual void Run(VEQDynSolver& solver) = 0;

    /// Joints that stay as they are. Every run adds those that a controller or another joint refers to, and all between
    /// two bodies of which one may let go.
    void AddFixedJoint(VEQDynJoint& joint) { fixedJoints_.emplace_back(&joint); }
    const Joints& GetFixedJoints() const { return fixedJoints_; }

    /// Kinds of joints that may take the place of others (`TYVDynJointTypeEnum`), each once.
    void AddKind(int kind);
    /// Returns how many are left.
    int RemoveKind(int kind);
    const std::vector<int>& GetKinds() const { return kinds_; }

    // What the runs have done

    struct Replacement {
        JointRef joint;
        Joints replaced;
        bool wasInModel;  // the joint itself, before the run
    };
    const std::vector<Replacement>& GetReplacements() const { return replacements_; }
    /// That are no longer in the model: to go back, they have to be added.
    const Joints& GetAddedJoints() const { return addedJoints_; }
    /// That are new in the model: to go back, they have to be removed.
    const Joints& GetRemovedJoints() const { return removedJoints_; }
    /// Takes the model back to what it was.
    void ApplyResult(VEQDynSolver& solver) const;

protected:
    VEQDynOptimizer(VEQMemAllocator& allocator, TYVDynFactory& factory, std::vector<int> kinds)
        : VEQDynImplClass(allocator, true), factory_(factory), kinds_(std::move(kinds)) {}

    /// Takes joints that may let go out of the model while it looks for others that can be spared: what is left has to
    /// hold without them. In the end the host finds its joints in the same order.
    class OnlyWhatLasts {
    public:
        explicit OnlyWhatLasts(VEQDynSolver& solver);
        ~OnlyWhatLasts();
        OnlyWhatLasts(const OnlyWhatLasts&) = delete;
        OnlyWhatLasts& operator=(const OnlyWhatLasts&) = delete;

    private:
        VEQDynSolver& solver_;
        Joints former_;
    };

    void CollectFixedJoints(VEQDynSolver& solver);
    bool IsFixed(const VEQDynJoint& joint) const;
    /// The model's joints that may go.
    Joints GetFreeJoints(VEQDynSolver& solver) const;
    static int CountDofs(VEQDynSolver& solver);
    static bool JoinSameBodies(const VEQDynJoint& a, const VEQDynJoint& b);
    /// Joint of a kind that is allowed and lets two bodies move as they do; null when there is none.
    JointRef MakeEquivalentJoint(VEQDynPhysical& a, VEQDynPhysical& b) const;
    /// Drops the joints that suit the model only where it stands now, such as a slider between two bodies one of which
    /// circles around the other.
    static void DropPassingJoints(VEQDynSolver& solver, Joints& joints);

    Joints addedJoints_, removedJoints_;
    std::vector<Replacement> replacements_;

private:
    TYVDynFactory& factory_;
    Joints fixedJoints_;
    std::vector<int> kinds_;
};
