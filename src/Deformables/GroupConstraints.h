#pragma once

#include <span>
#include <vector>

#include "Deformables/DeformableView.h"
#include "Deformables/MakeRoom.h"
#include "Deformables/ProjectiveSystem.h"
#include "Deformables/SoftBodySupports.h"
#include "Frame/VEQDynPublicRef.h"

/// Base of the kinds that tie vertices to places, to bodies or to each other as a group; see `ElementConstraints`.
class GroupConstraints {
public:
    explicit GroupConstraints(VEQMemAllocator& allocator) : groups_(allocator) {}

    int GetNb() const { return groups_.size(); }
    std::span<const int> GetVertices(int i) const { return groups_[i].vertices; }
    double GetWeight(int i) const { return groups_[i].weight; }
    double GetBaseWeight(int i) const { return GetWeight(i); }
    /// Each vertex is pulled to a place.
    void AddTo(ProjectiveSystem& system) const;

protected:
    using Body = VEQDynPublicRef<VEQDynPositionable>;
    struct Group {
        ModelArray<int> vertices;
        double weight;
    };
    /// Without memory it throws and adds nothing. Otherwise there is room in the kind's own array as well.
    template <class OwnArray>
    void AddGroup(std::span<const int> vertices, double weight, OwnArray& ownArray) {
        Group group = {ModelArray<int>(vertices.begin(), vertices.end(), groups_.get_allocator()), weight};
        MakeRoomForOneMore(groups_, ownArray);
        groups_.push_back(std::move(group));
    }

    ModelArray<Group> groups_;
};

/// Holds vertices at points, of a body or of the soft body's own frame. A stiffness below 1 lets them give way.
class FixConstraints : public GroupConstraints {
public:
    explicit FixConstraints(VEQMemAllocator& allocator) : GroupConstraints(allocator), anchors_(allocator) {}
    void Add(const DeformableView& view, const VertexVectors& x, int vertex, double weight, double stiffness,
             VEQDynPositionable* body);
    void Clear();
    void AddTo(ProjectiveSystem& system) const;
    /// Where they hold in this step. Bodies feel it on request.
    void AddTo(SoftBodySupports& supports, const DeformableView& view, double h, bool withBodies) const;
    VEQTYV3Vector GetPoint(const DeformableView& view, int i) const;
    void SetPoint(const DeformableView& view, int i, const VEQTYV3Vector& point);
    /// That may feel the vertex; null for none.
    VEQDynPhysical* GetBody(int i) const;
    /// Calls `visit` with what the vertices are held by, once for those that follow each other.
    void VisitHolders(const auto& visit) const {
        const VEQDynPositionable* former = nullptr;
        for (const Anchor& anchor : anchors_) {
            if (anchor.body.Get() != former) visit(anchor.body.Get());
            former = anchor.body.Get();
        }
    }
    /// Force for each unit of distance between vertex and point.
    double GetStrength(int i) const { return GetWeight(i) * anchors_[i].stiffness; }

private:
    struct Anchor {
        VEQTYV3Point point;  // in the frame of the body, if there is one
        Body body;
        double stiffness;
    };
    ModelArray<Anchor> anchors_;
};

/// Keeps vertices at their distance from an axis, which runs from a point of one body to a point of another one, and at
/// their place along it.
class CylinderConstraints : public GroupConstraints {
public:
    explicit CylinderConstraints(VEQMemAllocator& allocator) : GroupConstraints(allocator), axes_(allocator) {}
    void Add(const DeformableView& view, const VertexVectors& x, int vertex, double weight, VEQDynPositionable& a,
             const VEQTYV3Point& pointOfA, VEQDynPositionable& b, const VEQTYV3Point& pointOfB);
    void AddForces(const DeformableView& view, const VertexVectors& x, VertexVectors& forces) const;
    /// Force on the vertex, which is free to go round the axis. Its whole is the caller's.
    PushFromOutside GetPush(const DeformableView& view, const VertexVectors& x, int i) const;
    void VisitHolders(const auto& visit) const {
        for (const Axis& axis : axes_) {
            visit(axis.a.Get());
            visit(axis.b.Get());
        }
    }

private:
    struct Axis {
        Body a, b;
        VEQTYV3Point pointOfA, pointOfB;
        double place;  // along the axis, as a share of its length
        double radius;
    };
    ModelArray<Axis> axes_;
};

