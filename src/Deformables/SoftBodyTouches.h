#pragma once

#include <array>
#include <map>
#include <ranges>
#include <utility>
#include <vector>

#include "Deformables/DeformableView.h"
#include "Deformables/SoftBodySupports.h"

class VEQDynSoftBody;

/// Where soft bodies touch each other within a step, and what they carry there; in world axes and the host's units.
///
/// A touch is a spring between a vertex of the one and a triangle of the other, or between an edge of each. It pushes
/// both alike and comes to hold exactly, as the contacts of `SoftBodySupports` do. Layers of one body touch each other
/// in the same way.
class SoftBodyTouches {
public:
    /// On which side of another body's surface the vertices of a body stay, if they look out for it.
    enum class Side { eAny, eOutside, eInside };
    /// Two that may touch each other.
    struct Pair {
        int one, other;
        Side sideOfOne = Side::eAny, sideOfOther = Side::eAny;
        std::pair<int, int> GetNumbers() const { return {one, other}; }
    };
    struct Touch {
        int one, other;               // bodies
        std::array<int, 2> features;  // a vertex and −1, or two edges; within a body as `SelfCollisions` names them
        /// The sum of shares by places is the way from the place on the other one to that on the first one.
        struct Vertex {
            int body, number;
            double share;
        };
        std::array<Vertex, 4> vertices;
        double friction;
        VEQTYV3Vector normal = {};                   // from the other one to the first one
        double stiffness = 0.0, ownStiffness = 0.0;  // own: before `LoadPaths` adds to it
        VEQTYV3Vector apart = {};                    // way that it pulls the places to
        double keptDepth = 0.0;                      // by which they are left within each other
        double missing = 0.0;                        // of the way apart that they should have gone since
        VEQTYV3Vector load = {}, force = {};
        double stiffnessOfLoad = 0.0;  // that it had when it came to carry that
        ContactHold hold = {};

        /// Of two layers of one body.
        bool IsWithin() const { return one == other; }
    };

    /// Returns the number by which all others know the body.
    int AddBody(VEQDynSoftBody& body);
    void AddPair(const Pair& pair) { pairs_.push_back(pair); }
    /// Looks where the vertices are now. Returns whether there are new ones.
    bool Find();
    std::vector<Touch>& GetAll() { return touches_; }
    void ComputeForces();
    /// Takes over the forces as loads.
    void Settle();
    /// For the next step and for the host.
    void Tell() const;

private:
    struct Body {
        VEQDynSoftBody* body;
        DeformableView view;
        VEQTYV3Vector origin;  // of its frame
        // Vertices, when the step began and where they are now; in between the whole has gone there:
        std::vector<VEQTYV3Vector> start = {}, now = {};
        VEQTYV3Vector centre = {}, way = {};
        VEQTYV3x3Matrix turn{1.0};
    };
    void Look(Body& body) const;
    void FindThoseOfVertices(int of, int on, Side side);
    void FindThoseOfEdges(int one, int other);
    void FindThoseWithin(int number);
    /// Bodies and features, with the number of the touch.
    auto GetKnown(int one, int other, const std::array<int, 2>& features) const {
        const auto [first, end] = numbers_.equal_range({one, other, features[0], features[1]});
        return std::ranges::subrange(first, end);
    }
    bool IsKnown(int one, int other, const std::array<int, 2>& features) const {
        return !GetKnown(one, other, features).empty();
    }
    void Add(Touch touch, double distance);
    VEQTYV3Vector Measure(const Touch& touch, std::vector<VEQTYV3Vector> Body::*places) const;

    std::vector<Body> bodies_;
    std::vector<Pair> pairs_;
    std::vector<Touch> touches_;
    std::multimap<std::array<int, 4>, std::size_t> numbers_;  // of touches; see `GetKnown`
    bool hasLooked_ = false;
};
