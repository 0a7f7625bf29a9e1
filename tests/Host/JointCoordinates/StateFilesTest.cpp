/*
 * The tests save the state of one simulated mechanism to a file, load it into another of the same
 * or a different build, and compare how both move on. A fixture owns a temporary folder and judges
 * saving and loading by whether the solver added messages to the scene. Mechanism sets the solver
 * up before a build callback fills the scene, and flattens places and velocities into one list for
 * comparison. Accepted files must lead to the same motion, within a tolerance or exactly, and
 * refused ones must leave the state as it was. Later tests also write files byte by byte, cut them
 * short or damage them.
 */
#include <gtest/gtest.h>

#include <sys/resource.h>

#include <array>
#include <csignal>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <random>
#include <string>

#include "tests/Host/Scene.h"

// States in files: what cannot be loaded is told and changes nothing, and what can goes on soundly.

namespace {

// The hinges with this axis let bodies swing in the x-z plane, in which gravity pulls along z.
constexpr Vector across = {0, 1, 0};

class StateFiles : public testing::Test {
protected:
    StateFiles() { std::filesystem::create_directory(folder_); }
    ~StateFiles() override { std::filesystem::remove_all(folder_); }

    std::string GetPath(const char* name = "state") const { return folder_ / name; }
    // A path that cannot be opened gives an empty string here, not an exception.
    std::string Read() const {
        std::ifstream file(GetPath(), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // The temporary stream is closed at the end of the statement, so the bytes are in the file
    // before a test loads it.
    void Write(const std::string& bytes) const { std::ofstream(GetPath(), std::ios::binary) << bytes; }
    /// Whether there was nothing to complain about.
    bool Save(Scene& scene) const {
        // Messages pile up in the scene, also those of earlier refusals, so success means that the
        // count did not grow, not that it is zero.
        const std::size_t nbMessages = scene.messages.entries.size();
        scene.solver->SaveState(GetPath().c_str());
        return scene.messages.entries.size() == nbMessages;
    }
    bool Load(Scene& scene) const {
        const std::size_t nbMessages = scene.messages.entries.size();
        scene.solver->LoadState(GetPath().c_str());
        return scene.messages.entries.size() == nbMessages;
    }

private:
    // The process number keeps test programs that run side by side out of each other's folders.
    const std::filesystem::path folder_ =
        std::filesystem::path(testing::TempDir()) / ("states" + std::to_string(::getpid()));
};

using Build = std::function<void(Scene& scene)>;

struct Mechanism : Scene {
    explicit Mechanism(const Build& build, TYVDynIntegratorType integrator = TYVDyn_RK4, double step = 0.01)
        : Scene({.step = step}) {
        // Mode and integrator are set before the callback adds bodies and joints, so it always
        // finds a solver that is set up.
        solver->EnableRRMode();
        solver->SetIntegratorType(integrator);
        build(*this);
    }
    std::vector<double> GetState() const {
        std::vector<double> state;
        for (int i = 0; i < solver->GetNbPhysicals(); ++i) {
            // Six numbers per body in the solver's order: index 8 is the z of body 1. Lists can be
            // compared by index where both scenes were built alike.
            const Vector p = Position(solver->GetPhysical(i)), v = Velocity(solver->GetPhysical(i));
            state.insert(state.end(), {p.x, p.y, p.z, v.x, v.y, v.z});
        }
        return state;
    }
};

/// Rods that hang on each other, or all on the first one, which is fixed.
void BuildRods(Scene& scene, bool isChain) {
    std::vector<TYVDynRigidBody*> rods;
    for (const double x : {-0.5, 0.5, 1.5, 2.5})
        rods.push_back(scene.Rod(1.0, {x, 0, 0}));
    // The chain holds rod 0 and hangs the others in a row. The bunch holds rod 1, which takes part
    // in its three hinges. Bodies, places and hinge counts are the same, so the two differ just in
    // what is fixed and what is linked.
    rods[isChain ? 0 : 1]->SetFixed(true);
    scene.Hinge(rods[0], rods[1], {0, 0, 0}, across);
    scene.Hinge(rods[1], rods[2], {1, 0, 0}, across);
    scene.Hinge(rods[isChain ? 2 : 1], rods[3], {2, 0, 0}, across);
}
void BuildChain(Scene& scene) {
    BuildRods(scene, true);
}
void BuildBunch(Scene& scene) {
    BuildRods(scene, false);
}
void BuildPair(Scene& scene, const char* first, const char* second, bool areRound) {
    for (const char* name : {first, second}) {
        const Vector at = {name == first ? 0.0 : 1.0, 0, 0};
        (areRound ? scene.Ball(0.1, 1.0, at) : scene.Box({0.1, 0.1, 0.1}, 1.0, at))->SetUniqueStringId(name);
    }
}

TEST_F(StateFiles, OfOtherModelsChangeNothing) {
    const struct {
        const char* name;
        Build file, model;
    } cases[] = {
        {"linked otherwise", BuildBunch, BuildChain},
        {"other names", [](Scene& s) { BuildPair(s, "planet", "moon", false); },
         [](Scene& s) { BuildPair(s, "drawer", "cupboard", false); }},
        {"other shapes", [](Scene& s) { BuildPair(s, "", "", true); }, [](Scene& s) { BuildPair(s, "", "", false); }},
        {"another number", BuildChain, [](Scene& s) { BuildPair(s, "", "", false); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Mechanism other(c.file), model(c.model), untouched(c.model);
        other.Run(0.2);
        ASSERT_TRUE(Save(other));
        // Both run first, so that the refused file meets a solver with a history that it could
        // disturb. The untouched one takes the same steps and never sees a file.
        for (Mechanism* one : {&model, &untouched})
            one->Run(0.3);
        EXPECT_FALSE(Load(model));
        for (Mechanism* one : {&model, &untouched})
            one->Run(0.3);
        // Compared without tolerance: a refused file may not even change the last bit of the later
        // motion.
        EXPECT_EQ(model.GetState(), untouched.GetState());
    }
}

TEST_F(StateFiles, BelongToTheJointCoordinatesAndAreNoFolders) {
    Mechanism mechanism(BuildChain);
    std::filesystem::create_directory(GetPath());
    EXPECT_FALSE(Load(mechanism));
    // The folder has to go, as the next save writes a file under the same name.
    std::filesystem::remove(GetPath());
    ASSERT_TRUE(Save(mechanism));
    if (std::getenv("IN_JOINT_COORDINATES")) return;
    // EnableRRMode is not called for this scene, unlike for a Mechanism, though its bodies and
    // hinges are those of the file.
    Scene scene;
    BuildChain(scene);
    EXPECT_FALSE(Load(scene));
}

/// Five long steps in many parts each, and then an exact one.
TEST_F(StateFiles, GoOnExactlyAfterLongSteps) {
    const auto build = [](Scene& scene) {
        // The second rod has a hundredth of its neighbours' mass, which makes the chain hard to
        // integrate in steps of 0.3.
        TYVDynRigidBody *wall = scene.Rod(1.0, {-0.5, 0, 0}), *first = scene.Rod(1.0, {0.5, 0, 0}),
                        *second = scene.Rod(0.01, {1.5, 0, 0}), *third = scene.Rod(1.0, {2.5, 0, 0});
        wall->SetFixed(true);
        scene.Hinge(wall, first, {0, 0, 0}, across);
        scene.Hinge(first, second, {1, 0, 0}, across);
        scene.Hinge(second, third, {2, 0, 0}, across);
        // The velocity fits the hinge at the origin: 20 rad/s about y at a distance of 0.5 gives
        // 10 downwards.
        scene.SetVelocity(first, {0, 0, -10}, {0, 20, 0});
    };
    Mechanism first(build, TYVDyn_RK4, 0.3), second(build, TYVDyn_RK4, 0.3);
    first.Run(12 * 0.3);
    // The second mechanism is never told of this change and has made no step of its own, so it can
    // keep up only by what the file brings.
    first.solver->SetIntegratorType(TYVDyn_DASSL);
    first.Run(0.3);
    ASSERT_TRUE(Save(first));
    ASSERT_TRUE(Load(second));
    first.Run(0.3);
    second.Run(0.3);
    for (std::size_t i = 0; i < first.GetState().size(); ++i)
        EXPECT_NEAR(first.GetState()[i], second.GetState()[i], 1e-4) << i;
}

/// A chain that whips about in long steps, which the default mode takes: they go on from the middle of the last one.
TEST_F(StateFiles, GoOnInNewSolversAsInTheOldOne) {
    const auto build = [](Scene& scene) {
        TYVDynRigidBody* last = scene.Floor();
        for (int i = 0; i < 4; ++i) {
            // Masses alternate between 1 and 2. Links are 0.4 apart, with their centres halfway
            // between hinges.
            TYVDynRigidBody* link = scene.Box({0.15, 0.05, 0.05}, 1.0 + i % 2, {0.4 * i + 0.2, 0, 4.5});
            scene.Hinge(last, link, {0.4 * i, 0, 4.5}, across);
            last = link;
        }
    };
    Mechanism first(build, TYVDyn_RK4, 0.1);
    for (int step = 0; step < 20; ++step) {
        first.solver->Simulate();
        // A fresh solver in each pass, so nothing is left over from an earlier load. The first one
        // runs on through its twenty saves and stays the reference.
        Mechanism second(build, TYVDyn_RK4, 0.1);
        ASSERT_TRUE(Save(first));
        ASSERT_TRUE(Load(second));
        first.solver->Simulate();
        second.solver->Simulate();
        for (std::size_t i = 0; i < first.GetState().size(); ++i)
            ASSERT_NEAR(first.GetState()[i], second.GetState()[i], 1e-9) << step << ", " << i;
    }
}

/// Masses are the host's, and no part of the state.
TEST_F(StateFiles, LeaveBodiesTheirMasses) {
    TYVDynRigidBody* ball = nullptr;
    Mechanism mechanism([&](Scene& scene) {
        scene.world->SetGravity(0, 0, 0);
        ball = scene.Ball(0.1, 1.0, {});
    });
    mechanism.Run(0.1);
    ASSERT_TRUE(Save(mechanism));
    // Changed between saving and loading: an impulse of 0.4 then gives 0.4 / 4 = 0.1, where the
    // old mass of 1 would give 0.4.
    ball->GetInertia()->SetMass(4.0);
    ASSERT_TRUE(Load(mechanism));
    const double centre[] = {0, 0, 0}, impulse[] = {0.4, 0, 0};
    mechanism.solver->AddForceAtPoint(ball, centre, impulse, true);
    mechanism.solver->Simulate();
    EXPECT_NEAR(mechanism.Velocity(ball).x, 0.1, 1e-9);
}

/// The library chooses units by masses and places, which hosts may change between saving and loading.
TEST_F(StateFiles, GoOnInNewSolversWithOtherMassesAndPlaces) {
    TYVDynRigidBody* ball = nullptr;
    const auto build = [&](double mass, double x, double speed) {
        // Mass, place and speed are copied, since they are gone when the outer function returns.
        // The ball is a reference to the test's own variable.
        return [&ball, mass, x, speed](Scene& scene) {
            scene.world->SetGravity(0, 0, 0);
            TYVDynRigidBody *wall = scene.Rod(mass, {x - 0.5, 0, 0}), *rod = scene.Rod(mass, {x + 0.5, 0, 0});
            wall->SetFixed(true);
            scene.Hinge(wall, rod, {x, 0, 0}, across);
            scene.SetVelocity(rod, {0, 0, -0.5 * speed}, {0, speed, 0});
            ball = scene.Ball(0.1, mass, {x, 0, 3});
            scene.SetVelocity(ball, {speed, 0, 0});
        };
    };
    // Built from left to right, so the ball is that of the second mechanism from here on. The
    // second one starts at rest, 7 further along x and ten times as heavy, and must still arrive
    // at the first one's places.
    Mechanism first(build(50.0, 0.0, 2.0)), second(build(500.0, 7.0, 0.0)), stranger(BuildBunch);
    ASSERT_TRUE(Save(stranger));
    EXPECT_FALSE(Load(second));  // which leaves its units free
    first.Run(0.3);
    ASSERT_TRUE(Save(first));
    ASSERT_TRUE(Load(second));
    for (Mechanism* one : {&first, &second})
        one->Run(0.3);
    for (std::size_t i = 0; i < first.GetState().size(); ++i)
        EXPECT_NEAR(first.GetState()[i], second.GetState()[i], 1e-9) << i;

    // 50 / 500 = 0.1 with the second one's own mass; the first one's 50 would give 1. Nothing has
    // moved the ball along y before.
    const double centre[] = {0, 0, 0}, impulse[] = {0, 50, 0};
    second.solver->AddForceAtPoint(ball, centre, impulse, true);
    second.solver->Simulate();
    EXPECT_NEAR(second.Velocity(ball).y, 0.1, 1e-9);
}

TEST_F(StateFiles, StayWhereTheDiskIsFull) {
    Mechanism mechanism(BuildChain);
    ASSERT_TRUE(Save(mechanism));
    const std::string old = Read();
    // Moves the mechanism on, so that a new file is bound to differ from the old one.
    mechanism.Run(0.1);
    rlimit room{};
    ::getrlimit(RLIMIT_FSIZE, &room);
    // Writing past the limit raises this signal, which would end the process. Ignored, it lets the
    // write fail with an error instead.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // Just the soft limit is lowered. A hard limit, once lowered, could not be raised again
    // without privileges.
    const rlimit little = {100, room.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &little);
    // The limit holds for the whole process, so the result is kept and checked after the limit is
    // lifted, when the test's own output can be written again.
    const bool isSaved = Save(mechanism);
    ::setrlimit(RLIMIT_FSIZE, &room);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(isSaved);
    EXPECT_EQ(Read(), old);

    // A link leads to the file that is written.
    std::filesystem::rename(GetPath(), GetPath("plant"));
    // The target is relative to the link's own folder, where the file has just been moved.
    std::filesystem::create_symlink("plant", GetPath());
    EXPECT_TRUE(Save(mechanism));
    EXPECT_TRUE(std::filesystem::is_symlink(GetPath()));
    EXPECT_NE(Read(), old);
}

/// Numbers, texts and lists, one after the other.
struct Bytes : std::string {
    // Fields are appended as they lie in memory, without padding between them, so their C++ types
    // decide the layout: a bool takes one byte, an int four, a double eight.
    template <class... T>
    Bytes& Put(const T&... fields) {
        (append(reinterpret_cast<const char*>(&fields), sizeof fields), ...);
        return *this;
    }
    // The length goes first and no terminator follows: "rod" takes 4 + 3 bytes.
    Bytes& PutText(const std::string& text) {
        Put(static_cast<int>(text.size()));
        append(text);
        return *this;
    }
};

/// Another program knows no more than the layout: a pendulum that hangs down and swings.
TEST_F(StateFiles, OfOtherProgramsEndWithTheFirstMechanism) {
    const double rate = 2.0, zero = 0.0, one = 1.0, step = 0.001;
    const std::array<double, 3> end = {-0.5, 0, 0};
    // A unit quaternion that turns by 120 degrees about the diagonal and so swaps the axes in a
    // ring, which brings a local axis onto the hinge's y.
    const std::array<double, 4> turn = {0.5, 0.5, 0.5, 0.5};
    Bytes file;
    file.Put(/*version*/ 0, /*bodies*/ 2);
    file.PutText("wall").Put(true, one, zero, zero, zero, one, zero, zero, zero, one, 0.5, zero, zero);
    // Read by rows, the matrix is a quarter turn about y, so the rod's x points down. Its end at
    // -0.5 then lies at the origin, 0.5 above the centre, where the hinge is.
    file.PutText("rod").Put(false, zero, zero, one, zero, one, zero, -one, zero, zero, zero, zero, -0.5);
    file.Put(/*roots*/ 1, 1, /*joints*/ 1);
    file.PutText("hinge").Put(static_cast<int>(eHinge), 0, 1, false, true, end, turn, end, turn, 1);
    const double down = 0.5 * std::numbers::pi;
    file.Put(1, down, 1, rate, 1, zero, /*couplings*/ 0, step, static_cast<int>(TYVDyn_RK4), 0, 2, 2.0);
    for (const int nbDofs : {1, 0})
        file.Put(nbDofs, std::array<int, 8>(), /*matrix*/ 0, 0, /*tables*/ 0, 0, 0);
    file.Put(1, 1, 1, -1, 1, 0, 0, 0, 0);
    file.PutText("").Put(/*time*/ zero, 1, 1, 0, 0, 1, 2, 0, 1, 2, 0, 1);
    file.Put(1, down, 1, rate, 1, zero, 0, 0);

    TYVDynRigidBody* rod = nullptr;
    Mechanism mechanism([&](Scene& scene) {
        TYVDynRigidBody* wall = scene.Rod(1.0, {0.5, 0, 0});
        wall->SetFixed(true);
        rod = scene.Rod(1.0, {0.5, 0, 0});
        scene.Hinge(wall, rod, {0, 0, 0}, across);
    });
    Write(file);
    ASSERT_TRUE(Load(mechanism));
    // The file's 0.001 replaces the 0.01 with which the mechanism was made.
    EXPECT_EQ(mechanism.solver->GetOutputTimeStep(), step);
    EXPECT_NEAR(mechanism.Position(rod).z, -0.5, 1e-9);
    // A turn of 2 rad/s about y moves a centre 0.5 below the hinge at -1 along x.
    EXPECT_NEAR(mechanism.Velocity(rod).x, -0.5 * rate, 1e-9);
    // One int less at the end.
    Write(file.substr(0, file.size() - 4));
    EXPECT_FALSE(Load(mechanism));
    Bytes turned;
    // These 25 bytes replace as many at the start of the file, so what follows keeps its place.
    // They must have the same types as the original fields.
    turned.Put(/*version*/ 0, /*bodies*/ 2).PutText("wall").Put(true, /*no rotation*/ 2.0);
    Write(turned + file.substr(turned.size()));
    EXPECT_FALSE(Load(mechanism));

    // A file of our own goes on, and is not taken for such a one where it has lost the rest.
    ASSERT_TRUE(Save(mechanism));
    const std::string own = Read();
    // Steps of 7 share no factor with the sizes of int and double, so the cuts fall within fields
    // as well as between them.
    for (std::size_t size = file.size(); size < own.size(); size += 7) {
        Write(own.substr(0, size));
        ASSERT_FALSE(Load(mechanism)) << size;
    }
}

/// Ends a file like those that are sound.
std::string Seal(const std::string& content) {
    std::uint64_t seal = 0xcbf29ce484222325;
    for (const unsigned char byte : content)
        seal = (seal ^ byte) * 0x100000001b3;
    return content + std::string(reinterpret_cast<const char*>(&seal), sizeof seal);
}

/// Chains that swing over a floor with loose things, as the dice have it.
void BuildAnything(Scene& scene, std::mt19937& random) {
    const auto draw = [&](double from, double to) { return std::uniform_real_distribution(from, to)(random); };
    TYVDynRigidBody* last = scene.Floor();
    // None to three links, but at least one loose thing, so there is always something that moves.
    const int nbLinks = static_cast<int>(random() % 4), nbThings = static_cast<int>(random() % 4) + 1;
    for (int i = 0; i < nbLinks; ++i) {
        const Vector end = {0.4 * i, 0, 1.5};
        TYVDynRigidBody* link = scene.Box({0.15, 0.05, 0.05}, draw(0.1, 3.0), end + Vector{0.2, 0, 0});
        TYVDynHingeJoint* hinge = scene.Hinge(last, link, end, {draw(-0.3, 0.3), 1, 0});
        if (random() % 3 == 0) hinge->SetMotor(draw(-3.0, 3.0), draw(1.0, 20.0));
        if (random() % 3 == 0) hinge->SetUpperLimit(draw(0.1, 1.0), 0.3);
        if (random() % 3 == 0) {
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(hinge, 0));
            spring->SetStiffness(draw(1.0, 50.0));
            scene.solver->AddSpring(spring);
        }
        last = link;
    }
    for (int i = 0; i < nbThings; ++i) {
        // Things lie 0.3 apart along y, so balls 0.2 across do not start within each other.
        const Vector at = {draw(-1.0, 1.5), 0.3 * i, draw(0.1, 0.6)};
        random() % 2 == 0 ? scene.Box({0.1, 0.1, 0.1}, draw(0.1, 3.0), at) : scene.Ball(0.1, draw(0.1, 3.0), at);
    }
}

TEST_F(StateFiles, OfAnyModelAreLoadedOrRefusedWhole) {
    constexpr int nbModels = 12, nbDamages = 40;
    const TYVDynIntegratorType integrators[] = {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_BDF2Gear, TYVDyn_DASSL};
    std::mt19937 random(1);
    for (int seed = 0; seed < nbModels; ++seed) {
        SCOPED_TRACE(seed);
        const auto build = [&](Scene& scene) {
            // A generator of its own, begun anew for each scene, gives both mechanisms the same
            // model and leaves the damages' sequence alone.
            std::mt19937 own(seed);
            BuildAnything(scene, own);
        };
        // Four integrators and five durations have no common period within twelve models, so each
        // model gets another pair: seed 7 runs 0.7 with the last integrator.
        const TYVDynIntegratorType integrator = integrators[seed % std::size(integrators)];
        Mechanism first(build, integrator), second(build, integrator);
        first.Run(0.1 + 0.3 * (seed % 5));
        ASSERT_TRUE(Save(first));
        ASSERT_TRUE(Load(second));
        // Without the eight bytes of the seal, which Seal computes anew.
        const std::string sound = Read().substr(0, Read().size() - 8);
        first.Run(0.1);
        second.Run(0.1);
        for (std::size_t i = 0; i < first.GetState().size(); ++i)
            ASSERT_NEAR(first.GetState()[i], second.GetState()[i], 1e-9) << i;

        for (int i = 0; i < nbDamages; ++i) {
            std::string damaged = sound;
            const int number = std::array{-1, 0, 1, 1'000'000}[random() % 4];
            // Stays far enough from the end for the four bytes of a number.
            const std::size_t at = random() % (damaged.size() - sizeof number);
            random() % 2 == 0 ? std::memcpy(&damaged[at], &number, sizeof number)
                              : std::memset(&damaged[at], static_cast<int>(random() % 256), 1);
            // Sealed again, so that the damage is not found by the seal and the content itself has
            // to be checked.
            Write(Seal(damaged));
            const std::vector<double> before = second.GetState();
            const bool isLoaded = Load(second);
            // A damaged file may be accepted, as a changed number can still make sense, but a
            // refused one must leave the state exactly as it was.
            ASSERT_TRUE(isLoaded || second.GetState() == before) << i << ", byte " << at;
            for (int step = 0; step < 2; ++step)
                second.solver->Simulate();  // may fail
            // Nobody gets anywhere by a number that is merely wrong.
            Write(Seal(sound));
            ASSERT_TRUE(Load(second)) << i << ", byte " << at;
        }
    }
}

}  // namespace
