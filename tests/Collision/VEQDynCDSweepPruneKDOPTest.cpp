#include "Collision/VEQDynCDSweepPruneKDOP.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

namespace {

/// Balls that wander through a room.
class Balls {
public:
    Balls(int n, VEQDynBroadPhaseMethod method) : broadPhase_(method), positions_(static_cast<std::size_t>(n)) {
        for (VEQTYV3Vector& p : positions_)
            p = RandomVector(10.0);
        Rebuild({});
    }

    void Rebuild(const std::vector<int>& newNumbers) {
        bounds_.assign(positions_.size(), VEQDynKDOP(static_cast<int>(broadPhase_.GetDirections().size())));
        std::vector<const VEQDynKDOP*> pointers;
        for (const VEQDynKDOP& b : bounds_)
            pointers.push_back(&b);
        broadPhase_.SetObjects(pointers, newNumbers);
    }
    /// One goes, and newcomers stand behind the others.
    void Exchange(int leaving, int nbNewcomers) {
        std::vector<int> newNumbers;
        for (int i = 0; i < static_cast<int>(positions_.size()); ++i)
            newNumbers.push_back(i < leaving ? i : i == leaving ? -1 : i - 1);
        positions_.erase(positions_.begin() + leaving);
        for (int i = 0; i < nbNewcomers; ++i)
            positions_.push_back(RandomVector(10.0));
        Rebuild(newNumbers);
    }
    void Move(double distance) {
        for (VEQTYV3Vector& p : positions_)
            p += RandomVector(distance);
    }
    /// To places where many just touch.
    void Align() {
        for (VEQTYV3Vector& p : positions_)
            p = {std::round(p.x), std::round(p.y), std::round(p.z)};
    }

    std::set<std::pair<int, int>> FindPairs() {
        for (std::size_t i = 0; i < bounds_.size(); ++i) {
            for (int d = 0; d < bounds_[i].GetNbAxes(); ++d) {
                const double center = Dot(positions_[i], broadPhase_.GetDirections()[static_cast<std::size_t>(d)]);
                bounds_[i][d] = {center - 1, center + 1};
            }
        }
        broadPhase_.Update();
        std::set<std::pair<int, int>> pairs;
        std::set<int> numbers;
        broadPhase_.GetPairs().ForEachPair([&](int i, int j, int number) {
            EXPECT_TRUE(pairs.emplace(i, j).second);
            EXPECT_TRUE(numbers.insert(number).second && number < broadPhase_.GetPairs().GetNbNumbers());
            EXPECT_EQ(broadPhase_.GetPairs().GetNumber(j, i), number);
        });
        return pairs;
    }
    std::set<std::pair<int, int>> FindPairsByBruteForce() const {
        std::set<std::pair<int, int>> pairs;
        for (int i = 0; i < static_cast<int>(bounds_.size()); ++i) {
            for (int j = i + 1; j < static_cast<int>(bounds_.size()); ++j) {
                bool overlap = true;
                for (int d = 0; d < bounds_[0].GetNbAxes(); ++d) {
                    const VEQDynInterval &a = bounds_[static_cast<std::size_t>(i)][d],
                                         &b = bounds_[static_cast<std::size_t>(j)][d];
                    overlap &= a.lower <= b.upper && b.lower <= a.upper;
                }
                if (overlap) pairs.emplace(i, j);
            }
        }
        return pairs;
    }

private:
    VEQTYV3Vector RandomVector(double size) {
        std::uniform_real_distribution<double> coordinate(-size, size);
        return {coordinate(random_), coordinate(random_), coordinate(random_)};
    }

    std::mt19937 random_{7};
    VEQDynCDSweepPruneKDOP broadPhase_;
    std::vector<VEQTYV3Vector> positions_;
    std::vector<VEQDynKDOP> bounds_;
};

TEST(SweepPrune, FindsThePairsOfABruteForceSearch) {
    for (int method = 2; method <= 11; ++method) {
        Balls balls(100, static_cast<VEQDynBroadPhaseMethod>(method));
        for (int step = 0; step < 50; ++step) {
            balls.Move(step % 10 == 0 ? 5.0 : 0.2);
            if (step % 3 == 0) balls.Align();
            if (step % 5 == 4) balls.Exchange(step, step % 4);
            if (step == 30) balls.Exchange(0, 40);
            const auto found = balls.FindPairs();
            ASSERT_EQ(found, balls.FindPairsByBruteForce()) << "method " << method << ", step " << step;
        }
    }
}

/// They keep fewer lists.
TEST(SweepPrune, FindsThePairsOfLargeModels) {
    for (const int method : {2, 5}) {
        Balls balls(2100, static_cast<VEQDynBroadPhaseMethod>(method));
        for (int step = 0; step < 3; ++step) {
            balls.Move(step == 1 ? 5.0 : 0.2);
            if (step % 2 == 0) balls.Align();
            balls.Exchange(step, 3);
            const auto found = balls.FindPairs();
            ASSERT_EQ(found, balls.FindPairsByBruteForce()) << "method " << method << ", step " << step;
        }
    }
}

TEST(SweepPrune, KnowsItsMethodsByName) {
    EXPECT_EQ(GetBroadPhaseMethod("SP26DOP_FEV"), 8);
    EXPECT_EQ(GetBroadPhaseMethod("RUVClash"), eBroadPhaseNoDetector);
    for (const char* other : {"", "sp6dop_f", "SP6DOP "})
        EXPECT_EQ(GetBroadPhaseMethod(other), eBroadPhaseDefault);
    EXPECT_EQ(GetBroadPhaseMethod(nullptr), eBroadPhaseDefault);
}

}  // namespace
