#pragma once

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynMessage.h>
#include <TYVDynamics/TYVDynObject.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/CountingAllocator.h"

/// Factory whose objects must all have come back at its end.
class TestFactory {
public:
    TestFactory() : factory_(TYVDynCreateFactory(allocator.Get(), GetTYVDynInterfaceLevel(), &error)) {}
    ~TestFactory() { TYVDynRemoveFactory(factory_); }

    operator TYVDynFactory&() { return *factory_; }
    TYVDynFactory* operator->() { return factory_; }

    CountingAllocator allocator;
    int error = -1;

private:
    TYVDynFactory* factory_;
};

/// Runs a create operation with memory that ends at the first allocation, at the second and so on, until it succeeds:
/// until then it has to give null and to leave nothing behind.
template <class Create>
void ExpectNoLeakWithoutMemory(Create create) {
    TestFactory factory;
    for (int available = 0; available < 100; ++available) {
        const int nbBlocks = factory.allocator.GetNbBlocksOut();
        factory.allocator.FailAfter(available);
        TYVDynObject* object = create(static_cast<TYVDynFactory&>(factory));
        factory.allocator.FailAfter(-1);
        factory->Release(object);
        EXPECT_EQ(factory.allocator.GetNbBlocksOut(), nbBlocks) << "with memory for " << available << " allocations";
        if (object) return;
    }
    FAIL() << "no success with any number of allocations";
}

/// Keeps the messages that it receives.
class MessageLog : public TYVDynMessageReceiverInterface {
public:
    struct Entry {
        TYVDynMessageLevel level;
        TYVDynMessageID id;
        std::string text;
        const void* sender;
    };

    bool IsMessageLevelActive(TYVDynMessageLevel level) override { return level <= finestLevel; }
    void ReceiveMessage(const TYVDynMessage* message) override {
        entries.push_back({message->level, message->id, message->text, message->sender});
    }

    TYVDynMessageLevel finestLevel = TYVDynMessageLevel_DEBUG;
    std::vector<Entry> entries;
};
