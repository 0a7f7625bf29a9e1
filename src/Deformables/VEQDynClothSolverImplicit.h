#pragma once

#include <Eigen/Core>

#include "Deformables/SoftBodyGrip.h"
#include "Deformables/VEQDynClothSolver.h"

/// Moves a cloth by one implicit step for all springs at once, with filtered conjugate gradients: fixed vertices and
/// those that lie on something are free only where nothing holds them (Baraff and Witkin, Large Steps in Cloth
/// Simulation, 1998).
///
/// Bodies that vertices are fixed to take part in the solution, so that even light ones may hang on a heavy cloth. What
/// it makes them do reaches them as an impulse, in their next step. What joints and springs hold also feels the inertia
/// of the vertices on it (`SoftBodyGrip`).
class VEQDynClothSolverImplicit final : public VEQDynClothSolver {
public:
    explicit VEQDynClothSolverImplicit(VEQDynCloth& cloth);
    ~VEQDynClothSolverImplicit() override { VEQDynClothSolverImplicit::LetGo(); }

    int Step(double h) override;
    void PushOthers(double h) override;
    void FixVertex(int i) override;
    void ReleaseVertex(int i) override;
    void StandStill() override;
    void LetGo() override { grips_.LetGo(/*ofAll*/ true); }

private:
    enum Hold : char {
        eFree,
        eOnPlane,
        eStuck,
        eFixed
    };  // on a plane it slides; stuck vertices go with what they touch
    /// Vector of which the processor works on all parts at once; the last one is 0. The solution need not be exact, but
    /// passes through the springs very often.
    using Quick = Eigen::Vector4f;
    static Quick MakeQuick(const VEQTYV3Vector& v) { return Eigen::Vector4d(v.x, v.y, v.z, 0.0).cast<float>(); }
    static VEQTYV3Vector Export(const Quick& v) { return {v[0], v[1], v[2]}; }
    /// What a spring adds to the matrix between its ends: way wayᵀ + across · I.
    struct Entry {
        float parts[4];  // of the way, and then across
        int a, b;
        Quick GetParts() const { return Eigen::Map<const Quick, Eigen::Unaligned>(parts); }
    };
    struct Columns {
        Quick x = Quick::Zero(), y = Quick::Zero(), z = Quick::Zero();
        Quick operator*(const Quick& v) const { return v[0] * x + v[1] * y + v[2] * z; }
    };
    /// Symmetric matrix.
    struct Block {
        float xx, yy, zz, xy, xz, yz;
        Columns GetColumns() const { return {{xx, xy, xz, 0.0f}, {xy, yy, yz, 0.0f}, {xz, yz, zz, 0.0f}}; }
        VEQTYV3Vector operator*(const VEQTYV3Vector& v) const {
            return {xx * v.x + xy * v.y + xz * v.z, xy * v.x + yy * v.y + yz * v.z, xz * v.x + yz * v.y + zz * v.z};
        }
    };
    /// Body that feels vertices. After those of the vertices each vector has two entries for it: for the velocity of
    /// its centre of mass, and for its spin.
    struct Carrier {
        VEQDynPhysical* body;
        VEQTYV3Vector centre;
        double mass;
        SoftBodyGrip::Matrix inertia;  // of what joints and springs tie to it, too
        SoftBodyGrip::Matrix inverse;  // of that and of its passengers
    };
    static VEQDynTwist Multiply(const SoftBodyGrip::Matrix& matrix, const VEQDynTwist& v);
    struct Passenger {
        std::size_t vertex, carrier;  // the latter by its first entry
        VEQTYV3Vector arm;            // from the centre
        VEQTYV3Vector jump;           // of a fixed one's velocity since the last step, with the body
        bool slides = false;          // on the body: it goes along only where that pushes it

        /// Of a velocity or a force, that which the vertex shares with the body.
        VEQTYV3Vector normal = {};
        VEQTYV3Vector GetShared(const VEQTYV3Vector& v) const { return slides ? Dot(normal, v) * normal : v; }
    };

    void FindCarriers(double share);
    double GetAllowedSpeed(std::size_t i, double h) const;
    void TakeOverContacts(double h);
    void FindTouchingPassengers();
    void AddSprings(double h);
    void InvertDiagonal();
    void InvertDiagonal(std::size_t i);
    bool IsTouching(std::size_t i) const { return i < holds_.size() && (holds_[i] == eOnPlane || holds_[i] == eStuck); }
    void InvertCarriers();
    SoftBodyGrip::Matrix FindInertia(const VEQDynPhysical& body) const;
    SoftBodyGrip::Matrix GetAxes() const;
    void FilterVelocities(VertexVectors& velocities) const;
    void HandOnForces(VertexVectors& forces) const;
    void Multiply(const VertexVectors& x, VertexVectors& product);
    int Solve();
    int Search(double goal);
    void Pull();
    void CarryPassengers(ModelArray<Quick>& velocities) const;
    double PullCarriers();
    void PushCarriers(double share, double h);
    void TakeAnswers(double h);
    void Expect(const Carrier& carrier, std::size_t number, double h);
    VEQTYV3Vector GetAlong(std::size_t i, const VEQTYV3Vector& velocity) const;
    VEQTYV3Vector GetSliding(std::size_t i);
    void MeasureConstraints();
    double GetMostFriction(std::size_t i, bool withBlow = true) const;
    double AdjustHolds();
    VEQTYV3Vector Rub(std::size_t i, const VEQTYV3Vector& friction);
    double Stop(std::size_t i, Hold hold, const VEQTYV3Vector& missing);
    double LetGo(std::size_t i, Hold hold, const VEQTYV3Vector& friction);
    Passenger* FindTouching(std::size_t i);
    double GetMissingSpeed(std::size_t i) const;
    void CatchFalling();
    void ExpectFriction(double effective);

    VertexVectors changes_;        // of the velocities in the last step, but for those that contacts demanded
    VertexVectors displacements_;  // of the last step
    VertexVectors ways_;           // expected in the step under way
    VertexVectors prescribed_;     // changes of velocity that contacts demand
    VertexVectors rightHandSide_;
    VertexVectors constraintForces_;  // what holds vertices on others, times the step
    VertexVectors friction_;          // on vertices that slide: impulses in a step, forces between two
    ModelArray<Hold> holds_;
    ModelArray<Carrier> carriers_;
    ModelArray<Passenger> passengers_;
    std::vector<MobilityListener::Pull> pullsOnCarrier_;
    SoftBodyGrips grips_;
    std::size_t nbTouching_ = 0;  // the last ones only touch their bodies
    ModelArray<Entry> entries_;
    ModelArray<Quick> factors_, pulls_;     // in a product
    ModelArray<VEQTYV3x3Matrix> diagonal_;  // of the vertices
    ModelArray<Block> inverses_;            // of its blocks
    VertexVectors residual_, direction_, product_, preconditioned_;
    ModelArray<Quick> remainders_, answers_, moves_;  // residual, preconditioned, and solution in the search
    ModelArray<Columns> columns_;
    double formerStep_ = 0.0, effectiveStep_ = 0.0;  // effective: that the solution sees
};
