#pragma once

#include <limits>
#include <optional>
#include <span>
#include <vector>

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynHRESULT.h>

#include "Frame/Revision.h"
#include "Frame/VEQDynImplClass.h"
#include "Shapes/Queries/VEQDynAABB.h"
#include "Shapes/Queries/VEQDynKDOP.h"
#include "Shapes/VEQDynShapeMetaData.h"

class VEQDynDistanceField;
struct VEQIPolyMeshCreator;

/// Point of a shape that lies farthest along a direction.
struct VEQDynSupportMappingData {
    int featureId = 0;         // of the vertex, edge or face that it lies on
    VEQTYV3Vector point;       // shape frame
    VEQTYV3Vector worldPoint;  // for the collision operators; shapes leave it alone
};

/// Vertex, edge or face of a shape.
struct VEQDynSupportFeature {
    int id = 0;                      // 0 when the shape has no such feature
    int vertices[3] = {-1, -1, -1};  // as the shape numbers them, −1 where there is none
    VEQTYV3Vector normal;            // outward, shape frame
};

/// Flat or straight piece of a convex surface that another shape can lie against: a polygon, a line or a point.
struct VEQDynSupportFace {
    struct Corner {
        VEQTYV3Vector point;  // shape frame
        int vertex = -1;      // as the shape numbers it, −1 on curved surfaces
        int id = 0;           // feature that the corner is or lies on
        int edgeId = 0;       // feature of the edge to the next corner
    };
    std::vector<Corner> corners;  // of a polygon counter-clockwise seen from outside
    VEQTYV3Vector normal;         // of a polygon, outward
    int id = 0;                   // feature that holds all of it
};

/// Free room between a point and a surface.
struct VEQDynClearance {
    double distance = 0.0;  // negative for a point that is through the surface
    VEQTYV3Vector normal;   // unit vector from the surface to its free side

    /// The same surface with the other side free.
    constexpr VEQDynClearance operator-() const { return {-distance, -normal}; }
};

/// Geometry of a body. Other code questions a shape through this class without knowing its kind.
///
/// A shape answers in its own frame, unless it is asked under a placement. It numbers its features (vertices, edges and
/// faces) from 1; 0 is none. A query never changes the shape, so several threads may ask at once.
///
/// A new kind overrides `GetExtent`, or `GetSupportPoint` when it is convex. All else follows from these: boxes and
/// polytopes, and of a convex one contacts, mass and buoyancy. Other answers only make it faster or more exact.
class VEQDynShape : public VEQDynImplClass {
public:
    TYVDynShapeEnum GetKind() const { return kind_; }

    /// Distance below which a contact of the shape counts.
    double GetContactTolerance() const { return contactTolerance_; }
    void SetContactTolerance(double tolerance) { contactTolerance_ = tolerance; }

    VEQDynShapeMetaData& GetMetaData() { return metaData_; }
    const VEQDynShapeMetaData& GetMetaData() const { return metaData_; }
    VEQDynShape* GetBoundingShape() const { return metaData_.GetBoundingShape(); }
    const VEQTYVTransformation* GetBoundingShapePlacement() const { return metaData_.GetBoundingShapePlacement(); }

    // Size

    /// Projection of the shape on a unit axis of its own frame. An unbounded shape goes on to infinity, or within
    /// `reach` of its origin where a bound depends on how far it matters; it gives nothing when the reach is 0.
    virtual VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const;
    /// Projection of the rays that the shape carries, which may reach beyond it.
    virtual VEQDynInterval GetRayExtent(const VEQTYV3Vector& axis) const;
    /// Axis-aligned box of the placed shape; empty for an unbounded shape.
    void ComputeAABB(const VEQTYVTransformation& placement, VEQDynAABB& box) const;
    /// Box in the shape's own frame.
    void GetLocalAABB(VEQTYV3Vector& min, VEQTYV3Vector& max) const;
    /// Projections of the placed shape and its rays on unit axes. Unbounded shapes end at ±`reach`, the diagonal of the
    /// world. Fails for a shape without size, such as one that only the host knows.
    TYVDynHRESULT ComputeKDOP(const VEQTYVTransformation& placement, std::span<const VEQTYV3Vector> axes, double reach,
                              VEQDynKDOP& kdop) const;
    /// 0 for unbounded shapes and those without size.
    virtual double GetDiameter() const;

    // Points

    /// Whether the point lies in the shape grown by the tolerance.
    virtual bool IsPointInside(double x, double y, double z, double tolerance) const;
    /// Some point of the shape.
    virtual VEQTYV3Vector GetAnyPoint() const { return {}; }

    // Convex shapes: support points and features

    /// Whether the support points tell all about it.
    virtual bool IsConvex() const;
    /// Radius of the largest ball that the shape is the trace of; 0 for one with edges.
    virtual double GetRounding() const { return 0.0; }
    /// Of a convex solid that has no mesh: radius of its widest curve, by which triangulations choose how fine they
    /// are; 0 without curves. Nothing for other shapes.
    virtual std::optional<double> GetWidestRadius() const;

