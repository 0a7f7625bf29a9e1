/*
 * Checks spatial vectors, small matrices and inertias against plain arithmetic. The fixture draws
 * random quantities and computes products and transposes entry by entry; the tests turn the
 * results of the library into matrices and compare them with these. A second group without the
 * fixture covers ordering with NaN, refused sizes and the text form. Throughout, the angular part
 * W comes before the linear part V, except where a force is flattened to a plain vector.
 */
#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "Numerics/VEQDynRRInertia.h"
#include "Support/VEQTYVStream.h"

namespace {

using Matrix = VEQDynRRMatrixmxn;
using Spatial = VEQDynRRSpatialVector;

constexpr double NaN = std::numeric_limits<double>::quiet_NaN();

/// Random mechanical quantities, and 6x6 arithmetic written out by its definition.
class SpatialAlgebra : public testing::Test {
protected:
    // Values lie between −1 and 1. Each call advances the shared generator, so an added or moved
    // call changes the numbers that follow in the same test.
    double Number() { return number_(random_); }
    VEQTYV3Vector Vector() { return {Number(), Number(), Number()}; }
    Spatial SpatialVector(Spatial::Type type) { return {Vector(), Vector(), type}; }
    Matrix RandomMatrix(int m, int n) {
        Matrix a(m, n);
        for (int i = 0; i < m * n; ++i)
            a.GetBuffer()[i] = Number();
        return a;
    }
    VEQTYVTransformation Placement() {
        VEQTYV3x3Matrix rotation;
        rotation.SetRotation(Vector(), 3 * Number());
        return {Vector(), rotation};
    }
    // The matrix stays positive definite: the off-diagonal entry is at most 1 in size and 3 · 4 −
    // 1 > 0. The mass lies between 1 and 3.
    VEQDynRRInertia Inertia() {
        VEQTYV3x3Matrix i = VEQTYV3x3Matrix::Diagonal(3, 4, 5);
        i(0, 1) = i(1, 0) = Number();
        return {2 + Number(), Vector(), i};
    }

