#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynObject.h>

class TYVDynPositionableNode;
class VEQDynParentPositionableNode;
class VEQDynPositionable;
class VEQDynPositionableNode;

/// Everything that has a placement, in world coordinates unless a class says otherwise.
///
/// Quaternions are four doubles in the order x, y, z, w, or w, x, y, z after `DisableVEQDynXYZWAutoSwap`. They are
/// normalised when they are set.
class TYVDynPositionable : public TYVDynObject {
public:
    /// Code of operations that change nothing: the quaternion has (almost) no length, or an infinite one.
    static constexpr TYVDynHRESULT noOrientation = 7;

    virtual void SetPosition(double x, double y, double z);
    virtual void GetPosition(double& x, double& y, double& z) const;
    virtual TYVDynHRESULT SetOrientation(const double quaternion[4]);
    /// Three rows; the columns are the turned axes. It has to be a rotation: nothing is checked.
    virtual TYVDynHRESULT SetRotationMatrix(const double rotation[3][3]);
    virtual void GetOrientation(double quaternion[4]) const;
    virtual VEQDynPositionable& GetTYVDynPositionableImpl() const;

protected:
    TYVDynPositionable(VEQDynPositionable& implementation, TYVDynFactory& factory);
};

/// Positionable that carries frames along.
class TYVDynParentPositionableNode : public TYVDynPositionable {
public:
    /// A node that was added n times stays until it has been removed n times. Null and strangers are ignored.
    virtual void AddChild(TYVDynPositionableNode* child);
    virtual void RemoveChild(TYVDynPositionableNode* child);
    /// Null outside the list, and for a frame that the host has not asked for yet.
    virtual TYVDynPositionableNode* GetChild(int i) const;
    virtual int GetNbChildren() const;
    /// Only nodes have parents.
    virtual TYVDynParentPositionableNode* GetParent() const;
    virtual VEQDynParentPositionableNode& GetTYVDynParentPositionableNodeImpl() const;

protected:
    TYVDynParentPositionableNode(VEQDynParentPositionableNode& implementation, TYVDynFactory& factory);
};

/// Frame that follows its parent. Position and orientation are relative to the parent; those of the world have
/// operations of their own.
class TYVDynPositionableNode : public TYVDynParentPositionableNode {
public:
    using Implementation = VEQDynPositionableNode;
    TYVDynPositionableNode(VEQDynPositionableNode& implementation, TYVDynFactory& factory);

    void SetPosition(double x, double y, double z) override;
    void GetPosition(double& x, double& y, double& z) const override;
    void ScaleDistance(double factor) override;

    virtual VEQDynPositionableNode& GetTYVDynPositionableNodeImpl() const;
    virtual void GetWorldPosition(double& x, double& y, double& z) const;
    virtual void GetWorldOrientation(double quaternion[4]) const;
    virtual void SetWorldPosition(double x, double y, double z);
    virtual TYVDynHRESULT SetWorldOrientation(const double quaternion[4]);
};
