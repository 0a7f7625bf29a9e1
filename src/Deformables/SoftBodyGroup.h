#pragma once

#include <Eigen/SparseCore>
#include <array>
#include <utility>
#include <vector>

#include "Deformables/DeformableView.h"
#include "Deformables/ProjectiveSystem.h"
#include "Support/SparseDirectSolver.h"

class VEQDynSoftBody;

/// Soft bodies that may touch each other within a step, and so take it together.
///
/// In each iteration every body moves by its own matrix. A touch is a spring between a place on the one and a place on
/// the other, which pushes both alike and comes to hold exactly, as the contacts of `SoftBodySupports` do. How the
/// bodies move as wholes is found for all at once: so a light one bears a heavy one, and they only exchange momentum.
class SoftBodyGroup {
public:
    /// Takes a body through the step, with all that it has to do with.
    static void Advance(VEQDynSoftBody& first, double h);

private:
    struct Member {
        VEQDynSoftBody* body;
        DeformableView view;
        VEQTYV3Vector origin = {};  // of its frame, in world axes like all that follows
        // Vertices, when the step began and where they are now; in between the whole has gone there:
        std::vector<VEQTYV3Vector> start = {}, now = {};
        VEQTYV3Vector centre = {}, way = {};
        VEQTYV3x3Matrix turn{1.0};
        int firstWhole = 0;
        std::vector<Eigen::Index> wholeOfCarrier = {};
    };
    /// Between some vertices of a member.
    struct Place {
        int member;
        int nb;
        std::array<int, 3> vertices;
        std::array<double, 3> shares;
    };
    struct Touch {
        Place first, second;
        VEQTYV3Vector normal;         // from the second one to the first one
        std::array<int, 2> features;  // vertex and −1, or two edges
        double friction;
        double stiffness = 0.0;
        VEQTYV3Vector apart = {};  // way from the second place to the first one that it pulls them to
        VEQTYV3Vector load = {}, force = {};
    };
    struct Pair {
        int one, other;
        bool oneLooks = false, otherLooks = false;  // who has the other one as a collidable
        std::pair<int, int> GetNumbers() const { return {one, other}; }
    };

    explicit SoftBodyGroup(double h) : h_(h) {}
    static std::vector<Pair> FindPartners(std::vector<VEQDynSoftBody*>& bodies);
    static void KeepNearPairs(const std::vector<VEQDynSoftBody*>& bodies, std::vector<Pair>& pairs);
    static std::vector<SoftBodyGroup> MakeGroups(const std::vector<VEQDynSoftBody*>& bodies,
                                                 const std::vector<Pair>& pairs, double h);
    void FindPositions();
    void Look();
    bool FindTouches();
    void FindTouchesOfVertices(int of, int on);
    void FindTouchesOfEdges(int one, int other);
    bool IsKnown(const Touch& touch) const;
    void Add(Touch touch, double distance);
    void Prepare();
    void NumberWholes();
    void PrepareWholes();
    struct Lever {
        Eigen::Index row;  // of a whole
        Eigen::Matrix<double, 3, 6> motion;
    };
    template <class Visit>
    void ForEachSpring(Visit visit);
    template <class Visit>
    void ForEachCarrier(Visit visit);
    void Iterate();
    double Balance();
    void ComputeForces();
    void TellTouches() const;
    static VEQTYV3Vector Mix(const Place& place, const std::vector<VEQTYV3Vector>& vertices);
    VEQTYV3Vector Find(const Place& place) const;
    double GetStiffness(const Place& place) const;
    SparseMatrixView GetResistance() const {
        return {static_cast<int>(resistance_.rows()), resistance_.outerIndexPtr(), resistance_.innerIndexPtr(),
                resistance_.valuePtr()};
    }

    double h_;
    std::vector<Member> members_;
    std::vector<Pair> pairs_;
    std::vector<Touch> touches_;
    int nbWholes_ = 0;
    Eigen::SparseMatrix<double, Eigen::RowMajor> resistance_;  // of the wholes to each other, upper half
    SparseDirectSolver factor_;
};
