#include "Deformables/GroupConstraints.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "Deformables/RotationExtraction.h"

namespace {

template <class Array>
auto& At(Array& array, int i) {
    return array[static_cast<std::size_t>(i)];
}

VEQTYV3Vector ComputeMean(const VertexVectors& x, std::span<const int> vertices) {
    VEQTYV3Vector sum;
    for (const int v : vertices)
        sum += At(x, v);
    return sum / static_cast<double>(vertices.size());
}

}  // namespace

void GroupConstraints::AddTo(ProjectiveSystem& system) const {
    for (const Group& group : groups_) {
        for (const int v : group.vertices)
            system.AddPull(v, group.weight);
    }
}

// Points

void FixConstraints::Add(const DeformableView& view, const VertexVectors& x, int vertex, double weight,
                         double stiffness, VEQDynPositionable* body) {
    AddGroup({&vertex, 1}, weight);
    anchors_.push_back({{}, Body(body), stiffness});
    SetPoint(view, GetNb() - 1, At(x, vertex));
}

VEQTYV3Vector FixConstraints::GetPoint(const DeformableView& view, int i) const {
    const Anchor& anchor = At(anchors_, i);
    return anchor.body ? view.See(*anchor.body) * anchor.point : anchor.point;
}

void FixConstraints::SetPoint(const DeformableView& view, int i, const VEQTYV3Vector& point) {
    Anchor& anchor = At(anchors_, i);
    anchor.point = anchor.body ? view.See(*anchor.body).Inverse() * VEQTYV3Point(point) : VEQTYV3Point(point);
}

VEQDynPhysical* FixConstraints::GetBody(int i) const {
    VEQDynPositionable* body = At(anchors_, i).body.Get();
    return body && body->IsCollidable() ? static_cast<VEQDynCollidable*>(body)->AsPhysical() : nullptr;
}

void FixConstraints::Project(const DeformableView& view, const VertexVectors& x, VertexVectors& rightHandSide) const {
    for (int i = 0; i < GetNb(); ++i) {
        const int v = GetVertices(i)[0];
        const double stiffness = At(anchors_, i).stiffness;
        At(rightHandSide, v) += GetWeight(i) * (stiffness * GetPoint(view, i) + (1.0 - stiffness) * At(x, v));
    }
}

// Axes

void CylinderConstraints::Add(const DeformableView& view, const VertexVectors& x, int vertex, double weight,
                              VEQDynPositionable& a, const VEQTYV3Point& pointOfA, VEQDynPositionable& b,
                              const VEQTYV3Point& pointOfB) {
    AddGroup({&vertex, 1}, weight);
    const VEQTYV3Point from = view.See(a) * pointOfA, to = view.See(b) * pointOfB;
    const VEQTYV3Vector axis = to - from, arm = At(x, vertex) - VEQTYV3Vector(from);
    const double place = axis.SquareNorm() > 0.0 ? Dot(arm, axis) / axis.SquareNorm() : 0.0;
    axes_.push_back({Body(&a), Body(&b), pointOfA, pointOfB, place, (arm - place * axis).Norm()});
}

void CylinderConstraints::Project(const DeformableView& view, const VertexVectors& x,
                                  VertexVectors& rightHandSide) const {
    for (int i = 0; i < GetNb(); ++i) {
        const Axis& axis = At(axes_, i);
        const int v = GetVertices(i)[0];
        const VEQTYV3Vector from = view.See(*axis.a) * axis.pointOfA;
        const VEQTYV3Vector direction = VEQTYV3Vector(view.See(*axis.b) * axis.pointOfB) - from;
        const VEQTYV3Vector centre = from + axis.place * direction;
        VEQTYV3Vector outward = At(x, v) - centre;
        if (direction.SquareNorm() > 0.0) {
            outward -= Dot(direction, outward) / direction.SquareNorm() * direction;
        }
        const double distance = outward.Norm();
        const VEQTYV3Vector target = distance > 0.0 ? centre + axis.radius / distance * outward : At(x, v);
        At(rightHandSide, v) += GetWeight(i) * target;
    }
}

