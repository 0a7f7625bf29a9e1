#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynPositionable.h>

class TYVDynCloth;
class TYVDynCollisionLayer;
class TYVDynCollisionRule;
class TYVDynForceField;
class TYVDynPhysical;
class TYVDynRigidBody;
class TYVDynShape;
class TYVDynSoftBody;
class VEQDynCollidable;

/// Object with a shape that takes part in collision detection.
///
/// A plain collidable reports contacts but does not hold bodies back: a floor or wall is a fixed rigid body.
class TYVDynCollidable : public TYVDynParentPositionableNode {
public:
    using Implementation = VEQDynCollidable;
    TYVDynCollidable(VEQDynCollidable& implementation, TYVDynFactory& factory);

    void ScaleDistance(double factor) override;
    void TranslateOrigin(double x, double y, double z) override;

    /// Null takes the shape away.
    virtual void SetShape(TYVDynShape* shape);
    virtual TYVDynShape* GetShape() const;

    // Moves. A body that is moved wakes up.

    /// Quaternion, scalar first; one without length changes nothing.
    virtual void SetOrientationValues(double w, double x, double y, double z);
    /// Turns the object about its own origin by a quaternion in world axes, scalar first.
    virtual void Rotate(double w, double x, double y, double z);
    /// Turns the object by an angle (radians) about the axis a through the point p.
    virtual void RotateAroundAxis(double px, double py, double pz, double angle, double ax, double ay, double az);
    /// As `Rotate`, with the quaternion in the order of `SetOrientation`.
    virtual TYVDynHRESULT RotateByQuaternion(const double quaternion[4]);
    virtual void GetRotationMatrix(double rotation[3][3]) const;
    virtual void Translate(double dx, double dy, double dz);

    /// Null takes the object out of its layer.
    virtual void SetCollisionLayer(TYVDynCollisionLayer* layer);
    /// Fills the object with a field of force, or with water. Bodies then pass through it: it must not be a body
    /// itself. Also fixes the object; null takes the field away.
    virtual void SetForceField(TYVDynForceField* field);
    virtual TYVDynForceField* GetForceField() const;
    /// Whether the object gives collision events; the event manager decides for `Default`.
    virtual TYVDynEventGenerationMode GetEventGenerationMode() const;
    virtual void SetEventGenerationMode(TYVDynEventGenerationMode mode);

    /// A mark for the host's own tools; it cannot be taken back.
    virtual void SetPendingFlag();

    // State of motion

    /// Stands still, whatever hits it, and keyframes do not move it. Moved by the host, it lifts others and gets them
    /// out of its way, but neither knocks them away nor drags them along: a free body on keyframes does.
    virtual void SetFixed(bool fixed);
    virtual bool IsFixed() const;
    /// Whether the object moves or may begin to at any time: neither fixed, nor at rest, nor outside the world's box.
    virtual bool IsAwakeDynamic() const;
    /// Whether the object has left the world's box. It then neither moves nor collides until it is placed anew.
    virtual bool IsSleeping() const;

    // What the rules and layers say about this object and another one. A null partner has no rules.

    virtual bool HasCollisionRules() const;
    virtual TYVDynCollisionRuleType GetCollisionRuleType(TYVDynCollidable* other) const;
    /// With the faces that the rule names on either side; the arrays belong to the rule.
    virtual TYVDynCollisionRuleType GetCollisionRuleTypeAndParts(TYVDynCollidable* other, int& nbFaces,
                                                                 const int*& faces, int& nbOtherFaces,
                                                                 const int*& otherFaces) const;
    /// For two parts (−1: any). The flag, which may be null, tells whether the rule's lists refer to this object first.
    virtual TYVDynCollisionRuleType GetPartCollisionRuleType(TYVDynCollidable* other, int part, int otherPart,
                                                             bool* thisIsReference) const;

    virtual TYVDynPhysical* AsPhysical() { return nullptr; }
    virtual TYVDynRigidBody* AsRigidBody() { return nullptr; }
    virtual TYVDynCloth* AsCloth() { return nullptr; }
    virtual TYVDynSoftBody* AsSoftBody() { return nullptr; }

    /// The strongest rule that both belong to, whatever the parts; null without one.
    virtual TYVDynCollisionRule* GetCollisionRule(TYVDynCollidable* other, int part, int otherPart) const;
    virtual VEQDynCollidable& GetTYVDynCollidableImpl() const;
};
