/*
 * Runs equal scenes with one thread and with five and demands exactly equal places, events and
 * messages, because the number of threads must not show in any result. A yard offers many separate
 * islands to share out, a heap one large island that has to be divided. Another test divides such
 * a heap itself and looks for bodies that two sections of a kind would both touch. The last one
 * counts in which thread the messages arrive.
 */
#include "Solvers/IslandTeam.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <string>
#include <thread>
#include <utility>

#include "Driver/VEQDynSolver.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/BodyValues.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "tests/Host/Scene.h"

namespace {

enum Mode { eDefault, eInJointCoordinates, eFollowed };

/// Heaps of bricks that settle, and arms that fall onto their stops. In joint coordinates weak motors hold against that
/// and complain, and formulas push some of them.
struct Yard {
    Yard(Mode mode, int nbThreads) {
        scene.solver->SetNbThreads(nbThreads);
        if (mode != eDefault) scene.solver->EnableRRMode();
        if (mode == eFollowed) scene.solver->SetIntegratorType(TYVDyn_DASSL);
        TYVDynRigidBody* floor = scene.Floor();
        // The groups stand 2 apart, farther than the bricks reach, so each heap is an island of
        // its own.
        for (int i = 0; i < 40; ++i) {
            // Bricks are 0.1 high and start 0.11 apart, so each has a gap of 0.01 to fall through.
            // In the last mode there are none.
            for (int k = 0; k < 6 && mode != eFollowed; ++k)
                bodies.push_back(scene.Box({0.2, 0.1, 0.05}, 1.0, {2.0 * i, 0.03 * k, 0.06 + 0.11 * k}));
            // Each arm hangs on the one before it, the first on the floor.
            TYVDynRigidBody* former = floor;
            for (int k = 0; k < 3; ++k) {
                bodies.push_back(scene.Rod(1.0, {2.0 * i + 0.02 * k, 5.5 + k, 3.0}));
                TYVDynHingeJoint* hinge = scene.Hinge(former, bodies.back(), {2.0 * i, 5.0 + k, 3.0}, {1, 0, 0});
                // The lower stop moves from -0.3 to -0.69 over the groups, so that they do not all
                // reach it in the same step.
                hinge->SetLowerLimit(-0.3 - 0.01 * i, 0.0);
                hinge->SetUpperLimit(0.3, 0.0);
                hinges.push_back(hinge);
                former = bodies.back();
            }
            if (mode == eDefault) continue;
            TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            motor->SetJoint(hinges.back(), 0);
            // The greatest force goes from 0 to 3.9, so the motors differ in how well they can
            // hold.
            motor->SetTargetAndMaxForce(1.0, 0.1 * i);
            scene.solver->AddDofController(motor);
        }
    }

    std::vector<double> GetPlaces() const {
        // Seven numbers for each body, one body after the other.
        std::vector<double> places(7 * bodies.size());
        for (std::size_t i = 0; i < bodies.size(); ++i)
            bodies[i]->GetCenterOfMassPlacement(&places[7 * i]);
        return places;
    }
    /// Which joints are at a stop, in the order in which the host hears of them.
    std::vector<std::ptrdiff_t> GetEvents() const {
        std::vector<std::ptrdiff_t> events;
        // Lower stops come first, then upper ones. Joints are told by their index in the list,
        // since the two yards have different objects.
        for (const bool upper : {false, true}) {
            for (const auto& joint : scene.solver->GetTYVDynSolverImpl().GetEventManager().GetLimitEvents(upper))
                events.push_back(std::ranges::find(hinges, joint->GetPublicObject()) - hinges.begin());
        }
        return events;
    }
    std::vector<std::string> GetMessages() const {
        std::vector<std::string> texts;
        for (const MessageLog::Entry& message : scene.messages.entries)
            texts.push_back(message.text);
        return texts;
    }