// Forms

void ShapeMatchingConstraints::Add(const DeformableView& view, const VertexVectors& x, std::span<const int> vertices,
                                   double weight, double stiffness, VEQDynPositionable* body) {
    AddGroup(vertices, weight);
    const VEQTYV3Vector centre = ComputeMean(x, vertices);
    Form form{VertexVectors(forms_.get_allocator()), stiffness, {}, Body(body), {}};
    for (const int v : vertices)
        form.offsets.push_back(At(x, v) - centre);
    if (body) {
        form.bodyOffset = view.See(*body);
        form.bodyOffset.SetVector(form.bodyOffset.GetVector() - centre);
    }
    forms_.push_back(std::move(form));
}

void ShapeMatchingConstraints::Project(const DeformableView& view, const VertexVectors& x,
                                       VertexVectors& rightHandSide) {
    constexpr int nbTurns = 5;
    constexpr double smallestTurn = 1e-9f;
    for (int i = 0; i < GetNb(); ++i) {
        const std::span<const int> vertices = GetVertices(i);
        Form& form = At(forms_, i);
        const VEQTYV3Vector centre = ComputeMean(x, vertices);
        VEQTYV3x3Matrix sum(0.0);
        for (std::size_t k = 0; k < vertices.size(); ++k)
            sum += VEQTYV3x3Matrix::OuterProduct(At(x, vertices[k]) - centre, form.offsets[k]);
        ExtractRotation(sum, form.rotation, nbTurns, smallestTurn);
        const VEQTYV3x3Matrix rotation = form.rotation.GetMatrix();
        if (form.body) {
            view.Place(*form.body,
                       {centre + rotation * form.bodyOffset.GetVector(), rotation * form.bodyOffset.GetMatrix()});
        }
        for (std::size_t k = 0; k < vertices.size(); ++k) {
            const VEQTYV3Vector& now = At(x, vertices[k]);
            const VEQTYV3Vector goal = centre + rotation * form.offsets[k];
            At(rightHandSide, vertices[k]) += GetWeight(i) * (now + form.stiffness * (goal - now));
        }
    }
}

// Lines and planes

void ReducedDimensionConstraints::Add(std::span<const int> vertices, double weight, bool toPlane, double largestMove) {
    AddGroup(vertices, weight);
    limits_.push_back({toPlane, largestMove});
}

void ReducedDimensionConstraints::Project(const VertexVectors& x, VertexVectors& rightHandSide) const {
    for (int i = 0; i < GetNb(); ++i) {
        const std::span<const int> vertices = GetVertices(i);
        const Limit& limit = At(limits_, i);
        const VEQTYV3Vector centre = ComputeMean(x, vertices);
        Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
        for (const int v : vertices) {
            const VEQTYV3Vector arm = At(x, v) - centre;
            const Eigen::Vector3d column(arm.x, arm.y, arm.z);
            spread += column * column.transpose();
        }
        // The last direction is that of the widest spread.
        const Eigen::Matrix3d directions = Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>(spread).eigenvectors();
        for (const int v : vertices) {
            const VEQTYV3Vector arm = At(x, v) - centre;
            VEQTYV3Vector reduced;
            for (int k = 2; k >= (limit.toPlane ? 1 : 2); --k) {
                const VEQTYV3Vector axis(directions(0, k), directions(1, k), directions(2, k));
                reduced += Dot(axis, arm) * axis;
            }
            VEQTYV3Vector move = reduced - arm;
            const double way = move.Norm();
            if (way > limit.largestMove) move *= std::max(limit.largestMove, 0.0) / way;
            At(rightHandSide, v) += GetWeight(i) * (At(x, v) + move);
        }
    }
}

// Volumes

namespace {

double ComputeSixVolumes(const SurfaceTriangles& triangles, const VertexVectors& x) {
    double sum = 0.0;
    for (std::size_t t = 0; t < triangles.size(); t += 3)
        sum += Dot(At(x, triangles[t]), Cross(At(x, triangles[t + 1]), At(x, triangles[t + 2])));
    return sum;
}

}  // namespace

