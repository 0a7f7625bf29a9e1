#include "Joint/Springs/BeamTurning.h"

#include <Eigen/Core>

#include "Joint/Springs/BeamPull.h"
#include "Joint/Springs/VEQDynBeam.h"
#include "Numerics/DualNumber.h"

namespace {

using Matrix = Eigen::Matrix<double, 6, 6, Eigen::RowMajor>;

/// In the axes of frame A, about frame B.
struct Load {
    VEQTYV3Vector force, torque;  // on A
    Matrix slope;                 // as B moves relative to A; less that of the law
};

Load MeasureLoad(const VEQDynBeam& beam, const VEQTYVTransformation& relative, double pull) {
    using Number = DualNumber<6>;
    const VEQTYV3Vector place = relative.GetVector();
    VEQTYVQuaternion q;
    q.ImportMatrix(relative.GetMatrix());
    std::array<Number, 3> offset;
    std::array<Number, 4> turn = {q.w, q.x, q.y, q.z};
    for (int i = 0; i < 3; ++i) {
        offset[i] = Number::MakeVariable(place[i], i);
        VEQTYV3Vector axis;
        axis[i] = 1.0;
        const VEQTYV3Vector change = 0.5 * (q.w * axis + Cross(axis, q.GetVectorPart()));
        turn[0].slopes[3 + i] = -0.5 * q.GetVectorPart()[i];
        for (int k = 0; k < 3; ++k)
            turn[1 + k].slopes[3 + i] = change[k];
    }
    BeamLine<Number> line(beam.length, offset);
    if (pull != 0.0 && beam.length > 0.0 && beam.stiffness[0] > 0.0) line.stretch[0].value = pull / beam.stiffness[0];
    const BeamPull<Number> whole(beam.stiffness, line, turn);

    Load load;
    Matrix toLine = Matrix::Zero();
    for (int i = 0; i < 3; ++i) {
        std::array<Number, 3> axis = {0.0, 0.0, 0.0};
        axis[i] = 1.0;
        const std::array<Number, 3> inLine = line.ToLine(axis);
        load.force[i] = whole.force[i].value;
        load.torque[i] = whole.torque[i].value;
        for (int k = 0; k < 3; ++k)
            toLine(k, i) = toLine(3 + k, 3 + i) = inLine[k].value;
        for (int k = 0; k < 6; ++k) {
            load.slope(i, k) = whole.force[i].slopes[k];
            load.slope(3 + i, k) = whole.torque[i].slopes[k];
        }
    }
    load.slope -= toLine.transpose() * Eigen::Map<const Matrix>(beam.stiffness) * toLine;
    return load;
}

}  // namespace

std::array<double, 144> ComputeTurning(const VEQDynBeam& beam) {
    const VEQTYVTransformation a = beam.GetForceA().GetApplicationNode()->GetTransformation(),
                               b = beam.GetForceB().GetApplicationNode()->GetTransformation();
    const VEQTYV3x3Matrix& axes = a.GetMatrix();
    // Of a stiff beam the smallest gap would be a large pull: what the last step has found, if any, is the true one.
    VEQTYV3Vector line = b.GetVector() - a.GetVector();
    line.Normalize();
    const Load load = MeasureLoad(beam, a.Inverse() * b, Dot(beam.GetForceA().found.force, line));
    const VEQTYV3Vector force = axes * load.force, torque = axes * load.torque,
                        armA = b.GetVector() - beam.GetBodyA().GetState().comPosition,
                        armB = b.GetVector() - beam.GetBodyB().GetState().comPosition;

    Eigen::Matrix<double, 6, 12> motions;  // of B relative to A, in the axes of frame A
    std::array<double, 144> turning;
    Eigen::Map<Eigen::Matrix<double, 12, 12, Eigen::RowMajor>> rows(turning.data());
    for (int column = 0; column < 12; ++column) {
        VEQTYV3Vector ways[4];  // of A, and of B
        ways[column / 3][column % 3] = 1.0;
        const VEQTYV3Vector &turnA = ways[1], &turnB = ways[3], way = ways[2] + Cross(turnB, armB) - ways[0],
                            slide = axes.MultTranspose(way - Cross(turnA, armA)),
                            turn = axes.MultTranspose(turnB - turnA);
        // The load keeps to frame A, and the arms change on which it acts.
        const VEQTYV3Vector ofForce = Cross(turnA, force), ofTorque = Cross(turnA, torque),
                            onA = ofTorque + Cross(way, force) + Cross(armA, ofForce),
                            onB = ofTorque + Cross(Cross(turnB, armB), force) + Cross(armB, ofForce);
        for (int i = 0; i < 3; ++i) {
            motions(i, column) = slide[i];
            motions(3 + i, column) = turn[i];
            rows(i, column) = -ofForce[i];
            rows(3 + i, column) = -onA[i];
            rows(6 + i, column) = ofForce[i];
            rows(9 + i, column) = onB[i];
        }
    }
    rows += motions.transpose() * load.slope * motions;
    rows = (0.5 * (rows + rows.transpose())).eval();
    return turning;
}
