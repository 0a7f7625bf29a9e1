/*
 * Compares solvers that work joint by joint with dense Eigen decompositions of the same rows. A
 * Mechanism collects joints and their rows, already scaled by the inverse roots of the masses, and
 * can also lay them out as one matrix. CheckAnswers factorizes the tree, solves for wanted speeds
 * and then asks for its responses to contacts, each time against the dense answer. The tests
 * differ in how the bodies hang together: chains, rings, nets, ladders, ties, doubled joints and
 * random ones.
 */
#include "Numerics/Trees/BodyTree.h"
#include "Numerics/Trees/YieldingJoints.h"

#include <gtest/gtest.h>

#include <Eigen/Dense>
#include <random>
#include <string>

namespace {

using Matrix = Eigen::MatrixXd;
using Vector = Eigen::VectorXd;

/// Bodies at random places, with masses from a tenth to ten; about one axis some of them resist turns far more, as taut
/// ones do, or can't turn at all.
struct Mechanism {
    explicit Mechanism(int nbBodies) : n(nbBodies) {
        std::uniform_real_distribution<double> any(-1.0, 1.0);
        for (int i = 0; i < n; ++i) {
            places.emplace_back(i + any(random), any(random), any(random));
            // The root r of the inverse mass lies between 0.316 and 3.16, so the mass 1 / r² lies
            // between 10 and 0.1.
            inverseRootMasses.push_back(std::pow(10.0, 0.5 * any(random)));
            Eigen::Vector3d moments(3.0, 4.0, 5.0);
            // One body in five is special. Half of these get 0.03 instead of 3, which is a moment
            // of inertia 10000 times as large as these are inverse roots; the others get 0, so
            // that no torque turns them about that axis.
            if (any(random) > 0.6) moments.x() = any(random) > 0.0 ? 0.03 : 0.0;
            inverseRootMoments.emplace_back(inverseRootMasses.back() * moments.asDiagonal() *
                                            Eigen::Quaterniond::UnitRandom().matrix());
        }
    }

    /// Adds a joint with so many rows, such as 3 for a ball joint and 5 for a hinge; each gives way by the softness.
    void Join(int a, int b, int nbRows, double softness = 0.0) {
        std::normal_distribution<double> any;
        const Eigen::Vector3d axis = Eigen::Vector3d(any(random), any(random), any(random)).normalized();
        // The free axis comes last. Rows 0 to 2 hold the anchor in place, rows 3 and 4 stop turns
        // about u and w, so 5 rows leave a hinge about the axis and a sixth locks it.
        const Eigen::Vector3d u = axis.unitOrthogonal(), w = axis.cross(u);
        // The ground has a negative index, so the larger index is a real body whichever side the
        // ground is on.
        const Eigen::Vector3d anchor = places[std::max(a, b)] + Eigen::Vector3d(0.5, 0.1, 0.2);
        Add(a, b, anchor, {u, w, axis}, nbRows, softness);
    }
    void Add(int a, int b, const Eigen::Vector3d& anchor, const std::vector<Eigen::Vector3d>& axes, int nbRows,
             double softness = 0.0) {
        // The first row is the number of softnesses so far, so this has to come before the loop
        // adds any. The last value says how many rows give way: all of them or none.
        joints.push_back({a, b, static_cast<int>(softnesses.size()), nbRows, softness > 0.0 ? nbRows : 0});
        for (int k = 0; k < nbRows; ++k) {
            const Eigen::Vector3d axis = axes[k % 3];
            // A row takes 12 numbers: force and torque on a, then force and torque on b. The
            // ground gets zeros rather than nothing, as row k is looked up at 12 * k. With the
            // masses inside the rows, a plain product of two rows is already their coupling.
            for (const int body : {a, b}) {
                const double side = body == a ? -1.0 : 1.0;
                const bool moves = body >= 0;
                const Eigen::Vector3d force =
                    moves && k < 3 ? Eigen::Vector3d(side * inverseRootMasses[body] * axis) : zero;
                // The first three rows push at the anchor and so turn the body by their lever arm;
                // later ones are pure torques without any force.
                const Eigen::Vector3d torque =
                    !moves ? zero
                           : Eigen::Vector3d(side * inverseRootMoments[body] *
                                             (k < 3 ? (anchor - places[body]).cross(axis).eval() : axis));
                for (const Eigen::Vector3d& part : {force, torque})
                    rows.insert(rows.end(), part.data(), part.data() + 3);
            }
            softnesses.push_back(softness);
        }
    }

