/*
 * Follows collision and limit events through the steps of a simulation. A step resets the events,
 * adds those of its contacts and then merges what is pending, in that order; the events of the
 * step before stay readable beside the new ones. A watched pair yields one more event when it no
 * longer touches. Whether a contact gives an event at all is decided by the modes of both
 * collidables and of the manager.
 */
#include "Model/VEQDynEventManager.h"

#include <gtest/gtest.h>

#include "Model/VEQDynPhysical.h"
#include "tests/CountingAllocator.h"

namespace {

class Events : public testing::Test {
protected:
    template <class T, class... Arguments>
    VEQDynRef<T> Make(Arguments&&... arguments) {
        return VEQDynRef<T>::Adopt(new (allocator_) T(allocator_, std::forward<Arguments>(arguments)...));
    }
    VEQDynRef<VEQDynCollision> Touch(VEQDynCollidable& a, VEQDynCollidable& b) {
        VEQDynContactData contact;
        contact.normal = {0, 0, 1};
        return Make<VEQDynCollision>(a, b, contact);
    }
    /// A whole step in which these contacts were found.
    void Step(const std::vector<VEQDynRef<VEQDynCollision>>& contacts) {
        events_->ResetEvents();
        events_->AddCollisionEvents(contacts, 0.01);
        events_->MergePendingEvents();
    }

    // Declared first, so that it outlives the manager and the bodies that are allocated from it.
    CountingAllocator allocator_;
    VEQDynRef<VEQDynEventManager> events_ = Make<VEQDynEventManager>();
    VEQDynRef<VEQDynRigidBody> a_ = Make<VEQDynRigidBody>(nullptr, nullptr);
    VEQDynRef<VEQDynRigidBody> b_ = Make<VEQDynRigidBody>(nullptr, nullptr);
    VEQDynRef<VEQDynRigidBody> c_ = Make<VEQDynRigidBody>(nullptr, nullptr);
};

TEST_F(Events, KeepContactsForOneStepMore) {
    Step({Touch(*a_, *b_), Touch(*a_, *c_)});
    EXPECT_EQ(events_->GetCollisionEvents().size(), 2u);
    Step({Touch(*a_, *b_)});
    EXPECT_EQ(events_->GetCollisionEvents().size(), 1u);
    // The previous list still has both contacts, although only one of them was found again.
    EXPECT_EQ(events_->GetPreviousCollisionEvents().size(), 2u);
}

TEST_F(Events, TellOnceThatAWatchedPairHasParted) {
    Step({Touch(*a_, *b_), Touch(*a_, *c_)});
    // The index counts in the list of the current step, so 0 is the pair of A and B. The pair of A
    // and C stays unwatched.
    EXPECT_TRUE(events_->WatchCollisionEvent(0));
    EXPECT_TRUE(events_->WatchCollisionEvent(0)) << "watched already";
    EXPECT_FALSE(events_->WatchCollisionEvent(-1));
    EXPECT_FALSE(events_->WatchCollisionEvent(2));
    // A and C part here without an event, because nobody watches them; the watch on A and B goes
    // on.
    Step({Touch(*b_, *a_)});
    EXPECT_EQ(events_->GetCollisionEvents().size(), 1u) << "still in touch, although in the other order";
    Step({Touch(*a_, *c_)});
    ASSERT_EQ(events_->GetCollisionEvents().size(), 2u);
    // The event of the parting comes after that of the contact found in this step, and names the
    // bodies in the order in which they were watched.
    const VEQDynCollisionEvent& parted = events_->GetCollisionEvents()[1];
    EXPECT_TRUE(parted.HasParted() && parted.a == a_.Get() && parted.b == b_.Get());
    EXPECT_FALSE(events_->WatchCollisionEvent(1)) << "nothing left to watch";
    // The parting is not told again, and A and C, which part now, were not watched.
    Step({});
    EXPECT_TRUE(events_->GetCollisionEvents().empty());
}

TEST_F(Events, ComeWhenTheCollidablesOrTheManagerWantThem) {
    constexpr auto always = TYVDynEventGenerationMode_Always, never = TYVDynEventGenerationMode_Never,
                   either = TYVDynEventGenerationMode_Default;
    struct Case {
        TYVDynEventGenerationMode manager, a, b;
        bool comes;
    };
    // An Always of one collidable wins even over a Never of the other. Otherwise a Never
    // suppresses the event whatever the manager wants, and only two defaults leave the choice to
    // the manager.
    for (const Case& c : {Case{always, either, either, true}, Case{never, either, either, false},
                          Case{never, always, never, true}, Case{always, never, either, false}}) {
        events_->generationMode = c.manager;
        a_->SetEventGenerationMode(c.a);
        b_->SetEventGenerationMode(c.b);
        Step({Touch(*a_, *b_)});
        // The flag compares as a number: one event if it comes, none if not.
        EXPECT_EQ(events_->GetCollisionEvents().size(), c.comes) << c.manager << c.a << c.b;
    }
}

TEST_F(Events, TakeEachLimitOfAJointOnceAStep) {
    events_->ResetEvents();
    EXPECT_TRUE(events_->AddLimitEvent(*a_, true));
    EXPECT_FALSE(events_->AddLimitEvent(*a_, true));
    // The two limits are counted apart, so the other one is still accepted in the same step.
    EXPECT_TRUE(events_->AddLimitEvent(*a_, false));
    // The refused event was not stored, and the accepted one can be read without merging.
    EXPECT_EQ(events_->GetLimitEvents(true).size(), 1u);
    events_->ResetEvents();
    EXPECT_TRUE(events_->AddLimitEvent(*a_, true));
}

}  // namespace
