#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynObject.h>

class VEQDynShape;

/// Geometry that bodies are made of, also of several bodies at once. Shapes keep the host's units.
class TYVDynShape : public TYVDynObject {
public:
    /// Codes of operations that change nothing.
    static constexpr TYVDynHRESULT tooSmall = 1;       // a dimension below the factory's minimum, or an infinite one
    static constexpr TYVDynHRESULT missing = 4;        // an argument is null
    static constexpr TYVDynHRESULT outOfRange = 6;     // there is no such part, node or sphere; a part at infinity
    static constexpr TYVDynHRESULT noOrientation = 7;  // a quaternion without length, or an infinite one

    virtual TYVDynShapeEnum GetShapeType() const;

    /// A coarser shape around this one, which collision detection may test first; at the origin until it is placed.
    /// Ignored when it is this shape or holds it, and so are such approximated shapes.
    virtual void SetBoundingShape(TYVDynShape* shape);
    virtual void SetBoundingShapeOrigin(double x, double y, double z);
    /// Quaternion, scalar first.
    virtual void SetBoundingShapeOrientation(double w, double x, double y, double z);
    virtual void RemoveBoundingShape();
    virtual bool HasBoundingShape() const;
    /// The quaternion has its scalar last. Without a bounding shape, the shape is null and the arrays are left alone.
    virtual void GetBoundingShape(TYVDynShape*& shape, double origin[3], double quaternion[4]) const;

    /// A shape that stands for this one in approximate computations; null for none.
    virtual void SetApproximatedShape(TYVDynShape* shape);

    virtual VEQDynShape* GetTYVDynShapeImpl() const;

protected:
    TYVDynShape(VEQDynShape& implementation, TYVDynFactory& factory);

    /// Whether a dimension may be set.
    bool IsLargeEnough(double dimension) const;
};

/// A new shape like an implementation, its dimensions times a factor: a sphere, a box, or a capsule with balls of nine
/// tenths of the radius. Null for other kinds.
TYVDynShape* VEQDynCreateTYVDynShapeFromVEQDynShape(TYVDynFactory& factory, const VEQDynShape& shape, double factor);