    // Sums up in the new matrix, which therefore has to start at zero. An inner size of 0 leaves
    // it at zero, as the definition demands.
    static Matrix Product(const Matrix& a, const Matrix& b) {
        Matrix c(a.GetM(), b.GetN());
        for (int i = 0; i < a.GetM(); ++i) {
            for (int j = 0; j < b.GetN(); ++j) {
                for (int k = 0; k < a.GetN(); ++k)
                    c(i, j) += a(i, k) * b(k, j);
            }
        }
        return c;
    }
    static Matrix Transpose(const Matrix& a) {
        Matrix b(a.GetN(), a.GetM());
        for (int i = 0; i < a.GetM(); ++i) {
            for (int j = 0; j < a.GetN(); ++j)
                b(j, i) = a(i, j);
        }
        return b;
    }
    /// Matrix of b ↦ a × b for motions, from the placement of a frame that moves with a.
    static Matrix MotionCross(const Spatial& a) {
        // The upper right block stays zero, because the angular part of the result does not depend
        // on any linear part.
        Matrix x(6, 6);
        x.SetUpperLeftMatrix(VEQTYV3x3Matrix::CrossProduct(a.GetW()));
        x.SetBottomRightMatrix(VEQTYV3x3Matrix::CrossProduct(a.GetW()));
        x.SetBottomLeftMatrix(VEQTYV3x3Matrix::CrossProduct(a.GetV()));
        return x;
    }
    // The sizes are compared first, because the difference means nothing without equal ones. A
    // tolerance of 0 demands equal entries.
    static void ExpectNear(const Matrix& a, const Matrix& b, double tolerance = 1e-13) {
        ASSERT_EQ(a.GetM(), b.GetM());
        ASSERT_EQ(a.GetN(), b.GetN());
        EXPECT_LE((a - b).GetNormInf(), tolerance);
    }

private:
    // The seed is fixed and the fixture is built anew for each test, so every test sees the same
    // numbers on each run, whichever others run.
    std::mt19937 random_{7};
    std::uniform_real_distribution<double> number_{-1, 1};
};

TEST_F(SpatialAlgebra, ProductsOfEverySizeFollowTheDefinition) {
    // Sizes of 0 are included, for the factors as well as for the inner dimension.
    for (int m = 0; m <= 6; ++m) {
        for (int k = 0; k <= 6; ++k) {
            for (int n = 0; n <= 6; ++n) {
                const Matrix a = RandomMatrix(m, k), b = RandomMatrix(k, n);
                const Matrix expected = Product(a, b);
                ExpectNear(a * b, expected);
                // The operations that change their object work on copies, so that a and b stay
                // valid for the next check.
                ExpectNear(Matrix(a) *= b, expected);
                ExpectNear(Matrix(b).MultLeftBy(a), expected);
                // The flag says that the left factor is handed over transposed.
                ExpectNear(Matrix(b).MultLeftBy(Transpose(a), true), expected);
                ExpectNear(a.GetTranspose(), Transpose(a), 0);
                if (n == 1) ExpectNear(Matrix(a * VEQDynRRVectorn(k, b.GetBuffer())), expected);
            }
        }
    }
    Matrix square = RandomMatrix(6, 6);
    const Matrix expected = Product(square, square);
    // Both operands and the target are the same object here, so the product must not overwrite
    // entries that it still has to read.
    ExpectNear(square *= square, expected);
}

TEST_F(SpatialAlgebra, TransformsMoveVectorsBetweenFrames) {
    for (int i = 0; i < 100; ++i) {
        const VEQTYVTransformation t = Placement(), s = Placement();
        const Matrix x(t);
        const Spatial motion = SpatialVector(Spatial::eMotion), force = SpatialVector(Spatial::eForce);
        // Applying a placement to a motion has to agree with the 6x6 matrix built from that
        // placement.
        ExpectNear(Matrix(Spatial::ApplyPlacement(t, motion)), Product(x, Matrix(motion)));
        // Forces go with the inverse transpose: the power does not depend on the frame.
        ExpectNear(Matrix(Spatial::ApplyPlacement(t, force)), Product(Transpose(Matrix(t.Inverse())), Matrix(force)));
        EXPECT_NEAR(Spatial::ApplyPlacement(t, motion).Dot(Spatial::ApplyPlacement(t, force)), motion.Dot(force),
                    1e-13);
        // Placements and their matrices multiply in the same order.
        ExpectNear(Matrix(t * s), Product(x, Matrix(s)));

        // The inverse for transforms must match both the matrix of the inverse placement and the
        // general inverse.
        const Matrix inverse = x.GetInverseSpatial();
        ExpectNear(inverse, Matrix(t.Inverse()));
        ExpectNear(inverse, x.GetInverse());
        const Matrix other = Matrix(s).GetInverseSpatial();
        // The product of two marked transforms keeps its mark, and its entries must still follow
        // the definition.
        EXPECT_TRUE((inverse * other).IsMarkedAsSpatialTransform());
        ExpectNear(inverse * other, Product(inverse, other));

        VEQTYV3Vector r;
        VEQTYVQuaternion q;
        Matrix::ToTransformation(x, r, q);
        // The vector that comes back is −Rᵀp, the position of the old origin seen from the new
        // frame, whereas the quaternion describes R itself.
        EXPECT_LT((r + t.GetMatrix().MultTranspose(t.GetVector())).Norm(), 1e-13);
        EXPECT_LT((q.GetMatrix() * r - t.GetMatrix() * r).Norm(), 1e-13);
    }
}

TEST_F(SpatialAlgebra, AMarkedTransformThatIsWrittenToMultipliesLikeAnyMatrix) {
    Matrix a = Matrix(Placement()).GetInverseSpatial();
    const Matrix b = Matrix(Placement()).GetInverseSpatial();
    // The upper right block of a motion transform is zero. Once it is filled, a product that still
    // relied on that form would drop these entries.
    a.SetUpperRightMatrix(VEQTYV3x3Matrix(2.0));
    ExpectNear(a * b, Product(a, b));
}

TEST_F(SpatialAlgebra, CrossProductsArePlainMatrixProducts) {
    for (int i = 0; i < 100; ++i) {
        const Spatial a = SpatialVector(Spatial::eMotion), b = SpatialVector(Spatial::eMotion);
        const Spatial f = SpatialVector(Spatial::eForce);
        const Matrix onMotions = Product(MotionCross(a), Matrix(b));
        // The matrix for forces is the negative transpose of the one for motions; this keeps the
        // power of a force along a motion independent of the frame.
        const Matrix onForces = Transpose(MotionCross(a)) * -1.0 * Matrix(f);
        ExpectNear(Matrix(a.Cross(b)), onMotions);
        ExpectNear(Matrix(a.Cross(f)), onForces);
        EXPECT_EQ(a.Cross(b).GetType(), Spatial::eMotion);
        EXPECT_EQ(a.Cross(f).GetType(), Spatial::eForce);
        // A second operand without a type is treated as a force.
        EXPECT_EQ(a.Cross({f.GetW(), f.GetV(), Spatial::eNoType}), a.Cross(f));
        ExpectNear(Matrix::Cross_MotionXMotion(Matrix(a), Matrix(b)), onMotions);
        ExpectNear(Matrix::Cross_MotionXForce(Matrix(a), Matrix(f)), onForces);
    }
}

TEST_F(SpatialAlgebra, InertiaMapsMotionsToForcesInEveryFrame) {
    for (int i = 0; i < 100; ++i) {
        const VEQDynRRInertia inertia = Inertia();
        const Spatial motion = SpatialVector(Spatial::eMotion);
        const VEQTYV3Vector& c = inertia.GetCoG();

        // Newton and Euler at the centre of gravity, then the moment about the origin.
        const VEQTYV3Vector momentum = (motion.GetV() + Cross(motion.GetW(), c)) * inertia.GetM();
        // The inertia matrix refers to the centre of gravity, so the moment of the momentum about
        // the origin is added to it.
        const Spatial expected(inertia.GetI() * motion.GetW() + Cross(c, momentum), momentum, Spatial::eForce);
        ExpectNear(Matrix(inertia * motion), Matrix(expected));
        ExpectNear(Product(inertia.AsMatrix(), Matrix(motion)), Matrix(expected));

        const VEQTYVTransformation t = Placement();
        const auto moved = VEQDynRRArticulatedInertia::ApplyPlacement(t, inertia.GetAsArticulatedInertia());
        const VEQTYV3x3Matrix& r = t.GetMatrix();
        // In the new frame the centre of gravity is Rᵀ(c − p) and the matrix is RᵀIR; the mass
        // stays.
        const VEQDynRRInertia local(inertia.GetM(), r.MultTranspose(c - t.GetVector()),
                                    r.MultTranspose(inertia.GetI()) * r);
        Matrix matrix;
        moved.AsMatrix(matrix);
        ExpectNear(matrix, local.AsMatrix());
        // The same result as the congruence XᵀIX, which takes motions out of the new frame and the
        // forces back into it.
        ExpectNear(matrix, Product(Transpose(Matrix(t)), Product(inertia.AsMatrix(), Matrix(t))));
    }
    // The sum is taken member by member: 1 + 2 = 3 for the masses and 1 + 3 = 4 for the vectors,
    // without weights. The matrices given as {} count as identities.
    const VEQDynRRInertia sum = VEQDynRRInertia(1, {1, 0, 0}, {}) + VEQDynRRInertia(2, {3, 0, 0}, {});
    EXPECT_EQ(sum, VEQDynRRInertia(3, {4, 0, 0}, VEQTYV3x3Matrix::Diagonal(2, 2, 2)));
}

TEST_F(SpatialAlgebra, ForcesAreFlattenedLinearPartFirst) {
    const double linearFirst[] = {4, 5, 6, 1, 2, 3}, angularFirst[] = {1, 2, 3, 4, 5, 6};
    const Spatial force({1, 2, 3}, {4, 5, 6}, Spatial::eForce);
    // As a plain vector a force starts with V, whereas a motion, and the matrix form of either,
    // starts with W.
    EXPECT_EQ(VEQDynRRVectorn(force), VEQDynRRVectorn(6, linearFirst));
    EXPECT_EQ(VEQDynRRVectorn({force.GetW(), force.GetV(), Spatial::eMotion}), VEQDynRRVectorn(6, angularFirst));
    EXPECT_EQ(Matrix(force), Matrix(6, 1, true, angularFirst));

    const Matrix subspace = RandomMatrix(6, 3);
    // The spatial transpose allows for the swapped halves of the flattened force, so the result
    // equals the plain product with W first.
    ExpectNear(Matrix(subspace.GetSpatialTranspose() * VEQDynRRVectorn(force)),
               Product(Transpose(subspace), Matrix(force)));
}

TEST_F(SpatialAlgebra, InverseNeedsPivotsAndTellsSingularMatrices) {
    for (int n = 1; n <= 6; ++n) {
        Matrix a = RandomMatrix(n, n), identity(n, n);
        // A zero in the first place forces an exchange of rows. A single entry has no other row to
        // take, so it gets 4.
        a(0, 0) = n == 1 ? 4 : 0;
        for (int i = 0; i < n; ++i)
            identity(i, i) = 1;
        ExpectNear(a * a.GetInverse(), identity, 1e-11);
        // A row of zeros makes the matrix singular; the inverse reports this by entries that are
        // not finite.
        for (int j = 0; j < n; ++j)
            a(n - 1, j) = 0;
        EXPECT_FALSE(std::isfinite(a.GetInverse().GetNorm())) << n;
    }
}

TEST(SpatialValues, WithNanStillHaveATotalOrder) {
    const double numbers[] = {-1.0, 0.0, 2.0, NaN};
    // Expects the order −1 < 0 < 2 < NaN for objects that differ in one number only. NaN does not
    // come before itself, but is not equal to itself either.
    const auto expectTotalOrder = [&](auto make) {
        for (int i = 0; i < 4; ++i) {
            for (int j = 0; j < 4; ++j) {
                EXPECT_EQ(make(numbers[i]) < make(numbers[j]), i < j);
                EXPECT_EQ(make(numbers[i]) == make(numbers[j]), i == j && i < 3);
            }
        }
        // Both zeros are one value, for equality as well as for the order.
        EXPECT_EQ(make(-0.0), make(0.0));
        EXPECT_EQ(Compare(make(-0.0), make(0.0)), 0);
    };
    expectTotalOrder([](double x) { return Spatial({}, {1, 0, x}, Spatial::eMotion); });
    expectTotalOrder([](double x) { return VEQDynRRVectorn(1, &x); });
    expectTotalOrder([](double x) { return Matrix(1, 1, true, &x); });
    expectTotalOrder([](double x) { return VEQDynRRInertia(1, {0, x, 0}, {}); });
    expectTotalOrder([](double x) { return VEQDynRRArticulatedInertia({}, VEQTYV3x3Matrix(x), {}); });

    // The type decides before the numbers do: a motion full of nines comes before a zero force.
    EXPECT_LT(Spatial({9, 9, 9}, {}, Spatial::eMotion), Spatial(Spatial::eForce));
    // Fewer columns come first, in spite of more rows.
    EXPECT_LT(Matrix(3, 2), Matrix(2, 3));
    // The shorter vector comes first, although it ends in NaN.
    EXPECT_LT(VEQDynRRVectorn(2, &numbers[2]), VEQDynRRVectorn(3, nullptr));
}

TEST(SpatialValues, RefuseSizesThatDoNotFit) {
    EXPECT_EQ(Matrix(7, 6), Matrix());
    EXPECT_EQ(Matrix(-1, 3), Matrix());
    // The product of these sides is 2³², which does not fit a 32-bit int and could wrap round to
    // 0.
    EXPECT_EQ(Matrix(1 << 30, 4), Matrix());
    // The result would have 6 rows and 7 columns, 42 entries like the first matrix refused above.
    EXPECT_EQ(Matrix(1, 7).MultLeftBy(Matrix(1, 6), true), Matrix());
    EXPECT_EQ(VEQDynRRVectorn(8, nullptr), VEQDynRRVectorn());
    EXPECT_EQ(VEQDynRRVectorn(-1, nullptr), VEQDynRRVectorn());
}

TEST(SpatialValues, AreWrittenAsText) {
    std::FILE* file = std::tmpfile();
    VEQTYVStream stream(file);
    const double values[] = {1, 2, 3, 4.5};
    stream << Matrix(2, 2, true, values) << VEQDynRRVectorn(3, values) << VEQDynRRVectorn()
           << Spatial({1, 2, 3}, {}, Spatial::eForce) << Spatial();
    char text[200] = {};
    // Going back to the start also flushes what was written, so that it can be read from the same
    // file.
    std::rewind(file);
    // One byte less than the buffer is read, which leaves a zero at the end for the comparison of
    // strings.
    std::fread(text, 1, sizeof text - 1, file);
    std::fclose(file);
    EXPECT_STREQ(text,
                 "[[1, 2], [3, 4.5]][1, 2, 3][]"
                 "W = (1, 2, 3), V = (0, 0, 0), Type = eForceW = (0, 0, 0), V = (0, 0, 0), Type = eMotion");
}

}  // namespace