/// Pulls groups back to their form at rest, wherever it has moved. A body may go along with it.
class ShapeMatchingConstraints : public GroupConstraints {
public:
    explicit ShapeMatchingConstraints(VEQMemAllocator& allocator) : GroupConstraints(allocator), forms_(allocator) {}
    void Add(const DeformableView& view, const VertexVectors& x, std::span<const int> vertices, double weight,
             double stiffness, VEQDynPositionable* body);
    void AddTo(ProjectiveSystem& system) const;
    void AddForces(const VertexVectors& x, VertexVectors& forces);
    /// Bodies follow their forms.
    void PlaceBodies(const DeformableView& view, const VertexVectors& x) const;
    void VisitBodies(const auto& visit) const {
        for (const Form& form : forms_)
            visit(form.body.Get());
    }

private:
    struct Form {
        VertexVectors offsets;  // from the centre, at rest
        double stiffness;
        VEQTYVQuaternion rotation;  // found last time
        Body body;
        VEQTYVTransformation bodyOffset;  // from the centre
    };
    ModelArray<Form> forms_;
};

/// Flattens groups to a line or a plane, whatever lies nearest.
class ReducedDimensionConstraints : public GroupConstraints {
public:
    explicit ReducedDimensionConstraints(VEQMemAllocator& allocator)
        : GroupConstraints(allocator), limits_(allocator) {}
    void Add(std::span<const int> vertices, double weight, bool toPlane, double largestMove);
    void AddForces(const VertexVectors& x, VertexVectors& forces) const;

private:
    struct Limit {
        bool toPlane;
        double largestMove;  // in one projection
    };
    ModelArray<Limit> limits_;
};

/// Triangles of a closed surface, as groups of three vertices.
using SurfaceTriangles = ModelArray<int>;

/// Keeps the volume within triangles: a share of that at rest, or a number of its own. Volumes are measured six times
/// over.
///
/// The weight counts for the displacement that brings the volume back. Only one pattern of displacements changes a
/// volume, its gradient, so the system learns of that alone how stiff it is (Sherman and Morrison, 1950).
class PressureConstraints : public GroupConstraints {
public:
    explicit PressureConstraints(VEQMemAllocator& allocator) : GroupConstraints(allocator), volumes_(allocator) {}
    void Add(const VertexVectors& x, std::span<const int> triangles, double weight, double value);
    /// The volume changes as it would have where it was measured last.
    void AddForces(const VertexVectors& x, VertexVectors& forces) const;
    /// Begins a step.
    void Prepare(const VertexVectors& x, ProjectiveSystem& system, SoftBodySupports& supports);
    /// Finds out how the body answers to each pressure, unless it does so nearly as it did before.
    void Measure(const VertexVectors& x, ProjectiveSystem& system, SoftBodySupports& supports);
    /// Corrects the answer that the body would give without pressures.
    void Stiffen(SoftBodySupports::Motion& motion);
    /// The same for what resists on carriers that others push, too.
    void Stiffen(Eigen::MatrixXd& resistance) const;
    void SetPressure(bool isRatio, double value);
    double ComputeVolume(int i, const VertexVectors& x) const;

private:
    struct Volume {
        SurfaceTriangles triangles;
        double atRest;
        bool isRatio;
        double value;
    };
    struct Gradient {
        double square, volume;
    };
    Gradient ComputeGradient(int i, const VertexVectors& x, VertexVectors& gradient) const;
    void FindAnswers(ProjectiveSystem& system, SoftBodySupports& supports);

    struct Form {
        VertexVectors places, gradient;  // when it was measured
        Gradient now{0.0, 0.0};
    };

    ModelArray<Volume> volumes_;
    struct Answer {
        VertexVectors gradient;
        double give = 0.0;                // of the volume to a pressure, apart from the body; infinite: no pressure
        double strength = 0.0;            // how much more than the body it resists to a change of volume
        SoftBodySupports::Motion motion;  // by the gradient as forces
    };
    std::vector<Form> forms_;
    std::vector<Answer> answers_;
    int revision_ = -1;  // of the system, for the answers
    Eigen::LDLT<Eigen::MatrixXd> factor_;
    Eigen::VectorXd shares_;
};

/// Keeps the centre of the volume within triangles on a line, by moving all vertices alike.
class CenterAlignments : public GroupConstraints {
public:
    explicit CenterAlignments(VEQMemAllocator& allocator) : GroupConstraints(allocator), lines_(allocator) {}
    void Add(const VertexVectors& x, std::span<const int> triangles, double weight, const VEQTYV3Vector& point,
             const VEQTYV3Vector& direction);
    void AddForces(const VertexVectors& x, VertexVectors& forces) const;
    /// Force on one vertex, as if it acted on the centre. Its whole is the caller's.
    PushFromOutside GetPush(const VertexVectors& x, int i) const;

private:
    struct Line {
        SurfaceTriangles triangles;
        VEQTYV3Vector point, direction;
        double atRest;  // volume; infinite for a flat surface
    };
    /// Volumes are measured six times over, and from the middle of the surface.
    struct Volume {
        double size;
        double most;           // if triangles were corners of cubes around the middle
        VEQTYV3Vector moment;  // four times that of the volume
        VEQTYV3Vector middle;
    };
    static Volume Measure(const SurfaceTriangles& triangles, const VertexVectors& x);
    ModelArray<Line> lines_;
};
