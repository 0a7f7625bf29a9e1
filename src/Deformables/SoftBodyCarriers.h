#pragma once

#include <Eigen/Cholesky>
#include <array>
#include <vector>

#include "Deformables/GroupConstraints.h"

/// Bodies that vertices of a soft body are fixed to, and that feel them.
///
/// In each iteration the vertices first move as if the bodies did not give way. Each body then yields to what pulls at
/// it, and the soft body follows as its matrix tells: together they end where they would have come if the bodies had
/// taken part in the solution. So a light body may hang on a heavy soft one.
class SoftBodyCarriers {
public:
    /// Finds out how the soft body follows, once its matrix is there. The vectors are work space.
    void Prepare(const FixConstraints& fixes, ProjectiveSystem& system, VertexVectors& pulls);

    void BeginStep(const DeformableView& view, double h);
    /// Moves the positions.
    void Yield(const FixConstraints& fixes, VertexVectors& x);
    /// Pushes the bodies as they have yielded at last; they feel it in their next step.
    void EndStep(const DeformableView& view, double h);

private:
    /// When a body moves, each place p on it moves by A + B p, with a vector A and a matrix B: four columns.
    static constexpr std::size_t nbColumns = 4;
    struct Carrier {
        VEQDynPhysical* body;                                // held by the constraints
        std::vector<int> fixes;                              // numbers of its constraints
        std::vector<std::array<double, nbColumns>> follows;  // share of each column that each vertex follows

        // In the step under way, as the soft body sees it
        VEQTYVTransformation placement;
        VEQTYV3Vector centre;                            // of mass
        Eigen::Matrix<double, 3, 6> columns[nbColumns];  // by displacement and turn of the body
    };

    std::vector<Carrier> carriers_;
    std::vector<Eigen::Matrix4d> stiffness_;  // of the soft body against the columns of each two carriers
    bool isActive_ = false;                   // some carrier can be moved
    Eigen::MatrixXd matrix_;
    Eigen::LLT<Eigen::MatrixXd> factor_;
    Eigen::VectorXd motion_;  // of all carriers: displacement and turn
};
