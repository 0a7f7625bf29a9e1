/*
 * Reduces a finite element beam to a few modes and checks the resulting data against beam theory,
 * against itself in another frame and as written text. MakeModel turns the matrices of the beam
 * into the input structure, SetKav hands that over, and BuildSID computes the reduced data for a
 * reference node, a frame and a mask of freed directions. Modes may come out with either sign, or
 * mixed where frequencies are equal, so comparisons use sums over the modes.
 */
#include <gtest/gtest.h>

#include <numbers>
#include <sstream>

#include "Model/Flexible/VEQDynKAV2SID.h"
#include "Numerics/ModalAlgebra.h"
#include "tests/Support/BeamModel.h"

namespace {

VEQTYVMatrix Copy(const BeamModel::Matrix& m) {
    return {m.nbRows, m.nbColumns, m.values.data()};
}

/// The beam after it has been turned and shifted.
VEQDynKAVStruct MakeModel(const BeamModel& beam, const VEQTYVTransformation& placement = {}) {
    const int nbPoints = beam.GetNbPoints(), nbDofs = 6 * beam.GetNbNodes();
    const VEQTYVMatrix r(placement.GetMatrix());
    // A rotation repeated along the diagonal, which turns each group of three components by
    // itself. The size has to be a multiple of 3; the six values of a node make two groups,
    // displacements and rotations.
    const auto turn = [&](int n) {
        VEQTYVMatrix turns(n, n);
        for (int i = 0; i < n; i += 3)
            turns.SetSubMatrix(i, i, r);
        return turns;
    };
    const VEQTYVMatrix dofs = turn(nbDofs);
    VEQDynKAVStruct model;
    model.nbNodes = beam.GetNbNodes();
    // Turned on both sides, so that the energy of a turned motion is the same as that of the
    // motion before. The shift does not enter here, only the positions.
    model.massMatrix = dofs * Copy(beam.mass) * dofs.Transpose();
    model.stiffness = dofs * Copy(beam.stiffness) * dofs.Transpose();
    VEQTYVMatrix positions(nbPoints, 3);
    for (int p = 0; p < nbPoints; ++p) {
        const VEQTYV3Point at =
            placement * VEQTYV3Point(beam.positions(p, 0), beam.positions(p, 1), beam.positions(p, 2));
        // Reads x, y and z of the point as one row of three.
        positions.SetSubMatrix(p, 0, VEQTYVMatrix(1, 3, &at.x));
    }
    // The nodes are the last of the points, so their positions are the last rows.
    model.nodePositions = positions.GetSubMatrix(nbPoints - model.nbNodes, 0, model.nbNodes, 3);
    for (int i = 0; i < model.nbNodes; ++i) {
        model.nodeNumbers.push_back(i + 1);
        // All six bits are set: the node has three displacements and three rotations.
        model.dofMasks.push_back(63);
    }
    model.ComputeMassInertia(positions, Copy(beam.lumped));
    // The interpolation leads from node values to point displacements. It is therefore turned back
    // on the side of the nodes and forward on the side of the points, and its two sizes differ.
    model.ComputeSIDBaseFromLumped(turn(3 * nbPoints) * Copy(beam.interpolation) * dofs.Transpose(), Copy(beam.lumped));
    return model;
}

void ExpectSame(const VEQTYVMatrix& a, const VEQTYVMatrix& b, const char* name) {
    double size = 0.0;
    for (int i = 0; i < a.GetNbRows(); ++i) {
        for (int j = 0; j < a.GetNbColumns(); ++j)
            size = std::max(size, std::abs(a(i, j)));
    }
    EXPECT_EQ(a.GetNbRows(), b.GetNbRows()) << name;
    // The tolerance grows with the largest entry of the first matrix. The small constant is for
    // matrices that are zero throughout, where a relative bound would allow nothing.
    EXPECT_TRUE(IsZeroMatrix(a - b, 1e-9 * size + 1e-12)) << name;
}

TEST(FlexibleData, HaveTheFrequenciesOfBeamTheory) {
    BeamModel beam;
    beam.Build();
    VEQDynKAV2SID reduction;
    reduction.SetKav(MakeModel(beam));
    reduction.upperCutOff = 200.0;
    // Clamped, hinged about y at one end, and free: β L of the first bending mode.
    const std::pair<int, double> ends[] = {{0, 1.8751041}, {16, 3.9266023}, {63, 4.7300408}};
    for (const auto& [freeDofs, betaL] : ends) {
        VEQDynSID sid;
        ASSERT_EQ(reduction.BuildSID(0, {}, {}, freeDofs, sid), 0);
        // The rate is in radians per second, the frequencies of the reduction are in hertz.
        const double expected = beam.GetBendingRate(betaL) / (2.0 * std::numbers::pi);
        ASSERT_TRUE(std::ranges::any_of(sid.frequencies, [&](double f) { return std::abs(f / expected - 1.0) < 1e-3; }))
            << freeDofs;
        // With only the rotation about y freed, the beam still bends as a clamped one in the other
        // plane. That mode lies lower, by (1.875 / 3.927)² or about 0.23, so the hinged mode is
        // not the first in the list.
        EXPECT_TRUE(freeDofs == 16 || std::abs(sid.frequencies.front() / expected - 1.0) < 1e-3) << freeDofs;
        // The modes are scaled to a modal mass of one and are orthogonal with respect to the mass.
        EXPECT_TRUE(IsIdentityMatrix(sid.me, 1e-8));
    }
}

/// What a load of its own weight does to a beam shows whether the mass that moves with the held node counts.
TEST(FlexibleData, WarnWhereNoModeLiesWithinTheBounds) {
    BeamModel beam;
    beam.Build();
    VEQDynKAV2SID reduction;
    reduction.SetKav(MakeModel(beam));
    // A lower bound above every frequency of the beam leaves no mode. This counts as success: the
    // result is 0, the list is empty and a message goes to the standard output.
    reduction.lowerCutOff = 1e9;
    VEQDynSID sid;
    testing::internal::CaptureStdout();
    EXPECT_EQ(reduction.BuildSID(0, {}, {}, 0, sid), 0);
    EXPECT_NE(testing::internal::GetCapturedStdout().find("No eigen value are generated"), std::string::npos);
    EXPECT_TRUE(sid.frequencies.empty());
}

TEST(FlexibleData, CarryTheWeightOfTheWholeBeam) {
    // With one element, half of the weight bears on the tip: ρ g A L / 2 against a stiffness of E
    // A / L gives ρ g L² / 2 E, the same as with six.
    for (const int nbElements : {1, 6}) {
        BeamModel beam{.nbElements = nbElements};
        beam.Build();
        VEQDynKAV2SID reduction;
        reduction.SetKav(MakeModel(beam));
        VEQDynSID sid;
        ASSERT_EQ(reduction.BuildSID(0, {}, {}, 0, sid), 0);
        // Along the axis, where one element gives the exact displacement of the end: ρ g L² / 2 E.
        double way = 0.0;
        const VEQTYVMatrix& tip = sid.nodes.back().phi;
        // Each mode is deflected by its share of the weight over its stiffness, and the shapes at
        // the tip add up the deflections. This needs the stiffness to be diagonal and the modes
        // not to be cut off.
        for (int k = 0; k < sid.ke.GetNbRows(); ++k)
            way += tip(0, k) * 9.81 * sid.ct(k, 0) / sid.ke(k, k);
        // The length does not appear, which fits the formula above for a beam of length 1.
        EXPECT_NEAR(way / (beam.density * 9.81 / (2.0 * beam.modulus)), 1.0, 1e-6) << nbElements;
    }
}

TEST(FlexibleData, AreTheSameInATurnedFrameAsOfATurnedModel) {
    BeamModel beam{.nbElements = 3};
    beam.Build();
    VEQTYV3x3Matrix rotation;
    rotation.SetRotation({1, 2, 3}, 0.8);
    const VEQTYVTransformation frame({0.2, -0.1, 0.3}, rotation);
    VEQDynSID inFrame, ofTurned;
    VEQDynKAV2SID reduction;
    reduction.SetKav(MakeModel(beam));
    ASSERT_EQ(reduction.BuildSID(0, frame.GetVector(), frame.GetMatrix(), 8, inFrame), 0);
    // Moving the beam by the inverse of the frame puts it where the frame would see it, so an
    // identity frame has to give the same data.
    reduction.SetKav(MakeModel(beam, frame.Inverse()));
    ASSERT_EQ(reduction.BuildSID(0, {}, {}, 8, ofTurned), 0);
    // Bending in two planes has pairs of equal modes: only what all modes give together is the same.
    const auto compare = [&](const auto& getSum, const char* name) {
        ExpectSame(getSum(inFrame), getSum(ofTurned), name);
    };
    compare([](const VEQDynSID& s) { return s.mdCM; }, "mdCM");
    compare([](const VEQDynSID& s) { return s.j; }, "J");
    // If equal modes are mixed by an orthogonal matrix Q, Ct becomes Q Ct, and Q cancels in the
    // product with the transpose. The products below remove the mode index in the same way; mdCM
    // and J have none.
    compare([](const VEQDynSID& s) { return s.ct.Transpose() * s.ct; }, "Ct");
    compare([](const VEQDynSID& s) { return s.cr.Transpose() * s.cr; }, "Cr");
    compare([](const VEQDynSID& s) { return s.mdCM1 * s.mdCM1.Transpose(); }, "mdCM1");
    compare([](const VEQDynSID& s) { return s.j1 * s.j1.Transpose(); }, "J1");
    compare([](const VEQDynSID& s) { return s.oe.Transpose() * s.oe; }, "Oe");
    compare([](const VEQDynSID& s) { return s.nodes.back().phi * s.ct; }, "phi");
    compare([](const VEQDynSID& s) { return s.nodes.back().psi * s.cr; }, "psi");
    compare([](const VEQDynSID& s) { return s.ct.Transpose() * s.cr1[1] * s.ct; }, "Cr1");
    compare([](const VEQDynSID& s) { return s.cr.Transpose() * s.oe1[3] * s.ct; }, "Oe1");
}

TEST(FlexibleData, AreWrittenAsText) {
    BeamModel beam{.nbElements = 1};
    beam.Build();
    VEQDynKAV2SID reduction;
    reduction.SetKav(MakeModel(beam));
    // One element has two nodes, and the limit leaves two modes: these are the two numbers that
    // open the text.
    reduction.modeLimit = 2;
    VEQDynSID sid;
    ASSERT_EQ(reduction.BuildSID(0, {}, {}, 0, sid), 0);
    std::ostringstream out;
    VEQDynSIDWrite(sid, out, 1e-10);
    const std::string text = out.str();
    const char* expected[] = {
        "    2   2    :No. nodes, No. modes:SID generated by TYVDyn\n part\n",
        "                mass                            = 3.12000000000D+00\n                nelastq                 ",
        "                ielastq (   1)                  = Eigen Mode    1 :       16.8",
        "                new node                        =        0\n                     rframe                     = "
        "body ref\n                     origin\n                          order                 =   1\n",
        "                          m0( 1, 1)             = 1.00000000000D+00\n",
        "           Me\n                          order                 =   0\n                          nrow          "
        "   "
        "     =   2\n                          ncol                  =   2\n                          nq               "
        "   "
        "  =   2\n                          nqn                   =   0\n                          structure           "
        "  = "
        "  4\n           end Me\n",
        "           end De\n      end modal\n end part\n"};
    // The pieces are looked up one by one, so neither their order nor the text between them is
    // tested, but spaces and line breaks within a piece count.
    for (const char* part : expected)
        EXPECT_NE(text.find(part), std::string::npos) << part;
    EXPECT_EQ(reduction.GenerateSID(0, {}, {}, eDofType_All, "/no such folder/beam.sid", "", 1.0, 1.0),
              VEQDynKAV2SID::cannotWriteFile);
}

}  // namespace