    /// Ties what one row sees of two bodies to what another sees of two others.
    void Tie(int a, int b, int c, int d) {
        Join(a, b, 1);
        Join(c, d, 1);
        // The halves have to follow each other directly, first half first, since the row of the
        // second is found by going back by its number of rows.
        joints[joints.size() - 2].part = BodyTree::Joint::eFirstHalf;
        joints.back().part = BodyTree::Joint::eSecondHalf;
    }

    /// All rows as one matrix, with a further column for the root of each softness.
    Matrix GetRows() const {
        // Without that row, a mechanism without joints would leave a matrix of no rows to
        // decompose.
        Matrix g = Matrix::Zero(softnesses.size() + 1, 6 * n + softnesses.size());  // the last row says nothing
        for (const auto& joint : joints) {
            for (int k = joint.firstRow; k < joint.firstRow + joint.nbRows; ++k) {
                // The second half adds to the row of the first, and its own row stays zero.
                const int whole = joint.part == BodyTree::Joint::eSecondHalf ? k - joint.nbRows : k;
                // The root makes the product of the matrix with its transpose hold the softness
                // itself on the diagonal: 0.3 is entered as 0.548, whose square is 0.3 again.
                g(whole, 6 * n + k) = std::sqrt(softnesses[k]);
                for (int c = 0; c < 6; ++c) {
                    // Adding matters where both halves of a tie see the same body, as in a tie of
                    // 0 and 1 to 0 and 2; setting the values would lose the first half.
                    if (joint.a >= 0) g(whole, 6 * joint.a + c) += rows[12 * k + c];
                    if (joint.b >= 0) g(whole, 6 * joint.b + c) += rows[12 * k + 6 + c];
                }
            }
        }
        return g;
    }

