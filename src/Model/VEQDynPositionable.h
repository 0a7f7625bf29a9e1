#pragma once

#include "Frame/VEQDynImplClass.h"
#include "Frame/VEQDynPublicRef.h"
#include "Support/VEQTYVTransformation.h"

class TYVDynFactory;
class VEQDynPositionableNode;
class Simulation;
class VEQDynPhysical;
class VEQDynWorld;

class PositionableWatcher;

/// Everything that has a placement: bodies, fixed obstacles, frames attached to them. Lengths are in implementation
/// units, angles in radians.
class VEQDynPositionable : public VEQDynImplClass {
public:
    virtual void SetPosition(double x, double y, double z);
    void SetRotationMatrix(const VEQTYV3x3Matrix& rotation);
    /// Quaternion, scalar first.
    void SetOrientationValues(double w, double x, double y, double z);
    void SetOrientation(const VEQTYVQuaternion& orientation);
    void Translate(double dx, double dy, double dz);
    /// Turns the object rigidly about the axis a through the point p.
    void RotateAroundAxis(double px, double py, double pz, double angle, double ax, double ay, double az);
    /// Turns the object about its own origin, in world axes.
    void RotateByQuaternion(const VEQTYVQuaternion& turn);
    void Rotate(double w, double x, double y, double z);
    /// Placement in the world.
    virtual VEQTYVTransformation GetTransformation() const { return transformation_; }
    void SetTransformation(const VEQTYVTransformation& transformation);
    /// Placement relative to the parent; in the world for all that has none.
    const VEQTYVTransformation& GetRelativeTransformation() const { return transformation_; }

    /// Whether contacts and placement changes may wake the object.
    void SetWakeable(bool wakeable) { wakeable_ = wakeable; }
    bool IsWakeable() const { return wakeable_; }

    /// Attaches the object to a solver and takes over the solver's world; null detaches it and keeps the world.
    virtual void SetSolver(Simulation* solver);
    /// From now on the object is wherever another one is: in its solver, and in its world.
    void FollowSolverOf(VEQDynPositionable& leader) { leader_ = VEQDynPublicRef<VEQDynPositionable>(&leader); }
    Simulation* GetSolver() const { return leader_ ? leader_->GetSolver() : solver_; }
    VEQDynWorld* GetWorld() const { return leader_ ? leader_->GetWorld() : world_.Get(); }

    void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) override;
    void UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) override;

protected:
    explicit VEQDynPositionable(VEQMemAllocator& allocator);
    ~VEQDynPositionable() override;

    /// Called after every change of the placement.
    virtual void PlacementChanged() {}
    /// Whether the object stands where the host has put it. Putting it there again changes nothing.
    virtual bool StandsStill() const { return false; }

    /// That of the solver, else of the host's object; null without either.
    TYVDynFactory* FindFactory() const;

    VEQTYVTransformation transformation_;  // in the world; of a node: relative to its parent

private:
    void Place(const VEQTYVTransformation& placement);
    bool IsThere(const VEQTYVTransformation& placement) const;

    friend class PositionableWatcher;

    bool wakeable_ = true;
    VEQDynPublicRef<VEQDynWorld> world_;
    Simulation* solver_ = nullptr;
    VEQDynPublicRef<VEQDynPositionable> leader_;
    PositionableWatcher* watchers_ = nullptr;  // the first one
};

/// Knows a positionable for as long as that lives, without keeping it alive.
class PositionableWatcher {
public:
    PositionableWatcher() = default;
    PositionableWatcher(const PositionableWatcher&) = delete;
    PositionableWatcher& operator=(const PositionableWatcher&) = delete;
    ~PositionableWatcher() { Watch(nullptr); }

    void Watch(VEQDynPositionable* positionable);
    /// Null once it has been destroyed.
    VEQDynPositionable* Get() const { return watched_; }

private:
    friend class VEQDynPositionable;

    VEQDynPositionable* watched_ = nullptr;
    PositionableWatcher* next_ = nullptr;  // of the same positionable
};

/// Positionable that frames can be attached to.
class VEQDynParentPositionableNode : public VEQDynPositionable {
public:
    /// A node added n times stays a child until it has been removed n times. A child of another parent changes sides.
    /// Ignored when the node carries this object itself.
    void AddChild(VEQDynPositionableNode* node);
    void RemoveChild(VEQDynPositionableNode* node);
    int GetNbChildren() const { return children_.size(); }
    /// Null outside the list. Children are numbered in the order in which they were first added.
    VEQDynPositionableNode* GetChild(int i) const;
    virtual VEQDynParentPositionableNode* GetParent() const { return nullptr; }
    /// Whose motion takes it along: the body itself, or the one on which a frame hangs. Null: none does.
    VEQDynPhysical* FindCarrier();
    /// Told by a frame that now stands elsewhere on the object, with all that holds on to it.
    virtual void FrameMoved() {}

protected:
    explicit VEQDynParentPositionableNode(VEQMemAllocator& allocator) : VEQDynPositionable(allocator) {}
    ~VEQDynParentPositionableNode() override;

private:
    struct Child {
        VEQDynPublicRef<VEQDynPositionableNode> node;
        int count;  // how often it was added and not yet removed
    };
    std::vector<Child> children_;
};

/// Frame that follows its parent; its own placement is relative to it. Without a parent it is relative to the origin of
/// the host's coordinates, wherever the library has its own.
class VEQDynPositionableNode : public VEQDynParentPositionableNode {
public:
    explicit VEQDynPositionableNode(VEQMemAllocator& allocator) : VEQDynParentPositionableNode(allocator) {}

    VEQTYVTransformation GetTransformation() const override;
    /// Puts the frame where it is told in the world, whatever the parent's placement.
    void SetWorldTransformation(const VEQTYVTransformation& world);
    VEQDynParentPositionableNode* GetParent() const override { return parent_; }
    void FrameMoved() override {
        if (parent_) parent_->FrameMoved();
    }

    void UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) override;

protected:
    void PlacementChanged() override { FrameMoved(); }
    bool StandsStill() const override { return true; }

private:
    friend class VEQDynParentPositionableNode;

    VEQTYVTransformation GetParentTransformation() const;

    VEQDynParentPositionableNode* parent_ = nullptr;  // not owned; cleared when the parent goes
};