    /// Farthest point along a unit direction of the shape's frame. The feature that the record holds tells a mesh where
    /// to begin its search. Fails for shapes that are not convex.
    virtual TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const;
    /// The same for a direction in the frame that the shape is turned in; the point is still one of the shape's frame.
    TYVDynHRESULT SupportMapping(const VEQTYV3x3Matrix& rotation, const VEQTYV3Vector& direction,
                                 VEQDynSupportMappingData& record) const {
        return GetSupportPoint(rotation.MultTranspose(direction), record);
    }
    /// Whether support points glide along rims when the direction turns, by more than the rounding explains. Searches
    /// then end in a few steps if the shape tells where a point of such a rim, or of a corner, has gone to; without
    /// that they take longer.
    virtual bool HasRims() const { return false; }
    virtual VEQTYV3Vector FollowSupportPoint(const VEQTYV3Vector& point, const VEQTYV3Vector& direction,
                                             const VEQTYV3Vector& newDirection) const {
        return point + GetRounding() * (newDirection - direction);
    }
    /// Sets the record's point from its feature.
    virtual TYVDynHRESULT GetFeaturePoint(VEQDynSupportMappingData& record) const;
    /// Outward normal at the record's feature.
    virtual TYVDynHRESULT GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const;
    /// Smallest feature that holds the support points of a contact, up to three of them; others are null. Points closer
    /// than the tolerance count as one.
    virtual VEQDynSupportFeature FindSupportFeature(const VEQTYV3Vector& point,
                                                    const VEQDynSupportMappingData* const (&records)[3],
                                                    double tolerance) const;
    /// The face, line or point of the surface that looks most along a unit direction of the shape's frame; a curved
    /// face is cut to a polygon. Of a shape that doesn't know better it is the support point.
    virtual void GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const;
    virtual int GetNbFeatures() const = 0;

    // Contacts

    /// Number of contacts that hold the shape at rest.
    virtual int GetNbRestingContacts() const { return 3; }
    /// Free room of a point outside a solid or, unless `outside`, inside a container. Nothing for shapes that small
    /// spheres do not touch.
    virtual std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const;
    /// A container holds only spheres smaller than this.
    virtual double GetContainerRadius() const { return std::numeric_limits<double>::infinity(); }
    /// Contact of a small sphere that touches the shape from outside, or, for a container, its wall from inside. The
    /// normal points to the free side; the depth is positive.
    bool ComputeSphereContact(const VEQTYV3Vector& centre, double radius, VEQTYV3Vector& normal, double& depth,
                              bool outside) const;
    /// Null for everything but meshes.
    virtual VEQDynDistanceField* GetDistanceField() const { return nullptr; }

    // Compounds

    /// Whether the other shape lives as long as this one: it is this one, or held by it as a part, a bounding or an
    /// approximated shape, directly or through other shapes.
    bool KeepsAlive(const VEQDynShape& other) const;
    /// Enters a compound that is going to hold this shape. False when the shape keeps the compound alive.
    bool AddContainer(VEQDynShape& compound);
    void RemoveContainer(VEQDynShape& compound);
    /// Whether the other shape holds this one, directly or through other compounds.
    bool IsContainedIn(const VEQDynShape& other) const;
    /// To be called after a change of geometry or parts: counts it, also for the compounds that hold the shape.
    virtual void NotifyChange();
    const Revision& GetRevision() const { return revision_; }
    /// Of the materials that parts of the shape bring along.
    virtual Revision GetSurfaceRevision() const { return {}; }

    /// Triangulates a convex solid and keeps the mesh in the meta data. The tolerance is the
    /// largest distance between chord and surface; 0 or less lets the shape choose. Null, and nothing changes, for
    /// other kinds.
    VEQDynMesh* ComputeTriangulation(double tolerance, const VEQIPolyMeshCreator* creator = nullptr);

protected:
    VEQDynShape(VEQMemAllocator& allocator, TYVDynShapeEnum kind);
    ~VEQDynShape() override;

    void SetKind(TYVDynShapeEnum kind) { kind_ = kind; }

    /// Copies the support points of a contact that differ from each other to the front of the list; returns their
    /// number. Two records of one feature whose points are closer than the tolerance count as one.
    static int GetDistinctRecords(const VEQDynSupportMappingData* const (&records)[3], double tolerance,
                                  const VEQDynSupportMappingData* (&distinct)[3]);

private:
    TYVDynShapeEnum kind_;
    double contactTolerance_ = 0.0;
    Revision revision_;
    VEQDynShapeMetaData metaData_;
    std::vector<VEQDynShape*> containers_;  // compounds that hold the shape, not referenced
};
