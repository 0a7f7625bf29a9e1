/*
 * Checks the base class for counted objects: when they die, where their memory goes, what a copy
 * takes over and which messages get through. An object starts with one reference and is destroyed
 * by the release that removes the last. Most tests use small derived classes that count their
 * destructions.
 */
#include "Frame/VEQDynAddRefClass.h"

#include <gtest/gtest.h>

#include <array>

#include "Frame/MakeObject.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/TestFactory.h"

namespace {

struct Counted : VEQDynAddRefClass {
    Counted(VEQMemAllocator& allocator, int* nbDestroyed) : VEQDynAddRefClass(allocator), nbDestroyed_(nbDestroyed) {}
    // A copy shares the pointer, so original and copy count into the same counter.
    Counted(const Counted&) = default;
    ~Counted() override { ++*nbDestroyed_; }
    int* nbDestroyed_;
};

/// The counted base does not stand at the beginning of the object.
struct Other {
    virtual ~Other() = default;
    std::array<double, 5> data{};
};
// The data of Other lies in front, so a pointer to the counted base does not point to the start of
// the allocated block.
struct CountedSecond : Other, Counted {
    using Counted::Counted;
};

TEST(VEQDynAddRefClass, TheLastReleaseDestroysAndGivesTheMemoryBackWhereItCameFrom) {
    // The memory comes from home, while the constructor is given named. The memory must go back to
    // home, whatever allocator the object was told about.
    CountingAllocator home, named;
    int nbDestroyed = 0;
    auto* object = new (home) Counted(named, &nbDestroyed);
    object->AddRef();
    object->Release();
    EXPECT_EQ(nbDestroyed, 0);
    object->Release();
    EXPECT_EQ(nbDestroyed, 1);

    // Released through the base pointer, the object must still give back the whole block from its
    // true beginning.
    VEQDynAddRefClass* second = new (home) CountedSecond(named, &nbDestroyed);
    second->Release();
    EXPECT_EQ(nbDestroyed, 2);
    EXPECT_EQ(named.GetNbAllocations(), 0);
}

TEST(VEQDynAddRefClass, NewGivesNullWithoutMemory) {
    CountingAllocator allocator;
    int nbDestroyed = 0;
    allocator.FailAfter(0);
    // When the allocation fails, the result is null and no object is constructed.
    EXPECT_EQ(MakeObject<Counted>(allocator, allocator, &nbDestroyed), nullptr);
}

TEST(VEQDynAddRefClass, ACopyHasACountATagAndNoReceiverOfItsOwn) {
    CountingAllocator allocator;
    int nbDestroyed = 0;
    MessageLog log;
    const auto original = VEQDynRef<Counted>::Adopt(new (allocator) Counted(allocator, &nbDestroyed));
    original->SetTYVDynMessageReceiver(&log);
    // Raises the count of the original to 2, so that a copied count could be told from a fresh
    // one.
    const VEQDynRef<Counted> second = original;
    const auto copy = VEQDynRef<Counted>::Adopt(new (allocator) Counted(*original));
    EXPECT_EQ(original->GetNbRef(), 2);
    EXPECT_EQ(copy->GetNbRef(), 1);
    EXPECT_EQ(copy->GetTag(), original->GetTag() + 1);
    EXPECT_EQ(copy->GetTYVDynMessageReceiver(), nullptr);
}

TEST(VEQDynAddRefClass, ResetTagsGoOnFromTen) {
    CountingAllocator allocator;
    int nbDestroyed = 0;
    TYVDynResetMaxTag();
    Counted object(allocator, &nbDestroyed);
    // The reset puts the highest tag at 10, and the next object takes the one after it.
    EXPECT_EQ(object.GetTag(), 11);
}

TEST(VEQDynAddRefClassDeathTest, DestroyingAReferencedObjectEndsTheProcess) {
    // The object starts with one reference and gets a second, so it is still referenced when the
    // block ends and its destructor runs. The test framework watches the exit in a separate
    // process.
    EXPECT_EXIT(
        {
            VEQMemAllocator allocator;
            int nbDestroyed = 0;
            Counted object(allocator, &nbDestroyed);
            object.AddRef();
        },
        testing::ExitedWithCode(100), "");
}

TEST(VEQDynAddRefClass, SendsOnlyMessagesThatTheHostWants) {
    CountingAllocator allocator;
    int nbDestroyed = 0;
    MessageLog log;
    // Warnings are finer than this level and are filtered out, while errors still pass.
    log.finestLevel = TYVDynMessageLevel_ERROR;
    Counted object(allocator, &nbDestroyed);
    // Without a receiver the message is dropped, and it is not delivered later when one is set.
    object.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_FAILED, "nobody listens");
    object.SetTYVDynMessageReceiver(&log);
    object.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_SOLVER_FAILED, "not wanted");
    object.SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_FAILED, "wanted");
    ASSERT_EQ(log.entries.size(), 1u);
    EXPECT_EQ(log.entries[0].text, "wanted");
    EXPECT_EQ(log.entries[0].sender, &object);
}

}  // namespace
