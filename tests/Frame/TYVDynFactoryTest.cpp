/*
 * Checks how the factory settles its units of mass and distance and its origin, either by the
 * host, by the environment or by detection from a list of bodies. Once settled, a unit stays as it
 * is, and later calls have no effect. Detection passes the chosen factors and the shift on to the
 * living parts, which record them here. The remaining tests cover reference counting and the
 * recorder.
 */
#include <TYVDynamics/TYVDynFactory.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "Frame/VEQDynMeasuredBody.h"
#include "tests/Support/EnvironmentVariable.h"
#include "tests/Support/TestFactory.h"
#include "tests/Support/TestPart.h"

namespace {

using testing::ElementsAre;

VEQTYV3Vector OriginOf(const TYVDynFactory& factory) {
    VEQTYV3Vector origin;
    factory.GetTranslateOrigin(&origin.x, &origin.y, &origin.z);
    return origin;
}

TEST(TYVDynFactory, EveryUnitIsSetOnce) {
    TestFactory factory;
    EXPECT_FALSE(factory->IsScalingFixed());
    // Zero, negative, infinite and undefined factors are ignored and do not use up the one chance
    // to set a unit, so the valid calls below still take effect.
    for (const double nonsense : {0.0, -1.0, double(INFINITY), std::nan("")}) {
        factory->SetScaleDistance(nonsense);
        factory->SetScaleMass(nonsense);
    }
    factory->SetTranslateOrigin(INFINITY, 0.0, 0.0);
    factory->SetScaleDistance(2.0);
    factory->SetScaleDistance(3.0);
    factory->SetTranslateOrigin(1.0, 2.0, 3.0);
    factory->SetTranslateOrigin(5.0, 5.0, 5.0);
    // Distance and origin are settled by now, but the scaling counts as fixed only when the mass
    // scale is set too.
    EXPECT_FALSE(factory->IsScalingFixed());
    factory->SetScaleMass(10.0);
    factory->SetScaleMass(20.0);
    EXPECT_TRUE(factory->IsScalingFixed());
    EXPECT_EQ(factory->GetScaleDistance(), 2.0);
    // The origin is kept in scaled lengths: (1, 2, 3) times 2 gives (2, 4, 6).
    EXPECT_EQ(OriginOf(factory), VEQTYV3Vector(2.0, 4.0, 6.0));
    EXPECT_EQ(factory->GetScaleMass(), 10.0);
}

TEST(TYVDynFactory, AnOriginFixesTheDistanceScale) {
    TestFactory factory;
    // Setting the origin first settles the distance scale at 1, since the origin is stored in
    // scaled lengths.
    factory->SetTranslateOrigin(1.0, 0.0, 0.0);
    factory->SetScaleDistance(2.0);
    EXPECT_EQ(factory->GetScaleDistance(), 1.0);
}

TEST(TYVDynFactory, TheEnvironmentCanFixUnitsFromTheBeginning) {
    // The variables are set before the factory is built. "FALSE" freezes the mass scale at 1,
    // whereas "no" leaves the distance scale open to the host.
    const EnvironmentVariable mass("TYVDynScaleMass", "FALSE");
    const EnvironmentVariable distance("TYVDynScaleDistance", "no");
    TestFactory factory;
    factory->SetScaleMass(10.0);
    factory->SetScaleDistance(10.0);
    EXPECT_EQ(factory->GetScaleMass(), 1.0);
    EXPECT_EQ(factory->GetScaleDistance(), 10.0);
}

TEST(TYVDynFactory, ChoosesUnitsThatBringTheModelNearOne) {
    struct Case {
        double mass, moment;
        double scaleMass, scaleDistance;
    };
    // The moment counts after the masses have been scaled.
    const Case cases[] = {
        {2e-3, 2e-7, 100.0, 100.0}, {5000.0, 1.5e6, 0.01, 0.1}, {0.1, 0.01, 1.0, 1.0},
        {100.0, 1000.0, 1.0, 1.0},  {99.0, 2e-5, 1.0, 100.0},   {0.0, 0.0, 1.0, 1.0},
    };
    for (const Case& c : cases) {
        TestFactory factory;
        PublicPart* part = PublicPart::Create(factory);
        // The second body is flagged true, and its huge values must not influence the scales. In
        // the first case mass 2e-3 becomes 0.2 with factor 100. The moment becomes 2e-7 * 100 =
        // 2e-5 and then, growing with the square of the length, 2e-5 * 100² = 0.2.
        factory->DetectAutomaticScale({{c.mass, {c.moment, 0.0, 0.0}, {}, false}, {1e9, {1e9, 0.0, 0.0}, {}, true}});
        EXPECT_DOUBLE_EQ(factory->GetScaleMass(), c.scaleMass) << c.mass;
        EXPECT_DOUBLE_EQ(factory->GetScaleDistance(), c.scaleDistance) << c.moment;
        EXPECT_TRUE(factory->IsScalingFixed());
        // The part is told each factor exactly once, even where the factor is 1.
        EXPECT_THAT(part->massFactors, ElementsAre(factory->GetScaleMass()));
        EXPECT_THAT(part->distanceFactors, ElementsAre(factory->GetScaleDistance()));
        // The scaling is fixed by now, so a tiny mass triggers no second round and the part hears
        // nothing more.
        factory->DetectAutomaticScale({{1e-9, {}, {}, false}});
        EXPECT_EQ(part->massFactors.size(), 1u);
        factory->Release(part);
    }
}

TEST(TYVDynFactory, PutsTheOriginIntoTheCentreOfGravity) {
    TestFactory factory;
    PublicPart* part = PublicPart::Create(factory);
    // The distance scale becomes 100, so the centre at x = 7 lies at 700.
    // A body of infinite mass takes no part.
    factory->DetectAutomaticScale({{1.0, {2e-5, 0.0, 0.0}, {10.0, 0.0, 0.0}, false},
                                   {3.0, {}, {6.0, 0.0, 0.0}, true},
                                   {INFINITY, {}, {50.0, 0.0, 0.0}, true}});
    // The flagged body of finite mass does count for the centre: (1 * 10 + 3 * 6) / 4 = 7. Times
    // the scale of 100 this is 700, and the origin is the negative of it.
    EXPECT_DOUBLE_EQ(OriginOf(factory).x, -700.0);
    EXPECT_THAT(part->shifts, ElementsAre(testing::DoubleEq(-700.0)));
    factory->Release(part);
}

TEST(TYVDynFactory, UnitsOfTheHostAreNotRescaled) {
    TestFactory factory;
    factory->SetScaleMass(3.0);
    PublicPart* part = PublicPart::Create(factory);
    // A mass of 5000 would give a factor of 0.01 if the host had not chosen its own scale before.
    factory->DetectAutomaticScale({{5000.0, {}, {}, false}});
    EXPECT_EQ(factory->GetScaleMass(), 3.0);
    EXPECT_TRUE(part->massFactors.empty());
    factory->Release(part);
}

TEST(TYVDynFactory, KeepsTrackOfLivingObjectsOnly) {
    TestFactory factory;
    PublicPart* parts[] = {PublicPart::Create(factory), PublicPart::Create(factory), PublicPart::Create(factory)};
    // The additional reference keeps the first part alive through one release, while the second
    // part is destroyed by its only one. Releasing null is allowed.
    factory->AddRef(parts[0]);
    factory->Release(parts[0]);
    factory->Release(parts[1]);
    factory->Release(nullptr);
    // Even an empty list of bodies makes the factory announce its factors, which shows which parts
    // it still knows.
    factory->DetectAutomaticScale({});
    EXPECT_EQ(parts[0]->massFactors.size(), 1u);
    EXPECT_EQ(parts[2]->massFactors.size(), 1u);
    factory->Release(parts[2]);
    factory->Release(parts[0]);
}

TEST(TYVDynFactory, TellsTheRecorderItsFile) {
    struct Recorder : TYVDynRecorderInterface {
        void SetRecordFile(const char* fileName) override { file = fileName; }
        void EndRecording() override { ++nbEnds; }
        std::string file;
        int nbEnds = 0;
    };
    TestFactory factory;
    Recorder recorder;
    // The factory receives strings from the heap that the test does not delete. The later name
    // replaces the earlier one.
    factory->SetFileName(new VEQTYVString("first.rec"));
    factory->SetFileName(new VEQTYVString("models/crane.rec"));
    factory->SetRecorder(&recorder);
    factory->StopRecording();
    EXPECT_EQ(recorder.file, "") << "no record mode is on";
    EXPECT_EQ(recorder.nbEnds, 0);
    EXPECT_EQ(factory->GetRecorder(), nullptr);

    // The record mode is looked up when a recorder is set, not just when the factory is built: the
    // same factory refused the recorder a moment ago. The file name arrives without its ".rec"
    // ending.
    const EnvironmentVariable mode("VEQDynRecord", "1");
    factory->SetRecorder(&recorder);
    EXPECT_EQ(recorder.file, "models/crane");
    factory->StopRecording();
    EXPECT_EQ(recorder.nbEnds, 1);
}

}  // namespace
