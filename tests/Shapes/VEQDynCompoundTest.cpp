#include "Shapes/VEQDynCompound.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "Shapes/Meshes/VEQDynTriangle.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"
#include "tests/CountingAllocator.h"

namespace {

class Compound : public testing::Test {
protected:
    template <class Shape, class... Arguments>
    VEQDynRef<Shape> Make(Arguments... arguments) {
        return VEQDynRef<Shape>::Adopt(new (allocator) Shape(allocator, arguments...));
    }

    CountingAllocator allocator;
    VEQDynRef<VEQDynBox> box = Make<VEQDynBox>(1.0, 1.0, 1.0);  // 27 features
    VEQDynRef<VEQDynSphere> sphere = Make<VEQDynSphere>(1.0);   // one
    VEQDynRef<VEQDynCompound> compound = Make<VEQDynCompound>();
};

TEST_F(Compound, NumbersTheFeaturesOfItsPartsOneAfterAnother) {
    EXPECT_EQ(compound->GetPartOfFeature(0), -1);
    compound->AddPart(box.Get(), {}, nullptr);
    compound->AddPart(nullptr, {}, nullptr);
    compound->AddPart(sphere.Get(), {}, nullptr);
    EXPECT_EQ(compound->GetNbFeatures(), 28);
    EXPECT_EQ(compound->GetPartOfFeature(26), 0);
    EXPECT_EQ(compound->GetPartOfFeature(27), 2);
    EXPECT_EQ(compound->GetPartOfFeature(28), -1);
    EXPECT_EQ(compound->GetNbLeaves(), 2);

    const auto triangle = Make<VEQDynTriangle>(VEQTYV3Vector(), VEQTYV3Vector(1, 0, 0), VEQTYV3Vector(0, 1, 0));
    EXPECT_EQ(compound->SetPart(0, triangle.Get(), {}, nullptr), TYVDynSuccess);
    EXPECT_EQ(compound->GetFeatureOffset(2), 7);
    EXPECT_EQ(compound->RemovePart(0), TYVDynSuccess);
    EXPECT_EQ(compound->GetNbFeatures(), 1);
    EXPECT_EQ(compound->GetPart(1)->shape.Get(), sphere.Get());
    EXPECT_EQ(compound->GetPart(2), nullptr);

    EXPECT_EQ(compound->RemovePart(2), VEQDynCompound::noSuchPart);
    EXPECT_EQ(compound->SetPart(-1, box.Get(), {}, nullptr), VEQDynCompound::noSuchPart);
    EXPECT_EQ(compound->SetPart(0, nullptr, {}, nullptr), VEQDynCompound::nullShape);
}

TEST_F(Compound, CountsAgainWhenAPartChanges) {
    const auto outer = Make<VEQDynCompound>();
    const auto spheres = Make<VEQDynSphereSet>();
    outer->AddPart(compound.Get(), {}, nullptr);
    outer->AddPart(sphere.Get(), {}, nullptr);
    compound->AddPart(box.Get(), {}, nullptr);
    compound->AddPart(spheres.Get(), {}, nullptr);
    EXPECT_EQ(outer->GetNbLeaves(), 3);
    EXPECT_EQ(outer->GetFeatureOffset(1), 27);
    spheres->AddSphere({}, 1);
    spheres->AddSphere({}, 2);
    EXPECT_EQ(outer->GetFeatureOffset(1), 29);
    EXPECT_EQ(outer->GetPartOfFeature(29), 1);
    spheres->RemoveSphere(0);
    EXPECT_EQ(outer->GetFeatureOffset(1), 28);
}

TEST_F(Compound, NeverHoldsItself) {
    EXPECT_EQ(compound->AddPart(compound.Get(), {}, nullptr), VEQDynCompound::wouldHoldItself);

    // A holds B; B has two containers, the second of which is held by C.
    const auto other = Make<VEQDynCompound>(), middle = Make<VEQDynCompound>(), top = Make<VEQDynCompound>();
    ASSERT_EQ(other->AddPart(compound.Get(), {}, nullptr), TYVDynSuccess);
    ASSERT_EQ(middle->AddPart(compound.Get(), {}, nullptr), TYVDynSuccess);
    ASSERT_EQ(top->AddPart(middle.Get(), {}, nullptr), TYVDynSuccess);
    EXPECT_EQ(compound->AddPart(top.Get(), {}, nullptr), VEQDynCompound::wouldHoldItself);
    compound->AddPart(box.Get(), {}, nullptr);
    EXPECT_EQ(compound->SetPart(0, middle.Get(), {}, nullptr), VEQDynCompound::wouldHoldItself);
    EXPECT_EQ(compound->GetPart(0)->shape.Get(), box.Get());

    // Once it is out, it may hold its former container.
    top->RemovePart(0);
    EXPECT_EQ(compound->AddPart(top.Get(), {}, nullptr), TYVDynSuccess);
}

TEST_F(Compound, KeepsAShapeThatStandsInTwoParts) {
    compound->AddPart(box.Get(), {}, nullptr);
    compound->AddPart(box.Get(), 5, 0, 0, {}, nullptr);
    EXPECT_EQ(box->GetNbRef(), 3);
    compound->RemovePart(0);
    EXPECT_TRUE(box->IsContainedIn(*compound));
    compound->RemovePart(0);
    EXPECT_FALSE(box->IsContainedIn(*compound));
    EXPECT_EQ(box->GetNbRef(), 1);
}

TEST_F(Compound, HoldsASphereBackOnlyWhereAllContainersEnd) {
    compound->AddPart(box.Get(), {}, nullptr);
    compound->AddPart(box.Get(), 1.5, 0, 0, {}, nullptr);  // together from −1 to 2.5
    VEQTYV3Vector normal;
    double depth;
    EXPECT_FALSE(compound->ComputeSphereContact({0.95, 0, 0}, 0.1, normal, depth, false));
    ASSERT_TRUE(compound->ComputeSphereContact({2.45, 0, 0}, 0.1, normal, depth, false));
    EXPECT_NEAR(depth, 0.05, 1e-15);
    EXPECT_EQ(normal, VEQTYV3Vector(-1, 0, 0));

    ASSERT_TRUE(compound->ComputeSphereContact({2.55, 0, 0}, 0.1, normal, depth, true));
    EXPECT_NEAR(depth, 0.05, 1e-15);
    EXPECT_EQ(normal, VEQTYV3Vector(1, 0, 0));
    EXPECT_TRUE(compound->IsPointInside(2.4, 0, 0, 0));
    EXPECT_FALSE(compound->IsPointInside(2.6, 0, 0, 0));
}

/// One without bounds may be anywhere.
TEST_F(Compound, FindsThePartsNearABox) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> any(-10.0, 10.0);
    std::vector<VEQTYV3Vector> places;
    for (int i = 0; i < 200; ++i) {
        places.emplace_back(any(random), any(random), any(random));
        compound->AddPart(sphere.Get(), VEQTYVTransformation(places.back(), {}), nullptr);
    }
    compound->AddPart(Make<VEQDynPlane>().Get(), {}, nullptr);
    for (int trial = 0; trial < 100; ++trial) {
        const VEQTYV3Vector from(any(random), any(random), any(random)), to = from + VEQTYV3Vector(1, 2, 3);
        std::vector<int> near, expected;
        compound->GetPartBoxes().FindNear({from, to}, near);
        for (int i = 0; i < 200; ++i) {
            const VEQTYV3Vector& p = places[i];
            if (p.x > from.x - 1 && p.x < to.x + 1 && p.y > from.y - 1 && p.y < to.y + 1 && p.z > from.z - 1 &&
                p.z < to.z + 1)
                expected.push_back(i);
        }
        expected.push_back(200);
        EXPECT_EQ(near, expected);
    }
    compound->RemovePart(200);
    compound->SetPart(7, sphere.Get(), VEQTYVTransformation(VEQTYV3Vector(100, 0, 0), {}), nullptr);
    std::vector<int> near;
    compound->GetPartBoxes().FindNear({{99, -1, -1}, {101, 1, 1}}, near);
    EXPECT_EQ(near, std::vector{7});
}

}  // namespace