void PressureConstraints::Add(const VertexVectors& x, std::span<const int> triangles, double weight, double value) {
    std::vector<int> vertices(triangles.begin(), triangles.end());
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    AddGroup(vertices, weight);
    volumes_.push_back(
        {SurfaceTriangles(triangles.begin(), triangles.end(), volumes_.get_allocator()), 0.0, true, value});
    volumes_.back().atRest = ComputeSixVolumes(volumes_.back().triangles, x);
}

void PressureConstraints::AddTo(ProjectiveSystem& system, int nbVertices) const {
    for (const Group& group : groups_) {
        for (int v = 0; v < nbVertices; ++v)
            system.AddPull(v, group.weight);
    }
}

double PressureConstraints::ComputeVolume(int i, const VertexVectors& x) const {
    return ComputeSixVolumes(At(volumes_, i).triangles, x);
}

void PressureConstraints::SetPressure(bool isRatio, double value) {
    for (Volume& volume : volumes_) {
        volume.isRatio = isRatio;
        volume.value = value;
    }
}

void PressureConstraints::Project(const VertexVectors& x, VertexVectors& rightHandSide) {
    constexpr int nbSteps = 10;
    constexpr double exact = 1e-10f;
    for (int i = 0; i < GetNb(); ++i) {
        const Volume& volume = At(volumes_, i);
        const double target = volume.isRatio ? volume.atRest * volume.value : volume.value;
        places_ = x;
        for (int step = 0; step < nbSteps; ++step) {
            const double error = ComputeSixVolumes(volume.triangles, places_) - target;
            if (std::abs(error) < exact) break;
            gradient_.assign(x.size(), {});
            for (std::size_t t = 0; t < volume.triangles.size(); t += 3) {
                for (std::size_t k = 0; k < 3; ++k) {
                    const VEQTYV3Vector& next = At(places_, volume.triangles[t + (k + 1) % 3]);
                    const VEQTYV3Vector& last = At(places_, volume.triangles[t + (k + 2) % 3]);
                    At(gradient_, volume.triangles[t + k]) += Cross(next, last);
                }
            }
            const double square =
                std::accumulate(gradient_.begin(), gradient_.end(), 0.0,
                                [](double sum, const VEQTYV3Vector& g) { return sum + g.SquareNorm(); });
            if (!(square > 0.0)) break;
            for (const int v : GetVertices(i))
                At(places_, v) -= error / square * At(gradient_, v);
        }
        for (std::size_t v = 0; v < x.size(); ++v)
            rightHandSide[v] += GetWeight(i) * places_[v];
    }
}

void CenterAlignments::Add(const VertexVectors& x, std::span<const int> triangles, double weight,
                           const VEQTYV3Vector& point, const VEQTYV3Vector& direction) {
    std::vector<int> vertices(x.size());
    std::iota(vertices.begin(), vertices.end(), 0);
    AddGroup(vertices, weight);
    lines_.push_back({SurfaceTriangles(triangles.begin(), triangles.end(), lines_.get_allocator()), point, direction});
}

void CenterAlignments::Project(const VertexVectors& x, VertexVectors& rightHandSide) const {
    for (int i = 0; i < GetNb(); ++i) {
        const Line& line = At(lines_, i);
        double volume = 0.0;
        VEQTYV3Vector moment;
        for (std::size_t t = 0; t < line.triangles.size(); t += 3) {
            const VEQTYV3Vector &a = At(x, line.triangles[t]), &b = At(x, line.triangles[t + 1]),
                                &c = At(x, line.triangles[t + 2]);
            const double part = Dot(a, Cross(b, c));
            volume += part;
            moment += part * (a + b + c);
        }
        VEQTYV3Vector move;
        if (volume != 0.0) {
            const VEQTYV3Vector centre = moment / (4.0 * volume);
            move = line.point + Dot(centre - line.point, line.direction) * line.direction - centre;
        }
        for (std::size_t v = 0; v < x.size(); ++v)
            rightHandSide[v] += GetWeight(i) * (x[v] + move);
    }
}