    Scene scene;
    std::vector<TYVDynRigidBody*> bodies;
    std::vector<TYVDynHingeJoint*> hinges;
};

TEST(IslandTeam, MovesEverythingTheSameWithAnyNumberOfThreads) {
    for (const Mode mode : {eDefault, eInJointCoordinates, eFollowed}) {
        SCOPED_TRACE(testing::Message() << "mode " << mode);
        Yard alone(mode, 1), together(mode, 5);
        std::size_t nbEvents = 0;
        for (int step = 0; step < (mode == eFollowed ? 40 : 100); ++step) {
            alone.scene.solver->Simulate();
            together.scene.solver->Simulate();
            // The first difference ends the test, as all later steps would only inherit it.
            ASSERT_EQ(together.GetPlaces(), alone.GetPlaces()) << "step " << step;
            ASSERT_EQ(together.GetEvents(), alone.GetEvents()) << "step " << step;
            nbEvents += alone.GetEvents().size();
        }
        // Makes sure that the lists compared above were not just empty.
        EXPECT_GT(nbEvents, 30U);
        EXPECT_EQ(together.GetMessages(), alone.GetMessages());
        // Many complaints are expected exactly where there are motors, which the default mode
        // leaves out.
        EXPECT_EQ(alone.GetMessages().size() > 10, mode != eDefault);
    }
}

/// Boxes, and planks on them that reach from end to end.
struct Heap {
    explicit Heap(int nbThreads) {
        scene.solver->SetNbThreads(nbThreads);
        scene.Floor();
        // Eight layers of 16 by 8 boxes. Box 200 is in column 8, row 4 and layer 1, so it starts
        // at x = 1.68 + 0.02, y = 0.84, z = 0.33.
        for (int i = 0; i < 1024; ++i) {
            bodies.push_back(
                scene.Box({0.1, 0.1, 0.1}, 1.0,
                          {0.21 * (i % 16) + 0.01 * (i % 3), 0.21 * (i / 16 % 8), 0.11 + 0.22 * (i / 128)}));
        }
        // The planks reach from -0.1 to 3.3 and start 0.1 above the top layer. When they have come
        // down, they tie the columns together.
        for (int i = 0; i < 3; ++i)
            bodies.push_back(scene.Box({1.7, 0.1, 0.05}, 5.0, {1.6, 0.5 * i + 0.2, 1.9}));
        // Enough steps for contacts to form, which the tests need.
        for (int step = 0; step < 40; ++step)
            scene.solver->Simulate();
    }
    Scene scene;
    std::vector<TYVDynRigidBody*> bodies;
};

/// All threads prepare it together, and solve its contacts.
TEST(IslandTeam, MovesALargeHeapTheSameWithAnyNumberOfThreads) {
    const auto getPlaces = [](const Heap& heap) {
        std::vector<double> places(7 * heap.bodies.size());
        for (std::size_t i = 0; i < heap.bodies.size(); ++i)
            heap.bodies[i]->GetCenterOfMassPlacement(&places[7 * i]);
        return places;
    };
    EXPECT_EQ(getPlaces(Heap(5)), getPlaces(Heap(1)));
}

TEST(IslandTeam, DividesALargeHeapSoThatThreadsDoNotMeet) {
    const Heap heap(1);
    // An island beside the solver's own, filled with its contacts and bodies so that the division
    // can be looked at alone.
    VEQDynMSSimuIsland island;
    for (const auto& contact : heap.scene.solver->GetTYVDynSolverImpl().GetContacts())
        island.AddContact(*contact);
    for (TYVDynRigidBody* body : heap.bodies)
        island.AddBody(body->GetTYVDynRigidBodyImpl());
    island.Divide();
    ASSERT_FALSE(island.GetSections().empty());
    std::size_t first = 0, largest = 0;
    // A body may occur in one seam and in one other section, but not in two of the same kind. So
    // sections of a kind can be solved at the same time without sharing a moving body.
    std::map<std::pair<bool, const VEQDynPhysical*>, std::size_t> sectionOfBody;  // by kind
    // A section tells only where it ends. It starts where the former one ended, so first runs on
    // through all of them.
    for (const auto& [isSeam, endBodies, endContacts] : island.GetSections()) {
        largest = std::max(largest, endContacts - first);
        for (; first < endContacts; ++first) {
            for (const int side : {0, 1}) {
                const VEQDynPhysical* body = GetBody(*island.GetContacts()[first], side);
                // Bodies that are not active, like the floor, may be shared.
                if (!body->IsActive()) continue;
                // The first section to meet a body enters its own end as its mark. For a later one
                // nothing is entered, and the marks have to agree.
                EXPECT_EQ(sectionOfBody.try_emplace({isSeam, body}, endContacts).first->second, endContacts);
            }
        }
    }
    // No contact is left over behind the last section.
    EXPECT_EQ(first, island.GetContacts().size());
    // By now first is the number of all contacts. A section with a third of them would leave too
    // little to share out.
    EXPECT_LT(largest, first / 3);
}

/// A joint that has no axes yet complains once.
TEST(IslandTeam, TalksToTheHostInItsOwnThread) {
    struct Receiver : TYVDynMessageReceiverInterface {
        bool IsMessageLevelActive(TYVDynMessageLevel /*level*/) override { return true; }
        void ReceiveMessage(const TYVDynMessage* /*message*/) override {
            ++(std::this_thread::get_id() == host ? nbHere : nbElsewhere);
        }
        // The thread that makes the receiver, which is the one that calls Simulate below.
        std::thread::id host = std::this_thread::get_id();
        // Atomic, because messages from the wrong place could come from several threads at once.
        std::atomic<int> nbHere = 0, nbElsewhere = 0;
    } receiver;
    // Declared after the receiver, so it goes first and the receiver outlives it.
    Scene scene;
    scene.Factory()->SetTYVDynMessageReceiver(&receiver);
    scene.solver->SetNbThreads(5);
    constexpr int nbJoints = 100;
    for (int i = 0; i < nbJoints; ++i) {
        TYVDynRigidBody *a = scene.Rod(1.0, {0.5 * i, 0.0, 0.0}), *b = scene.Rod(1.0, {0.5 * i, 0.0, 1.0});
        scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateUniversalJoint(a, b)));
    }
    scene.solver->Simulate();
    // Exactly one for each joint: none is lost and none is told twice.
    EXPECT_EQ(receiver.nbHere, nbJoints);
    EXPECT_EQ(receiver.nbElsewhere, 0);
}

}  // namespace