    inline static const Eigen::Vector3d zero = Eigen::Vector3d::Zero();
    std::mt19937 random{7};
    int n;
    std::vector<Eigen::Vector3d> places;
    std::vector<double> inverseRootMasses;
    std::vector<Eigen::Matrix3d> inverseRootMoments;
    std::vector<BodyTree::Joint> joints;
    std::vector<double> rows, softnesses;
};

constexpr int ground = TreeFromJoints::ground;

/// Answers of the tree against those of the whole matrix, which spares nothing.
void CheckAnswers(Mechanism& mechanism, double tolerance = 1e-10) {
    BodyTree tree;
    tree.SetJoints(mechanism.joints, mechanism.n);
    tree.Factorize(mechanism.rows.data(), mechanism.softnesses.data());
    // What gives way has a coordinate of its own.
    const Matrix g = mechanism.GetRows();
    const Eigen::Index nbRows = g.rows();
    const Eigen::CompleteOrthogonalDecomposition<Matrix> whole(g);

    // Rows may depend on each other, so arbitrary speeds could contradict themselves. Speeds made
    // from some motion of the bodies never do.
    const Vector wanted = g * Vector::Random(g.cols());  // speeds that can be
    Vector impulses = Vector::Zero(nbRows);
    impulses.head(nbRows) = wanted;
    // The coordinates of the softnesses start at rest, as only the bodies have velocities to begin
    // with.
    Vector ofBodies = Vector::Random(6 * mechanism.n), start = Vector::Zero(g.cols());
    start.head(ofBodies.size()) = ofBodies;
    // Works in place: the wanted speeds become impulses, and the velocities of the bodies become
    // those after the impulses.
    tree.Solve(impulses.data(), ofBodies.data(), 0, mechanism.n);
    const Vector velocities = start + g.transpose() * impulses;
    // First the rows must reach their speeds, then the change must be the smallest one that does
    // so, which is what the dense solver returns, and last the velocities given back must agree
    // with the impulses given back. Impulses are not compared, since dependent rows can share them
    // in many ways.
    EXPECT_LT((g * velocities - wanted).norm(), tolerance * (1.0 + wanted.norm()));
    EXPECT_LT((velocities - start - whole.solve(wanted - g * start)).norm(), tolerance * (1.0 + wanted.norm()));
    EXPECT_LT((velocities.head(ofBodies.size()) - ofBodies).norm(), tolerance * (1.0 + wanted.norm()));

    // Contacts between any two bodies, of which some are the same, and with the ground
    std::vector<ImpulseBlock> blocks;
    std::vector<std::size_t> firsts;
    Matrix pushes(g.cols(), 0);
    std::uniform_int_distribution<int> any(ground, mechanism.n - 1);
    for (int contact = 0; contact < 20; ++contact) {
        const int a = any(mechanism.random), b = any(mechanism.random);
        if (a == b) continue;
        double rows[3][12];
        // Earlier contacts keep their columns, but the three new ones hold arbitrary values until
        // they are set to zero.
        pushes.conservativeResize(Eigen::NoChange, pushes.cols() + 3);
        pushes.rightCols(3).setZero();
        for (int r = 0; r < 3; ++r) {
            Eigen::Map<Vector> row(rows[r], 12);
            row.setRandom();
            // The ground's half of a row stays random in what the tree is given but is left out
            // here, so the tree has to ignore it.
            if (a >= 0) pushes.col(pushes.cols() - 3 + r).segment(6 * a, 6) = row.head(6);
            if (b >= 0) pushes.col(pushes.cols() - 3 + r).segment(6 * b, 6) = row.tail(6);
        }
        // Contact i owns the blocks from firsts[i] up to firsts[i + 1], which is why one more
        // entry follows after the loop.
        firsts.push_back(blocks.size());
        tree.Respond(a, b, rows, 3, blocks);
    }
    firsts.push_back(blocks.size());
    // Takes from each push the part that the joints resist, and leaves what still moves the
    // mechanism.
    const Matrix answers = pushes - whole.solve(g * pushes);
    Matrix changes = Matrix::Zero(4 * tree.GetNbBlocks(), pushes.cols());
    for (std::size_t contact = 0; contact + 1 < firsts.size(); ++contact) {
        // A block holds four neighbouring numbers for each of the three rows, beginning at its
        // index. Spread out as columns, the responses of two contacts multiply to their coupling
        // through all joints, which must equal the dense one, also between different contacts.
        for (std::size_t i = firsts[contact]; i < firsts[contact + 1]; ++i) {
            for (int r = 0; r < 3; ++r) {
                for (int lane = 0; lane < 4; ++lane)
                    changes(blocks[i].index + lane, 3 * contact + r) = blocks[i].rows[r][lane];
            }
        }
    }
    EXPECT_LT((changes.transpose() * changes - pushes.transpose() * answers).norm(), tolerance * pushes.norm());
}

TEST(BodyTree, AnswersLikeTheWholeMatrix) {
    const struct {
        const char* name;
        int nbBodies;
        std::vector<std::array<int, 3>> joints;  // bodies, rows
        double softness = 0.0;
    } cases[] = {
        {"loose bodies", 3, {}},
        {"a pendulum", 1, {{ground, 0, 5}}},
        {"a free chain", 6, {{0, 1, 3}, {1, 2, 5}, {2, 3, 4}, {3, 4, 3}, {4, 5, 5}}},
        {"a figure", 7, {{0, 1, 3}, {1, 2, 3}, {1, 3, 3}, {3, 4, 5}, {0, 5, 3}, {5, 6, 5}}},
        {"two arms and a loose body", 6, {{ground, 0, 5}, {1, 0, 5}, {ground, 2, 3}, {2, 3, 6}, {3, 4, 5}}},
        {"a rope between posts", 5, {{ground, 0, 3}, {0, 1, 3}, {1, 2, 3}, {2, 3, 3}, {3, 4, 3}, {4, ground, 3}}},
        {"a free ring", 6, {{0, 1, 3}, {1, 2, 3}, {2, 3, 3}, {3, 4, 3}, {4, 5, 3}, {5, 0, 3}}},
        {"two rings", 6, {{0, 1, 3}, {1, 2, 3}, {2, 0, 3}, {ground, 3, 4}, {3, 4, 4}, {4, 5, 4}, {5, 3, 1}}},
        {"springs alone", 4, {{0, 1, 6}, {1, 2, 3}, {2, 3, 1}}, 0.3},
        {"a ring of springs", 4, {{ground, 1, 6}, {1, 2, 3}, {2, 3, 2}, {3, 1, 4}, {0, 1, 5}}, 1e-3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Mechanism mechanism(c.nbBodies);
        for (const auto& [a, b, nbRows] : c.joints)
            mechanism.Join(a, b, nbRows, c.softness);
        CheckAnswers(mechanism);
    }
}

/// It hangs on all bodies at its border, so that many trees meet in it, or on one corner. What is held twice there says
/// nothing new.
TEST(BodyTree, AnswersInNets) {
    constexpr int size = 5;
    for (const bool isHeldAtCorner : {true, false}) {
        Mechanism net(size * size);
        for (int i = 0; i < size; ++i) {
            for (int k = 0; k < size; ++k) {
                const int body = size * i + k;
                // Held at the corner, only body 0 is tied to the ground; held at the border, 5 + 5
                // - 1 = 9 bodies are.
                if (isHeldAtCorner ? body == 0 : i == 0 || k == 0) net.Join(ground, body, 3);
                if (i > 0) net.Join(body - size, body, 3);
                // Odd columns get a single row instead of three, and odd lines of the net give
                // way. Body 6, with i = 1 and k = 1, is thus held to body 5 by one soft row.
                if (k > 0) net.Join(body, body - 1, k % 2 == 0 ? 3 : 1, i % 2 == 0 ? 0.0 : 0.1);
            }
        }
        CheckAnswers(net, 1e-8);
    }
}

/// Stages far apart hardly know of each other there, and are left out.
TEST(BodyTree, AnswersInLongLadders) {
    constexpr int nbStages = 60;
    Mechanism mechanism(2 * nbStages);
    for (int i = 0; i < nbStages; ++i) {
        // Bodies 2 * i and 2 * i + 1 are the two sides of stage i. Stage 3 joins 4 to 6 and 5 to
        // 7, then 6 to 7 as its rung, so each stage closes another loop.
        for (const int side : {0, 1})
            mechanism.Join(i == 0 ? ground : 2 * (i - 1) + side, 2 * i + side, 3);
        mechanism.Join(2 * i, 2 * i + 1, 3);
    }
    CheckAnswers(mechanism, 1e-8);
}

/// Such as gears whose wheels hang on bodies that move as well: in one tree, between two, and beside a loop.
TEST(BodyTree, TiesWhatJointsLeaveToTheirBodies) {
    Mechanism mechanism(8);
    for (const auto& [a, b, nbRows] : std::vector<std::array<int, 3>>{
             {ground, 0, 5}, {0, 1, 5}, {0, 2, 5}, {3, 4, 5}, {4, 5, 5}, {ground, 6, 3}, {6, 7, 3}, {7, ground, 3}})
        mechanism.Join(a, b, nbRows);
    // Bodies 0 to 2 hang on the ground, 3 to 5 are a free chain, and 6 and 7 close a loop with the
    // ground. The ties stay within the first, link the first to the second, and link the loop to
    // the second.
    mechanism.Tie(0, 1, 0, 2);
    mechanism.Tie(ground, 0, 3, 4);
    mechanism.Tie(6, 7, 4, 5);
    CheckAnswers(mechanism);
}

/// Springs beside joints, and joints that hold the same bodies twice.
TEST(BodyTree, KnowsJointsBesideEachOther) {
    Mechanism mechanism(4);
    const std::vector<Eigen::Vector3d> axes{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (int i = 0; i < 4; ++i) {
        mechanism.Join(i - 1, i, 3);
        mechanism.Join(i, i - 1, 2, 0.1);
        // Both hinges turn about the same line along z, with anchors 3 apart on it, so the second
        // adds five rows that say nothing new. The ball joint before them takes the last turn that
        // is left.
        mechanism.Add(i - 1, i, {i - 0.5, 0, 0}, axes, 5);
        mechanism.Add(i, i - 1, {i - 0.5, 0, 3}, axes, 5);
    }
    CheckAnswers(mechanism, 1e-8);

    BodyTree tree;
    tree.SetJoints(mechanism.joints, mechanism.n);
    // One call of SetJoints serves several factorizations. Rows must be left out without any
    // caution as well as with a little.
    for (const double caution : {0.0, 1e-6}) {
        tree.Factorize(mechanism.rows.data(), mechanism.softnesses.data(), caution);
        EXPECT_TRUE(tree.LeavesRowsOut()) << "joints that hold the same have to share their loads";
    }
}

/// Plates that are welded together of many parts, with gears between them: joints that hold the same share the load.
TEST(YieldingJoints, ShareLoadsAsTheWholeMatrixSays) {
    constexpr int size = 4;
    constexpr double caution = 1e-6;
    // Beyond the 16 parts of the plate, one body hangs on a hinge, one is held by the tie alone,
    // and the last has no joint at all.
    Mechanism plate(size * size + 3);
    for (int i = 0; i < size; ++i) {
        for (int k = 0; k < size; ++k) {
            const int body = size * i + k;
            if (i > 0) plate.Join(body - size, body, 6);
            if (k > 0) plate.Join(body, body - 1, 6, i % 2 == 0 ? 0.0 : 0.1);
        }
    }
    plate.Join(ground, 0, 3);
    plate.Join(size * size, size, 5);
    plate.Tie(size * size, size, size * size + 1, 0);

    // Every row gives way by a millionth of its own squared length, which settles how redundant
    // welds share a load. This has to precede GetRows, which reads the softnesses.
    for (std::size_t k = 0; k < plate.softnesses.size(); ++k)
        plate.softnesses[k] += caution * Eigen::Map<const Vector>(&plate.rows[12 * k], 12).squaredNorm();
    YieldingJoints joints;
    joints.Factorize(plate.joints, plate.n, plate.rows.data(), plate.softnesses.data());
    Vector impulses = Vector::Random(plate.softnesses.size()), velocities = Vector::Random(6 * plate.n);
    // The dense system has one row for both halves of a tie, so their speeds are added up there.
    // The start is kept because Solve overwrites the velocities.
    Vector wanted = Vector::Zero(plate.softnesses.size() + 1), start = velocities;
    for (const auto& joint : plate.joints) {
        for (int k = joint.firstRow; k < joint.firstRow + joint.nbRows; ++k)
            wanted(joint.part == BodyTree::Joint::eSecondHalf ? k - joint.nbRows : k) += impulses(k);
    }
    joints.Solve(impulses.data(), velocities.data());

    // The softness columns belong in the product, where they make rows give way, but not in the
    // speeds of the bodies.
    const Matrix all = plate.GetRows(), g = all.leftCols(6 * plate.n);
    // The empty rows of second halves make the product singular, so a plain factorization would
    // not do; this one gives them zero impulses.
    const Vector expected = (all * all.transpose()).completeOrthogonalDecomposition().solve(wanted - g * start);
    EXPECT_LT((velocities - start - g.transpose() * expected).norm(), 1e-6 * expected.norm());
    for (const auto& joint : plate.joints) {
        // Both halves of a tie must carry the same impulse, the one of their common row.
        const int first = joint.firstRow - (joint.part == BodyTree::Joint::eSecondHalf ? joint.nbRows : 0);
        for (int i = 0; i < joint.nbRows; ++i)
            EXPECT_NEAR(impulses(joint.firstRow + i), expected(first + i), 1e-6 * expected.norm());
    }
}

/// Whether some row says little besides the others, so that it may count or not.
bool HasNearlyOldNews(const Mechanism& mechanism) {
    // Singular values come largest first. If that is 10, one of 0.05 is ambiguous and spoils the
    // comparison, while 1e-10 counts as plainly dependent and 0.2 as plainly new.
    const Vector sizes = Eigen::JacobiSVD<Matrix>(mechanism.GetRows()).singularValues();
    return std::ranges::any_of(sizes, [&](double size) { return size > 1e-9 * sizes(0) && size < 0.01 * sizes(0); });
}

/// Any bodies, any joints, open and closed.
TEST(BodyTree, AnswersForAnyMechanism) {
    std::mt19937 random(3);
    const auto choose = [&](int first, int last) { return std::uniform_int_distribution(first, last)(random); };
    int nbChecked = 0;
    for (int trial = 0; trial < 400; ++trial) {
        SCOPED_TRACE(trial);
        const int nbBodies = choose(1, 12), nbJoints = choose(0, 14);
        Mechanism mechanism(nbBodies);
        // The bodies are placed by now, so the seed only varies the joints and the contacts that
        // follow.
        mechanism.random.seed(trial);
        for (int i = 0; i < nbJoints; ++i) {
            const int b = choose(0, nbBodies - 1), a = choose(ground, nbBodies - 1);
            if (a == b) continue;
            // One joint in four gives way, by 0.001 up to 100.
            const double softness = choose(0, 3) == 0 ? std::pow(10.0, choose(-3, 2)) : 0.0;
            // Swapping the sides at random puts the ground in either place.
            choose(0, 1) ? mechanism.Join(a, b, choose(1, 6), softness) : mechanism.Join(b, a, choose(1, 6), softness);
        }
        if (HasNearlyOldNews(mechanism)) continue;
        ++nbChecked;
        CheckAnswers(mechanism, 1e-8);
    }
    // Keeps the test from passing merely because nearly all trials were passed over.
    EXPECT_GT(nbChecked, 200);
}

}  // namespace
